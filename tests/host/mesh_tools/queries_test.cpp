/*
 * Compares the answers of the triangle tree, the plane section and the shortest-path operator with
 * answers worked out here by slower or exact means. Tree queries are held against a scan of all
 * triangles, cuts against the known length and number of their wires, and paths against a
 * relaxation of all mesh edges. The shapes come from the support generators, and the random
 * generators have fixed seeds. The tree is built once for a mesh and then only asked, while the
 * path operator keeps state: its starts and end must be set before a run, and the path is read
 * after a run that returned 0.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "mesh_tools/geodesic.h"
#include "mesh_tools/plane_section.h"
#include "mesh_tools/triangle_tree.h"
#include "support/terrains.h"
#include "system/parallel.h"

namespace {

using support::MakeMesh;

// Nearest point of a triangle, by halving its plane and sides: no code in common with the tree.
double DistanceToTriangle(const VRKMathPoint& p, const std::array<VRKMathPoint, 3>& t) {
  // Projects p on the line through a and b and holds the result between the ends. With a =
  // (0,0,0), b = (2,0,0) and p = (3,1,0) the share is 6 / 4 = 1.5, held to 1, so the distance is
  // that to b, √2. A side of no length takes share 0 instead of dividing by zero.
  const auto toSegment = [&](const VRKMathPoint& a, const VRKMathPoint& b) {
    const VRKMathVector d = b - a;
    const double s = d.SquareNorm() > 0 ? std::clamp(Dot(p - a, d) / d.SquareNorm(), 0.0, 1.0) : 0;
    return (p - (a + s * d)).Norm();
  };
  double best = std::min({toSegment(t[0], t[1]), toSegment(t[1], t[2]), toSegment(t[2], t[0])});
  // The normal is left at its full length, twice the triangle's area. Where it is zero there is no
  // plane to project on, and the nearest side is the whole answer.
  const VRKMathVector n = Cross(t[1] - t[0], t[2] - t[0]);
  if (n.SquareNorm() == 0) return best;
  // Dividing by the squared length makes up for the unscaled normal in both factors. For n =
  // (0,0,4) and p at height 3 above the plane, 12 / 16 * 4 takes off exactly 3.
  const VRKMathPoint foot = p - Dot(p - t[0], n) / n.SquareNorm() * n;
  bool isInside = true;
  // The foot is inside if it lies to the left of all three sides, seen against the normal. On a
  // side itself both answers give the same distance, so >= does no harm.
  for (int k = 0; k < 3; ++k) isInside &= Dot(Cross(t[(k + 1) % 3] - t[k], foot - t[k]), n) >= 0;
  return isInside ? (p - foot).Norm() : best;
}

TEST(TriangleTree, FindsWhatTryingAllTrianglesFinds) {
  for (const auto& shape : {support::Icosphere(10, 3), support::RandomTerrain(20, 1, 6, 4),
                            support::Moved(support::Torus(8, 3, 30, 15), {1000, 2000, 0})}) {
    const auto mesh = support::MakeMeshWithGaps(shape);
    const VRKPolyTriangleTree tree(*mesh);
    const VRKMathBox box = mesh->GetBoundingBox();
    const VRKMathVector size = box.GetHighLimit() - box.GetLowLimit();
    std::mt19937 random(3);
    // Shares below 0 and above 1 put points up to 0.3 of the box's size outside it, so the search
    // also starts from places that no triangle is near.
    std::uniform_real_distribution<double> unit(-0.3, 1.3);
    for (int i = 0; i < 1500; ++i) {
      VRKMathPoint p = box.GetLowLimit() +
                       VRKMathVector{unit(random) * size.x, unit(random) * size.y, unit(random) * size.z};
      const int vertex = 1 + i % mesh->GetNbVertices();
      // On a vertex all triangles around it are at distance 0. Such a tie must go to the first
      // triangle in the vertex's own list, which is checked below.
      const bool isOnVertex = i % 5 == 0;
      if (isOnVertex) p = mesh->GetVertexPosition(vertex);
      double best = VRKMathInfinite;
      for (const int t : mesh->GetTriangleIterator())
        best = std::min(best, DistanceToTriangle(p, mesh->GetTrianglePositions(t)));
      const auto closest = tree.GetClosest(p);
      ASSERT_NEAR(closest.distance, best, 1e-12 * box.GetDiagonal() + 1e-13);
      if (isOnVertex) {
        EXPECT_EQ(closest.triangle, mesh->GetFacetNeighborsOfVertex(vertex)[0]);
      }
      const auto corners = mesh->GetTrianglePositions(closest.triangle);
      // Rebuilds the point from its weights as an offset from the first corner. The term for k = 0
      // is zero, so the first weight is tested only for its sign, and the other two decide the
      // place.
      VRKMathVector weighted;
      for (int k = 0; k < 3; ++k) {
        EXPECT_GE(closest.weights[k], 0);
        weighted += closest.weights[k] * (corners[k] - corners[0]);
      }
      EXPECT_LT((corners[0] + weighted - closest.point).Norm(), 1e-12 * box.GetDiagonal() + 1e-12);
    }
  }
  // Triangle 0 stands for no answer: an empty mesh has no nearest triangle, and neither has a
  // point with a coordinate that is not a number.
  EXPECT_EQ(VRKPolyTriangleTree(*VRKIPolyMesh::New()).GetClosest({1, 2, 3}).triangle, 0);
  const auto mesh = MakeMesh(support::Patch(1, 1, 2, 2));
  const VRKPolyTriangleTree tree(*mesh);
  EXPECT_EQ(tree.GetClosest({std::nan(""), 0, 0}).triangle, 0);
  // A tree belongs to the mesh as it was when the tree was built. Moving a single vertex must be
  // enough for it to disown the mesh.
  EXPECT_TRUE(tree.IsFor(*mesh));
  mesh->SetVertexPosition(1, {-1, 0, 0});
  EXPECT_FALSE(tree.IsFor(*mesh));
}

// Through the inside, vertices and edges of a terrain: exactly the triangles whose closed plan holds the
// point.
TEST(TriangleTree, HitsATerrainWithEveryVerticalLine) {
  const auto mesh = MakeMesh(support::RandomTerrain(16, 1, 3, 6));
  const VRKPolyTriangleTree tree(*mesh);
  std::mt19937 random(4);
  for (int i = 0; i < 3000; ++i) {
    // Coordinates are tenths from 0 to 16, so many points fall on grid lines and some on vertices.
    // One in three has y equal to x, which puts it on the line through the cells' corners.
    const double x = static_cast<double>(random() % 161u) / 10,
                 y = i % 3 == 0 ? x : static_cast<double>(random() % 161u) / 10;
    // Inside a triangle the count is 1, on a side shared by two it is 2, and on a vertex it is the
    // number of triangles around it. The tree must report them all, not just one.
    std::size_t expected = 0;
    for (const int t : mesh->GetTriangleIterator()) {
      const auto p = mesh->GetTrianglePositions(t);
      bool isInside = true;
      for (int k = 0; k < 3; ++k) {
        const VRKMathPoint &a = p[k], &b = p[(k + 1) % 3];
        isInside &=
            (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x) >= 0;  // exact: sides of length 1 and √2
      }
      expected += isInside;
    }
    const auto hits = tree.GetVerticalHits(x, y);
    ASSERT_GE(hits.size(), 1u);
    EXPECT_EQ(hits.size(), expected) << x << ' ' << y;
    for (const auto& hit : hits)
      EXPECT_LT(DistanceToTriangle(hit.point, mesh->GetTrianglePositions(hit.triangle)), 1e-12);
  }
  // Just past the border at 16 there must be no hit: any tolerance in the tree has to be smaller
  // than 0.001.
  EXPECT_TRUE(tree.GetVerticalHits(16.001, 3).empty());
}

// Two corners and a point between them: rounding alone gives the triangle an area.
TEST(TriangleTree, HitsSliversAtTheHeightOfTheirSide) {
  std::mt19937 random(8);
  std::uniform_real_distribution<double> place(0, 100), share(0.1, 0.9);
  int nbHits = 0;
  for (int i = 0; i < 20000; ++i) {
    // Near 5e6 neighbouring doubles are about 1e-9 apart, so the middle point is rounded off the
    // line from a to b by about that much. This is the false area that the test needs.
    const VRKMathVector far{4e5, 5e6, 0};
    const VRKMathPoint a = VRKMathPoint{place(random), place(random), place(random)} + far,
                       b = VRKMathPoint{place(random), place(random), place(random)} + far,
                       middle = Lerp(a, b, share(random));
    const auto mesh = MakeMesh({{a, b, middle}, {{1, 2, 3}}});
    // One place is on the long side, one is the middle corner and one is on a short side. A height
    // worked out by dividing by the tiny area could be far off, so it is compared with the height
    // of the place itself.
    const double t = share(random);
    const VRKMathPoint q = Lerp(a, b, t);
    for (const VRKMathPoint& p : {q, middle, Lerp(a, middle, t)})
      for (const auto& hit : VRKPolyTriangleTree(*mesh).GetVerticalHits(p.x, p.y)) {
        EXPECT_LT(std::abs(hit.point.z - p.z), 1e-4) << i;
        // Rounding may put a place beside the sliver, so a miss is no error. The total, out of
        // 60000 lines, shows that the height check did run often enough to mean something.
        ++nbHits;
      }
  }
  EXPECT_GT(nbHits, 1000);
}

// Over and on an edge both of its triangles are equally near, and a vertical line meets them at one height:
// the lower number comes first.
TEST(TriangleTree, GivesTheLowestOfEquallyNearTriangles) {
  const auto mesh = support::MakeMeshWithGaps(support::Renumbered(support::RandomTerrain(12, 0.7, 3, 8), 2));
  const VRKPolyTriangleTree tree(*mesh);
  int nbEdges = 0;
  for (const int t : mesh->GetTriangleIterator())
    for (int k = 0; k < 3; ++k) {
      const int other = mesh->GetTriangleNeighbors(t)[k];
      // Takes an inner edge only from its triangle with the lower number. A side without a
      // neighbour has 0 there and is passed over too.
      if (other < t) continue;
      const auto p = mesh->GetTrianglePositions(t);
      const auto q = mesh->GetTrianglePositions(other);
      const VRKMathPoint middle = Lerp(p[k], p[(k + 1) % 3], 0.5);
      // The sum of both unit normals lies in the plane that halves the angle between the
      // triangles, so a point moved along it stays equally far from both.
      const VRKMathVector outwards =
          Cross(p[1] - p[0], p[2] - p[0]).Normalized() + Cross(q[1] - q[0], q[2] - q[0]).Normalized();
      const VRKMathPoint above = middle + 1e-3 * outwards, below = middle - 1e-3 * outwards;
      // On the outer side of a fold the nearest place is the edge itself, which both triangles
      // share, so the tie is exact. On the inner side the feet lie within the two faces, nearer
      // and equal only up to rounding. The larger distance picks the outer side.
      const auto closest =
          std::max(tree.GetClosest(above), tree.GetClosest(below),  // on a ridge or in a valley
                   [](const auto& a, const auto& b) { return a.distance < b.distance; });
      EXPECT_EQ(closest.triangle, t);
      const auto hits = tree.GetVerticalHits(middle.x, middle.y);
      if (hits.size() != 2) continue;  // the middle was rounded off the edge
      EXPECT_EQ(hits[0].triangle, t);
      EXPECT_EQ(hits[1].triangle, other);
      EXPECT_EQ(hits[0].point, hits[1].point);
      ++nbEdges;
    }
  // Guards against a pass in which nearly all edges were left out by the jump above.
  EXPECT_GT(nbEdges, 200);
}

TEST(TriangleTreeThreads, AnswerAllAtOnce) {
  const auto mesh = MakeMesh(support::Torus(8, 3, 60, 30));
  const VRKPolyTriangleTree tree(*mesh);
  // The place depends on nothing but i, so the loop below can ask the same questions again, one
  // after the other.
  const auto place = [](int i) {
    return VRKMathPoint{9 * std::sin(i + 1.0), 9 * std::cos(2.0 * i + 1), 3 * std::sin(0.1 * i)};
  };
  constexpr int kPlaces = 4000;
  std::vector<VRKPolyTriangleTree::Closest> closest(kPlaces);
  std::vector<std::size_t> nbHits(kPlaces);
  // Threads share only the tree, which is read. Each call writes to the elements of its own i, so
  // the results need no lock. The vectors have their full size beforehand, as growing them here
  // would move them under other threads.
  VRKParallelFor(0, kPlaces, [&](int i) {
    closest[i] = tree.GetClosest(place(i));
    nbHits[i] = tree.GetVerticalHits(place(i).x, place(i).y).size();
  });
  for (int i = 0; i < kPlaces; ++i) {
    const auto alone = tree.GetClosest(place(i));
    ASSERT_EQ(closest[i].triangle, alone.triangle);
    ASSERT_EQ(closest[i].point, alone.point);
    ASSERT_EQ(nbHits[i] % 2, 0u);  // in and out of a closed shape
    ASSERT_EQ(nbHits[i], tree.GetVerticalHits(place(i).x, place(i).y).size());
  }
}

// A closed wire does not repeat its first point at the end, so the piece from last to first is
// added. It must have at least one point for that. Writing i + 1 < size keeps an open wire without
// points from wrapping below zero.
double GetLength(const VRKPolyPlaneMeshIntersector::Wire& wire) {
  double length = 0;
  for (std::size_t i = 0; i + 1 < wire.points.size(); ++i)
    length += wire.points[i].position.DistanceTo(wire.points[i + 1].position);
  return length + (wire.closed ? wire.points.back().position.DistanceTo(wire.points.front().position) : 0);
}

TEST(PlaneSection, CutsKnownShapes) {
  VRKPolyPlaneMeshIntersector intersector;
  // The second round repeats all cuts millions of units from the origin, where rounding is
  // coarser. Plane and sphere move together, so the expected wires stay the same.
  for (const VRKMathVector& offset : {VRKMathVector{}, VRKMathVector{612345.678, -4812345.678, 1234.5}}) {
    const auto sphere = MakeMesh(support::Moved(support::LatitudeSphere(10, 60, 30), offset));
    const auto cut = [&](double z) {
      return intersector.Intersect({VRKMathPoint{0, 0, z} + offset, {0, 0, 1}}, *sphere);
    };
    for (const double z : {0.0, 0.3, 10 * std::sin(support::kFullTurn / 60), -7.0}) {
      const auto wires = cut(z);
      ASSERT_EQ(wires.size(), 1u) << z;
      EXPECT_TRUE(wires[0].closed);
      // A cut at height z has radius √(100 − z²): for z = −7 that is √51, about 7.14, and a length
      // of about 44.9. The wire is made of straight pieces, hence the tolerance of 0.6 percent.
      const double circle = support::kFullTurn * std::sqrt(100 - z * z);
      EXPECT_NEAR(GetLength(wires[0]), circle, 0.006 * circle);
      // What lies above is on the left, seen from outside: the wire runs counter-clockwise seen from above.
      const VRKMathPoint a = wires[0].points[0].position - offset, b = wires[0].points[1].position - offset;
      EXPECT_GT(a.x * b.y - a.y * b.x, 0);
    }
    EXPECT_TRUE(cut(10.5).empty());
  }

  // A plane that touches a torus along its tube cuts it in two circles of the major radius (Villarceau 1848).
  constexpr double kMajor = 10, kMinor = 4;
  const auto torus = MakeMesh(support::Torus(kMajor, kMinor, 240, 120));
  // The sine of the tilt is 4 / 10, about 23.6 degrees. The plane holds the x axis and passes
  // through the torus centre.
  const double tilt = std::asin(kMinor / kMajor);
  int nbPoints = 0;
  for (const auto& wire : intersector.Intersect({{0, 0, 0}, {0, -std::sin(tilt), std::cos(tilt)}}, *torus))
    for (const auto& point : wire.points) {
      ++nbPoints;
      const VRKMathPoint& p = point.position;
      // The two circles have their centres at x = 4 and x = −4. On the x axis the torus has points
      // at 14, which is 10 from the first centre, and at 6, which is 10 from the second. A point
      // has to fit only one of them.
      const double toFirst = p.DistanceTo({kMinor, 0, 0}), toSecond = p.DistanceTo({-kMinor, 0, 0});
      EXPECT_LT(std::min(std::abs(toFirst - kMajor), std::abs(toSecond - kMajor)),
                0.1);  // the root of the facets' error where the circles cross
    }
  EXPECT_GT(nbPoints, 400);

  // Along grid edges and diagonals of a flat patch: one wire of full length.
  const auto patch = MakeMesh(support::Patch(10, 10, 10, 10));
  // All four planes pass through (5,5): x = 5, y = 5, x = y and x + y = 10. A plane along an edge
  // touches the triangles on both of its sides, yet the piece must come out once. The diagonal
  // normals are not of unit length.
  for (const VRKMathVector& normal :
       {VRKMathVector{1, 0, 0}, VRKMathVector{0, -1, 0}, VRKMathVector{-1, 1, 0}, VRKMathVector{1, 1, 0}}) {
    const auto wires = intersector.Intersect({{5, 5, 0}, normal}, *patch);
    ASSERT_EQ(wires.size(), 1u);
    EXPECT_FALSE(wires[0].closed);
    EXPECT_NEAR(GetLength(wires[0]), normal.x * normal.y == 0 ? 10 : std::sqrt(200), 1e-12);
  }
}

// The triangle that runs from a to b cut in two there, with hardly any area between it and its neighbour.
support::Shape WithSliver(support::Shape shape, const VRKMathPoint& a, const VRKMathPoint& b) {
  // Shapes number their vertices from 1, while the points are stored from 0.
  const auto isAt = [&](int v, const VRKMathPoint& p) { return shape.points[v - 1].DistanceTo(p) < 1e-9; };
  // Looks for the side in the direction from a to b. A neighbour that is turned the same way runs
  // along it from b to a and is not taken. The shape must have such a triangle, since the result
  // is used without asking.
  const auto cut = std::ranges::find_if(shape.triangles, [&](const auto& t) {
    return (isAt(t[0], a) && isAt(t[1], b)) || (isAt(t[1], a) && isAt(t[2], b)) ||
           (isAt(t[2], a) && isAt(t[0], b));
  });
  while (!isAt((*cut)[0], a)) std::ranges::rotate(*cut, cut->begin() + 1);
  // These are copies, so they keep the old corners when the triangle is overwritten below.
  const auto [from, to, third] = *cut;
  shape.points.push_back(Lerp(a, b, 0.3) + VRKMathVector{1e-10, 1e-10, 0});
  const int middle = static_cast<int>(shape.points.size());
  *cut = {from, middle, third};
  // The halves leave the sides from–middle and middle–to open, and the sliver closes them while
  // keeping from–to for the neighbour, so the surface stays closed. This comes last because
  // growing the list may invalidate the iterator to the cut triangle.
  shape.triangles.insert(shape.triangles.end(), {{middle, to, third}, {from, to, middle}});
  return shape;
}

// Bodies that share corners: each has a wire of its own, also one that is inside out, and so has a body whose
// triangles are partly there twice. A sliver on the side that they share leads nowhere else.
TEST(PlaneSection, KeepsTouchingBodiesApart) {
  const support::Shape box = support::Box(1, 1, 1, 3), beside = support::Moved(box, {1, 1, 0});
  const support::Shape split = WithSliver(support::Box(1, 1, 1, 1), {1, 1, 0}, {1, 1, 1});
  support::Shape twice = box;
  for (std::size_t i = 0; i < box.triangles.size(); i += 7) twice.triangles.push_back(box.triangles[i]);
  // Four boxes round an empty square, each touching two others along an upright edge. Following
  // the wrong wire at such an edge would lead on to the next box.
  const support::Shape ring =
      support::Joined(support::Joined(box, beside),
                      support::Joined(support::Moved(box, {2, 0, 0}), support::Moved(box, {1, -1, 0})));
  const struct {
    support::Shape shape;
    long nbBodies;
  } cases[] = {{support::Joined(box, beside), 2},
               {ring, 4},
               {support::Joined(box, support::Moved(box, {1, 0, 0})), 2},
               {support::Joined(box, support::Inverted(beside)), 2},
               {support::Joined(split, support::Moved(support::Box(1, 1, 1, 1), {1, 1, 0})), 2},
               {twice, 1}};
  for (const auto& [shape, nbBodies] : cases)
    for (std::uint32_t seed = 1; seed <= 5; ++seed) {
      // Several numberings are tried because the choice at a shared corner must not depend on
      // which vertex or triangle has the lower number.
      const support::Shape whole = support::Renumbered(support::Welded(shape), seed);
      const auto wires = VRKPolyPlaneMeshIntersector().Intersect({{0, 0, 0.4}, {0, 0, 1}}, *MakeMesh(whole));
      // A cut through one unit box is a square of length 4. One wire run through two boxes would
      // be longer and would not be counted, so the count falls short as soon as bodies are mixed
      // up.
      EXPECT_EQ(
          std::ranges::count_if(
              wires, [](const auto& wire) { return wire.closed && std::abs(GetLength(wire) - 4) < 1e-9; }),
          nbBodies)
          << &shape - &cases[0].shape;
    }
}

TEST(Geodesic, FindsTheShortestWayAlongEdges) {
  // The patch lies far off and shares no vertex with the terrain, so its vertices cannot be
  // reached from vertex 40.
  const auto mesh = MakeMesh(support::Joined(support::RandomTerrain(12, 1, 2, 1),
                                             support::Moved(support::Patch(1, 1, 1, 1), {50, 0, 0})));
  const int n = mesh->GetNbVertices();
  // Bellman and Ford: relax all edges until nothing changes.
  std::vector<double> distances(static_cast<std::size_t>(n) + 1, VRKMathInfinite);
  distances[40] = 0;
  for (bool isChanged = true; isChanged;) {
    isChanged = false;
    for (const int t : mesh->GetTriangleIterator())
      for (int k = 0; k < 6; ++k) {
        const int a = mesh->GetTriangle(t)[k % 3], b = mesh->GetTriangle(t)[(k + (k < 3 ? 1 : 2)) % 3];
        const double d = distances[a] + mesh->GetVertexPosition(a).DistanceTo(mesh->GetVertexPosition(b));
        // The small margin keeps rounding from counting as progress. An infinite d is not less
        // than anything, so vertices not yet reached pass nothing on.
        if (d < distances[b] - 1e-12) {
          distances[b] = d;
          isChanged = true;
        }
      }
  }
  VRKPolyMeshGeodesicOperator geodesic(*mesh);
  geodesic.SetStartExtremity(40);
  for (int v = 1; v <= n; ++v) {
    geodesic.SetEndExtremity(v);
    const bool isReachable = distances[v] < VRKMathInfinite;
    // Run answers 0 if the end was reached and 1 if not. The start is among the ends too, with a
    // way of length 0 and a single vertex.
    ASSERT_EQ(geodesic.Run(), isReachable ? 0 : 1);
    if (!isReachable) continue;
    VRKRawCollint path;
    EXPECT_NEAR(geodesic.GetShortestPath(path), distances[v], 1e-9);
    const std::vector<int> vertices(path.begin(), path.end());
    EXPECT_EQ(vertices.front(), 40);
    EXPECT_EQ(vertices.back(), v);
    // Adds up the path anew, so that a right length cannot hide a wrong path.
    double length = 0;
    for (std::size_t i = 0; i + 1 < vertices.size(); ++i) {
      EXPECT_TRUE(mesh->IsEdge(vertices[i], vertices[i + 1]));
      length += mesh->GetVertexPosition(vertices[i]).DistanceTo(mesh->GetVertexPosition(vertices[i + 1]));
    }
    EXPECT_NEAR(length, distances[v], 1e-9);
  }
  geodesic.SetEndExtremity(n + 1);
  EXPECT_EQ(geodesic.Run(), 1);

  // From several starts to the nearest of several ends: the shortest of all ways.
  const std::vector<int> starts{40, 3, 77};
  const auto isWanted = [](int v) { return v % 29 == 0; };
  double shortest = VRKMathInfinite;
  VRKRawCollint path;
  // One run for each start gives the reference. The run from all starts together must find the
  // same minimum, compared without any tolerance.
  for (const int start : starts) {
    geodesic.SetStartExtremity(start);
    if (geodesic.RunToNearest(isWanted) == 0) shortest = std::min(shortest, geodesic.GetShortestPath(path));
  }
  geodesic.SetStartExtremities(starts);
  ASSERT_EQ(geodesic.RunToNearest(isWanted), 0);
  EXPECT_EQ(geodesic.GetShortestPath(path), shortest);
}

TEST(TriangleTree, HoldsThePartOfAMeshThatItIsGiven) {
  const auto mesh = MakeMesh(support::Patch(10, 10, 10, 10));
  // Numbers that name no triangle, here 0 and 9999, must be passed over. The queries may then
  // answer only with 3 or 50, even where other triangles of the mesh are nearer.
  const VRKPolyTriangleTree tree(*mesh, std::vector{3, 0, 50, 9999});
  const auto closest = tree.GetClosest({9, 9, 1});
  EXPECT_EQ(closest.triangle, 50);
  EXPECT_EQ(tree.GetClosest({0, 0, 1}).triangle, 3);
}

}  // namespace
