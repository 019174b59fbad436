/*
 * Finds tubes among planes, taking one plane after the other as a seed. FindPartners looks for a
 * second plane that makes a cylinder with the seed, and GrowOverPlanes then gathers further planes
 * on that cylinder from neighbour to neighbour. Without such a plane, a stack of planes above and
 * below the seed may be slices across a pipe. Both ways end in MakeTube, which alone changes the
 * primitives, so later seeds have to be checked for planes that are already used up.
 */
#include <algorithm>

#include "cloud_primitives/region_fits.h"
#include "cloud_primitives/step_timer.h"
#include "cloud_primitives/two_plane_forms.h"
#include "cloud_primitives/version1_steps.h"

namespace {

// What a plane makes with the planes beside it.
struct Partners {
  PlanePrimitive* plane = nullptr;  // the other plane of a cylinder, null when there is none
  CylinderValues cylinder;
  std::vector<AbstractPrimitive*> stack;  // parallel planes above and below
};

// The first candidate whose cylinder has a sought radius ends the search. The stack may then be
// incomplete, which does no harm, as the caller looks at it only when there is no such plane.
Partners FindPartners(const CloudDetection& run, const PlanePrimitive& seed,
                      std::span<PlanePrimitive* const> candidates) {
  constexpr double kLargestAngle = 5 / VRKRadianToDegree;
  Partners partners;
  for (PlanePrimitive* candidate : candidates) {
    if (const auto cylinder = RansacCylinder(seed._Plane, candidate->_Plane)) {
      if (!HasSoughtRadius(run, cylinder->radius)) continue;
      partners.plane = candidate;
      partners.cylinder = *cylinder;
      break;
    }
    const double angle = seed._Plane.normal.GetAngleTo(seed._Plane.origin - candidate->_Plane.origin);
    // The cosine's absolute value lets planes on both sides count. An origin 1 above the seed's
    // and 0.05 aside is 2.9 degrees off the normal and belongs to the stack; 0.1 aside makes 5.7
    // degrees and does not.
    if (std::abs(std::cos(angle)) >= std::cos(kLargestAngle)) partners.stack.push_back(candidate);
  }
  return partners;
}

// A plane touches a cylinder only along a strip, so 30 of 100 points within the tolerance are
// enough. The normal makes up for this: it must be square to the axis to within half a degree.
bool IsOnCylinder(const CloudDetection& run, const PlanePrimitive& plane, const CylinderValues& cylinder) {
  constexpr double kEnough = 0.3;
  constexpr double kSmallestAngle = 89.5 / VRKRadianToDegree;
  const auto nbOnIt = std::count_if(plane._Content.begin(), plane._Content.end(), [&](int point) {
    return GetDistance(cylinder, run._Points[point]) <= run._ParamToleranceOnVertices;
  });
  return static_cast<double>(nbOnIt) >= kEnough * static_cast<double>(plane._Content.size()) &&
         std::abs(Dot(plane._Plane.normal, cylinder.axis)) <= std::cos(kSmallestAngle);
}

// The planes on the cylinder of a pair that can be reached from it, without the pair itself.
std::vector<AbstractPrimitive*> GrowOverPlanes(const CloudDetection& run, PlanePrimitive* seed,
                                               const Partners& partners,
                                               std::vector<PlanePrimitive*> pending) {
  AbstractPrimitive::Set known{seed, partners.plane};
  // Also drops duplicates and the pair itself. Every plane enters the known set before it is
  // pending, so each is tested once at most and the loop comes to an end.
  std::erase_if(pending, [&](PlanePrimitive* plane) { return !known.insert(plane).second; });
  const auto push = [&](const AbstractPrimitive& primitive) {
    for (PlanePrimitive* plane : Select<PlanePrimitive>(GetNeighbors(primitive)))
      if (known.insert(plane).second) pending.push_back(plane);
  };
  push(*partners.plane);
  std::vector<AbstractPrimitive*> planes;
  while (!pending.empty()) {
    PlanePrimitive* plane = pending.back();
    pending.pop_back();
    // A plane off the cylinder does not pass on its neighbours, so the growth stops there.
    if (!IsOnCylinder(run, *plane, partners.cylinder)) continue;
    planes.push_back(plane);
    push(*plane);
  }
  return planes;
}

// Only when most of their points lie on the cylinder.
void MakeTube(CloudDetection& run, std::span<AbstractPrimitive* const> planes,
              std::span<const VRKMathPoint> points, const CylinderValues& cylinder) {
  constexpr double kAccepted = 75;
  // The radius is tested again because refinement may have changed it, and that of a stack has not
  // been tested before. All refusals come before the insertion and leave the planes as they were.
  if (!HasSoughtRadius(run, cylinder.radius) || GetWelcomePercentage(run, points, cylinder) < kAccepted ||
      AreRatherOfBall(points, cylinder))
    return;
  auto& tube = run._Primitives.Insert(std::make_unique<TubePrimitive>());
  tube._State = AbstractPrimitive::TUBE_OF_PLANES;
  TakeOver(run, tube, planes);
  SetGeometry(run, tube, cylinder);
}

void MakeTubeOfPair(CloudDetection& run, std::span<AbstractPrimitive* const> planes,
                    CylinderValues cylinder) {
  const std::vector<VRKMathPoint> points = GetPositions(run, GetPoints(planes));
  if (RefineCylinder(run, points, kIterationLimit, cylinder) > 0) MakeTube(run, planes, points, cylinder);
}

// Takes the seed as a slice across the pipe: its normal is the axis, and its point farthest from
// the origin gives the radius. A single stray point can make this too large, in which case the
// share of points in MakeTube decides.
void MakeTubeOfStack(CloudDetection& run, PlanePrimitive* seed, std::vector<AbstractPrimitive*> planes) {
  double radius = 0;
  for (const int point : seed->_Content)
    radius = std::max(radius, run._Points[point].DistanceTo(seed->_Plane.origin));
  planes.push_back(seed);
  MakeTube(run, planes, GetPositions(run, GetPoints(planes)),
           {seed->_Plane.origin, seed->_Plane.normal, radius});
}

}  // namespace

void DetectCylinderWithRansac(CloudDetection& run) {
  constexpr std::size_t kMostPlanes = 500;  // beyond, a plane that touches none is not tried with all others
  const StepTimer timer("DetectCylinderWithRansac : ");
  const std::vector<PlanePrimitive*> seeds = run._Primitives.GetAll<PlanePrimitive>();
  // Asked before the seed and its partner are added, so these two never make a tube by themselves,
  // however many points they have.
  const auto isEnough = [&](std::span<AbstractPrimitive* const> planes) {
    return std::ssize(GetPoints(planes)) > run._MinPrimitiveNbrPoints;
  };
  AbstractPrimitive::Set passedOver;  // the only neighbours of earlier seeds
  for (PlanePrimitive* seed : seeds) {
    if (seed->_Removed || passedOver.contains(seed)) continue;
    std::vector<PlanePrimitive*> candidates = Select<PlanePrimitive>(GetNeighbors(*seed));
    // A seed with a single neighbour is skipped, and so is that neighbour when its own turn comes
    // later. Both can still join the tube of another seed.
    if (candidates.size() == 1) passedOver.insert(candidates[0]);
    const bool isAlone = candidates.empty();
    // Lone seeds are tried with all planes, so the work grows with the square of their number: 500
    // of them already make up to 249,500 pairs.
    if (candidates.size() == 1 || (isAlone && seeds.size() > kMostPlanes)) continue;
    if (isAlone) {
      candidates = run._Primitives.GetAll<PlanePrimitive>();
      std::erase(candidates, seed);
    }

    const Partners partners = FindPartners(run, *seed, candidates);
    if (partners.plane) {
      std::vector<AbstractPrimitive*> planes = GrowOverPlanes(run, seed, partners, candidates);
      if (!isEnough(planes)) continue;
      planes.push_back(partners.plane);
      // A seed that touches nothing only helps to find the cylinder; its points do not go into the
      // tube.
      if (!isAlone) planes.push_back(seed);
      MakeTubeOfPair(run, planes, partners.cylinder);
    } else if (partners.stack.size() >= 2 && isEnough(partners.stack)) {
      MakeTubeOfStack(run, seed, partners.stack);
    }
  }
}
