/*
 * Checks the fits of cylinders, spheres, cones and tori, and the least-squares engine, against
 * points sampled from known forms. Sampler draws points around the z axis and Placement carries
 * them, and the expected axis and centre, to their place, so each test can compare the fit with
 * the truth. Starts are wrong on purpose, by a few percent and degrees, to make the fits do real
 * work. Further tests cover degenerate input, threads, gradients, status codes and the cutting of
 * cones to their points.
 */
#include <gtest/gtest.h>

#include <random>

#include "kernels/algebraic_sphere.h"
#include "kernels/form_fits.h"
#include "math/matrix.h"
#include "support/distance_fit.h"
#include "system/parallel.h"

namespace {

// Tests compare an arc with this constant by ==, which works because the value is passed on
// without arithmetic.
constexpr double kTurn = 2 * VRKPI;

// Random points of a form whose axis is z through the origin, then moved, turned and scaled together with it.
struct Placement {
  double scale = 1;
  VRKMathVector offset{12, -7, 30};
  Eigen::Quaterniond rotation{Eigen::AngleAxisd(0.8, Eigen::Vector3d(1, 2, -1).normalized())};

  // Turns without scaling or moving, so a length in placed coordinates has to be multiplied by the
  // scale by the caller.
  VRKMathVector Turn(const VRKMathVector& v) const { return ToVector(rotation * ToEigen(v)); }
  VRKMathPoint Place(const VRKMathPoint& p) const {
    // The offset is scaled with the form: the ratio of distance to size stays the same at each
    // scale, and with it the share of digits lost.
    return VRKMathPoint{} + scale * (offset + Turn(p - VRKMathPoint{}));
  }
};

// The generator starts from a fixed seed, so runs repeat. Its state carries on from one Revolve to
// the next, so two calls on one sampler give different points.
class Sampler {
 public:
  Sampler(int count, double arc, double noise) : m_Count(count), m_Arc(arc), m_Noise(noise) {}

  // Radius r(t) and height h(t) for t in [0, 1], revolved over the arc.
  template <class F>
  std::vector<VRKMathPoint> Revolve(const Placement& placement, F&& profile) {
    std::uniform_real_distribution<double> unit;
    std::vector<VRKMathPoint> points;
    for (int i = 0; i < m_Count; ++i) {
      // Angles spread evenly on both sides of the x axis. Angle and t come from one generator in
      // this order; exchanging the two draws would change all samples.
      const double angle = m_Arc * (unit(m_Random) - 0.5), t = unit(m_Random);
      const auto [r, h] = profile(t);
      VRKMathPoint p{r * std::cos(angle), r * std::sin(angle), h};
      // Noise is added before the placement and so grows with the scale. It is the standard
      // deviation along each coordinate, not the length of the whole shift.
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
  // An axis has no sign: 179.9 degrees between two directions is an error of 0.1.
  return std::min(angle, 180 - angle);
}

struct Case {
  double arc, scale, noise;  // noise as a share of the radius
  bool isFar;                // from the origin
  // Noisy data on a full turn pins the form down better than an arc does, so its bound is four
  // times tighter: 0.002 becomes 0.0005. Without noise the arc makes no difference.
  double Tolerance(double exact, double noisy) const {
    return noise == 0 ? exact : arc == kTurn ? noisy / 4 : noisy;
  }
};
// Two arcs, three scales, two noises and two distances give 24 cases for each test of the fixture.
const std::vector<Case> kCases = [] {
  std::vector<Case> cases;
  for (const double arc : {kTurn, 1.5})
    for (const double scale : {0.001, 1.0, 100.0})
      for (const double noise : {0.0, 0.001})
        for (const bool isFar : {false, true}) cases.push_back({arc, scale, noise, isFar});
  return cases;
}();

// Adds a vector of length tan(3 degrees) = 0.0524 at right angles to the axis. This holds for an
// axis of unit length that is not parallel to the fixed vector, where the cross product would
// vanish.
VRKMathVector Tilted(const VRKMathVector& axis) {  // by 3 degrees
  return (axis + std::tan(3 / VRKRadianToDegree) * Cross(axis, VRKMathVector{0.3, -1, 0.2}).Normalized())
      .Normalized();
}

class FormFits : public testing::TestWithParam<Case> {
 protected:
  // The far cases lie about 33 * 10000 = 330000 units of the form from the origin, where
  // differences of coordinates lose five to six digits.
  Placement placement{GetParam().scale, (GetParam().isFar ? 1e4 : 1) * VRKMathVector{12, -7, 30}};
  VRKMathVector axis = placement.Turn({0, 0, 1});
  VRKMathPoint centre = placement.Place({});
  double s = GetParam().scale;
};
// Test names must be unique and made of letters and digits, so the scale is written in thousandths
// as a whole number: 0.001, 1 and 100 become 1, 1000 and 100000, as in FullSize1000NoisyFar.
INSTANTIATE_TEST_SUITE_P(SizesArcsNoise, FormFits, testing::ValuesIn(kCases), [](const auto& place) {
  return std::string(place.param.arc == kTurn ? "Full" : "Arc") + "Size" +
         std::to_string(std::lround(1000 * place.param.scale)) + (place.param.noise > 0 ? "Noisy" : "Exact") +
         (place.param.isFar ? "Far" : "Near");
});

TEST_P(FormFits, Cylinders) {
  // One cylinder is as high as its radius, where a lean is hard to tell, the other is a hundred
  // times as high.
  for (const auto& [radius, height] : {std::pair{10.0, 10.0}, std::pair{5.0, 500.0}}) {
    Sampler sampler(300, GetParam().arc, GetParam().noise * radius);
    const auto points = sampler.Revolve(placement, [&](double t) { return std::pair{radius, height * t}; });
    // The start is off in all its values: the point by 5 percent of the radius along x and y, the
    // axis by 3 degrees and the radius by 7 percent.
    const auto start =
        CylinderValues{centre + 0.05 * radius * s * VRKMathVector{1, 1, 0}, Tilted(axis), 1.07 * radius * s};
    const auto fit = FitCylinder(FitPoints(points), start);
    ASSERT_TRUE(fit);
    // Dividing by the true radius makes the error relative, so one tolerance serves all scales.
    EXPECT_NEAR(fit->radius / (radius * s), 1, GetParam().Tolerance(1e-6, 0.002));
    EXPECT_LT(AxisError(fit->axis, axis), GetParam().Tolerance(0.001, 0.2));
  }
}

TEST_P(FormFits, Spheres) {
  Sampler sampler(300, GetParam().arc, GetParam().noise * 10);
  const auto points = sampler.Revolve(placement, [&](double t) {
    // Latitudes reach 0.6 rad, or 34 degrees, to both sides of the equator: a belt without poles.
    const double latitude = 1.2 * (t - 0.5);
    return std::pair{10 * std::cos(latitude), 10 * std::sin(latitude)};
  });
  const auto fit = FitSphere(FitPoints(points), {centre + VRKMathVector{s, -s, s}, 9 * s});
  ASSERT_TRUE(fit);
  EXPECT_NEAR(fit->radius / (10 * s), 1, GetParam().Tolerance(1e-6, 0.003));
}

TEST_P(FormFits, Tori) {
  // The ratio of the radii stays at 4 while the size grows fiftyfold, so a limit tied to absolute
  // lengths would fail on some of these.
  for (const auto& [major, minor] :
       {std::pair{20.0, 5.0}, std::pair{200.0, 50.0}, std::pair{1000.0, 250.0}}) {
    Sampler sampler(300, GetParam().arc, GetParam().noise * minor);
    const auto points = sampler.Revolve(placement, [&](double t) {
      return std::pair{major + minor * std::cos(kTurn * t), minor * std::sin(kTurn * t)};
    });
    // The values are centre, axis, minor and major radius, in this order. The minor one starts too
    // large and the major one too small.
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
      // The distance from the apex along the surface. The apex lies at the origin of the form and
      // outside the points: at 2 degrees the radii go from 100 * sin(2 degrees) = 3.5 to 14.
      const double slant = from + (to - from) * t;
      return std::pair{slant * std::sin(angle), slant * std::cos(angle)};
    });
    const auto fit =
        FitCone(FitPoints(points), {centre + 0.5 * s * VRKMathVector{1, -1, 1}, Tilted(axis), 1.07 * angle});
    ASSERT_TRUE(fit);
    EXPECT_NEAR(fit->halfAngle * VRKRadianToDegree, degrees, GetParam().Tolerance(0.001, 0.5)) << degrees;
    EXPECT_LT(AxisError(fit->axis, axis), GetParam().Tolerance(0.001, 0.5)) << degrees;
    // The fitted cone has no ends; Truncate takes them from the points and puts the wider end
    // first.
    const auto truncated = Truncate(*fit, points);
    ASSERT_TRUE(truncated);
    EXPECT_GT(truncated->radius1, truncated->radius2);
  }
}

// A tube that reaches across the axis: with its radii exchanged it is another surface.
TEST(Tori, KeepTheWiderTube) {
  const Placement placement;
  const VRKMathVector axis = placement.Turn({0, 0, 1});
  Sampler sampler(300, kTurn, 0.005);
  const auto points = sampler.Revolve(placement, [&](double t) {
    // With 4 + 5 * cos the distance from the axis sinks to -1, and a negative value puts the point
    // on the opposite side of the axis. That is how the tube reaches across.
    return std::pair{4 + 5 * std::cos(kTurn * t), 5 * std::sin(kTurn * t)};
  });
  // The start already has the minor radius above the major one, and the fit must not swap them.
  const auto fit = FitTorus(FitPoints(points), {placement.Place({0.2, 0, 0.2}), Tilted(axis), 5.3, 3.8});
  ASSERT_TRUE(fit);
  EXPECT_NEAR(fit->minor, 5, 0.01);
  EXPECT_NEAR(fit->major, 4, 0.01);
  // Six times the standard deviation of the noise, so each single point has to lie on the fitted
  // surface but for its noise.
  for (const VRKMathPoint& p : points) EXPECT_LT(GetDistance(*fit, p), 0.03);
}

// Chamfers, countersinks, drill points and drafts, from any point amid them, the axis 6 degrees off.
TEST(Cones, AreFoundWithoutApexAndAngle) {
  // The set has both extremes: the cone of 59 degrees includes its apex, while the apex of the one
  // of 0.5 degrees lies 10 / tan(0.5 degrees) = 1146 away from a piece only 57 high.
  const struct {
    double degrees, radius1, radius2;
  } cones[] = {{45, 10, 11}, {60, 50, 52}, {41, 3, 6}, {59, 0, 5}, {75, 5, 15}, {0.5, 10, 10.5}, {5, 20, 22}};
  const Placement placement;
  const VRKMathVector axis = placement.Turn({0, 0, 1});
  for (const double arc : {kTurn, 1.5})
    for (const auto& [degrees, radius1, radius2] : cones) {
      const double tangent = std::tan(degrees / VRKRadianToDegree);
      Sampler sampler(300, arc, 0);
      const auto points = sampler.Revolve(placement, [&, from = radius1, to = radius2](double t) {
        const double r = from + (to - from) * t;
        // The apex is at the origin, so a radius r belongs to the height r / tan(angle).
        return std::pair{r, r / tangent};
      });
      // One prepared point set serves all nine starts of a cone.
      const FitPoints prepared(points);
      // The start lies on the true axis at the height of the small end, the middle or the large
      // end, so the fit has to find the way to the apex.
      for (const double height : {radius1, 0.5 * (radius1 + radius2), radius2})
        for (const double startAngle : {0.0, 1.0, 2.1}) {
          const VRKMathPoint start = placement.Place({0, 0, height / tangent});
          const auto fit = FitCone(prepared, {start, Tilted(Tilted(axis)), startAngle});
          ASSERT_TRUE(fit);
          EXPECT_NEAR(fit->halfAngle * VRKRadianToDegree, degrees, 1e-4) << degrees << ' ' << startAngle;
          EXPECT_LT(AxisError(fit->axis, axis), 1e-4) << degrees << ' ' << startAngle;
        }
    }
}

// The residuals of algebra and true distances have nearly the same minimum when the noise is small.
TEST(Cylinders, AgreeWithAFitOfTrueDistances) {
  Sampler sampler(300, VRKPI, 0.01);
  const auto points = sampler.Revolve({}, [](double t) { return std::pair{5.0, 20 * t}; });
  // The start point lies on the surface instead of the axis. The direction is about 2.9 degrees
  // off and a little longer than 1.
  const auto fit = FitCylinder(FitPoints(points), {points[0], Placement().Turn({0.05, 0, 1}), 4});
  ASSERT_TRUE(fit);

  VRKMathPoint point = fit->point;
  // The second fit starts away from the first result, with a tilted axis and radius 5.2, so
  // agreement means that it came back by itself.
  VRKMathVector axis = Tilted(fit->axis);
  double radius = 5.2;
  // Point, axis and radius are passed in as start and come back as the fit.
  support::FitCylinderToDistances(points, point, axis, radius);
  EXPECT_NEAR(fit->radius, radius, 1e-3);
  EXPECT_LT(AxisError(fit->axis, axis), 0.01);
}

// As modellers mesh them: one row of vertices on each border. The start lies on the surface, its axis 3
// degrees off. Two rows of three vertices lie on a second cylinder, across the first.
TEST(Cylinders, AreFoundFromTwoRowsOfPoints) {
  const Placement placement;
  const VRKMathVector axis = placement.Turn({0, 0, 1});
  // Cells are 15 degrees wide in all four arcs; what shrinks is the arc, down to 2 * 3 = 6 points
  // for 30 degrees. With so few points more than one cylinder passes through them, and the start
  // decides which is found.
  for (const auto& [degrees, cells] : {std::pair{180, 12}, {90, 6}, {60, 4}, {30, 2}})
    for (const double height : {1.0, 5.0, 10.0, 40.0}) {
      std::vector<VRKMathPoint> points;
      for (int i = 0; i <= cells; ++i)
        for (const double h : {0.0, height}) {
          // The division by the floating constant comes first, so the whole-numbered i and cells
          // do not cut the angle down.
          const double angle = degrees / VRKRadianToDegree * i / cells;
          points.push_back(placement.Place({10 * std::cos(angle), 10 * std::sin(angle), h}));
        }
      const auto fit = FitCylinder(FitPoints(points), {points[0], Tilted(axis), 9});
      ASSERT_TRUE(fit);
      EXPECT_NEAR(fit->radius, 10, 1e-6) << degrees << ' ' << height;
      EXPECT_LT(AxisError(fit->axis, axis), 1e-4) << degrees << ' ' << height;
    }
}

// Points in one plane lie near every wide cylinder; on the widest, rounding hides how near.
TEST(Cylinders, AreNoWiderThanDistancesCanBeTold) {
  for (const double scale : {0.001, 1.0, 1000.0}) {
    // Only the scale is given; offset and rotation keep their defaults.
    const Placement placement{scale};
    std::vector<VRKMathPoint> points;
    // The remainder and the whole quotient of i by 5 make a grid of 5 by 5 points, 2 apart and 8
    // wide.
    for (int i = 0; i < 25; ++i) points.push_back(placement.Place({2.0 * (i % 5), 2.0 * (i / 5), 0}));
    for (const double radius : {1e6, 1e12}) {
      // This cylinder touches the plane along one border of the grid and drops by 64 / (2 *
      // radius) at the other. For 1e6 that is 3.2e-5, for 1e12 it is 3.2e-11, while neighbouring
      // doubles near 1e12 are 1.2e-4 apart.
      const CylinderValues start{placement.Place({0, 0, -radius}), placement.Turn({1, 0, 0}), radius * scale};
      // The limit goes by the ratio of radius to extent: it has to come out the same at all three
      // scales.
      EXPECT_EQ(FitCylinder(FitPoints(points), start).has_value(), radius < 1e9) << scale << ' ' << radius;
    }
  }
}

// What rounding leaves of a plane is a ball whose distances vanish in rounding.
TEST(Spheres, AreNotMadeOfPlanes) {
  // Each turn rounds the coordinates in another way, so the flat grid leaves 50 different
  // remainders at each scale, and none may pass for a sphere.
  for (const double scale : {0.001, 1.0, 1000.0})
    for (int turn = 0; turn < 50; ++turn) {
      const Placement placement{
          scale,
          {12, -7, 30},
          Eigen::Quaterniond(Eigen::AngleAxisd(turn, Eigen::Vector3d(1, 2, -1).normalized()))};
      std::vector<VRKMathPoint> points;
      for (int i = 0; i < 25; ++i) points.push_back(placement.Place({2.0 * (i % 5), 2.0 * (i / 5), 0}));
      EXPECT_FALSE(FitAlgebraicSphere(points)) << scale << ' ' << turn;
    }
}

// The arc rises by 0.34 above its chord, and the noise hides a third of that.
TEST(NoisyArcs, KeepTheirRadius) {
  // The rise is 10 * (1 - cos(15 degrees)) = 0.34. A plain fit of squared distances is known to
  // shrink such short noisy arcs, which the bound of 0.3 on the radius would reveal.
  const double arc = 30 / VRKRadianToDegree;
  Sampler sampler(5000, arc, 0.1);
  const Placement placement;
  const auto tube = sampler.Revolve(placement, [](double t) { return std::pair{10.0, 10 * t}; });
  const auto cap = sampler.Revolve(placement, [&](double t) {
    return std::pair{10 * std::cos(arc * (t - 0.5)), 10 * std::sin(arc * (t - 0.5))};
  });
  // The section of the tube is a full circle here and just the bend is short. So the minor radius
  // is held to 0.03 and the major one to 0.3.
  const auto bend = Sampler(20000, arc, 0.1).Revolve(placement, [](double t) {
    return std::pair{10 + 3 * std::cos(kTurn * t), 3 * std::sin(kTurn * t)};
  });
  // Centre and axis start at their true values and the radius 10 percent too small, so what is
  // tested is the bias from noise rather than the way to the minimum.
  const auto cylinder = FitCylinder(FitPoints(tube), {placement.Place({}), placement.Turn({0, 0, 1}), 9});
  const auto sphere = FitSphere(FitPoints(cap), {placement.Place({}), 9});
  const auto torus = FitTorus(FitPoints(bend), {placement.Place({}), placement.Turn({0, 0, 1}), 3, 9});
  ASSERT_TRUE(cylinder && sphere && torus);
  EXPECT_NEAR(cylinder->radius, 10, 0.3);
  EXPECT_NEAR(sphere->radius, 10, 0.3);
  EXPECT_NEAR(torus->major, 10, 0.3);
  EXPECT_NEAR(torus->minor, 3, 0.03);
}

// All threads meet at the tables of one point set, which the first fit makes.
TEST(FormFitsThreads, ShareTheirPoints) {
  Sampler sampler(40000, kTurn, 0.01);
  const auto points = sampler.Revolve({}, [](double t) { return std::pair{10.0, 30 * t}; });
  const CylinderValues start{points[0], Tilted(Placement().Turn({0, 0, 1})), 9};
  // The reference uses a point set of its own, so the shared one below is still untouched when the
  // threads start on it.
  const auto expected = FitCylinder(FitPoints(points), start);
  ASSERT_TRUE(expected);
  const FitPoints shared(points);
  std::vector<std::optional<CylinderValues>> fits(16);
  // Each call writes to its own slot of a vector that already has its full size, so the results
  // need no lock.
  VRKParallelFor(0, 16, [&](int i) { fits[i] = FitCylinder(shared, start); });
  for (const auto& fit : fits) {
    ASSERT_TRUE(fit);
    // Equality is exact: neither the thread that makes the tables nor the order of the threads may
    // change a single bit.
    EXPECT_EQ(fit->radius, expected->radius);
    EXPECT_EQ(fit->point, expected->point);
  }
}

TEST(LeastSquaresEngine, GradientsMatchDifferences) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> unit(-1, 1);
  std::vector<VRKMathPoint> points;
  for (int i = 0; i < 9; ++i) points.push_back({unit(random), unit(random), unit(random)});
  VRKPolyLBFGSMinimizer engine;
  // Imposed values are set before the loop because some kinds take them in place of unknowns. The
  // axis has a length of 1.07, so the gradient is also tested with one that is not of unit length.
  engine.SetImposedAxis({0.3, 0.5, 0.9});
  engine.SetImposedRadius(0.8);
  engine.SetImposedMinorRadius(0.3);
  engine.SetImposedHalfAngle(0.4);
  for (int kind = 1; kind <= 18; ++kind) {
    const std::size_t n = GetObjectiveKind(kind, false).unknowns.size();
    std::vector<double> x(n), gradient(n), unused(n);
    // Unknowns are drawn from -1 to 1, so negative radii and axes of odd length occur too: the
    // gradient must match the value there as well.
    for (double& value : x) value = unit(random);
    double value = 0;
    engine.EvalObjective(kind, points, x, value, gradient);
    for (std::size_t k = 0; k < n; ++k) {
      const double h = 1e-5;
      double above = 0, below = 0;
      // A fresh copy for each unknown, so just one value differs from x.
      std::vector<double> shifted = x;
      shifted[k] = x[k] + h;
      engine.EvalObjective(kind, points, shifted, above, unused);
      shifted[k] = x[k] - h;
      engine.EvalObjective(kind, points, shifted, below, unused);
      // The error of a central difference grows with the square of h, here 1e-10, and rounding
      // adds about 1e-11; both stay well below the bound.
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
  // From |p - C|² = R² follows 2 p·C + (R² - |C|²) = |p|². Each point gives one such row, with the
  // three coordinates of C and the bracket as unknowns.
  Eigen::MatrixXd rows(points.size(), 4);
  Eigen::VectorXd right(points.size());
  for (std::size_t i = 0; i < points.size(); ++i) {
    // Taken from the first point on, which keeps the squares small; the centre gets that point
    // added back in the last check.
    const Eigen::Vector3d p = ToEigen(points[i] - points[0]);
    rows.row(static_cast<Eigen::Index>(i)) << 2 * p.transpose(), 1;
    right[static_cast<Eigen::Index>(i)] = p.squaredNorm();
  }
  const Eigen::Vector4d solution = rows.householderQr().solve(right);
  const double radius = std::sqrt(solution[3] + solution.head<3>().squaredNorm());
  // The order of the unknowns is radius first, then centre. The start is crude: radius 1 around a
  // point of the surface.
  std::array fit{1.0, points[0].x, points[0].y, points[0].z};
  int status = 0;
  VRKPolyLBFGSMinimizer().Minimize(ObjSphere, points, fit, {}, status);
  EXPECT_GT(status, 0);
  // The radius enters the sum by its square alone, so the minimum may be reached with either sign.
  EXPECT_NEAR(std::abs(fit[0]), radius, 1e-6);
  EXPECT_LT(VRKMathPoint(fit[1], fit[2], fit[3]).DistanceTo(points[0] + ToVector(solution.head<3>())), 1e-6);
}

// Whatever is imposed and whatever is free: the true form is one of those allowed, so the fit must come at
// least as near to the points. The value must be that of the plain sum over all points.
TEST(LeastSquaresEngine, EveryKindFitsAtLeastAsWellAsTheTruth) {
  const Placement placement;
  FormValues truth, start;
  truth[Slot::Radius] = 30;
  truth[Slot::MinorRadius] = 5;
  truth[Slot::HalfAngle] = 0.6;
  truth.SetPoint(placement.Place({}));
  truth.SetAxis(placement.Turn({0, 0, 1}));
  start[Slot::Radius] = 28;
  start[Slot::MinorRadius] = 4.5;
  start[Slot::HalfAngle] = 0.3;
  start.SetPoint(truth.GetPoint() + VRKMathVector{1, -1, 0.5});
  start.SetAxis(Tilted(truth.GetAxis()));
  VRKPolyLBFGSMinimizer engine;
  // The imposed values are the true ones. Otherwise the truth would not be among the allowed forms
  // and the comparison below would mean nothing.
  engine.SetImposedAxis(truth.GetAxis());
  engine.SetImposedRadius(truth[Slot::Radius]);
  engine.SetImposedMinorRadius(truth[Slot::MinorRadius]);
  engine.SetImposedHalfAngle(truth[Slot::HalfAngle]);

  // The loop relies on the kinds from ObjCylinder to ObjTorus_r being numbered without gaps.
  for (int kind = ObjCylinder; kind <= ObjTorus_r; ++kind) {
    const auto [family, unknowns] = GetObjectiveKind(kind, false);
    Sampler sampler(500, kTurn, 0.01);
    const auto points = sampler.Revolve(placement, [&, form = family](double t) {
      switch (form) {
        case FormFamily::Cylinder:
          return std::pair{30.0, 40 * t};
        case FormFamily::Cone:
          return std::pair{30 * t * std::sin(0.6), 30 * t * std::cos(0.6)};
        case FormFamily::Sphere:
          return std::pair{30 * std::sin(2 * t), 30 * std::cos(2 * t)};
        default:
          return std::pair{30 + 5 * std::cos(kTurn * t), 5 * std::sin(kTurn * t)};
      }
    });
    std::vector<double> x, expected;
    // Just the slots that the kind leaves free are copied, in the order the engine expects, so
    // start and truth line up with x.
    for (const Slot slot : unknowns) {
      x.push_back(start[slot]);
      expected.push_back(truth[slot]);
    }
    int status = 0;
    const double value = engine.Minimize(kind, points, x, {}, status);
    EXPECT_GT(status, 0) << kind;
    std::vector<double> gradient(x.size());
    double sum = 0, trueSum = 0;
    engine.EvalObjective(kind, points, x, sum, gradient);
    engine.EvalObjective(kind, points, expected, trueSum, gradient);
    // The returned value may come from a shorter way of summing, so it is compared with the sum
    // evaluated at the final x.
    EXPECT_NEAR(value, sum, 1e-6 * sum) << kind;
    // At the minimum the sum can't exceed that of the truth; the 1 percent leaves room for a fit
    // that stops just short of it.
    EXPECT_LT(value, 1.01 * trueSum) << kind;
  }
}

TEST(LeastSquaresEngine, StatusTellsWhyItStopped) {
  Sampler sampler(300, kTurn, 0);
  const auto points = sampler.Revolve({}, [](double t) { return std::pair{10.0, 30 * t}; });
  const VRKMathPoint p = Placement().Place({});
  const VRKMathVector d = Placement().Turn({0, 0, 1});
  const std::vector<double> exact{10, p.x, p.y, p.z, d.x, d.y, d.z}, rough{9, p.x, p.y, p.z, d.x, d.y, 0.9};
  // Seven unknowns: radius, point and axis. The rough start has radius 9 and a changed z in its
  // axis.
  const struct {
    std::vector<double> start;
    FitLimits limits;
    // 4 means that the gradient was small enough from the start, 5 that the iterations ran out and
    // 1 an ordinary end; -1 refuses the limits. With these seven unknowns, 7 pairs are accepted
    // and 8 are not.
    int status;
  } cases[] = {{exact, {.gradientTolerance = 1e-6}, 4},
               {rough, {.iterationLimit = 1}, 5},
               {rough, {.nbPairs = 7}, 1},
               {rough, {.nbPairs = 8}, -1},
               {rough, {.nbPairs = -1}, -1},
               {rough, {.stepTolerance = -1}, -1},
               {rough, {.iterationLimit = -1}, -1}};
  for (const auto& [start, limits, expected] : cases) {
    std::vector<double> x = start;
    int status = 0;
    VRKPolyLBFGSMinimizer().Minimize(ObjCylinder, points, x, limits, status);
    EXPECT_EQ(status, expected);
    // The values stay as they were when the start was already exact or the limits were refused; in
    // the other cases they must have moved.
    EXPECT_EQ(x == start, start == exact || expected < 0);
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
    // A refused call may not touch the unknowns. NaN is let through because it does not equal even
    // itself.
    for (std::size_t i = 0; i < x.size(); ++i)
      EXPECT_TRUE(status >= 0 || x[i] == start[i] || std::isnan(start[i]));
    // A call that is not refused owes a finite value, also for no points or equal ones.
    EXPECT_TRUE(std::isfinite(value) || status < 0);
    return status;
  };
  // Without points the sum and its gradient are zero, so any start counts as a minimum.
  EXPECT_EQ(run(ObjSphere, {}, {1, 0, 0, 0}), 4);
  EXPECT_GE(run(ObjSphere, {p, p, p, p}, {1, 0, 0, 0}), 0);
  EXPECT_EQ(run(ObjSphere, {p, {nan, 0, 0}}, {1, 0, 0, 0}), -1);
  EXPECT_EQ(run(ObjSphere, {p, {0, 0, 0}}, {1, nan, 0, 0}), -1);
  // There is no kind 0, and the next line gives three values where a sphere has four unknowns.
  // Both are refused.
  EXPECT_EQ(run(0, {p}, {1, 0, 0, 0}), -1);
  EXPECT_EQ(run(ObjSphere, {p}, {1, 0, 0}), -1);
  // A radius of 0 has no derivative: the fit starts from the points' mean distance.
  const std::vector<VRKMathPoint> octahedron{{2, 0, 0},  {-2, 0, 0}, {0, 2, 0},
                                             {0, -2, 0}, {0, 0, 2},  {0, 0, -2}};
  // All six points lie 2 from the origin. The start is tried at the centre itself and slightly
  // beside it.
  for (const double shift : {0.0, 0.1})
    EXPECT_NEAR(FitSphere(FitPoints(octahedron), {{shift, 0, 0}, 0})->radius, 2, 1e-9);
  EXPECT_FALSE(FitCylinder(FitPoints(octahedron), {{}, {}, 1}));           // no axis
  // Both points have height 3 along the axis, so the two ends of the cone would coincide.
  EXPECT_FALSE(Truncate({{}, {0, 0, 1}, 0.5}, {{{1, 0, 3}, {0, 2, 3}}}));  // no height
}

TEST(Truncate, EndsAtTheApex) {
  const VRKMathPoint apex{1, 2, 3};
  // The sign turns the same two points to either side of the apex, as the axis may point towards
  // the wide end or away from it.
  for (const double up : {1.0, -1.0}) {
    // The first point is at height 5 and 5.1 from the axis, the second 0.01 beyond the apex. The
    // end takes its radius from the height, 5 * tan(45 degrees) = 5, not from the point.
    const std::vector<VRKMathPoint> points{apex + up * VRKMathVector{5.1, 0, 5},
                                           apex + up * VRKMathVector{0, 0.01, -0.01}};
    const auto cone = Truncate({apex, {0, 0, 1}, VRKPI / 4}, points);
    ASSERT_TRUE(cone);
    // The height beyond the apex is cut off there, so centre and radius are exact, without a
    // tolerance.
    EXPECT_EQ(cone->centre2, apex);
    EXPECT_EQ(cone->radius2, 0);
    EXPECT_NEAR(cone->radius1, 5, 1e-12);
  }
}

}  // namespace
