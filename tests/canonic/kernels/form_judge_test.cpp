#include "kernels/form_judge.h"

#include <gtest/gtest.h>

#include <random>

#include "kernels/form_fits.h"

namespace {

// So much of a torus; an enormous ring makes a pipe of it, an enormous tube a wall.
std::vector<VRKMathPoint> MakePoints(double minor, double major, double noise) {
  constexpr double kLength = 30, kWidth = 12;  // along the ring and round the tube
  std::mt19937 random(5);
  std::normal_distribution<double> error(0, noise);
  std::uniform_real_distribution<double> share(-0.5, 0.5);
  std::vector<VRKMathPoint> points;
  for (int i = 0; i < 2000; ++i) {
    const double u = share(random) * kLength / (major + minor), v = share(random) * kWidth / minor;
    const double r = minor + (noise > 0 ? error(random) : 0), fromAxis = major + r * std::cos(v);
    points.push_back({fromAxis * std::cos(u), fromAxis * std::sin(u), r * std::sin(v)});
  }
  return points;
}

TEST(IsShown, RefusesFormsThatSimplerOnesExplain) {
  constexpr double kNoise = 0.05;
  const VRKMathVector z{0, 0, 1}, y{0, 1, 0};
  struct Case {
    const char* name;
    double minor, major;  // of what the points lie on
    bool isCylinder, isTorus;
  };
  for (const Case& c :
       {Case{"wall", 1e6, 1e6, false, false}, {"pipe", 8, 1e6, true, false}, {"elbow", 8, 40, false, true}}) {
    SCOPED_TRACE(c.name);
    const std::vector<VRKMathPoint> points = MakePoints(c.minor, c.major, kNoise);
    const FitPoints fitPoints(points);
    const VRKMathPoint onTube{c.major, 0, 0};
    const auto torus = FitTorus(fitPoints, {{}, z, c.minor, std::min(c.major, 1000.0)});
    EXPECT_EQ(torus && IsShown(*torus, points, kNoise), c.isTorus);
    if (c.isTorus) continue;  // which also bends away from cylinders and cones
    const auto cylinder = FitCylinder(fitPoints, {onTube, y, c.minor});
    EXPECT_EQ(cylinder && IsShown(*cylinder, points, kNoise), c.isCylinder);
    const auto fit = FitCone(fitPoints, {onTube, y, 0.1});
    const auto cone = fit ? Truncate(*fit, points) : std::nullopt;
    EXPECT_FALSE(cone && IsShown(*cone, points, kNoise));
  }
}

}  // namespace
