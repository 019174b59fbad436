#pragma once

#include "kernels/form_fits.h"
#include "math/tolerance.h"

// Least-squares fits of a form of which some values are known. These are kept exactly; the start gives the
// others, and all of them where none is imposed. Radii come out positive, axes as unit vectors. None when the
// engine fails or the result is not finite.

// Axes are unit vectors.
struct ImposedCylinder {
  std::optional<VRKMathVector> axis = {};
  std::optional<double> radius = {};
  std::optional<VRKMathPoint> axisPoint =
      {};  // frees the radius; without an axis, that of the free fit serves
};
struct ImposedTorus {
  std::optional<VRKMathVector> axis = {};
  std::optional<double> minor = {}, major = {};
};

std::optional<CylinderValues> FitCylinder(const FitPoints& points, const ImposedCylinder& imposed,
                                          const CylinderValues& start);
std::optional<SphereValues> FitSphereOfRadius(const FitPoints& points, double radius,
                                              const VRKMathPoint& startCentre);
std::optional<ConeValues> FitConeAlong(const FitPoints& points, const VRKMathVector& axis,
                                       const VRKMathPoint& startApex, double startHalfAngle);
std::optional<TorusValues> FitTorus(const FitPoints& points, const ImposedTorus& imposed,
                                    const TorusValues& start);

// What callers impose, of which nothing counts that is no number or too small to mean anything. A direction
// comes back as a unit vector, and one given as such counts however coarse the resolution is.
std::optional<VRKMathVector> GetImposedDirection(const VRKMathVector& direction,
                                                 const VRKTolerance& tolerance);
std::optional<double> GetImposedRadius(double radius, const VRKTolerance& tolerance);
