#pragma once

#include <random>
#include <span>
#include <vector>

// K-means on a flat array of feature vectors (Lloyd 1982). Clusters and points count from 0.
class VRKPolyKMeansClustering {
 public:
  // Component d of point i is points[i · dimension + d]. The points are borrowed.
  VRKPolyKMeansClustering(int dimension, int nbClusters, int nbPoints, std::span<const double> points);

  void SetLimits(int maxIterations) { m_MaxIterations = maxIterations; }  // 100 at first
  // Points drawn at random for Run to start from, far from each other.
  std::vector<double> DrawCentroids(std::mt19937& random) const;
  // Centroids in, cluster by cluster, and those computed last out. Gives the cluster of each point, −1 for
  // one that is not a number. An emptied cluster stays empty: its centroid is not a number and never wins.
  std::vector<int> Run(std::vector<double>& centroids) const;

 private:
  void AssignPoints(const std::vector<double>& centroids, const std::vector<int>& current,
                    std::vector<int>& nearest, std::vector<double>& squareDistances) const;
  void UpdateCentroids(const std::vector<int>& assignment, std::vector<double>& centroids) const;
  std::vector<double> GetDistancesWith(int start, const std::vector<double>& distances) const;
  std::vector<double> GetRow(int point) const;
  double SquaredDistance(int point, int cluster, const std::vector<double>& centroids) const;
  double FindRounding() const;

  int m_Dimension, m_NbClusters, m_NbPoints;
  std::span<const double> m_Points;
  double m_Rounding;  // squared distances that differ by less are equal
  int m_MaxIterations = 100;
};
