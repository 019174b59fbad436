/*
 * Sorts the points of a cloud into inliers and outliers. Run has a detector build the neighbour
 * graph and search tree, hands both to one of three tests, and appends each point's index to one
 * of two lists. Each test takes one measure per point and compares it with a single threshold for
 * the whole cloud, so the result depends on how even the cloud is. The flags stay in point order
 * throughout, which lets Run use a flag's position as the point's index.
 */
#include <algorithm>
#include <numeric>

#include "VRKPolyDenoisingCloud.h"
#include "VRKPolyDetectPrimitivesInCloud.h"
#include "cloud_primitives/point_neighborhoods.h"
#include "system/output.h"
#include "system/parallel.h"

namespace {

// What the methods look at. Points that stand alone count for nothing.
struct Neighborhoods {
  std::span<const VRKMathPoint> points;
  const VRKPolyNeighborsGraph& graph;
  const VRKPolyKDTree& tree;
};

double GetMean(std::span<const double> values) {
  return values.empty() ? 0.0 : std::accumulate(values.begin(), values.end(), 0.0) / std::ssize(values);
}

// A list that holds only the point itself counts as empty.
bool HasNeighbors(const VRKPolyNeighborsGraph& graph, int point) {
  const auto neighbors = graph.GetNeighbors(point);
  return std::any_of(neighbors.begin(), neighbors.end(), [&](int neighbor) { return neighbor != point; });
}

// Keeps points whose mean distance to their neighbours lies below mean + coefficient * deviation.
// Distances 1, 1, 1, 5 with coefficient 1 give mean 2, deviation 2 and limit 4, so the last point
// goes out.
std::vector<char> FindInliersByDistance(const Neighborhoods& cloud, double coefficient) {
  const std::vector<double> distances = ComputeMeanDistances(cloud.points, cloud.graph);
  std::vector<char> isInlier(distances.size());
  std::vector<double> known;
  for (std::size_t i = 0; i < distances.size(); ++i) {
    // Lone points are left out of the mean and the deviation as well, so that they don't shift the
    // limit for the others.
    isInlier[i] = HasNeighbors(cloud.graph, static_cast<int>(i));
    if (isInlier[i]) known.push_back(distances[i]);
  }
  const double mean = GetMean(known);
  double squares = 0;
  for (const double distance : known) squares += (distance - mean) * (distance - mean);
  // The sample deviation divides by n - 1 and so needs two values at least.
  const double deviation = known.size() > 1 ? std::sqrt(squares / (std::ssize(known) - 1)) : 0.0;
  for (std::size_t i = 0; i < distances.size(); ++i)
    isInlier[i] = isInlier[i] && distances[i] < deviation * coefficient + mean;
  return isInlier;
}

// The comparison is strict: a count equal to the threshold makes an outlier.
std::vector<char> FindInliersByCount(std::span<const double> counts, double threshold) {
  std::vector<char> isInlier(counts.size());
  std::transform(counts.begin(), counts.end(), isInlier.begin(),
                 [&](double count) { return count > threshold; });
  return isInlier;
}

std::vector<char> FindInliersByMutualNeighbors(const Neighborhoods& cloud, double coefficient) {
  std::vector<double> counts(cloud.points.size());
  for (std::size_t i = 0; i < counts.size(); ++i)
    counts[i] = static_cast<double>(cloud.graph.GetNeighbors(static_cast<int>(i)).size());
  // A positive coefficient is itself the threshold; otherwise the mean count is. Counts 2, 4, 6
  // have mean 4, and only the 6 passes.
  return FindInliersByCount(counts, coefficient > 0 ? coefficient : GetMean(counts));
}

std::vector<char> FindInliersInSpheres(const Neighborhoods& cloud) {
  constexpr double kReach = 3;  // mean distances
  // One radius serves all points, which makes the counts comparable as densities. A mean distance
  // of 0.5 gives a radius of 1.5.
  const double radius = kReach * GetMean(ComputeMeanDistances(cloud.points, cloud.graph));
  std::vector<double> counts(cloud.points.size());
  // Each call writes only its own element, so the loop needs no lock.
  VRKParallelFor(0, static_cast<int>(counts.size()),
                 [&](int i) { counts[i] = cloud.tree.CountNeighborsInSphere(cloud.points[i], radius); });
  return FindInliersByCount(counts, GetMean(counts));
}

}  // namespace

HRESULT VRKPolyDenoisingCloud::Run(VRKDenoisingMethod iMethod) {
  constexpr int kSizeOfNeighborhood = 20;
  VRKPolyDetectPrimitivesInCloud detector(_Points);
  const VRKPolyNeighborsGraph* graph = nullptr;
  const VRKPolyKDTree* tree = nullptr;
  if (detector.RunBuildGraph(kSizeOfNeighborhood, graph, tree) != S_OK) {
    VRKHVMOutput::GetOut() << " ------------ Error In RunBuildGraph ------------\n";
    return E_FAIL;
  }
  // Holds references only. The detector owns graph and tree and must outlive this.
  const Neighborhoods cloud{_Points, *graph, *tree};
  const std::vector<char> isInlier = iMethod == ModelBased    ? FindInliersByDistance(cloud, _Coeff)
                                     : iMethod == Statistical ? FindInliersByMutualNeighbors(cloud, _Coeff)
                                                              : FindInliersInSpheres(cloud);
  // Indices count from zero here and are added to what the lists already hold.
  for (int point = 0; point < std::ssize(isInlier); ++point)
    (isInlier[point] ? _InliersPoints : _OutliersPoints).Append(point);
  return S_OK;
}
