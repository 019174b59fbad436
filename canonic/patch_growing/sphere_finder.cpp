/*
 * Finds a sphere on a regularly divided surface. The inherited search gets its start from
 * InitPatch, which looks for a fan of four triangles around the seed, its sphere from
 * ComputeCharacteristics, and its test for further triangles from IsFacetMatching. The centre and
 * radius are members shared by these steps, so the fit must come before the matching; GetSphere
 * reads them afterwards.
 */
#include "patch_growing/sphere_finder.h"

#include "kernels/canonic_form.h"
#include "kernels/folded_angle.h"
#include "kernels/form_fits.h"
#include "math/matrix.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"
#include "system/output.h"

namespace {

VRKRawCollint GetNeighbours(const VRKIPolySurface& surface, int facet) {
  VRKRawCollint neighbours;
  for (const int neighbour : VRKTrianglesBeside(surface, facet)) neighbours.Append(neighbour);
  return neighbours;
}

// Each point lies as far from the centre as the first one, which gives 2 * chord · centre = chord²
// for the three chords. For chords of length 2 along the three axes the centre is (1, 1, 1) from
// the first point and the radius is the root of 3.
std::optional<SphereValues> MakeSphereThrough(const std::array<VRKMathPoint, 4>& points) {
  Eigen::Matrix3d chords;
  Eigen::Vector3d right;
  for (int i = 0; i < 3; ++i) {
    const Eigen::Vector3d chord = ToEigen(points[i + 1] - points[0]);
    chords.row(i) = 2 * chord;
    right[i] = chord.squaredNorm();
  }
  const VRKMathVector centre = ToVector(chords.fullPivLu().solve(right));
  const double radius = centre.Norm();
  if (!std::isfinite(radius)) return std::nullopt;
  return SphereValues{points[0] + centre, radius};
}

}  // namespace

// The patch is registered with an empty sphere beforehand because the search needs its number. The
// output is written only on success.
HRESULT VRKPolySphereFinderWithInit::FindPatch(int seed, int& patch) {
  constexpr double kTolerance = 0.1;
  const int id = m_Segments.AddCurvedPatch(SphereValues()).GetId();
  if (VRKPolyFinderWithInit::FindPatch(seed, id, kTolerance) < 0) return E_FAIL;
  patch = id;
  return S_OK;
}

HRESULT VRKPolySphereFinderWithInit::GetSphere(VRKMathPoint& centre, double& radius) const {
  centre = m_Centre;
  radius = m_Radius;
  VRKHVMOutput::GetOut() << "Centre : " << centre << "\nRayon : " << radius << "\n";
  return S_OK;
}

// The fan, which is the triangle and its neighbours, is also given when the answer is no, unless two
// neighbours turn away unevenly.
bool VRKPolySphereFinderWithInit::CheckFacetFan(int facet, VRKRawCollint& fan) const {
  constexpr double kFlat = 0.5, kUneven = 5;  // degrees
  const VRKRawCollint neighbours = GetNeighbours(*m_Data.GetSurface(), facet);
  if (neighbours.Size() != 3) return false;
  VRKMathVector normal, beside;
  m_Data.GetFacetNormal(facet, normal);
  int nbFlat = 0;
  double turn = 0;  // of the first one that is not flat
  for (const int neighbour : neighbours) {
    m_Data.GetFacetNormal(neighbour, beside);
    // Angles of 0.1, 12 and 14 degrees pass: one is flat and the others differ by 2. With 0.1, 12
    // and 18 the difference of 6 ends the check before the fan is written. A turn of 0 stands for
    // none found yet.
    const double angle = normal.AngleTo(beside);
    if (FoldedAngle(normal, beside) < kFlat)
      ++nbFlat;
    else if (turn == 0)
      turn = angle;
    else if (std::abs(angle - turn) > kUneven)
      return false;
  }
  // ComputeCharacteristics expects the middle triangle first and its three neighbours after it.
  fan = {facet};
  fan.Append(neighbours);
  return nbFlat == 1;
}

HRESULT VRKPolySphereFinderWithInit::InitPatch(int seed, VRKRawCollint& facets) {
  VRKRawCollint fan;
  bool isFound = CheckFacetFan(seed, fan);
  // A positive answer always writes the fan, so when the last neighbour decides yes, the fan is
  // its own and not left over from an earlier one.
  if (!isFound)
    for (const int neighbour : m_Data.GetSurface()->GetTriangleNeighbors(seed))
      isFound = CheckFacetFan(neighbour, fan);  // the last one decides
  if (!isFound) return E_FAIL;
  facets = fan;
  return S_OK;
}

// From the first fan alone, whose middle triangle comes first: the mean of the spheres through each of its
// corners and the three outer ones.
HRESULT VRKPolySphereFinderWithInit::ComputeCharacteristics(const VRKRawCollint& facets) {
  if (facets.Size() == 0) return E_FAIL;
  // Larger patches keep the sphere of their first fan, and the search goes on with it.
  if (facets.Size() != 4) return S_OK;
  const VRKIPolySurface& surface = *m_Data.GetSurface();
  const std::array<int, 3> inner = surface.GetTriangle(facets[1]);
  std::array<VRKMathPoint, 4> points;
  for (std::size_t i = 0; i < 3; ++i) {
    // The edge shared with the middle triangle leaves one vertex of the neighbour over, its outer
    // corner.
    const std::array<int, 2> side = surface.GetBar(facets[1], facets[static_cast<int>(i) + 2]);
    const int corner =
        VRKFacetThirdVertex(surface.GetTriangle(facets[static_cast<int>(i) + 2]), side[0], side[1]);
    points[i] = surface.GetVertexPosition(corner);
  }
  VRKMathVector centre;
  double radius = 0;
  for (const int corner : inner) {
    points[3] = surface.GetVertexPosition(corner);
    const auto sphere = MakeSphereThrough(points);
    if (!sphere) return E_FAIL;
    // Centres are averaged as offsets from the first outer corner, since points themselves cannot
    // be summed. The members are set after the loop, so a failed sphere leaves the former values.
    centre += (sphere->centre - points[0]) / 3;
    radius += sphere->radius / 3;
  }
  m_Centre = points[0] + centre;
  m_Radius = radius;
  return S_OK;
}

// With a tolerance of 0.1 and a radius of 50, corners may be 0.1 away and the centre of the
// triangle 5, which limits triangles that span a wide arc. While the radius is 0 nothing matches.
bool VRKPolySphereFinderWithInit::IsFacetMatching(int facet, double tolerance) const {
  const std::array<VRKMathPoint, 3> corners = m_Data.GetSurface()->GetTrianglePositions(facet);
  const SphereValues sphere{m_Centre, m_Radius};
  return std::all_of(corners.begin(), corners.end(),
                     [&](const VRKMathPoint& corner) { return GetDistance(sphere, corner) < tolerance; }) &&
         GetDistance(sphere, VRKFacetCentroid(corners)) < m_Radius * tolerance;
}
