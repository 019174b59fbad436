/*
 * Checks the triangulation of areas chosen by winding number. The tests feed vertices, then bars
 * or faces that refer to them by index, call Run with a predicate on the winding and read the
 * result back. Triangle indices count through the given vertices first and the new ones after
 * them, which is why GetVertices joins the two lists before areas are measured. Results are judged
 * by what holds for any valid triangulation: sums of signed areas, numbers of triangles that
 * follow from the corners, and the direction of shared sides.
 */
#include "polygon/winding_builder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <random>
#include <set>

#include "polygon/exact_arithmetic.h"

namespace {

using Builder = VRKPolyPolygonWNBuilder2D;
using Points = std::vector<VRKMathPoint2D>;

double GetArea(const VRKMathPoint2D& a, const VRKMathPoint2D& b, const VRKMathPoint2D& c) {
  return Cross(b - a, c - a) / 2;
}

// Positions of all vertices: the given ones and the new ones.
Points GetVertices(const Builder& builder, Points given) {
  for (const Builder::NewVertex& vertex : builder.GetNewVertices()) given.push_back(vertex.position);
  return given;
}

TEST(WindingBuilder, AreasOfAllWindingsAddUpToTheShoelaceFormula) {
  std::mt19937 random(3);
  for (int round = 0; round < 12000; ++round) {
    // Many crossings, overlaps and repeated corners, half of them only almost; also on one line, and far
    // away.
    std::uniform_int_distribution<int> place(0, 6), count(3, 12);
    // Two rounds in four are exact; in the others the noise runs from 1e-17 to 1e-9.
    const double almost = round % 4 < 2 ? 0 : std::pow(10, -17 + round % 9);
    std::uniform_real_distribution<double> noise(-almost, almost);
    const double shift = round % 3 == 1 ? 1e6 + 0.1 : 0, scale = round % 2 ? 0.1 : 1;
    Points corners(static_cast<std::size_t>(count(random)));
    for (VRKMathPoint2D& p : corners) {
      p = {shift + scale * (place(random) + noise(random)), scale * (place(random) + noise(random)) - shift};
      if (round % 5 == 4) p.y = p.x / 3 + scale * noise(random);
    }
    Builder builder;
    double area = 0;
    const int n = static_cast<int>(corners.size());
    for (int i = 0; i < n; ++i) {
      builder.AddVertex(corners[i]);
      // The fan from corner 0 adds signed areas, so a region counts as often as the outline winds
      // round it, negative if clockwise.
      area += GetArea(corners[0], corners[i], corners[(i + 1) % n]);
    }
    for (int i = 0; i < n; ++i) builder.AddBar(i, (i + 1) % n);

    double sum = 0;
    // At most 12 bars can wind at most 12 times round a point, so no winding is left out.
    for (int winding = -12; winding <= 12; ++winding) {
      ASSERT_EQ(builder.Run([&](int w) { return w == winding; }), S_OK);
      const Points vertices = GetVertices(builder, corners);
      for (const auto& [a, b, c] : builder.GetTriangles()) {
        ASSERT_EQ(VRKPolyExactArithmetic::Orient2D(vertices[a], vertices[b], vertices[c]),
                  winding > 0 ? 1 : -1);
        // The triangle's own sign supplies that of the winding: at winding -2 a triangle of area
        // 0.5 is clockwise and adds 2 * -0.5 = -1.
        sum += std::abs(winding) * GetArea(vertices[a], vertices[b], vertices[c]);
      }
    }
    ASSERT_NEAR(sum, area, (shift > 0 ? 1e-7 : 1e-9) * scale) << round;
  }
}

// A ditch that crosses the long side of a parcel again and again: each crossing costs as much as the others.
TEST(WindingBuilder, TakesALongSideThatThousandsCross) {
  constexpr int kCrossings = 30000;
  VRKPolyPolygonWNBuilder2D builder;
  const VRKMathPoint2D parcel[] = {{-1, 0}, {kCrossings + 1, 0}, {kCrossings + 1, 900}, {-1, 900}};
  for (const VRKMathPoint2D& corner : parcel) builder.AddVertex(corner);
  for (int k = 0; k < 4; ++k) builder.AddBar(k, (k + 1) % 4);
  for (int i = 0; i <= kCrossings; ++i) builder.AddVertex({static_cast<double>(i), i % 2 ? 0.5 : -0.5});
  // The expected number of triangles below is that of the whole parcel, so bars added with 0 cut
  // it up without taking area away.
  for (int i = 0; i < kCrossings; ++i) builder.AddBar(4 + i, 5 + i, 0);
  ASSERT_EQ(builder.Run([](int winding) { return winding != 0; }), S_OK);
  // Each ditch bar goes from y = -0.5 to 0.5 or back and meets the side y = 0 once. With 4 + 30000
  // points on the border and 15000 inside, the triangles must number 30004 + 2 * 15000 - 2 =
  // 60002.
  ASSERT_EQ(builder.GetNewVertices().size(), static_cast<std::size_t>(kCrossings));
  for (const auto& vertex : builder.GetNewVertices()) ASSERT_EQ(vertex.position.y, 0);
  // Inside lie half of the ditch's corners, on the border all crossings.
  EXPECT_EQ(builder.GetTriangles().size(),
            static_cast<std::size_t>(4 + kCrossings + 2 * (kCrossings / 2) - 2));
}

TEST(WindingBuilder, OutlineOfNCornersGivesNMinus2Triangles) {
  for (const bool isClockwise : {false, true})
    for (const double turn : {0.0, 0.3}) {
      // A comb with many vertices in a row on each side.
      Points outline;
      const auto add = [&](double x, double y) {
        outline.push_back({std::cos(turn) * x - std::sin(turn) * y, std::sin(turn) * x + std::cos(turn) * y});
      };
      for (int i = 0; i <= 60; ++i) add(i, 0);
      // Teeth are walked from right to left, back to the start, so the outline is counterclockwise
      // until it is reversed. It has 61 + 20 * 18 = 421 corners.
      for (int tooth = 20; tooth-- > 0;) {
        for (int i = 1; i <= 9; ++i) add(3 * tooth + 3, i);
        for (int i = 9; i >= 1; --i) add(3 * tooth + 1, i);
      }
      if (isClockwise) std::reverse(outline.begin(), outline.end());
      Builder builder;
      const int n = static_cast<int>(outline.size());
      for (const VRKMathPoint2D& p : outline) builder.AddVertex(p);
      for (int i = 0; i < n; ++i) builder.AddBar(i, (i + 1) % n);
      ASSERT_EQ(builder.Run([](int w) { return w != 0; }), S_OK);
      EXPECT_EQ(builder.GetNewVertices().size(), 0u);
      EXPECT_EQ(builder.GetTriangles().size(), outline.size() - 2);
      double area = 0;
      for (const auto& [a, b, c] : builder.GetTriangles())
        area += GetArea(outline[a], outline[b], outline[c]);
      // Below y = 1 lies a trapezoid with parallel sides 60 and 59, area 59.5; above it stand 20
      // teeth, 2 wide and 8 high.
      EXPECT_NEAR(area, (isClockwise ? -1 : 1) * (59.5 + 20 * 2 * 8), 1e-9);
    }
}

// A grid of cells with moved vertices, each cell cut in two triangles.
struct Terrain {
  Points points;
  std::vector<std::array<int, 3>> triangles;
  Terrain(int size, const VRKMathPoint2D& corner, double cell, unsigned seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> shift(-0.2, 0.2);
    for (int y = 0; y <= size; ++y)
      for (int x = 0; x <= size; ++x) {
        // Border vertices stay put, so the outline remains a square; inner ones move by at most
        // 0.2 of a cell along each axis, too little to turn a triangle over.
        const bool isInner = x > 0 && y > 0 && x < size && y < size;
        points.push_back({corner.x + cell * (x + isInner * shift(random)),
                          corner.y + cell * (y + isInner * shift(random))});
      }
    for (int y = 0; y < size; ++y)
      for (int x = 0; x < size; ++x) {
        const int v = y * (size + 1) + x;
        // Both are counterclockwise and share the diagonal from v to v + size + 2.
        triangles.push_back({v, v + 1, v + size + 2});
        triangles.push_back({v, v + size + 2, v + size + 1});
      }
  }
};

void AddTo(Builder& builder, const Terrain& terrain, Points& given) {
  // Faces count from 0 within their terrain; given must hold exactly the vertices already in the
  // builder for this offset to fit.
  const int first = static_cast<int>(given.size());
  for (const VRKMathPoint2D& p : terrain.points) builder.AddVertex(p);
  for (const auto& [a, b, c] : terrain.triangles) builder.AddFace(first + a, first + b, first + c);
  given.insert(given.end(), terrain.points.begin(), terrain.points.end());
}

TEST(WindingBuilder, TerrainAndItsRefinementGiveTheRefinement) {
  for (const VRKMathPoint2D& corner : {VRKMathPoint2D{0, 0}, VRKMathPoint2D{612345.678, 4812345.678}}) {
    const Terrain coarse(100, corner, 1, 5);
    Terrain fine = coarse;
    // Diagonals are split at points that lie on them only within rounding.
    std::mt19937 random(11);
    std::uniform_real_distribution<double> part(0.1, 0.9);
    // There are two triangles per cell, so steps of 6 take every third cell, and t is its lower
    // triangle.
    for (std::size_t t = 0; t < coarse.triangles.size(); t += 6) {
      const auto [a, b, c] = coarse.triangles[t];
      const int d = coarse.triangles[t + 1][2], middle = static_cast<int>(fine.points.size());
      fine.points.push_back(fine.points[a] + part(random) * (fine.points[c] - fine.points[a]));
      fine.triangles[t] = {a, b, middle};
      fine.triangles[t + 1] = {a, middle, d};
      fine.triangles.push_back({b, c, middle});
      fine.triangles.push_back({middle, c, d});
    }
    Builder builder;
    Points given;
    AddTo(builder, coarse, given);
    AddTo(builder, fine, given);
    ASSERT_EQ(builder.Run([](int w) { return w > 0; }), S_OK);
    // The coarse diagonals must bend to the fine split points; treating them as separate lines
    // would leave slivers and more triangles.
    EXPECT_EQ(builder.GetNewVertices().size(), 0u);
    EXPECT_EQ(builder.GetTriangles().size(), fine.triangles.size());
  }
}

TEST(WindingBuilder, UnionOfTwoTerrainsKeepsTheEdgesOfBoth) {
  const Terrain one(60, {0, 0}, 1, 1), other(50, {20.3, 30.7}, 1.1, 2);
  Builder builder;
  Points given;
  AddTo(builder, one, given);
  AddTo(builder, other, given);
  ASSERT_EQ(builder.Run([](int w) { return w > 0; }), S_OK);
  const Points vertices = GetVertices(builder, given);
  double area = 0;
  std::map<std::pair<int, int>, int> sides;
  for (const auto& triangle : builder.GetTriangles()) {
    area += GetArea(vertices[triangle[0]], vertices[triangle[1]], vertices[triangle[2]]);
    // Neighbours run through a shared side in opposite directions, so a directed side seen twice
    // would mean triangles that overlap.
    for (int k = 0; k < 3; ++k) ++sides[{triangle[k], triangle[(k + 1) % 3]}];
  }
  // Two squares, 60 and 50 * 1.1 = 55 wide, less their overlap of 39.7 by 29.3.
  EXPECT_NEAR(area, 3600 + 55 * 55 - (60 - 20.3) * (60 - 30.7), 1e-7);
  for (const auto& [side, count] : sides) ASSERT_EQ(count, 1);
  for (const Builder::NewVertex& vertex : builder.GetNewVertices()) {
    const VRKMathPoint2D expected = given[vertex.from] + vertex.t * (given[vertex.to] - given[vertex.from]);
    ASSERT_LT((vertex.position - expected).Norm(), 1e-12);
  }
  // Both terrains are planes of one slope only if every bar has stayed: no triangle crosses an edge of
  // either.
  for (const Terrain* terrain : {&one, &other}) {
    const int first = terrain == &one ? 0 : static_cast<int>(one.points.size());
    // An odd step reaches lower and upper triangles alike.
    for (std::size_t t = 0; t < terrain->triangles.size(); t += 7) {
      const auto [a, b, c] = terrain->triangles[t];
      for (const auto& [p, q, r] : builder.GetTriangles()) {
        const VRKMathPoint2D centre{(vertices[p].x + vertices[q].x + vertices[r].x) / 3,
                                    (vertices[p].y + vertices[q].y + vertices[r].y) / 3};
        const VRKMathPoint2D &A = given[first + a], &B = given[first + b], &C = given[first + c];
        // Only triangles whose centre lies in this face matter; their corners must then lie in it
        // too, up to rounding.
        if (GetArea(A, B, centre) < 0 || GetArea(B, C, centre) < 0 || GetArea(C, A, centre) < 0) continue;
        for (const int v : {p, q, r}) {
          ASSERT_GT(GetArea(A, B, vertices[v]), -1e-9);
          ASSERT_GT(GetArea(B, C, vertices[v]), -1e-9);
          ASSERT_GT(GetArea(C, A, vertices[v]), -1e-9);
        }
      }
    }
  }
}

TEST(WindingBuilder, RefusesOrSurvivesWhatHasNoArea) {
  const auto run = [](const Points& points, const std::vector<std::array<int, 2>>& bars) {
    Builder builder;
    for (const VRKMathPoint2D& p : points) builder.AddVertex(p);
    for (const auto& [a, b] : bars) builder.AddBar(a, b);
    const HRESULT status = builder.Run([](int w) { return w != 0; });
    EXPECT_TRUE(builder.GetTriangles().empty());
    return status;
  };
  const std::vector<std::array<int, 2>> triangle{{0, 1}, {1, 2}, {2, 0}};
  EXPECT_EQ(run({}, {}), S_OK);
  EXPECT_EQ(run({{1, 1}, {1, 1}, {1, 1}}, triangle), S_OK);
  EXPECT_EQ(run({{0, 0}, {0, 0}, {-0.0, 0}}, triangle), S_OK);
  EXPECT_EQ(run({{0, 0}, {2, 2}, {1, 1}}, triangle), S_OK);
  EXPECT_EQ(run({{1e9, 1e-9}, {1e9, 2e-9}, {1e9, 0}}, triangle), S_OK);
  // A product of such sides, 1e-600, is too small for a double, so the area comes out as 0.
  EXPECT_EQ(run({{1e-300, 0}, {0, 1e-300}, {0, 0}}, triangle), S_OK);
  EXPECT_LT(run({{0, 0}, {1, std::nan("")}, {1, 1}}, triangle), 0);
  EXPECT_LT(run({{0, 0}, {1, INFINITY}, {1, 1}}, triangle), 0);
  // Only vertices 0 to 2 exist; the bad index has to show up in the status of Run.
  EXPECT_LT(run({{0, 0}, {1, 0}, {1, 1}}, {{0, 3}}), 0);
}

}  // namespace
