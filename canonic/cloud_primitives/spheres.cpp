#include "cloud_primitives/spheres.h"

#include <algorithm>
#include <array>
#include <unordered_set>

#include "cloud_primitives/joining.h"
#include "cloud_primitives/refinement.h"
#include "cloud_primitives/region_fits.h"
#include "cloud_primitives/step_timer.h"
#include "cloud_primitives/tube_checks.h"
#include "cloud_primitives/two_plane_forms.h"
#include "math/inertial_frame.h"
#include "math/matrix.h"

namespace {

std::size_t CountOnSphere(const CloudDetection& run, std::span<const int> points,
                          const SphereValues& sphere) {
  return std::count_if(points.begin(), points.end(), [&](int point) {
    return GetDistance(sphere, run._Points[point]) <= run._ParamToleranceOnVertices;
  });
}

// Half of the plane's points lie on the sphere and its normal points to the centre. A large face is asked for
// each of the small planes beside it, so that not all of its points are counted.
bool IsOnSphere(const CloudDetection& run, const PlanePrimitive& plane, const SphereValues& sphere) {
  constexpr double kLargestAngle = 10 / VRKRadianToDegree;
  constexpr std::size_t kEnough = 5000;
  const VRKMathVector radial = plane._Plane.origin - sphere.centre;
  if (!(std::abs(std::cos(radial.GetAngleTo(plane._Plane.normal))) >= std::cos(kLargestAngle))) return false;
  const std::vector<int> some = TakeAtMost(kEnough, plane._Content);
  return 2 * CountOnSphere(run, some, sphere) >= some.size();
}

std::optional<SphereValues> RefineSphere(const CloudDetection& run, std::span<const int> points,
                                         const SphereValues& start) {
  constexpr double kEnough = 0.75;
  constexpr int kNbIterations = 10000;
  const std::vector<VRKMathPoint> positions =
      DropStrays(GetPositions(run, points), start, run._ParamToleranceOnVertices);
  const auto fitted = FitSphere(FitPoints(positions), start, kNbIterations);
  if (!fitted ||
      static_cast<double>(CountOnSphere(run, points, *fitted)) < kEnough * static_cast<double>(points.size()))
    return std::nullopt;
  return fitted;
}

// A few planes tell the radius of their ball only roughly.
bool MayGetSoughtRadius(const CloudDetection& run, double radius) {
  constexpr double kMostOff = 0.2;
  return radius >= (1 - kMostOff) * run._ParamMinRadius && radius <= (1 + kMostOff) * run._ParamMaxRadius;
}

// Adds the planes around that lie on the sphere too, ring by ring: each fit to more points reaches farther.
// False when there is no such sphere.
bool GrowOverBall(const CloudDetection& run, std::vector<AbstractPrimitive*>& planes, SphereValues& sphere) {
  AbstractPrimitive::Set known(planes.begin(), planes.end());
  for (std::size_t formerSize = 0; formerSize < planes.size();) {
    const std::vector<int> points = GetPoints(planes);
    if (IsFlat(run, GetPositions(run, points)))
      return false;  // a circle on a ceiling, and the fit takes long
    const auto refined = RefineSphere(run, points, sphere);
    if (!refined || !MayGetSoughtRadius(run, refined->radius)) return false;
    sphere = *refined;
    formerSize = planes.size();
    for (std::size_t i = 0; i < formerSize; ++i)
      for (PlanePrimitive* neighbor : Select<PlanePrimitive>(GetNeighbors(*planes[i])))
        if (!known.contains(neighbor) && IsOnSphere(run, *neighbor, sphere)) {
          known.insert(neighbor);
          planes.push_back(neighbor);
        }
  }
  return HasSoughtRadius(run, sphere.radius);
}

// Whether the region is more than a strip or a flat patch, which lie on spheres of many radii: its narrower
// side reaches towards the centre, too.
bool IsRound(const CloudDetection& run, std::span<const int> region, const SphereValues& sphere) {
  const std::vector<VRKMathPoint> points = GetPositions(run, region);
  const auto frame = InertialFrame_P(points);
  return frame && ReachesTowardsAxis(run, points, {sphere.centre, frame->axes[0], sphere.radius});
}

// A strip along a bent pipe lies on a large sphere, but the pipe goes on beside it. The region and all that
// is connected with it a little off the sphere: 0.7 times as many points on bends, 0.4 times at most on
// balls. The wall of a vessel goes on from its domed end, but is a pipe of its own.
bool GoesOnBeside(const CloudDetection& run, std::span<const int> region, const SphereValues& sphere) {
  constexpr double kMostBeside = 0.5;  // for each point of the region
  constexpr double kFarthest = 3;      // tolerances
  const double tolerance = run._ParamToleranceOnVertices;
  const auto most = static_cast<std::size_t>(kMostBeside * static_cast<double>(region.size()));
  std::unordered_set<int> beside;
  std::vector<int> pending(region.begin(), region.end());
  while (!pending.empty() && beside.size() <= most) {
    const int point = pending.back();
    pending.pop_back();
    for (const int neighbor : run._Graph->GetNeighbors(point)) {
      if (As<TubePrimitive>(run._PrimitivesInv[neighbor])) continue;
      const double distance = GetDistance(sphere, run._Points[neighbor]);
      if (distance > tolerance && distance <= kFarthest * tolerance && beside.insert(neighbor).second)
        pending.push_back(neighbor);
    }
  }
  return beside.size() > most;
}

// Whether the region bends along an axis through the centre as the sphere does. A straight wall rises above
// the sphere by half the radius times the square of the latitude; the parabola that fits the region best
// shows 0.1 of that at most on balls, and 0.6 or more on low round walls. What hardly bulges on most sides is
// too narrow to show it: where one line of a scan crosses a step in a ceiling, its two arcs lie on a sphere
// as any two parallel circles do.
bool BendsAlong(const CloudDetection& run, std::span<const int> region, const SphereValues& sphere,
                const VRKMathVector& axis) {
  constexpr double kStraight = 0.25;
  constexpr double kLeastBulge = 0.1;  // tolerances
  const auto getAngle = [&](int point) { return axis.GetAngleTo(run._Points[point] - sphere.centre); };
  const double narrow = std::sqrt(8 * kLeastBulge * run._ParamToleranceOnVertices / sphere.radius);
  if (2 * CountOnLongSides(run, region, {sphere.centre, axis, sphere.radius}, getAngle, narrow) <
      region.size())
    return false;
  Eigen::MatrixX3d powers(region.size(), 3);
  Eigen::VectorXd heights(region.size());
  for (Eigen::Index i = 0; i < heights.size(); ++i) {
    const int point = region[static_cast<std::size_t>(i)];
    const double angle = getAngle(point);
    powers.row(i) << 1, angle, angle * angle;
    heights[i] = GetHeight(sphere, run._Points[point]);
  }
  return std::abs(powers.colPivHouseholderQr().solve(heights)[2]) < kStraight * sphere.radius / 2;
}

// Along each of its own axes, and halfway between two of them: a piece of a pipe may lie askew. Low walls and
// single lines show themselves along the shortest.
bool BendsAsSphere(const CloudDetection& run, std::span<const int> region, const SphereValues& sphere) {
  constexpr std::size_t kEnough = 10000;
  const std::vector<int> some = TakeAtMost(kEnough, region);
  const auto frame = InertialFrame_P(GetPositions(run, some));
  if (!frame) return false;
  const auto& [x, y, z] = frame->axes;
  return std::ranges::all_of(
      std::array{z, y, x, x + y, x - y, y + z, y - z, z + x, z - x},
      [&](const VRKMathVector& axis) { return BendsAlong(run, some, sphere, axis.Normalized()); });
}

struct FoundSphere {
  SphereValues sphere;
  std::vector<AbstractPrimitive*> planes;
};

// The sphere of a plane and the first neighbour that lies on one with it, grown over what lies around.
std::optional<FoundSphere> FindSphere(const CloudDetection& run, PlanePrimitive* seed) {
  const std::vector<PlanePrimitive*> neighbors = Select<PlanePrimitive>(GetNeighbors(*seed));
  if (neighbors.size() < 2) return std::nullopt;
  std::optional<SphereValues> start;
  const auto partner = std::find_if(neighbors.begin(), neighbors.end(), [&](const PlanePrimitive* neighbor) {
    start = RansacSphere(seed->_Plane, neighbor->_Plane);
    return start && MayGetSoughtRadius(run, start->radius) && IsOnSphere(run, *seed, *start) &&
           IsOnSphere(run, *neighbor, *start);
  });
  if (partner == neighbors.end()) return std::nullopt;

  FoundSphere found{*start, {*partner, seed}};
  if (!GrowOverBall(run, found.planes, found.sphere)) return std::nullopt;
  std::vector<int> points, others;
  Match(run, GetPoints(found.planes), found.sphere, points, others);
  if (std::ssize(points) < run._MinPrimitiveNbrPoints || !IsRound(run, points, found.sphere) ||
      !BendsAsSphere(run, points, found.sphere) || GoesOnBeside(run, points, found.sphere))
    return std::nullopt;
  return found;
}

}  // namespace

void DetectSphereWithRansac(CloudDetection& run) {
  const StepTimer timer("DetectSphereWithRansac  : ");
  for (PlanePrimitive* seed : run._Primitives.GetAll<PlanePrimitive>()) {
    if (seed->_Removed) continue;
    const auto found = FindSphere(run, seed);
    if (!found) continue;
    auto& primitive = run._Primitives.Insert(std::make_unique<SpherePrimitive>());
    primitive._Sphere = found->sphere;
    TakeOver(run, primitive, found->planes);
  }
}

// A ball scanned from two sides may have a gap all round between them: any two balls may be one.
void MergeSpheres(CloudDetection& run) {
  const auto getOthers = [&](const SpherePrimitive&) {
    const std::vector<SpherePrimitive*> all = run._Primitives.GetAll<SpherePrimitive>();
    return std::vector<AbstractPrimitive*>(all.begin(), all.end());
  };
  const auto areOne = [&](const SpherePrimitive& a, const SpherePrimitive& b) {
    return a._Sphere.centre.DistanceTo(b._Sphere.centre) <= run._ParamToleranceOnVertices &&
           std::abs(a._Sphere.radius - b._Sphere.radius) <= run._ParamToleranceOnVertices;
  };
  JoinPieces<SpherePrimitive, SpherePrimitive>(
      run, getOthers, areOne, [](const SpherePrimitive&, const SpherePrimitive&, std::span<const int>) {});
}

void DetectSpheresAndCones(CloudDetection& run) {
  if (run._SearchMode & CloudDetection::SPHERES) {
    DetectSphereWithRansac(run);
    MergeSpheres(run);
    RefineSpheres(run);
  }
  if (run._SearchMode & CloudDetection::CONES) const StepTimer timer("DetectConeWithRansac : ");
}
