/*
 * Refines a cylinder by nonlinear least squares on the distances of points to its surface. A
 * functor turns seven unknowns into one residual per point, Eigen differentiates it numerically,
 * and the solver starts from the caller's values, which are overwritten with the result.
 */
#include "support/distance_fit.h"

#include <unsupported/Eigen/LevenbergMarquardt>
#include <unsupported/Eigen/NumericalDiff>

#include "math/matrix.h"

namespace {

// Unknowns: radius, point, axis of any length.
struct CylinderDistances : Eigen::DenseFunctor<double> {
  explicit CylinderDistances(std::span<const VRKMathPoint> p)
      : DenseFunctor(7, static_cast<int>(p.size())), points(p) {}

  int operator()(const Eigen::VectorXd& x, Eigen::VectorXd& distances) const {
    const VRKMathPoint point{x[1], x[2], x[3]};
    // Seven unknowns describe five degrees of freedom: the axis may have any length and the point
    // may slide along it without changing a residual.
    const VRKMathVector axis = VRKMathVector{x[4], x[5], x[6]}.Normalized();
    for (std::size_t i = 0; i < points.size(); ++i)
      distances[static_cast<Eigen::Index>(i)] = Cross(points[i] - point, axis).Norm() - x[0];
    return 0;
  }

  std::span<const VRKMathPoint> points;
};

}  // namespace

void support::FitCylinderToDistances(std::span<const VRKMathPoint> points, VRKMathPoint& point,
                                     VRKMathVector& axis, double& radius) {
  Eigen::NumericalDiff<CylinderDistances, Eigen::Central> distances{CylinderDistances(points)};
  Eigen::LevenbergMarquardt<decltype(distances)> solver(distances);
  Eigen::VectorXd x(7);
  x << radius, point.x, point.y, point.z, axis.x, axis.y, axis.z;
  solver.minimize(x);
  radius = x[0];
  point = {x[1], x[2], x[3]};
  axis = VRKMathVector{x[4], x[5], x[6]}.Normalized();
}
