#include "growth_of_rounds/round_finder.h"

#include "fillet_sections/conic_fit.h"
#include "growth/flat_regions.h"
#include "growth/form_checks.h"
#include "growth/form_of_surface.h"
#include "growth/seed_growths.h"
#include "growth_of_rounds/blend_section.h"
#include "growth_of_rounds/rolling_ball.h"
#include "growth_of_rounds/straight_round.h"
#include "kernels/form_measure.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"
#include "part_surface/facets_on_form.h"

namespace {

// Of corners from a round on which they lie, by the rounding of their coordinates; shares of its radius.
constexpr double kLeastTolerance = 2e-4, kLargestTolerance = 1e-3;
constexpr int kEnough = 500;  // triangles for a fit
// Fits take long, and the rounds of free curves have no tori. After so many that showed none no more are
// made.
constexpr int kMostInVain = 25;

}  // namespace

bool ShowsRounds(const ExpansionRun& run, double radius) {
  return run._CornerError <= kLargestTolerance * radius;
}

RoundFinder::RoundFinder(ExpansionRun& run, const FilletRegion& blend)
    : m_Run(run),
      m_SignedRadius(FindSignedRadius(run, blend, run._SeedTriangle)),
      m_Tolerance(
          std::max(ShowsRounds(run, blend.radius) ? run._CornerError : 0, kLeastTolerance * blend.radius)) {}

std::optional<RoundFinder::Round> RoundFinder::FindOfAll(const VRKRawCollint& blend) {
  const VRKRawCollint sample = GetSample(blend, kEnough);
  const auto form = FitRound(sample);
  if (!form) return std::nullopt;
  // Through three circles of corners goes some torus of nearly any radius.
  const auto* torus = std::get_if<TorusValues>(&*form);
  if (torus && !HasExactRadius(*form) && !ShowRoundTube(*torus, GetVertexPositions(m_Run, sample)))
    return std::nullopt;
  auto round = MakeRound(*form, m_Run._SeedTriangle, sample);
  if (!round) return std::nullopt;
  m_SignedRadius = std::copysign(GetRadii(*form).first, m_SignedRadius);
  return round;
}

std::optional<RoundFinder::Round> RoundFinder::FindAt(int triangle) {
  if (IsOfFlatFace(m_Run, triangle)) return std::nullopt;
  const std::optional<CylinderValues>& straight = GetStraightRound(m_Run, triangle);
  // The cells of a coarse ring look like straight rounds, too. Few strips even lie on their cylinders.
  const Strips strips = !straight                            ? Strips::None
                        : !HasCornersOn(*straight, triangle) ? Strips::Around
                                                             : Strips::OfItsRound;
  const bool isOnStraight = strips == Strips::OfItsRound;
  if (isOnStraight && !IsRadiusOfBall(straight->radius, GetRadius())) return std::nullopt;
  if (m_NbFitsInVain < kMostInVain && (!isOnStraight || BendsBeyond(*straight, triangle)))
    if (const auto bend = FindBend(triangle, strips)) {
      const auto round = MakeRound(bend->form, triangle, bend->others);
      return round && IsOn(*round, triangle) ? round : std::nullopt;
    }
  return isOnStraight ? MakeRound(*straight, triangle, {triangle}) : std::nullopt;
}

VRKRawCollint RoundFinder::Spread(Round& round, int start) {
  for (VRKRawCollint triangles;;) {
    VRKRawCollint next = VRKWalkTriangles(m_Run._Mesh, {start}, [&](int t) { return IsOn(round, t); });
    if (next.Size() <= triangles.Size()) return triangles;
    triangles = std::move(next);
    const auto form = Refit(m_Run, round.form, GetVertexPositions(m_Run, GetSample(triangles, kEnough)));
    if (!form || !HasExactRadius(*form)) return triangles;
    round.form = *form;
  }
}

bool RoundFinder::HasCornersOn(const CanonicForm& form, int triangle) const {
  return GetDistanceOfTriangle(m_Run, form, triangle) <= m_Tolerance;
}

bool RoundFinder::HasExactRadius(const CanonicForm& form) const {
  constexpr double kAlike = 0.01;
  return std::abs(GetRadii(form).first - GetRadius()) <= kAlike * GetRadius();
}

// Through the nearest triangles, the fewer the smaller the torus may be.
std::optional<RoundFinder::Bend> RoundFinder::FindBend(int triangle, Strips strips) {
  constexpr int kMany = 100;
  // On a fine mesh a dozen triangles are so small that they lie on many tori and balls.
  const double leastArea = std::pow(0.4 * GetRadius(), 2);
  int last = 0;
  for (const int count : {kMany, 30, 12}) {
    VRKRawCollint near = GrowRound(m_Run, triangle, count, [&](int from, int to) {
      if (!IsSmooth(m_Run, from, to) || IsOfFlatFace(m_Run, to)) return false;
      const std::optional<CylinderValues>& other = GetStraightRound(m_Run, to);
      return strips == Strips::OfItsRound ? other && IsRadiusOfBall(other->radius, GetRadius())
                                          : strips == Strips::Around || !other;
    });
    if (std::exchange(last, near.Size()) == near.Size()) continue;
    if (count < kMany && AddUp(m_Run, near).area < leastArea) break;
    // Where less than that runs on smoothly, it is the same from all of its triangles.
    const bool isAll = near.Size() < count && strips == Strips::None;
    if (!isAll || !m_ShowNoTorus.Contains(triangle))
      if (const auto form = FitRound(near); form && HasExactRadius(*form)) {
        m_NbFitsInVain = 0;
        near.Remove({triangle});
        return Bend{*form, std::move(near)};
      }
    if (isAll)
      for (const int t : near) m_ShowNoTorus.Insert(t);
    ++m_NbFitsInVain;
  }
  return std::nullopt;
}

// Whether another straight round of the same radius begins beside the triangle.
bool RoundFinder::BendsBeyond(const CylinderValues& straight, int triangle) {
  constexpr double kSame = 0.001;  // sine
  return std::ranges::any_of(VRKTrianglesBeside(m_Run._Mesh, triangle), [&](int next) {
    if (!IsSmooth(m_Run, triangle, next)) return false;
    const std::optional<CylinderValues>& other = GetStraightRound(m_Run, next);
    return other && Cross(other->axis, straight.axis).Norm() > kSame &&
           IsRadiusOfBall(other->radius, GetRadius());
  });
}

// None where the ball would lie on the other side of the triangle.
std::optional<RoundFinder::Round> RoundFinder::MakeRound(const CanonicForm& form, int triangle,
                                                         const VRKRawCollint& shown) const {
  constexpr double kDeepest = 0.5;  // radii
  const VRKMathPoint middle = VRKFacetCentroid(m_Run._Mesh.GetTrianglePositions(triangle));
  if (Dot(GetNormal(form, middle), m_Run._GeoUtil.GetTriangleNormal(triangle)) * m_SignedRadius >= 0)
    return std::nullopt;
  const double ofShown = GetLargestCentreDistance(m_Run, {OrderedNumbers(shown), form});
  return Round{form, std::min(kDeepest * GetRadius(), GetDeepestStrip(ofShown))};
}

// The low strips on the edge of a thin plate lie on a cylinder, and on many tori as well.
std::optional<CanonicForm> RoundFinder::FitRound(const VRKRawCollint& triangles) const {
  const std::vector<SurfacePoint> surface = GetPlainSurface(m_Run, triangles);
  std::vector<VRKMathPoint> path;  // of the ball's centre
  for (const SurfacePoint& p : surface) path.push_back(p.position + m_SignedRadius * p.normal);
  const auto frame = InertialFrame_P(path);
  if (!frame) return std::nullopt;
  const std::vector<VRKMathPoint> corners = GetVertexPositions(m_Run, triangles);
  const auto cylinder = FitCylinderAlong(FindStraightDirection(surface), frame->centroid, corners);
  return cylinder ? cylinder : FitTorusOrBall(path, *frame, corners);
}

std::optional<CanonicForm> RoundFinder::FitCylinderAlong(const VRKMathVector& direction,
                                                         const VRKMathPoint& centre,
                                                         std::span<const VRKMathPoint> corners) const {
  if (direction == VRKMathVector{}) return std::nullopt;
  const auto cylinder = FitCylinder(FitPoints(corners), {centre, direction, GetRadius()});
  const double exact = std::max(m_Run._CornerError, kExactOfRadius * GetRadius());
  return cylinder && GetLargestDistance(*cylinder, corners) <= exact && StandOnFourLines(*cylinder, corners)
             ? std::optional<CanonicForm>(*cylinder)
             : std::nullopt;
}

// A ball where three edges meet, and its centre stands still.
std::optional<CanonicForm> RoundFinder::FitTorusOrBall(std::span<const VRKMathPoint> path,
                                                       const InertialFrame& frame,
                                                       std::span<const VRKMathPoint> corners) const {
  constexpr int kMostSteps = 200;  // more than corners on a torus need
  const VRKMathVector axis = frame.axes[2];
  const auto ring = VRKPolyP2D_ConicFit2D::Fit(path, {frame.centroid, axis});
  if (!ring) return std::nullopt;
  const auto torus =
      FitTorus(FitPoints(corners), {ring->centre, axis, GetRadius(), ring->radius}, kMostSteps);
  if (!torus || !IsRadiusOfBall(torus->minor, GetRadius())) return std::nullopt;
  const CanonicForm form =
      torus->HasRing() ? CanonicForm(*torus) : GetTrueForm(*torus, {.smallestRing = torus->minor});
  return GetLargestDistance(form, corners) <= m_Tolerance && IsShownBy(form, corners) ? std::optional(form)
                                                                                      : std::nullopt;
}

// Two rims lie on many tori: so corners have to stand on more than two circles along the tube.
bool RoundFinder::IsShownBy(const CanonicForm& form, std::span<const VRKMathPoint> corners) const {
  constexpr double kApart = 0.01;  // radians
  const auto* torus = std::get_if<TorusValues>(&form);
  if (!torus) return ShowBall(corners, m_Tolerance);
  // Beyond the axis a wide tube looks like the outside of a ring. The ball never touches it there.
  if (std::ranges::any_of(corners, [&](const VRKMathPoint& p) { return IsBeyondAxis(*torus, p); }))
    return false;
  std::vector<double> turns = GetTurnsRoundTube(*torus, corners);
  std::ranges::sort(turns);
  int nbCircles = 1;
  for (std::size_t i = 1; i < turns.size(); ++i) nbCircles += turns[i] - turns[i - 1] > kApart;
  return nbCircles > 2;
}

// A face beside the blend may have its corners on the rim. Then it's flat, or its triangles lie farther below
// the round. Slivers lean too much to be told by their normals.
bool RoundFinder::IsOn(const Round& round, int triangle) {
  return HasCornersOn(round.form, triangle) &&
         GetDistance(round.form, VRKFacetCentroid(m_Run._Mesh.GetTrianglePositions(triangle))) <=
             round.deepest &&
         !IsOfFlatFace(m_Run, triangle);
}
