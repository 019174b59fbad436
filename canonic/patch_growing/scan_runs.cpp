#include "VRKPolySegm_Utilities.h"
#include "growth/form_checks.h"
#include "growth/report_cpu.h"
#include "kernels/form_judge.h"
#include "kernels/height_remainders.h"
#include "kernels/normal_errors.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/facet_sets.h"
#include "part_surface/exactness.h"
#include "patch_growing/scan_growth.h"
#include "recognition/fit_from_start.h"
#include "recognition/found_form.h"
#include "system/environment.h"
#include "system/output.h"

using Form = VRKPolyGeometricForm;

namespace {

// A fitted form counts when more than this percentage of the vertices lies within the tolerance.
constexpr double kMostPoints = 90;

std::vector<VRKMathPoint> GetCorners(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles) {
  return GetPositions(mesh, GetVerticesOfFacets(mesh, triangles));
}

void UpdatePlane(const PatchSettings& settings, const VRKIPolyMesh& mesh, const VRKRawCollint& triangles,
                 PlaneValues& plane) {
  VRKMathPlane mean;
  if (VRKPolySegm_Utilities::ComputeMeanPlane_P(GetCorners(mesh, triangles), mean, true) != 0) return;
  plane = {mean.GetOrigin(), settings._PlaneConstraint ? settings._FixedAxis : mean.GetNormal()};
}

// The mean distance alone would refuse half of the vertices. An exact plane has no noise but the rounding of
// its corners.
double EstimateToleranceForPlane(const VRKIPolyMesh& mesh, const PlaneValues& plane,
                                 const VRKRawCollint& triangles) {
  const double noise = std::sqrt(GetMeanSquare(plane, GetCorners(mesh, triangles)));
  return kTolerancePerDeviation * std::max(noise, GetRoundingOfCorners(mesh));
}

// Extends a plane and fits it again as long as it grows. Then the faces that it ran into get back theirs,
// until that changes little.
void ExtendPlane(const PatchSettings& settings, const VRKIPolyMesh& mesh, ScanGrowth& growth,
                 double tolerance, std::span<const int> seeds, OrderedNumbers& patch, PlaneValues& plane) {
  const double noise = tolerance / kTolerancePerDeviation;
  constexpr int kMostRounds = 6;
  for (int size = 0; size < patch.GetSize();) {
    size = patch.GetSize();
    growth.PropagatePrimitiveByDistance(plane, tolerance, patch);
    UpdatePlane(settings, mesh, patch.GetNumbers(), plane);
  }
  for (int round = 0; round < kMostRounds; ++round) {
    const int size = patch.GetSize();
    if (round > 0) growth.PropagatePrimitiveByDistance(plane, tolerance, patch);
    growth.GiveBackToNeighbours(plane, noise, seeds, patch);
    UpdatePlane(settings, mesh, patch.GetNumbers(), plane);
    if (100 * std::abs(size - patch.GetSize()) <= size) return;
  }
}

VRKPolyPtr<VRKIPolyMesh> CutOut(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles) {
  return VRKPolyMeshCopyOper().Run(mesh, triangles);
}

// What a fit of a cone starts from.
ConeValues DefineInit(const TruncatedCone& cone) {
  return FindApex(cone).value_or(ConeValues{Lerp(cone.centre1, cone.centre2, 0.5), cone.axis, 0});
}

// What a recogniser has found with imposed values.
MeasuredForm GetMeasured(VRKPolyCanonicRecognizePolyFace& recogniser, double tolerance) {
  MeasuredForm found{GetFoundForm(recogniser), {}};
  recogniser.GetMaxError(tolerance, found.measure.largest, found.measure.within);
  return found;
}

void SetUp(const PatchSettings& settings, VRKPolyCanonicRecognizePolyFace& recogniser) {
  recogniser.SetFiltreAlignPts(true);
  recogniser.SetTolOnVertices(settings._ToleranceDigit);
}

// The circles of a cone go to the ends of its triangles, unless a cone fitted anew suits these.
void UpdateCone(const PatchSettings& settings, const VRKIPolyMesh& mesh, const VRKRawCollint& triangles,
                CanonicForm& form) {
  if (!Is<TruncatedCone>(form)) return;
  const TruncatedCone found = std::get<TruncatedCone>(form);
  if (const auto whole = FindApex(found))
    if (const auto cone = Truncate(*whole, GetCorners(mesh, triangles))) form = *cone;
  const VRKPolyPtr<VRKIPolyMesh> copy = CutOut(mesh, triangles);
  if (!copy) return;
  VRKPolyCanonicRecognizePolyFace recogniser(*copy);
  SetUp(settings, recogniser);
  VRKMathVector axis = found.axis;
  const double tolerance = settings._ToleranceDigit;
  if (recogniser.Run_FixedConstraintsForCone(tolerance, axis, settings._FixedRadius1, settings._FixedRadius2,
                                             nullptr) != 0)
    return;
  const MeasuredForm fitted = GetMeasured(recogniser, tolerance);
  if (fitted.measure.within > kMostPoints && Is<TruncatedCone>(fitted.form)) form = fitted.form;
}

bool IsConstrained(const PatchSettings& settings, const CanonicForm& form) {
  return (Is<CylinderValues>(form) && settings._CylinderConstraint) ||
         (Is<TruncatedCone>(form) && settings._ConeConstraint && settings._FixedAxis != VRKMathVector{}) ||
         (Is<SphereValues>(form) && settings._SphereConstraint) ||
         (Is<TorusValues>(form) && settings._TorusConstraint);
}

// As Run_FixedConstraintsFor…
int RunConstrained(const PatchSettings& settings, const CanonicForm& start,
                   VRKPolyCanonicRecognizePolyFace& recogniser) {
  const double tolerance = settings._ToleranceDigit, radius1 = settings._FixedRadius1,
               radius2 = settings._FixedRadius2;
  const VRKMathPoint* const point = settings._PointConstraint ? &settings._FixedPoint : nullptr;
  VRKMathVector axis = settings._FixedAxis;  // comes back changed
  if (Is<CylinderValues>(start))
    return recogniser.Run_FixedConstraintsForCylinder(tolerance, axis, point ? 0 : radius1, point);
  if (const auto* cone = std::get_if<TruncatedCone>(&start)) {
    const VRKMathPoint apex = DefineInit(*cone).apex;
    return recogniser.Run_FixedConstraintsForCone(tolerance, axis, radius1, radius2, &apex);
  }
  if (Is<SphereValues>(start)) return recogniser.Run_FixedConstraintsForSphere(tolerance, radius1, nullptr);
  const TorusValues& torus = std::get<TorusValues>(start);
  recogniser.InitSolutionForPropagation(torus.centre, torus.axis, torus.minor, torus.major);
  recogniser.ForceDetection(VRKPolyCanonicRecognizePolyFace::Torus + 1);
  return recogniser.Run_FixedConstraintsForTorus(tolerance, axis, radius1, radius2, nullptr);
}

MeasuredForm FitFreely(const CanonicForm& start, std::span<const VRKMathPoint> points, double tolerance) {
  if (const auto* cylinder = std::get_if<CylinderValues>(&start))
    return FitFrom(*cylinder, points, tolerance);
  if (const auto* cone = std::get_if<TruncatedCone>(&start))
    return FitFrom(DefineInit(*cone), points, tolerance);
  if (const auto* sphere = std::get_if<SphereValues>(&start)) return FitFrom(*sphere, points, tolerance);
  return FitFrom(std::get<TorusValues>(start), points, tolerance);
}

// One form for all triangles, from those that parts of them were taken for; the last good one counts.
std::optional<CanonicForm> FitTogether(const PatchSettings& settings, const VRKIPolyMesh& mesh,
                                       const VRKRawCollint& triangles, std::span<const CanonicForm> forms) {
  const std::vector<VRKMathPoint> points = GetCorners(mesh, triangles);
  std::optional<CanonicForm> best;
  for (const CanonicForm& form : forms) {
    MeasuredForm fitted;
    if (IsConstrained(settings, form)) {
      const VRKPolyPtr<VRKIPolyMesh> copy = CutOut(mesh, triangles);
      if (!copy) continue;
      VRKPolyCanonicRecognizePolyFace recogniser(*copy);
      SetUp(settings, recogniser);
      if (RunConstrained(settings, form, recogniser) != 0) continue;
      fitted = GetMeasured(recogniser, settings._ToleranceDigit);
    } else {
      fitted = FitFreely(form, points, settings._ToleranceDigit);
    }
    VRKHVMOutput::GetOut() << " ------------------> oMaxDist = " << fitted.measure.largest
                           << "        PerctIsOK =  " << fitted.measure.within
                           << "     NbPoints = " << points.size() << "\n";
    if (fitted.measure.within > kMostPoints && fitted.form.index() == form.index()) best = fitted.form;
  }
  return best;
}

void ReportAdded(int seed, int before, int added) {
  VRKHVMOutput::GetOut()
      << " ----------------------------------------> currentFacet / oAddedListOfFacets / oTrianglesList ---> "
         "Size() "
      << seed << "        " << before << "        " << added << "\n";
}

void ReportForm(const CanonicForm& form) {
  if (!VRKGetEnv("Activate_PolyPrint")) return;
  std::ostream& out = VRKHVMOutput::GetOut();
  const auto [r, s] = GetRadii(form);
  const VRKMathPoint p = GetPoint(form);
  const VRKMathVector d = GetAxis(form);
  if (Is<PlaneValues>(form))
    out << " On a trouve un Plan d'origine : " << p << "           et d'axe : " << d << "\n";
  if (Is<CylinderValues>(form))
    out << " On a trouve un Cylindre de centre : " << p << "           , d'axe : " << d
        << "           et de rayon : " << r << "\n";
  if (Is<TruncatedCone>(form))
    out << " On a trouve un Cone de Rayons : " << r << "  ,   " << s << "           et d'axe : " << d << "\n";
  if (Is<SphereValues>(form))
    out << " On a trouve une sphere de centre : " << p << "           et de rayon : " << r << "\n";
  if (Is<TorusValues>(form))
    out << " On a trouve un Tore de Rayons : " << r << "  ,   " << s << "          de centre : " << p
        << "           et d'axe : " << d << "\n";
}

// Applications take triangles out of a mesh to keep them out of a patch; the report tells how many.
VRKMapOfIntToInt FindRemovedTriangles(const VRKIPolyMesh& mesh) {
  VRKMapOfIntToInt removed;
  if (mesh.GetNbTriangles() == mesh.GetMaxTriangleIndex()) return removed;
  const VRKechTimer timer;
  for (int t = 1; t <= mesh.GetMaxTriangleIndex(); ++t)
    if (!mesh.IsValidTriangle(t)) removed.Insert(t, removed.Size() + 1);
  VRKHVMOutput::GetOut() << "\n";
  ReportCPU(" ------- Time for Active Allocs = ", timer);
  return removed;
}

// The growths from one seed give none when there is no patch.
std::optional<Expansion> GrowPlane(const PatchSettings& settings, int seed, const VRKIPolyMesh& mesh) {
  ScanGrowth growth(mesh, settings);
  Expansion patch = growth.ExpandPlaneAroundFacet(seed);
  auto* plane = std::get_if<PlaneValues>(&patch.form);
  if (!plane) return std::nullopt;
  UpdatePlane(settings, mesh, patch.triangles, *plane);
  // The plane of a single triangle leans. Where distances count, a better one reaches farther.
  while (settings._LastLevel >= 2) {
    const VRKRawCollint grown = growth.PropagatePlane(seed, *plane);
    if (grown.Size() <= patch.triangles.Size()) break;
    patch.triangles = grown;
    UpdatePlane(settings, mesh, patch.triangles, *plane);
  }
  return patch;
}

// Calls a growth with the settings of the run. Its result may be tested like a pointer.
template <class Grow>
auto GrowOffPlane(const PatchSettings& settings, int type, const VRKIPolyMesh& mesh, Grow&& grow) {
  ExpansionSettings expansion = settings.GetExpansionSettings(type);
  expansion.scan = settings.GetScanSettings();
  const VRKMapOfIntToInt removed = FindRemovedTriangles(mesh);
  if (removed.Size() > 0) expansion.deactivatedTriangles = &removed;
  const VRKechTimer timer;
  const auto patch = grow(expansion);
  VRKHVMOutput::GetOut() << "\n";
  ReportCPU(" ------- Time for VRKPolyDetectPatch::Run =  ", timer);
  if (!patch) VRKHVMOutput::GetOut() << " ------- Error In VRKPolyDetectPatch::RunDigit = \n";
  return patch;
}

std::optional<Expansion> GrowFromOneSeed(const PatchSettings& settings, int type, int seed, bool cleanResult,
                                         const VRKIPolyMesh& mesh) {
  if (!mesh.IsValidTriangle(seed)) return std::nullopt;
  auto patch = type == Form::Plane ? GrowPlane(settings, seed, mesh)
                                   : GrowOffPlane(settings, type, mesh, [&](ExpansionSettings& expansion) {
                                       expansion.scan->cleanResult = cleanResult;
                                       return ExpandPatch(mesh, type, seed, expansion);
                                     });
  if (!patch) return patch;
  MoveToMiddle(GetCorners(mesh, patch->triangles), patch->form);
  ReportForm(patch->form);
  return patch;
}

// Normals of a scan do not show an edge at which a face turns by a few degrees, distances do. So the plane is
// fitted to the triangles nearest to the seed, which come first, and extended by distance from there. These
// are too near to each other to show errors that are smooth over many triangles: the whole patch tells them,
// as far as they are no bend. Gives the tolerance.
double KeepCore(const PatchSettings& settings, const VRKIPolyMesh& mesh, OrderedNumbers& patch,
                PlaneValues& plane) {
  constexpr int kCore = 400;
  const double noise = GetRoughness(GetCorners(mesh, patch.GetNumbers()), plane.normal);
  if (patch.GetSize() > kCore)
    patch = OrderedNumbers(VRKRawCollint(std::vector<int>(patch.begin(), patch.begin() + kCore)));
  UpdatePlane(settings, mesh, patch.GetNumbers(), plane);
  return std::max(kTolerancePerDeviation * noise, EstimateToleranceForPlane(mesh, plane, patch.GetNumbers()));
}

Expansion AddSeedsOfPlane(const PatchSettings& settings, std::span<const int> seeds, const VRKIPolyMesh& mesh,
                          ScanGrowth& growth, const Expansion& first) {
  OrderedNumbers patch(first.triangles);
  PlaneValues plane = std::get<PlaneValues>(first.form);
  const double tolerance =
      settings._LastLevel == 1 ? KeepCore(settings, mesh, patch, plane) : settings._Tolerances._Exact;
  ExtendPlane(settings, mesh, growth, tolerance, seeds.first(1), patch, plane);
  if (seeds.size() == 1) return {patch.GetNumbers(), plane};
  for (const int seed : seeds.subspan(1)) {
    if (!mesh.IsValidTriangle(seed)) continue;
    const VRKRawCollint added = growth.PropagatePlane(seed, plane);
    ReportAdded(seed, patch.GetSize(), added.Size());
    patch.Add(added);
    UpdatePlane(settings, mesh, patch.GetNumbers(), plane);
  }
  ExtendPlane(settings, mesh, growth, tolerance, seeds, patch, plane);
  return {patch.GetNumbers(), plane};
}

// The patch that several seeds show, of any form but a plane.
class PatchOfSeeds {
 public:
  PatchOfSeeds(const PatchSettings& settings, int type, const VRKIPolyMesh& mesh, ScanGrowth& growth,
               const Expansion& first)
      : m_Settings(settings),
        m_Type(type),
        m_Mesh(mesh),
        m_Growth(growth),
        m_Patch(first.triangles),
        m_Form(first.form) {}

  Expansion AddSeeds(std::span<const int> seeds) {
    // The growth from the first seed has gone as far as the form reaches.
    if (seeds.empty()) return GetPatch();
    Extend();
    m_NbFitted = m_Patch.GetSize();
    double muchMore = 1;
    for (const int seed : seeds) {
      if (!m_Mesh.IsValidTriangle(seed) || m_Patch.Contains(seed)) continue;
      if (m_Growth.PropagatePrimitiveByDistance(m_Form, GetTolerance(), seed, m_Patch) < 2)
        TakeFaceOf(seed);
      else
        FitAnew(std::exchange(muchMore, kMuchMore));
    }
    FitAnew(1);
    return GetPatch();
  }

 private:
  // A fit takes the longer the larger the patch is, and there may be many seeds.
  static constexpr double kMuchMore = 1.25;  // times the triangles of the last one

  Expansion GetPatch() const { return {m_Patch.GetNumbers(), m_Form}; }
  double GetTolerance() const { return m_Settings._ToleranceDigit; }

  void Extend() {
    m_Growth.PropagatePrimitiveByDistance(m_Form, GetTolerance(), m_Patch);
    UpdateCone(m_Settings, m_Mesh, m_Patch.GetNumbers(), m_Form);
  }

  // A small piece shows its form poorly, so that it reaches only a strip of the next one. With that strip it
  // reaches farther.
  void FitAnew(double muchMore) {
    for (; m_Patch.GetSize() > muchMore * m_NbFitted; muchMore = kMuchMore) {
      m_NbFitted = m_Patch.GetSize();
      const auto form =
          FitTogether(m_Settings, m_Mesh, m_Growth.FindTrianglesAlong(m_Form, m_Patch), {&m_Form, 1});
      if (!form) return;
      m_Form = *form;
      Extend();
    }
  }

  // Where the form does not reach, the face is grown by itself. The patch takes it when one form suits both.
  void TakeFaceOf(int seed) {
    const auto face = GrowFromOneSeed(m_Settings, m_Type, seed, true, m_Mesh);
    if (!face) return;
    OrderedNumbers both = m_Patch;
    both.Add(face->triangles);
    const auto common = FitTogether(m_Settings, m_Mesh, both.GetNumbers(), std::array{face->form, m_Form});
    if (!common) return;
    ReportAdded(seed, m_Patch.GetSize(), face->triangles.Size());
    m_Form = *common;
    m_Patch = std::move(both);
    m_NbFitted = m_Patch.GetSize();
    Extend();
  }

  const PatchSettings& m_Settings;
  const int m_Type;
  const VRKIPolyMesh& m_Mesh;
  ScanGrowth& m_Growth;
  OrderedNumbers m_Patch;
  CanonicForm m_Form;
  int m_NbFitted = 0;  // triangles to which the form was fitted last
};

// A fillet is handed over, but counts as a failure: it has no parameters that further seeds could follow.
HRESULT GrowFillet(const PatchSettings& settings, int seed, const VRKIPolyMesh& mesh,
                   VRKRawCollint& triangles, Form& form) {
  if (!mesh.IsValidTriangle(seed)) return E_FAIL;
  const auto fillet = GrowOffPlane(settings, Form::Fillet, mesh, [&](const ExpansionSettings& expansion) {
    return ExpandFillet(mesh, seed, expansion);
  });
  if (!fillet) return E_FAIL;
  triangles = fillet->triangles;
  form = MakeRecord(*fillet);
  return E_FAIL;
}

}  // namespace

HRESULT VRKPolyDetectPatch::RunDigit(int iType, int iSeedTriangle, const VRKIPolyMesh& iMesh,
                                     VRKRawCollint& oTriangles, VRKPolyGeometricForm& oForm) {
  oTriangles.RemoveAll();
  oForm.SetFreeSurf();
  if (iType == Form::Fillet) return GrowFillet(_State->settings, iSeedTriangle, iMesh, oTriangles, oForm);
  const auto patch = GrowFromOneSeed(_State->settings, iType, iSeedTriangle, false, iMesh);
  if (!patch) return E_FAIL;
  oTriangles = patch->triangles;
  oForm = MakeRecord(patch->form);
  return S_OK;
}

HRESULT VRKPolyDetectPatch::RunDigit(int iType, const VRKRawCollint& iSeedTriangles,
                                     const VRKIPolyMesh& iMesh, VRKRawCollint& oTriangles,
                                     VRKPolyGeometricForm& oForm) {
  const VRKechTimer timer;
  const PatchSettings& settings = _State->settings;
  oTriangles.RemoveAll();
  oForm.SetFreeSurf();
  if (iSeedTriangles.Size() == 0) return E_FAIL;
  if (iType == Form::Fillet) return GrowFillet(settings, iSeedTriangles[1], iMesh, oTriangles, oForm);
  const auto first = GrowFromOneSeed(settings, iType, iSeedTriangles[1], true, iMesh);
  if (!first) return E_FAIL;
  const std::span<const int> seeds(iSeedTriangles.begin(), iSeedTriangles.end());
  ScanGrowth growth(iMesh, settings);
  Expansion patch = Is<PlaneValues>(first->form)
                        ? AddSeedsOfPlane(settings, seeds, iMesh, growth, *first)
                        : PatchOfSeeds(settings, iType, iMesh, growth, *first).AddSeeds(seeds.subspan(1));
  MoveToMiddle(GetCorners(iMesh, patch.triangles), patch.form);
  oTriangles = patch.triangles;
  oForm = MakeRecord(patch.form);
  VRKHVMOutput::GetOut()
      << " ----------------------------------------> currentFacet / oTrianglesList ---> Size() "
      << iSeedTriangles[1] << "        " << oTriangles.Size() << "\n";
  if (seeds.size() == 1) return S_OK;
  VRKHVMOutput::GetOut() << "\n";
  ReportCPU(" ------- Time for VRKPolyDetectPatch::RunDigit = ", timer);
  VRKHVMOutput::GetOut() << " ------- Input Type = " << iType << "\n";
  return S_OK;
}
