#include "VRKPolyCanonicRecognizeOper.h"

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

void TakeSingleForm(const VRKPolyIntegerSetPartition& patches, const VRKPolySegmentLayer& forms,
                    VRKPolyGeometricForm& form) {
  if (const VRKRawCollint ids = patches.GetSubSets(); ids.Size() == 1) form = forms.GetGeometricForm(ids[1]);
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
  const HRESULT status = detection.Run(curve, curve.GetVertexIterator(), arcs, &forms);
  if (status >= 0) TakeSingleForm(arcs, forms, form);
  return status;
}

HRESULT VRKPolyCanonicRecognizeOper::Run(const VRKIPolySurface& surface, VRKPolyGeometricForm& form) const {
  VRKPolyIntegerSetPartition patches;
  VRKPolySegmentLayer forms;
  for (const bool merge : {false, true}) {
    VRKPolyCanonicDetectOper detection = m_Detection;
    const HRESULT status = detection.Run(surface, surface.GetTriangleIterator(), patches, &forms, merge);
    if (status < 0) return status;
    VRKPolyGeometricForm found;
    TakeSingleForm(patches, forms, found);
    if (found.GetType() == VRKPolyGeometricForm::Untyped || (merge && found.GetType() == found.FreeSurface))
      continue;  // bends and rounds come in several pieces, which the merge stages join
    form = found;
    break;
  }
  return S_OK;
}
