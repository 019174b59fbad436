/*
 * Compares the pixels that grids report for triangles, segments and points with slow but simple
 * geometry. The raster is held against a test for separating lines, the walker against samples
 * along its segment, and the index of triangles against a second index over the whole mesh. Where
 * a point lies on the border between pixels, rounding may decide either way, so the comparisons
 * leave a small margin or skip the sample.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "VRKPolyWatershedRaster.h"
#include "blocks/drop_path.h"
#include "flows_paths/segment_walker.h"
#include "flows_paths/triangles_by_pixel.h"
#include "support/terrains.h"

namespace {

using Triangle = std::array<VRKMathPoint2D, 3>;

// Whether the closed triangle, or what it has become, and a rectangle have a point in common: no line along a
// side of either parts them.
bool DoMeet(const Triangle& t, const VRKMathPoint2D& low, const VRKMathPoint2D& high) {
  const std::array<VRKMathPoint2D, 4> corners{low, {high.x, low.y}, high, {low.x, high.y}};
  std::vector<VRKMathVector2D> normals{{1, 0}, {0, 1}};
  for (int k = 0; k < 3; ++k) {
    const VRKMathVector2D side = t[(k + 1) % 3] - t[k];
    // A segment comes in as a triangle with two equal corners. The side without length gives the
    // normal (0, 0), on which both ranges shrink to 0, so it never parts anything.
    normals.push_back({-side.y, side.x});
  }
  for (const VRKMathVector2D& n : normals) {
    const auto range = [&](const auto& points) {
      double least = VRKMathInfinite, most = -VRKMathInfinite;
      for (const VRKMathPoint2D& p : points) {
        least = std::min(least, Dot(p - low, n));
        most = std::max(most, Dot(p - low, n));
      }
      return std::pair(least, most);
    };
    const auto [a, b] = range(t);
    const auto [c, d] = range(corners);
    // Ranges that merely touch do not part the shapes, since both are closed.
    if (a > d || c > b) return false;
  }
  return true;
}

TEST(Raster, ReportsEveryPixelThatIsMetAndFewBesides) {
  constexpr int kColumns = 9, kRows = 7;
  constexpr double kX = -3, kY = 100, kWidth = 1.3, kHeight = 0.7;
  VRKPolyWatershedRaster raster(kX, kY, kWidth, kHeight, kColumns, kRows, VRKGetDefaultTolerance());
  const double tolerance = raster.GetRasterSpecs().m_SnapTolerance;
  std::mt19937 random(1);
  std::uniform_real_distribution<double> column(-3, kColumns + 3), row(-3, kRows + 3);
  int nbMet = 0;
  for (int i = 0; i < 100000; ++i) {
    const bool isOnGrid = i % 5 == 0, isSegment = i % 2 == 0;
    std::array<std::array<float, 2>, 3> given;
    Triangle t;
    for (int k = 0; k < 3; ++k) {
      // Every fifth shape has its corners on those of pixels, up to rounding. The places reach
      // three pixels past the grid on all sides, so shapes also miss it or cross its border.
      const double x = isOnGrid ? std::round(column(random)) : column(random);
      const double y = isOnGrid ? std::round(row(random)) : row(random);
      given[k] = {static_cast<float>(kX + kWidth * x), static_cast<float>(kY + kHeight * y)};
      if (isSegment && k == 2) given[k] = given[1];
      // The reference takes the coordinates after rounding to float, or it would judge another
      // shape than the raster does.
      t[k] = {given[k][0], given[k][1]};
    }
    const auto pixels = isSegment ? raster.GetPixelsImpactedBySegment(given[0], given[1])
                                  : raster.GetPixelsImpactedByTriangle(given[0], given[1], given[2]);
    std::array<std::array<bool, kColumns>, kRows> isReported{};
    // For a pixel outside the grid at() throws, so such a report fails the test, too.
    pixels.ForEach([&](int c, int r) { isReported.at(r).at(c) = true; });
    for (int r = 0; r < kRows; ++r)
      for (int c = 0; c < kColumns; ++c) {
        const auto corner = [&](double x, double y) {
          return VRKMathPoint2D{kX + kWidth * x, kY + kHeight * y};
        };
        // Two versions of each pixel frame the answer. The one shrunk by 1e-9 must be reported if
        // it is met, which demands nothing for a mere touch; the one grown by twice the tolerance
        // must be met if it is reported. Both margins are fractions of a pixel.
        const double inside = 1e-9, outside = 2 * tolerance;
        const bool isMet = DoMeet(t, corner(c + inside, r + inside), corner(c + 1 - inside, r + 1 - inside));
        nbMet += isMet;
        if (isMet) {
          ASSERT_TRUE(isReported[r][c]) << i << ' ' << c << ' ' << r;
        }
        if (isReported[r][c]) {
          ASSERT_TRUE(DoMeet(t, corner(c - outside, r - outside), corner(c + 1 + outside, r + 1 + outside)));
        }
      }
  }
  // More than one pixel met per shape on average shows that the loop has really tested something.
  EXPECT_GT(nbMet, 100000);
  const auto count = [&](const VRKMathPoint2D& a, const VRKMathPoint2D& b, const VRKMathPoint2D& c) {
    int nbPixels = 0;
    raster.GetPixelsImpactedByTriangle(a, b, c).ForEach([&](int, int) { ++nbPixels; });
    return nbPixels;
  };
  const double nan = std::nan("");
  // These corners are far beyond the range of an int, yet exactly the 9 * 7 = 63 pixels of the
  // grid must come out.
  EXPECT_EQ(count({-1e300, -1e300}, {1e300, -1e300}, {0, 1e300}), kColumns * kRows);
  for (const VRKMathPoint2D& bad : {VRKMathPoint2D{nan, 102}, {1, nan}, {1, VRKMathInfinite}, {nan, nan}})
    for (const VRKMathPoint2D& other : {VRKMathPoint2D{0, 104.5}, bad}) {
      // One corner that is infinite or not a number empties the result, whether it comes first,
      // last or twice.
      EXPECT_EQ(count(bad, other, {2, 100.5}), 0);
      EXPECT_EQ(count(other, {2, 104.5}, bad), 0);
    }
  for (const auto& [nbColumns, nbRows] : {std::pair{0, 7}, {9, 0}, {-1, -5}}) {
    // The triangle reaches into the former grid, so the 0 is due to the new dimensions alone.
    raster.Init(kX, kY, kWidth, kHeight, nbColumns, nbRows);
    EXPECT_EQ(count({-5, 90}, {5, 90}, {0, 110}), 0);
  }
}

TEST(SegmentWalker, VisitsEveryPixelOnTheWay) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> unit(0, 1);
  for (const VRKMathPoint2D& high : {VRKMathPoint2D{10, 10}, VRKMathPoint2D{30, 4}, VRKMathPoint2D{2, 25}}) {
    const VRKPolySpatialPartition2D grid({{0, 0}, high}, 10);
    VRKPolyPartitionSegmentWalker walker(grid);
    const auto pixelOf = [&](const VRKMathPoint2D& p) {
      return std::pair(static_cast<int>(grid.GetPixelCoord0(p)), static_cast<int>(grid.GetPixelCoord1(p)));
    };
    for (int i = 0; i < 5000; ++i) {
      // A third of the ends lies on the border of the box.
      const auto place = [&] { return i % 3 == 0 ? std::round(unit(random)) : unit(random); };
      const VRKMathPoint2D p{high.x * place(), high.y * unit(random)},
          q{high.x * unit(random), high.y * place()};
      std::vector<std::pair<int, int>> visited;
      for (walker.Start(p, q); walker.GetColumn() >= 0; walker.Next())
        visited.emplace_back(walker.GetColumn(), walker.GetRow());
      ASSERT_EQ(visited.front(), pixelOf(p));
      ASSERT_EQ(visited.back(), pixelOf(q));
      // The index moves only forward and stays on a match, so many samples may share a pixel, but
      // a pixel visited too early or left out makes it run off the end.
      std::size_t next = 0;
      for (int step = 0; step <= 200; ++step) {
        const VRKMathPoint2D sample = p + step / 200.0 * (q - p);
        // Near a corner of a pixel rounding decides.
        const auto part = [](double x) { return std::abs(x - std::round(x)); };
        if (part(grid.GetPixelCoord0(sample)) < 1e-9 || part(grid.GetPixelCoord1(sample)) < 1e-9) continue;
        while (next < visited.size() && visited[next] != pixelOf(sample)) ++next;
        ASSERT_LT(next, visited.size());
      }
    }
    // The start lies in the box and the end does not: the walk is over before its first pixel.
    walker.Start({0, 0}, {high.x + 1, 0});
    EXPECT_EQ(walker.GetColumn(), -1);
  }

  // Exactly through corners.
  const VRKPolySpatialPartition2D grid({{0, 0}, {3 - 3e-9, 3 - 3e-9}}, 3);
  VRKPolyPartitionSegmentWalker walker(grid);
  const auto walk = [&](const VRKMathPoint2D& p, const VRKMathPoint2D& q) {
    std::vector<std::pair<int, int>> visited;
    for (walker.Start(p, q); walker.GetColumn() >= 0; walker.Next())
      visited.emplace_back(walker.GetColumn(), walker.GetRow());
    return visited;
  };
  using Pixels = std::vector<std::pair<int, int>>;
  // A walk without length still visits its one pixel. The other two keep one coordinate fixed, and
  // the last runs towards lower rows.
  EXPECT_EQ(walk({0.5, 0.5}, {0.5, 0.5}), (Pixels{{0, 0}}));
  EXPECT_EQ(walk({0.5, 0.5}, {2.5, 0.5}), (Pixels{{0, 0}, {1, 0}, {2, 0}}));
  EXPECT_EQ(walk({0.5, 2.5}, {0.5, 0.5}), (Pixels{{0, 2}, {0, 1}, {0, 0}}));
}

// The terrain may be the strip along a road, and a vertex without triangles may lie at the origin of the
// country's coordinates.
TEST(TrianglesByPixel, AreFewInEachWhereverAnUnusedVertexLies) {
  for (const support::Shape& ground : {support::Patch(400, 400, 40, 40), support::Patch(20000, 40, 2000, 4),
                                       support::Patch(40, 20000, 4, 2000)}) {
    support::Shape terrain = support::Moved(ground, {5e5, 5e6, 0});
    // No triangle uses this vertex. A grid stretched to include it would span millions of units,
    // and the terrain, with thousands of triangles, would crowd into very few pixels.
    terrain.points.push_back({0, 0, 0});
    const auto mesh = support::MakeMesh(terrain);
    const TrianglesByPixel pixels(*mesh, VRKGetDefaultTolerance());
    for (const int t : mesh->GetTriangleIterator()) {
      const VRKMathPoint corner = mesh->GetTrianglePositions(t)[0];
      const std::span<const int> near = pixels.GetTrianglesNear({corner.x + 1, corner.y + 1});
      ASSERT_TRUE(!near.empty() && near.size() < 20);
    }
  }
}

TEST(TrianglesByPixel, OfABoxServeAllPointsInIt) {
  const auto mesh = support::MakeMesh(support::RandomTerrain(40, 10, 20, 1));
  const VRKPolyDropPathOnTerrainOperatorImpl places(*mesh, VRKGetDefaultTolerance());
  const TrianglesByPixel all(*mesh, VRKGetDefaultTolerance()),
      near(*mesh, VRKMathBox2D({130, 70}, {210, 125}), VRKGetDefaultTolerance());
  // Steps of 2.5 hit many vertices and edges of the cells, which are 10 wide. Several triangles
  // accept a point there, and both indexes must settle on the same one.
  for (double x = 130; x <= 210; x += 2.5)
    for (double y = 70; y <= 125; y += 2.5) {
      const auto place = [&](int t) -> std::optional<VRKMathPoint> {
        const PathPoint placed = places.PlaceInTriangle({x, y, 0}, t);
        return placed.m_Pos ? std::optional(placed.m_Point) : std::nullopt;
      };
      ASSERT_NE(all.FindTriangle({x, y, 0}, place), 0);
      ASSERT_EQ(near.FindTriangle({x, y, 0}, place), all.FindTriangle({x, y, 0}, place));
    }
  EXPECT_EQ(all.GetTrianglesNear({0, 0}).front(), 1);
  // Triangle 1 lies at the origin, far from the box, so the smaller index must not hold it. Even
  // so, it has to answer with some triangle for a point outside its box.
  EXPECT_GT(near.GetTrianglesNear({0, 0}).front(), 1);
}

}  // namespace
