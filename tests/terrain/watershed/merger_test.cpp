/*
 * Merges the basins of a segmented terrain and checks what is left against independent reckonings.
 * MergeBasins has two forms, chosen by the type of the limit: a double is the depth that a basin
 * needs to stay, an int is the number of basins to keep, so 5.0 and 5 ask for different things.
 * MergeTwoBasins changes a record in place, one pair at a time. The merger also fills a journal,
 * whose Run must follow the merges before GetPath can tell the way from a basin to the final one.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "VRKPolyBasinMergerOperator.h"
#include "support/elder_rule.h"
#include "terrain/interrupter.h"
#include "terrain/segmented_terrain.h"
#include "watershed/merge_journal.h"

namespace {

using Data = VRKPolyWatershedSegmentationData_t;
using Record = VRKPolyBasinMergerJournalOpe::MergeRecord_t;

// Pits off the border, where a basin has no depth.
SegmentedTerrain SegmentWithRim(int cells, std::uint32_t seed) {
  support::Shape shape = support::RandomTerrain(cells, 10, 20, seed);
  // Lifting the border by 100 puts it far above the ground inside, so that pits lie in the
  // interior and have a depth to compare. The comparison is exact and counts on grid coordinates
  // that are whole multiples of 10.
  for (VRKMathPoint& p : shape.points)
    if (p.x == 0 || p.y == 0 || p.x == 10 * cells || p.y == 10 * cells) p.z += 100;
  return SegmentedTerrain(shape);
}

TEST(BasinMerger, LeavesTheBasinsThatTheElderRuleLeaves) {
  const SegmentedTerrain s = SegmentWithRim(40, 8);
  const auto pairs = support::ElderRulePairs(*s.terrain);
  const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*s.mesh, s.data);
  double area = 0;
  for (const auto& [id, cell] : s.data.m_Cells) area += cell.m_Area2D;
  for (int i = 0; i <= 20; ++i) {
    // Held as a double even for whole numbers, which picks the limit by depth. The last round has
    // no finite limit, so only the pairs with an infinite second value, basins that never drown,
    // are expected to stay.
    const double depth = i < 20 ? i : VRKMathInfinite;
    Data merged;
    ASSERT_EQ(merger->MergeBasins(merged, depth), S_OK);
    const auto expected = std::count_if(pairs.begin(), pairs.end(), [&](const auto& pair) {
      return std::isinf(pair.second) || pair.second - pair.first >= depth;
    });
    ASSERT_EQ(merged.m_Cells.size(), static_cast<std::size_t>(expected)) << depth;

    double mergedArea = 0;
    for (const auto& [id, cell] : merged.m_Cells) {
      mergedArea += cell.m_Area2D;
      EXPECT_EQ(cell.m_Id, id);
      if (cell.m_Kind == 2) {
        // In the last round the limit is infinite but the basin is not: it is as deep as the
        // raised rim allows, so 80 takes the place of the limit there.
        EXPECT_GE(cell.m_Depth, std::min(depth, 80.0));
      }
      for (const int t : cell.m_Triangles) ASSERT_EQ(merged.m_TriangleBasins[t], id);
      for (const int f : cell.m_Frontiers) {
        const auto& cells = merged.m_Frontiers[f].m_BasinCells;
        // Exactly one side is this basin. Were both sides the same, a frontier inside a merged
        // basin would have been left behind.
        EXPECT_TRUE((cells[0] == id) != (cells[1] == id));
      }
    }
    EXPECT_NEAR(mergedArea, area, 1e-9 * area);
  }
}

TEST(BasinMerger, CountsAndLeavesAnswersAlone) {
  const SegmentedTerrain s = SegmentWithRim(20, 2);
  const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*s.mesh, s.data);
  Data merged;
  EXPECT_EQ(merger->MergeBasins(merged, 0), S_OK);
  EXPECT_TRUE(merged.m_Cells.empty());
  // The last count exceeds the number of basins; nothing is merged then, and the steps below start
  // from a complete record.
  for (const int count : {1, 7, 100000}) {
    EXPECT_EQ(merger->MergeBasins(merged, count), S_OK);
    EXPECT_EQ(merged.m_Cells.size(), std::min(s.data.m_Cells.size(), static_cast<std::size_t>(count)));
  }

  // In place, the shallow basin into its neighbour.
  const Data::Frontier_t frontier = merged.m_Frontiers[0];
  const auto [a, b] = frontier.m_BasinCells;
  // Summed before the merge, which removes the cell of a and enlarges that of b. The frontier is a
  // copy for the same reason: merging changes the list that it came from.
  const double area = merged.m_Cells[a].m_Area2D + merged.m_Cells[b].m_Area2D;
  EXPECT_EQ(merger->MergeTwoBasins(merged, a, b, &frontier), S_OK);
  EXPECT_FALSE(merged.m_Cells.contains(a));
  EXPECT_EQ(std::count(merged.m_TriangleBasins.begin(), merged.m_TriangleBasins.end(), a), 0);
  EXPECT_NEAR(merged.m_Cells[b].m_Area2D, area, 1e-9 * area);
  EXPECT_EQ(merger->MergeTwoBasins(merged, a, b, &frontier), E_FAIL);  // gone
  EXPECT_EQ(merger->MergeTwoBasins(merged, b, b, &frontier), E_FAIL);
}

// Heights and depth in tenths: a basin as deep as that stays, as it does in whole numbers.
TEST(BasinMerger, KeepsBasinsAsDeepAsTheLimit) {
  for (const std::uint32_t seed : {1, 2, 3}) {
    support::Shape whole = support::RandomTerrain(20, 10, 50, seed), tenths = whole;
    for (std::size_t i = 0; i < whole.points.size(); ++i) {
      whole.points[i].z = 3000 + std::round(whole.points[i].z);
      // In tenths the differences are no longer exact. 3007 - 3000 is 7 and meets a limit of 7,
      // but 300.7 - 300 comes out about 1e-14 below 0.7, so a bare comparison with 0.7 would drown
      // a basin that has to stay.
      tenths.points[i].z = whole.points[i].z / 10;
    }
    const SegmentedTerrain a(whole), b(tenths);
    for (const int depth : {3, 7, 11, 18}) {
      Data expected, merged;
      VRKPolyBasinMergerOperator::CreateInstance(*a.mesh, a.data)->MergeBasins(expected, 1.0 * depth);
      VRKPolyBasinMergerOperator::CreateInstance(*b.mesh, b.data)->MergeBasins(merged, depth / 10.0);
      EXPECT_EQ(merged.m_Cells.size(), expected.m_Cells.size()) << depth;
    }
  }
}

// The result, and the journal, are those of whole runs only.
TEST(BasinMerger, GivesNothingHalfDone) {
  const SegmentedTerrain s = SegmentWithRim(30, 2);
  const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*s.mesh, s.data);
  Data merged;
  ASSERT_EQ(merger->MergeBasins(merged, 7), S_OK);
  const auto* journal = dynamic_cast<VRKPolyBasinMergerOperatorPriv&>(*merger).GetJournal();
  for (const bool throws : {false, true}) {
    // The observer lives for one pass only, so the merger must get a new one before it runs again.
    Interrupter observer(19, throws);
    merger->SetObserver(&observer);
    if (throws)
      EXPECT_THROW(merger->MergeBasins(merged, VRKMathInfinite), std::runtime_error);
    else
      ASSERT_EQ(merger->MergeBasins(merged, VRKMathInfinite), S_OK);
    ASSERT_TRUE(observer.HasInterrupted());
    // Stopped or thrown out of, the run leaves the 7 basins of the earlier answer in place, and
    // the journal offers no merge for any basin.
    EXPECT_EQ(merged.m_Cells.size(), 7u);
    Record record;
    for (const auto& [id, cell] : s.data.m_Cells) EXPECT_FALSE(journal->GetNextMerge(id, record));
  }

  // The input of the segmentation has other triangles.
  const auto wrong = VRKPolyBasinMergerOperator::CreateInstance(*s.terrain, s.data);
  // Both forms of the limit must notice that the mesh does not belong to the record, and leave
  // merged as it was.
  EXPECT_EQ(wrong->MergeBasins(merged, 5.0), E_FAIL);
  EXPECT_EQ(wrong->MergeBasins(merged, 1), E_FAIL);
  Data copy = s.data;
  const auto [a, b] = copy.m_Frontiers[0].m_BasinCells;
  EXPECT_EQ(wrong->MergeTwoBasins(copy, a, b, nullptr), E_FAIL);
  EXPECT_EQ(merged.m_Cells.size(), 7u);
}

// A level lake counts as high as it is, not as the dome that water runs down from when it is tilted.
TEST(BasinMerger, KeepsALakeWithAnIslandWhole) {
  // The valley holds water at 100 and spills at 102.25.
  const auto getHeight = [](double x, double y) {
    const double r = std::hypot(x - 750, y - 750);
    // The island rises from its shore to 101 + 0.2 * 125 = 126 in the middle, so water runs down
    // from it on all sides across the level floor.
    if (r < 125) return 101 + 0.2 * (125 - r);
    const double ground = 100 + 0.05 * std::max(0.0, r - 500);
    // The channel to the east falls by 0.001 per unit and meets the border, 750 units away, at 103
    // - 0.75 = 102.25. Elsewhere the border is at least 750 from the centre and stands at 100 +
    // 0.05 * 250 = 112.5 or more, so the lake can only leave by the channel.
    return x > 750 && std::abs(y - 750) < 40 ? std::min(ground, 103 - 0.001 * (x - 750)) : ground;
  };
  const SegmentedTerrain s(support::Terrain(50, 50, 30, getHeight));
  Data merged;
  const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*s.mesh, s.data);
  ASSERT_EQ(merger->MergeBasins(merged, 1.0), S_OK);
  ASSERT_EQ(merged.m_Cells.size(), 1u);
  // 102.25 - 100, measured on the terrain as given; heights from the tilted one would change the
  // result.
  EXPECT_NEAR(merged.m_Cells.begin()->second.m_Depth, 2.25, 1e-5);
}

// Where several frontiers of a basin are equally high, water leaves over the one to which it runs on the
// tilted terrain.
TEST(BasinMerger, LeavesOverTheSaddleThatWaterTakes) {
  const support::Shape land = support::PlateauTerrain(40, 10, 40, 1, 6);
  for (const support::Shape& shape : {land, support::Renumbered(land, 3)}) {
    auto [terrain, mesh, watershed, data] = SegmentedTerrain(shape);
    Data merged;
    const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*mesh, data);
    ASSERT_EQ(merger->MergeBasins(merged, 2.0), S_OK);
    int nbTies = 0;
    for (const Data* record : {&data, &merged})
      for (const auto& [id, cell] : record->m_Cells) {
        // Sorted by tilted height, then by x, y and number, so the first entry is the saddle that
        // must be chosen. Position comes before the number because the choice has to survive
        // renumbering. Being a set, it holds a saddle shared by several frontiers once, which
        // would otherwise pass for a tie.
        std::set<std::tuple<double, double, double, int>> saddles;
        for (const int f : cell.m_Frontiers) {
          const int v = record->m_Frontiers[f].m_Saddle;
          const VRKMathPoint p = mesh->GetVertexPosition(v);
          saddles.emplace(data.m_TiltedHeights[v], p.x, p.y, v);
        }
        if (saddles.empty()) continue;
        const auto& [height, x, y, vertex] = *saddles.begin();
        EXPECT_EQ(cell.m_SaddleVertex, vertex);
        nbTies += saddles.size() > 1 && std::get<0>(*std::next(saddles.begin())) == height;
      }
    // Without enough real ties the order by position would go untested.
    EXPECT_GT(nbTies, 5);
  }
}

// Three valleys meet at one saddle. The shallowest is joined to the steepest of the others, whatever their
// numbers.
TEST(BasinMerger, LeavesBySteepestWayOverACommonSaddle) {
  support::Shape valleys{{{0, 0, 0}}, {}};
  for (int i = 0; i < 6; ++i) {                                                  // a floor, then a ridge
    // Seen from the saddle at height 0, the floors fall by 1 in 10, 4 in 10 and 8 in 40, that is
    // by 0.1, 0.4 and 0.2. The first must therefore join the second, although the third is deeper.
    const std::array<VRKMathPoint2D, 3> floors{{{10, -1}, {10, -4}, {40, -8}}};  // distance, height
    const auto [distance, height] = i % 2 == 0 ? floors[i / 2] : VRKMathPoint2D{20, 10};
    const double c = std::cos(i * VRKPI / 3), s = std::sin(i * VRKPI / 3);
    valleys.points.push_back({distance * c, distance * s, height});
    valleys.points.push_back({100 * c, 100 * s, 30});
    // Vertex 1 is the common saddle, and arm i has its inner vertex at 2 * i + 2 and its outer one
    // right after. The last arm, with 12, is followed by the first, with 2, which closes the ring.
    const int own = 2 * i + 2, next = (i + 1) % 6 * 2 + 2;
    valleys.triangles.insert(valleys.triangles.end(),
                             {{1, own, next}, {own, own + 1, next + 1}, {own, next + 1, next}});
  }
  for (std::uint32_t seed = 0; seed < 8; ++seed) {
    const SegmentedTerrain s(support::Renumbered(valleys, seed));
    ASSERT_EQ(s.data.m_Cells.size(), 3u);
    Data merged;
    ASSERT_EQ(VRKPolyBasinMergerOperator::CreateInstance(*s.mesh, s.data)->MergeBasins(merged, 2), S_OK);
    // The basin that was merged is the one whose triangles now carry another number.
    for (const auto& [id, cell] : s.data.m_Cells)
      if (merged.m_TriangleBasins[cell.m_Triangles[0]] != id) {
        const int into = merged.m_TriangleBasins[cell.m_Triangles[0]];
        EXPECT_EQ(s.mesh->GetVertexPosition(id).z, -1) << seed;
        EXPECT_EQ(s.mesh->GetVertexPosition(into).z, -4) << seed;
      }
  }
}

// One merge after the other gives what merging at once gives.
TEST(BasinMerger, JoinsTwoBasinsAtATime) {
  const SegmentedTerrain s = SegmentWithRim(20, 2);
  const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*s.mesh, s.data);
  Data expected, merged = s.data;
  ASSERT_EQ(merger->MergeBasins(expected, 5), S_OK);
  // Merging moves whole basins, so one triangle is enough to tell which final basin holds them
  // all.
  const auto findHolder = [&](int basin) {
    return expected.m_TriangleBasins[s.data.m_Cells.at(basin).m_Triangles[0]];
  };
  for (bool hasMerged = true; hasMerged;) {
    hasMerged = false;
    for (const Data::Frontier_t& frontier : merged.m_Frontiers) {
      auto [from, into] = frontier.m_BasinCells;
      if (findHolder(from) != findHolder(into)) continue;
      if (from == findHolder(from)) std::swap(from, into);  // the final basin keeps its number
      ASSERT_EQ(merger->MergeTwoBasins(merged, from, into, &frontier), S_OK);
      hasMerged = true;
      // The merge has changed the list being walked, and the frontier is a reference into it, so
      // the search begins again from the start.
      break;
    }
  }
  EXPECT_EQ(merged.m_TriangleBasins, expected.m_TriangleBasins);
  ASSERT_EQ(merged.m_Frontiers.size(), expected.m_Frontiers.size());
  ASSERT_EQ(merged.m_Cells.size(), expected.m_Cells.size());
  for (const auto& [id, cell] : expected.m_Cells) {
    const Data::Cell_t& found = merged.m_Cells.at(id);
    EXPECT_EQ(found.m_Triangles, cell.m_Triangles);
    ASSERT_EQ(found.m_Frontiers.size(), cell.m_Frontiers.size());
    for (std::size_t i = 0; i < cell.m_Frontiers.size(); ++i) {
      // Frontiers are compared by what they hold, since their places in the two lists may differ.
      const Data::Frontier_t &a = merged.m_Frontiers[found.m_Frontiers[i]],
                             &b = expected.m_Frontiers[cell.m_Frontiers[i]];
      EXPECT_EQ(a.m_ChainEdges, b.m_ChainEdges);
      EXPECT_EQ(a.m_BasinCells, b.m_BasinCells);
    }
  }
}

// On one copy of a record a basin goes into its neighbour, on the next the other way.
TEST(BasinMerger, TakesOppositeMergesOnCopies) {
  const SegmentedTerrain s = SegmentWithRim(10, 2);
  const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*s.mesh, s.data);
  const Data::Frontier_t& frontier = s.data.m_Frontiers[0];
  const auto [a, b] = frontier.m_BasinCells;
  for (const auto& [from, into] : {std::pair{a, b}, {b, a}, {a, b}}) {
    // One merger serves all the copies, so nothing that it keeps from putting a into b may stand
    // in the way of b into a.
    Data copy = s.data;
    EXPECT_EQ(merger->MergeTwoBasins(copy, from, into, &frontier), S_OK);
    EXPECT_EQ(copy.m_Cells.size(), s.data.m_Cells.size() - 1);
  }
}

// The water of every pit reaches the last basin over saddles that hang together.
TEST(BasinMerger, KeepsAJournalOfWays) {
  const SegmentedTerrain s = SegmentWithRim(30, 4);
  const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*s.mesh, s.data);
  auto* journal = dynamic_cast<VRKPolyBasinMergerOperatorPriv&>(*merger).GetJournal();
  Data merged;
  // The second run checks that the journal starts anew and does not add to the merges of the
  // first.
  for (int run = 0; run < 2; ++run) {
    ASSERT_EQ(merger->MergeBasins(merged, VRKMathInfinite), S_OK);
    ASSERT_EQ(merged.m_Cells.size(), 1u);
    const int last = merged.m_Cells.begin()->first;
    ASSERT_EQ(journal->Run({last, last}), S_OK);
    for (const auto& [id, cell] : s.data.m_Cells) {
      // The list starts with a stray record, which GetPath must replace; if it stayed, the chain
      // below would break at its first link.
      std::vector<Record> way{{}};
      ASSERT_EQ(journal->GetPath(id, way), S_OK);
      int current = id;
      for (const Record& record : way) {
        EXPECT_EQ(record.m_FromSide, current);
        const auto& frontiers = s.data.m_Frontiers;
        // The sides of a record are basins of the first segmentation, not merged ones, so each
        // step must match a frontier of the original record. There m_Basins holds the lower number
        // first.
        EXPECT_TRUE(std::any_of(frontiers.begin(), frontiers.end(), [&](const Data::Frontier_t& f) {
          return f.m_Saddle == record.m_Saddle &&
                 f.m_Basins ==
                     std::array{std::min(current, record.m_IntoSide), std::max(current, record.m_IntoSide)};
        }));
        current = record.m_IntoSide;
      }
      EXPECT_EQ(current, last);
    }
  }
}

TEST(MergeJournal, GivesChainsTowardsTheFinalBasin) {
  VRKPolyBasinMergerJournalOpeImpl journal;
  EXPECT_EQ(journal.Run({3}), S_OK);
  // The first record takes 1 into 2 over saddle 50, the second takes 2 into 3 over saddle 60,
  // which lies between 1 and 3. Water from 2 must therefore cross 50 backwards into 1 and then 60
  // into 3, which is why way[0] has its sides turned round.
  journal.AddRecord({1, 2, 1, 2, 50, 4});
  journal.AddRecord({1, 3, 2, 3, 60, 5});  // basin 2 by now holds 1, whose saddle is crossed
  EXPECT_EQ(journal.FindHolder(1), 3);
  ASSERT_EQ(journal.Run({3, 3}), S_OK);

  std::vector<Record> way;
  journal.GetPath(2, way);
  ASSERT_EQ(way.size(), 2u);
  EXPECT_EQ(way[0].m_FromSide, 2);
  EXPECT_EQ(way[0].m_From, 2);
  EXPECT_EQ(way[0].m_IntoSide, 1);
  EXPECT_EQ(way[1].m_Saddle, 60);
  journal.GetPath(3, way);
  EXPECT_TRUE(way.empty());
  way.resize(5);
  journal.GetPath(99, way);  // unknown
  EXPECT_EQ(way.size(), 5u);

  // Basin 2 already reaches 3 by way of 1, so a direct link from 2 to 3 closes the ring.
  journal.AddRecord({2, 3, 2, 3, 70, 1});  // a circle
  EXPECT_EQ(journal.Run({3}), E_FAIL);
  journal.GetPath(2, way);
  EXPECT_EQ(way.size(), 2u);  // the former answer stands
}

TEST(BasinMerger, MeasuresTheDepthOfABasin) {
  const SegmentedTerrain s(support::PlateauTerrain(40, 10, 40, 1, 6));  // with level ground
  const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*s.mesh, s.data);
  for (const auto& [id, cell] : s.data.m_Cells) {
    double lowest = VRKMathInfinite, depth = 0;
    // The lowest saddle is sought by the height on the terrain, not the tilted one, so level
    // ground adds nothing to the depth.
    for (const int f : cell.m_Frontiers)
      lowest = std::min(lowest, s.mesh->GetVertexPosition(s.data.m_Frontiers[f].m_Saddle).z);
    ASSERT_EQ(merger->ComputeDepth(s.data, cell, depth, true), S_OK);
    EXPECT_EQ(depth, lowest - s.mesh->GetVertexPosition(id).z);
  }
  Data broken = s.data;
  // No vertex has this number. One such frontier must stop the depth of its own basin and also a
  // merge of the whole record.
  broken.m_Frontiers[0].m_Saddle = -1;
  double depth = 0;
  const int basin = broken.m_Frontiers[0].m_BasinCells[0];
  EXPECT_EQ(merger->ComputeDepth(broken, broken.m_Cells[basin], depth, true), E_FAIL);
  Data merged;
  EXPECT_EQ(VRKPolyBasinMergerOperator::CreateInstance(*s.mesh, broken)->MergeBasins(merged, 1.0), E_FAIL);
}

}  // namespace
