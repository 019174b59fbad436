#include "support/obj_reader.h"

#include <charconv>
#include <cmath>
#include <fstream>
#include <stdexcept>
#include <string_view>

namespace support {
namespace {

class ObjReader {
 public:
  ObjReader(std::istream& input, const std::string& name) : m_Input(input), m_Name(name) {}

  Shape Read() {
    std::string line;
    while (std::getline(m_Input, line)) {
      ++m_Line;
      m_Rest = line;
      const std::string_view keyword = NextWord();
      if (keyword == "v") ReadVertex();
      if (keyword == "f") ReadFace();
    }
    if (m_Input.bad()) Fail("cannot be read");
    if (m_Shape.points.empty()) Fail("no vertex in the file");
    return std::move(m_Shape);
  }

 private:
  [[noreturn]] void Fail(const std::string& reason) const {
    throw std::runtime_error(m_Name + ":" + std::to_string(m_Line) + ": " + reason);
  }

  std::string_view NextWord() {
    constexpr std::string_view kBlanks = " \t\r";
    const std::size_t start = std::min(m_Rest.find_first_not_of(kBlanks), m_Rest.size());
    const std::size_t end = std::min(m_Rest.find_first_of(kBlanks, start), m_Rest.size());
    const std::string_view word = m_Rest.substr(start, end - start);
    m_Rest.remove_prefix(end);
    return word;
  }

  void ReadVertex() {
    std::array<double, 3> xyz;
    for (double& coordinate : xyz) {
      std::string_view word = NextWord();
      if (word.starts_with('+')) word.remove_prefix(1);
      const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), coordinate);
      if (error != std::errc() || end != word.data() + word.size() || !std::isfinite(coordinate))
        Fail("a coordinate is no finite number");
    }
    m_Shape.points.push_back({xyz[0], xyz[1], xyz[2]});
  }

  void ReadFace() {
    std::vector<int> corners;
    for (std::string_view word = NextWord(); !word.empty(); word = NextWord())
      corners.push_back(ReadCorner(word));
    if (corners.size() < 3) Fail("a face has fewer than three corners");
    for (std::size_t i = 2; i < corners.size(); ++i) {
      const std::array<int, 3> triangle{corners[0], corners[i - 1], corners[i]};
      if (triangle[0] == triangle[1] || triangle[1] == triangle[2] || triangle[2] == triangle[0])
        Fail("a face names a vertex twice");
      m_Shape.triangles.push_back(triangle);
    }
  }

  // "7", "7/1", "7//3" or "7/1/3"; a negative number counts from the last vertex back.
  int ReadCorner(std::string_view word) const {
    int number = 0;
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    if (error != std::errc() || (end != word.data() + word.size() && *end != '/'))
      Fail("a corner is no vertex number");
    const int nbVertices = static_cast<int>(m_Shape.points.size());
    if (number < 0) number += nbVertices + 1;
    if (number < 1 || number > nbVertices) Fail("a face names an unknown vertex");
    return number;
  }

  std::istream& m_Input;
  const std::string& m_Name;
  int m_Line = 0;
  std::string_view m_Rest;  // of the line
  Shape m_Shape;
};

}  // namespace

Shape ReadObj(std::istream& input, const std::string& name) {
  return ObjReader(input, name).Read();
}

Shape ReadObj(const std::string& path) {
  std::ifstream file(path);
  if (!file) throw std::runtime_error(path + ": cannot be opened");
  return ReadObj(file, path);
}

}  // namespace support
