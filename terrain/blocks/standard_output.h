#pragma once

#include <string>

// Writes one line to std::cout, whole and under a lock: worker threads and operators that run at the same time
// write there too, and an application may have put a buffer of its own behind that stream.
void WriteToStandardOutput(const std::string& line);
