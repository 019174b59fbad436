/*
 * Measures generated shapes and holds them against the formulas for the smooth bodies that they
 * stand for. Each shape in the table becomes a mesh twice, once as generated and once renumbered,
 * moved and turned, and both are checked for defects, orientation, closedness, area and, if
 * closed, volume. Two further tests check the side that the triangles face and how evenly points
 * are spread over a surface.
 */
#include "support/shapes.h"

#include <gtest/gtest.h>

#include "mesh_tools/checks.h"
#include "support/terrains.h"

// The shapes that all other tests take for the truth have the dimensions that they promise.
namespace {

struct Measures {
  double area = 0, volume = 0;  // the volume of a closed mesh turned outwards is positive
};

// Adds up signed tetrahedra between the first vertex and the triangles. The cross product is twice
// a triangle's area, and its dot product with the way to the corner is six times the volume. From
// a corner of a 2×3×4 box, the three faces through it add nothing and the others 8 each: 24. For
// an open mesh the sum depends on the chosen vertex.
Measures Measure(const VRKIPolyMesh& mesh) {
  Measures measures;
  const VRKMathPoint origin = mesh.GetVertexPosition(1);
  for (const int t : mesh.GetTriangleIterator()) {
    const auto p = mesh.GetTrianglePositions(t);
    const VRKMathVector product = Cross(p[1] - p[0], p[2] - p[0]);
    measures.area += product.Norm() / 2;
    measures.volume += Dot(p[0] - origin, product) / 6;
  }
  return measures;
}

TEST(Shapes, HaveTheirDimensions) {
  constexpr double kPi = support::kFullTurn / 2;
  // Outline of a disc of radius 3 and height 2 with a shaft of radius 1 on it up to height 8. The
  // volume is 18π + 6π; the area is 9π + 12π + 8π + 12π + π = 42π.
  const std::vector<VRKMathPoint2D> bolt{{0, 0}, {3, 0}, {3, 2}, {1, 2}, {1, 8}, {0, 8}};
  const struct {
    const char* name;
    support::Shape shape;
    bool isClosed;
    double area, volume;  // of the smooth shape
  } cases[] = {
      {"patch", support::Patch(4, 3, 5, 2), false, 12, 0},
      {"box", support::Box(2, 3, 4, 5), true, 52, 24},
      {"tube", support::Tube(5, 7, 200, 3), false, 70 * kPi, 0},
      {"half tube", support::Tube(5, 7, 100, 3, kPi), false, 35 * kPi, 0},
      {"capped tube", support::CappedTube(5, 7, 200, 3), true, 120 * kPi, 175 * kPi},
      {"cone", support::Cone(3, 0, 4, 200, 3), false, 15 * kPi, 0},
      {"latitude sphere", support::LatitudeSphere(5, 200, 100), true, 100 * kPi, 500 * kPi / 3},
      {"icosphere", support::Icosphere(5, 5), true, 100 * kPi, 500 * kPi / 3},
      {"torus", support::Torus(8, 3, 200, 100), true, 96 * kPi * kPi, 144 * kPi * kPi},
      {"torus sector", support::Torus(8, 3, 50, 50, kPi / 2, 0, kPi), false, 12 * kPi * kPi, 0},
      {"turned part", support::Revolved(bolt, false, 400), true, 42 * kPi, 24 * kPi},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.name);
    const support::Shape elsewhere = support::Turned(
        support::Moved(support::Renumbered(expected.shape, 1), {20, 30, -40}), {1, 2, 3}, 0.7);
    for (const auto& mesh : {support::MakeMesh(expected.shape), support::MakeMeshWithGaps(elsewhere)}) {
      const VRKPolyMeshChecker defects = VRKPolyMeshChecker::Run(*mesh);
      EXPECT_EQ(defects.nbBadTriangles + defects.nbDegenerateBars + defects.nbNonManifoldBars +
                    defects.nbNonManifoldVertices,
                0);
      EXPECT_EQ(VRKPolyMeshConsistentOrientationChecker::Check(*mesh), 0);
      EXPECT_EQ(VRKPolyMeshOpenOrCloseChecker::IsMeshClosed(*mesh), expected.isClosed);
      const Measures measures = Measure(*mesh);
      // Flat facets cut the corners of a round shape, so the allowance of 0.2 percent is for the
      // fineness of the mesh, not for rounding.
      EXPECT_NEAR(measures.area, expected.area, 0.002 * expected.area);
      if (expected.isClosed) {
        EXPECT_NEAR(measures.volume, expected.volume, 0.002 * expected.volume);
      }
    }
  }
}

// Open shapes are seen from outside too, and terrains from above.
TEST(Shapes, FaceOutwards) {
  const auto expectOutwards = [](const support::Shape& shape, auto&& outwards) {
    const auto mesh = support::MakeMesh(shape);
    for (const int t : mesh->GetTriangleIterator()) {
      const auto p = mesh->GetTrianglePositions(t);
      ASSERT_GT(Dot(Cross(p[1] - p[0], p[2] - p[0]), outwards(p[0])), 0);
    }
  };
  // Leaves out the height, so a slanting cone wall also passes as long as its normal points away
  // from the axis.
  const auto fromAxis = [](const VRKMathPoint& p) { return VRKMathVector{p.x, p.y, 0}; };
  const auto upwards = [](const VRKMathPoint&) { return VRKMathVector{0, 0, 1}; };
  expectOutwards(support::Tube(5, 7, 12, 3), fromAxis);
  expectOutwards(support::Cone(5, 2, 7, 12, 3, 2), fromAxis);
  expectOutwards(support::Patch(1, 1, 3, 3), upwards);
  expectOutwards(support::RandomTerrain(9, 1, 5, 1), upwards);
  expectOutwards(support::Terrain(
                     8, 5, 2, [](double x, double y) { return x * y; }, support::Diagonals::Alternating),
                 upwards);
}

// Latitude bands of equal height have equal areas (Archimedes), however unequal the triangles are.
TEST(Shapes, AreSampledEvenly) {
  constexpr int kBands = 10, kPerBand = 2000;
  std::array<int, kBands> counts{};
  for (const VRKMathPoint& p :
       support::SamplePoints(support::LatitudeSphere(5, 60, 60), kBands * kPerBand, 1)) {
    // The samples lie on flat facets and so may be slightly nearer to the centre than 5.
    ASSERT_NEAR((p - VRKMathPoint{}).Norm(), 5, 0.02);
    // Maps heights from −5 to 5 on bands 0 to 9: z = −3.2 gives 1.8 and band 1. The top, z = 5,
    // would give 10 and is held to 9.
    ++counts[std::clamp(static_cast<int>((p.z + 5) / 10 * kBands), 0, kBands - 1)];
  }
  // A band gets a tenth of 20000 points, with a deviation of √(20000 · 0.1 · 0.9), about 42.
  for (const int count : counts) EXPECT_NEAR(count, kPerBand, 200);  // about 5 standard deviations
}

}  // namespace
