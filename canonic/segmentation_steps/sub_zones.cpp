#include "segmentation_steps/sub_zones.h"

std::optional<VRKPolyFreeSurfPatch::SubZone> MakeSubZone(const VRKPolyGeometric2DPatch& patch) {
  if (patch.IsCylinder()) {
    const auto& cylinder = static_cast<const VRKPolyCylinderPatch&>(patch);
    return VRKPolyFreeSurfPatch::SubZone{false,
                                         cylinder._Centre,
                                         cylinder._Centre,
                                         cylinder._Axis,
                                         cylinder._Radius,
                                         cylinder._Radius,
                                         patch.GetElements()};
  }
  if (patch.IsCone()) {
    const auto& cone = static_cast<const VRKPolyConePatch&>(patch);
    return VRKPolyFreeSurfPatch::SubZone{true,
                                         cone._FirstPoint,
                                         cone._SecondPoint,
                                         cone._Axis,
                                         cone._FirstRadius,
                                         cone._SecondRadius,
                                         patch.GetElements()};
  }
  return std::nullopt;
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
