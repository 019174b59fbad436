/*
 * Feeds the sides of triangles to a contour and checks the loops that remain as their border.
 * AddBar takes a side with its direction and the number of what lies across, UpdateLoops then
 * builds the loops, and only after that are loops, vertices and neighbours read. The expected
 * border is found independently, by counting how often a side occurs and from Euler's formula.
 * Further tests cover badly fitting triangles, input reduced to the border, walks from patch to
 * patch and reuse of one contour.
 */
#include "patches/contour.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "mesh/facet_geometry.h"
#include "mesh_tools/components.h"
#include "support/shapes.h"

namespace {

using Triangles = std::vector<std::array<int, 3>>;

VRKPolyContour MakeContour(const Triangles& triangles) {
  VRKPolyContour contour;
  for (const auto& t : triangles)
    for (int k = 0; k < 3; ++k) contour.AddBar(t[k], t[(k + 1) % 3], 0);
  contour.UpdateLoops();
  return contour;
}

// Every side that an odd number of triangles has stands in exactly one loop; no loop meets itself.
void ExpectWholeSimpleBorder(const Triangles& triangles, const std::vector<VRKRawCollint>& loops) {
  std::set<std::pair<int, int>> border;
  // Puts a side in if it is missing and takes it out if it is there, so those met an odd number of
  // times remain. The lower number goes first, which makes both directions the same side.
  const auto toggle = [&](int a, int b) {
    if (const auto side = std::minmax(a, b); !border.insert(side).second) border.erase(side);
  };
  for (const auto& t : triangles)
    for (int k = 0; k < 3; ++k) toggle(t[k], t[(k + 1) % 3]);
  // Toggling the sides of the loops must empty the set: a side that the loops miss stays in it,
  // and one that they have too much is added.
  for (const VRKRawCollint& loop : loops) {
    EXPECT_EQ(std::set<int>(loop.begin(), loop.end()).size(), static_cast<std::size_t>(loop.Size()));
    // A loop is counted from 1 and starts at its lowest vertex number, which makes loops
    // comparable.
    EXPECT_EQ(loop[1], *std::min_element(loop.begin(), loop.end()));
    // The remainder leads from the last vertex back to the first: in a loop of 4, i = 4 gives 4 %
    // 4 + 1 = 1.
    for (int i = 1; i <= loop.Size(); ++i) toggle(loop[i], loop[i % loop.Size() + 1]);
  }
  EXPECT_TRUE(border.empty());
}

int EulerNumber(const Triangles& triangles) {  // V − E + F
  std::set<int> vertices;
  std::set<std::pair<int, int>> edges;
  for (const auto& t : triangles)
    for (int k = 0; k < 3; ++k) {
      vertices.insert(t[k]);
      edges.insert(std::minmax(t[k], t[(k + 1) % 3]));
    }
  return static_cast<int>(vertices.size()) - static_cast<int>(edges.size()) +
         static_cast<int>(triangles.size());
}

// Any triangles of a flat sheet: several parts, holes, parts that touch in vertices.
TEST(Contour, HasTheLoopsThatEulersFormulaAsksFor) {
  const support::Shape sheet = support::Patch(6, 5, 6, 5);
  std::mt19937 random(1);
  for (int trial = 0; trial < 200; ++trial) {
    support::Shape part{sheet.points, {}};
    // Keeps between one and four fifths of the triangles, from scattered pieces to a sheet with
    // holes.
    const unsigned share = 1 + random() % 4;
    for (const auto& t : sheet.triangles)
      if (random() % 5 < share) part.triangles.push_back(t);
    if (part.triangles.empty()) continue;
    const auto loops = MakeContour(part.triangles).GetLoops();
    ExpectWholeSimpleBorder(part.triangles, loops);

    std::size_t nbLoops = 0;
    const auto mesh = support::MakeMesh(part);
    for (const VRKRawCollint& component : VRKPolyMeshComponentOper::Run(*mesh)) {
      Triangles triangles;
      for (const int t : component) triangles.push_back(mesh->GetTriangle(t));
      // A flat part with h holes has the Euler number 1 − h and 1 + h loops, which is 2 minus that
      // number. A single triangle has 3 − 3 + 1 = 1 and one loop; a ring has 0 and two.
      nbLoops += 2 - EulerNumber(triangles);
    }
    EXPECT_EQ(loops.size(), nbLoops);
    for (const VRKRawCollint& loop : loops) {  // with the part on the left
      // A side of the border has one triangle only, so the second number is 0. That triangle must
      // run along the side in the same direction as the loop.
      const auto [t, u] = mesh->GetEdgeTrianglePair(loop[1], loop[2]);
      EXPECT_EQ(u, 0);
      const auto corners = mesh->GetTriangle(t);
      const auto start = std::ranges::find(corners, loop[1]) - corners.begin();
      EXPECT_EQ(corners[(start + 1) % 3], loop[2]);
    }
  }
}

TEST(Contour, StandsTrianglesThatFitBadlyTogether) {
  std::mt19937 random(1);
  for (int trial = 0; trial < 500; ++trial) {
    Triangles triangles;
    // Up to 12 triangles on 7 vertices: sides with three or more triangles, neighbours turned
    // against each other and the same triangle twice all come up. The three corners of one
    // triangle still differ, as they are taken from a shuffled list.
    for (unsigned i = 0, count = 1 + random() % 12; i < count; ++i) {
      std::array<int, 7> vertices{1, 2, 3, 4, 5, 6, 7};
      std::shuffle(vertices.begin(), vertices.end(), random);
      triangles.push_back({vertices[0], vertices[1], vertices[2]});
    }
    ExpectWholeSimpleBorder(triangles, MakeContour(triangles).GetLoops());
  }
}

TEST(Contour, NeedsOnlyTheTrianglesAtTheBorder) {
  const auto mesh = support::MakeMesh(support::Patch(10, 10, 8, 8));
  const auto isIn = [&](int t) {  // a square with a hole
    const VRKMathPoint p = VRKFacetCentroid(mesh->GetTrianglePositions(t));
    return t != 0 && p.x < 7 && !(p.x > 2.5 && p.x < 5 && p.y > 2.5 && p.y < 5);
  };
  VRKPolyContour whole, atBorder;
  for (const int t : mesh->GetTriangleIterator()) {
    if (!isIn(t)) continue;
    const auto corners = mesh->GetTriangle(t);
    const auto across = mesh->GetTriangleNeighbors(t);
    // A corner at the border is enough, even if none of the triangle's sides is on it. All
    // triangles round a border vertex are thus given to the smaller contour.
    const bool meetsBorder = std::ranges::any_of(corners, [&](int v) {
      return mesh->IsBoundaryVertex(v) || !std::ranges::all_of(mesh->GetFacetNeighborsOfVertex(v), isIn);
    });
    for (int k = 0; k < 3; ++k) {
      // Marks a side with a chosen triangle across. In the smaller contour that triangle may be
      // left out, so the side comes only once and nothing cancels it; the mark keeps it from being
      // taken for border.
      const int other = isIn(across[k]) ? VRKPolyContour::kInside : across[k];
      whole.AddBar(corners[k], corners[(k + 1) % 3], other);
      if (meetsBorder) atBorder.AddBar(corners[k], corners[(k + 1) % 3], other);
    }
  }
  whole.UpdateLoops();
  atBorder.UpdateLoops();
  // One loop runs round the outside and one round the hole.
  EXPECT_EQ(whole.GetLoops().size(), 2u);
  EXPECT_EQ(atBorder.GetLoops(), whole.GetLoops());
  EXPECT_EQ(atBorder.GetAllContourNeighbors(), whole.GetAllContourNeighbors());
}

TEST(Contour, WalksRoundAVertexFromPatchToPatch) {
  // Each triangle of a ball is a patch of its own.
  const auto mesh = support::MakeMesh(support::Icosphere(10, 1));
  std::map<int, VRKPolyContour> contours;
  for (const int t : mesh->GetTriangleIterator()) {
    const auto corners = mesh->GetTriangle(t);
    const auto across = mesh->GetTriangleNeighbors(t);
    for (int k = 0; k < 3; ++k) contours[t].AddBar(corners[k], corners[(k + 1) % 3], across[k]);
    contours[t].UpdateLoops();
  }
  for (const int v : mesh->GetVertexIterator()) {
    const auto fan = mesh->GetFacetNeighborsOfVertex(v);
    std::set<int> met;
    // Asks the current patch for the side by which its contour goes on from v, and moves to the
    // patch across it. As all triangles are turned the same way, the walk keeps its direction
    // round v. After as many steps as the vertex has triangles it must have met them all and be
    // back at the first.
    int patch = fan.front();
    for (std::size_t step = 0; step < fan.size(); ++step) {
      met.insert(patch);
      const auto [end, other] = contours[patch].GetNextNeighbors(v);
      EXPECT_TRUE(mesh->IsEdge(v, end));
      patch = other;
    }
    EXPECT_EQ(patch, fan.front());
    EXPECT_EQ(met, std::set<int>(fan.begin(), fan.end()));
  }
}

TEST(Contour, AnswersEmptyOffTheBorderAndBeginsAnew) {
  // The side between 1 and 3 comes once in each direction and cancels, which leaves one loop of
  // four.
  VRKPolyContour contour = MakeContour({{1, 2, 3}, {1, 3, 4}});
  EXPECT_EQ(contour.GetLoops(), std::vector<VRKRawCollint>({{1, 2, 3, 4}}));
  // A vertex that is not on the contour gives zeros for both the end and the neighbour.
  EXPECT_EQ(contour.GetNextNeighbors(9), (std::array{0, 0}));
  // Adding a side after the loops were built starts a new contour: the vertices 1 to 4 must be
  // gone without a call of Clear.
  contour.AddBar(5, 6, 8);
  contour.AddBar(6, 7, 9);
  contour.AddBar(7, 5, 8);
  contour.UpdateLoops();
  EXPECT_EQ(contour.GetAllContourVertices(), VRKRawCollint({5, 6, 7}));
  // Neighbour 8 lies across two sides but is listed once.
  EXPECT_EQ(contour.GetAllContourNeighbors(), VRKRawCollint({8, 9}));
  contour.Clear();
  contour.UpdateLoops();
  EXPECT_TRUE(contour.GetLoops().empty());
}

}  // namespace
