#pragma once

#include <array>
#include <memory>

#include "../math/plane.h"
#include "../system/raw_coll.h"

// One recognised form with its parameters, in the order in which its setter takes them. Values are kept as
// given: no unit vectors are forced, negative radii and equal cone ends are legal.
//
// A getter of another kind answers false and leaves its outputs untouched, so a caller may ask for each kind
// in turn.
class VRKPolyGeometricForm {
 public:
  enum Type { Untyped, Line, Plane, Circle, Cylinder, Cone, Sphere, Torus, Fillet, FreeSurface, Band };

  int GetType() const { return m_Type; }
  bool IsPlane() const { return m_Type == Plane; }
  bool IsCylinder() const { return m_Type == Cylinder; }
  bool IsCone() const { return m_Type == Cone; }
  bool IsSphere() const { return m_Type == Sphere; }
  bool IsTorus() const { return m_Type == Torus; }
  bool IsFillet() const { return m_Type == Fillet; }
  bool IsCircle() const { return m_Type == Circle; }

  void SetPlane(const VRKMathPoint& origin, const VRKMathVector& normal) {
    Set(Plane, origin, {}, normal, {}, 0, 0);
  }
  void SetCylinder(const VRKMathPoint& point, const VRKMathVector& axis, double radius) {
    Set(Cylinder, point, {}, axis, {}, radius, 0);
  }
  // Centres and radii of two circles on the cone. The tip stands at
  // point1 + radius1 / (radius1 − radius2) · (point2 − point1).
  void SetCone(const VRKMathPoint& point1, const VRKMathPoint& point2, const VRKMathVector& axis,
               double radius1, double radius2) {
    Set(Cone, point1, point2, axis, {}, radius1, radius2);
  }
  void SetSphere(const VRKMathPoint& centre, double radius) { Set(Sphere, centre, {}, {}, {}, radius, 0); }
  void SetTorus(const VRKMathPoint& centre, const VRKMathVector& axis, double minor,
                double major) {  // minor = tube
    Set(Torus, centre, {}, axis, {}, minor, major);
  }
  // Centre and axis are the frame's origin and third direction.
  void SetTorus(const VRKMathAxis& frame, double minor, double major, double /*unused*/, double /*angle*/) {
    SetTorus(frame.origin, frame.third, minor, major);
  }
  // On a fillet the spine stays, as SetFilletSpine keeps the radius: they are called in either order.
  void SetFillet(double radius) {
    if (m_Type != Fillet) Set(Fillet, {}, {}, {}, {}, radius, 0);
    m_Radius1 = radius;
  }
  void SetFilletSpine(const VRKRawColldouble& points, const VRKRawColldouble& axes,
                      bool closed) {  // 3 values per entry
    if (m_Type != Fillet) Set(Fillet, {}, {}, {}, {}, 0, 0);
    m_Spine = std::make_shared<const Spine>(Spine{points, axes, closed});
  }
  void SetFreeSurf() { Set(FreeSurface, {}, {}, {}, {}, 0, 0); }
  void SetBand(const VRKMathPoint& centre2, const VRKMathPoint& centre1, const VRKMathVector& axis2,
               const VRKMathVector& axis1, double radius2, double radius1) {
    Set(Band, centre2, centre1, axis2, axis1, radius2, radius1);
  }
  void SetCircle(const VRKMathPoint& centre, const VRKMathVector& axis, double radius) {
    Set(Circle, centre, {}, axis, {}, radius, 0);
  }
  void SetLine(const VRKMathPoint& point1, const VRKMathPoint& point2) {
    Set(Line, point1, point2, {}, {}, 0, 0);
  }
  void Move(const VRKMathVector& by) {  // any kind, to another place
    m_Point1 += by;
    m_Point2 += by;
    if (!m_Spine) return;
    Spine moved = *m_Spine;
    for (int i = 0; i + 3 <= moved.points.Size(); i += 3) {
      moved.points[i + 1] += by.x;
      moved.points[i + 2] += by.y;
      moved.points[i + 3] += by.z;
    }
    m_Spine = std::make_shared<const Spine>(std::move(moved));
  }
  void SetSeed(int seed) { m_Seed = seed; }  // changes nothing else; the other setters put it back to 0
  int GetSeed() const { return m_Seed; }

  bool GetPlaneParameters(VRKMathPoint& origin, VRKMathVector& normal) const {
    return Is(Plane) && Put(origin, m_Point1) && Put(normal, m_Axis1);
  }
  bool GetCylinderParameters(VRKMathPoint& point, VRKMathVector& axis, double& radius) const {
    return Is(Cylinder) && Put(point, m_Point1) && Put(axis, m_Axis1) && Put(radius, m_Radius1);
  }
  bool GetConeParameters(VRKMathPoint& point1, VRKMathPoint& point2, VRKMathVector& axis, double& radius1,
                         double& radius2) const {
    return Is(Cone) && Put(point1, m_Point1) && Put(point2, m_Point2) && Put(axis, m_Axis1) &&
           Put(radius1, m_Radius1) && Put(radius2, m_Radius2);
  }
  bool GetSphereParameters(VRKMathPoint& centre, double& radius) const {
    return Is(Sphere) && Put(centre, m_Point1) && Put(radius, m_Radius1);
  }
  bool GetTorusParameters(VRKMathPoint& centre, VRKMathVector& axis, double& minor, double& major) const {
    return Is(Torus) && Put(centre, m_Point1) && Put(axis, m_Axis1) && Put(minor, m_Radius1) &&
           Put(major, m_Radius2);
  }
  bool GetFilletParameters(double& radius) const { return Is(Fillet) && Put(radius, m_Radius1); }
  // Empty lists for a fillet without a spine. `closed` tells of a clicked fillet that its spine comes back to
  // its beginning, of one from a division that the fillet makes a full turn round its spine.
  bool GetFilletSpineParameters(VRKRawColldouble& points, VRKRawColldouble& axes, bool& closed) const {
    if (!Is(Fillet)) return false;
    const Spine spine = m_Spine ? *m_Spine : Spine{};
    return Put(points, spine.points) && Put(axes, spine.axes) && Put(closed, spine.closed);
  }
  bool GetBandParameters(VRKMathPoint& centre2, VRKMathPoint& centre1, VRKMathVector& axis2,
                         VRKMathVector& axis1, double& radius2, double& radius1) const {
    return Is(Band) && Put(centre2, m_Point1) && Put(centre1, m_Point2) && Put(axis2, m_Axis1) &&
           Put(axis1, m_Axis2) && Put(radius2, m_Radius1) && Put(radius1, m_Radius2);
  }
  bool GetCircleParameters(VRKMathPoint& centre, VRKMathVector& axis, double& radius) const {
    return Is(Circle) && Put(centre, m_Point1) && Put(axis, m_Axis1) && Put(radius, m_Radius1);
  }
  bool GetLineParameters(VRKMathPoint& point1, VRKMathPoint& point2) const {
    return Is(Line) && Put(point1, m_Point1) && Put(point2, m_Point2);
  }

 private:
  struct Spine {
    VRKRawColldouble points, axes;
    bool closed = false;
  };

  bool Is(Type type) const { return m_Type == type; }
  template <class T>
  static bool Put(T& output, const T& value) {
    output = value;
    return true;
  }
  void Set(Type type, const VRKMathPoint& point1, const VRKMathPoint& point2, const VRKMathVector& axis1,
           const VRKMathVector& axis2, double radius1, double radius2) {
    *this = VRKPolyGeometricForm();
    m_Type = type;
    m_Point1 = point1;
    m_Point2 = point2;
    m_Axis1 = axis1;
    m_Axis2 = axis2;
    m_Radius1 = radius1;
    m_Radius2 = radius2;
  }

  Type m_Type = Untyped;
  int m_Seed = 0;
  VRKMathPoint m_Point1, m_Point2;
  VRKMathVector m_Axis1, m_Axis2;
  double m_Radius1 = 0, m_Radius2 = 0;
  std::shared_ptr<const Spine> m_Spine;  // of a fillet
};
