#include "VRKPolyCanonicRecognizeOper.h"

#include "kernels/form_judge.h"
#include "kernels/form_record.h"
#include "part_surface/exactness.h"
#include "part_surface/plain_mesh.h"
#include "segments/mesh_lengths.h"

VRKPolyCanonicRecognizeOper::VRKPolyCanonicRecognizeOper() {
  m_Detection.SetBands2Circles(1);
  m_Detection.SetBands1Circle(1);
  m_Detection.SetBandsUniform(1);
  m_Detection.SetBandsRevol(1);
  m_Detection.SetCylinderConeDetection(1);
  m_Detection.SetTorusDetection(1);
  m_Detection.SetPlaneSurfDetection(1);
}

namespace {

bool TakeSingleForm(const VRKPolyIntegerSetPartition& patches, const VRKPolySegmentLayer& forms,
                    VRKPolyGeometricForm& form) {
  const VRKRawCollint ids = patches.GetSubSets();
  if (ids.Size() != 1) return false;
  form = forms.GetGeometricForm(ids[1]);
  return true;
}

// The detection asks only whether vertices bend more than their errors do, and takes these as independent.
bool IsStraight(const VRKIPolyCurve& curve, const VRKPolyGeometricForm& form) {
  constexpr double kEnough = 3;  // standard deviations
  CylinderValues circle;
  if (curve.IsClosed() || !form.GetCircleParameters(circle.point, circle.axis, circle.radius)) return false;
  std::vector<VRKMathPoint> vertices;
  for (const int vertex : curve.GetVertexIterator()) vertices.push_back(curve.GetVertexPosition(vertex));
  return IsLineAsNear(circle, vertices, kEnough);
}

// The closing edge of an arc may be a chord, which has no vertex that would not belong to the arc. So the
// longest edge gets one in its middle.
VRKIPolyCurve DivideLongestEdge(const VRKIPolyCurve& curve) {
  const auto getEnd = [&](int vertex) { return curve.GetVertexPosition(curve.GetNextVertex(vertex)); };
  int longest = 1;
  for (const int vertex : curve.GetVertexIterator())
    if (curve.GetVertexPosition(vertex).SquareDistanceTo(getEnd(vertex)) >
        curve.GetVertexPosition(longest).SquareDistanceTo(getEnd(longest)))
      longest = vertex;
  VRKIPolyCurve divided;
  divided.SetClosed(true);
  for (const int vertex : curve.GetVertexIterator()) {
    const int own = divided.AppendVertex(curve.GetVertexPosition(vertex));
    if (curve.HasTangents()) divided.SetTangent(own, curve.GetTangent(vertex));
    if (vertex == longest) divided.AppendVertex(Lerp(curve.GetVertexPosition(vertex), getEnd(vertex), 0.5));
  }
  return divided;
}

std::vector<VRKMathPoint> GetCorners(const VRKIPolyMesh& mesh) {
  std::vector<VRKMathPoint> corners;
  for (const int vertex : mesh.GetVertexIterator())
    if (!mesh.GetFacetNeighborsOfVertex(vertex).empty()) corners.push_back(mesh.GetVertexPosition(vertex));
  return corners;
}

// Where triangles were cut in four, most vertices stand inside a curved form. There only those are asked that
// say something about it.
bool HoldsExact(const CanonicForm& form, const VRKIPolySurface& surface, double exact) {
  if (HoldsTolerance(form, GetCorners(surface), exact)) return true;
  if (Is<PlaneValues>(form)) return false;
  const PlainMesh plain(surface, MeshLengths(surface, {}).slightDeviation);
  return plain.GetMesh() && HoldsTolerance(form, GetCorners(*plain.GetMesh()), exact);
}

}  // namespace

// The detection is copied: a run may change its tolerances.
HRESULT VRKPolyCanonicRecognizeOper::Run(const VRKIPolyCurve& curve, VRKPolyGeometricForm& form) const {
  if (curve.GetNbVertices() == 2) {
    form.SetLine(curve.GetVertexPosition(1), curve.GetVertexPosition(2));
    return S_OK;
  }
  VRKPolyIntegerSetCover arcs;
  VRKPolySegmentLayer forms;
  VRKPolyCanonicDetectOper detection = m_Detection;
  const VRKIPolyCurve whole = curve.IsClosed() ? DivideLongestEdge(curve) : curve;
  const HRESULT status = detection.Run(whole, whole.GetVertexIterator(), arcs, &forms);
  if (status >= 0 && TakeSingleForm(arcs, forms, form) && IsStraight(curve, form)) form = {};
  return status;
}

HRESULT VRKPolyCanonicRecognizeOper::Run(const VRKIPolySurface& surface, VRKPolyGeometricForm& form) const {
  VRKPolyIntegerSetPartition patches;
  VRKPolySegmentLayer forms;
  for (const bool merge : {false, true}) {
    VRKPolyCanonicDetectOper detection = m_Detection;
    const HRESULT status = detection.Run(surface, surface.GetTriangleIterator(), patches, &forms, merge);
    if (status != S_OK) return status;
    VRKPolyGeometricForm found;
    TakeSingleForm(patches, forms, found);
    if (found.GetType() == VRKPolyGeometricForm::Untyped || (merge && found.GetType() == found.FreeSurface))
      continue;  // bends and rounds come in several pieces, which the merge stages join
    if (m_Exact && !HoldsExact(ReadRecord(found), surface, *m_Exact)) continue;
    form = found;
    break;
  }
  return S_OK;
}
