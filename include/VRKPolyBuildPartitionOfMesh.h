#pragma once

#include "VRKPolyCanonicDetectOper.h"

// Divides a whole mesh, or some of its triangles as if they stood alone, into patches with their forms, with
// every form family switched on but the bands of revolution.
//
//   VRKPolyBuildPartitionOfMesh builder(part.get());
//   if (builder.Run() != 0) …
//   const VRKPolyIntegerSetPartition* patches;
//   const VRKPolySegmentLayer* forms;
//   builder.GetResult(patches, forms);
//   for (int patch : patches->GetSubSets())
//     if (forms->GetGeometricForm(patch).GetCylinderParameters(point, axis, radius))
//       use(patches->GetSubSetElements(patch));  // its triangles
//
// Those of a hole face the axis and go all round it; those of a hollow round face it too. The point lies
// anywhere on the axis.
//
// Prints its parameters before each run. Tolerances are those of VRKPolyCanonicDetectOper.
class VRK_EXPORT VRKPolyBuildPartitionOfMesh {
 public:
  // The mesh is borrowed; without one every run gives 1. The configuration is not read.
  explicit VRKPolyBuildPartitionOfMesh(const VRKIPolyMesh* mesh, VRKSoftwareConfiguration* = nullptr)
      : m_Mesh(mesh) {}

  void SetSegmentationParams(float exact, float sag, float alignExact, float align, float snt);
  void ForceComputeSag(bool on) { m_ComputesSag = on; }  // estimate Sag from the mesh; on by default
  void SetProcessingCoarseMesh(bool on) {                // false leaves out the merge stages of Run
    m_CoarseMeshSet = true;
    m_ProcessingCoarseMesh = on;
  }

  // 0, or 1 when there is nothing to divide or the segmentation fails. Each run replaces the former result.
  int Run();
  int RunOnSelectedTriangles(const VRKRawCollint& triangles);  // 1 also for an unknown triangle

  // Triangles have their numbers of the whole mesh. Both stay with the builder and change with its next run;
  // null without a result.
  void GetResult(const VRKPolyIntegerSetPartition*& patches, const VRKPolySegmentLayer*& forms) const;
  void GetSmallAngleTriangles(VRKRawCollint& triangles) const { triangles = m_SmallAngleTriangles; }
  double GetTolSag() const { return m_Sag; }  // the estimated one after a run that made it

 private:
  void Print(const char* title) const;
  bool Segment(const VRKIPolyMesh& mesh, bool isSelection);
  bool SegmentCopy(const VRKRawCollint& triangles, bool isSelection);

  const VRKIPolyMesh* m_Mesh;
  float m_TolExact = 0.01f, m_TolSag = 0.3f, m_TolAlignExact = 0.01f, m_TolerAlign = 5, m_SNT = 0.1f;
  double m_Sag = m_TolSag;
  bool m_AreParamsSet = false, m_ComputesSag = true, m_CoarseMeshSet = false, m_ProcessingCoarseMesh = false;

  bool m_HasResult = false;
  VRKPolyIntegerSetPartition m_Patches;
  VRKPolySegmentLayer m_Forms;
  VRKRawCollint m_SmallAngleTriangles;
};
