#pragma once

#include <array>
#include <vector>

#include "../host/mesh/mesh.h"

// Gradient of a scalar field given at the vertices of a mesh: on each triangle that of the linear
// interpolant, a vector in the triangle's plane; zero on a triangle without area.
//
// Field and gradients count from 0 in the compact numbering of readMESH: vertices and triangles in the mesh's
// own order, without its gaps.
//
//   VRKPolyMeshScalarDerivativeOpe derivative(mesh, heights);
//   if (derivative.Run() >= 0) use(derivative.GetVector(0));   // of the first triangle
class VRK_EXPORT VRKPolyMeshScalarDerivativeOpe {
 public:
  VRKPolyMeshScalarDerivativeOpe(const VRKIPolyMesh& mesh, const std::vector<double>& field);

  HRESULT Run();  // E_FAIL when the field has not one value per vertex
  double Get(int vertex) const { return _Field[vertex]; }  // the field's value
  VRKMathVector GetVector(int triangle) const { return _Gradients[triangle]; }

  static void readMESH(const VRKIPolyMesh& mesh, std::vector<VRKMathPoint>& vertices,
                       std::vector<std::array<int, 3>>& triangles);

 private:
  const VRKIPolyMesh* _Mesh;
  std::vector<double> _Field;
  std::vector<VRKMathVector> _Gradients;
};
