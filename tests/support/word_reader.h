#pragma once

#include <istream>
#include <string>
#include <string_view>

#include "math/vector.h"

namespace support {

// Reads a text file line by line and word by word. Errors are std::runtime_error with file, line and reason.
class WordReader {
 public:
  WordReader(std::istream& input, std::string name) : m_Input(input), m_Name(std::move(name)) {}

  bool NextLine();  // false at the end
  bool IsLineEmpty() const { return m_Rest.find_first_not_of(" \t\r") == std::string_view::npos; }
  std::string_view NextWord();  // empty at the end of the line
  VRKMathPoint ReadPoint();     // three numbers, which may be infinite or not a number
  [[noreturn]] void Fail(const std::string& reason) const;

 private:
  std::istream& m_Input;
  std::string m_Name;
  int m_Number = 0;
  std::string m_Line;
  std::string_view m_Rest;  // of the line
};

}  // namespace support
