/*
 * Answers questions about the patch mesh: a part of it as a mesh of its own, its area, its
 * distance from a smooth surface, and its content as plain arrays. The members clear their outputs
 * before they look for a mesh, so a failure leaves no old values behind. The error estimate and
 * the arrays with normals both rely on ComputeVertexNormals, whose result is indexed by vertex
 * number and therefore has an entry 0 that belongs to no vertex.
 */
#include <algorithm>

#include "VRKPolyP2D_UtilKTW.h"
#include "fillet_sections/chordal_errors.h"
#include "fillet_sections/vertex_normals.h"
#include "math/curved_facets.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/checks.h"

namespace {

constexpr int kNoMesh = 1000002;

}  // namespace

HRESULT VRKPolyP2D_UtilKTW::ExtractPolyMesh(std::span<const int> iTriangles,
                                            VRKPolyPtr<VRKIPolyMesh>& oMesh) {
  oMesh = {};
  if (!_Mesh) return Fail(kNoMesh);
  std::vector<int> triangles;
  std::copy_if(iTriangles.begin(), iTriangles.end(), std::back_inserter(triangles),
               [&](int t) { return _Mesh->IsValidTriangle(t); });
  // Invalid numbers have been skipped; when none is left, the result is an empty mesh and not a
  // null one.
  oMesh = triangles.empty() ? VRKIPolyMesh::New() : VRKPolyMeshCopyOper().Run(*_Mesh, triangles);
  if (VRKPolyMeshConsistentOrientationChecker::Check(*oMesh) == 0) return S_OK;
  return VRKPolyMeshConsistentOrientationChecker::MakeConsistent(*oMesh);
}

HRESULT VRKPolyP2D_UtilKTW::ComputeArea(double& oArea) {
  oArea = 0;
  if (!_Mesh) return Fail(kNoMesh);
  for (const int t : _Mesh->GetTriangleIterator()) {
    double area = 0;
    VRKFacetNormal(_Mesh->GetTrianglePositions(t), &area);
    oArea += area;
  }
  return S_OK;
}

// One value for each triangle, in the order of the iterator and not indexed by triangle number. It
// is the largest distance, at the middle of an edge, between the straight edge and the curve that
// the normals at its ends give.
std::vector<double> GetChordalErrors(const VRKIPolyMesh& mesh) {
  const std::vector<VRKMathVector> normals = ComputeVertexNormals(mesh);
  std::vector<double> errors;
  for (const int t : mesh.GetTriangleIterator()) {
    const std::array<int, 3> corners = mesh.GetTriangle(t);
    double& largest = errors.emplace_back(0);
    for (int k = 0; k < 3; ++k) {
      // The lower number goes first, so that both triangles of an edge evaluate the same curve
      // with the same arguments.
      const auto [a, b] = std::minmax(corners[k], corners[(k + 1) % 3]);
      const VRKMathPoint p = mesh.GetVertexPosition(a), q = mesh.GetVertexPosition(b);
      const VRKMathPoint curved =
          VRKPolyMathPNTriangleSurface::EvaluateEdge(p, q, normals[a], normals[b], 0.5);
      largest = std::max(largest, curved.DistanceTo(Lerp(p, q, 0.5)));
    }
  }
  return errors;
}

int VRKPolyP2D_UtilKTW::ChordalErrorEstimate(double& oError) {
  oError = 0;
  _Error = _Mesh ? 0 : kNoMesh;
  if (!_Mesh) return _Error;
  for (const double error : GetChordalErrors(*_Mesh)) oError = std::max(oError, error);
  return 0;
}

HRESULT VRKPolyP2D_UtilKTW::GetTriangles(std::vector<VRKMathPoint>& oPositions,
                                         std::vector<std::array<int, 3>>& oTriangles) {
  oPositions.clear();
  oTriangles.clear();
  if (!_Mesh) return Fail(kNoMesh);
  for (const int v : _Mesh->GetVertexIterator()) oPositions.push_back(_Mesh->GetVertexPosition(v));
  for (const int t : _Mesh->GetTriangleIterator()) oTriangles.push_back(_Mesh->GetTriangle(t));
  return S_OK;
}

HRESULT VRKPolyP2D_UtilKTW::GetTriangles(std::vector<VRKMathPoint>& oPositions,
                                         std::vector<VRKMathVector>& oNormals,
                                         std::vector<std::array<int, 3>>& oTriangles) {
  oNormals.clear();
  if (GetTriangles(oPositions, oTriangles) < 0) return E_FAIL;
  oNormals = ComputeVertexNormals(*_Mesh);
  // Moves the normal of vertex v to v − 1, where LOD_PolyMesh reads it.
  oNormals.erase(oNormals.begin());
  return S_OK;
}
