#include "flows_paths/mesh_merger.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>

#include "VRKPolyWatershedMeshMergerOpe.h"
#include "blocks/flat_triangle.h"
#include "mesh_tools/triangle_tree.h"
#include "polygon/winding_builder.h"
#include "system/hash_table.h"
#include "system/output.h"

namespace {

using Triangle = std::array<VRKMathPoint, 3>;
using Place = std::array<double, 3>;

// The same for all meshes, so that they stay joined where a wall passes from one to the next.
Place GetKey(const VRKMathPoint& p) {
  return {p.x, p.y, p.z};
}

// Seen from above the foot and the top of a wall are one line, which can have one height only. While meshes
// are laid over each other, each vertex of a wall steps aside by a hair, towards the ground or roof around
// it. Where several walls meet, these may lie on several sides, as where houses touch at a corner: triangles
// then share the vertex, but not its steps.
class StepsFromWalls {
 public:
  explicit StepsFromWalls(const std::vector<const VRKIPolyMesh*>& meshes) : m_Meshes(meshes) {
    VRKMathBox box;
    ForEachTriangle([&](const Triangle& triangle, const TriangleView& view) {
      for (const VRKMathPoint& p : triangle) {
        box.AddInside(p);
        if (!view.IsFromAbove()) m_Grounds[{p.x, p.y}];
      }
    });
    if (m_Grounds.empty()) return;
    const VRKMathPoint low = box.GetLowLimit(), high = box.GetHighLimit();
    // Some hundred times what the overlay takes for one place.
    m_Hair = 1e-9 * std::max(high.x - low.x, high.y - low.y) +
             1e-12 * std::max(std::hypot(low.x, low.y), std::hypot(high.x, high.y));
    ForEachTriangle([&](const Triangle& triangle, const TriangleView& view) {
      if (!view.IsFromAbove() || view.GetDoubledArea() == 0) return;
      for (int k = 0; k < 3; ++k)
        if (const auto found = m_Grounds.find({triangle[k].x, triangle[k].y}); found != m_Grounds.end())
          AddGround(found->second, triangle, k);
    });
    ForEachTriangle([&](const Triangle& triangle, const TriangleView& view) {
      if (!view.IsFromAbove() && IsWall(triangle))
        for (const VRKMathPoint& p : triangle) m_Vertices.Insert(GetKey(p), MakeVertex(p));
    });
  }

  VRKMathVector2D Get(const VRKMathPoint& p) const { return m_Vertices.Locate(GetKey(p)).step; }

  bool IsShared(const VRKMathPoint& p) const { return m_Vertices.Locate(GetKey(p)).grounds; }

  // The same, unless the vertex is shared: then towards what the triangle bounds. Between the foot and the
  // top of a wall a corner goes as far from the one's step to the other's.
  VRKMathVector2D Get(const Triangle& triangle, int corner) const {
    const VRKMathPoint& p = triangle[corner];
    const Vertex vertex = m_Vertices.Locate(GetKey(p));
    if (!vertex.grounds) return vertex.step;
    const double turn = GetTurnOfLongerSide(triangle, corner);
    const auto getDistance = [&](const Ground& ground) {
      const double beside = std::abs(std::remainder(ground.turn - turn, 2 * VRKPI)) - ground.halfWidth;
      return std::pair(std::max(beside, kSameTurn), std::abs(ground.height - p.z));
    };
    const Ground *foot = nullptr, *top = nullptr;
    for (const Ground& ground : *vertex.grounds) {
      if (ground.height <= p.z && (!foot || getDistance(ground) < getDistance(*foot))) foot = &ground;
      if (ground.height >= p.z && (!top || getDistance(ground) < getDistance(*top))) top = &ground;
    }
    if (!foot || !top) return {};
    const VRKMathVector2D step = GetStep(*foot);
    if (foot == top) return step;
    return step + (p.z - foot->height) / (top->height - foot->height) * (GetStep(*top) - step);
  }

 private:
  struct Ground {  // or roof, from wall to wall round a vertex
    double height;
    double turn, halfWidth;  // of its middle from the x axis, and from there to its ends, in radians
  };
  struct Vertex {
    VRKMathVector2D step;
    const std::vector<Ground>* grounds = nullptr;  // at all heights, if it is shared
  };
  static constexpr double kSameTurn = 1e-6;

  template <class Visit>
  void ForEachTriangle(Visit&& visit) const {
    for (const VRKIPolyMesh* mesh : m_Meshes)
      for (const int t : mesh->GetTriangleIterator()) {
        const Triangle triangle = mesh->GetTrianglePositions(t);
        visit(triangle, TriangleView(triangle));
      }
  }

  static double GetTurn(const VRKMathVector& v) { return std::atan2(v.y, v.x); }

  static double GetTurnOfLongerSide(const Triangle& triangle, int corner) {
    const VRKMathVector next = triangle[(corner + 1) % 3] - triangle[corner],
                        last = triangle[(corner + 2) % 3] - triangle[corner];
    return GetTurn(std::hypot(next.x, next.y) > std::hypot(last.x, last.y) ? next : last);
  }

  // Joined with those of the same height that it touches.
  static void AddGround(std::vector<Ground>& grounds, const Triangle& triangle, int corner) {
    const VRKMathPoint& p = triangle[corner];
    const double first = GetTurn(triangle[(corner + 1) % 3] - p),
                 last = GetTurn(triangle[(corner + 2) % 3] - p),
                 width = std::remainder(last - first, 2 * VRKPI);
    Ground whole{p.z, first + width / 2, std::abs(width) / 2};
    std::erase_if(grounds, [&](const Ground& part) {
      const double turn = std::remainder(part.turn - whole.turn, 2 * VRKPI);
      if (part.height != p.z || std::abs(turn) > whole.halfWidth + part.halfWidth + kSameTurn) return false;
      const double from = std::min(-whole.halfWidth, turn - part.halfWidth),
                   to = std::max(whole.halfWidth, turn + part.halfWidth);
      whole = {p.z, whole.turn + (from + to) / 2, (to - from) / 2};
      return true;
    });
    grounds.push_back(whole);
  }

  // Towards its middle. Where it lies all round, as at the end of a wall that runs out, there is none.
  VRKMathVector2D GetStep(const Ground& ground) const {
    if (ground.halfWidth > VRKPI - kSameTurn) return {};
    return {m_Hair * std::cos(ground.turn), m_Hair * std::sin(ground.turn)};
  }

  const Ground* FindGround(const VRKMathPoint& p) const {
    const std::vector<Ground>& grounds = m_Grounds.at({p.x, p.y});
    const auto found = std::ranges::find(grounds, p.z, &Ground::height);
    return found != grounds.end() ? &*found : nullptr;
  }

  Vertex MakeVertex(const VRKMathPoint& p) const {
    const std::vector<Ground>& grounds = m_Grounds.at({p.x, p.y});
    const Ground* const ground = FindGround(p);
    const bool isShared = grounds.size() > 2 || std::ranges::count(grounds, p.z, &Ground::height) > 1;
    return {ground ? GetStep(*ground) : VRKMathVector2D{}, isShared ? &grounds : nullptr};
  }

  // Triangles without width also lie along a straight border whose points were rounded. There the ground
  // ends, or goes on at the same height.
  bool IsWall(const Triangle& triangle) {
    std::array<double, 3> lengths;  // of its sides, seen from above
    for (int k = 0; k < 3; ++k) {
      const VRKMathVector side = triangle[(k + 1) % 3] - triangle[k];
      lengths[k] = std::hypot(side.x, side.y);
      if (lengths[k] == 0 || !FindGround(triangle[k])) return true;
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
  // By x and y, at all triangles without width.
  std::unordered_map<std::array<double, 2>, std::vector<Ground>, VRKHash> m_Grounds;
  VRKHTable_K_D<Place, Vertex> m_Vertices;  // of walls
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
        const Triangle triangle = mesh->GetTrianglePositions(t);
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
    VRKHTable_K_D<Place, int> shared;
    for (std::size_t i = 0; i < points.size(); ++i) {
      if (numbers[i] == 0) continue;
      numbers[i] = shared.Locate(GetKey(points[i]));
      if (numbers[i] != 0) continue;
      numbers[i] = mesh->AddVertex(points[i]);
      if (walls.IsShared(points[i])) shared.Insert(GetKey(points[i]), numbers[i]);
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
