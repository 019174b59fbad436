/*
 * Measures how far points lie from a form that is given by its values. The tests of a single point
 * hand out its distance and allow some play beyond the tolerance. Those of many points share one
 * measurement, which gives the share within the tolerance in percent, the largest distance and the
 * mean, and is true only when every point keeps the tolerance itself. Cones are special twice:
 * their distances are converted, and one without height is accepted unmeasured.
 */
#include "VRKPolySegm_Utilities.h"
#include "kernels/canonic_form.h"

namespace {

// The second test matters for tolerances below 0.01, where a tenth is less than 0.001: with 0.005,
// a distance of 0.0058 still passes.
bool IsNear(double distance, double tolerance) {
  return distance < 1.1 * tolerance || std::abs(distance - tolerance) <= 0.001;
}

// Applications know the distance from a cone as the one across its axis.
template <class Values>
double GetKnownDistance(const Values& form, const VRKMathPoint& q) {
  // The distance at right angles to the surface grows by √(1 + slope²) when taken across the axis:
  // with a slope of 0.75, 2 becomes 2.5.
  const double distance = GetDistance(form, q);
  if constexpr (std::is_same_v<Values, TruncatedCone>)
    return distance * std::hypot(1, form.GetSlope());
  else
    return distance;
}

// Share, largest and mean of the distances; true when all are within the tolerance.
template <class Values>
bool Measure(const Values& form, std::span<const VRKMathPoint> points, double tolerance, double& within,
             double& largest, double& mean) {
  // Set before the test for no points, so that callers then find zeros beside the false, and
  // nothing is divided by a count of 0.
  within = largest = mean = 0;
  if (points.empty()) return false;
  std::size_t nbWithin = 0;
  for (const VRKMathPoint& q : points) {
    const double distance = GetKnownDistance(form, q);
    mean += distance;
    largest = std::max(largest, distance);
    // No play here, other than for a single point: with a tolerance of 0.1, a distance of 0.105 is
    // near there but outside here.
    if (distance <= tolerance) ++nbWithin;
  }
  const double count = static_cast<double>(points.size());
  mean /= count;
  within = 100 * static_cast<double>(nbWithin) / count;
  // Compares the counts, not the percentage, so rounding has no say.
  return nbWithin == points.size();
}

}  // namespace

using Utilities = VRKPolySegm_Utilities;

bool Utilities::DistancePtToCylinder_P(const VRKMathPoint& q, double radius, const VRKMathPoint& point,
                                       const VRKMathVector& axis, double tolerance, double& distance) {
  distance = GetDistance(CylinderValues{point, axis, radius}, q);
  return IsNear(distance, tolerance);
}

bool Utilities::DistancePtToCone_P(const VRKMathPoint& q, double radius1, double radius2,
                                   const VRKMathPoint& centre1, const VRKMathPoint& centre2,
                                   const VRKMathVector& axis, double tolerance, double& distance) {
  distance = 0;
  const TruncatedCone cone{centre1, centre2, axis, radius1, radius2};
  // Leaves before the slope is asked for; the distance stays 0 wherever the point lies.
  if (cone.GetHeight() == 0) return true;
  distance = GetKnownDistance(cone, q);
  return IsNear(distance, tolerance);
}

bool Utilities::DistancePtToSphere_P(const VRKMathPoint& q, double radius, const VRKMathPoint& centre,
                                     double tolerance, double& distance) {
  distance = GetDistance(SphereValues{centre, radius}, q);
  return IsNear(distance, tolerance);
}

bool Utilities::DistancePtToTorus_P(const VRKMathPoint& q, double minor, double major,
                                    const VRKMathPoint& centre, const VRKMathVector& axis, double tolerance,
                                    double& distance) {
  // The minor radius comes before the major one, here as in the parameters. Both are plain
  // numbers, so the compiler would not notice an exchange.
  distance = GetDistance(TorusValues{centre, axis, minor, major}, q);
  return IsNear(distance, tolerance);
}

bool Utilities::DistancePtsToCylinder_P(std::span<const VRKMathPoint> points, double radius,
                                        const VRKMathPoint& point, const VRKMathVector& axis,
                                        double tolerance, double& within, double& largest, double& mean) {
  return Measure(CylinderValues{point, axis, radius}, points, tolerance, within, largest, mean);
}

bool Utilities::DistancePtsToCone_P(std::span<const VRKMathPoint> points, double radius1, double radius2,
                                    const VRKMathPoint& centre1, const VRKMathPoint& centre2,
                                    const VRKMathVector& axis, double tolerance, double& within,
                                    double& largest, double& mean) {
  const TruncatedCone cone{centre1, centre2, axis, radius1, radius2};
  // Without points even such a cone goes on to the measurement, which answers false.
  if (!points.empty() && cone.GetHeight() == 0) {
    within = largest = 0;
    // True comes with a share of 0 and an infinite mean here. That tells this case from a measured
    // one, where true goes with a share of 100.
    mean = VRKMathInfinite;
    return true;
  }
  return Measure(cone, points, tolerance, within, largest, mean);
}

bool Utilities::DistancePtsToSphere_P(std::span<const VRKMathPoint> points, double radius,
                                      const VRKMathPoint& centre, double tolerance, double& within,
                                      double& largest, double& mean) {
  return Measure(SphereValues{centre, radius}, points, tolerance, within, largest, mean);
}

bool Utilities::DistancePtsToTorus_P(std::span<const VRKMathPoint> points, double minor, double major,
                                     const VRKMathPoint& centre, const VRKMathVector& axis, double tolerance,
                                     double& within, double& largest, double& mean) {
  return Measure(TorusValues{centre, axis, minor, major}, points, tolerance, within, largest, mean);
}

bool Utilities::DistancePtsToPlane_P(std::span<const VRKMathPoint> points, const VRKMathPoint& origin,
                                     const VRKMathVector& normal, double tolerance, double& within,
                                     double& largest, double& mean) {
  return Measure(PlaneValues{origin, normal}, points, tolerance, within, largest, mean);
}
