#include "part_surface/facets_on_form.h"
#include "segmentation_steps/form_choice.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/start_circles.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_topology.h"
#include "system/parallel_collect.h"

namespace {

constexpr std::size_t kMostInitsOnCoarseMesh = 10;

std::vector<VRKPolyFreeSurfPatch*> GetFreeSurfaces(const SegmentationRun& run) {
  std::vector<VRKPolyFreeSurfPatch*> surfaces;
  for (int id = 1; id <= run.segments.GetNbPatchs(); ++id)
    if (auto* patch = run.segments.GetPatchAs<VRKPolyFreeSurfPatch>(id); patch && patch->GetNbElements() > 0)
      surfaces.push_back(patch);
  return surfaces;
}

// What is found in each free surface, looking at all of them at once. They can be given their forms one after
// the other then: that changes no other free surface.
template <class Find>
auto FindInFreeSurfaces(const std::vector<VRKPolyFreeSurfPatch*>& surfaces, Find&& find) {
  return VRKParallelEach(surfaces, [&](const VRKPolyFreeSurfPatch* surface) { return find(*surface); });
}

// The mean of the cylinders, and of the cones taken for cylinders, that the patch once was.
std::optional<InitialCircle> GetMeanSubZone(const VRKPolyFreeSurfPatch& patch) {
  if (patch._SubZones.empty()) return std::nullopt;
  InitialCircle mean;
  const VRKMathPoint origin = GetPoint(patch._SubZones.front().form);
  VRKMathVector centre;
  for (const VRKPolyFreeSurfPatch::SubZone& zone : patch._SubZones) {
    const auto cylinder = std::get<CylinderValues>(GetTrueForm(zone.form, {.leastTaper = VRKMathInfinite}));
    mean.radius += cylinder.radius;
    centre += cylinder.point - origin;
    mean.axis += Dot(cylinder.axis, mean.axis) < 0 ? -cylinder.axis : cylinder.axis;
  }
  const auto count = static_cast<double>(patch._SubZones.size());
  mean.radius /= count;
  mean.centre = origin + centre / count;
  mean.axis.Normalize();
  return mean;
}

struct FoundForm {
  CanonicForm form;
  VRKRawCollint facets;  // none: not found
};

// The patch goes when all its triangles do.
void Give(SegmentationRun& run, int old, const FoundForm& found) {
  if (found.facets.Size() == 0) return;
  run._DetectedCanonicPatches.Append(GiveForm(run, found.facets, found.form));
  if (run.segments.GetPatch(old)->GetNbElements() == 0) run.segments.RemovePatch(old);
}

// The triangles of a patch that lie on a cylinder, when they are more than half of it but not all.
VRKRawCollint GetPartOnCylinder(const SegmentationRun& run, const PatchShape& shape,
                                const InitialCircle& circle) {
  const double exact = run.lengths.Widen(std::min(run.lengths.exact / 10, circle.radius / 1000));
  const CylinderValues cylinder{circle.centre, circle.axis, circle.radius};
  VRKMapOfIntToInt isOn;
  for (const int facet : shape.facets)
    if (GetLargestDistance(cylinder, run.mesh.GetTrianglePositions(facet)) <= exact) isOn.Insert(facet, 1);
  VRKRawCollint part;
  double area = 0;
  for (const auto& [facet, on] : isOn) {
    part.Append(facet);
    area += run._FacetAreas[facet];
  }
  return 2 * area > shape.area && part.Size() < shape.facets.Size() ? part : VRKRawCollint();
}

// A cylinder that came with a strip of its neighbour.
FoundForm FindTypeOfPart(const SegmentationRun& run, const PatchShape& shape, const TypeRequest& request) {
  for (const InitialCircle& circle : request.circles) {
    const VRKRawCollint part = GetPartOnCylinder(run, shape, circle);
    if (part.Size() == 0) continue;
    if (const auto form = FindType(run, PatchShape(run, part), request)) return {*form, part};
  }
  return {};
}

void DetectCanonicsForms_2(SegmentationRun& run, double areaRatio) {
  const std::vector<VRKPolyFreeSurfPatch*> surfaces = GetFreeSurfaces(run);
  const auto find = [&](const VRKPolyFreeSurfPatch& patch) {
    TypeRequest request;
    request.isLate = run._LateStages;
    request.areaRatio = areaRatio;
    request.largestChange = run._BandTolerance;
    if (const auto mean = GetMeanSubZone(patch)) request.circles.push_back(*mean);
    request.circles = ComputeInitForNewton(run, patch.GetId(), std::move(request.circles));
    if (run.options._CoarseMeshSet && request.circles.size() > kMostInitsOnCoarseMesh)
      request.circles.resize(kMostInitsOnCoarseMesh);
    const PatchShape shape(run, patch.GetElements());
    const auto form = FindType(run, shape, request);
    return form ? FoundForm{*form, shape.facets} : FindTypeOfPart(run, shape, request);
  };
  const std::vector<FoundForm> found = FindInFreeSurfaces(surfaces, find);
  for (std::size_t i = 0; i < surfaces.size(); ++i) Give(run, surfaces[i]->GetId(), found[i]);
}

// Forms that were given up into the patch get their triangles back, as far as it still has them.
void RestoreSubZones(SegmentationRun& run) {
  constexpr std::size_t kMost = 5;  // more of them are the pieces of a free form
  for (VRKPolyFreeSurfPatch* patch : GetFreeSurfaces(run)) {
    if (patch->_SubZones.size() > kMost) continue;
    const int id = patch->GetId();
    for (const VRKPolyFreeSurfPatch::SubZone& zone : std::exchange(patch->_SubZones, {})) {
      VRKRawCollint facets;
      for (const int facet : zone.facets)
        if (run.segments.GetElementPatch(facet) == id) facets.Append(facet);
      if (facets.Size() == 0) continue;
      const CanonicForm form = SettleForm(run, PatchShape(run, facets), zone.form, {});
      if (FollowForm(run.mesh, facets, form)) run._DetectedCanonicPatches.Append(GiveForm(run, facets, form));
    }
    if (patch->GetNbElements() == 0) run.segments.RemovePatch(id);
  }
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
  if (!sphere || !(sphere->radius <= kLargestRadius * run.lengths.largeUnit) || !CurvesLikeTorus(shape))
    return std::nullopt;
  return sphere->radius;
}

bool IsTorus(const SegmentationRun& run, const PatchShape& shape, const CanonicForm& torus) {
  constexpr double kMost = 90;
  const double ring = GetRadii(torus).second;
  if (MeasureForm(torus, shape.points, run.lengths.GetTolerance(ring)).within <= kMost ||
      GetLargestDistance(torus, shape.centres) > ring / 10)
    return false;
  // A chamfer lies on a thin ring as well. Here the nearer one is taken: rings may be rests of a ball whose
  // facets were cut, and grow into it.
  const auto cone = FitClosestCone(shape);
  return !cone || !FollowForm(run.mesh, shape.facets, *cone) ||
         GetLargestDistance(*cone, shape.points) > GetLargestDistance(torus, shape.points);
}

FoundForm FindTorus(SegmentationRun& run, const VRKPolyFreeSurfPatch& patch) {
  if (BoundaryFacetsOfPatch(run, patch).Size() == patch.GetNbElements()) return {};
  const PatchShape shape(run, patch.GetElements());
  const auto sphereRadius = GetSphereRadius(run, shape);
  if (!sphereRadius) return {};
  const auto torus = FitClosestTorus(shape, FoundInitForDetectTorus(run, patch.GetId(), *sphereRadius));
  if (!torus || !IsTorus(run, shape, *torus)) return {};
  const CanonicForm form = SettleForm(run, shape, *torus, {});
  return FollowForm(run.mesh, shape.facets, form) ? FoundForm{form, shape.facets} : FoundForm{};
}

// A form that is found may be the typed neighbour of the next surface.
void DetectTori(SegmentationRun& run) {
  const std::vector<VRKPolyFreeSurfPatch*> surfaces = GetFreeSurfaces(run);
  if (surfaces.empty()) return;
  run.GetTriangleTree();  // made by one thread
  const std::vector<FoundForm> found =
      FindInFreeSurfaces(surfaces, [&](const VRKPolyFreeSurfPatch& patch) { return FindTorus(run, patch); });
  for (std::size_t i = 0; i < surfaces.size(); ++i)
    if (const int id = surfaces[i]->GetId(); HasTypedNeighbour(run, id)) Give(run, id, found[i]);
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
