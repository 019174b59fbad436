#include "cloud_primitives/spheres.h"

#include <algorithm>

#include "cloud_primitives/joining.h"
#include "cloud_primitives/refinement.h"
#include "cloud_primitives/region_fits.h"
#include "cloud_primitives/step_timer.h"
#include "cloud_primitives/two_plane_forms.h"

namespace {

std::size_t CountOnSphere(const CloudDetection& run, std::span<const int> points,
                          const SphereValues& sphere) {
  return std::count_if(points.begin(), points.end(), [&](int point) {
    return GetDistance(sphere, run._Points[point]) <= run._ParamToleranceOnVertices;
  });
}

// Half of the plane's points lie on the sphere and its normal points to the centre.
bool IsOnSphere(const CloudDetection& run, const PlanePrimitive& plane, const SphereValues& sphere) {
  constexpr double kLargestAngle = 10 / VRKRadianToDegree;
  const VRKMathVector radial = plane._Plane.origin - sphere.centre;
  return 2 * CountOnSphere(run, plane._Content, sphere) >= plane._Content.size() &&
         std::abs(std::cos(radial.GetAngleTo(plane._Plane.normal))) >= std::cos(kLargestAngle);
}

std::optional<SphereValues> RefineSphere(const CloudDetection& run, std::span<const int> points,
                                         const SphereValues& start) {
  constexpr double kEnough = 0.75;
  constexpr int kNbIterations = 10000;
  const auto fitted = FitSphere(FitPoints(GetPositions(run, points)), start, kNbIterations);
  if (!fitted ||
      static_cast<double>(CountOnSphere(run, points, *fitted)) < kEnough * static_cast<double>(points.size()))
    return std::nullopt;
  return fitted;
}

// Gives the planes of the pair that lie on its sphere.
std::vector<AbstractPrimitive*> GetPlanesOnSphere(const CloudDetection& run, PlanePrimitive* seed,
                                                  PlanePrimitive* partner, const SphereValues& sphere) {
  std::vector<AbstractPrimitive*> planes;
  for (PlanePrimitive* plane : {partner, seed})
    if (IsOnSphere(run, *plane, sphere)) planes.push_back(plane);
  return planes;
}

}  // namespace

void DetectSphereWithRansac(CloudDetection& run) {
  const StepTimer timer("DetectSphereWithRansac  : ");
  AbstractPrimitive::Set tried;  // planes that are seeds no more
  for (PlanePrimitive* seed : run._Primitives.GetAll<PlanePrimitive>()) {
    if (seed->_Removed || tried.contains(seed)) continue;
    const std::vector<PlanePrimitive*> neighbors = Select<PlanePrimitive>(GetNeighbors(*seed));
    if (neighbors.size() < 2) continue;

    std::optional<SphereValues> sphere;
    const auto partner =
        std::find_if(neighbors.begin(), neighbors.end(), [&](const PlanePrimitive* neighbor) {
          sphere = RansacSphere(seed->_Plane, neighbor->_Plane);
          return sphere.has_value();
        });
    if (!sphere || !HasSoughtRadius(run, sphere->radius)) continue;
    const auto planes = GetPlanesOnSphere(run, seed, *partner, *sphere);
    std::vector<int> points;
    for (const AbstractPrimitive* plane : planes)
      points.insert(points.end(), plane->_Content.begin(), plane->_Content.end());
    if (planes.empty() || std::ssize(points) < run._MinPrimitiveNbrPoints) continue;
    if (const auto refined = RefineSphere(run, points, *sphere)) {
      const std::vector<PlanePrimitive*> beyond = Select<PlanePrimitive>(GetNeighbors(**partner));
      tried.insert(neighbors.begin(), neighbors.end());
      tried.insert(beyond.begin(), beyond.end());
      auto& primitive = run._Primitives.Insert(std::make_unique<SpherePrimitive>());
      primitive._Sphere = *refined;
      TakeOver(run, primitive, planes);
    }
  }
}

void MergeSpheres(CloudDetection& run) {
  const auto areOne = [&](const SpherePrimitive& a, const SpherePrimitive& b) {
    return a._Sphere.centre.DistanceTo(b._Sphere.centre) <= run._ParamToleranceOnVertices &&
           std::abs(a._Sphere.radius - b._Sphere.radius) <= run._ParamToleranceOnVertices;
  };
  JoinPieces<SpherePrimitive, SpherePrimitive>(run, GetNeighbors, areOne,
                                               [](const SpherePrimitive&, std::span<const int>) {});
}

void DetectSpheresAndCones(CloudDetection& run) {
  if (run._SearchMode & CloudDetection::SPHERES) {
    DetectSphereWithRansac(run);
    MergeSpheres(run);
    RefineSpheres(run);
  }
  if (run._SearchMode & CloudDetection::CONES) const StepTimer timer("DetectConeWithRansac : ");
}
