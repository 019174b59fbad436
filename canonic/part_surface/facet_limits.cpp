#include "part_surface/facet_limits.h"

#include "mesh/facet_geometry.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/facets_on_form.h"

namespace {

constexpr double kClear = 1;  // degrees; a triangle that rounding may turn by more faces anywhere

// Where a triangle may be farthest off a form: its corners, the middles of its sides and its centre.
std::array<VRKMathPoint, 7> GetPlaces(const std::array<VRKMathPoint, 3>& p) {
  return {p[0],
          p[1],
          p[2],
          Lerp(p[0], p[1], 0.5),
          Lerp(p[1], p[2], 0.5),
          Lerp(p[2], p[0], 0.5),
          VRKFacetCentroid(p)};
}

}  // namespace

double FacetLimits::GetWidth(const VRKMathPoint& p) const {
  const auto* cone = std::get_if<TruncatedCone>(&m_Form);
  return cone ? cone->GetRadiusAt(p) : 1;
}

FacetLimits::Lean FacetLimits::GetLean(const Corners& corners, const VRKMathPoint& corner) const {
  const VRKMathVector facet = VRKFacetNormal(corners), normal = GetNormal(m_Form, corner);
  const auto getAngle = [&](double aside) {
    return std::atan2(std::abs(aside), std::abs(Dot(facet, normal))) * VRKRadianToDegree;
  };
  if (Is<SphereValues>(m_Form)) return {0, getAngle(Cross(facet, normal).Norm())};
  const VRKMathVector around = Cross(GetAxis(m_Form), normal).Normalized();
  return {getAngle(Dot(facet, Cross(normal, around))), getAngle(Dot(facet, around))};
}

double FacetLimits::GetTilt(const Corners& corners) const {
  double length = VRKFacetSmallestHeight(corners);
  for (const VRKMathPoint& p : corners) length = std::min(length, GetDistanceFromAxis(m_Form, p));
  return std::atan2(2 * m_Rounding, length) * VRKRadianToDegree;
}

// The rows of a ball widen towards its equator: there a facet is as wide as it is high.
void FacetLimits::LearnWidestOfBall(const Corners& corners) {
  std::array<double, 3> sides{corners[0].DistanceTo(corners[1]), corners[1].DistanceTo(corners[2]),
                              corners[2].DistanceTo(corners[0])};
  std::ranges::sort(sides);
  const double radius = std::get<SphereValues>(m_Form).radius,
               halfDiagonal = std::min(sides[1] / std::sqrt(2.0), radius);  // the longest side is a diagonal
  m_Lean.round = std::max(m_Lean.round, std::asin(halfDiagonal / radius) * VRKRadianToDegree);
  m_Heights.lowest =
      std::min(m_Heights.lowest, std::sqrt(radius * radius - halfDiagonal * halfDiagonal) - radius);
}

void FacetLimits::Learn(int triangle) {
  constexpr double kAlong = 45;  // degrees
  const Corners corners = m_Mesh.GetTrianglePositions(triangle);
  if (GetTilt(corners) > kClear) return;
  Lean largest = m_Lean;
  bool isOn = false;
  const auto learnAt = [&](const VRKMathPoint& p) {
    const Lean lean = GetLean(corners, p);
    largest = {std::max(largest.along, lean.along), std::max(largest.round, lean.round)};
    isOn = true;
  };
  for (int k = 0; k < 3; ++k) {
    const VRKMathPoint &p = corners[k], &next = corners[(k + 1) % 3];
    if (!IsOnForm(p)) continue;
    learnAt(p);
    // A cut may leave a corner anywhere on a side, and there facets of cones lean along the axis, too.
    if (Is<TruncatedCone>(m_Form) && IsOnForm(next)) learnAt(Lerp(p, next, 0.5));
  }
  Heights heights = m_Heights;
  for (const VRKMathPoint& p : GetPlaces(corners)) {
    const double height = GetHeight(m_Form, p);
    heights = {std::min(heights.lowest, height / GetWidth(p)), std::max(heights.highest, height)};
  }
  // Only round the inner half of a torus do facets stand out of their form.
  const bool standsOut = heights.highest > m_Rounding && !Is<TorusValues>(m_Form);
  if (!isOn || standsOut || std::max(largest.along, largest.round) > kAlong) return;
  m_LiesOnWhole.clear();
  m_Lean = largest;
  m_Heights = heights;
  if (Is<SphereValues>(m_Form)) LearnWidestOfBall(corners);
}

bool FacetLimits::IsWithin(const Corners& corners) const {
  constexpr double kSame = 1.01;  // times
  const bool isNear = std::ranges::all_of(GetPlaces(corners), [&](const VRKMathPoint& p) {
    const double height = GetHeight(m_Form, p);
    return height >= kSame * m_Heights.lowest * GetWidth(p) - m_Rounding &&
           height <= kSame * m_Heights.highest + m_Rounding;
  });
  if (!isNear) return false;
  const double tilt = GetTilt(corners);
  return std::ranges::all_of(corners, [&](const VRKMathPoint& p) {
    const Lean lean = GetLean(corners, p);
    return lean.along <= kSame * m_Lean.along + tilt && lean.round <= kSame * m_Lean.round + tilt;
  });
}

// A round that begins smoothly beside the form has its first row of corners hardly inside it. But the round
// goes on from there and runs deeper, while a cut ends a facet.
bool FacetLimits::GoesOnElsewhere(int triangle, int vertex) const {
  constexpr double kSmooth = 30;  // degrees
  const VRKMathVector normal = VRKFacetNormal(m_Mesh.GetTrianglePositions(triangle));
  return std::ranges::any_of(m_Mesh.GetFacetNeighborsOfVertex(vertex), [&](int next) {
    const Corners corners = m_Mesh.GetTrianglePositions(next);
    return next != triangle && VRKFacetNormal(corners).AngleTo(normal) < kSmooth && !IsWithin(corners) &&
           std::ranges::all_of(GetPlaces(corners), [&](const VRKMathPoint& p) {
             return GetHeight(m_Form, p) <= m_Heights.highest + m_Rounding;
           });
  });
}

// Three corners on the form, not in one line, make a facet of any plane. Of a round that begins beside the
// form only the side between them has its corners there.
bool FacetLimits::LiesOnWholeFacet(int triangle) const {
  const auto isFlat = [&](int from, int to) {
    const Corners a = m_Mesh.GetTrianglePositions(from), b = m_Mesh.GetTrianglePositions(to);
    return VRKFacetNormal(a).AngleTo(VRKFacetNormal(b)) <= GetTilt(a) + GetTilt(b) && IsWithin(b);
  };
  if (const auto known = m_LiesOnWhole.find(triangle); known != m_LiesOnWhole.end()) return known->second;
  const VRKRawCollint facet = VRKWalkTriangles(m_Mesh, {triangle}, isFlat);
  const bool isWhole = HasWholeFacet(GetVerticesOfFacets(m_Mesh, facet));
  for (const int t : facet) m_LiesOnWhole.emplace(t, isWhole);
  return isWhole;
}

bool FacetLimits::HasWholeFacet(const VRKRawCollint& vertices) const {
  std::vector<VRKMathPoint> on;
  for (const int vertex : vertices)
    if (const VRKMathPoint p = m_Mesh.GetVertexPosition(vertex); IsOnForm(p)) on.push_back(p);
  return MakeTriangle(on, [&](const Corners& corners) { return GetTilt(corners) <= kClear; });
}

bool FacetLimits::Allow(int triangle) const {
  const auto startsRound = [&](int vertex) {
    return !IsOnForm(m_Mesh.GetVertexPosition(vertex)) && GoesOnElsewhere(triangle, vertex);
  };
  return IsWithin(m_Mesh.GetTrianglePositions(triangle)) &&
         (std::ranges::none_of(m_Mesh.GetTriangle(triangle), startsRound) || LiesOnWholeFacet(triangle));
}
