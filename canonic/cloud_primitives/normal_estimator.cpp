/*
 * Computes a normal for each point of a cloud, by PCA over its neighbours or by RANSAC, and on
 * request turns the normals to agree with one another. Run fills _Normals, which the two queries
 * then read by point index, counted from 0. A zero vector stands for a normal that could not be
 * computed.
 */
#include "VRKPolyPointsNormalEstimator.h"

#include "VRKPolyKDTree.h"
#include "cloud_primitives/face_orientation.h"
#include "cloud_primitives/leaf_normals.h"
#include "cloud_primitives/normal_orientation.h"
#include "cloud_primitives/point_neighborhoods.h"
#include "system/environment.h"
#include "system/output.h"

namespace {

// Finds 10 neighbours per point with a tree of at most 60 points per leaf. The total time covers
// both steps, the second timer the search alone.
VRKPolyNeighborsGraph BuildNeighborhoods(std::span<const VRKMathPoint> points) {
  constexpr int kSize = 10, kMaxPointsPerLeaf = 60;
  std::ostream& out = VRKHVMOutput::GetOut();
  out << "[COMPUTATION OF NEIGHBORHOODS WITH KDTree]\nNumber of points : " << points.size() << "\n";
  const VRKechTimer total;
  VRKPolyKDTree tree;
  tree.Build(points, kMaxPointsPerLeaf);
  out << "KDTree built in " << total.GetElapsed() << " ms.\n";
  const VRKechTimer timer;
  VRKPolyNeighborsGraph graph;
  tree.FindNeighborhoods(kSize, graph);
  out << "Neighbors computed in " << timer.GetElapsed() << " ms.\n";
  out << "Total computation time : " << total.GetElapsed() << " ms.\n";
  return graph;
}

std::vector<VRKMathVector> ComputeNormalsWithPCA(std::span<const VRKMathPoint> points,
                                                 const VRKPolyNeighborsGraph& graph) {
  std::ostream& out = VRKHVMOutput::GetOut();
  out << "[COMPUTATION OF NORMALS WITH PCA]\n";
  const VRKechTimer timer;
  std::vector<VRKMathVector> normals = ComputePrincipalNormals(points, graph);
  out << "Computation time of normals with PCA : " << timer.GetElapsed() << " ms.\n";
  return normals;
}

}  // namespace

// An unknown method fails with all normals zero. An unknown reorientation also ends in E_FAIL, but
// only after the normals have been computed, and these stay.
HRESULT VRKPolyPointsNormalEstimator::Run(NormalEstimationMethod iMethod,
                                          NormalReorientationMethod iReorientation) {
  const VRKechTimer timer;
  _Normals.assign(_Points.size(), {});
  if (iMethod != PCA && iMethod != RANSAC) return E_FAIL;
  const bool isReoriented = iReorientation == MST || iReorientation == BFS;
  VRKPolyNeighborsGraph graph;
  // RANSAC works without neighbours, so the graph is built for it only when normals are to be
  // turned afterwards.
  if (iMethod == PCA || isReoriented) graph = BuildNeighborhoods(_Points);
  _Normals = iMethod == PCA ? ComputeNormalsWithPCA(_Points, graph) : ComputeNormalsWithRANSAC(_Points);
  // Both reorientations need a symmetric graph. The cut comes after PCA, which thus still sees the
  // full neighbourhoods.
  if (isReoriented) graph.KeepMutualNeighbors();
  if (iReorientation == MST) ReorientNormalsConsistentlyWithMST(graph, _Normals);
  if (iReorientation == BFS) ReorientNormalsConsistentlyWithBFS(graph, _Normals);
  if (iMethod == RANSAC && isReoriented) TurnFacesToOneSide(_Points, graph, _Normals);
  VRKHVMOutput::GetOut() << "Total computation time (ms) : " << timer.GetElapsed() << "\n";
  return isReoriented || iReorientation == None ? S_OK : E_FAIL;
}

bool VRKPolyPointsNormalEstimator::GetNormal(int iPoint, VRKMathVector& oNormal) const {
  const bool isComputed = NormalIsComputed(iPoint);
  oNormal = isComputed ? _Normals[iPoint] : VRKMathVector{};
  return isComputed;
}
// Indices out of range give false as well, so GetNormal can rely on this test before it reads the
// array.
bool VRKPolyPointsNormalEstimator::NormalIsComputed(int iPoint) const {
  return iPoint >= 0 && iPoint < std::ssize(_Normals) && _Normals[iPoint] != VRKMathVector{};
}
