#pragma once

#include <optional>

#include "SectionOnVertex.h"
#include "mesh/mesh.h"

// Longer than wide: the corners of such triangles stand at the ends of a strip.
bool IsLong(const std::array<VRKMathPoint, 3>& corners);

// Largest distance of corners from the cylinder of a straight round, as a share of its radius.
inline constexpr double kOnStraightRound = 0.0015;

// What lies on one cylinder with a long triangle, as a straight round in long strips does, and is reached
// from it without an edge between. None when fewer than four lines along the strips lie on a cylinder. The
// plane of the section stands at the triangle's first corner; its angle is not known.
struct RoundOfStrips {
  SectionOnVertex section;
  VRKRawCollint triangles;
  bool isStraight;  // else these are cells of a ring, longer across its round than along it
};
std::optional<RoundOfStrips> FindRoundOfStrips(const VRKIPolyMesh& mesh, int triangle);
