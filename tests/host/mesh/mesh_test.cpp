/*
 * Checks the mesh's answers about neighbours, borders and normals against a slow model that
 * searches all triangles. The edit tests make each change in both the mesh and the Model, under
 * the triangle number that the mesh gave, and ExpectSame then compares the two. As the mesh has
 * answered questions before the edits begin, whatever it keeps for its answers must follow every
 * change. The other tests cover refused input, given normals, iterators during edits, and first
 * questions from several threads at once.
 */
#include "mesh/mesh.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <barrier>
#include <limits>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "mesh_tools/geo_util.h"
#include "mesh_tools/triangle_walk.h"
#include "support/messages.h"
#include "support/terrains.h"

namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// What a mesh must answer, found by looking at all triangles.
struct Model {
  // Ordered by triangle number, which makes the lists found below ascend. ExpectSame compares them
  // place by place, so the mesh has to answer in this order too.
  std::map<int, std::array<int, 3>> triangles;

  // One vertex gives the triangles around it, two give those at their edge, whichever way they run
  // along it.
  std::vector<int> TrianglesWith(std::initializer_list<int> vertices) const {
    std::vector<int> found;
    for (const auto& [t, corners] : triangles)
      if (std::all_of(vertices.begin(), vertices.end(),
                      [&, c = corners](int v) { return std::find(c.begin(), c.end(), v) != c.end(); }))
        found.push_back(t);
    return found;
  }
  std::vector<int> Neighbours(int v) const {
    std::set<int> found;
    for (const int t : TrianglesWith({v})) found.insert(triangles.at(t).begin(), triangles.at(t).end());
    // Each triangle at v brought v itself along as a corner.
    found.erase(v);
    return {found.begin(), found.end()};
  }
  bool RunsAlong(int t, int a, int b) const {
    // Direction counts: the corners 1, 2, 3 run along 1-2, 2-3 and 3-1, but not along 2-1.
    const std::array<int, 3>& corners = triangles.at(t);
    for (int k = 0; k < 3; ++k)
      if (corners[k] == a && corners[(k + 1) % 3] == b) return true;
    return false;
  }
  // Flooding from one triangle at v across the edges there reaches the others, two triangles to an edge.
  bool IsOneFan(int v) const {
    const std::vector<int> all = TrianglesWith({v});
    // Starts with one triangle, or with none at a vertex without triangles, which then counts as
    // one fan because both lists are empty.
    std::vector<int> reached(all.begin(), all.begin() + !all.empty());
    // The list grows during the loop, so it is walked by index; push_back may invalidate
    // iterators.
    for (std::size_t i = 0; i < reached.size(); ++i)
      for (const int w : triangles.at(reached[i])) {
        if (w == v) continue;
        const std::vector<int> around = TrianglesWith({v, w});
        if (around.size() > 2) return false;
        for (const int t : around)
          if (std::find(reached.begin(), reached.end(), t) == reached.end()) reached.push_back(t);
      }
    return reached.size() == all.size();
  }
};

// A failed ASSERT leaves only this function, so a caller that goes on editing must ask
// HasFatalFailure itself.
void ExpectSame(const VRKIPolyMesh& mesh, const Model& model) {
  ASSERT_EQ(mesh.GetNbTriangles(), static_cast<int>(model.triangles.size()));
  VRKRawCollint list;
  const auto toVector = [](const auto& range) { return std::vector<int>(range.begin(), range.end()); };
  for (const int v : mesh.GetVertexIterator()) {
    ASSERT_EQ(toVector(mesh.GetFacetNeighborsOfVertex(v)), model.TrianglesWith({v}));
    mesh.GetVertexNeighborsOfVertex(v, list);
    const std::vector<int> neighbours = model.Neighbours(v);
    ASSERT_EQ(toVector(list), neighbours);
    bool isBoundary = false;
    for (const int w : neighbours) {
      const std::vector<int> around = model.TrianglesWith({v, w});
      mesh.GetEdgeTriangles(v, w, list);
      ASSERT_EQ(toVector(list), around);
      ASSERT_EQ(mesh.IsBoundaryEdge(v, w), around.size() == 1);
      // An edge is in order with one triangle, or with two that run along it in opposite
      // directions, as {1, 2, 3} and {3, 2, 4} do on 2-3. Two that run the same way, or three,
      // fail.
      ASSERT_EQ(mesh.CheckBar(v, w),
                around.size() == 1 || (around.size() == 2 &&
                                       model.RunsAlong(around[0], v, w) != model.RunsAlong(around[1], v, w)));
      isBoundary |= around.size() == 1;
    }
    ASSERT_EQ(mesh.IsBoundaryVertex(v), isBoundary);
    ASSERT_EQ(mesh.CheckVertex(v), model.IsOneFan(v));
    // The tests that come here set no normals by hand, so the mesh's normal must be the one that
    // VRKPolyGeoUtil finds from the triangles, also after a vertex has moved.
    ASSERT_EQ(mesh.GetNormal(v), VRKPolyGeoUtil(mesh).GetVertexNormal(v));
  }
  auto expected = model.triangles.begin();
  for (const int t : mesh.GetTriangleIterator()) {
    ASSERT_EQ(t, expected->first);
    ASSERT_EQ(mesh.GetTriangle(t), expected->second);
    std::vector<int> beside;
    for (int k = 0; k < 3; ++k) {
      std::vector<int> around = model.TrianglesWith({expected->second[k], expected->second[(k + 1) % 3]});
      std::erase(around, t);
      // GetTriangleNeighbors has room for one number a side and names the lowest;
      // VRKTrianglesBeside gives all of them.
      ASSERT_EQ(mesh.GetTriangleNeighbors(t)[k], around.empty() ? 0 : around[0]);
      ASSERT_EQ(toVector(VRKTrianglesBeside(mesh, t, k)), around);
      beside.insert(beside.end(), around.begin(), around.end());
    }
    // Without a side, the lists of sides 0, 1 and 2 follow one another, so a triangle that shares
    // two sides comes twice.
    ASSERT_EQ(toVector(VRKTrianglesBeside(mesh, t)), beside);
    ++expected;
  }
}

// Long random sequences of edits with all adjacency built before: on a grid, and among few vertices, where
// every kind of edge with too many triangles arises.
TEST(Mesh, KeepsAdjacencyThroughEdits) {
  for (const bool isGrid : {true, false}) {
    const auto mesh = isGrid ? support::MakeMesh(support::RandomTerrain(6, 10, 5, 1)) : VRKIPolyMesh::New();
    for (int i = 0; !isGrid && i < 12; ++i) mesh->AddVertex({std::cos(i * 1.0), std::sin(i * 1.7), 0.1 * i});
    Model model;
    for (const int t : mesh->GetTriangleIterator()) model.triangles[t] = mesh->GetTriangle(t);
    std::mt19937 random(isGrid ? 7 : 8);
    // Gives 1 to n, both included, which fits numbers that count from 1.
    const auto below = [&](int n) { return 1 + static_cast<int>(random() % static_cast<unsigned>(n)); };
    const auto anyTriangle = [&] {
      auto it = model.triangles.begin();
      if (!model.triangles.empty()) std::advance(it, below(static_cast<int>(model.triangles.size())) - 1);
      return it;
    };
    for (int i = 0; i < 2000; ++i) {
      // The round with i = 0 compares before the first edit and so puts all the questions to the
      // untouched mesh.
      if (i % 20 == 0) ExpectSame(*mesh, model);
      if (HasFatalFailure()) return;
      // No vertex is ever removed, so a, b and c all exist, and a triangle can be refused only
      // because two of them are equal.
      const int n = mesh->GetNbVertices(), a = below(n), b = below(n), c = below(n);
      const bool isTriangle = a != b && b != c && c != a;
      const auto victim = anyTriangle();
      // Of ten draws, four add, three remove, one changes corners, one splits an edge and one
      // moves a vertex.
      const int operation = below(10);
      if (operation <= 4) {
        // Corners that another triangle already has are accepted again under a new number, so the
        // model doesn't look for duplicates.
        const int t = mesh->AddTriangle(a, b, c);
        ASSERT_EQ(t != 0, isTriangle);
        if (t != 0) model.triangles[t] = {a, b, c};
      } else if (victim == model.triangles.end()) {
        continue;
      } else if (operation <= 7) {
        ASSERT_EQ(mesh->RemoveTriangle(victim->first), S_OK);
        ASSERT_EQ(mesh->RemoveTriangle(victim->first), E_FAIL);
        model.triangles.erase(victim);
      } else if (operation == 8) {
        ASSERT_EQ(mesh->SetTriangle(victim->first, a, b, c), isTriangle ? S_OK : E_FAIL);
        if (isTriangle) victim->second = {a, b, c};
      } else if (operation == 9 && n < 80) {
        // The limit of 80 vertices keeps the model's searches short; beyond it a 9 moves a vertex
        // instead.
        const int p = victim->second[0], q = victim->second[1];
        const std::vector<int> around = model.TrianglesWith({p, q});
        const int middle = mesh->SplitBar(p, q);
        ASSERT_EQ(middle, n + 1);
        for (const int t : around) {
          // Both halves start from the old corners, which keeps their direction: splitting 1-2 of
          // {1, 2, 3} at 9 gives {1, 9, 3} and {9, 2, 3}.
          std::array<int, 3> nearP = model.triangles[t], nearQ = nearP;
          std::replace(nearP.begin(), nearP.end(), q, middle);
          std::replace(nearQ.begin(), nearQ.end(), p, middle);
          ASSERT_EQ(mesh->GetTriangle(t), nearP);
          model.triangles[t] = nearP;
          // The half near p keeps the old number, and the halves near q get the highest numbers,
          // in the order of around. With triangles 3 and 8 at the edge and 12 as the new maximum,
          // 3 adds 11 and 8 adds 12.
          const int added = mesh->GetMaxTriangleIndex() - static_cast<int>(around.size()) + 1 +
                            static_cast<int>(std::find(around.begin(), around.end(), t) - around.begin());
          model.triangles[added] = nearQ;
        }
      } else {
        VRKMathPoint p = mesh->GetVertexPosition(a);
        p.z += 0.5;
        ASSERT_EQ(mesh->SetVertexPosition(a, p), S_OK);
      }
    }
  }
}

TEST(MeshThreads, AnswerTheFirstQuestionsAtOnce) {
  const support::Shape shape = support::RandomTerrain(60, 10, 5, 2);
  const auto answer = [](const VRKIPolyMesh& mesh) {
    double sum = 0;
    for (int v = 1; v < mesh.GetNbVertices(); v += 37)  // the last one has no triangle
      sum += mesh.GetNormal(v).z * mesh.GetFacetNeighborsOfVertex(v)[0] + mesh.IsBoundaryVertex(v);
    for (int t = 1; t <= mesh.GetMaxTriangleIndex(); t += 41) sum += mesh.GetTriangleNeighbors(t)[t % 3];
    return sum;
  };
  const auto make = [&] {  // some normals are given, and read while the others are made
    const auto made = support::MakeMesh(shape);
    // Twice the step of 37 that answer takes, so every second vertex asked has a given normal: 1,
    // 75, 149 and so on.
    for (int v = 1; v <= made->GetNbVertices(); v += 74) made->SetNormal(v, {0, 0.6, 0.8});
    made->AddVertex({1, 2, 3});
    return made;
  };
  // Comes from a mesh of its own, because asking the shared one here would leave no first question
  // for the threads.
  const double expected = answer(*make());
  const auto mesh = make();
  std::vector<double> found(8);
  // The count has to match the number of threads: with fewer, all of them would wait forever.
  std::barrier start(8);
  {
    // The jthreads join at the end of this block, so all results are written before they are read.
    std::vector<std::jthread> threads;
    for (double& result : found)
      threads.emplace_back([&] {
        start.arrive_and_wait();
        result = answer(*mesh);
      });
  }
  // Every thread adds the same terms in the same order, so the sums can be compared exactly.
  for (const double result : found) EXPECT_EQ(result, expected);
}

TEST(Mesh, RefusesBadInputAndChangesNothing) {
  const std::vector<VRKMathPoint> points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}};
  // A number past the last point, zero, a negative number and a corner named twice.
  const std::vector<std::array<int, 3>> bad[] = {{{1, 2, 5}}, {{0, 1, 2}}, {{-1, 1, 2}}, {{1, 2, 2}}};
  for (const auto& triangles : bad) EXPECT_FALSE(VRKIPolyMesh::New(points, triangles));
  for (const double x : {kNaN, std::numeric_limits<double>::infinity()})
    EXPECT_FALSE(VRKIPolyMesh::New(std::vector<VRKMathPoint>{{0, 0, 0}, {1, 0, 0}, {0, x, 0}}, {}));
  support::Messages messages;
  EXPECT_FALSE(VRKIPolyMesh::New(points, std::vector<std::array<int, 3>>{{1, 2, 3}, {3, 2, 5}}));
  EXPECT_TRUE(messages.Contain("triangle 2 has the corners 3, 2, 5 of 4 points"));

  const auto mesh = VRKIPolyMesh::New(points, std::vector<std::array<int, 3>>{{1, 2, 3}, {3, 2, 4}});
  const std::uint64_t stamp = mesh->GetStamp();
  EXPECT_EQ(mesh->AddVertex({0, 0, kNaN}), 0);
  EXPECT_EQ(mesh->SetVertexPosition(1, {kNaN, 0, 0}), E_FAIL);
  VRKRawCollint list;
  // With four vertices and two triangles, 5 is just past the last vertex, and 1 << 30 would lie
  // far outside any array.
  for (const int number : {-7, 0, 5, 1 << 30}) {
    EXPECT_EQ(mesh->GetTriangle(number), (std::array<int, 3>{}));
    EXPECT_EQ(mesh->GetVertexPosition(number), VRKMathPoint{});
    EXPECT_TRUE(mesh->GetFacetNeighborsOfVertex(number).empty());
    mesh->GetVertexNeighborsOfVertex(number, list);
    EXPECT_EQ(list.Size(), 0);
    EXPECT_EQ(mesh->GetTriangleNeighbors(number), (std::array<int, 3>{}));
    EXPECT_EQ(mesh->GetBar(number, 1), (std::array<int, 2>{}));
    EXPECT_FALSE(mesh->IsEdge(number, 1));
    EXPECT_EQ(mesh->AddTriangle(1, 2, number), 0);
    EXPECT_EQ(mesh->RemoveTriangle(number), E_FAIL);
    EXPECT_EQ(mesh->SetTriangle(number, 1, 2, 3), E_FAIL);
    EXPECT_EQ(mesh->SetTriangle(1, 1, 2, number), E_FAIL);
    EXPECT_EQ(mesh->SplitBar(1, number), 0);
    EXPECT_EQ(mesh->SetVertexPosition(number, {}), E_FAIL);
    EXPECT_EQ(mesh->SetNormal(number, {0, 0, 1}), E_FAIL);
  }
  // Both vertices exist, but they are the far corners of the square, whose diagonal is 2-3.
  EXPECT_EQ(mesh->SplitBar(1, 4), 0);  // no edge
  // An unchanged stamp shows that none of the refused calls above counted as a change.
  EXPECT_EQ(mesh->GetStamp(), stamp);
  // Sides count from 1 here: side 2 of {1, 2, 3} runs from its second corner to its third.
  EXPECT_EQ(mesh->GetBar(1, 2), (std::array{2, 3}));
  EXPECT_EQ(mesh->GetBar(2, 1), (std::array{3, 2}));
}

TEST(Mesh, KeepsGivenNormalsThroughEdits) {
  const auto mesh = support::MakeMesh(support::Patch(1, 1, 2, 2));
  const VRKMathVector given = VRKMathVector{1, 2, 3}.Normalized(), up{0, 0, 1};
  ASSERT_EQ(mesh->SetNormal(2, given), S_OK);
  EXPECT_EQ(mesh->SetNormal(3, {0, kNaN, 1}), E_FAIL);
  const int added = mesh->AddVertex({5, 5, 0});
  EXPECT_EQ(mesh->GetNormal(2), given);
  EXPECT_EQ(mesh->GetNormal(3), up);
  EXPECT_EQ(mesh->GetNormal(added), VRKMathVector{});  // no triangle
  // Lifting vertex 2 tilts the triangles beside it, so the made normal of 3 must follow while the
  // given one of 2 stays.
  mesh->SetVertexPosition(2, {0.5, 0, 7});
  mesh->SplitBar(2, 1);
  EXPECT_EQ(mesh->GetNormal(2), given);
  EXPECT_NE(mesh->GetNormal(3), up);
  mesh->SetNormal(added, 7 * up);  // its length says nothing
  EXPECT_EQ(mesh->GetNormal(added), up);
  const VRKMathVector made = mesh->GetNormal(1);
  // A vector as short as 1e-4 is no direction. It takes the given normal away again, and the
  // vertex returns to the one made from its triangles.
  for (const VRKMathVector& n : {given, 1e-4 * given}) mesh->SetNormal(1, n);  // the last one tells nothing
  EXPECT_FALSE(mesh->HasGivenNormal(1));
  EXPECT_EQ(mesh->GetNormal(1), made);
}

TEST(Mesh, WalksWhatLivedAtTheStart) {
  const auto mesh = support::MakeMesh(support::Patch(1, 1, 2, 1));  // four triangles
  mesh->RemoveTriangle(1);
  std::vector<int> walked;
  // The walk covers 2 to 4 as they stand now. Triangle 3 is removed before its turn and is
  // skipped, and 5 and 6, added on the way, lie beyond the end.
  VRKIPolyMeshTriangleIterator it = mesh->GetTriangleIterator(), other = it;
  for (; !it.IsEnd(); it.Next()) {
    walked.push_back(it.Get());
    mesh->RemoveTriangle(3);
    mesh->AddTriangle(1, 2, 3);
  }
  EXPECT_EQ(walked, (std::vector{2, 4}));
  EXPECT_EQ(other.Get(), 2);  // a copy has its own place
  // Begin takes the range anew, so the added triangles now belong to it.
  it.Begin();
  for (walked.clear(); !it.IsEnd(); it.Next()) walked.push_back(it.Get());
  EXPECT_EQ(walked, (std::vector{2, 4, 5, 6}));
  walked.clear();
  for (const int t : it) walked.push_back(t);  // a range is whole, although the iterator is at its end
  EXPECT_EQ(walked, (std::vector{2, 4, 5, 6}));
  EXPECT_TRUE(it.IsEnd());
  EXPECT_TRUE(VRKIPolyMeshTriangleIterator().IsEnd());
  EXPECT_TRUE(VRKIPolyMesh::New()->GetVertexIterator().IsEnd());
}

// A tip with hundreds of triangles, which come and go: its list moves again and again.
TEST(Mesh, KeepsTheFanOfABusyVertex) {
  constexpr int kRim = 400;
  const auto mesh = VRKIPolyMesh::New();
  mesh->Reserve(kRim + 1, kRim);
  const int tip = mesh->AddVertex({0, 0, 10});
  for (int i = 0; i < kRim; ++i)
    mesh->AddVertex({std::cos(support::kFullTurn * i / kRim), std::sin(support::kFullTurn * i / kRim), 0});
  // A vertex without triangles is on no border. Asking before the first triangle arrives means
  // that the answer has to be kept up through all the additions.
  EXPECT_FALSE(mesh->IsBoundaryVertex(tip));
  Model model;
  std::mt19937 random(1);
  for (int round = 0; round < 6; ++round) {
    for (int i = 0; i < kRim; ++i) {
      // The rim has the vertices 2 to 401, and the last triangle closes it from 401 back to 2.
      const std::array<int, 3> corners{tip, 2 + i, 2 + (i + 1) % kRim};
      model.triangles[mesh->AddTriangle(corners[0], corners[1], corners[2])] = corners;
    }
    ExpectSame(*mesh, model);
    // Removes about seven of eight triangles from mesh and model in one step. The rest stay, so
    // later rounds lay further triangles on the same corners.
    std::erase_if(model.triangles, [&](const auto& entry) {
      return random() % 8u != 0 && mesh->RemoveTriangle(entry.first) == S_OK;
    });
  }
  ExpectSame(*mesh, model);
}

// Hundreds of triangles at each of a few vertices: their lists outgrow their places many times over.
TEST(Mesh, KeepsLongListsOfTriangles) {
  const auto mesh = VRKIPolyMesh::New();
  for (int i = 0; i < 12; ++i) mesh->AddVertex({std::cos(i * 1.0), std::sin(i * 1.7), 0.1 * i});
  EXPECT_FALSE(mesh->IsBoundaryVertex(1));
  Model model;
  std::mt19937 random(3);
  // Only accepted triangles count, as corners drawn twice give 0. In the end 4500 corners share 12
  // vertices, about 375 each.
  while (model.triangles.size() < 1500) {
    const std::array<int, 3> corners{1 + static_cast<int>(random() % 12u),
                                     1 + static_cast<int>(random() % 12u),
                                     1 + static_cast<int>(random() % 12u)};
    if (const int t = mesh->AddTriangle(corners[0], corners[1], corners[2]); t != 0)
      model.triangles[t] = corners;
  }
  ExpectSame(*mesh, model);
}

}  // namespace
