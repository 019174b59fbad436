#pragma once

#include "canonic/patch_invariants.h"
#include "segmentation/merge_stages.h"
#include "support/shapes.h"

// A run on a shape whose patches the test lays out itself.
struct StepRun {
  explicit StepRun(const support::Shape& shape)
      : mesh(support::MakeMesh(shape)), run(*mesh, options, report, partition, &layer) {
    PrepareMergeStages(run);
  }

  // The triangles for which something holds at their centre; those in other patches move.
  template <class Patch, class Holds>
  Patch& AddPatch(Holds&& holds) {
    Patch* patch = nullptr;
    if constexpr (std::is_same_v<Patch, VRKPolyPlanePatch>) patch = &run.segments.AddPlanePatch();
    if constexpr (std::is_same_v<Patch, VRKPolyPlanarPatch>) patch = &run.segments.AddPlanarPatch();
    if constexpr (std::is_same_v<Patch, VRKPolyCylinderPatch>) patch = &run.segments.AddCylinderPatch();
    if constexpr (std::is_same_v<Patch, VRKPolyConePatch>) patch = &run.segments.AddConePatch();
    if constexpr (std::is_same_v<Patch, VRKPolyTorusPatch>) patch = &run.segments.AddTorusPatch();
    if constexpr (std::is_same_v<Patch, VRKPolyFreeSurfPatch>) patch = &run.segments.AddFreeSurfPatch();
    for (const int facet : mesh->GetTriangleIterator())
      if (holds(run._FacetCenters[facet])) MoveFacetToPatch(run, facet, patch->GetId());
    return *patch;
  }
  int GetNbPatches() const { return partition.GetSubSets().Size(); }

  VRKPolyPtr<VRKIPolyMesh> mesh;
  SegmentationOptions options;
  SegmentationReport report;
  VRKPolyIntegerSetPartition partition;
  VRKPolySegmentLayer layer;
  SegmentationRun run;
};
