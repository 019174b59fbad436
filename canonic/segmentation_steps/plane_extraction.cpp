#include "kernels/form_measure.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/facets_on_form.h"
#include "segmentation_steps/start_circles.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

namespace {

// The largest region of a patch whose normals agree to one degree with that of some triangle in it. A region
// is grown from each triangle, but only where it can still win: a chain of larger steps between two triangles
// keeps them apart, and bounds the area. Where a region has been grown, triangles that agree with its first
// one to a fifth of a degree would give nearly the same.
VRKRawCollint FindFlatRegion(const SegmentationRun& run, int id) {
  constexpr double kCosineOfOne = 0.99984769515639123, kCosineOfTwo = 0.99939082701909573,
                   kCosineOfFifth = 0.99999390765779;
  const auto isParallel = [&](int a, int b, double cosine) {
    return run.segments.GetElementPatch(b) == id &&
           std::abs(Dot(run._FacetNormals[a], run._FacetNormals[b])) > cosine;
  };
  VRKHTable_K_D<int, double> bounds;
  VRKRawCollint best;
  double largest = 0;
  for (const int seed : run.segments.GetPatch(id)->GetElements()) {
    if (!bounds.Find(seed)) {
      const VRKRawCollint component = VRKWalkTriangles(
          run.mesh, {seed}, [&](int from, int next) { return isParallel(from, next, kCosineOfTwo); });
      const double area = GetArea(run, component);
      for (const int facet : component) bounds.Insert(facet, area);
    }
    if (!(bounds.Locate(seed) > largest)) continue;
    VRKRawCollint region =
        VRKWalkTriangles(run.mesh, {seed}, [&](int next) { return isParallel(seed, next, kCosineOfOne); });
    for (const int facet : region)
      if (isParallel(seed, facet, kCosineOfFifth)) bounds.Update(facet, 0);
    const double area = GetArea(run, region);
    if (!(area > largest)) continue;
    largest = area;
    best = std::move(region);
  }
  return best;
}

struct Region {
  VRKRawCollint facets;
  std::vector<VRKMathPoint> points;
  double area = 0;
};

// The region is most of the patch, or is meshed otherwise, or its vertices on the patch's border lie off the
// form. A region inside the patch tells nothing of that kind.
bool StandsOut(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch, const Region& region,
               double area) {
  constexpr double kOtherSize = 3, kOffForm = 3;  // ratios
  if (region.area > area / 2) return true;
  if (region.area <= area / 5) return false;
  VRKRawCollint border;
  for (const int vertex : GetVerticesOfFacets(run.mesh, region.facets)) {
    const auto& around = run.mesh.GetFacetNeighborsOfVertex(vertex);
    if (std::any_of(around.begin(), around.end(),
                    [&](int facet) { return run.segments.GetElementPatch(facet) != patch.GetId(); }))
      border.Append(vertex);
  }
  if (border.Size() == 0) return false;
  const double meanInside = region.area / region.facets.Size(),
               meanOutside = (area - region.area) / (patch.GetNbElements() - region.facets.Size());
  if (meanOutside > kOtherSize * meanInside || meanInside > kOtherSize * meanOutside) return true;
  if (patch.IsFreeSurf()) return false;
  const double distance = GetLargestDistance(patch._Form, GetPositions(run.mesh, border));
  return distance > run.lengths.Widen(kOffForm * GetLargestRadius(patch._Form) / 100);
}

// How far the border's own circles lie from it, where they are about as large as the form.
double GetTolerance(const SegmentationRun& run, std::span<const InitialCircle> circles, double radius) {
  constexpr double kSimilar = 5;
  double tolerance = VRKMathInfinite;
  for (const InitialCircle& circle : circles)
    if (std::max(radius / circle.radius, circle.radius / radius) <= kSimilar)
      tolerance = std::min(tolerance, circle.deviation);
  return run.lengths.Widen(
      std::min(std::isfinite(tolerance) ? tolerance : radius / 100, 0.1 * run.lengths.unit));
}

// The patch's own form explains the region, or does so nearly as well as a plane: a gently curved cylinder is
// flat to one degree somewhere.
bool IsExplained(SegmentationRun& run, const VRKPolyGeometric2DPatch& patch, const Region& region) {
  constexpr double kMost = 90, kMuchCloser = 4;
  if (patch.IsFreeSurf()) return false;
  const double radius = GetLargestRadius(patch._Form);
  const FormMeasure ofVertices = MeasureForm(
      patch._Form, region.points, GetTolerance(run, ComputeInitForNewton(run, patch.GetId()), radius));
  std::vector<VRKMathPoint> centres;
  for (const int facet : region.facets)
    centres.push_back(VRKFacetCentroid(run.mesh.GetTrianglePositions(facet)));
  if (ofVertices.within >= kMost &&
      (patch.IsCone() || GetLargestDistance(patch._Form, centres) < radius / 10))
    return true;
  const auto plane = GetMeanPlane(run.mesh, region.facets, {});
  const double closeEnough = ofVertices.largest / kMuchCloser;
  return !plane || std::any_of(region.points.begin(), region.points.end(),
                               [&](const VRKMathPoint& p) { return plane->DistanceTo(p) > closeEnough; });
}

}  // namespace

bool ExtrairePlanDuCylindre(SegmentationRun& run, int id) {
  const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
  if (!patch || !(patch->IsFreeSurf() || patch->IsCylinder() || patch->IsCone())) return false;
  const VRKRawCollint facets = patch->GetElements();
  if (facets.Size() == 0 || facets.Size() > std::max(1000, run.mesh.GetNbTriangles() / 100)) return false;

  Region region;
  region.facets = FindFlatRegion(run, id);
  if (region.facets.Size() <= 1 || region.facets.Size() == facets.Size()) return false;
  region.points = GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, region.facets));
  region.area = GetArea(run, region.facets);
  const double area = EstimateAreaOfPatch(run, *patch);
  const bool isLarge = region.area >= run._AreaPercent / 10 && region.area >= area / 5;
  const bool isFold = patch->IsFreeSurf() && !FaceThreeDirections(run.mesh, facets);
  if (!isLarge && !isFold && !StandsOut(run, *patch, region, area)) return false;
  UpdateParametersOfPatch(run, id);  // the axis of few strips may lean, and leave one of them outside
  if (IsExplained(run, *patch, region)) return false;

  VRKPolyPlanarPatch& planar = run.segments.AddPlanarPatch();
  planar._Form = PlaneValues{{}, GetMeanNormal(run, region.facets)};
  for (const int facet : region.facets) {
    run._ExtractedPlaneFacets.Update(facet, run._ExtractedPlaneFacets.Size());
    MoveFacetToPatch(run, facet, planar.GetId());
  }
  SetMeanPlane(run.mesh, planar);
  UpdateParametersOfPatch(run, id);
  return true;
}

bool ExtrairePlanarPatch(SegmentationRun& run) {
  bool hasChanged = false;
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (ExtrairePlanDuCylindre(run, id)) hasChanged = true;
  AnalyseConnexity(run);
  return hasChanged;
}
