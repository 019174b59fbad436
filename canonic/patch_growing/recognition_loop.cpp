#include "patch_growing/recognition_loop.h"

#include "kernels/exactness.h"
#include "kernels/form_measure.h"
#include "mesh/mesh_copy.h"
#include "patch_growing/form_checks.h"
#include "patch_growing/region_tools.h"
#include "patch_growing/report_cpu.h"
#include "patch_growing/seed_growths.h"
#include "patch_growing/small_holes.h"
#include "patch_growing/surface_torus.h"
#include "recognition/found_form.h"
#include "system/output.h"

namespace {

using Form = VRKPolyGeometricForm;
using Recogniser = VRKPolyCanonicRecognizePolyFace;

constexpr int kTooFew = 4;  // triangles

int GetForcedKind(int type) {  // as ForceDetection counts
  switch (type) {
    case Form::Cylinder:
      return 2;
    case Form::Cone:
      return 3;
    case Form::Sphere:
      return 4;
    case Form::Torus:
      return 5;
    default:
      return 0;
  }
}

// Only the requested form. With fillets the recogniser would cut sections across every region that shows
// nothing: most of a click's time, for no face that another first region does not show.
Recogniser::Switches GetSwitches(int type) {
  Recogniser::Switches switches{};
  switches[static_cast<std::size_t>(GetForcedKind(type)) - 1] = true;
  return switches;
}

// A large face is no plane just because its radius is beyond the recogniser's usual bound.
void SetUp(const ExpansionRun& run, Recogniser& recogniser, const VRKIPolyMesh& face) {
  constexpr double kUsualBound = 500, kLargestRadius = 5;  // length; times the face's extent
  recogniser.SetFiltreAlignPts(true);
  recogniser.SetMaxRadius(std::max(kUsualBound, kLargestRadius * face.GetBoundingBox().GetDiagonal()));
  if (run.IsOfScan()) recogniser.SetTolOnVertices(run._DigitTol);
}

bool ShowsForm(const ExpansionRun& run, const VRKRawCollint& triangles) {
  const auto face = VRKPolyMeshCopyOper().Run(run._Mesh, triangles);
  if (!face) return false;
  Recogniser recogniser(*face);
  SetUp(run, recogniser, *face);
  recogniser.SetDetectOption(GetSwitches(run._Type));
  return recogniser.Run() == 0 && GetRecordType(GetFoundForm(recogniser)) == run._Type;
}

int RunRecogniser(const ExpansionRun& run, const std::optional<VRKMathPoint>& apex, Recogniser& recogniser) {
  const double tolerance = run._DigitTol;
  if (!run.HasConstraint()) return recogniser.Run();
  VRKMathVector axis = run._FixedAxis;  // comes back changed
  const double radius1 = run._FixedRadius1, radius2 = run._FixedRadius2;
  switch (run._Type) {
    case Form::Cylinder:
      return recogniser.Run_FixedConstraintsForCylinder(tolerance, axis, radius1, nullptr);
    case Form::Sphere:
      return recogniser.Run_FixedConstraintsForSphere(tolerance, radius1, nullptr);
    case Form::Torus:
      return recogniser.Run_FixedConstraintsForTorus(tolerance, axis, radius1, radius2, nullptr);
    default:
      return axis == VRKMathVector{} ? recogniser.Run()
                                     : recogniser.Run_FixedConstraintsForCone(
                                           tolerance, axis, radius1, radius2, apex ? &*apex : nullptr);
  }
}

// Corrects the region until it shows the requested form or nothing is left to try.
class RecognitionLoop {
 public:
  RecognitionLoop(ExpansionRun& run, const RecognitionStart& start, bool triesOthers)
      : m_Run(run),
        m_Start(start),
        m_TriesOthers(triesOthers),
        m_Region(start.region.triangles),
        m_Previous(m_Region.GetNumbers()) {}

  bool Run() {  // false when a recognition fails
    constexpr int kMostPasses = 50;
    for (int pass = 0; pass < kMostPasses && m_Region.GetSize() >= 2; ++pass) {
      const VRKRawCollint atStart = m_Region.GetNumbers();
      const bool isSixOk = m_IsRegrown && KeepFirstSix();
      m_Region = FillSmallHoles(m_Run, m_Region);
      m_Region = NumberSet(ChoosePiece(m_Run._Mesh, m_Region.GetNumbers(), m_IsSeedLost));
      if (!Recognise(!isSixOk && (m_IsRegrown || m_NbRestarts > 0))) return false;
      if (m_Run.IsOfScan()) break;
      if (!m_IsRegrown && Correct(atStart)) continue;
      if (!m_TriesOthers || !GoOn()) break;
    }
    return true;
  }

  bool HasFound() const { return m_Region.GetSize() >= 2 && IsFound(); }
  FormRegion GetRegion() const { return {m_Region, m_Form}; }

 private:
  bool IsFound() const { return GetRecordType(m_Form) == m_Run._Type; }

  // Six triangles show a cylinder or a sphere; almost any cone or torus goes through them.
  bool KeepFirstSix() {
    constexpr int kSix = 6;
    if (m_Run._Type != Form::Cylinder && m_Run._Type != Form::Sphere) return false;
    if (m_Region.GetSize() <= kSix) return false;
    VRKRawCollint six;
    for (int i = 1; i <= kSix; ++i) six.Append(m_Region.GetNumbers()[i]);
    if (!ShowsForm(m_Run, six)) return false;
    m_Region = NumberSet(six);
    return true;
  }

  // On a scan the recogniser cuts sections across the region to find a torus. Where no points along the tube
  // tell the places it cuts everywhere, which takes a second and adds nothing to what the normals show.
  bool ShowsInNormalsAlone() const {
    return m_Run._Type == Form::Torus && m_Run.IsOfScan() && !m_Run.HasConstraint() &&
           m_Start.tube.points.empty();
  }

  bool Recognise(bool isForced) {  // so does this, and the next
    if (ShowsInNormalsAlone())
      m_Form = {};
    else if (!AskRecogniser(isForced))
      return false;
    if (m_Run._Type == Form::Torus) TryTorusFromNormals();
    if (m_Run.IsOfScan() && IsFound()) MoveToOneFace();
    if (!HasEnoughTriangles() || !IsFound() || !IsTrusted()) m_Form = {};
    return true;
  }

  bool AskRecogniser(bool isForced) {
    const auto face = VRKPolyMeshCopyOper().Run(m_Run._Mesh, m_Region.GetNumbers());
    if (!face) return false;
    Recogniser recogniser(*face);
    SetUp(m_Run, recogniser, *face);
    if (isForced || m_Run.IsOfScan())
      recogniser.ForceDetection(GetForcedKind(m_Run._Type));
    else
      recogniser.SetDetectOption(GetSwitches(m_Run._Type));
    if (!m_Start.tube.points.empty())
      recogniser.ImposedPlaneMeshIntersector(m_Start.tube.points, m_Start.tube.radius);
    const auto* first = std::get_if<SphereValues>(&m_Start.region.form);
    if (RunRecogniser(m_Run, first ? std::optional(first->centre) : std::nullopt, recogniser) != 0)
      return false;
    m_Form = GetFoundForm(recogniser);
    if (!IsFound() && !isForced && !m_Run.IsOfScan()) TryExactForm();
    return true;
  }

  // Of a scan, where a forced detection always gives a form.
  bool IsExplained(std::span<const VRKMathPoint> points) const {
    constexpr double kEnoughWithin = 75;  // percent
    return MeasureForm(m_Form, points, m_Run._DigitTol).within >= kEnoughWithin;
  }

  // First regions reach over edges that are low beside the noise or into tangent faces, and the form lies
  // between both faces. It moves to one of them when it is fitted again to what lies nearest to it.
  void MoveToOneFace() {
    constexpr int kMostRounds = 8, kFewest = 12;  // triangles
    constexpr double kTimesMedian = 1.5;
    for (int round = 0; round < kMostRounds; ++round) {
      if (IsExplained(GetVertexPositions(m_Run, m_Region.GetNumbers()))) return;
      const VRKRawCollint kept = KeepPieceOfSeed(
          m_Run, GetTrianglesNearForm(m_Run, {m_Region, m_Form}, kTimesMedian, m_Run._DigitTol),
          m_Run._SeedTriangle);
      if (kept.Size() < kFewest || kept.Size() == m_Region.GetSize()) return;
      const auto form = Refit(m_Run, m_Form, GetVertexPositions(m_Run, kept));
      if (!form) return;
      m_Form = *form;
      m_Region = NumberSet(kept);
    }
  }

  // The recogniser doubts forms that are cut into a few wide triangles. When the vertices lie on the best one
  // exactly, it is no chance.
  void TryExactForm() {
    constexpr int kMany = 250;  // triangles, which no longer are a few wide ones
    const VRKRawCollint& triangles = m_Region.GetNumbers();
    if (triangles.Size() > kMany) return;
    const auto form = RecognizeForced(m_Run, triangles, {m_Run._Type});
    if (!form || GetRecordType(*form) != m_Run._Type) return;
    const double largest = MeasureForm(*form, GetVertexPositions(m_Run, triangles), 0).largest;
    if (largest <= kExact * GetBoxDiagonalOfTriangles(m_Run, triangles)) m_Form = *form;
  }

  // A short piece of a wide ring looks like many tori to a fit, unless it begins at the right axis.
  void TryTorusFromNormals() {
    const std::vector<VRKMathPoint> points = GetVertexPositions(m_Run, m_Region.GetNumbers());
    const auto torus = FitTorusOfSurface(points, GetSurface(m_Run, m_Region.GetNumbers()));
    if (!torus) return;
    if (m_Run.IsOfScan()) {
      BestFit best(points, m_Run._DigitTol);
      if (IsFound()) best.Offer(m_Form);
      if (!m_Run.HasConstraint())
        best.Offer(*torus);
      else if (const auto constrained = Refit(m_Run, *torus, points))
        best.Offer(*constrained);
      m_Form = best.GetForm();
      return;
    }
    const double error = MeasureForm(*torus, points, 0).largest;
    const double known = IsFound() ? MeasureForm(m_Form, points, 0).largest : torus->minor / 100;
    if (error < known) m_Form = *torus;
  }

  bool HasEnoughTriangles() const {
    if (m_Region.GetSize() >= 3) return true;
    VRKHVMOutput::GetOut() << " Pas de demarage correcte : _ListOfTrianglesFromSeed.Size() = "
                           << m_Region.GetSize() << "\n";
    return false;
  }

  bool IsTrusted() const {
    const std::vector<VRKMathPoint> points = GetVertexPositions(m_Run, m_Region.GetNumbers());
    constexpr std::size_t kFewVertices = 12;  // through which almost any cone or torus goes
    if ((m_Run._Type == Form::Cone || m_Run._Type == Form::Torus) && points.size() < kFewVertices)
      return false;
    if (m_Run.IsOfScan()) return IsExplained(points);
    const double tolerance =
        std::max(GetLargestRadius(m_Form) / 100, ScaleLimit(m_Run, m_Region.GetNumbers(), 0.05));
    const FormMeasure measure = MeasureForm(m_Form, points, tolerance);
    if (!(measure.largest > 2 * tolerance && measure.within < 25)) return true;
    VRKHVMOutput::GetOut() << " On a trouve une canonique mais la distance est trop grande \n";
    return false;
  }

  void Regrow(double minScore) {
    VRKRawCollint triangles =
        GrowBySimilarity(m_Run, m_Run._SeedTriangle, LikeSeed::InArea, minScore, kLargestStart);
    if (triangles.Size() <= kTooFew)
      triangles = GrowBySimilarity(m_Run, m_Run._SeedTriangle, LikeSeed::InSize, minScore, kLargestStart);
    m_Region = NumberSet(triangles);
  }

  bool StartAnew() {
    if (!m_TriesOthers) {
      m_Form = {};
      return false;
    }
    Regrow(15);
    m_IsRegrown = true;
    return true;
  }

  // Another region for the next pass: a new one when the form was not found, else without what lies off it.
  // False when nothing changes.
  bool Correct(const VRKRawCollint& atStart) {
    if (!IsFound()) return StartAnew();
    const NumberSet far = GetTrianglesFarFromForm(
        m_Run, {m_Region, m_Form},
        std::max(GetSmallestRadius(m_Form) / 100, ScaleLimit(m_Run, m_Region.GetNumbers(), 0.05)));
    if (far.IsEmpty()) return false;
    m_Region = NumberSet(Without(m_Region.GetNumbers(), far));
    if (m_Region.GetSize() <= kTooFew) return StartAnew();
    // A dimple that the filling of holes takes in again would come back for ever.
    return !HasSameNumbers(m_Region, atStart);
  }
  static bool HasSameNumbers(const NumberSet& set, const VRKRawCollint& numbers) {
    return set.GetSize() == numbers.Size() &&
           std::all_of(numbers.begin(), numbers.end(), [&](int number) { return set.Contains(number); });
  }

  // False at the end. A region without the seed gives way to what is left; a form that was not found gets two
  // more starts.
  bool GoOn() {
    bool isDone = m_IsRegrown;
    if (m_Region.Contains(m_Run._SeedTriangle)) {
      isDone = true;
    } else {
      m_Previous = Without(m_Previous, m_Region);
      m_Region = NumberSet(m_Previous);
      m_IsSeedLost = true;
    }
    if (!isDone) return true;
    if (IsFound() || m_NbRestarts == 2 || (m_NbRestarts == 1 && !m_IsRegrown)) return false;
    if (m_NbRestarts++ == 0)
      m_Region = NumberSet(RestartFromSeed(m_Run, m_Run._SeedTriangle));
    else
      Regrow(18);
    return true;
  }

  ExpansionRun& m_Run;
  const RecognitionStart& m_Start;
  const bool m_TriesOthers;
  NumberSet m_Region;
  CanonicForm m_Form;
  VRKRawCollint m_Previous;
  bool m_IsRegrown = false, m_IsSeedLost = false;
  int m_NbRestarts = 0;
};

}  // namespace

std::optional<CanonicForm> RecognizeForced(const ExpansionRun& run, const VRKRawCollint& triangles,
                                           const ForcedRecognition& options) {
  const auto face = VRKPolyMeshCopyOper().Run(run._Mesh, triangles);
  if (!face) return std::nullopt;
  Recogniser recogniser(*face);
  SetUp(run, recogniser, *face);
  recogniser.ForceDetection(GetForcedKind(options.type));
  if (!options.usesBorders) recogniser.SetDisableInitSolut();
  if ((options.keepsConstraints ? RunRecogniser(run, options.apex, recogniser) : recogniser.Run()) != 0)
    return std::nullopt;
  return GetFoundForm(recogniser);
}

std::optional<FormRegion> RecognizeRegion(ExpansionRun& run, const RecognitionStart& start,
                                          bool triesOthers) {
  const VRKechTimer timer;
  RecognitionLoop loop(run, start, triesOthers);
  const bool hasEnded = loop.Run();
  ReportCPU(" CPU Pour Reconnaissance de canonique = ", timer);
  if (!hasEnded) return std::nullopt;
  if (loop.HasFound()) return loop.GetRegion();
  VRKHVMOutput::GetOut() << " On n'a pas trouve la canonique \n";
  return std::nullopt;
}
