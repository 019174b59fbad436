#include "flows_paths/mesh_merger.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "VRKPolyWatershedMeshMergerOpe.h"
#include "blocks/flat_triangle.h"
#include "mesh_tools/triangle_tree.h"
#include "polygon/winding_builder.h"
#include "system/hash_table.h"
#include "system/output.h"

namespace {

// Seen from above the foot and the top of a wall are one line, which can have one height only. While meshes
// are laid over each other, each vertex of a wall steps aside by a hair, towards the ground or roof around
// it.
class StepsFromWalls {
 public:
  explicit StepsFromWalls(const std::vector<const VRKIPolyMesh*>& meshes) : m_Meshes(meshes) {
    VRKMathBox box;
    ForEachTriangle([&](const Triangle& triangle, const TriangleView& view) {
      for (const VRKMathPoint& p : triangle) {
        box.AddInside(p);
        if (!view.IsFromAbove()) m_Grounds.Insert(GetKey(p), {});
      }
    });
    if (m_Grounds.Size() == 0) return;
    const VRKMathPoint low = box.GetLowLimit(), high = box.GetHighLimit();
    // Some hundred times what the overlay takes for one place.
    m_Hair = 1e-9 * std::max(high.x - low.x, high.y - low.y) +
             1e-12 * std::max(std::hypot(low.x, low.y), std::hypot(high.x, high.y));
    ForEachTriangle([&](const Triangle& triangle, const TriangleView& view) {
      if (!view.IsFromAbove() || view.GetDoubledArea() == 0) return;
      for (int k = 0; k < 3; ++k)
        if (const Ground* const ground = m_Grounds.Find(GetKey(triangle[k])))
          m_Grounds.Update(GetKey(triangle[k]), {true, ground->sum + GetMeanDirection(triangle, k)});
    });
    ForEachTriangle([&](const Triangle& triangle, const TriangleView& view) {
      if (!view.IsFromAbove() && IsWall(triangle))
        for (const VRKMathPoint& p : triangle) m_Steps.Insert(GetKey(p), GetStep(p));
    });
  }

  VRKMathVector2D Get(const VRKMathPoint& p) const { return m_Steps.Locate(GetKey(p)); }

 private:
  using Triangle = std::array<VRKMathPoint, 3>;
  using Place = std::array<double, 3>;
  struct Ground {  // or roof, round a vertex
    bool isThere = false;
    VRKMathVector2D sum;  // of the directions towards it
  };

  // The same for all meshes, so that they stay joined where a wall passes from one to the next.
  static Place GetKey(const VRKMathPoint& p) { return {p.x, p.y, p.z}; }

  template <class Visit>
  void ForEachTriangle(Visit&& visit) const {
    for (const VRKIPolyMesh* mesh : m_Meshes)
      for (const int t : mesh->GetTriangleIterator()) {
        const Triangle triangle = mesh->GetTrianglePositions(t);
        visit(triangle, TriangleView(triangle));
      }
  }

  // The integral of the unit vectors that point from a corner into the triangle: of triangles side by side it
  // is the sum.
  static VRKMathVector2D GetMeanDirection(const Triangle& triangle, int corner) {
    const auto getDirection = [&](int k) {
      const VRKMathVector to = triangle[(corner + k) % 3] - triangle[corner];
      const double length = std::hypot(to.x, to.y);
      return length > 0 ? VRKMathVector2D{to.x / length, to.y / length} : VRKMathVector2D{};
    };
    const VRKMathVector2D next = getDirection(1), last = getDirection(2), turn = last - next;
    return Cross(next, last) > 0 ? VRKMathVector2D{turn.y, -turn.x} : VRKMathVector2D{-turn.y, turn.x};
  }

  VRKMathVector2D GetStep(const VRKMathPoint& p) const {
    const VRKMathVector2D sum = m_Grounds.Locate(GetKey(p)).sum;
    const double length = sum.Norm();
    return length > 1e-6 ? m_Hair / length * sum : VRKMathVector2D{};
  }

  // Triangles without width also lie along a straight border whose points were rounded. There the ground
  // ends, or goes on at the same height.
  bool IsWall(const Triangle& triangle) {
    std::array<double, 3> lengths;  // of its sides, seen from above
    for (int k = 0; k < 3; ++k) {
      const VRKMathVector side = triangle[(k + 1) % 3] - triangle[k];
      lengths[k] = std::hypot(side.x, side.y);
      if (lengths[k] == 0 || !m_Grounds.Locate(GetKey(triangle[k])).isThere) return true;
    }
    const auto longest = std::ranges::max_element(lengths) - lengths.begin();
    const VRKMathPoint &a = triangle[longest], &b = triangle[(longest + 1) % 3],
                       &c = triangle[(longest + 2) % 3];
    const double length = lengths[longest], lengthToC = lengths[(longest + 2) % 3];
    const VRKMathPoint middle = Lerp(a, b, 0.5);
    const double x = m_Hair / length * (b.y - a.y), y = m_Hair / length * (a.x - b.x);
    const std::optional<double> right = FindHeight(middle.x + x, middle.y + y),
                                left = FindHeight(middle.x - x, middle.y - y);
    // Above the middle a triangle is at least half as high as at the corner across.
    const double height = std::abs(c.z - Lerp(a, b, lengthToC / length).z) / 2;
    return left && right && std::abs(*left - *right) > height / 2;
  }

  std::optional<double> FindHeight(double x, double y) {
    if (m_Trees.empty())
      for (const VRKIPolyMesh* mesh : m_Meshes) m_Trees.emplace_back(*mesh);
    for (const VRKPolyTriangleTree& tree : m_Trees)
      if (const auto hits = tree.GetVerticalHits(x, y); !hits.empty()) return hits[0].point.z;
    return {};
  }

  const std::vector<const VRKIPolyMesh*>& m_Meshes;
  std::vector<VRKPolyTriangleTree> m_Trees;  // by mesh, once a height is asked for
  double m_Hair = 0;
  VRKHTable_K_D<Place, Ground> m_Grounds;         // at all triangles without width
  VRKHTable_K_D<Place, VRKMathVector2D> m_Steps;  // at walls
};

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
    for (const VRKIPolyMesh* mesh : m_Meshes) {
      const int before = static_cast<int>(points.size()) - 1;  // vertices of a mesh count from 1
      for (const int v : mesh->GetVertexIterator()) {
        const VRKMathPoint p = mesh->GetVertexPosition(v);
        points.push_back(p);
        steps.push_back(walls.Get(p));
        builder.AddVertex(VRKMathPoint2D{p.x, p.y} + steps.back());
      }
      for (const int t : mesh->GetTriangleIterator()) {
        const auto [a, b, c] = mesh->GetTriangle(t);
        builder.AddFace(before + a, before + b, before + c);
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
    merged = MakeMesh(points, builder.GetTriangles());
    return S_OK;
  }

 private:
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
