/*
 * Lists the steepest ways out of a vertex, uphill for flag 0 and downhill for flag 1. Both queries
 * build a Search that appends to the caller's list: it goes through edges and triangles, noting
 * the corners where a triangle's steepest line ends, and AddExitCorners then turns these into
 * edges. That call must come last, because it compares the corners with the edges found before. If
 * the list is still empty at the end, the base class answers instead.
 */
#include "blocks/contrib_vertex_slope.h"

#include <algorithm>
#include <set>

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
        m_Slopes(slopes),
        m_NbBefore(slopes.size()) {}

  void AddNeighbour(int neighbour) {
    const std::pair edge{m_Vertex, neighbour};
    // A border edge passes for both flags. The direction is tested only in AddEdge, so a valley
    // edge that climbs from this vertex is dropped there.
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
    // The same slope vector serves both flags, so a crossing tells only that the steepest line
    // passes through this triangle. Whether it leaves on the wanted side is decided by IsWanted at
    // the exit point.
    const std::optional<double> param = CrossOppositeSide(m_Mesh, triangle, corner, slope);
    if (!param) return S_OK;  // the line runs along the opposite side and never enters
    if (*param < -kWeightResolution || *param > 1 + kWeightResolution) return S_OK;
    // The opposite side starts at the next corner: for corner 2 that is (2 + 1) % 3 = 0.
    const PathPoint exit = MakeExit(m_Mesh, triangle, (corner + 1) % 3, *param);
    if (exit.m_Pos.m_Kind == PointPos::OnVertex)
      m_ExitCorners.push_back(exit.m_Pos.m_Index);
    else if (IsWanted(exit.m_Point))
      m_Slopes.push_back({{StepElem::Triangle, triangle, 0, corner, exit.m_Pos.m_Param, exit.m_Point},
                          m_Flag == 0 ? -slope : slope});
    return S_OK;
  }

  // Several triangles may lead to one corner, and its edge may have been followed already.
  void AddExitCorners() {
    // Holds the far ends of edges that this search appended, not of those the caller had. If two
    // triangles both end at corner 7, the first insert adds its edge and the second does nothing.
    // Such an edge need be neither border, ridge nor valley.
    std::set<int> reached;
    for (std::size_t i = m_NbBefore; i < m_Slopes.size() && !m_ExitCorners.empty(); ++i)
      if (m_Slopes[i].m_Elem.m_Type == StepElem::Edge) reached.insert(m_Slopes[i].m_Elem.m_Other);
    for (const int corner : m_ExitCorners)
      if (reached.insert(corner).second) AddEdge(corner);
  }

 private:
  bool IsWanted(const VRKMathPoint& target) const {
    // LocalCmpPoint is true when its first point is the lower one, so flag 0 keeps targets above
    // the vertex and flag 1 the others.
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
  std::size_t m_NbBefore;
  std::vector<int> m_ExitCorners;  // at which a triangle's steepest line ends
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
  // The whole list is tested: entries that the caller passed in also keep the base class from
  // being asked.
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
    // Sorts the entries from before the call along with the new ones.
    std::stable_sort(slopes.begin(), slopes.end(),
                     [&](const Slope& a, const Slope& b) { return IsSteeper(flag, a, b); });
  }
  return slopes.empty() ? VRKPolyVertexSlopeOperator::GetAllSlopesAtVertex(vertex, flag, slopes) : S_OK;
}
