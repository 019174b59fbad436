/*
 * Cuts from each terrain triangle the piece below the level and builds the body on it: the piece
 * itself as floor, its lifted copy as surface, and walls where a side has no neighbour. A corner
 * exactly at the level does not count as below, so triangles that only touch it from above give
 * nothing.
 */
#include "mesh_tools/horizontal_clip.h"

#include <algorithm>
#include <utility>

namespace {

using Triangle = VRKPolyHorizontalClip::Triangle;

// Pieces of no width would add nothing but sides that cancel each other.
void Add(std::vector<Triangle>& triangles, const VRKMathPoint& a, const VRKMathPoint& b,
         const VRKMathPoint& c) {
  if (a != b && b != c && c != a) triangles.push_back({a, b, c});
}

// Computed from the lower-numbered end, so that both triangles of a side get the same point.
VRKMathPoint CrossLevel(const VRKIPolyMesh& terrain, int v, int w, double level) {
  const VRKMathPoint a = terrain.GetVertexPosition(std::min(v, w)),
                     b = terrain.GetVertexPosition(std::max(v, w));
  // One end is below the level and the other is not, so the divisor is never 0. From height 2 to
  // 6, level 3 lies at a quarter.
  VRKMathPoint crossing = Lerp(a, b, (level - a.z) / (b.z - a.z));
  // Rounding could miss the level; set outright, the point equals its lifted copy and Add drops
  // the empty wall triangle.
  crossing.z = level;
  return crossing;
}

}  // namespace

VRKPolyHorizontalClip VRKPolyHorizontalClip::Run(const VRKIPolyMesh& terrain, double level) {
  VRKPolyHorizontalClip clip;
  const auto lift = [&](const VRKMathPoint& p) { return VRKMathPoint{p.x, p.y, level}; };
  const auto isBelow = [&](int v) { return terrain.GetVertexPosition(v).z < level; };
  for (const int t : terrain.GetTriangleIterator()) {
    const std::array<int, 3> corners = terrain.GetTriangle(t);
    if (std::none_of(corners.begin(), corners.end(), isBelow)) continue;
    const std::array<int, 3> neighbours = terrain.GetTriangleNeighbors(t);
    std::array<VRKMathPoint, 4> piece;  // what lies below the level: three or four corners
    int size = 0;
    for (int k = 0; k < 3; ++k) {
      const int v = corners[k], w = corners[(k + 1) % 3];
      if (!isBelow(v) && !isBelow(w)) continue;
      const VRKMathPoint from = isBelow(v) ? terrain.GetVertexPosition(v) : CrossLevel(terrain, v, w, level);
      const VRKMathPoint to = isBelow(w) ? terrain.GetVertexPosition(w) : CrossLevel(terrain, v, w, level);
      piece[size++] = from;
      // An end below is added as the start of the next side. With only corner 0 below, side 0 adds
      // two points, side 1 none and side 2 one.
      if (!isBelow(w)) piece[size++] = to;
      if (neighbours[k] == 0) {
        Add(clip.walls, from, to, lift(to));
        Add(clip.walls, from, lift(to), lift(from));
      }
    }
    for (int k = 2; k < size; ++k) {
      // Reversed, so that the floor faces down and out of the body.
      Add(clip.floor, piece[0], piece[k], piece[k - 1]);
      Add(clip.surface, lift(piece[0]), lift(piece[k - 1]), lift(piece[k]));
    }
  }
  return clip;
}
