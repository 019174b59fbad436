/*
 * Fills the basins of synthetic terrains with water and checks the triangles returned, either the
 * closed body of water or its surface. Volumes are compared with the space below the water level
 * over the basin's own triangles and, for simple shapes, with formulas. Some tests take basins
 * from a real segmentation, others write a record by hand so that the spill vertex can be chosen
 * freely. The rest deals with units, large coordinates, triangles without area, merged basins and
 * requests that must be refused.
 */
#include "VRKPolyWatershedBasinVolumeOpe.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "VRKPolyBasinMergerOperator.h"
#include "support/measures.h"
#include "terrain/segmented_terrain.h"

namespace {

using BasinVolume = VRKPolyWatershedBasinVolumeOpe;

// The signed area seen from above: triangles that run counterclockwise add to it, clockwise ones
// take away. Upright triangles count for nothing.
double Area(const support::Triangles& triangles) {
  double area = 0;
  for (const auto& [a, b, c] : triangles) area += Cross(b - a, c - a).z / 2;
  return area;
}

TEST(BasinVolume, MeasuresTheLakeOfABowl) {
  std::vector<double> errors;
  for (const int cells : {60, 120}) {
    const SegmentedTerrain basins(NineBowls(cells));
    const auto lake = BasinVolume::CreateInstance(basins.data, *basins.mesh);
    for (const auto& [bottom, cell] : basins.data.m_Cells) {
      // Only the middle one of the nine bowls is measured. The count of errors at the end makes
      // sure that it was found on both grids.
      if (basins.mesh->GetVertexPosition(bottom) != VRKMathPoint{30, 30, 0}) continue;
      support::Triangles body, surface;
      ASSERT_EQ(lake->ComputeBasinVolume(bottom, body, BasinVolume::kBody), S_OK);
      ASSERT_EQ(lake->ComputeBasinVolume(bottom, surface, BasinVolume::kSurface), S_OK);
      const double volume = support::EnclosedVolume(body);
      // The volume over the triangulated bowl, which the body must match closely. The smooth bowl
      // is used only for the errors below.
      const double exact = support::VolumeBelow(support::GetTriangles(*basins.mesh, cell.m_Triangles), 100);
      EXPECT_NEAR(volume, exact, 1e-6 * exact);
      EXPECT_NEAR(Area(surface), 3.14159 * 100, 2);
      // A paraboloid of radius 10 and depth 100 holds half of its cylinder, pi * 10 * 10 * 100 /
      // 2.
      errors.push_back(std::abs(volume - 3.141592653589793 * 100 * 100 / 2));
    }
  }
  ASSERT_EQ(errors.size(), 2u);
  // Cells of half the size cut the error of a flat triangulation to about a quarter, so the ratio
  // of the two errors is close to 4.
  EXPECT_NEAR(errors[0] / errors[1], 4, 0.5);
}

// Water against the border of the terrain, and round islands. The terrain may run clockwise.
TEST(BasinVolume, ClosesEveryBodyOfARoughTerrain) {
  const support::Shape plateaus = support::PlateauTerrain(40, 10, 40, 2, 3);
  support::Shape clockwise = plateaus;
  // Swapping two corners reverses each triangle and leaves the shape as it is.
  for (auto& [a, b, c] : clockwise.triangles) std::swap(b, c);
  for (const support::Shape& shape :
       {support::RandomTerrain(25, 10, 8, 1), support::HillyTerrain(60, 10, 60, 2), plateaus,
        support::Turned(plateaus, {0, 0, 1}, 1), clockwise}) {
    const SegmentedTerrain basins(shape);
    const auto lake = BasinVolume::CreateInstance(basins.data, *basins.mesh);
    for (const auto& [bottom, cell] : basins.data.m_Cells) {
      support::Triangles body, surface;
      ASSERT_EQ(lake->ComputeBasinVolume(bottom, body, BasinVolume::kBody), S_OK);
      ASSERT_EQ(lake->ComputeBasinVolume(bottom, surface, BasinVolume::kSurface), S_OK);
      // Water stands slightly below the spill vertex. The value must come out exactly as in the
      // operator, because the corners of the surface are compared with it by equality further
      // down.
      const double level = basins.mesh->GetVertexPosition(cell.m_SaddleVertex).z - 1e-6;
      const double exact = support::VolumeBelow(support::GetTriangles(*basins.mesh, cell.m_Triangles), level);
      ASSERT_TRUE(support::IsClosed(body));
      // A dry basin gives no triangles, which passes as closed but has no volume to measure.
      if (!body.empty()) {
        ASSERT_NEAR(support::EnclosedVolume(body), exact, 1e-9 * std::max(1.0, exact));
      }
      support::Triangles wet;  // without the islands
      for (const auto& t : body)
        if (t[0].z == level && t[1].z == level && t[2].z == level) wet.push_back(t);
      // The surface covers islands twice, once in each direction, so they cancel in the signed
      // area. What is left equals the wet part of the body's boundary. The bound is relative for
      // large areas and absolute for those below 1.
      ASSERT_NEAR(Area(surface), Area(wet), 1e-9 * std::max(1.0, Area(wet)));
    }
  }
}

// On a record made by hand: the whole terrain is one basin that spills at a given vertex.
support::Triangles FillTerrain(const VRKIPolyMesh& terrain, int spill, int part) {
  // Only the triangles and the spill vertex are filled in, so the volume must not depend on other
  // parts of the record. The basin gets the number 1, which need not be its lowest vertex.
  VRKPolyWatershedSegmentationData_t data;
  auto& cell = data.m_Cells[1];
  for (const int t : terrain.GetTriangleIterator()) cell.m_Triangles.push_back(t);
  cell.m_SaddleVertex = spill;
  support::Triangles water;
  EXPECT_EQ(BasinVolume::CreateInstance(data, terrain)->ComputeBasinVolume(1, water, part), S_OK);
  return water;
}

// A terrain in small units has lakes as large, measured by its cells, as one in metres.
TEST(BasinVolume, DoesNotDependOnTheUnit) {
  std::vector<double> volumes;
  for (const double unit : {1.0, 1e-6}) {
    const auto terrain = support::MakeMesh(support::Scaled(
        support::Terrain(40, 40, 1, [](double x, double y) { return std::hypot(x - 20, y - 20) / 10; }),
        unit));
    const support::Triangles body = FillTerrain(*terrain, 30, BasinVolume::kBody);
    // Dividing by the cube of the unit gives volumes in cells. In the small unit no height exceeds
    // 2.9e-6, so lowering the water by a fixed 1e-6 would lose a large share of the lake.
    volumes.push_back(support::EnclosedVolume(body) / (unit * unit * unit));
  }
  EXPECT_GT(volumes[0], 100);
  EXPECT_NEAR(volumes[0], volumes[1], 1e-5 * volumes[0]);
}

// Where maps lie coordinates tell no more than a nanometre apart. The lakes are a pit of a cell and puddles
// smaller than that.
TEST(BasinVolume, FillsPuddlesTooSmallForTheirCoordinates) {
  support::Shape shape = support::Terrain(40, 40, 1, [](double x, double y) {
    // With the spill at 1e-6 the water stands about at 0. The pit at (22, 22) is 1 deep and its
    // neighbours are 1 high, so water reaches halfway along each edge. It covers a quarter of the
    // six triangles around the pit: 3 / 4 = 0.75. The other pits are at most 1.6e-9 deep.
    const bool isPit = std::fmod(x, 4) == 2 && std::fmod(y, 4) == 2;
    return x + y == 0 ? 1e-6 : x == 22 && y == 22 ? -1 : isPit ? -1e-12 * (x + 40 * y) : 1.0;
  });
  const auto terrain = support::MakeMesh(support::Moved(std::move(shape), {5.4e5, 5.4e6, 0}));
  EXPECT_NEAR(Area(FillTerrain(*terrain, 1, BasinVolume::kSurface)), 0.75, 1e-6);
}

TEST(BasinVolume, FillsTheSurfaceOverIslandsAndUpToTheBorder) {
  // Each lake lies on a square of 40 by 40. The volumes are cross sections times their length: the
  // ring has a triangle 10 wide and 5 high, carried round a circle of radius 10, which gives 25 *
  // 20 * pi = 500 * pi.
  struct Lake {
    std::function<double(double, double)> height;
    VRKMathPoint spill;
    double surface, island, volume;
  };
  const double pi = 3.141592653589793;
  const std::vector<Lake> lakes{
      // Round an island: the ring from 5 to 15.
      {[](double x, double y) { return std::abs(std::hypot(x - 20, y - 20) - 10); },
       {35, 20, 5},
       pi * (225 - 25),
       pi * 25,
       pi * 10 * 10 * 5},
      // A trough from border to border.
      {[](double x, double) { return std::abs(x - 20); }, {25, 20, 5}, 10 * 40, 0, 25 * 40},
      // A slope whose foot is the border: all under water but its upper part.
      {[](double x, double) { return x; }, {30, 20, 30}, 30 * 40, 0, 450 * 40}};
  for (const Lake& expected : lakes) {
    const auto terrain = support::MakeMesh(support::Terrain(160, 160, 0.25, expected.height));
    // Found by comparing positions exactly, which works because multiples of 0.25 have no rounding
    // error.
    int spill = 0;
    for (const int v : terrain->GetVertexIterator())
      if (terrain->GetVertexPosition(v) == expected.spill) spill = v;
    const support::Triangles body = FillTerrain(*terrain, spill, BasinVolume::kBody);
    support::Triangles surface = FillTerrain(*terrain, spill, BasinVolume::kSurface);
    EXPECT_NEAR(Area(surface), expected.surface, 0.002 * expected.surface);
    // Keeps the clockwise triangles, which lie over the island. For lakes without one the bound
    // below is zero, so no such triangle with an area may remain.
    std::erase_if(surface, [](const auto& triangle) { return Area({triangle}) > 0; });
    EXPECT_NEAR(-Area(surface), expected.island, 0.01 * expected.island);
    EXPECT_NEAR(support::EnclosedVolume(body), expected.volume, 0.002 * expected.volume);
  }
}

// Twelve rays from the bottom, each with triangles without area between its points, as cuts leave them.
TEST(BasinVolume, FillsTheSurfaceAmongTrianglesWithoutArea) {
  constexpr int kNbRays = 12;
  support::Shape shape{{{0, 0, 0}}, {}};
  for (int ray = 0; ray < kNbRays; ++ray)
    for (int k = 0; k < 4; ++k) {
      // The height equals the radius. Only the first point of ray 0 lies at 9, and as vertex 2 it
      // is the spill, so water stops at radius 9 on every ray.
      const double r = ray + k == 0 ? 9 : 10 + 3 * k, angle = support::kFullTurn * ray / kNbRays + 0.1;
      shape.points.push_back({r * std::cos(angle), r * std::sin(angle), r});
    }
  // Vertex 1 is the bottom, and k = -1 leads there. Each ray then has four numbers in a row, and
  // the remainder joins the last ray to the first.
  const auto at = [](int ray, int k) { return k < 0 ? 1 : 2 + 4 * (ray % kNbRays) + k; };
  for (int ray = 0; ray < kNbRays; ++ray)
    for (int k = 0; k < 4; ++k) {
      // A fan from the outermost point of one ray to the pieces of the next. It uses the long edge
      // from the bottom to that point, while the fan on the other side uses the four short pieces.
      // The triangles without area fill the seam between them.
      shape.triangles.push_back({at(ray, 3), at(ray + 1, k), at(ray + 1, k - 1)});
      if (k > 0) shape.triangles.push_back({1, at(ray, k - 1), at(ray, k)});
    }
  const auto terrain = support::MakeMesh(shape);
  // A regular polygon with twelve corners.
  EXPECT_NEAR(Area(FillTerrain(*terrain, 2, BasinVolume::kSurface)), 3 * 9 * 9, 1e-3);
}

// One bowl: nothing but the border of the terrain holds its water.
TEST(BasinVolume, FillsALoneBasinToItsDepth) {
  const SegmentedTerrain basins(support::Terrain(
      40, 40, 1, [](double x, double y) { return ((x - 20) * (x - 20) + (y - 20) * (y - 20)) / 10; }));
  ASSERT_EQ(basins.data.m_Cells.size(), 1u);
  const auto& [id, cell] = *basins.data.m_Cells.begin();
  // The border is lowest in the middle of each side, 20 from the bottom: 20 * 20 / 10 = 40.
  EXPECT_EQ(cell.m_Depth, 40);
  support::Triangles body;
  ASSERT_EQ(BasinVolume::CreateInstance(basins.data, *basins.mesh)
                ->ComputeBasinVolume(id, body, BasinVolume::kBody),
            S_OK);
  const double exact = support::VolumeBelow(support::GetTriangles(*basins.mesh), 40);
  EXPECT_NEAR(support::EnclosedVolume(body), exact, 1e-6 * exact);
}

// Two craters merged into one basin, whose water runs over the border: the saddle between them holds none. A
// bottom on the border has no lake.
TEST(BasinVolume, ForgetsTheSaddlesThatMergingTakesAway) {
  for (const double middle : {30.0, 0.0}) {
    // With the first crater at x = 30 the saddle between the two is 25 high and the border 30, so
    // a level taken from the old saddle would be too low.
    const support::Shape shape = support::Terrain(100, 100, 1, [&](double x, double y) {
      return std::min(std::hypot(x - middle, y - 50), 10 + std::hypot(x - 70, y - 50));
    });
    const SegmentedTerrain basins(shape);
    ASSERT_EQ(basins.data.m_Cells.size(), 2u);
    VRKPolyWatershedSegmentationData_t merged, inPlace = basins.data;
    const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*basins.mesh, basins.data);
    ASSERT_EQ(merger->MergeBasins(merged, 1), S_OK);
    const int last = merged.m_Cells.begin()->first;
    const auto [a, b] = basins.data.m_Frontiers[0].m_Basins;
    // Merges the other basin into the one that survived above, so that both ways of merging end
    // with the same basin and can be checked alike.
    ASSERT_EQ(merger->MergeTwoBasins(inPlace, last == a ? b : a, last, nullptr), S_OK);
    const double level = middle > 0 ? 30 : 0;  // where the border is lowest
    const double exact = support::VolumeBelow(support::GetTriangles(*basins.mesh), level);
    for (const auto& data : {merged, inPlace}) {
      ASSERT_EQ(data.m_Cells.size(), 1u);
      // Vertices count from 1, so 0 says that no saddle is left and the border sets the level.
      EXPECT_EQ(data.m_Cells.at(last).m_SaddleVertex, 0);
      support::Triangles body;
      ASSERT_EQ(
          BasinVolume::CreateInstance(data, *basins.mesh)->ComputeBasinVolume(last, body, BasinVolume::kBody),
          S_OK);
      // With the bottom on the border the expected volume is 0 and so is the bound: the body may
      // not hold any water.
      EXPECT_NEAR(support::EnclosedVolume(body), exact, 1e-6 * exact);
    }
  }
}

TEST(BasinVolume, RefusesWhatIsNotThere) {
  const SegmentedTerrain basins(support::RandomTerrain(10, 10, 8, 1));
  const auto lake = BasinVolume::CreateInstance(basins.data, *basins.mesh);
  const int bottom = basins.data.m_Cells.begin()->first;
  support::Triangles triangles;
  EXPECT_LT(lake->ComputeBasinVolume(bottom, triangles, 2), 0);
  EXPECT_LT(lake->ComputeBasinVolume(-5, triangles, BasinVolume::kBody), 0);
  // The lowest corner of this slope lies on the border, so water runs off. A dry basin is a
  // success with no triangles, unlike an unknown basin or part.
  const SegmentedTerrain single(support::Terrain(1, 1, 10, [](double x, double y) { return x + y; }));
  const auto none = BasinVolume::CreateInstance(single.data, *single.mesh);
  for (const auto& [id, cell] : single.data.m_Cells)  // dry
    EXPECT_EQ(none->ComputeBasinVolume(id, triangles, BasinVolume::kBody), S_OK);
  EXPECT_TRUE(triangles.empty());
  // A closed surface has neither a border nor a neighbouring basin to spill into, so there is no
  // level to fill to and the call must fail.
  const SegmentedTerrain closed(support::Icosphere(10, 2));  // nothing spills from it
  EXPECT_LT(BasinVolume::CreateInstance(closed.data, *closed.mesh)
                ->ComputeBasinVolume(closed.data.m_Cells.begin()->first, triangles, BasinVolume::kBody),
            0);
}

}  // namespace
