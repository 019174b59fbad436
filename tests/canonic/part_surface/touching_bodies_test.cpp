/*
 * Checks that bodies which touch are told apart. One test separates tetrahedra and counts the
 * facets round each vertex. The other lists bodies and compares them with the triangle numbers
 * they were built from.
 */
#include "part_surface/touching_bodies.h"

#include <gtest/gtest.h>

#include <cmath>

#include "mesh_tools/checks.h"
#include "support/shapes.h"

namespace {

// Tetrahedra that share one edge, like the sectors of a fan with gaps between them.
support::Shape Sectors(int count) {
  support::Shape shape{{{0, 0, 0}, {0, 0, 1}}, {}};
  for (int i = 0; i < count; ++i) {
    for (const double side : {0.0, 0.6}) {
      const double angle = support::kFullTurn * (i + side) / count;
      shape.points.push_back({std::cos(angle), std::sin(angle), 0});
    }
    // Points count from 1, and 1 and 2 end the shared edge: sector 0 adds 3 and 4, sector 1 adds 5
    // and 6.
    const int a = 2 * i + 3, b = a + 1;
    shape.triangles.insert(shape.triangles.end(), {{1, 2, b}, {2, 1, a}, {1, b, a}, {2, a, b}});
  }
  return shape;
}

TEST(TouchingBodies, ComeApartHoweverManyShareAnEdge) {
  for (const int count : {2, 3, 300}) {
    const auto apart = SeparateTouchingBodies(*support::MakeMesh(Sectors(count)));
    ASSERT_TRUE(apart);
    // A lone tetrahedron has three facets at each corner; unseparated, the shared ends would have
    // 3 * count.
    for (const int v : apart->GetVertexIterator()) EXPECT_EQ(apart->GetFacetNeighborsOfVertex(v).size(), 3u);
  }
}

TEST(TouchingBodies, AreListedOneByOne) {
  const support::Shape cube = support::Box(10, 10, 10, 2), plate = support::Patch(10, 10, 1, 1);
  const support::Shape pair = support::Welded(support::Joined(cube, support::Moved(cube, {10, 0, 0}))),
                       pieces = support::Joined(plate, support::Moved(plate, {0, 0, 20}));
  const int nbOfCube = static_cast<int>(cube.triangles.size());
  const auto mesh = support::MakeMesh(support::Joined(support::Joined(plate, pair), plate));
  const std::vector<MeshBody> bodies = GetBodies(*mesh);
  ASSERT_EQ(bodies.size(), 3u);
  // The first plate holds triangles 1 and 2; next then runs through both cubes and stops at the
  // last plate.
  int next = 3;
  for (const int body : {0, 1}) {
    ASSERT_EQ(bodies[body].triangles.Size(), nbOfCube);
    for (int i = 1; i <= nbOfCube; ++i, ++next) {
      EXPECT_EQ(bodies[body].triangles[i], next);
      EXPECT_EQ(bodies[body].mesh->GetTrianglePositions(i), mesh->GetTrianglePositions(next));
    }
    EXPECT_TRUE(VRKPolyMeshOpenOrCloseChecker::IsMeshClosed(*bodies[body].mesh));
  }
  // Both open plates, though apart, form one body, listed after the closed ones.
  EXPECT_EQ(bodies[2].triangles, VRKRawCollint({1, 2, next, next + 1}));
  // A mesh that is one body, closed or open, comes back without a mesh of its own.
  for (const support::Shape& whole : {cube, pieces}) {
    const std::vector<MeshBody> one = GetBodies(*support::MakeMesh(whole));
    ASSERT_EQ(one.size(), 1u);
    EXPECT_FALSE(one[0].mesh);
  }
}

}  // namespace
