/*
 * Tests the operations that follow a mesh across its edges: border loops, connected parts, walks
 * over triangles, and the checks of orientation and defects. Most border tests cut random parts
 * from a closed sphere, where the number of loops is known from Euler's formula or from the parts
 * taken singly, and ExpectSound checks the form of the loops. Small meshes made by hand add what a
 * sphere never has, such as three triangles on one edge or a surface with a single side.
 */
#include <gtest/gtest.h>

#include <map>
#include <numeric>
#include <random>
#include <set>

#include "mesh/mesh_copy.h"
#include "mesh_tools/checks.h"
#include "mesh_tools/components.h"
#include "mesh_tools/holes.h"
#include "mesh_tools/triangle_walk.h"
#include "support/measures.h"
#include "support/shapes.h"

namespace {

using support::MakeMesh;

// Vertices minus edges plus triangles: 3 - 3 + 1 = 1 for a single triangle, which has one border,
// and 0 for a flat ring, which has two.
int EulerNumber(const VRKIPolyMesh& mesh) {
  return mesh.GetNbVertices() - static_cast<int>(VRKPolyBarsExtractor::Run(mesh).size()) +
         mesh.GetNbTriangles();
}

// Every border side is in one loop, as it runs in its triangle, and no loop meets itself.
void ExpectSound(const VRKIPolyMesh& mesh, const std::vector<VRKRawCollint>& loops) {
  std::set<std::pair<int, int>> sides;
  int previousStart = 0;
  for (const VRKRawCollint& loop : loops) {
    const std::vector<int> vertices(loop.begin(), loop.end());
    // A loop repeats its first vertex at the end and no other one: {1, 2, 3, 1} has three
    // different vertices and four entries.
    ASSERT_EQ(vertices.front(), vertices.back());
    EXPECT_EQ(std::set<int>(vertices.begin(), vertices.end()).size() + 1, vertices.size());
    EXPECT_EQ(*std::min_element(vertices.begin(), vertices.end()), vertices.front());
    // Loops come in the order of their lowest vertex. Two may share it where the surface touches
    // itself, hence not strictly.
    EXPECT_LE(previousStart, vertices.front());
    previousStart = vertices.front();
    for (std::size_t i = 0; i + 1 < vertices.size(); ++i)
      EXPECT_TRUE(sides.emplace(vertices[i], vertices[i + 1]).second);
  }
  std::set<std::pair<int, int>> expected;
  // The sides are kept as directed pairs, so a loop that ran against its triangles would not
  // match.
  for (const int t : mesh.GetTriangleIterator())
    for (int k = 0; k < 3; ++k)
      if (mesh.GetTriangleNeighbors(t)[k] == 0)
        expected.emplace(mesh.GetTriangle(t)[k], mesh.GetTriangle(t)[(k + 1) % 3]);
  EXPECT_EQ(sides, expected);
}

// A part cut from a sphere has 2 − (V − E + F) borders, also where it touches itself in a vertex.
TEST(Borders, FollowEulersFormula) {
  const auto sphere = MakeMesh(support::Icosphere(10, 3));
  std::mt19937 random(5);
  for (int i = 0; i < 60; ++i) {
    std::set<int> part{1 + static_cast<int>(random() % 1280u)};
    // A neighbour that is already in the part leaves its size as it was, and the loop draws again.
    // The sphere is closed, so no neighbour is 0, and growing across sides keeps the part in one
    // piece.
    while (part.size() < 50 + 10 * static_cast<std::size_t>(i)) {  // grown across random sides
      // Takes the first member from a random number on, and starts again at the lowest when none
      // follows.
      auto any = part.lower_bound(1 + static_cast<int>(random() % 1280u));
      if (any == part.end()) any = part.begin();
      part.insert(sphere->GetTriangleNeighbors(*any)[random() % 3u]);
    }
    const std::vector<int> triangles(part.begin(), part.end());
    const auto mesh = VRKPolyMeshCopyOper().Run(*sphere, triangles);
    const auto loops = VRKPolyGetHolesOper::Run(*mesh);
    ExpectSound(*mesh, loops);
    EXPECT_EQ(VRKPolyMeshComponentOper::Run(*mesh).size(), 1u);
    EXPECT_EQ(static_cast<int>(loops.size()), 2 - EulerNumber(*mesh));
    // The same without a copy, from the part's place on the sphere.
    const auto inPlace =
        VRKPolyGetHolesOper::Run(*sphere, triangles, [&](int t) { return part.contains(t); });
    // The copy has other vertex numbers than the sphere, so the loops are compared by their count
    // and total length.
    const auto countVertices = [](const std::vector<VRKRawCollint>& borders) {
      return std::accumulate(borders.begin(), borders.end(), 0,
                             [](int sum, const VRKRawCollint& border) { return sum + border.Size(); });
    };
    EXPECT_EQ(inPlace.size(), loops.size());
    EXPECT_EQ(countVertices(inPlace), countVertices(loops));
  }
  EXPECT_TRUE(VRKPolyGetHolesOper::Run(*sphere).empty());
  EXPECT_TRUE(VRKPolyMeshOpenOrCloseChecker::IsMeshClosed(*sphere));
  // An empty mesh has no border either, but it does not count as closed.
  EXPECT_FALSE(VRKPolyMeshOpenOrCloseChecker::IsMeshClosed(*VRKIPolyMesh::New()));
}

// Parts that touch in vertices keep the borders that they have one by one.
TEST(Borders, KeepPartsApartThatTouchInVertices) {
  const auto sphere = MakeMesh(support::Icosphere(10, 2));
  std::mt19937 random(9);
  for (int i = 0; i < 40; ++i) {
    std::vector<int> triangles;
    // Takes from 20 to 80 percent of the triangles as i goes round, so there are scattered pieces
    // as well as sheets with holes.
    for (const int t : sphere->GetTriangleIterator())
      if (random() % 10u < 2u + static_cast<unsigned>(i) % 7) triangles.push_back(t);
    VRKPolyMeshCopyOper copier;
    const auto mesh = copier.Run(*sphere, triangles);
    const auto loops = VRKPolyGetHolesOper::Run(*mesh);
    ExpectSound(*mesh, loops);
    std::size_t nbLoops = 0;
    // Each part is copied alone, which separates the vertices it shared with others. An equal sum
    // shows that no loop crossed from one part to another at such a vertex.
    for (const VRKRawCollint& part : VRKPolyMeshComponentOper::Run(*mesh))
      nbLoops += VRKPolyGetHolesOper::Run(*VRKPolyMeshCopyOper().Run(*mesh, part)).size();
    EXPECT_EQ(loops.size(), nbLoops);
  }
}

// Three sheets on one edge: each leads to both others, whichever of them may be entered.
TEST(TriangleWalk, MissesNoTriangleOfASide) {
  const auto sheets = VRKIPolyMesh::New(
      std::vector<VRKMathPoint>{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, -1, 0}, {0, -1, -1}},
      std::vector<std::array<int, 3>>{{1, 2, 3}, {2, 1, 4}, {1, 2, 5}, {5, 2, 6}});
  const auto all = [](int) { return true; };
  // The nearest come first: 1 and 3 lie on the edge of 2, and 4 hangs on 3 alone.
  EXPECT_EQ(VRKWalkTriangles(*sheets, {2}, all), (VRKRawCollint{2, 1, 3, 4}));
  EXPECT_EQ(VRKWalkTriangles(*sheets, {2}, all, 2), (VRKRawCollint{2, 1, 3}));
  // Shutting out 1 must not hide 3, which touches 2 directly on the same edge.
  EXPECT_EQ(VRKWalkTriangles(*sheets, {2}, [](int t) { return t != 1; }), (VRKRawCollint{2, 3, 4}));
  // A test with two arguments also sees where the step comes from. Only the step from 1 to 2 is
  // allowed, so 3 stays out although it touches all the others.
  EXPECT_EQ(VRKWalkTriangles(*sheets, {4, 1}, [](int from, int t) { return from == 1 && t == 2; }),
            (VRKRawCollint{4, 1, 2}));
  EXPECT_EQ(VRKPolyMeshComponentOper::Run(*sheets).size(), 1u);
}

TEST(Checks, FindDefectsAndTurnTrianglesRound) {
  support::Shape shape = support::Torus(10, 3, 16, 8);
  std::mt19937 random(2);
  // Exchanging two corners turns a triangle round. The first is always among them, so taking its
  // direction for the whole torus would give the wrong side.
  for (auto& t : shape.triangles)
    if (random() % 3u == 0 || &t == &shape.triangles[0]) std::swap(t[0], t[1]);
  const auto mesh = MakeMesh(support::Joined(shape, support::Moved(shape, {100, 0, 0})));
  EXPECT_NE(VRKPolyMeshConsistentOrientationChecker::Check(*mesh), 0);
  EXPECT_EQ(VRKPolyMeshConsistentOrientationChecker::MakeConsistent(*mesh), S_OK);
  EXPECT_EQ(VRKPolyMeshConsistentOrientationChecker::Check(*mesh), 0);
  // Both tori are equally large, so if only one of them faced inwards the volumes would cancel to
  // about 0.
  EXPECT_GT(support::EnclosedVolume(support::GetTriangles(*mesh)), 0);  // as most of them faced

  // Where a half was mirrored, both are as large: the lowest triangle decides, in every pose.
  const support::Shape half = support::Torus(30, 8, 24, 24, support::kFullTurn / 2);
  support::Shape mirrored = half;
  // Mirroring the points but not the order of corners turns this half inside out, so the two
  // halves disagree where they are welded.
  for (VRKMathPoint& p : mirrored.points) p.y = -p.y;
  const support::Shape ring = support::Welded(support::Joined(half, mirrored));
  for (int pose = 0; pose < 20; ++pose) {
    const auto turned = MakeMesh(support::Moved(support::Turned(ring, {1, 2, 3}, pose), {2.0 * pose, 0, 7}));
    EXPECT_EQ(VRKPolyMeshConsistentOrientationChecker::MakeConsistent(*turned), S_OK);
    EXPECT_GT(support::EnclosedVolume(support::GetTriangles(*turned)), 0);
  }

  // A Möbius strip has one side.
  std::vector<VRKMathPoint> points;
  std::vector<std::array<int, 3>> triangles;
  for (int i = 0; i < 12; ++i) {
    const double turn = support::kFullTurn * i / 12;
    for (const double side : {-1.0, 1.0}) {
      const double r = 5 + side * std::cos(turn / 2);
      points.push_back({r * std::cos(turn), r * std::sin(turn), side * std::sin(turn / 2)});
    }
    // The cross-section makes half a turn on the way round, so the last one joins the first with
    // its ends exchanged: 23 and 24 meet 2 and 1.
    const int a = 2 * i + 1, b = a + 1, c = i < 11 ? a + 2 : 2, d = i < 11 ? a + 3 : 1;
    triangles.push_back({a, b, c});
    triangles.push_back({c, b, d});
  }
  EXPECT_EQ(VRKPolyMeshConsistentOrientationChecker::MakeConsistent(*VRKIPolyMesh::New(points, triangles)),
            E_FAIL);

  // A level triangle, a flat one, one without length on a side, a third on an edge, and two fans in a vertex.
  const auto odd = VRKIPolyMesh::New(
      std::vector<VRKMathPoint>{
          {0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {1, 0, 0}, {0, 0, 0}, {2, 2, 2}, {9, 9, 0}, {9, 8, 0}},
      std::vector<std::array<int, 3>>{{1, 2, 3}, {1, 2, 4}, {1, 5, 3}, {1, 2, 6}, {3, 7, 8}});
  const VRKPolyMeshChecker defects = VRKPolyMeshChecker::Run(*odd);
  // Triangle 2 has its three corners in line, and triangle 3 has two corners at the same point,
  // which is also the one bar without length.
  EXPECT_EQ(defects.nbBadTriangles, 2);
  EXPECT_EQ(defects.nbDegenerateBars, 1);
  EXPECT_EQ(defects.nbNonManifoldBars, 1);
  // Vertex 3 joins triangle 5 to the others by a point only. The ends of the edge with three
  // triangles may count as well, so the number is a lower bound.
  EXPECT_GE(defects.nbNonManifoldVertices, 1);
}

}  // namespace
