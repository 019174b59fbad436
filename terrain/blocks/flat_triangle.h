#pragma once

#include "math/vector.h"

// How to look at a terrain triangle: from above, but at a wall, or an upright line, from the side.
class TriangleView {
 public:
  explicit TriangleView(const std::array<VRKMathPoint, 3>& triangle);

  bool IsFromAbove() const { return m_Axis == AlongZ; }
  VRKMathVector2D Project(const VRKMathVector& v) const {
    return m_Axis == AlongZ   ? VRKMathVector2D{v.x, v.y}
           : m_Axis == AlongX ? VRKMathVector2D{v.y, v.z}
                              : VRKMathVector2D{v.z, v.x};
  }
  // Seen this way; negative for a triangle that runs clockwise, 0 for a line.
  double GetDoubledArea() const { return m_Area; }

 private:
  enum Axis { AlongX, AlongY, AlongZ };
  // Points of one wall may lie beside each other by the rounding of their coordinates.
  bool TryAxis(Axis axis, const VRKMathVector& toNext, const VRKMathVector& toLast, double rounding);

  Axis m_Axis = AlongZ;
  double m_Area = 0;
};

// A terrain triangle laid flat with a point.
class FlatTriangle {
 public:
  FlatTriangle(const std::array<VRKMathPoint, 3>& triangle, const VRKMathPoint& point);

  // It has no area from any side, and no weights.
  bool IsLine() const { return m_View.GetDoubledArea() == 0; }
  // Barycentric coordinates of the point, by corner.
  const std::array<double, 3>& GetWeights() const { return m_Weights; }
  // The weight of a corner at the foot of the point on the side that starts there; not confined to the side.
  double GetWeightOnSide(int corner) const;
  // From the place on that side where the corner has this weight.
  double GetDistanceFromSide(int corner, double weight) const;
  // The point moved along the line of sight into the triangle's plane; as it was on a line.
  VRKMathPoint GetPoint() const { return m_Point; }

 private:
  const TriangleView m_View;
  std::array<VRKMathVector2D, 3> m_Corners;  // from the first one, to keep their digits
  VRKMathVector2D m_Place;                   // of the point
  std::array<double, 3> m_Weights{};
  VRKMathPoint m_Point;
};
