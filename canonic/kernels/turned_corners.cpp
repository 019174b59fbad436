#include "kernels/turned_corners.h"

#include "kernels/exactness.h"
#include "kernels/form_fits.h"
#include "math/matrix.h"
#include "math/plane.h"
#include "mesh_tools/border_sides.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"

namespace {

constexpr double kAlike = 0.02;  // radians
constexpr std::size_t kFewestFolds = 3;

// A side of the flat face, and the facet beyond it.
struct Side {
  VRKMathPoint start, end;
  VRKMathVector outwards;  // in the plane of the face, across the side
  int beyond = 0;          // a triangle of the facet; 0 on the border of the mesh
  double tilt = 0;         // by which rounding may turn that triangle, radians
  // Of the facet from upright, radians; positive where it moves outwards below the face. None where the face
  // goes on.
  std::optional<double> lean = {};

  double GetLength() const { return start.DistanceTo(end); }
};

// The sides of a flat face in their order. What lies on one line is one side, whatever vertices stand there.
class FaceBorder {
 public:
  FaceBorder(const VRKIPolyMesh& mesh, const VRKNumberSet& isInFace, const VRKMathVector& normal,
             double rounding)
      : m_Mesh(mesh), m_IsInFace(isInFace), m_Normal(normal), m_Rounding(rounding) {}

  std::vector<std::vector<Side>> GetLoops(const VRKRawCollint& face) const {
    const VRKBorderSides border(m_Mesh, [&](int t) { return m_IsInFace.Contains(t); });
    std::vector<std::vector<Side>> loops;
    VRKNumberSet isMet;
    for (const int t : face)
      for (int k = 0; k < 3; ++k) {
        VRKTriangleSide side{t, k};
        if (!border.Contains(side) || isMet.Contains(side.GetNumber())) continue;
        std::vector<Side> loop;
        for (; side.triangle != 0 && isMet.Insert(side.GetNumber()); side = border.GetNext(side))
          loop.push_back(MakeSide(side));
        loops.push_back(Straighten(loop));
      }
    return loops;
  }

 private:
  Side MakeSide(const VRKTriangleSide& side) const {
    constexpr double kFlat = 0.09;  // of the normal, about 5 degrees
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(side.triangle);
    const VRKMathPoint &start = p[side.corner], &end = p[(side.corner + 1) % 3];
    Side made{start, end, Cross(end - start, m_Normal).Normalized(), GetFacetBeyond(side)};
    const std::array<VRKMathPoint, 3> beyond = m_Mesh.GetTrianglePositions(made.beyond);
    const VRKMathVector normal = VRKFacetNormal(beyond);
    const double aside = Dot(normal, made.outwards);
    made.tilt = std::atan2(m_Rounding, VRKFacetSmallestHeight(beyond));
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
    return m_Rounding > kAnywhere * VRKFacetSmallestHeight(m_Mesh.GetTrianglePositions(triangle));
  }
  int GetAcrossLongestSide(int triangle, int from) const {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
    const std::array<int, 3> beside = m_Mesh.GetTriangleNeighbors(triangle);
    int next = 0;
    double longest = 0;
    for (int k = 0; k < 3; ++k) {
      const double length = p[k].DistanceTo(p[(k + 1) % 3]);
      if (beside[k] == from || m_IsInFace.Contains(beside[k]) || length <= longest) continue;
      longest = length;
      next = beside[k];
    }
    return next;
  }

  // Without those so short that rounding hides where they lead.
  std::vector<Side> Straighten(const std::vector<Side>& loop) const {
    constexpr double kClear = 0.01;  // radians
    std::vector<Side> straight;
    for (const Side& side : loop)
      if (straight.empty() || !GoesOn(straight.back(), side))
        straight.push_back(side);
      else
        straight.back() = Join(straight.back(), side);
    if (straight.size() > 1 && GoesOn(straight.back(), straight.front())) {
      straight.front() = Join(straight.back(), straight.front());
      straight.pop_back();
    }
    std::erase_if(straight, [&](const Side& side) { return m_Rounding > kClear * side.GetLength(); });
    return straight;
  }
  bool GoesOn(const Side& side, const Side& next) const {
    return next.end != side.start &&
           side.end.DistanceTo(ProjectOnSegment(side.end, side.start, next.end)) <= m_Rounding;
  }
  static Side Join(const Side& side, const Side& next) {
    Side joined = side.GetLength() > next.GetLength() ? side : next;
    joined.start = side.start;
    joined.end = next.end;
    return joined;
  }

  const VRKIPolyMesh& m_Mesh;
  const VRKNumberSet& m_IsInFace;
  const VRKMathVector m_Normal;
  const double m_Rounding;
};

// Where two facets of a cone or cylinder meet at the flat face.
struct Fold {
  const Side *before, *after;
  double turn = 0;  // radians

  const VRKMathPoint& GetPlace() const { return before->end; }
  double GetLength() const { return std::min(before->GetLength(), after->GetLength()); }
  double GetLean() const { return (*before->lean + *after->lean) / 2; }
  double GetTilt() const { return before->tilt + after->tilt; }
};

std::optional<Fold> GetFold(const Side& before, const Side& after) {
  constexpr double kLeast = 1, kMost = 20.5;  // degrees; the smallest facets of cut stones turn by 22.5
  if (!before.lean || !after.lean) return std::nullopt;
  const Fold fold{&before, &after, before.outwards.GetAngleTo(after.outwards)};
  const double turn = fold.turn * VRKRadianToDegree;
  const bool leanAlike = std::abs(*before.lean - *after.lean) < kAlike + fold.GetTilt();
  return leanAlike && turn > kLeast && turn < kMost ? std::optional(fold) : std::nullopt;
}

// Those of one form lean and turn alike. They point to the loop.
std::vector<std::vector<Fold>> GetFolds(const std::vector<Side>& loop) {
  std::vector<std::vector<Fold>> groups;
  for (std::size_t i = 0; i < loop.size(); ++i) {
    const auto fold = GetFold(loop[i], loop[(i + 1) % loop.size()]);
    if (!fold) continue;
    const auto isAlike = [&](const std::vector<Fold>& group) {
      const double lean = std::abs(group[0].GetLean() - fold->GetLean());
      return std::abs(group[0].turn - fold->turn) < kAlike &&
             lean < kAlike + group[0].GetTilt() + fold->GetTilt();
    };
    const auto group = std::ranges::find_if(groups, isAlike);
    (group != groups.end() ? *group : groups.emplace_back()).push_back(*fold);
  }
  return groups;
}

// The circle in the plane of the face on which the folds stand.
struct Circle {
  VRKMathPoint centre;
  double radius = 0;  // negative where the face lies outside of it
};

// An equation for the centre's coordinates and the radius, and by how much it may be off.
struct CircleRow {
  Eigen::Vector3d factors;
  double value, error;

  double GetMiss(const Eigen::Vector3d& circle) const {  // 1 at most where it suits
    return std::abs(factors.dot(circle) - value) / error;
  }
};

std::optional<Eigen::Vector3d> Solve(std::span<const CircleRow> rows) {
  VRKMathNxNFullSymMatrix<3> matrix;
  Eigen::Vector3d right = Eigen::Vector3d::Zero(), found;
  for (const CircleRow& row : rows) {
    const double weight = std::pow(rows[0].error / row.error, 2);
    matrix += weight * row.factors * row.factors.transpose();
    right += weight * row.value * row.factors;
  }
  return matrix.Solve(right, found) ? std::optional(found) : std::nullopt;
}

// Halfway between its two facets each fold faces away from the axis, all from the same distance. Needles on
// the border may have moved a few.
std::optional<Circle> FitCircle(const std::vector<Fold>& folds, const VRKMathVector& normal, double off) {
  constexpr double kStaying = 0.75;  // of them; together they turn once round the circle at most
  double turn = 0;
  for (const Fold& fold : folds) turn += fold.turn;
  if (kStaying * turn > 2 * VRKPI + kAlike) return std::nullopt;
  std::vector<VRKMathPoint> places;
  for (const Fold& fold : folds) places.push_back(fold.GetPlace());
  const VRKMathPlane frame(GetMeanPoint(places), normal);
  double extent = 0;
  for (const VRKMathPoint& p : places) extent = std::max(extent, p.DistanceTo(frame.GetOrigin()));
  std::vector<CircleRow> rows;
  for (const Fold& fold : folds) {
    const VRKMathVector out = (fold.before->outwards + fold.after->outwards).Normalized();
    const auto addRow = [&](const VRKMathVector& d, double ofRadius, double error) {
      rows.push_back({{Dot(d, frame.GetFirstDirection()), Dot(d, frame.GetSecondDirection()), ofRadius},
                      Dot(d, fold.GetPlace() - frame.GetOrigin()),
                      error});
    };
    addRow(out, 1, off);
    addRow(Cross(normal, out), 0, off * std::max(extent / fold.GetLength(), 1.0));
  }
  for (const std::size_t fewest = std::max(2 * kFewestFolds, 3 * rows.size() / 4); rows.size() >= fewest;) {
    const auto found = Solve(rows);
    if (!found) break;
    const auto worst =
        std::ranges::max_element(rows, {}, [&](const CircleRow& r) { return r.GetMiss(*found); });
    if (worst->GetMiss(*found) <= 1) return Circle{frame.EvalPoint((*found)[0], (*found)[1]), (*found)[2]};
    const auto first = rows.begin() + (worst - rows.begin()) / 2 * 2;  // both of its fold
    rows.erase(first, first + 2);
  }
  return std::nullopt;
}

// A cone or cylinder round the normal of the flat face, and what its flat facets are like.
class FacetedForm {
 public:
  FacetedForm(const VRKIPolyMesh& mesh, const std::vector<Fold>& folds, const Circle& circle,
              const VRKMathVector& normal, double off)
      : m_Mesh(mesh),
        m_Circle(circle),
        m_Normal(normal),
        m_Turn(std::ranges::max(folds, {}, &Fold::GetLength).turn),
        m_Shrinkage(std::cos(m_Turn / 2)),
        m_Slope(MeasureSlope(folds)),
        m_Off(off) {}

  // Between the ends of the points. Nothing for a cone whose radii differ by less than facets lie inside: a
  // few triangles that are turned make one of any cylinder.
  CanonicForm GetForm(std::span<const VRKMathPoint> points) const {
    double deepest = 0;
    for (const VRKMathPoint& p : points) deepest = std::max(deepest, std::abs(GetDepth(p)));
    const double taper = MeasureTaper(points).value_or(m_Slope / m_Shrinkage);
    if (std::abs(taper) * deepest <= m_Off)
      return CylinderValues{m_Circle.centre, m_Normal, std::abs(m_Circle.radius)};
    if (std::abs(taper) * deepest <= GetDepthOfFacets()) return {};
    const auto cone = Truncate(ConeValues{m_Circle.centre + m_Circle.radius / taper * m_Normal, m_Normal,
                                          std::atan(std::abs(taper))},
                               points);
    return cone ? CanonicForm(*cone) : CanonicForm();
  }
  double GetTurn() const { return m_Turn; }
  double GetDepthOfFacets() const { return (1 - m_Shrinkage) * std::abs(m_Circle.radius); }
  double GetDepth(const VRKMathPoint& p) const { return Dot(m_Circle.centre - p, m_Normal); }

  // Nothing of it lies outside of the form, or deeper inside than the middle of a whole facet. A flat beside
  // the facets has its corners on the form, too.
  bool HasFacet(int triangle) const {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
    for (int k = 0; k < 3; ++k)
      if (!IsWithin(p[k]) || !IsWithin(Lerp(p[k], p[(k + 1) % 3], 0.5))) return false;
    const double tilt = std::atan2(2 * m_Off, VRKFacetSmallestHeight(p)),
                 lean = std::asin(std::min(1.0, std::abs(Dot(VRKFacetNormal(p), m_Normal))));
    return std::abs(lean - std::atan(std::abs(m_Slope))) < kAlike + tilt;
  }

 private:
  // From the corners of the facets, by how far below the face they lie and how long their sides are.
  double MeasureSlope(const std::vector<Fold>& folds) const {
    double sum = 0, weights = 0;
    for (const Fold& fold : folds)
      for (const Side* side : {fold.before, fold.after})
        for (const VRKMathPoint& p : m_Mesh.GetTrianglePositions(side->beyond)) {
          const double depth = GetDepth(p), weight = depth * std::pow(side->GetLength(), 2),
                       outwards = Dot(p - m_Circle.centre, side->outwards);
          sum += weight * (outwards - m_Circle.radius * m_Shrinkage);
          weights += weight * depth;
        }
    return sum / weights;
  }

  // By which the radius grows per depth, where all points stand on one cone or cylinder: no facet was cut
  // then, and where their rows are staggered, single triangles lean otherwise than the form.
  std::optional<double> MeasureTaper(std::span<const VRKMathPoint> points) const {
    const auto getGrowth = [&](const VRKMathPoint& p) {
      const double distance = Cross(p - m_Circle.centre, m_Normal).Norm();
      return std::copysign(distance, m_Circle.radius) - m_Circle.radius;
    };
    double sum = 0, weights = 0;
    for (const VRKMathPoint& p : points) {
      sum += GetDepth(p) * getGrowth(p);
      weights += std::pow(GetDepth(p), 2);
    }
    const double taper = sum / weights;
    const auto isOn = [&](const VRKMathPoint& p) {
      return std::abs(getGrowth(p) - taper * GetDepth(p)) <= m_Off;
    };
    return std::ranges::all_of(points, isOn) ? std::optional(taper) : std::nullopt;
  }

  bool IsWithin(const VRKMathPoint& p) const {
    constexpr double kDeepest = 1.01;  // times the depth of a facet
    const double taper = m_Slope / m_Shrinkage, cosine = 1 / std::sqrt(1 + taper * taper),
                 radius = cosine * std::abs(m_Circle.radius + GetDepth(p) * taper),
                 height = cosine * Cross(p - m_Circle.centre, m_Normal).Norm() - radius;
    return height <= m_Off && height >= -m_Off - kDeepest * (1 - m_Shrinkage) * radius;
  }

  const VRKIPolyMesh& m_Mesh;
  const Circle m_Circle;
  const VRKMathVector m_Normal;
  const double m_Turn;       // from facet to facet, radians
  const double m_Shrinkage;  // of facets towards the axis
  const double m_Slope;      // by which these move outwards per depth below the face
  const double m_Off;
};

class CornerFinder {
 public:
  CornerFinder(const VRKIPolyMesh& mesh, const VRKRawCollint& face, double rounding)
      : m_Mesh(mesh),
        m_Face(face),
        m_IsInFace(face),
        m_Rounding(rounding),
        m_Off(std::max(5 * rounding, kRounded * GetBoxOfFacets(mesh, face).GetDiagonal())) {}

  std::vector<TurnedCorners> Find() const {
    constexpr double kClearly = 8;  // times; else triangles of any round may pass for flat facets, or not
    std::vector<TurnedCorners> all;
    const auto plane = GetMeanPlane(m_Mesh, m_Face, VRKFacetNormal(m_Mesh.GetTrianglePositions(m_Face[1])));
    if (!plane) return all;
    const VRKMathVector& normal = plane->GetNormal();
    for (const std::vector<Side>& loop : FaceBorder(m_Mesh, m_IsInFace, normal, m_Rounding).GetLoops(m_Face))
      for (const std::vector<Fold>& folds : GetFolds(loop)) {
        const auto circle = FitCircle(folds, normal, m_Off);
        if (!circle) continue;
        const FacetedForm faceted(m_Mesh, folds, *circle, normal, m_Off);
        if (faceted.GetDepthOfFacets() < kClearly * m_Off) continue;
        const std::vector<VRKRawCollint> corners = Collect(faceted, loop);
        const std::vector<VRKMathPoint> points = GetPoints(corners);
        const CanonicForm form = faceted.GetForm(points);
        if (IsNothing(form)) continue;
        const bool goesHalfRound = static_cast<double>(folds.size()) * faceted.GetTurn() > VRKPI;
        const bool isCut = corners.size() > 1
                               ? HaveCutEnds(corners, form, points) && !ArePieces(corners, folds)
                               : goesHalfRound && !EndsLevel(corners, faceted);
        if (isCut && (Is<CylinderValues>(form) ? corners.size() > 1 : !GoesOnSmoothly(corners, faceted)))
          all.push_back({form, corners});
      }
    return all;
  }

 private:
  std::vector<VRKRawCollint> Collect(const FacetedForm& form, const std::vector<Side>& loop) const {
    std::vector<VRKRawCollint> corners;
    VRKNumberSet isTaken;
    const auto isOwn = [&](int t) { return !m_IsInFace.Contains(t) && form.HasFacet(t); };
    for (const Side& side : loop) {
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
      for (const Side* side : {fold.before, fold.after})
        if (isOwn.Contains(side->beyond)) longest = std::max(longest, side->GetLength());
    for (std::size_t i = 0; i < folds.size(); ++i) {
      const Side* side = folds[i].after;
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

  // The first row of any round lies on a cone, too, but it ends at one depth nearly all round: one vertex may
  // stand elsewhere.
  bool EndsLevel(const std::vector<VRKRawCollint>& corners, const FacetedForm& form) const {
    constexpr double kNearlyAll = 0.75;  // of the length
    double length = 0, level = 0;
    ForEachEnd(corners, [&](const std::array<VRKMathPoint, 3>& p, int k, const auto&) {
      const VRKMathPoint &start = p[k], &end = p[(k + 1) % 3];
      const double own = start.DistanceTo(end);
      length += own;
      if (std::abs(form.GetDepth(end) - form.GetDepth(start)) <= 2 * m_Off) level += own;
    });
    return level >= kNearlyAll * length;
  }

  // As below the first row of a ball, where the next one turns by no more than its facets do.
  bool GoesOnSmoothly(const std::vector<VRKRawCollint>& corners, const FacetedForm& form) const {
    constexpr double kSmooth = 1.2;  // times the turn from facet to facet
    constexpr double kMuch = 0.25;   // of the length
    double length = 0, smooth = 0;
    ForEachEnd(corners, [&](const std::array<VRKMathPoint, 3>& p, int k, const auto& next) {
      const double own = p[k].DistanceTo(p[(k + 1) % 3]);
      length += own;
      if (VRKFacetNormal(p).GetAngleTo(VRKFacetNormal(next)) < kSmooth * form.GetTurn()) smooth += own;
    });
    return smooth > kMuch * length;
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
