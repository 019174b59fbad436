#include "cloud_primitives/flat_faces.h"

#include <gtest/gtest.h>

#include "support/plants.h"

namespace {

using support::Pipe;
using support::SamplePart;
using support::Wall;

// Faces along x, with as much noise as a scan has; the cylinder runs through their edges, or touches one.
TEST(FlatFaces, AreToldFromPipes) {
  constexpr double kNoise = 2;
  const VRKMathVector along{2000, 0, 0};
  const auto sampleFaces = [&](std::initializer_list<Wall> walls) {
    std::vector<VRKMathPoint> points;
    for (const Wall& wall : walls) {
      const auto part = SamplePart(wall, 2000, kNoise, static_cast<std::uint32_t>(points.size()) + 1);
      points.insert(points.end(), part.points.begin(), part.points.end());
    }
    return points;
  };
  const Wall top{{0, -50, 50}, along, {0, 100, 0}}, side{{0, 50, -50}, along, {0, 0, 100}};
  EXPECT_TRUE(AreRatherOfFlatFaces(sampleFaces({top}), {{0, 0, -1950}, {1, 0, 0}, 2000}));
  EXPECT_TRUE(AreRatherOfFlatFaces(sampleFaces({top}), {{0, 0, -250}, {1, 0, 0}, 300}));
  EXPECT_TRUE(AreRatherOfFlatFaces(sampleFaces({top, side}), {{0, 0, 0}, {1, 0, 0}, 60}));

  for (const double radius : {30.0, 80.0, 300.0})
    for (const double lowest : {-1.0, 0.0, 0.5}) {  // a whole pipe, half of it, and a third
      std::vector<VRKMathPoint> points =
          SamplePart(Pipe{{0, 0, 0}, {2000, 0, 0}, radius}, 20000, kNoise, 5).points;
      std::erase_if(points, [&](const VRKMathPoint& p) { return p.z < lowest * radius; });
      EXPECT_FALSE(AreRatherOfFlatFaces(points, {{0, 0, 0}, {1, 0, 0}, radius})) << radius << ' ' << lowest;
    }
}

}  // namespace
