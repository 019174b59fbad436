#pragma once

#include "patches/geometric_form.h"

// Measures single points against a cylinder, cone, sphere or torus whose parameters are read once.
class FormRuler {
 public:
  explicit FormRuler(const VRKPolyGeometricForm& form);

  int GetType() const { return m_Type; }
  const VRKMathVector& GetAxis() const { return m_Axis; }  // zero for a sphere
  // Infinite for other forms.
  double GetDistance(const VRKMathPoint& q) const;
  double GetHeight(const VRKMathPoint& q) const;            // the distance, negative inside
  double GetDistanceFromAxis(const VRKMathPoint& q) const;  // of a sphere: from its centre
  VRKMathVector GetNormal(const VRKMathPoint& q) const;     // of the surface beside the point, outwards

 private:
  int m_Type;
  VRKMathPoint m_Point1, m_Point2;
  VRKMathVector m_Axis;
  double m_Radius1 = 0, m_Radius2 = 0;
};
