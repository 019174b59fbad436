/*
 * Answers distance, signed height and normal queries for one form at many points. The constructor
 * copies the parameters into one set of members, and the queries then only read them. What a
 * member means depends on m_Type: for a torus m_Radius1 is the tube and m_Radius2 the ring, for a
 * cone they are the radii at m_Point1 and m_Point2.
 */
#include "kernels/form_ruler.h"

#include "kernels/form_distances.h"

using Form = VRKPolyGeometricForm;

// The getters run whatever the type is, so those of other kinds must leave their arguments alone.
FormRuler::FormRuler(const Form& form) : m_Type(form.GetType()) {
  form.GetCylinderParameters(m_Point1, m_Axis, m_Radius1);
  form.GetConeParameters(m_Point1, m_Point2, m_Axis, m_Radius1, m_Radius2);
  form.GetSphereParameters(m_Point1, m_Radius1);
  form.GetTorusParameters(m_Point1, m_Axis, m_Radius1, m_Radius2);
}

double FormRuler::GetDistance(const VRKMathPoint& q) const {
  switch (m_Type) {
    case Form::Cylinder:
      return DistanceToCylinder(q, m_Radius1, m_Point1, m_Axis);
    case Form::Cone:
      return DistanceToCone(q, m_Radius1, m_Radius2, m_Point1, m_Point2, m_Axis);
    case Form::Sphere:
      return DistanceToSphere(q, m_Radius1, m_Point1);
    case Form::Torus:
      return DistanceToTorus(q, m_Radius1, m_Radius2, m_Point1, m_Axis);
    default:
      return VRKMathInfinite;
  }
}

double FormRuler::GetHeight(const VRKMathPoint& q) const {
  const VRKMathVector u = q - m_Point1;
  // Comes first because a sphere has no axis to split u along.
  if (m_Type == Form::Sphere) return u.Norm() - m_Radius1;
  const double height = Dot(u, m_Axis), fromAxis = (u - height * m_Axis).Norm();
  if (m_Type == Form::Cone) {
    // Gain of radius per unit of height. Radii 1 and 4 over a height of 4 give 0.75; a point at
    // height 0 and 2.25 from the axis is then 1.25 / 1.25 = 1 outside.
    const double slope = (m_Radius2 - m_Radius1) / Dot(m_Point2 - m_Point1, m_Axis);
    return (fromAxis - m_Radius1 - slope * height) / std::hypot(1, slope);
  }
  if (m_Type == Form::Torus) {
    // A half-plane's point sees two tube circles, the second across the axis. With ring 1 and tube
    // 2, a point 0.5 from the axis at height 0 gets −1.5 and −0.5, and −0.5 wins.
    const double near = std::hypot(fromAxis - m_Radius2, height) - m_Radius1,
                 far = std::hypot(fromAxis + m_Radius2, height) - m_Radius1;
    return std::abs(near) <= std::abs(far) ? near : far;
  }
  return fromAxis - m_Radius1;
}

double FormRuler::GetDistanceFromAxis(const VRKMathPoint& q) const {
  return m_Type == Form::Sphere ? q.DistanceTo(m_Point1) : Cross(q - m_Point1, m_Axis).Norm();
}

VRKMathVector FormRuler::GetNormal(const VRKMathPoint& q) const {
  const VRKMathVector u = q - m_Point1;
  if (m_Type == Form::Sphere) return u.Normalized();
  const double height = Dot(u, m_Axis);
  const VRKMathVector outwards = (u - height * m_Axis).Normalized();
  if (m_Type == Form::Cone) {
    const double slope = (m_Radius2 - m_Radius1) / Dot(m_Point2 - m_Point1, m_Axis);
    // The normal of a widening cone leans back against the axis: slope 0.75 gives 0.8 outwards and
    // −0.6 along it.
    return (outwards - slope * m_Axis).Normalized();
  }
  if (m_Type == Form::Torus) {
    // Where the tube is wider than the ring, its far side reaches across the axis.
    const VRKMathVector near = u - m_Radius2 * outwards, far = u + m_Radius2 * outwards;
    return std::abs(near.Norm() - m_Radius1) <= std::abs(far.Norm() - m_Radius1) ? near.Normalized()
                                                                                 : far.Normalized();
  }
  return outwards;
}
