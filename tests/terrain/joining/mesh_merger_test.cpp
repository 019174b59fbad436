#include <cmath>

#include "VRKPolyFlatAreaTilter.h"
#include "VRKPolyPolylineMeshInserterOperator.h"
#include "VRKPolyWatershedContributionsOperator.h"
#include "mesh/facet_geometry.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/checks.h"
#include "mesh_tools/triangle_tree.h"
#include "support/measures.h"
#include "support/terrains.h"
#include "terrain/joining/joined_pieces.h"
#include "terrain/segmented_terrain.h"

namespace {

using Outline = std::vector<VRKMathPoint2D>;

// The part of a convex outline inside another one (Sutherland and Hodgman 1974).
Outline Clip(Outline outline, const Outline& by) {
  for (std::size_t i = 0; i < by.size(); ++i) {
    const VRKMathPoint2D a = by[i];
    const VRKMathVector2D side = by[(i + 1) % by.size()] - a;
    Outline inside;
    for (std::size_t k = 0; k < outline.size(); ++k) {
      const VRKMathPoint2D p = outline[k], q = outline[(k + 1) % outline.size()];
      const double heightP = Cross(side, p - a), heightQ = Cross(side, q - a);
      if (heightP >= 0) inside.push_back(p);
      if ((heightP >= 0) != (heightQ >= 0)) inside.push_back(p + heightP / (heightP - heightQ) * (q - p));
    }
    outline = inside;
  }
  return outline;
}

double GetSmallestDistance(const VRKIPolyMesh& mesh) {  // between two vertices
  double smallest = VRKMathInfinite;
  for (const int v : mesh.GetVertexIterator())
    for (int w = 1; w < v; ++w)
      smallest = std::min(smallest, mesh.GetVertexPosition(v).DistanceTo(mesh.GetVertexPosition(w)));
  return smallest;
}

TEST(MeshMerger, CoversTheUnionOnce) {
  // Two turned pieces of one slope; the second also lies clockwise.
  const auto place = [](support::Shape shape, double angle, const VRKMathVector& move) {
    shape = support::Moved(support::Turned(std::move(shape), {0, 0, 1}, angle), move);
    for (VRKMathPoint& p : shape.points) p.z = 2 * (p.x - move.x) + 0.5 * (p.y - move.y);
    return shape;
  };
  for (const VRKMathVector& move : {VRKMathVector{}, VRKMathVector{612345.678, 4812345.678, 0}}) {
    const auto outlineOf = [](const support::Shape& shape, int cells) {
      Outline corners;
      for (const int v : {0, cells, (cells + 1) * (cells + 1) - 1, cells * (cells + 1)})
        corners.push_back({shape.points[v].x, shape.points[v].y});
      return corners;
    };
    const support::Shape one = place(support::Patch(40, 30, 40, 40), 0, move);
    const support::Shape other = place(support::Patch(30, 50, 30, 30), 0.7, move);
    const auto a = support::MakeMesh(one), b = support::MakeMesh(support::Inverted(other));
    VRKPolyPtr<VRKIPolyMesh> merged;
    ASSERT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance({a.get(), nullptr, b.get()})->Run(merged), S_OK);
    const Outline first = outlineOf(one, 40), second = outlineOf(other, 30);
    const double expected = support::OutlineArea(first) + support::OutlineArea(second) -
                            support::OutlineArea(Clip(first, second));
    EXPECT_NEAR(support::PlanArea(*merged), expected, 1e-9 * expected);
    EXPECT_EQ(VRKPolyMeshChecker::Run(*merged).nbNonManifoldBars, 0);
    EXPECT_EQ(VRKPolyMeshConsistentOrientationChecker::Check(*merged), 0);
    for (const int v : merged->GetVertexIterator()) {
      const VRKMathPoint p = merged->GetVertexPosition(v);
      ASSERT_NEAR(p.z, 2 * (p.x - move.x) + 0.5 * (p.y - move.y), 1e-8);
      ASSERT_FALSE(merged->GetFacetNeighborsOfVertex(v).empty());
    }
  }
  VRKPolyPtr<VRKIPolyMesh> merged;
  EXPECT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance({nullptr})->Run(merged), S_OK);
  EXPECT_EQ(merged->GetNbTriangles(), 0);
}

// Seen from above their foot and their top are one line. The seam crosses the block, or runs along a wall.
TEST(MeshMerger, KeepsVerticalWalls) {
  const support::Shape hills = support::HillyTerrain(30, 2, 10, 3);
  for (const double top : {25.0, -25.0})
    for (const double seam : {30.0, 20.0}) {
      const auto terrain = support::MakeMesh(
          support::Moved(support::WithBlock(hills, 30, 10, 20, top), {612345.678, 4812345.678, 0}));
      std::vector<int> parts[2];
      for (const int t : terrain->GetTriangleIterator()) {
        const auto [a, b, c] = terrain->GetTrianglePositions(t);
        parts[(a.x + b.x + c.x) / 3 > 612345.679 + seam].push_back(t);
      }
      VRKPolyMeshCopyOper copy;
      const auto left = copy.Run(*terrain, parts[0]), right = copy.Run(*terrain, parts[1]);
      VRKPolyPtr<VRKIPolyMesh> merged;
      ASSERT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance({left.get(), right.get()})->Run(merged), S_OK);
      EXPECT_EQ(merged->GetNbTriangles(), terrain->GetNbTriangles());
      EXPECT_EQ(support::EulerNumber(*merged), 1);
      const double volume = support::VolumeBelow(support::GetTriangles(*terrain), 50);
      EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 50), volume, 1e-9 * volume);
    }
}

// Then one vertex has ground, or roof, on several sides, or walls go past it.
TEST(MeshMerger, KeepsWallsThatMeetAtACorner) {
  for (const std::array<int, 4>& heights :
       {std::array{1, 0, 0, 1}, std::array{1, 2, 3, 1}, std::array{0, 3, 2, 1}, std::array{0, 2, 1, 3}}) {
    const auto terrain = support::MakeMesh(support::Moved(
        support::Turned(support::Blocks(2, 2, [&](int i, int j) { return heights[i + 2 * j]; }), {0, 0, 1},
                        0.3),
        {612345, 4812345, 0}));
    std::vector<int> parts[2];
    for (const int t : terrain->GetTriangleIterator()) parts[t % 2].push_back(t);
    VRKPolyMeshCopyOper copy;
    const auto one = copy.Run(*terrain, parts[0]), other = copy.Run(*terrain, parts[1]);
    for (const auto& pieces :
         {std::vector<const VRKIPolyMesh*>{one.get(), other.get()}, {one.get(), terrain.get()}}) {
      VRKPolyPtr<VRKIPolyMesh> merged;
      ASSERT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance(pieces)->Run(merged), S_OK);
      EXPECT_EQ(merged->GetNbTriangles(), terrain->GetNbTriangles());
      EXPECT_EQ(merged->GetNbVertices(), terrain->GetNbVertices());
      EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 3),
                  support::VolumeBelow(support::GetTriangles(*terrain), 3), 1e-6);
    }
  }
}

// Ground that lies in several pieces has no more weight beside a wall than the rest.
TEST(MeshMerger, KeepsASlantingHouseBesideWhichPiecesOverlap) {
  support::Shape shape = support::Blocks(3, 3, [](int i, int j) { return i == 1 && j == 1; });
  for (VRKMathPoint& p : shape.points) p.x += 0.9 * p.y;
  const auto terrain = support::MakeMesh(shape);
  const double volume = support::VolumeBelow(support::GetTriangles(*terrain), 1);
  for (int row = 0; row < 3; ++row) {
    std::vector<int> part;
    for (const int t : terrain->GetTriangleIterator())
      if (static_cast<int>(VRKFacetCentroid(terrain->GetTrianglePositions(t)).y) == row) part.push_back(t);
    const auto strip = VRKPolyMeshCopyOper().Run(*terrain, part);
    VRKPolyPtr<VRKIPolyMesh> merged;
    ASSERT_EQ(
        VRKPolyWatershedMeshMergerOpe::CreateInstance({terrain.get(), strip.get(), strip.get()})->Run(merged),
        S_OK);
    EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 1), volume, 1e-6) << row;
  }
}

// Where a piece was cut, its walls end in upright edges, which the other piece crosses. Water would stop
// between points that lie there twice.
TEST(MeshMerger, KeepsWallsThroughWhichOverlappingPiecesWereCut) {
  const auto level = [](double, double) { return 0; };
  for (const double top : {3.0, -3.0})
    for (const double turn : {0.0, 0.3, 0.9}) {
      const auto terrain = support::MakeMesh(support::Turned(
          support::WithBlock(support::Moved(support::Terrain(3, 3, 4, level), {-6, -6, 0}), 3, 1, 2, top),
          {0, 0, 1}, turn));
      const auto cut = [&](double x, bool isLeft) {
        const auto whole = VRKPolyMeshCopier::Copy(*terrain);
        std::vector<int> vertices, kept;
        EXPECT_EQ(VRKPolyPolylineMeshInserterOperator::CreateInstance(*whole, VRKGetDefaultTolerance())
                      ->Run({{x, -20}, {x, 20}}, vertices),
                  S_OK);
        for (const int t : whole->GetTriangleIterator())
          if (const auto [a, b, c] = whole->GetTrianglePositions(t); ((a.x + b.x + c.x) / 3 < x) == isLeft)
            kept.push_back(t);
        return VRKPolyMeshCopyOper().Run(*whole, kept);
      };
      const auto left = cut(0.9, true), right = cut(0.2, false);
      VRKPolyPtr<VRKIPolyMesh> merged;
      ASSERT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance({left.get(), right.get()})->Run(merged), S_OK);
      EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 3), 12 * 12 * 3 - 4 * 4 * top, 1e-4)
          << turn;
      EXPECT_GT(GetSmallestDistance(*merged), 1e-3) << turn;
    }
}

// Each tile of a raster counts its places from its own corner: 3 cells of 0.3 end at 0.8999999999999999, or
// farther off where a file tells the corner with a few digits. An upright step runs across the border. A
// vertex that no triangle uses is no point of the ground.
TEST(MeshMerger, JoinsTilesWhoseBorderPointsDifferInTheLastDigit) {
  support::Shape tile = support::Blocks(3, 2, [](int, int row) { return row; });
  for (VRKMathPoint& p : tile.points) p = {0.3 * p.x, 0.3 * p.y, p.z};
  tile.points.push_back({0.4, 0.2, -5});
  for (const double corner : {0.9, 0.90001}) {
    const auto west = support::MakeMesh(tile), east = support::MakeMesh(support::Moved(tile, {corner, 0, 0}));
    VRKPolyPtr<VRKIPolyMesh> merged;
    ASSERT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance({west.get(), east.get()})->Run(merged), S_OK);
    EXPECT_EQ(merged->GetNbVertices(), 4 * (4 + 3));
    EXPECT_EQ(merged->GetNbTriangles(), 2 * 3 * (4 + 2));
    EXPECT_EQ(support::EulerNumber(*merged), 1);
  }
}

// As tiles with few digits and tiles levelled apart have them, or pavements beside their road.
TEST(MeshMerger, TellsRoundedPointsFromSurfacesAHairApart) {
  constexpr double kInDegrees = 1e-5;  // a metre
  const struct {
    double apart;  // on the plan, in sides
    double raise;
    double metre;
    bool areOne;
  } cases[]{
      {5e-4, 0, 1, true}, {5e-4, 0.03, 1, false}, {1e-6, 0.03, 1, true}, {5e-4, 0.03, kInDegrees, true}};
  for (const auto& [apart, raise, metre, areOne] : cases) {
    const auto makeTile = [&](double x, double height) {
      support::Shape tile = support::Patch(3, 2, 3, 2);
      for (VRKMathPoint& p : tile.points) p = {metre * (p.x + x), metre * p.y, 0.1 * (p.x + x) + height};
      return support::MakeMesh(tile);
    };
    const auto west = makeTile(0, 0), east = makeTile(3 + apart, raise);
    VRKPolyPtr<VRKIPolyMesh> merged;
    ASSERT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance({west.get(), east.get()})->Run(merged), S_OK);
    EXPECT_EQ(merged->GetNbVertices(), areOne ? 7 * 3 : 8 * 3) << apart << ' ' << raise << ' ' << metre;
  }
}

// Else the next one over its corner would take a corner of it down.
TEST(MeshMerger, KeepsRaisedSlabsAHairFromTheirNeighbours) {
  constexpr double kSide = 3.54, kHair = 5e-4, kStep = 0.15;
  const struct {
    int column, row;
    bool isRaised;
  } slabs[]{{0, 2, false}, {0, 0, false}, {2, 2, false}, {1, 1, false}, {1, 0, true},
            {0, 1, true},  {1, 2, false}, {2, 1, false}, {2, 0, false}};
  std::vector<VRKPolyPtr<VRKIPolyMesh>> pieces;
  std::vector<const VRKIPolyMesh*> pointers;
  for (const auto& [column, row, isRaised] : slabs) {
    pieces.push_back(support::MakeMesh(
        support::Moved(support::Patch(kSide, kSide, 1, 1),
                       {564 + column * (kSide + kHair), 322 + row * (kSide + kHair), isRaised * kStep})));
    pointers.push_back(pieces.back().get());
  }
  VRKPolyPtr<VRKIPolyMesh> merged;
  ASSERT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance(pointers)->Run(merged), S_OK);
  EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), kStep), 7 * kSide * kSide * kStep, 0.02);
}

// A vertex halfway up the strip's side is as near to the corner of the level slab as to that of the raised
// one. Moved to the former, the side would touch the latter: on a national grid few digits are left between
// them.
TEST(MeshMerger, KeepsAStripOffARaisedSlabBesideALevelOne) {
  constexpr double kHair = 1e-4, kStep = 0.12;
  const auto makeSlab = [](double x, double y, double z, int rows) {
    return support::MakeMesh(
        support::Moved(support::Patch(1, rows, 1, rows), {3456789.125 + x, 5678901.25 + y, z}));
  };
  const auto strip = makeSlab(-kHair, -kHair / 2, 0, 2), level = makeSlab(1, 1, 0, 1),
             raised = makeSlab(1, -kHair, kStep, 1);
  VRKPolyPtr<VRKIPolyMesh> merged;
  ASSERT_EQ(
      VRKPolyWatershedMeshMergerOpe::CreateInstance({level.get(), raised.get(), strip.get()})->Run(merged),
      S_OK);
  EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), kStep), 3 * kStep, 1e-3);
}

// Their heights are whole decimetres, but were not rounded to them.
TEST(MeshMerger, KeepsARaisedSlabOfRoundHeight) {
  const support::Shape slab = support::Patch(20, 20, 1, 1);
  const auto merged =
      Join({support::MakeMesh(slab), support::MakeMesh(support::Moved(slab, {20.002, 0, 0.1}))});
  EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 0.1), 20 * 20 * 0.1, 1e-2);
}

// The long slab may not go through the corner of the level one: its side would touch the raised one.
TEST(MeshMerger, KeepsALongSlabOffARaisedOneBesideALevelOne) {
  constexpr double kHair = 1e-3, kStep = 0.12;
  const auto makeSlab = [](double x, double y, double z, double length) {
    return support::MakeMesh(support::Moved(support::Patch(length, 3, 1, 1), {x, y, z}));
  };
  const auto merged =
      Join({makeSlab(0, 0, 0, 12), makeSlab(0, 3 + kHair, 0, 4), makeSlab(4 + kHair, 3 + kHair, kStep, 4),
            makeSlab(8 + 2 * kHair, 3 + kHair, 0, 4)});
  EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), kStep), 20 * 3 * kStep, 1e-2);
}

// As when two tiles were written to one file.
TEST(MeshMerger, ClosesSeamsWithinAPiece) {
  const support::Shape tile = support::Patch(3, 2, 3, 2);
  const auto piece = support::MakeMesh(support::Joined(tile, support::Moved(tile, {3.0001, 0, 0})));
  VRKPolyPtr<VRKIPolyMesh> merged;
  ASSERT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance({piece.get()})->Run(merged), S_OK);
  EXPECT_EQ(merged->GetNbVertices(), 7 * 3);
}

// Each with other last digits on the common line, in any order.
TEST(MeshMerger, JoinsAWallToTheGroundBelowAndAbove) {
  const auto lower = support::MakeMesh(support::Patch(4, 4, 4, 4)),
             upper = support::MakeMesh(support::Moved(support::Patch(4, 4, 4, 4), {0, 4.0004, 3}));
  support::Shape upright = support::Patch(4, 3, 4, 1);
  for (VRKMathPoint& p : upright.points) p = {p.x, 4.0002, p.y};
  const auto wall = support::MakeMesh(upright);
  for (const auto& pieces : {std::vector<const VRKIPolyMesh*>{lower.get(), upper.get(), wall.get()},
                             {wall.get(), upper.get(), lower.get()}}) {
    VRKPolyPtr<VRKIPolyMesh> merged;
    ASSERT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance(pieces)->Run(merged), S_OK);
    EXPECT_EQ(merged->GetNbTriangles(), 32 + 8 + 32);
    EXPECT_EQ(merged->GetNbVertices(), 2 * 25);
    EXPECT_EQ(support::EulerNumber(*merged), 1);
  }
}

// The second course is the only one that touches the first and the third.
TEST(MeshMerger, JoinsTheCoursesOfAWall) {
  const auto lower = support::MakeMesh(support::Patch(4, 4, 4, 4)),
             upper = support::MakeMesh(support::Moved(support::Patch(4, 4, 4, 4), {0, 4.0004, 12}));
  std::vector<const VRKIPolyMesh*> pieces{lower.get(), upper.get()};
  std::vector<VRKPolyPtr<VRKIPolyMesh>> courses;
  for (const int course : {0, 2, 3, 1}) {
    support::Shape upright = support::Patch(4, 3, 4, 1);
    for (VRKMathPoint& p : upright.points) p = {p.x, 4.0001 + 1e-4 * (course % 3), p.y + 3 * course};
    pieces.push_back(courses.emplace_back(support::MakeMesh(upright)).get());
  }
  VRKPolyPtr<VRKIPolyMesh> merged;
  ASSERT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance(pieces)->Run(merged), S_OK);
  EXPECT_EQ(merged->GetNbVertices(), 2 * 25);  // the wall goes from foot to top
  EXPECT_EQ(support::EulerNumber(*merged), 1);
}

// All have other points on the common line, and files that differ in the last digits, also in height.
TEST(MeshMerger, JoinsGroundsThroughAWallWithPointsOfItsOwn) {
  for (const int upper : {1, 3, 4})
    for (const int lower : {1, 2, 3})
      for (const int ofWall : {1, 2, 5}) {
        support::Shape wall = support::Patch(24, 5, ofWall, 1);  // 2 m of it in the ground
        for (VRKMathPoint& p : wall.points) p = {0.0002, p.x, p.y - 2};
        const auto merged =
            Join({support::MakeMesh(support::Moved(support::Patch(10, 24, 1, upper), {-10, 0, 3})),
                  support::MakeMesh(support::Moved(support::Patch(10, 12, 1, lower), {0.0004, 0, 0})),
                  support::MakeMesh(support::Moved(support::Patch(10, 12, 1, 1), {0.0004, 12, 0.0005})),
                  support::MakeMesh(wall)});
        EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 3), 240 * 3, 0.1)
            << upper << lower << ofWall;
        EXPECT_EQ(support::EulerNumber(*merged), 1) << upper << lower << ofWall;
      }
}

// Joining leaves chance sides of a hair, which say nothing of how exact the pieces are. Whole millimetres do.
TEST(MeshMerger, JoinsMoreToWhatWasJoinedBefore) {
  const support::Shape tile = support::Patch(10, 10, 2, 2);
  const auto west = support::MakeMesh(support::Moved(tile, {0.0007, 0.0004, 0}));
  const int corner = west->GetTriangle(1)[0], beside = west->SplitBar(corner, west->GetTriangle(1)[1]);
  west->SetVertexPosition(beside, west->GetVertexPosition(corner) + VRKMathVector{1e-5, 0, 0});
  const auto merged = Join({west, support::MakeMesh(support::Moved(tile, {10, 0, 0}))});
  EXPECT_EQ(merged->GetNbVertices(), 5 * 3 + 1);  // the chance side lies far from the seam, and stays
  EXPECT_EQ(support::EulerNumber(*merged), 1);
}

// Where both were cut along the same edges, their points differ in the last digits: that makes neither walls
// nor folds.
TEST(MeshMerger, LaysWhatDrainsToALineOverItsBasins) {
  const support::Shape line{{{4.3, 4.2, 0}, {5.4, 4.3, 0}, {4.7, 5.4, 0}, {4.3, 4.2, 0}}, {}};
  for (const VRKMathVector& move : {VRKMathVector{}, VRKMathVector{400000, 5000000, 0}})
    for (const int seed : {58, 430, 504}) {
      const SegmentedTerrain land(support::Moved(support::HillyTerrain(10, 1, 5, seed), move));
      VRKPolyPtr<VRKIPolyMesh> area;
      ASSERT_EQ(VRKPolyWatershedContributionsOperator::CreateInstanceForPolyline(*land.terrain,
                                                                                 VRKGetDefaultTolerance())
                    ->Run(support::Moved(line, move).points, area),
                S_OK);
      const auto merged = Join({area, land.mesh});
      EXPECT_EQ(VRKPolyMeshChecker::Run(*merged).nbNonManifoldBars, 0) << seed << move;
      EXPECT_EQ(support::EulerNumber(*merged), 1) << seed << move;
      EXPECT_NEAR(support::PlanArea(*merged), 100, 1e-6) << seed << move;
    }
}

// As in a plan in whole decimetres, whose long sides say nothing of such details.
TEST(MeshMerger, KeepsLowKerbsBetweenLongSides) {
  constexpr double kHeight = 0.12, kLength = 100;
  for (const double width : {0.3, kLength}) {
    std::vector<support::Shape> parts;
    for (const auto& [x, breadth, z] :
         {std::array{-kLength, kLength, 0.}, {0, width, kHeight}, {width, kLength, 0}})
      parts.push_back(support::Moved(support::Patch(breadth, kLength, 1, 1), {x, 0, z}));
    for (const double x : {0., width}) {
      support::Shape wall = support::Patch(kLength, kHeight, 1, 1);
      for (VRKMathPoint& p : wall.points) p = {x, p.x, p.y};
      parts.push_back(wall);
    }
    Pieces pieces;
    support::Shape whole;
    for (const support::Shape& part : parts) {
      pieces.push_back(support::MakeMesh(part));
      whole = support::Joined(whole, part);
    }
    for (const auto& merged : {Join(pieces), Join({support::MakeMesh(support::Welded(whole))})}) {
      EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), kHeight),
                  2 * kLength * kLength * kHeight, 1e-6)
          << width;
      EXPECT_EQ(merged->GetNbVertices(), 4 + 2 * 4) << width;
    }
  }
}

// A point of the road lies on both sides of its narrow triangle, near their common corner.
TEST(MeshMerger, SetsANarrowKerbBesidePointsNearItsCorners) {
  for (const double x : {0.05, 9.95}) {
    support::Shape road;
    road.points = {{0, 0, 0}, {x, 0, 0}, {10, 0, 0}, {10, -4, 0}, {0, -4, 0}};
    road.triangles = {{1, 5, 2}, {2, 5, 4}, {2, 4, 3}};
    support::Shape wall = support::Patch(10, 0.12, 1, 1);
    for (VRKMathPoint& p : wall.points) p = {p.x, 0, p.y};
    const auto merged = Join({support::MakeMesh(support::Moved(support::Patch(10, 0.2, 1, 1), {0, 0, 0.12})),
                              support::MakeMesh(road), support::MakeMesh(wall)});
    EXPECT_EQ(support::EulerNumber(*merged), 1) << x;
    EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 0.12), 40 * 0.12, 1e-3) << x;
  }
}

// There nothing lies beyond it yet: the next tile comes later.
TEST(MeshMerger, KeepsAWallAtTheBorder) {
  const auto terrain = support::MakeMesh(support::Turned(
      support::Blocks(3, 2, [](int column, int row) { return column == 1 && row == 0; }), {0, 0, 1}, 0.3));
  std::vector<int> parts[2];
  for (const int t : terrain->GetTriangleIterator()) {
    const VRKMathPoint middle = VRKFacetCentroid(terrain->GetTrianglePositions(t));
    parts[middle.y * std::cos(0.3) - middle.x * std::sin(0.3) > 1 + 1e-9].push_back(t);
  }
  VRKPolyMeshCopyOper copy;
  const auto south = Join({copy.Run(*terrain, parts[0])});
  EXPECT_EQ(south->GetNbTriangles(), static_cast<int>(parts[0].size()));
  const auto merged = Join({south, copy.Run(*terrain, parts[1])});
  EXPECT_EQ(merged->GetNbTriangles(), terrain->GetNbTriangles());
  EXPECT_EQ(support::EulerNumber(*merged), 1);
}

// The long side of the coarse ground ends at the wall and passes a point of the fine one, which overlaps it.
TEST(MeshMerger, AddsNoPointsWhereOverlappingPiecesMeetAWall) {
  support::Shape wall = support::Patch(4, 3, 1, 1);
  for (VRKMathPoint& p : wall.points) p = {p.x, 0, p.y};
  const auto merged = Join({support::MakeMesh(support::Patch(4, 2, 2, 2)),
                            support::MakeMesh(support::Patch(4, 2, 1, 1)), support::MakeMesh(wall),
                            support::MakeMesh(support::Moved(support::Patch(4, 4, 1, 1), {0, -4, 3}))});
  EXPECT_EQ(merged->GetNbVertices(), 9 + 5);
  EXPECT_EQ(support::EulerNumber(*merged), 1);
}

// Triangles without width fill what lies between a straight side and the points along it, some of which are
// higher and some lower.
TEST(MeshMerger, ClosesASeamWhoseSidesCross) {
  support::Shape shape;
  shape.points = {{0, 0, 0},   {10, 0, 0},   {10, 10, 0}, {0, 10, 0},
                  {0, -10, 0}, {10, -10, 0}, {3, 0, 1},   {6, 0, -1}};
  shape.triangles = {{1, 2, 3}, {1, 3, 4}, {5, 7, 1}, {5, 8, 7}, {5, 2, 8}, {5, 6, 2}, {1, 7, 8}, {1, 8, 2}};
  for (const double turn : {0.0, 0.4}) {
    const auto merged = Join(
        {support::MakeMesh(support::Moved(support::Turned(shape, {0, 0, 1}, turn), {456789, 5412345, 0}))});
    EXPECT_EQ(support::EulerNumber(*merged), 1) << turn;
    EXPECT_NEAR(support::PlanArea(*merged), 200, 1e-4) << turn;
  }
}

// Points along a straight border, rounded to centimetres, have triangles without width between them. Their
// longest sides run far above or below the ground.
TEST(MeshMerger, TakesNoStraightBorderForAWall) {
  const auto survey = [](int side) {  // of a line from the southwest; both have the same points on it
    support::Shape ground = support::RandomTerrain(8, 1, 3, 1);
    for (VRKMathPoint& p : ground.points) {
      const auto round = [](double v) { return std::round(100 * v) / 100; };
      const double across = side * p.y;
      p = {round(350000 + 4.53 * p.x + across), round(4250000 + 1.6 * p.x + 4.53 * across), p.z};
    }
    for (int v = 3; v < 9; ++v) ground.triangles.push_back({2, v + 1, v});
    return support::MakeMesh(side > 0 ? ground : support::Inverted(ground));
  };
  const auto left = survey(1), right = survey(-1);
  const auto getPart = [&](double west, double east) {
    std::vector<int> part;
    for (const int t : left->GetTriangleIterator())
      if (const double x = VRKFacetCentroid(left->GetTrianglePositions(t)).x - 350000; west < x && x < east)
        part.push_back(t);
    return VRKPolyMeshCopyOper().Run(*left, part);
  };
  const auto getVolume = [](const VRKIPolyMesh& mesh) {
    return support::VolumeBelow(support::GetTriangles(mesh), 3);
  };
  const auto west = getPart(-100, 20), east = getPart(5, 100);
  VRKPolyPtr<VRKIPolyMesh> merged;
  ASSERT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance({west.get(), east.get()})->Run(merged), S_OK);
  EXPECT_NEAR(getVolume(*merged), getVolume(*left), 1e-3);
  ASSERT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance({left.get(), right.get()})->Run(merged), S_OK);
  EXPECT_NEAR(getVolume(*merged), getVolume(*left) + getVolume(*right), 1e-3);
}

// Programs that know no upright faces let them lean by the last digit of the file, here millimetres.
support::Shape MakeTerrace(double leans, double height, double turn) {
  constexpr int kFace = 5;  // column
  support::Shape terrace = support::Patch(11, 4, 11, 4);
  for (VRKMathPoint& p : terrace.points)
    if (p.x > kFace) p = {p.x - 1 + leans, p.y, height};
  return Surveyed(terrace, turn);
}

// Whole, or cut into pieces that have the same points.
TEST(MeshMerger, LeavesWhatFitsAsItIs) {
  for (const double leans : {0.001, 0.002, 0.01})
    for (const double height : {0.12, 3.0}) {
      const auto terrace = support::MakeMesh(MakeTerrace(leans, height, 0));
      const double volume = support::VolumeBelow(support::GetTriangles(*terrace), height);
      for (const int nbPieces : {1, 2, 5}) {
        std::vector<std::vector<int>> parts(nbPieces);
        for (const int t : terrace->GetTriangleIterator()) parts[t * 7 % 11 % nbPieces].push_back(t);
        Pieces pieces;
        for (const std::vector<int>& part : parts)
          pieces.push_back(VRKPolyMeshCopyOper().Run(*terrace, part));
        const auto merged = Join(pieces);
        EXPECT_EQ(merged->GetNbVertices(), terrace->GetNbVertices()) << leans << ' ' << height;
        EXPECT_EQ(merged->GetNbTriangles(), terrace->GetNbTriangles()) << leans << ' ' << height;
        EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), height), volume, 1e-6);
      }
    }
}

// What leans outwards lies over the ground at its foot: there it can't stay as it is, and stands upright.
TEST(MeshMerger, SetsUprightWhatLeansOutwards) {
  for (const double turn : {0.0, 0.4}) {
    const auto merged = Join({support::MakeMesh(MakeTerrace(-0.001, 3, turn))});
    EXPECT_EQ(support::EulerNumber(*merged), 1) << turn;
    EXPECT_NEAR(support::PlanArea(*merged), 40, 0.02) << turn;
    EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 3), 20 * 3, 0.03) << turn;
  }
}

// Rounding lays the points of a wall beside its line when that does not run along an axis.
TEST(MeshMerger, KnowsAWallWhosePointsWereRounded) {
  for (const auto& [inFoot, inTop] : {std::array{1, 2}, {2, 1}, {3, 4}, {5, 5}}) {
    support::Shape wall;
    for (int i = 0; i <= inFoot; ++i) wall.points.push_back({30.0 * i / inFoot, 0, 0});
    for (int i = 0; i <= inTop; ++i) wall.points.push_back({30.0 * i / inTop, 0, 3});
    for (int i = 1, k = inFoot + 2; i <= inFoot || k < inFoot + inTop + 2;)
      if (k == inFoot + inTop + 2 || (i <= inFoot && i * inTop <= (k - inFoot - 1) * inFoot)) {
        wall.triangles.push_back({i, i + 1, k});
        ++i;
      } else {
        wall.triangles.push_back({i, k + 1, k});
        ++k;
      }
    const support::Shape ground = support::Patch(30, 10, 1, 1);
    for (const double turn : {0.1, 0.4, 0.7, 1.1, 1.4}) {
      const auto make = [&](const support::Shape& shape) { return support::MakeMesh(Surveyed(shape, turn)); };
      const auto merged = Join(
          {make(support::Moved(ground, {0, -10, 0})), make(support::Moved(ground, {0, 0, 3})), make(wall)});
      EXPECT_EQ(support::EulerNumber(*merged), 1) << inFoot << ' ' << inTop << ' ' << turn;
      EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 3), 300 * 3, 1)
          << inFoot << ' ' << inTop << ' ' << turn;
    }
  }
}

// A road whose border has a point between those of the ground. Both files of the ground hold the triangles at
// their cut; or a manhole cover elsewhere is finer than the last digit of all files would allow.
TEST(MeshMerger, ClosesTheBorderBesideARoad) {
  const support::Shape ground = support::Patch(30, 10, 3, 1), cover = support::Patch(0.1, 0.1, 1, 1);
  support::Shape road = support::Patch(30, 8, 1, 1);
  road.points = {{0, 10, 0}, {10, 10, 0}, {14, 10, 0}, {20, 10, 0}, {30, 10, 0}, {0, 18, 0}, {30, 18, 0}};
  road.triangles = {{1, 2, 6}, {2, 3, 6}, {3, 7, 6}, {3, 4, 7}, {4, 5, 7}};
  const auto inCentimetres = [](support::Shape shape) {
    for (VRKMathPoint& p : shape.points) p = {std::round(100 * p.x) / 100, std::round(100 * p.y) / 100, p.z};
    return shape;
  };
  for (const double turn : {0.3, 0.7, 1.2, 2.5}) {
    const auto whole = support::MakeMesh(Surveyed(ground, turn)),
               ofRoad = support::MakeMesh(Surveyed(road, turn));
    const auto west = VRKPolyMeshCopyOper().Run(*whole, std::vector{1, 2, 3, 4}),
               east = VRKPolyMeshCopyOper().Run(*whole, std::vector{3, 4, 5, 6});
    EXPECT_EQ(support::EulerNumber(*Join({west, east, ofRoad})), 1) << turn;
    Pieces coarse;
    for (const support::Shape& shape : {ground, road, support::Moved(cover, {40, 0, 0})})
      coarse.push_back(support::MakeMesh(inCentimetres(support::Turned(shape, {0, 0, 1}, turn))));
    EXPECT_EQ(support::EulerNumber(*Join(coarse)), 2) << turn;
  }
}

// It takes the place of the ground inside its outline, whose points then lie off its sides by a digit.
TEST(MeshMerger, FillsTheGroundCutOutForAPad) {
  constexpr int kPerSide = 4;
  const auto write = [](double v) { return std::round(100 * v) / 100; };
  for (const int turn : {1, 2, 3, 267}) {
    const auto getHeight = [&](double x, double y) {
      return write(0.5 * std::sin(x + turn) + 0.5 * std::sin(0.8 * y));
    };
    const auto ground = support::MakeMesh(support::Terrain(14, 14, 1, getHeight));
    support::Shape pad{{{7, 7, 3}}, {}};
    std::vector<VRKMathPoint2D> outline;
    const double c = std::cos(0.1 * turn), s = std::sin(0.1 * turn);
    for (int i = 0; i < 4 * kPerSide; ++i) {
      const double t = 2.0 * (i % kPerSide) / kPerSide - 1, u = std::array{t, 1.0, -t, -1.0}[i / kPerSide],
                   v = std::array{-1.0, t, 1.0, -t}[i / kPerSide];
      const double x = write(7 + 4 * (c * u - s * v)), y = write(7 + 4 * (s * u + c * v));
      outline.push_back({x, y});
      pad.points.push_back({x, y, getHeight(x, y)});
      pad.points.push_back({write(7 + 0.7 * (x - 7)), write(7 + 0.7 * (y - 7)), 3});
      const int own = 2 * i + 2, next = (i + 1) % (4 * kPerSide) * 2 + 2;
      pad.triangles.insert(pad.triangles.end(),
                           {{own, next, next + 1}, {own, next + 1, own + 1}, {own + 1, next + 1, 1}});
    }
    outline.push_back(outline[0]);
    std::vector<int> vertices;
    const auto inserter = VRKPolyPolylineMeshInserterOperator::CreateInstance(
        *ground, VRKPolyFlatAreaTilter::SuggestTolerance(*ground));
    ASSERT_EQ(inserter->Run(outline, vertices), S_OK);
    for (int t = ground->GetMaxTriangleIndex(); t > 0; --t) {
      if (!ground->IsValidTriangle(t)) continue;
      const VRKMathPoint middle = VRKFacetCentroid(ground->GetTrianglePositions(t));
      bool isInside = true;
      for (std::size_t i = 1; i < outline.size(); ++i)
        isInside &=
            Cross(outline[i] - outline[i - 1], VRKMathPoint2D{middle.x, middle.y} - outline[i - 1]) > 0;
      if (isInside) ground->RemoveTriangle(t);
    }
    EXPECT_EQ(support::EulerNumber(*Join({ground, support::MakeMesh(pad)})), 1) << turn;
  }
}

double GetUprightArea(const VRKIPolyMesh& mesh) {
  double area = 0;
  for (const int t : mesh.GetTriangleIterator()) {
    const VRKMathVector normal = VRKFacetDoubledArea(mesh.GetTrianglePositions(t));
    if (std::hypot(normal.x, normal.y) > 10 * std::abs(normal.z)) area += normal.Norm() / 2;
  }
  return area;
}

// Each has points of its own along the wall, and some in common.
TEST(MeshMerger, KeepsOneWallWhereSheetsOverlap) {
  const auto makeQuay = [](double from, double to, int cells) {
    support::Shape quay = support::Patch(to - from, 3, cells, 3);
    for (VRKMathPoint& p : quay.points)
      p = {p.x + from, p.y < 1 ? -10. : p.y < 2.5 ? 0. : 10., p.y < 1.5 ? 0. : 3.};
    return quay;
  };
  for (const int cells : {3, 10, 14})
    for (const double turn : {0.3, 0.7, 1.2, 2.5}) {
      const auto merged = Join({support::MakeMesh(Surveyed(makeQuay(0, 50, 10), turn)),
                                support::MakeMesh(Surveyed(makeQuay(40, 100, cells), turn))});
      EXPECT_NEAR(GetUprightArea(*merged), 100 * 3, 0.1) << cells << ' ' << turn;
      EXPECT_EQ(support::EulerNumber(*merged), 1) << cells << ' ' << turn;
    }
}

// As modellers and transforms leave them.
TEST(MeshMerger, KeepsWallsWhoseTopsStandAHairBesideTheirFeet) {
  const support::Shape town = support::Scaled(
      support::Blocks(5, 5, [](int column, int row) { return column % 2 == 1 && row % 2 == 1; }), 6);
  for (const double hair : {1e-12, 1e-10, 1e-9})
    for (const double turn : {0.0, 0.4}) {
      const auto merged =
          Join({support::MakeMesh(support::WithNoise(support::Turned(town, {0, 0, 1}, turn), hair, 1))});
      EXPECT_NEAR(GetUprightArea(*merged), 4 * 4 * 36, 1e-3) << hair << ' ' << turn;
      EXPECT_EQ(support::EulerNumber(*merged), 1) << hair << ' ' << turn;
    }
}

// All triangles written both ways round, as modellers without sides write them.
TEST(MeshMerger, TakesOneSideOfFacesThatRunBothWaysRound) {
  const auto make = [](support::Shape shape) {
    shape = support::Welded(support::Joined(shape, support::Inverted(shape)));
    return support::MakeMesh(support::Renumbered(shape, 1));
  };
  support::Shape terrace = support::Patch(30, 10, 3, 2);
  for (VRKMathPoint& p : terrace.points) p = {p.x, p.y == 0 ? 0. : p.y == 5 ? 0. : 10., p.y > 0 ? 2. : 0.};
  const auto merged = Join({make(support::Moved(support::Patch(30, 10, 6, 1), {0, -10, 0})), make(terrace)});
  EXPECT_EQ(support::EulerNumber(*merged), 1);
  EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 2), 300 * 2, 1e-6);
}

// Heights in decimetres say nothing of a kerb elsewhere that is not much higher.
TEST(MeshMerger, KeepsAKerbBesideCoarseGroundFarAway) {
  support::Shape region = support::Patch(300, 300, 12, 12);
  for (VRKMathPoint& p : region.points) p = {p.x, p.y + 500, std::round(10 * std::sin(p.x + p.y)) / 10};
  support::Shape road = support::Patch(100, 6, 20, 1), pavement = support::Patch(100, 2, 20, 1);
  for (VRKMathPoint& p : road.points) p.z = std::round(13 * p.x) / 1000;
  for (VRKMathPoint& p : pavement.points) p = {p.x, p.y + 6.001, std::round(13 * p.x) / 1000 + 0.12};
  const auto merged = Join({support::MakeMesh(region), support::MakeMesh(road), support::MakeMesh(pavement)});
  const VRKPolyTriangleTree tree(*merged);
  EXPECT_NEAR(tree.GetVerticalHits(50, 6.01)[0].point.z - tree.GetVerticalHits(50, 5.9)[0].point.z, 0.12,
              1e-3);
}

TEST(MeshMerger, JoinsTilesOfAnySize) {
  const support::Shape tile = support::Patch(3, 2, 3, 2);
  for (const double size : {1e-100, 1e-16, 1e-6, 1e12, 1e60}) {
    const auto merged = Join({support::MakeMesh(support::Scaled(tile, size)),
                              support::MakeMesh(support::Scaled(support::Moved(tile, {3, 0, 0}), size))});
    EXPECT_EQ(merged->GetNbVertices(), 7 * 3) << size;
  }
}

TEST(MeshMerger, KeepsGroundWithAStrayCornerOrRefusesIt) {
  support::Shape ground = support::Moved(support::Patch(3, 3, 60, 60), {456000, 5412000, 0});
  const int count = static_cast<int>(ground.triangles.size());
  ground.triangles.push_back({1, 2, static_cast<int>(ground.points.size()) + 1});
  for (const double stray : {0.0, 1e10, 1e300}) {
    support::Shape strayed = ground;
    strayed.points.push_back({stray, stray, 0});
    const auto mesh = support::MakeMesh(strayed);
    VRKPolyPtr<VRKIPolyMesh> merged;
    const HRESULT status = VRKPolyWatershedMeshMergerOpe::CreateInstance({mesh.get()})->Run(merged);
    EXPECT_EQ(status, stray < 1e300 ? S_OK : E_FAIL) << stray;
    if (status == S_OK) {
      EXPECT_GE(merged->GetNbTriangles(), count) << stray;
    }
  }
}

}  // namespace
