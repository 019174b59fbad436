#include "patch_growing/scan_growth.h"

#include "kernels/folded_angle.h"
#include "kernels/form_distances.h"
#include "kernels/form_ruler.h"
#include "mesh/facet_geometry.h"
#include "patch_growing/smooth_neighbours.h"

using Form = VRKPolyGeometricForm;

namespace {

ExpansionSettings GetScanSettings(const PatchSettings& settings) {
  ExpansionSettings expansion;
  expansion.scan = {settings._DigitMaxNbTriangles, settings._ToleranceDigit};
  return expansion;
}

}  // namespace

ScanGrowth::ScanGrowth(const VRKIPolyMesh& mesh, const PatchSettings& settings)
    : m_Mesh(mesh), m_Settings(settings), m_Run(mesh, Form::Plane, 0, GetScanSettings(settings)) {}

// The seed and all accepted triangles that it reaches over accepted ones.
template <class Accepts>
NumberSet ScanGrowth::Grow(int seed, Accepts&& accepts) const {
  NumberSet region, seen;
  region.Add(seed);
  seen.Add(seed);
  for (int place = 1; place <= region.GetSize(); ++place)
    for (const int t : m_Mesh.GetTriangleNeighbors(region.GetNumbers()[place])) {
      if (t == 0 || !seen.Add(t)) continue;
      const bool isForbidden = m_Settings._TrianglesNotToVisit && m_Settings._TrianglesNotToVisit->Find(t);
      if (!isForbidden && accepts(t)) region.Add(t);
    }
  return region;
}

bool ScanGrowth::FollowsPlane(int triangle, const VRKMathPoint& origin, const VRKMathVector& normal) {
  const double tolerance = m_Settings._ToleranceDigit;
  if (m_Settings._LastLevel >= 2) {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
    return std::all_of(p.begin(), p.end(),
                       [&](const auto& q) { return DistanceToPlane(q, origin, normal) <= tolerance; });
  }
  const double angle = GetShape(m_Run, triangle).normal.AngleTo(normal);
  return angle < tolerance || 180 - angle < tolerance;
}

VRKRawCollint ScanGrowth::ExpandPlaneAroundFacet(int seed, Form& form) {
  const bool isFixed = m_Settings._PlaneConstraint;
  const VRKMathVector normal = isFixed ? m_Settings._FixedAxis : GetShape(m_Run, seed).normal;
  const VRKMathPoint centre = VRKFacetCentroid(m_Mesh.GetTrianglePositions(seed));
  const NumberSet region = Grow(seed, [&](int t) { return FollowsPlane(t, centre, normal); });
  if (region.GetSize() == 1) return region.GetNumbers();
  VRKMathVector sum;
  for (const int t : region) {
    const VRKMathVector own = GetShape(m_Run, t).normal;
    sum += Dot(own, normal) < 0 ? -own : own;
  }
  form.SetPlane(centre, isFixed ? normal : sum.Normalized());
  return region.GetNumbers();
}

VRKRawCollint ScanGrowth::PropagatePlane(int seed, const Form& plane) {
  VRKMathPoint origin;
  VRKMathVector normal;
  if (!plane.GetPlaneParameters(origin, normal)) return {seed};
  return Grow(seed, [&](int t) { return FollowsPlane(t, origin, normal); }).GetNumbers();
}

// An imposed pair of cone radii is a band: cones and spheres take only what lies between them.
bool ScanGrowth::IsNear(int triangle, const Form& form, double tolerance) {
  const std::array<VRKMathPoint, 3> corners = m_Mesh.GetTrianglePositions(triangle);
  VRKMathPoint origin;
  VRKMathVector normal;
  if (form.GetPlaneParameters(origin, normal))
    return std::all_of(corners.begin(), corners.end(),
                       [&](const auto& q) { return DistanceToPlane(q, origin, normal) <= tolerance; });
  const FormRuler ruler(form);
  // Faces that run on smoothly stay near the form for a while, but turn away from it.
  constexpr double kAlong = 10;  // degrees
  const VRKMathVector expected = ruler.GetNormal(VRKFacetCentroid(corners));
  if (FoldedAngle(GetShape(m_Run, triangle).normal, expected) > kAlong) return false;
  const auto [low, high] = std::minmax(m_Settings._FixedRadius1, m_Settings._FixedRadius2);
  const bool hasBand = m_Settings._ConeConstraint && high > 0 && (form.IsCone() || form.IsSphere());
  return std::all_of(corners.begin(), corners.end(), [&](const VRKMathPoint& q) {
    const double fromAxis = hasBand ? ruler.GetDistanceFromAxis(q) : 0;
    return ruler.GetDistance(q) <= tolerance && (!hasBand || (fromAxis >= low && fromAxis <= high));
  });
}

void ScanGrowth::PropagatePrimitiveByDistance(const Form& form, double tolerance, NumberSet& patch) {
  NumberSet refused;
  for (int place = 1; place <= patch.GetSize(); ++place)
    for (const int t : m_Mesh.GetTriangleNeighbors(patch.GetNumbers()[place])) {
      if (t == 0 || patch.Contains(t) || refused.Contains(t)) continue;
      if (IsNear(t, form, tolerance))
        patch.Add(t);
      else
        refused.Add(t);
    }
}

int ScanGrowth::PropagatePrimitiveByDistance(const Form& form, double tolerance, int seed, NumberSet& patch) {
  const NumberSet region =
      Grow(seed, [&](int t) { return !patch.Contains(t) && IsNear(t, form, tolerance); });
  if (region.GetSize() == 1) return 0;
  const int before = patch.GetSize();
  patch.Add(region.GetNumbers());
  return patch.GetSize() - before;
}

void ScanGrowth::GiveBackToNeighbours(const Form& plane, double noise, NumberSet& patch) {
  VRKMathPoint origin;
  VRKMathVector normal;
  plane.GetPlaneParameters(origin, normal);
  m_Run._DigitTol = 3 * noise;  // the caller's tolerance for planes is an angle
  const auto getHeight = [&](const VRKMathPoint& q) { return Dot(q - origin, normal); };
  ::GiveBackToNeighbours(m_Run, patch, getHeight, noise);
}
