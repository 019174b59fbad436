/*
 * Takes the median edge length of a mesh from triangles sampled at even steps of their index.
 */
#include "segments/typical_edge.h"

#include "kernels/median.h"

double GetTypicalEdge(const VRKIPolyMesh& mesh) {
  constexpr int kMostTriangles = 10'000;
  std::vector<double> lengths;
  // 25,000 triangles make the step 3, so 8,334 are measured.
  for (int t = 1, step = 1 + mesh.GetMaxTriangleIndex() / kMostTriangles; t <= mesh.GetMaxTriangleIndex();
       t += step) {
    const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(t);
    for (int k = 0; k < 3; ++k) lengths.push_back(p[k].DistanceTo(p[(k + 1) % 3]));
  }
  return GetMedian(std::move(lengths));
}
