#include "patch_growing/plane_finder.h"

#include "kernels/canonic_form.h"
#include "kernels/exactness.h"
#include "kernels/folded_angle.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/number_set.h"
#include "system/output.h"

VRKPolyPlaneFinderWithInit::VRKPolyPlaneFinderWithInit(const VRKPolyCanonicTolerances& tolerances,
                                                       VRKPolySegmentManager& segments)
    : VRKPolyFinderWithInit(tolerances, segments),
      m_CoordinateError(GetCoordinateError(*m_Data.GetSurface())) {}

double VRKPolyPlaneFinderWithInit::GetHeight(int facet) const {
  const std::array<VRKMathPoint, 3> p = m_Data.GetSurface()->GetTrianglePositions(facet);
  const double longest = std::max({p[0].DistanceTo(p[1]), p[1].DistanceTo(p[2]), p[2].DistanceTo(p[0])});
  return longest > 0 ? Cross(p[1] - p[0], p[2] - p[0]).Norm() / longest : 0;
}

double VRKPolyPlaneFinderWithInit::GetUncertainty(double size) const {
  return std::atan2(2 * m_CoordinateError, size) * VRKRadianToDegree;
}

// To the normal of a region, whose length is twice the area. Errors of coordinates inside the region cancel
// out, unless small triangles that rounding has turned over are turned back.
void VRKPolyPlaneFinderWithInit::AddProduct(int facet, VRKMathVector& sum) const {
  constexpr double kAskew = 45;  // degrees
  const std::array<VRKMathPoint, 3> p = m_Data.GetSurface()->GetTrianglePositions(facet);
  const VRKMathVector product = Cross(p[1] - p[0], p[2] - p[0]);
  const bool isInverted = Dot(sum, product) < 0 && GetUncertainty(GetHeight(facet)) < kAskew;
  sum += isInverted ? -product : product;
}

HRESULT VRKPolyPlaneFinderWithInit::FindPatch(int seed, int& patch) {
  const int id = m_Segments.AddPlanePatch().GetId();
  if (VRKPolyFinderWithInit::FindPatch(seed, id, m_Tolerances._Align) < 0) return E_FAIL;
  patch = id;
  return S_OK;
}

HRESULT VRKPolyPlaneFinderWithInit::GetPlane(VRKMathPoint& centre, VRKMathVector& normal) const {
  centre = m_Centre;
  normal = m_Normal;
  VRKHVMOutput::GetOut() << "Centre : " << centre << "\nNormale : " << normal << "\n";
  return S_OK;
}

// The seed. When it lies askew it says nothing: then also the nearest triangle that is large enough and whose
// plane goes through the seed, or, where all are small, as many around as are large enough together.
HRESULT VRKPolyPlaneFinderWithInit::InitPatch(int seed, VRKRawCollint& facets) {
  if (seed == 0) return E_FAIL;
  facets = {seed};
  const double wanted = m_Tolerances._Align / 4;
  if (GetUncertainty(GetHeight(seed)) <= wanted) return S_OK;
  const VRKIPolySurface& surface = *m_Data.GetSurface();
  NumberSet around;
  around.Add(seed);
  VRKRawCollint added, enough;
  VRKMathVector sum;  // of what was added
  for (int i = 1; i <= around.GetSize(); ++i) {
    const int facet = around.GetNumbers()[i];
    if (GetUncertainty(GetHeight(facet)) <= wanted) {
      facets = {facet, seed};
      if (ComputeCharacteristics(facets) >= 0 && IsFacetMatching(seed, m_Tolerances._Align)) return S_OK;
    }
    added.Append(facet);
    AddProduct(facet, sum);
    if (enough.Size() == 0 && GetUncertainty(std::sqrt(sum.Norm())) <= wanted) enough = added;
    for (const int neighbour : VRKTrianglesBeside(surface, facet)) around.Add(neighbour);
  }
  facets = enough.Size() > 0 ? enough : added;
  return S_OK;
}

HRESULT VRKPolyPlaneFinderWithInit::ComputeCharacteristics(const VRKRawCollint& facets) {
  const VRKIPolySurface& surface = *m_Data.GetSurface();
  VRKMathVector mean, normal, sum;
  for (const int facet : facets) {
    if (m_Data.GetFacetNormal(facet, normal) < 0) return E_FAIL;
    mean = facet == facets[1] ? normal : FoldNormal(mean, normal);
    AddProduct(facet, sum);
  }
  if (facets.Size() == 0) return E_FAIL;
  m_Centre = GetMeanPoint(GetPositions(surface, GetVerticesOfFacets(surface, facets)));
  m_Normal = (m_CoordinateError > 0 ? sum : mean).Normalized();
  return S_OK;
}

bool VRKPolyPlaneFinderWithInit::IsFacetMatching(int facet, double tolerance) const {
  VRKMathVector normal;
  if (m_Data.GetFacetNormal(facet, normal) < 0) return false;
  const double angle = FoldedAngle(normal, m_Normal);
  if (angle < tolerance || m_CoordinateError == 0) return angle < tolerance;
  const std::array<VRKMathPoint, 3> p = m_Data.GetSurface()->GetTrianglePositions(facet);
  return angle < tolerance + GetUncertainty(GetHeight(facet)) &&
         std::all_of(p.begin(), p.end(), [&](const auto& corner) {
           return GetDistance(PlaneValues{m_Centre, m_Normal}, corner) <= 2 * m_CoordinateError;
         });
}
