#include "growth_on_scans/scan_expansion.h"

#include <functional>

#include "growth/form_checks.h"
#include "growth/form_of_surface.h"
#include "growth/imposed_values.h"
#include "growth/part_step.h"
#include "growth/report_cpu.h"
#include "growth/seed_growths.h"
#include "growth/small_holes.h"
#include "growth/surface_torus.h"
#include "growth/surrounded_faces.h"
#include "growth/triangle_shape.h"
#include "growth_on_scans/bend_fit.h"
#include "growth_on_scans/cone_start.h"
#include "growth_on_scans/scan_recognition.h"
#include "growth_on_scans/scan_step.h"
#include "growth_on_scans/smooth_neighbours.h"
#include "growth_on_scans/sphere_chain.h"
#include "growth_on_scans/sphere_start.h"
#include "growth_on_scans/strip_start.h"
#include "kernels/folded_angle.h"
#include "kernels/form_judge.h"
#include "kernels/form_measure.h"
#include "kernels/normal_errors.h"
#include "mesh_tools/triangle_walk.h"
#include "system/output.h"

namespace {

using Form = VRKPolyGeometricForm;

// False when the form no longer explains three quarters of its vertices. Cylinders and cones that keep their
// direction may do worse while they grow.
bool RefitOnScan(ExpansionRun& run, FormRegion& region) {
  constexpr double kEnough = 75, kHalf = 50;  // percent
  constexpr double kSameDirection = 10;       // degrees
  const double tolerance = run._DigitTol;
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, FindTrianglesAlongForm(run, region));
  const auto form = Refit(run, region.form, points);
  if (!form) return false;
  const FormMeasure measure = MeasureForm(*form, points, tolerance);
  const bool keepsDirection = (Is<CylinderValues>(*form) || Is<TruncatedCone>(*form)) &&
                              (measure.within > kHalf || measure.largest < 2 * tolerance) &&
                              FoldedAngle(GetAxis(*form), GetAxis(region.form)) < kSameDirection;
  if (measure.within < kEnough && !keepsDirection) return false;
  region.form = *form;
  return true;
}

void ExpandInPasses(ExpansionRun& run, FormRegion& region) {
  constexpr int kMostPasses = 999;
  for (int pass = 0; pass < kMostPasses; ++pass) {
    const OrderedNumbers before = std::exchange(region.triangles, ExpandStep(run, region));
    const bool isLast = region.triangles.GetSize() - before.GetSize() <= before.GetSize() * 5 / 100;
    if (isLast && !run._Settings.scan->cleanResult) return;
    if (isLast || !RefitOnScan(run, region)) {
      region.triangles = before;
      return;
    }
  }
}

// The first passes took triangles by forms that were not yet good. With the last one the patch is grown once
// more from the seed, and the form fitted to it, until that changes little.
void GrowAgain(ExpansionRun& run, FormRegion& region) {
  constexpr int kMostRounds = 6;
  for (int round = 0; round < kMostRounds; ++round) {
    const OrderedNumbers before = region.triangles;
    OrderedNumbers seed;
    seed.Add(run._SeedTriangle);
    const OrderedNumbers grown = ExpandStep(run, {seed, region.form}, FormState::Settled);
    if (2 * grown.GetSize() < before.GetSize()) return;  // the seed itself lies badly
    region.triangles = grown;
    int nbNew = 0;
    for (const int t : grown) nbNew += !before.Contains(t);
    const int nbChanged = 2 * nbNew + before.GetSize() - grown.GetSize();
    if (100 * nbChanged < before.GetSize() || !RefitOnScan(run, region)) return;
  }
}

// A small first region lies on many tori, and the fit to a larger one stays near the torus that it starts
// from. So it is started anew from how the whole region bends. False when that finds nothing nearer.
bool FindBetterTorus(ExpansionRun& run, FormRegion& region) {
  if (run._Type != Form::Torus || run.HasConstraint()) return false;
  constexpr int kEnough = 2000;  // triangles
  const VRKRawCollint sample = GetSample(region.triangles.GetNumbers(), kEnough);
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, sample);
  const auto torus = FitTorusOfSurface(points, GetSurface(run, sample));
  if (!torus) return false;
  const auto getSquares = [&](const CanonicForm& form) {
    double sum = 0;
    for (const VRKMathPoint& p : points) sum += std::pow(GetHeight(form, p), 2);
    return sum;
  };
  constexpr double kClearly = 0.98;
  if (!(getSquares(*torus) < kClearly * getSquares(region.form))) return false;
  region.form = *torus;
  return true;
}

void GrowFurther(ExpansionRun& run, FormRegion& region) {
  constexpr int kMostRounds = 4;
  for (int round = 0; round < kMostRounds && FindBetterTorus(run, region); ++round) {
    ExpandInPasses(run, region);
    GrowAgain(run, region);
  }
}

// The faces that the region ran into get back theirs, until that changes little.
void LeaveNeighbours(ExpansionRun& run, FormRegion& region) {
  constexpr int kMostRounds = 4, kFewest = 4;
  for (int round = 0; round < kMostRounds; ++round) {
    const int size = region.triangles.GetSize();
    if (round > 0) region.triangles = ExpandStep(run, region, FormState::Settled);
    const auto getHeight = [&](const VRKMathPoint& q) { return GetHeight(region.form, q); };
    GiveBackToNeighbours(run, region.triangles, std::array{run._SeedTriangle}, getHeight,
                         run._DigitTol / kTolerancePerDeviation);
    const bool isSettled = 100 * std::abs(size - region.triangles.GetSize()) <= size;
    if (region.triangles.GetSize() < kFewest || !RefitOnScan(run, region) || isSettled) return;
  }
}

// Noise frays the border: what has most of its neighbours on the other side goes there.
OrderedNumbers SmoothBorder(const ExpansionRun& run, OrderedNumbers region) {
  constexpr int kRounds = 3;
  const auto countInside = [&](int triangle) {
    int count = 0;
    for (const int t : VRKTrianglesBeside(run._Mesh, triangle)) count += region.Contains(t);
    return count;
  };
  for (int round = 0; round < kRounds; ++round) {
    OrderedNumbers next;
    for (const int t : region)
      if (t == run._SeedTriangle || countInside(t) >= 2) next.Add(t);
    for (const int from : region)
      for (const int t : VRKTrianglesBeside(run._Mesh, from))
        if (!region.Contains(t) && !run.IsDeactivated(t) && countInside(t) >= 2) next.Add(t);
    region = next;
  }
  return region;
}

// With imposed values the start is judged more strictly.
std::optional<FormRegion> StartCone(ExpansionRun& run) {
  if (!run.HasConstraint()) return InitConeWithConstraints(run);
  ExpansionSettings settings = run._Settings;
  settings.scan->tolerance /= 2;
  ExpansionRun strict(run._Mesh, run._Type, run._SeedTriangle, settings);
  return InitConeWithConstraints(strict);
}

std::optional<RecognitionStart> FindStartOfForm(ExpansionRun& run) {
  const auto withoutTube = [](const std::optional<FormRegion>& region) {
    return region ? std::optional(RecognitionStart{*region}) : std::nullopt;
  };
  switch (run._Type) {
    case Form::Cylinder:
      return withoutTube(InitCylinderFromSpheres(run));
    case Form::Cone:
      return withoutTube(StartCone(run));
    case Form::Sphere:
      return RecognitionStart{RecognizeSphereAroundSeed(run, run._SeedTriangle).region};
    case Form::Torus:
      return InitTorusFromSpheres(run);
    default:
      return std::nullopt;
  }
}

std::optional<RecognitionStart> FindScanStart(ExpansionRun& run) {
  const VRKechTimer timer;
  auto start = PropagateInActiveCase(run);
  ReportCPU(" --------------- CPU de PropagateInActiveCase = ", timer);
  if (start) {
    VRKHVMOutput::GetOut() << " Print Bqv : Proche d'une zone desactivee \n";
  } else {
    start = FindStartOfForm(run);
  }
  ReportCPU(" CPU Pour ExpandFunction = ", timer);
  return start;
}

// A tube thinner than the tolerance is a line near which vertices lie, no surface.
bool IsThread(const ExpansionRun& run, const CanonicForm& form) {
  return !Is<TruncatedCone>(form) && GetSmallestRadius(form) < run._DigitTol;
}

// By what runs along the form: rows of the next faces at its borders would bend any plane.
bool IsGenuine(ExpansionRun& run, const FormRegion& region) {
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, FindTrianglesAlongForm(run, region));
  return !IsThread(run, region.form) && IsShown(region.form, points, run._DigitTol / kTolerancePerDeviation);
}

void ReportTolerance(const ExpansionRun& run, const FormRegion& region) {
  VRKHVMOutput::GetOut() << " On a modifie la tolerance : _EstimateTol = "
                         << std::max(GetLargestVertexDistance(run, region),
                                     GetSlack(run, region.triangles.GetNumbers()))
                         << "     _DigitTol =  " << run._DigitTol << "\n";
}

// Leaves out what lies off the form, or farther off than the seed.
OrderedNumbers CleanResult(const ExpansionRun& run, const FormRegion& region) {
  VRKHVMOutput::GetOut() << " On rentre dans Cleanresult \n";
  const double slack = GetSlack(run, region.triangles.GetNumbers()),
               ofSeed = GetDistanceOfTriangle(run, region.form, run._SeedTriangle),
               tolerance = IsWithin(ofSeed, run._DigitTol, slack) ? run._DigitTol : 1.1 * ofSeed;
  OrderedNumbers kept;
  for (const int t : region.triangles)
    if (IsWithin(GetDistanceOfTriangle(run, region.form, t), tolerance, slack)) kept.Add(t);
  return kept;
}

void Tidy(ExpansionRun& run, FormRegion& region) {
  LeaveNeighbours(run, region);
  region.triangles = FillSmallHoles(run, SmoothBorder(run, region.triangles));
  if (run._Settings.scan->cleanResult) region.triangles = CleanResult(run, region);
}

// Where neighbouring corners err alike, the mean over those round the seed does not lie on the form. But the
// seed belongs to a large patch within whose tolerance it lies with all that surrounds it. Not on cones and
// tori, within whose tolerance lie whole shafts of several tapers.
bool IsSurrounded(ExpansionRun& run, const FormRegion& region) {
  constexpr int kAround = 100, kLarge = 400;  // triangles
  return (Is<CylinderValues>(region.form) || Is<SphereValues>(region.form)) &&
         region.triangles.GetSize() >= kLarge &&
         GetDistanceOfTriangle(run, region.form, run._SeedTriangle) <= run._DigitTol &&
         std::ranges::all_of(GrowRound(run, run._SeedTriangle, kAround),
                             [&](int t) { return region.triangles.Contains(t); });
}

struct GrownPatch {
  FormRegion region;
  bool fitsRoundSeed = true;  // else it only surrounds the seed
};

// Counts the triangles grown before the patch is trimmed: they tell the time spent.
std::optional<GrownPatch> GrowFromStart(ExpansionRun& run, const RecognitionStart& start, int& nbGrown) {
  auto region = RecognizeOnScan(run, start);
  if (!region) return std::nullopt;
  ReportTolerance(run, *region);
  ExpandInPasses(run, *region);
  GrowAgain(run, *region);
  GrowFurther(run, *region);
  nbGrown += region->triangles.GetSize();
  if (!IsGenuine(run, *region)) return std::nullopt;  // what follows only trims the patch
  Tidy(run, *region);
  if (!region->triangles.Contains(run._SeedTriangle)) return std::nullopt;
  const bool fitsRoundSeed = FitsRoundSeed(run, *region);
  if ((!fitsRoundSeed && !IsSurrounded(run, *region)) || !IsGenuine(run, *region)) return std::nullopt;
  return GrownPatch{std::move(*region), fitsRoundSeed};
}

// What is reached from the seed over triangles that look its way, as their surroundings show them: round the
// middle of a narrow face the nearest triangles would soon be those of its neighbours.
VRKRawCollint GrowFaceOfSeed(ExpansionRun& run, double largestTurn) {
  const VRKMathVector normal = GetFaceView(run, run._SeedTriangle).normal;
  const auto looksSeedsWay = [&](int t) {
    return !run.IsDeactivated(t) && GetFaceView(run, t).normal.AngleTo(normal) < largestTurn;
  };
  return VRKWalkTriangles(run._Mesh, {run._SeedTriangle}, looksSeedsWay, kLargestStart);
}

// In the order in which they are to be tried: where the noise hides the form, another first region may show
// it.
std::vector<std::function<RecognitionStart()>> GetStarts(ExpansionRun& run, const OrderedNumbers& free) {
  constexpr int kFewest = 4;  // triangles
  std::vector<std::function<RecognitionStart()>> starts;
  const auto add = [&](const auto& findTriangles) {
    starts.push_back([findTriangles] { return RecognitionStart{{OrderedNumbers(findTriangles()), {}}}; });
  };
  if (const auto start = FindScanStart(run); start && start->region.triangles.GetSize() >= kFewest)
    starts.push_back([start] { return *start; });
  add([&run] { return FindStart(run); });
  for (const int count : {60, 250, 1000, 4000})
    add([&run, count] { return GrowRound(run, run._SeedTriangle, count); });
  for (const double degrees : {10, 20, 30}) add([&run, degrees] { return GrowFaceOfSeed(run, degrees); });
  if (!free.IsEmpty()) add([&free] { return free.GetNumbers(); });
  return starts;
}

// A patch that only surrounds the seed may belong to a face that hardly leaves that of the seed.
bool TakesPlaceOf(const ExpansionRun& run, const FormRegion& surrounding, const FormRegion& other) {
  if (surrounding.triangles.GetSize() <= other.triangles.GetSize()) return false;
  if (other.triangles.IsEmpty()) return true;
  constexpr double kNearly = 1.2;
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, other.triangles.GetNumbers());
  return GetMeanSquare(surrounding.form, points) <= kNearly * GetMeanSquare(other.form, points);
}

// The largest patch. One that was grown freely, see below, is another first region. Adds the triangles that
// it has grown to those of former searches: together they tell when it is enough.
std::optional<FormRegion> FindPatch(ExpansionRun& run, const OrderedNumbers& free, int& nbGrown) {
  constexpr int kCertain = 2000;  // triangles
  const VRKechTimer timer;
  FormRegion best, surrounding;
  for (const auto& findStart : GetStarts(run, free)) {
    if (best.triangles.GetSize() >= kCertain || nbGrown > kEnoughWork) break;
    const auto patch = GrowFromStart(run, findStart(), nbGrown);
    if (!patch) continue;
    FormRegion& former = patch->fitsRoundSeed ? best : surrounding;
    if (patch->region.triangles.GetSize() > former.triangles.GetSize()) former = patch->region;
  }
  if (TakesPlaceOf(run, surrounding, best)) best = surrounding;
  ReportCPU(" CPU Propagation par distance = ", timer);
  return best.triangles.IsEmpty() ? std::nullopt : std::optional(best);
}

// Rows of the pipes at the ends of a bend join its patch, and widen its torus. With the torus of the bend
// alone it is grown once more from the seed, until that changes little.
void LeavePipes(ExpansionRun& run, FormRegion& region) {
  constexpr int kMostRounds = 3, kEnough = 1000;  // triangles
  for (int round = 0; round < kMostRounds; ++round) {
    const TorusValues* const torus = std::get_if<TorusValues>(&region.form);
    if (!torus || !torus->HasHole()) return;
    const auto bend =
        FitBendBetweenPipes(GetVertexPositions(run, GetSample(region.triangles.GetNumbers(), kEnough)),
                            GetImposedTorus(run), *torus);
    if (!bend) return;
    OrderedNumbers seed;
    seed.Add(run._SeedTriangle);
    FormRegion again{ExpandStep(run, {seed, *bend}, FormState::Settled), *bend};
    Tidy(run, again);
    if (!again.triangles.Contains(run._SeedTriangle) || !IsGenuine(run, again)) return;
    again.form = *bend;
    const int nbChanged = std::abs(region.triangles.GetSize() - again.triangles.GetSize());
    region = again;
    if (100 * nbChanged < region.triangles.GetSize()) return;
  }
}

// The patch without imposed values. They are too strict for first regions that reach beyond the face, and
// where they contradict the face they still suit a strip of it.
FormRegion GrowFreely(const ExpansionRun& run) {
  ExpansionSettings settings;
  settings.scan = run._Settings.scan;
  settings.deactivatedTriangles = run._Settings.deactivatedTriangles;
  ExpansionRun free(run._Mesh, run._Type, run._SeedTriangle, settings);
  int nbGrown = 0;
  FormRegion patch = FindPatch(free, {}, nbGrown).value_or(FormRegion());
  LeavePipes(free, patch);
  return patch;
}

// Whether the patch turns across the tube of its torus by about 30 to 200 degrees: by the length of the mean
// direction from the middle of the tube. Pipes run all round theirs, and shallow barrels lie on enormous
// ones.
bool IsOfRound(const ExpansionRun& run, const OrderedNumbers& triangles, const TorusValues& torus) {
  constexpr double kLeast = 0.55, kMost = 0.99;
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, triangles.GetNumbers());
  VRKMathVector2D sum;
  for (const VRKMathPoint& p : points) {
    const VRKMathVector2D across{GetDistanceFromAxis(torus, p) - torus.major,
                                 Dot(p - torus.centre, torus.axis)};
    sum = sum + across / across.Norm();
  }
  const double length = sum.Norm() / static_cast<double>(points.size());
  return length > kLeast && length < kMost;
}

// Beside the border of a narrow round most of what surrounds the seed belongs to the next face. Triangles two
// or three rows away may lie in the middle of the round: what grows from one of them counts when it holds the
// seed and is such a round.
std::optional<FormRegion> FindRoundFromNearby(ExpansionRun& run, const OrderedNumbers& free, int& nbGrown) {
  constexpr int kFarthest = 40, kNearest = 24, kStep = 4;  // places among the triangles round the seed
  const VRKRawCollint around = GrowRound(run, run._SeedTriangle, kFarthest);
  for (int place = around.Size(); place >= kNearest && nbGrown <= kEnoughWork; place -= kStep) {
    if (run.IsDeactivated(around[place])) continue;
    ExpansionRun nearby(run._Mesh, run._Type, around[place], run._Settings);
    const auto patch = FindPatch(nearby, free, nbGrown);
    if (!patch || !patch->triangles.Contains(run._SeedTriangle) || !FitsRoundSeed(run, *patch)) continue;
    const TorusValues& torus = std::get<TorusValues>(patch->form);
    if (torus.HasRing() && IsOfRound(run, patch->triangles, torus)) return patch;
  }
  return std::nullopt;
}

}  // namespace

std::optional<FormRegion> ExpandOnScan(ExpansionRun& run) {
  const FormRegion free = run.HasConstraint() ? GrowFreely(run) : FormRegion();
  int nbGrown = 0;
  auto found = FindPatch(run, free.triangles, nbGrown);
  if (!found && run._Type == Form::Torus) found = FindRoundFromNearby(run, free.triangles, nbGrown);
  if (!found) return std::nullopt;
  LeavePipes(run, *found);
  FormRegion patch = KeepBand(run, *found, run._DigitTol);
  // Of the free one only what lies in the band, too, can be expected.
  const int nbExpected = KeepBand(run, free, run._DigitTol).triangles.GetSize();
  if (2 * patch.triangles.GetSize() < nbExpected) return std::nullopt;
  patch.triangles = LeaveOutFarFaces(run, patch);
  return patch;
}
