#include "kernels/form_distances.h"
#include "segmentation_steps/form_choice.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/start_circles.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_topology.h"

namespace {

constexpr std::size_t kMostInitsOnCoarseMesh = 10;

// Patches that come up on the way are visited too.
template <class Step>
void ForEachFreeSurface(SegmentationRun& run, Step&& step) {
  for (int id = 1; id <= run.segments.GetNbPatchs(); ++id)
    if (auto* patch = run.segments.GetPatchAs<VRKPolyFreeSurfPatch>(id); patch && patch->GetNbElements() > 0)
      step(*patch);
}

// The mean of the forms that the patch once had.
std::optional<InitialCircle> GetMeanSubZone(const VRKPolyFreeSurfPatch& patch) {
  if (patch._SubZones.empty()) return std::nullopt;
  InitialCircle mean;
  const VRKMathPoint origin = patch._SubZones.front().point1;
  VRKMathVector centre;
  for (const VRKPolyFreeSurfPatch::SubZone& zone : patch._SubZones) {
    mean.radius += (zone.radius1 + zone.radius2) / 2;
    centre += Lerp(zone.point1, zone.point2, 0.5) - origin;
    mean.axis += Dot(zone.axis, mean.axis) < 0 ? -zone.axis : zone.axis;
  }
  const auto count = static_cast<double>(patch._SubZones.size());
  mean.radius /= count;
  mean.centre = origin + centre / count;
  mean.axis.Normalize();
  return mean;
}

void ReplaceBy(SegmentationRun& run, int old, int found) {
  run.segments.RemovePatch(old);
  run._DetectedCanonicPatches.Append(found);
}

// The triangles of a patch that lie on a cylinder, when they are more than half of it but not all.
VRKRawCollint GetPartOnCylinder(const SegmentationRun& run, const PatchShape& shape,
                                const InitialCircle& circle) {
  const double exact = std::min(run.options._Tolerances._Exact / 10, circle.radius / 1000);
  VRKMapOfIntToInt isOn;
  for (const int facet : shape.facets) {
    const std::array<VRKMathPoint, 3> corners = run.mesh.GetTrianglePositions(facet);
    if (std::all_of(corners.begin(), corners.end(), [&](const VRKMathPoint& p) {
          return DistanceToCylinder(p, circle.radius, circle.centre, circle.axis) <= exact;
        }))
      isOn.Insert(facet, 1);
  }
  VRKRawCollint part;
  double area = 0;
  for (const auto& [facet, on] : isOn) {
    part.Append(facet);
    area += run._FacetAreas[facet];
  }
  return 2 * area > shape.area && part.Size() < shape.facets.Size() ? part : VRKRawCollint();
}

// A cylinder that came with a strip of its neighbour.
int DetectTypeOfPart(SegmentationRun& run, const PatchShape& shape, const TypeRequest& request) {
  for (const InitialCircle& circle : run._Inits) {
    const VRKRawCollint part = GetPartOnCylinder(run, shape, circle);
    if (part.Size() == 0) continue;
    if (const int found = DetectTypeOfPatch(run, PatchShape(run, part), request)) return found;
  }
  return 0;
}

void DetectCanonicsForms_2(SegmentationRun& run, double areaRatio) {
  ForEachFreeSurface(run, [&](const VRKPolyFreeSurfPatch& patch) {
    const int id = patch.GetId();
    run._Inits.clear();
    if (const auto mean = GetMeanSubZone(patch)) run._Inits.push_back(*mean);
    ComputeInitForNewton(run, id);
    if (run.options._CoarseMeshSet && run._Inits.size() > kMostInitsOnCoarseMesh)
      run._Inits.resize(kMostInitsOnCoarseMesh);
    run._CurrentPatch = id;
    run._CurrentMaxDist = 0;
    const PatchShape shape(run, patch.GetElements());
    TypeRequest request;
    request.areaRatio = areaRatio;
    if (const int found = DetectTypeOfPatch(run, shape, request))
      ReplaceBy(run, id, found);
    else if (const int part = DetectTypeOfPart(run, shape, request))
      run._DetectedCanonicPatches.Append(part);
  });
}

VRKPolyGeometricForm GetForm(const VRKPolyFreeSurfPatch::SubZone& zone) {
  VRKPolyGeometricForm form;
  if (zone.isCone)
    form.SetCone(zone.point1, zone.point2, zone.axis, zone.radius1, zone.radius2);
  else
    form.SetCylinder(zone.point1, zone.axis, zone.radius1);
  return form;
}

// Forms that were given up into the patch get their triangles back, as far as it still has them.
void RestoreSubZones(SegmentationRun& run) {
  constexpr std::size_t kMost = 5;  // more of them are the pieces of a free form
  run._Inits.clear();               // they belong to another patch
  ForEachFreeSurface(run, [&](VRKPolyFreeSurfPatch& patch) {
    if (patch._SubZones.size() > kMost) return;
    const int id = patch.GetId();
    for (const VRKPolyFreeSurfPatch::SubZone& zone : std::exchange(patch._SubZones, {})) {
      VRKRawCollint facets;
      for (const int facet : zone.facets)
        if (run.segments.GetElementPatch(facet) == id) facets.Append(facet);
      if (facets.Size() == 0) continue;
      const PatchShape shape(run, facets);
      run._DetectedCanonicPatches.Append(GiveForm(run, facets, SettleForm(run, shape, GetForm(zone))));
    }
    if (patch.GetNbElements() == 0) run.segments.RemovePatch(id);
  });
}

bool HasTypedNeighbour(const SegmentationRun& run, int id) {
  const VRKRawCollint neighbours = run.segments.GetPatchNeighbors(id);
  return std::any_of(neighbours.begin(), neighbours.end(),
                     [&](int neighbour) { return !run.segments.GetPatch(neighbour)->IsFreeSurf(); });
}

bool CurvesLikeTorus(const PatchShape& shape) {
  constexpr double kMost = 90;
  const std::vector<QuadricCurvature> curvatures = ComputeCurvatures(shape);
  return !curvatures.empty() && GetShare(curvatures, [](const QuadricCurvature& c) {
                                  return c.shape == 2 || c.shape == 3 || c.shape == 7 || c.shape == 8;
                                }) > kMost;
}

// The radius of a sphere near the patch; none for a patch that cannot be a torus. In the late stages only the
// fit decides: no quadric follows a closed ring.
std::optional<double> GetSphereRadius(const SegmentationRun& run, const PatchShape& shape) {
  constexpr double kLargestRadius = 500;
  if (run._LateStages) return 0;
  const auto sphere = ApproximatePatchBySphere(shape.points, shape.normals);
  if (!sphere || !(sphere->radius <= kLargestRadius) || !CurvesLikeTorus(shape)) return std::nullopt;
  return sphere->radius;
}

bool IsTorus(const PatchShape& shape, const VRKPolyGeometricForm& form) {
  constexpr double kMost = 90;
  VRKMathPoint centre;
  VRKMathVector axis;
  double minor = 0, major = 0;
  form.GetTorusParameters(centre, axis, minor, major);
  const double tolerance = major > 100 ? 0.1 : major / 100;
  if (MeasureForm(form, shape.points, tolerance).within <= kMost ||
      MeasureForm(form, shape.centres, tolerance).largest > major / 10)
    return false;
  // A chamfer lies on a thin ring as well.
  const auto cone = FitClosestCone(shape);
  return !cone || MeasureForm(*cone, shape.points, 0).largest > MeasureForm(form, shape.points, 0).largest;
}

void DetectTori(SegmentationRun& run) {
  run._Inits.clear();
  ForEachFreeSurface(run, [&](const VRKPolyFreeSurfPatch& patch) {
    const int id = patch.GetId();
    if (!HasTypedNeighbour(run, id) || BoundaryFacetsOfPatch(run, patch).Size() == patch.GetNbElements())
      return;
    const PatchShape shape(run, patch.GetElements());
    const auto sphereRadius = GetSphereRadius(run, shape);
    if (!sphereRadius) return;
    const auto torus = FitClosestTorus(shape, FoundInitForDetectTorus(run, id, *sphereRadius));
    if (torus && IsTorus(shape, *torus))
      ReplaceBy(run, id, GiveForm(run, shape.facets, SettleForm(run, shape, *torus)));
  });
}

}  // namespace

void NewMethodForDetectCanonicsForms(SegmentationRun& run, double areaRatio) {
  DetectCanonicsForms_2(run, areaRatio);
  if (run._LateStages) {  // whole patches come first: restored forms cut them up again
    RestoreSubZones(run);
    DetectCanonicsForms_2(run, areaRatio);
  }
  if (run._TorusOnFreeSurf) DetectTori(run);
  if (run._DetectedCanonicPatches.Size() > 1) run._SecondAnalysisRound = true;
}
