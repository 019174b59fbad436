/*
 * Builds rings of closed tetrahedra around a common edge and checks that SeparateTouchingBodies
 * gives each one corners of its own.
 */
#include "kernels/touching_bodies.h"

#include <gtest/gtest.h>

#include <cmath>

#include "support/shapes.h"

namespace {

// Tetrahedra that share one edge, like the sectors of a fan with gaps between them.
support::Shape Sectors(int count) {
  support::Shape shape{{{0, 0, 0}, {0, 0, 1}}, {}};
  for (int i = 0; i < count; ++i) {
    for (const double side : {0.0, 0.6}) {
      // Each tetrahedron fills 0.6 of its share of the turn: with two, 108 of 180 degrees.
      const double angle = support::kFullTurn * (i + side) / count;
      shape.points.push_back({std::cos(angle), std::sin(angle), 0});
    }
    const int a = 2 * i + 3, b = a + 1;
    shape.triangles.insert(shape.triangles.end(), {{1, 2, b}, {2, 1, a}, {1, b, a}, {2, a, b}});
  }
  return shape;
}

TEST(TouchingBodies, ComeApartHoweverManyShareAnEdge) {
  for (const int count : {2, 3, 300}) {
    const auto apart = SeparateTouchingBodies(*support::MakeMesh(Sectors(count)));
    ASSERT_TRUE(apart);
    // A lone tetrahedron has three facets at each corner; a shared axis end would have 3 * count.
    for (const int v : apart->GetVertexIterator()) EXPECT_EQ(apart->GetFacetNeighborsOfVertex(v).size(), 3u);
  }
}

}  // namespace
