/*
 * Cuts generated terrains at a level and compares the closed solid that results with a volume
 * computed from the uncut triangles. Most tests go through one helper, which runs the splitter,
 * checks that the mesh is closed and evenly oriented, and measures it. Run changes the mesh it was
 * given, so tests that try several levels or modes copy the terrain for each run. The remaining
 * tests call the splitter directly, to check heights, the line without a cap, and refusals.
 */
#include "VRKPolyBasinSplitterOperator.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "mesh/mesh_copy.h"
#include "mesh_tools/checks.h"
#include "support/measures.h"
#include "support/terrains.h"

namespace {

using Splitter = VRKPolyBasinSplitterOperator;

// Changes the mesh in place. A failed expectation here doesn't stop the caller, which still gets a
// number to compare.
double CutAndMeasure(VRKIPolyMesh& mesh, double level, int mode) {
  EXPECT_EQ(Splitter::CreateInstance(mesh, level)->Run(mode), S_OK);
  // A cut may leave nothing, which counts as volume 0 and skips the checks of the solid.
  if (mesh.GetNbTriangles() == 0) return 0;
  EXPECT_TRUE(VRKPolyMeshOpenOrCloseChecker::IsMeshClosed(mesh));
  EXPECT_EQ(VRKPolyMeshConsistentOrientationChecker::Check(mesh), 0);
  return support::EnclosedVolume(support::GetTriangles(mesh));
}

TEST(BasinSplitter, FillsABowlWithAnErrorThatFallsWithTheSquareOfTheSpacing) {
  std::map<int, double> errors;
  for (const int cells : {40, 80}) {
    const auto bowl = support::MakeMesh(support::Terrain(cells, cells, 20.0 / cells, [](double x, double y) {
      return (x - 10) * (x - 10) + (y - 10) * (y - 10);
    }));
    // A paraboloid filled to height h has the volume πR²h/2. Here R² = h = 50, so the shore has a
    // radius of about 7.07 and stays inside the 20 × 20 ground.
    const double exact = 3.141592653589793 * 50 * 50 / 2;
    errors[cells] = std::abs(CutAndMeasure(*bowl, 50, Splitter::kBelow) - exact);
    int nbOnLevel = 0, nbInCap = 0;  // the cap has no vertices but its outline
    for (const int v : bowl->GetVertexIterator())
      nbOnLevel += bowl->GetVertexPosition(v).z == 50 && !bowl->GetFacetNeighborsOfVertex(v).empty();
    for (const auto& [a, b, c] : support::GetTriangles(*bowl)) nbInCap += a.z == 50 && b.z == 50 && c.z == 50;
    // A polygon with n corners and no inner vertices splits into n - 2 triangles. The heights are
    // compared exactly, so cut vertices must lie at precisely 50.
    EXPECT_EQ(nbInCap, nbOnLevel - 2);
  }
  EXPECT_LT(errors[80], 10);
  // Halving the spacing from 0.5 to 0.25 should quarter a quadratic error.
  EXPECT_NEAR(errors[40] / errors[80], 4, 0.5);
}

TEST(BasinSplitter, ClosesEverySolidAtItsExactVolume) {
  support::Shape clockwise = support::PlateauTerrain(30, 1, 10, 1, 2);
  // Swapping two corners reverses the winding of every triangle, while the surface stays the same.
  for (auto& [a, b, c] : clockwise.triangles) std::swap(b, c);
  for (const support::Shape& shape :
       {support::RandomTerrain(25, 1, 10, 1), support::PlateauTerrain(30, 1, 10, 1, 2), clockwise,
        support::WithBlock(support::HillyTerrain(30, 1, 10, 3), 30, 10, 20, -9),
        support::Moved(support::Turned(support::HillyTerrain(30, 1, 10, 3), {0, 0, 1}, 0.3),
                       {5e5, 5e6, 0})}) {
    const auto terrain = support::MakeMesh(shape);
    for (const double level : {-20.0, -1.0, 0.0, 2.0, 3.3, 5.0, 20.0})
      for (const int mode : {Splitter::kBelow, Splitter::kAbove}) {
        // Taken afresh for each mode, because the mirroring below overwrites the heights.
        support::Triangles ground = support::GetTriangles(*terrain);
        if (mode == Splitter::kAbove)
          for (auto& triangle : ground)
            for (VRKMathPoint& p : triangle) p.z = 2 * level - p.z;
        // Mirroring at the level turns the volume above into one below: at level 2, a height of 5
        // becomes -1, still 3 away.
        const double exact = support::VolumeBelow(ground, level);
        const auto mesh = VRKPolyMeshCopier::Copy(*terrain);
        EXPECT_NEAR(CutAndMeasure(*mesh, level, mode), exact, 1e-9 * std::max(1.0, exact));
      }
  }
}

// The level line shrinks to almost nothing round a vertex, or touches itself there.
TEST(BasinSplitter, ClosesSolidsAtLevelsCloseToAVertex) {
  const auto terrain = support::MakeMesh(support::RandomTerrain(10, 1, 10, 5));
  const support::Triangles ground = support::GetTriangles(*terrain);
  for (const int v : terrain->GetVertexIterator())
    for (const double gap : {-1e-8, 1e-8, 1e-11, 1e-14}) {
      // Near a height of 10, doubles are about 1.8e-15 apart, so a gap of 1e-14 is only some six
      // steps.
      const double level = terrain->GetVertexPosition(v).z + gap;
      const auto mesh = VRKPolyMeshCopier::Copy(*terrain);
      ASSERT_NEAR(CutAndMeasure(*mesh, level, Splitter::kBelow), support::VolumeBelow(ground, level), 1e-9);
    }
}

// On ground in whole metres whole shores lie at the level, or a rounding step beside it.
TEST(BasinSplitter, CapsPlateausWithFewTriangles) {
  const auto terrain = support::MakeMesh(support::PlateauTerrain(100, 10, 60, 1, 2));
  for (const int mode : {Splitter::kBelow, Splitter::kAbove})
    for (const double whole : {0.0, 3.0, -7.0}) {
      std::vector<int> counts;
      // The step of 0.5 must stay first: halfway between whole heights it gives the reference
      // count for the others.
      for (const double step : {0.5, 0.0, 1e-15, -1e-15, 1e-13, -1e-13}) {
        SCOPED_TRACE(testing::Message() << "level " << whole << " + " << step);
        const double level = whole + step;
        const auto mesh = VRKPolyMeshCopier::Copy(*terrain);
        // The volume is dropped, but the helper's checks of the solid still apply.
        CutAndMeasure(*mesh, level, mode);
        int nbLevel = 0;  // in the cap, and in sheets under it
        for (const auto& [a, b, c] : support::GetTriangles(*mesh))
          nbLevel += a.z == level && b.z == level && c.z == level;
        counts.push_back(nbLevel);
      }
      // The reference is also compared with itself, which fails if it is 0.
      for (const int count : counts) EXPECT_LT(count, 2 * counts[0]);
    }
}

// A mark for missing data, in a vertex that no triangle uses or in a corner of the ground, moves no shore.
TEST(BasinSplitter, TakesNoMarkForGround) {
  support::Shape ground = support::RandomTerrain(20, 1, 10, 4);
  ground.points.push_back({5, 5, 1e20});
  for (const double mark : {5.0, 1e20, -1e20}) {
    ground.points[200].z = mark;
    const auto terrain = support::MakeMesh(ground);
    // Puts the huge marks on the far side of the level from the solid: 1e20 when filling below,
    // -1e20 when filling above.
    const int mode = mark < 0 ? Splitter::kAbove : Splitter::kBelow;
    ASSERT_EQ(Splitter::CreateInstance(*terrain, 5.5)->Run(mode), S_OK);
    // Vertex numbers start at 1, hence i + 1. The exact comparison catches even a tiny shift of an
    // original vertex towards the level.
    for (std::size_t i = 0; i < ground.points.size(); ++i)
      ASSERT_EQ(terrain->GetVertexPosition(static_cast<int>(i) + 1).z, ground.points[i].z);
  }
}

TEST(BasinSplitter, InsertsTheLineAlone) {
  const auto terrain = support::MakeMesh(support::RandomTerrain(20, 1, 10, 4));
  const double area = support::PlanArea(*terrain);
  // Corners on the level don't count as crossing: heights 5, 5, 7 are uncut, but 4, 5, 6 are cut.
  const auto isCut = [&](int t) {
    const auto [a, b, c] = terrain->GetTrianglePositions(t);
    return std::min({a.z, b.z, c.z}) < 5 && std::max({a.z, b.z, c.z}) > 5;
  };
  // Into some triangles first: their neighbours stay as they are, so the checks would refuse the second run.
  std::vector<int> part;
  for (int t = 200; t < 400; ++t) part.push_back(t);
  const auto half = VRKPolyMeshCopier::Copy(*terrain);
  const auto splitter = Splitter::CreateInstance(*half, 5);
  splitter->SetTriangles(part);
  ASSERT_EQ(splitter->Run(Splitter::kLineOnly), S_OK);
  // The terrain itself is still uncut here, so isCut tells which triangles the copy should have
  // replaced.
  for (const int t : part) EXPECT_EQ(half->IsValidTriangle(t), !isCut(t));

  ASSERT_EQ(Splitter::CreateInstance(*terrain, 5)->Run(Splitter::kLineOnly), S_OK);
  // A sheet in one piece without holes has the Euler number 1; a crack along the inserted line
  // would change it.
  EXPECT_EQ(support::EulerNumber(*terrain), 1);
  EXPECT_NEAR(support::PlanArea(*terrain), area, 1e-9);
  for (const int t : terrain->GetTriangleIterator()) ASSERT_FALSE(isCut(t));
}

TEST(BasinSplitter, RefusesBadMeshesAndTakesTheSmallest) {
  const auto badlyTurned = support::MakeMesh(support::Terrain(2, 2, 1, [](double x, double) { return x; }));
  const auto [a, b, c] = badlyTurned->GetTriangle(3);
  badlyTurned->SetTriangle(3, b, a, c);
  // Read after the triangle is turned, so that only Run could change it.
  const std::uint64_t stamp = badlyTurned->GetStamp();
  EXPECT_LT(Splitter::CreateInstance(*badlyTurned, 0.5)->Run(Splitter::kBelow), 0);
  const auto sound = support::MakeMesh(support::RandomTerrain(5, 1, 10, 5));
  const std::uint64_t soundStamp = sound->GetStamp();
  for (const double level : {std::nan(""), VRKMathInfinite, -VRKMathInfinite})
    EXPECT_LT(Splitter::CreateInstance(*sound, level)->Run(Splitter::kAbove), 0);
  EXPECT_EQ(sound->GetStamp(), soundStamp);
  EXPECT_EQ(badlyTurned->GetStamp(), stamp);

  const auto triangle = VRKIPolyMesh::New(std::vector<VRKMathPoint>{{0, 0, 0}, {1, 0, 1}, {0, 1, 1}},
                                          std::vector<std::array<int, 3>>{{1, 2, 3}});
  // The cut halves both edges at the low corner, leaving a plan area of 0.5 · 0.25 = 0.125. The
  // depth is 0.5 at that corner and 0 along the cut, so the solid is a pyramid of 0.125 · 0.5 / 3
  // ≈ 0.0208.
  EXPECT_NEAR(CutAndMeasure(*triangle, 0.5, Splitter::kBelow), 0.5 * 0.25 * 0.5 / 3, 1e-15);
  EXPECT_EQ(CutAndMeasure(*VRKIPolyMesh::New(), 0.5, Splitter::kBelow), 0);
}

}  // namespace
