#pragma once

#include "kernels/canonic_oper_data.h"

// Largest angle between two triangles of one such quadrangle, in degrees.
inline constexpr double kFlatQuadrangle = 0.5;

// Four flat quadrangles in a row that turn evenly round one direction, each made of two triangles: the strip
// that shows a cylinder. The seed's two triangles come first. Empty, with a message, when there is none.
VRKRawCollint FindStripOfMicroPlanes(const VRKPolyCanonicOperData& data, int seed);
