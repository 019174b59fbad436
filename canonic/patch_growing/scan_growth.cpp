#include "patch_growing/scan_growth.h"

#include "growth/imposed_values.h"
#include "growth/seed_growths.h"
#include "growth/triangle_shape.h"
#include "growth_on_scans/smooth_neighbours.h"
#include "kernels/folded_angle.h"
#include "kernels/median.h"
#include "kernels/normal_errors.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"

namespace {

ExpansionSettings GetScanSettings(const PatchSettings& settings) {
  ExpansionSettings expansion;
  expansion.scan = settings.GetScanSettings();
  expansion.deactivatedTriangles = settings._TrianglesNotToVisit;
  return expansion;
}

// About three deviations of the vertices, which the tolerance of a plane does not tell: it is an angle. On a
// flat face a triangle turns from the next one by twice the deviation, over its size.
double EstimateTolerance(ExpansionRun& run, int seed) {
  constexpr int kEnough = 100;               // triangles
  constexpr double kMedianDeviation = 0.67;  // of normally distributed values, in their standard deviation
  const VRKRawCollint around = GrowRound(run, seed, kEnough, [](int, int) { return true; });
  std::vector<double> turns;
  for (const int t : around)
    for (const int next : VRKTrianglesBeside(run._Mesh, t))
      turns.push_back(run._GeoUtil.GetTriangleNormal(t).AngleTo(run._GeoUtil.GetTriangleNormal(next)));
  const double turn = GetMedian(turns) / kMedianDeviation / VRKRadianToDegree;
  return 3 * turn / 2 * AddUp(run, around).size / around.Size();
}

}  // namespace

ScanGrowth::ScanGrowth(const VRKIPolyMesh& mesh, const PatchSettings& settings)
    : m_Mesh(mesh),
      m_Settings(settings),
      m_Run(mesh, VRKPolyGeometricForm::Plane, 0, GetScanSettings(settings)) {}

// The seed and all accepted triangles that it reaches over accepted ones.
template <class Accepts>
OrderedNumbers ScanGrowth::Grow(int seed, Accepts&& accepts) const {
  return OrderedNumbers(
      VRKWalkTriangles(m_Mesh, {seed}, [&](int t) { return !m_Run.IsDeactivated(t) && accepts(t); }));
}

bool ScanGrowth::FollowsPlane(int triangle, const PlaneValues& plane) {
  const double tolerance = m_Settings._ToleranceDigit;
  if (m_Settings._LastLevel >= 2)
    return std::ranges::all_of(m_Mesh.GetTrianglePositions(triangle),
                               [&](const auto& q) { return GetDistance(plane, q) <= tolerance; });
  const double angle = GetFaceView(m_Run, triangle).normal.AngleTo(plane.normal);
  return angle < tolerance || 180 - angle < tolerance;
}

Expansion ScanGrowth::ExpandPlaneAroundFacet(int seed) {
  const bool isFixed = m_Settings._PlaneConstraint;
  m_Run._DigitTol = EstimateTolerance(m_Run, seed);
  const VRKMathVector normal = isFixed ? m_Settings._FixedAxis : GetFaceView(m_Run, seed).normal;
  const VRKMathPoint centre = VRKFacetCentroid(m_Mesh.GetTrianglePositions(seed));
  const VRKRawCollint region = PropagatePlane(seed, {centre, normal});
  if (region.Size() == 1) return {region, {}};
  VRKMathVector sum;
  for (const int t : region) {
    const VRKMathVector own = GetFaceView(m_Run, t).normal;
    sum += Dot(own, normal) < 0 ? -own : own;
  }
  return {region, PlaneValues{centre, isFixed ? normal : sum.Normalized()}};
}

VRKRawCollint ScanGrowth::PropagatePlane(int seed, const PlaneValues& plane) {
  return Grow(seed, [&](int t) { return FollowsPlane(t, plane); }).GetNumbers();
}

// An imposed pair of cone radii is a band: cones and spheres take only what lies between them.
bool ScanGrowth::IsNear(int triangle, const CanonicForm& form, double tolerance) {
  const std::array<VRKMathPoint, 3> corners = m_Mesh.GetTrianglePositions(triangle);
  const auto isWithin = [&](const VRKMathPoint& q) { return GetDistance(form, q) <= tolerance; };
  if (Is<PlaneValues>(form)) return std::ranges::all_of(corners, isWithin);
  // Faces that run on smoothly stay near the form for a while, but turn away from it.
  constexpr double kAlong = 10;  // degrees
  const VRKMathPoint middle = VRKFacetCentroid(corners);
  const VRKMathVector expected = GetNormal(form, middle);
  if (FoldedAngle(GetFaceView(m_Run, triangle).normal, expected) > kAlong) return false;
  const double radius1 = m_Settings._FixedRadius1, radius2 = m_Settings._FixedRadius2;
  const bool hasBand = m_Settings._ConeConstraint && std::max(radius1, radius2) > 0 &&
                       (Is<TruncatedCone>(form) || Is<SphereValues>(form));
  return std::ranges::all_of(corners, isWithin) && (!hasBand || IsInBand(form, middle, radius1, radius2, 0));
}

void ScanGrowth::PropagatePrimitiveByDistance(const CanonicForm& form, double tolerance,
                                              OrderedNumbers& patch) {
  patch.Add(VRKWalkTriangles(m_Mesh, patch.GetNumbers(),
                             [&](int t) { return !m_Run.IsDeactivated(t) && IsNear(t, form, tolerance); }));
}

int ScanGrowth::PropagatePrimitiveByDistance(const CanonicForm& form, double tolerance, int seed,
                                             OrderedNumbers& patch) {
  const OrderedNumbers region =
      Grow(seed, [&](int t) { return !patch.Contains(t) && IsNear(t, form, tolerance); });
  if (region.GetSize() == 1) return 0;
  const int before = patch.GetSize();
  patch.Add(region.GetNumbers());
  return patch.GetSize() - before;
}

void ScanGrowth::GiveBackToNeighbours(const PlaneValues& plane, double noise, std::span<const int> seeds,
                                      OrderedNumbers& patch) {
  m_Run._DigitTol = kTolerancePerDeviation * noise;  // the caller's tolerance for planes is an angle
  const auto getHeight = [&](const VRKMathPoint& q) { return Dot(q - plane.origin, plane.normal); };
  ::GiveBackToNeighbours(m_Run, patch, seeds, getHeight, noise);
}
