#include "segmentation_steps/steps.h"
#include "segmentation_steps/sub_zones.h"
#include "segments/patch_topology.h"

void AnalyseConePatchs(SegmentationRun& run) {
  constexpr double kSmallestShare = 1.0 / 16, kEqualRadii = 0.1;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const auto* cone = run.segments.GetPatchAs<VRKPolyConePatch>(id);
    if (!cone || !cone->GetFirstCircle() || !cone->GetSecondCircle()) continue;
    const double radius = std::max(cone->_FirstRadius, cone->_SecondRadius);
    const double height = cone->GetFirstCircle()->_Centre.DistanceTo(cone->GetSecondCircle()->_Centre);
    const double area = VRKPI * radius * std::hypot(radius, height);  // of the whole cone
    if (EstimateAreaOfPatch(run, *cone) <= kSmallestShare * area ||
        std::abs(cone->_FirstRadius - cone->_SecondRadius) < kEqualRadii)
      GiveUpForm(run, id);
  }
}
