#include <gtest/gtest.h>

#include "VRKPolyFeatureLinesDetector.h"
#include "mesh_tools/triangle_tree.h"
#include "support/shapes.h"

namespace {

support::Shape Ellipsoid(double a, double b, double c, int subdivisions) {
  auto shape = support::Icosphere(1, subdivisions);
  for (VRKMathPoint& p : shape.points) p = {a * p.x, b * p.y, c * p.z};
  return shape;
}

// The sharpest line of an ellipsoid runs round its flattest section; seen from inside it is a valley.
TEST(FeatureLines, RidgeOfAnEllipsoidIsItsSharpEquator) {
  const auto shape = Ellipsoid(3, 2, 1, 4);
  for (const bool isInverted : {false, true}) {
    const auto mesh = support::MakeMesh(isInverted ? support::Inverted(shape) : shape);
    VRKPolyFeatureLinesDetector detector(*mesh, nullptr);
    EXPECT_EQ(detector.Getcurvature_op(), nullptr);
    ASSERT_EQ(detector.Run(), S_OK);
    EXPECT_NE(detector.Getcurvature_op(), nullptr);
    const std::vector<VRKMathPoint> line = isInverted ? detector.GetValley() : detector.GetRidge();
    ASSERT_EQ(line.size() % 2, 0u);
    std::array<bool, 36> isMet{};
    for (const VRKMathPoint& p : line) {
      EXPECT_LT(std::abs(p.z), 0.1);
      const double angle = std::atan2(p.y / 2, p.x / 3) + support::kFullTurn / 2;
      isMet[std::min(35, static_cast<int>(36 * angle / support::kFullTurn))] = true;
    }
    EXPECT_EQ(std::count(isMet.begin(), isMet.end(), true), 36);
  }
}

// And beside a vertex that no triangle uses, wherever it lies.
TEST(FeatureLines, AreTheSameInEveryUnit) {
  const auto countRidges = [](double scale, const VRKMathPoint& stray = {}) {
    const auto mesh = support::MakeMesh(support::Scaled(Ellipsoid(3, 2, 1, 4), scale));
    mesh->AddVertex(stray);
    VRKPolyFeatureLinesDetector detector(*mesh, nullptr);
    detector.Run();
    return detector.GetRidge().size();
  };
  const std::size_t expected = countRidges(1);
  EXPECT_GT(expected, 100u);
  for (const double scale : {1e-3, 100.0, 1e3, 1e6}) EXPECT_EQ(countRidges(scale), expected) << scale;
  EXPECT_EQ(countRidges(1, {1e5, 1e5, 0}), expected);
}

// The segments of two triangles end at the same point of their common edge, to the last digit.
TEST(FeatureLines, JoinExactly) {
  const auto mesh = support::MakeMesh(support::Turned(Ellipsoid(3, 2, 1, 4), {1, 2, 3}, 0.7));
  VRKPolyFeatureLinesDetector detector(*mesh, nullptr);
  ASSERT_EQ(detector.Run(), S_OK);
  const std::vector<VRKMathPoint> ends = detector.GetRidge();
  std::size_t nbJoined = 0;
  for (std::size_t i = 0; i < ends.size(); ++i) {
    bool isJoined = false;
    for (std::size_t j = 0; j < ends.size(); ++j) {
      if (i == j || ends[i].DistanceTo(ends[j]) >= 1e-9) continue;
      EXPECT_EQ(ends[i], ends[j]);
      isJoined = true;
    }
    nbJoined += isJoined;
  }
  EXPECT_GT(nbJoined, ends.size() * 9 / 10);  // a line has only two loose ends
}

double GetLength(const std::vector<VRKMathPoint>& ends) {
  double length = 0;
  for (std::size_t i = 0; i < ends.size(); i += 2) length += ends[i].DistanceTo(ends[i + 1]);
  return length;
}

// Those of an oval tube run along its edges, which two triangles share. Beside a fold the sheet is flat: no
// direction there may draw a line, however the sheet is turned and its coordinates are rounded.
TEST(FeatureLines, HaveTheirLength) {
  support::Shape tube = support::Tube(1, 10, 80, 20), fold = support::Patch(40, 40, 40, 40);
  for (VRKMathPoint& p : tube.points) p.x *= 3;
  for (VRKMathPoint& p : fold.points) p.z = std::abs(p.x - 20);
  for (const double angle : {0.0, 0.7, 2.0})
    for (const bool isRounded : {false, true}) {
      const auto find = [&](support::Shape shape, bool isRidge) {
        shape = support::Turned(shape, {1, 2, 3}, angle);
        if (isRounded) shape = support::InSinglePrecision(shape);
        const auto mesh = support::MakeMesh(shape);
        VRKPolyFeatureLinesDetector detector(*mesh, nullptr);
        detector.Run();
        return GetLength(isRidge ? detector.GetRidge() : detector.GetValley());
      };
      EXPECT_NEAR(find(tube, true), 20, 0.1) << angle;
      EXPECT_NEAR(find(fold, false), 40, 0.5) << angle;
      EXPECT_EQ(find(fold, true), 0) << angle;
    }
}

// One cell wide: the directions at its corners lean on the sides, each on another one.
TEST(FeatureLines, RunRoundTheRimOfAThinWall) {
  std::vector<VRKMathPoint2D> profile{{20, 0}};
  for (int i = 0; i <= 20; ++i) profile.push_back({22, 2.0 * i});
  for (int i = 20; i > 0; --i) profile.push_back({20, 2.0 * i});
  const auto mesh = support::MakeMesh(support::Revolved(profile, true, 60));
  VRKPolyFeatureLinesDetector detector(*mesh, nullptr);
  detector.Run();
  EXPECT_GT(GetLength(detector.GetRidge()), 2 * support::kFullTurn * 20);
}

TEST(FeatureLines, FilterDropsWhatItNames) {
  const auto mesh = support::MakeMesh(Ellipsoid(3, 2, 1, 4));
  FeatureLineFilter filter;
  VRKPolyFeatureLinesDetector detector(*mesh, &filter);
  detector.Run();
  const std::size_t all = detector.GetRidge().size();
  filter.SkipSingularTriangles = false;
  detector.Run();
  EXPECT_GE(detector.GetRidge().size(), all);
  filter.MinSegmentLength = 100;
  detector.Run();
  EXPECT_TRUE(detector.GetRidge().empty());
  filter = {};
  filter.MaxRadius = 1e-6;
  detector.Run();
  EXPECT_TRUE(detector.GetRidge().empty());
}

TEST(FeatureLines, PlainFormsAndEmptyMeshesHaveNone) {
  for (const auto& shape :
       {support::Patch(5, 5, 5, 5), support::Icosphere(10, 4), support::Tube(10, 40, 60, 30),
        support::Cone(10, 4, 40, 60, 30), support::Shape{}}) {
    const auto mesh = support::MakeMesh(shape);
    VRKPolyFeatureLinesDetector detector(*mesh, nullptr);
    EXPECT_EQ(detector.Run(), S_OK);
    EXPECT_TRUE(detector.GetRidge().empty() && detector.GetValley().empty());
  }
}

// On request lines also cross triangles whose directions cannot be made to agree. All stay on the mesh.
TEST(FeatureLines, LieOnTheMesh) {
  const auto mesh = support::MakeMesh(support::WithNoise(support::Torus(10, 4, 60, 30), 0.8, 5));
  const VRKPolyTriangleTree tree(*mesh);
  std::size_t previous = 200;  // points
  for (const bool skipsSingular : {true, false}) {
    FeatureLineFilter filter;
    filter.SkipSingularTriangles = skipsSingular;
    VRKPolyFeatureLinesDetector detector(*mesh, &filter);
    ASSERT_EQ(detector.Run(), S_OK);
    const std::size_t count = detector.GetRidge().size() + detector.GetValley().size();
    EXPECT_GT(count, previous);
    previous = count;
    for (const auto& lines : {detector.GetRidge(), detector.GetValley()}) {
      EXPECT_EQ(lines.size() % 2, 0u);
      for (const VRKMathPoint& p : lines) ASSERT_LT(tree.GetClosest(p).distance, 1e-12);
    }
  }
}

}  // namespace
