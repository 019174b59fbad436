#include "patch_growing/expansion.h"

#include "kernels/form_measure.h"
#include "kernels/form_ruler.h"
#include "patch_growing/exact_start.h"
#include "patch_growing/expansion_run.h"
#include "patch_growing/fillet_propagation.h"
#include "system/environment.h"

using Form = VRKPolyGeometricForm;

ExpansionRun::ExpansionRun(const VRKIPolySurface& surface, int type, int seed,
                           const ExpansionSettings& settings)
    : _Mesh(surface),
      _GeoUtil(surface),
      _Settings(settings),
      _ModelDiagonal(surface.GetBoundingBox().GetDiagonal()),
      _SeedTriangle(seed),
      _Type(type) {
  constexpr double kNullAxis = 1e-6;  // squared length
  if (settings.axis.SquareNorm() > kNullAxis) _FixedAxis = settings.axis.Normalized();
  if (settings.radius1 > 0) _FixedRadius1 = settings.radius1;
  if (settings.radius2 > 0) _FixedRadius2 = settings.radius2;
  _Form.SetFreeSurf();
  const auto count = static_cast<std::size_t>(surface.GetMaxTriangleIndex()) + 1;
  _PlaceOfShape.resize(count);
  _FlatRegionOf.resize(count);
  if (!settings.scan) return;
  _PlaceOfFaceView.resize(count);
  _DigitTol = settings.scan->tolerance;
}

VRKRawCollint FindStart(ExpansionRun& run) {
  constexpr int kEnough = 4;
  const VRKechTimer timer;
  VRKRawCollint triangles = GrowFromSeed(run, run._SeedTriangle, FlatRule::ByArea, kLargestStart);
  if (triangles.Size() < kEnough)
    triangles = GrowFromSeed(run, run._SeedTriangle, FlatRule::ByMeanArea, kLargestStart);
  if (triangles.Size() < kEnough)
    triangles = GrowBySimilarity(run, run._SeedTriangle, LikeSeed::InArea, 15, kLargestStart);
  if (triangles.Size() <= kEnough)
    triangles = GrowBySimilarity(run, run._SeedTriangle, LikeSeed::InSize, 15, kLargestStart);
  ReportCPU(" CPU Pour ExpandFunction = ", timer);
  return triangles;
}

namespace {

// The recognition lets triangles of neighbouring faces pass that lie a twentieth of a millimetre off. They
// would widen the tolerances of the expansion.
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

// The form rests on the few triangles that showed it: fit it to the whole patch, and go on while that finds
// more.
void RefineByWholePatch(ExpansionRun& run, int nbRecognised, double tolerance) {
  constexpr int kMostRounds = 20;
  for (int round = 0; round < kMostRounds && run._Region.GetSize() > nbRecognised; ++round) {
    const std::vector<VRKMathPoint> points = GetVertexPositions(run, run._Region.GetNumbers());
    const auto form = Refit(run, points);
    if (!form || MeasureForm(*form, points, 0).largest > tolerance) return;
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

// From a region that shows the form to the whole patch.
int GrowRecognised(ExpansionRun& run, double& error) {
  DropStrays(run);
  error = GetLargestVertexDistance(run) / GetBoxDiagonalOfTriangles(run, run._Region.GetNumbers());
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
  RefineByWholePatch(run, nbRecognised, tolerance);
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
    for (const int neighbour : run._Mesh.GetTriangleNeighbors(t)) {
      if (neighbour == 0 || met.Contains(neighbour) || starts.size() >= kMostStarts) continue;
      if (GetShape(run, t).normal.AngleTo(GetShape(run, neighbour).normal) > kSmooth) continue;
      const VRKRawCollint next = GrowFromSeed(run, neighbour, FlatRule::ByArea, kLargestStart);
      met.Add(next);
      NumberSet both(first);
      both.Add(next);
      starts.push_back(both.GetNumbers());
    }
  return starts;
}

struct Attempt {
  Expansion patch;
  double error = 0;  // beside the patch's extent, of the triangles that showed the form
};

// Forms that fit by chance are less exact than the right one, or go through few rows of corners: of the exact
// ones that of most triangles counts.
const Attempt* ChooseAttempt(std::span<const Attempt> attempts) {
  constexpr double kExact = 5e-5;
  double smallest = VRKMathInfinite;
  for (const Attempt& attempt : attempts) smallest = std::min(smallest, attempt.error);
  const Attempt* best = nullptr;
  for (const Attempt& attempt : attempts)
    if (attempt.error <= std::max(10 * smallest, kExact) &&
        (!best || attempt.patch.triangles.Size() > best->patch.triangles.Size()))
      best = &attempt;
  return best;
}

int GrowCanonicForm(ExpansionRun& run) {
  constexpr int kCertain = 1000;  // triangles
  std::vector<Attempt> attempts;
  const auto grow = [&] {
    double error = 0;
    const int status = GrowRecognised(run, error);
    if (status == 0) attempts.push_back({{run._Region.GetNumbers(), run._Form}, error});
    return status;
  };
  const auto tryStart = [&](const VRKRawCollint& start, bool triesOthers) {
    run._Form.SetFreeSurf();
    run._Region = NumberSet(start);
    const int status = RecognizeRegion(run, triesOthers);
    return status == 0 ? grow() : status;
  };
  const VRKRawCollint first = FindStart(run);
  const int status = tryStart(first, true);
  if (attempts.empty() || run._Region.GetSize() < kCertain) {
    for (const VRKRawCollint& start : FindFurtherStarts(run, first)) tryStart(start, false);
    // Three rings of corners already lie on several tori.
    constexpr double kExact = 1e-6;
    const bool isCertain =
        run._Type != Form::Torus &&
        std::any_of(attempts.begin(), attempts.end(), [](const Attempt& a) { return a.error <= kExact; });
    if (!isCertain && !run.HasConstraint() && FindExactStart(run)) grow();
  }
  const Attempt* best = ChooseAttempt(attempts);
  if (!best) return status;
  run._Region = NumberSet(best->patch.triangles);
  run._Form = best->patch.form;
  return 0;
}

int GrowFillet(ExpansionRun& run) {
  constexpr int kFewest = 8;  // triangles; corners of a plane have sections too
  const auto region = run.IsOfScan() ? PropagateFillet(run) : FindFilletRegion(run);
  if (!region || region->triangles.Size() < kFewest) return 1;
  VRKRawColldouble centres, axes;
  for (const SectionOnVertex& section : region->sections)
    for (int k = 0; k < 3; ++k) {
      centres.Append((&section._Center.x)[k]);
      axes.Append((&section._Axis.x)[k]);
    }
  run._Region = NumberSet(region->triangles);
  run._Form.SetFillet(region->radius);
  run._Form.SetFilletSpine(centres, axes, region->isClosed);
  return 0;
}

}  // namespace

int ExpandPatch(const VRKIPolySurface& surface, int type, int seed, const ExpansionSettings& settings,
                Expansion& patch) {
  const bool isCanonic =
      type == Form::Cylinder || type == Form::Cone || type == Form::Sphere || type == Form::Torus;
  if (!(isCanonic || type == Form::Fillet) || !surface.IsValidTriangle(seed)) return 1;
  if (settings.deactivatedTriangles && VRKGetEnv("Activate_PolyPrint"))
    VRKHVMOutput::GetOut() << " _MapDesActivateTrs.Size() = " << settings.deactivatedTriangles->Size()
                           << "\n";
  ExpansionRun run(surface, type, seed, settings);
  const int status = !isCanonic ? GrowFillet(run) : run.IsOfScan() ? ExpandOnScan(run) : GrowCanonicForm(run);
  if (status != 0) return status;
  VRKRawCollint active;
  for (const int t : run._Region)
    if (!run.IsDeactivated(t)) active.Append(t);
  // First regions may have run across deactivated triangles to what lies beyond.
  const VRKRawCollint piece = KeepPieceOfSeed(run, active, seed);
  if (piece.Size() == 0) return 1;
  patch = {piece, run._Form};
  return 0;
}
