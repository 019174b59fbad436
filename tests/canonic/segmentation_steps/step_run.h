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

  // A patch of the triangles for which something holds at their centre; those in other patches move.
  template <class Holds>
  VRKPolyGeometric2DPatch& AddPatch(const CanonicForm& form, Holds&& holds) {
    VRKPolyGeometric2DPatch& patch = run.segments.AddPatchOfForm(form);
    for (const int facet : mesh->GetTriangleIterator())
      if (holds(run._FacetCenters[facet])) MoveFacetToPatch(run, facet, patch.GetId());
    return patch;
  }
  int GetNbPatches() const { return partition.GetSubSets().Size(); }

  VRKPolyPtr<VRKIPolyMesh> mesh;
  SegmentationOptions options;
  SegmentationReport report;
  VRKPolyIntegerSetPartition partition;
  VRKPolySegmentLayer layer;
  SegmentationRun run;
};

// For a patch of all triangles.
inline bool IsAnywhere(const VRKMathPoint&) {
  return true;
}
