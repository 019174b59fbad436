#pragma once

#include <array>
#include <optional>
#include <unordered_map>
#include <vector>

#include "mesh/mesh.h"
#include "mesh_tools/triangle_tree.h"
#include "system/hash_table.h"

// Seen from above the foot and the top of a wall are one line, which can have one height only. While meshes
// are laid over each other, each vertex of a wall steps aside by a hair, towards the ground or roof around
// it. Where several walls meet, these may lie on several sides, as where houses touch at a corner: triangles
// then share the vertex, but not its steps.
class StepsFromWalls {
 public:
  using Triangle = std::array<VRKMathPoint, 3>;
  using Place = std::array<double, 3>;

  explicit StepsFromWalls(const std::vector<VRKPolyPtr<VRKIPolyMesh>>& meshes);  // borrowed

  // The same for all meshes, so that they stay joined where a wall passes from one to the next.
  static Place GetKey(const VRKMathPoint& p) { return {p.x, p.y, p.z}; }

  VRKMathVector2D Get(const VRKMathPoint& p) const { return m_Vertices.Locate(GetKey(p)).step; }
  // An edge that ends at a wall turns a little with its step. Where another mesh has a part of that edge
  // only, the two cross beside its end: such points are one.
  bool AreOnePlace(const VRKMathPoint& p, const VRKMathPoint& q) const {
    return std::max(std::abs(p.x - q.x), std::abs(p.y - q.y)) <= 10 * m_Hair && std::abs(p.z - q.z) <= m_Rise;
  }
  bool IsShared(const VRKMathPoint& p) const { return m_Vertices.Locate(GetKey(p)).grounds; }
  // The same, unless the vertex is shared: then towards what the triangle bounds. Between the foot and the
  // top of a wall a corner goes as far from the one's step to the other's.
  VRKMathVector2D Get(const Triangle& triangle, int corner) const;

 private:
  struct Ground {  // or roof, from wall to wall round a vertex
    double height;
    double turn, halfWidth;  // of its middle from the x axis, and from there to its ends, in radians
  };
  struct Vertex {
    VRKMathVector2D step;
    const std::vector<Ground>* grounds = nullptr;  // at all heights, if it is shared
  };

  template <class Visit>
  void ForEachTriangle(Visit&& visit) const;
  // Joined with those of the same height that it touches.
  static void AddGround(std::vector<Ground>& grounds, const Triangle& triangle, int corner);
  const Ground* FindGround(const VRKMathPoint& p) const;
  VRKMathVector2D GetStep(const Ground& ground) const;
  Vertex MakeVertex(const VRKMathPoint& p) const;
  bool IsWall(const Triangle& triangle);
  std::optional<double> FindHeight(double x, double y);

  const std::vector<VRKPolyPtr<VRKIPolyMesh>>& m_Meshes;
  std::vector<VRKPolyTriangleTree> m_Trees;  // by mesh, once a height is asked for
  double m_Hair = 0, m_Rise = 0;             // on the plan, and between heights that count as one
  // By x and y, at all triangles without width.
  std::unordered_map<std::array<double, 2>, std::vector<Ground>, VRKHash> m_Grounds;
  VRKHTable_K_D<Place, Vertex> m_Vertices;  // of walls
};
