#include "mesh_tools/shared_side.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "mesh/facet_geometry.h"

namespace {

struct Leaf {
  double angle;  // radians round the side, from 0 to a full turn
  bool ends;     // a body, which lies before it; else it begins one
  int triangle;
};

// Square to a side and to a triangle on it. A sliver, as modellers leave on sides that they have split,
// points anywhere: what counts is the surface beyond it.
VRKMathVector GetAcross(const VRKIPolyMesh& mesh, int triangle, int from, int to) {
  constexpr double kSliver = 1e-5;   // width by length, as rounded to single precision
  constexpr int kMostSlivers = 100;  // in a row
  const VRKMathPoint origin = mesh.GetVertexPosition(from);
  const VRKMathVector side = mesh.GetVertexPosition(to) - origin;
  VRKMathVector across;
  for (int i = 0; i < kMostSlivers && triangle != 0; ++i) {
    const std::array<int, 3> corners = mesh.GetTriangle(triangle);
    const int third = VRKFacetThirdVertex(corners, from, to);
    const VRKMathPoint p = mesh.GetVertexPosition(third);
    across = Cross(side, p - origin);
    if (across.Norm() > kSliver * side.SquareNorm()) break;
    // On across the longer of its other sides.
    const bool isNearFrom =
        p.DistanceTo(mesh.GetVertexPosition(from)) < p.DistanceTo(mesh.GetVertexPosition(to));
    const int left = std::exchange(isNearFrom ? from : to, third);
    triangle = mesh.GetTriangleNeighbors(triangle)[(VRKFacetCorner(corners, left) + 1) % 3];
  }
  return across;
}

std::vector<Leaf> GetLeaves(const VRKIPolyMesh& mesh, int triangle, int side,
                            const VRKTrianglesBeside& others) {
  constexpr double kThinnest = 0.01;  // faces of two bodies that lie on each other have none between them
  const std::array<int, 3> corners = mesh.GetTriangle(triangle);
  const int from = corners[side], to = corners[(side + 1) % 3];
  const VRKMathVector along = (mesh.GetVertexPosition(to) - mesh.GetVertexPosition(from)).Normalized();
  const VRKMathVector x = GetAcross(mesh, triangle, from, to), y = Cross(along, x);
  std::vector<Leaf> leaves;
  const auto add = [&](int t) {
    const std::array<int, 3> c = mesh.GetTriangle(t);
    const bool ends = c[(VRKFacetCorner(c, from) + 1) % 3] == to;
    const VRKMathVector across = GetAcross(mesh, t, from, to);
    const double angle = std::atan2(Dot(across, y), Dot(across, x)) - (ends ? kThinnest : 0);
    leaves.push_back({angle < 0 ? angle + 2 * VRKPI : angle, ends, t});
  };
  add(triangle);
  for (const int t : others) add(t);
  // Of triangles that are there twice the lower ones are innermost, on all of their sides.
  std::ranges::sort(leaves, {}, [](const Leaf& leaf) {
    return std::tuple(leaf.angle, leaf.ends, leaf.ends ? leaf.triangle : -leaf.triangle);
  });
  return leaves;
}

}  // namespace

VRKSharedSide::VRKSharedSide(const VRKIPolyMesh& mesh, int triangle, int side,
                             const VRKTrianglesBeside& others) {
  const std::vector<Leaf> leaves = GetLeaves(mesh, triangle, side, others);
  std::vector<int> begun;
  for (const bool isFirstRound : {true, false})  // a body may lie across the start of the turn
    for (const Leaf& leaf : leaves) {
      if (!leaf.ends) {
        if (isFirstRound) begun.push_back(leaf.triangle);
      } else if (!begun.empty() && !m_Next.contains(leaf.triangle)) {
        m_Next.emplace(leaf.triangle, begun.back());
        m_Next.emplace(begun.back(), leaf.triangle);
        begun.pop_back();
      }
    }
  for (std::size_t i = 0; i < leaves.size(); ++i)
    m_IsBetweenBodies &= leaves[i].ends != leaves[(i + 1) % leaves.size()].ends;
}

int VRKSharedSide::GetNext(int triangle) const {
  const auto next = m_Next.find(triangle);
  return next != m_Next.end() ? next->second : 0;
}
