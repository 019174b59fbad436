/*
 * Builds the Laplacian of a mesh as a sparse matrix whose rows and columns put the free vertices
 * before the fixed ones. Each row is made from the inverse distances that WeightedNeighbors reads.
 * The order of the vertices is handed out with the matrix, since a row can be traced to its vertex
 * only through it; that list counts from 1, the rows from 0.
 */
#include "laplacian.h"

#include <algorithm>

#include "VRKPolyLaplacianEditOper.h"
#include "system/output.h"

void WeightedNeighbors::Read(const VRKIPolyMesh& mesh, int vertex) {
  constexpr double smallestDistance = 0.001;  // keeps neighbours at the same place finite
  mesh.GetVertexNeighborsOfVertex(vertex, vertices);
  weights.clear();
  sum = 0;
  const VRKMathPoint p = mesh.GetVertexPosition(vertex);
  for (const int neighbor : vertices) {
    weights.push_back(1 / (p.DistanceTo(mesh.GetVertexPosition(neighbor)) + smallestDistance));
    sum += weights.back();
  }
}

namespace {

constexpr const char* kSourceFile = "VRKPolyLaplacianEditOper";

// The free vertices in front, the fixed ones behind them, each group in the order of the mesh.
VRKRawCollint OrderVertices(const VRKIPolyMesh& mesh, std::span<const int> fixed) {
  // A mark per vertex number rather than a count, so a vertex listed twice as fixed does no harm.
  std::vector<char> isFixed(mesh.GetMaxVertexIndex() + 1, 0);
  for (const int vertex : fixed)
    if (mesh.IsValidVertex(vertex)) isFixed[vertex] = 1;
  VRKRawCollint vertices;
  VRKPolyLaplacianEditOper::GetVertices(&mesh, vertices);
  std::stable_partition(vertices.begin(), vertices.end(), [&](int vertex) { return !isFixed[vertex]; });
  return vertices;
}

}  // namespace

HRESULT VRKPolyLaplacianEditOper::ComputeLaplacian(const VRKIPolyMesh* iMesh, std::span<const int> iFixed,
                                                   VRKMathSparseMxNMatrix& oMatrix,
                                                   VRKRawCollint& oVertices) {
  if (!iMesh) return ReturnErrorNullPointer(E_FAIL, kSourceFile, __LINE__);
  oVertices = OrderVertices(*iMesh, iFixed);
  const int size = oVertices.Size();
  std::vector<int> columns(iMesh->GetMaxVertexIndex() + 1);
  // The inverse of oVertices: the vertex at place 5 of the list gets row and column 4.
  for (int row = 0; row < size; ++row) columns[oVertices[row + 1]] = row;

  std::vector<Eigen::Triplet<double>> entries;
  entries.reserve(7 * static_cast<std::size_t>(size));  // a vertex has six neighbours on average
  WeightedNeighbors neighbors;
  for (int row = 0; row < size; ++row) {
    neighbors.Read(*iMesh, oVertices[row + 1]);
    // Weights 1 and 0.5 give the sum 1.5 and the divisor 1.501, hence a diagonal of 0.9993 and
    // neighbours of -0.6662 and -0.3331: the row adds up to 0. Without neighbours the divisor is
    // still 0.001, and the row holds a single 0.
    const double scale = 1 / neighbors.GetDivisor();
    entries.emplace_back(row, row, neighbors.sum * scale);
    for (std::size_t i = 0; i < neighbors.weights.size(); ++i)
      entries.emplace_back(row, columns[neighbors.vertices.begin()[i]], -neighbors.weights[i] * scale);
  }
  oMatrix.resize(size, size);
  oMatrix.setFromTriplets(entries.begin(), entries.end());
  return S_OK;
}

int VRKPolyLaplacianEditOper::GetVertices(const VRKIPolyMesh* iMesh, VRKRawCollint& oVertices) {
  // Emptied before the check, so that the caller finds no old vertices after an error.
  oVertices.RemoveAll();
  if (!iMesh) return ReturnErrorNullPointer(666, kSourceFile, __LINE__);
  oVertices.Reserve(iMesh->GetNbVertices());
  for (const int vertex : iMesh->GetVertexIterator()) oVertices.Append(vertex);
  return 0;
}

int VRKPolyLaplacianEditOper::ReturnErrorNullPointer(int iCode, const char* iFile, int iLine) {
  std::ostream& out = VRKHVMOutput::GetOut();
  out << "ERROR :Ptr NULL Found";
  if (iFile) out << " in " << iFile;
  if (iLine != 0) out << " at line  " << iLine;
  out << "\n";
  return iCode;
}
