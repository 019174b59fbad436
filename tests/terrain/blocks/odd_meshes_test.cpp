// Drop paths on meshes as real data and edits leave them.
#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "VRKPolyFlatAreaTilter.h"
#include "blocks/drop_path.h"
#include "mesh/facet_geometry.h"
#include "support/terrains.h"

namespace {

using Path = std::vector<PathElem>;

// Spoils a mesh at a triangle.
struct Defect {
  const char* name;
  // Takes the position of the triangle in the list, from 0. It may add or remove points and
  // triangles.
  std::function<void(support::Shape&, std::size_t triangle)> apply;
};

// Triangles hold vertex numbers from 1, hence the − 1 at each access to the points. Since
// neighbours share their vertices, moving a point spoils the triangles around it too.
const Defect kDefects[] = {
    {"hole", [](support::Shape& s,
                std::size_t t) { s.triangles.erase(s.triangles.begin() + static_cast<std::ptrdiff_t>(t)); }},
    {"needle: a corner on the side opposite",
     [](support::Shape& s, std::size_t t) {
       const auto [a, b, c] = s.triangles[t];
       s.points[a - 1] = Lerp(s.points[b - 1], s.points[c - 1], 0.5);
     }},
    {"two vertices at one place",
     [](support::Shape& s, std::size_t t) {
       s.points[s.triangles[t][0] - 1] = s.points[s.triangles[t][1] - 1];
     }},
    {"wall",
     [](support::Shape& s, std::size_t t) {
       VRKMathPoint& p = s.points[s.triangles[t][0] - 1];
       p = {s.points[s.triangles[t][1] - 1].x, s.points[s.triangles[t][1] - 1].y, p.z};
     }},
    {"third triangle on an edge", [](support::Shape& s, std::size_t t) {
       const auto [a, b, c] = s.triangles[t];
       // The new point lies on the line from a through c, 0.7 of that length beyond c and 3
       // higher. After it is added, the number of points is also its vertex number, which the new
       // triangle on the edge of a and b uses.
       s.points.push_back(Lerp(s.points[a - 1], s.points[c - 1], 1.7) + VRKMathVector{0, 0, 3});
       s.triangles.push_back({b, a, static_cast<int>(s.points.size())});
     }}};

// No neighbour lies further down (up).
bool IsExtremum(const VRKIPolyMesh& mesh, int vertex, int flag) {
  // Heights that are equal are told apart by x and y, as LocalCmpPoint does, so a plateau does not
  // make every vertex on it an extremum. A vertex without neighbours counts as one.
  const VRKMathPoint p = mesh.GetVertexPosition(vertex);
  VRKRawCollint neighbours;
  mesh.GetVertexNeighborsOfVertex(vertex, neighbours);
  return std::none_of(neighbours.begin(), neighbours.end(), [&](int neighbour) {
    const VRKMathPoint q = mesh.GetVertexPosition(neighbour);
    return flag == VRKPolyDropPathOnTerrainOperator::kDescending ? VRKPolyRingOperator::LocalCmpPoint(q, p)
                                                                 : VRKPolyRingOperator::LocalCmpPoint(p, q);
  });
}

void ExpectComplete(const VRKIPolyMesh& mesh, const Path& path, int flag) {
  // A drop may have no elements, and then there is no end to look at.
  if (path.empty()) return;
  for (std::size_t i = 1; i < path.size(); ++i) {
    // Each element must start exactly where the one before ended, both as a point in space and as
    // a place on the mesh; no tolerance is granted.
    EXPECT_EQ(path[i].m_Start.m_Point, path[i - 1].m_End.m_Point);
    EXPECT_EQ(path[i].m_Start.m_Pos, path[i - 1].m_End.m_Pos);
  }
  // On a vertex the walk may stop only at the border or at an extremum. Elsewhere it may stop only
  // where no triangle lies on the other side, which is the border again.
  const PointPos& end = path.back().m_End.m_Pos;
  EXPECT_TRUE(end.m_Kind == PointPos::OnVertex
                  ? mesh.IsBoundaryVertex(end.m_Index) || IsExtremum(mesh, end.m_Index, flag)
                  : !GetTwinPosition(mesh, end));
}

// Every start in every triangle is taken, and the walk ends in a pit (on a peak) or at the border.
TEST(DropPath, TakesAnyStartOnOddMeshes) {
  for (const Defect& defect : kDefects)
    for (std::uint32_t seed = 1; seed <= 3; ++seed) {
      SCOPED_TRACE(defect.name);
      support::Shape shape = support::PlateauTerrain(8, 10, 8, 1, seed);
      std::mt19937 random(seed);
      // The number of triangles is read anew each time, since a defect may have removed or added
      // one. Later defects can fall on triangles that are already spoilt.
      for (int i = 0; i < 6; ++i) defect.apply(shape, random() % shape.triangles.size());
      const auto mesh = support::MakeMesh(shape);
      ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*mesh, VRKGetDefaultTolerance())->Run(), S_OK);
      const auto kinds = VRKPolyCriticalMorseIndexOperator::CreateInstance2(*mesh);
      VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
      // Only a bare pointer is handed over. kinds is declared before drop and is therefore
      // destroyed after it.
      drop.SetIndexOpe(kinds.get());  // the drop path's own takes no edge of three triangles
      drop.ChangeSlopeTestStatus(false);
      ASSERT_EQ(drop.Init(), S_OK);

      for (const int t : mesh->GetTriangleIterator()) {
        const auto p = mesh->GetTrianglePositions(t);
        const VRKMathPoint middle = VRKFacetCentroid(p);
        for (const int flag : {0, 1}) {
          // Ten starts for each triangle: its middle and, for each corner, the corner itself, the
          // middle of the side that follows, and a point 0.2 % of the way from the middle to the
          // corner. With both flags that makes 20 walks.
          std::vector<VRKMathPoint> starts{middle};
          for (int k = 0; k < 3; ++k) {
            starts.push_back(p[k]);
            starts.push_back(Lerp(p[k], p[(k + 1) % 3], 0.5));
            starts.push_back(Lerp(p[k], middle, 0.998));
          }
          for (const VRKMathPoint& start : starts) {
            EXPECT_TRUE(drop.GetPointPositionInTriangle(start, t));
            Path path;
            EXPECT_EQ(drop.Run(start, t, flag, path), S_OK);
            ExpectComplete(*mesh, path, flag);
          }
        }
      }
    }
}

// The ends of an edge with three triangles have no kind of their own: drops end there.
TEST(DropPath, EndsAtAStrayTriangle) {
  support::Shape shape = support::HillyTerrain(20, 10, 60, 3);
  const auto [a, b, c] = shape.triangles[410];
  shape.points.push_back(Lerp(shape.points[a - 1], shape.points[c - 1], 1.7) + VRKMathVector{0, 0, 3});
  shape.triangles.push_back({b, a, static_cast<int>(shape.points.size())});
  const auto mesh = support::MakeMesh(shape);
  // Here the operator keeps its own kinds of vertices. The test asks only that every drop
  // succeeds, not that it ends in a pit, on a peak or at the border.
  VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(drop.Init(), S_OK);
  for (const int v : mesh->GetVertexIterator())
    for (const int flag : {0, 1}) {
      Path path;
      EXPECT_EQ(drop.Run(v, flag, path), S_OK) << v;
    }
}

TEST(DropPath, RefusesPlacesThatTheMeshHasNot) {
  const auto mesh = support::MakeMesh(support::RandomTerrain(4, 10, 5, 1));
  VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(drop.Init(), S_OK);
  // Vertex numbers run from 1 to 25 here. The positions on an edge lack their corners, name
  // corners that no triangle has, or go from corner 0 to 2, against the way round, in which 2 is
  // followed by 0.
  for (const PointPos& position :
       {PointPos::AtVertex(0), PointPos::AtVertex(999), PointPos::Inside(-3), PointPos{PointPos::OnEdge, 1},
        PointPos{PointPos::OnEdge, 1, 7, 8}, PointPos{PointPos::OnEdge, 1, 0, 2}}) {
    Path path;
    EXPECT_EQ(drop.Run(PathPoint{{5, 5, 5}, position}, 1, path), E_FAIL);
    EXPECT_TRUE(path.empty());
  }
  Path path;
  ASSERT_EQ(drop.Run(13, 1, path), S_OK);
  // Init has taken stock of the mesh as it was before. After the split the new vertex is refused,
  // and so is 13, from which a drop succeeded just now, because the triangles around it have
  // changed.
  const int added = mesh->SplitBar(13, 14);  // the operator knows nothing of it
  EXPECT_EQ(drop.Run(added, 1, path), E_FAIL);
  EXPECT_EQ(drop.Run(13, 1, path), E_FAIL);
}

// 0 inside the triangle, 1 on its nearest side, 2 on its nearest corner.
TEST(DropPath, PlacesStartsAsItsOwnerSays) {
  const auto mesh = support::MakeMesh(support::Patch(10, 10, 1, 1));
  VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  const auto p = mesh->GetTrianglePositions(1);
  // The largest weight, 0.6, makes corner 0 the nearest. The smallest, 0.1, belongs to corner 2,
  // so the nearest side is the one opposite to it, from corner 0 to 1.
  const VRKMathPoint point = p[0] + (0.3 * (p[1] - p[0]) + 0.1 * (p[2] - p[0]));  // weights 0.6, 0.3, 0.1
  const PointPos expected[] = {PointPos::Inside(1), MakePointOnEdge(*mesh, 1, 0, 0).m_Pos,
                               PointPos::AtVertex(mesh->GetTriangle(1)[0]), PointPos::Inside(1)};
  // Mode 3 is none of those listed and must be taken like 0.
  for (int mode = 0; mode < 4; ++mode) {
    drop.m_PositionModeSelector = [&](const VRKMathPoint&, int) { return mode; };
    const PointPos position = drop.GetPointPositionInTriangle(point, 1);
    EXPECT_EQ(position.m_Kind, expected[mode].m_Kind);
    EXPECT_EQ(position.m_Index, expected[mode].m_Index);
    EXPECT_EQ(position.m_CornerI, expected[mode].m_CornerI);
  }
}

}  // namespace
