#include "flows_paths/mesh_merger.h"

#include "VRKPolyWatershedMeshMergerOpe.h"
#include "flows_paths/steps_from_walls.h"
#include "polygon/winding_builder.h"
#include "system/hash_table.h"
#include "system/output.h"

namespace {

class VRKPolyWatershedMeshMergerImpl final : public VRKPolyWatershedMeshMergerOpe {
 public:
  explicit VRKPolyWatershedMeshMergerImpl(std::vector<const VRKIPolyMesh*> meshes)
      : m_Meshes(std::move(meshes)) {
    std::erase(m_Meshes, nullptr);
  }

  HRESULT Run(VRKPolyPtr<VRKIPolyMesh>& merged) override {
    const StepsFromWalls walls(m_Meshes);
    VRKPolyPolygonWNBuilder2D builder;
    std::vector<VRKMathPoint> points;  // by vertex of the builder
    std::vector<VRKMathVector2D> steps;
    const auto add = [&](const VRKMathPoint& p, const VRKMathVector2D& step) {
      points.push_back(p);
      steps.push_back(step);
      return builder.AddVertex(VRKMathPoint2D{p.x, p.y} + step);
    };
    for (const VRKIPolyMesh* mesh : m_Meshes) {
      const int before = static_cast<int>(points.size()) - 1;  // vertices of a mesh count from 1
      for (const int v : mesh->GetVertexIterator()) {
        const VRKMathPoint p = mesh->GetVertexPosition(v);
        add(p, walls.Get(p));
      }
      for (const int t : mesh->GetTriangleIterator()) {
        const StepsFromWalls::Triangle triangle = mesh->GetTrianglePositions(t);
        std::array<int, 3> corners = mesh->GetTriangle(t);
        for (int k = 0; k < 3; ++k) {
          corners[k] += before;
          const VRKMathVector2D step = walls.Get(triangle, k);
          if (step != steps[corners[k]]) corners[k] = add(triangle[k], step);
        }
        builder.AddFace(corners[0], corners[1], corners[2]);
      }
    }
    if (builder.Run([](int winding) { return winding > 0; }) < 0) {
      VRKHVMOutput::GetOut() << "VRKPolyWatershedMeshMergerImpl::Run : error in OverlayOper.Run\n";
      return E_FAIL;
    }
    for (const auto& [position, from, to, t] : builder.GetNewVertices()) {
      const VRKMathPoint2D p = position - (steps[from] + t * (steps[to] - steps[from]));
      points.push_back({p.x, p.y, points[from].z + t * (points[to].z - points[from].z)});
    }
    merged = MakeMesh(points, builder.GetTriangles(), walls);
    return S_OK;
  }

 private:
  // With the vertices in use only, in their order, and once each.
  static VRKPolyPtr<VRKIPolyMesh> MakeMesh(const std::vector<VRKMathPoint>& points,
                                           const std::vector<std::array<int, 3>>& triangles,
                                           const StepsFromWalls& walls) {
    std::vector<int> numbers(points.size(), 0);
    for (const auto& triangle : triangles)
      for (const int v : triangle) numbers[v] = 1;
    const VRKPolyPtr<VRKIPolyMesh> mesh = VRKIPolyMesh::New();
    mesh->Reserve(static_cast<int>(points.size()), static_cast<int>(triangles.size()));
    VRKHTable_K_D<StepsFromWalls::Place, int> shared;
    for (std::size_t i = 0; i < points.size(); ++i) {
      if (numbers[i] == 0) continue;
      numbers[i] = shared.Locate(StepsFromWalls::GetKey(points[i]));
      if (numbers[i] != 0) continue;
      numbers[i] = mesh->AddVertex(points[i]);
      if (walls.IsShared(points[i])) shared.Insert(StepsFromWalls::GetKey(points[i]), numbers[i]);
    }
    for (const auto& [a, b, c] : triangles) mesh->AddTriangle(numbers[a], numbers[b], numbers[c]);
    return mesh;
  }

  std::vector<const VRKIPolyMesh*> m_Meshes;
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
