#pragma once

#include <string>
#include <vector>

#include "math/vector.h"

namespace support {

// Reads a cloud of one point a line: x, y and z come first, the rest of the line and empty lines are passed
// over. Throws std::runtime_error with file, line and reason.
std::vector<VRKMathPoint> ReadXyz(const std::string& path);

}  // namespace support
