#include "segmentation_steps/facet_propagation.h"

#include "kernels/folded_angle.h"
#include "patches/patch_geometry.h"
#include "patches/patch_topology.h"

namespace {

bool MayGrow(const VRKPolyGeometric2DPatch& owner, PropagationMode mode, bool onlyFreeSurfaces) {
  if (mode == PropagationMode::Planar) return owner.IsPlane() || owner.IsPlanar();
  return !onlyFreeSurfaces || owner.IsFreeSurf();
}

VRKRawCollint Grow(const SegmentationRun& run, int seed, int owner, double degrees) {
  VRKRawCollint taken{seed}, queue;
  VRKMapOfIntToInt isQueued;
  isQueued.Insert(seed, 1);
  VRKMathVector reference;
  const auto take = [&](int facet) {
    reference = run._FacetNormals[facet];
    for (const int neighbour : run.mesh.GetTriangleNeighbors(facet))
      if (run.segments.GetElementPatch(neighbour) == owner && isQueued.Insert(neighbour, 1))
        queue.Append(neighbour);
  };
  take(seed);
  for (int i = 1; i <= queue.Size(); ++i) {
    const int facet = queue[i];
    if (!(FoldedAngle(reference, run._FacetNormals[facet]) < degrees)) continue;
    taken.Append(facet);
    take(facet);
  }
  return taken;
}

}  // namespace

int PropagateFacet(SegmentationRun& run, PropagationMode mode, int seed, double degrees,
                   bool onlyFreeSurfaces) {
  const int owner = run.segments.GetElementPatch(seed);
  if (owner == 0) return 0;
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
  planar._Normal = GetMeanNormal(run, taken);
  planar._Point = GetMeanPoint(GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, taken)));
  return planar.GetId();
}
