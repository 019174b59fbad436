/*
 * Grows a box from points or other boxes by moving its low and high corners outwards, and answers
 * queries about size, containment and planes from these two corners. Emptiness is not stored: low
 * lies above high at the start, and the queries test for that before they use the corners. The
 * flat variant keeps a spatial box that is infinite in z and hands its work on to it, so both
 * share one set of rules.
 */
#pragma once

#include "plane.h"

// Axis-aligned box. An empty one answers (0, 0, 0) for both corners and 0 for its diagonal, contains nothing
// and stays empty when inflated. Coordinates that are not numbers are passed over.
class VRKMathBox {
 public:
  VRKMathBox() = default;  // empty
  // The corners may come in any order: (5, 0, 0) and (1, 2, 3) give a box from (1, 0, 0) to (5, 2,
  // 3).
  VRKMathBox(const VRKMathPoint& low, const VRKMathPoint& high) {
    AddInside(low);
    AddInside(high);
  }
  void AddInside(const VRKMathPoint& p) {
    Extend(m_Low.x, m_High.x, p.x);
    Extend(m_Low.y, m_High.y, p.y);
    Extend(m_Low.z, m_High.z, p.z);
  }
  void AddInside(const VRKMathBox& box) {
    // The corners of an empty box are infinite; adding them would stretch this box without end.
    if (box.IsEmpty()) return;
    AddInside(box.m_Low);
    AddInside(box.m_High);
  }
  void Inflate(double length) {  // on every side, also where the extent is 0
    if (IsEmpty()) return;
    // A negative length shrinks the box, and too much of it makes the box empty: 0 to 4 with -3
    // becomes 3 to 1.
    m_Low -= VRKMathVector{length, length, length};
    m_High += VRKMathVector{length, length, length};
  }
  // One axis without a valid extent is enough. A point whose y is not a number moves x and z but
  // leaves y as it was, so a new box still counts as empty.
  bool IsEmpty() const { return !(m_Low.x <= m_High.x && m_Low.y <= m_High.y && m_Low.z <= m_High.z); }
  VRKMathPoint GetLowLimit() const { return IsEmpty() ? VRKMathPoint{} : m_Low; }
  VRKMathPoint GetHighLimit() const { return IsEmpty() ? VRKMathPoint{} : m_High; }
  double GetDiagonal() const { return IsEmpty() ? 0.0 : m_Low.DistanceTo(m_High); }
  bool IsContaining(const VRKMathPoint& p, double tolerance = 0) const {  // borders included
    return !IsEmpty() && IsWithin(p.x, m_Low.x, m_High.x, tolerance) &&
           IsWithin(p.y, m_Low.y, m_High.y, tolerance) && IsWithin(p.z, m_Low.z, m_High.z, tolerance);
  }
  bool IsIntersecting(const VRKMathPlane& plane) const {  // touching counts
    if (IsEmpty()) return false;
    const VRKMathVector& n = plane.GetNormal();
    // The corners furthest against and along the normal have the least and the greatest height
    // over the plane, so these two decide for all eight. For a box from 0 to 2 and the plane z = 2
    // facing up, the heights are -2 and 0: touching.
    const VRKMathPoint back{n.x > 0 ? m_Low.x : m_High.x, n.y > 0 ? m_Low.y : m_High.y,
                            n.z > 0 ? m_Low.z : m_High.z};
    const VRKMathPoint front{n.x > 0 ? m_High.x : m_Low.x, n.y > 0 ? m_High.y : m_Low.y,
                             n.z > 0 ? m_High.z : m_Low.z};
    return plane.GetHeight(back) <= 0 && plane.GetHeight(front) >= 0;
  }

 private:
  // Two separate tests, as the first value has to set both limits; an else would leave high at
  // minus infinity. Comparisons with a value that is not a number are false, so it changes
  // nothing.
  static void Extend(double& low, double& high, double value) {
    if (value < low) low = value;
    if (value > high) high = value;
  }
  static bool IsWithin(double value, double low, double high, double tolerance) {
    return value >= low - tolerance && value <= high + tolerance;
  }

  // Low above high on each axis: empty, and any finite value replaces both limits.
  VRKMathPoint m_Low{VRKMathInfinite, VRKMathInfinite, VRKMathInfinite};
  VRKMathPoint m_High{-VRKMathInfinite, -VRKMathInfinite, -VRKMathInfinite};
};

// The same in the plane: a box without end in z, which never decides.
class VRKMathBox2D {
 public:
  VRKMathBox2D() = default;
  VRKMathBox2D(const VRKMathPoint2D& low, const VRKMathPoint2D& high) {
    AddInside(low);
    AddInside(high);
  }
  explicit VRKMathBox2D(const VRKMathBox& box) {  // drops z
    // Needed because an empty box answers the origin for its corners, which would be added here as
    // a real point.
    if (box.IsEmpty()) return;
    AddInside(Drop(box.GetLowLimit()));
    AddInside(Drop(box.GetHighLimit()));
  }
  void AddInside(const VRKMathPoint2D& p) {
    // Both ends of z are added, so one point already makes the box valid in z, and inflating
    // leaves that range infinite.
    m_Box.AddInside({p.x, p.y, -VRKMathInfinite});
    m_Box.AddInside({p.x, p.y, VRKMathInfinite});
  }
  void AddInside(const VRKMathBox2D& box) { m_Box.AddInside(box.m_Box); }
  void Inflate(double length) { m_Box.Inflate(length); }
  bool IsEmpty() const { return m_Box.IsEmpty(); }
  VRKMathPoint2D GetLowLimit() const { return Drop(m_Box.GetLowLimit()); }
  VRKMathPoint2D GetHighLimit() const { return Drop(m_Box.GetHighLimit()); }
  // Measured between the flat corners, since the inner box has an infinite diagonal. An empty box
  // gives 0, as both corners are then the origin.
  double GetDiagonal() const { return (GetHighLimit() - GetLowLimit()).Norm(); }
  bool IsContaining(const VRKMathPoint2D& p, double tolerance = 0) const {
    return m_Box.IsContaining({p.x, p.y, 0}, tolerance);
  }

 private:
  static VRKMathPoint2D Drop(const VRKMathPoint& p) { return {p.x, p.y}; }

  VRKMathBox m_Box;
};
