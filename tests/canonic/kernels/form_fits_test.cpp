#include <gtest/gtest.h>

#include <random>

#include "kernels/form_fits.h"
#include "math/matrix.h"

namespace {

constexpr double kTurn = 2 * VRKPI;

// Random points of a form whose axis is z through the origin, then moved, turned and scaled together with it.
struct Placement {
  double scale = 1;
  VRKMathVector offset{12, -7, 30};
  Eigen::Quaterniond rotation{Eigen::AngleAxisd(0.8, Eigen::Vector3d(1, 2, -1).normalized())};

  VRKMathVector Turn(const VRKMathVector& v) const { return ToVector(rotation * ToEigen(v)); }
  VRKMathPoint Place(const VRKMathPoint& p) const {
    return VRKMathPoint{} + scale * (offset + Turn(p - VRKMathPoint{}));
  }
};

class Sampler {
 public:
  Sampler(int count, double arc, double noise) : m_Count(count), m_Arc(arc), m_Noise(noise) {}

  // Radius r(t) and height h(t) for t in [0, 1], revolved over the arc.
  template <class F>
  std::vector<VRKMathPoint> Revolve(const Placement& placement, F&& profile) {
    std::uniform_real_distribution<double> unit;
    std::vector<VRKMathPoint> points;
    for (int i = 0; i < m_Count; ++i) {
      const double angle = m_Arc * (unit(m_Random) - 0.5), t = unit(m_Random);
      const auto [r, h] = profile(t);
      VRKMathPoint p{r * std::cos(angle), r * std::sin(angle), h};
      p += m_Noise * VRKMathVector{m_Normal(m_Random), m_Normal(m_Random), m_Normal(m_Random)};
      points.push_back(placement.Place(p));
    }
    return points;
  }

 private:
  std::mt19937 m_Random{5};
  int m_Count;
  double m_Arc;
  double m_Noise;
  std::normal_distribution<double> m_Normal;
};

double AxisError(const VRKMathVector& found, const VRKMathVector& true_) {  // degrees, either direction
  const double angle = found.AngleTo(true_);
  return std::min(angle, 180 - angle);
}

struct Case {
  double arc, scale, noise;  // noise as a share of the radius
  double Tolerance(double exact, double noisy) const {
    return noise == 0 ? exact : arc == kTurn ? noisy / 4 : noisy;
  }
};
const std::vector<Case> kCases = [] {
  std::vector<Case> cases;
  for (const double arc : {kTurn, 1.5})
    for (const double scale : {0.001, 1.0, 100.0})
      for (const double noise : {0.0, 0.001}) cases.push_back({arc, scale, noise});
  return cases;
}();

VRKMathVector Tilted(const VRKMathVector& axis) {  // by 3 degrees
  return (axis + std::tan(3 / VRKRadianToDegree) * Cross(axis, VRKMathVector{0.3, -1, 0.2}).Normalized())
      .Normalized();
}

class FormFits : public testing::TestWithParam<Case> {
 protected:
  Placement placement{GetParam().scale};
  VRKMathVector axis = placement.Turn({0, 0, 1});
  VRKMathPoint centre = placement.Place({});
  double s = GetParam().scale;
};
INSTANTIATE_TEST_SUITE_P(SizesArcsNoise, FormFits, testing::ValuesIn(kCases), [](const auto& place) {
  return std::string(place.param.arc == kTurn ? "Full" : "Arc") + "Size" +
         std::to_string(std::lround(1000 * place.param.scale)) + (place.param.noise > 0 ? "Noisy" : "Exact");
});

TEST_P(FormFits, Cylinders) {
  for (const auto& [radius, height] : {std::pair{10.0, 10.0}, std::pair{5.0, 500.0}}) {
    Sampler sampler(300, GetParam().arc, GetParam().noise * radius);
    const auto points = sampler.Revolve(placement, [&](double t) { return std::pair{radius, height * t}; });
    const auto start =
        CylinderValues{centre + 0.05 * radius * s * VRKMathVector{1, 1, 0}, Tilted(axis), 1.07 * radius * s};
    const auto fit = FitCylinder(FitPoints(points), start);
    ASSERT_TRUE(fit);
    EXPECT_NEAR(fit->radius / (radius * s), 1, GetParam().Tolerance(1e-6, 0.002));
    EXPECT_LT(AxisError(fit->axis, axis), GetParam().Tolerance(0.001, 0.2));
  }
}

TEST_P(FormFits, Spheres) {
  Sampler sampler(300, GetParam().arc, GetParam().noise * 10);
  const auto points = sampler.Revolve(placement, [&](double t) {
    const double latitude = 1.2 * (t - 0.5);
    return std::pair{10 * std::cos(latitude), 10 * std::sin(latitude)};
  });
  const auto fit = FitSphere(FitPoints(points), {centre + VRKMathVector{s, -s, s}, 9 * s});
  ASSERT_TRUE(fit);
  EXPECT_NEAR(fit->radius / (10 * s), 1, GetParam().Tolerance(1e-6, 0.003));
}

TEST_P(FormFits, Tori) {
  for (const auto& [major, minor] :
       {std::pair{20.0, 5.0}, std::pair{200.0, 50.0}, std::pair{1000.0, 250.0}}) {
    Sampler sampler(300, GetParam().arc, GetParam().noise * minor);
    const auto points = sampler.Revolve(placement, [&](double t) {
      return std::pair{major + minor * std::cos(kTurn * t), minor * std::sin(kTurn * t)};
    });
    const auto fit = FitTorus(FitPoints(points), {centre + 0.05 * minor * s * VRKMathVector{1, 0, 1},
                                                  Tilted(axis), 1.07 * minor * s, 0.95 * major * s});
    ASSERT_TRUE(fit);
    EXPECT_NEAR(fit->major / (major * s), 1, GetParam().Tolerance(1e-6, 0.002)) << major;
    EXPECT_NEAR(fit->minor / (minor * s), 1, GetParam().Tolerance(1e-6, 0.002)) << major;
    EXPECT_LT(AxisError(fit->axis, axis), GetParam().Tolerance(0.001, 0.2)) << major;
  }
}

TEST_P(FormFits, Cones) {
  for (const auto& [degrees, from, to] : {std::tuple{20.0, 10.0, 20.0}, std::tuple{45.0, 10.0, 20.0},
                                          std::tuple{70.0, 10.0, 20.0}, std::tuple{2.0, 100.0, 400.0}}) {
    const double angle = degrees / VRKRadianToDegree;
    Sampler sampler(300, GetParam().arc, GetParam().noise * 10);
    const auto points = sampler.Revolve(placement, [&](double t) {
      const double slant = from + (to - from) * t;
      return std::pair{slant * std::sin(angle), slant * std::cos(angle)};
    });
    const auto fit =
        FitCone(FitPoints(points), {centre + 0.5 * s * VRKMathVector{1, -1, 1}, Tilted(axis), 1.07 * angle});
    ASSERT_TRUE(fit);
    EXPECT_NEAR(fit->halfAngle * VRKRadianToDegree, degrees, GetParam().Tolerance(0.001, 0.5)) << degrees;
    EXPECT_LT(AxisError(fit->axis, axis), GetParam().Tolerance(0.001, 0.5)) << degrees;
    const auto truncated = Truncate(*fit, points);
    ASSERT_TRUE(truncated);
    EXPECT_GT(truncated->radius1, truncated->radius2);
  }
}

TEST(LeastSquaresEngine, GradientsMatchDifferences) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> unit(-1, 1);
  std::vector<VRKMathPoint> points;
  for (int i = 0; i < 9; ++i) points.push_back({unit(random), unit(random), unit(random)});
  VRKPolyLBFGSMinimizer engine;
  engine.SetImposedAxis({0.3, 0.5, 0.9});
  engine.SetImposedRadius(0.8);
  engine.SetImposedMinorRadius(0.3);
  engine.SetImposedHalfAngle(0.4);
  for (int kind = 1; kind <= 18; ++kind) {
    const std::size_t n = GetObjectiveKind(kind, false).unknowns.size();
    std::vector<double> x(n), gradient(n), unused(n);
    for (double& value : x) value = unit(random);
    double value = 0;
    engine.EvalObjective(kind, points, x, value, gradient);
    for (std::size_t k = 0; k < n; ++k) {
      const double h = 1e-5;
      double above = 0, below = 0;
      std::vector<double> shifted = x;
      shifted[k] = x[k] + h;
      engine.EvalObjective(kind, points, shifted, above, unused);
      shifted[k] = x[k] - h;
      engine.EvalObjective(kind, points, shifted, below, unused);
      EXPECT_NEAR(gradient[k], (above - below) / (2 * h), 1e-6 * (1 + std::abs(gradient[k])))
          << kind << ' ' << k;
    }
  }
}

// The sphere fit is linear in the centre and |C|² − R².
TEST(LeastSquaresEngine, SphereFitEqualsLinearAlgebra) {
  Sampler sampler(2000, kTurn, 0.05);
  const auto points = sampler.Revolve({}, [](double t) {
    return std::pair{5 * std::sin(0.8 * t), 5 * std::cos(0.8 * t)};
  });
  Eigen::MatrixXd rows(points.size(), 4);
  Eigen::VectorXd right(points.size());
  for (std::size_t i = 0; i < points.size(); ++i) {
    const Eigen::Vector3d p = ToEigen(points[i] - points[0]);
    rows.row(static_cast<Eigen::Index>(i)) << 2 * p.transpose(), 1;
    right[static_cast<Eigen::Index>(i)] = p.squaredNorm();
  }
  const Eigen::Vector4d solution = rows.householderQr().solve(right);
  const double radius = std::sqrt(solution[3] + solution.head<3>().squaredNorm());
  const auto fit = FitSphere(FitPoints(points), {points[0], 1});
  ASSERT_TRUE(fit);
  EXPECT_NEAR(fit->radius, radius, 1e-6);
  EXPECT_LT(fit->centre.DistanceTo(points[0] + ToVector(solution.head<3>())), 1e-6);
}

// Imposed parameters stay, free ones are found.
TEST(LeastSquaresEngine, ToriUnderConstraints) {
  Sampler sampler(500, kTurn, 0.01);
  const Placement placement;
  const VRKMathVector axis = placement.Turn({0, 0, 1});
  const VRKMathPoint c = placement.Place({});
  const auto points = sampler.Revolve(placement, [](double t) {
    return std::pair{30 + 5 * std::cos(kTurn * t), 5 * std::sin(kTurn * t)};
  });
  const std::vector<double> radii{28, 4.5}, centre{c.x + 1, c.y - 1, c.z + 0.5},
      direction{axis.x, axis.y, axis.z + 0.05};
  for (int kind = ObjTorus_I_R_r; kind <= ObjTorus_r; ++kind) {
    VRKPolyLBFGSMinimizer engine;
    engine.SetImposedAxis(axis);
    engine.SetImposedRadius(30);
    engine.SetImposedMinorRadius(5);
    std::vector<double> x, truth;
    for (const Slot slot : GetObjectiveKind(kind, false).unknowns) {
      const int i = static_cast<int>(slot);
      x.push_back(i < 2 ? radii[i] : i < 6 ? centre[i - 3] : direction[i - 6]);
      truth.push_back(i == 0   ? 30
                      : i == 1 ? 5
                      : i == 3 ? c.x
                      : i == 4 ? c.y
                      : i == 5 ? c.z
                      : i == 6 ? axis.x
                      : i == 7 ? axis.y
                               : axis.z);
    }
    int status = 0;
    engine.Minimize(kind, points, x, {}, status);
    EXPECT_GE(status, 0) << kind;
    for (std::size_t i = 0; i < x.size(); ++i) EXPECT_NEAR(x[i], truth[i], 0.02) << kind << ' ' << i;
  }
}

TEST(LeastSquaresEngine, HostileInputEndsAtOnce) {
  const VRKMathPoint p{1, 2, 3};
  const double nan = std::nan("");
  VRKPolyLBFGSMinimizer engine;
  const auto run = [&](int kind, const std::vector<VRKMathPoint>& points, std::vector<double> x) {
    const std::vector<double> start = x;
    int status = 0;
    VRKPolyLBFGSMinimizer::Limits limits;
    limits.iterationLimit = 0;
    const double value = engine.Minimize(kind, points, x, limits, status);
    for (std::size_t i = 0; i < x.size(); ++i)
      EXPECT_TRUE(status >= 0 || x[i] == start[i] || std::isnan(start[i]));
    EXPECT_TRUE(std::isfinite(value) || status < 0);
    return status;
  };
  EXPECT_EQ(run(ObjSphere, {}, {1, 0, 0, 0}), 4);
  EXPECT_GE(run(ObjSphere, {p, p, p, p}, {1, 0, 0, 0}), 0);
  EXPECT_EQ(run(ObjSphere, {p, {nan, 0, 0}}, {1, 0, 0, 0}), -1);
  EXPECT_EQ(run(ObjSphere, {p, {0, 0, 0}}, {1, nan, 0, 0}), -1);
  EXPECT_EQ(run(0, {p}, {1, 0, 0, 0}), -1);
  EXPECT_EQ(run(ObjSphere, {p}, {1, 0, 0}), -1);
  // A radius of 0 has no derivative: the fit starts from the points' mean distance.
  const std::vector<VRKMathPoint> octahedron{{2, 0, 0},  {-2, 0, 0}, {0, 2, 0},
                                             {0, -2, 0}, {0, 0, 2},  {0, 0, -2}};
  EXPECT_NEAR(FitSphere(FitPoints(octahedron), {{0.1, 0, 0}, 0})->radius, 2, 1e-9);
}

}  // namespace
