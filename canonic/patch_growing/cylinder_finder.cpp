/*
 * Grows a cylinder over triangles from a strip of micro planes, by supplying the steps of
 * VRKPolyFinderWithInit. InitPatch gives the first facets, ComputeCharacteristics fits axis,
 * radius and centre to a set of facets, and IsFacetMatching tests one facet against these values.
 * The steps share them as members, so a test refers to the last fit that succeeded, and
 * GetCylinder returns the same values after FindPatch. The fit goes through a quadric whose
 * gradients follow the normals at chosen vertices.
 */
#include "patch_growing/cylinder_finder.h"

#include "kernels/canonic_form.h"
#include "kernels/folded_angle.h"
#include "kernels/oriented_fits.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/facet_sets.h"
#include "part_surface/ordered_numbers.h"
#include "patch_growing/micro_planes.h"
#include "system/output.h"

// The quadric is fitted in the frame of FitPoints, and GetModelCoefficients brings it back to
// model coordinates. The coefficients are written only on success; when 1 is returned the caller's
// array is as it was.
int FitQuadricToVertexNormals(const VRKPolyCanonicOperData& data, const VRKRawCollint& vertices,
                              std::span<const VRKMathVector> normals, std::array<double, 10>& coefficients) {
  if (normals.size() != static_cast<std::size_t>(vertices.Size())) return 1;
  const std::vector<VRKMathPoint> positions = GetPositions(*data.GetSurface(), vertices);
  const FitPoints frame(positions);
  const auto quadric = ComputeConic(frame, normals);
  if (!quadric) return 1;
  const QuadricCoefficients found = GetModelCoefficients(*quadric, frame);
  std::copy(found.begin(), found.end(), coefficients.begin());
  return 0;
}

HRESULT VRKPolyCylinderFinderWithInit::FindPatch(int seed, int& patch) {
  constexpr double kTolerance = 0.5;
  constexpr int kMostFits = 10;  // the radius of the first strip is far off where there is noise
  // The patch is entered with an empty cylinder first, because the growth needs its id; the
  // caller's number is set only once the growth has succeeded.
  const int id = m_Segments.AddCurvedPatch(CylinderValues()).GetId();
  if (VRKPolyFinderWithInit::FindPatch(seed, id, kTolerance, kMostFits) < 0) return E_FAIL;
  patch = id;
  return S_OK;
}

HRESULT VRKPolyCylinderFinderWithInit::GetCylinder(VRKMathPoint& centre, VRKMathVector& axis,
                                                   double& radius) const {
  centre = m_Centre;
  axis = m_Axis;
  radius = m_Radius;
  VRKHVMOutput::GetOut() << "Centre : " << centre << "\nAxe : " << axis << "\nRayon : " << radius << "\n";
  return S_OK;
}

HRESULT VRKPolyCylinderFinderWithInit::InitPatch(int seed, VRKRawCollint& facets) {
  facets = FindStripOfMicroPlanes(m_Data, seed);
  return facets.Size() > 0 ? S_OK : E_FAIL;
}

namespace {

struct OrientedVertices {
  VRKRawCollint vertices;
  std::vector<VRKMathVector> normals;
};

// Those at which exactly three of the triangles meet, and these lean on each other: where a patch ends beside
// one of its strips, all three lie in this, and have its normal. Normals are weighted by the angles there: a
// plain mean would lean towards the quadrangle of which two are.
OrientedVertices GetOrientedVertices(const VRKPolyCanonicOperData& data, const VRKRawCollint& facets) {
  const VRKIPolySurface& surface = *data.GetSurface();
  const OrderedNumbers patch(facets);
  OrientedVertices found;
  for (const int vertex : GetVerticesOfFacets(surface, facets)) {
    VRKMathVector sum, first, normal;
    int count = 0;
    double lean = 0;
    for (const int facet : surface.GetFacetNeighborsOfVertex(vertex))
      if (patch.Contains(facet) && data.GetFacetNormal(facet, normal) >= 0) {
        // Where a diagonal splits the corner of a quadrangle into 40 and 50 degrees, its two
        // triangles together weigh as much as the single triangle of a neighbour with 90.
        sum += VRKFacetAngle(surface.GetTrianglePositions(facet),
                             VRKFacetCorner(surface.GetTriangle(facet), vertex)) *
               normal;
        // The lean is the largest angle from the first normal counted, so it stays near 0 when all
        // three triangles are coplanar.
        if (++count == 1) first = normal;
        lean = std::max(lean, FoldedAngle(first, normal));
      }
    if (count != 3 || lean < kFlatQuadrangle) continue;
    // Both lists grow together, so that the normal at an index belongs to the vertex at the same
    // index, as the quadric fit needs.
    found.vertices.Append(vertex);
    found.normals.push_back(sum.Normalized());
  }
  return found;
}

}  // namespace

// When the vertices fix no quadric, the former cylinder stays.
HRESULT VRKPolyCylinderFinderWithInit::ComputeCharacteristics(const VRKRawCollint& facets) {
  const OrientedVertices found = GetOrientedVertices(m_Data, facets);
  std::array<double, 10> c;
  // The radius is 0 until a fit has succeeded, so it tells whether there is a former cylinder to
  // fall back on.
  if (found.normals.empty() || FitQuadricToVertexNormals(m_Data, found.vertices, found.normals, c) != 0)
    return m_Radius > 0 ? S_OK : E_FAIL;
  Eigen::Matrix3d quadratic;
  // The coefficients belong to 2xy, 2xz and 2yz, so they enter the symmetric matrix undivided. For
  // x² + y² = r² it is diag(1, 1, 0), and the eigenvector of 0 is the axis z. Magnitudes are
  // compared because noise can push that value slightly below 0.
  quadratic << c[0], c[1], c[2], c[1], c[4], c[5], c[2], c[5], c[7];
  const VRKMathEigenVal<3> eigen = VRKMathNxNFullSymMatrix<3>(quadratic).EvalEigenVal();
  int smallest = 0;  // across the axis the quadric bends, along it not
  eigen.values.cwiseAbs().minCoeff(&smallest);
  const VRKMathVector axis = ToVector(eigen.vectors.col(smallest));
  constexpr double kStraight = 1e-9;
  // On the axis the gradient vanishes, which gives Qx = -b with b from the terms 2x, 2y and 2z.
  // Along the axis Q is nearly singular, so the solution of least norm is taken: the axis point
  // nearest the origin. For (x - 3)² + y² = r², b is (-3, 0, 0) and the point (3, 0, 0).
  const VRKMathPoint onAxis =
      VRKMathPoint{} + ToVector(eigen.SolveMinimumNorm(-Eigen::Vector3d(c[3], c[6], c[8]), kStraight));

  // The radius is the mean distance of the vertices from the axis, not a value read off the
  // quadric. The centre lies midway between the extreme heights: with -2 and 6 it is 2 along the
  // axis from onAxis.
  double sum = 0, lowest = VRKMathInfinite, highest = -VRKMathInfinite;
  for (const VRKMathPoint& p : GetPositions(*m_Data.GetSurface(), found.vertices)) {
    const double height = Dot(p - onAxis, axis);
    sum += GetDistanceFromAxis(CylinderValues{onAxis, axis}, p);
    lowest = std::min(lowest, height);
    highest = std::max(highest, height);
  }
  m_Axis = axis;
  m_Radius = sum / static_cast<double>(found.normals.size());
  m_Centre = onAxis + (lowest + highest) / 2 * axis;
  VRKHVMOutput::GetOut() << "Centre : " << m_Centre << "\nAxe : " << m_Axis << "\nRayon : " << m_Radius
                         << "\n";
  return S_OK;
}

bool VRKPolyCylinderFinderWithInit::IsFacetMatching(int facet, double tolerance) const {
  constexpr double kOnCylinder = 0.015;  // of the radius
  VRKMathVector normal;
  if (m_Data.GetFacetNormal(facet, normal) < 0) return false;
  // On a cylinder normals are square to the axis, whichever way they point: 89.7 and 90.3 degrees
  // both give a lean of 0.3.
  const double angle = normal.AngleTo(m_Axis), lean = std::abs(90 - angle);
  if (lean >= tolerance) {
    // Only near misses are reported: with a tolerance of 0.5, leans from 0.5 to just under 1.
    if (lean < tolerance + 0.5)
      VRKHVMOutput::GetOut() << "facette " << facet
                             << " refus\xE9"
                                "e, angle="
                             << angle << "\n";
    return false;
  }
  // The normal alone would also accept facets of a coaxial cylinder of another size, so every
  // corner has to lie near the radius: for 10, between 9.85 and 10.15 from the axis.
  for (const VRKMathPoint& corner : m_Data.GetSurface()->GetTrianglePositions(facet)) {
    const double distance = GetDistanceFromAxis(CylinderValues{m_Centre, m_Axis}, corner);
    if (std::abs(distance - m_Radius) <= kOnCylinder * m_Radius) continue;
    VRKHVMOutput::GetOut() << "facette " << facet
                           << " refus\xE9"
                              "e, dist="
                           << distance << "\n";
    return false;
  }
  return true;
}
