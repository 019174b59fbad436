#pragma once

#include <chrono>
#include <ctime>
#include <string>
#include <string_view>

#include "export.h"

using VRKUnicodeString = std::string;  // UTF-8

// The environment is read at every call; null = not set.
VRK_EXPORT const char* VRKGetEnv(const char* name);

// Full path of a debug file in the temporary folder, which is made when missing. What stands there under that
// name is removed first, so that a prepared link is not followed; empty when that fails: then write nothing.
VRK_EXPORT std::string VRKTempFile(std::string_view name);

// Stopwatch that runs from its construction.
class VRKechTimer {
 public:
  double GetCPU() const {  // milliseconds of the process, all threads
    return 1000.0 * static_cast<double>(std::clock() - m_CPU) / CLOCKS_PER_SEC;
  }
  double GetElapsed() const {  // milliseconds on the wall
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - m_Start).count();
  }

 private:
  std::clock_t m_CPU = std::clock();
  std::chrono::steady_clock::time_point m_Start = std::chrono::steady_clock::now();
};
