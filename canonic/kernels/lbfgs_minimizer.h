#pragma once

#include <span>

#include "kernels/fit_objective.h"
#include "kernels/fit_points.h"

// Fits a cylinder, cone, sphere or torus to points: minimises the sum of squared algebraic residuals of one
// of eighteen objectives by limited-memory BFGS (Liu and Nocedal 1989) and finishes with a few
// Levenberg–Marquardt steps (Marquardt 1963) on the same residuals. Accuracy does not depend on the size or
// the place of the points.
//
//   VRKPolyLBFGSMinimizer engine;
//   std::array x{radius, centre.x, centre.y, centre.z};                 // a start that is roughly right
//   int status;
//   engine.Minimize(ObjSphere, points, x, {}, status);
//
// For the usual free fits call FitCylinder, FitCone, FitSphere and FitTorus of kernels/form_fits.h.
class VRKPolyLBFGSMinimizer {
 public:
  struct Limits {
    int nbPairs = 0;  // correction pairs kept, at most the number of unknowns; 0 = that number
    double gradientTolerance = 1e-9, decreaseTolerance = 1e-9, stepTolerance = 1e-9;
    int iterationLimit = 100000;  // 0 = none; limit k makes k + 1 line searches
  };

  // Imposed values are taken as they are; an axis need not be a unit vector.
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
  // returned. Never worse than the start. Status: 1, 2, 4 = value, unknowns or gradient no longer change; 5 =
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
