/*
 * Checks two detectors of planes, VRKPolyCanonicDetectOperOnCloud on bare points and
 * VRKPolyCanonicDetectOper_2 on meshes. Both are set up, run and then read through GetPlanes,
 * which takes the count as an argument because the two classes name it differently. In the clouds
 * the number of a point tells its wall, so members can be checked without geometry. On meshes the
 * members are triangles, whose summed areas are compared with those of the shape, from the largest
 * plane to the smallest.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "VRKPolyCanonicDetectOperOnCloud.h"
#include "VRKPolyCanonicDetectOper_2.h"
#include "mesh/facet_geometry.h"
#include "support/shapes.h"

namespace {

struct FoundPlane {
  VRKMathPlane plane;
  VRKRawCollint members;
};

template <class Detection>
std::vector<FoundPlane> GetPlanes(const Detection& detection, int count) {
  std::vector<FoundPlane> planes(static_cast<std::size_t>(count));
  // Planes are numbered from 1. The calls below with 0 and count + 1 lie just outside that range
  // and must leave the members they were given as they were, here the single 5.
  for (int i = 1; i <= count; ++i) detection.GetPlane(i, planes[i - 1].plane, planes[i - 1].members);
  FoundPlane untouched;
  untouched.members.Append(5);
  detection.GetPlane(0, untouched.plane, untouched.members);
  detection.GetPlane(count + 1, untouched.plane, untouched.members);
  EXPECT_EQ(untouched.members, VRKRawCollint{5});
  return planes;
}

// Three squares of 10 × 10 at a corner, with uniform noise.
std::vector<VRKMathPoint> MakeCorner(int nbPerSquare, double largestNoise, std::uint32_t seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> place(0, 10), noise(-largestNoise, largestNoise);
  std::vector<VRKMathPoint> points;
  for (int i = 0; i < 3 * nbPerSquare; ++i) {
    // Three separate declarations in one statement draw in a fixed order, so a seed gives the same
    // cloud each time. The noise w goes across the wall and not along it.
    const double u = place(random), v = place(random), w = noise(random);
    // The walls take turns. Members are numbered from 1, so point p lies on wall (p - 1) % 3:
    // point 1 on the wall across x, point 2 on that across y, point 4 across x again. The tests
    // count on this.
    points.push_back(i % 3 == 0   ? VRKMathPoint{w, u, v}
                     : i % 3 == 1 ? VRKMathPoint{u, w, v}
                                  : VRKMathPoint{u, v, w});
  }
  return points;
}

TEST(DetectOperOnCloud, FindsEachWallOnce) {
  for (const int nbPerSquare : {333, 20000})
    for (const VRKMathVector& shift : {VRKMathVector{}, VRKMathVector{3000, -5000, 200}}) {
      support::Shape corner{MakeCorner(nbPerSquare, 0.02, 1), {}};
      corner = support::Moved(support::Turned(corner, {1, 2, 3}, 0.4), shift);
      // It comes last, as number 3 * nbPerSquare + 1, so the numbers of the real points still tell
      // their walls. If it counted as a place, the extent of the cloud would be beyond measure.
      corner.points.push_back({-3.4e38, -3.4e38, -3.4e38});  // marks missing data
      VRKPolyCanonicDetectOperOnCloud detection(corner.points);
      for (int run = 0; run < 2; ++run) ASSERT_EQ(detection.Run(), S_OK);  // the second one starts anew
      const auto planes = GetPlanes(detection, detection.GetNbOfPlanes());
      ASSERT_EQ(planes.size(), 3u) << nbPerSquare;
      std::map<int, int> found;
      for (const FoundPlane& plane : planes) {
        std::array<int, 3> shares{};
        for (const int point : plane.members) ++shares[(point - 1) % 3];
        const auto wall = std::max_element(shares.begin(), shares.end()) - shares.begin();
        // Three planes that fill three different entries mean that no wall was found twice and
        // none was missed.
        ++found[static_cast<int>(wall)];
        // A few points may be lost along the edges, where they lie near two walls: of 333 at least
        // 327 must be there. More than nbPerSquare could come about just by counting a point
        // again.
        EXPECT_GE(shares[wall], 0.98 * nbPerSquare);
        EXPECT_LE(shares[wall], nbPerSquare) << "each point once";
        const VRKMathPoint axis[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
        // The normal is turned like the cloud but not shifted, as a shift leaves directions alone.
        // Subtracting the origin makes a vector of the turned point.
        const VRKMathVector expected =
            support::Turned({{axis[wall]}, {}}, {1, 2, 3}, 0.4).points[0] - VRKMathPoint{};
        // In degrees. A plane may face either way, so 179.9 counts as 0.1. The smaller cloud has
        // fewer points to average the noise and gets a wider limit.
        const double angle = plane.plane.GetNormal().AngleTo(expected);
        EXPECT_LT(std::min(angle, 180 - angle), nbPerSquare > 1000 ? 0.1 : 0.5);
      }
      EXPECT_EQ(found.size(), 3u);
    }
}

// Noise tilts the planes of small pieces so much that no two of them agree: the wall grows from the points.
TEST(DetectOperOnCloud, FindsEachWallUnderMuchNoise) {
  constexpr int kPerSquare = 70000;
  for (const double turn : {0.0, 0.4}) {
    const auto points = support::Turned({MakeCorner(kPerSquare, 0.17, 1), {}}, {1, 2, 3}, turn).points;
    VRKPolyCanonicDetectOperOnCloud detection(points);
    // The noise reaches 0.17 to either side of a wall, 0.34 in all, so the tolerance of 0.4 covers
    // the whole spread.
    detection.SetToleranceOnVertices(0.4);
    ASSERT_EQ(detection.Run(), S_OK);
    const auto planes = GetPlanes(detection, detection.GetNbOfPlanes());
    ASSERT_EQ(planes.size(), 3u);
    for (const FoundPlane& plane : planes) {
      std::array<int, 3> shares{};
      for (const int point : plane.members) ++shares[(point - 1) % 3];
      EXPECT_GE(*std::max_element(shares.begin(), shares.end()), 0.98 * kPerSquare);
    }
  }
}

TEST(DetectOperOnCloud, RefusesCloudsWithoutPlanes) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0, 10);
  std::vector<VRKMathPoint> cube(5000);
  for (VRKMathPoint& p : cube) p = {place(random), place(random), place(random)};
  // A filled cube, no point, one point, three points and a hundred equal ones. Three points do lie
  // on a plane, but any three do, so that is no finding.
  for (const std::vector<VRKMathPoint>& points : {cube,
                                                  std::vector<VRKMathPoint>{},
                                                  {{1, 2, 3}},
                                                  {{1, 2, 3}, {4, 2, 3}, {1, 5, 4}},
                                                  std::vector<VRKMathPoint>(100, {1, 2, 3})}) {
    VRKPolyCanonicDetectOperOnCloud detection(points);
    EXPECT_EQ(detection.Run(), E_FAIL);
    EXPECT_EQ(detection.GetNbOfPlanes(), 0);
  }
}

double GetArea(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles) {
  double total = 0;
  for (const int t : triangles) {
    double area = 0;
    // The call is made for the area it writes; the normal it returns is not used.
    VRKFacetNormal(mesh.GetTrianglePositions(t), &area);
    total += area;
  }
  return total;
}

TEST(DetectOper2, FindsTheLargestSidesOfABox) {
  const support::Shape box = support::Box(100, 60, 40, 20);
  for (const support::Shape& shape :
       {box, support::Moved(support::Turned(box, {1, 2, 3}, 0.6), {500, 3000, -100}),
        support::WithNoise(box, 0.02, 1)}) {
    const auto mesh = support::MakeMesh(shape);
    // Without a criterion one plane is the answer.
    VRKPolyCanonicDetectOper_2 one(*mesh);
    ASSERT_EQ(one.Run(), S_OK);
    ASSERT_EQ(one.GetNbPlanesResult(), 1);

    VRKPolyCanonicDetectOper_2 byArea(*mesh);
    // The sides measure 6000, 4000 and 2400, each twice. A least area of 3000 lets four of them
    // through, and each has 2 * 20 * 20 = 800 triangles. The 5 allowed in the areas is for the
    // noisy box.
    byArea.SetCriterionForPlane(3000, VRKPolyCriterionForDetectPrimitives::Area);
    ASSERT_EQ(byArea.Run(), S_OK);
    const double expected[] = {6000, 6000, 4000, 4000};
    const auto planes = GetPlanes(byArea, byArea.GetNbPlanesResult());
    ASSERT_EQ(planes.size(), 4u);
    for (std::size_t i = 0; i < planes.size(); ++i) {
      EXPECT_NEAR(GetArea(*mesh, planes[i].members), expected[i], 5);
      EXPECT_EQ(planes[i].members.Size(), 800);
    }

    VRKPolyCanonicDetectOper_2 all(*mesh);
    all.SetCriterionForPlane(6, VRKPolyCriterionForDetectPrimitives::NumberOfPlanes);
    // The second run must replace the planes of the first, not add to them. Together the six sides
    // have 2 * (6000 + 4000 + 2400) = 24800, so no triangle is missing or counted twice.
    for (int run = 0; run < 2; ++run) ASSERT_EQ(all.Run(), S_OK);
    double total = 0;
    for (const FoundPlane& plane : GetPlanes(all, all.GetNbPlanesResult()))
      total += GetArea(*mesh, plane.members);
    EXPECT_EQ(all.GetNbPlanesResult(), 6);
    EXPECT_NEAR(total, 24800, 5);
    // The wanted number is a floating value and 1e10 is beyond a 32-bit integer, so it has to be
    // limited by what was found before it can serve as a count.
    all.SetCriterionForPlane(1e10, VRKPolyCriterionForDetectPrimitives::NumberOfPlanes);
    ASSERT_EQ(all.Run(), S_OK);
    EXPECT_EQ(all.GetNbPlanesResult(), 6) << "no more than there are";
  }
}

// As modellers make them: no vertex lies inside a face, and some faces are one triangle.
TEST(DetectOper2, FindsFacesOfFewTriangles) {
  const support::Shape wedge{
      {{0, 0, 0}, {40, 0, 0}, {0, 0, 30}, {0, 20, 0}, {40, 20, 0}, {0, 20, 30}},
      {{1, 2, 3}, {4, 6, 5}, {1, 4, 5}, {1, 5, 2}, {2, 5, 6}, {2, 6, 3}, {3, 6, 4}, {3, 4, 1}}},
      corner{{{0, 0, 0}, {60, 0, 0}, {0, 40, 0}, {0, 0, 20}}, {{1, 3, 2}, {1, 2, 4}, {2, 3, 4}, {1, 4, 3}}};
  // Areas are listed in falling order, as the detector returns them. The slope of the wedge is 50
  // long by Pythagoras over 40 and 30, and 20 wide, which gives 1000. The slanted face of the
  // corner has the root of 1200² + 600² + 400², which is 1400. The least area of 1 set below lets
  // each of these faces through.
  const std::vector<std::pair<support::Shape, std::vector<double>>> cases{
      {support::Box(100, 60, 40, 1), {6000, 6000, 4000, 4000, 2400, 2400}},
      {support::Box(1000, 10, 10, 4), {10000, 10000, 10000, 10000, 100, 100}},
      {wedge, {1000, 800, 600, 600, 600}},
      {corner, {1400, 1200, 600, 400}},
      {{{{0, 0, 0}, {60, 0, 0}, {0, 40, 0}}, {{1, 2, 3}}}, {1200}}};
  for (const auto& [original, expected] : cases)
    for (const support::Shape& shape :
         {original, support::Moved(support::Turned(original, {1, 2, 3}, 0.6), {500, 3000, -100})}) {
      const auto mesh = support::MakeMesh(shape);
      VRKPolyCanonicDetectOper_2 detection(*mesh);
      detection.SetCriterionForPlane(1, VRKPolyCriterionForDetectPrimitives::Area);
      ASSERT_EQ(detection.Run(), S_OK);
      const auto planes = GetPlanes(detection, detection.GetNbPlanesResult());
      ASSERT_EQ(planes.size(), expected.size());
      for (std::size_t i = 0; i < planes.size(); ++i)
        EXPECT_NEAR(GetArea(*mesh, planes[i].members), expected[i], 1e-6);
    }
}

// Triangles whose normals agree make up the whole of a wide arch, and both halves of a low roof.
TEST(DetectOper2, MeasuresWhatLiesOnThePlaneOfARegion) {
  // The arch has about 8000 in all, more than the floor, but its normals spread over 4.6 degrees.
  // A band that stays within 0.01 on either side of one plane is about 12.6 wide and 100 long,
  // about 1265, so it reaches neither the 1900 asked for nor the 2500 of the floor.
  const support::Shape floor = support::Patch(50, 50, 20, 20), arch = support::Tube(1000, 100, 30, 20, 0.08);
  const auto makeRoof = [](int cells) {
    // One half covers 40 * 50 = 2000 and ends at x = 0. The other covers 60 * 50 = 3000 and is
    // turned by 0.06 radians about that line, so their vertices meet there and welding joins them.
    // Taken as one plane they would measure 5000.
    support::Shape low = support::Patch(40, 50, cells, cells);
    for (VRKMathPoint& p : low.points) p.x -= 40;
    return support::Welded(
        support::Joined(low, support::Turned(support::Patch(60, 50, cells, cells), {0, 1, 0}, 0.06)));
  };
  for (const auto& [shape, area] :
       {std::pair{support::Joined(arch, floor), 2500.0}, {makeRoof(20), 3000.0}, {makeRoof(1), 3000.0}}) {
    const auto mesh = support::MakeMesh(shape);
    VRKPolyCanonicDetectOper_2 detection(*mesh);
    detection.SetToleranceOnVertices(0.01);
    detection.SetCriterionForPlane(1900, VRKPolyCriterionForDetectPrimitives::Area);
    ASSERT_EQ(detection.Run(), S_OK);
    const auto planes = GetPlanes(detection, detection.GetNbPlanesResult());
    ASSERT_FALSE(planes.empty());
    EXPECT_NEAR(GetArea(*mesh, planes[0].members), area, 1e-6);
  }
}

// Every small box of vertices along a low step holds more of the floor.
TEST(DetectOper2, FindsNarrowFaces) {
  const support::Shape floor = support::Patch(100, 100, 40, 40),
                       step =
                           support::Turned(support::Patch(2, 100, 1, 40), {0, 1, 0}, support::kFullTurn / 4);
  const auto mesh = support::MakeMesh(support::Welded(support::Joined(floor, step)));
  VRKPolyCanonicDetectOper_2 detection(*mesh);
  detection.SetCriterionForPlane(2, VRKPolyCriterionForDetectPrimitives::NumberOfPlanes);
  ASSERT_EQ(detection.Run(), S_OK);
  const auto planes = GetPlanes(detection, detection.GetNbPlanesResult());
  ASSERT_EQ(planes.size(), 2u);
  // The floor of 10000 comes first. The step is 2 high and 100 long, so its plane must hold 200
  // and nothing of the floor.
  EXPECT_NEAR(GetArea(*mesh, planes[1].members), 200, 1e-6);
}

TEST(DetectOper2, FindsNothingOnAnEmptyMesh) {
  const auto empty = VRKIPolyMesh::New();
  EXPECT_EQ(VRKPolyCanonicDetectOper_2(*empty).Run(), E_FAIL);
}

}  // namespace
