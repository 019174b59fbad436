/*
 * Runs the segmentation on a mesh or on a selection of its triangles and keeps the patches, forms
 * and small-angle triangles in members. Both entry points end in Segment, which sets up a fresh
 * detection operator and fills those members. A whole mesh numbered without gaps goes there
 * directly; otherwise SegmentCopy works on a renumbered copy and translates the triangle numbers
 * back. Tolerances have to be set before a run, and GetResult gives pointers only after one that
 * succeeded.
 */
#include "VRKPolyBuildPartitionOfMesh.h"
#include "mesh/mesh_copy.h"
#include "system/output.h"

namespace {

// One setting of the detection operator, with its setter as a member pointer. Print and Segment
// walk the same table, so the printed values are those that get applied.
struct Switch {
  const char* name;
  int (VRKPolyCanonicDetectOper::*set)(int);
  int value;
};
constexpr Switch kSwitches[] = {{"Bands2Circles", &VRKPolyCanonicDetectOper::SetBands2Circles, 1},
                                {"Bands1Circle ", &VRKPolyCanonicDetectOper::SetBands1Circle, 1},
                                {"BandsUniform ", &VRKPolyCanonicDetectOper::SetBandsUniform, 1},
                                {"BandsRevol   ", &VRKPolyCanonicDetectOper::SetBandsRevol, 0},
                                {"CylConRecon  ", &VRKPolyCanonicDetectOper::SetCylinderConeDetection, 1},
                                {"FilletFusion ", &VRKPolyCanonicDetectOper::SetFilletDetection, 1},
                                {"TorusFusion  ", &VRKPolyCanonicDetectOper::SetTorusDetection, 1},
                                {"PlaneSurfs   ", &VRKPolyCanonicDetectOper::SetPlaneSurfDetection, 1},
                                {"FreeSurfs    ", &VRKPolyCanonicDetectOper::SetFreeSurfDetection, 1}};

}  // namespace

void VRKPolyBuildPartitionOfMesh::SetSegmentationParams(float exact, float sag, float alignExact, float align,
                                                        float snt) {
  m_AreParamsSet = true;
  m_TolExact = exact;
  m_TolSag = sag;
  // Kept apart from m_TolSag, because Segment may replace it by the sag that the operator
  // computed.
  m_Sag = sag;
  m_TolAlignExact = alignExact;
  m_TolerAlign = align;
  m_SNT = snt;
}

void VRKPolyBuildPartitionOfMesh::Print(const char* title) const {
  const std::string rule(std::string_view(title).size(), '#');
  std::ostream& out = VRKHVMOutput::GetOut();
  out << "\n" << rule << "\n" << title << "\n" << rule << "\n\n";
  out << "PARAMETRES DEBUT ====================================\n"
      << "    TolExact      = " << m_TolExact << "\n    TolSag        = " << m_TolSag
      << "\n    TolerAlign    = " << m_TolerAlign << "\n    TolAlignExact = " << m_TolAlignExact
      << "\n    SNT           = " << m_SNT << "\n";
  for (const Switch& s : kSwitches) out << "    " << s.name << " = " << s.value << "\n";
  out << "PARAMETRES FIN  ====================================\n\n";
}

bool VRKPolyBuildPartitionOfMesh::Segment(const VRKIPolyMesh& mesh, bool isSelection) {
  m_Patches.Empty();
  m_Forms = {};
  m_SmallAngleTriangles.RemoveAll();
  VRKPolyCanonicDetectOper segmentation;
  if (m_AreParamsSet) {
    segmentation.SetToleranceExact(m_TolExact);
    segmentation.SetToleranceSag(m_TolSag);
    segmentation.SetToleranceSNT(m_SNT);
  } else {
    segmentation.SetDefaults(m_TolExact, m_TolSag);
  }
  // These two come after the branch, so the members hold even where SetDefaults was called.
  segmentation.SetToleranceAlign(m_TolerAlign);
  segmentation.SetToleranceAlignExact(m_TolAlignExact);
  segmentation.ForceComputeSag(m_ComputesSag);
  for (const Switch& s : kSwitches) (segmentation.*s.set)(s.value);
  if (m_CoarseMeshSet && !isSelection) segmentation.SetProcessingCoarseMesh(m_ProcessingCoarseMesh);
  // Only S_OK counts: another success code leaves no result either, and GetResult then hides
  // whatever the run put in the members.
  m_HasResult = segmentation.Run(mesh, mesh.GetTriangleIterator(), m_Patches, &m_Forms, true) == S_OK;
  if (!m_HasResult) return false;
  segmentation.GetSmallAngleTriangles(m_SmallAngleTriangles);
  if (m_ComputesSag) m_Sag = segmentation.GetToleranceSag();
  return true;
}

int VRKPolyBuildPartitionOfMesh::Run() {
  if (!m_Mesh) return 1;
  Print("#     VRKPolyCanonicDetectOper   #");
  // An equal count and highest number mean that the triangles are numbered 1 to n. With 10
  // triangles and a highest number of 12, two numbers are unused and the mesh has to be copied.
  if (m_Mesh->GetNbTriangles() == m_Mesh->GetMaxTriangleIndex()) return Segment(*m_Mesh, false) ? 0 : 1;
  VRKRawCollint triangles;  // of an edited mesh: the segmentation takes no gaps in the numbering
  for (const int triangle : m_Mesh->GetTriangleIterator()) triangles.Append(triangle);
  return SegmentCopy(triangles, false) ? 0 : 1;
}

int VRKPolyBuildPartitionOfMesh::RunOnSelectedTriangles(const VRKRawCollint& triangles) {
  if (!m_Mesh || triangles.Size() == 0) return 1;
  Print("#     VRKPolyCanonicDetectOper : RunOnSelectedTriangles  #");
  VRKRawCollint selected = triangles;
  // A triangle's place in this list becomes its number in the copy, so each may stand here only
  // once.
  selected.RemoveDuplicates();
  return SegmentCopy(selected, true) ? 0 : 1;
}

// Divides a copy of these triangles and gives the patches their numbers in the caller's mesh.
bool VRKPolyBuildPartitionOfMesh::SegmentCopy(const VRKRawCollint& triangles, bool isSelection) {
  // Segment is not reached when the copy fails, and an older result must not pass for this one.
  m_HasResult = false;
  const VRKPolyPtr<VRKIPolyMesh> copy = VRKPolyMeshCopyOper().Run(*m_Mesh, triangles);
  if (!copy || !Segment(*copy, isSelection)) return false;

  const VRKPolyIntegerSetPartition patches = std::exchange(m_Patches, VRKPolyIntegerSetPartition());
  const VRKPolySegmentLayer forms = std::exchange(m_Forms, VRKPolySegmentLayer());
  for (const int patch : patches.GetSubSets()) {
    const int id = m_Patches.MakeSubSet();
    // Triangle k of the copy is the k-th of the list, counted from 1: for a list of 4, 7, 9,
    // triangle 2 becomes 7.
    for (const int triangle : patches.GetSubSetElements(patch))
      m_Patches.AddElementToSubSet(triangles[triangle], id);
    m_Forms.SetGeometricForm(id, forms.GetGeometricForm(patch));
  }
  for (int& triangle : m_SmallAngleTriangles) triangle = triangles[triangle];
  return true;
}

// The pointers lead to members, so the next run changes what they show; both are null without a
// result.
void VRKPolyBuildPartitionOfMesh::GetResult(const VRKPolyIntegerSetPartition*& patches,
                                            const VRKPolySegmentLayer*& forms) const {
  patches = m_HasResult ? &m_Patches : nullptr;
  forms = m_HasResult ? &m_Forms : nullptr;
}
