// How a drop path runs: its starts, its loop and its stops. The single steps stand in drop_path_steps.cpp.
#include "blocks/drop_path.h"
#include "system/error.h"

using DropPath = VRKPolyDropPathOnTerrainOperatorImpl;

HRESULT DropPath::Run(int vertex, int flag, std::vector<PathElem>& path) const {
  return RunGuarded({flag, AtVertex(vertex)}, path, " : error in RunInternal ! ", GetOwnBorderRule());
}

HRESULT DropPath::Run(const VRKMathPoint& point, int triangle, int flag, std::vector<PathElem>& path) const {
  if (!m_Mesh.IsValidTriangle(triangle)) return RefuseStart();
  return RunGuarded({flag, PlaceInTriangle(point, triangle)}, path, " : error in RunInternal ! ",
                    GetOwnBorderRule());
}

// A start without a position passes this test and is left to MoveOntoMesh. If that finds none
// either, RunGuarded still accepts it, and the loop in MainLoop makes no turn for it.
HRESULT DropPath::Run(const PathPoint& start, int flag, std::vector<PathElem>& path) const {
  if (start.m_Pos && !IsOnMesh(m_Mesh, start.m_Pos)) return RefuseStart();  // it could not be moved
  return RunGuarded({flag, MoveOntoMesh(start)}, path, " : error in RunInternal ! ", GetOwnBorderRule());
}

HRESULT DropPath::Run(const std::pair<int, int>& edge, int flag, std::vector<PathElem>& path) const {
  // The walk begins at edge.first with the edge already forced, so MainLoop looks up no slope for
  // that vertex.
  if (!m_Mesh.IsEdge(edge.first, edge.second)) return RefuseStart();
  return RunGuarded({flag, AtVertex(edge.first), {}, edge}, path, " : error in RunInternal !",
                    GetOwnBorderRule());
}

HRESULT DropPath::Run(int vertex, const Slope& first, int flag, std::vector<PathElem>& path) const {
  return Run(vertex, first, flag, path, GetOwnBorderRule());
}

HRESULT DropPath::Run(int vertex, const Slope& first, int flag, std::vector<PathElem>& path,
                      const BorderRule& border) const {
  // A slope whose m_Elem is zero counts as none given. Passed on as it is, it would look like a
  // chosen first slope, and MainLoop would skip its own lookup.
  return RunGuarded({flag, AtVertex(vertex), first.m_Elem ? std::optional(first) : std::nullopt}, path,
                    " : error in RunInternal !", border);
}

HRESULT DropPath::ClimbToVertex(int vertex, const Slope& first, std::vector<PathElem>& path) const {
  // The start may lie on the border, where StopAtVertex would otherwise end the walk before its
  // first step. With endsAtVertex the walk runs to the first vertex that it reaches after at least
  // one step.
  return RunGuarded(
      {.flag = kAscending, .current = AtVertex(vertex), .firstSlope = first, .endsAtVertex = true}, path,
      " : error in RunInternal !", {.startsOnBoundary = true});
}

HRESULT DropPath::Run(int vertex, int flag, const std::function<bool(int vertex)>& isPassed,
                      std::vector<PathElem>& path) const {
  return RunGuarded({.flag = flag, .current = AtVertex(vertex), .isPassed = &isPassed}, path,
                    " : error in RunInternal ! ", GetOwnBorderRule());
}

HRESULT DropPath::Run(const PathPoint& start, int flag, const std::function<bool(int vertex)>& isPassed,
                      std::vector<PathElem>& path, const BorderRule& border) const {
  // Unlike the overload without isPassed, this one takes the start as it stands: a position off
  // the mesh is refused in RunGuarded, not moved.
  return RunGuarded({.flag = flag, .current = start, .isPassed = &isPassed}, path,
                    " : error in RunInternal ! ", border);
}

HRESULT DropPath::RefuseStart() const {
  m_Run.ReportError(kMeshQuery);
  return E_FAIL;
}

// The caller's list may hold other paths, which the rules of this one must not see. An empty one lends the
// room that it has.
HRESULT DropPath::RunGuarded(Walk walk, std::vector<PathElem>& path, const char* text,
                             const BorderRule& border) const {
  const PointPos& start = walk.current.m_Pos;
  if ((start && !IsOnMesh(m_Mesh, start)) || !m_Slopes.KnowsAllVertices()) return RefuseStart();
  walk.border = border;
  const bool isFirst = path.empty();
  if (isFirst) walk.path.swap(path);
  HRESULT status = S_OK;
  try {
    status = RunInternal(walk);
  } catch (const VRKError& error) {
    // Steps recorded before the error are kept: the code below hands them over whatever the
    // status. An exception of another type passes through, and the caller's list then holds just
    // what it held before.
    status = m_Run.Fail(kRun, "Run", std::string(text) + error.what());
  }
  if (isFirst)
    path.swap(walk.path);
  else
    path.insert(path.end(), walk.path.begin(), walk.path.end());
  return status;
}

// Each turn starts at walk.current; the handler for its kind of position moves it to the end of
// the step, and RecordStep stores the stretch from walk.last to there. A current point without a
// position ends the loop.
HRESULT DropPath::MainLoop(Walk& walk) const {
  // Without slopes at vertices, before Init, a walk stops at its start vertex; elsewhere it cannot start.
  const bool isAtVertex = walk.current.m_Pos.m_Kind == PointPos::OnVertex;
  if (!m_IndexOpe || (!m_VertexSlopeOpe && !isAtVertex)) {
    m_Run.ReportError(kNoSubOperator);
    return E_FAIL;
  }
  // With 2 triangles and 4 vertices the limit is 6: the sixth turn still records its step, then
  // the walk fails instead of going on.
  const int limit = m_Mesh.GetNbTriangles() + m_Mesh.GetNbVertices();  // it passes each once
  walk.last = walk.current;
  for (int count = 1; walk.current.m_Pos; ++count) {
    // Cleared in each turn, so that RecordStep notices when no triangle was named and cannot store
    // the one of an earlier step.
    walk.crossedTriangle = 0;
    HRESULT status = S_OK;
    switch (walk.current.m_Pos.m_Kind) {
      case PointPos::OnVertex: {
        const int vertex = walk.current.m_Pos.m_Index;
        // Asked before the tests that stop the walk, so the caller hears of a joined path even
        // where the vertex is also a minimum or maximum.
        if (walk.isPassed && (*walk.isPassed)(vertex)) return kHasJoined;
        if (walk.endsAtVertex && !walk.path.empty()) return S_OK;
        if (StopAtVertex(vertex, walk)) return S_OK;
        // Must come after StopAtVertex, which looks for slopes at the vertex only while no first
        // slope is set.
        if (!walk.firstSlope && !walk.forcedEdge) {
          Slope slope;
          // Finding no way on is an ordinary end, not a failure: the steps so far stand.
          if (GetSlopeAtVertex(vertex, walk, slope) < 0 || !slope.m_Elem) return S_OK;
          walk.firstSlope = slope;
        }
        status = HandleOnVertex(walk);
        break;
      }
      case PointPos::OnEdge:
        status = HandleOnEdge(walk);
        if (status < 0) m_Run.ReportError(kRun);
        break;
      default:
        status = HandleOnTriangle(walk);
    }
    bool isOver = false;
    if (status >= 0) status = RecordStep(walk, isOver);
    if (status < 0 || isOver) return status;
    if (count >= limit) return m_Run.Fail(kEndlessPath, "MainLoop", " : Too many elt in path - abord ");
  }
  return S_OK;
}

// The walk is over when the step would lead back to where the one before it began. Among vertices at one
// point, where steps have no length, that is the same vertex.
HRESULT DropPath::RecordStep(Walk& walk, bool& isOver) const {
  const bool startsInside = walk.last.m_Pos.m_Kind == PointPos::InTriangle;
  // No position means that the walk leaves the mesh through walk.exit. Either it goes on from an
  // end of that border edge, or this step ends on the edge and is the last.
  if (!walk.current.m_Pos && walk.border.continuesOnBoundary) MoveToEndOfBorder(walk);
  const PathPoint end = walk.current.m_Pos ? walk.current : PathPoint{walk.current.m_Point, walk.exit};
  const int type = startsInside ? PathElem::AcrossTriangle : GetElemType(walk.last, end);
  if (type == PathElem::AcrossTriangle && walk.crossedTriangle == 0) {
    m_Run.Print("MainLoop", " : invalid triangle num");
    return E_FAIL;
  }
  if (!walk.path.empty()) {
    const PathPoint &before = walk.path.back().m_Start, &here = walk.path.back().m_End;
    // After a step from A to B, one back to A is not recorded, so the path ends at B. If A, B and
    // C are vertices at one point, the step from B to C goes on, since its position differs from
    // that of A.
    isOver = end.m_Point == before.m_Point && (here.m_Point != before.m_Point || end.m_Pos == before.m_Pos);
    if (isOver) return S_OK;
  }
  walk.path.push_back({walk.last, end, type, type == PathElem::AcrossTriangle ? walk.crossedTriangle : -1});
  // Needs the old walk.last, so it comes before that is moved on.
  walk.previousDirection = end.m_Point - walk.last.m_Point;
  walk.last = end;
  return S_OK;
}

// From the border edge through which the walk would leave, to its lower (ascending: higher) end.
void DropPath::MoveToEndOfBorder(Walk& walk) const {
  const std::array<int, 3> corners = m_Mesh.GetTriangle(walk.exit.m_Index);
  const int i = corners[walk.exit.m_CornerI], j = corners[walk.exit.m_CornerJ];
  // Descending with i lower gives i, ascending with i lower gives j. The new position keeps
  // MainLoop running, with this vertex as its next start.
  walk.current = AtVertex(IsLower(i, j) == (walk.flag == kDescending) ? i : j);
}

HRESULT DropPath::GetSlopeAtVertex(int vertex, const Walk& walk, Slope& slope) const {
  if (!m_VertexSlopeOpe) return E_FAIL;
  if (m_VertexSlopeOpe->GetFirstSlope(vertex, walk.flag, slope) >= 0) return S_OK;
  m_Run.ReportError(kVertexSlope);
  return E_FAIL;
}

bool DropPath::StopAtVertex(int vertex, const Walk& walk) const {
  if (!m_IndexOpe || !m_VertexSlopeOpe) return true;
  const bool isBoundary = m_Slopes.IsOnBorder(vertex);
  // An empty path means that the walk is still at its start: the exception for the border does not
  // hold for vertices reached later.
  const bool startsHere = walk.border.startsOnBoundary && walk.path.empty();
  if (isBoundary && !walk.border.continuesOnBoundary && !startsHere) return true;

  // On the border the operator's own kinds do not count: there a vertex is regular.
  int kind = VRKPolyCriticalMorseIndexOperator::Regular;
  const bool hasKind = !isBoundary || m_IndexOpe != m_OwnIndexOpe.get();
  // On the border a failed lookup is tolerated; inside the terrain it throws.
  if (hasKind && m_IndexOpe->GetIndex(vertex, kind) < 0 && !isBoundary) {
    m_Run.Fail(kVertexSlope, "StopAtVertex", " : error in GetVertexIndex");
    throw VRKInternalError("error in GetVertexIndex ", "VRKPolyDropPathOnTerrainOperatorImpl");
  }
  const bool isDescending = walk.flag == kDescending;
  if (kind == (isDescending ? VRKPolyCriticalMorseIndexOperator::Minimum
                            : VRKPolyCriticalMorseIndexOperator::Maximum))
    return true;
  // A first slope set beforehand lifts this last test, but not the ones for the border and for
  // extremes above.
  return !walk.firstSlope && !(isDescending ? HasDownSlopes(vertex) : HasUpSlopes(vertex));
}
