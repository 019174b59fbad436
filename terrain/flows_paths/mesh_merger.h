#pragma once

#include <array>
#include <span>
#include <vector>

#include "math/vector.h"

// Triangles of a closed line that does not cross itself, as places in the list of its corners. They turn as
// the line does. Empty when it crosses itself, has no area or a corner is not finite.
std::vector<std::array<int, 3>> TriangulateClosedPolygon(std::span<const VRKMathPoint2D> corners);
