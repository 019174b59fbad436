/*
 * Derives a direction and a mean spacing for each point from its row in the neighbour graph. Both
 * passes run in parallel without locks, since a task writes only to the entries of its own points.
 */
#include "cloud_primitives/point_neighborhoods.h"

#include <algorithm>
#include <cmath>

#include "math/inertial_frame.h"
#include "system/parallel.h"

std::vector<VRKMathVector> ComputePrincipalNormals(std::span<const VRKMathPoint> points,
                                                   const VRKPolyNeighborsGraph& graph) {
  constexpr int kBlock = 1000;  // points that share a list
  const int count = static_cast<int>(points.size());
  std::vector<VRKMathVector> normals(points.size());
  // The extra block takes the remainder: 2500 points give blocks 0 to 2, the last cut at 2500. For
  // exactly 2000 points the third block is empty.
  VRKParallelFor(0, count / kBlock + 1, [&](int block) {
    std::vector<VRKMathPoint> around;
    for (int point = block * kBlock; point < std::min(count, (block + 1) * kBlock); ++point) {
      around.clear();
      for (const int neighbor : graph.GetNeighbors(point)) around.push_back(points[neighbor]);
      const auto frame = InertialFrame_P(around);
      // Variances fall from first to last, so a largest one of 0 means that no direction stands
      // out.
      if (frame && frame->variances[0] > 0) normals[point] = frame->axes[2];
    }
  });
  return normals;
}

std::vector<double> ComputeMeanDistances(std::span<const VRKMathPoint> points,
                                         const VRKPolyNeighborsGraph& graph) {
  std::vector<double> distances(points.size());
  VRKParallelFor(0, static_cast<int>(points.size()), [&](int point) {
    const auto neighbors = graph.GetNeighbors(point);
    if (neighbors.empty()) return;
    double sum = 0;
    for (const int neighbor : neighbors) sum += points[point].DistanceTo(points[neighbor]);
    distances[point] = sum / static_cast<double>(neighbors.size());
  });
  return distances;
}
