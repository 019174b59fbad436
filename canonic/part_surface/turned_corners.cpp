#include "part_surface/turned_corners.h"

#include "mesh/facet_geometry.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"
#include "part_surface/turned_forms.h"

namespace {

// What was done first decides what shows the form: vertices of a part that was chamfered before faceting,
// whole facets of one that was cut afterwards.
class CornerFinder {
 public:
  CornerFinder(const VRKIPolyMesh& mesh, const VRKRawCollint& face, double rounding)
      : m_Mesh(mesh),
        m_Face(face),
        m_IsInFace(face),
        m_Rounding(rounding),
        m_Off(std::max(5 * rounding, kRounded * GetBoxOfFacets(mesh, face).GetDiagonal())) {}

  std::vector<TurnedCorners> Find() const {
    std::vector<TurnedCorners> all;
    const auto plane = GetMeanPlane(m_Mesh, m_Face, VRKFacetNormal(m_Mesh.GetTrianglePositions(m_Face[1])));
    if (!plane) return all;
    const VRKMathVector& normal = plane->GetNormal();
    for (const std::vector<FaceSide>& loop : GetSidesOfFace(m_Mesh, m_Face, normal, m_Rounding)) {
      const std::vector<Fold> folds = GetFolds(loop);
      if (const auto found = FindByVertices(loop, folds, normal)) {
        all.push_back(*found);
        continue;
      }
      for (const std::vector<Fold>& alike : GroupAlikeFolds(folds))
        if (const auto found = FindByFacets(loop, alike, normal)) all.push_back(*found);
    }
    return all;
  }

 private:
  // All vertices stand on a cone that was there before faceting. But flats cut it in hyperbolas, and
  // triangles fan out to these and lean as they run: no facet shows it.
  std::optional<TurnedCorners> FindByVertices(const std::vector<FaceSide>& loop,
                                              const std::vector<Fold>& folds,
                                              const VRKMathVector& normal) const {
    const auto circle = FindCircleOfVertices(folds, normal, m_Off);
    if (!circle || circle->GetDepthOfFacets() <= m_Off) return std::nullopt;
    std::vector<VRKMathPoint> beyond;
    for (const Fold& fold : folds)
      for (const FaceSide* side : {fold.before, fold.after})
        std::ranges::copy(m_Mesh.GetTrianglePositions(side->beyond), std::back_inserter(beyond));
    const auto taper = circle->MeasureTaper(beyond);
    const CanonicForm form = taper ? circle->GetForm(*taper, beyond) : CanonicForm();
    if (!Is<TruncatedCone>(form)) return std::nullopt;
    const double most = GetMostTurn(*circle, *taper);
    const auto corners = Collect(loop, [&](int t) { return StandsOn(form, t, most); });
    if (corners.size() < 2 || EndsLevel(corners, *circle) || GoesOnSmoothly(corners, most) ||
        EndInFacets(corners))
      return std::nullopt;
    return TurnedCorners{circle->GetForm(*taper, GetPoints(corners)), corners};
  }

  // The vertices of a flat may all stand on its cut, but it leans otherwise.
  bool StandsOn(const CanonicForm& form, int triangle, double turn) const {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
    if (std::ranges::any_of(p, [&](const VRKMathPoint& q) { return GetDistance(form, q) > m_Off; }))
      return false;
    const double tilt = std::atan2(2 * m_Off, VRKFacetSmallestHeight(p)),
                 cosine = std::abs(Dot(VRKFacetNormal(p), GetNormal(form, GetMeanPoint(p))));
    return std::acos(std::min(1.0, cosine)) < turn + tilt;
  }

  // A cone or cylinder that was cut after faceting has corners inside it, all along the cuts. But its facets
  // are whole planes, which lean and turn alike.
  std::optional<TurnedCorners> FindByFacets(const std::vector<FaceSide>& loop, const std::vector<Fold>& folds,
                                            const VRKMathVector& normal) const {
    constexpr double kClearly = 8;  // times; else triangles of any round may pass for flat facets, or not
    const auto circle = FitCircleOfFacets(folds, normal, m_Off);
    if (!circle || circle->GetDepthOfFacets() < kClearly * m_Off) return std::nullopt;
    const FacetedForm faceted(m_Mesh, folds, *circle);
    const auto corners = Collect(loop, [&](int t) { return faceted.HasFacet(t); });
    const std::vector<VRKMathPoint> points = GetPoints(corners);
    const CanonicForm form = circle->GetForm(faceted.GetTaper(), points);
    if (IsNothing(form)) return std::nullopt;
    const bool goesHalfRound = static_cast<double>(folds.size()) * circle->turn > VRKPI;
    const bool isCut = corners.size() > 1 ? HaveCutEnds(corners, form, points) && !ArePieces(corners, folds)
                                          : goesHalfRound && !EndsLevel(corners, *circle);
    if (!isCut ||
        (Is<CylinderValues>(form) ? corners.size() < 2
                                  : GoesOnSmoothly(corners, GetMostTurn(*circle, faceted.GetTaper()))))
      return std::nullopt;
    return TurnedCorners{form, corners};
  }

  // The triangles beyond the sides that belong to the form, and what is connected to them.
  template <class BelongsToForm>
  std::vector<VRKRawCollint> Collect(const std::vector<FaceSide>& loop, BelongsToForm&& belongs) const {
    std::vector<VRKRawCollint> corners;
    VRKNumberSet isTaken;
    const auto isOwn = [&](int t) { return !m_IsInFace.Contains(t) && belongs(t); };
    for (const FaceSide& side : loop) {
      if (!side.lean || isTaken.Contains(side.beyond) || !isOwn(side.beyond)) continue;
      corners.push_back(VRKWalkTriangles(m_Mesh, {side.beyond}, isOwn));
      for (const int t : corners.back()) isTaken.Insert(t);
    }
    return corners;
  }
  std::vector<VRKMathPoint> GetPoints(const std::vector<VRKRawCollint>& corners) const {
    std::vector<VRKMathPoint> points;
    for (const VRKRawCollint& corner : corners)
      std::ranges::copy(GetPositions(m_Mesh, GetVerticesOfFacets(m_Mesh, corner)),
                        std::back_inserter(points));
    return points;
  }

  // Strips of a reduced round that are alike have others between them, and all their vertices on the form.
  bool HaveCutEnds(const std::vector<VRKRawCollint>& corners, const CanonicForm& form,
                   std::span<const VRKMathPoint> points) const {
    constexpr double kRounding = 0.4;  // of m_Off, twice what vertices may be off their place
    const auto isCut = [&](const VRKMathPoint& p) { return GetHeight(form, p) < -kRounding * m_Off; };
    return 2 * std::ranges::count_if(points, isCut) >= std::ssize(corners);
  }

  // Of one round, whose vertices are off by more than was allowed for: what turns like their own facets at
  // both of its ends, and is as short, lies between them.
  static bool ArePieces(const std::vector<VRKRawCollint>& corners, const std::vector<Fold>& folds) {
    constexpr double kAsShort = 1.5;  // times
    VRKNumberSet isOwn;
    for (const VRKRawCollint& corner : corners)
      for (const int t : corner) isOwn.Insert(t);
    double longest = 0;
    for (const Fold& fold : folds)
      for (const FaceSide* side : {fold.before, fold.after})
        if (isOwn.Contains(side->beyond)) longest = std::max(longest, side->GetLength());
    for (std::size_t i = 0; i < folds.size(); ++i) {
      const FaceSide* side = folds[i].after;
      if (side == folds[(i + 1) % folds.size()].before && !isOwn.Contains(side->beyond) &&
          side->GetLength() < kAsShort * longest)
        return true;
    }
    return false;
  }

  // The sides on which corners end, but for those at the flat face: visit(triangle, side, triangle beyond).
  template <class Visit>
  void ForEachEnd(const std::vector<VRKRawCollint>& corners, Visit&& visit) const {
    for (const VRKRawCollint& corner : corners) {
      const VRKNumberSet isOwn(corner);
      for (const int t : corner) {
        const std::array<int, 3> beside = m_Mesh.GetTriangleNeighbors(t);
        for (int k = 0; k < 3; ++k)
          if (beside[k] != 0 && !isOwn.Contains(beside[k]) && !m_IsInFace.Contains(beside[k]))
            visit(m_Mesh.GetTrianglePositions(t), k, m_Mesh.GetTrianglePositions(beside[k]));
      }
    }
  }

  // The first row of any round lies on a cone, too, but ends at one depth most of the way round, also where
  // the round was cut in pieces. A cone ends where flats cut it.
  bool EndsLevel(const std::vector<VRKRawCollint>& corners, const FaceCircle& circle) const {
    double whole = 0, level = 0;
    ForEachEnd(corners, [&](const std::array<VRKMathPoint, 3>& p, int k, const auto&) {
      const VRKMathPoint &start = p[k], &end = p[(k + 1) % 3];
      const double own = circle.GetWayRound(start, end);
      whole += own;
      if (std::abs(circle.GetDepth(end) - circle.GetDepth(start)) <= 2 * m_Off) level += own;
    });
    return level > whole / 2;
  }

  // What turns from the cone by less still belongs to it: halfway to the flats, which stand along the axis.
  static double GetMostTurn(const FaceCircle& circle, double taper) {
    constexpr double kSmooth = 1.2;  // times the turn from facet to facet
    return std::max(kSmooth * circle.turn, std::atan(std::abs(taper)) / 2);
  }

  // As below the first row of a ball, where the next one turns by hardly more than its facets do.
  bool GoesOnSmoothly(const std::vector<VRKRawCollint>& corners, double most) const {
    constexpr double kMuch = 0.25;  // of the length
    double length = 0, smooth = 0;
    ForEachEnd(corners, [&](const std::array<VRKMathPoint, 3>& p, int k, const auto& next) {
      const double own = p[k].DistanceTo(p[(k + 1) % 3]);
      length += own;
      if (VRKFacetNormal(p).GetAngleTo(VRKFacetNormal(next)) < most) smooth += own;
    });
    return smooth > kMuch * length;
  }

  // Where the next triangle lies in the same plane, the facet was cut afterwards, and the cone goes on.
  bool EndInFacets(const std::vector<VRKRawCollint>& corners) const {
    bool isInside = false;
    ForEachEnd(corners, [&](const std::array<VRKMathPoint, 3>& p, int, const auto& next) {
      const double height = std::min(VRKFacetSmallestHeight(p), VRKFacetSmallestHeight(next)),
                   turn = VRKFacetNormal(p).GetAngleTo(VRKFacetNormal(next));
      isInside |= turn + std::atan2(m_Off, height) < kAlikeFacets;  // needles face anywhere
    });
    return isInside;
  }

  const VRKIPolyMesh& m_Mesh;
  const VRKRawCollint& m_Face;
  const VRKNumberSet m_IsInFace;
  const double m_Rounding, m_Off;  // by which vertices may be off their place, and off the form
};

}  // namespace

std::vector<TurnedCorners> FindTurnedCorners(const VRKIPolyMesh& mesh, const VRKRawCollint& face,
                                             double rounding) {
  return CornerFinder(mesh, face, rounding).Find();
}
