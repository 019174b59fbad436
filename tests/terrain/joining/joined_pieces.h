/*
 * Merges pieces for the tests and rounds shapes to the steps of a survey file beforehand.
 */
#pragma once

#include <gtest/gtest.h>

#include <cmath>

#include "VRKPolyWatershedMeshMergerOpe.h"
#include "support/shapes.h"

using Pieces = std::vector<VRKPolyPtr<VRKIPolyMesh>>;

inline VRKPolyPtr<VRKIPolyMesh> Join(const Pieces& pieces) {
  std::vector<const VRKIPolyMesh*> pointers;
  for (const auto& piece : pieces) pointers.push_back(piece.get());
  VRKPolyPtr<VRKIPolyMesh> merged;
  // ASSERT_EQ needs a function returning void, so a failed run is only recorded and merged is
  // still returned.
  EXPECT_EQ(VRKPolyWatershedMeshMergerOpe::CreateInstance(pointers)->Run(merged), S_OK);
  return merged;
}

// As a file on a national grid holds it, in whole millimetres or longer steps.
inline support::Shape Surveyed(const support::Shape& shape, double turn, double stepsPerMetre = 1000) {
  support::Shape written = support::Moved(support::Turned(shape, {0, 0, 1}, turn), {456789, 5412345, 0});
  // At 100 steps, 1.237 becomes 1.24: each coordinate shifts by up to half a step.
  const auto round = [&](double v) { return std::round(stepsPerMetre * v) / stepsPerMetre; };
  for (VRKMathPoint& p : written.points) p = {round(p.x), round(p.y), p.z};
  return written;
}
