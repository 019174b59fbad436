#pragma once

#include <optional>

#include "SectionOnVertex.h"
#include "mesh/mesh.h"

// Longer than wide: the corners of such triangles stand at the ends of a strip.
bool IsLong(const std::array<VRKMathPoint, 3>& corners);

// The section of a straight round that is meshed in long strips: through the corners of a few triangles in a
// row that tell a cylinder exactly, else, as on rounded coordinates, through the lines between the strips.
// Sections cut at single corners would be spoiled where the round ends in a mitre. None when fewer than four
// lines lie on a cylinder. Its plane stands at the triangle's first corner; the angle is not known.
std::optional<SectionOnVertex> FindSectionAcrossStrips(const VRKIPolyMesh& mesh, int triangle);

// What lies on that section, moved along, and is reached from the triangle without an edge between.
struct StraightRound {
  SectionOnVertex section;
  VRKRawCollint triangles;
};
std::optional<StraightRound> FindStraightRound(const VRKIPolyMesh& mesh, int triangle);
