#include "VRKPolyVertexNormalAttributeOpe.h"
#include "mesh/facet_geometry.h"
#include "system/parallel.h"

VRKPolyVertexNormalAttributeOpe::VRKPolyVertexNormalAttributeOpe(const VRKIPolyMesh& mesh,
                                                                 const VRKTolerance& tolerance)
    : _Mesh(&mesh), _Tolerance(tolerance) {}

namespace {

// The triangle's share in the normal of its corner `vertex`; nothing when it has no area.
VRKMathVector Contribution(const VRKIPolyMesh& mesh, int triangle, int vertex,
                           const VRKTolerance& tolerance) {
  const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(triangle);
  if (!VRKFacetHasArea(p, tolerance)) return {};
  const int k = VRKFacetCorner(mesh.GetTriangle(triangle), vertex);
  const VRKMathVector e1 = p[(k + 1) % 3] - p[k], e2 = p[(k + 2) % 3] - p[k];
  return Cross(e1, e2) / (e1.SquareNorm() * e2.SquareNorm());
}

}  // namespace

HRESULT VRKPolyVertexNormalAttributeOpe::Run() {
  _Normals.resize(static_cast<std::size_t>(_Mesh->GetNbVertices()));
  VRKParallelFor(1, _Mesh->GetNbVertices() + 1, [&](int vertex) {
    VRKMathVector sum;
    double length = 0;
    for (const int triangle : _Mesh->GetFacetNeighborsOfVertex(vertex)) {
      const VRKMathVector part = Contribution(*_Mesh, triangle, vertex, _Tolerance);
      sum += part;
      length += part.Norm();
    }
    // At the rim of a sheet that is meshed on both sides the parts cancel, and only rounding is left.
    constexpr double kRounding = 1e-9;
    _Normals[vertex - 1] = sum.Norm() > kRounding * length ? sum.Normalized() : VRKMathVector{};
  });
  return S_OK;
}

VRKMathVector VRKPolyVertexNormalAttributeOpe::Get(int vertex) const {
  return _Normals.at(static_cast<std::size_t>(vertex) - 1);
}

double VRKPolyVertexNormalAttributeOpe::ToDouble(int vertex) const {
  return Get(vertex).z;
}
