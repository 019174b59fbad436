#include <functional>

#include "fillet_sections/median.h"
#include "kernels/folded_angle.h"
#include "kernels/form_judge.h"
#include "kernels/form_measure.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/smooth_neighbours.h"
#include "patch_growing/sphere_start.h"
#include "patch_growing/surface_torus.h"

namespace {

using Form = VRKPolyGeometricForm;

// Strips of tangent neighbours, which the region takes within the tolerance, would pull the form after them.
// Their normals tell them.
VRKRawCollint FindTrianglesAlongForm(ExpansionRun& run) {
  std::vector<double> turns;
  for (const int t : run._Region) {
    const VRKMathPoint centre = VRKFacetCentroid(run._Mesh.GetTrianglePositions(t));
    turns.push_back(FoldedAngle(GetFaceView(run, t).normal, GetNormal(run._Form, centre)));
  }
  constexpr double kAlong = 3;  // degrees, or as much as half of the triangles lean
  const double limit = std::max(kAlong, GetMedian(turns));
  VRKRawCollint along;
  for (int i = 1; i <= run._Region.GetSize(); ++i)
    if (turns[static_cast<std::size_t>(i) - 1] <= limit) along.Append(run._Region.GetNumbers()[i]);
  return along;
}

// False when the form no longer explains three quarters of its vertices. Cylinders and cones that keep their
// direction may do worse while they grow.
bool RefitOnScan(ExpansionRun& run) {
  constexpr double kEnough = 75, kHalf = 50;  // percent
  constexpr double kSameDirection = 10;       // degrees
  const double tolerance = run._DigitTol;
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, FindTrianglesAlongForm(run));
  const auto form = Refit(run, points);
  if (!form) return false;
  const FormMeasure measure = MeasureForm(*form, points, tolerance);
  const bool keepsDirection = (Is<CylinderValues>(*form) || Is<TruncatedCone>(*form)) &&
                              (measure.within > kHalf || measure.largest < 2 * tolerance) &&
                              FoldedAngle(GetAxis(*form), GetAxis(run._Form)) < kSameDirection;
  if (measure.within < kEnough && !keepsDirection) return false;
  run._Form = *form;
  return true;
}

void ExpandInPasses(ExpansionRun& run) {
  constexpr int kMostPasses = 999;
  for (int pass = 0; pass < kMostPasses; ++pass) {
    const NumberSet before = run._Region;
    ExpandStep(run, false);
    if (run._Region.GetSize() - before.GetSize() <= before.GetSize() * 5 / 100) {
      if (run._Settings.cleanResult) run._Region = before;
      return;
    }
    if (!RefitOnScan(run)) {
      run._Region = before;
      return;
    }
  }
}

// The first passes took triangles by forms that were not yet good. With the last one the patch is grown once
// more from the seed, and the form fitted to it, until that changes little.
void GrowAgain(ExpansionRun& run) {
  constexpr int kMostRounds = 6;
  run._IsFormSettled = true;
  for (int round = 0; round < kMostRounds; ++round) {
    const NumberSet before = run._Region;
    const CanonicForm formBefore = run._Form;
    run._Region = {};
    run._Region.Add(run._SeedTriangle);
    ExpandStep(run, false);
    if (2 * run._Region.GetSize() < before.GetSize()) {  // the seed itself lies badly
      run._Region = before;
      run._Form = formBefore;
      return;
    }
    int nbNew = 0;
    for (const int t : run._Region) nbNew += !before.Contains(t);
    const int nbChanged = 2 * nbNew + before.GetSize() - run._Region.GetSize();
    if (100 * nbChanged < before.GetSize() || !RefitOnScan(run)) return;
  }
}

// A small first region lies on many tori, and the fit to a larger one stays near the torus that it starts
// from. So it is started anew from how the whole region bends. False when that finds nothing nearer.
bool FindBetterTorus(ExpansionRun& run) {
  if (run._Type != Form::Torus || run.HasConstraint()) return false;
  constexpr int kEnough = 2000;  // triangles
  const VRKRawCollint sample = GetSample(run._Region.GetNumbers(), kEnough);
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, sample);
  const auto torus = FitTorusOfSurface(points, GetSurface(run, sample));
  if (!torus) return false;
  const auto getSquares = [&](const CanonicForm& form) {
    double sum = 0;
    for (const VRKMathPoint& p : points) sum += std::pow(GetHeight(form, p), 2);
    return sum;
  };
  constexpr double kClearly = 0.98;
  if (!(getSquares(*torus) < kClearly * getSquares(run._Form))) return false;
  run._Form = *torus;
  return true;
}

void GrowFurther(ExpansionRun& run) {
  constexpr int kMostRounds = 4;
  for (int round = 0; round < kMostRounds && FindBetterTorus(run); ++round) {
    run._IsFormSettled = false;
    ExpandInPasses(run);
    GrowAgain(run);
  }
}

// The faces that the region ran into get back theirs, until that changes little.
void LeaveNeighbours(ExpansionRun& run) {
  constexpr int kMostRounds = 4, kFewest = 4;
  for (int round = 0; round < kMostRounds; ++round) {
    const int size = run._Region.GetSize();
    if (round > 0) ExpandStep(run, false);
    const auto getHeight = [&](const VRKMathPoint& q) { return GetHeight(run._Form, q); };
    GiveBackToNeighbours(run, run._Region, getHeight, run._DigitTol / 3);
    const bool isSettled = 100 * std::abs(size - run._Region.GetSize()) <= size;
    if (run._Region.GetSize() < kFewest || !RefitOnScan(run) || isSettled) return;
  }
}

// Noise frays the border: what has most of its neighbours on the other side goes there.
void SmoothBorder(ExpansionRun& run) {
  constexpr int kRounds = 3;
  const auto countInside = [&](int triangle) {
    int count = 0;
    for (const int t : VRKTrianglesBeside(run._Mesh, triangle)) count += run._Region.Contains(t);
    return count;
  };
  for (int round = 0; round < kRounds; ++round) {
    NumberSet next;
    for (const int t : run._Region)
      if (t == run._SeedTriangle || countInside(t) >= 2) next.Add(t);
    for (const int from : run._Region)
      for (const int t : VRKTrianglesBeside(run._Mesh, from))
        if (!run._Region.Contains(t) && !run.IsDeactivated(t) && countInside(t) >= 2) next.Add(t);
    run._Region = next;
  }
}

// With imposed values the start is judged more strictly.
bool StartCone(ExpansionRun& run) {
  const double tolerance = run._DigitTol;
  if (run.HasConstraint()) run._DigitTol /= 2;
  const bool isFound = InitConeWithConstraints(run);
  run._DigitTol = tolerance;
  return isFound;
}

bool FindStartOfForm(ExpansionRun& run) {
  switch (run._Type) {
    case Form::Cylinder:
      return InitCylinderFromSpheres(run);
    case Form::Cone:
      return StartCone(run);
    case Form::Sphere:
      return RecognizeSphereAroundSeed(run, run._SeedTriangle).has_value();
    case Form::Torus:
      return InitTorusFromSpheres(run);
    default:
      return false;
  }
}

bool FindScanStart(ExpansionRun& run) {
  const VRKechTimer timer;
  run._NormalRule = NormalRule::OfTriangles;
  PropagateInActiveCase(run);
  ReportCPU(" --------------- CPU de PropagateInActiveCase = ", timer);
  bool isFound = run._NearDeactivatedZone;
  if (isFound) {
    VRKHVMOutput::GetOut() << " Print Bqv : Proche d'une zone desactivee \n";
  } else {
    run._NormalRule = NormalRule::OfVertices;
    ForgetShapes(run);
    isFound = FindStartOfForm(run);
  }
  ReportCPU(" CPU Pour ExpandFunction = ", timer);
  return isFound;
}

// A tube thinner than the tolerance is a line near which vertices lie, no surface.
bool IsThread(const ExpansionRun& run) {
  return !Is<TruncatedCone>(run._Form) && GetSmallestRadius(run._Form) < run._DigitTol;
}

bool IsGenuine(const ExpansionRun& run) {
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, run._Region.GetNumbers());
  return !IsThread(run) && IsShown(run._Form, points, run._DigitTol / 3);
}

void ReportTolerance(const ExpansionRun& run) {
  VRKHVMOutput::GetOut() << " On a modifie la tolerance : _EstimateTol = "
                         << std::max(GetLargestVertexDistance(run), GetRounding(run))
                         << "     _DigitTol =  " << run._DigitTol << "\n";
}

// Counts the triangles grown before the patch is trimmed: they tell the time spent.
int GrowFromStart(ExpansionRun& run, int& nbGrown) {
  run._IsFormSettled = false;
  if (const int status = RecognizeRegion(run); status != 0) return status;
  ReportTolerance(run);
  ExpandInPasses(run);
  GrowAgain(run);
  GrowFurther(run);
  nbGrown += run._Region.GetSize();
  if (!IsGenuine(run)) return 1;  // what follows only trims the patch
  LeaveNeighbours(run);
  SmoothBorder(run);
  FillSmallHoles(run);
  if (run._Settings.cleanResult) CleanResult(run);
  return run._Region.Contains(run._SeedTriangle) && FitsRoundSeed(run) && IsGenuine(run) ? 0 : 1;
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

// The patch without imposed values. They are too strict for first regions that reach beyond the face, and
// where they contradict the face they still suit a strip of it.
VRKRawCollint GrowFreely(const ExpansionRun& run) {
  ExpansionSettings settings;
  settings.scan = run._Settings.scan;
  settings.deactivatedTriangles = run._Settings.deactivatedTriangles;
  ExpansionRun free(run._Mesh, run._Type, run._SeedTriangle, settings);
  return ExpandOnScan(free) == 0 ? free._Region.GetNumbers() : VRKRawCollint();
}

NumberSet FindGeneralStart(ExpansionRun& run) {
  run._Region = {};
  return NumberSet(FindStart(run));
}

// In the order in which they are to be tried.
std::vector<std::function<NumberSet()>> GetFurtherStarts(ExpansionRun& run, bool hasOwnStart,
                                                         const VRKRawCollint& free) {
  std::vector<std::function<NumberSet()>> starts;
  if (hasOwnStart) starts.push_back([&run] { return FindGeneralStart(run); });
  for (const int count : {60, 250, 1000, 4000})
    starts.push_back([&run, count] { return NumberSet(GrowRound(run, run._SeedTriangle, count)); });
  for (const double degrees : {10, 20, 30})
    starts.push_back([&run, degrees] { return NumberSet(GrowFaceOfSeed(run, degrees)); });
  if (free.Size() > 0) starts.push_back([&free] { return NumberSet(free); });
  return starts;
}

}  // namespace

int ExpandOnScan(ExpansionRun& run) {
  constexpr int kFewest = 4, kCertain = 2000;  // triangles
  const VRKechTimer timer;
  run._EstimateTol = run._DigitTol;
  Expansion best;
  int nbGrown = 0;
  const auto grow = [&] {
    const int status = GrowFromStart(run, nbGrown);
    if (status == 0 && run._Region.GetSize() > best.triangles.Size())
      best = {run._Region.GetNumbers(), run._Form};
    return status;
  };

  const VRKRawCollint free = run.HasConstraint() ? GrowFreely(run) : VRKRawCollint();
  const bool hasOwnStart = FindScanStart(run) && run._Region.GetSize() >= kFewest;
  if (!hasOwnStart) run._Region = FindGeneralStart(run);
  const int status = grow();
  // Where the noise hides the form, another first region may show it.
  for (const auto& findStart : GetFurtherStarts(run, hasOwnStart, free)) {
    if (best.triangles.Size() >= kCertain || nbGrown > kEnoughWork) break;
    run._Region = findStart();
    grow();
  }
  ReportCPU(" CPU Propagation par distance = ", timer);
  if (best.triangles.Size() == 0) return status != 0 ? status : 1;
  if (2 * best.triangles.Size() < free.Size()) return 1;
  run._Region = NumberSet(best.triangles);
  run._Form = best.form;
  return KeepBand(run, run._DigitTol) ? 0 : 1;
}
