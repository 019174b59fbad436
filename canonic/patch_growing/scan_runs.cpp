#include "VRKPolyCanonicRecognizePolyFace.h"
#include "VRKPolySegm_Utilities.h"
#include "kernels/form_distances.h"
#include "kernels/form_fits.h"
#include "mesh/mesh_copy.h"
#include "patch_growing/scan_growth.h"
#include "segments/patch_geometry.h"
#include "system/environment.h"

using Form = VRKPolyGeometricForm;

namespace {

// A fitted form counts when more than this percentage of the vertices lies within the tolerance.
constexpr double kMostPoints = 90;

std::vector<VRKMathPoint> GetCorners(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles) {
  return GetPositions(mesh, GetVerticesOfFacets(mesh, triangles));
}

void UpdatePlane(const PatchSettings& settings, const VRKIPolyMesh& mesh, const VRKRawCollint& triangles,
                 Form& form) {
  VRKMathPlane plane;
  if (VRKPolySegm_Utilities::ComputeMeanPlane_P(GetCorners(mesh, triangles), plane, true) != 0) return;
  form.SetPlane(plane.GetOrigin(), settings._PlaneConstraint ? settings._FixedAxis : plane.GetNormal());
}

constexpr double kTolerancePerNoise = 2.5;

// Two and a half times the noise of the vertices: the mean distance alone would refuse half of them.
double EstimateToleranceForPlane(const VRKIPolyMesh& mesh, const Form& plane,
                                 const VRKRawCollint& triangles) {
  VRKMathPoint origin;
  VRKMathVector normal;
  plane.GetPlaneParameters(origin, normal);
  const std::vector<VRKMathPoint> positions = GetCorners(mesh, triangles);
  double squares = 0;
  for (const VRKMathPoint& p : positions) squares += std::pow(DistanceToPlane(p, origin, normal), 2);
  return kTolerancePerNoise * std::sqrt(squares / static_cast<double>(positions.size()));
}

// Extends a plane and fits it again as long as it grows. Then the faces that it ran into get back theirs,
// until that changes little.
void ExtendPlane(const PatchSettings& settings, const VRKIPolyMesh& mesh, ScanGrowth& growth,
                 double tolerance, NumberSet& patch, Form& form) {
  const double noise = tolerance / kTolerancePerNoise;
  constexpr int kMostRounds = 6;
  for (int size = 0; size < patch.GetSize();) {
    size = patch.GetSize();
    growth.PropagatePrimitiveByDistance(form, tolerance, patch);
    UpdatePlane(settings, mesh, patch.GetNumbers(), form);
  }
  for (int round = 0; round < kMostRounds; ++round) {
    const int size = patch.GetSize();
    if (round > 0) growth.PropagatePrimitiveByDistance(form, tolerance, patch);
    growth.GiveBackToNeighbours(form, noise, patch);
    UpdatePlane(settings, mesh, patch.GetNumbers(), form);
    if (100 * std::abs(size - patch.GetSize()) <= size) return;
  }
}

VRKPolyPtr<VRKIPolyMesh> CutOut(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles) {
  return VRKPolyMeshCopyOper().Run(mesh, triangles);
}

// The circles of a cone go to the ends of its triangles, unless a cone fitted anew suits these.
void UpdateCone(const PatchSettings& settings, const VRKIPolyMesh& mesh, const VRKRawCollint& triangles,
                Form& form) {
  VRKMathPoint centre1, centre2;
  VRKMathVector axis;
  double radius1 = 0, radius2 = 0;
  if (!form.GetConeParameters(centre1, centre2, axis, radius1, radius2)) return;
  if (const double height = Dot(centre2 - centre1, axis); HasConeHeight(centre1, centre2, axis)) {
    const double slope = std::atan((radius2 - radius1) / height);
    const VRKMathPoint apex = centre1 - radius1 / std::tan(slope) * axis;
    if (const auto cone = Truncate({apex, axis, std::abs(slope)}, GetCorners(mesh, triangles)))
      form.SetCone(cone->centre1, cone->centre2, cone->axis, cone->radius1, cone->radius2);
  }
  const VRKPolyPtr<VRKIPolyMesh> copy = CutOut(mesh, triangles);
  if (!copy) return;
  VRKPolyCanonicRecognizePolyFace recogniser(*copy);
  recogniser.SetFiltreAlignPts(true);
  recogniser.SetTolOnVertices(settings._ToleranceDigit);
  double fixed1 = settings._FixedRadius1, fixed2 = settings._FixedRadius2, largest = 0, within = 0;
  Form fitted;
  if (recogniser.Run_FixedConstraintsForCone(settings._ToleranceDigit, axis, fixed1, fixed2, nullptr) != 0)
    return;
  recogniser.GetType(fitted);
  recogniser.GetMaxError(settings._ToleranceDigit, largest, within);
  if (within > kMostPoints && fitted.IsCone()) form = fitted;
}

// What a fit of one kind starts from.
struct Start {
  int kind = 0;  // 1 cylinder … 4 torus
  VRKMathPoint point;
  VRKMathVector axis;
  double value1 = 0, value2 = 0, angle = 0;
};

std::optional<Start> DefineInit(const Form& form) {
  Start s;
  VRKMathPoint end;
  if (form.GetCylinderParameters(s.point, s.axis, s.value1)) s.kind = 1;
  if (form.GetSphereParameters(s.point, s.value1)) s.kind = 3;
  if (form.GetTorusParameters(s.point, s.axis, s.value1, s.value2)) s.kind = 4;
  if (form.GetConeParameters(s.point, end, s.axis, s.value1, s.value2)) {
    s.kind = 2;
    const double height = s.point.DistanceTo(end), difference = s.value1 - s.value2;
    s.angle = std::atan2(std::abs(difference), height);
    s.point = difference == 0 ? Lerp(s.point, end, 0.5) : Lerp(s.point, end, s.value1 / difference);
  }
  if (s.kind != 0) return s;
  VRKHVMOutput::GetOut() << "  type de forme inconnue ---> Type : " << form.GetType() << "\n";
  return std::nullopt;
}

// Imposed values are copied: fits write some of them back.
int RunConstrained(const PatchSettings& settings, const Start& start,
                   VRKPolyCanonicRecognizePolyFace& recogniser) {
  const double tolerance = settings._ToleranceDigit;
  const VRKMathPoint* const point = settings._PointConstraint ? &settings._FixedPoint : nullptr;
  VRKMathVector axis = settings._FixedAxis;
  double radius1 = settings._FixedRadius1, radius2 = settings._FixedRadius2;
  if (start.kind == 1) {
    if (point) radius1 = 0;
    return recogniser.Run_FixedConstraintsForCylinder(tolerance, axis, radius1, point);
  }
  if (start.kind == 2)
    return recogniser.Run_FixedConstraintsForCone(tolerance, axis, radius1, radius2, &start.point);
  if (start.kind == 3) return recogniser.Run_FixedConstraintsForSphere(tolerance, radius1, nullptr);
  recogniser.InitSolutionForPropagation(start.point, start.axis, start.value1, start.value2);
  recogniser.ForceDetection(VRKPolyCanonicRecognizePolyFace::Torus + 1);
  return recogniser.Run_FixedConstraintsForTorus(tolerance, axis, radius1, radius2, nullptr);
}

bool IsConstrained(const PatchSettings& settings, int kind) {
  return (kind == 1 && settings._CylinderConstraint) ||
         (kind == 2 && settings._ConeConstraint && settings._FixedAxis != VRKMathVector{}) ||
         (kind == 3 && settings._SphereConstraint) || (kind == 4 && settings._TorusConstraint);
}

// One form for two patches, from what each was taken for; the last good one counts.
std::optional<Form> FitTogether(const PatchSettings& settings, const VRKIPolyMesh& mesh,
                                const VRKRawCollint& triangles, const std::array<Form, 2>& forms) {
  const std::vector<VRKMathPoint> points = GetCorners(mesh, triangles);
  const VRKPolyPtr<VRKIPolyMesh> copy = CutOut(mesh, triangles);
  std::optional<Form> best;
  for (const Form& form : forms) {
    const std::optional<Start> start = DefineInit(form);
    if (!start || !copy) continue;
    VRKPolyCanonicRecognizePolyFace recogniser(*copy);
    recogniser.SetFiltreAlignPts(true);
    recogniser.SetTolOnVertices(settings._ToleranceDigit);
    double largest = VRKMathInfinite, within = 0;
    Form fitted;
    fitted.SetFreeSurf();
    if (IsConstrained(settings, start->kind)) {
      if (RunConstrained(settings, *start, recogniser) != 0) continue;
      recogniser.GetType(fitted);
      recogniser.GetMaxError(settings._ToleranceDigit, largest, within);
    } else {
      recogniser.Run(start->kind, points, start->value1, start->value2, start->point, start->angle,
                     start->axis, settings._ToleranceDigit, largest, within);
      recogniser.GetType(fitted);
    }
    VRKHVMOutput::GetOut() << " ------------------> oMaxDist = " << largest
                           << "        PerctIsOK =  " << within << "     NbPoints = " << points.size()
                           << "\n";
    if (within > kMostPoints && fitted.GetType() == form.GetType()) best = fitted;
  }
  return best;
}

void ReportAdded(int seed, int before, int added) {
  VRKHVMOutput::GetOut()
      << " ----------------------------------------> currentFacet / oAddedListOfFacets / oTrianglesList ---> "
         "Size() "
      << seed << "        " << before << "        " << added << "\n";
}

void ReportForm(const Form& form) {
  if (!VRKGetEnv("Activate_PolyPrint")) return;
  std::ostream& out = VRKHVMOutput::GetOut();
  VRKMathPoint p, q;
  VRKMathVector d;
  double r = 0, s = 0;
  if (form.GetPlaneParameters(p, d))
    out << " On a trouve un Plan d'origine : " << p << "           et d'axe : " << d << "\n";
  if (form.GetCylinderParameters(p, d, r))
    out << " On a trouve un Cylindre de centre : " << p << "           , d'axe : " << d
        << "           et de rayon : " << r << "\n";
  if (form.GetConeParameters(p, q, d, r, s))
    out << " On a trouve un Cone de Rayons : " << r << "  ,   " << s << "           et d'axe : " << d << "\n";
  if (form.GetSphereParameters(p, r))
    out << " On a trouve une sphere de centre : " << p << "           et de rayon : " << r << "\n";
  if (form.GetTorusParameters(p, d, r, s))
    out << " On a trouve un Tore de Rayons : " << r << "  ,   " << s << "          de centre : " << p
        << "           et d'axe : " << d << "\n";
}

HRESULT GrowPlane(PatchSettings& settings, int seed, const VRKIPolyMesh& mesh, VRKRawCollint& triangles,
                  Form& form) {
  settings._Tolerances.SetToleranceAlign(static_cast<float>(settings._ToleranceDigit));
  triangles = ScanGrowth(mesh, settings).ExpandPlaneAroundFacet(seed, form);
  if (!form.IsPlane()) {
    triangles.RemoveAll();
    return E_FAIL;
  }
  UpdatePlane(settings, mesh, triangles, form);
  return S_OK;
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

HRESULT GrowForm(PatchSettings& settings, int type, int seed, bool cleanResult, const VRKIPolyMesh& mesh,
                 VRKRawCollint& triangles, Form& form) {
  settings._Tolerances.SetToleranceExact(static_cast<float>(settings._ToleranceDigit));
  ExpansionSettings expansion = settings.GetExpansionSettings(type);
  expansion.cleanResult = cleanResult;
  const VRKMapOfIntToInt removed = FindRemovedTriangles(mesh);
  if (removed.Size() > 0) expansion.deactivatedTriangles = &removed;
  VRKPolyIntegerSetPartition partition;
  VRKPolySegmentLayer layer;
  const VRKechTimer timer;
  const HRESULT status = RunWithExpand(settings, type, seed, expansion, mesh, partition, layer);
  VRKHVMOutput::GetOut() << "\n";
  ReportCPU(" ------- Time for VRKPolyDetectPatch::Run =  ", timer);
  if (status < 0) {
    VRKHVMOutput::GetOut() << " ------- Error In VRKPolyDetectPatch::RunDigit = \n";
    return status;
  }
  for (const int patch : partition.GetSubSets()) {
    if (layer.GetGeometricForm(patch).GetType() != type) continue;
    form = layer.GetGeometricForm(patch);
    triangles.Append(partition.GetSubSetElements(patch));
  }
  // A fillet is handed over, but has no parameters that further seeds could follow.
  return form.GetType() == type && type != Form::Fillet ? S_OK : E_FAIL;
}

HRESULT GrowFromOneSeed(PatchSettings& settings, int type, int seed, bool cleanResult,
                        const VRKIPolyMesh& mesh, VRKRawCollint& triangles, Form& form) {
  triangles.RemoveAll();
  form.SetFreeSurf();
  settings._DigitMode = settings._NewVersion = true;
  if (!mesh.IsValidTriangle(seed)) return E_FAIL;
  const HRESULT status = type == Form::Plane
                             ? GrowPlane(settings, seed, mesh, triangles, form)
                             : GrowForm(settings, type, seed, cleanResult, mesh, triangles, form);
  if (status < 0) return status;
  MoveToMiddle(GetCorners(mesh, triangles), form);
  ReportForm(form);
  return status;
}

// Normals of a scan do not show an edge at which a face turns by a few degrees, distances do. So the plane is
// fitted to the triangles nearest to the seed, which come first, and extended by distance from there.
double KeepCore(const PatchSettings& settings, const VRKIPolyMesh& mesh, NumberSet& patch, Form& form) {
  constexpr int kCore = 400;
  if (patch.GetSize() > kCore)
    patch = NumberSet(VRKRawCollint(std::vector<int>(patch.begin(), patch.begin() + kCore)));
  UpdatePlane(settings, mesh, patch.GetNumbers(), form);
  return EstimateToleranceForPlane(mesh, form, patch.GetNumbers());
}

void AddSeedsOfPlane(const PatchSettings& settings, std::span<const int> seeds, const VRKIPolyMesh& mesh,
                     ScanGrowth& growth, NumberSet& patch, Form& form) {
  const double tolerance =
      settings._LastLevel == 1 ? KeepCore(settings, mesh, patch, form) : settings._Tolerances._Exact;
  ExtendPlane(settings, mesh, growth, tolerance, patch, form);
  for (const int seed : seeds) {
    if (!mesh.IsValidTriangle(seed)) continue;
    const VRKRawCollint added = growth.PropagatePlane(seed, form);
    ReportAdded(seed, patch.GetSize(), added.Size());
    patch.Add(added);
    UpdatePlane(settings, mesh, patch.GetNumbers(), form);
  }
  if (!seeds.empty()) ExtendPlane(settings, mesh, growth, tolerance, patch, form);
}

// Seeds that the form does not reach are grown by themselves; the patch takes them when one form suits both.
void AddSeedsOfForm(PatchSettings& settings, int type, std::span<const int> seeds, const VRKIPolyMesh& mesh,
                    ScanGrowth& growth, NumberSet& patch, Form& form) {
  const double tolerance = settings._ToleranceDigit;
  const auto extend = [&] {
    growth.PropagatePrimitiveByDistance(form, tolerance, patch);
    UpdateCone(settings, mesh, patch.GetNumbers(), form);
  };
  // The growth from the first seed has gone as far as the form reaches.
  if (seeds.empty()) return;
  extend();
  for (const int seed : seeds) {
    if (!mesh.IsValidTriangle(seed) || patch.Contains(seed)) continue;
    if (growth.PropagatePrimitiveByDistance(form, tolerance, seed, patch) >= 2) {
      UpdateCone(settings, mesh, patch.GetNumbers(), form);
      continue;
    }
    VRKRawCollint added;
    Form ofSeed;
    if (GrowFromOneSeed(settings, type, seed, true, mesh, added, ofSeed) < 0) continue;
    NumberSet both = patch;
    both.Add(added);
    const std::optional<Form> common = FitTogether(settings, mesh, both.GetNumbers(), {ofSeed, form});
    if (!common) continue;
    form = *common;
    ReportAdded(seed, patch.GetSize(), added.Size());
    patch = std::move(both);
  }
  extend();
}

}  // namespace

HRESULT VRKPolyDetectPatch::RunDigit(int iType, int iSeedTriangle, const VRKIPolyMesh& iMesh,
                                     VRKRawCollint& oTriangles, VRKPolyGeometricForm& oForm) {
  return GrowFromOneSeed(_State->settings, iType, iSeedTriangle, false, iMesh, oTriangles, oForm);
}

HRESULT VRKPolyDetectPatch::RunDigit(int iType, const VRKRawCollint& iSeedTriangles,
                                     const VRKIPolyMesh& iMesh, VRKRawCollint& oTriangles,
                                     VRKPolyGeometricForm& oForm) {
  const VRKechTimer timer;
  PatchSettings& settings = _State->settings;
  oTriangles.RemoveAll();
  oForm.SetFreeSurf();
  if (iSeedTriangles.Size() == 0) return E_FAIL;
  const HRESULT status = GrowFromOneSeed(settings, iType, iSeedTriangles[1], true, iMesh, oTriangles, oForm);
  if (status < 0) return status;
  NumberSet patch(oTriangles);
  ScanGrowth growth(iMesh, settings);
  const std::span<const int> others(iSeedTriangles.begin() + 1, iSeedTriangles.end());
  if (iType == VRKPolyGeometricForm::Plane)
    AddSeedsOfPlane(settings, others, iMesh, growth, patch, oForm);
  else
    AddSeedsOfForm(settings, iType, others, iMesh, growth, patch, oForm);
  oTriangles = patch.GetNumbers();
  MoveToMiddle(GetCorners(iMesh, oTriangles), oForm);
  VRKHVMOutput::GetOut()
      << " ----------------------------------------> currentFacet / oTrianglesList ---> Size() "
      << iSeedTriangles[1] << "        " << oTriangles.Size() << "\n";
  if (others.empty()) return status;
  VRKHVMOutput::GetOut() << "\n";
  ReportCPU(" ------- Time for VRKPolyDetectPatch::RunDigit = ", timer);
  VRKHVMOutput::GetOut() << " ------- Input Type = " << iType << "\n";
  return status;
}
