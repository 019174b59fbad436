#include "kernels/form_measure.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/exact_start.h"
#include "patch_growing/expansion_run.h"

namespace {

// The recognition lets triangles of neighbouring faces pass that lie a little off. They would widen the
// tolerances of the expansion.
void DropStrays(ExpansionRun& run) {
  for (double largest = GetLargestVertexDistance(run);;) {
    const VRKRawCollint kept = GetTrianglesNearForm(run, 2, GetRounding(run));
    if (kept.Size() == run._Region.GetSize()) return;
    const std::vector<VRKMathPoint> points = GetVertexPositions(run, kept);
    const auto form = Refit(run, points);
    if (!form) return;
    const double refitted = MeasureForm(*form, points, 0).largest;
    if (!(refitted < largest)) return;
    largest = refitted;
    run._Form = *form;
    run._Region = NumberSet(kept);
  }
}

void EstimateTolerances(ExpansionRun& run) {
  run._EstimateTol = std::max(GetLargestVertexDistance(run), GetRounding(run));
  run._EstimateTolCenters = GetLargestCentreDistance(run);
}

void ExpandInPasses(ExpansionRun& run) {
  run._MarkedTriangles = {};
  constexpr int kMostPasses = 999;
  for (int pass = 0; pass < kMostPasses; ++pass) {
    const int size = run._Region.GetSize();
    ExpandStep(run, false);
    if (run._Region.GetSize() == size) break;
  }
}

void ExpandByDistance(ExpansionRun& run) {
  const int size = run._Region.GetSize();
  ExpandStep(run, true);
  if (run._Region.GetSize() != size)
    VRKHVMOutput::GetOut() << " Propagation par distance Avant = " << size
                           << "      Apres = " << run._Region.GetSize() << "\n";
}

// A narrow strip shows a form poorly, and a fit that starts there may end beside the right one.
std::optional<CanonicForm> FitToWholePatch(ExpansionRun& run, double tolerance) {
  constexpr int kEnough = 500;  // triangles
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, run._Region.GetNumbers());
  const double limit = std::max(tolerance, 0.5 * MeasureForm(run._Form, points, 0).largest);
  const auto suits = [&](const std::optional<CanonicForm>& form) {
    return form && MeasureForm(*form, points, 0).largest <= limit;
  };
  if (const auto form = Refit(run, points); suits(form)) return form;
  if (const auto form = FitFormOfSurface(run, GetSample(run._Region.GetNumbers(), kEnough)); suits(form))
    return form;
  return std::nullopt;
}

// The form rests on the few triangles that showed it: fit it to the whole patch, and go on while that finds
// more.
void RefineByWholePatch(ExpansionRun& run, int nbRecognised, double tolerance) {
  constexpr int kMostRounds = 20;
  for (int round = 0; round < kMostRounds && run._Region.GetSize() > nbRecognised; ++round) {
    const auto form = FitToWholePatch(run, tolerance);
    if (!form) return;
    run._Form = *form;
    nbRecognised = run._Region.GetSize();
    run._EstimateTol = tolerance;
    run._EstimateTolCenters = GetLargestCentreDistance(run);
    ExpandInPasses(run);
    run._EstimateTol = tolerance;
    run._EstimateTolCenters = GetLargestCentreDistance(run);
    ExpandByDistance(run);
  }
}

// The triangles that showed the form.
struct Evidence {
  int nbTriangles = 0;
  double distance = 0;  // of their corners from the form, the largest
  double error = 0;     // that beside their extent
};
Evidence GetEvidence(const ExpansionRun& run) {
  const double distance = GetLargestVertexDistance(run);
  return {run._Region.GetSize(), distance,
          distance / GetBoxDiagonalOfTriangles(run, run._Region.GetNumbers())};
}

// From a region that shows the form to the whole patch.
int GrowRecognised(ExpansionRun& run) {
  const VRKechTimer timer;
  EstimateTolerances(run);
  const int nbRecognised = run._Region.GetSize();
  const double tolerance = run._EstimateTol, radius = GetSmallestRadius(run._Form);
  run._PropagationTol1 = std::min(radius / 100, 5 * run._EstimateTol);
  run._PropagationTol2 = std::min(radius / 10, 5 * run._EstimateTolCenters);
  ExpandInPasses(run);
  if (run._Settings.cleanResult) CleanResult(run);
  EstimateTolerances(run);
  ExpandByDistance(run);
  if (!IsExact(run)) RefineByWholePatch(run, nbRecognised, tolerance);
  ReportCPU(" CPU Propagation par distance = ", timer);
  return IsAnswer(run) ? 0 : 1;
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
  const NumberSet zone(first);
  NumberSet met(first);
  run._Region = {};
  for (const int t : GetBorderTriangles(run, zone))
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t)) {
      if (met.Contains(neighbour) || starts.size() >= kMostStarts) continue;
      if (GetShape(run, t).normal.AngleTo(GetShape(run, neighbour).normal) > kSmooth) continue;
      const VRKRawCollint next = GrowFromSeed(run, neighbour, FlatRule::ByArea, kLargestStart);
      met.Add(next);
      NumberSet both(first);
      both.Add(next);
      starts.push_back(both.GetNumbers());
    }
  return starts;
}

// Patches that grew from different first triangles.
class Attempts {
 public:
  explicit Attempts(ExpansionRun& run) : m_Run(run) {}

  // What these two give is the result of ExpandPatch.
  int GrowFrom(const VRKRawCollint& start, bool triesOthers) {
    m_Run._Form = {};
    m_Run._Region = NumberSet(start);
    const int status = RecognizeRegion(m_Run, triesOthers);
    return status == 0 ? Grow() : status;
  }
  int Grow() {  // from a region that shows the form
    DropStrays(m_Run);
    const Evidence evidence = GetEvidence(m_Run);
    const int status = GrowRecognised(m_Run);
    if (status == 0)
      m_Attempts.push_back({{m_Run._Region.GetNumbers(), m_Run._Form}, evidence});
    else if (evidence.error <= kExact && m_Run._Region.Contains(m_Run._SeedTriangle))
      m_NbGrownInVain += m_Run._Region.GetSize();
    return status;
  }

  // Large, or exact: then the form is no chance. But three rings of corners already lie on several tori.
  bool IsLastLarge() const {
    constexpr int kLarge = 1000;  // triangles
    return !m_Attempts.empty() && m_Run._Region.GetSize() >= kLarge;
  }
  // What was refused fits the face exactly: so the face has another form, such as a plane or a sphere, which
  // also lies on tori.
  bool IsHopeless() const { return m_NbGrownInVain > kEnoughWork; }
  bool HasExact() const {
    return m_Run._Type != VRKPolyGeometricForm::Torus &&
           std::any_of(m_Attempts.begin(), m_Attempts.end(),
                       [](const Attempt& attempt) { return attempt.evidence.error <= kExact; });
  }

  // False when there is none.
  bool TakeBest() {
    DropInexact();
    if (m_Attempts.empty()) return false;
    if (!TakeMostExact(0) && !TakeMostExact(GetNoise())) Take(GetLargest());
    return true;
  }

 private:
  struct Attempt {
    Expansion patch;
    Evidence evidence;
  };

  // Forms that fit by chance are less exact than the right one.
  void DropInexact() {
    constexpr double kNearlyExact = 5e-5;
    double smallest = VRKMathInfinite;
    for (const Attempt& attempt : m_Attempts) smallest = std::min(smallest, attempt.evidence.error);
    std::erase_if(m_Attempts, [&](const Attempt& attempt) {
      return attempt.evidence.error > std::max(10 * smallest, kNearlyExact);
    });
  }

  // By how much corners may be off their forms on this part.
  double GetNoise() const {
    constexpr int kEnough = 16;  // triangles; fewer lie on their form by chance
    double smallest = VRKMathInfinite;
    for (const auto& [patch, evidence] : m_Attempts)
      if (evidence.nbTriangles >= kEnough) smallest = std::min(smallest, evidence.distance);
    return std::isfinite(smallest) ? 3 * smallest : 0;
  }

  const Attempt& GetLargest() const {
    return *std::ranges::max_element(m_Attempts, {},
                                     [](const Attempt& attempt) { return attempt.patch.triangles.Size(); });
  }
  void Take(const Attempt& attempt) {
    m_Run._Region = NumberSet(attempt.patch.triangles);
    m_Run._Form = attempt.patch.form;
  }

  // That with most triangles on its form: others go through few rows of corners, or reach over what is
  // tangent. False when none has much of the largest patch there.
  bool TakeMostExact(double noise) {
    const Attempt* best = nullptr;
    VRKRawCollint core;
    for (const Attempt& attempt : m_Attempts) {
      Take(attempt);
      const VRKRawCollint exact = GetExactTriangles(m_Run, noise);
      if (best && exact.Size() <= core.Size()) continue;
      best = &attempt;
      core = exact;
    }
    if (2 * AddUp(m_Run, core).area < AddUp(m_Run, GetLargest().patch.triangles).area) return false;
    Take(*best);
    DropRest(core, noise);
    return true;
  }

  // Triangles hardly off the form belong to tangent neighbours. The form comes from a few triangles and is
  // not exact to the far end at first.
  void DropRest(VRKRawCollint core, double noise) {
    constexpr int kMostRounds = 8;
    for (int round = 0; round < kMostRounds; ++round) {
      const auto form = Refit(m_Run, GetVertexPositions(m_Run, core));
      if (!form) break;
      const CanonicForm before = std::exchange(m_Run._Form, *form);
      const VRKRawCollint refitted = GetExactTriangles(m_Run, noise);
      if (refitted.Size() < core.Size()) m_Run._Form = before;
      if (refitted.Size() <= core.Size()) break;
      core = refitted;
    }
    constexpr double kMost = 0.95;  // of the area; trimmed faces have inexact corners along their border
    core = KeepPieceOfSeed(m_Run, core, m_Run._SeedTriangle);
    if (AddUp(m_Run, core).area >= kMost * AddUp(m_Run, m_Run._Region.GetNumbers()).area)
      m_Run._Region = NumberSet(core);
  }

  ExpansionRun& m_Run;
  std::vector<Attempt> m_Attempts;
  int m_NbGrownInVain = 0;  // triangles
};

int GrowCanonicForm(ExpansionRun& run) {
  Attempts attempts(run);
  const VRKRawCollint first = FindStart(run);
  const int status = attempts.GrowFrom(first, true);
  if (!attempts.IsLastLarge()) {
    for (const VRKRawCollint& start : FindFurtherStarts(run, first))
      if (!attempts.IsHopeless()) attempts.GrowFrom(start, false);
    if (!attempts.IsHopeless() && !attempts.HasExact() && FindExactStart(run)) attempts.Grow();
  }
  return attempts.TakeBest() ? 0 : status;
}

// Growing with the imposed values would always find something: a strip of two rows of corners lies on
// cylinders of any radius. So they have to suit the patch that grows without them.
bool SuitsImposedValues(ExpansionRun& run) {
  constexpr double kLargestDistance = 0.02;  // of the form's radius
  run.Impose();
  if (!run.HasConstraint()) return true;
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, run._Region.GetNumbers());
  const auto form = Refit(run, points);
  if (!form) return false;
  const double radius =
      Is<TruncatedCone>(run._Form) ? GetLargestRadius(run._Form) : GetSmallestRadius(run._Form);
  run._Form = *form;
  return MeasureForm(*form, points, 0).largest <= kLargestDistance * radius &&
         KeepBand(run, GetRounding(run));
}

}  // namespace

int ExpandOnPart(ExpansionRun& run) {
  const int status = GrowCanonicForm(run);
  if (status != 0) return status;
  return !IsOfAnotherForm(run) && SuitsImposedValues(run) ? 0 : 1;
}
