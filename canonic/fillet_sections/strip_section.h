#pragma once

#include <optional>

#include "SectionOnVertex.h"
#include "mesh/mesh.h"

// Longer than wide: the corners of such triangles stand at the ends of a strip.
bool IsLong(const std::array<VRKMathPoint, 3>& corners);

// Largest distance of corners from the cylinder of a straight round, as a share of its radius.
inline constexpr double kOnStraightRound = 0.0015;

// A straight round that is meshed in long strips: what lies on one cylinder and is reached from the triangle
// without an edge between. None when fewer than four lines along the strips lie on a cylinder, or these are
// the cells of a ring. The plane of the section stands at the triangle's first corner; its angle is not
// known.
struct StraightRound {
  SectionOnVertex section;
  VRKRawCollint triangles;
};
std::optional<StraightRound> FindStraightRound(const VRKIPolyMesh& mesh, int triangle);
