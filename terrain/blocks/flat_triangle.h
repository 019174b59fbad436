#pragma once

#include "math/vector.h"

// A terrain triangle laid flat with a point: seen from above, a wall and an upright line from the side.
class FlatTriangle {
 public:
  FlatTriangle(const std::array<VRKMathPoint, 3>& triangle, const VRKMathPoint& point);

  bool IsLine() const { return m_Area == 0; }  // it has no area from any side, and no weights
  // Barycentric coordinates of the point, by corner.
  const std::array<double, 3>& GetWeights() const { return m_Weights; }
  // The weight of a corner at the foot of the point on the side that starts there; not confined to the side.
  double GetWeightOnSide(int corner) const;
  // From the place on that side where the corner has this weight.
  double GetDistanceFromSide(int corner, double weight) const;
  // The point moved along the line of sight into the triangle's plane; as it was on a line.
  VRKMathPoint GetPoint() const { return m_Point; }

 private:
  std::array<VRKMathVector2D, 3> m_Corners;  // from the first one, to keep their digits
  VRKMathVector2D m_Place;                   // of the point
  double m_Area = 0;                         // doubled, negative for a triangle that runs clockwise
  std::array<double, 3> m_Weights{};
  VRKMathPoint m_Point;
};
