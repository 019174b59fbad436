#pragma once

#include <string>

namespace support {

// Counts how many cases hold where noise decides single ones: another draw may turn any of them, but hardly
// the share.
//
//   EXPECT_GE(tally.GetShare(), 0.9) << tally.GetMissed();
class Tally {
 public:
  void Add(bool holds, const std::string& name) {
    ++m_NbCases;
    m_NbHeld += holds;
    if (!holds) m_Missed += name + "; ";
  }
  double GetShare() const { return m_NbCases > 0 ? m_NbHeld / static_cast<double>(m_NbCases) : 0; }
  const std::string& GetMissed() const { return m_Missed; }

 private:
  int m_NbCases = 0, m_NbHeld = 0;
  std::string m_Missed;
};

}  // namespace support
