#pragma once

#include "../math/vector.h"
#include "../system/export.h"

// On which side of a line a point lies, decided exactly for all finite coordinates with magnitudes between
// 1e-140 and 1e140 (or 0). Antisymmetric, and the same for every rotation of the arguments.
struct VRK_EXPORT VRKPolyExactArithmetic {
  // 1: c lies left of a→b, −1: right of it, 0: exactly on the line.
  static int Orient2D(const VRKMathPoint2D& a, const VRKMathPoint2D& b, const VRKMathPoint2D& c) {
    const double left = (a.x - c.x) * (b.y - c.y), right = (a.y - c.y) * (b.x - c.x);
    const double determinant = left - right;
    // Above this share of the terms' magnitude the rounded determinant has the right sign (Shewchuk 1997).
    const double error = 3.3306690738754716e-16 * (std::abs(left) + std::abs(right));
    if (determinant > error) return 1;
    if (determinant < -error) return -1;
    return Orient2DExactly(a, b, c);
  }

 private:
  static int Orient2DExactly(const VRKMathPoint2D& a, const VRKMathPoint2D& b, const VRKMathPoint2D& c);
};
