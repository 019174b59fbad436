/*
 * Collects the gentle ground around a water path: from the triangles that the path crosses or
 * follows it spreads to neighbours for as long as their slope stays under a limit. Run turns each
 * path element into one or two triangles, stacks those that are flat enough, and works the stack
 * off through the same test. Steep triangles stop the spread, even where the path itself runs over
 * them. The mesh is held by reference and must outlive the object.
 */
#include <cmath>

#include "VRKPolyWatershedTriangleAroundPathOpe.h"
#include "blocks/given_limits.h"
#include "blocks/path_points.h"
#include "mesh/facet_geometry.h"

namespace {

class VRKPolyWatershedTriangleAroundPathOpeImpl final : public VRKPolyWatershedTriangleAroundPathOpe {
 public:
  VRKPolyWatershedTriangleAroundPathOpeImpl(const VRKIPolyMesh& mesh, double maxSine)
      : m_Mesh(mesh), m_MaxSine(maxSine) {}

  HRESULT Run(const std::vector<PathElem>& path, std::set<int>& triangles) const override {
    std::vector<bool> isVisited(static_cast<std::size_t>(m_Mesh.GetMaxTriangleIndex()) + 1, false);
    std::vector<int> front;
    const auto visit = [&](int t) {
      // Validity is tested first, as the number then serves as an index. Marking on entry keeps a
      // triangle from being stacked twice.
      if (!m_Mesh.IsValidTriangle(t) || isVisited[t] || !IsFlatTriangle(t)) return;
      isVisited[t] = true;
      front.push_back(t);
    };
    for (const PathElem& element : path)
      for (const int t : GetElementTriangles(element)) visit(t);
    while (!front.empty()) {
      const int t = front.back();
      front.pop_back();
      triangles.insert(t);
      for (const int neighbour : m_Mesh.GetTriangleNeighbors(t)) visit(neighbour);
    }
    return S_OK;
  }

 private:
  bool IsFlatTriangle(int t) const {
    const VRKMathVector normal = VRKFacetDoubledArea(m_Mesh.GetTrianglePositions(t)).Normalized();
    // The horizontal part of a unit normal is the sine of the slope: a plane that rises 3 over 4
    // has the normal (−0.6, 0, 0.8), which gives 0.6.
    return std::hypot(normal.x, normal.y) < (1 + kSlopeRounding) * m_MaxSine;
  }

  // One or two: the triangle that an element crosses, or those on the edge that it follows.
  std::array<int, 2> GetElementTriangles(const PathElem& element) const {
    const PointPos &start = element.m_Start.m_Pos, &end = element.m_End.m_Pos;
    if (element.m_Type == PathElem::AcrossTriangle || start.m_Kind == PointPos::InTriangle ||
        end.m_Kind == PointPos::InTriangle)
      return {element.m_Triangle, 0};
    const PointPos& onEdge = start.m_Kind == PointPos::OnEdge ? start : end;
    std::array<int, 2> edge{start.m_Index, end.m_Index};  // of two vertices
    if (onEdge.m_Kind == PointPos::OnEdge) edge = {onEdge.m_VertexI, onEdge.m_VertexJ};
    if (element.m_Type == PathElem::ByEnds) {
      // With one end on edge (4, 7) and the other on vertex 7 the element follows that edge, so
      // the triangles on both sides count; with the other on vertex 9 it crosses its own triangle.
      const auto isOnEdge = [&](const PointPos& position) {
        return position.m_Kind == PointPos::OnVertex &&
               (position.m_Index == edge[0] || position.m_Index == edge[1]);
      };
      if (!isOnEdge(start) && !isOnEdge(end)) return {element.m_Triangle, 0};
    }
    return m_Mesh.GetEdgeTrianglePair(edge[0], edge[1]);
  }

  const VRKIPolyMesh& m_Mesh;
  const double m_MaxSine;
};

}  // namespace

std::unique_ptr<VRKPolyWatershedTriangleAroundPathOpe> VRKPolyWatershedTriangleAroundPathOpe::CreateInstance(
    const VRKTolerance& /*tolerance*/, const VRKIPolyMesh& mesh, double maxSine) {
  return std::make_unique<VRKPolyWatershedTriangleAroundPathOpeImpl>(mesh, maxSine);
}
