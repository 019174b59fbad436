#include "cloud_primitives/point_neighborhoods.h"

#include <cmath>

#include "math/inertial_frame.h"
#include "system/parallel.h"

namespace {

// Calls body(i, scratch) for every point on all cores; the scratch list keeps its memory from call to call.
template <class T, class Body>
void ForEachPoint(std::size_t count, const Body& body) {
  constexpr std::size_t kBlock = 1000;
  VRKParallelFor(0, static_cast<int>((count + kBlock - 1) / kBlock), [&](int block) {
    std::vector<T> scratch;
    const std::size_t first = block * kBlock, end = std::min(first + kBlock, count);
    for (std::size_t i = first; i < end; ++i) body(static_cast<int>(i), scratch);
  });
}

}  // namespace

bool IsFinite(const VRKMathPoint& point) {
  return std::isfinite(point.x) && std::isfinite(point.y) && std::isfinite(point.z);
}

void FindNearestPoints(const VRKPolyKDTree& tree, std::span<const VRKMathPoint> points, int point, int count,
                       std::vector<int>& nearest) {
  tree.FindKNearestNeighbors(points[point], count, nearest);
  std::erase_if(nearest, [&](int neighbor) { return !IsFinite(points[neighbor]); });
}

void FillNeighborsGraph(const VRKPolyKDTree& tree, std::span<const VRKMathPoint> points, int size,
                        VRKPolyNeighborsGraph& graph) {
  graph.Init(static_cast<int>(points.size()), size);
  const std::span<const int> order = tree.GetPointsInOrder();
  ForEachPoint<int>(order.size(), [&](int i, std::vector<int>& nearest) {
    const int point = order[i];
    FindNearestPoints(tree, points, point, size, nearest);
    graph.SetNeighbors(point, nearest);
  });
}

std::vector<VRKMathVector> ComputePrincipalNormals(std::span<const VRKMathPoint> points,
                                                   const VRKPolyNeighborsGraph& graph) {
  std::vector<VRKMathVector> normals(points.size());
  ForEachPoint<VRKMathPoint>(points.size(), [&](int point, std::vector<VRKMathPoint>& around) {
    around.clear();
    for (const int neighbor : graph.GetNeighbors(point)) around.push_back(points[neighbor]);
    const auto frame = InertialFrame_P(around);
    if (frame && frame->variances[0] > 0) normals[point] = frame->axes[2];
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
