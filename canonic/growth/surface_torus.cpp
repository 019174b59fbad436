#include "growth/surface_torus.h"

#include "growth/height_function.h"
#include "kernels/torus_start.h"

namespace {

// How a surface bends in the middle of its points: the curvatures are 1 / radius, positive towards the
// normal.
struct Bend {
  VRKMathPoint point;
  VRKMathVector normal, strongest;  // the direction of the larger curvature
  double across = 0, along = 0;     // in that direction, and square to it
};

std::optional<Bend> MeasureBend(std::span<const VRKMathPoint> points) {
  const auto sheet = FitHeightFunction(points);
  if (!sheet) return std::nullopt;
  const auto& [origin, variances, axes] = sheet->frame;
  const Eigen::Matrix<double, 6, 1>& k = sheet->factors;
  const Eigen::SelfAdjointEigenSolver<Eigen::Matrix2d> solver(Eigen::Matrix2d{{k[0], k[1]}, {k[1], k[2]}});
  const Eigen::Vector2d curvatures = solver.eigenvalues();
  const int strong = std::abs(curvatures[0]) > std::abs(curvatures[1]) ? 0 : 1;
  constexpr double kFlat = 1e-6;  // of the points' extent
  if (std::abs(curvatures[strong]) < kFlat) return std::nullopt;
  const Eigen::Vector2d e = solver.eigenvectors().col(strong);
  return Bend{origin + sheet->scale * k[5] * axes[2], axes[2], e[0] * axes[0] + e[1] * axes[1],
              curvatures[strong] / sheet->scale, curvatures[1 - strong] / sheet->scale};
}

// Tori that touch the surface and bend as it does there. What a small piece shows is the same for a whole
// family of them, whose axes lean by different angles in the plane of the tube's section.
std::vector<TorusValues> FindOsculatingTori(const Bend& bend) {
  constexpr double kFlattest = 0.01;  // of the tube's curvature
  const double least = std::copysign(kFlattest * bend.across, bend.along);
  const double along = std::abs(bend.along) > std::abs(least) ? bend.along : least;
  const VRKMathPoint tube = bend.point + bend.normal / bend.across, onAxis = bend.point + bend.normal / along;
  std::vector<TorusValues> tori;
  for (const double degrees : {0.0, 45.0, -45.0}) {
    const double angle = degrees / VRKRadianToDegree;
    const VRKMathVector axis = std::cos(angle) * bend.strongest + std::sin(angle) * bend.normal;
    const VRKMathPoint centre = onAxis + Dot(tube - onAxis, axis) * axis;
    tori.push_back({centre, axis, std::abs(1 / bend.across), tube.DistanceTo(centre)});
  }
  return tori;
}

// Small for a torus that is likely.
double Rate(const TorusValues& torus, std::span<const VRKMathPoint> points) {
  double squares = 0;
  for (const VRKMathPoint& p : points) squares += std::pow(GetDistance(torus, p), 2);
  // A small piece may also lie on a wide tube round a small ring, which is rare: that has to fit clearly
  // better.
  constexpr double kRare = 1.2;
  return torus.HasHole() ? squares : kRare * squares;
}

}  // namespace

std::optional<TorusValues> FitTorusOfSurface(std::span<const VRKMathPoint> points,
                                             std::span<const SurfacePoint> surface, int iterationLimit) {
  std::vector<TorusValues> starts;
  if (const auto bend = MeasureBend(points)) starts = FindOsculatingTori(*bend);
  for (const RevolutionAxis& axis : FindRevolutionAxes(surface))
    if (const auto start = StartTorusFromProfile(points, axis.point, axis.direction))
      starts.push_back(*start);
  const FitPoints fitPoints(points);
  std::optional<TorusValues> best;
  double smallest = VRKMathInfinite;
  for (const TorusValues& start : starts) {
    const auto torus = FitTorus(fitPoints, start, iterationLimit);
    const double rating = torus ? Rate(*torus, points) : VRKMathInfinite;
    if (!(rating < smallest)) continue;
    smallest = rating;
    best = torus;
  }
  return best;
}
