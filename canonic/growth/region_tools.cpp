/*
 * Cuts sets of triangles down to borders, pieces or remainders, and measures them. Where
 * connection or holes matter, the set is first copied to a mesh of its own, and the numbers found
 * in the copy are then translated back to those of the full mesh. Lists and their numbers count
 * from 1. A copy that fails gives an empty result.
 */
#include "growth/region_tools.h"

#include "growth/form_checks.h"
#include "kernels/scale_limit.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/components.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/holes.h"
#include "mesh_tools/triangle_walk.h"

VRKRawCollint GetBorderTriangles(const ExpansionRun& run, const OrderedNumbers& region) {
  VRKRawCollint border;
  for (const int triangle : region)
    if (std::ranges::any_of(VRKTrianglesBeside(run._Mesh, triangle),
                            [&](int t) { return !region.Contains(t); }))
      border.Append(triangle);
  return border;
}

VRKRawCollint KeepPieceOfSeed(const ExpansionRun& run, const VRKRawCollint& triangles, int seed) {
  const VRKNumberSet all(triangles);
  if (!all.Contains(seed)) return {};
  // The walk never leaves the set, so it finds just what is connected to the seed through
  // triangles of the set.
  const VRKNumberSet piece(VRKWalkTriangles(run._Mesh, {seed}, [&](int t) { return all.Contains(t); }));
  VRKRawCollint kept;  // in the given order
  for (const int triangle : triangles)
    if (piece.Contains(triangle)) kept.Append(triangle);
  return kept;
}

std::vector<BorderLoop> GetBorderLoops(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles) {
  // Kept in a variable, unlike in ChoosePiece, because it is asked below for the old numbers of
  // the copy's vertices.
  VRKPolyMeshCopyOper copier;
  const auto copy = copier.Run(mesh, triangles);
  if (!copy) return {};
  std::vector<BorderLoop> loops;
  for (const VRKRawCollint& hole : VRKPolyGetHolesOper::Run(*copy)) {
    BorderLoop& loop = loops.emplace_back();
    for (const int vertex : hole) {
      const int old = copier.GetOldVertex(vertex);
      // Adds the distance from the vertex appended last, so the closing edge counts because the
      // list names its first vertex again at the end.
      if (loop.vertices.Size() > 0)
        loop.length += mesh.GetVertexPosition(old).DistanceTo(
            mesh.GetVertexPosition(loop.vertices[loop.vertices.Size()]));
      loop.vertices.Append(old);
    }
  }
  return loops;
}

VRKRawCollint Without(const VRKRawCollint& triangles, const OrderedNumbers& unwanted) {
  VRKRawCollint kept;
  for (const int triangle : triangles)
    if (!unwanted.Contains(triangle)) kept.Append(triangle);
  return kept;
}

VRKRawCollint ChoosePiece(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles, bool ofFirst) {
  const auto copy = VRKPolyMeshCopyOper().Run(mesh, triangles);
  if (!copy) return {};
  const std::vector<VRKRawCollint> pieces = VRKPolyMeshComponentOper::Run(*copy);
  const auto isSmaller = [](const VRKRawCollint& a, const VRKRawCollint& b) { return a.Size() < b.Size(); };
  // Pieces are ordered by their lowest triangle.
  const auto chosen = ofFirst ? pieces.begin() : std::max_element(pieces.begin(), pieces.end(), isSmaller);
  VRKRawCollint kept;
  // Triangle t of the copy is the t-th of the given list.
  for (const int t : *chosen) kept.Append(triangles[t]);
  return kept;
}

double GetBoxDiagonalOfTriangles(const ExpansionRun& run, const VRKRawCollint& triangles) {
  return GetBoxOfFacets(run._Mesh, triangles).GetDiagonal();
}

// The smaller of two factors applies. Triangles with a box diagonal of 5 give 5 / 10 = 0.5, so a
// limit of 0.1 becomes 0.05 or less; the factor may also exceed 1 when both the model and the box
// are large.
double ScaleLimit(const ExpansionRun& run, const VRKRawCollint& triangles, double limit) {
  constexpr double kSmallFace = 10;  // for which a limit of its part is not too wide
  return limit *
         std::min(run._ModelDiagonal / kUsualBody, GetBoxDiagonalOfTriangles(run, triangles) / kSmallFace);
}
