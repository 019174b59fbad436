#include "patch_growing/part_expansion.h"

#include "kernels/exactness.h"
#include "kernels/form_judge.h"
#include "kernels/form_measure.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/answer_check.h"
#include "patch_growing/clicked_corner.h"
#include "patch_growing/cut_facets.h"
#include "patch_growing/exact_start.h"
#include "patch_growing/form_checks.h"
#include "patch_growing/form_of_surface.h"
#include "patch_growing/imposed_values.h"
#include "patch_growing/part_recognition.h"
#include "patch_growing/part_step.h"
#include "patch_growing/region_tools.h"
#include "patch_growing/report_cpu.h"
#include "patch_growing/seed_growths.h"
#include "patch_growing/surrounded_faces.h"
#include "patch_growing/triangle_shape.h"

namespace {

// The recognition lets triangles of neighbouring faces pass that lie a little off. They would widen the
// tolerances of the expansion.
FormRegion DropStrays(const ExpansionRun& run, FormRegion region) {
  for (double largest = GetLargestVertexDistance(run, region);;) {
    const VRKRawCollint kept =
        GetTrianglesNearForm(run, region, 2, GetSlack(run, region.triangles.GetNumbers()));
    if (kept.Size() == region.triangles.GetSize()) return region;
    const std::vector<VRKMathPoint> points = GetVertexPositions(run, kept);
    const auto form = Refit(run, region.form, points);
    if (!form) return region;
    const double refitted = GetLargestDistance(*form, points);
    if (!(refitted < largest)) return region;
    largest = refitted;
    region = {OrderedNumbers(kept), *form};
  }
}

PartTolerances EstimateTolerances(const ExpansionRun& run, const FormRegion& region) {
  return {std::max({GetLargestVertexDistance(run, region), GetSlack(run, region.triangles.GetNumbers()),
                    run._CornerError}),
          GetLargestCentreDistance(run, region)};
}

// A narrow strip shows a form poorly, and a fit that starts there may end beside the right one.
std::optional<CanonicForm> FitToWholePatch(ExpansionRun& run, const FormRegion& region, double tolerance) {
  constexpr int kEnough = 500;  // triangles
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, triangles);
  const double limit = std::max(tolerance, 0.5 * GetLargestDistance(region.form, points));
  const auto suits = [&](const std::optional<CanonicForm>& form) {
    return form && GetLargestDistance(*form, points) <= limit;
  };
  if (const auto form = Refit(run, region.form, points); suits(form)) return form;
  if (const auto form = FitFormOfSurface(run, GetSample(triangles, kEnough)); suits(form)) return form;
  return std::nullopt;
}

// The triangles that showed the form.
struct Evidence {
  int nbTriangles = 0;
  double distance = 0;  // of their corners from the form, the largest
  double error = 0;     // that beside their extent
};
Evidence GetEvidence(const ExpansionRun& run, const FormRegion& region) {
  const double distance = GetLargestVertexDistance(run, region);
  return {region.triangles.GetSize(), distance,
          distance / GetBoxDiagonalOfTriangles(run, region.triangles.GetNumbers())};
}

// From a region that shows the form to the whole patch.
FormRegion GrowRecognised(ExpansionRun& run, FormRegion region) {
  constexpr int kMostRounds = 20;
  const VRKechTimer timer;
  const PartTolerances ofStart = EstimateTolerances(run, region);
  const double radius = GetSmallestRadius(region.form);
  const PartTolerances bounds{std::min(radius / 100, 5 * ofStart.corners),
                              std::min(radius / 10, 5 * ofStart.middles)};
  int nbFitted = region.triangles.GetSize();
  region.triangles = ExpandInPasses(run, region, ofStart, bounds);
  region.triangles = ExpandByDistance(run, region, EstimateTolerances(run, region));
  // The form rests on the few triangles that showed it: fit it to the whole patch, and go on while that finds
  // more.
  const bool isExact = IsExact(run, region);
  for (int round = 0; !isExact && round < kMostRounds && region.triangles.GetSize() > nbFitted; ++round) {
    const auto form = FitToWholePatch(run, region, ofStart.corners);
    if (!form) break;
    region.form = *form;
    nbFitted = region.triangles.GetSize();
    const auto getTolerances = [&] {
      return PartTolerances{ofStart.corners, GetLargestCentreDistance(run, region)};
    };
    region.triangles = ExpandInPasses(run, region, getTolerances(), bounds);
    region.triangles = ExpandByDistance(run, region, getTolerances());
  }
  ReportCPU(" CPU Propagation par distance = ", timer);
  return region;
}

// First triangles to try when those of FindStart lead nowhere: round sets, and two neighbouring zones of
// similar triangles. A single zone may be one strip across a coarse face, which lies on many forms.
std::vector<VRKRawCollint> FindFurtherStarts(ExpansionRun& run, const VRKRawCollint& first) {
  std::vector<VRKRawCollint> starts;
  constexpr double kSmooth = 30;  // degrees
  // A neighbouring face begins where the surface turns by far more than from facet to facet.
  const double largestTurn = std::clamp(3 * EstimateReferenceAngle(run, run._SeedTriangle), 8.0, kSmooth);
  for (const int count : {8, 24, 80, 250})
    starts.push_back(GrowRound(run, run._SeedTriangle, count, largestTurn));
  constexpr std::size_t kMostStarts = 10;
  const OrderedNumbers zone(first);
  OrderedNumbers met(first);
  for (const int t : GetBorderTriangles(run, zone))
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t)) {
      if (met.Contains(neighbour) || starts.size() >= kMostStarts) continue;
      if (GetShape(run, t).normal.AngleTo(GetShape(run, neighbour).normal) > kSmooth) continue;
      const VRKRawCollint next = GrowFromSeed(run, neighbour, FlatRule::ByArea);
      met.Add(next);
      OrderedNumbers both(first);
      both.Add(next);
      starts.push_back(both.GetNumbers());
    }
  return starts;
}

// Patches that grew from different first triangles.
class Attempts {
 public:
  explicit Attempts(ExpansionRun& run) : m_Run(run) {}

  void GrowFrom(const VRKRawCollint& start, bool triesOthers) {
    if (const auto region = RecognizeOnPart(m_Run, start, triesOthers)) Grow(*region);
  }
  void Grow(const FormRegion& recognised) {
    Note(recognised);
    const FormRegion start = DropStrays(m_Run, recognised);
    const Evidence evidence = GetEvidence(m_Run, start);
    const FormRegion patch = LeaveOutEnds(GrowRecognised(m_Run, start));
    m_SizeOfLast = patch.triangles.GetSize();
    Note(patch);
    if (IsAnswer(m_Run, patch))
      m_Attempts.push_back({patch, evidence});
    else if (evidence.error <= kExact && patch.triangles.Contains(m_Run._SeedTriangle))
      m_NbGrownInVain += m_SizeOfLast;
  }

  // Large, or exact: then the form is no chance. But three rings of corners already lie on several tori.
  bool IsLastLarge() const {
    constexpr int kLarge = 1000;  // triangles
    return !m_Attempts.empty() && m_SizeOfLast >= kLarge;
  }
  // What was refused fits the face exactly: so the face has another form, such as a plane or a sphere, which
  // also lies on tori.
  bool IsHopeless() const { return m_NbGrownInVain > kEnoughWork; }
  bool HasExact() const {
    return m_Run._Type != VRKPolyGeometricForm::Torus &&
           std::any_of(m_Attempts.begin(), m_Attempts.end(),
                       [](const Attempt& attempt) { return attempt.evidence.error <= kExact; });
  }

  // All that had the form at least nearly, whether it was an answer or not; the largest first. None on noisy
  // parts.
  std::vector<FormRegion> GetAll() const {
    std::vector<std::pair<double, const FormRegion*>> byArea;
    for (const FormRegion& region : m_All)
      byArea.emplace_back(AddUp(m_Run, region.triangles.GetNumbers()).area, &region);
    std::ranges::stable_sort(byArea, std::greater(), [](const auto& entry) { return entry.first; });
    std::vector<FormRegion> all;
    for (std::size_t i = 0; i < byArea.size(); ++i)
      if (i == 0 || byArea[i].first != byArea[i - 1].first) all.push_back(*byArea[i].second);
    return all;
  }

  std::optional<FormRegion> GetBest() {
    DropInexact();
    if (m_Attempts.empty()) return std::nullopt;
    if (const auto best = GetMostExact(0)) return best;
    if (const auto best = GetMostExact(GetNoise())) return best;
    return GetLargest();
  }

 private:
  // A flat end has all its corners on a round beside it: the patch that took it in would be the most exact.
  FormRegion LeaveOutEnds(FormRegion patch) const {
    if (m_Run.IsNoisy()) return patch;
    const OrderedNumbers own = LeaveOutSurroundedFaces(m_Run, patch);
    if (own.GetSize() < patch.triangles.GetSize())
      patch.triangles = OrderedNumbers(KeepPieceOfSeed(m_Run, own.GetNumbers(), m_Run._SeedTriangle));
    return patch;
  }

  void Note(const FormRegion& region) {
    if (!m_Run.IsNoisy() && !region.triangles.IsEmpty()) m_All.push_back(region);
  }

  struct Attempt {
    FormRegion patch;
    Evidence evidence;
  };

  // Forms that fit by chance are less exact than the right one.
  void DropInexact() {
    double smallest = VRKMathInfinite;
    for (const Attempt& attempt : m_Attempts) smallest = std::min(smallest, attempt.evidence.error);
    std::erase_if(m_Attempts, [&](const Attempt& attempt) {
      return attempt.evidence.error > std::max(10 * smallest, kNearlyExact);
    });
  }

  static constexpr int kEnough = 16;  // triangles; fewer lie on their form by chance

  // By how much corners may be off their forms on this part.
  double GetNoise() const {
    double smallest = VRKMathInfinite;
    for (const auto& [patch, evidence] : m_Attempts)
      if (evidence.nbTriangles >= kEnough) smallest = std::min(smallest, evidence.distance);
    return std::isfinite(smallest) ? 3 * smallest : 0;
  }

  const FormRegion& GetLargest() const {
    const auto getSize = [](const Attempt& attempt) { return attempt.patch.triangles.GetSize(); };
    return std::ranges::max_element(m_Attempts, {}, getSize)->patch;
  }

  // That with most triangles on its form: others go through few rows of corners, or reach over what is
  // tangent. None when it may be chance, and has not much of the largest patch there.
  std::optional<FormRegion> GetMostExact(double noise) {
    const FormRegion* best = nullptr;
    VRKRawCollint core;
    for (const Attempt& attempt : m_Attempts) {
      const VRKRawCollint exact = GetExactTriangles(m_Run, attempt.patch, noise);
      if (best && exact.Size() <= core.Size()) continue;
      best = &attempt.patch;
      core = exact;
    }
    const bool isNoChance = noise == 0 && core.Size() >= kEnough;
    const FormRegion& whole = isNoChance ? *best : GetLargest();
    if (2 * AddUp(m_Run, core).area < AddUp(m_Run, whole.triangles.GetNumbers()).area) return std::nullopt;
    return DropRest(*best, core, noise);
  }

  // Triangles hardly off the form belong to tangent neighbours. The form comes from a few triangles and is
  // not exact to the far end at first.
  FormRegion DropRest(FormRegion patch, VRKRawCollint core, double noise) {
    constexpr int kMostRounds = 8;
    for (int round = 0; round < kMostRounds; ++round) {
      const auto form = Refit(m_Run, patch.form, GetVertexPositions(m_Run, core));
      if (!form) break;
      const CanonicForm before = std::exchange(patch.form, *form);
      const VRKRawCollint refitted = GetExactTriangles(m_Run, patch, noise);
      if (refitted.Size() < core.Size()) patch.form = before;
      if (refitted.Size() <= core.Size()) break;
      core = refitted;
    }
    constexpr double kMost = 0.95;  // of the area; trimmed faces have inexact corners along their border
    core = KeepPieceOfSeed(m_Run, core, m_Run._SeedTriangle);
    if (AddUp(m_Run, core).area >= kMost * AddUp(m_Run, patch.triangles.GetNumbers()).area)
      patch.triangles = OrderedNumbers(core);
    else if (!m_Run.IsNoisy() && core.Size() >= kEnough)
      patch.triangles = OrderedNumbers(KeepWhatRunsAlong(patch));
    return patch;
  }

  // The first row of a tangent face leaves the form at once, if slowly; inexact corners hardly turn a
  // triangle.
  VRKRawCollint KeepWhatRunsAlong(const FormRegion& patch) const {
    constexpr double kMostTurn = 1;  // degrees
    VRKRawCollint kept;
    for (const int t : patch.triangles)
      if (GetTurnOff(m_Run, patch.form, t) <= kMostTurn) kept.Append(t);
    return KeepPieceOfSeed(m_Run, kept, m_Run._SeedTriangle);
  }

  ExpansionRun& m_Run;
  std::vector<Attempt> m_Attempts;
  std::vector<FormRegion> m_All;
  int m_SizeOfLast = 0, m_NbGrownInVain = 0;  // triangles
};

Attempts GrowCanonicForm(ExpansionRun& run) {
  Attempts attempts(run);
  const VRKRawCollint first = FindStart(run);
  attempts.GrowFrom(first, true);
  if (!attempts.IsLastLarge()) {
    for (const VRKRawCollint& start : FindFurtherStarts(run, first))
      if (!attempts.IsHopeless()) attempts.GrowFrom(start, false);
    // A few triangles lie on some torus within their noise.
    const bool isVague = run.IsNoisy() && run._Type == VRKPolyGeometricForm::Torus;
    if (!attempts.IsHopeless() && !attempts.HasExact() && !isVague)
      if (const auto start = FindExactStart(run)) attempts.Grow(*start);
  }
  return attempts;
}

// Growing with the imposed values would always find something: a strip of two rows of corners lies on
// cylinders of any radius. So they have to suit the patch that grows without them.
std::optional<FormRegion> KeepImposedValues(ExpansionRun& run, const FormRegion& patch) {
  run.Impose();
  if (!run.HasConstraint()) return patch;
  const VRKRawCollint& triangles = patch.triangles.GetNumbers();
  std::vector<VRKMathPoint> points = GetVertexPositions(run, triangles);
  for (VRKMathPoint& p : points)  // corners on a cut stand inside the form
    p -= GetHeight(patch.form, p) * GetNormal(patch.form, p);
  const auto form = Refit(run, patch.form, points);
  if (!form || !SuitsFace(run._Mesh, {triangles, patch.form}, *form)) return std::nullopt;
  return KeepBand(run, {patch.triangles, *form}, GetSlack(run, triangles));
}

double GetError(const ExpansionRun& run, const FormRegion& patch) {  // of the corners, standard
  return std::sqrt(GetMeanSquare(patch.form, GetVertexPositions(run, patch.triangles.GetNumbers())));
}

// Modellers write circles as splines, which are hardly off. Such a patch is judged as on a part whose noise
// is what it shows itself.
std::optional<FormRegion> FindNearlyExactPatch(ExpansionRun& run, const Attempts& attempts) {
  const std::vector<FormRegion> all = attempts.GetAll();
  const auto largest = std::ranges::find_if(all, [&](const FormRegion& patch) {
    return patch.triangles.Contains(run._SeedTriangle) &&
           GetLargestVertexDistance(run, patch) <=
               kNearlyExact * GetBoxDiagonalOfTriangles(run, patch.triangles.GetNumbers());
  });
  if (largest == all.end()) return std::nullopt;
  ExpansionRun inexact(run, run._Type, GetError(run, *largest));
  return IsAnswer(inexact, *largest) && !MayBeOfAnotherForm(inexact, *largest) ? std::optional(*largest)
                                                                               : std::nullopt;
}

// Tools that reduce a mesh move each corner off the curved faces by another amount, less than facets lie
// inside; a patch that reaches over the flats beside a round has more. Another shape, such as the side of a
// letter, leaves the form slowly: corners side by side are off alike.
bool HasErrorOfCorners(ExpansionRun& run, const FormRegion& patch) {
  constexpr double kLargest = 0.625;  // of the facets' mean depth
  constexpr double kRough = 0.2;      // of the square; 0.44 to 0.67 where corners have nothing in common
  const double error = GetError(run, patch);
  double depth = 0, rough = 0, whole = 0;
  for (const int t : patch.triangles) {
    const std::array<VRKMathPoint, 3> corners = run._Mesh.GetTrianglePositions(t);
    double sum = 0, squares = 0;
    for (const VRKMathPoint& p : corners) {
      const double height = GetHeight(patch.form, p);
      sum += height;
      squares += height * height;
    }
    const double area = GetShape(run, t).area;
    depth += area * std::abs(sum / 3 - GetHeight(patch.form, VRKFacetCentroid(corners)));
    rough += area * (squares - sum * sum / 3) / 3;
    whole += area;
  }
  return error * whole <= kLargest * depth && rough >= kRough * error * error * whole;
}

// But for the plane round the seed, the patch lies on its form exactly.
bool IsBesideExactFace(ExpansionRun& run, const FormRegion& patch) {
  const OrderedNumbers flat(GetFlatRegion(run, run._SeedTriangle).triangles);
  const VRKRawCollint rest = Without(patch.triangles.GetNumbers(), flat);
  if (rest.Size() == 0) return true;
  const auto form = Refit(run, patch.form, GetVertexPositions(run, rest));
  return IsExact(run, {OrderedNumbers(rest), patch.form}) ||
         (form && IsExact(run, {OrderedNumbers(rest), *form}));
}

// Such a face is grown as on a noisy part. What lies clearly nearer to another form has that one, and no
// error. Only a patch with more triangles than were found is of use.
std::optional<FormRegion> FindReducedPatch(ExpansionRun& run, const Attempts& attempts, int nbFound) {
  constexpr double kOfError = 3;  // corners on creases are farther off than the others
  constexpr std::size_t kMostTried = 4;
  constexpr int kMany = 24;  // triangles; some walls of letters have up to so many that are off so by chance
  std::size_t nbTried = 0;
  for (FormRegion start : attempts.GetAll()) {
    start.triangles.Add(run._SeedTriangle);
    if (!HasErrorOfCorners(run, start)) continue;
    if (++nbTried > kMostTried) break;
    ExpansionRun inexact(run, run._Type, kOfError * GetError(run, start));
    if (!IsAnswer(inexact, start)) continue;
    Attempts again(inexact);
    again.Grow(start);
    const auto patch = again.GetBest();
    if (patch && patch->triangles.GetSize() > std::max(nbFound, kMany) && HasErrorOfCorners(run, *patch) &&
        !HasRival(run, *patch) && !IsBesideExactFace(run, *patch) && !IsFlatOrChance(inexact, *patch))
      return patch;
  }
  return std::nullopt;
}

// The face of the seed where corners lie on it, but for rounding, cuts, or the noise of the part.
std::optional<FormRegion> FindPatch(ExpansionRun& run, Attempts& attempts) {
  const auto check = [&](const std::optional<FormRegion>& patch) {
    return patch && !MayBeOfAnotherForm(run, *patch) ? patch : std::nullopt;
  };
  const auto grown = attempts.GetBest();
  auto patch = check(grown);
  if (grown && !patch) patch = check(SettleOnWholeFacets(run, *grown, WholeFacets::Most));
  // Tori are so many that one would always be found then.
  if (patch || run.IsNoisy() || run._Type == VRKPolyGeometricForm::Torus) return patch;
  // The largest patch may have reached into what is tangent to it.
  const auto face = run._CornerError == 0 ? FindExactFace(run) : std::nullopt;
  if (face && IsAnswer(run, *face)) patch = check(face);
  return grown && !patch ? check(SettleOnWholeFacets(run, *grown, WholeFacets::Few)) : patch;
}

// So many lie on no form by chance. Where facets were cut, others lie inside it.
bool GoesThroughCorners(const ExpansionRun& run, const FormRegion& patch) {
  const VRKRawCollint& triangles = patch.triangles.GetNumbers();
  const double rounding = GetRounding(run, triangles);
  const auto nbOn = std::ranges::count_if(GetVertexPositions(run, triangles), [&](const VRKMathPoint& p) {
    return GetDistance(patch.form, p) <= rounding;
  });
  return nbOn >= static_cast<std::ptrdiff_t>(kEnoughVertices);
}

// With the imposed values and the facets that were cut.
std::optional<FormRegion> Complete(ExpansionRun& run, const FormRegion& found) {
  auto patch = KeepImposedValues(run, found);
  if (patch) patch = TakeCutFacets(run, *patch);
  if (patch) patch->triangles = LeaveOutSurroundedFaces(run, *patch);
  return patch;
}

// From a facet that was not cut, where the seed was.
std::optional<FormRegion> FindFromWholeFacet(ExpansionRun& run) {
  const int whole = FindWholeFacet(run);
  if (whole == 0) return std::nullopt;
  ExpansionRun besideSeed(run._Mesh, run._Type, whole, run._Settings);
  Attempts attempts = GrowCanonicForm(besideSeed);
  const auto patch = FindPatch(besideSeed, attempts);
  return patch ? Complete(besideSeed, *patch) : std::nullopt;
}

}  // namespace

std::optional<FormRegion> ExpandOnPart(ExpansionRun& run) {
  if (const auto corner = FindClickedCorner(run))
    return run._Type == GetRecordType(corner->form) ? KeepImposedValues(run, *corner) : std::nullopt;
  Attempts attempts = GrowCanonicForm(run);
  auto patch = FindPatch(run, attempts);
  const bool mayHaveError = !run.IsNoisy() && run._Type != VRKPolyGeometricForm::Torus;
  if (patch) {
    if (mayHaveError && !GoesThroughCorners(run, *patch))
      if (const auto other = FindReducedPatch(run, attempts, patch->triangles.GetSize())) patch = other;
    patch = Complete(run, *patch);
    const bool isWhole = run.IsNoisy() || (patch && patch->triangles.Contains(run._SeedTriangle));
    return isWhole ? patch : FindFromWholeFacet(run);
  }
  if (run.IsNoisy()) return std::nullopt;
  if (const auto found = FindFromWholeFacet(run)) return found;
  if (!mayHaveError) return std::nullopt;
  auto inexact = FindReducedPatch(run, attempts, 0);
  if (!inexact) inexact = FindNearlyExactPatch(run, attempts);
  return inexact ? Complete(run, *inexact) : std::nullopt;
}
