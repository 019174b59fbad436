#include "patch_growing/plane_finder.h"

#include "kernels/folded_angle.h"
#include "patches/patch_geometry.h"
#include "system/output.h"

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

HRESULT VRKPolyPlaneFinderWithInit::InitPatch(int seed, VRKRawCollint& facets) {
  if (seed == 0) return E_FAIL;
  facets = {seed};
  return S_OK;
}

HRESULT VRKPolyPlaneFinderWithInit::ComputeCharacteristics(const VRKRawCollint& facets) {
  VRKMathVector mean, normal;
  for (const int facet : facets) {
    if (m_Data.GetFacetNormal(facet, normal) < 0) return E_FAIL;
    mean = facet == facets[1] ? normal : FoldNormal(mean, normal);
  }
  if (facets.Size() == 0) return E_FAIL;
  const VRKIPolySurface& surface = *m_Data.GetSurface();
  m_Centre = GetMeanPoint(GetPositions(surface, GetVerticesOfFacets(surface, facets)));
  m_Normal = mean.Normalized();
  return S_OK;
}

bool VRKPolyPlaneFinderWithInit::IsFacetMatching(int facet, double tolerance) const {
  VRKMathVector normal;
  return m_Data.GetFacetNormal(facet, normal) >= 0 && FoldedAngle(normal, m_Normal) < tolerance;
}
