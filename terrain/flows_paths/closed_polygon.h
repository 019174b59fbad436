#pragma once

#include <array>
#include <optional>
#include <vector>

#include "math/vector.h"

// Triangles of what a closed line encloses, as places in the list of its corners. They turn as the line does.
// Where it crosses itself, the crossing joins the list. None when the line has no area; no value for a corner
// that is not finite.
std::optional<std::vector<std::array<int, 3>>> TriangulateClosedPolygon(std::vector<VRKMathPoint2D>& corners);
