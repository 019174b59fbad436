#include "joining/undersides.h"

#include <algorithm>

#include "joining/height_range.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_tree.h"
#include "mesh_tools/triangle_walk.h"
#include "system/parallel.h"

namespace {

using Kind = TerrainPiece::Kind;

class UndersideFinder {
 public:
  UndersideFinder(const TerrainPiece& piece, double hair)
      : m_Piece(piece), m_Mesh(piece.mesh), m_Hair(hair), m_Bodies(piece.bodies.size()) {
    MeasureBodies();
  }

  VRKRawCollint Run() const {
    std::vector<int> candidates;
    for (const int t : m_Mesh.GetTriangleIterator())
      if (MayBeUnderside(t)) candidates.push_back(t);
    if (candidates.empty()) return {};
    const VRKPolyTriangleTree tree(m_Mesh);
    std::vector<char> isUnderside(candidates.size());
    VRKParallelFor(0, static_cast<int>(candidates.size()),
                   [&](int i) { isUnderside[i] = IsUnderside(candidates[i], tree) ? 1 : 0; });
    VRKRawCollint found;
    for (std::size_t i = 0; i < candidates.size(); ++i)
      if (isUnderside[i] != 0) found.Append(candidates[i]);
    return VRKWalkTriangles(m_Mesh, std::move(found), [&](int t, int next) { return GoesOn(t, next); });
  }

 private:
  struct Body {
    HeightRange heights;
    double volume = 0;  // over a level clear below it: positive where its upper side runs counter-clockwise
    bool isOpen = false, hasBranches = false;  // sides with more than two triangles

    bool MayCoverItself() const { return !isOpen || hasBranches; }
  };

  bool IsPart(int t) const { return m_Piece.kinds[t] != Kind::None; }  // no back of another
  const Body& GetBody(int t) const { return m_Bodies[m_Piece.bodies[t]]; }
  double GetArea(int t) const { return VRKFacetDoubledArea(m_Mesh.GetTrianglePositions(t)).z; }
  bool FacesAgainstBody(int t) const { return GetArea(t) * GetBody(t).volume < 0; }
  bool MayBeUnderside(int t) const {
    return m_Piece.kinds[t] == Kind::Surface && !std::ranges::binary_search(m_Piece.narrow, t) &&
           (GetBody(t).MayCoverItself() || FacesAgainstBody(t));
  }

  // Slivers of a floor are too narrow to tell what they are, and single triangles may run the other way
  // round. Seen from above they go on from it.
  bool GoesOn(int t, int next) const {
    if (m_Piece.kinds[next] != Kind::Surface) return false;
    const auto [a, b] = m_Mesh.GetBar(t, next);
    const bool runsAlike = m_Mesh.CheckBar(a, b);
    if (runsAlike && !std::ranges::binary_search(m_Piece.narrow, next)) return false;
    VRKRawCollint around;
    m_Mesh.GetEdgeTriangles(a, b, around);
    return around.Size() == 2 && (GetArea(t) * GetArea(next) > 0) == runsAlike;
  }

  void MeasureBodies() {
    for (const int t : m_Mesh.GetTriangleIterator()) {
      if (!IsPart(t)) continue;
      Body& body = m_Bodies[m_Piece.bodies[t]];
      for (const VRKMathPoint& p : m_Mesh.GetTrianglePositions(t)) body.heights.Add(p.z);
      for (int k = 0; k < 3; ++k) {
        const VRKTrianglesBeside beside(m_Mesh, t, k);
        const auto count =
            std::count_if(beside.begin(), beside.end(), [&](int next) { return IsPart(next); });
        body.isOpen |= count == 0;
        body.hasBranches |= count > 1;
      }
    }
    for (const int t : m_Mesh.GetTriangleIterator()) {
      if (!IsPart(t)) continue;
      Body& body = m_Bodies[m_Piece.bodies[t]];
      const double rise = body.heights.high - body.heights.low,
                   level = body.heights.low - (rise > 0 ? rise : 1);
      const auto [a, b, c] = m_Mesh.GetTrianglePositions(t);
      body.volume += GetArea(t) * ((a.z - level) + (b.z - level) + (c.z - level));
    }
  }

  // The highest other triangle of its body over a point of a triangle, 0 if there is none.
  int FindHighestOver(int t, const VRKMathPoint& p, const VRKPolyTriangleTree& tree) const {
    const auto hits = tree.GetVerticalHits(p.x, p.y);
    for (auto hit = hits.rbegin(); hit != hits.rend() && hit->point.z > p.z + m_Hair; ++hit)
      if (hit->triangle != t && IsPart(hit->triangle) && m_Piece.bodies[hit->triangle] == m_Piece.bodies[t])
        return hit->triangle;
    return 0;
  }

  // Cliffs and noisy scans hang over themselves, too: there what is above runs the same way round, or covers
  // a part of the triangle only.
  bool IsUnderside(int t, const VRKPolyTriangleTree& tree) const {
    const int highest = FindHighestOver(t, VRKFacetCentroid(m_Mesh.GetTrianglePositions(t)), tree);
    if (highest == 0) return false;
    if (FacesAgainstBody(t) && GetArea(t) * GetArea(highest) < 0) return true;
    return GetBody(t).MayCoverItself() && IsCoveredWhole(t, tree);
  }

  bool IsCoveredWhole(int t, const VRKPolyTriangleTree& tree) const {
    constexpr double kWhole = 0.999;  // of the way from the middle: walls above its sides lean a little
    const std::array<VRKMathPoint, 3> corners = m_Mesh.GetTrianglePositions(t);
    const VRKMathPoint middle = VRKFacetCentroid(corners);
    const auto isCovered = [&](const VRKMathPoint& p) {
      return FindHighestOver(t, Lerp(middle, p, kWhole), tree) != 0;
    };
    for (int k = 0; k < 3; ++k)
      if (!isCovered(corners[k]) || !isCovered(Lerp(corners[k], corners[(k + 1) % 3], 0.5))) return false;
    return true;
  }

  const TerrainPiece& m_Piece;
  const VRKIPolyMesh& m_Mesh;
  const double m_Hair;         // what lies nearer is the same surface
  std::vector<Body> m_Bodies;  // by number
};

}  // namespace

void RemoveUndersides(TerrainPiece& piece, double hair) {
  for (const int t : UndersideFinder(piece, hair).Run()) piece.kinds[t] = Kind::None;
}
