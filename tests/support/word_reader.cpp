/*
 * Cuts a stream into lines and words without copying the words: m_Rest is a view into m_Line that
 * NextWord shortens from the front, so a word holds only until NextLine reads over it.
 */
#include "support/word_reader.h"

#include <array>
#include <charconv>
#include <stdexcept>

namespace support {

bool WordReader::NextLine() {
  const bool isRead = static_cast<bool>(std::getline(m_Input, m_Line));
  m_Number += isRead;
  m_Rest = m_Line;
  if (m_Input.bad()) Fail("cannot be read");
  return isRead;
}

std::string_view WordReader::NextWord() {
  constexpr std::string_view kBlanks = " \t\r";
  const std::size_t start = std::min(m_Rest.find_first_not_of(kBlanks), m_Rest.size());
  const std::size_t end = std::min(m_Rest.find_first_of(kBlanks, start), m_Rest.size());
  const std::string_view word = m_Rest.substr(start, end - start);
  m_Rest.remove_prefix(end);
  return word;
}

VRKMathPoint WordReader::ReadPoint() {
  std::array<double, 3> xyz;
  for (double& coordinate : xyz) {
    std::string_view word = NextWord();
    // std::from_chars takes no leading plus.
    if (word.starts_with('+')) word.remove_prefix(1);
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), coordinate);
    // An empty word, as on a line of two numbers, fails in the first test; 1.5x stops early and
    // fails in the second.
    if (error != std::errc() || end != word.data() + word.size()) Fail("a coordinate is no finite number");
  }
  return {xyz[0], xyz[1], xyz[2]};
}

void WordReader::Fail(const std::string& reason) const {
  throw std::runtime_error(m_Name + ":" + std::to_string(m_Number) + ": " + reason);
}

}  // namespace support
