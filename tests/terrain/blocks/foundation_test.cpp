/*
 * Runs the basic terrain operators on small made-up meshes whose right answers follow from
 * geometry: rings and wedges, slopes, kinds of critical vertices, ridge and valley edges, the
 * lifting of level ground, and the checks and solver beneath them. Most tests build a shape, make
 * a mesh of it, run an operator and then ask it element by element; vertices and triangles are
 * numbered from 1, while the shape's own arrays start at 0. The tilter works on the mesh itself,
 * so its tests compare with the shape kept aside or build the mesh afresh. HasFlatTriangle judges
 * its work with the slope operator, under the tolerance that the tilter was given.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "VRKPolyCriticalMorseIndexOperator.h"
#include "VRKPolyFlatAreaTilter.h"
#include "VRKPolyRidgeValleyOperator.h"
#include "VRKPolyRingOperator.h"
#include "VRKPolyTerrainChecker.h"
#include "blocks/dependencies.h"
#include "blocks/flat_triangle.h"
#include "blocks/laplacian_solver.h"
#include "blocks/sliver_repair.h"
#include "mesh_tools/checks.h"
#include "support/terrains.h"
#include "system/output.h"

namespace {

using support::MakeMesh;
using Kind = VRKPolyCriticalMorseIndexOperator;

// Sum over the vertices of 1 − the number of lower wedges, a peak counting 1: the Euler characteristic.
int SumOfIndices(const VRKIPolyMesh& mesh) {
  const auto rings = VRKPolyRingOperator::CreateInstance(mesh);
  rings->Run();
  int sum = 0;
  for (const int v : mesh.GetVertexIterator()) {
    const auto ring = rings->GetDecomposedOneRing(v);
    const int nbLower = static_cast<int>(rings->GetWedges(v, ring, 1).parts.size());
    // A vertex adds 1 minus the Euler characteristic of the part of its ring that lies lower. A
    // pit adds 1 − 0 = 1, a slope 1 − 1 = 0, a pass with two lower wedges −1. Around an inner peak
    // the lower part is a closed circle, of characteristic 0, so it adds 1 and must not be counted
    // as one wedge. On the border the lower fan stays open, and the ordinary rule holds.
    const bool isPeak = rings->GetWedges(v, ring, 0).parts.empty() && !mesh.IsBoundaryVertex(v);
    sum += isPeak ? 1 : 1 - nbLower;
  }
  return sum;
}

TEST(RingOperator, WedgesAddUpToTheEulerCharacteristic) {
  for (std::uint32_t seed = 1; seed <= 6; ++seed) {
    // A terrain without holes is a disc, whose vertices − edges + triangles is 1 whatever its
    // heights are.
    EXPECT_EQ(SumOfIndices(*MakeMesh(support::RandomTerrain(18, 10, 5, seed))), 1);
    EXPECT_EQ(SumOfIndices(*MakeMesh(support::PlateauTerrain(18, 10, 5, 1, seed))), 1);  // ties
  }
  EXPECT_EQ(SumOfIndices(*MakeMesh(support::Icosphere(5, 2))), 2);
  // Pits and peaks cancel with passes on a torus: one pit, two passes and one peak give 1 − 2 + 1
  // = 0.
  const auto standing = support::Turned(support::Torus(10, 3, 24, 13), {1, 0, 0}, VRKPI / 2);
  EXPECT_EQ(SumOfIndices(*MakeMesh(standing)), 0);
}

TEST(RingOperator, OrdersRingsAndTellsFans) {
  // Five by five vertices in rows, so 13 is the one in the middle and 2 lies on the lower border.
  const auto mesh = MakeMesh(support::Patch(4, 4, 4, 4));
  const auto rings = VRKPolyRingOperator::CreateInstance(*mesh);
  rings->Run();
  std::vector<int> ring;
  // An ordered ring has to close. The loop below therefore also checks the edge from the last
  // neighbour back to the first, and a border vertex, whose ring is open, is refused.
  ASSERT_EQ(rings->GetOrderedOneRing(13, ring), S_OK);
  ASSERT_EQ(ring.size(), 6u);
  EXPECT_EQ(ring[0], 7);
  for (std::size_t i = 0; i < 6; ++i) EXPECT_TRUE(mesh->IsEdge(ring[i], ring[(i + 1) % 6]));
  EXPECT_EQ(rings->GetOrderedOneRing(2, ring), E_FAIL);  // on the border

  const auto inner = rings->GetDecomposedOneRing(13), border = rings->GetDecomposedOneRing(2);
  ASSERT_EQ(inner.parts.size(), 1u);
  EXPECT_TRUE(VRKPolyRingDecomposition::IsRingPartCyclic(inner.parts[0]));
  EXPECT_TRUE(VRKPolyRingDecomposition::IsFullVertex(inner.parts[0]));
  ASSERT_EQ(border.parts.size(), 1u);
  EXPECT_TRUE(VRKPolyRingDecomposition::IsBoundaryVertex(border.parts[0]));
  EXPECT_EQ(border.parts[0].front().index, 3);  // the border runs from the vertex to it
  EXPECT_EQ(border.parts[0].back().index, 1);

  // Height decides first, then x, then y: 1 < 2 in z outweighs y 5 > 0, and at equal heights 1 < 2
  // in x outweighs 0 > −5. The order is strict, so a point is not below itself, and it gives
  // vertices on level ground a definite order.
  EXPECT_TRUE(VRKPolyRingOperator::LocalCmpPoint({0, 5, 1}, {0, 0, 2}));
  EXPECT_TRUE(VRKPolyRingOperator::LocalCmpPoint({1, 0, 0}, {2, -5, 0}));
  EXPECT_FALSE(VRKPolyRingOperator::LocalCmpPoint({1, 1, 1}, {1, 1, 1}));
}

TEST(SteepestSlope, OfAPlaneIsItsGradient) {
  for (const auto& [a, b] : {std::pair{0.3, -0.7}, std::pair{5.0, 0.0}, std::pair{1e-3, 2e-3}}) {
    const auto mesh =
        MakeMesh(support::Terrain(5, 5, 10, [a = a, b = b](double x, double y) { return a * x + b * y; }));
    const auto slopes = VRKPolySteepestSlopeOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
    ASSERT_EQ(slopes->Run(), S_OK);
    const double g = a * a + b * b;
    // Going (−a, −b) along the plane z = ax + by changes the height by −(a² + b²) = −g, and that
    // vector has the length √(g + g²). For a = 5, b = 0 it is (−5, 0, −25) / √650, about (−0.196,
    // 0, −0.981).
    const VRKMathVector expected = VRKMathVector{-a, -b, -g} / std::sqrt(g * (1 + g));
    VRKMathVector found;
    for (const int t : mesh->GetTriangleIterator()) {
      ASSERT_EQ(slopes->GetSlopeAtTriangle(t, found), S_OK);
      EXPECT_LT((found - expected).Norm(), 1e-12);
    }
    // The mesh has 5 · 5 · 2 = 50 triangles, so this number belongs to none.
    EXPECT_EQ(slopes->GetSlopeAtTriangle(999, found), E_FAIL);
  }
}

TEST(CriticalIndex, NamesPeaksPitsAndPasses) {
  // A bowl with a hill in its middle and two passes beside it.
  const auto height = [](double x, double y) {
    // The hill falls faster along y than along x. On the grid of 10 the pits lie at y = ±20, with
    // 8 + 30e⁻⁴ ≈ 8.5 against 13.0 at ±10, and the passes at x = ±20, with 8 + 30e⁻¹ ≈ 19.0
    // against 21.2 at ±30. The peak in the middle is 30 high.
    return 0.02 * (x * x + y * y) + 30 * std::exp(-(x * x + 4 * y * y) / 400);
  };
  const auto mesh = MakeMesh(support::Moved(
      support::Terrain(20, 20, 10, [&](double x, double y) { return height(x - 100, y - 100); }), {}));
  // The first kind of instance knows inner vertices only and fails on the border; the second one
  // has an answer for every vertex. Where both answer they must agree.
  const auto inner = Kind::CreateInstance(*mesh), all = Kind::CreateInstance2(*mesh);
  ASSERT_EQ(inner->Run(), S_OK);
  ASSERT_EQ(all->Run(), S_OK);
  std::array<int, 8> count{};
  for (const int v : mesh->GetVertexIterator()) {
    int kind = -1, other = -1;
    ASSERT_EQ(all->GetIndex(v, kind), S_OK);
    ++count[kind];
    EXPECT_EQ(inner->GetIndex(v, other), mesh->IsBoundaryVertex(v) ? E_FAIL : S_OK);
    if (!mesh->IsBoundaryVertex(v)) {
      EXPECT_EQ(kind, other);
    }
  }
  EXPECT_EQ(count[Kind::Maximum], 1);
  EXPECT_EQ(count[Kind::Minimum], 2);
  EXPECT_EQ(count[Kind::Saddle], 2);
}

// Two holes in the ground touch in the middle vertex, which keeps a fan of triangles on either side.
TEST(CriticalIndex, IsThatOfAllFansWhereHolesTouch) {
  struct Case {
    double left, right;  // how high the ground rises from the vertex
    int kind;
  };
  // Ground that rises on both sides makes the vertex a minimum, ground that falls on both a
  // maximum. With one fan up and one down it is regular, though each fan by itself would call it
  // an extremum.
  for (const Case& c :
       {Case{1, 2, Kind::BoundaryMinimum}, Case{-1, -2, Kind::BoundaryMaximum}, Case{1, -1, Kind::Regular}}) {
    support::Shape shape = support::Terrain(
        2, 2, 1, [&](double x, double) { return x < 1 ? c.left * (1 - x) : c.right * (x - 1); });
    // The heights made above lie between −2 and 2, so −50 can serve as a mark for the two vertices
    // above and below the middle one. Erasing the triangles at them leaves vertex 5 with ground on
    // its left and right that meets nowhere else.
    for (VRKMathPoint& p : shape.points)
      if (p.x == 1 && p.y != 1) p.z = -50;  // belongs to no triangle
    std::erase_if(shape.triangles, [&](const std::array<int, 3>& triangle) {
      return std::any_of(triangle.begin(), triangle.end(),
                         [&](int v) { return shape.points[v - 1].z == -50; });
    });
    const auto mesh = MakeMesh(shape);
    const auto kinds = Kind::CreateInstance2(*mesh);
    ASSERT_EQ(kinds->Run(), S_OK);
    int kind = -1;
    ASSERT_EQ(kinds->GetIndex(5, kind), S_OK);
    EXPECT_EQ(kind, c.kind) << c.left << " " << c.right;
  }
}

TEST(RidgeValley, GutterAndRoof) {
  for (const double sign : {1.0, -1.0}) {
    const auto mesh =
        MakeMesh(support::Terrain(10, 10, 10, [&](double x, double) { return sign * std::abs(x - 50); }));
    // The fold runs along x = 50 over ten cells, which makes ten edges: valleys when the sides
    // rise from it, ridges when they fall.
    const auto edges = VRKPolyRidgeValleyOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
    ASSERT_EQ(edges->Run(), S_OK);
    EXPECT_EQ(edges->GetNbValleyEdges(), sign > 0 ? 10 : 0);
    EXPECT_EQ(edges->GetNbRidgeEdges(), sign > 0 ? 0 : 10);
    for (const auto& edge : sign > 0 ? edges->GetValleys() : edges->GetRidges()) {
      EXPECT_EQ(mesh->GetVertexPosition(edge.vertex1).x, 50);
      // The ends are given here in the opposite order to the list's, and below in the same order:
      // an edge must be found either way.
      EXPECT_EQ(edges->IsValleyEdge({edge.vertex2, edge.vertex1}), sign > 0);
      EXPECT_EQ(edges->IsRidgeEdge({edge.vertex1, edge.vertex2}), sign < 0);
    }
    const auto isNearBorder = [&](const VRKPolyRidgeValleyOperator::Edge_t& edge) {
      return mesh->IsBoundaryVertex(edge.vertex1) || mesh->IsBoundaryVertex(edge.vertex2);
    };
    // Of the ten edges in a row only the first and the last touch the border.
    EXPECT_EQ((sign > 0 ? edges->GetValleys(isNearBorder) : edges->GetRidges(isNearBorder)).size(), 2u);
  }
}

// Neither the way round of the triangles nor a turn, which rounds descents along an edge to one side of it,
// makes a difference.
TEST(RidgeValley, AreThoseOfTheLand) {
  const support::Shape shape = support::PlateauTerrain(40, 10, 40, 1, 2);
  // All four shapes number their vertices alike, so edges can be compared by the numbers of their
  // ends. At 5000000 doubles lie about 1e-9 apart, so the move also disturbs the last digits of
  // the coordinates.
  const support::Shape same[] = {shape, support::Inverted(shape), support::Turned(shape, {0, 0, 1}, 0.7),
                                 support::Moved(shape, {400000, 5000000, 300})};
  std::vector<std::pair<int, int>> expected[2];
  for (const support::Shape& terrain : same) {
    const auto mesh = MakeMesh(terrain);
    const auto edges = VRKPolyRidgeValleyOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
    ASSERT_EQ(edges->Run(), S_OK);
    for (const bool isRidge : {false, true}) {
      std::vector<std::pair<int, int>> found;
      for (const auto& edge : isRidge ? edges->GetRidges() : edges->GetValleys())
        found.emplace_back(edge.vertex1, edge.vertex2);
      std::sort(found.begin(), found.end());
      // The unchanged shape comes first and sets the lists that the others must match. They are
      // sorted because only the set of edges matters here, not the order in which they are found;
      // the lower bound on their number keeps empty lists from passing as equal.
      if (expected[isRidge].empty()) expected[isRidge] = found;
      EXPECT_GT(found.size(), 100u);
      EXPECT_EQ(found, expected[isRidge]);
    }
  }
}

bool HasFlatTriangle(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance) {
  const auto slopes = VRKPolySteepestSlopeOperator::CreateInstance(mesh, tolerance);
  slopes->Run();
  VRKMathVector slope;
  // A triangle counts as flat both when the operator refuses it a slope and when the slope it
  // gives is zero.
  for (const int t : mesh.GetTriangleIterator())
    if (slopes->GetSlopeAtTriangle(t, slope) < 0 || slope == VRKMathVector{}) return true;
  return false;
}

TEST(FlatAreaTilter, LeavesNoFlatTriangle) {
  const VRKTolerance& tolerance = VRKGetDefaultTolerance();
  // Three by three vertices, of which only 5 is not on the rim. The rim stays at 5 and the middle
  // rises by 0.1.
  const auto small = MakeMesh(support::Moved(support::Patch(20, 20, 2, 2), {0, 0, 5}));
  ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*small, tolerance)->Run(), S_OK);
  EXPECT_FLOAT_EQ(static_cast<float>(small->GetVertexPosition(5).z), 5.1f);

  // At 4e6 single precision steps by 0.25, so a rise of 0.1 rounded at that height would be lost.
  // The slopes have to come out all the same.
  for (const double offset : {0.0, 4e6}) {
    const auto shape = support::Moved(support::PlateauTerrain(25, 10, 6, 1, 4), {0, 0, offset});
    const auto mesh = MakeMesh(shape);
    ASSERT_TRUE(HasFlatTriangle(*mesh, tolerance));
    const auto tilter = VRKPolyFlatAreaTilter::CreateInstance(*mesh, tolerance);
    ASSERT_EQ(tilter->Run(), S_OK);
    EXPECT_TRUE(tilter->HasResults());
    EXPECT_FALSE(HasFlatTriangle(*mesh, tolerance));
    const auto defects = VRKPolyMeshChecker::Run(*mesh);
    EXPECT_EQ(defects.nbBadTriangles + defects.nbNonManifoldBars + defects.nbNonManifoldVertices, 0);
    for (std::size_t i = 0; i < shape.points.size(); ++i) {
      // Vertices that the tilter adds come after the old ones, so the old numbers still name the
      // same places.
      EXPECT_EQ(mesh->GetVertexPosition(static_cast<int>(i) + 1).x, shape.points[i].x);
    }
  }
}

// Every vertex of a large lake lies the same rise above the mean of its neighbours.
TEST(FlatAreaTilter, MakesADomeOfALake) {
  const auto mesh = MakeMesh(support::Moved(support::Patch(1000, 1000, 100, 100), {0, 0, 500}));
  ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*mesh, VRKGetDefaultTolerance())->Run(), S_OK);
  // At two opposite corners the diagonal cuts off a triangle with all three corners on the rim. No
  // inner vertex could tilt it, so each gets a vertex of its own.
  EXPECT_EQ(mesh->GetNbVertices(), 101 * 101 + 2);  // two triangles lie between rim vertices
  VRKRawCollint neighbours;
  for (const int v : mesh->GetVertexIterator()) {
    const double height = mesh->GetVertexPosition(v).z;
    if (mesh->IsBoundaryVertex(v)) {
      ASSERT_EQ(height, 500);
      continue;
    }
    mesh->GetVertexNeighborsOfVertex(v, neighbours);
    double sum = 0;
    for (const int neighbour : neighbours) sum += mesh->GetVertexPosition(neighbour).z;
    // Below 1024 single precision steps by at most 6.1e-5. The height and the mean can each be off
    // by half of that, together less than the 1e-4 allowed.
    ASSERT_NEAR(height, sum / neighbours.Size() + 0.1, 1e-4);  // heights are rounded to single precision
  }
}

// What cannot be lifted stays as it is: tiny walls, and level triangles without a rim.
TEST(FlatAreaTilter, LiftsNothingOutOfSight) {
  const VRKTolerance& tolerance = VRKGetDefaultTolerance();
  auto shape = support::PlateauTerrain(10, 10, 6, 1, 3);
  // The vertices in column 3 of rows 3, 5 and 7 (rows have 11, so 36 = 3 · 11 + 3) move to their
  // right-hand neighbours' places, 1e-4 higher. That leaves upright triangles far too low to
  // matter.
  for (const std::size_t i : {36, 58, 80}) shape.points[i] = shape.points[i + 1] + VRKMathVector{0, 0, 1e-4};
  const auto walls = MakeMesh(shape);
  EXPECT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*walls, tolerance)->Run(), S_OK);
  for (const int v : walls->GetVertexIterator()) EXPECT_LT(walls->GetVertexPosition(v).z, 8);

  const std::vector<VRKMathPoint> points{{0, 0, 5}, {10, 0, 5}, {0, 10, 5}, {4, 4, 5}};
  // These four level triangles share every edge in pairs. With no rim there is no fixed height
  // from which a rise could be measured, so the run has to fail and leave the heights alone.
  const std::vector<std::array<int, 3>> triangles{{1, 2, 3}, {1, 4, 2}, {2, 4, 3}, {3, 4, 1}};
  const auto closed = VRKIPolyMesh::New(points, triangles);
  const auto tilter = VRKPolyFlatAreaTilter::CreateInstance(*closed, tolerance);
  EXPECT_EQ(tilter->Run(), E_FAIL);
  EXPECT_FALSE(tilter->HasResults());
  for (const int v : closed->GetVertexIterator()) EXPECT_EQ(closed->GetVertexPosition(v).z, 5);
}

// In a national grid the points between its ends are rounded to a billionth of a metre.
TEST(TriangleView, SeesAShortWallFromTheSide) {
  const VRKMathPoint a{350000.37, 4250000.81, 0}, b{350000.54, 4250000.93, 0};
  for (int i = 1; i < 20; ++i) {
    VRKMathPoint top = Lerp(a, b, i / 20.0);
    top.z = 3;
    EXPECT_FALSE(TriangleView({a, b, top}).IsFromAbove()) << i;
    // The wall is about 0.21 long and 0.12 of that is along y, so a shift of 1e-6 in x takes the
    // top about 6e-7 off its plane. That is hundreds of times the rounding, which is near 1e-9
    // here, and must be seen.
    top.x += 1e-6;
    EXPECT_TRUE(TriangleView({a, b, top}).IsFromAbove()) << i;
  }
}

// A vertex that hangs among thousands of others adds up their rounding: its equation holds in its own
// measure.
TEST(LaplacianSolver, TakesAVertexOfManyNeighbours) {
  constexpr int kAround = 4000;
  constexpr double kHeight = 1000;
  // Row 0 says 4000 · h0 − Σ hi = 0, and each other row 2 · hi − h0 = 1000. All heights equal to
  // 1000 solve both: 4e6 − 4e6 = 0 and 2000 − 1000 = 1000.
  std::vector<Eigen::Triplet<double>> entries{{0, 0, kAround}};
  Eigen::VectorXd right = Eigen::VectorXd::Constant(kAround + 1, kHeight);
  right[0] = 0;
  for (int i = 1; i <= kAround; ++i) {  // each has one neighbour at a fixed height besides
    entries.emplace_back(i, i, 2);
    entries.emplace_back(0, i, -1);
    entries.emplace_back(i, 0, -1);
  }
  VRKMathSparseMxNMatrix matrix(kAround + 1, kAround + 1);
  matrix.setFromTriplets(entries.begin(), entries.end());
  // The terms of row 0 reach 4e6, where doubles lie about 5e-10 apart. Adding thousands of them
  // can miss by more than 1e-9 though the heights are right, so the limit must be taken relative
  // to the size of the row.
  const auto heights = SolveLaplacian(std::move(matrix), right, 1e-9);
  ASSERT_TRUE(heights);
  EXPECT_LT((heights->array() - kHeight).abs().maxCoeff(), 1e-6);
}

// The same land in metres, with x and y in degrees, and as a small model.
TEST(FlatAreaTilter, AsksForAResolutionThatServes) {
  const support::Shape land = support::PlateauTerrain(30, 90, 200, 5, 4);
  // Cells 90 wide become 90 · 1e-5 = 0.0009 wide, which is less than the default resolution of
  // 0.001.
  const auto scaled = [&](double xy, double z) {
    support::Shape shape = land;
    for (VRKMathPoint& p : shape.points) p = {xy * p.x, xy * p.y, z * p.z};
    return shape;
  };
  support::Shape scaledHills = support::HillyTerrain(60, 1, 3, 3);
  for (VRKMathPoint& p : scaledHills.points) p = {0.01 * p.x, 0.01 * p.y, p.z};
  const std::tuple<support::Shape, double, bool> cases[] = {
      {land, 0.001, true},
      {scaled(1e-5, 1), 2e-6, false},
      {scaled(1e-5, 1e-5), 3e-10, false},
      {scaledHills, 2e-6, false}};  // the default hides a fifth of their slopes
  for (const auto& [shape, suggested, isServedByDefault] : cases) {
    SCOPED_TRACE(suggested);
    auto mesh = MakeMesh(shape);
    const VRKTolerance tolerance = VRKPolyFlatAreaTilter::SuggestTolerance(*mesh);
    EXPECT_LE(tolerance.GetResolution(), suggested);
    // The suggestion may be finer than the number in the table, but by less than a factor of ten,
    // so that it hides no slopes and is not needlessly small either.
    EXPECT_GT(tolerance.GetResolution(), suggested / 10);

    std::ostringstream messages;
    // The reason for a refusal goes to the output target. It is caught here and the former target
    // is put back at once, before any check.
    std::ostream* const target = VRKHVMOutput::SetTarget(&messages);
    const HRESULT status = VRKPolyFlatAreaTilter::CreateInstance(*mesh, VRKGetDefaultTolerance())->Run();
    VRKHVMOutput::SetTarget(target);
    EXPECT_EQ(status, isServedByDefault ? S_OK : E_FAIL);
    EXPECT_EQ(messages.str().find("the terrain is too small for a resolution of 0.001") == std::string::npos,
              isServedByDefault);

    // Where the default served, the run above has already tilted the mesh, so the suggested
    // tolerance needs one that is still untouched.
    mesh = MakeMesh(shape);
    ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*mesh, tolerance)->Run(), S_OK);
    EXPECT_FALSE(HasFlatTriangle(*mesh, tolerance));
  }
}

TEST(FlatAreaTilter, FindsARiseOfItsOwnForAResolutionOfNone) {
  const auto mesh = MakeMesh(support::PlateauTerrain(30, 10, 20, 2, 1));
  const VRKTolerance none(0);
  ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*mesh, none)->Run(), S_OK);
  EXPECT_FALSE(HasFlatTriangle(*mesh, none));
}

// Cells so small that the parts of a split one have no slope any more: refused before, during and after
// lifts.
TEST(FlatAreaTilter, GivesATerrainBackThatItRefuses) {
  int nbRefused = 0;
  for (const double spacing : {0.0005, 0.001, 0.0011, 0.0014, 0.0017, 0.0025, 0.01})
    for (const bool isTurned : {false, true}) {
      const support::Shape land = support::PlateauTerrain(20, spacing, 0.001, 0.0005, 1);
      const support::Shape shape = isTurned ? support::Turned(land, {0, 0, 1}, 1) : land;
      const auto mesh = MakeMesh(shape);
      const HRESULT status = VRKPolyFlatAreaTilter::CreateInstance(*mesh, VRKGetDefaultTolerance())->Run();
      if (status >= 0) {
        EXPECT_FALSE(HasFlatTriangle(*mesh, VRKGetDefaultTolerance())) << spacing;
        continue;
      }
      ++nbRefused;
      // A refusal must take back the vertices and triangles added by splitting as well as the
      // heights. The highest triangle number is compared, so that no numbers are left over from
      // triangles that were taken away.
      ASSERT_EQ(mesh->GetNbVertices(), static_cast<int>(shape.points.size()));
      ASSERT_EQ(mesh->GetMaxTriangleIndex(), static_cast<int>(shape.triangles.size()));
      for (const int v : mesh->GetVertexIterator())
        ASSERT_EQ(mesh->GetVertexPosition(v), shape.points[v - 1]);
      // The terrain that was given back must still be good for a second attempt, with a tolerance
      // that is suggested from it.
      const VRKTolerance serving = VRKPolyFlatAreaTilter::SuggestTolerance(*mesh);
      EXPECT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*mesh, serving)->Run(), S_OK) << spacing;
      EXPECT_FALSE(HasFlatTriangle(*mesh, serving)) << spacing;
    }
  // There are 14 terrains in all. Without this the checks on refused ones could pass by never
  // being reached.
  EXPECT_GT(nbRefused, 3);
}

// A level needle on ground so small that single precision swallows the first rises.
TEST(FlatAreaTilter, DividesNoTriangleAgainAndAgain) {
  // Vertex 1 lies almost exactly on the side between 2 and 3, and the three are level. Near 1.5e-9
  // single precision steps by about 1.1e-16, so a rise smaller than that does not change a height,
  // and a triangle split for it would stay level.
  const std::vector<VRKMathPoint> points{{2.2583135643807116e-08, 2.932874758935989e-09, 1.5e-09},
                                         {2.3462998071487916e-08, 2.9328747589359894e-09, 1.5e-09},
                                         {2.0530123312551927e-08, 2.9328747589359894e-09, 1.5e-09},
                                         {2.2e-08, 1.5e-08, 1.2e-09},
                                         {2.15e-08, -1.0e-08, 1.5e-09},
                                         {2.3e-08, -1.0e-08, 1.4e-09}};
  const std::vector<std::array<int, 3>> triangles{{1, 2, 3}, {3, 2, 4}, {1, 3, 5}, {2, 1, 6}};
  const auto mesh = VRKIPolyMesh::New(points, triangles);
  ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*mesh, VRKTolerance(2.2e-23))->Run(), S_OK);
  // The mesh starts with 6 vertices. The bound leaves room for some splits but not for repeated
  // splitting of the same needle.
  EXPECT_LT(mesh->GetNbVertices(), 50);
}

// Slivers on level and on sloping land neither become spikes nor tear the terrain.
TEST(FlatAreaTilter, MendsSliversWithoutSlits) {
  const double smallest = VRKGetDefaultTolerance().GetSquareResolution();
  // Rows have 21 vertices. In row 1, for example, point 23 moves to the middle between 24 and 45,
  // the other two corners of its triangle. Only odd rows are touched, and there every third
  // vertex, so the two points a vertex is moved between have not been moved themselves; the border
  // is left out.
  for (auto shape : {support::PlateauTerrain(20, 10, 6, 1, 9), support::HillyTerrain(20, 10, 30, 9)}) {
    // Some vertices are pulled onto the opposite side of a triangle.
    for (std::size_t row = 1; row < 19; row += 2)
      for (std::size_t i = 21 * row + 1 + row % 3; i < 21 * row + 18; i += 3)
        shape.points[i] = Lerp(shape.points[i + 1], shape.points[i + 22], 0.5);
    const auto mesh = MakeMesh(shape);
    const auto countSlivers = [&] {
      int count = 0;
      for (const int t : mesh->GetTriangleIterator()) count += IsSliver(*mesh, t, smallest);
      return count;
    };
    ASSERT_GT(countSlivers(), 40);
    ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*mesh, VRKGetDefaultTolerance())->Run(), S_OK);
    EXPECT_EQ(countSlivers(), 0);
    const int edges = static_cast<int>(VRKPolyBarsExtractor::Run(*mesh).size());
    // A terrain in one piece without holes gives 1. A slit that opened inside it would be a hole
    // and bring the sum down to 0.
    EXPECT_EQ(mesh->GetNbVertices() - edges + mesh->GetNbTriangles(), 1);
    const VRKPolyMeshChecker defects = VRKPolyMeshChecker::Run(*mesh);
    EXPECT_EQ(defects.nbNonManifoldBars + defects.nbNonManifoldVertices, 0);
    for (const int v : mesh->GetVertexIterator()) EXPECT_LT(std::abs(mesh->GetVertexPosition(v).z), 40);
  }
}

TEST(TerrainChecker, ListsWhatFacesDown) {
  auto shape = support::Patch(5, 5, 5, 5);
  // Swapping two corners turns the way round and with it the side that faces up. Positions 24 and
  // 0 in the list are triangles 25 and 1.
  std::swap(shape.triangles[24][1], shape.triangles[24][2]);  // inner
  std::swap(shape.triangles[0][1], shape.triangles[0][2]);    // at the border
  const auto mesh = MakeMesh(shape);
  VRKPolyTerrainChecker checker(*mesh);
  std::vector<int> found{7};
  ASSERT_EQ(checker.GetOverhangingTriangles(found), S_OK);
  // Results are added behind what the list already holds, so the caller has to clear it between
  // calls, as is done below.
  EXPECT_EQ(found, (std::vector{7, 1, 25}));
  checker.IgnoreBoundaryTriangles();
  found.clear();
  checker.GetOverhangingTriangles(found);
  EXPECT_EQ(found, std::vector{25});
}

// Far out the corners of a wall that is neither along x nor y lie beside each other by their last digits.
TEST(TerrainChecker, TakesNoWallForAnOverhang) {
  // Without a lean the tops are only shifted along the wall's own direction (0.3, 0.7), so it
  // stands upright and nothing overhangs. A lean of 0.001 in y puts the feet about 0.4 mm out of
  // line, and all 2 · 20 = 40 triangles overhang.
  for (const double lean : {0.0, 0.001}) {
    support::Shape wall;
    for (int i = 0; i <= 20; ++i) {
      wall.points.push_back({0.3 * i, 0.7 * i + lean, 0});
      wall.points.push_back({0.3 * (i + 0.1), 0.7 * (i + 0.1), 5});
      // The foot of column i has the number 2i + 1 and its top 2i + 2; the column before has 2i −
      // 1 and 2i. The two triangles fill the strip between them, turned the same way.
      if (i > 0) wall.triangles.push_back({2 * i - 1, 2 * i + 1, 2 * i + 2});
      if (i > 0) wall.triangles.push_back({2 * i - 1, 2 * i + 2, 2 * i});
    }
    std::vector<int> found;
    // At 5e6 coordinates are rounded by up to about 5e-10, which pushes single corners of the
    // upright wall out of its plane.
    const auto mesh = MakeMesh(support::Moved(wall, {4e5, 5e6, 0}));
    VRKPolyTerrainChecker(*mesh).GetOverhangingTriangles(found);
    EXPECT_EQ(found.size(), lean == 0 ? 0u : 40u);
  }
}

TEST(Dependencies, CloseOverAllSubOperators) {
  // The closure holds the operator itself besides those it needs directly or through others, each
  // name once.
  const auto closure = GetOperatorDependencyClosure("VRKPolyWatershedSegmentationOperatorImpl");
  EXPECT_EQ(closure.size(), 9u);
  EXPECT_EQ(closure.at("VRKPolyWatershedSegmentationOperatorImpl"), 11);
  EXPECT_EQ(GetOperatorDependencyClosure("VRKPolyRidgeValleyGraphOperatorImpl").size(), 7u);
  EXPECT_TRUE(GetOperatorDependencyClosure("").empty());
}

TEST(InterfaceBuilder, IsFoundByName) {
  const auto builder = VRKFillDictionary::Create("VRKHVMObjectBuilder", "VRKILQMQuorvexItfBldr");
  // A view of what builder owns, valid only as long as builder lives.
  auto* const typed = dynamic_cast<VRKILQMQuorvexItfBldr*>(builder.get());
  ASSERT_NE(typed, nullptr);
  EXPECT_TRUE(typed->IsAKindOf("VRKILQMQuorvexItfBldr"));
  const auto mesh = MakeMesh(support::Terrain(2, 2, 10, [](double x, double) { return x; }));
  const auto slopes = typed->CreateSteepestSlopeOperator(*mesh, VRKGetDefaultTolerance());
  VRKMathVector direction;
  ASSERT_EQ(slopes->Run(), S_OK);
  EXPECT_EQ(slopes->GetSlopeAtTriangle(1, direction), S_OK);
}

}  // namespace
