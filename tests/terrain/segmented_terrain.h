#pragma once

#include <gtest/gtest.h>

#include "VRKPolyWatershedSegmentationOperator.h"
#include "support/terrains.h"

// A terrain after the search for its basins.
struct SegmentedTerrain {
  explicit SegmentedTerrain(const support::Shape& shape,
                            const VRKTolerance& tolerance = VRKGetDefaultTolerance())
      : terrain(support::MakeMesh(shape)),
        watershed(VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, tolerance)) {
    EXPECT_EQ(watershed->Run(data), S_OK);
    mesh = watershed->GetMesh();
  }

  VRKPolyPtr<VRKIPolyMesh> terrain, mesh;  // as it was, and cut along the borders of the basins
  std::unique_ptr<VRKPolyWatershedSegmentationOperator> watershed;
  VRKPolyWatershedSegmentationData_t data;
};

// Nine equal basins of 20 × 20. Each has its pit in the middle and spills at a height of 100.
inline support::Shape NineBowls(int cells) {
  return support::Terrain(cells, cells, 60.0 / cells, [](double x, double y) {
    const auto part = [](double c) {
      return std::min({std::abs(c - 10), std::abs(c - 30), std::abs(c - 50)});
    };
    return part(x) * part(x) + part(y) * part(y);
  });
}
