/*
 * Finds what joins the ends of tubes, in three passes over one list of ends. Pairs of ends that
 * face each other give couplers first; a coupler that the axis of a third end meets is then
 * replaced by a tee; the ends still free are tried in pairs as elbows. The passes share the flag
 * "available" of each end: a junction clears it for the ends it uses, and later passes skip these,
 * so the order of the passes decides which junction wins.
 */
#include "cloud_primitives/junctions.h"

#include <algorithm>

#include "cloud_primitives/region_fits.h"

std::array<CylinderExtremity, 2> ComputeCylinderExtremities(TubePrimitive& tube) {
  const VRKMathVector& axis = tube._Cylinder.axis;
  // The axis may run either way between the ends. With axis (0,0,1), _End1 at z = 5 and _End2 at z
  // = 2 the product is -3, so the direction is (0,0,-1): the first end then looks up and the
  // second down, both out of the tube.
  const VRKMathVector direction = Dot(tube._End2 - tube._End1, axis) > 0 ? axis : -axis;
  return {CylinderExtremity{&tube, tube._End1, -direction, tube._Cylinder.radius},
          CylinderExtremity{&tube, tube._End2, direction, tube._Cylinder.radius}};
}

bool HaveSimilarRadii(const CylinderExtremity& a, const CylinderExtremity& b, double largestDifference) {
  // The difference is measured against the smaller radius, so the order of the ends does not
  // matter. With a limit of 0.2, radii 10 and 11.9 are similar, 10 and 12 are not.
  return std::abs(a.radius - b.radius) / std::min(a.radius, b.radius) < largestDifference;
}

namespace {

double GetDistanceToAxis(const VRKMathPoint& point, const CylinderExtremity& end) {
  // This is a distance only as long as the direction has length 1.
  return Cross(point - end.centre, end.direction).Norm();
}

bool AreFacing(const CylinderExtremity& a, const CylinderExtremity& b) {
  constexpr double kLargestRadiusDifference = 0.2;
  constexpr double kLargestAngle = 10 / VRKRadianToDegree;
  constexpr double kSmallestGap = 0.1, kLargestOffset = 0.5;  // in radii
  // The gap is tested along both directions, so each end must lie ahead of the other: tubes that
  // overlap or nearly touch give no coupler. For two radii of 50, the gap must be over 5 and the
  // offset from either axis under 25.
  const VRKMathVector between = b.centre - a.centre;
  return HaveSimilarRadii(a, b, kLargestRadiusDifference) &&
         Dot(a.direction, b.direction) < -std::cos(kLargestAngle) &&
         Dot(between, a.direction) > kSmallestGap * a.radius &&
         Dot(-between, b.direction) > kSmallestGap * b.radius &&
         GetDistanceToAxis(b.centre, a) < kLargestOffset * a.radius &&
         GetDistanceToAxis(a.centre, b) < kLargestOffset * b.radius;
}

// A coupler joins two ends that face each other with nothing else between them.
CouplerPrimitive* DetectCoupler(CloudDetection& run, const CylinderExtremity& a, const CylinderExtremity& b) {
  if (!AreFacing(a, b)) return nullptr;
  const VRKMathPoint middle = Lerp(a.centre, b.centre, 0.5);
  const double radius = (a.radius + b.radius) / 2, gap = a.centre.DistanceTo(b.centre);
  const VRKMathVector direction = (b.centre - a.centre).Normalized();
  const double reach = gap / 2 + run._ParamToleranceOnVertices;
  const std::vector<int> between =
      FindPointsRoundAxis(run, {middle, direction, radius}, {-reach, reach}, radius);
  // Free points and points of the two tubes themselves do not count as filling the gap.
  const bool isFilled = std::any_of(between.begin(), between.end(), [&](int point) {
    const AbstractPrimitive* owner = run._PrimitivesInv[point];
    return owner && owner != a.primitive && owner != b.primitive;
  });
  if (isFilled) return nullptr;

  // Nothing is inserted before all tests have passed, so a refused pair leaves no trace in the
  // list.
  auto& coupler = run._Primitives.Insert(std::make_unique<CouplerPrimitive>());
  coupler._End1 = a.centre;
  coupler._End2 = b.centre;
  coupler._Direction = direction;
  coupler._Radius = radius;
  Link(coupler, *a.primitive);
  Link(coupler, *b.primitive);
  return &coupler;
}

// Where the axis of a tube end meets the middle of a coupler; none when the end is no branch of it.
std::optional<VRKMathPoint> FindBranchFoot(const CouplerPrimitive& coupler, const CylinderExtremity& branch) {
  constexpr double kLargestBranch = 1.075;                 // in radii of the coupler
  constexpr double kSmallestSine2 = 0.000304586490452135;  // of 1 degree, squared
  constexpr double kFirst = 0.15, kLast = 0.85;            // along the coupler, in lengths
  constexpr double kNearest = 0.1, kFarthest = 1.5;        // ahead of the branch, in lengths of the coupler
  constexpr double kLargestOffset = 0.5;                   // between the axes, in radii
  const double length = coupler._End1.DistanceTo(coupler._End2);
  if (kLargestBranch * coupler._Radius <= branch.radius ||
      Cross(coupler._Direction, branch.direction).SquareNorm() < kSmallestSine2)
    return std::nullopt;
  // Each second point lies one direction vector from the first, so the parameters are lengths from
  // _End1 and from the end of the branch. For a coupler of length 100, the foot must lie 15 to 85
  // along it and 10 to 150 ahead of the branch; a negative onSide, behind the branch, fails too.
  VRKMathLine main, side;
  main.Set(coupler._End1, coupler._End1 + coupler._Direction);
  side.Set(branch.centre, branch.centre + branch.direction);
  double onMain = 0, onSide = 0;
  if (main.Intersect(side, VRKMathInfinite, kLargestOffset * coupler._Radius, onSide, onMain) != 1 ||
      onMain < kFirst * length || onMain > kLast * length || onSide < kNearest * length ||
      onSide > kFarthest * length)
    return std::nullopt;
  return main.EvalPoint(onMain);
}

// The tee takes its values from the coupler before this is removed; callers must not use the
// coupler afterwards.
void MakeTee(CloudDetection& run, CouplerPrimitive& coupler, const CylinderExtremity& branch,
             const VRKMathPoint& foot) {
  auto& tee = run._Primitives.Insert(std::make_unique<TeePrimitive>());
  tee._MainEnd1 = coupler._End1;
  tee._MainEnd2 = coupler._End2;
  tee._MainRadius = coupler._Radius;
  tee._BranchEnd = branch.centre;
  tee._BranchRadius = branch.radius;
  tee._BranchFoot = foot;
  RemovePrimitive(run, coupler);
}

// Calls detect(a, b) for each free end with each earlier free end of another tube, until one gives a
// junction.
template <class Detect>
void ForEachPair(std::span<CylinderExtremity> ends, const Detect& detect) {
  for (std::size_t i = 0; i < ends.size(); ++i)
    for (std::size_t j = 0; j < i && ends[i].available; ++j) {
      // detect comes last because it may insert a primitive: it must not run for ends that are
      // taken or belong to one tube.
      if (!ends[j].available || ends[i].primitive == ends[j].primitive || !detect(ends[i], ends[j])) continue;
      ends[i].available = false;
      ends[j].available = false;
    }
}

}  // namespace

void DetectPipingJunctions(CloudDetection& run) {
  std::vector<CylinderExtremity> ends;
  for (TubePrimitive* tube : run._Primitives.GetAll<TubePrimitive>())
    for (const CylinderExtremity& end : ComputeCylinderExtremities(*tube)) ends.push_back(end);

  std::vector<CouplerPrimitive*> couplers;
  ForEachPair(ends, [&](const CylinderExtremity& a, const CylinderExtremity& b) {
    CouplerPrimitive* coupler = DetectCoupler(run, a, b);
    if (coupler) couplers.push_back(coupler);
    return coupler != nullptr;
  });
  // Each coupler becomes one tee at most. After MakeTee the break goes straight to pop_back, which
  // drops the pointer to the removed coupler.
  for (; !couplers.empty(); couplers.pop_back())
    for (CylinderExtremity& branch : ends) {
      if (!branch.available) continue;
      const auto foot = FindBranchFoot(*couplers.back(), branch);
      if (!foot) continue;
      MakeTee(run, *couplers.back(), branch, *foot);
      branch.available = false;
      break;
    }
  // This comes after couplers and tees, and before DetectElbow is given the ends.
  FindFreePointsAround(run, ends);
  ForEachPair(ends, [&](const CylinderExtremity& a, const CylinderExtremity& b) {
    return DetectElbow(run, a, b) != nullptr;
  });
}
