/*
 * Turns the text of an OBJ file into a shape, line by line: a vertex line adds a point, a face
 * line adds triangles that refer to the points read so far. The order of lines therefore matters,
 * and a face cannot name a vertex that comes later. Bad input ends the reading through the Fail of
 * WordReader.
 */
#include "support/obj_reader.h"

#include <charconv>
#include <cmath>
#include <fstream>
#include <stdexcept>
#include <string_view>

#include "support/word_reader.h"

namespace support {
namespace {

class ObjReader {
 public:
  ObjReader(std::istream& input, const std::string& name) : m_Words(input, name) {}

  Shape Read() {
    while (m_Words.NextLine()) {
      const std::string_view keyword = m_Words.NextWord();
      if (keyword == "v") ReadVertex();
      if (keyword == "f") ReadFace();
    }
    if (m_Shape.points.empty()) m_Words.Fail("no vertex in the file");
    // Moves the shape out, so a reader is good for one Read.
    return std::move(m_Shape);
  }

 private:
  void ReadVertex() {
    const VRKMathPoint p = m_Words.ReadPoint();
    // One sum tests all three, as an infinity or NaN in it never becomes finite again.
    if (!std::isfinite(p.x + p.y + p.z)) m_Words.Fail("a coordinate is no finite number");
    m_Shape.points.push_back(p);
  }

  void ReadFace() {
    std::vector<int> corners;
    for (std::string_view word = m_Words.NextWord(); !word.empty(); word = m_Words.NextWord())
      corners.push_back(ReadCorner(word));
    if (corners.size() < 3) m_Words.Fail("a face has fewer than three corners");
    // Corners 1 2 3 4 become the triangles 1 2 3 and 1 3 4.
    for (std::size_t i = 2; i < corners.size(); ++i) {
      const std::array<int, 3> triangle{corners[0], corners[i - 1], corners[i]};
      if (triangle[0] == triangle[1] || triangle[1] == triangle[2] || triangle[2] == triangle[0])
        m_Words.Fail("a face names a vertex twice");
      m_Shape.triangles.push_back(triangle);
    }
  }

  // "7", "7/1", "7//3" or "7/1/3"; a negative number counts from the last vertex back.
  int ReadCorner(std::string_view word) const {
    int number = 0;
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    if (error != std::errc() || (end != word.data() + word.size() && *end != '/'))
      m_Words.Fail("a corner is no vertex number");
    const int nbVertices = static_cast<int>(m_Shape.points.size());
    // With 8 vertices so far, -1 becomes 8 and -8 becomes 1; 0 stays as it is and is refused
    // below.
    if (number < 0) number += nbVertices + 1;
    if (number < 1 || number > nbVertices) m_Words.Fail("a face names an unknown vertex");
    return number;
  }

  WordReader m_Words;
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
