/*
 * Finds the radius and opening of a fillet from sections cut across a mesh, and tells which
 * triangles they account for. State::Run takes one of two ways: with imposed points it cuts one
 * section near each of them; without, it cuts first sections, keeps the largest group of like
 * radii, cuts further ones at the vertices and spreads the result over the triangles. Both ways
 * end in Measure, which turns the sections into medians and decides on the form. Inputs, band and
 * results share one State, so the setters come before Run and the getters after it.
 */
#include "fillet_sections/recognize_fillet_by_sections.h"

#include <algorithm>

#include "fillet_sections/fillet_band.h"
#include "fillet_sections/mesh_projection.h"
#include "fillet_sections/radius_filter.h"
#include "kernels/canonic_form.h"
#include "kernels/median.h"
#include "system/output.h"

namespace {

// The values are gathered apart, so the sections themselves keep their order.
double GetMedianOf(const std::vector<SectionOnVertex>& sections, double SectionOnVertex::*value) {
  std::vector<double> values;
  for (const SectionOnVertex& section : sections) values.push_back(section.*value);
  return GetMedian(std::move(values));
}

// Whether the points bulge as their circle does. Those of a wave do not.
bool IsRound(const SectionOnVertex& section) {
  const CylinderValues cylinder{section._Center, section._Axis, section._Radius};
  // Height of the arc over its chord, with the opening capped at half a turn so that it never
  // exceeds the radius. Radius 10 open by 90 degrees gives 10 * (1 - cos 45) = 2.93, so points may
  // stray by 0.73. A section without points passes.
  const double bulge = section._Radius * (1 - std::cos(std::min(section._Angle, VRKPI) / 2));
  return std::ranges::all_of(section._Points,
                             [&](const VRKMathPoint& p) { return GetDistance(cylinder, p) <= bulge / 4; });
}

// The largest group of sections whose radii are within half of that of the first one.
std::vector<SectionOnVertex> FindLargestGroup(std::vector<SectionOnVertex> sections) {
  std::vector<SectionOnVertex> largest;
  // Stops once too few sections are left to beat the largest group. Radii 4, 5, 10, 11, 12: the
  // first pass takes 4 and 5, the second 10, 11 and 12, and nothing remains.
  while (sections.size() > largest.size()) {
    const double radius = sections[0]._Radius;
    const auto others = std::stable_partition(
        sections.begin(), sections.end(),
        [&](const SectionOnVertex& s) { return std::abs(s._Radius - radius) <= radius / 2; });
    // On a tie the earlier group stays. Sections moved out here are erased just below, before
    // anything reads them.
    if (static_cast<std::size_t>(others - sections.begin()) > largest.size())
      largest.assign(std::make_move_iterator(sections.begin()), std::make_move_iterator(others));
    sections.erase(sections.begin(), others);
  }
  return largest;
}

}  // namespace

struct VRKPolyRecognizeFilletBySections::State {
  explicit State(const VRKIPolyMesh* m) : mesh(m) {}

  bool Run();
  bool RunWithImposedPlanes();
  std::optional<SectionOnVertex> CutAtImposedPoint(const VRKMathPoint& origin, const VRKMathVector& along,
                                                   VRKPolyTriangleTree& tree);
  void Measure(std::vector<SectionOnVertex> found);
  void Report();
  bool IsFillet() const;

  // Borrowed: the getters for triangles still read it after Run, so the mesh must outlive this
  // object.
  const VRKIPolyMesh* mesh;
  double radiusReference = 0;
  // A view of the caller's points, which must stay alive until Run has used them.
  std::span<const VRKMathPoint> imposedPoints;
  // Below 0.001 it counts as not given, and no section is refused for its radius.
  double imposedRadius = 0;

  // Empty until Run gets a mesh, hence the tests in the getters.
  std::optional<FilletBand> band;
  std::vector<SectionOnVertex> sections;
  double radius = 0, angle = -1;  // medians of the sections
  bool isClosed = false;
  bool isRound = false;                    // most sections are
  double largestError = 0, meanError = 0;  // at the vertices of the triangles reached
  VRKPolyGeometricForm form;
};

bool VRKPolyRecognizeFilletBySections::State::Run() {
  if (!mesh) return false;
  band.emplace(*mesh, radiusReference);
  if (!imposedPoints.empty()) {
    VRKHVMOutput::GetOut() << " On rentre dans RunWithImposedPlanes \n";
    return RunWithImposedPlanes();
  }
  if (!PrepareBand(*band)) return false;
  // Stray radii go first, so that the radius handed on for the further sections comes from
  // sections that agree.
  std::vector<SectionOnVertex> found = FindLargestGroup(CutFirstSections(*band));
  if (found.empty()) {
    VRKHVMOutput::GetOut() << " On n'a pas trouve de sections \n";
    return false;
  }
  const std::vector<SectionOnVertex> further =
      ComputeSectionsOnVertices(*band, GetMedianOf(found, &SectionOnVertex::_Radius));
  found.insert(found.end(), further.begin(), further.end());
  // Taken anew over first and further sections together, and before Measure takes them away.
  const double reference = GetMedianOf(found, &SectionOnVertex::_Radius);
  MarkGoodVertices(*band, reference);
  ReachTriangles(*band, reference);
  Measure(std::move(found));
  Report();
  return true;
}

// The angle starts at -1, which passes the first test; it is isRound that keeps an unmeasured
// state from being a fillet. An opening of 90 degrees passes, one of 200 only when a section is
// closed.
bool VRKPolyRecognizeFilletBySections::State::IsFillet() const {
  return (angle < kFullyRounded || isClosed) && isRound && radius < 200;
}

void VRKPolyRecognizeFilletBySections::State::Measure(std::vector<SectionOnVertex> found) {
  sections = std::move(found);
  // The angles come first: their median and IsRound both read them.
  for (SectionOnVertex& section : sections) section._Angle = ComputeSectionAngle(section);
  // Cuts at the ends of a band may run along it: the median passes over them.
  radius = GetMedianOf(sections, &SectionOnVertex::_Radius);
  angle = GetMedianOf(sections, &SectionOnVertex::_Angle);
  // A plane that leans against a band may cut a closed curve out of it, too.
  isClosed = std::ranges::any_of(sections, [&](const SectionOnVertex& section) {
    // One such section is enough, but its radius must be near the median: for 10, between 9 and
    // 11.
    return GoesAllRound(section) && IsRound(section) && std::abs(section._Radius - radius) < radius / 10;
  });
  // More than half: three of four, while two of four fail. Without sections it is false.
  isRound = 2 * std::ranges::count_if(sections, IsRound) > std::ssize(sections);
  if (IsFillet()) form.SetFillet(radius);
}

void VRKPolyRecognizeFilletBySections::State::Report() {
  int nbNotReached = 0, nbWithoutSection = 0, nbMeasured = 0;
  // Triangles share vertices, so they are marked first and counted once: two reached triangles
  // with a common edge give four measured vertices, not six.
  std::vector<char> isMeasured(band->vertices.size());
  for (const int t : mesh->GetTriangleIterator()) {
    nbNotReached += !band->isTriangleReached[t];
    if (band->isTriangleReached[t])
      for (const int v : mesh->GetTriangle(t)) isMeasured[v] = 1;
  }
  for (const int v : mesh->GetVertexIterator()) {
    const double error = band->vertices[v].error;
    // A negative error marks a vertex without a section.
    nbWithoutSection += error < 0;
    if (!isMeasured[v]) continue;
    largestError = std::max(largestError, error);
    meanError += error;
    ++nbMeasured;
  }
  std::ostream& out = VRKHVMOutput::GetOut();
  out << "NTrianglesWithoutSections :" << nbNotReached << "/" << mesh->GetNbTriangles() << "          "
      << nbWithoutSection << "/" << mesh->GetMaxVertexIndex() << "\n";
  if (nbMeasured == 0) return;
  meanError /= nbMeasured;
  out << "MaxSag/MeanSag :" << largestError << "       " << meanError << "\n";
}

bool VRKPolyRecognizeFilletBySections::State::RunWithImposedPlanes() {
  const auto count = std::ssize(imposedPoints);
  // Two points at least, as the direction of a cut is the step from one point to the next. The
  // borders are needed by CutAtImposedPoint.
  if (count < 2 || !FindBorders(*band)) return false;
  VRKPolyTriangleTree tree(*mesh);
  std::vector<SectionOnVertex> found;
  for (std::ptrdiff_t i = 0; i < count; ++i) {
    // At both ends between the last two points.
    const std::ptrdiff_t first = std::min(i, count - 2);
    // With four points, the cuts lie midway between the first two, at the second, at the third,
    // and midway between the last two. With two points, both cuts fall on the same middle.
    const bool isAtEnd = i == 0 || i == count - 1;
    const VRKMathPoint &p = imposedPoints[first], &q = imposedPoints[first + 1];
    if (const auto section = CutAtImposedPoint(isAtEnd ? Lerp(p, q, 0.5) : p, q - p, tree))
      found.push_back(*section);
  }
  if (found.empty()) return false;
  Measure(std::move(found));
  return true;
}

// Across the fillet's direction, or towards the nearest border: the one nearer to the expected radius, when
// it is within a fifth of it, or at least two fifths.
std::optional<SectionOnVertex> VRKPolyRecognizeFilletBySections::State::CutAtImposedPoint(
    const VRKMathPoint& origin, const VRKMathVector& along, VRKPolyTriangleTree& tree) {
  const BorderLines::Closest closest = band->borderLines->GetClosest(origin);
  // An infinite distance means that no border was found to aim at.
  if (closest.distance == VRKMathInfinite) return std::nullopt;
  const VRKMathPoint& target = closest.point;
  VRKMathVector normal;
  // Fixes the second plane, together with the direction to the border.
  band->operData.GetFacetNormal(tree.GetClosest(target).triangle, normal);
  const SectionOnVertex across = band->intersectors[0].ComputeSection({origin, along}, origin).section;
  const SectionOnVertex towards =
      band->intersectors[0].ComputeSection({origin, target - origin, normal}, target).section;
  const double acrossOff = std::abs(across._Radius - imposedRadius);
  const double towardsOff = std::abs(towards._Radius - imposedRadius);
  const SectionOnVertex& nearer = acrossOff < towardsOff ? across : towards;
  // For an expected radius of 10, a section is kept when it is off by less than 4. Without an
  // expected radius of note, the one closer to that near-zero value wins, and is kept whatever its
  // radius.
  if (imposedRadius < 0.001 || std::min(acrossOff, towardsOff) < 2 * imposedRadius / 5) return nearer;
  return std::nullopt;
}

VRKPolyRecognizeFilletBySections::VRKPolyRecognizeFilletBySections(const VRKIPolyMesh* iMesh)
    : _State(std::make_unique<State>(iMesh)) {}

// Defined here, where State is complete, as its unique_ptr requires.
VRKPolyRecognizeFilletBySections::~VRKPolyRecognizeFilletBySections() = default;

void VRKPolyRecognizeFilletBySections::SetImposedPlanes(std::span<const VRKMathPoint> iPoints,
                                                        double iExpectedRadius, double) {
  _State->imposedPoints = iPoints;
  _State->imposedRadius = iExpectedRadius;
}

// Takes effect at the next Run, which hands it to the band it builds.
void VRKPolyRecognizeFilletBySections::SetRadiusReference(double iRadius1, double) {
  _State->radiusReference = iRadius1;
}

void VRKPolyRecognizeFilletBySections::SetRefTriangle(int) {}

// 0 means that sections were found and measured, not that they make a fillet; GetKOTriangles tells
// that.
int VRKPolyRecognizeFilletBySections::Run() {
  return _State->Run() ? 0 : 1;
}

// The radius and the list are filled in even when the answer is false. The list stays empty when
// no triangles were followed.
bool VRKPolyRecognizeFilletBySections::GetKOTriangles(VRKRawCollint& oTriangles, double& oRadius) const {
  oTriangles.RemoveAll();
  oRadius = _State->radius;
  if (_State->band && !_State->band->isTriangleReached.empty())
    for (const int t : _State->mesh->GetTriangleIterator())
      if (!_State->band->isTriangleReached[t]) oTriangles.Append(t);
  return !_State->sections.empty() && _State->IsFillet();
}

void VRKPolyRecognizeFilletBySections::GetMeanRadius(double& oRadius) const {
  oRadius = _State->radius;
}

// A view into the state: another Run or the end of this object invalidates it.
std::span<const SectionOnVertex> VRKPolyRecognizeFilletBySections::GetSections() const {
  return _State->sections;
}

VRKRawCollint VRKPolyRecognizeFilletBySections::ComputeTrianglesOfSections() const {
  VRKRawCollint triangles;
  // Declared outside the loops, so that one tree can serve all points.
  std::unique_ptr<VRKPolyTriangleTree> tree;
  for (const SectionOnVertex& section : _State->sections)
    for (const VRKMathPoint& p : section._Points)
      triangles.Append(ProjectPointOnPolyMesh(*_State->mesh, p, tree).triangle);
  // Neighbouring points often fall on the same triangle.
  triangles.RemoveDuplicates();
  return triangles;
}

void VRKPolyRecognizeFilletBySections::GetInfosPerTriangle(std::vector<double>& oRadii,
                                                           std::vector<VRKMathVector>& oAxes) const {
  oRadii.clear();
  oAxes.clear();
  if (!_State->band || _State->band->isTriangleReached.empty()) return;
  const FilletBand& band = *_State->band;
  // Triangles count from 1 and entry 0 stands for none, so triangle t goes to t - 1. Those not
  // reached keep radius 0.
  oRadii.resize(band.isTriangleReached.size() - 1);
  oAxes.resize(oRadii.size());
  for (const int t : band.mesh.GetTriangleIterator()) {
    if (!band.isTriangleReached[t]) continue;
    double nearest = VRKMathInfinite;
    for (const int v : band.mesh.GetTriangle(t)) {
      const FilletBand::Vertex& vertex = band.vertices[v];
      const double distance = std::abs(vertex.radius - _State->radius);
      // The good corner nearest to the median radius speaks for the triangle: for a median of 5, a
      // good 4.8 wins over a good 5.5, and a 5.0 that is not good is passed over.
      if (!vertex.isGood || distance >= nearest) continue;
      nearest = distance;
      oRadii[t - 1] = vertex.radius;
      oAxes[t - 1] = vertex.axis;
    }
  }
}

// Both come from Report, so they stay 0 after a run with imposed points alone.
void VRKPolyRecognizeFilletBySections::GetPrecisionFillet(double& oMax, double& oMean) const {
  oMax = _State->largestError;
  oMean = _State->meanError;
}

// Radians; -1 as long as nothing was measured.
void VRKPolyRecognizeFilletBySections::GetAngleFillet(double& oAngle) const {
  oAngle = _State->angle;
}

const VRKPolyGeometricForm& VRKPolyRecognizeFilletBySections::GetForm() const {
  return _State->form;
}
