/*
 * Fits a plane, a sphere or a cylinder to one set of points and measures the errors of each on
 * those same points, so that the forms can be compared. The cylinder takes the longest way: the
 * plane must fail first, a quadric proposes axes, a circle seen along each gives a candidate, and
 * the best one starts a refinement. An empty result means that the form does not suit the points.
 */
#include "fillet_sections/canonic_point_set.h"

#include "fillet_sections/conic_fit.h"
#include "kernels/algebraic_quadric.h"
#include "kernels/algebraic_sphere.h"
#include "kernels/canonic_form.h"
#include "kernels/form_fits.h"
#include "math/inertial_frame.h"

namespace {

using Form = VRKPolyP2D_CanonicPointSet::Form;

// Any three points lie exactly on a plane, and a sphere needs four to be fixed.
constexpr std::size_t kFewestPoints = 4;

// The axis of a cylinder is a principal direction of the quadric through the points.
std::optional<std::array<VRKMathVector, 3>> FitQuadricDirections(const FitPoints& points) {
  const auto quadric = FitAlgebraicQuadric(points);
  if (!quadric) return std::nullopt;
  // The upper block holds the terms of second degree. For x² + y² = r² it is diagonal with 1, 1,
  // 0, and the axis belongs to the 0; noise can blur that, so all three directions are handed on.
  const Eigen::Matrix3d directions =
      VRKMathNxNFullSymMatrix<3>(quadric->topLeftCorner<3, 3>()).EvalEigenVal().vectors;
  return std::array{ToVector(directions.col(0)), ToVector(directions.col(1)), ToVector(directions.col(2))};
}

}  // namespace

std::optional<Form> VRKPolyP2D_CanonicPointSet::FitPlane() const {
  if (m_Points.size() < kFewestPoints) return std::nullopt;
  const auto frame = InertialFrame_P(m_Points);
  Form plane{frame->centroid, frame->axes[2], 0, 0, {}};
  plane.errors = FitErrors::Measure(m_Points, [&](const VRKMathPoint& p) {
    return GetDistance(PlaneValues{plane.point, plane.axis}, p);
  });
  return plane;
}

std::optional<Form> VRKPolyP2D_CanonicPointSet::FitSphere() const {
  if (m_Points.size() < kFewestPoints) return std::nullopt;
  const auto fit = FitAlgebraicSphere(m_Points);
  // Nearly flat points give a sphere of enormous radius, which is refused.
  if (!fit || fit->radius > VRKGetDefaultTolerance().GetLargeValue()) return std::nullopt;
  Form sphere{fit->centre, {}, fit->radius, 0, {}};
  sphere.errors = FitErrors::Measure(m_Points, [&](const VRKMathPoint& p) { return GetDistance(*fit, p); });
  return sphere;
}

// The best circle seen along one of the quadric's directions starts the fit.
std::optional<Form> VRKPolyP2D_CanonicPointSet::FitCylinder() const {
  const std::optional<Form> plane = FitPlane();
  // Points that are flat within the tolerance would also fit a cylinder of huge radius, so the
  // plane takes precedence.
  if (!plane || plane->errors.mean <= m_Tolerance) return std::nullopt;
  const FitPoints fitPoints(m_Points);
  const auto directions = FitQuadricDirections(fitPoints);
  if (!directions) return std::nullopt;
  std::optional<Form> best;
  for (const VRKMathVector& direction : *directions) {
    const std::optional<Form> cylinder = FitCylinderOnAxis(direction);
    if (cylinder && (!best || cylinder->errors.rootMeanSquare < best->errors.rootMeanSquare)) best = cylinder;
  }
  if (!best) return std::nullopt;
  if (const auto fit = ::FitCylinder(fitPoints, {best->point, best->axis, best->radius})) {
    // Measured in the same way as the candidates, so the errors compare fairly, and the refinement
    // counts only when it lowers them.
    const Form refined = MeasureCylinder(fit->point, fit->axis, fit->radius);
    if (refined.errors.rootMeanSquare < best->errors.rootMeanSquare) return refined;
  }
  return best;
}

std::optional<Form> VRKPolyP2D_CanonicPointSet::FitCylinderOnAxis(const VRKMathVector& axis) const {
  // Where the plane lies along the axis does not matter, as the extent is measured afterwards.
  const auto circle = VRKPolyP2D_ConicFit2D::Fit(m_Points, VRKMathPlane(m_Points[0], axis));
  if (!circle) return std::nullopt;
  return MeasureCylinder(circle->centre, axis, circle->radius);
}

Form VRKPolyP2D_CanonicPointSet::MeasureCylinder(const VRKMathPoint& point, const VRKMathVector& axis,
                                                 double radius) const {
  double lowest = VRKMathInfinite, highest = -VRKMathInfinite;
  for (const VRKMathPoint& p : m_Points) {
    const double z = Dot(p - point, axis);
    lowest = std::min(lowest, z);
    highest = std::max(highest, z);
  }
  // The point moves to the lower end: heights from -2 to 5 shift it by -2 and give a length of 7.
  // This holds only for an axis of unit length. The errors may use the unmoved point, which lies
  // on the same line.
  return {point + lowest * axis, axis, radius, highest - lowest,
          FitErrors::Measure(m_Points, [&](const VRKMathPoint& p) {
            return GetDistance(CylinderValues{point, axis, radius}, p);
          })};
}
