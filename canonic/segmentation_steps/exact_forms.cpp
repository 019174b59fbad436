#include <unordered_map>

#include "kernels/folded_angle.h"
#include "kernels/torus_start.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"
#include "part_surface/facets_on_form.h"
#include "segmentation_steps/form_choice.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/start_circles.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"
#include "system/number_set.h"
#include "system/parallel.h"

namespace {

// Any two rings of corners lie on tori, and on one with any further corner. So more than that one must stand
// between the rings. No more of them than that: the torus is exact, and the triangles are left over from all
// simpler forms, whereas a click for a torus has to rule these out by more circles.
bool StandOnThreeRings(std::vector<double> turns) {  // radians round the tube
  constexpr double kSameRing = 0.01;
  constexpr std::size_t kFewestBetween = 3;
  std::ranges::sort(turns);
  std::vector<std::size_t> rings;  // numbers of corners
  for (std::size_t i = 0; i < turns.size(); ++i)
    if (i > 0 && turns[i] - turns[i - 1] <= kSameRing)
      ++rings.back();
    else
      rings.push_back(1);
  std::ranges::sort(rings, std::greater());
  const std::size_t inTwoRings = rings[0] + (rings.size() > 1 ? rings[1] : 0);
  return turns.size() - inTwoRings >= kFewestBetween;
}

bool IsSure(const TorusValues& torus, std::span<const VRKMathPoint> points) {
  return StandOnThreeRings(GetTurnsRoundTube(torus, points)) && ShowRoundTube(torus, points);
}

// The mirror images of two rings lie on a torus through these: so do the sides of a turned bar.
bool IsMoreThanMirrored(const TorusValues& torus, std::span<const VRKMathPoint> points) {
  std::vector<double> turns = GetTurnsRoundTube(torus, points);
  for (double& turn : turns) turn = std::abs(std::remainder(turn, 2 * VRKPI));
  return StandOnThreeRings(turns);
}

// All triangles face away from the tube, or all towards it. On a torus through the corners of a rounded block
// the flat sides face the other way than the rounds.
bool FacesOneWay(const SegmentationRun& run, const VRKRawCollint& facets, const CanonicForm& torus) {
  constexpr double kHardlyAny = 0.01;  // of the area
  double outwards = 0, inwards = 0;
  for (const int facet : facets) {
    VRKMathVector normal;
    for (const VRKMathPoint& p : run.mesh.GetTrianglePositions(facet)) normal += GetNormal(torus, p);
    (Dot(normal, run._FacetNormals[facet]) > 0 ? outwards : inwards) += run._FacetAreas[facet];
  }
  return std::min(outwards, inwards) <= kHardlyAny * (outwards + inwards);
}

constexpr int kFewestOfTorus = 16;  // triangles; a chamfered pin has 14
constexpr int kMostOfTorus = 2000;  // finer ones are found by how they bend

bool IsExactTorus(const SegmentationRun& run, const PatchShape& shape, const TorusValues& torus) {
  constexpr double kDeepest = 0.15;  // of the whole radius; a rounded block has its corners on tori, too
  const FacetDistance most{run.GetRounding(shape.facets, kRounded), kDeepest * (torus.major + torus.minor)};
  return LiesOnForm(run.data, shape.facets, torus, most) && IsSure(torus, shape.points) &&
         FacesOneWay(run, shape.facets, torus);
}

std::optional<CanonicForm> FindExactTorus(const SegmentationRun& run, const VRKRawCollint& facets,
                                          std::span<const InitialCircle> circles) {
  if (facets.Size() < kFewestOfTorus || facets.Size() > kMostOfTorus) return std::nullopt;
  const PatchShape shape(run, facets);
  const auto form = FitClosestTorus(shape, circles);
  return form && IsExactTorus(run, shape, std::get<TorusValues>(*form)) ? form : std::nullopt;
}

// Coarse triangles turn so much that each pair may have become a patch of its own.
bool IsPiece(const VRKPolyGeometric2DPatch& patch) {
  constexpr int kFew = 8;
  return patch.IsFreeSurf() || patch.GetNbElements() <= kFew;
}

// Pieces that go on from one to the next, as lists of patches.
std::vector<VRKRawCollint> GroupPieces(const SegmentationRun& run) {
  constexpr double kSmooth = 60;
  std::vector<VRKRawCollint> groups;
  VRKNumberSet isMet;
  for (const int start : run.segments.GetPartition().GetSubSets()) {
    if (!IsPiece(*run.segments.GetPatch(start)) || !isMet.Insert(start)) continue;
    VRKRawCollint& group = groups.emplace_back(VRKRawCollint{start});
    for (int i = 1; i <= group.Size(); ++i)
      for (const int next : run.segments.GetPatchNeighbors(group[i]))
        if (!isMet.Contains(next) && IsPiece(*run.segments.GetPatch(next)) &&
            AreSmoothlyJoined(run, group[i], next, kSmooth) && isMet.Insert(next))
          group.Append(next);
  }
  return groups;
}

// Patches that may be strips of one torus.
struct TorusStrips {
  void Add(const SegmentationRun& run, int id) {
    patches.Append(id);
    facets.Append(run.segments.GetPatch(id)->GetElements());
  }
  VRKRawCollint patches, facets;
};

bool MayGoOn(const SegmentationRun& run, int strip, int next) {
  constexpr double kSmooth = 40;  // degrees; the sides of a turned hexagon have their corners on tori, too
  return run.segments.GetPatch(next)->GetNbElements() <= kMostOfTorus &&
         AreSmoothlyJoined(run, strip, next, kSmooth);
}

// Through a cone and one neighbour, which show it: its ring has the cone's axis. So the start is all but
// exact where there is one; fits take long, and most neighbours of most cones show none.
std::optional<TorusValues> FitTorusRound(const SegmentationRun& run, const TruncatedCone& cone,
                                         const VRKRawCollint& facets) {
  constexpr double kNearly = 1e-4;
  const auto points = GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets));
  const auto start = StartTorusFromProfile(points, cone.centre1, cone.axis);
  if (!start || GetLargestDistance(*start, points) > run.GetRounding(facets, kNearly)) return std::nullopt;
  return FitTorus(FitPoints(points), *start, kTorusIterations);
}

bool AreChords(const SegmentationRun& run, const VRKRawCollint& facets, const TorusValues& torus,
               double rounding) {
  return HasCornersOnForm(run.data, facets, torus, rounding) && std::ranges::all_of(facets, [&](int facet) {
           return GetTurnOfChord(torus, run.mesh.GetTrianglePositions(facet)) < VRKMathInfinite;
         });
}

// The strips and all that goes on from them with chords of the torus; nothing when theirs are none. The flat
// face in which it ends has its corners there, too.
TorusStrips GrowStrips(const SegmentationRun& run, TorusStrips strips, const TorusValues& torus) {
  const double rounding = run.GetRounding(strips.facets, kRounded);
  if (!AreChords(run, strips.facets, torus, rounding)) return {};
  VRKNumberSet isStrip(strips.patches);
  for (int i = 1; i <= strips.patches.Size(); ++i)
    for (const int next : run.segments.GetPatchNeighbors(strips.patches[i]))
      if (!isStrip.Contains(next) && MayGoOn(run, strips.patches[i], next) &&
          AreChords(run, run.segments.GetPatch(next)->GetElements(), torus, rounding)) {
        isStrip.Insert(next);
        strips.Add(run, next);
      }
  return strips;
}

// Cones, cylinders and flat ends about one axis do not: the rings of a symmetric taper lie on a torus always.
bool RunAcross(const SegmentationRun& run, const VRKRawCollint& patches, const VRKMathVector& axis) {
  constexpr double kParallel = 1;  // degrees
  return !std::ranges::all_of(patches, [&](int id) {
    return FoldedAngle(GetAxis(run.segments.GetPatch(id)->_Form), axis) < kParallel;
  });
}

// Where its strips differ in width, a small torus comes as a cone and in pieces that run across that. True
// when there was one.
bool JoinStripsRoundCone(SegmentationRun& run, int id) {
  const TruncatedCone cone = std::get<TruncatedCone>(run.segments.GetPatch(id)->_Form);
  VRKNumberSet isTried;  // what has joined with one neighbour shows the same torus
  for (const int next : run.segments.GetPatchNeighbors(id)) {
    if (isTried.Contains(next) || !MayGoOn(run, id, next)) continue;
    TorusStrips start;
    start.Add(run, id);
    start.Add(run, next);
    const auto torus = FitTorusRound(run, cone, start.facets);
    if (!torus || !torus->HasRing()) continue;
    const auto [patches, facets] = GrowStrips(run, start, *torus);
    for (const int patch : patches) isTried.Insert(patch);
    if (facets.Size() < kFewestOfTorus || !RunAcross(run, patches, cone.axis)) continue;
    const PatchShape shape(run, facets);
    if (!IsExactTorus(run, shape, *torus) || !IsMoreThanMirrored(*torus, shape.points)) continue;
    GiveForm(run, facets, *torus);
    for (const int patch : patches) run.segments.RemovePatch(patch);
    return true;
  }
  return false;
}

// Whether all corners of a patch lie exactly on its form; found anew when its triangles have changed.
class ExactPatches {
 public:
  explicit ExactPatches(const SegmentationRun& run) : m_Run(run) {}
  bool Contain(const VRKPolyGeometric2DPatch& patch) {
    const std::uint32_t stamp = m_Run.segments.GetPartition().GetStamp(patch.GetId());
    const auto [known, isNew] = m_Known.try_emplace(patch.GetId());
    if (isNew || known->second.stamp != stamp) known->second = {stamp, IsExact(patch)};
    return known->second.isExact;
  }

 private:
  bool IsExact(const VRKPolyGeometric2DPatch& patch) const {
    return HasCornersOnForm(m_Run.data, patch.GetElements(), patch._Form,
                            kRounded * EstimateDiagonalOfPatch(m_Run, patch));
  }

  struct Answer {
    std::uint32_t stamp = 0;
    bool isExact = false;
  };
  const SegmentationRun& m_Run;
  std::unordered_map<int, Answer> m_Known;  // by patch
};

// Both rings of a cone stand on a ball, and its own corners cannot tell; but a chamfer has but one on the
// ball beside it.
bool IsRowOfBall(const VRKPolyGeometric2DPatch& patch, const VRKPolyGeometric2DPatch& other) {
  return patch.IsSphere() && (other.IsCone() || other.IsCylinder());
}

// Triangles of free surfaces, specks and forms that are merely near whose corners lie exactly on a form
// beside them. True when there were some.
bool TakeExactTriangles(SegmentationRun& run, const VRKPolyGeometric2DPatch& patch, ExactPatches& exact) {
  constexpr int kFewest = 12;
  constexpr double kAlong = 60;  // degrees; a cut across the form has its corners there, too
  if (!patch.IsCurved() || patch.GetNbElements() < kFewest) return false;
  const VRKRawCollint own = patch.GetElements();
  const double rounding = kRounded * EstimateDiagonalOfPatch(run, patch);
  const auto isOn = [&](std::span<const VRKMathPoint> points) {
    return GetLargestDistance(patch._Form, points) <= rounding;
  };
  if (!exact.Contain(patch)) return false;
  const double deepest =
      GetDeepestStrip(GetLargestDistance(patch._Form, GetCentres(run, own)), run.tolerances._Exact);
  const VRKRawCollint whole = VRKWalkTriangles(run.mesh, own, [&](int facet) {
    const VRKPolyGeometric2DPatch* other = run.segments.GetPatch(run.segments.GetElementPatch(facet));
    const VRKMathPoint& centre = run._FacetCenters[facet];
    return other && other != &patch && isOn(run.mesh.GetTrianglePositions(facet)) &&
           (IsPiece(*other) || IsRowOfBall(patch, *other) || (other->IsCurved() && !exact.Contain(*other))) &&
           GetDistance(patch._Form, centre) <= deepest &&
           GetTurnOfChord(patch._Form, run.mesh.GetTrianglePositions(facet)) < VRKMathInfinite &&
           FoldedAngle(run._FacetNormals[facet], GetNormal(patch._Form, centre)) < kAlong;
  });
  for (int i = own.Size() + 1; i <= whole.Size(); ++i) MoveFacetToPatch(run, whole[i], patch.GetId());
  return whole.Size() > own.Size();
}

}  // namespace

void FindExactTori(SegmentationRun& run) {
  struct Trial {
    VRKRawCollint patches, facets;
    std::vector<InitialCircle> circles;  // of the border: each may be a ring
    std::optional<CanonicForm> torus;
  };
  std::vector<Trial> trials;
  for (const VRKRawCollint& group : GroupPieces(run)) {
    if (group.Size() > 1) trials.push_back({group, {}, {}, {}});
    for (const int id : group)
      if (run.segments.GetPatch(id)->IsFreeSurf())
        trials.push_back({{id}, {}, ComputeInitForNewton(run, id), {}});
  }
  for (Trial& trial : trials)
    for (const int id : trial.patches) trial.facets.Append(run.segments.GetPatch(id)->GetElements());
  VRKParallelFor(0, static_cast<int>(trials.size()),
                 [&](int i) { trials[i].torus = FindExactTorus(run, trials[i].facets, trials[i].circles); });
  bool hasFound = false;
  for (const Trial& trial : trials) {
    if (!trial.torus || !run.segments.GetPatch(trial.patches[1])) continue;  // taken with its group
    GiveForm(run, trial.facets, *trial.torus);
    for (const int id : trial.patches) run.segments.RemovePatch(id);
    hasFound = true;
  }
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (const auto* cone = run.segments.GetPatchOn<TruncatedCone>(id);
        cone && cone->GetNbElements() <= kMostOfTorus)
      hasFound |= JoinStripsRoundCone(run, id);
  if (hasFound) GrowTori(run);
}

void GrowExactForms(SegmentationRun& run) {
  bool hasGrown = false;
  ExactPatches exact(run);
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id))
      hasGrown |= TakeExactTriangles(run, *patch, exact);
  if (hasGrown) AnalyseConnexity(run);  // what is left over may have fallen apart
}
