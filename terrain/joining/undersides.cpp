#include "joining/undersides.h"

#include <algorithm>
#include <optional>

#include "joining/height_range.h"
#include "joining/upright_triangle.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_tree.h"
#include "mesh_tools/triangle_walk.h"
#include "system/parallel.h"

namespace {

using Kind = TerrainPiece::Kind;

// Which way round the surfaces of a piece run for their bodies, and what lies over a point.
class BodySurfaces {
 public:
  BodySurfaces(const TerrainPiece& piece, double hair)
      : m_Piece(piece), m_Mesh(piece.mesh), m_Hair(hair), m_Bodies(piece.bodies.size()) {
    LookAtSides();
    MeasureVolumes();
  }

  double GetArea(int t) const { return VRKFacetDoubledArea(m_Mesh.GetTrianglePositions(t)).z; }
  bool IsSurface(int t) const { return m_Piece.kinds[t] == Kind::Surface; }
  bool IsNarrow(int t) const { return std::ranges::binary_search(m_Piece.narrow, t); }
  bool IsWide(int t) const { return IsSurface(t) && !IsNarrow(t); }
  bool FacesAgainstBody(int t) const { return GetArea(t) * GetBody(t).volume < 0; }
  bool MayBeUnderside(int t) const {
    return IsWide(t) && (GetBody(t).MayCoverItself() || FacesAgainstBody(t));
  }

  // What follows asks the tree.
  void MakeTree() { m_Tree.emplace(m_Mesh); }

  // Cliffs and noisy scans hang over themselves, too: there what is above runs the same way round, or covers
  // a part of the triangle only.
  bool IsUnderItsBody(int t) const {
    const int highest = FindHighestOver(t, GetMiddle(t));
    if (highest == 0) return false;
    if (FacesAgainstBody(t) && GetArea(t) * GetArea(highest) < 0) return true;
    return GetBody(t).MayCoverItself() &&
           HoldsAround(t, [&](const VRKMathPoint& p) { return FindHighestOver(t, p) != 0; });
  }
  bool HasBodyOverMiddle(int t) const { return FindHighestOver(t, GetMiddle(t)) != 0; }

  // What lies over a point: ground or a roof, or what faces against its body, as the roof of a house does
  // that is inside out.
  enum class Cover { Roof, TurnedRoof };
  bool Covers(const VRKMathPoint& p, Cover cover) const {
    const auto hits = m_Tree->GetVerticalHits(p.x, p.y);
    return std::ranges::any_of(hits, [&](const VRKPolyTriangleTree::Hit& hit) {
      return hit.point.z > p.z + m_Hair && IsSurface(hit.triangle) &&
             FacesAgainstBody(hit.triangle) == (cover == Cover::TurnedRoof);
    });
  }

  // Of a triangle's middle, and of points just inside its corners and sides.
  template <class Holds>
  bool HoldsAllOver(int t, Holds&& holds) const {
    return holds(GetMiddle(t)) && HoldsAround(t, holds);
  }

 private:
  struct Body {
    double volume = 0;  // over a level clear below it: positive where its upper side runs counter-clockwise
    bool isOpen = false;
    bool hasBranches = false;  // sides with more than two triangles, or a wall that runs both ways round

    bool MayCoverItself() const { return !isOpen || hasBranches; }
  };

  const Body& GetBody(int t) const { return m_Bodies[m_Piece.bodies[t]]; }
  bool IsPart(int t) const { return m_Piece.kinds[t] != Kind::None; }  // no back of another
  VRKMathPoint GetMiddle(int t) const { return VRKFacetCentroid(m_Mesh.GetTrianglePositions(t)); }

  void LookAtSides() {
    for (const int t : m_Mesh.GetTriangleIterator()) {
      Body& body = m_Bodies[m_Piece.bodies[t]];
      if (!IsPart(t)) {
        body.hasBranches |= UprightTriangle(m_Mesh.GetTrianglePositions(t)).HasUprightSide(m_Hair);
        continue;
      }
      for (int k = 0; k < 3; ++k) {
        const VRKTrianglesBeside beside(m_Mesh, t, k);
        const auto count =
            std::count_if(beside.begin(), beside.end(), [&](int next) { return IsPart(next); });
        body.isOpen |= count == 0;
        body.hasBranches |= count > 1;
      }
    }
  }

  void MeasureVolumes() {
    std::vector<HeightRange> heights(m_Bodies.size());
    for (const int t : m_Mesh.GetTriangleIterator())
      if (IsPart(t))
        for (const VRKMathPoint& p : m_Mesh.GetTrianglePositions(t)) heights[m_Piece.bodies[t]].Add(p.z);
    for (const int t : m_Mesh.GetTriangleIterator()) {
      if (!IsPart(t)) continue;
      const int body = m_Piece.bodies[t];
      const double rise = heights[body].high - heights[body].low,
                   level = heights[body].low - (rise > 0 ? rise : 1);
      const auto [a, b, c] = m_Mesh.GetTrianglePositions(t);
      m_Bodies[body].volume += GetArea(t) * ((a.z - level) + (b.z - level) + (c.z - level));
    }
  }

  // The highest other triangle of its body over a point of a triangle, 0 if there is none.
  int FindHighestOver(int t, const VRKMathPoint& p) const {
    const auto hits = m_Tree->GetVerticalHits(p.x, p.y);
    for (auto hit = hits.rbegin(); hit != hits.rend() && hit->point.z > p.z + m_Hair; ++hit)
      if (hit->triangle != t && IsPart(hit->triangle) && m_Piece.bodies[hit->triangle] == m_Piece.bodies[t])
        return hit->triangle;
    return 0;
  }

  template <class Holds>
  bool HoldsAround(int t, Holds&& holds) const {
    constexpr double kWhole = 0.999;  // of the way from the middle: walls above its sides lean a little
    const std::array<VRKMathPoint, 3> corners = m_Mesh.GetTrianglePositions(t);
    const VRKMathPoint middle = VRKFacetCentroid(corners);
    for (int k = 0; k < 3; ++k)
      if (!holds(Lerp(middle, corners[k], kWhole)) ||
          !holds(Lerp(middle, Lerp(corners[k], corners[(k + 1) % 3], 0.5), kWhole)))
        return false;
    return true;
  }

  const TerrainPiece& m_Piece;
  const VRKIPolyMesh& m_Mesh;
  const double m_Hair;         // what lies nearer is the same surface
  std::vector<Body> m_Bodies;  // by number
  std::optional<VRKPolyTriangleTree> m_Tree;
};

// Two triangles round each piece, seen from above: those over a point tell which pieces may cover it.
VRKPolyPtr<VRKIPolyMesh> MakePlans(const std::vector<TerrainPiece>& pieces) {
  constexpr double kRoom = 0.01;  // of the piece beside it, which decides nothing
  const VRKPolyPtr<VRKIPolyMesh> plans = VRKIPolyMesh::New();
  for (const TerrainPiece& piece : pieces) {
    VRKMathBox box = piece.mesh.GetBoundingBox();
    box.Inflate(kRoom * box.GetDiagonal());
    const VRKMathPoint low = box.GetLowLimit(), high = box.GetHighLimit();
    const int a = plans->AddVertex({low.x, low.y, 0}), b = plans->AddVertex({high.x, low.y, 0}),
              c = plans->AddVertex({high.x, high.y, 0}), d = plans->AddVertex({low.x, high.y, 0});
    plans->AddTriangle(a, b, c);
    plans->AddTriangle(a, c, d);
  }
  return plans;
}

class UndersideFinder {
  using Cover = BodySurfaces::Cover;

 public:
  UndersideFinder(std::vector<TerrainPiece>& pieces, double hair)
      : m_Pieces(pieces), m_Surfaces(pieces.size()), m_Candidates(pieces.size()), m_Found(pieces.size()) {
    ForEachPiece([&](int piece) {
      const BodySurfaces& surfaces = m_Surfaces[piece].emplace(pieces[piece], hair);
      for (const int t : pieces[piece].mesh.GetTriangleIterator())
        if (surfaces.MayBeUnderside(t)) m_Candidates[piece].push_back(t);
    });
  }

  void Run() {
    if (std::ranges::all_of(m_Candidates, [](const auto& list) { return list.empty(); })) return;
    ForEachPiece([&](int piece) { m_Surfaces[piece]->MakeTree(); });
    m_Plans.emplace(*MakePlans(m_Pieces));
    RemoveAll([&](int piece) { return FindUnderTheirBodies(piece); });
    RemoveAll([&](int piece) { return FindUnderOthers(piece); });
    RemoveAll([&](int piece) { return GoOnFromFound(piece); });
  }

 private:
  template <class Visit>
  void ForEachPiece(Visit&& visit) const {
    VRKParallelFor(0, static_cast<int>(m_Pieces.size()), visit);
  }
  // Once all pieces were searched: they ask each other what lies over them.
  template <class Find>
  void RemoveAll(Find&& find) {
    std::vector<VRKRawCollint> found(m_Pieces.size());
    ForEachPiece([&](int piece) { found[piece] = find(piece); });
    ForEachPiece([&](int piece) {
      for (const int t : found[piece]) m_Pieces[piece].kinds[t] = Kind::None;
      m_Found[piece].Append(found[piece]);
    });
  }
  // By triangle of a piece: which of its candidates are wanted?
  template <class IsWanted>
  std::vector<char> Mark(int piece, IsWanted&& isWanted) const {
    const std::vector<int>& candidates = m_Candidates[piece];
    std::vector<char> marks(m_Pieces[piece].kinds.size());
    VRKParallelFor(0, static_cast<int>(candidates.size()),
                   [&](int i) { marks[candidates[i]] = isWanted(candidates[i]) ? 1 : 0; });
    return marks;
  }
  VRKRawCollint GetMarked(int piece, const std::vector<char>& marks) const {
    VRKRawCollint marked;
    for (const int t : m_Candidates[piece])
      if (marks[t] != 0) marked.Append(t);
    return marked;
  }

  VRKRawCollint FindUnderTheirBodies(int piece) const {
    return GetMarked(piece, Mark(piece, [&](int t) { return m_Surfaces[piece]->IsUnderItsBody(t); }));
  }

  // Floors whose roof is in another piece, or a part of it. Where the ground beside them is covered, too,
  // another survey lies over both.
  VRKRawCollint FindUnderOthers(int piece) const {
    std::vector<char> isCovered = Mark(piece, [&](int t) { return IsFloorUnderOthers(piece, t); });
    const std::vector<char> isBesideCovered = Mark(piece, [&](int t) {
      return isCovered[t] != 0 && IsBesideCovered(piece, t, [&](int next) { return isCovered[next] != 0; });
    });
    const VRKRawCollint ground = VRKWalkTriangles(m_Pieces[piece].mesh, GetMarked(piece, isBesideCovered),
                                                  [&](int t) { return isCovered[t] != 0; });
    for (const int t : ground) isCovered[t] = 0;
    return GetMarked(piece, isCovered);
  }

  // A floor faces against its body, or its roof does where the house is inside out.
  bool IsFloorUnderOthers(int piece, int t) const {
    const BodySurfaces& surfaces = *m_Surfaces[piece];
    return surfaces.IsWide(t) &&
           IsCovered(piece, t, surfaces.FacesAgainstBody(t) ? Cover::Roof : Cover::TurnedRoof);
  }

  bool IsCoveredAt(const VRKMathPoint& p, Cover cover = Cover::Roof) const {
    return std::ranges::any_of(m_Plans->GetVerticalHits(p.x, p.y), [&](const VRKPolyTriangleTree::Hit& hit) {
      return m_Surfaces[(hit.triangle - 1) / 2]->Covers(p, cover);
    });
  }
  bool IsCovered(int piece, int t, Cover cover = Cover::Roof) const {
    return m_Surfaces[piece]->HoldsAllOver(t, [&](const VRKMathPoint& p) { return IsCoveredAt(p, cover); });
  }
  // Whether something lies over a part, at least, of the ground beside a triangle.
  template <class IsOfPatch>
  bool IsBesideCovered(int piece, int t, IsOfPatch&& isOfPatch) const {
    const BodySurfaces& surfaces = *m_Surfaces[piece];
    const VRKTrianglesBeside beside(m_Pieces[piece].mesh, t);
    return std::any_of(beside.begin(), beside.end(), [&](int next) {
      return surfaces.IsWide(next) && !isOfPatch(next) &&
             !surfaces.HoldsAllOver(next, [&](const VRKMathPoint& p) { return !IsCoveredAt(p); });
    });
  }

  VRKRawCollint GoOnFromFound(int piece) const {
    return VRKWalkTriangles(m_Pieces[piece].mesh, m_Found[piece],
                            [&](int t, int next) { return GoesOn(piece, t, next); });
  }

  // Slivers of a floor are too narrow to tell what they are, and single triangles may run the other way
  // round. Seen from above they go on from it. So does the ground beside a house whose wall is in another
  // piece, but it has nothing above it.
  bool GoesOn(int piece, int t, int next) const {
    const BodySurfaces& surfaces = *m_Surfaces[piece];
    const VRKIPolyMesh& mesh = m_Pieces[piece].mesh;
    if (!surfaces.IsSurface(next)) return false;
    const auto [a, b] = mesh.GetBar(t, next);
    const bool runsAlike = mesh.CheckBar(a, b);
    if (runsAlike && !surfaces.IsNarrow(next)) return false;
    VRKRawCollint around;
    mesh.GetEdgeTriangles(a, b, around);
    if (around.Size() != 2 || (surfaces.GetArea(t) * surfaces.GetArea(next) > 0) != runsAlike) return false;
    return runsAlike || surfaces.HasBodyOverMiddle(next) ||
           (IsCovered(piece, next) && !IsBesideCovered(piece, next, [](int) { return false; }));
  }

  std::vector<TerrainPiece>& m_Pieces;
  std::vector<std::optional<BodySurfaces>> m_Surfaces;
  std::optional<VRKPolyTriangleTree> m_Plans;
  std::vector<std::vector<int>> m_Candidates;
  std::vector<VRKRawCollint> m_Found;  // undersides that were removed, by piece
};

}  // namespace

void RemoveUndersides(std::vector<TerrainPiece>& pieces, double hair) {
  UndersideFinder(pieces, hair).Run();
}
