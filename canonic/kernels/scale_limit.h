#pragma once

// Limits of length are written in millimetres, as they suit things of usual size, and grow and shrink with
// the diagonal of the box: so the same shape is found in every size and unit.
inline constexpr double kUsualFace = 30;   // a face, a fillet or a curve
inline constexpr double kUsualBody = 180;  // a body that is divided into its faces or clicked on

inline double ScaleLimit(double diagonal, double limit) {
  return limit * diagonal / kUsualFace;
}
