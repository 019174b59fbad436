#include "kernels/form_measure.h"

#include "VRKPolySegm_Utilities.h"
#include "kernels/form_distances.h"

VRKPolyGeometricForm MakeForm(const CylinderValues& cylinder) {
  VRKPolyGeometricForm form;
  form.SetCylinder(cylinder.point, cylinder.axis, cylinder.radius);
  return form;
}
VRKPolyGeometricForm MakeForm(const TruncatedCone& cone) {
  VRKPolyGeometricForm form;
  form.SetCone(cone.centre1, cone.centre2, cone.axis, cone.radius1, cone.radius2);
  return form;
}
VRKPolyGeometricForm MakeForm(const SphereValues& sphere) {
  VRKPolyGeometricForm form;
  form.SetSphere(sphere.centre, sphere.radius);
  return form;
}
VRKPolyGeometricForm MakeForm(const TorusValues& torus) {
  VRKPolyGeometricForm form;
  form.SetTorus(torus.centre, torus.axis, torus.minor, torus.major);
  return form;
}

FormMeasure MeasureForm(const VRKPolyGeometricForm& form, std::span<const VRKMathPoint> points,
                        double tolerance) {
  if (points.empty()) return {};
  using Utilities = VRKPolySegm_Utilities;
  VRKMathPoint point, point2;
  VRKMathVector axis;
  double radius = 0, radius2 = 0, mean = 0;
  FormMeasure measure;
  auto& [largest, within] = measure;
  const auto hasAxis = [&] { return axis.Normalized() != VRKMathVector{}; };
  if (form.GetPlaneParameters(point, axis) && hasAxis())
    Utilities::DistancePtsToPlane_P(points, point, axis, tolerance, within, largest, mean);
  if (form.GetCylinderParameters(point, axis, radius) && hasAxis())
    Utilities::DistancePtsToCylinder_P(points, radius, point, axis, tolerance, within, largest, mean);
  if (form.GetConeParameters(point, point2, axis, radius, radius2) && HasConeHeight(point, point2, axis))
    Utilities::DistancePtsToCone_P(points, radius, radius2, point, point2, axis, tolerance, within, largest,
                                   mean);
  if (form.GetSphereParameters(point, radius))
    Utilities::DistancePtsToSphere_P(points, radius, point, tolerance, within, largest, mean);
  if (form.GetTorusParameters(point, axis, radius, radius2) && hasAxis())
    Utilities::DistancePtsToTorus_P(points, radius, radius2, point, axis, tolerance, within, largest, mean);
  return measure;
}

void BestFit::Offer(const VRKPolyGeometricForm& form) {
  const FormMeasure measure = MeasureForm(form, m_Points, m_Tolerance);
  const bool isBetter = measure.within > m_Measure.within ||
                        (measure.within == m_Measure.within && measure.largest < m_Measure.largest);
  if (!std::isfinite(measure.largest) || !isBetter) return;
  m_Form = form;
  m_Measure = measure;
}
