/*
 * Compares the longest water path found for each basin with drops traced from the centroid of
 * every triangle, and tries odd terrains, refused input and interruption. DrainedTerrain segments
 * a shape, sets up one drop operator and collects the basin bottoms; its Make creates a finder
 * that works either in advance or on request. A finder has to pass Init before Run gives the path
 * of a bottom. Init may also leave polylines in the cells of the segmentation data, so tests that
 * reuse these cells depend on the order of the two modes.
 */
#include "VRKPolyLongestPathInBasinOper.h"

#include <gtest/gtest.h>

#include "mesh/facet_geometry.h"
#include "terrain/interrupter.h"
#include "terrain/segmented_terrain.h"

namespace {

using Longest = VRKPolyLongestPathInBasinOper;
using Path = std::vector<Longest::PathElem_t>;
using PointPos = VRKPolyDropPathOnTerrainOperator::PointPos_t;

double GetLength(const Path& path) {
  double length = 0;
  for (const auto& element : path) length += element.m_Start.m_Point.DistanceTo(element.m_End.m_Point);
  return length;
}

struct DrainedTerrain : SegmentedTerrain {
  explicit DrainedTerrain(const support::Shape& shape) : SegmentedTerrain(shape) {
    drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, VRKGetDefaultTolerance(), data, tilted);
    // ASSERT_EQ returns a value and does not compile in a constructor, so a failure is recorded
    // here and the test goes on.
    EXPECT_EQ(drop->Init(), S_OK);
    for (const auto& [bottom, cell] : data.m_Cells) bottoms.push_back(bottom);
  }
  // Reads bottoms when called, so a test that replaces or clears the list has to do so first. The
  // two modes differ in one argument, the segmentation data, which only the finder on request
  // receives.
  std::unique_ptr<Longest> Make(bool isOnRequest, const VRKPolyWatershedPathExtender* extender = nullptr,
                                const VRKTolerance& tolerance = VRKGetDefaultTolerance()) {
    return isOnRequest ? Longest::CreateInstance(*mesh, tolerance, bottoms, *watershed, *drop, data, extender)
                       : Longest::CreateInstance(*mesh, tolerance, bottoms, *watershed, *drop, extender);
  }

  VRKPolyPtr<VRKIPolyMesh> tilted;
  std::unique_ptr<VRKPolyDropPathOnTerrainOperator> drop;
  std::vector<int> bottoms;
};

// The longest way of water to each vertex where some ends: of drops from every triangle, which an extender
// leads on.
std::map<int, double> GetLongestDrops(const DrainedTerrain& terrain,
                                      const VRKPolyWatershedPathExtender* extender = nullptr) {
  std::map<int, double> lengths;
  for (const int t : terrain.tilted->GetTriangleIterator()) {
    Path path;
    // The drop operator was created with tilted, so the starting point and the triangle number are
    // taken from there, not from mesh.
    terrain.drop->Run(VRKFacetCentroid(terrain.tilted->GetTrianglePositions(t)), t,
                      VRKPolyDropPathOnTerrainOperator::kDescending, path);
    if (path.empty() || path.back().m_End.m_Pos.m_Kind != PointPos::OnVertex) continue;
    if (extender) {
      // EXPECT_EQ, because ASSERT_EQ needs a function that returns void. The extension moves the
      // end of the path, so the key below must be read after it.
      EXPECT_EQ(extender->ExtendPath(path), S_OK);
    }
    double& longest = lengths[path.back().m_End.m_Pos.m_Index];
    longest = std::max(longest, GetLength(path));
  }
  return lengths;
}

// Whole, on the terrain, and between the bottom and higher ground.
void ExpectPathOfBasin(const DrainedTerrain& terrain, int bottom, const Path& path) {
  ASSERT_FALSE(path.empty());
  const PointPos at = PointPos::AtVertex(bottom);
  const bool isClimb = path.front().m_Start.m_Pos == at;
  EXPECT_TRUE(isClimb || path.back().m_End.m_Pos == at) << bottom;
  for (std::size_t i = 0; i < path.size(); ++i) {
    const auto& [start, end] = std::pair{path[i].m_Start, path[i].m_End};
    // The first step has none before it and is measured against its own end, with a limit of 1e9
    // that lets it through. From the second on, the gap must stay under 1e-6.
    ASSERT_LT(start.m_Point.DistanceTo(path[i > 0 ? i - 1 : 0].m_End.m_Point), i > 0 ? 1e-6 : 1e9);
    const bool isAtVertex = end.m_Pos.m_Kind == PointPos::OnVertex;
    // An end that is not on a vertex is compared with itself and passes; one on a vertex must
    // equal its position in mesh exactly.
    ASSERT_EQ(end.m_Point, isAtVertex ? terrain.mesh->GetVertexPosition(end.m_Pos.m_Index) : end.m_Point);
  }
}

// Against drops from every triangle.
TEST(LongestPath, IsHardlyShorterThanAnyDrop) {
  const support::Shape hills = support::HillyTerrain(40, 10, 60, 3);
  for (const auto& shape :
       {hills, support::Moved(support::Turned(hills, {0, 0, 1}, 1), {4e5, 5e6, 100}),
        support::RandomTerrain(30, 10, 20, 2), support::PlateauTerrain(40, 10, 20, 1, 3)}) {
    DrainedTerrain terrain(shape);
    std::map<int, double> lengths = GetLongestDrops(terrain);
    const struct {
      bool isOnRequest;
      double resolution;
    } cases[] = {{false, 1e-3}, {true, 1e-3}, {true, 1e-5}};
    for (const auto& [isOnRequest, resolution] : cases) {
      const auto longest = terrain.Make(isOnRequest, nullptr, VRKTolerance(resolution));
      ASSERT_EQ(longest->Init(&terrain.data), S_OK);
      double sum = 0, expected = 0;
      for (const int bottom : terrain.bottoms) {
        Path path;
        ASSERT_EQ(longest->Run(bottom, path), S_OK);
        ExpectPathOfBasin(terrain, bottom, path);
        const auto& polyline = terrain.data.m_Cells[bottom].m_LongestPath;
        // A polyline lists points and a path steps, so 3 steps make 4 points. On request the size
        // is not compared, as the cells may still hold polylines of an earlier case.
        EXPECT_TRUE(isOnRequest || polyline.size() == path.size() + 1);
        sum += GetLength(path);
        expected += lengths[bottom];
      }
      // Only the total counts: with 1000 expected, 971 passes even if one basin alone falls short
      // by more than 3 percent.
      EXPECT_GT(sum, 0.97 * expected) << isOnRequest << ' ' << resolution;
    }
  }
}

// Through the basins that have been merged, to the bottoms of the final ones; also for one at a time.
TEST(LongestPath, GoesOnThroughMergedBasins) {
  DrainedTerrain terrain(support::HillyTerrain(50, 10, 60, 3));
  VRKPolyWatershedSegmentationData_t merged;
  const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*terrain.mesh, terrain.data);
  ASSERT_EQ(merger->MergeBasins(merged, 5), S_OK);
  // The final bottoms replace the original ones before the extender and the finders are created,
  // since these are given the list then.
  terrain.bottoms.clear();
  for (const auto& [bottom, cell] : merged.m_Cells) terrain.bottoms.push_back(bottom);
  const auto extender =
      VRKPolyWatershedPathExtender::CreateInstance(*merger, *terrain.watershed, terrain.bottoms, terrain.data,
                                                   VRKGetDefaultTolerance(), terrain.drop.get());
  ASSERT_EQ(extender->Run(0), S_OK);
  std::map<int, double> lengths = GetLongestDrops(terrain, extender.get());
  const auto ofMerged = Longest::CreateInstance(*terrain.mesh, VRKGetDefaultTolerance(), terrain.bottoms,
                                                *terrain.watershed, *terrain.drop, merged, extender.get());
  const auto ofAll = terrain.Make(false, extender.get());
  for (Longest* const longest : {ofAll.get(), ofMerged.get()}) {
    ASSERT_EQ(longest->Init(&merged), S_OK);
    double sum = 0, expected = 0;
    for (const int bottom : terrain.bottoms) {
      Path path;
      ASSERT_EQ(longest->Run(bottom, path), S_OK);
      ExpectPathOfBasin(terrain, bottom, path);
      sum += GetLength(path);
      expected += lengths[bottom];
    }
    EXPECT_GT(sum, 0.97 * expected);
  }
}

// By depth for one basin at a time: wherever the water ends.
TEST(LongestPath, GoesOnByDepth) {
  DrainedTerrain terrain(support::HillyTerrain(50, 10, 60, 3));
  const auto extender =
      VRKPolyWatershedPathExtender::CreateInstance(*terrain.mesh, VRKGetDefaultTolerance(), true);
  ASSERT_EQ(extender->Run(VRKMathInfinite), S_OK);
  const auto alone = terrain.Make(true), extended = terrain.Make(true, extender.get());
  ASSERT_EQ(alone->Init(nullptr), S_OK);
  ASSERT_EQ(extended->Init(nullptr), S_OK);
  double sum = 0, sumExtended = 0;
  for (const int bottom : terrain.bottoms) {
    Path path, further;
    ASSERT_EQ(alone->Run(bottom, path), S_OK);
    ASSERT_EQ(extended->Run(bottom, further), S_OK);
    // Only the joints are checked, since an extended path need not end at the bottom it was asked
    // for.
    for (std::size_t i = 1; i < further.size(); ++i)
      ASSERT_LT(further[i].m_Start.m_Point.DistanceTo(further[i - 1].m_End.m_Point), 1e-6);
    sum += GetLength(path);
    sumExtended += GetLength(further);
  }
  EXPECT_GT(sumExtended, 1.2 * sum);
}

// The caller may let water drop with the same operator at any time.
TEST(LongestPath, LeavesTheLentDropPathAsItIs) {
  struct Dropping final : VRKIPolyOperatorObserver {
    explicit Dropping(const DrainedTerrain& at) : terrain(at) {}
    // Called while Init is at work, so these drops come in the middle of the finder's own
    // computation.
    void Progress(double, const char*) override { nbSteps += CountSteps(); }
    std::size_t CountSteps() const {
      Path path;
      for (const int vertex : {1, 5, 11, 441})  // on the border, where a drop ends at once
        terrain.drop->Run(vertex, VRKPolyDropPathOnTerrainOperator::kDescending, path);
      return path.size();
    }
    const DrainedTerrain& terrain;
    std::atomic<std::size_t> nbSteps{0};
  };
  DrainedTerrain terrain(support::HillyTerrain(20, 10, 60, 3));
  Dropping observer(terrain);
  for (const bool isOnRequest : {false, true}) {
    const auto longest = terrain.Make(isOnRequest);
    longest->SetObserver(&observer);
    ASSERT_EQ(longest->Init(nullptr), S_OK);
  }
  EXPECT_EQ(observer.nbSteps, 0u);
  // Asked again after both finders are gone, to catch a change that outlasts Init.
  EXPECT_EQ(observer.CountSteps(), 0u);
}

TEST(LongestPath, TakesOneTriangle) {
  const std::vector<VRKMathPoint> points{{0, 0, 0}, {10, 0, 3}, {5, 10, 10}};
  DrainedTerrain terrain({points, {{1, 2, 3}}});
  for (const bool isOnRequest : {false, true}) {
    const auto longest = terrain.Make(isOnRequest);
    ASSERT_EQ(longest->Init(&terrain.data), S_OK);
    Path path;
    ASSERT_EQ(longest->Run(1, path), S_OK);
    ExpectPathOfBasin(terrain, 1, path);
  }
}

// It is a basin without ground, to which no way leads. The others have theirs.
TEST(LongestPath, TakesAnUprightWallOnTheBorder) {
  support::Shape valley =
      support::Terrain(8, 8, 10, [](double x, double y) { return 0.03 * x + 0.07 * std::abs(y - 40); });
  std::vector<int> rim;  // numbers from 1
  for (int v = 1; v <= 81; ++v)
    if (valley.points[v - 1].x == 80) rim.push_back(v);
  // The nine rim points get copies 2 lower, numbered 82 to 90 in the same order, which the
  // triangles below rely on.
  for (const int v : rim) valley.points.push_back(valley.points[v - 1] - VRKMathVector{0, 0, 2});
  for (int i = 0, foot = 82; i < 8; ++i, ++foot) {
    valley.triangles.push_back({rim[i + 1], rim[i], foot});
    valley.triangles.push_back({rim[i + 1], foot, foot + 1});
  }
  DrainedTerrain terrain(valley);
  ASSERT_EQ(terrain.bottoms.size(), 2u);
  for (const bool isOnRequest : {false, true}) {
    const auto longest = terrain.Make(isOnRequest);
    ASSERT_EQ(longest->Init(&terrain.data), S_OK);
    for (const auto& [bottom, basin] : terrain.data.m_Cells) {
      // The wall has x = 80 throughout and covers no area seen from above, so the comparison with
      // 0 needs no tolerance.
      const bool isWall = basin.m_Area2D == 0;
      // Starts with one element, so that an empty result shows Run has cleared it.
      Path path(1);
      ASSERT_EQ(longest->Run(bottom, path), S_OK);
      EXPECT_EQ(path.empty(), isWall);
      EXPECT_EQ(basin.m_LongestPath.empty(), isWall);
    }
  }
  terrain.bottoms.clear();
  EXPECT_LT(terrain.Make(false)->Init(&terrain.data), 0);
}

TEST(LongestPath, RefusesTheInputOfTheSegmentation) {
  DrainedTerrain terrain(support::RandomTerrain(10, 10, 5, 1));
  // Apart from the mesh these are the arguments Make would pass, so the failure comes from the
  // mesh.
  EXPECT_LT(Longest::CreateInstance(*terrain.terrain, VRKGetDefaultTolerance(), terrain.bottoms,
                                    *terrain.watershed, *terrain.drop, nullptr)
                ->Init(nullptr),
            0);
}

TEST(LongestPath, StopsWhenItsObserverAsks) {
  DrainedTerrain terrain(support::RandomTerrain(20, 10, 5, 1));
  const int bottom = terrain.bottoms[0];
  for (const bool isOnRequest : {false, true}) {
    const auto longest = terrain.Make(isOnRequest);
    Path path;
    EXPECT_LT(longest->Run(bottom, path), 0);  // before Init
    // Each moment must come before Init is done, or HasInterrupted below is false. On request the
    // moments stay lower, up to 100 instead of 500.
    for (const int moment : {0, 1, 10, isOnRequest ? 50 : 300, isOnRequest ? 100 : 500}) {
      Interrupter observer(moment);
      longest->SetObserver(&observer);
      // Being stopped is no error of Init, which still returns S_OK; it shows in Run, which then
      // has no path to give.
      ASSERT_EQ(longest->Init(&terrain.data), S_OK);
      ASSERT_TRUE(observer.HasInterrupted());
      EXPECT_LT(longest->Run(bottom, path), 0);
      EXPECT_TRUE(terrain.data.m_Cells[bottom].m_LongestPath.empty());

      Interrupter thrower(moment, true);
      longest->SetObserver(&thrower);
      EXPECT_THROW(longest->Init(&terrain.data), std::runtime_error);
      EXPECT_LT(longest->Run(bottom, path), 0);
    }
    // The observers of the loop no longer exist here, so the pointer has to go before the next
    // Init.
    longest->SetObserver(nullptr);
    ASSERT_EQ(longest->Init(&terrain.data), S_OK);
    EXPECT_EQ(longest->Run(bottom, path), S_OK);
    EXPECT_EQ(terrain.data.m_Cells[bottom].m_LongestPath.empty(), isOnRequest);
    // Removes the polyline that the mode in advance has left, or the checks for an empty one would
    // fail in the second round.
    terrain.data.m_Cells[bottom].m_LongestPath.clear();
  }
}

}  // namespace
