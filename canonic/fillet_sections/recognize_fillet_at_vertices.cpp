#include <algorithm>

#include "VRKPolyP2D_RecognizeFilletV_2.h"
#include "VRKPolyP2D_UtilKTW.h"
#include "fillet_sections/chordal_errors.h"
#include "fillet_sections/parallel_cuts.h"
#include "fillet_sections/radius_filter.h"
#include "fillet_sections/vertex_sections.h"
#include "fillet_sections/whole_patch.h"
#include "fillet_sections/working_patch.h"
#include "kernels/canonic_form.h"
#include "kernels/folded_angle.h"
#include "kernels/height_remainders.h"
#include "kernels/median.h"
#include "kernels/sample.h"
#include "kernels/scale_limit.h"
#include "math/box.h"
#include "mesh/facet_geometry.h"
#include "part_surface/surroundings.h"

namespace {

constexpr int kNoSection = 9001006;
constexpr double kFlat = 0.0025;  // largest distance of a vertex from its plane

// Every length here suits patches of some centimetres. So all get that size, and what is found on them goes
// back to their own. Gives the factor.
double ScaleToUsualSize(const WorkingPatch& patch) {
  if (!patch.extracted) return 1;
  double area = 0;
  VRKPolyP2D_UtilKTW(patch.extracted.get()).ComputeArea(area);
  const double size = GetFaceSize(patch.extracted->GetBoundingBox().GetDiagonal(), area);
  if (!(size > 0)) return 1;
  const double factor = kUsualFace / size;
  const auto scale = [&](VRKIPolyMesh& mesh) {
    for (const int v : mesh.GetVertexIterator())
      mesh.SetVertexPosition(v, Scaled(mesh.GetVertexPosition(v), factor));
  };
  scale(*patch.extracted);
  if (patch.IsRefined()) scale(*patch.mesh);
  return factor;
}

void Scale(SectionOnVertex& section, double factor) {
  section._Center = Scaled(section._Center, factor);
  for (VRKMathPoint& p : section._Points) p = Scaled(p, factor);
  for (double* length : {&section._Radius, &section._FitError})
    if (*length > 0) *length *= factor;  // -1 where it is not known
}

// 500 to 999 vertices, spread evenly over the numbering; all when there are fewer.
std::vector<int> SampleVertices(const VRKIPolyMesh& mesh) {
  std::vector<int> vertices;
  for (int v = 1; v <= mesh.GetNbVertices(); v += std::max(1, mesh.GetNbVertices() / 500))
    vertices.push_back(v);
  return vertices;
}

std::vector<VertexSections> MakeIntersectors(const VRKIPolyMesh& mesh, double tolerance) {
  VertexSections intersector(mesh, SectionMarch::Normals::OfAllTriangles);
  intersector.tolerance = std::max(intersector.tolerance, tolerance);
  intersector.march.SetWorkLimit(1000000 + std::int64_t{20} * mesh.GetNbTriangles());  // ten times the usual
  return std::vector<VertexSections>(kNbIntersectors, intersector);
}

// Between a section and those at the other vertices that it passes, degrees: small on a fillet, where they
// are all the same one.
double GetCrossingAngle(const VRKIPolyMesh& mesh, std::span<const SectionOnVertex> sections) {
  constexpr double kPassed = 0.1;  // distance from the section's plane, as a share of its radius
  constexpr double kBeside = 1.5;  // from its centre, radii; the plane also meets the far side of an outline
  std::vector<double> means;
  for (const SectionOnVertex& section : sections) {
    double sum = 0;
    int count = 0;
    for (const SectionOnVertex& other : sections) {
      if (section._Vertex <= 0 || other._Vertex <= 0 || &other == &section) continue;  // struck out
      const VRKMathVector way = mesh.GetVertexPosition(other._Vertex) - section._Center;
      if (way.Norm() > kBeside * section._Radius ||
          std::abs(Dot(way, section._Axis)) > kPassed * section._Radius)
        continue;
      sum += FoldedAngle(section._Axis, other._Axis);
      ++count;
    }
    if (count > 0) means.push_back(sum / count);
  }
  return GetMedian(means);
}

// The standard deviation of what surrounds these vertices from smooth surfaces; 0 where too little does.
double MeasureNoise(const VRKIPolyMesh& mesh, std::span<const int> vertices) {
  double squares = 0, count = 0;
  for (const int vertex : vertices) {
    const Surroundings around(mesh, vertex, 2);
    for (const double value : GetHeightRemainders(around.points, around.normal, 2).values)
      squares += value * value, ++count;
  }
  return count > 0 ? std::sqrt(squares / count) : 0;
}

// The plane across a sphere or cylinder that holds the vertex.
VRKMathPlane GetSectionPlane(const PatchEvaluation& form, const VRKMathPoint& p,
                             const VRKMathVector& normal) {
  if (form.type == PatchEvaluation::Cylinder)
    return {form.point + Dot(p - form.point, form.axis) * form.axis, form.axis};
  const VRKMathVector across = Cross(normal, (p - form.point).Normalized());
  // On an exact sphere the normal points to the centre, and any direction will do.
  return {form.point, across.Norm() > 1e-9 ? across : VRKMathPlane({}, normal).GetFirstDirection()};
}

}  // namespace

struct VRKPolyP2D_RecognizeFilletV_2::State {
  State(const VRKIPolyMesh* mesh, std::span<const int> triangles)
      : patch(mesh, triangles), scale(ScaleToUsualSize(patch)), error(patch.error) {}

  HRESULT Run();
  HRESULT Find();
  void ScaleResults(double factor);
  bool IsWhollySphereOrCylinder(const PatchEvaluation& form) const;
  void CutAcross(const PatchEvaluation& form);
  void CutForCircles();
  bool IsRound() const;
  bool HasOneRadius(const PatchEvaluation& whole) const;
  bool LiesOnTube() const;
  bool IsExpected(double radius) const {
    const double reference = scale * referenceRadius;
    return std::abs(radius - reference) * 100 < referenceTolerance * reference;
  }
  void Accept();

  const WorkingPatch patch;
  const double scale;  // of the patch, to its size in the mesh
  int error;
  bool keepsPoints = false;
  double referenceRadius = -1, referenceTolerance = -1;  // the second in percent
  VRKPolyGeometricForm form;
  VRKRawCollint coarseTriangles;
  bool hasRun = false;
  std::vector<SectionOnVertex> sections;
  RadiusStatistics radii;
};

HRESULT VRKPolyP2D_RecognizeFilletV_2::State::Run() {
  const HRESULT status = Find();
  if (hasRun) ScaleResults(1 / scale);
  return status;
}

void VRKPolyP2D_RecognizeFilletV_2::State::ScaleResults(double factor) {
  for (SectionOnVertex& section : sections) Scale(section, factor);
  for (double* length : {&radii.mean, &radii.deviation, &radii.smallest, &radii.largest})
    if (*length > 0) *length *= factor;
  double radius = 0;
  VRKMathPoint origin;
  VRKMathVector normal;
  if (form.GetFilletParameters(radius)) form.SetFillet(factor * radius);
  if (form.GetPlaneParameters(origin, normal)) form.SetPlane(Scaled(origin, factor), normal);
}

HRESULT VRKPolyP2D_RecognizeFilletV_2::State::Find() {
  if (patch.error != 0) {
    error = patch.error;
    return E_FAIL;
  }
  hasRun = true;
  error = 0;
  form = {};
  coarseTriangles.RemoveAll();
  sections.clear();
  const PatchEvaluation whole = Eval_Canonic_On_Polygon(*patch.extracted);
  if (whole.type == PatchEvaluation::Plane && whole.isAccepted && whole.errors.largest < kFlat) {
    radii = {0, 1e30, whole.errors.rootMeanSquare, 1e30, 1e30};
    form.SetPlane(whole.point, whole.axis);
    return S_OK;
  }
  if (IsWhollySphereOrCylinder(whole)) {
    CutAcross(whole);
    radii = {static_cast<int>(sections.size()), whole.radius, whole.errors.rootMeanSquare,
             whole.radius - whole.errors.largest, whole.radius + whole.errors.largest};
    if (IsRound() && (referenceRadius <= 0 || IsExpected(whole.radius))) form.SetFillet(whole.radius);
    return S_OK;
  }

  CutForCircles();
  if (sections.empty()) {
    error = kNoSection;
    return E_FAIL;
  }
  const auto nbCut = static_cast<double>(SampleVertices(*patch.mesh).size());
  if ((nbCut - static_cast<double>(sections.size())) * 100 / nbCut > 100 - kSectionPercent) return S_OK;
  radii = RadiusStatistics::Measure(sections);
  const double furthest = std::max(radii.mean - radii.smallest, radii.largest - radii.mean);
  const bool agree = referenceRadius > 0 ? IsExpected(radii.mean)
                                         : (radii.IsWithin(kRadiusToError) && furthest < 0.05 * radii.mean) ||
                                               FilterRadii(sections, radii);
  if (agree && IsRound() && HasOneRadius(whole) && LiesOnTube()) Accept();
  return S_OK;
}

// A round bends to one side, and all its triangles face the middle of the sections beside them, or away from
// it. Wavy sheets bend to both sides, and the caps of a pipe stand across. Triangles as small as the noise
// may stand anyhow.
bool VRKPolyP2D_RecognizeFilletV_2::State::IsRound() const {
  constexpr double kFacing = 0.5, kFew = 0.05, kAboveNoise = 4;  // cosine; share of the area; ratio
  std::vector<const SectionOnVertex*> own(static_cast<std::size_t>(patch.mesh->GetMaxVertexIndex()) + 1);
  for (const SectionOnVertex& section : sections)
    if (section._Vertex > 0) own[section._Vertex] = &section;
  std::vector<const SectionOnVertex*> nearest = own;  // vertices without a section borrow one beside them
  for (const int t : patch.mesh->GetTriangleIterator())
    for (const int v : patch.mesh->GetTriangle(t))
      for (const int other : patch.mesh->GetTriangle(t))
        if (own[v] && !nearest[other]) nearest[other] = own[v];

  double inwards = 0, outwards = 0, across = 0;  // areas
  for (const int t : patch.mesh->GetTriangleIterator()) {
    const std::array<int, 3> corners = patch.mesh->GetTriangle(t);
    auto corner = std::ranges::find_if(corners, [&](int v) { return own[v] != nullptr; });
    if (corner == corners.end())
      corner = std::ranges::find_if(corners, [&](int v) { return nearest[v] != nullptr; });
    if (corner == corners.end()) continue;
    const SectionOnVertex& section = *nearest[*corner];
    const std::array<VRKMathPoint, 3> p = patch.mesh->GetTrianglePositions(t);
    // An axis that leans slightly misses the far end of a long triangle.
    const VRKMathVector u = patch.mesh->GetVertexPosition(*corner) - section._Center;
    double area = 0;
    const double cosine =
        Dot(VRKFacetNormal(p, &area), (u - Dot(u, section._Axis) * section._Axis).Normalized());
    if (cosine > kFacing)
      outwards += area;
    else if (cosine < -kFacing)
      inwards += area;
    else if (VRKFacetSmallestHeight(p) > kAboveNoise * section._FitError)
      across += area;
  }
  const double facing = inwards + outwards;
  return std::min(inwards, outwards) <= kFew * facing && across <= kFew * (facing + across);
}

// Where sections cross, the surface bends along them, too. Then only a ball has one radius: that of a bowl
// changes, though no more than noise may change the radii of a fillet.
bool VRKPolyP2D_RecognizeFilletV_2::State::HasOneRadius(const PatchEvaluation& whole) const {
  constexpr double kCrossing = 25, kAsNear = 1.5;  // degrees; ratio of errors
  double sumOfErrors = 0;
  for (const SectionOnVertex& section : sections) sumOfErrors += section._FitError;
  const double meanError = sumOfErrors / static_cast<double>(sections.size());
  const bool isBall =
      whole.type == PatchEvaluation::Sphere && whole.errors.rootMeanSquare <= kAsNear * meanError;
  return isBall || GetCrossingAngle(*patch.mesh, sections) < kCrossing;
}

// Sections of a gently curved free face are nearly circles, but of ever other radii. Those of a shallow round
// may differ as much, where it is rough or widens. They are circles though, as far as noise and the size of
// the triangles let them be.
bool VRKPolyP2D_RecognizeFilletV_2::State::LiesOnTube() const {
  constexpr double kAlike = 0.3, kCircle = 0.005;  // of the rise of the sections
  constexpr double kOfNoise = 2;                   // standard deviations
  constexpr std::size_t kEnough = 200;             // vertices
  std::vector<double> deviations, rises, errors;
  std::vector<int> vertices;
  for (const SectionOnVertex& section : sections) {
    if (section._Vertex <= 0) continue;
    deviations.push_back(std::abs(section._Radius - radii.mean));
    rises.push_back(section._Radius * (1 - std::cos(section._Angle / 2)));
    errors.push_back(section._FitError);
    vertices.push_back(section._Vertex);
  }
  const double rise = GetMedian(rises), typicalError = GetMedian(errors);
  return GetMedian(deviations) <= kAlike * rise || typicalError <= kCircle * rise ||
         typicalError <= GetMedian(GetChordalErrors(*patch.extracted)) ||
         typicalError <= kOfNoise * MeasureNoise(*patch.mesh, TakeAtMost(kEnough, vertices));
}

bool VRKPolyP2D_RecognizeFilletV_2::State::IsWhollySphereOrCylinder(const PatchEvaluation& whole) const {
  if (whole.type != PatchEvaluation::Sphere && whole.type != PatchEvaluation::Cylinder) return false;
  const double share = whole.errors.largest / whole.radius;
  return whole.quality >= 98 && whole.errors.largest < 0.005 &&
         (share <= 0.0005 || (share <= 0.005 && whole.radius <= 50));
}

void VRKPolyP2D_RecognizeFilletV_2::State::CutAcross(const PatchEvaluation& whole) {
  std::vector<VertexSections> intersectors = MakeIntersectors(*patch.mesh, 0);
  const std::vector<int> vertices = SampleVertices(*patch.mesh);
  sections = CutInParallel(intersectors, static_cast<int>(vertices.size()), [&](VertexSections& own, int i) {
    const int v = vertices[i];
    const VRKMathPlane plane =
        GetSectionPlane(whole, patch.mesh->GetVertexPosition(v), own.march.GetNormal(v));
    SectionOnVertex section{
        whole.errors.largest, whole.radius, plane.GetOrigin(), plane.GetNormal(), v, -1, {}};
    own.Cut(plane, v);
    own.MeasureAngle(section._Center, section._Axis, section._Radius, section._Angle, section._Points);
    if (!keepsPoints) section._Points = {};
    return section;
  });
}

namespace {

bool IsSound(const SectionOnVertex& section) {
  return section._Radius >= 0 && section._Radius >= kRadiusToError * section._FitError;
}

// Fewer than half of the sections have about the same radius: no choice among them makes a fillet.
bool AreAtOdds(std::span<const SectionOnVertex> sections) {
  constexpr double kAboutTheSame = 0.25;  // of the radius
  const double median = GetMedian(GetRadii(sections));
  return 2 * std::ranges::count_if(sections,
                                   [&](const SectionOnVertex& section) {
                                     return std::abs(section._Radius - median) <= kAboutTheSame * median;
                                   }) <
         std::ssize(sections);
}

}  // namespace

// Most patches are no fillets: an eighth of the sections tells, and the others are then left out.
void VRKPolyP2D_RecognizeFilletV_2::State::CutForCircles() {
  double chordalError = 0;
  VRKPolyP2D_UtilKTW(patch.extracted.get()).ChordalErrorEstimate(chordalError);
  std::vector<VertexSections> intersectors = MakeIntersectors(*patch.mesh, 2 * chordalError);
  const std::vector<int> vertices = SampleVertices(*patch.mesh);
  const auto cut = [&](int step) {
    const int count = static_cast<int>(vertices.size()) / step;
    sections = CutInParallel(intersectors, count, [&](VertexSections& own, int i) {
      SectionOnVertex section = own.FindBest(vertices[i * step]);
      if (!keepsPoints) section._Points = {};
      return section;
    });
    std::erase_if(sections, [](const SectionOnVertex& section) { return !IsSound(section); });
  };
  constexpr int kFirst = 8;
  constexpr std::size_t kMany = 250;
  if (vertices.size() >= kMany) cut(kFirst);
  if (vertices.size() < kMany || !AreAtOdds(sections)) cut(1);
}

// A refined patch is refused as a whole when a triangle is higher than the radius, else such triangles alone.
void VRKPolyP2D_RecognizeFilletV_2::State::Accept() {
  for (const int t : patch.mesh->GetTriangleIterator())
    if (VRKFacetSmallestHeight(patch.mesh->GetTrianglePositions(t)) > radii.mean) coarseTriangles.Append(t);
  const bool isRefused = patch.IsRefined() && coarseTriangles.Size() > 0;
  if (isRefused)
    coarseTriangles.RemoveAll();
  else
    form.SetFillet(radii.mean);
}

VRKPolyP2D_RecognizeFilletV_2::VRKPolyP2D_RecognizeFilletV_2(const VRKIPolyMesh* iMesh,
                                                             std::span<const int> iTriangles)
    : _State(std::make_unique<State>(iMesh, iTriangles)) {}

VRKPolyP2D_RecognizeFilletV_2::~VRKPolyP2D_RecognizeFilletV_2() = default;

HRESULT VRKPolyP2D_RecognizeFilletV_2::Run() {
  return _State->Run();
}

int VRKPolyP2D_RecognizeFilletV_2::GetError() const {
  return _State->error;
}

void VRKPolyP2D_RecognizeFilletV_2::SetRayon(double iRadius, double iTolerancePercent) {
  _State->referenceRadius = iRadius;
  _State->referenceTolerance = iTolerancePercent;
}

void VRKPolyP2D_RecognizeFilletV_2::SetReturnPointSection() {
  _State->keepsPoints = true;
}

HRESULT VRKPolyP2D_RecognizeFilletV_2::GetInfoFillet(VRKPolyGeometricForm& oForm,
                                                     VRKRawCollint& oKOTriangles) const {
  oKOTriangles = _State->coarseTriangles;
  return GetInfoFillet(oForm);
}

HRESULT VRKPolyP2D_RecognizeFilletV_2::GetInfoFillet(VRKPolyGeometricForm& oForm) const {
  oForm = _State->form;
  return S_OK;
}

HRESULT VRKPolyP2D_RecognizeFilletV_2::GetInfoFillet(double& oRadius, double& oDeviation, double& oSmallest,
                                                     double& oLargest) const {
  oRadius = _State->radii.mean;
  oDeviation = _State->radii.deviation;
  oSmallest = _State->radii.smallest;
  oLargest = _State->radii.largest;
  return _State->form.GetFilletParameters(oRadius) ? S_OK : E_FAIL;
}

HRESULT VRKPolyP2D_RecognizeFilletV_2::GetAngleFillet(double& oAngle) const {
  oAngle = -1;
  for (const SectionOnVertex& section : _State->sections)
    if (section._Vertex > 0) oAngle = std::max(oAngle, section._Angle);
  return S_OK;
}

HRESULT VRKPolyP2D_RecognizeFilletV_2::GetPtrStructureSection(std::span<const SectionOnVertex>& oSections) {
  oSections = _State->sections;
  if (_State->hasRun) return S_OK;
  _State->error = _State->patch.error != 0 ? _State->patch.error : 1000002;
  return E_FAIL;
}
