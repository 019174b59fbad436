#pragma once

#include <limits>
#include <numbers>

#include "../system/export.h"

inline constexpr double VRKPI = std::numbers::pi;
inline constexpr double VRKRadianToDegree = 180.0 / VRKPI;
inline constexpr double VRKMathInfinite = std::numeric_limits<double>::infinity();

// The small numbers that operators compare with. Only the resolution r can be chosen: the values suit
// millimetres for parts and metres for terrains. With r = 0.001 a terrain triangle of edge 0.02 already
// counts as flat, so small terrains take a smaller one.
class VRKTolerance {
 public:
  constexpr explicit VRKTolerance(double resolution = 0.001) : m_Resolution(resolution) {}  // ≥ 0

  constexpr double GetResolution() const { return m_Resolution; }  // smallest length that counts
  constexpr double GetSquareResolution() const { return m_Resolution * m_Resolution; }
  constexpr double GetLargeValue() const { return 1e6; }  // largest radius
  constexpr double EpsgForRelativeTest() const { return 1e-12; }
  // Doubled area of a triangle over the square of its longest side, up to which it is a line.
  constexpr double GetDegeneracyEpsilon() const { return 1e-9; }
  constexpr double GetParallelEpsilon() const { return 1e-7; }    // sine of two unit vectors
  constexpr double GetAngularThreshold() const { return 1e-10; }  // slopes and cosines
  constexpr double GetSquareNullLength() const {
    return 1e-20;
  }  // squared length of what should be a unit vector

 private:
  double m_Resolution;
};

inline const VRKTolerance& VRKGetDefaultTolerance() {
  static constexpr VRKTolerance tolerance;
  return tolerance;
}
