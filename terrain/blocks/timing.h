#pragma once

#include <chrono>
#include <sstream>
#include <string>
#include <vector>

#include "blocks/standard_output.h"
#include "system/environment.h"
#include "system/parallel.h"

// Writes when a step of a terrain operator starts and ends, if the environment variable
// WATERSHED_ENABLE_TIMER is set. A run that returns early writes no end.
class VRKPolyWatershedTimer {
 public:
  explicit VRKPolyWatershedTimer(const VRKUnicodeString& label);
  void Stop() const;

 private:
  VRKUnicodeString m_Label;
  std::chrono::steady_clock::time_point m_Start;
};

// Runs a body for every element on all cores and writes the time it took to the standard output. The first
// error of a body comes out here, and nothing is written then.
template <class Element, class Body>
void TimedParallelForEach(std::vector<Element>& elements, Body&& body, const std::string& name) {
  const auto start = std::chrono::steady_clock::now();
  VRKParallelFor(0, static_cast<int>(elements.size()), [&](int i) { body(elements[i]); });
  const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
  std::ostringstream seconds;
  seconds << elapsed.count();
  WriteToStandardOutput("elapsed time (" + name + ": " + seconds.str() + "s (K_PPL)");
}
