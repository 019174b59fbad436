/*
 * Checks that planes, cylinders, cones, spheres and tori are recovered from bare points, by a fit
 * from a given start, by a quadric or by random draws, and that a plane section or a few points
 * give the right circle. Place turns a shape from the z axis by one fixed rotation and then moves
 * it; kAxis is z under that same rotation, so found axes are compared with it. A recogniser built
 * on an empty span gets its points with the call itself. Its calls answer 0 when they found
 * something and 1 when they refused.
 */
#include <gtest/gtest.h>

#include "kernels/folded_angle.h"
#include "recognition/face_recognition.h"
#include "support/shapes.h"

namespace {

using Form = VRKPolyGeometricForm;
using Recogniser = VRKPolyCanonicRecognizePolyFace;
const VRKMathVector kTurnAxis = VRKMathVector{0.3, -0.8, 0.5}.Normalized();

// Shapes round z at the origin are turned by one radian and moved.
support::Shape Place(const support::Shape& shape, const VRKMathVector& by) {
  return support::Moved(support::Turned(shape, kTurnAxis, 1), by);
}
// The direction is turned as a shape of a single point, so it goes through the same code as the
// shapes. This has to stay below kTurnAxis, which it reads while it is initialised.
const VRKMathVector kAxis = support::Turned({{{0, 0, 1}}, {}}, kTurnAxis, 1).points[0] - VRKMathPoint{};

// The cross product with a unit vector is as long as the part of the offset that stands square to
// it. It is a distance only because kAxis has length 1.
double DistanceToAxis(const VRKMathPoint& p, const VRKMathVector& by) {
  return Cross(p - (VRKMathPoint{} + by), kAxis).Norm();
}

// Callers pass this list beside shape.points, so entry i has to belong to point i.
std::vector<VRKMathVector> NormalsOf(const support::Shape& shape) {
  const auto mesh = support::MakeMesh(shape);
  std::vector<VRKMathVector> normals;
  for (const int v : mesh->GetVertexIterator()) normals.push_back(mesh->GetNormal(v));
  return normals;
}

// The parameter is the offset at which the shapes stand. Run leaves the form and both error
// figures in the members, where the test reads them before the next fit overwrites them.
class FitFromRoughStart : public testing::TestWithParam<VRKMathVector> {
 protected:
  int Run(int type, const support::Shape& shape, double radius1, double radius2, const VRKMathPoint& point,
          double halfAngle) {
    // The added vector is square to kAxis and 0.05 * 0.86 long, a lean of about 0.043 radians. The
    // factor 3 changes the length alone, so a fit that takes the axis for a unit vector would show
    // here.
    const VRKMathVector axis = (kAxis + 0.05 * Cross(kAxis, kTurnAxis)) * 3;  // 3 degrees off, no unit vector
    // The start point is given in the shape's own frame and takes the same turn and move as the
    // shape.
    const int result =
        recogniser.Run(type, Place(shape, GetParam()).points, radius1, radius2,
                       support::Moved(support::Turned({{point}, {}}, kTurnAxis, 1), GetParam()).points[0],
                       halfAngle, axis, 0.01, largest, percentage);
    recogniser.GetType(form);
    // Asked again with the same tolerance, the recogniser has to repeat the figures of Run to the
    // last bit, hence no margin below.
    double toldLater = 0, shareToldLater = 0;
    recogniser.GetMaxError(0.01, toldLater, shareToldLater);
    EXPECT_EQ(toldLater, largest);
    EXPECT_EQ(shareToldLater, percentage);
    return result;
  }
  Recogniser recogniser{std::span<const VRKMathPoint>()};
  Form form;
  VRKMathPoint p, p2;
  VRKMathVector d;
  double r = 0, r2 = 0, largest = 0, percentage = 0;
};

TEST_P(FitFromRoughStart, FindsEachForm) {
  const VRKMathPoint origin = VRKMathPoint{} + GetParam();
  ASSERT_EQ(Run(0, support::Patch(10, 10, 5, 5), 0, 0, {}, 0), 0);
  ASSERT_TRUE(form.GetPlaneParameters(p, d));
  EXPECT_LT(FoldedAngle(d, kAxis), 1e-5);
  EXPECT_EQ(percentage, 100);
  ASSERT_EQ(Run(1, support::Tube(10, 20, 40, 5, 2), 9, 0, {0.5, -0.5, 3}, 0), 0);
  ASSERT_TRUE(form.GetCylinderParameters(p, d, r));
  EXPECT_NEAR(r, 10, 1e-6);
  EXPECT_LT(DistanceToAxis(p, GetParam()), 1e-5);
  EXPECT_LT(largest, 1e-6);
  // The radius falls by 6 over a height of 6, so the half-angle is 0.785 and the tip stands at z =
  // 10. The start has 0.6 and z = 8.
  ASSERT_EQ(Run(2, support::Cone(10, 4, 6, 40, 5), 0, 0, {0, 0, 8}, 0.6), 0);
  ASSERT_TRUE(form.GetConeParameters(p, p2, d, r, r2));
  EXPECT_NEAR(r, 10, 1e-5);
  EXPECT_NEAR(r2, 4, 1e-5);
  EXPECT_LT(p.DistanceTo(origin), 1e-5);
  ASSERT_EQ(Run(3, support::Icosphere(7, 2), 5, 0, {1, 1, 1}, 0), 0);
  ASSERT_TRUE(form.GetSphereParameters(p, r));
  EXPECT_NEAR(r, 7, 1e-6);
  EXPECT_LT(p.DistanceTo(origin), 1e-6);
  // The tube radius comes first both in the call and in the getter: 4 and 28 are the start for 5
  // and 30.
  ASSERT_EQ(Run(4, support::Torus(30, 5, 40, 20), 4, 28, {1, 0, 1}, 0), 0);
  ASSERT_TRUE(form.GetTorusParameters(p, d, r, r2));
  EXPECT_NEAR(r, 5, 1e-5);
  EXPECT_NEAR(r2, 30, 1e-5);
}
// At the second place doubles still step by about 4e-12, but squares of coordinates near 4e8 step
// by 6e-8, which leaves little room below the bounds of 1e-6 for sums of unshifted squares.
INSTANTIATE_TEST_SUITE_P(Places, FitFromRoughStart,
                         testing::Values(VRKMathVector{}, VRKMathVector{10000, -20000, 5000}));

TEST(FitFromStartRefusals, GiveNoForm) {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const std::vector<VRKMathPoint> ball = support::Icosphere(7, 2).points;
  std::vector<VRKMathPoint> line, broken = ball;
  // Rounding puts these points slightly off their line, so a test for exact alignment could take
  // them for a very narrow plane.
  for (int i = 0; i < 20; ++i) line.push_back({0.1 * i, 0.2 * i, 0.3 * i});
  broken[5].y = nan;
  const std::vector<VRKMathPoint> equal(20, {1, 2, 3});
  struct Case {
    int type;
    std::span<const VRKMathPoint> points;
    VRKMathPoint point;
    VRKMathVector axis;
  };
  const VRKMathVector z{0, 0, 1};
  // The cases are types outside 0 to 4, no points, points on one line or all equal, a NaN among
  // the points or in the start, and a zero axis for forms that need one. Radii and half-angle are
  // usable throughout, so they are not what is refused.
  for (const Case& c :
       {Case{5, ball, {}, z}, Case{-1, ball, {}, z}, Case{1, {}, {}, z}, Case{0, line, {}, z},
        Case{0, equal, {}, z}, Case{0, broken, {}, z}, Case{1, ball, {}, {}}, Case{4, ball, {}, {}},
        Case{3, broken, {}, z}, Case{3, ball, {nan, 0, 0}, z}, Case{2, equal, {}, z}, Case{3, equal, {}, z},
        Case{1, line, {}, z}, Case{2, ball, {}, {}}}) {
    Recogniser recogniser{std::span<const VRKMathPoint>()};
    // These begin at 1 so that the zeros below prove that a refusal writes them, too.
    double largest = 1, percentage = 1;
    EXPECT_EQ(recogniser.Run(c.type, c.points, 7, 7, c.point, 0.5, c.axis, 0.1, largest, percentage), 1);
    EXPECT_EQ(largest, 0);
    EXPECT_EQ(percentage, 0);
    Form form;
    recogniser.GetType(form);
    EXPECT_TRUE(form.GetType() == Form::Untyped || form.GetType() == Form::FreeSurface) << c.type;
  }
}

// Half of the points lie on the given cylinder, the others nowhere.
TEST(FitFromStart, KeepsItsStartWhenThatHoldsMorePoints) {
  std::vector<VRKMathPoint> points = support::Tube(10, 20, 20, 9).points;
  const std::size_t half = points.size();
  // Here x stays between 23 and 37, so each added point is at least 13 away from the cylinder.
  // There are as many as on the tube, which makes the share exactly 50.
  for (std::size_t i = 0; i < half; ++i)
    points.push_back({30 + 7 * std::sin(3.0 * static_cast<double>(i)), 0.1 * static_cast<double>(i), 15});
  Recogniser recogniser(points);
  double largest = 0, percentage = 0, r = 0;
  ASSERT_EQ(recogniser.Run(1, points, 10, 0, {0, 0, 1}, 0, {0, 0, 2}, 0.01, largest, percentage), 0);
  EXPECT_EQ(percentage, 50);
  double measured = 0;
  recogniser.GetMaxError(0.01, measured, percentage);
  EXPECT_EQ(measured, largest);
  EXPECT_EQ(percentage, 50);
  Form form;
  VRKMathPoint p;
  VRKMathVector d;
  recogniser.GetType(form);
  ASSERT_TRUE(form.GetCylinderParameters(p, d, r));
  // Exact equality shows that the start itself was kept and not a fit close to it; only its axis,
  // given with length 2, was brought to length 1.
  EXPECT_EQ(r, 10);
  EXPECT_EQ(d.z, 1);
  // A start without a sound radius is none, however wide the tolerance.
  EXPECT_EQ(
      recogniser.Run(1, points, -1e300, 0, {0, 0, 1}, 0, {0, 0, 2}, VRKMathInfinite, largest, percentage), 1);
}

// With normals and without.
TEST(Quadric, FindsCentreAndAxisFarFromOrigin) {
  for (const VRKMathVector& by : {VRKMathVector{}, VRKMathVector{100000, 0, 50000}}) {
    const support::Shape ball = Place(support::Icosphere(7, 2), by);
    const support::Shape tube = Place(support::Tube(5, 30, 40, 8, 3), by);
    for (const bool withNormals : {true, false}) {
      VRKMathPoint centre;
      VRKMathVector axis;
      std::array<double, 10> q;
      Recogniser sphere{std::span<const VRKMathPoint>()};
      ASSERT_EQ(
          sphere.ComputeQuadricCoeff(
              ball.points, withNormals ? NormalsOf(ball) : std::vector<VRKMathVector>(), centre, axis, q),
          0);
      EXPECT_LT(centre.DistanceTo(VRKMathPoint{} + by), 1e-3);
      Recogniser cylinder{std::span<const VRKMathPoint>()};
      // The 2 goes with a cylinder here, whereas Run takes 1 for one, so the two numberings must
      // not be mixed.
      cylinder.ForceDetection(2);
      ASSERT_EQ(
          cylinder.ComputeQuadricCoeff(
              tube.points, withNormals ? NormalsOf(tube) : std::vector<VRKMathVector>(), centre, axis, q),
          0);
      EXPECT_LT(FoldedAngle(axis, kAxis), 0.01);
      EXPECT_LT(DistanceToAxis(centre, by), 0.05);  // normals at the borders are not exact
      // Far out x * x alone reaches 1e10, where an error of 1e-11 in a coefficient already adds
      // 0.1, so the equation is tested at the origin only.
      if (by != VRKMathVector{}) continue;
      // The ten numbers are the upper triangle of a symmetric 4 by 4 matrix, row by row. Entries
      // off its diagonal count twice, hence the factors 2.
      for (const auto& [x, y, z] : tube.points)
        EXPECT_NEAR(q[0] * x * x + 2 * q[1] * x * y + 2 * q[2] * x * z + 2 * q[3] * x + q[4] * y * y +
                        2 * q[5] * y * z + 2 * q[6] * y + q[7] * z * z + 2 * q[8] * z + q[9],
                    0, 0.02);
    }
  }
}

// One recogniser serves for several point sets.
TEST(Quadric, IsThatOfTheLastPoints) {
  // This has to stay outside the loop: the second ball lies some 112 away, so sums left from the
  // first would pull its centre far beyond 1e-3.
  Recogniser recogniser{std::span<const VRKMathPoint>()};
  VRKMathPoint centre;
  VRKMathVector axis;
  std::array<double, 10> q;
  for (const VRKMathVector& by : {VRKMathVector{}, VRKMathVector{100, 0, 50}}) {
    const support::Shape ball = Place(support::Icosphere(7, 2), by);
    ASSERT_EQ(recogniser.ComputeQuadricCoeff(ball.points, NormalsOf(ball), centre, axis, q), 0);
    EXPECT_LT(centre.DistanceTo(VRKMathPoint{} + by), 1e-3);
  }
}

// The axis is the direction in which the quadric bends unlike in the two others, be it more or less.
TEST(Quadric, FindsTheAxisOfWideCones) {
  // A cone is x * x + y * y = t * t * z * z with t the tangent of its half-angle. The factor on z
  // is 0.13 at 20 degrees and 32 at 80, so the axis has the smallest coefficient in one case and
  // the largest in the other.
  for (const double halfAngle : {20.0, 50.0, 65.0, 80.0})
    for (const double turn : {support::kFullTurn, VRKPI}) {
      const double height = 7 / std::tan(halfAngle / VRKRadianToDegree);
      const support::Shape cone = Place(support::Cone(10, 3, height, 40, 8, turn), {100, 200, 300});
      VRKMathPoint centre;
      VRKMathVector axis;
      std::array<double, 10> q;
      ASSERT_EQ(Recogniser(std::span<const VRKMathPoint>())
                    .ComputeQuadricCoeff(cone.points, NormalsOf(cone), centre, axis, q),
                0);
      EXPECT_LT(FoldedAngle(axis, kAxis), turn == VRKPI ? 15 : 0.01) << halfAngle;
    }
}

// A line across two neighbours stands in many regular grids: no plane is drawn through it.
TEST(PlaneByDraws, TakesTheLargerOfTwoPlanes) {
  std::vector<VRKMathPoint> points;
  // Points 0 to 299 form the smaller grid and 300 to 999 the larger. A list of 700 whose least
  // index is 300 or more is therefore exactly the larger plane.
  for (int i = 0; i < 300; ++i) points.push_back({0.5 * (i % 20), 0.5 * (i / 20), 3});
  for (int i = 0; i < 700; ++i) points.push_back({0.5 * (i % 20), 0.5 * (i / 20), 0});
  VRKRawCollint first;
  // The second run starts from a fresh state and must give the same list, so the draws have to be
  // repeatable.
  for (int run = 0; run < 2; ++run) {
    FaceRecognition state;
    TakePoints(state, Place({points, {}}, {1, 2, 3}).points);
    state._Form.emplace();
    state._RansacNbIterations2 = -1;
    RansacForPlaneDetection(state, nullptr);
    ASSERT_EQ(state._ListOfPointsOK.Size(), 700);
    EXPECT_GE(*std::min_element(state._ListOfPointsOK.begin(), state._ListOfPointsOK.end()), 300);
    ASSERT_TRUE(Is<PlaneValues>(*state._Form));
    EXPECT_LT(FoldedAngle(GetAxis(*state._Form), kAxis), 1e-5);
    EXPECT_TRUE(run == 0 || state._ListOfPointsOK == first);
    first = state._ListOfPointsOK;
  }
  // The largest plane of a given normal; a first point that lies on none ends the search.
  const std::vector<VRKMathPoint> placed = Place({points, {}}, {1, 2, 3}).points;
  Recogniser imposed(placed);
  imposed.FixedRANSACNbiterations(10, -1);
  ASSERT_EQ(imposed.Run_FixedConstraintsForPlane(2 * kAxis), 0);
  EXPECT_EQ(imposed.GetListOfPointsOK().Size(), 700);
  double largest = 0, within = 0;
  imposed.GetMaxError(1e-9, largest, within);
  // The share refers to the points that were kept; of all 1000 it would be 70.
  EXPECT_EQ(within, 100);
  points[0] = {0, 0, 50};
  Recogniser lonely(points);
  lonely.FixedRANSACNbiterations(1000, 0);
  EXPECT_EQ(lonely.Run_FixedConstraintsForPlane({0, 0, 1}), 1);
  FaceRecognition line;
  line._Form.emplace();
  // These twenty are the first row of the larger grid, all on one line, so they fix no plane and
  // the list stays empty.
  TakePoints(line, std::span(points).subspan(300, 20));
  RansacForPlaneDetection(line, nullptr);
  EXPECT_EQ(line._ListOfPointsOK.Size(), 0);
}

// A plane through the centre of a torus that touches the tube twice cuts it in two circles of the major
// radius, whose centres stand the minor radius from that of the torus (Villarceau 1848). They cross where it
// touches, outside of this piece.
TEST(SectionCircle, OfTorusCutByDoublyTangentPlane) {
  // The plane passes 30 * sin(tilt) = 5 from the tube's centre at y = 30 and y = -30, so it
  // touches the tube there. Turned back by half its sector, the piece reaches 1.4 radians to
  // either side of x and ends short of both places.
  const double sector = 2.8, tilt = std::asin(5.0 / 30);
  const auto torus =
      support::MakeMesh(support::Turned(support::Torus(30, 5, 200, 100, sector), {0, 0, 1}, -sector / 2));
  VRKPolyPlaneMeshIntersector intersector;
  const auto circle =
      CallPlaneMeshIntersector(intersector, *torus, VRKMathPlane({}, {0, -std::sin(tilt), std::cos(tilt)}));
  ASSERT_TRUE(circle);
  // Both circles have this radius and this distance from the centre, so it does not matter which
  // one is returned.
  EXPECT_NEAR(circle->radius, 30, 0.02);
  EXPECT_NEAR(circle->centre.DistanceTo({}), 5, 0.02);
}

TEST(SectionCircle, ThroughThreePointsAndThroughALineWithoutItsAlignedPoints) {
  const auto circle = FoundCirclePar3Points({5, 0, 1}, {0, 5, 1}, {-5, 0, 1});
  ASSERT_TRUE(circle);
  EXPECT_NEAR(circle->radius, 5, 1e-12);
  EXPECT_LT(circle->centre.DistanceTo({0, 0, 1}), 1e-12);
  // Neighbouring points are a quarter turn apart, so the middle of their chord lies 5 * (1 - cos
  // 45°) = 1.46 inside the circle.
  EXPECT_NEAR(circle->deviation, 5 * (1 - std::cos(VRKPI / 4)), 1e-12);
  EXPECT_FALSE(FoundCirclePar3Points({0, 0, 0}, {0.1, 0.2, 0.3}, {0.2, 0.4, 0.6}));
  EXPECT_FALSE(FoundCirclePar3Points({0, 0, 0}, {0, 0, 0}, {1, 0, 0}));
  // Without the point amid the straight side, a right angle at (2, 0, 0) remains. Its hypotenuse
  // is the diameter, which puts the centre at (1, 0.5, 0).
  const std::array<VRKMathPoint, 4> corner{{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {2, 1, 0}}};
  const auto found = FoundCircle(corner);
  ASSERT_TRUE(found);
  EXPECT_LT(found->centre.DistanceTo({1, 0.5, 0}), 1e-12);
}

}  // namespace
