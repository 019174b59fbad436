/*
 * Picks the kind of a curved patch from its form, and lets a band own, fill, swap and orient its
 * two circles. CreateCircles must come first; until then the other circle methods return E_FAIL
 * and change nothing.
 */
#include "segments/form_patches.h"

namespace {

// A form that is no cone, cylinder or torus counts as a sphere, even a plane, so pass curved forms
// only.
VRKPolyGeometric2DPatch::Kind GetKind(const CanonicForm& form) {
  return Is<TruncatedCone>(form)    ? VRKPolyGeometric2DPatch::Cone
         : Is<CylinderValues>(form) ? VRKPolyGeometric2DPatch::Cylinder
         : Is<TorusValues>(form)    ? VRKPolyGeometric2DPatch::Torus
                                    : VRKPolyGeometric2DPatch::Sphere;
}

}  // namespace

VRKPolyBandPatch::VRKPolyBandPatch(const CanonicForm& form) : VRKPolyGeometric2DPatch(GetKind(form)) {
  _Form = form;
}

HRESULT VRKPolyBandPatch::CreateCircles(const VRKPolyCanonicOperData& data) {
  // Replacing circles here would leave pointers from the getters dangling.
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
  // Only ownership changes places: a pointer got earlier still leads to the same circle, now in
  // the other role.
  std::swap(m_FirstCircle, m_SecondCircle);
  return S_OK;
}

HRESULT VRKPolyBandPatch::OrientCircles() {
  if (!m_FirstCircle || !m_SecondCircle) return E_FAIL;
  const VRKMathVector direction = m_FirstCircle->_Centre - m_SecondCircle->_Centre;
  // With centres at z = 5 and z = 2 the direction is +3 along z, so an axis of -z gives -3 and is
  // turned. Equal centres give 0 and turn neither.
  for (VRKPolyCircleChain* circle : {m_FirstCircle.get(), m_SecondCircle.get()})
    if (Dot(direction, circle->_Axis) < 0) circle->_Axis = -circle->_Axis;
  return S_OK;
}

void VRKPolyFilletPatch::SetSections(bool closed, std::vector<SectionOnVertex> sections) {
  // Returning before _Closed is set keeps the flag in step with the sections that stay.
  if (sections.empty()) return;
  _Closed = closed;
  _Sections = std::move(sections);
}
