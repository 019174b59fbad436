#include "growth_on_parts/part_recognition.h"

#include "growth/form_checks.h"
#include "growth/recognised_form.h"
#include "growth/region_tools.h"
#include "growth/report_cpu.h"
#include "growth/seed_growths.h"
#include "growth/small_holes.h"
#include "growth/surface_torus.h"
#include "kernels/form_measure.h"
#include "part_surface/exactness.h"

namespace {

using Form = VRKPolyGeometricForm;

bool HasRequestedForm(const ExpansionRun& run, const CanonicForm& form) {
  return GetRecordType(form) == run._Type;
}

// The recogniser doubts forms that are cut into a few wide triangles. When the vertices lie on the best one
// exactly, it is no chance.
bool LiesOnExactly(const ExpansionRun& run, const VRKRawCollint& triangles, const CanonicForm& form) {
  return HasRequestedForm(run, form) && GetLargestDistance(form, GetVertexPositions(run, triangles)) <=
                                            kExact * GetBoxDiagonalOfTriangles(run, triangles);
}

// A short piece of a wide ring looks like many tori to a fit, unless it begins at the right axis.
void TryTorusFromNormals(ExpansionRun& run, const VRKRawCollint& triangles, CanonicForm& form) {
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, triangles);
  const auto torus = FitTorusOfSurface(points, GetSurface(run, triangles));
  if (!torus) return;
  const double known = HasRequestedForm(run, form) ? GetLargestDistance(form, points) : torus->minor / 100;
  if (GetLargestDistance(*torus, points) < known) form = *torus;
}

bool IsTrusted(const ExpansionRun& run, const VRKRawCollint& triangles, const CanonicForm& form) {
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, triangles);
  if (HasTooFewVertices(run._Type, points.size())) return false;
  const double tolerance = std::max(GetLargestRadius(form) / 100, ScaleLimit(run, triangles, 0.05));
  const FormMeasure measure = MeasureForm(form, points, tolerance);
  if (!(measure.largest > 2 * tolerance && measure.within < 25)) return true;
  VRKHVMOutput::GetOut() << " On a trouve une canonique mais la distance est trop grande \n";
  return false;
}

// The requested form of some triangles, or nothing. None where there is nothing to recognise, which ends the
// search.
std::optional<CanonicForm> FindForm(ExpansionRun& run, const VRKRawCollint& triangles, bool isForced) {
  constexpr int kFewest = 3, kMany = 250;  // triangles; so many are no longer a few wide ones
  if (triangles.Size() < kFewest) {
    VRKHVMOutput::GetOut() << " Pas de demarage correcte : _ListOfTrianglesFromSeed.Size() = "
                           << triangles.Size() << "\n";
    return std::nullopt;
  }
  auto form = isForced ? RecognizeForced(run, triangles, {run._Type}) : RecognizeForm(run, triangles);
  if (!form) return std::nullopt;
  if (!isForced && !HasRequestedForm(run, *form) && triangles.Size() <= kMany)
    if (const auto best = RecognizeForced(run, triangles, {run._Type});
        best && LiesOnExactly(run, triangles, *best))
      form = best;
  if (run._Type == Form::Torus) TryTorusFromNormals(run, triangles, *form);
  return HasRequestedForm(run, *form) && IsTrusted(run, triangles, *form) ? form : CanonicForm();
}

// A region with what it surrounds, and the form that it shows, if any.
std::optional<FormRegion> Recognise(ExpansionRun& run, const OrderedNumbers& region, bool isForced,
                                    bool keepsFirst = false) {
  const VRKRawCollint triangles =
      ChoosePiece(run._Mesh, FillSmallHoles(run, region).GetNumbers(), keepsFirst);
  const auto form = FindForm(run, triangles, isForced);
  return form ? std::optional(FormRegion{OrderedNumbers(triangles), *form}) : std::nullopt;
}

bool HasSameNumbers(const OrderedNumbers& a, const OrderedNumbers& b) {
  return a.GetSize() == b.GetSize() && std::ranges::all_of(a, [&](int number) { return b.Contains(number); });
}

// The triangles whose corners lie near the form, and those whose middles lie as near as theirs.
VRKRawCollint KeepNear(const ExpansionRun& run, const FormRegion& region) {
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  const double slack = GetSlack(run, triangles);
  const double tolerance = std::max(GetSmallestRadius(region.form) / 100, ScaleLimit(run, triangles, 0.05));
  const auto isNear = [&](int t) {
    return IsWithin(GetDistanceOfTriangle(run, region.form, t), tolerance, slack);
  };
  const auto getDepth = [&](int t) {
    return GetDistance(region.form, VRKFacetCentroid(run._Mesh.GetTrianglePositions(t)));
  };
  double deepest = ScaleLimit(run, triangles, 0.01);
  OrderedNumbers near;
  for (const int t : triangles)
    if (isNear(t)) {
      near.Add(t);
      deepest = std::max(deepest, 1.1 * getDepth(t));
    }
  VRKRawCollint kept;
  for (const int t : triangles)
    if (near.Contains(t) || getDepth(t) < deepest) kept.Append(t);
  return kept;
}

// Leaves out what lies off the form that the rest shows.
std::optional<FormRegion> CorrectStart(ExpansionRun& run, const VRKRawCollint& start, bool triesOthers) {
  constexpr int kMostPasses = 50, kTooFew = 4;  // triangles
  VRKRawCollint rest = start;
  bool isSeedLost = false;
  FormRegion found{OrderedNumbers(start), {}};
  for (int pass = 0; pass < kMostPasses; ++pass) {
    const OrderedNumbers before = found.triangles;
    const auto recognised = Recognise(run, before, false, isSeedLost);
    if (!recognised || IsNothing(recognised->form)) return recognised;
    found = *recognised;
    if (const VRKRawCollint kept = KeepNear(run, found); kept.Size() < found.triangles.GetSize()) {
      if (kept.Size() <= kTooFew) return FormRegion();
      found.triangles = OrderedNumbers(kept);
      // A dimple that the filling of holes takes in again would come back for ever.
      if (!HasSameNumbers(found.triangles, before)) continue;
    }
    if (!triesOthers || found.triangles.Contains(run._SeedTriangle)) break;
    // The seed belongs to what is left.
    rest = Without(rest, found.triangles);
    found.triangles = OrderedNumbers(rest);
    isSeedLost = true;
  }
  return found;
}

VRKRawCollint GrowAlike(ExpansionRun& run, double minScore) {
  constexpr int kTooFew = 4;
  const VRKRawCollint triangles = GrowBySimilarity(run, run._SeedTriangle, LikeSeed::InArea, minScore);
  return triangles.Size() > kTooFew ? triangles
                                    : GrowBySimilarity(run, run._SeedTriangle, LikeSeed::InSize, minScore);
}

// Six triangles show a cylinder or a sphere; almost any cone or torus goes through them.
bool ShowsInSix(const ExpansionRun& run, const VRKRawCollint& six) {
  return (run._Type == Form::Cylinder || run._Type == Form::Sphere) &&
         HasRequestedForm(run, RecognizeForm(run, six).value_or(CanonicForm()));
}

std::optional<FormRegion> TryOtherStarts(ExpansionRun& run) {
  constexpr int kSix = 6;
  const std::array<std::function<VRKRawCollint()>, 3> starts{
      [&] { return GrowAlike(run, 15); }, [&] { return RestartFromSeed(run, run._SeedTriangle); },
      [&] { return GrowAlike(run, 18); }};
  for (const auto& findStart : starts) {
    const VRKRawCollint start = findStart();
    const VRKRawCollint six(std::vector<int>(start.begin(), start.begin() + std::min(start.Size(), kSix)));
    const bool isSixEnough = start.Size() > kSix && ShowsInSix(run, six);
    const auto found = Recognise(run, OrderedNumbers(isSixEnough ? six : start), !isSixEnough);
    if (!found || !IsNothing(found->form)) return found;
  }
  return std::nullopt;
}

}  // namespace

std::optional<FormRegion> RecognizeOnPart(ExpansionRun& run, const VRKRawCollint& start, bool triesOthers) {
  const VRKechTimer timer;
  auto region = CorrectStart(run, start, triesOthers);
  if (triesOthers && region && IsNothing(region->form)) region = TryOtherStarts(run);
  ReportCPU(" CPU Pour Reconnaissance de canonique = ", timer);
  if (region && !IsNothing(region->form)) return region;
  VRKHVMOutput::GetOut() << " On n'a pas trouve la canonique \n";
  return std::nullopt;
}
