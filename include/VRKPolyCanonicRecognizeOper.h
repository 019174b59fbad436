#pragma once

#include <optional>

#include "VRKPolyCanonicDetectOper.h"

// Tells which one form a whole surface or curve has: plane, cylinder, cone, sphere or torus, or circle. It
// divides it into patches and answers when there is a single one, so that a coarse or uneven mesh is
// recognised where the fast recogniser finds the angles of its triangles wrong. Lines of more than two
// vertices are left to that one.
//
//   VRKPolyGeometricForm form;  // stays untyped when there are several patches
//   VRKPolyCanonicRecognizeOper().Run(surface, form);
class VRK_EXPORT VRKPolyCanonicRecognizeOper {
 public:
  VRKPolyCanonicRecognizeOper();

  // As in VRKPolyCanonicDetectOper. An Exact that is set holds: a surface gets no form from which most of the
  // corners that show its shape are farther away.
  int SetToleranceExact(float value) {
    m_Exact = value;
    return m_Detection.SetToleranceExact(value);
  }
  int SetToleranceSag(float value) {
    m_Detection.ForceComputeSag(false);  // an estimate would take its place
    return m_Detection.SetToleranceSag(value);
  }
  int SetToleranceAlign(float value) { return m_Detection.SetToleranceAlign(value); }
  int SetToleranceAlignExact(float value) { return m_Detection.SetToleranceAlignExact(value); }
  int SetUseUVInterpolation(int on) { return m_Detection.SetUseUVInterpolation(on); }

  // The status of the detection. With several patches, or none, that is a success too, and the form stays.
  HRESULT Run(const VRKIPolyCurve& curve, VRKPolyGeometricForm& form) const;  // two vertices are a line
  HRESULT Run(const VRKIPolySurface& surface, VRKPolyGeometricForm& form) const;

 private:
  VRKPolyCanonicDetectOper m_Detection;
  std::optional<double> m_Exact;  // none until it is set
};
