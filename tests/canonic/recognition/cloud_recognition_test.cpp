/*
 * Checks which form is recognised in a cloud of points that comes without triangles. A recogniser
 * is built from the points, set up with a tolerance, switches, a largest radius or a forced kind,
 * and then run; Run returns 0 on success. GetType then hands out the form with its parameters, and
 * GetMaxError the largest distance and the percentage of points within a given one. Many clouds
 * are turned and moved far from the origin first, and the expected values are moved with them.
 */
#include <gtest/gtest.h>

#include <random>

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "kernels/folded_angle.h"
#include "support/placements.h"

namespace {

using Form = VRKPolyGeometricForm;
using Recogniser = VRKPolyCanonicRecognizePolyFace;

// Results are compared with the origin and the z axis after the same placement. The two constants
// below are computed from this one, so it has to stay above them.
const support::Placement kPlacement{1, 1, {2000, -3000, 1000}};
const VRKMathPoint kOrigin = kPlacement.Place(VRKMathPoint{});
const VRKMathVector kAxis = kPlacement.Turn({0, 0, 1});

class ForcedCloud : public testing::TestWithParam<double> {  // noise
 protected:
  // Forces one kind, 2 for a cylinder, 3 for a cone and 4 for a sphere, and returns the form for
  // the caller to read its parameters. Without noise the largest error may be only 1e-5; with
  // noise of 0.01 it may reach 0.04, and every point must lie within 0.1.
  Form Recognise(int kind, const support::Shape& shape) {
    const std::vector<VRKMathPoint> points =
        kPlacement.Place(support::WithNoise(shape, GetParam(), 1)).points;
    Recogniser recogniser(points, {}, true);
    recogniser.ForceDetection(kind);
    EXPECT_EQ(recogniser.Run(), 0);
    Form form;
    recogniser.GetType(form);
    double largest = 0, within = 0;
    recogniser.GetMaxError(0.1, largest, within);
    EXPECT_LT(largest, 4 * GetParam() + 1e-5);
    EXPECT_EQ(within, 100);
    return form;
  }
  VRKMathPoint p, p2;
  VRKMathVector d;
  double r = 0, r2 = 0;
};
INSTANTIATE_TEST_SUITE_P(Noise, ForcedCloud, testing::Values(0, 0.01));

TEST_P(ForcedCloud, FindsCylinderConeAndSphere) {
  // The second tube is open and covers only 2 radians of the turn.
  for (const support::Shape& tube : {support::Tube(10, 20, 50, 40), support::Tube(10, 8, 50, 40, 2)}) {
    ASSERT_TRUE(Recognise(2, tube).GetCylinderParameters(p, d, r));
    EXPECT_NEAR(r, 10, 0.02);
    EXPECT_LT(FoldedAngle(d, kAxis), 0.05);
    // The point returned may lie anywhere along the axis, and the cross product with the axis
    // drops that part of the difference.
    EXPECT_LT(Cross(p - kOrigin, kAxis).Norm(), 0.02);
  }
  for (const double turn : {support::kFullTurn, 2.0}) {
    ASSERT_TRUE(Recognise(3, support::Cone(10, 4, 12, 50, 40, turn)).GetConeParameters(p, p2, d, r, r2));
    EXPECT_NEAR(r, 10, 0.03);
    EXPECT_NEAR(r2, 4, 0.03);
    // The first point belongs to the first radius, so it is the centre of the wide end, which was
    // placed at the origin.
    EXPECT_LT(p.DistanceTo(kOrigin), 0.03);
  }
  // Here the cone runs up to its tip, where the second radius is 0.
  ASSERT_TRUE(Recognise(3, support::Cone(10, 0, 12, 50, 40)).GetConeParameters(p, p2, d, r, r2));
  EXPECT_NEAR(r2, 0, 0.03);
  ASSERT_TRUE(Recognise(4, support::Icosphere(7, 4)).GetSphereParameters(p, r));
  EXPECT_NEAR(r, 7, 0.02);
  EXPECT_LT(p.DistanceTo(kOrigin), 0.02);
}

// Without a tolerance, in millimetres and in metres.
TEST(Cloud, TellsBallsOfAnySizeFromPlanes) {
  // The sizes differ by a factor of 1000, so no fixed length could serve as the tolerance for
  // both.
  for (const double radius : {50.0, 0.05}) {
    Recogniser recogniser(support::Icosphere(radius, 3).points, {}, true);
    ASSERT_EQ(recogniser.Run(), 0);
    Form form;
    recogniser.GetType(form);
    EXPECT_TRUE(form.IsSphere()) << radius;
  }
}

// The best candidate is kept, but the caller can tell.
TEST(Cloud, ForcedOnABlobShowsItsError) {
  std::mt19937 random(4);
  std::normal_distribution<double> spread(0, 3);
  std::vector<VRKMathPoint> blob(1000);
  for (VRKMathPoint& q : blob) q = {spread(random), spread(random), spread(random)};
  for (const int kind : {2, 3, 4}) {
    Recogniser recogniser(blob, {}, true);
    recogniser.ForceDetection(kind);
    // A forced run succeeds even though no form fits. The failure shows in the error, above 2, in
    // the share of points within 0.1, below 20 percent, and in the type, which stays a free
    // surface.
    ASSERT_EQ(recogniser.Run(), 0);
    double largest = 0, within = 0;
    recogniser.GetMaxError(0.1, largest, within);
    EXPECT_GT(largest, 2) << kind;
    EXPECT_LT(within, 20) << kind;
    Form form;
    recogniser.GetType(form);
    EXPECT_EQ(form.GetType(), Form::FreeSurface) << kind;
  }
}

TEST(Cloud, FindsWhatIsSwitchedOn) {
  struct Case {
    support::Shape shape;
    Recogniser::Switches switches;
    int type;
  };
  // The switches start with plane, cylinder, cone and sphere at index 0 to 3, one less than the
  // numbers ForceDetection takes.
  const Recogniser::Switches all{true, true, true, true, true, true}, none{};
  for (const auto& [shape, switches, type] :
       {Case{support::Patch(10, 10, 8, 8), all, Form::Plane},
        Case{support::Icosphere(7, 2), all, Form::Sphere},
        Case{support::WithNoise(support::Tube(10, 20, 40, 10), 0.01, 1), {false, true}, Form::Cylinder},
        Case{support::WithNoise(support::Cone(10, 4, 12, 40, 10), 0.01, 1), {false, false, true}, Form::Cone},
        Case{support::Patch(10, 10, 8, 8), none, Form::FreeSurface},
        Case{support::Box(10, 10, 10, 5), all, Form::FreeSurface}})
    for (const bool allPoints : {true, false}) {
      const std::vector<VRKMathPoint> points = kPlacement.Place(shape).points;
      Recogniser recogniser(points, {}, allPoints);
      recogniser.SetDetectOption(switches);
      ASSERT_EQ(recogniser.Run(), 0);
      Form form;
      recogniser.GetType(form);
      // One side of the box is a plane on which most points lie.
      const bool isSideOfBox = type == Form::FreeSurface && switches[0] && !allPoints;
      // When all points have to lie on the form, the box is a free surface; otherwise its side is
      // accepted as a plane if planes are switched on.
      EXPECT_EQ(form.GetType(), isSideOfBox ? Form::Plane : type);
    }
}

// On a ball that is wide enough lie nearly all of its points as well.
TEST(Cloud, KeepsToTheLargestRadius) {
  for (const auto& [kind, shape] : {std::pair{1, support::Tube(30, 40, 48, 10)},
                                    {2, support::Cone(30, 20, 40, 48, 10)},
                                    {3, support::Icosphere(30, 3)}})
    for (const double largest : {10.0, 50.0}) {
      Recogniser recogniser(shape.points, {}, true);
      Recogniser::Switches switches{};
      switches[kind] = true;
      recogniser.SetDetectOption(switches);
      // The limit of 10 is below both radii of the cone, 30 and 20, as well as those of the tube
      // and the ball, so nothing may be found; 50 admits them all.
      recogniser.SetMaxRadius(largest);
      ASSERT_EQ(recogniser.Run(), 0);
      Form form;
      recogniser.GetType(form);
      EXPECT_EQ(form.GetType() == Form::FreeSurface, largest < 30) << kind;
    }
}

TEST(Cloud, IsNoBallWhereItIsFlat) {
  const double noise = 0.1;
  int nbPlanes = 0;
  for (std::uint32_t seed = 1; seed <= 50; ++seed) {
    // Fifty points scattered over a patch 5 wide, with noise of 0.1 and a tolerance of 0.15, leave
    // room for a slightly bent surface. Two of the 50 clouds may come out as something else.
    const support::Shape flat{support::SamplePoints(support::Patch(5, 5, 1, 1), 50, seed), {}};
    Recogniser recogniser(kPlacement.Place(support::WithNoise(flat, noise, seed)).points);
    recogniser.SetTolOnVertices(1.5 * noise);
    ASSERT_EQ(recogniser.Run(), 0);
    Form form;
    recogniser.GetType(form);
    nbPlanes += form.IsPlane();
  }
  EXPECT_GE(nbPlanes, 48);
}

// Within its noise a pipe lies on cones, too, and a cap on pipes. Bores touched at four places a level, flat
// chamfers and domes of many metres are what they are as well, in every unit.
TEST(Cloud, TellsNoisyFormsLeftOpen) {
  constexpr double kNoise = 0.01;
  // Sixteen points on a cylinder: i picks one of four directions a quarter turn apart, and the
  // whole number i / 4 the level, at 0, 4, 8 and 12.
  support::Shape fourRows;
  for (int i = 0; i < 16; ++i)
    fourRows.points.push_back({10 * std::cos(i * VRKPI / 2), 10 * std::sin(i * VRKPI / 2), 4.0 * (i / 4)});
  const std::array<std::pair<support::Shape, int>, 7> shapes{{
      {support::Tube(10, 20, 30, 10, 2), Form::Cylinder},
      {support::Cone(10, 4, 12, 40, 10, 2), Form::Cone},
      {support::Cone(10, 6, 4 / std::tan(75 / VRKRadianToDegree), 60, 10), Form::Cone},
      {support::LatitudeSphere(10, 30, 10), Form::Sphere},
      {fourRows, Form::Cylinder},
      {support::Patch(20, 3, 20, 6), Form::Plane},
      {support::Torus(20, 10, 30, 10), Form::FreeSurface},
  }};
  for (const double unit : {0.001, 1.0, 1000.0})
    for (const auto& [shape, type] : shapes)
      for (std::uint32_t seed = 1; seed <= 5; ++seed) {
        // Noise is added before scaling, so it grows with the unit just as the tolerance below
        // does, and the task is the same in every unit.
        const std::vector<VRKMathPoint> points =
            support::Scaled(support::Turned(support::WithNoise(shape, kNoise, seed), {1, 2, 3}, 1), unit)
                .points;
        Recogniser recogniser(points);
        recogniser.SetTolOnVertices(2 * kNoise * unit);
        // Planes are left out for the other shapes; the plane itself is tested with the switches a
        // recogniser starts with.
        if (type != Form::Plane) recogniser.SetDetectOption({false, true, true, true});
        ASSERT_EQ(recogniser.Run(), 0);
        Form form;
        recogniser.GetType(form);
        EXPECT_EQ(form.GetType(), type) << "seed " << seed << ", unit " << unit;
      }
}

// Also where nobody says how far the points may be off.
TEST(Cloud, TellsShallowDomesFromPlanes) {
  for (const double radius : {50.0, 5000.0})
    for (const bool allPoints : {true, false}) {
      // The patch gives x and y as fractions of the radius, and z follows from the sphere. The cap
      // departs from a plane by about one percent of the radius: 0.5 for 50 and 50 for 5000.
      std::vector<VRKMathPoint> cap;
      for (const VRKMathPoint& p : support::Patch(0.2, 0.2, 12, 12).points)
        cap.push_back({radius * p.x, radius * p.y, radius * std::sqrt(1 - p.x * p.x - p.y * p.y)});
      Recogniser recogniser(cap, {}, allPoints);
      ASSERT_EQ(recogniser.Run(), 0);
      Form form;
      recogniser.GetType(form);
      EXPECT_TRUE(form.IsSphere()) << radius;
    }
}

TEST(Cloud, RefusesNothingAndNonsense) {
  const std::vector<VRKMathPoint> none, broken{{0, 0, 0}, {1, 0, std::numeric_limits<double>::quiet_NaN()}};
  for (const auto& points : {none, broken}) {
    Recogniser recogniser(points);
    EXPECT_EQ(recogniser.Run(), 1);
    // The share starts at 1 so that the 0 expected below must have been written by the call.
    double largest = 0, within = 1;
    recogniser.GetMaxError(0.1, largest, within);
    EXPECT_EQ(largest, VRKMathInfinite);
    EXPECT_EQ(within, 0);
  }
  std::vector<VRKMathPoint> line;
  for (int i = 0; i < 20; ++i) line.push_back({0.1 * i, 0.2 * i, 0.3 * i});
  // Points on one line, or all in one place, determine no surface. Kind 0 leaves the choice free
  // and the others force it; the result of Run is not checked, as only the type matters.
  for (const std::vector<VRKMathPoint>& points : {line, std::vector<VRKMathPoint>(20, {1, 2, 3})})
    for (const bool allPoints : {true, false})
      for (int kind = 0; kind <= 6; ++kind) {
        Recogniser recogniser(points, {}, allPoints);
        if (kind > 0) recogniser.ForceDetection(kind);
        recogniser.Run();
        Form form;
        recogniser.GetType(form);
        EXPECT_EQ(form.GetType(), Form::FreeSurface) << kind;
      }
}

// A fit of fewer points that fails must not be measured against the plane of the earlier ones.
TEST(Cloud, NewPointsForgetTheOldResults) {
  const std::vector<VRKMathPoint> plane = kPlacement.Place(support::Patch(10, 10, 40, 40)).points;
  const std::vector<VRKMathPoint> ball = kPlacement.Place(support::Icosphere(7, 0)).points;
  // Both functions hand new points to a recogniser that has already run: one computes
  // coefficients, whose result is ignored here, the other tries a sphere and must fail.
  const std::array<void (*)(Recogniser&, std::span<const VRKMathPoint>), 2> takePoints{
      [](Recogniser& recogniser, std::span<const VRKMathPoint> points) {
        VRKMathPoint centre;
        VRKMathVector axis;
        std::array<double, 10> coefficients;
        recogniser.ComputeQuadricCoeff(points, {}, centre, axis, coefficients);
      },
      [](Recogniser& recogniser, std::span<const VRKMathPoint> points) {
        EXPECT_EQ(recogniser.Run_FixedConstraintsForSphere(points, 0.1, 0, nullptr), 1);
      }};
  for (const auto take : takePoints) {
    Recogniser recogniser(plane);
    ASSERT_EQ(recogniser.Run(), 0);
    // At first every point of the plane is on the list, which shows that the empty list below was
    // cleared by the call.
    ASSERT_EQ(recogniser.GetListOfPointsOK().Size(), std::ssize(plane));
    take(recogniser, ball);
    EXPECT_EQ(recogniser.GetListOfPointsOK().Size(), 0);
    double largest = 0, within = 1;
    recogniser.GetMaxError(0.1, largest, within);
    EXPECT_EQ(largest, VRKMathInfinite);
    EXPECT_EQ(within, 0);
    Form form;
    recogniser.GetType(form);
    // Untyped means that no result is held, unlike the free surface that a completed run reports
    // when no form fits.
    EXPECT_EQ(form.GetType(), Form::Untyped);
  }
}

}  // namespace
