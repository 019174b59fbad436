#include "growth/revolution_axes.h"

#include "math/matrix.h"

namespace {

// A line in Plücker coordinates: its direction and its moment about the origin.
struct Line {
  Eigen::Vector3d direction, moment;
};
using Complex = Eigen::Matrix<double, 6, 1>;
Line AsLine(const Complex& x) {
  return {x.head<3>(), x.tail<3>()};
}

// Where the pencil x + λ y holds lines: their direction is at right angles to their moment.
std::vector<Complex> FindLinesBetween(const Complex& x, const Complex& y) {
  const Line l = AsLine(x), m = AsLine(y);
  const double a = m.direction.dot(m.moment), c = l.direction.dot(l.moment);
  const double b = l.direction.dot(m.moment) + m.direction.dot(l.moment);
  const double discriminant = b * b - 4 * a * c;
  if (discriminant < 0) return {x, y};
  const double q = -(b + std::copysign(std::sqrt(discriminant), b)) / 2;
  std::vector<Complex> lines;  // homogeneous, so that y itself may be one
  lines.push_back(a * x + q * y);
  lines.push_back(q * x + c * y);
  return lines;
}

}  // namespace

std::vector<RevolutionAxis> FindRevolutionAxes(std::span<const SurfacePoint> surface) {
  if (surface.empty()) return {};
  // In coordinates of the size of 1, directions and moments weigh the same.
  const VRKMathPoint origin = surface.front().position;
  double scale = 0;
  for (const SurfacePoint& p : surface) scale = std::max(scale, p.position.DistanceTo(origin));
  if (!(scale > 0)) return {};
  Eigen::Matrix<double, 6, 6> sum = Eigen::Matrix<double, 6, 6>::Zero();
  for (const SurfacePoint& p : surface) {
    const VRKMathVector moment = Cross((p.position - origin) / scale, p.normal);
    Complex row;
    row << moment.x, moment.y, moment.z, p.normal.x, p.normal.y, p.normal.z;
    sum += p.weight * row * row.transpose();
  }
  const Eigen::SelfAdjointEigenSolver<Eigen::Matrix<double, 6, 6>> solver(sum);
  std::vector<RevolutionAxis> axes;
  for (const Complex& x : FindLinesBetween(solver.eigenvectors().col(0), solver.eigenvectors().col(1))) {
    const auto [direction, moment] = AsLine(x);
    const double length = direction.norm();
    if (!(length > 1e-9 * x.norm())) continue;  // at infinity
    const Eigen::Vector3d foot = direction.cross(moment) / (length * length);
    axes.push_back({origin + scale * ToVector(foot), ToVector(direction / length)});
  }
  return axes;
}
