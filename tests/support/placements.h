#pragma once

#include "support/shapes.h"

namespace support {

// Where a shape may stand: an answer must not depend on it.
struct Placement {
  double scale = 1, angle = 0;
  VRKMathVector shift = {};  // before the scaling

  Shape Place(const Shape& shape) const {
    return Scaled(Moved(Turned(shape, kTurnAxis, angle), shift), scale);
  }
  VRKMathPoint Place(const VRKMathPoint& p) const { return Place(Shape{{p}, {}}).points[0]; }
  VRKMathVector Turn(const VRKMathVector& v) const {
    return Turned({{VRKMathPoint{} + v}, {}}, kTurnAxis, angle).points[0] - VRKMathPoint{};
  }

 private:
  static constexpr VRKMathVector kTurnAxis{0.3, -0.8, 0.5};
};

// As it is, turned, a thousand sizes away, and in units a thousand times as large and as small.
inline std::vector<Placement> GetPlacements(double size) {
  return {{}, {1, 1}, {1, 1, {1000 * size, -500 * size, 700 * size}}, {0.001, 1}, {1000, 1}};
}

}  // namespace support
