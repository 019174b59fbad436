/*
 * Sorts the triangles of each mesh into surfaces, walls, seams and those left out, and lists the
 * narrow and the turned ones. MakePieces drives it: kinds, narrow triangles and bodies are found
 * for each piece on its own, undersides are removed, and turned triangles are then told by the
 * sign of their body's area. Seams become walls last, since WallFinder looks at the surfaces of
 * all pieces together. As a neighbour or a search result, triangle 0 means none.
 */
#include "joining/piece.h"

#include <cmath>
#include <optional>

#include "blocks/flat_triangle.h"
#include "joining/undersides.h"
#include "joining/upright_triangle.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/components.h"
#include "mesh_tools/triangle_tree.h"
#include "mesh_tools/triangle_walk.h"
#include "system/parallel.h"

namespace {

using Kind = TerrainPiece::Kind;

// Triangles without width are walls, or lie along a straight border whose points were rounded. There the
// ground ends, or goes on at the same height.
class WallFinder {
 public:
  WallFinder(const std::vector<TerrainPiece>& pieces, double reach) : m_Pieces(pieces), m_Reach(reach) {}

  bool IsWall(const TerrainPiece& piece, int t) {
    const std::array<VRKMathPoint, 3> corners = piece.mesh.GetTrianglePositions(t);
    const UprightTriangle triangle(corners);
    if (triangle.GetRise() < UprightTriangle::kLowest * m_Reach && IsWedgeAtBorder(piece, t)) return false;
    // The surfaces are searched only where no side is exactly upright, as that is the dearer test.
    // One corner farther than the reach from all surfaces is enough for a wall, so without any
    // surface the answer is a wall as well.
    return triangle.HasUprightSide(0) || HasStep(triangle) ||
           !std::ranges::all_of(corners, [&](const VRKMathPoint& p) { return IsOnSurface(p); });
  }

 private:
  // Where ground was cut, two of its points may come to lie over each other: the triangle between them has
  // ground on both sides.
  static bool IsWedgeAtBorder(const TerrainPiece& piece, int t) {
    const std::array<VRKMathPoint, 3> p = piece.mesh.GetTrianglePositions(t);
    const std::array<int, 3> beside = piece.GetNeighbors(t);
    const auto isGround = [&](int next) { return next != 0 && piece.kinds[next] == Kind::Surface; };
    // Looks for an open side whose ends share x and y exactly. The first one found decides: both
    // other sides must have ground beside them.
    for (int k = 0; k < 3; ++k)
      if (beside[k] == 0 && p[k].x == p[(k + 1) % 3].x && p[k].y == p[(k + 1) % 3].y)
        return isGround(beside[(k + 1) % 3]) && isGround(beside[(k + 2) % 3]);
    return false;
  }

  bool HasStep(const UprightTriangle& triangle) {
    const VRKMathPoint &a = triangle.GetStart(), &b = triangle.GetEnd(), middle = Lerp(a, b, 0.5);
    // Makes the offset (x, y) twice the reach long. With a (0, 0), b (10, 0) and a reach of 0.01,
    // away is 0.002 and the offset (0, −0.02), to the right of the way from a to b.
    const double away = 2 * m_Reach / std::hypot(b.x - a.x, b.y - a.y);  // clear of the border
    const double x = away * (b.y - a.y), y = away * (a.x - b.x);
    const std::optional<double> right = FindHeight(middle.x + x, middle.y + y),
                                left = FindHeight(middle.x - x, middle.y - y);
    const HeightRange heights = triangle.GetHeights(0.5);
    // A step needs surfaces on both sides that differ by more than half the triangle's height at
    // its middle. Where that height is 2, surfaces at 10 and 12 make a step, those at 10 and 10.5
    // do not.
    return left && right && std::abs(*left - *right) > (heights.high - heights.low) / 2;
  }

  std::optional<double> FindHeight(double x, double y) {
    const auto hits = GetSurfaces().GetVerticalHits(x, y);
    return hits.empty() ? std::nullopt : std::optional(hits[0].point.z);
  }

  bool IsOnSurface(const VRKMathPoint& p) {
    const VRKPolyTriangleTree::Closest closest = GetSurfaces().GetClosest(p);
    return closest.triangle != 0 && closest.distance <= m_Reach;
  }

  // Built on the first call and kept. It holds surfaces only, so seams may become walls meanwhile,
  // but no triangle may become a surface or cease to be one. No lock guards it, so calls must come
  // from one thread at a time.
  const VRKPolyTriangleTree& GetSurfaces() {
    if (m_Surfaces) return *m_Surfaces;
    const VRKPolyPtr<VRKIPolyMesh> surfaces = VRKIPolyMesh::New();
    for (const TerrainPiece& piece : m_Pieces)
      for (const int t : piece.mesh.GetTriangleIterator()) {
        if (piece.kinds[t] != Kind::Surface) continue;
        const auto [a, b, c] = piece.mesh.GetTrianglePositions(t);
        const int first = surfaces->AddVertex(a), second = surfaces->AddVertex(b);
        surfaces->AddTriangle(first, second, surfaces->AddVertex(c));
      }
    return m_Surfaces.emplace(*surfaces);
  }

  const std::vector<TerrainPiece>& m_Pieces;
  const double m_Reach;
  std::optional<VRKPolyTriangleTree> m_Surfaces;  // of all pieces, once they are asked for
};

// Whether another triangle has the same corners and runs the other way round. Of the two the one that faces
// up counts, of walls the first one.
bool IsBack(const VRKIPolyMesh& mesh, int t) {
  const std::array<int, 3> corners = mesh.GetTriangle(t);
  const double area = VRKFacetDoubledArea(mesh.GetTrianglePositions(t)).z;
  if (area > 0) return false;
  // A triangle with the same corners has side 0 in common as well, so looking beside that one side
  // is enough.
  const VRKTrianglesBeside beside(mesh, t, 0);
  return std::any_of(beside.begin(), beside.end(), [&](int other) {
    const std::array<int, 3> others = mesh.GetTriangle(other);
    // Corners (1, 2, 3) match (3, 2, 1): 1 is found at index 2, and 3 and 2 follow it. Of two such
    // walls numbered 4 and 9, only 9 is the back.
    const int first = VRKFacetCorner(others, corners[0]);
    return first >= 0 && others[(first + 1) % 3] == corners[2] && others[(first + 2) % 3] == corners[1] &&
           (area < 0 || other < t);
  });
}

void FindKinds(TerrainPiece& piece) {
  piece.kinds.resize(static_cast<std::size_t>(piece.mesh.GetMaxTriangleIndex()) + 1);
  for (const int t : piece.mesh.GetTriangleIterator()) {
    const TriangleView view(piece.mesh.GetTrianglePositions(t));
    const bool isSurface = view.IsFromAbove() && view.GetDoubledArea() != 0;
    // Being a back comes before all else. Seam is provisional: MakePieces may still turn it into a
    // wall.
    piece.kinds[t] = IsBack(piece.mesh, t) ? Kind::None : isSurface ? Kind::Surface : Kind::Seam;
  }
}

void FindNarrowTriangles(TerrainPiece& piece, double reach) {
  const VRKIPolyMesh& mesh = piece.mesh;
  const auto isNarrow = [&](int t) {
    return UprightTriangle(mesh.GetTrianglePositions(t)).GetWidth() <= reach;
  };
  // Kinds are not looked at, so the list may hold triangles of kind None, and its readers must
  // check.
  for (const int t : mesh.GetTriangleIterator())
    if (isNarrow(t)) piece.narrow.push_back(t);
}

// Each is numbered by its lowest triangle.
void FindBodies(TerrainPiece& piece) {
  piece.bodies.resize(piece.kinds.size());
  for (const VRKRawCollint& body : VRKPolyMeshComponentOper::Run(piece.mesh))
    for (const int t : body) piece.bodies[t] = *body.begin();
}

void FindTurnedTriangles(TerrainPiece& piece) {
  const VRKIPolyMesh& mesh = piece.mesh;
  std::vector<double> areas(piece.kinds.size());  // of ground and roofs, by body
  for (const int t : mesh.GetTriangleIterator())
    if (piece.kinds[t] == Kind::Surface)
      areas[piece.bodies[t]] += VRKFacetDoubledArea(mesh.GetTrianglePositions(t)).z;
  // Opposite signs give a negative product: in a body whose areas add up to 500, a sliver with
  // −0.001 has turned over. Where the sum is 0, nothing counts as turned.
  for (const int t : piece.narrow)
    if ((piece.kinds[t] == Kind::Surface || piece.kinds[t] == Kind::None) &&
        VRKFacetDoubledArea(mesh.GetTrianglePositions(t)).z * areas[piece.bodies[t]] < 0)
      piece.turned.push_back(t);
}

}  // namespace

std::array<int, 3> TerrainPiece::GetNeighbors(int triangle) const {
  std::array<int, 3> neighbors = mesh.GetTriangleNeighbors(triangle);
  for (int k = 0; k < 3; ++k) {
    // A neighbour of kind None gives way to another triangle at the same side, or to 0. A side
    // shared only with such triangles thus counts as open, and the answer changes with the kinds.
    if (neighbors[k] == 0 || kinds[neighbors[k]] != Kind::None) continue;
    const VRKTrianglesBeside beside(mesh, triangle, k);
    const int* found =
        std::find_if(beside.begin(), beside.end(), [&](int t) { return kinds[t] != Kind::None; });
    neighbors[k] = found != beside.end() ? *found : 0;
  }
  return neighbors;
}

std::vector<TerrainPiece> MakePieces(const std::vector<const VRKIPolyMesh*>& meshes, double reach,
                                     double hair) {
  std::vector<TerrainPiece> pieces;
  for (const VRKIPolyMesh* mesh : meshes) pieces.push_back({*mesh, {}, {}, {}, {}});
  // Each call writes to its own piece only, so no lock is needed.
  VRKParallelFor(0, static_cast<int>(pieces.size()), [&](int number) {
    FindKinds(pieces[number]);
    FindNarrowTriangles(pieces[number], reach);
    FindBodies(pieces[number]);
  });
  RemoveUndersides(pieces, hair);
  VRKParallelFor(0, static_cast<int>(pieces.size()),
                 [&](int number) { FindTurnedTriangles(pieces[number]); });
  int nbTriangles = 0;  // of the pieces before
  for (TerrainPiece& piece : pieces) {
    // Makes the numbers unique across pieces: if 100 is the highest index of the first piece, body
    // 1 of the second becomes 101. This must follow FindTurnedTriangles, which uses them as
    // indices into a list sized for one piece.
    for (int& body : piece.bodies) body += nbTriangles;
    nbTriangles += piece.mesh.GetMaxTriangleIndex();
  }
  WallFinder finder(pieces, reach);
  for (TerrainPiece& piece : pieces)
    for (const int t : piece.narrow)
      if (piece.kinds[t] == Kind::Seam && finder.IsWall(piece, t)) piece.kinds[t] = Kind::Wall;
  return pieces;
}
