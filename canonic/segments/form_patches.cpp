#include "segments/form_patches.h"

#include "kernels/form_distances.h"

HRESULT VRKPolyBandPatch::CreateCircles(const VRKPolyCanonicOperData& data) {
  if (m_FirstCircle || m_SecondCircle) return E_FAIL;
  m_FirstCircle = std::make_unique<VRKPolyCircleChain>(&data);
  m_SecondCircle = std::make_unique<VRKPolyCircleChain>(&data);
  return S_OK;
}

HRESULT VRKPolyBandPatch::SetFirstCircle(const VRKPolyCircleChain& circle) {
  if (!m_FirstCircle) return E_FAIL;
  *m_FirstCircle = circle;
  return S_OK;
}

HRESULT VRKPolyBandPatch::SetSecondCircle(const VRKPolyCircleChain& circle) {
  if (!m_SecondCircle) return E_FAIL;
  *m_SecondCircle = circle;
  return S_OK;
}

HRESULT VRKPolyBandPatch::SwapCircles() {
  if (!m_FirstCircle || !m_SecondCircle) return E_FAIL;
  std::swap(m_FirstCircle, m_SecondCircle);
  return S_OK;
}

HRESULT VRKPolyBandPatch::OrientCircles() {
  if (!m_FirstCircle || !m_SecondCircle) return E_FAIL;
  const VRKMathVector direction = m_FirstCircle->_Centre - m_SecondCircle->_Centre;
  for (VRKPolyCircleChain* circle : {m_FirstCircle.get(), m_SecondCircle.get()})
    if (Dot(direction, circle->_Axis) < 0) circle->_Axis = -circle->_Axis;
  return S_OK;
}

void VRKPolyFilletPatch::SetSections(bool closed, std::vector<SectionOnVertex> sections) {
  if (sections.empty()) return;
  _Closed = closed;
  _Sections = std::move(sections);
}

double VRKPolyConePatch::DistanceToPoint(const VRKMathPoint& p) const {
  if (!HasConeHeight(_FirstPoint, _SecondPoint, _Axis)) return VRKMathInfinite;
  return DistanceToCone(p, _FirstRadius, _SecondRadius, _FirstPoint, _SecondPoint, _Axis);
}

double VRKPolyCylinderPatch::DistanceToPoint(const VRKMathPoint& p) const {
  return DistanceToCylinder(p, _Radius, _Centre, _Axis);
}

double VRKPolyTorusPatch::DistanceToPoint(const VRKMathPoint& p) const {
  return DistanceToTorus(p, _MinorRadius, _MajorRadius, _Centre, _Axis);
}
