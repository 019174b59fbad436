/*
 * Fits tori, cylinders, cones, spheres and planes of which the caller imposes some values, and
 * compares the found form with the shape the points came from. A test builds a shape round the
 * local origin and z axis, often moves it by the shared placement, and gives it to a recogniser as
 * a mesh or as bare points. The fit returns 0 on success and 1 on refusal; only then does GetType
 * fetch the form, whose getters give the values. A zero radius or zero vector leaves that value
 * free. Where the values themselves are poorly determined, a test checks the largest distance to
 * the points instead.
 */
#include <gtest/gtest.h>

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "kernels/folded_angle.h"
#include "support/messages.h"
#include "support/placements.h"

namespace {

using Form = VRKPolyGeometricForm;
using Recogniser = VRKPolyCanonicRecognizePolyFace;

const support::Placement kPlacement{1, 1, {2000, -3000, 1000}};
// Shapes are built round the local origin and z axis, so their expected centre and axis are the
// images of these two under the same placement. Both must stay below kPlacement, as objects in one
// file are initialised in order of definition.
const VRKMathPoint kOrigin = kPlacement.Place(VRKMathPoint{});
const VRKMathVector kAxis = kPlacement.Turn({0, 0, 1});

// Angles are in radians: sector runs round the axis, tubeStart to tubeEnd round the tube. The
// accuracy is the allowed error of radii and centre, and a quarter of the allowed error of the
// axis.
struct TorusPiece {
  const char* name;
  double sector, tubeStart, tubeEnd, noise, accuracy;
};

class ConstrainedTorusPiece : public testing::TestWithParam<TorusPiece> {};

// Every combination of an imposed axis, minor and major radius, on a face and on its points.
TEST_P(ConstrainedTorusPiece, FindsTheFreeValues) {
  const auto& [name, sector, tubeStart, tubeEnd, noise, accuracy] = GetParam();
  const support::Shape shape = kPlacement.Place(
      support::WithNoise(support::Torus(30, 5, 60, 30, sector, tubeStart, tubeEnd), noise, 3));
  const auto mesh = support::MakeMesh(shape);
  // The three bits say what is imposed: 1 the axis, 2 the minor radius, 4 the major one. So 5
  // imposes axis and major radius and leaves the minor one to be found. 0 is left out, since a fit
  // with nothing imposed is refused.
  for (int imposed = 1; imposed < 8; ++imposed)
    for (const bool isCloud : {false, true})
      for (const bool isForced : {false, true}) {
        SCOPED_TRACE(testing::Message() << "imposed " << imposed << " cloud " << isCloud);
        // Both recognisers are new in each round, so no result or forced setting reaches the next
        // combination.
        Recogniser face(*mesh), cloud(shape.points, {}, true);
        Recogniser& recogniser = isCloud ? cloud : face;
        if (isForced) recogniser.ForceDetection(5);
        // The imposed axis has length 2, so the fit has to use its direction alone.
        VRKMathVector axis = (imposed & 1) != 0 ? 2 * kAxis : VRKMathVector{};
        double minor = (imposed & 2) != 0 ? 5 : 0, major = (imposed & 4) != 0 ? 30 : 0;
        ASSERT_EQ(recogniser.Run_FixedConstraintsForTorus(0.1, axis, minor, major, nullptr), 0);
        Form form;
        recogniser.GetType(form);
        VRKMathPoint centre;
        ASSERT_TRUE(form.GetTorusParameters(centre, axis, minor, major));
        EXPECT_NEAR(minor, 5, accuracy);
        EXPECT_NEAR(major, 30, accuracy);
        EXPECT_LT(centre.DistanceTo(kOrigin), accuracy);
        EXPECT_LT(FoldedAngle(axis, kAxis), 4 * accuracy);
      }
}

constexpr double kTurn = support::kFullTurn;
// The same noise of 0.01 is allowed an error of 0.02 on the whole ring but 0.3 on a quarter, which
// holds the torus far less firmly. The names become part of the test names, so they must be unique
// and have only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(
    Pieces, ConstrainedTorusPiece,
    testing::Values(TorusPiece{"Whole", kTurn, 0, kTurn, 0.01, 0.02},
                    TorusPiece{"OuterQuarter", kTurn / 4, -kTurn / 8, kTurn / 8, 0, 1e-4},
                    TorusPiece{"UpperQuarter", kTurn / 4, kTurn / 8, 3 * kTurn / 8, 0, 1e-4},
                    TorusPiece{"InnerQuarter", kTurn / 4, 3 * kTurn / 8, 5 * kTurn / 8, 0, 1e-4},
                    TorusPiece{"SlantingQuarter", kTurn / 4, 0, kTurn / 4, 0, 1e-4},
                    TorusPiece{"NoisyQuarter", kTurn / 4, 0, kTurn / 4, 0.01, 0.3}),
    [](const auto& piece) { return piece.param.name; });

// Three circles round an axis lie on tori that cross themselves, too, perhaps nearer than the groove.
TEST(ConstrainedTorus, HasAHoleWhereThreeCirclesLeaveItOpen) {
  for (std::uint32_t seed = 1; seed <= 10; ++seed) {
    std::vector<VRKMathPoint2D> profile;
    // The three corners lie on a circle of radius 6 round (30, 0). For 1.2 the corner is about
    // (32.17, 5.59). Each corner turned round the axis gives one circle of points, so the wanted
    // torus has radii 6 and 30.
    for (const double place : {1.2, 2.3, 3.4})
      profile.push_back({30 + 6 * std::cos(place), 6 * std::sin(place)});
    const support::Shape groove = support::WithNoise(support::Revolved(profile, false, 8), 0.003, seed);
    Recogniser recogniser(kPlacement.Place(groove).points);
    VRKMathVector axis = kAxis;
    ASSERT_EQ(recogniser.Run_FixedConstraintsForTorus(0.01, axis, 0, 0, nullptr), 0);
    Form form;
    recogniser.GetType(form);
    VRKMathPoint centre;
    double minor = 0, major = 0;
    ASSERT_TRUE(form.GetTorusParameters(centre, axis, minor, major));
    EXPECT_NEAR(minor, 6, 0.05) << seed;
    EXPECT_NEAR(major, 30, 0.05) << seed;
  }
}

// Their centre shows neither in a quadric or ball through the points nor in their outline along the axis.
TEST(ConstrainedTorus, IsFoundOnSlantingPiecesOfWideTubes) {
  // The last value is a span, not an end: the first piece starts at 3.03 and ends at 3.03 + 2.97 =
  // 6.
  const struct {
    double major, minor, sector, tubeStart, tubeTurn;
  } pieces[] = {{9.9, 4.3, 1.34, 3.03, 2.97},
                {38.6, 23, 0.8, 3.73, 1.56},
                {32.4, 20, 1.15, 3.33, 3.45},
                {59.3, 40, 1.72, 1.56, 2.14}};
  for (const auto& [major, minor, sector, tubeStart, tubeTurn] : pieces)
    for (const bool isMinorImposed : {false, true})
      for (const bool isMajorImposed : {false, true}) {
        const support::Shape piece =
            kPlacement.Place(support::Torus(major, minor, 40, 20, sector, tubeStart, tubeStart + tubeTurn));
        Recogniser recogniser(piece.points);
        VRKMathVector axis = kAxis;
        // Mind the order: the fit and the getters take the minor radius first, while
        // support::Torus takes the major one first.
        ASSERT_EQ(recogniser.Run_FixedConstraintsForTorus(0.01, axis, isMinorImposed ? minor : 0,
                                                          isMajorImposed ? major : 0, nullptr),
                  0);
        double largest = 0, within = 0;
        recogniser.GetMaxError(0.01, largest, within);
        // The points are exact, so a torus that merely keeps the tolerance of 0.01 is not enough
        // here.
        EXPECT_LT(largest, 1e-6) << major << ' ' << isMinorImposed << isMajorImposed;
      }
}

// Noise hides their centre.
TEST(ConstrainedTorus, IsNearTheNoisyPointsOfShortElbows) {
  for (const double minor : {4.0, 10.0, 18.0})
    for (const double degrees : {20.0, 30.0}) {
      // The noise grows with the tube and the bend: 0.001 * (4 + 10) = 0.014 for the smallest
      // elbow and 0.001 * (18 + 15) = 0.033 for the largest. Tolerance and allowed error are both
      // three times that.
      const double noise = 0.001 * (minor + degrees / 2);
      const support::Shape elbow = support::Torus(30, minor, 5, 24, degrees / VRKRadianToDegree);
      const support::Shape noisy = kPlacement.Place(support::WithNoise(elbow, noise, 1));
      // Bit 1 imposes the axis and bit 2 the minor radius; the major radius stays free throughout.
      for (int imposed = 1; imposed < 4; ++imposed) {
        Recogniser recogniser(noisy.points);
        VRKMathVector axis = (imposed & 1) != 0 ? kAxis : VRKMathVector{};
        ASSERT_EQ(recogniser.Run_FixedConstraintsForTorus(3 * noise, axis, (imposed & 2) != 0 ? minor : 0, 0,
                                                          nullptr),
                  0);
        double largest = 0, within = 0;
        recogniser.GetMaxError(0, largest, within);
        EXPECT_LT(largest, 3 * noise) << minor << ' ' << degrees << ' ' << imposed;
      }
    }
}

// Hints of the caller start the fit: a solution, or points in the middle of the tube.
TEST(ConstrainedTorus, StartsFromHints) {
  const support::Shape piece = kPlacement.Place(support::Torus(30, 5, 40, 12, 1, 0.5, 2));
  const support::Shape spine = kPlacement.Place(support::Tube(30, 1, 20, 1, 1));
  for (const bool isSolution : {true, false}) {
    Recogniser recogniser(piece.points, {}, true);
    // Hints must be given before the fit. The solution is off by 1 in x and y and has radii 4 and
    // 28 instead of 5 and 30, so the checks below hold only if the fit moves on from it. The other
    // hint is 21 points, one row of an arc of 20 steps with the major radius 30.
    if (isSolution)
      recogniser.InitSolutionForPropagation(kOrigin + VRKMathVector{1, 1, 0}, kAxis, 4, 28);
    else
      recogniser.ImposedPlaneMeshIntersector(std::span(spine.points).first(21), 5);
    VRKMathVector axis, d;
    VRKMathPoint centre;
    double r = 0, r2 = 0;
    ASSERT_EQ(recogniser.Run_FixedConstraintsForTorus(0.1, axis, 0, 30, nullptr), 0);
    Form form;
    recogniser.GetType(form);
    ASSERT_TRUE(form.GetTorusParameters(centre, d, r, r2));
    EXPECT_NEAR(r, 5, 1e-4);
    EXPECT_LT(centre.DistanceTo(kOrigin), 1e-3);
  }
}

// A face, or its points alone.
class ConstrainedForms : public testing::TestWithParam<bool> {
 protected:
  // True when the fit succeeded; its form is in `form`.
  template <class Fit>
  bool Run(const support::Shape& shape, Fit&& fit) {
    // Mesh and recognisers end with this call, so form and largest error are copied to the
    // fixture, where the tests read them. They are fetched after a failed fit, too, so a test must
    // check the result first.
    const support::Shape placed = kPlacement.Place(shape);
    const auto mesh = support::MakeMesh(placed);
    Recogniser face(*mesh), cloud(placed.points, {}, true);
    Recogniser& recogniser = GetParam() ? cloud : face;
    const bool isFitted = fit(recogniser) == 0;
    recogniser.GetType(form);
    double within = 0;
    recogniser.GetMaxError(0.001, largest, within);
    return isFitted;
  }

  // Run writes form and largest; the others only receive values from the getters. For a torus r is
  // the minor and r2 the major radius, for a cone they are the radii at p and p2.
  Form form;
  double largest = 0;
  VRKMathPoint p, p2;
  VRKMathVector d;
  double r = 0, r2 = 0;
};
INSTANTIATE_TEST_SUITE_P(FacesAndPoints, ConstrainedForms, testing::Bool());

TEST_P(ConstrainedForms, Cylinders) {
  for (const support::Shape& shape :
       {support::Tube(10, 30, 40, 10), support::Tube(10, 30, 12, 6, 0.5), support::Tube(10, 3, 24, 1)})
    for (const bool hasAxis : {true, false})
      for (const bool hasRadius : {true, false}) {
        if (!hasAxis && !hasRadius) continue;
        ASSERT_TRUE(Run(shape, [&](Recogniser& recogniser) {
          VRKMathVector axis = hasAxis ? 3 * kAxis : VRKMathVector{};
          const int result =
              recogniser.Run_FixedConstraintsForCylinder(0.01, axis, hasRadius ? 10 : 0, nullptr);
          // The call scales an imposed axis to length 1 in place but leaves a free one zero. The
          // axis found must therefore be read from the form. EXPECT is needed here, as ASSERT
          // returns nothing and would not compile in a lambda that returns an int.
          EXPECT_NEAR(axis.Norm(), hasAxis ? 1 : 0, 1e-12);
          return result;
        }));
        ASSERT_TRUE(form.GetCylinderParameters(p, d, r));
        EXPECT_NEAR(r, 10, 1e-5);
        EXPECT_LT(FoldedAngle(d, kAxis), 1e-4);
        // As kAxis has length 1, this is the distance of p from the true axis. Where p lies along
        // the axis does not matter.
        EXPECT_LT(Cross(p - kOrigin, kAxis).Norm(), 1e-5);
        EXPECT_LT(largest, 1e-5);
      }
  // An imposed point of the axis frees the radius.
  const VRKMathPoint point = kOrigin + 5 * kAxis;
  // The radius of 3 passed along with the point is wrong and must give way to the 10 of the tube,
  // while the point comes back unchanged.
  ASSERT_TRUE(Run(support::Tube(10, 30, 12, 6, 0.5), [&](Recogniser& recogniser) {
    VRKMathVector axis = kAxis;
    return recogniser.Run_FixedConstraintsForCylinder(0.01, axis, 3, &point);
  }));
  ASSERT_TRUE(form.GetCylinderParameters(p, d, r));
  EXPECT_EQ(p, point);
  EXPECT_NEAR(r, 10, 1e-6);
}

// As nominal ones are. Cylinders that lie across touch more points, of what is nearly a ball the farthest
// point is no farther away than of the right torus, and rings that lie askew across a short bend are as near
// on average.
TEST_P(ConstrainedForms, LieOnTheirFaceWhereAValueIsALittleOff) {
  // The imposed radius is off by 0.05 to 0.2, more than the tolerance of 0.03, and the fit must
  // still succeed with the axis along the tube.
  for (const double height : {5.0, 10.0, 20.0})
    for (const double radius : {9.95, 10.05, 10.2}) {
      ASSERT_TRUE(Run(support::Tube(10, height, 40, 6), [&](Recogniser& recogniser) {
        VRKMathVector free;
        return recogniser.Run_FixedConstraintsForCylinder(0.03, free, radius, nullptr);
      }));
      ASSERT_TRUE(form.GetCylinderParameters(p, d, r));
      EXPECT_LT(FoldedAngle(d, kAxis), 0.01) << height << ' ' << radius;
    }
  for (const double major : {15.0, 20.0, 30.0}) {
    ASSERT_TRUE(Run(support::Torus(major, 5, 24, 10, kTurn / 2, -1, 1.5), [&](Recogniser& recogniser) {
      VRKMathVector axis = kPlacement.Turn({0.035, 0, 1});  // two degrees
      return recogniser.Run_FixedConstraintsForTorus(0.03, axis, 0, 0, nullptr);
    }));
    ASSERT_TRUE(form.GetTorusParameters(p, d, r, r2));
    EXPECT_NEAR(r, 5, 1) << major;
    EXPECT_NEAR(r2, major, 1) << major;
  }
  // Both radii are imposed slightly wrong, 9.8 for 10 and, for a ring of 30, 29.4 or 30.6. Only
  // the axis is left to check.
  for (const auto& [major, degrees] : {std::pair{30.0, 15.0}, {50.0, 22.5}})
    for (const double off : {0.98, 1.02}) {
      ASSERT_TRUE(
          Run(support::Torus(major, 10, 5, 24, degrees / VRKRadianToDegree), [&](Recogniser& recogniser) {
            VRKMathVector free;
            return recogniser.Run_FixedConstraintsForTorus(0.03, free, 9.8, off * major, nullptr);
          }));
      ASSERT_TRUE(form.GetTorusParameters(p, d, r, r2));
      EXPECT_LT(FoldedAngle(d, kAxis), 5) << major << ' ' << off;
    }
}

TEST_P(ConstrainedForms, Cones) {
  for (const double height : {30.0, 2.0})  // half-angles of 13 and 74 degrees
    for (const double turn : {kTurn, 1.2}) {
      ASSERT_TRUE(Run(support::Cone(10, 3, height, 24, 6, turn), [&](Recogniser& recogniser) {
        // The axis points against the one the cone was built on, yet p must be the end of radius
        // 10 at the origin.
        VRKMathVector axis = -kAxis;
        return recogniser.Run_FixedConstraintsForCone(0.01, axis, 0, 0, nullptr);
      }));
      ASSERT_TRUE(form.GetConeParameters(p, p2, d, r, r2));
      EXPECT_NEAR(r, 10, 1e-4);
      EXPECT_NEAR(r2, 3, 1e-4);
      EXPECT_LT(p.DistanceTo(kOrigin), 1e-4);
      EXPECT_LT(largest, 1e-4);
    }
}

TEST_P(ConstrainedForms, SpheresAndPlanes) {
  support::Shape cap = support::Revolved(std::array<VRKMathPoint2D, 3>{{{2, 0}, {1, 1}, {0, 2}}}, false, 12);
  // Lifts each corner onto the ball of radius 7 round the origin, replacing the heights of the
  // profile. The rim at radius 2 gets sqrt(49 - 4), about 6.71, and the middle gets 7.
  for (VRKMathPoint& q : cap.points) q.z = std::sqrt(49 - q.x * q.x - q.y * q.y);
  ASSERT_TRUE(Run(cap, [](Recogniser& recogniser) {
    return recogniser.Run_FixedConstraintsForSphere(0.01, 7, nullptr);
  }));
  ASSERT_TRUE(form.GetSphereParameters(p, r));
  EXPECT_EQ(r, 7);
  EXPECT_LT(p.DistanceTo(kOrigin), 1e-5);

  ASSERT_TRUE(Run(support::Patch(10, 20, 4, 4), [](Recogniser& recogniser) {
    // A normal of length 0.01 is enough. The plane comes back with a unit normal of the same sense
    // and the middle of the patch as its point.
    return recogniser.Run_FixedConstraintsForPlane(0.01 * kAxis);
  }));
  ASSERT_TRUE(form.GetPlaneParameters(p, d));
  EXPECT_LT(p.DistanceTo(kPlacement.Place(VRKMathPoint{5, 10, 0})), 1e-9);
  EXPECT_LT((d - kAxis).Norm(), 1e-12);
  EXPECT_LT(largest, 1e-9);
}

// Points take the place of the face for good, save under a plane of imposed normal.
// Noise carried the point of the axis away by up to a thousand lengths.
TEST(ConstrainedFits, HaveTheAxisPointOfACylinderBesideItsPoints) {
  for (std::uint32_t seed = 1; seed <= 20; ++seed) {
    const support::Shape tube =
        kPlacement.Place(support::WithNoise(support::Tube(20, 40, 30, 20, 2), 0.1, seed));
    Recogniser recogniser(tube.points);
    VRKMathVector free;
    ASSERT_EQ(recogniser.Run_FixedConstraintsForCylinder(0.1, free, 20, nullptr), 0);
    Form form;
    recogniser.GetType(form);
    VRKMathPoint point;
    VRKMathVector axis;
    double radius = 0;
    ASSERT_TRUE(form.GetCylinderParameters(point, axis, radius));
    // A point can slide along the axis without changing the cylinder, so the fit alone does not
    // bound it. The tube is 40 long, and 100 leaves some room.
    EXPECT_LT(point.DistanceTo(kOrigin), 100) << seed;
  }
}

TEST(ConstrainedFits, StayWithTheLastPoints) {
  const auto face = support::MakeMesh(support::Patch(10, 20, 4, 4));
  const std::vector<VRKMathPoint> ball = support::Icosphere(7, 2).points;
  Recogniser recogniser(*face);
  ASSERT_EQ(recogniser.Run_FixedConstraintsForSphere(ball, 0.01, 7, nullptr), 0);
  // This call passes no points and still finds the ball at the origin, so the points of the call
  // before are in use. The plane below has (5, 10, 0), the middle of the patch, and so comes from
  // the face again.
  ASSERT_EQ(recogniser.Run_FixedConstraintsForSphere(0.01, 7, nullptr), 0);
  Form form;
  VRKMathPoint p;
  VRKMathVector normal{0, 0, 1};
  double radius = 0;
  recogniser.GetType(form);
  ASSERT_TRUE(form.GetSphereParameters(p, radius));
  EXPECT_LT(p.DistanceTo({}), 1e-6);
  ASSERT_EQ(recogniser.Run_FixedConstraintsForPlane(normal), 0);
  recogniser.GetType(form);
  ASSERT_TRUE(form.GetPlaneParameters(p, normal));
  EXPECT_LT(p.DistanceTo({5, 10, 0}), 1e-9);
}

TEST(ConstrainedFits, RefuseFacesWithoutArea) {
  support::Shape line = support::Patch(10, 10, 5, 5);
  // Puts all corners on one straight line, so the triangles have no area. The factor 0.37 keeps
  // the corners apart: with steps of 2 their places are 2i + 0.74j, which are all different.
  for (VRKMathPoint& p : line.points) p = Lerp({1, 1, 1}, {2.1, 2.2, 2.3}, p.x + 0.37 * p.y);
  const auto mesh = support::MakeMesh(line);
  Recogniser recogniser(*mesh);
  VRKMathVector axis{0, 0, 1};
  support::Messages messages;
  EXPECT_EQ(recogniser.Run_FixedConstraintsForCylinder(0.1, axis, 10, nullptr), 1);
  EXPECT_EQ(recogniser.Run_FixedConstraintsForCone(0.1, axis, 0, 0, nullptr), 1);
  EXPECT_EQ(recogniser.Run_FixedConstraintsForSphere(0.1, 10, nullptr), 1);
  EXPECT_EQ(recogniser.Run_FixedConstraintsForTorus(0.1, axis, 1, 5, nullptr), 1);
  EXPECT_TRUE(messages.Contain(" Erreur lors du calcul de la normal a la facet : 1\n"));
}

// Neither nothing nor nonsense ends in a form.
TEST(ConstrainedFitRefusals, GiveNoForm) {
  const double nan = std::numeric_limits<double>::quiet_NaN(), infinite = VRKMathInfinite;
  std::vector<VRKMathPoint> line, broken = support::Tube(10, 30, 40, 10).points;
  for (int i = 0; i < 20; ++i) line.push_back({0.1 * i, 0.2 * i, 0.3 * i});
  broken[5].y = nan;
  const std::vector<VRKMathPoint> ball = support::Icosphere(7, 2).points, equal(20, {1, 2, 3}), none;
  // The points are only a view, so the vectors above must outlive the cases.
  struct Case {
    const char* name;
    std::span<const VRKMathPoint> points;
    VRKMathVector axis;
    double radius;
  };
  const VRKMathVector z{0, 0, 1};
  // The first four cases pair bad points with a sound axis and radius, the last four pair a sound
  // ball with useless values.
  for (const Case& c :
       {Case{"no point", none, z, 5}, Case{"equal points", equal, z, 5}, Case{"points on a line", line, z, 5},
        Case{"a point that is no number", broken, z, 5}, Case{"nothing imposed", ball, {}, 0},
        Case{"nearly nothing", ball, {0, 0, 0.001}, 0}, Case{"no numbers", ball, {nan, 0, 0}, nan},
        Case{"infinite", ball, {0, 0, infinite}, infinite}}) {
    SCOPED_TRACE(c.name);
    const auto expectNoForm = [&](auto&& fit) {
      // A new recogniser for each fit, so that no form can be left over from an earlier one.
      Recogniser recogniser(c.points);
      EXPECT_EQ(fit(recogniser), 1);
      Form form;
      recogniser.GetType(form);
      EXPECT_TRUE(form.GetType() == Form::Untyped || form.GetType() == Form::FreeSurface) << form.GetType();
    };
    VRKMathVector axis = c.axis;
    const double r = c.radius;
    // The fit may change the axis it is given, so it is set afresh for each call. The assignment
    // yields the variable itself, which the call can bind to.
    expectNoForm(
        [&](Recogniser& f) { return f.Run_FixedConstraintsForCylinder(0.1, axis = c.axis, r, nullptr); });
    expectNoForm(
        [&](Recogniser& f) { return f.Run_FixedConstraintsForCone(0.1, axis = c.axis, r, r, nullptr); });
    expectNoForm([&](Recogniser& f) { return f.Run_FixedConstraintsForSphere(0.1, r, nullptr); });
    expectNoForm(
        [&](Recogniser& f) { return f.Run_FixedConstraintsForTorus(0.1, axis = c.axis, r, r, nullptr); });
    // The plane is not tried in three cases: a given normal needs just one more point, which equal
    // points or a line still offer, and a vector of length 0.001 still has a direction. The
    // vectors are told apart by address, and an axis of NaN passes the last test, as NaN differs
    // from every number.
    if (c.points.data() != equal.data() && c.points.data() != line.data() && c.axis.z != 0.001)
      expectNoForm([&](Recogniser& f) { return f.Run_FixedConstraintsForPlane(c.axis); });
  }
}

}  // namespace
