#include "blocks/contrib_vertex_slope.h"

#include <algorithm>

#include "VRKPolyRingOperator.h"
#include "mesh/facet_geometry.h"

// Candidates at one vertex, appended to the caller's list.
class VRKPolyContribVertexSlopeOperator::Search {
 public:
  Search(const VRKPolyContribVertexSlopeOperator& owner, int vertex, int flag, std::vector<Slope>& slopes)
      : m_Owner(owner),
        m_Mesh(owner.m_Mesh),
        m_Vertex(vertex),
        m_Flag(flag),
        m_Position(m_Mesh.GetVertexPosition(vertex)),
        m_Slopes(slopes) {}

  void AddNeighbour(int neighbour) {
    const std::pair edge{m_Vertex, neighbour};
    const bool isFollowed = m_Mesh.IsBoundaryEdge(m_Vertex, neighbour) ||
                            (m_Flag == 0 ? m_Owner.m_RidgeValleyOpe.IsRidgeEdge(edge)
                                         : m_Owner.m_RidgeValleyOpe.IsValleyEdge(edge));
    if (isFollowed) AddEdge(neighbour);
  }

  HRESULT AddTriangle(int triangle) {
    VRKMathVector slope;
    if (const HRESULT status = m_Owner.m_SlopeOpe.GetSlopeAtTriangle(triangle, slope); status < 0)
      return status;
    const int corner = VRKFacetCorner(m_Mesh.GetTriangle(triangle), m_Vertex);
    if (corner < 0) return S_OK;
    const auto [part, whole] = CrossOppositeSide(m_Mesh, triangle, corner, slope);
    if (part < 0) return S_OK;
    if (whole == 0) {  // the line runs along the opposite side: its corner is a way out
      m_ExitCorners.push_back(m_Mesh.GetTriangle(triangle)[(corner + 2) % 3]);
      return S_OK;
    }
    if (part > whole) return S_OK;
    const PathPoint exit = MakePointOnEdge(m_Mesh, triangle, (corner + 1) % 3, part / whole);
    if (!IsWanted(exit.m_Point)) return S_OK;
    m_Slopes.push_back({{StepElem::Triangle, triangle, 0, corner, exit.m_Pos.m_Param, exit.m_Point},
                        m_Flag == 0 ? -slope : slope});
    return S_OK;
  }

  void AddExitCorners() {
    for (const int corner : m_ExitCorners) AddEdge(corner);
  }

 private:
  bool IsWanted(const VRKMathPoint& target) const {
    return VRKPolyRingOperator::LocalCmpPoint(m_Position, target) == (m_Flag == 0);
  }
  void AddEdge(int neighbour) {
    const VRKMathPoint target = m_Mesh.GetVertexPosition(neighbour);
    if (IsWanted(target))
      m_Slopes.push_back({{StepElem::Edge, m_Vertex, neighbour}, (target - m_Position).Normalized()});
  }

  const VRKPolyContribVertexSlopeOperator& m_Owner;
  const VRKIPolyMesh& m_Mesh;
  int m_Vertex, m_Flag;
  VRKMathPoint m_Position;
  std::vector<Slope>& m_Slopes;
  std::vector<int> m_ExitCorners;
};

HRESULT VRKPolyContribVertexSlopeOperator::GetSlopesAtVertex(int vertex, const Wedge_t& wedge, int flag,
                                                             std::vector<Slope>& slopes) const {
  if (flag == 0 || flag == 1) {
    Search search(*this, vertex, flag, slopes);
    for (const auto& element : wedge) {
      if (element.type == 1) search.AddNeighbour(element.index);
      if (element.type == 0)
        if (const HRESULT status = search.AddTriangle(element.index); status < 0) return status;
    }
    search.AddExitCorners();
  }
  return slopes.empty() ? VRKPolyVertexSlopeOperator::GetSlopesAtVertex(vertex, wedge, flag, slopes) : S_OK;
}

HRESULT VRKPolyContribVertexSlopeOperator::GetAllSlopesAtVertex(int vertex, int flag,
                                                                std::vector<Slope>& slopes) const {
  if (flag == 0 || flag == 1) {
    Search search(*this, vertex, flag, slopes);
    VRKRawCollint neighbours;
    m_Mesh.GetVertexNeighborsOfVertex(vertex, neighbours);
    for (const int neighbour : neighbours) search.AddNeighbour(neighbour);
    for (const int triangle : m_Mesh.GetFacetNeighborsOfVertex(vertex))
      if (const HRESULT status = search.AddTriangle(triangle); status < 0) return status;
    search.AddExitCorners();
    std::stable_sort(slopes.begin(), slopes.end(),
                     [&](const Slope& a, const Slope& b) { return IsSteeper(flag, a, b); });
  }
  return slopes.empty() ? VRKPolyVertexSlopeOperator::GetAllSlopesAtVertex(vertex, flag, slopes) : S_OK;
}
