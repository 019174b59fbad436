/*
 * Turns a mesh into triangle patches by writing one row of numbers per triangle or per vertex and
 * grouping the rows with k-means. ClusterByNormals works on triangles, so its clusters already are
 * patches. ClusterByPositions and ClusterByCurvature work on vertices and go through
 * ClusterVertices, which replaces each vertex cluster by the triangles around it. Rows count from
 * 0, but the elements that Cluster returns count from 1.
 */
#include "mesh_attributes/element_clustering.h"

#include "mesh_attributes/edge_curvature.h"
#include "mesh_attributes/k_means.h"
#include "mesh_tools/facet_sets.h"
#include "system/parallel.h"

namespace {

// Elements of each cluster, counted from 1, in increasing order.
std::vector<VRKRawCollint> Cluster(int dimension, const std::vector<double>& features,
                                   const ClusterStarts& starts) {
  // Drawing centroids reads a row, so an empty input must end here; the caller then gets no
  // clusters at all, not empty ones.
  if (features.empty()) return {};
  const int nbElements = static_cast<int>(features.size()) / dimension;
  const VRKPolyKMeansClustering engine(dimension, starts.nbClusters, nbElements, features);
  std::vector<double> centroids;
  for (const int element : starts.elements) {
    const auto row = features.begin() + static_cast<std::ptrdiff_t>(element) * dimension;
    centroids.insert(centroids.end(), row, row + dimension);
  }
  if (centroids.empty()) centroids = engine.DrawCentroids(starts.random);
  const std::vector<int> assignment = engine.Run(centroids);
  std::vector<VRKRawCollint> clusters(static_cast<std::size_t>(starts.nbClusters));
  // Elements that k-means leaves at −1 join no cluster.
  for (int element = 0; element < nbElements; ++element)
    if (assignment[element] >= 0) clusters[assignment[element]].Append(element + 1);
  return clusters;
}

void DropEmpty(std::vector<VRKRawCollint>& patches) {
  std::erase_if(patches, [](const VRKRawCollint& patch) { return patch.Size() == 0; });
}

// Each triangle once: those around the first vertex, then the new ones around the second, and so on.
VRKRawCollint ListOfTrianglesFromListOfVertices(const VRKIPolyMesh& mesh, const VRKRawCollint& vertices) {
  VRKRawCollint triangles;
  VRKMapOfIntToInt taken(2 * vertices.Size());
  for (const int vertex : vertices)
    for (const int triangle : mesh.GetFacetNeighborsOfVertex(vertex))
      if (taken.Insert(triangle, 1)) triangles.Append(triangle);
  return triangles;
}

std::vector<VRKRawCollint> ClusterVertices(const VRKIPolyMesh& mesh, const std::vector<int>& vertices,
                                           int dimension, const std::vector<double>& features,
                                           const ClusterStarts& starts) {
  std::vector<VRKRawCollint> patches = Cluster(dimension, features, starts);
  for (VRKRawCollint& patch : patches) {
    // Elements are places in `vertices` counted from 1, not vertex numbers: with vertices {3, 8,
    // 9}, element 2 becomes vertex 8.
    for (int& element : patch) element = vertices[element - 1];
    // A triangle whose corners fall into different clusters enters each of their patches, since
    // repeats are removed only within one patch.
    patch = ListOfTrianglesFromListOfVertices(mesh, patch);
  }
  DropEmpty(patches);
  return patches;
}

}  // namespace

std::vector<VRKRawCollint> ClusterByNormals(const VRKIPolyMesh& mesh, const SmoothedNormals& normals,
                                            const ClusterStarts& starts, double mergeAngle) {
  std::vector<double> features(3 * static_cast<std::size_t>(mesh.GetNbTriangles()));
  // Each call writes just its own three values, so the calls need no lock. Triangle i + 1 fills
  // row i, which makes the elements that Cluster returns triangle numbers.
  VRKParallelFor(0, mesh.GetNbTriangles(), [&](int i) {
    const VRKMathVector normal = normals.GetWithNeighbours(i + 1, 2);
    double* const row = &features[3 * static_cast<std::size_t>(i)];
    row[0] = normal.x;
    row[1] = normal.y;
    row[2] = normal.z;
  });
  std::vector<VRKRawCollint> patches = Cluster(3, features, starts);
  DropEmpty(patches);
  // Checked after the empty clusters are gone, so both means come from patches with triangles.
  // With mergeAngle 10, mean normals 175 degrees apart merge, because 180 − 175 = 5 is below 10.
  if (starts.nbClusters == 2 && patches.size() == 2) {
    const double angle = normals.GetMean(patches[0]).AngleTo(normals.GetMean(patches[1]));
    if (angle < mergeAngle || std::abs(180 - angle) < mergeAngle) {
      patches[0].Append(patches[1]);
      patches.pop_back();
    }
  }
  return patches;
}

std::vector<VRKRawCollint> ClusterByPositions(const VRKIPolyMesh& mesh, const std::vector<int>& vertices,
                                              const ClusterStarts& starts) {
  std::vector<double> features;
  features.reserve(3 * vertices.size());
  for (const int vertex : vertices) {
    const VRKMathPoint p = mesh.GetVertexPosition(vertex);
    features.insert(features.end(), {p.x, p.y, p.z});
  }
  return ClusterVertices(mesh, vertices, 3, features, starts);
}

std::vector<VRKRawCollint> ClusterByCurvature(const VRKIPolyMesh& mesh, const std::vector<int>& vertices,
                                              const ClusterStarts& starts) {
  VRKPolyEdgeCurvatureTensorEstimator estimator(mesh);
  estimator.SetEpsilon(1e-9);
  const double size = GetBoxOfFacets(mesh).GetDiagonal();
  // No computed value can equal this mark, as the feature is built from absolute values.
  constexpr double kUnknown = -1;
  std::vector<double> features(vertices.size(), kUnknown);
  VRKParallelFor(0, static_cast<int>(vertices.size()), [&](int i) {
    double min = 0, max = 0;
    VRKMathVector minDir, maxDir;
    if (estimator.ComputeCurvatures(vertices[i], min, max, minDir, maxDir) == 0)
      features[i] = (std::abs(min) + std::abs(max)) * 0.5 * size;
  });
  // A vertex whose curvature cannot be told repeats the value of the vertex before it.
  double last = 0;
  // Runs in order after the parallel loop, because a value may depend on the one before. Values
  // −1, 4, −1, 6 become 0, 4, 4, 6.
  for (double& feature : features) last = feature = feature == kUnknown ? last : feature;
  return ClusterVertices(mesh, vertices, 1, features, starts);
}
