#include "growth_on_scans/scan_recognition.h"

#include "growth/form_checks.h"
#include "growth/recognised_form.h"
#include "growth/region_tools.h"
#include "growth/report_cpu.h"
#include "growth/small_holes.h"
#include "growth/surface_torus.h"
#include "kernels/form_measure.h"

namespace {

using Form = VRKPolyGeometricForm;

// A short piece of a wide ring looks like many tori to a fit, unless it begins at the right axis.
CanonicForm ChooseTorus(ExpansionRun& run, const FormRegion& recognised) {
  const VRKRawCollint& triangles = recognised.triangles.GetNumbers();
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, triangles);
  const auto torus = FitTorusOfSurface(points, GetSurface(run, triangles));
  if (!torus) return recognised.form;
  BestFit best(points, run._DigitTol);
  if (Is<TorusValues>(recognised.form)) best.Offer(recognised.form);
  if (run.HasConstraint())
    best.Offer(Refit(run, *torus, points));
  else
    best.Offer(*torus);
  return best.GetForm();
}

// The recogniser cuts sections across the region to find a torus. Where no points along the tube tell the
// places it cuts everywhere, which takes a second and adds nothing to what the normals show.
std::optional<CanonicForm> FindForm(ExpansionRun& run, const VRKRawCollint& triangles,
                                    const RecognitionStart& start) {
  ForcedRecognition options{.type = run._Type, .keepsConstraints = true, .tube = start.tube};
  if (const auto* first = std::get_if<SphereValues>(&start.region.form)) options.apex = first->centre;
  const bool showsInNormalsAlone =
      run._Type == Form::Torus && !run.HasConstraint() && start.tube.points.empty();
  const auto form = showsInNormalsAlone ? CanonicForm() : RecognizeForced(run, triangles, options);
  return form && run._Type == Form::Torus ? ChooseTorus(run, {OrderedNumbers(triangles), *form}) : form;
}

// A forced detection always gives a form.
bool IsExplained(const ExpansionRun& run, const FormRegion& region) {
  constexpr double kEnoughWithin = 75;  // percent
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, region.triangles.GetNumbers());
  return !HasTooFewVertices(run._Type, points.size()) &&
         MeasureForm(region.form, points, run._DigitTol).within >= kEnoughWithin;
}

// First regions reach over edges that are low beside the noise or into tangent faces, and the form lies
// between both faces. It moves to one of them when it is fitted again to what lies nearest to it. False when
// it ends on none.
bool MoveToOneFace(const ExpansionRun& run, FormRegion& region) {
  constexpr int kMostRounds = 8, kFewest = 12;  // triangles
  constexpr double kTimesMedian = 1.5;
  for (int round = 0; round < kMostRounds && !IsExplained(run, region); ++round) {
    const VRKRawCollint kept = KeepPieceOfSeed(
        run, GetTrianglesNearForm(run, region, kTimesMedian, run._DigitTol), run._SeedTriangle);
    if (kept.Size() < kFewest || kept.Size() == region.triangles.GetSize()) return false;
    const auto form = Refit(run, region.form, GetVertexPositions(run, kept));
    if (!form) return false;
    region = {OrderedNumbers(kept), *form};
  }
  return IsExplained(run, region);
}

}  // namespace

std::optional<FormRegion> RecognizeOnScan(ExpansionRun& run, const RecognitionStart& start) {
  constexpr int kFewest = 3;  // triangles
  const VRKechTimer timer;
  const VRKRawCollint triangles =
      ChoosePiece(run._Mesh, FillSmallHoles(run, start.region.triangles).GetNumbers());
  if (triangles.Size() < kFewest) return std::nullopt;
  FormRegion region{OrderedNumbers(triangles), FindForm(run, triangles, start).value_or(CanonicForm())};
  const bool isFound = GetRecordType(region.form) == run._Type && MoveToOneFace(run, region);
  ReportCPU(" CPU Pour Reconnaissance de canonique = ", timer);
  if (isFound) return region;
  VRKHVMOutput::GetOut() << " On n'a pas trouve la canonique \n";
  return std::nullopt;
}
