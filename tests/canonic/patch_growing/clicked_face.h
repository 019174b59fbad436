/*
 * Runs one detection from a seed triangle and gathers its status, triangles and form for tests to
 * compare.
 */
#pragma once

#include <gtest/gtest.h>

#include "VRKPolyDetectPatch.h"

// What a click finds.
struct Clicked {
  HRESULT status = E_FAIL;
  VRKRawCollint triangles;  // increasing
  VRKPolyGeometricForm form;
};
inline Clicked Click(VRKPolyDetectPatch& detection, int type, int seed, const VRKIPolySurface& surface) {
  VRKPolyIntegerSetPartition partition;
  VRKPolySegmentLayer layer;
  Clicked result;
  result.status = detection.Run(type, seed, surface, partition, layer);
  const VRKRawCollint patches = partition.GetSubSets();
  EXPECT_EQ(patches.Size(), result.status == S_OK ? 1 : 0);
  // Without exactly one patch, triangles and form keep their defaults, so a failed click shows up
  // in the caller's comparisons.
  if (patches.Size() != 1) return result;
  result.triangles = partition.GetSubSetElements(patches[1]);
  result.triangles.QuickSort();
  result.form = layer.GetGeometricForm(patches[1]);
  return result;
}
