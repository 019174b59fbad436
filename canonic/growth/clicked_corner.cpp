/*
 * Searches the flat faces that touch the seed's own flat region, if only in a vertex, for turned
 * corners, and returns the first corner that contains the seed, with the form found for its group.
 */
#include "growth/clicked_corner.h"

#include "mesh_tools/facet_sets.h"
#include "part_surface/turned_corners.h"

std::optional<FormRegion> FindClickedCorner(ExpansionRun& run) {
  if (run.IsNoisy()) return std::nullopt;
  const VRKRawCollint facet = GetFlatRegion(run, run._SeedTriangle).triangles;
  VRKNumberSet isMet(facet);
  // Where triangles of a chamfer fan out, some meet the flat face in one vertex only.
  for (const int v : GetVerticesOfFacets(run._Mesh, facet))
    for (const int next : run._Mesh.GetFacetNeighborsOfVertex(v)) {
      // Whole faces are entered as met, so each is searched once, however many of its triangles
      // touch the region.
      if (isMet.Contains(next)) continue;
      const VRKRawCollint& face = GetFlatRegion(run, next).triangles;
      for (const int met : face) isMet.Insert(met);
      for (const TurnedCorners& turned : FindTurnedCorners(run._Mesh, face, run._PlaneError))
        for (const VRKRawCollint& corner : turned.corners)
          if (corner.Locate(run._SeedTriangle) != 0) return FormRegion{OrderedNumbers(corner), turned.form};
    }
  return std::nullopt;
}
