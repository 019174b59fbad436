#pragma once

#include <optional>

#include "fillet_sections/fit_errors.h"

// Fits a plane, a sphere or a cylinder to all points, without any start. The points are borrowed.
class VRKPolyP2D_CanonicPointSet {
 public:
  struct Form {
    VRKMathPoint point;  // of the plane, the sphere's centre, or the cylinder's axis beside the lowest point
    VRKMathVector axis;  // the plane's normal or the cylinder's axis
    double radius = 0;
    double height = 0;  // of the points along the cylinder
    FitErrors errors;   // distances of the points
  };

  explicit VRKPolyP2D_CanonicPointSet(std::span<const VRKMathPoint> points) : m_Points(points) {}
  // Points whose mean distance from a plane is at most this have no cylinder.
  void SetFitTolerance(double tolerance) { m_Tolerance = tolerance; }

  // None for fewer than four points, or when these do not fix the form.
  std::optional<Form> FitPlane() const;
  std::optional<Form> FitSphere() const;
  std::optional<Form> FitCylinder() const;

 private:
  std::optional<Form> FitCylinderOnAxis(const VRKMathVector& axis) const;
  Form MeasureCylinder(const VRKMathPoint& point, const VRKMathVector& axis, double radius) const;

  std::span<const VRKMathPoint> m_Points;
  double m_Tolerance = 0.001;
};
