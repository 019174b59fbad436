#include "patch_growing/blend_rounds.h"

#include "fillet_sections/conic_fit.h"
#include "fillet_sections/section_march.h"
#include "fillet_sections/strip_section.h"
#include "kernels/facets_on_form.h"
#include "kernels/form_measure.h"
#include "math/inertial_frame.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/flat_regions.h"
#include "patch_growing/form_checks.h"
#include "patch_growing/form_of_surface.h"
#include "patch_growing/seed_growths.h"

namespace {

// Of corners from a round on which they lie, by the rounding of their coordinates; shares of its radius.
constexpr double kLeastTolerance = 2e-4, kLargestTolerance = 1e-3;

// One of the surfaces on which the ball rolls.
struct Round {
  CanonicForm form;
  double deepest = 0;  // centre of a triangle below it
};

class BlendCompleter {
 public:
  BlendCompleter(ExpansionRun& run, FilletRegion& blend)
      : m_Run(run),
        m_Mesh(run._Mesh),
        m_Blend(blend),
        m_Whole(blend.triangles),
        m_WayToBall(FindWayToBall(run, blend, run._SeedTriangle)),
        m_Tolerance(std::max(run._CornerError, kLeastTolerance * blend.radius)) {}

  // First the rounds of which the blend holds a part, then those that begin beside its border.
  void Run() {
    for (const int t : m_Blend.triangles) AddRoundAt(t);
    for (int i = 1; i <= m_Whole.GetSize(); ++i) {
      const int from = m_Whole.GetNumbers()[i];
      for (const int next : VRKTrianglesBeside(m_Mesh, from))
        if (!m_Whole.Contains(next) && IsSmooth(from, next)) AddRoundAt(next);
    }
    m_Blend.triangles = m_Whole.GetNumbers();
  }

 private:
  static constexpr double kSameRadius = 0.01;  // as the ball's

  void AddRoundAt(int triangle) {
    constexpr int kMostFitsInVain = 25;  // rounds of free curves have no tori
    if (m_NbFitsInVain >= kMostFitsInVain || !m_IsAsked.Insert(triangle) || IsOfFlatFace(m_Run, triangle))
      return;
    auto round = FindRound(triangle);
    if (!round) return;
    const VRKRawCollint triangles = Spread(*round, triangle);
    for (const int t : triangles) m_IsAsked.Insert(t);
    m_Whole.Add(triangles);
    m_Blend.rounds.push_back(round->form);
  }

  // What showed a round may be small: it is fitted anew to all that lies on it until that is no more.
  VRKRawCollint Spread(Round& round, int start) {
    constexpr int kEnough = 500;  // triangles for a fit
    for (VRKRawCollint triangles;;) {
      VRKRawCollint next = VRKWalkTriangles(m_Mesh, {start}, [&](int t) { return IsOn(round, t); });
      if (next.Size() <= triangles.Size()) return triangles;
      triangles = std::move(next);
      const auto form = Refit(m_Run, round.form, GetVertexPositions(m_Run, GetSample(triangles, kEnough)));
      if (!form || !IsRadiusOfBall(GetRadii(*form).first, kSameRadius)) return triangles;
      round.form = *form;
    }
  }

  std::optional<Round> FindRound(int triangle) {
    const std::optional<CylinderValues>& straight = GetStraightRound(m_Run, triangle);
    // The cells of a coarse ring look like straight rounds, too, but don't lie on their cylinders.
    if (straight && GetDistanceOfTriangle(m_Run, *straight, triangle) <= m_Tolerance) {
      constexpr double kSameStraight = 0.04;
      if (!IsRadiusOfBall(straight->radius, kSameStraight)) return std::nullopt;
      return MakeRound(*straight, triangle, {triangle});
    }
    int last = 0;
    for (const int count : {100, 30, 12}) {
      const VRKRawCollint near = GrowRound(m_Run, triangle, count, [&](int from, int to) {
        return IsSmooth(from, to) && !IsOfFlatFace(m_Run, to) && (straight || !GetStraightRound(m_Run, to));
      });
      if (std::exchange(last, near.Size()) == near.Size()) continue;
      if (const auto form = FitTorusOrBall(near)) return MakeRound(*form, triangle, near);
      ++m_NbFitsInVain;
    }
    return std::nullopt;
  }

  std::optional<Round> MakeRound(const CanonicForm& form, int triangle, const VRKRawCollint& shown) {
    constexpr double kDeepest = 0.5;  // radii
    if (!IsOnSideOfBall(form, triangle)) return std::nullopt;
    const double ofShown = GetLargestCentreDistance(m_Run, {OrderedNumbers(shown), form});
    return Round{form, std::min(kDeepest * m_Blend.radius, GetDeepestStrip(ofShown))};
  }

  // A ball where three edges meet, and its centre stands still.
  std::optional<CanonicForm> FitTorusOrBall(const VRKRawCollint& triangles) const {
    constexpr int kMostSteps = 200;        // more than corners on a torus need
    constexpr double kSmallestRing = 0.1;  // of the tube's radius
    std::vector<VRKMathPoint> path;
    for (const SurfacePoint& p : GetPlainSurface(m_Run, triangles))
      path.push_back(p.position + m_WayToBall * p.normal);
    const auto frame = InertialFrame_P(path);
    if (!frame) return std::nullopt;
    const VRKMathVector axis = frame->axes[2];
    const auto ring = VRKPolyP2D_ConicFit2D::Fit(path, {frame->centroid, axis});
    if (!ring) return std::nullopt;
    const std::vector<VRKMathPoint> corners = GetVertexPositions(m_Run, triangles);
    const auto torus =
        FitTorus(FitPoints(corners), {ring->centre, axis, m_Blend.radius, ring->radius}, kMostSteps);
    if (!torus || !IsRadiusOfBall(torus->minor, kSameRadius)) return std::nullopt;
    const CanonicForm form = GetTrueForm(*torus, {.smallestRing = kSmallestRing * torus->minor});
    return GetLargestDistance(form, corners) <= m_Tolerance && IsShownBy(form, corners) ? std::optional(form)
                                                                                        : std::nullopt;
  }

  // Two rims lie on many tori: so corners have to stand on more than two circles along the tube.
  bool IsShownBy(const CanonicForm& form, std::span<const VRKMathPoint> corners) const {
    constexpr double kApart = 0.01;  // radians
    const auto* torus = std::get_if<TorusValues>(&form);
    if (!torus) return ShowBall(corners, m_Tolerance);
    std::vector<double> turns = GetTurnsRoundTube(*torus, corners);
    std::ranges::sort(turns);
    int nbCircles = 1;
    for (std::size_t i = 1; i < turns.size(); ++i) nbCircles += turns[i] - turns[i - 1] > kApart;
    return nbCircles > 2;
  }

  // A face beside the blend may have its corners on the rim. Then it's flat, or its triangles lie farther
  // below the round. Slivers lean too much to be told by their normals.
  bool IsOn(const Round& round, int triangle) {
    return GetDistanceOfTriangle(m_Run, round.form, triangle) <= m_Tolerance &&
           GetDistance(round.form, VRKFacetCentroid(m_Mesh.GetTrianglePositions(triangle))) <=
               round.deepest &&
           !IsOfFlatFace(m_Run, triangle);
  }

  bool IsOnSideOfBall(const CanonicForm& form, int triangle) const {
    const VRKMathPoint middle = VRKFacetCentroid(m_Mesh.GetTrianglePositions(triangle));
    return Dot(GetNormal(form, middle), m_Run._GeoUtil.GetTriangleNormal(triangle)) * m_WayToBall < 0;
  }

  bool IsRadiusOfBall(double radius, double share) const {
    return std::abs(radius - m_Blend.radius) <= share * m_Blend.radius;
  }

  bool IsSmooth(int from, int to) const {
    return m_Run._GeoUtil.GetTriangleNormal(from).GetAngleTo(m_Run._GeoUtil.GetTriangleNormal(to)) <
           kSmoothAngle;
  }

  ExpansionRun& m_Run;
  const VRKIPolyMesh& m_Mesh;
  FilletRegion& m_Blend;
  OrderedNumbers m_Whole;
  const double m_WayToBall, m_Tolerance;
  VRKNumberSet m_IsAsked;
  int m_NbFitsInVain = 0;
};

}  // namespace

const std::optional<CylinderValues>& GetStraightRound(ExpansionRun& run, int triangle) {
  if (const auto* known = run._StraightRounds.Find(triangle)) return *known;
  const auto round = FindRoundOfStrips(run._Mesh, triangle);
  if (!round) return run._StraightRounds.Add({&triangle, 1}, std::nullopt);
  const SectionOnVertex& section = round->section;
  return run._StraightRounds.Add(
      {&*round->triangles.begin(), static_cast<std::size_t>(round->triangles.Size())},
      round->isStraight ? std::optional(CylinderValues{section._Center, section._Axis, section._Radius})
                        : std::nullopt);
}

bool IsOfFlatFace(ExpansionRun& run, int triangle) {
  constexpr int kMostInStrip = 2;
  return GetFlatRegion(run, triangle).triangles.Size() > kMostInStrip;
}

// Farther away, rounds that the growth has taken may bend the other way.
double FindWayToBall(const ExpansionRun& run, const FilletRegion& blend, int seed) {
  constexpr double kSameRadius = 0.04;
  const std::array<int, 3> corners = run._Mesh.GetTriangle(seed);
  double atSeed = 0, all = 0;
  for (const SectionOnVertex& section : blend.sections) {
    if (section._Vertex == 0) continue;
    const double height = Dot(section._Center - run._Mesh.GetVertexPosition(section._Vertex),
                              run._GeoUtil.GetVertexNormal(section._Vertex));
    all += height;
    if (std::abs(section._Radius - blend.radius) <= kSameRadius * blend.radius &&
        std::ranges::find(corners, section._Vertex) != corners.end())
      atSeed += height;
  }
  return std::copysign(blend.radius, atSeed != 0 ? atSeed : all);
}

void CompleteBlend(ExpansionRun& run, FilletRegion& blend) {
  // Under more noise no corners lie on one round.
  if (run._CornerError <= kLargestTolerance * blend.radius) BlendCompleter(run, blend).Run();
}
