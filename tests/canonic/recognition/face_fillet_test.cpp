#include <gtest/gtest.h>

#include <random>

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "support/shapes.h"

namespace {

// A tube whose vertices stand anywhere on it, as after meshing anew.
support::Shape MakeRemeshedShaft(double radius, double height, std::uint32_t seed) {
  support::Shape shaft = support::Tube(radius, height, 24, 40);
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> unit(-0.3, 0.3);  // of a cell
  for (VRKMathPoint& p : shaft.points) {
    if (p.z == 0 || p.z == height) continue;
    const double angle = std::atan2(p.y, p.x) + unit(random) * support::kFullTurn / 24;
    p = {radius * std::cos(angle), radius * std::sin(angle), p.z + unit(random) * height / 40};
  }
  return support::Renumbered(shaft, seed);
}

TEST(FaceFillet, HasItsSectionsInOrderFromEndToEnd) {
  for (const bool isCutAcross : {false, true})
    for (const std::uint32_t seed : {1u, 2u, 3u}) {
      const auto mesh = support::MakeMesh(MakeRemeshedShaft(5, 60, seed));
      VRKPolyCanonicRecognizePolyFace recogniser(*mesh);
      recogniser.SetFilletVersion(isCutAcross, true);
      recogniser.ForceDetection(6);
      ASSERT_EQ(recogniser.Run(), 0);
      VRKPolyGeometricForm form;
      recogniser.GetType(form);
      double radius = 0;
      ASSERT_TRUE(form.GetFilletParameters(radius));
      EXPECT_NEAR(radius, 5, 0.05);
      std::vector<SectionOnVertex> sections;
      bool isClosed = false;
      recogniser.GetParameters(sections, isClosed);
      ASSERT_GT(sections.size(), 10u);
      const double way = sections.back()._Center.z - sections.front()._Center.z;
      EXPECT_GT(std::abs(way), 50);
      for (std::size_t i = 1; i < sections.size(); ++i)
        EXPECT_GT((sections[i]._Center.z - sections[i - 1]._Center.z) * way, 0) << isCutAcross << ' ' << seed;
    }
}

// On coarse blends round a curve many sections lean; those that agree tell the radius.
TEST(FaceFillet, HasTheRadiusOfTheBlend) {
  const struct {
    double major, minor, sector, tubeStart, tubeTurn;
    int around, tube;
  } blends[] = {{26.6, 10.42, 2.79, 5.62, 1.29, 38, 5}, {10.3, 5.62, 0.5, 4.73, 0.87, 3, 4}};
  for (const auto& [major, minor, sector, tubeStart, tubeTurn, around, tube] : blends) {
    const auto mesh = support::MakeMesh(
        support::Torus(major, minor, around, tube, sector, tubeStart, tubeStart + tubeTurn));
    VRKPolyCanonicRecognizePolyFace recogniser(*mesh);
    recogniser.SetDetectOption({false, false, false, false, false, true});
    ASSERT_EQ(recogniser.Run(), 0);
    VRKPolyGeometricForm form;
    recogniser.GetType(form);
    double radius = 0;
    ASSERT_TRUE(form.GetFilletParameters(radius));
    EXPECT_NEAR(radius, minor, 0.005 * minor);
  }
}

TEST(FaceFillet, IsNoLargerThanAllowed) {
  const auto mesh = support::MakeMesh(support::HelicalTube(30, 10, 5, 40, 6, 2, 1.5));
  for (const bool isCutAcross : {false, true})
    for (const double largest : {4.0, 6.0}) {
      VRKPolyCanonicRecognizePolyFace recogniser(*mesh);
      recogniser.SetFilletVersion(isCutAcross, true);
      recogniser.SetMaxRadius(largest);
      ASSERT_EQ(recogniser.Run(), 0);
      VRKPolyGeometricForm form;
      recogniser.GetType(form);
      EXPECT_EQ(form.IsFillet(), largest > 5) << isCutAcross;
    }
}

// It opens by half a turn, give or take what rounding makes of it.
TEST(FaceFillet, MayBeAFullyRoundedEdge) {
  for (const auto& [around, tube] : {std::pair{20, 5}, {40, 8}, {80, 10}}) {
    const auto mesh = support::MakeMesh(support::HelicalTube(30, 10, 5, around, tube, 2, VRKPI));
    for (const bool isCutAcross : {false, true}) {
      VRKPolyCanonicRecognizePolyFace recogniser(*mesh);
      recogniser.SetFilletVersion(isCutAcross, true);
      ASSERT_EQ(recogniser.Run(), 0);
      VRKPolyGeometricForm form;
      recogniser.GetType(form);
      EXPECT_TRUE(form.IsFillet()) << tube << ' ' << isCutAcross;
    }
  }
}

// The round along the outer edge of an oval boss, a quarter of a turn high.
support::Shape MakeOvalRound(double a, double b, double radius) {
  support::Shape s = support::Patch(support::kFullTurn, support::kFullTurn / 4, 120, 8);
  for (VRKMathPoint& p : s.points) {
    const VRKMathVector out = VRKMathVector{b * std::cos(p.x), a * std::sin(p.x), 0}.Normalized();
    p = VRKMathPoint{a * std::cos(p.x), b * std::sin(p.x), 0} +
        radius * (std::cos(p.y) * out + VRKMathVector{0, 0, std::sin(p.y)});
  }
  return support::Welded(s);
}

// Within a tolerance that grew with their length these were planes and balls.
TEST(FaceFillet, IsFoundHoweverLongItIs) {
  for (const auto& [a, b] : {std::pair{20.0, 12.0}, {60.0, 54.0}, {200.0, 80.0}}) {
    const auto mesh = support::MakeMesh(MakeOvalRound(a, b, 1));
    VRKPolyCanonicRecognizePolyFace recogniser(*mesh);
    ASSERT_EQ(recogniser.Run(), 0);
    VRKPolyGeometricForm form;
    recogniser.GetType(form);
    double radius = 0;
    EXPECT_TRUE(form.GetFilletParameters(radius)) << a << ' ' << form.GetType();
    EXPECT_NEAR(radius, 1, 0.01) << a;
  }
}

// The round along the rim of a rectangle whose corners are rounded, too, in so many steps. It ends flat on
// top, and turns by so many degrees.
support::Shape MakeRimOfRectangle(double length, double width, double cornerRadius, int steps, double radius,
                                  int strips, double degrees) {
  const int around = 4 * (steps + 1);
  support::Shape rim = support::Patch(around, degrees / 360 * support::kFullTurn, around, strips);
  for (VRKMathPoint& p : rim.points) {
    p.y += (90 - degrees) / 360 * support::kFullTurn;
    const int place = static_cast<int>(std::lround(p.x)) % around, corner = place / (steps + 1);
    const double turn = support::kFullTurn / 4 * (corner + place % (steps + 1) / double(steps));
    const VRKMathPoint centre{(corner % 3 == 0 ? 1 : -1) * (length / 2 - cornerRadius),
                              (corner < 2 ? 1 : -1) * (width / 2 - cornerRadius), 0};
    const VRKMathVector outwards{std::cos(turn), std::sin(turn), 0};
    p = centre + (cornerRadius + radius * std::cos(p.y)) * outwards +
        VRKMathVector{0, 0, radius * std::sin(p.y)};
  }
  return support::Welded(rim);
}

// Its triangles are long on the straight runs, and every section's plane also meets the far side. Its middle
// lies in a plane, in which a scan would have such a face with rounded rims.
TEST(FaceFillet, RunsPastCorners) {
  const struct {
    double length, width, cornerRadius;
    int steps;
    double radius;
    int strips;
    double turn;
  } rims[] = {{40, 30, 4, 4, 1, 8, 90},   {28, 14, 4, 12, 1, 4, 90},    {84, 42, 12, 12, 2, 8, 90},
              {84, 42, 12, 12, 4, 4, 90}, {210, 105, 30, 12, 4, 8, 90}, {210, 105, 30, 12, 1, 16, 90},
              {60, 27, 9, 4, 0.6, 5, 90}, {90, 40, 13, 4, 0.8, 8, 90},  {210, 168, 21, 12, 1, 8, 90},
              {84, 84, 17, 12, 1, 8, 50}, {210, 210, 42, 12, 2, 4, 50}};
  for (const auto& [length, width, cornerRadius, steps, radius, strips, turn] : rims) {
    const auto mesh = support::MakeMesh(support::Turned(
        MakeRimOfRectangle(length, width, cornerRadius, steps, radius, strips, turn), {1, 2, 3}, 0.7));
    VRKPolyCanonicRecognizePolyFace recogniser(*mesh);
    ASSERT_EQ(recogniser.Run(), 0);
    VRKPolyGeometricForm form;
    recogniser.GetType(form);
    double found = 0;
    EXPECT_TRUE(form.GetFilletParameters(found))
        << length << ' ' << radius << ' ' << strips << ' ' << turn << ' ' << form.GetType();
    EXPECT_NEAR(found, radius, 0.01 * radius) << length;
  }
}

}  // namespace
