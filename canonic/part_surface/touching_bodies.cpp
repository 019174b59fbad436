/*
 * Splits shared corners so that touching bodies come apart, then sorts the triangles into bodies.
 * A side with three or more triangles has both its ends looked at: the triangles round such a
 * corner are gathered into fans, and each fan after the first moves to a new corner, in a copy
 * made only when one is needed. GetBodies then divides the result into closed components and a
 * single rest of open ones.
 */
#include "part_surface/touching_bodies.h"

#include <algorithm>
#include <unordered_map>

#include "mesh/facet_geometry.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/components.h"
#include "mesh_tools/shared_side.h"
#include "part_surface/ordered_numbers.h"

namespace {

// The sides round a vertex that more than two triangles share, by their other ends.
using SharedSides = std::unordered_map<int, VRKSharedSide>;

// Across a side of a triangle, on the same body as far as that shows.
VRKRawCollint GetTrianglesOfBody(const VRKIPolyMesh& mesh, int triangle, int side, int otherEnd,
                                 SharedSides& shared) {
  const VRKTrianglesBeside all(mesh, triangle, side);
  if (all.end() - all.begin() > 1) {
    // How a crowded side pairs up is settled once and kept, so all its triangles ask the same
    // answer. The map serves a single vertex, which is why the other end is enough as a key.
    const auto& known = shared.try_emplace(otherEnd, mesh, triangle, side, all).first->second;
    if (known.IsBetweenBodies()) return {known.GetNext(triangle)};
  }
  return VRKRawCollint(std::vector<int>(all.begin(), all.end()));
}

// The triangles round a vertex that belong together, from one of them.
VRKRawCollint GetFan(const VRKIPolyMesh& mesh, int vertex, int triangle, SharedSides& shared) {
  OrderedNumbers fan;
  fan.Add(triangle);
  // The list grows while it is walked; the walk ends when no neighbour is new.
  for (int i = 1; i <= fan.GetSize(); ++i) {
    const int t = fan.GetNumbers()[i];
    const std::array<int, 3> corners = mesh.GetTriangle(t);
    // Side k runs from corner k to the next one. With the vertex at corner 1, the sides that meet
    // there are 1 and 0, and their other ends are corners 2 and 0.
    const int corner = VRKFacetCorner(corners, vertex), next = (corner + 1) % 3, last = (corner + 2) % 3;
    fan.Add(GetTrianglesOfBody(mesh, t, corner, corners[next], shared));
    fan.Add(GetTrianglesOfBody(mesh, t, last, corners[last], shared));
  }
  return fan.GetNumbers();
}

// Each fan at a corner but the first gets a corner of its own.
void SplitCorner(const VRKIPolyMesh& mesh, int vertex, VRKPolyPtr<VRKIPolyMesh>& apart) {
  VRKNumberSet isMet;
  SharedSides shared;
  for (const int t : mesh.GetFacetNeighborsOfVertex(vertex)) {
    if (isMet.Contains(t)) continue;
    const VRKRawCollint fan = GetFan(mesh, vertex, t, shared);
    const bool isFirst = t == mesh.GetFacetNeighborsOfVertex(vertex)[0];
    if (!isFirst && !apart) apart = VRKPolyMeshCopier::Copy(mesh);
    const int own = isFirst ? vertex : apart->AddVertex(mesh.GetVertexPosition(vertex));
    for (const int member : fan) {
      isMet.Insert(member);
      if (isFirst) continue;
      // Taken from the copy, not from the mesh: another corner of this triangle may have been
      // replaced there already.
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
  // Fans are read from the unchanged mesh, so a second run at a vertex would find them again and
  // add corners twice.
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

namespace {

bool IsClosed(const VRKIPolyMesh& mesh, const VRKRawCollint& component) {
  return std::ranges::all_of(component, [&](int t) {
    // 0 stands for no triangle beyond that side.
    const std::array<int, 3> beside = mesh.GetTriangleNeighbors(t);
    return std::ranges::count(beside, 0) == 0;
  });
}

}  // namespace

std::vector<MeshBody> GetBodies(const VRKIPolyMesh& mesh) {
  const VRKPolyPtr<VRKIPolyMesh> apart = SeparateTouchingBodies(mesh);
  const VRKIPolyMesh& separate = apart ? *apart : mesh;
  std::vector<MeshBody> bodies;
  VRKRawCollint open;
  for (VRKRawCollint& component : VRKPolyMeshComponentOper::Run(separate))
    if (IsClosed(separate, component))
      bodies.push_back({std::move(component), {}});
    else
      open.Append(component);
  std::ranges::sort(open);
  if (open.Size() > 0) bodies.push_back({std::move(open), {}});
  // A single body needs no mesh of its own unless corners were split, as the given mesh then still
  // joins them.
  if (bodies.size() > 1 || apart)
    for (MeshBody& body : bodies) body.mesh = VRKPolyMeshCopyOper().Run(separate, body.triangles);
  return bodies;
}
