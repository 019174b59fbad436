#pragma once

#include <algorithm>
#include <cmath>

// Limits of length are written in millimetres, as they suit things of usual size, and grow and shrink with
// the size of the thing: so the same shape is found in every size and unit.
inline constexpr double kUsualFace = 30;   // a face, a fillet or a curve
inline constexpr double kUsualBody = 180;  // a body that is divided into its faces or clicked on

// Bodies beyond the usual size have details as small as others: when they are divided, few limits grow with
// them (segments/mesh_lengths.h).

// The size of a body or curve is the diagonal of its box. A face may be long and narrow, and its details are
// then as small as its width, however long it runs.
//
// Two limits of a face go by its diagonal all the same: those of radii, as a narrow strip may be part of a
// wide form, and how far the corners of a plane may be off, as flat faces bend with their length.
inline double GetFaceSize(double diagonal, double area) {
  return std::min(diagonal, 2 * std::sqrt(area));
}

inline double ScaleLimit(double size, double limit) {
  return limit * size / kUsualFace;
}

// Callers give the radius of a drawing as a limit, and that of a mesh or a scan lies to either side of it.
// The next size of pipes begins not far beyond. So it is with the chord height to which their modeller was
// set, and with how deep edges lie inside a form.
inline constexpr double kNominalError = 0.02;  // of the limit
inline constexpr double AllowNominal(double limit) {
  return (1 + kNominalError) * limit;
}
