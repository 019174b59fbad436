/*
 * Gives up the form of cones whose triangles cover too little of the cone, or that GetTrueForm no
 * longer takes for cones at the least taper.
 */
#include "segmentation_steps/steps.h"
#include "segmentation_steps/sub_zones.h"
#include "segments/patch_topology.h"

void AnalyseConePatchs(SegmentationRun& run) {
  constexpr double kSmallestShare = 1.0 / 16;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const auto* cone = run.segments.GetPatchOn<TruncatedCone>(id);
    if (!cone || !cone->GetFirstCircle() || !cone->GetSecondCircle()) continue;
    const double radius = GetLargestRadius(cone->_Form);
    const double height = cone->GetFirstCircle()->_Centre.DistanceTo(cone->GetSecondCircle()->_Centre);
    // Radius 3 and height 4 give a slant of 5 and an area of 15 pi.
    const double area = VRKPI * radius * std::hypot(radius, height);  // of the whole cone
    if (EstimateAreaOfPatch(run, *cone) <= kSmallestShare * area ||
        !Is<TruncatedCone>(GetTrueForm(cone->_Form, {.leastTaper = run.lengths.Get(0.1)})))
      GiveUpForm(run, id);
  }
}
