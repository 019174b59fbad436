/*
 * Grows a patch in rounds: the derived finder sets up a form on a few triangles, a walk over
 * neighbours takes what matches, and the form is fitted again to the result. The fitted form is
 * state of the finder, so each matching test follows the latest ComputeCharacteristics, which has
 * to run before the walk that relies on it. The triangles are handed to the segments only at the
 * end.
 */
#include "patch_growing/finder_with_init.h"

#include "kernels/folded_angle.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/ordered_numbers.h"
#include "system/output.h"

namespace {

HRESULT Fail(const char* reason) {
  VRKHVMOutput::GetOut() << "@@@@@ERROR AT FILE VRKPolyFinderWithInit : \n\t\t" << reason << "\n\n";
  return E_FAIL;
}

}  // namespace

HRESULT VRKPolyFinderWithInit::FindPatch(int seed, int patch, double tolerance, int mostFits) {
  m_Tolerance = tolerance;
  const auto isMatching = [&](int facet) { return IsFacetMatching(facet, tolerance); };
  VRKRawCollint facets;
  if (InitPatch(seed, facets) < 0 || ComputeCharacteristics(facets) < 0) return Fail("Fail to find patch");
  facets = VRKWalkTriangles(*m_Data.GetSurface(), facets, isMatching);
  // A round that ends with no more triangles than it began with is the last: growing from 40 to 55
  // allows another fit, shrinking from 55 to 50 does not.
  for (int fit = 0, size = 0; fit < mostFits && facets.Size() > size; ++fit) {
    size = facets.Size();
    if (SecondWave(seed, facets) < 0) return Fail("Fail to find patch");
    facets = VRKWalkTriangles(*m_Data.GetSurface(), facets, isMatching);
  }
  if (CompletePatch(facets) < 0) return Fail("Fail to find patch");
  return AddFacetsToPatch(patch, facets) < 0 ? Fail("Fail to find patch") : S_OK;
}

// The form of all that was found refuses some of it: only what is still connected with the seed stays.
HRESULT VRKPolyFinderWithInit::SecondWave(int seed, VRKRawCollint& facets) {
  const OrderedNumbers found(facets);
  if (!found.Contains(seed)) return E_FAIL;
  if (ComputeCharacteristics(facets) < 0) return Fail("Can't calculate caracteristics at second wave");
  if (!IsFacetMatching(seed, m_Tolerance)) return Fail("Chosen facet doesn't match the canonique anymore");
  VRKRawCollint kept = VRKWalkTriangles(*m_Data.GetSurface(), {seed}, [&](int facet) {
    return found.Contains(facet) && IsFacetMatching(facet, m_Tolerance);
  });
  // With equal sizes the new fit has refused nothing, and the list keeps its order.
  if (kept.Size() == facets.Size()) return S_OK;
  kept.QuickSort();
  facets = kept;
  return S_OK;
}

HRESULT VRKPolyFinderWithInit::AddFacetsToPatch(int patch, const VRKRawCollint& facets) {
  if (m_Segments.IsPatchRegistred(patch) || facets.Size() == 0) return E_FAIL;
  // Success does not mean that all were added: facets that are not available are skipped.
  for (const int facet : facets)
    if (m_Segments.IsElementAvailable(facet) && m_Segments.AddElementToPatch(facet, patch) < 0)
      return Fail("Fail to add a facet in the patch");
  return S_OK;
}
