/*
 * Runs the drop path, steepest slope and contributing slope operators on generated ground and
 * holds their answers at the vertices against one another. Both tests prepare the operators in the
 * same order: drop.Init and slopeOpe.Run come first, since contrib is built on their results. The
 * first test is about which slopes may be followed, the second about repeated ends and ways that
 * nearly hit a corner.
 */
#include "blocks/contrib_vertex_slope.h"

#include <gtest/gtest.h>

#include <set>

#include "VRKPolyFlatAreaTilter.h"
#include "blocks/drop_path.h"
#include "support/terrains.h"

namespace {

using support::MakeMesh;

constexpr int kUp = 0, kDown = 1;

// Every slope leads across a triangle, along a border edge or along a valley (upwards: a ridge).
TEST(ContribVertexSlope, FollowsOnlyValleysDownAndRidgesUp) {
  const auto mesh = MakeMesh(support::RandomTerrain(20, 10, 8, 2));
  VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(drop.Init(), S_OK);
  VRKPolySteepestSlopeOperatorImpl slopeOpe(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(slopeOpe.Run(), S_OK);
  const VRKPolyRidgeValleyOperator& edges = *drop.GetRidgeValleyOpe();
  const VRKPolyContribVertexSlopeOperator contrib(*mesh, drop.GetSlopesAtVertices(), edges, slopeOpe);
  int nbStored = 0, nbFound = 0;
  for (const int v : mesh->GetVertexIterator())
    for (const int flag : {kUp, kDown}) {
      std::vector<Slope> slopes;
      const HRESULT status = contrib.GetAllSlopesAtVertex(v, flag, slopes);
      ASSERT_EQ(status, drop.GetSlopesAtVertices().Has(v, flag) ? S_OK : E_FAIL);
      for (std::size_t i = 0; i < slopes.size(); ++i) {
        const Slope& slope = slopes[i];
        EXPECT_TRUE(flag == kDown ? slope.m_Direction.z <= 0 : slope.m_Direction.z >= 0);
        // Sorted by steepness: no slope is steeper than the one before it, though equals may
        // follow each other.
        if (i > 0) {
          EXPECT_FALSE(IsSteeper(flag, slope, slopes[i - 1]));
        }
      }
      const auto isFree = [&](const Slope& slope) {
        // The pair is used as an edge only after the type has ruled out a step across a triangle.
        const std::pair edge{slope.m_Elem.m_Index, slope.m_Elem.m_Other};
        return slope.m_Elem.m_Type == StepElem::Triangle || mesh->IsBoundaryEdge(edge.first, edge.second) ||
               (flag == kDown ? edges.IsValleyEdge(edge) : edges.IsRidgeEdge(edge));
      };
      EXPECT_TRUE(std::all_of(slopes.begin(), slopes.end(), isFree)) << v;
      nbFound += static_cast<int>(slopes.size());

      // A wedge that holds nothing but a plain edge is answered from the stored slopes.
      for (const Slope& slope : drop.GetSlopesAtVertices().GetAll(v, flag)) {
        if (isFree(slope)) continue;
        // The list is used again from here on, so nbFound has been counted above.
        slopes.clear();
        const VRKPolyVertexSlopeOperator::Wedge_t wedge(1, {slope.m_Elem.m_Other, 1, {}, {}});
        ASSERT_EQ(contrib.GetSlopesAtVertex(v, wedge, flag, slopes), S_OK);
        ASSERT_EQ(slopes.size(), 1u);
        EXPECT_EQ(slopes[0].m_Elem.m_Other, slope.m_Elem.m_Other);
        ++nbStored;
      }
    }
  // Without these counts the test would pass on empty lists. 21 × 21 vertices in two directions
  // make 882 cases, so 800 is about one find a case.
  EXPECT_GT(nbFound, 800);
  EXPECT_GT(nbStored, 800);
}

// On ground of whole metres many steepest lines end on a vertex, and several triangles lead to the same one.
TEST(ContribVertexSlope, LeadsToEachVertexOnceAndAlongItsEdge) {
  for (const double angle : {0.0, 0.7}) {
    const auto mesh = MakeMesh(support::Turned(support::PlateauTerrain(40, 10, 40, 1, 2), {0, 0, 1}, angle));
    // The plateaus have level triangles, which drop.Init would refuse, so the ground is tilted
    // first.
    ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*mesh, VRKGetDefaultTolerance())->Run(), S_OK);
    VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
    ASSERT_EQ(drop.Init(), S_OK);
    VRKPolySteepestSlopeOperatorImpl slopeOpe(*mesh, VRKGetDefaultTolerance());
    ASSERT_EQ(slopeOpe.Run(), S_OK);
    const VRKPolyContribVertexSlopeOperator contrib(*mesh, drop.GetSlopesAtVertices(),
                                                    *drop.GetRidgeValleyOpe(), slopeOpe);
    for (const int v : mesh->GetVertexIterator())
      for (const int flag : {kUp, kDown}) {
        std::vector<Slope> slopes;
        contrib.GetAllSlopesAtVertex(v, flag, slopes);
        std::set<int> ends;
        for (const auto& [step, direction] : slopes) {
          if (step.m_Type == StepElem::Edge) {
            // insert reports false for a vertex that an earlier slope already leads to.
            EXPECT_TRUE(ends.insert(step.m_Other).second) << v;
            continue;
          }
          // A way across a triangle has to leave it clear of its corners; one that ends on a
          // corner belongs among the edge steps.
          for (const VRKMathPoint& corner : mesh->GetTrianglePositions(step.m_Index))
            EXPECT_GT(step.m_Exit.DistanceTo(corner), 0.009) << v;
        }
      }
  }
}

}  // namespace
