#include <gtest/gtest.h>

#include <random>

#include "VRKPolyDetectPrimitivesInCloud.h"
#include "support/messages.h"
#include "support/plants.h"
#include "support/shapes.h"

namespace {

using Detector = VRKPolyDetectPrimitivesInCloud;
using support::Pipe;
using support::PlantCloud;
using support::SamplePart;
using support::Wall;

constexpr double kNoise = 0.5;

class BallsInClouds : public testing::Test {
 protected:
  support::Messages m_Messages;
};

struct Limits {
  double smallest = 20, largest = 3000;
};

int CountBalls(std::span<const VRKMathPoint> points, double tolerance, int version = 2,
               const Limits& radii = {}) {
  Detector detector(points);
  detector.SetSearchMode(Detector::Planes | Detector::Tubes | Detector::Spheres);
  detector.Setversion(version, 0);
  detector.SetToleranceOnVertices(tolerance);
  detector.SetMinRadius(radii.smallest);
  detector.SetMaxRadius(radii.largest);
  detector.SetMinPrimitiveNbrPoints(200);
  EXPECT_EQ(detector.Run(), S_OK);
  int nbBalls = 0;
  for (int i = 1; i <= detector.GetNbPrimitives(); ++i)
    nbBalls += detector.GetPrimitiveType(i) == Detector::Sphere;
  return nbBalls;
}

TEST_F(BallsInClouds, AreOneSphereHoweverDenseTheCloud) {
  for (const int nbPoints : {2500, 40000, 100000}) {
    const PlantCloud ball = SamplePart(support::Ball{{100, 200, 300}, 100}, nbPoints, kNoise, 1);
    for (const int version : {1, 2}) {
      Detector detector(ball.points);
      detector.SetSearchMode(Detector::Spheres);
      detector.Setversion(version, 0);
      detector.Run();
      ASSERT_EQ(detector.GetNbPrimitives(), 1) << nbPoints;
      VRKMathPoint centre;
      double radius = 0;
      detector.GetSpherePrimitive(1, centre, radius);
      EXPECT_NEAR(radius, 100, 0.1);
      EXPECT_LT(centre.DistanceTo({100, 200, 300}), 0.1);
      VRKRawCollint points;
      detector.GetPrimitiveContent(1, points);
      EXPECT_GT(points.Size(), 0.98 * nbPoints);
    }
  }
}

// The first few planes of a ball tell its radius only roughly.
TEST_F(BallsInClouds, AreFoundByTheirOwnRadius) {
  for (const double radius : {150.0, 300.0, 600.0}) {
    const PlantCloud ball = SamplePart(support::Ball{{0, 0, 0}, radius}, 10000, 1, 1);
    for (const int version : {1, 2}) {
      EXPECT_EQ(CountBalls(ball.points, 2.5, version, {radius, radius}), 1) << radius;
      EXPECT_EQ(CountBalls(ball.points, 2.5, version, {1.1 * radius, 1.1 * radius}), 0) << radius;
    }
  }
}

// Parts of a ball lie within the tolerance of cylinders, and a floor beside it touches nothing.
TEST_F(BallsInClouds, AreNoPipes) {
  support::Shape ball{SamplePart(support::Ball{{0, 0, 200}, 100}, 40000, kNoise, 3).points, {}};
  const PlantCloud floor = SamplePart(Wall{{-1000, -1000, 0}, {2000, 0, 0}, {0, 2000, 0}}, 40000, kNoise, 4);
  ball.points.insert(ball.points.end(), floor.points.begin(), floor.points.end());
  const support::Shape turned = support::Moved(support::Turned(ball, {1, 2, 3}, 0.7), {400000, 5800000, 100});
  for (const auto& [points, scale] :
       {std::pair{ball.points, 1.0}, {turned.points, 1.0}, {support::Scaled(ball, 4).points, 4.0}})
    for (const int version : {0, 1, 2}) {
      Detector detector(points);
      detector.SetSearchMode(Detector::Planes | Detector::Tubes | Detector::Spheres);
      detector.Setversion(version, 0);
      detector.SetToleranceOnVertices(5 * scale);
      ASSERT_EQ(detector.Run(), S_OK);
      int nbSpheres = 0;
      for (int i = 1; i <= detector.GetNbPrimitives(); ++i) {
        EXPECT_NE(detector.GetPrimitiveType(i), Detector::Tube) << version;
        if (detector.GetPrimitiveType(i) != Detector::Sphere) continue;
        VRKMathPoint centre;
        double radius = 0;
        detector.GetSpherePrimitive(i, centre, radius);
        EXPECT_NEAR(radius, 100 * scale, scale);
        ++nbSpheres;
      }
      EXPECT_EQ(nbSpheres > 0, version > 0);
    }
}

// A tank on the floor comes as many small planes.
TEST_F(BallsInClouds, AreFoundInAScan) {
  constexpr double kRadius = 500;
  const std::vector<support::PlantPart> plant{Wall{{0, 0, 0}, {6000, 0, 0}, {0, 5000, 0}},
                                              support::Ball{{2500, 3500, kRadius}, kRadius},
                                              Pipe{{4000, 3500, 300}, {5800, 3500, 300}, 100}};
  const std::vector<VRKMathPoint> scanners{{1500, 700, 1600}, {5000, 700, 1800}};
  const PlantCloud cloud = support::ScanPlant(plant, scanners, 0.35, 1, 1);
  const auto nbOnBall = std::count(cloud.parts.begin(), cloud.parts.end(), 1);
  for (const int version : {1, 2})
    for (const int mode : {Detector::Spheres + 0, Detector::Planes | Detector::Tubes | Detector::Spheres}) {
      Detector detector(cloud.points);
      detector.SetSearchMode(mode);
      detector.Setversion(version, 0);
      detector.SetRemovalOfPlanesBasedOnNormal({0, 0, 1}, 0.2, 0);  // not of those that make the ball
      ASSERT_EQ(detector.Run(), S_OK);
      ASSERT_EQ(detector.GetNbPrimitives(), mode == Detector::Spheres ? 1 : 3);
      const int ball = mode == Detector::Spheres ? 1 : 2;  // after the pipe
      VRKMathPoint centre;
      double radius = 0;
      detector.GetSpherePrimitive(ball, centre, radius);
      EXPECT_NEAR(radius, kRadius, 1);
      EXPECT_LT(centre.DistanceTo({2500, 3500, kRadius}), 1);
      VRKRawCollint points;
      detector.GetPrimitiveContent(ball, points);
      EXPECT_GT(points.Size(), 0.95 * static_cast<double>(nbOnBall));
    }
}

// The wall of a vessel goes on from its domed end without an edge. A ball seen from two sides comes in two
// pieces that do not touch.
TEST_F(BallsInClouds, AreFoundOnceAsVesselsAre) {
  constexpr double kRadius = 600, kOfScan = 1.3;
  const VRKMathPoint top{4000, 3500, 1900};
  const Wall floor{{1000, 500, 0}, {6000, 0, 0}, {0, 6000, 0}};
  const std::vector<VRKMathPoint> scanners{{1800, 3500, 1650}, {6200, 3500, 1650}};
  for (const double foot : {0.0, 1400.0})  // a vessel, and a ball on a leg
    for (const std::size_t nbScanners : {1, 2}) {
      const std::vector<support::PlantPart> plant{floor, support::Ball{top, kRadius},
                                                  Pipe{{4000, 3500, 0}, top, foot == 0 ? kRadius : 60}};
      const PlantCloud cloud =
          support::ScanPlant(plant, std::span(scanners).first(nbScanners), 0.4, kOfScan, 1);
      EXPECT_EQ(CountBalls(cloud.points, 7.5 * kOfScan), 1) << foot << ' ' << nbScanners;
    }
}

// A strip along a bend lies on a large sphere.
TEST_F(BallsInClouds, AreNotFoundOnABentPipe) {
  for (const double angle : {VRKPI / 2, VRKPI, 2 * VRKPI}) {
    const support::Bend bend{VRKMathAxis(), 100, 300, angle};
    const PlantCloud cloud = SamplePart(bend, 30000, 1, 5);
    for (const int version : {1, 2})
      EXPECT_EQ(CountBalls(cloud.points, 2.5, version), 0) << angle << " " << version;
  }
}

// The wall of a dome or planter has two sides.
TEST_F(BallsInClouds, AreFoundInsideOneAnother) {
  for (const double wall : {200.0, 400.0}) {
    PlantCloud dome = SamplePart(support::Ball{{0, 0, 0}, 2000}, 8000, 2, 1);
    dome.Append(SamplePart(support::Ball{{0, 0, 0}, 2000 - wall}, 8000, 2, 2));
    EXPECT_EQ(CountBalls(dome.points, 5), 2) << wall;
  }
}

// A scanner takes many points on each turn, and its turns lie far apart. Where it stands below the edge of a
// step in the ceiling, each turn is two half circles, which lie on a sphere.
TEST_F(BallsInClouds, AreNotFoundBelowAStepInTheCeiling) {
  constexpr double kCeiling = 1500, kLarge = 2 / VRKRadianToDegree, kSmall = 0.2 / VRKRadianToDegree;
  for (const double step : {10.0, 20.0, 30.0}) {
    std::mt19937 generator(1);
    std::normal_distribution<double> error(0, 1);
    std::vector<VRKMathPoint> points;
    for (double lean = kLarge / 2; lean < VRKPI / 4; lean += kLarge)
      for (double turn = 0; turn < 2 * VRKPI; turn += kSmall) {
        const VRKMathVector ray{std::sin(lean) * std::cos(turn), std::sin(lean) * std::sin(turn),
                                std::cos(lean)};
        const double height = ray.x > 0 ? kCeiling + step : kCeiling;
        points.push_back(VRKMathPoint() + (height / ray.z + error(generator)) * ray);
      }
    EXPECT_EQ(CountBalls(points, 2.5), 0) << step;
  }
}

// Of a planter or a round step a scanner sees a low band, which lies on a sphere within the tolerance.
TEST_F(BallsInClouds, AreNotFoundOnLowRoundWalls) {
  constexpr double kRadius = 600, kOfScan = 2;
  const std::vector<support::PlantPart> plant{Wall{{-3000, -3000, 0}, {6000, 0, 0}, {0, 6000, 0}},
                                              Pipe{{0, 0, 0}, {0, 0, 150}, kRadius}};
  for (const double distance : {800, 1500, 2500}) {
    const std::vector<VRKMathPoint> scanners{{-kRadius - distance, 0, 1700}};
    const PlantCloud cloud = support::ScanPlant(plant, scanners, 0.35, kOfScan, 1);
    EXPECT_EQ(CountBalls(cloud.points, 2.5 * kOfScan), 0) << distance;
  }
}

// As between the ribs of a dome.
TEST_F(BallsInClouds, AreFoundInNarrowZones) {
  constexpr double kLowest = 200;
  for (const double width : {100, 150, 200}) {
    std::vector<VRKMathPoint> zone = SamplePart(support::Ball{{0, 0, 0}, 1000}, 50000, 2, 1).points;
    std::erase_if(zone, [&](const VRKMathPoint& p) { return p.z < kLowest || p.z > kLowest + width; });
    EXPECT_EQ(CountBalls(zone, 5), 1) << width;
  }
}

}  // namespace
