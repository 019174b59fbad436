#include "kernels/algebraic_sphere.h"
#include "kernels/folded_angle.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"
#include "part_surface/facets_on_form.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "system/number_set.h"
#include "system/parallel.h"

namespace {

// A row of a ball is a cone, a coarse triangle or two are a plane, and what is left may be a ball already.
bool MayBePartOfBall(const VRKPolyGeometric2DPatch* patch) {
  constexpr int kFew = 8, kFewOfBall = 32;
  return patch && (patch->IsFreeSurf() || patch->IsFillet() || patch->IsCone() ||
                   patch->GetNbElements() <= (patch->IsSphere() ? kFewOfBall : kFew));
}

class BallFinder {
 public:
  explicit BallFinder(const SegmentationRun& run) : m_Run(run) {}

  // A triangle and its neighbours have six corners, two more than tell a ball.
  bool IsOnBall(int facet) const {
    const VRKRawCollint start = GetStart(facet);
    return start.Size() > 3 && !AreFine(start) && Fit(start).has_value();
  }

  // All triangles round that one which lie on the same ball, and that ball if they show it.
  struct Ball {
    std::optional<CanonicForm> form;
    VRKRawCollint facets;
  };
  Ball Grow(int facet) const {
    Ball ball{std::nullopt, GetStart(facet)};
    for (auto form = Fit(ball.facets); form; form = Fit(ball.facets)) {
      const VRKRawCollint whole = GrowOn(*form, ball.facets);
      if (whole.Size() == ball.facets.Size()) {
        ball.form = form;
        break;
      }
      ball.facets = whole;
    }
    if (!ball.form || !IsShownBy(ball.facets)) ball.form.reset();
    return ball;
  }

 private:
  VRKRawCollint GetStart(int facet) const {
    VRKRawCollint start{facet};
    for (const int next : VRKTrianglesBeside(m_Run.mesh, facet))
      if (MayEnter(next)) start.Append(next);
    return start;
  }
  bool MayEnter(int facet) const {
    return MayBePartOfBall(m_Run.segments.GetPatch(m_Run.segments.GetElementPatch(facet)));
  }
  bool AreFine(const VRKRawCollint& facets) const {
    constexpr double kFine = 5;  // degrees; of balls with finer triangles no row is taken for another form
    return std::ranges::all_of(facets, [&](int facet) {
      return FoldedAngle(m_Run._FacetNormals[facet], m_Run._FacetNormals[facets[1]]) < kFine;
    });
  }
  // None unless all corners lie exactly on it, and all triangles face where it does. Within their rounding
  // the corners of faces that are almost flat lie on balls, too: the triangles have to be clearly inside.
  std::optional<CanonicForm> Fit(const VRKRawCollint& facets) const {
    constexpr double kClearly = 20;
    const auto points = GetPositions(m_Run.mesh, GetVerticesOfFacets(m_Run.mesh, facets));
    const auto sphere = FitAlgebraicSphere(points);
    const double rounding = m_Run.GetRounding(facets, kRounded);
    if (!sphere || GetLargestDistance(*sphere, points) > rounding ||
        GetLargestDistance(*sphere, GetCentres(m_Run, facets)) < kClearly * rounding ||
        !std::ranges::all_of(facets, [&](int facet) {
          return LeansWithForm(m_Run.mesh, {facet}, *sphere, kMostLeanOfCoarse);
        }))
      return std::nullopt;
    return *sphere;
  }
  // The corners of a flat side and the strips beside it may lie on a wide ball, too, but all of them are at
  // the border of these.
  bool IsShownBy(const VRKRawCollint& facets) const {
    constexpr int kFewestInside = 2;
    const VRKRawCollint corners = GetVerticesOfFacets(m_Run.mesh, facets);
    const VRKNumberSet isOwn(facets);
    const auto nbInside = std::ranges::count_if(corners, [&](int corner) {
      return std::ranges::all_of(m_Run.mesh.GetFacetNeighborsOfVertex(corner),
                                 [&](int facet) { return isOwn.Contains(facet); });
    });
    return nbInside >= kFewestInside && corners.Size() >= static_cast<int>(kEnoughVertices) &&
           ShowBall(GetPositions(m_Run.mesh, corners), 3 * m_Run.GetRounding(facets, kRounded));
  }
  bool IsOnOtherBall(int facet, const CanonicForm& form) const {
    constexpr double kSame = 1.01;  // ratio of the radii
    const auto* ball = m_Run.segments.GetPatchOn<SphereValues>(m_Run.segments.GetElementPatch(facet));
    return ball && GetSizeRatio(GetRadii(ball->_Form).first, GetRadii(form).first) > kSame;
  }
  // Where a ball ends at a flat face, the corners of that one stand on it, too.
  VRKRawCollint GrowOn(const CanonicForm& form, const VRKRawCollint& start) const {
    constexpr double kBeyond = 4;  // times the rounding, as few corners do not tell the ball any better
    const double most = kBeyond * m_Run.GetRounding(start, kRounded),
                 deepest = GetDeepestStrip(GetLargestDistance(form, GetCentres(m_Run, start)));
    return VRKWalkTriangles(m_Run.mesh, start, [&](int next) {
      return MayEnter(next) && !IsOnOtherBall(next, form) &&
             GetDistance(form, m_Run._FacetCenters[next]) <= deepest &&
             GetLargestDistance(form, m_Run.mesh.GetTrianglePositions(next)) <= most &&
             LeansWithForm(m_Run.mesh, {next}, form, kMostLeanOfCoarse);
    });
  }

  const SegmentationRun& m_Run;
};

}  // namespace

void FindExactBalls(SegmentationRun& run) {
  const BallFinder finder(run);
  std::vector<char> isOnBall(static_cast<std::size_t>(run.mesh.GetNbTriangles()) + 1);
  VRKParallelFor(1, run.mesh.GetNbTriangles() + 1, [&](int facet) {
    isOnBall[facet] =
        MayBePartOfBall(run.segments.GetPatch(run.segments.GetElementPatch(facet))) && finder.IsOnBall(facet);
  });
  bool hasFound = false;
  VRKNumberSet isTried;
  for (int facet = 1; facet <= run.mesh.GetNbTriangles(); ++facet) {
    if (!isOnBall[facet] || isTried.Contains(facet)) continue;
    const BallFinder::Ball ball = finder.Grow(facet);
    for (const int tried : ball.facets) isTried.Insert(tried);
    if (!ball.form) continue;
    GiveForm(run, ball.facets, *ball.form);
    hasFound = true;
  }
  if (hasFound) AnalyseConnexity(run);  // what is left over may have fallen apart
}
