#pragma once

#include "patches/partition.h"

// Keeps up with a patch that mostly grows, for what is summed or sorted over its triangles: each is looked at
// once, and all only when some have gone.
class PatchFollower {
 public:
  // Those that have come since the last question. When some have gone, `forget` is called, and all come anew.
  template <class Forget>
  VRKRawCollint GetNew(const VRKPolyIntegerSetPartition& partition, int patch, Forget&& forget) {
    const std::uint32_t stamp = partition.GetStamp(patch);
    if (stamp == m_Stamp) return {};
    const int count = partition.GetNbElements(patch), nbNew = count - m_Count;
    const bool hasOnlyGrown = nbNew > 0 && stamp - m_Stamp == static_cast<std::uint32_t>(nbNew);
    if (!hasOnlyGrown) forget();
    m_Stamp = stamp;
    m_Count = count;
    return partition.GetLastElements(patch, hasOnlyGrown ? nbNew : count);
  }

 private:
  std::uint32_t m_Stamp = 0;  // of the patch at the last question
  int m_Count = 0;            // of its triangles then
};
