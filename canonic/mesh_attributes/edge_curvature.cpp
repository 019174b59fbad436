/*
 * Estimates the principal curvatures and their directions at a vertex from the bending of the
 * surface at its edges. Each inner edge adds its dihedral angle times its length, spread along the
 * edge's direction, to a symmetric tensor. The eigenvalues of that tensor give the curvatures,
 * ranked by magnitude, and its eigenvectors the directions. The sums are not divided by an area.
 */
#include "mesh_attributes/edge_curvature.h"

#include <algorithm>

#include "math/matrix.h"
#include "mesh_tools/geo_util.h"
#include "system/output.h"

namespace {

// Angle between the normals of the two triangles at the edge v–u; negative where the surface is hollow, 0
// beside a triangle without area.
double DihedralAngle(const VRKIPolyMesh& mesh, int v, int u, const VRKMathVector& edge, int t1, int t2) {
  const VRKPolyGeoUtil geometry(mesh);
  const VRKMathVector m1 = geometry.GetTriangleNormal(t1), m2 = geometry.GetTriangleNormal(t2);
  if (m1 == VRKMathVector{} || m2 == VRKMathVector{}) return 0;
  const std::array<int, 3> corners = mesh.GetTriangle(t1);
  const int opposite = *std::find_if(corners.begin(), corners.end(), [&](int w) { return w != v && w != u; });
  const VRKMathVector q = mesh.GetVertexPosition(opposite) - mesh.GetVertexPosition(v);
  // The edge must have unit length for this to be the direction from the edge into t1. If m2 leans
  // that way, t2 rises towards t1's side and the surface is hollow.
  const VRKMathVector acrossEdge = (q - Dot(edge, q) * edge).Normalized();
  const double angle = m1.GetAngleTo(m2);
  return Dot(m2, acrossEdge) > 0 ? -angle : angle;
}

// Places of the eigenvalues of middle and largest magnitude; of the first two equal ones the first is the
// larger.
std::array<int, 2> MiddleAndLargest(const Eigen::Vector3d& values) {
  const Eigen::Vector3d m = values.cwiseAbs();
  const int larger = m[0] >= m[1] ? 0 : 1, smaller = 1 - larger;
  // Values of -5, 1 and 3 give places 2 and 0: min becomes 3 and max -5, since signs play no part.
  if (m[2] > m[larger]) return {larger, 2};
  return {m[2] >= m[smaller] ? 2 : smaller, larger};
}

VRKMathVector TangentAxis(const VRKMathVector& normal) {
  // An axis nearly parallel to the normal would almost vanish in the projection, hence the change
  // to y above 0.9.
  const VRKMathVector axis = std::abs(normal.x) > 0.9 ? VRKMathVector{0, 1, 0} : VRKMathVector{1, 0, 0};
  return axis - Dot(normal, axis) * normal;
}

}  // namespace

int VRKPolyEdgeCurvatureTensorEstimator::ComputeCurvatures(int vertex, double& min, double& max,
                                                           VRKMathVector& minDir,
                                                           VRKMathVector& maxDir) const {
  VRKMathNxNFullSymMatrix<3> tensor;
  VRKRawCollint neighbours, triangles;
  m_Mesh.GetVertexNeighborsOfVertex(vertex, neighbours);
  for (const int neighbour : neighbours) {
    m_Mesh.GetEdgeTriangles(vertex, neighbour, triangles);
    // An edge with more than two triangles has no single dihedral angle; the outputs are then left
    // untouched.
    if (triangles.Size() > 2) return 1;
    if (triangles.Size() < 2) continue;  // the border adds nothing
    VRKMathVector edge = m_Mesh.GetVertexPosition(neighbour) - m_Mesh.GetVertexPosition(vertex);
    const double length = edge.Normalize();
    const double angle = DihedralAngle(m_Mesh, vertex, neighbour, edge, triangles[1], triangles[2]);
    tensor += angle * length * ToEigen(edge) * ToEigen(edge).transpose();
  }

  const auto eigen = tensor.EvalEigenVal();
  const auto [middle, largest] = MiddleAndLargest(eigen.values);
  min = eigen.values[middle];
  max = eigen.values[largest];
  // Bending happens across an edge, not along it: on a cylinder the edges along the axis dominate
  // the tensor, so the strongest eigenvector is the direction of least curvature.
  minDir = ToVector(eigen.vectors.col(largest));
  const VRKMathVector normal = VRKPolyGeoUtil(m_Mesh).GetVertexNormal(vertex);
  const bool isFlat = std::abs(min) < m_Epsilon && std::abs(max) < m_Epsilon;
  if (isFlat) min = max = 0;
  // A direction within 60 degrees of the normal is no tangent, and on a flat spot none is
  // preferred; both take an arbitrary tangent axis.
  if (isFlat || std::abs(Dot(normal, minDir)) >= 0.5) minDir = TangentAxis(normal);
  maxDir = Cross(normal, minDir);

  if (vertex == 2)
    VRKHVMOutput::GetOut() << "minCurvature = " << min << "\nmaxCurvature = " << max
                           << "\nKminDir = " << minDir << "\nKmaxDir = " << maxDir << "\n";
  return 0;
}
