#pragma once

#include <array>
#include <vector>

#include "../mesh/mesh.h"

// The body between a terrain and a level above it: the water that stands up to there, or the fill of a pit.
// Closed, triangles counter-clockwise seen from outside. At the terrain's border it ends in a vertical wall.
// The terrain's triangles run counter-clockwise seen from above.
struct VRK_EXPORT VRKPolyHorizontalClip {
  using Triangle = std::array<VRKMathPoint, 3>;
  std::vector<Triangle> floor, surface, walls;

  static VRKPolyHorizontalClip Run(const VRKIPolyMesh& terrain, double level);
};
