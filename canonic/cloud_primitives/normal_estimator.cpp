#include "VRKPolyPointsNormalEstimator.h"
#include "cloud_primitives/normal_orientation.h"
#include "cloud_primitives/point_neighborhoods.h"
#include "system/environment.h"
#include "system/output.h"

namespace {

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
  FillNeighborsGraph(tree, points, kSize, graph);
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

HRESULT VRKPolyPointsNormalEstimator::Run(NormalEstimationMethod iMethod,
                                          NormalReorientationMethod iReorientation) {
  const VRKechTimer timer;
  _Normals.assign(_Points.size(), {});
  HRESULT status = iMethod == PCA ? S_OK : E_FAIL;
  if (status == S_OK) {
    VRKPolyNeighborsGraph graph = BuildNeighborhoods(_Points);
    _Normals = ComputeNormalsWithPCA(_Points, graph);
    if (iReorientation == MST || iReorientation == BFS) graph.KeepMutualNeighbors();
    if (iReorientation == MST)
      ReorientNormalsConsistentlyWithMST(graph, _Normals);
    else if (iReorientation == BFS)
      ReorientNormalsConsistentlyWithBFS(graph, _Normals);
    else if (iReorientation != None)
      status = E_FAIL;
  }
  VRKHVMOutput::GetOut() << "Total computation time (ms) : " << timer.GetElapsed() << "\n";
  return status;
}

bool VRKPolyPointsNormalEstimator::GetNormal(int iPoint, VRKMathVector& oNormal) const {
  oNormal = _Normals[iPoint];
  return NormalIsComputed(iPoint);
}
