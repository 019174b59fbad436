/*
 * Redirects the output of VRKHVMOutput into a string while an object lives and puts the former
 * target back at its end. Reading the text empties it, so Contain also discards what it searched.
 */
#pragma once

#include <sstream>
#include <string>

#include "system/output.h"

namespace support {

// Reads what the operators report while it lives.
class Messages {
 public:
  Messages() : m_Former(VRKHVMOutput::SetTarget(&m_Text)) {}
  ~Messages() { VRKHVMOutput::SetTarget(m_Former); }
  Messages(const Messages&) = delete;
  Messages& operator=(const Messages&) = delete;

  std::string Take() {
    const std::string text = m_Text.str();
    m_Text.str({});
    return text;
  }
  bool Contain(const std::string& text) { return Take().find(text) != std::string::npos; }

 private:
  std::ostringstream m_Text;
  std::ostream* m_Former;
};

}  // namespace support
