/*
 * Seeds a segmentation on four shapes, three of them with noise and one made of two joined bodies,
 * and runs its merge stages singly, so that a stage that spoils the patches shows itself and not
 * just the end result. Every stage works on what the one before left in the same run, so seeding,
 * PrepareMergeStages and the stages from 1 to kNbMergeStages keep that order.
 */
#include "segmentation/merge_stages.h"

#include <gtest/gtest.h>

#include "canonic/patch_invariants.h"
#include "segmentation/seeding.h"
#include "support/shapes.h"

namespace {

SegmentationOptions GetAllFamilies() {
  SegmentationOptions options;
  VRKPolyCanonicDetectFlags& flags = options._DetectFlags;
  flags._Bands1Circle = flags._Bands2Circles = flags._BandsUniform = flags._BandsRevol = 1;
  flags._CylinderConeDetection = flags._TorusDetection = flags._FilletDetection = 1;
  flags._PlaneSurfDetection = flags._FreeSurfDetection = 1;
  return options;
}

TEST(MergeStages, LeaveSoundPatchesAfterEachStage) {
  const support::Shape shapes[] = {
      support::WithNoise(support::Icosphere(10, 3), 0.05, 1),
      support::WithNoise(support::Torus(30, 8, 30, 12), 0.3, 2),
      support::WithNoise(support::Box(10, 20, 30, 4), 0.01, 3),
      support::Joined(support::Cone(10, 4, 20, 20, 3), support::Tube(4, 9, 20, 2))};
  for (const support::Shape& shape : shapes) {
    const auto mesh = support::MakeMesh(shape);
    SegmentationOptions options = GetAllFamilies();
    SegmentationReport report;
    VRKPolyIntegerSetPartition partition;
    VRKPolySegmentLayer layer;
    // The run is given its mesh, options, report, partition and layer from outside, so they are
    // declared before it and outlive it.
    SegmentationRun run(*mesh, options, report, partition, &layer);
    run._MergeSteps = true;
    SeedSegmentation(run, mesh->GetTriangleIterator());
    PrepareMergeStages(run);
    for (int stage = 1; stage <= kNbMergeStages; ++stage) {
      SCOPED_TRACE(stage);
      RunMergeStage(run, stage);
      ExpectSoundPatches(run);
    }
  }
}

}  // namespace
