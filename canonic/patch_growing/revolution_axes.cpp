#include "patch_growing/revolution_axes.h"

#include "math/inertial_frame.h"
#include "math/matrix.h"

#include "kernels/form_distances.h"
#include "kernels/torus_start.h"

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

namespace {

// Tori that touch the surface in the middle of the points and bend as it does there. What a small piece shows
// is the same for a whole family of them, whose axes lean by different angles in the plane of the tube's
// section.
std::vector<TorusValues> FindOsculatingTori(std::span<const VRKMathPoint> points) {
  const auto frame = InertialFrame_P(points);
  if (!frame) return {};
  const VRKMathPoint origin = frame->centroid;
  double scale = 0;
  for (const VRKMathPoint& p : points) scale = std::max(scale, p.DistanceTo(origin));
  if (!(scale > 0)) return {};
  // Height over the mean plane as a quadratic function.
  using Row = Eigen::Matrix<double, 6, 1>;
  Eigen::Matrix<double, 6, 6> sum = Eigen::Matrix<double, 6, 6>::Zero();
  Row right = Row::Zero();
  for (const VRKMathPoint& p : points) {
    const VRKMathVector u = (p - origin) / scale;
    const double x = Dot(u, frame->axes[0]), y = Dot(u, frame->axes[1]);
    Row row;
    row << x * x / 2, x * y, y * y / 2, x, y, 1;
    sum += row * row.transpose();
    right += Dot(u, frame->axes[2]) * row;
  }
  const Row k = sum.ldlt().solve(right);
  if (!k.allFinite()) return {};
  Eigen::Matrix2d hessian;
  hessian << k[0], k[1], k[1], k[2];
  const Eigen::SelfAdjointEigenSolver<Eigen::Matrix2d> solver(hessian);
  const int strong = std::abs(solver.eigenvalues()[0]) > std::abs(solver.eigenvalues()[1]) ? 0 : 1;
  const double across = solver.eigenvalues()[strong] / scale,
               along = solver.eigenvalues()[1 - strong] / scale;
  if (across == 0) return {};
  const Eigen::Vector2d e = solver.eigenvectors().col(strong);
  const VRKMathVector normal = frame->axes[2], meridian = e[0] * frame->axes[0] + e[1] * frame->axes[1];
  const VRKMathPoint p = origin + scale * k[5] * normal;
  const VRKMathPoint tube = p + normal / across;
  std::vector<TorusValues> tori;
  constexpr double kFlattest = 0.01;
  const double bend =
      std::abs(along) > kFlattest * std::abs(across) ? along : std::copysign(kFlattest * across, along);
  const VRKMathPoint onAxis = p + normal / bend;
  for (const double degrees : {0.0, 45.0, -45.0}) {
    const double angle = degrees / VRKRadianToDegree;
    const VRKMathVector axis = std::cos(angle) * meridian + std::sin(angle) * normal;
    const VRKMathPoint centre = onAxis + Dot(tube - onAxis, axis) * axis;
    tori.push_back({centre, axis, std::abs(1 / across), tube.DistanceTo(centre)});
  }
  return tori;
}

}  // namespace

std::optional<TorusValues> FitTorusOfSurface(std::span<const VRKMathPoint> points,
                                             std::span<const SurfacePoint> surface) {
  std::vector<TorusValues> starts = FindOsculatingTori(points);
  for (const RevolutionAxis& axis : FindRevolutionAxes(surface))
    if (const auto start = StartTorusFromProfile(points, axis.point, axis.direction))
      starts.push_back(*start);
  const FitPoints fitPoints(points);
  std::optional<TorusValues> best;
  double smallest = VRKMathInfinite;
  for (const TorusValues& start : starts) {
    const auto torus = FitTorus(fitPoints, start);
    if (!torus) continue;
    double error = 0;
    for (const VRKMathPoint& p : points)
      error += std::pow(DistanceToTorus(p, torus->minor, torus->major, torus->centre, torus->axis), 2);
    // A small piece may also lie on a wide tube round a small ring, which is rare: it has to fit clearly
    // better.
    constexpr double kRare = 1.2;
    if (torus->minor > torus->major) error *= kRare;
    if (!(error < smallest)) continue;
    smallest = error;
    best = torus;
  }
  return best;
}
