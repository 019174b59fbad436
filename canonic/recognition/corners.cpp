/*
 * Thins a line of points to its corners by passes over the kept places, repeated until a pass
 * drops none or at most two remain.
 */
#include "recognition/corners.h"

#include <numeric>

#include "kernels/folded_angle.h"

std::vector<std::size_t> FindCorners(std::span<const VRKMathPoint> points, double aligned) {
  std::vector<std::size_t> kept(points.size());
  std::iota(kept.begin(), kept.end(), std::size_t{0});
  for (std::size_t size = 0; kept.size() != size && kept.size() > 2;) {
    size = kept.size();
    std::vector<std::size_t> corners{kept[0]};
    VRKMathVector direction = points[kept[1]] - points[kept[0]];
    VRKMathPoint last = points[kept[1]];
    for (std::size_t k = 2; k < kept.size(); ++k) {
      const VRKMathVector step = points[kept[k]] - last;
      // For a dropped point last and direction stay put, so small turns add up until they reach
      // the limit.
      if (FoldedAngle(direction, step) < aligned) continue;
      corners.push_back(kept[k - 1]);
      direction = step;
      last = points[kept[k]];
    }
    corners.push_back(kept.back());
    kept = std::move(corners);
  }
  return kept;
}
