/*
 * Splits a region off the patch that holds a given triangle. The region is gathered first and
 * moved triangle by triangle afterwards; a new planar patch then gets its plane from the corners
 * and normals of what was taken.
 */
#include "segmentation_steps/facet_propagation.h"

#include "kernels/folded_angle.h"
#include "mesh_tools/triangle_walk.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

namespace {

bool MayGrow(const VRKPolyGeometric2DPatch& owner, PropagationMode mode, bool onlyFreeSurfaces) {
  if (mode == PropagationMode::Planar) return owner.IsPlane() || owner.IsPlanar();
  return !onlyFreeSurfaces || owner.IsFreeSurf();
}

// Each triangle is compared with the one it is reached from, not with the seed: under a limit of
// 10 degrees, three steps of 9 may reach one that is turned by 27.
VRKRawCollint Grow(const SegmentationRun& run, int seed, int owner, double degrees) {
  return VRKWalkTriangles(run.mesh, {seed}, [&](int from, int next) {
    return run.segments.GetElementPatch(next) == owner &&
           FoldedAngle(run._FacetNormals[from], run._FacetNormals[next]) < degrees;
  });
}

}  // namespace

int PropagateFacet(SegmentationRun& run, PropagationMode mode, int seed, double degrees,
                   bool onlyFreeSurfaces) {
  const int owner = run.segments.GetElementPatch(seed);
  if (owner == 0) return 0;
  // The walk must end before anything moves, since it asks which patch holds the triangles it
  // meets.
  const VRKRawCollint taken = MayGrow(*run.segments.GetPatch(owner), mode, onlyFreeSurfaces)
                                  ? Grow(run, seed, owner, degrees)
                                  : VRKRawCollint{seed};
  if (mode == PropagationMode::FreeSurface) {
    const int added = run.segments.AddFreeSurfPatch().GetId();
    for (const int facet : taken) MoveFacetToPatch(run, facet, added);
    return added;
  }
  VRKPolyPlanarPatch& planar = run.segments.AddPlanarPatch();
  for (const int facet : taken) MoveFacetToPatch(run, facet, planar.GetId());
  planar._Form = PlaneValues{GetMeanPoint(GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, taken))),
                             GetMeanNormal(run, taken)};
  return planar.GetId();
}
