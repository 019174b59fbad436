#pragma once

#include <optional>
#include <span>

#include "kernels/fit_limits.h"
#include "kernels/fit_objective.h"
#include "kernels/fit_points.h"

// Fits a cylinder, cone, sphere or torus to points: minimises the sum of squared algebraic residuals of one
// of eighteen objectives. Accuracy does not depend on the size or the place of the points, the cost on their
// number only in the first fit of a point set.
//
//   VRKPolyLBFGSMinimizer engine;
//   std::array x{radius, centre.x, centre.y, centre.z};                 // a start that is roughly right
//   int status;
//   engine.Minimize(ObjSphere, points, x, {}, status);
//
// For the usual free fits call FitCylinder, FitCone, FitSphere and FitTorus of kernels/form_fits.h.
class VRKPolyLBFGSMinimizer {
 public:
  using Limits = FitLimits;

  // Imposed values are taken as they are: nothing normalises an axis, save that cones use its direction
  // alone.
  void SetImposedAxis(const VRKMathVector& axis) { m_Imposed.SetAxis(axis); }
  // From then on ObjCylinderImposedAxis fits the radius alone.
  void SetImposedAxisPoint(const VRKMathPoint& point) {
    m_Imposed.SetPoint(point);
    m_HasImposedAxisPoint = true;
  }
  void SetImposedRadius(double radius) { m_Imposed[Slot::Radius] = radius; }  // of a torus the major one
  void SetImposedMinorRadius(double radius) { m_Imposed[Slot::MinorRadius] = radius; }
  void SetImposedHalfAngle(double radians) { m_Imposed[Slot::HalfAngle] = radians; }

  // x holds the start and then the result, its unknowns in the order of the objective; the value there is
  // returned. Never worse than the start; cones are compared, and fitted, by the residuals divided by cos²α,
  // which do not fade as the cone opens. Status: 1, 2, 4 = value, unknowns or gradient no longer change; 5 =
  // iteration limit passed; −1 = invalid input or a number that is not finite on the way, x is then the last
  // sound one.
  double Minimize(int kind, std::span<const VRKMathPoint> points, std::span<double> x, const Limits& limits,
                  int& status) const {
    return Minimize(kind, FitPoints(points), x, limits, status);
  }
  double Minimize(int kind, const FitPoints& points, std::span<double> x, const Limits& limits,
                  int& status) const;

  // The objective itself, in the caller's coordinates. An unknown kind prints a message and touches nothing.
  void EvalObjective(int kind, std::span<const VRKMathPoint> points, std::span<const double> x, double& value,
                     std::span<double> gradient) const;

 private:
  FormValues m_Imposed;
  bool m_HasImposedAxisPoint = false;
};

// Fits what an objective leaves free of a form; the rest of it is imposed. None when the engine fails or ends
// without an axis or with a number that is not finite.
std::optional<FormValues> FitFreeValues(int kind, const FitPoints& points, const FormValues& start,
                                        int iterationLimit, bool hasImposedAxisPoint = false);
