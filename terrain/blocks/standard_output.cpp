/*
 * One mutex, shared by all callers, guards each write and its flush.
 */
#include "blocks/standard_output.h"

#include <iostream>
#include <mutex>

void WriteToStandardOutput(const std::string& line) {
  static constinit std::mutex mutex;
  const std::lock_guard lock(mutex);
  std::cout << line + "\n" << std::flush;
}
