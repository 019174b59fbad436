/*
 * Measures a polyline by its segments and cuts it into finer pieces, with the total length setting
 * the step.
 */
#include "math/polyline.h"

#include <algorithm>
#include <cmath>

double GetPolylineLength(std::span<const VRKMathPoint> line) {
  double length = 0;
  for (std::size_t i = 1; i < line.size(); ++i) length += line[i - 1].DistanceTo(line[i]);
  return length;
}

std::vector<VRKMathPoint> ResamplePolyline(std::span<const VRKMathPoint> line, int nbWanted) {
  const double step = GetPolylineLength(line) / (nbWanted - 1);
  std::vector<VRKMathPoint> resampled{line.front()};
  for (std::size_t i = 1; i < line.size(); ++i) {
    // Segments of 3 and 1 with 5 points wanted: step 1, so 3 and 1 pieces. At least one piece
    // keeps the end of a short segment.
    const int nbPieces = std::max(1, static_cast<int>(std::lround(line[i - 1].DistanceTo(line[i]) / step)));
    for (int j = 1; j <= nbPieces; ++j)
      resampled.push_back(Lerp(line[i - 1], line[i], static_cast<double>(j) / nbPieces));
  }
  return resampled;
}
