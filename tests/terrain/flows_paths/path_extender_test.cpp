/*
 * Checks that water which has reached the bottom of a basin is led on to further bottoms, in
 * pieces that climb to a saddle and go down beyond it. Extenders made from a mesh cross saddles up
 * to the depth given to Run, while those made from a merger lead the water of each basin to the
 * one that has taken it up. ExtendPath fails until Run has succeeded; it then lengthens a drop
 * path in place or lists the pieces from a bottom. The helpers check how steps, points and pieces
 * join.
 */
#include "VRKPolyWatershedPathExtender.h"

#include <gtest/gtest.h>

#include "terrain/segmented_terrain.h"

namespace {

using Extender = VRKPolyWatershedPathExtender;
using Path = std::vector<Extender::PathElem_t>;
using Data = VRKPolyWatershedSegmentationData_t;
using PointPos = VRKPolyDropPathOnTerrainOperator::PointPos_t;

std::vector<support::Shape> MakeTerrains() {
  const support::Shape hills = support::HillyTerrain(50, 10, 60, 3);
  return {hills, support::Moved(support::Turned(hills, {0, 0, 1}, 1), {4e5, 5e6, 100}),
          support::RandomTerrain(30, 10, 20, 2), support::PlateauTerrain(40, 10, 20, 1, 3),
          support::WithBlock(support::RandomTerrain(30, 10, 20, 7), 30, 15, 23, 10)};
}

// Each step starts where the one before it has ended.
void ExpectWhole(const Path& path) {
  for (std::size_t i = 1; i < path.size(); ++i)
    ASSERT_LT(path[i].m_Start.m_Point.DistanceTo(path[i - 1].m_End.m_Point), 1e-6)
        << i << " of " << path.size();
}

// Elements keep the downhill direction even in a piece that is climbed, while the points follow
// the way as it is walked, so pieces are joined by their points.
void ExpectWhole(const std::vector<Extender::FlaggedPathFromSaddle_t>& pieces) {
  const VRKMathPoint* last = nullptr;
  for (const auto& piece : pieces) {
    for (std::size_t i = 1; i < piece.m_Elements.size(); ++i)  // traced downhill
      EXPECT_LE(piece.m_Elements[i].m_End.m_Point.z, piece.m_Elements[i].m_Start.m_Point.z + 1e-6);
    EXPECT_EQ(piece.m_Points.size(), piece.m_Elements.empty() ? 0 : piece.m_Elements.size() + 1);
    // A piece without points leaves last as it is, so the next one must join the piece before the
    // gap.
    if (piece.m_Points.empty()) continue;
    const VRKMathPoint start = piece.m_Points.front().m_Point;
    EXPECT_LT(start.DistanceTo(last ? *last : start), 1e-6);
    last = &piece.m_Points.back().m_Point;
  }
}

// The same way as points: from the saddle over the end of each step.
void ExpectPoints(const Extender& extender) {
  Extender::PathsFromSaddle_t paths;
  extender.GetPathsFromSaddle(paths);
  EXPECT_FALSE(paths.empty());
  for (const auto& [saddle, ofSaddle] : paths)
    for (const auto& path : ofSaddle) {
      ASSERT_EQ(path.m_Points.size(), path.m_Elements.size() + 1);
      EXPECT_EQ(path.m_Points[0].m_Pos, PointPos::AtVertex(saddle));
      for (std::size_t i = 0; i < path.m_Elements.size(); ++i)
        EXPECT_EQ(path.m_Points[i + 1].m_Point, path.m_Elements[i].m_End.m_Point);
    }
}

TEST(PathExtenderByDepth, LeadsFromBottomToBottomUpToTheBorder) {
  for (const support::Shape& shape : MakeTerrains()) {
    const auto terrain = support::MakeMesh(shape);
    const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
    drop->ChangeSlopeTestStatus(false);
    ASSERT_EQ(drop->Init(), S_OK);
    const auto extender = Extender::CreateInstance(*terrain, VRKGetDefaultTolerance(), false);
    Path path;
    EXPECT_LT(extender->ExtendPath(path), 0);  // before Run
    ASSERT_EQ(extender->Run(VRKMathInfinite), S_OK);
    EXPECT_LT(extender->ExtendPath(path), 0);  // empty
    int nbExtended = 0, nbAtBorder = 0;
    for (int v = 1; v <= terrain->GetNbVertices(); v += 7) {
      path.clear();
      ASSERT_EQ(drop->Run(v, VRKPolyDropPathOnTerrainOperator::kDescending, path), S_OK);
      // Only a drop that ends on an inner vertex is led on; on the border the water has already
      // left.
      if (path.empty() || path.back().m_End.m_Pos.m_Kind != PointPos::OnVertex ||
          terrain->IsBoundaryVertex(path.back().m_End.m_Pos.m_Index))
        continue;
      const std::size_t before = path.size();
      ASSERT_EQ(extender->ExtendPath(path), S_OK);
      ExpectWhole(path);
      nbExtended += path.size() > before;
      nbAtBorder += terrain->IsBoundaryVertex(path.back().m_End.m_Pos.m_Index);
    }
    // Without this floor the test would also pass if no path had grown at all.
    EXPECT_GT(nbExtended, 20);
    EXPECT_GT(nbAtBorder, 0.3 * nbExtended);  // the others end among bottoms where they have been
  }
}

// Three pits in a row, left over saddles 0.1, 0.2 and 0.3 high; the last one drains over the border. A saddle
// as high as the depth is crossed.
TEST(PathExtenderByDepth, KeepsToTheDepth) {
  const double heights[] = {9, 0, 1, 0, 2, 0, 3, -1, -2};
  // On the row y = 2 the pits lie at 300.4 and the first saddle at 300.5. In doubles that climb
  // comes out about 2e-14 above 0.1, so a plain comparison with the depth 0.1 would not cross it.
  const auto terrain = support::MakeMesh(support::Terrain(8, 4, 1, [&](double x, double y) {
    return (3004 + heights[static_cast<int>(x)]) / 10 + std::abs(y - 2);
  }));
  const int pits[] = {2 * 9 + 2, 2 * 9 + 4, 2 * 9 + 6};
  const struct {
    double depth;
    // Each saddle crossed gives one piece up and one down: depth 0.2 takes the saddles 0.1 and 0.2
    // high, which makes 4 pieces.
    std::size_t nbPieces;
  } cases[] = {{0.05, 0}, {0.1, 2}, {0.2, 4}, {9, 6}};
  for (const auto& [depth, nbPieces] : cases) {
    const auto extender = Extender::CreateInstance(*terrain, VRKGetDefaultTolerance(), false);
    ASSERT_EQ(extender->Run(depth), S_OK);
    std::vector<Extender::FlaggedPathFromSaddle_t> pieces;
    ASSERT_EQ(extender->ExtendPath(pits[0], pieces), S_OK);
    EXPECT_EQ(pieces.size(), nbPieces);
    ExpectWhole(pieces);
    for (std::size_t i = 0; i < pieces.size(); ++i) {
      EXPECT_EQ(pieces[i].m_Descending, i % 2);
      // Piece 3, for example, goes down from saddle pits[1] + 1 = 23, the vertex next to the
      // second pit.
      EXPECT_EQ(pieces[i].GetSaddle(), pits[i / 2] + 1);
    }
  }
}

// Each piece starts at the bottom or where one before it has led, and the one way over the lowest saddles
// ends only where all saddles lead back.
TEST(PathExtenderByDepth, ListsPiecesAsTheyAreWalked) {
  for (const support::Shape& shape : MakeTerrains())
    for (const bool lowestSaddleOnly : {false, true}) {
      const auto terrain = support::MakeMesh(shape);
      const auto extender = Extender::CreateInstance(*terrain, VRKGetDefaultTolerance(), lowestSaddleOnly);
      ASSERT_EQ(extender->Run(VRKMathInfinite), S_OK);
      Extender::BottomToSaddle_t saddles;
      Extender::PathsFromSaddle_t paths;
      extender->GetBottomToSaddle(saddles);
      extender->GetPathsFromSaddle(paths);
      ExpectPoints(*extender);
      for (const auto& [bottom, ofBottom] : saddles) {
        if (terrain->IsBoundaryVertex(bottom)) continue;
        std::vector<Extender::FlaggedPathFromSaddle_t> pieces;
        ASSERT_EQ(extender->ExtendPath(bottom, pieces), S_OK);
        // With all saddles allowed the way branches, and a piece may start at a bottom reached
        // long before, so only the single way has to be unbroken.
        if (lowestSaddleOnly) ExpectWhole(pieces);
        std::set<int> reached{bottom};
        for (const auto& piece : pieces) {
          EXPECT_TRUE(reached.contains(piece.m_Points.front().m_Pos.m_Index)) << bottom;
          reached.insert(piece.m_Points.back().m_Pos.m_Index);
        }
        const int last = pieces.empty() ? bottom : pieces.back().m_Minimum;
        // A minimum of -1 is no vertex, as these count from 1, and on the border the water has
        // left, so neither calls for a way on.
        if (!lowestSaddleOnly || last == -1 || terrain->IsBoundaryVertex(last)) continue;
        for (const auto& [saddle, drop] : saddles[last])
          for (const auto& path : paths[saddle]) EXPECT_TRUE(reached.contains(path.m_Minimum)) << bottom;
      }
    }
}

TEST(PathExtenderByDepth, RefusesADropPathThatKeepsToItsBasin) {
  const SegmentedTerrain land(support::RandomTerrain(10, 10, 5, 1));
  VRKPolyPtr<VRKIPolyMesh> tilted;
  // Made with the segmentation data, which ties its drops to their basins. The extender has to
  // cross from basin to basin, so Run must refuse it.
  const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*land.mesh, VRKGetDefaultTolerance(),
                                                                     land.data, tilted);
  const auto extender = Extender::CreateInstance(*land.mesh, VRKGetDefaultTolerance(), false);
  extender->SetFlowOpe(drop.get());
  EXPECT_LT(extender->Run(1), 0);
}

// Of every basin, to the bottom of the one that has taken it up.
TEST(PathExtenderByJournal, LeadsToTheFinalBasin) {
  for (const support::Shape& shape : MakeTerrains())
    for (const bool tracesMissingPaths : {true, false}) {
      // Binds the members in the order of their declaration, so a new order there would change
      // what these names mean. The object itself lives to the end of the loop body.
      const auto [terrain, mesh, watershed, data] = SegmentedTerrain(shape);
      Data merged;
      const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*mesh, data);
      ASSERT_EQ(merger->MergeBasins(merged, 5), S_OK);
      std::vector<int> bottoms;
      for (const auto& [bottom, cell] : merged.m_Cells) bottoms.push_back(bottom);
      VRKPolyPtr<VRKIPolyMesh> tilted;
      const auto drop =
          VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, VRKGetDefaultTolerance(), data, tilted);
      ASSERT_EQ(drop->Init(), S_OK);

      const auto extender =
          Extender::CreateInstance(*merger, *watershed, bottoms, data, VRKGetDefaultTolerance(),
                                   tracesMissingPaths ? drop.get() : nullptr);
      std::vector<Extender::FlaggedPathFromSaddle_t> pieces;
      EXPECT_LT(extender->ExtendPath(1, pieces), 0);  // before Run
      // The merges made above with 5 decide how far the water goes, so a depth of 0 does not hold
      // it back.
      ASSERT_EQ(extender->Run(0), S_OK);
      EXPECT_EQ(extender->GetExtendedBottoms().size(), data.m_Cells.size());
      EXPECT_GT(data.m_Cells.size(), merged.m_Cells.size());
      ExpectPoints(*extender);
      for (const auto& [bottom, cell] : data.m_Cells) {
        pieces.clear();
        ASSERT_EQ(extender->ExtendPath(bottom, pieces), S_OK);
        // Triangles keep their numbers when basins merge, so the first triangle of a basin tells
        // which final basin has taken it up.
        const int final = merged.m_TriangleBasins[cell.m_Triangles[0]];
        EXPECT_EQ(pieces.empty(), bottom == final);
        if (pieces.empty()) continue;
        ExpectWhole(pieces);
        EXPECT_EQ(pieces.front().m_Points.front().m_Pos, PointPos::AtVertex(bottom));
        EXPECT_EQ(pieces.back().m_Points.back().m_Pos, PointPos::AtVertex(final));
      }
    }
}

// Also when the merger merges again, for other extenders.
TEST(PathExtenderByJournal, KeepsToTheMergesItWasMadeFor) {
  const auto [terrain, mesh, watershed, data] = SegmentedTerrain(support::PlateauTerrain(40, 10, 20, 1, 3));
  const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*mesh, data);
  // The depths go up and then down, so the last merge, with 1, is not the one the first two
  // extenders were made for.
  const double depths[] = {2, VRKMathInfinite, 1};
  std::array<Data, 3> merged;
  std::vector<std::unique_ptr<Extender>> extenders;
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(merger->MergeBasins(merged[i], depths[i]), S_OK);
    std::vector<int> bottoms;
    for (const auto& [bottom, cell] : merged[i].m_Cells) bottoms.push_back(bottom);
    extenders.push_back(
        Extender::CreateInstance(*merger, *watershed, bottoms, data, VRKGetDefaultTolerance(), nullptr));
  }
  // Run waits until all three merges are done, so an extender that looked at the merger only now
  // would follow the merges for depth 1.
  for (const auto& extender : extenders) ASSERT_EQ(extender->Run(0), S_OK);
  for (int i = 0; i < 3; ++i)
    for (const auto& [bottom, cell] : data.m_Cells) {
      std::vector<Extender::FlaggedPathFromSaddle_t> pieces;
      ASSERT_EQ(extenders[i]->ExtendPath(bottom, pieces), S_OK);
      const int final = merged[i].m_TriangleBasins[cell.m_Triangles[0]];
      // No pieces means that the basin is itself final, so its own bottom is compared.
      ASSERT_EQ(pieces.empty() ? bottom : pieces.back().m_Points.back().m_Pos.m_Index, final);
    }
}

}  // namespace
