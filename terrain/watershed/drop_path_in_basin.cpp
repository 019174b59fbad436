/*
 * Traces drop paths on a copy of the mesh with the record's tilted heights and keeps each to the
 * basin where it starts. InitInternal first collects the frontier edges and their vertices, on
 * which the walk depends. RunInternal then stores the basin as the walk's context, runs the
 * inherited MainLoop and cuts the loops out of the finished path. GetSlopeAtVertex and IsFollowed
 * bring the basin and the frontiers into the inherited walk.
 */
#include "watershed/drop_path_in_basin.h"

#include <algorithm>

#include "blocks/vertex_height.h"
#include "mesh/mesh_copy.h"

using DropInBasin = VRKPolyDropPathInBasinOperatorImpl;

std::unique_ptr<VRKPolyDropPathOnTerrainOperator> VRKPolyDropPathOnTerrainOperator::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& tolerance, const VRKPolyWatershedSegmentationData_t& data,
    VRKPolyPtr<VRKIPolyMesh>& tiltedMesh) {
  // The heights go onto a copy, so the caller's mesh keeps its own. The operator shares the copy
  // with tiltedMesh, but holds the record by reference, so the record must outlive it.
  const VRKPolyPtr<VRKIPolyMesh> copy = VRKPolyMeshCopier::Copy(mesh);
  for (const int v : copy->GetVertexIterator())
    SetHeight(*copy, v, VRKPolyWatershedSegmentationData_t::GetHeight(data.m_TiltedHeights, v));
  auto drop = std::make_unique<DropInBasin>(copy, tolerance, data);
  drop->ChangeSlopeTestStatus(false);  // cutting leaves triangles without area
  tiltedMesh = copy;
  return drop;
}

HRESULT DropInBasin::InitInternal() {
  m_BoundaryEdges.RemoveAll();
  m_IsBoundaryVertex.assign(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, false);
  for (const auto& frontier : m_Data.m_Frontiers)
    for (const auto& [a, b] : frontier.m_ChainEdges) {
      if (!m_Mesh.IsValidVertex(a) || !m_Mesh.IsValidVertex(b)) return E_FAIL;  // a record of another mesh
      // The smaller index comes first, so an edge is one entry whichever way a frontier runs along
      // it. IsFollowed looks up its pair as given and relies on the same order.
      m_BoundaryEdges.Insert(std::minmax(a, b), true);
      m_IsBoundaryVertex[a] = m_IsBoundaryVertex[b] = true;
    }
  return VRKPolyDropPathOnTerrainOperatorImpl::InitInternal();
}

int DropInBasin::GetBasin(int triangle) const {
  // An index outside the table and a triangle with basin 0 both give −1, so callers have one value
  // to test for no basin.
  const bool isKnown = triangle > 0 && triangle < static_cast<int>(m_Data.m_TriangleBasins.size());
  const int basin = isKnown ? m_Data.m_TriangleBasins[triangle] : 0;
  return basin != 0 ? basin : -1;
}

// −1 for a vertex between several basins.
int DropInBasin::GetContext(const PointPos& start) const {
  if (start.m_Kind != PointPos::OnVertex) return GetBasin(start.m_Index);
  int basin = -1;
  for (const int t : m_Mesh.GetFacetNeighborsOfVertex(start.m_Index)) {
    const int found = GetBasin(t);
    // Triangles without a basin do not count: basins 4, none, 4 round a vertex give 4, while 4 and
    // 7 give −1.
    if (found == -1 || found == basin) continue;
    if (basin != -1) return -1;
    basin = found;
  }
  return basin;
}

// A given first slope is not used: the basin decides.
HRESULT DropInBasin::RunInternal(Walk& walk) const {
  const PointPos& start = walk.current.m_Pos;
  walk.context = GetContext(start);
  // Such a start is no error: the walk ends before its first step. A start off the vertices goes
  // on even with context −1, and then no basin limits its slopes.
  if (start.m_Kind == PointPos::OnVertex && walk.context == -1) return S_OK;
  walk.firstSlope.reset();
  const HRESULT status = MainLoop(walk);
  if (status == S_OK) RemoveLoops(walk.path);  // else the way on may hold the other end of one
  return status;
}

HRESULT DropInBasin::GetSlopeAtVertex(int vertex, const Walk& walk, Slope& slope) const {
  if (walk.context == -1 || !m_IsBoundaryVertex[vertex])
    return VRKPolyDropPathOnTerrainOperatorImpl::GetSlopeAtVertex(vertex, walk, slope);
  const auto isInBasin = [&](const StepElem& step) {
    if (step.m_Type == StepElem::Triangle) return GetBasin(step.m_Index) == walk.context;
    // One side in the basin is enough, so the path may run along a frontier.
    const auto [t, u] = m_Mesh.GetEdgeTrianglePair(step.m_Index, step.m_Other);
    return GetBasin(t) == walk.context || GetBasin(u) == walk.context;
  };
  return m_VertexSlopeOpe->GetSlopeAtVertexInCell(vertex, isInBasin, walk.flag, slope);
}

bool DropInBasin::IsFollowed(const std::pair<int, int>& edge, int flag) const {
  return m_BoundaryEdges.Find(edge) || VRKPolyDropPathOnTerrainOperatorImpl::IsFollowed(edge, flag);
}

// Copies the steps one by one into kept and, when one comes back to an earlier place, drops what
// lies between. With starts at vertices 5, 8, 9 and 5 again, the fourth step finds place 0,
// empties kept and becomes its first step.
void DropInBasin::RemoveLoops(std::vector<PathElem>& path) const {
  // Where the first step of the path that is kept starts at a vertex, starts inside an edge, or starts at a
  // vertex and runs along an edge. Entries of steps that were cut out since are recognised by their key.
  enum Place { AtVertex, InsideEdge, AlongEdge };
  using Key = std::pair<int, std::pair<int, int>>;
  const auto keysOf = [&](const PathElem& step) {
    const std::pair<int, int> start = GetEdgeOfPosition(step.m_Start), along = GetEdgeOfElem(step);
    const bool isAtVertex = step.m_Start.m_Pos.m_Kind == PointPos::OnVertex;
    return isAtVertex ? std::array{Key{AtVertex, start}, Key{AlongEdge, along}}
                      : std::array{Key{InsideEdge, start}, Key{InsideEdge, start}};
  };
  VRKHTable_K_D<Key, int> places;
  std::vector<PathElem> kept;
  const auto find = [&](const Key& key) {
    const int* place = places.Find(key);
    // Cutting leaves old entries in the table. A place beyond the end of kept, or one where a step
    // with other keys now stands, therefore counts as not found.
    if (key.second == std::pair{-1, -1} || !place || *place >= static_cast<int>(kept.size())) return -1;
    const auto keys = keysOf(kept[*place]);
    return keys[0] == key || keys[1] == key ? *place : -1;
  };

  for (PathElem step : path) {
    const std::pair<int, int> start = GetEdgeOfPosition(step.m_Start);
    const int last = static_cast<int>(kept.size()) - 2;  // the step just before is no loop
    if (step.m_Start.m_Pos.m_Kind == PointPos::OnVertex) {
      const int atVertex = find({AtVertex, start}), onEdge = find({InsideEdge, GetEdgeOfElem(step)});
      // If both kinds of return are found, the earlier place wins, as it cuts out the longer
      // detour.
      if (atVertex != -1 && atVertex <= last && (onEdge == -1 || atVertex < onEdge)) {
        kept.resize(static_cast<std::size_t>(atVertex));
      } else if (onEdge != -1 && onEdge <= last) {
        // The path crossed this edge before and now runs along it, so the step is made to start at
        // the old crossing.
        step.m_Start = kept[onEdge].m_Start;
        kept.resize(static_cast<std::size_t>(onEdge));
      }
    } else if (step.m_Start.m_Pos.m_Kind == PointPos::OnEdge) {
      const int along = find({AlongEdge, start});
      if (along != -1 && along <= last) {
        // The reverse case: an earlier step ran along the edge that is now met inside. It is cut
        // short here and stays, hence the + 1.
        kept[along].m_End = step.m_Start;
        kept.resize(static_cast<std::size_t>(along) + 1);
      }
    }
    // A key that is still valid keeps its earlier place, so a later return cuts back to the first
    // visit.
    for (const Key& key : keysOf(step))
      if (find(key) == -1) places.Update(key, static_cast<int>(kept.size()));
    kept.push_back(step);
  }
  path = std::move(kept);
}
