#pragma once

#include <string>

#include "patches/geometric_form.h"

namespace support {

// A form as words: its kind, such as "cylinder" or "no form", and its parameters, each after a space, as in
// " radius 8 axis 0 0 1 point 0 0 0". An axis points up.
std::string GetKindName(const VRKPolyGeometricForm& form);
std::string DescribeParameters(const VRKPolyGeometricForm& form);

}  // namespace support
