/*
 * Finds the straight sides round a flat face and the places where two facets of one cone or
 * cylinder may meet there. Border sides are walked into loops, each side with the lean of the
 * facet beyond it, and then joined where they run straight on. Neighbours in a loop are paired
 * into folds by turn and lean, and folds that are alike are grouped. Folds point into the loop
 * they were made from, so it has to outlive them unchanged.
 */
#include "part_surface/flat_face_border.h"

#include "mesh_tools/border_sides.h"
#include "mesh_tools/triangle_walk.h"

namespace {

class FaceBorder {
 public:
  FaceBorder(const VRKIPolyMesh& mesh, const VRKRawCollint& face, const VRKMathVector& normal,
             double rounding)
      : m_Mesh(mesh), m_Face(face), m_IsInFace(face), m_Normal(normal), m_Rounding(rounding) {}

  std::vector<std::vector<FaceSide>> GetLoops() const {
    const VRKBorderSides border(m_Mesh, [&](int t) { return m_IsInFace.Contains(t); });
    std::vector<std::vector<FaceSide>> loops;
    VRKNumberSet isMet;
    for (const int t : m_Face)
      for (int k = 0; k < 3; ++k) {
        VRKTriangleSide side{t, k};
        if (!border.Contains(side) || isMet.Contains(side.GetNumber())) continue;
        std::vector<FaceSide> loop;
        // The walk marks sides as it goes and ends at one already met or where none follows, so no
        // side gets into two loops.
        for (; side.triangle != 0 && isMet.Insert(side.GetNumber()); side = border.GetNext(side))
          loop.push_back(MakeSide(side));
        loops.push_back(Straighten(loop));
      }
    return loops;
  }

 private:
  FaceSide MakeSide(const VRKTriangleSide& side) const {
    constexpr double kFlat = 0.09;  // of the normal, about 5 degrees
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(side.triangle);
    const VRKMathPoint &start = p[side.corner], &end = p[(side.corner + 1) % 3];
    // Needs corners that run counterclockwise about the normal: a side along x with the normal
    // along z then gives -y, while the face lies towards +y.
    FaceSide made{start, end, Cross(end - start, m_Normal).Normalized(), GetFacetBeyond(side)};
    const std::array<VRKMathPoint, 3> beyond = m_Mesh.GetTrianglePositions(made.beyond);
    const VRKMathVector normal = VRKFacetNormal(beyond);
    const double aside = Dot(normal, made.outwards);
    made.tilt = std::atan2(m_Rounding, VRKFacetSmallestHeight(beyond));
    // An upright wall gives 0; a chamfer that falls away at 45 degrees has 0.71 for both products
    // and gives 45. A facet nearly level with the face would divide by almost nothing: it gets no
    // lean, and so makes no fold.
    if (std::abs(aside) > kFlat) made.lean = std::atan(Dot(normal, m_Normal) / aside);
    return made;
  }

  // Needles face anywhere: what lies across them counts.
  int GetFacetBeyond(const VRKTriangleSide& side) const {
    constexpr int kMostNeedles = 8;
    int from = side.triangle, t = m_Mesh.GetTriangleNeighbors(from)[side.corner];
    for (int i = 0; i < kMostNeedles && t != 0 && IsNeedle(t); ++i)
      from = std::exchange(t, GetAcrossLongestSide(t, from));
    return t;
  }
  bool IsNeedle(int triangle) const {
    constexpr double kAnywhere = 0.1;  // radians, by which rounding may turn it
    // With a rounding of 0.001, heights below 0.01 make a needle; without rounding nothing does.
    return m_Rounding > kAnywhere * VRKFacetSmallestHeight(m_Mesh.GetTrianglePositions(triangle));
  }
  int GetAcrossLongestSide(int triangle, int from) const {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
    const std::array<int, 3> beside = m_Mesh.GetTriangleNeighbors(triangle);
    int next = 0;
    double longest = 0;
    for (int k = 0; k < 3; ++k) {
      const double length = p[k].DistanceTo(p[(k + 1) % 3]);
      // Neither back nor into the face, or the walk would miss the facet beyond. Where no way is
      // left, 0 ends it.
      if (beside[k] == from || m_IsInFace.Contains(beside[k]) || length <= longest) continue;
      longest = length;
      next = beside[k];
    }
    return next;
  }

  // Without those so short that rounding hides where they lead.
  std::vector<FaceSide> Straighten(const std::vector<FaceSide>& loop) const {
    constexpr double kClear = 0.01;  // radians
    std::vector<FaceSide> straight;
    for (const FaceSide& side : loop)
      if (straight.empty() || !GoesOn(straight.back(), side))
        straight.push_back(side);
      else
        straight.back() = Join(straight.back(), side);
    // The walk may have begun in the middle of a side. A single side must not be joined to itself.
    if (straight.size() > 1 && GoesOn(straight.back(), straight.front())) {
      straight.front() = Join(straight.back(), straight.front());
      straight.pop_back();
    }
    // Only after joining, since short pieces of a long side count together. At a rounding of
    // 0.001, sides below 0.1 go, and those next to the gap become neighbours.
    std::erase_if(straight, [&](const FaceSide& side) { return m_Rounding > kClear * side.GetLength(); });
    return straight;
  }
  bool GoesOn(const FaceSide& side, const FaceSide& next) const {
    // Measured to the segment, not its line: after a side from 0 to 10, one back to 5 is 5 off and
    // stays separate.
    return next.end != side.start &&
           side.end.DistanceTo(ProjectOnSegment(side.end, side.start, next.end)) <= m_Rounding;
  }
  static FaceSide Join(const FaceSide& side, const FaceSide& next) {
    // The longer piece tells direction and lean more exactly.
    FaceSide joined = side.GetLength() > next.GetLength() ? side : next;
    joined.start = side.start;
    joined.end = next.end;
    return joined;
  }

  const VRKIPolyMesh& m_Mesh;
  const VRKRawCollint& m_Face;
  const VRKNumberSet m_IsInFace;
  const VRKMathVector m_Normal;
  const double m_Rounding;
};

std::optional<Fold> GetFold(const FaceSide& before, const FaceSide& after) {
  // A regular round of 18 sides turns by 20 degrees and passes; one of 17 turns by 21.2 and does
  // not.
  constexpr double kLeast = 1, kMost = 20.5;  // degrees; the smallest facets of cut stones turn by 22.5
  if (!before.lean || !after.lean) return std::nullopt;
  const Fold fold{&before, &after, before.outwards.GetAngleTo(after.outwards)};
  const double turn = fold.turn * VRKRadianToDegree;
  const bool leansLikely = fold.GetDifferenceOfLeans() < fold.turn + fold.GetTilt();
  return leansLikely && turn > kLeast && turn < kMost ? std::optional(fold) : std::nullopt;
}

}  // namespace

std::vector<std::vector<FaceSide>> GetSidesOfFace(const VRKIPolyMesh& mesh, const VRKRawCollint& face,
                                                  const VRKMathVector& normal, double rounding) {
  return FaceBorder(mesh, face, normal, rounding).GetLoops();
}

std::vector<Fold> GetFolds(const std::vector<FaceSide>& loop) {
  std::vector<Fold> folds;
  for (std::size_t i = 0; i < loop.size(); ++i)
    if (const auto fold = GetFold(loop[i], loop[(i + 1) % loop.size()])) folds.push_back(*fold);
  return folds;
}

std::vector<std::vector<Fold>> GroupAlikeFolds(const std::vector<Fold>& folds) {
  std::vector<std::vector<Fold>> groups;
  for (const Fold& fold : folds) {
    if (fold.GetDifferenceOfLeans() >= kAlikeFacets + fold.GetTilt()) continue;
    // Compared with the first fold alone, so that a group cannot drift: turns of 0.10, 0.115 and
    // 0.13 make two groups.
    const auto isAlike = [&](const std::vector<Fold>& group) {
      const double lean = std::abs(group[0].GetLean() - fold.GetLean());
      return std::abs(group[0].turn - fold.turn) < kAlikeFacets &&
             lean < kAlikeFacets + group[0].GetTilt() + fold.GetTilt();
    };
    const auto group = std::ranges::find_if(groups, isAlike);
    (group != groups.end() ? *group : groups.emplace_back()).push_back(fold);
  }
  return groups;
}
