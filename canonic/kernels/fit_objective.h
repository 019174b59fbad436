#pragma once

#include <array>
#include <span>
#include <vector>

#include "math/vector.h"

// Sums of squared algebraic residuals that the fits minimise. The names say which parameters are imposed; for
// tori I is the axis direction, R the major and r the minor radius. The unknowns stand in the order given.
enum VRKPolyLBFGSObjective : int {
  ObjCylinder = 1,                   // r, P, d
  ObjCone = 2,                       // half-angle, apex, d
  ObjSphere = 3,                     // r, centre
  ObjTorus = 4,                      // R, r, centre, d
  ObjCylinderImposedRadius = 5,      // P, d
  ObjCylinderImposedAxis = 6,        // r, P; r alone when a point of the axis is imposed
  ObjCylinderImposedAxisRadius = 7,  // P
  ObjSphereImposedRadius = 8,        // centre
  ObjConeImposedAxis = 9,            // half-angle, apex
  ObjConeImposedAngle = 10,          // apex, d
  ObjConeImposedAxisAngle = 11,      // apex
  ObjTorus_I_R_r = 12,               // centre
  ObjTorus_I_R = 13,                 // r, centre
  ObjTorus_I_r = 14,                 // R, centre
  ObjTorus_I = 15,                   // R, r, centre
  ObjTorus_R_r = 16,                 // centre, d
  ObjTorus_R = 17,                   // r, centre, d
  ObjTorus_r = 18                    // R, centre, d
};

enum class FormFamily { Cylinder, Cone, Sphere, Torus };

// One number of a form. The radius is that of a cylinder or sphere and the major one of a torus; with a slope
// it is the one at the point, and grows by the slope along the axis.
enum class Slot { Radius, MinorRadius, HalfAngle, PointX, PointY, PointZ, AxisX, AxisY, AxisZ, Slope };
inline constexpr int kNbSlots = 10;

// All numbers of a form, known or not.
struct FormValues {
  std::array<double, kNbSlots> values{};

  FormValues() = default;
  FormValues(const VRKMathPoint& point, const VRKMathVector& axis, double radius, double minor = 0) {
    SetPoint(point);
    SetAxis(axis);
    (*this)[Slot::Radius] = radius;
    (*this)[Slot::MinorRadius] = minor;
  }

  double& operator[](Slot slot) { return values[static_cast<std::size_t>(slot)]; }
  double operator[](Slot slot) const { return values[static_cast<std::size_t>(slot)]; }
  VRKMathPoint GetPoint() const { return {values[3], values[4], values[5]}; }
  void SetPoint(const VRKMathPoint& p) { values[3] = p.x, values[4] = p.y, values[5] = p.z; }
  VRKMathVector GetAxis() const { return {values[6], values[7], values[8]}; }
  void SetAxis(const VRKMathVector& d) { values[6] = d.x, values[7] = d.y, values[8] = d.z; }
};

struct ObjectiveKind {
  FormFamily family;
  std::vector<Slot> unknowns;
};

// With no unknowns for a number that names no objective.
ObjectiveKind GetObjectiveKind(int kind, bool hasImposedAxisPoint);

// Residual of a point, u running from the form's point to q: |u|² − (u·d)² − r² for a cylinder, where a slope
// k makes r + k (u·d) of r; |u|² cos²α − (u·d)² for a cone, |u|² − r² for a sphere and
// (|u|² + R² − r²)² − 4R² (|u|² − (u·d)²) for a torus. Fills the derivative by each slot.
double GetResidual(FormFamily family, const FormValues& form, const VRKMathPoint& q,
                   std::array<double, kNbSlots>& derivative);
