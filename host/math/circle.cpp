#include "math/circle.h"

#include "math/matrix.h"
#include "math/plane.h"

namespace {

// The plane through the centroid that lies nearest to the points; its first direction is their longest
// extent.
VRKMathPlane NearestPlane(std::span<const VRKMathPoint> points) {
  VRKMathVector sum;
  for (const VRKMathPoint& p : points) sum += p - points[0];
  const VRKMathPoint centroid = points[0] + sum / static_cast<double>(points.size());
  VRKMathNxNFullSymMatrix<3> covariance;
  for (const VRKMathPoint& p : points) {
    const Eigen::Vector3d d = ToEigen(p - centroid);
    covariance += d * d.transpose();
  }
  const auto eigen = covariance.EvalEigenVal();
  return {centroid, ToVector(eigen.vectors.col(2)), -ToVector(eigen.vectors.col(1))};
}

// Least squares for u² + v² = a u + b v + c, with coordinates divided by their extent (Kåsa 1976).
bool FitInPlane(const std::vector<Eigen::Vector2d>& uv, double extent, Eigen::Vector2d& centre,
                double& radius) {
  VRKMathNxNFullSymMatrix<3> normal;
  Eigen::Vector3d right = Eigen::Vector3d::Zero();
  for (const Eigen::Vector2d& p : uv) {
    const Eigen::Vector3d row(p.x() / extent, p.y() / extent, 1.0);
    normal += row * row.transpose();
    right += row * row.head<2>().squaredNorm();
  }
  Eigen::Vector3d abc;
  if (!normal.Solve(right, abc)) return false;
  const double square = abc[2] + abc.head<2>().squaredNorm() / 4;
  if (!(square > 0)) return false;
  centre = abc.head<2>() * extent / 2;
  radius = std::sqrt(square) * extent;
  return true;
}

}  // namespace

std::optional<VRKMathSetOfPointsND::Circle> VRKMathSetOfPointsND::FindCircle(
    std::span<const VRKMathPoint> points, double tolerance) {
  if (points.size() < 3) return std::nullopt;
  const VRKMathPlane plane = NearestPlane(points);
  std::vector<Eigen::Vector2d> uv(points.size());
  double extent = 0;
  for (std::size_t i = 0; i < points.size(); ++i) {
    if (!(plane.DistanceTo(points[i]) <= tolerance)) return std::nullopt;
    plane.Project(points[i], uv[i].x(), uv[i].y());
    extent = std::max(extent, uv[i].norm());
  }
  Eigen::Vector2d centre;
  double radius = 0;
  if (!(extent > 0) || !FitInPlane(uv, extent, centre, radius) ||
      radius > VRKGetDefaultTolerance().GetLargeValue())
    return std::nullopt;
  for (const Eigen::Vector2d& p : uv)
    if (!(std::abs((p - centre).norm() - radius) <= tolerance)) return std::nullopt;
  return Circle{radius, plane.EvalPoint(centre.x(), centre.y()), plane.GetFirstDirection(),
                plane.GetSecondDirection()};
}
