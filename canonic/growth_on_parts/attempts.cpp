#include "growth_on_parts/attempts.h"

#include "growth/form_checks.h"
#include "growth/form_of_surface.h"
#include "growth/part_step.h"
#include "growth/region_tools.h"
#include "growth/report_cpu.h"
#include "growth/seed_growths.h"
#include "growth/surrounded_faces.h"
#include "growth_on_parts/answer_check.h"
#include "growth_on_parts/part_recognition.h"
#include "kernels/form_measure.h"
#include "part_surface/exactness.h"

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

// A flat end has all its corners on a round beside it: the patch that took it in would be the most exact.
FormRegion LeaveOutEnds(ExpansionRun& run, FormRegion patch) {
  const OrderedNumbers own = LeaveOutSurroundedFaces(run, patch);
  if (own.GetSize() < patch.triangles.GetSize())
    patch.triangles = OrderedNumbers(KeepPieceOfSeed(run, own.GetNumbers(), run._SeedTriangle));
  return patch;
}

constexpr int kEnoughForForm = 16;  // triangles; fewer lie on one by chance

// The first row of a tangent face leaves the form at once, if slowly; inexact corners hardly turn a
// triangle.
VRKRawCollint KeepWhatRunsAlong(const ExpansionRun& run, const FormRegion& patch) {
  constexpr double kMostTurn = 1;  // degrees
  VRKRawCollint kept;
  for (const int t : patch.triangles)
    if (GetTurnOff(run, patch.form, t) <= kMostTurn) kept.Append(t);
  return KeepPieceOfSeed(run, kept, run._SeedTriangle);
}

// Triangles hardly off the form belong to tangent neighbours. The form comes from a few triangles and is
// not exact to the far end at first.
FormRegion DropRest(ExpansionRun& run, FormRegion patch, VRKRawCollint core, double noise) {
  constexpr int kMostRounds = 8;
  for (int round = 0; round < kMostRounds; ++round) {
    const auto form = Refit(run, patch.form, GetVertexPositions(run, core));
    if (!form) break;
    const CanonicForm before = std::exchange(patch.form, *form);
    const VRKRawCollint refitted = GetExactTriangles(run, patch, noise);
    if (refitted.Size() < core.Size()) patch.form = before;
    if (refitted.Size() <= core.Size()) break;
    core = refitted;
  }
  constexpr double kMost = 0.95;  // of the area; trimmed faces have inexact corners along their border
  core = KeepPieceOfSeed(run, core, run._SeedTriangle);
  if (AddUp(run, core).area >= kMost * AddUp(run, patch.triangles.GetNumbers()).area)
    patch.triangles = OrderedNumbers(core);
  else if (!run.IsNoisy() && core.Size() >= kEnoughForForm)
    patch.triangles = OrderedNumbers(KeepWhatRunsAlong(run, patch));
  return patch;
}

}  // namespace

void Attempts::GrowFrom(const VRKRawCollint& start, bool triesOthers) {
  if (const auto region = RecognizeOnPart(m_Run, start, triesOthers)) Grow(*region);
}

void Attempts::Grow(const FormRegion& recognised) {
  Note(recognised);
  const FormRegion start = DropStrays(m_Run, recognised);
  const Evidence evidence = GetEvidence(start);
  const FormRegion patch = LeaveOutEnds(m_Run, GrowRecognised(m_Run, start));
  m_SizeOfLast = patch.triangles.GetSize();
  Note(patch);
  if (IsAnswer(m_Run, patch))
    m_Attempts.push_back({patch, evidence});
  else if (evidence.error <= kExact && patch.triangles.Contains(m_Run._SeedTriangle))
    m_NbGrownInVain += m_SizeOfLast;
}

bool Attempts::IsLastLarge() const {
  constexpr int kLarge = 1000;  // triangles
  return !m_Attempts.empty() && m_SizeOfLast >= kLarge;
}

bool Attempts::HasExact() const {
  return m_Run._Type != VRKPolyGeometricForm::Torus &&
         std::any_of(m_Attempts.begin(), m_Attempts.end(),
                     [](const Attempt& attempt) { return attempt.evidence.error <= kExact; });
}

bool Attempts::IsHopeless() const {
  return m_NbGrownInVain > kEnoughWork;
}

std::optional<FormRegion> Attempts::GetBest() {
  DropInexact();
  if (m_Attempts.empty()) return std::nullopt;
  if (const auto best = GetMostExact(0)) return best;
  if (const auto best = GetMostExact(GetNoise())) return best;
  return GetLargest();
}

std::vector<FormRegion> Attempts::GetAll() const {
  std::vector<std::pair<double, const FormRegion*>> byArea;
  for (const FormRegion& region : m_All)
    byArea.emplace_back(AddUp(m_Run, region.triangles.GetNumbers()).area, &region);
  std::ranges::stable_sort(byArea, std::greater(), [](const auto& entry) { return entry.first; });
  std::vector<FormRegion> all;
  for (std::size_t i = 0; i < byArea.size(); ++i)
    if (i == 0 || byArea[i].first != byArea[i - 1].first) all.push_back(*byArea[i].second);
  return all;
}

Attempts::Evidence Attempts::GetEvidence(const FormRegion& region) const {
  const double distance = GetLargestVertexDistance(m_Run, region);
  return {region.triangles.GetSize(), distance,
          distance / GetBoxDiagonalOfTriangles(m_Run, region.triangles.GetNumbers())};
}

void Attempts::Note(const FormRegion& region) {
  if (!m_Run.IsNoisy() && !region.triangles.IsEmpty()) m_All.push_back(region);
}

// Forms that fit by chance are less exact than the right one.
void Attempts::DropInexact() {
  double smallest = VRKMathInfinite;
  for (const Attempt& attempt : m_Attempts) smallest = std::min(smallest, attempt.evidence.error);
  std::erase_if(m_Attempts, [&](const Attempt& attempt) {
    return attempt.evidence.error > std::max(10 * smallest, kNearlyExact);
  });
}

// By how much corners may be off their forms on this part.
double Attempts::GetNoise() const {
  double smallest = VRKMathInfinite;
  for (const auto& [patch, evidence] : m_Attempts)
    if (evidence.nbTriangles >= kEnoughForForm) smallest = std::min(smallest, evidence.distance);
  return std::isfinite(smallest) ? 3 * smallest : 0;
}

const FormRegion& Attempts::GetLargest() const {
  const auto getSize = [](const Attempt& attempt) { return attempt.patch.triangles.GetSize(); };
  return std::ranges::max_element(m_Attempts, {}, getSize)->patch;
}

// That with most triangles on its form: others go through few rows of corners, or reach over what is
// tangent. None when it may be chance, and has not much of the largest patch there.
std::optional<FormRegion> Attempts::GetMostExact(double noise) {
  const FormRegion* best = nullptr;
  VRKRawCollint core;
  for (const Attempt& attempt : m_Attempts) {
    const VRKRawCollint exact = GetExactTriangles(m_Run, attempt.patch, noise);
    if (best && exact.Size() <= core.Size()) continue;
    best = &attempt.patch;
    core = exact;
  }
  const bool isNoChance = noise == 0 && core.Size() >= kEnoughForForm;
  const FormRegion& whole = isNoChance ? *best : GetLargest();
  if (2 * AddUp(m_Run, core).area < AddUp(m_Run, whole.triangles.GetNumbers()).area) return std::nullopt;
  return DropRest(m_Run, *best, core, noise);
}
