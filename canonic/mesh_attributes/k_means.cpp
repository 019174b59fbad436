#include "mesh_attributes/k_means.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <numeric>
#include <utility>

#include "math/tolerance.h"
#include "system/output.h"
#include "system/parallel.h"

namespace {
constexpr double kFar = 1e40;  // a centroid must be nearer than this

// 0 when no weight is left.
int DrawByWeight(const std::vector<double>& weights, std::mt19937& random) {
  double rest = random() * 0x1p-32 * std::accumulate(weights.begin(), weights.end(), 0.0);
  int drawn = 0;
  for (std::size_t i = 0; i < weights.size() && rest >= 0; ++i) {
    if (weights[i] == 0) continue;
    drawn = static_cast<int>(i);
    rest -= weights[i];
  }
  return drawn;
}

}  // namespace

VRKPolyKMeansClustering::VRKPolyKMeansClustering(int dimension, int nbClusters, int nbPoints,
                                                 std::span<const double> points)
    : m_Dimension(dimension),
      m_NbClusters(nbClusters),
      m_NbPoints(nbPoints),
      m_Points(points),
      m_Rounding(FindRounding()) {}

// Centroids of equal elements differ by rounding; they must not share these elements out between them. A
// squared distance carries the rounding of the coordinates times its own length.
double VRKPolyKMeansClustering::FindRounding() const {
  double extent = 0, magnitude = 0;
  for (int d = 0; d < m_Dimension; ++d) {
    double low = kFar, high = -kFar;
    for (int point = 0; point < m_NbPoints; ++point) {
      const double value = m_Points[static_cast<std::size_t>(point) * m_Dimension + d];
      low = std::min(low, value);
      high = std::max(high, value);
    }
    if (!(low <= high)) continue;
    extent = std::max(extent, high - low);
    magnitude = std::max({magnitude, std::abs(low), std::abs(high)});
  }
  return 1e-13 * m_Dimension * extent * magnitude;
}

// Two starts on one face leave another face without any. So each is drawn the likelier, the farther it lies
// from those taken, and of a few candidates the one that leaves all points nearest to a start is kept (greedy
// k-means++, Arthur and Vassilvitskii 2007).
std::vector<double> VRKPolyKMeansClustering::DrawCentroids(std::mt19937& random) const {
  const int nbCandidates = 2 + static_cast<int>(std::log(m_NbClusters));
  std::vector<double> centroids, distances(static_cast<std::size_t>(m_NbPoints));
  for (int point = 0; point < m_NbPoints; ++point)
    distances[point] = SquaredDistance(point, 0, GetRow(point)) == 0 ? kFar : 0;  // 0 for what is no number
  for (int cluster = 0; cluster < m_NbClusters; ++cluster) {
    int best = 0;
    double smallestSum = VRKMathInfinite;
    std::vector<double> smallest;
    for (int i = 0; i < nbCandidates; ++i) {
      const int candidate = DrawByWeight(distances, random);
      std::vector<double> left = GetDistancesWith(candidate, distances);
      const double sum = std::accumulate(left.begin(), left.end(), 0.0);
      if (sum >= smallestSum) continue;
      best = candidate;
      smallestSum = sum;
      smallest = std::move(left);
    }
    distances = std::move(smallest);
    const std::vector<double> row = GetRow(best);
    centroids.insert(centroids.end(), row.begin(), row.end());
  }
  return centroids;
}

// Squared distances from the nearest start, with one more; 0 where it is the same but for rounding.
std::vector<double> VRKPolyKMeansClustering::GetDistancesWith(int start,
                                                              const std::vector<double>& distances) const {
  const std::vector<double> centroid = GetRow(start);
  std::vector<double> nearer(distances.size());
  VRKParallelFor(0, m_NbPoints, [&](int point) {
    const double distance = SquaredDistance(point, 0, centroid);
    nearer[point] = distance > m_Rounding ? std::min(distance, distances[point]) : 0.0;
  });
  return nearer;
}

std::vector<double> VRKPolyKMeansClustering::GetRow(int point) const {
  const auto row = m_Points.begin() + static_cast<std::ptrdiff_t>(point) * m_Dimension;
  return {row, row + m_Dimension};
}

std::vector<int> VRKPolyKMeansClustering::Run(std::vector<double>& centroids) const {
  std::vector<int> current(static_cast<std::size_t>(m_NbPoints), -1), nearest(current);
  std::vector<double> squareDistances(current.size());
  AssignPoints(centroids, current, nearest, squareDistances);
  current = nearest;

  std::vector<int> previous = current;
  double previousCost = kFar;
  for (int iteration = 0; iteration < m_MaxIterations; ++iteration) {
    UpdateCentroids(current, centroids);
    AssignPoints(centroids, current, nearest, squareDistances);
    double cost = 0;  // of the current assignment; added in the order of the points
    for (const double distance : squareDistances) cost += distance;
    if (cost > previousCost) {
      UpdateCentroids(previous, centroids);
      VRKHVMOutput::GetOut() << " Stop while iteration : " << cost - previousCost << "\n";
      return previous;
    }
    previous.swap(current);
    current = nearest;
    if (current == previous) break;
    previousCost = cost;
  }
  return current;
}

// Finds the nearest centroid of each point, the lowest cluster among those as near but for rounding, and the
// squared distance to the centroid of its current cluster (0 without one).
void VRKPolyKMeansClustering::AssignPoints(const std::vector<double>& centroids,
                                           const std::vector<int>& current, std::vector<int>& nearest,
                                           std::vector<double>& squareDistances) const {
  VRKParallelFor(0, m_NbPoints, [&](int point) {
    double smallest = kFar;
    nearest[point] = -1;
    for (int cluster = 0; cluster < m_NbClusters; ++cluster) {
      const double distance = SquaredDistance(point, cluster, centroids);
      if (distance < smallest - m_Rounding) {
        smallest = distance;
        nearest[point] = cluster;
      }
    }
    squareDistances[point] = current[point] < 0 ? 0.0 : SquaredDistance(point, current[point], centroids);
  });
}

void VRKPolyKMeansClustering::UpdateCentroids(const std::vector<int>& assignment,
                                              std::vector<double>& centroids) const {
  std::vector<int> counts(static_cast<std::size_t>(m_NbClusters));
  std::fill(centroids.begin(), centroids.end(), 0.0);
  for (int point = 0; point < m_NbPoints; ++point) {
    const int cluster = assignment[point];
    if (cluster < 0) continue;
    ++counts[cluster];
    for (int d = 0; d < m_Dimension; ++d)
      centroids[cluster * m_Dimension + d] += m_Points[static_cast<std::size_t>(point) * m_Dimension + d];
  }
  for (int cluster = 0; cluster < m_NbClusters; ++cluster)
    for (int d = 0; d < m_Dimension; ++d) centroids[cluster * m_Dimension + d] /= counts[cluster];
}

double VRKPolyKMeansClustering::SquaredDistance(int point, int cluster,
                                                const std::vector<double>& centroids) const {
  double sum = 0;
  for (int d = 0; d < m_Dimension; ++d) {
    const double difference =
        m_Points[static_cast<std::size_t>(point) * m_Dimension + d] - centroids[cluster * m_Dimension + d];
    sum += difference * difference;
  }
  return sum;
}
