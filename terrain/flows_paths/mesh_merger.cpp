#include "flows_paths/mesh_merger.h"

#include "VRKPolyWatershedMeshMergerOpe.h"
#include "polygon/winding_builder.h"
#include "system/output.h"

namespace {

class VRKPolyWatershedMeshMergerImpl final : public VRKPolyWatershedMeshMergerOpe {
 public:
  explicit VRKPolyWatershedMeshMergerImpl(std::vector<const VRKIPolyMesh*> meshes)
      : m_Meshes(std::move(meshes)) {}

  HRESULT Run(VRKPolyPtr<VRKIPolyMesh>& merged) override {
    VRKPolyPolygonWNBuilder2D builder;
    std::vector<VRKMathPoint> points;  // by vertex of the builder
    for (const VRKIPolyMesh* mesh : m_Meshes)
      if (mesh) AddMesh(*mesh, builder, points);
    if (builder.Run([](int winding) { return winding > 0; }) < 0) {
      VRKHVMOutput::GetOut() << "VRKPolyWatershedMeshMergerImpl::Run : error in OverlayOper.Run\n";
      return E_FAIL;
    }
    for (const auto& [position, from, to, t] : builder.GetNewVertices())
      points.push_back({position.x, position.y, points[from].z + t * (points[to].z - points[from].z)});
    merged = MakeMesh(points, builder.GetTriangles());
    return S_OK;
  }

 private:
  static void AddMesh(const VRKIPolyMesh& mesh, VRKPolyPolygonWNBuilder2D& builder,
                      std::vector<VRKMathPoint>& points) {
    const int before = static_cast<int>(points.size()) - 1;  // vertices of a mesh count from 1
    for (const int v : mesh.GetVertexIterator()) {
      points.push_back(mesh.GetVertexPosition(v));
      builder.AddVertex({points.back().x, points.back().y});
    }
    for (const int t : mesh.GetTriangleIterator()) {
      const auto [a, b, c] = mesh.GetTriangle(t);
      builder.AddFace(before + a, before + b, before + c);
    }
  }

  // With the vertices in use only, in their order.
  static VRKPolyPtr<VRKIPolyMesh> MakeMesh(const std::vector<VRKMathPoint>& points,
                                           const std::vector<std::array<int, 3>>& triangles) {
    std::vector<int> numbers(points.size(), 0);
    for (const auto& triangle : triangles)
      for (const int v : triangle) numbers[v] = 1;
    const VRKPolyPtr<VRKIPolyMesh> mesh = VRKIPolyMesh::New();
    mesh->Reserve(static_cast<int>(points.size()), static_cast<int>(triangles.size()));
    for (std::size_t i = 0; i < points.size(); ++i)
      if (numbers[i] != 0) numbers[i] = mesh->AddVertex(points[i]);
    for (const auto& [a, b, c] : triangles) mesh->AddTriangle(numbers[a], numbers[b], numbers[c]);
    return mesh;
  }

  const std::vector<const VRKIPolyMesh*> m_Meshes;
};

}  // namespace

std::unique_ptr<VRKPolyWatershedMeshMergerOpe> VRKPolyWatershedMeshMergerOpe::CreateInstance(
    std::vector<const VRKIPolyMesh*> meshes) {
  return std::make_unique<VRKPolyWatershedMeshMergerImpl>(std::move(meshes));
}

std::optional<std::vector<std::array<int, 3>>> TriangulateClosedPolygon(
    std::vector<VRKMathPoint2D>& corners) {
  VRKPolyPolygonWNBuilder2D builder;
  const int count = static_cast<int>(corners.size());
  for (const VRKMathPoint2D& corner : corners) builder.AddVertex(corner);
  for (int i = 0; i < count; ++i) builder.AddBar(i, (i + 1) % count);
  if (builder.Run([](int winding) { return winding != 0; }) < 0) return std::nullopt;
  for (const auto& crossing : builder.GetNewVertices()) corners.push_back(crossing.position);
  return builder.GetTriangles();
}
