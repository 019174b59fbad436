#include "VRKPolySegm_Utilities.h"
#include "kernels/form_distances.h"

namespace {

bool IsNear(double distance, double tolerance) {
  return distance < 1.1 * tolerance || std::abs(distance - tolerance) <= 0.001;
}

// Share, largest and mean of the distances; true when all are within the tolerance.
template <class Distance>
bool Measure(std::span<const VRKMathPoint> points, double tolerance, double& within, double& largest,
             double& mean, Distance&& distanceOf) {
  within = largest = mean = 0;
  if (points.empty()) return false;
  std::size_t nbWithin = 0;
  for (const VRKMathPoint& q : points) {
    const double distance = distanceOf(q);
    mean += distance;
    largest = std::max(largest, distance);
    if (distance <= tolerance) ++nbWithin;
  }
  const double count = static_cast<double>(points.size());
  mean /= count;
  within = 100 * static_cast<double>(nbWithin) / count;
  return nbWithin == points.size();
}

}  // namespace

using Utilities = VRKPolySegm_Utilities;

bool Utilities::DistancePtToCylinder_P(const VRKMathPoint& q, double radius, const VRKMathPoint& point,
                                       const VRKMathVector& axis, double tolerance, double& distance) {
  distance = DistanceToCylinder(q, radius, point, axis);
  return IsNear(distance, tolerance);
}

bool Utilities::DistancePtToCone_P(const VRKMathPoint& q, double radius1, double radius2,
                                   const VRKMathPoint& centre1, const VRKMathPoint& centre2,
                                   const VRKMathVector& axis, double tolerance, double& distance) {
  distance = 0;
  if (!HasConeHeight(centre1, centre2, axis)) return true;
  distance = DistanceToCone(q, radius1, radius2, centre1, centre2, axis);
  return IsNear(distance, tolerance);
}

bool Utilities::DistancePtToSphere_P(const VRKMathPoint& q, double radius, const VRKMathPoint& centre,
                                     double tolerance, double& distance) {
  distance = DistanceToSphere(q, radius, centre);
  return IsNear(distance, tolerance);
}

bool Utilities::DistancePtToTorus_P(const VRKMathPoint& q, double minor, double major,
                                    const VRKMathPoint& centre, const VRKMathVector& axis, double tolerance,
                                    double& distance) {
  distance = DistanceToTorus(q, minor, major, centre, axis);
  return IsNear(distance, tolerance);
}

bool Utilities::DistancePtsToCylinder_P(std::span<const VRKMathPoint> points, double radius,
                                        const VRKMathPoint& point, const VRKMathVector& axis,
                                        double tolerance, double& within, double& largest, double& mean) {
  return Measure(points, tolerance, within, largest, mean,
                 [&](const VRKMathPoint& q) { return DistanceToCylinder(q, radius, point, axis); });
}

bool Utilities::DistancePtsToCone_P(std::span<const VRKMathPoint> points, double radius1, double radius2,
                                    const VRKMathPoint& centre1, const VRKMathPoint& centre2,
                                    const VRKMathVector& axis, double tolerance, double& within,
                                    double& largest, double& mean) {
  if (!points.empty() && !HasConeHeight(centre1, centre2, axis)) {
    within = largest = 0;
    mean = VRKMathInfinite;
    return true;
  }
  return Measure(points, tolerance, within, largest, mean, [&](const VRKMathPoint& q) {
    return DistanceToCone(q, radius1, radius2, centre1, centre2, axis);
  });
}

bool Utilities::DistancePtsToSphere_P(std::span<const VRKMathPoint> points, double radius,
                                      const VRKMathPoint& centre, double tolerance, double& within,
                                      double& largest, double& mean) {
  return Measure(points, tolerance, within, largest, mean,
                 [&](const VRKMathPoint& q) { return DistanceToSphere(q, radius, centre); });
}

bool Utilities::DistancePtsToTorus_P(std::span<const VRKMathPoint> points, double minor, double major,
                                     const VRKMathPoint& centre, const VRKMathVector& axis, double tolerance,
                                     double& within, double& largest, double& mean) {
  return Measure(points, tolerance, within, largest, mean,
                 [&](const VRKMathPoint& q) { return DistanceToTorus(q, minor, major, centre, axis); });
}

bool Utilities::DistancePtsToPlane_P(std::span<const VRKMathPoint> points, const VRKMathPoint& origin,
                                     const VRKMathVector& normal, double tolerance, double& within,
                                     double& largest, double& mean) {
  return Measure(points, tolerance, within, largest, mean,
                 [&](const VRKMathPoint& q) { return DistanceToPlane(q, origin, normal); });
}
