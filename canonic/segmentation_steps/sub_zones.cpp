#include "segmentation_steps/sub_zones.h"

std::optional<VRKPolyFreeSurfPatch::SubZone> MakeSubZone(const VRKPolyGeometric2DPatch& patch) {
  if (!patch.IsCylinder() && !patch.IsCone()) return std::nullopt;
  return VRKPolyFreeSurfPatch::SubZone{patch._Form, patch.GetElements()};
}

void AbsorbIntoFreeSurf(SegmentationRun& run, VRKPolyFreeSurfPatch& surface, int id) {
  const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
  if (const auto zone = MakeSubZone(patch)) surface._SubZones.push_back(*zone);
  if (patch.IsFreeSurf())
    for (const VRKPolyFreeSurfPatch::SubZone& zone :
         static_cast<const VRKPolyFreeSurfPatch&>(patch)._SubZones)
      surface._SubZones.push_back(zone);
  run.segments.AbsorbPatch(surface.GetId(), id);
}

void GiveUpForm(SegmentationRun& run, int id) {
  AbsorbIntoFreeSurf(run, run.segments.AddFreeSurfPatch(), id);
}
