/*
 * Cuts a copy of some terrain triangles along given paths. Add translates each step to the copy's
 * numbers and keeps it as a chord across a triangle or a segment along an edge. Cut then hands
 * them to the subdivision and fetches the edges that FindPieces may not flood across. So the paths
 * have to be added before Cut, and the pieces asked for after it.
 */
#include "flows_paths/catchment_cut.h"

#include <algorithm>

#include "VRKPolyRingOperator.h"
#include "blocks/vertex_height.h"
#include "watershed/basins.h"

// The copy is made while m_Mesh is initialised, and the subdivision takes that mesh and m_Run, so
// the order in which the members are declared matters.
CatchmentCut::CatchmentCut(const VRKIPolyMesh& terrain, const VRKPolyDropPathOnTerrainOperatorPriv& drop,
                           const std::vector<int>& triangles, const OperatorRun& caller)
    : m_Drop(drop),
      m_Mesh(m_Copy.Run(terrain, triangles)),
      m_NewTriangles(static_cast<std::size_t>(terrain.GetMaxTriangleIndex()) + 1),
      m_Caller(caller),
      m_ComplexConvex(*m_Mesh, m_Run) {
  // Counts on the copy numbering its triangles in the order of the list: for {8, 3}, triangle 8
  // becomes 1 and 3 becomes 2. 0 means outside the part.
  for (std::size_t i = 0; i < triangles.size(); ++i) m_NewTriangles[triangles[i]] = static_cast<int>(i) + 1;
}

// The same point on the copy; none for a point with a vertex outside it.
std::optional<PathPoint> CatchmentCut::Localise(PathPoint point) const {
  PointPos& position = point.m_Pos;
  if (position.m_Kind == PointPos::OnVertex) {
    position.m_Index = m_Copy.GetNewVertex(position.m_Index);
    return position.m_Index != 0 ? std::optional(point) : std::nullopt;
  }
  if (position.m_Kind != PointPos::OnEdge) return std::nullopt;
  position.m_VertexI = m_Copy.GetNewVertex(position.m_VertexI);
  position.m_VertexJ = m_Copy.GetNewVertex(position.m_VertexJ);
  return position.m_VertexI != 0 && position.m_VertexJ != 0 ? std::optional(point) : std::nullopt;
}

void CatchmentCut::Add(const std::vector<PathElem>& path) {
  for (const PathElem& element : path) Add(element);
}

void CatchmentCut::Add(const PathElem& element) {
  const std::optional<PathPoint> from = Localise(element.m_Start), to = Localise(element.m_End);
  // Both ends of an edge can be in the copy without the edge itself, when only a triangle outside
  // the part has it.
  const auto isInside = [&](const std::optional<PathPoint>& point) {
    return point && (point->m_Pos.m_Kind == PointPos::OnVertex ||
                     m_Mesh->IsEdge(point->m_Pos.m_VertexI, point->m_Pos.m_VertexJ));
  };
  if (!isInside(from) || !isInside(to) || from->m_Point == to->m_Point) return;
  if (element.m_Type == PathElem::AcrossTriangle) {
    // The ends may lie on the rim of the part while the triangle between them is outside it; such
    // a chord is dropped.
    const int triangle = m_NewTriangles[element.m_Triangle];
    if (triangle != 0) m_Chords.push_back({triangle, *from, *to});
    return;
  }
  const std::pair<int, int> edge = m_Drop.GetEdgeOfElem(element);
  const int a = m_Copy.GetNewVertex(edge.first), b = m_Copy.GetNewVertex(edge.second);
  if (!m_Mesh->IsEdge(a, b)) return;
  // The edge is stored in the order of its ends' positions, whichever way the path runs; m_From
  // and m_To keep the direction of the path.
  const bool isUp =
      VRKPolyRingOperator::LocalCmpPoint(m_Mesh->GetVertexPosition(a), m_Mesh->GetVertexPosition(b));
  m_Segments.push_back({isUp ? std::pair{a, b} : std::pair{b, a}, *from, *to});
}

HRESULT CatchmentCut::Cut() {
  const auto fail = [&](int code, const char* text) { return m_Caller.Fail(code, "BuildSubdivision", text); };
  const auto addPoints = [&](const auto& steps) {
    return std::all_of(steps.begin(), steps.end(), [&](const auto& step) {
      return m_ComplexConvex.AddPointOnEdge(step.m_From) >= 0 &&
             m_ComplexConvex.AddPointOnEdge(step.m_To) >= 0;
    });
  };
  // Points of chords and segments alike go in before the polygons are made, so that these have
  // them on their sides. Chords follow before the triangulation, segments after it.
  if (!addPoints(m_Chords) || !addPoints(m_Segments)) return fail(27, " : error in AddPointOnEdge");
  if (m_ComplexConvex.MakePolygon() < 0) return fail(30, " : error in MakePolygon");
  for (const Chord_t& chord : m_Chords)
    if (m_ComplexConvex.AddEdgeInTriangle(chord.m_Triangle, chord.m_From, chord.m_To) < 0)
      return fail(27, " : error in AddEdgeInTriangle");
  std::map<int, std::vector<int>> subTriangles;
  if (m_ComplexConvex.Triangulate(subTriangles) < 0) return fail(29, " : error in triangulate");
  for (const Segment_t& segment : m_Segments)
    if (m_ComplexConvex.AddSegmentOnEdge(segment.m_From, segment.m_To, segment.m_Edge) < 0)
      return fail(27, " : error in AddSegmentOnEdge");
  if (m_ComplexConvex.GetForbiddenEdges(m_ForbiddenEdges) < 0)
    return fail(31, " : error in ConvexComplex.GetForbiddenEdges");
  return S_OK;
}

std::vector<std::vector<int>> CatchmentCut::FindPieces() const {
  VRKPolyWatershedBoundaryOpe flood(*m_Mesh, m_ForbiddenEdges, m_Run);
  std::vector<std::vector<int>> pieces;
  // One flood serves all seeds; a triangle that yields an empty set starts no piece.
  for (const int t : m_Mesh->GetTriangleIterator())
    if (std::vector<int> piece = flood.FillTriangleSet({t}); !piece.empty())
      pieces.push_back(std::move(piece));
  return pieces;
}

void CatchmentCut::RestoreHeights(const VRKIPolyMesh& terrain) {
  // Copied vertices count from 1, and the loop ends at the first number without an old vertex. The
  // subdivision restores heights only after these are set.
  for (int v = 1; const int old = m_Copy.GetOldVertex(v); ++v)
    SetHeight(*m_Mesh, v, terrain.GetVertexPosition(old).z);
  m_ComplexConvex.RestoreHeights(1e-12);
}
