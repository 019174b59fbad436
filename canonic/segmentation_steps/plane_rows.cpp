#include "kernels/algebraic_sphere.h"
#include "mesh_tools/facet_sets.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_topology.h"

namespace {

// A flat neighbour of a flat face.
struct Neighbour {
  int plane;
  VRKMathVector normal;  // to the same side as that of the face
  VRKMathPoint middle;
};

// Flat faces side by side that may be pieces of one round.
struct Group {
  VRKRawCollint planes;
  std::optional<CylinderValues> start;  // a cylinder near them, else they may be a ball
};

struct Round {
  VRKRawCollint planes, facets;  // its pieces, and their triangles
  CanonicForm form;
  double squares;  // see GetSquaresByPlanes
};

VRKMathPoint GetMiddle(const SegmentationRun& run, int patch) {
  const VRKRawCollint facets = run.segments.GetPatch(patch)->GetElements();
  return GetMeanPoint(GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets)));
}

// Those that lean by little and are about as large.
std::vector<Neighbour> FindNeighbours(const SegmentationRun& run, int plane) {
  constexpr double kMostTurn = 15, kAlike = 10;  // degrees; ratio of the areas
  const VRKPolyGeometric2DPatch& middle = *run.segments.GetPatch(plane);
  const VRKMathVector normal = GetAxis(middle._Form);
  std::vector<Neighbour> neighbours;
  for (const int next : run.segments.GetPatchNeighbors(plane)) {
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
    if (!other.IsFlat()) continue;
    const VRKMathVector axis = GetAxis(other._Form), own = Dot(axis, normal) < 0 ? -axis : axis;
    if (own.AngleTo(normal) < kMostTurn &&
        GetSizeRatio(EstimateAreaOfPatch(run, other), EstimateAreaOfPatch(run, middle)) < kAlike)
      neighbours.push_back({next, own, GetMiddle(run, next)});
  }
  return neighbours;
}

// A strip of a cylinder has neighbours on both sides that lean away from it round one axis, by about as much.
std::optional<Group> FindRow(const SegmentationRun& run, int plane, std::span<const Neighbour> neighbours) {
  constexpr double kSameAxis = 30, kEven = 3;  // degrees; ratio of the turns
  const VRKMathVector normal = GetAxis(run.segments.GetPatch(plane)->_Form);
  for (std::size_t i = 0; i < neighbours.size(); ++i)
    for (std::size_t j = i + 1; j < neighbours.size(); ++j) {
      const Neighbour &first = neighbours[i], &last = neighbours[j];
      const VRKMathVector before = Cross(first.normal, normal), after = Cross(normal, last.normal);
      if (!(before.AngleTo(after) < kSameAxis) || !(GetSizeRatio(before.Norm(), after.Norm()) < kEven))
        continue;
      const VRKMathVector axis = (before + after).Normalized();
      const double width = Dot(last.middle - first.middle, Cross(axis, normal));
      const double radius = width / first.normal.GetAngleTo(last.normal);  // negative in a hollow
      return Group{{first.plane, plane, last.plane},
                   CylinderValues{GetMiddle(run, plane) - radius * normal, axis, std::abs(radius)}};
    }
  return std::nullopt;
}

// A piece of a ball has neighbours all around that lean away from it, or all towards it in a hollow.
std::optional<Group> FindCap(const SegmentationRun& run, int plane, std::span<const Neighbour> neighbours,
                             bool isHollow) {
  constexpr int kFewest = 3;
  const VRKMathVector normal = GetAxis(run.segments.GetPatch(plane)->_Form);
  const VRKMathPoint middle = GetMiddle(run, plane);
  VRKRawCollint planes{plane};
  for (const Neighbour& next : neighbours)
    if ((Dot(next.normal - normal, next.middle - middle) < 0) == isHollow) planes.Append(next.plane);
  return planes.Size() >= kFewest ? std::optional(Group{planes, std::nullopt}) : std::nullopt;
}

// The squared distances of the points from a round, by those from the planes. Flat faces that lean towards
// each other may lie on it within the noise as well, but never closer. Here one form stands against several,
// where IsShown compares it with one.
double GetSquaresByPlanes(const SegmentationRun& run, const CanonicForm& form, const VRKRawCollint& planes) {
  double fromPlanes = 0, fromForm = 0;
  for (const int plane : planes) {
    const VRKRawCollint facets = run.segments.GetPatch(plane)->GetElements();
    const auto mean = GetMeanPlane(run.mesh, facets, {});
    if (!mean) return VRKMathInfinite;
    for (const VRKMathPoint& p : GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets))) {
      fromPlanes += std::pow(mean->DistanceTo(p), 2);
      fromForm += std::pow(GetDistance(form, p), 2);
    }
  }
  return fromForm / fromPlanes;
}

std::optional<Round> FitRound(const SegmentationRun& run, const Group& group) {
  constexpr std::size_t kFewest = 20;  // fewer vertices lie on a round by chance
  // Of the squares. A ball must be closer: one is near any low cone with a flat top.
  constexpr double kCylinder = 0.7, kBall = 0.5;
  VRKRawCollint facets;
  for (const int plane : group.planes) facets.Append(run.segments.GetPatch(plane)->GetElements());
  const PatchShape shape(run, facets);
  if (shape.points.size() < kFewest) return std::nullopt;
  std::optional<CanonicForm> form;
  if (group.start)
    form = FitCylinder(shape.fitPoints, *group.start, kRoundIterations);
  else if (const auto start = FitAlgebraicSphere(shape.points))
    form = FitSphere(shape.fitPoints, *start, kRoundIterations);
  if (!form || GetLargestDistance(*form, shape.points) > run.lengths.GetTolerance(GetSmallestRadius(*form)))
    return std::nullopt;
  const double squares = GetSquaresByPlanes(run, *form, group.planes);
  if (!(squares < (group.start ? kCylinder : kBall))) return std::nullopt;
  return Round{group.planes, facets, *form, squares};
}

}  // namespace

void JoinPlanesToRounds(SegmentationRun& run) {
  if (run.lengths.noise == 0) return;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    if (!run.segments.IsPatchRegistred(id) || !run.segments.GetPatch(id)->IsFlat()) continue;
    const std::vector<Neighbour> neighbours = FindNeighbours(run, id);
    std::optional<Round> closest;
    for (const auto& group : {FindRow(run, id, neighbours), FindCap(run, id, neighbours, false),
                              FindCap(run, id, neighbours, true)}) {
      const auto round = group ? FitRound(run, *group) : std::nullopt;
      if (round && (!closest || round->squares < closest->squares)) closest = round;
    }
    if (!closest) continue;
    GiveForm(run, closest->facets, closest->form);
    for (const int plane : closest->planes) run.segments.RemovePatch(plane);
  }
}
