/*
 * Runs the normal estimator on spheres, boxes and walls whose true normals are known, and compares
 * angles, sides and the points left without a normal. A run first estimates normals, by PCA or
 * RANSAC, and then may turn them by MST or BFS; without that step their sign is arbitrary, so
 * checks of direction ignore it. After turning, the tests ask only that a connected body looks to
 * one side, inwards or outwards.
 */
#include "VRKPolyPointsNormalEstimator.h"

#include <gtest/gtest.h>

#include <limits>
#include <sstream>

#include "support/messages.h"
#include "support/plants.h"
#include "support/shapes.h"

namespace {

using Estimator = VRKPolyPointsNormalEstimator;

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// Points on a spiral, which cover the sphere evenly (Saff and Kuijlaars 1997).
std::vector<VRKMathPoint> MakeSphere(int count, const VRKMathPoint& centre) {
  std::vector<VRKMathPoint> points;
  double turn = 0;
  for (int i = 0; i < count; ++i) {
    // The heights are the middles of count equal slices, for 100 points from -0.99 to 0.99. They
    // never reach a pole, where r would be 0 and the next line would divide by zero.
    const double z = -1 + (2 * i + 1.0) / count, r = std::sqrt(1 - z * z);
    turn += 3.6 / std::sqrt(count * (1 - z * z));
    points.push_back(centre + 100 * VRKMathVector{r * std::cos(turn), r * std::sin(turn), z});
  }
  return points;
}

class NormalEstimator : public testing::Test {
 protected:
  // Lives as long as the test, so the messages of several runs can be searched after their
  // estimators are gone.
  support::Messages m_Messages;
};

TEST_F(NormalEstimator, FindsTheNormalsOfASphereAndTurnsThemToOneSide) {
  // Coordinates as large as those of a survey. The square of 5800000 is about 3.4e13, where
  // neighbouring doubles lie 0.004 apart, so products of raw coordinates would lose digits that
  // the small neighbourhoods need.
  const VRKMathPoint centre{400000, 5800000, 50};
  const std::vector<VRKMathPoint> points = MakeSphere(20000, centre);
  for (const auto reorientation : {Estimator::None, Estimator::MST, Estimator::BFS}) {
    Estimator estimator(points);
    ASSERT_EQ(estimator.Run(Estimator::PCA, reorientation), S_OK);
    double sum = 0, largest = 0;
    int nbOutwards = 0;
    for (std::size_t i = 0; i < points.size(); ++i) {
      const double angle = estimator.GetNormals()[i].AngleTo(points[i] - centre);
      // A normal and its opposite count as the same direction: 179.8 degrees off is taken as 0.2.
      sum += std::min(angle, 180 - angle);
      largest = std::max(largest, std::min(angle, 180 - angle));
      nbOutwards += angle < 90;
    }
    EXPECT_LT(sum / 20000, 0.35);
    EXPECT_LT(largest, 0.6);
    if (reorientation != Estimator::None) {
      // The remainder is 0 only if none or all of the 20000 normals look outwards.
      EXPECT_EQ(nbOutwards % 20000, 0) << reorientation;
    }
  }
  EXPECT_TRUE(m_Messages.Contain("Number of arbitrary normals : 1\n"));
}

TEST_F(NormalEstimator, TurnsEachPartOfACloudByItself) {
  std::vector<VRKMathPoint> points = MakeSphere(2000, {0, 0, 0});
  const std::vector<VRKMathPoint> second = MakeSphere(2000, {1000, 0, 0});
  points.insert(points.end(), second.begin(), second.end());
  // Point 4000 has no position and must neither get a normal nor disturb the spheres. The 30 equal
  // points after it have no extent.
  points.push_back({kNaN, 0, 0});
  points.insert(points.end(), 30, VRKMathPoint{0, 0, 5000});
  for (const auto reorientation : {Estimator::MST, Estimator::BFS}) {
    Estimator estimator(points);
    ASSERT_EQ(estimator.Run(Estimator::PCA, reorientation), S_OK);
    for (const int first : {0, 2000}) {
      // The first index also gives the centre: 0 for the first sphere, 2000 / 2 = 1000 for the
      // second.
      const VRKMathPoint centre{first / 2.0, 0, 0};
      // The first point of a sphere sets the side for its others. The two spheres are not
      // compared, as nothing connects them.
      const bool isOutwards = Dot(estimator.GetNormals()[first], points[first] - centre) > 0;
      for (int i = first; i < first + 2000; ++i)
        ASSERT_EQ(Dot(estimator.GetNormals()[i], points[i] - centre) > 0, isOutwards);
    }
    EXPECT_FALSE(estimator.NormalIsComputed(4000));
  }
}

// A box: by planes, normals stay those of its sides up to the edges, where PCA rounds them.
TEST_F(NormalEstimator, FindsThePlanesOfABox) {
  constexpr double kSize = 1000;
  std::vector<VRKMathPoint> points = support::SamplePoints(support::Box(kSize, kSize, kSize, 1), 30000, 1);
  const std::size_t nbOnBox = points.size();
  points.push_back({kNaN, 0, 0});
  // Equal points lie on any plane through their place, so they are a trap for the search for
  // planes.
  points.insert(points.end(), 150, VRKMathPoint{5000, 0, 0});
  const auto countRight = [&](Estimator::NormalEstimationMethod method) {
    Estimator estimator(points);
    EXPECT_EQ(estimator.Run(method, Estimator::MST), S_OK);
    int nbRight = 0;
    for (std::size_t i = 0; i < nbOnBox; ++i) {
      const VRKMathVector n = estimator.GetNormals()[i];
      const VRKMathPoint& p = points[i];
      const double x = std::min(std::abs(p.x), std::abs(p.x - kSize)),
                   y = std::min(std::abs(p.y), std::abs(p.y - kSize));
      // The points lie on the box without noise, so 1e-6 only has to cover rounding. A point with
      // x at 0 or 1000 belongs to a side across x, then y is asked, and what remains is floor or
      // ceiling.
      const VRKMathVector side = x < 1e-6   ? VRKMathVector{1, 0, 0}
                                 : y < 1e-6 ? VRKMathVector{0, 1, 0}
                                            : VRKMathVector{0, 0, 1};
      // A product above 0.99 means less than about 8 degrees off, whichever way the normal looks.
      nbRight += std::abs(Dot(n, side)) > 0.99;
    }
    EXPECT_FALSE(estimator.NormalIsComputed(static_cast<int>(nbOnBox)));
    return nbRight;
  };
  const int byPlanes = countRight(Estimator::RANSAC), byNeighbors = countRight(Estimator::PCA);
  EXPECT_GT(byPlanes, 0.97 * 30000);
  EXPECT_GT(byNeighbors, 0.9 * 30000);
  EXPECT_LT(byNeighbors, byPlanes);
}

struct Rectangle {  // along x and y
  // Both corners are at the height of the floor, and "to" must have the larger x and y, or the
  // products of the sides would look inwards.
  VRKMathPoint from, to;
};

// Walls round an outline that runs counter-clockwise, floors and ceilings over rectangles of it. The product
// of a wall's sides looks outwards.
std::vector<support::PlantPart> MakeWalls(std::span<const VRKMathPoint> outline, double height,
                                          std::span<const Rectangle> rectangles) {
  std::vector<support::PlantPart> walls;
  for (std::size_t i = 0; i < outline.size(); ++i)
    walls.push_back(
        support::Wall{outline[i], outline[(i + 1) % outline.size()] - outline[i], {0, 0, height}});
  for (const auto& [from, to] : rectangles) {
    const VRKMathVector x{to.x - from.x, 0, 0}, y{0, to.y - from.y, 0};
    // The order of the sides is swapped against the ceiling below: y times x looks down, x times y
    // looks up, both out of the body.
    walls.push_back(support::Wall{from, y, x});
    walls.push_back(support::Wall{from + VRKMathVector{0, 0, height}, x, y});
  }
  return walls;
}

// Normals of the two sides of a right angle have the product 0, those of a sharp edge a negative one: there
// only whole planes tell the side.
TEST_F(NormalEstimator, TurnsAllFacesOfABodyToOneSide) {
  constexpr double kPerSquareMetre = 1000;
  // The faces of the wedge meet at 60 degrees, so their outward normals have the product -0.5; at
  // the 45 degree edges of the sharp one it is about -0.7. Both wedges stay open above and below.
  const std::vector<VRKMathPoint> box{{0, 0, 0}, {2000, 0, 0}, {2000, 1500, 0}, {0, 1500, 0}},
      angle{{0, 0, 0}, {4000, 0, 0}, {4000, 400, 0}, {400, 400, 0}, {400, 3000, 0}, {0, 3000, 0}},
      wedge{{0, 0, 0}, {2000, 0, 0}, {1000, 1732, 0}}, sharpWedge{{0, 0, 0}, {2000, 0, 0}, {0, 2000, 0}};
  const std::vector<Rectangle> overBox{{box[0], box[2]}};
  // The two rectangles share the line y = 400 but do not overlap, so no part of the floor of the L
  // is sampled twice.
  const std::vector<Rectangle> overAngle{{angle[0], angle[2]}, {{0, 400, 0}, angle[4]}};
  const struct {
    const char* name;
    std::vector<support::PlantPart> walls;
    double noise;
    std::vector<Estimator::NormalEstimationMethod> methods;
  } cases[] = {{"box", MakeWalls(box, 1000, overBox), 0, {Estimator::PCA, Estimator::RANSAC}},
               {"plate", MakeWalls(box, 80, overBox), 0, {Estimator::RANSAC}},
               {"walls in an L", MakeWalls(angle, 2500, overAngle), 0, {Estimator::PCA, Estimator::RANSAC}},
               {"wedge", MakeWalls(wedge, 1000, {}), 0, {Estimator::RANSAC}},
               {"sharp wedge", MakeWalls(sharpWedge, 1000, {}), 0, {Estimator::RANSAC}},
               {"room", MakeWalls(box, 2500, overBox), 2, {Estimator::PCA, Estimator::RANSAC}}};
  for (const auto& [name, walls, noise, methods] : cases) {
    for (const std::uint32_t seed : {1, 2, 3, 4}) {
      const support::PlantCloud cloud = support::SamplePlant(walls, kPerSquareMetre, noise, seed);
      for (const auto method : methods)
        for (const auto reorientation : {Estimator::MST, Estimator::BFS}) {
          Estimator estimator(cloud.points);
          ASSERT_EQ(estimator.Run(method, reorientation), S_OK);
          std::vector<int> balance(walls.size());  // points that look outwards less those that look inwards
          for (std::size_t i = 0; i < cloud.points.size(); ++i) {
            const auto& wall = std::get<support::Wall>(walls[cloud.parts[i]]);
            // The majority of a wall's points decides, so a few wrong normals along its edges do
            // not matter.
            balance[cloud.parts[i]] +=
                Dot(estimator.GetNormals()[i], Cross(wall.side1, wall.side2)) > 0 ? 1 : -1;
          }
          // The first wall sets the side. All walls must agree with it, be it outwards or inwards.
          for (const int ofWall : balance)
            EXPECT_EQ(ofWall > 0, balance[0] > 0)
                << name << ", " << seed << ", " << method << ", " << reorientation;
        }
    }
  }
}

TEST_F(NormalEstimator, HasNoneWherePointsHaveNoExtent) {
  // These decimals have no exact double. A mean of equal points can miss them by a rounding error,
  // so their computed extent may be tiny instead of zero, and still must not yield a normal.
  std::vector<VRKMathPoint> points = MakeSphere(2000, {400000.1, 5800000.3, 50.7});
  points.insert(points.end(), 15, VRKMathPoint{400000.1, 5800000.3, 950.7});
  Estimator estimator(points);
  ASSERT_EQ(estimator.Run(Estimator::PCA, Estimator::None), S_OK);
  for (int i = 0; i < 2015; ++i) ASSERT_EQ(estimator.NormalIsComputed(i), i < 2000) << i;

  const std::span copies = std::span(points).last(15);
  // A cloud of nothing but copies is no failure: the run succeeds and leaves all its points
  // without normals.
  for (const auto method : {Estimator::PCA, Estimator::RANSAC}) {
    Estimator alone(copies);
    ASSERT_EQ(alone.Run(method, Estimator::None), S_OK);
    for (int i = 0; i < 15; ++i) ASSERT_FALSE(alone.NormalIsComputed(i)) << method;
  }
}

TEST_F(NormalEstimator, RefusesUnknownMethods) {
  const std::vector<VRKMathPoint> points = MakeSphere(500, {0, 0, 0});
  Estimator estimator(points);
  VRKMathVector normal;
  // The estimation comes before the turning, so after an unknown way of turning the normals are
  // there all the same.
  EXPECT_EQ(estimator.Run(Estimator::PCA, static_cast<Estimator::NormalReorientationMethod>(3)), E_FAIL);
  EXPECT_TRUE(estimator.GetNormal(0, normal));
  // An unknown way of estimating leaves no normals at all, not even those of the run before.
  EXPECT_EQ(estimator.Run(static_cast<Estimator::NormalEstimationMethod>(2), Estimator::None), E_FAIL);
  EXPECT_FALSE(estimator.GetNormal(0, normal));
  EXPECT_EQ(normal, VRKMathVector{});
  EXPECT_EQ(Estimator({}).Run(Estimator::PCA, Estimator::MST), S_OK);
}

TEST_F(NormalEstimator, HasNoNormalsBeforeARunNorOutOfRange) {
  const std::vector<VRKMathPoint> points = MakeSphere(100, {});
  Estimator estimator(points);
  // Filled beforehand, to show that a refused call resets the vector instead of leaving it as it
  // was.
  VRKMathVector normal{1, 2, 3};
  EXPECT_FALSE(estimator.GetNormal(0, normal));
  EXPECT_EQ(normal, VRKMathVector{});
  ASSERT_EQ(estimator.Run(Estimator::PCA, Estimator::None), S_OK);
  EXPECT_TRUE(estimator.GetNormal(99, normal));
  for (const int point : {-1, 100}) EXPECT_FALSE(estimator.GetNormal(point, normal));
}

}  // namespace
