/*
 * Runs the recogniser of fillets over generated meshes and compares its verdict with the radius
 * and angle the shapes were built from. Most tests go through Recognise, which makes a mesh, calls
 * Run and then reads the results into a Verdict. Tests that need precision, values per triangle or
 * imposed points hold a recogniser themselves, with Run again ahead of the results they measure.
 * Status 0 means that the run went through, not that the shape is a fillet: several refused shapes
 * end with 0 as well.
 */
#include "fillet_sections/recognize_fillet_by_sections.h"

#include <gtest/gtest.h>

#include "support/shapes.h"

namespace {

struct Verdict {
  int status;
  bool isFillet;
  double radius, angle;
  int nbRejected;
};

// The mesh is a local that the recogniser reaches through a bare pointer, so all results are
// copied into the Verdict before both go out of scope.
Verdict Recognise(const support::Shape& shape) {
  const auto mesh = support::MakeMesh(shape);
  VRKPolyRecognizeFilletBySections recogniser(mesh.get());
  // Run stands inside the initialiser, so it is done before the getters below ask for its results.
  Verdict verdict{recogniser.Run(), false, 0, 0, 0};
  VRKRawCollint rejected;
  verdict.isFillet = recogniser.GetKOTriangles(rejected, verdict.radius);
  verdict.nbRejected = rejected.Size();
  recogniser.GetAngleFillet(verdict.angle);
  // The form and the returned flag are two ways to the same answer, and each shape that passes
  // through here also checks that they agree.
  EXPECT_EQ(recogniser.GetForm().IsFillet(), verdict.isFillet);
  return verdict;
}

// A quarter turn of a roller: its profile is an arc that bulges from the radius told, in the middle.
support::Shape MakeCrown(double body, double radius, double length) {
  constexpr int kStrips = 8;
  // The half angle whose chord is half the length. For length 8 and radius 40 it is asin(0.1),
  // about 5.74 degrees, hence the expected angle of 2 * asin(0.1) in the table.
  const double half = std::asin(length / 2 / radius);
  std::vector<VRKMathPoint2D> profile;
  for (int i = 0; i <= kStrips; ++i) {
    const double angle = half * (2.0 * i / kStrips - 1);
    // The distance from the axis is the full body at angle 0 and falls towards both ends: for body
    // 15 and radius 40 to 15 - 40 * (1 - 0.99499) = 14.8.
    profile.push_back({body - radius * (1 - std::cos(angle)), radius * std::sin(angle)});
  }
  return support::Revolved(profile, false, 12, VRKPI / 2);
}

TEST(RecognizeFilletBySections, MeasuresBandsWhereverTheyLie) {
  const double degree = VRKPI / 180;
  const struct {
    const char* name;
    support::Shape shape;
    double radius, angle;
  } cases[] = {
      {"quarter", support::Tube(5, 20, 8, 12, 90 * degree), 5, 90},
      {"150 degrees", support::Tube(5, 20, 12, 12, 150 * degree), 5, 150},
      {"175 degrees", support::Tube(5, 20, 14, 12, 175 * degree), 5, 175},
      {"half a turn", support::Tube(5, 20, 12, 12, 180 * degree), 5, 180},
      {"short piece of a bend", support::Torus(15, 5, 3, 6, 0.5, 0, 90 * degree), 5, 90},
      {"shorter than wide", support::Tube(30, 10, 12, 4, 170 * degree), 30, 170},
      {"tube", support::Tube(5, 20, 24, 12), 5, 360},
      {"tube one triangle long", support::Tube(5, 20, 24, 1), 5, 360},
      {"tube of 1003 strips", support::Tube(3, 6, 1003, 4), 3, 360},
      {"along a curve", support::Torus(30, 5, 24, 8, 90 * degree, 0, 90 * degree), 5, 90},
      {"round a shaft", support::Torus(30, 5, 96, 8, 360 * degree, 0, 90 * degree), 5, 90},
      {"round a shaft, two strips", support::Torus(30, 5, 60, 2, 360 * degree, 0, 90 * degree), 5, 90},
      {"round a thin pin", support::Torus(8, 5, 60, 8, 360 * degree, 0, 90 * degree), 5, 90},
      {"at the foot of a thin pin", support::Torus(8, 5, 60, 8, 360 * degree, 90 * degree, 180 * degree), 5,
       90},
      {"one strip a facet", support::Tube(5, 20, 8, 1, 90 * degree), 5, 90},
      {"crowned, wider than its body", MakeCrown(15, 40, 8), 40, 2 * std::asin(0.1) / degree}};
  // Sixteen shapes at two places with two numberings make 64 runs. The far place puts coordinates
  // near 100000 on radii of 3 to 40, so that digits lost in differences would show.
  for (const auto& c : cases)
    for (const VRKMathVector& away : {VRKMathVector{}, {100000, -100000, 50000}})
      for (const std::uint32_t seed : {1u, 2u}) {
        // Turning comes before moving, so the shift itself is not turned. Renumbering comes last
        // and leaves the geometry alone: a verdict that differs between seeds depends on the order
        // of the mesh.
        const support::Shape turned = support::Moved(support::Turned(c.shape, {3, 1, -2}, 0.8), away);
        const Verdict verdict = Recognise(support::Renumbered(turned, seed));
        EXPECT_EQ(verdict.status, 0) << c.name;
        EXPECT_TRUE(verdict.isFillet) << c.name;
        // The bound is tight: the facets of the quarter lie up to 5 * (1 - cos(5.6 degrees)) =
        // 0.024 inside their arc, more than the error allowed here.
        EXPECT_NEAR(verdict.radius, c.radius, 0.02) << c.name;
        EXPECT_NEAR(verdict.angle / degree, c.angle, 1) << c.name;
        EXPECT_EQ(verdict.nbRejected, 0) << c.name;
      }
}

// A shallow round along a bend whose radius grows from one end to the other by that share.
support::Shape MakeWideningRound(double bend, double radius, double growth) {
  support::Shape round = support::Patch(1, 1, 17, 27);
  for (VRKMathPoint& p : round.points) {
    // The patch runs from 0 to 1 both ways, so the bend spans 0.42 rad and the round 0.53 rad,
    // centred on its outermost line. The radius depends on p.x alone, which keeps each section
    // across the bend a true circle.
    const double along = 0.42 * p.x, across = 0.53 * (p.y - 0.5), r = radius * (1 + growth * p.x);
    const double reach = bend + r * std::cos(across);
    p = {reach * std::cos(along), reach * std::sin(along), r * std::sin(across)};
  }
  return round;
}

// The circles along the bend may differ less from one another than those across the round.
TEST(RecognizeFilletBySections, MeasuresRoughAndWideningRoundsAcrossTheirBend) {
  // The radius grows from 9 to 9 * 1.3 = 11.7, so its middle is 10.35 and the measured value has
  // to lie near that.
  EXPECT_NEAR(Recognise(MakeWideningRound(55, 9, 0.3)).radius, 10.3, 0.5);
  const double degree = VRKPI / 180;
  // These 30 degrees lie on the side that faces the axis of the bend. Circles along the bend have
  // a radius near 9.4 - 2.6 = 6.8 there, far outside the tolerance around 2.6.
  const support::Shape round = support::Torus(9.4, 2.6, 6, 12, 98 * degree, 165 * degree, 195 * degree);
  for (const std::uint32_t seed : {1u, 2u, 3u, 4u, 5u, 6u})
    EXPECT_NEAR(Recognise(support::WithNoise(round, 0.01, seed)).radius, 2.6, 0.2) << seed;
}

TEST(RecognizeFilletBySections, RefusesOtherSurfacesAndHostileInputAtOnce) {
  // The declarators are initialised from left to right, so slivers copies the patch while it is
  // still flat and whole. The loops below then spoil each copy in its own way.
  support::Shape equal = support::Patch(1, 1, 30, 30), slivers = equal, wave = support::Patch(20, 20, 30, 30);
  for (VRKMathPoint& p : wave.points) p.z = std::sin(p.x / 2) * std::sin(p.y / 2);
  for (VRKMathPoint& p : equal.points) p = {7, 7, 7};
  // All points fall on one line: the triangles keep distinct corners but have no area and no
  // normal.
  for (VRKMathPoint& p : slivers.points) p = {p.x, 0, 0};
  // Status 1 stands for input that yields nothing to judge, 0 for a finished run whose result is
  // refused. The angles are in radians: 3.8 is 218 degrees, and 5.25 leaves 59 degrees open where
  // a strip of the tube takes 33.
  const struct {
    const char* name;
    support::Shape shape;
    int status;
  } cases[] = {{"nothing", {}, 1},
               {"closed surface", support::LatitudeSphere(5, 24, 12), 1},
               {"one triangle", {{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{1, 2, 3}}}, 1},
               {"all points equal", equal, 1},
               {"slivers only", slivers, 1},
               {"flat", support::Patch(20, 20, 20, 20), 1},
               {"wider than half a turn", support::Torus(40, 5, 2, 14, 0.4, 0, 3.8), 0},
               {"open by hardly more than a strip", support::Tube(5, 20, 9, 7, 5.25), 0},
               {"wave", wave, 0},
               {"radius above 200", support::Tube(250, 200, 30, 12, 1), 0}};
  for (const auto& c : cases) {
    const Verdict verdict = Recognise(c.shape);
    EXPECT_EQ(verdict.status, c.status) << c.name;
    EXPECT_FALSE(verdict.isFillet) << c.name;
  }
  // A null mesh is accepted by the constructor and answered by Run with status 1.
  EXPECT_EQ(VRKPolyRecognizeFilletBySections(nullptr).Run(), 1);
}

// Planes that lean against a tube cut it in long curves: these are no sections of it.
TEST(RecognizeFilletBySections, KeepsToTheSectionsAcrossATube) {
  for (const std::uint32_t seed : {1u, 2u, 3u}) {
    const auto mesh = support::MakeMesh(support::Renumbered(support::Tube(5, 20, 24, 12), seed));
    VRKPolyRecognizeFilletBySections recogniser(mesh.get());
    ASSERT_EQ(recogniser.Run(), 0);
    double largest = 0, mean = 0;
    recogniser.GetPrecisionFillet(largest, mean);
    // A plane leaning by 45 degrees would cut an ellipse with half axes 5 and 7.07, which strays
    // by about 1 from the best circle and so breaks this bound.
    EXPECT_LT(largest, 0.5);
    EXPECT_LT(mean, 0.1);  // a facet is 0.043 high
  }
}

// Each section is as long as the mesh has triangles, and each vertex a neighbour of the tip: takes minutes
// when all of them are tried.
TEST(RecognizeFilletBySections, EndsOnAFanOfSlivers) {
  // The check covers the status alone and leaves open whether a cone counts as a fillet.
  EXPECT_EQ(Recognise(support::Cone(5, 0, 10, 600, 1)).status, 0);
}

TEST(RecognizeFilletBySections, TellsWhatEachTriangleHas) {
  const auto mesh = support::MakeMesh(support::Tube(5, 20, 8, 12, VRKPI / 2));
  VRKPolyRecognizeFilletBySections recogniser(mesh.get());
  std::vector<double> radii;
  std::vector<VRKMathVector> axes;
  // Asked before Run, the call has to leave both vectors empty.
  recogniser.GetInfosPerTriangle(radii, axes);
  EXPECT_TRUE(radii.empty());
  ASSERT_EQ(recogniser.Run(), 0);
  recogniser.GetInfosPerTriangle(radii, axes);
  // Eight strips of twelve squares, two triangles to a square: 8 * 12 * 2 = 192, one entry for
  // each triangle.
  ASSERT_EQ(radii.size(), 192u);
  for (std::size_t i = 0; i < radii.size(); ++i) {
    EXPECT_NEAR(radii[i], 5, 0.1);
    // The tube stands along z. The axis may point either way, hence the absolute value; 0.99
    // allows a lean of about 8 degrees.
    EXPECT_GT(std::abs(axes[i].z), 0.99);
  }
  double largest = 0, mean = 0;
  recogniser.GetPrecisionFillet(largest, mean);
  EXPECT_LT(largest, 0.05);  // a facet is 0.024 high
  EXPECT_LE(mean, largest);
  EXPECT_GT(recogniser.ComputeTrianglesOfSections().Size(), 100);
}

TEST(RecognizeFilletBySections, CutsAtImposedPointsAlone) {
  const auto mesh = support::MakeMesh(support::Torus(30, 5, 48, 8, VRKPI / 2, 0, VRKPI / 2));
  std::vector<VRKMathPoint> spine;
  for (int i = 1; i < 10; ++i) {
    const double angle = VRKPI / 2 * i / 10;
    // The points lie on the surface: 34 is 4 outside the bend's radius of 30, and with height 3
    // the distance from the tube's centre is sqrt(16 + 9) = 5. Counting from 1 to 9 keeps them
    // away from both borders of the mesh.
    spine.push_back({34 * std::cos(angle), 34 * std::sin(angle), 3});
  }
  for (const std::size_t count : {9u, 1u}) {
    VRKPolyRecognizeFilletBySections recogniser(mesh.get());
    recogniser.SetImposedPlanes(std::span(spine).first(count), 5, 0.5);
    // A single point has no neighbour to give a direction for its plane, so that run must fail and
    // leave no sections.
    EXPECT_EQ(recogniser.Run(), count == 1 ? 1 : 0);
    EXPECT_EQ(recogniser.GetSections().size(), count == 1 ? 0u : 9u);
    for (const SectionOnVertex& section : recogniser.GetSections()) EXPECT_NEAR(section._Radius, 5, 0.1);
    std::vector<double> radii;
    std::vector<VRKMathVector> axes;
    recogniser.GetInfosPerTriangle(radii, axes);
    // With imposed points the values per triangle stay empty, even after a run that succeeds.
    EXPECT_TRUE(radii.empty());
  }
  spine[4].x = std::numeric_limits<double>::quiet_NaN();  // also the middle of the points beside it
  VRKPolyRecognizeFilletBySections recogniser(mesh.get());
  recogniser.SetImposedPlanes(spine, 5, 0.5);
  EXPECT_EQ(recogniser.Run(), 0);
  // One unusable point may cost two of the nine sections at most, and the run as a whole still
  // succeeds.
  EXPECT_GE(recogniser.GetSections().size(), 7u);
}

}  // namespace
