#pragma once

#include <unordered_map>

#include "segments/segmentation_run.h"

// Steps that let free surfaces grow run over all of them until nothing changes any more.

// Changes whenever triangles of the patch or of its neighbours do.
inline std::vector<std::uint32_t> GetStampsAround(const SegmentationRun& run, int id) {
  const VRKPolyIntegerSetPartition& partition = run.segments.GetPartition();
  std::vector<std::uint32_t> stamps{partition.GetStamp(id)};
  for (const int next : run.segments.GetPatchNeighbors(id)) {
    stamps.push_back(static_cast<std::uint32_t>(next));
    stamps.push_back(partition.GetStamp(next));
  }
  return stamps;
}

// Until a pass changes nothing; a pass leaves out the patches that it makes itself, and those round which all
// is as it was when the step last looked at them.
template <class Step>
void RepeatOnFreeSurfaces(SegmentationRun& run, Step&& step) {
  std::unordered_map<int, std::vector<std::uint32_t>> known;  // by patch
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    for (const int id : run.segments.GetPartition().GetSubSets()) {
      auto* patch = run.segments.GetPatchAs<VRKPolyFreeSurfPatch>(id);
      if (!patch || patch->GetNbElements() == 0) continue;
      std::vector<std::uint32_t> stamps = GetStampsAround(run, id);
      if (known[id] == stamps) continue;
      known[id] = std::move(stamps);
      hasChanged = step(*patch) || hasChanged;
    }
  }
}
