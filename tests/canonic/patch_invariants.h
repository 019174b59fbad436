#pragma once

#include <gtest/gtest.h>

#include "segments/patch_topology.h"

// What holds after every step of a segmentation: each triangle lies in one patch, or was taken out as too
// thin; patches that share a side are connected, and none with itself.
inline void ExpectSoundPatches(const SegmentationRun& run) {
  const VRKPolySegmentManager& segments = run.segments;
  std::vector<int> nbOwners(static_cast<std::size_t>(run.mesh.GetNbTriangles()) + 1);
  for (int id = 1; id <= segments.GetNbPatchs(); ++id) {
    if (!segments.IsPatchRegistred(id)) {
      EXPECT_TRUE(!segments.GetPatch(id) || segments.GetPatch(id)->GetNbElements() == 0)
          << "merged patch " << id;
      continue;
    }
    EXPECT_EQ(segments.GetPatchNeighbors(id).Locate(id), 0);
    for (const int facet : segments.GetPatch(id)->GetElements()) {
      ++nbOwners[facet];
      ASSERT_EQ(segments.GetElementPatch(facet), id);
      for (const int neighbour : run.mesh.GetTriangleNeighbors(facet)) {
        const int other = neighbour != 0 ? segments.GetElementPatch(neighbour) : 0;
        if (other != 0) {
          ASSERT_TRUE(segments.PatchsConnected(id, other)) << id << " touches " << other;
        }
      }
    }
  }
  for (const int facet : run.report._SmallAngleTriangles)
    if (nbOwners[facet] == 0) ++nbOwners[facet];
  for (const int facet : run.mesh.GetTriangleIterator())
    ASSERT_EQ(nbOwners[facet], 1) << "triangle " << facet;
}
