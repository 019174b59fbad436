#include "mesh_tools/facet_sets.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_topology.h"

namespace {

// Three strips side by side, as a cylinder through them would have it.
struct Row {
  std::array<int, 3> planes;
  CylinderValues start;
};

VRKMathPoint GetMiddle(const SegmentationRun& run, int patch) {
  const VRKRawCollint facets = run.segments.GetPatch(patch)->GetElements();
  return GetMeanPoint(GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets)));
}

// With neighbours on both sides of the plane that lean away from it round one axis, by about as much.
std::optional<Row> FindRow(const SegmentationRun& run, int plane) {
  constexpr double kMostTurn = 15, kSameAxis = 30;  // degrees
  constexpr double kEven = 3, kAlike = 10;          // ratios of the turns, and of the areas
  const VRKPolyGeometric2DPatch& middle = *run.segments.GetPatch(plane);
  const VRKMathVector normal = GetAxis(middle._Form);
  const auto getNormal = [&](int id) {
    const VRKMathVector own = GetAxis(run.segments.GetPatch(id)->_Form);
    return Dot(own, normal) < 0 ? -own : own;
  };
  VRKRawCollint beside;
  for (const int next : run.segments.GetPatchNeighbors(plane)) {
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
    if (other.IsFlat() && getNormal(next).AngleTo(normal) < kMostTurn &&
        GetSizeRatio(EstimateAreaOfPatch(run, other), EstimateAreaOfPatch(run, middle)) < kAlike)
      beside.Append(next);
  }
  for (int i = 1; i <= beside.Size(); ++i)
    for (int j = i + 1; j <= beside.Size(); ++j) {
      const VRKMathVector first = getNormal(beside[i]), last = getNormal(beside[j]);
      const VRKMathVector before = Cross(first, normal), after = Cross(normal, last);
      if (!(before.AngleTo(after) < kSameAxis) || !(GetSizeRatio(before.Norm(), after.Norm()) < kEven))
        continue;
      const VRKMathVector axis = (before + after).Normalized();
      const double width = Dot(GetMiddle(run, beside[j]) - GetMiddle(run, beside[i]), Cross(axis, normal));
      const double radius = width / first.GetAngleTo(last);  // negative in a hollow
      return Row{{beside[i], plane, beside[j]},
                 {GetMiddle(run, plane) - radius * normal, axis, std::abs(radius)}};
    }
  return std::nullopt;
}

// Flat faces that lean towards each other may lie on a cylinder within the noise as well, but never closer.
// Here one form stands against three, where IsShown compares it with one.
bool IsCloserThanPlanes(const SegmentationRun& run, const CylinderValues& cylinder, const Row& row) {
  constexpr double kCloser = 0.7;
  double fromPlanes = 0, fromCylinder = 0;  // squares
  for (const int plane : row.planes) {
    const VRKRawCollint facets = run.segments.GetPatch(plane)->GetElements();
    const auto mean = GetMeanPlane(run.mesh, facets, {});
    if (!mean) return false;
    for (const VRKMathPoint& p : GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets))) {
      fromPlanes += std::pow(mean->DistanceTo(p), 2);
      fromCylinder += std::pow(GetDistance(cylinder, p), 2);
    }
  }
  return fromCylinder < kCloser * fromPlanes;
}

}  // namespace

void JoinPlanesToRounds(SegmentationRun& run) {
  constexpr std::size_t kFewest = 20;  // fewer vertices lie on a cylinder by chance
  if (run.lengths.noise == 0) return;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    if (!run.segments.IsPatchRegistred(id) || !run.segments.GetPatch(id)->IsFlat()) continue;
    const auto row = FindRow(run, id);
    if (!row) continue;
    VRKRawCollint facets;
    for (const int plane : row->planes) facets.Append(run.segments.GetPatch(plane)->GetElements());
    const PatchShape shape(run, facets);
    if (shape.points.size() < kFewest) continue;
    const auto cylinder = FitCylinder(shape.fitPoints, row->start, kRoundIterations);
    if (!cylinder ||
        GetLargestDistance(*cylinder, shape.points) > run.lengths.GetTolerance(cylinder->radius) ||
        !IsCloserThanPlanes(run, *cylinder, *row))
      continue;
    GiveForm(run, facets, *cylinder);
    for (const int plane : row->planes) run.segments.RemovePatch(plane);
  }
}
