#include "patch_growing/touching_bodies.h"

#include <algorithm>

#include "mesh/facet_geometry.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/number_set.h"

namespace {

// The triangles on a common side, seen along it.
class SharedSide {
 public:
  SharedSide(const VRKIPolyMesh& mesh, int triangle, int side, const VRKTrianglesBeside& others) {
    const std::array<int, 3> corners = mesh.GetTriangle(triangle);
    const int from = corners[side], to = corners[(side + 1) % 3];
    const VRKMathPoint origin = mesh.GetVertexPosition(from);
    const VRKMathVector along = (mesh.GetVertexPosition(to) - origin).Normalized();
    const auto getThird = [&](int t) {
      return mesh.GetVertexPosition(VRKFacetThirdVertex(mesh.GetTriangle(t), from, to)) - origin;
    };
    const VRKMathVector x = Cross(along, getThird(triangle)), y = Cross(along, x);
    const auto add = [&](int t) {
      const std::array<int, 3> c = mesh.GetTriangle(t);
      const VRKMathVector across = Cross(along, getThird(t));
      m_Leaves.push_back(
          {t, std::atan2(Dot(across, y), Dot(across, x)), c[(VRKFacetCorner(c, from) + 1) % 3] == to});
    };
    add(triangle);
    for (const int t : others) add(t);
  }

  // The one that the first triangle goes on to; 0 when the triangles do not all pair up.
  int GetNextOfFirst() const {
    const auto isPaired = [&](const Leaf& leaf) {
      const Leaf* next = GetNext(leaf);
      return next && GetNext(*next) == &leaf;
    };
    return std::ranges::all_of(m_Leaves, isPaired) ? GetNext(m_Leaves[0])->triangle : 0;
  }

 private:
  struct Leaf {
    int triangle;
    double angle;    // radians round the side
    bool runsAlong;  // its material then lies at smaller angles, else at larger ones
  };

  const Leaf* GetNext(const Leaf& leaf) const {
    constexpr double kThinnest =
        0.01;  // radians: faces of two bodies that lie on each other have none between
    const Leaf* next = nullptr;
    double least = 0;
    for (const Leaf& other : m_Leaves) {
      if (other.runsAlong == leaf.runsAlong) continue;
      double turn = leaf.runsAlong ? leaf.angle - other.angle : other.angle - leaf.angle;
      while (turn < kThinnest) turn += 2 * VRKPI;
      if (next && turn >= least) continue;
      next = &other;
      least = turn;
    }
    return next;
  }

  std::vector<Leaf> m_Leaves;
};

// Across a side of a triangle, on the same body as far as that shows.
VRKRawCollint GetTrianglesOfBody(const VRKIPolyMesh& mesh, int triangle, int side) {
  const VRKTrianglesBeside all(mesh, triangle, side);
  const int next = all.end() - all.begin() > 1 ? SharedSide(mesh, triangle, side, all).GetNextOfFirst() : 0;
  return next != 0 ? VRKRawCollint{next} : VRKRawCollint(std::vector<int>(all.begin(), all.end()));
}

// The triangles round a vertex that belong together, from one of them.
VRKRawCollint GetFan(const VRKIPolyMesh& mesh, int vertex, int triangle) {
  NumberSet fan;
  fan.Add(triangle);
  for (int i = 1; i <= fan.GetSize(); ++i) {
    const int t = fan.GetNumbers()[i], corner = VRKFacetCorner(mesh.GetTriangle(t), vertex);
    for (const int side : {corner, (corner + 2) % 3}) fan.Add(GetTrianglesOfBody(mesh, t, side));
  }
  return fan.GetNumbers();
}

// Each fan at a corner but the first gets a corner of its own.
void SplitCorner(const VRKIPolyMesh& mesh, int vertex, VRKPolyPtr<VRKIPolyMesh>& apart) {
  VRKNumberSet isMet;
  for (const int t : mesh.GetFacetNeighborsOfVertex(vertex)) {
    if (isMet.Contains(t)) continue;
    const VRKRawCollint fan = GetFan(mesh, vertex, t);
    const bool isFirst = t == mesh.GetFacetNeighborsOfVertex(vertex)[0];
    if (!isFirst && !apart) apart = VRKPolyMeshCopier::Copy(mesh);
    const int own = isFirst ? vertex : apart->AddVertex(mesh.GetVertexPosition(vertex));
    for (const int member : fan) {
      isMet.Insert(member);
      if (isFirst) continue;
      std::array<int, 3> corners = apart->GetTriangle(member);
      std::ranges::replace(corners, vertex, own);
      apart->SetTriangle(member, corners[0], corners[1], corners[2]);
    }
  }
}

}  // namespace

VRKPolyPtr<VRKIPolyMesh> SeparateTouchingBodies(const VRKIPolyMesh& mesh) {
  if (mesh.HasAtMostTwoTrianglesPerSide()) return {};
  VRKPolyPtr<VRKIPolyMesh> apart;
  VRKNumberSet isSplit;
  for (const int t : mesh.GetTriangleIterator())
    for (int side = 0; side < 3; ++side) {
      const VRKTrianglesBeside others(mesh, t, side);
      if (others.end() - others.begin() < 2) continue;
      for (const int corner : {side, (side + 1) % 3})
        if (const int vertex = mesh.GetTriangle(t)[corner]; isSplit.Insert(vertex))
          SplitCorner(mesh, vertex, apart);
    }
  return apart;
}
