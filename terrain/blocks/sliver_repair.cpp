/*
 * Changes a triangle mesh in place by two means: merging vertices at one point, and exchanging the
 * longest side of a thin triangle for the other diagonal. MergeDoubledPoints makes a single pass
 * with the first. RepairSlivers works in rounds over a list of candidates, tries the merge before
 * the exchange, and carries on while a round changes something, for 50 rounds at most.
 */
#include "blocks/sliver_repair.h"

#include <algorithm>
#include <cmath>

#include "mesh/facet_geometry.h"

namespace {

// Gives the triangles of vertex b to a and takes away those between the two; false when that would pinch or
// fold the terrain.
bool Merge(VRKIPolyMesh& mesh, int a, int b) {
  VRKRawCollint between, nearA, nearB;
  mesh.GetEdgeTriangles(a, b, between);
  mesh.GetVertexNeighborsOfVertex(a, nearA);
  mesh.GetVertexNeighborsOfVertex(b, nearB);
  // Each triangle at the side from a to b accounts for one common neighbour. With two triangles
  // and three common neighbours, the edges to the third would fall together without a triangle
  // between them, so the merge is refused.
  if (VRKRawCollint::Intersection(nearA, nearB).Size() != between.Size()) return false;
  // An inner side between two border vertices would shrink to a point at which two parts of the
  // terrain merely touch.
  if (between.Size() > 1 && mesh.IsBoundaryVertex(a) && mesh.IsBoundaryVertex(b)) return false;
  for (const int t : between) mesh.RemoveTriangle(t);
  const std::span<const int> around = mesh.GetFacetNeighborsOfVertex(b);
  // The triangles between are gone by now, so none gets a twice. The numbers are copied because
  // SetTriangle may alter the list under the span.
  for (const int t : std::vector<int>(around.begin(), around.end())) {
    std::array<int, 3> corners = mesh.GetTriangle(t);
    std::replace(corners.begin(), corners.end(), b, a);
    mesh.SetTriangle(t, corners[0], corners[1], corners[2]);
  }
  return true;
}

// But for the last digits, in which points computed on two sides of a vertical wall differ.
bool AreAtOnePoint(const VRKMathPoint& a, const VRKMathPoint& b) {
  constexpr double kLastDigits = 1e-15;  // of the coordinates
  // The limit grows with the coordinates: it is 5e-9 where their absolute values add up to
  // 5,000,000.
  return a.DistanceTo(b) <= kLastDigits * (std::abs(a.x) + std::abs(a.y) + std::abs(a.z));
}

// This one and the next give whether the mesh has changed.
bool MergeCornersAtOnePoint(VRKIPolyMesh& mesh, int triangle) {
  const std::array<int, 3> corners = mesh.GetTriangle(triangle);
  const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(triangle);
  for (int k = 0; k < 3; ++k) {
    const auto [a, b] = std::minmax(corners[k], corners[(k + 1) % 3]);
    if (AreAtOnePoint(p[k], p[(k + 1) % 3]) && Merge(mesh, a, b)) return true;
  }
  return false;
}

bool Repair(VRKIPolyMesh& mesh, int triangle, double smallest) {
  if (MergeCornersAtOnePoint(mesh, triangle)) return true;
  const std::array<int, 3> corners = mesh.GetTriangle(triangle);
  const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(triangle);
  int side = 0;  // the longest, from corner `side` to the next
  for (int k = 1; k < 3; ++k)
    if (p[k].SquareDistanceTo(p[(k + 1) % 3]) > p[side].SquareDistanceTo(p[(side + 1) % 3])) side = k;
  const int a = corners[side], b = corners[(side + 1) % 3], c = corners[(side + 2) % 3];
  const int across = mesh.GetTriangleNeighbors(triangle)[side];
  if (across == 0) return mesh.RemoveTriangle(triangle) == S_OK;

  const int d = VRKFacetThirdVertex(mesh.GetTriangle(across), a, b);
  // If c and d are already joined, the exchange would put further triangles on that edge.
  if (d == c || mesh.IsEdge(c, d)) return false;
  const VRKMathPoint pa = mesh.GetVertexPosition(a), pb = mesh.GetVertexPosition(b),
                     pc = mesh.GetVertexPosition(c), pd = mesh.GetVertexPosition(d);
  const bool areSound = VRKFacetDoubledArea({pa, pd, pc}).Norm() >= smallest &&
                        VRKFacetDoubledArea({pd, pb, pc}).Norm() >= smallest;
  // Without two sound triangles the diagonal must at least get shorter, so that exchanges cannot
  // swap back and forth.
  if (!areSound && !(pc.DistanceTo(pd) < pa.DistanceTo(pb))) return false;
  // The outer sides keep their direction: (a, b, c) and (b, a, d) become (a, d, c) and (d, b, c).
  mesh.SetTriangle(triangle, a, d, c);
  mesh.SetTriangle(across, d, b, c);
  return true;
}

}  // namespace

bool MergeDoubledPoints(VRKIPolyMesh& mesh) {
  bool hasChanged = false;
  for (int t = 1; t <= mesh.GetMaxTriangleIndex(); ++t)
    if (mesh.IsValidTriangle(t) && MergeCornersAtOnePoint(mesh, t)) hasChanged = true;
  return hasChanged;
}

bool IsThin(const std::array<VRKMathPoint, 3>& triangle, double doubledArea) {
  const auto& [a, b, c] = triangle;
  // The doubled area is the longest side times the height: for 10 and 1 it is 10, just within 0.1
  // times 100.
  return doubledArea <= 0.1 * std::max({a.SquareDistanceTo(b), b.SquareDistanceTo(c), c.SquareDistanceTo(a)});
}

bool IsSliver(const VRKIPolyMesh& mesh, int triangle, double smallestDoubledArea) {
  const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(triangle);
  const double area = VRKFacetDoubledArea(p).Norm();
  return area < smallestDoubledArea && IsThin(p, area);
}

void RepairSlivers(VRKIPolyMesh& mesh, double smallestDoubledArea) {
  constexpr int kMostRounds = 50;
  std::vector<int> slivers;
  for (const int t : mesh.GetTriangleIterator())
    if (IsSliver(mesh, t, smallestDoubledArea)) slivers.push_back(t);
  bool hasChanged = true;
  for (int round = 0; round < kMostRounds && hasChanged; ++round) {
    hasChanged = false;
    std::vector<int> next;  // the exchange may have made its neighbour a sliver
    for (const int t : slivers) {
      if (!mesh.IsValidTriangle(t) || !IsSliver(mesh, t, smallestDoubledArea)) continue;
      const std::array<int, 3> neighbours = mesh.GetTriangleNeighbors(t);
      // Kept even when the repair fails, since a change nearby may make it possible in the next
      // round.
      next.push_back(t);
      if (!Repair(mesh, t, smallestDoubledArea)) continue;
      hasChanged = true;
      for (const int neighbour : neighbours)
        if (neighbour != 0) next.push_back(neighbour);
    }
    std::sort(next.begin(), next.end());
    next.erase(std::unique(next.begin(), next.end()), next.end());
    slivers = std::move(next);
  }
}
