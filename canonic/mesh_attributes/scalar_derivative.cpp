/*
 * Turns one value per vertex into one gradient per triangle. Run copies the mesh into plain arrays
 * counted from 0, then hands the corners of each triangle and their values to TriangleGradient, in
 * parallel.
 */
#include "VRKPolyMeshScalarDerivativeOpe.h"
#include "mesh_attributes/triangle_gradient.h"
#include "system/parallel.h"

VRKPolyMeshScalarDerivativeOpe::VRKPolyMeshScalarDerivativeOpe(const VRKIPolyMesh& mesh,
                                                               const std::vector<double>& field)
    : _Mesh(&mesh), _Field(field) {}

void VRKPolyMeshScalarDerivativeOpe::readMESH(const VRKIPolyMesh& mesh, std::vector<VRKMathPoint>& vertices,
                                              std::vector<std::array<int, 3>>& triangles) {
  vertices.clear();
  vertices.reserve(static_cast<std::size_t>(mesh.GetNbVertices()));
  for (const int vertex : mesh.GetVertexIterator()) vertices.push_back(mesh.GetVertexPosition(vertex));
  triangles.clear();
  triangles.reserve(static_cast<std::size_t>(mesh.GetNbTriangles()));
  for (const int triangle : mesh.GetTriangleIterator()) {
    const std::array<int, 3> corners = mesh.GetTriangle(triangle);
    // Mesh numbers start at 1, array places at 0: corners 1, 2, 3 become 0, 1, 2. This needs the
    // vertex iterator to go through the numbers in order and without gaps.
    triangles.push_back({corners[0] - 1, corners[1] - 1, corners[2] - 1});
  }
}

HRESULT VRKPolyMeshScalarDerivativeOpe::Run() {
  if (static_cast<int>(_Field.size()) != _Mesh->GetNbVertices()) return E_FAIL;
  std::vector<VRKMathPoint> vertices;
  std::vector<std::array<int, 3>> triangles;
  readMESH(*_Mesh, vertices, triangles);
  // Sized before the loop, so that each step writes only its own entry.
  _Gradients.resize(triangles.size());
  VRKParallelFor(0, static_cast<int>(triangles.size()), [&](int i) {
    const auto [a, b, c] = triangles[i];
    _Gradients[i] =
        TriangleGradient({vertices[a], vertices[b], vertices[c]}, {_Field[a], _Field[b], _Field[c]});
  });
  return S_OK;
}
