/*
 * Takes triangles that do not belong to their patch out of it, so that the form left behind
 * describes what remains. CorrectionConeCylinder_SagError goes from one stage to the next: cones
 * are refitted, cylinders and cones are cut at creases, then stray triangles are freed from tori,
 * spheres and cylinders. CorrectionPatchs_SagError peels small folded triangles off patches.
 * Triangles leave either through PeelOut, which grows regions from them, or through
 * MoveToFreeSurface, which gathers them in one new patch.
 */
#include "kernels/folded_angle.h"
#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/facet_propagation.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"
#include "system/parallel.h"

namespace {

// Every bad triangle that still lies in the patch starts a region, which becomes a patch.
VRKRawCollint PeelOut(SegmentationRun& run, int id, const VRKRawCollint& bad, PropagationMode mode,
                      double growthAngle, bool onlyFreeSurfaces) {
  VRKRawCollint found;
  // The owner is asked again for each triangle, since a region grown from an earlier one may have
  // taken it. If 5 and 6 are bad and the region from 5 takes in 6, then 6 starts none.
  for (const int facet : bad)
    if (run.segments.GetElementPatch(facet) == id)
      found.Append(PropagateFacet(run, mode, facet, growthAngle, onlyFreeSurfaces));
  return found;
}

// All the triangles go into one new patch, whether or not they touch each other. An empty list
// returns first, so that no patch is made without triangles.
void MoveToFreeSurface(SegmentationRun& run, const VRKRawCollint& facets) {
  if (facets.Size() == 0) return;
  const int id = run.segments.AddFreeSurfPatch().GetId();
  for (const int facet : facets) MoveFacetToPatch(run, facet, id);
}

// Only neighbours with the same owner are passed to the predicate, so a sharp edge on the border
// between two patches does not count.
template <class Holds>
bool HasNeighbourInPatch(const SegmentationRun& run, int facet, Holds&& holds) {
  const int owner = run.segments.GetElementPatch(facet);
  const VRKTrianglesBeside neighbours(run.mesh, facet);
  return std::any_of(neighbours.begin(), neighbours.end(),
                     [&](int next) { return run.segments.GetElementPatch(next) == owner && holds(next); });
}

// Takes the cone that fits the vertices best when it is nearly the same one.
void RefitCone(const SegmentationRun& run, VRKPolyBandPatch& patch) {
  constexpr double kSameAxis = 5, kSameRadius = 0.01;  // degrees; of the radius
  const auto& before = std::get<TruncatedCone>(patch._Form);
  const PatchShape shape(run, patch.GetElements());
  const auto fit = FitCone(shape.fitPoints, {before.centre1, before.axis, 0}, kConeIterations);
  // Either the fit or the truncation may give nothing; the patch then keeps the cone it has.
  auto cone = fit ? Truncate(*fit, shape.points) : std::nullopt;
  if (!cone || FoldedAngle(cone->axis, before.axis) > kSameAxis) return;
  if (before.radius1 < before.radius2) {  // keeps the order of the ends
    std::swap(cone->radius1, cone->radius2);
    std::swap(cone->centre1, cone->centre2);
  }
  // The radii are compared end by end, which is why the swap comes first. An end of radius 20 may
  // change by 0.2 at most, and one of radius 0 not at all. The last test refuses a cone whose
  // farthest vertex lies farther off than before.
  if (std::abs(cone->radius1 - before.radius1) <= kSameRadius * before.radius1 &&
      std::abs(cone->radius2 - before.radius2) <= kSameRadius * before.radius2 &&
      GetLargestDistance(*cone, shape.points) <= GetLargestDistance(before, shape.points))
    patch._Form = *cone;
}

// Cylinders and cones end at sharp edges. When most of one is cut off, the new free surface remembers it.
void CutAtCreases(SegmentationRun& run, int id, double foldAngle, double growthAngle) {
  constexpr double kMost = 0.75;
  constexpr int kFewest = 4;
  const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
  VRKRawCollint bad;
  // The list is complete before PeelOut runs, because moving triangles changes the owners that
  // HasNeighbourInPatch compares.
  for (const int facet : patch.GetElements())
    if (HasNeighbourInPatch(run, facet, [&](int next) {
          return run._FacetNormals[facet].AngleTo(run._FacetNormals[next]) >= foldAngle;
        }))
      bad.Append(facet);
  if (bad.Size() == 0) return;

  // These describe the patch before the cut and must be read before PeelOut takes triangles from
  // it; the shares below refer to them.
  const double area = EstimateAreaOfPatch(run, patch);
  const int nbFacets = patch.GetNbElements();
  const CanonicForm form = patch._Form;
  // Starting at 3, a region needs at least 4 triangles to be chosen. Without such a region the
  // number stays 0, which the null test below catches.
  int largest = 0, nbInLargest = kFewest - 1;
  for (const int found : PeelOut(run, id, bad, PropagationMode::FreeSurface, growthAngle, false))
    if (const int count = run.segments.GetPatch(found)->GetNbElements(); count > nbInLargest) {
      largest = found;
      nbInLargest = count;
    }
  auto* surface = run.segments.GetPatchAs<VRKPolyFreeSurfPatch>(largest);
  // One of the two shares is enough. Of 40 triangles 30 will do, and so will 10 large ones that
  // cover three quarters of the area.
  if (!surface || (nbInLargest < kMost * nbFacets && EstimateAreaOfPatch(run, *surface) < kMost * area))
    return;
  surface->_SubZones.push_back({form, surface->GetElements()});
}

// The triangles of a torus or sphere that lie much farther from it than those whose corners are on it.
void FreeTrianglesOffTorus(SegmentationRun& run, const VRKPolyGeometric2DPatch& torus) {
  const double onForm = run.lengths.Get(0.001), smallest = run.lengths.Get(0.01);
  double tolerance = 0;
  // A flat triangle with its corners on a curved form still sags away from it at its centre. The
  // largest such sag becomes the tolerance, but never less than the smallest length: with 0.01 for
  // that, sags up to 0.004 give 0.01 and sags up to 0.05 give 0.05.
  for (const int facet : torus.GetElements())
    if (const auto distance = DistanceFacetToPatch(run, facet, torus); distance->ofVertices <= onForm)
      tolerance = std::max({tolerance, distance->ofCentre, smallest});
  // No triangle has its corners on the form, so there is no sag to judge the others by and all of
  // them stay.
  if (tolerance == 0) return;
  VRKRawCollint bad;
  for (const int facet : torus.GetElements())
    if (DistanceFacetToPatch(run, facet, torus)->ofVertices > tolerance) bad.Append(facet);
  MoveToFreeSurface(run, bad);
}

// Normals on the side of a cylinder stand at 90 degrees to its axis. A triangle at 86 degrees
// stays, one at 84 goes, and so does an end face at 0.
void FreeTrianglesAcrossCylinder(SegmentationRun& run, const VRKPolyGeometric2DPatch& cylinder) {
  constexpr double kAcross = 85;  // degrees from the axis
  VRKRawCollint bad;
  for (const int facet : cylinder.GetElements())
    if (FoldedAngle(run._FacetNormals[facet], GetAxis(cylinder._Form)) < kAcross) bad.Append(facet);
  MoveToFreeSurface(run, bad);
}

}  // namespace

void CorrectionConeCylinder_SagError(SegmentationRun& run, double foldAngle, double growthAngle) {
  const VRKRawCollint patches = run.segments.GetPartition().GetSubSets();
  // Collections count from 1, hence the bounds. The patches can be refitted in parallel because
  // each call writes only the form of its own patch; the loops below move triangles between
  // patches and run one after the other.
  VRKParallelFor(1, patches.Size() + 1, [&](int i) {
    if (auto* cone = run.segments.GetPatchOn<TruncatedCone>(patches[i])) RefitCone(run, *cone);
  });
  // Comes after the refit, since a cut stores a copy of the form with the new free surface.
  for (const int id : patches)
    if (const auto* patch = run.segments.GetPatch(id); patch->IsCylinder() || patch->IsCone())
      CutAtCreases(run, id, foldAngle, growthAngle);
  for (const int id : patches) {
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
    if (patch.IsTorus() || patch.IsSphere()) FreeTrianglesOffTorus(run, patch);
    if (patch.IsCylinder()) FreeTrianglesAcrossCylinder(run, patch);
  }
}

namespace {

// Small triangles that stand at a sharp angle to a neighbour in the patch.
VRKRawCollint GetSmallFoldedTriangles(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch,
                                      double foldAngle) {
  constexpr double kNoSize = 1e-9, kMuchLarger = 2, kAcross = 45;
  const VRKRawCollint facets = patch.GetElements();
  double largest = 0;
  for (const int facet : facets) largest = std::max(largest, run._FacetMedians[facet]);
  VRKRawCollint folded;
  for (const int facet : facets) {
    const double size = run._FacetMedians[facet];
    // With a largest median of 10, a triangle of 5 or less is small and one of 6 is passed over.
    // Triangles of almost no size stay where they are.
    if (size < kNoSize || largest < kMuchLarger * size) continue;
    // A normal more than 45 degrees from the axis faces sideways, as the side of the cylinder
    // does, so only triangles that face along the axis can be folded ones here.
    if (patch.IsCylinder() && FoldedAngle(run._FacetNormals[facet], GetAxis(patch._Form)) > kAcross) continue;
    if (HasNeighbourInPatch(run, facet, [&](int next) {
          return FoldedAngle(run._FacetNormals[facet], run._FacetNormals[next]) >= foldAngle;
        }))
      folded.Append(facet);
  }
  return folded;
}

}  // namespace

void CorrectionPatchs_SagError(SegmentationRun& run, SagCorrection mode, double foldAngle, double growthAngle,
                               bool onlyFreeSurfaces) {
  const bool onlyPlanes = mode == SagCorrection::Planes;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
    if (onlyPlanes && !patch.IsPlane() && !patch.IsPlanar()) continue;
    // The folded triangles are all found before the first one moves. An empty list leaves the
    // patch as it is.
    PeelOut(run, id, GetSmallFoldedTriangles(run, patch, foldAngle),
            onlyPlanes ? PropagationMode::Planar : PropagationMode::FreeSurface, growthAngle,
            onlyFreeSurfaces);
  }
}
