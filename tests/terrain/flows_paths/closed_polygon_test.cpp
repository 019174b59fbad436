#include "flows_paths/closed_polygon.h"

#include <gtest/gtest.h>

#include <cmath>

#include "support/measures.h"

namespace {

using Outline = std::vector<VRKMathPoint2D>;

// Parts that a line goes round in the two directions cancel each other, in both areas.
TEST(TriangulateClosedPolygon, CoversWhatTheLineEncloses) {
  for (const Outline& line : {Outline{{0, 0}, {1, 0}, {0, 1}}, Outline{{0, 0}, {0, 1}, {1, 1}, {1, 0}},
                              Outline{{0, 0}, {3, 3}, {3, 0}, {0, 1}},  // crosses itself
                              Outline{{0, 0}, {1, 1}, {2, 2}}, Outline{}}) {
    Outline corners = line;
    const auto triangles = TriangulateClosedPolygon(corners);
    ASSERT_TRUE(triangles);
    double area = 0;
    for (const auto& [a, b, c] : *triangles)
      area += support::OutlineArea(std::array{corners[a], corners[b], corners[c]});
    EXPECT_NEAR(area, support::OutlineArea(line), 1e-12);
  }
  Outline unknown{{0, 0}, {1, 0}, {0, std::nan("")}};
  EXPECT_FALSE(TriangulateClosedPolygon(unknown));
}

}  // namespace
