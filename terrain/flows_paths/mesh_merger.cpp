/*
 * Unites meshes into one that covers the ground of all of them once. Their triangles go into a
 * plane builder, with vertices at walls moved by the steps of StepsFromWalls, and come back cut
 * where they cross. The moves are then undone, crossings get heights from their edges, and
 * vertices at one place become one. A closed polygon is triangulated with the same builder, by its
 * outline instead of faces.
 */
#include "flows_paths/mesh_merger.h"

#include <algorithm>

#include "VRKPolyWatershedMeshMergerOpe.h"
#include "flows_paths/common_places.h"
#include "flows_paths/steps_from_walls.h"
#include "polygon/winding_builder.h"
#include "system/hash_table.h"
#include "system/output.h"

namespace {

// By vertex: the first one at its place, −1 without triangles. Vertices that walls share are there once for
// each of their steps.
std::vector<int> FindFirstsAtPlaces(const std::vector<VRKMathPoint>& points,
                                    const std::vector<std::array<int, 3>>& triangles,
                                    const StepsFromWalls& walls) {
  // Each entry leads to an earlier vertex of its place or to itself, so a chain ends at the first
  // one.
  std::vector<int> firsts(points.size(), -1);
  for (const auto& triangle : triangles)
    for (const int v : triangle) firsts[v] = v;
  const auto join = [&](int a, int b) {
    while (firsts[a] != a) a = firsts[a];
    while (firsts[b] != b) b = firsts[b];
    // The greater number always points to the smaller. Joining 5 with 2 and then 2 with 1 gives
    // the chain 5, 2, 1, which the last loop shortens in rising order: 2 leads to 1, then 5 does
    // too.
    firsts[std::max(a, b)] = std::min(a, b);
  };
  for (const auto& [a, b, c] : triangles)
    for (const auto& [from, to] : {std::pair(a, b), std::pair(b, c), std::pair(c, a)})
      if (walls.AreOnePlace(points[from], points[to])) join(from, to);
  VRKHTable_K_D<StepsFromWalls::Place, int> shared;
  for (int v = 0; v < static_cast<int>(points.size()); ++v) {
    const StepsFromWalls::Place key = StepsFromWalls::GetKey(points[v]);
    // The first vertex with a key enters the table; later ones fail to enter and are joined to it.
    // Unused vertices are kept out by the first test.
    if (firsts[v] >= 0 && walls.IsShared(points[v]) && !shared.Insert(key, v)) join(v, shared.Locate(key));
  }
  for (int& first : firsts)
    if (first >= 0) first = firsts[first];  // increasing: that one is right already
  return firsts;
}

class VRKPolyWatershedMeshMergerImpl final : public VRKPolyWatershedMeshMergerOpe {
 public:
  // The meshes are not owned and must live until Run is done. Null entries are dropped.
  explicit VRKPolyWatershedMeshMergerImpl(std::vector<const VRKIPolyMesh*> meshes)
      : m_Meshes(std::move(meshes)) {
    std::erase(m_Meshes, nullptr);
  }

  HRESULT Run(VRKPolyPtr<VRKIPolyMesh>& merged) override {
    const auto pieces = CopyToCommonPlaces(m_Meshes);
    const StepsFromWalls walls(pieces);
    VRKPolyPolygonWNBuilder2D builder;
    // Kept in step with the numbers of the builder: vertex n has its true place in points[n] and
    // its move in steps[n].
    std::vector<VRKMathPoint> points;  // by vertex of the builder
    std::vector<VRKMathVector2D> steps;
    const auto add = [&](const VRKMathPoint& p, const VRKMathVector2D& step) {
      points.push_back(p);
      steps.push_back(step);
      return builder.AddVertex(VRKMathPoint2D{p.x, p.y} + step);
    };
    for (const auto& mesh : pieces) {
      // In the builder. Vertices that no triangle uses stay out: they are no points of the ground.
      std::vector<int> numbers(static_cast<std::size_t>(mesh->GetMaxVertexIndex()) + 1, 0);
      // For now 1 marks a vertex in use; the next loop puts its number in the builder there
      // instead.
      for (const int t : mesh->GetTriangleIterator())
        for (const int v : mesh->GetTriangle(t)) numbers[v] = 1;
      for (const int v : mesh->GetVertexIterator()) {
        if (numbers[v] == 0) continue;
        const VRKMathPoint p = mesh->GetVertexPosition(v);
        numbers[v] = add(p, walls.Get(p));
      }
      for (const int t : mesh->GetTriangleIterator()) {
        const StepsFromWalls::Triangle triangle = mesh->GetTrianglePositions(t);
        std::array<int, 3> corners = mesh->GetTriangle(t);
        for (int k = 0; k < 3; ++k) {
          corners[k] = numbers[corners[k]];
          const VRKMathVector2D step = walls.Get(triangle, k);
          // At a wall the same vertex may need another step in this triangle. It is then added
          // once more with that step, and MakeMesh joins the two again.
          if (step != steps[corners[k]]) corners[k] = add(triangle[k], step);
        }
        builder.AddFace(corners[0], corners[1], corners[2]);
      }
    }
    // Where two meshes overlap the winding number is 2, and the ground is still taken once.
    if (builder.Run([](int winding) { return winding > 0; }) < 0) {
      VRKHVMOutput::GetOut() << "VRKPolyWatershedMeshMergerImpl::Run : error in OverlayOper.Run\n";
      return E_FAIL;
    }
    for (const auto& [position, from, to, t] : builder.GetNewVertices()) {
      // The move is undone in proportion: with steps of 0 and 0.4 in x at the ends, a crossing at
      // t = 0.25 goes back by 0.1. Heights of 10 and 20 give 12.5 there. Steps are not stored for
      // crossings, so both ends must be vertices added above.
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
    const std::vector<int> firsts = FindFirstsAtPlaces(points, triangles, walls);
    const VRKPolyPtr<VRKIPolyMesh> mesh = VRKIPolyMesh::New();
    mesh->Reserve(static_cast<int>(points.size()), static_cast<int>(triangles.size()));
    std::vector<int> numbers(points.size(), 0);
    // The first of a place has the smaller number, so its vertex in the mesh exists by the time a
    // later one asks for it.
    for (int v = 0; v < static_cast<int>(points.size()); ++v)
      if (firsts[v] >= 0) numbers[v] = firsts[v] < v ? numbers[firsts[v]] : mesh->AddVertex(points[v]);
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

// Corners grows by the points where the line crosses itself, and the triangles may refer to these.
// It is unchanged when the builder fails.
std::optional<std::vector<std::array<int, 3>>> TriangulateClosedPolygon(
    std::vector<VRKMathPoint2D>& corners) {
  VRKPolyPolygonWNBuilder2D builder;
  const int count = static_cast<int>(corners.size());
  for (const VRKMathPoint2D& corner : corners) builder.AddVertex(corner);
  // The remainder closes the line: of four corners the last is joined to corner 0.
  for (int i = 0; i < count; ++i) builder.AddBar(i, (i + 1) % count);
  // Parts that turn either way count. The line (0,0), (2,2), (2,0), (0,2) has two halves with
  // opposite turns; both are kept, and their crossing (1,1) becomes corner 4.
  if (builder.Run([](int winding) { return winding != 0; }) < 0) return std::nullopt;
  for (const auto& crossing : builder.GetNewVertices()) corners.push_back(crossing.position);
  return builder.GetTriangles();
}
