/*
 * Ranks the planar patches by area once, then grows each from one seed triangle and refits those
 * that gained triangles, so the order settles which plane gets a triangle that several can reach.
 */
#include "segmentation_steps/quick_planar_merge.h"

#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "system/output.h"

namespace {

// Returns 0, which is no triangle's number, where all are below the smallest area; the caller then
// skips the patch.
int GetLargestFacet(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  constexpr double kSmallestArea = 1e-6;
  int largest = 0;
  for (const int facet : patch.GetElements())
    if (run._FacetAreas[facet] >= kSmallestArea &&
        (largest == 0 || run._FacetAreas[facet] > run._FacetAreas[largest]))
      largest = facet;
  return largest;
}

}  // namespace

void QuickMergesPlanarPatchs(SegmentationRun& run) {
  std::vector<std::pair<double, int>> planes;  // by falling area
  for (int id = 1; id <= run.segments.GetNbPatchs(); ++id)
    if (const auto* patch = run.segments.GetPatchAs<VRKPolyPlanePatch>(id))
      planes.emplace_back(-EstimateAreaOfPatch(run, *patch), id);
  // Areas are negated, so 8 sorts before 5 as -8 before -5; equal ones go by lower number.
  std::sort(planes.begin(), planes.end());

  std::vector<bool> hasMoved(static_cast<std::size_t>(run.mesh.GetNbTriangles()) + 1);
  int nbMoved = 0;
  for (const auto& [area, id] : planes) {
    auto* patch = run.segments.GetPatchAs<VRKPolyPlanePatch>(id);
    const int seed = GetLargestFacet(run, *patch);
    if (seed == 0) continue;
    const int nbBefore = nbMoved;
    for (const int facet : ExpandWithNormal(run, seed, GetAxis(patch->_Form))) {
      // A triangle taken by an earlier plane stays there, but one that belonged to it from the
      // start can still leave for a later plane.
      if (hasMoved[facet] || run.segments.GetElementPatch(facet) == id) continue;
      MoveFacetToPatch(run, facet, id);
      hasMoved[facet] = true;
      ++nbMoved;
    }
    // Refitted only after the loop, so the whole growth is judged by the axis from before it.
    if (nbMoved > nbBefore) SetMeanPlane(run.mesh, *patch);
  }
  VRKHVMOutput::GetOut() << " Nbre de facets deplacees = " << nbMoved << "      NbNullFacets = " << 0 << "\n";
}
