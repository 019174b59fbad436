/*
 * Moves patches into free surfaces without losing the cylinders and cones they held, which live on
 * as sub-zones.
 */
#include "segmentation_steps/sub_zones.h"

std::vector<VRKPolyFreeSurfPatch::SubZone> GetSubZones(const VRKPolyGeometric2DPatch& patch) {
  if (const auto* surface = As<VRKPolyFreeSurfPatch>(patch)) return surface->_SubZones;
  if (patch.IsCylinder() || patch.IsCone()) return {{patch._Form, patch.GetElements()}};
  return {};
}

void AbsorbIntoFreeSurf(SegmentationRun& run, VRKPolyFreeSurfPatch& surface, int id) {
  // Has to come before the absorption, while the patch still holds its form and triangles.
  for (VRKPolyFreeSurfPatch::SubZone& zone : GetSubZones(*run.segments.GetPatch(id)))
    surface._SubZones.push_back(std::move(zone));
  run.segments.AbsorbPatch(surface.GetId(), id);
}

void GiveUpForm(SegmentationRun& run, int id) {
  AbsorbIntoFreeSurf(run, run.segments.AddFreeSurfPatch(), id);
}
