// Watershed lines climb from the saddles; those that run into one another are cut. Water runs down from them.
#include <algorithm>
#include <tuple>

#include "blocks/saddle_wedges.h"
#include "watershed/segmentation.h"

using Segmentation = VRKPolyWatershedSegmentationOperatorImpl;
using Kind = VRKPolyCriticalMorseIndexOperator;

static constexpr std::size_t kUsualLength = 64;  // of a path, in steps

HRESULT Segmentation::TracingWatershed(Data&) {
  const VRKPolyWatershedTimer timer("VRKPolyWatershedSegmentationOperatorImpl::TracingWatershed");
  m_Run.Begin("TracingWatershed");
  AtomicMarks isVisited;
  isVisited.Reset(m_TiltedTerrain->GetMaxVertexIndex() + 1);
  for (const Saddle_t& saddle : m_Saddles) isVisited.Set(saddle.m_Vertex);
  std::vector<std::vector<Reach_t>> reaches(m_Saddles.size());
  if (!m_Run.ForEach(m_Saddles, "TraceOpe", true, [&](const Saddle_t& saddle) {
        TraceAscents(saddle.m_Vertex, isVisited,
                     reaches[static_cast<std::size_t>(&saddle - m_Saddles.data())]);
      }))
    return S_OK;
  for (std::vector<Reach_t>& found : reaches)
    std::move(found.begin(), found.end(), std::back_inserter(m_Reaches));
  std::stable_sort(m_Reaches.begin(), m_Reaches.end(),
                   [](const Reach_t& a, const Reach_t& b) { return a.m_Start < b.m_Start; });
  timer.Stop();
  return S_OK;
}

bool Segmentation::IsSaddle(int vertex) const {
  const int kind = GetKind(vertex);
  return kind == Kind::Saddle || kind == Kind::BoundarySaddle;
}

// Those beside which water runs into different pits, the steepest first, and those along the border. A line
// that comes to a vertex without one climbs on by the steepest way; at the border it may end.
std::vector<Slope> Segmentation::FindWaysUp(int vertex) const {
  const std::vector<Slope> all = m_FlowOpe->GetSlopesAtVertices().GetAll(vertex, 0);
  std::vector<Slope> ways;
  for (const Slope& way : all)
    if (RunsAlongBorder(*m_TiltedTerrain, way) || m_Parting->DividesPits(vertex, way)) ways.push_back(way);
  if (IsSaddle(vertex))
    AddWaysThroughWedges(vertex, ways);
  else if (ways.empty() && !all.empty() && !m_TiltedTerrain->IsBoundaryVertex(vertex))
    ways.push_back(all[0]);
  return ways;
}

// At least one line climbs from a saddle through each run of higher neighbours.
void Segmentation::AddWaysThroughWedges(int saddle, std::vector<Slope>& ways) const {
  const VRKPolyRingDecomposition ring = m_RingOpe->GetDecomposedOneRing(saddle);
  for (const auto& wedge : m_RingOpe->GetWedges(saddle, ring, 0).parts) {
    std::vector<Slope> slopes;
    if (const auto wayUp = GetWayUp(wedge, GetKind(saddle)); !wayUp.empty())
      m_FlowOpe->GetVertexSlopeOpe()->GetSlopesAtVertex(saddle, wayUp, 0, slopes);
    const auto isTaken = [&](const Slope& slope) {
      return std::any_of(ways.begin(), ways.end(),
                         [&](const Slope& way) { return way.m_Direction == slope.m_Direction; });
    };
    if (!slopes.empty() && std::none_of(slopes.begin(), slopes.end(), isTaken) &&
        !RunsAlongBorder(*m_TiltedTerrain, slopes[0]))
      ways.push_back(slopes[0]);
  }
}

// Climbs from vertex to vertex, from each once. Water runs on along the border, and so does the line where it
// parts; there is nothing to cut, until the line leaves the border again.
void Segmentation::TraceAscents(int saddle, AtomicMarks& isVisited, std::vector<Reach_t>& reaches) const {
  std::vector<int> waiting{saddle};
  std::vector<PathElem> path;  // grows once; what is kept takes no more than it needs
  path.reserve(kUsualLength);
  const auto visit = [&](int vertex) {
    if (isVisited.TestAndSet(vertex)) waiting.push_back(vertex);
  };
  while (!waiting.empty()) {
    const int vertex = waiting.back();
    waiting.pop_back();
    for (const Slope& way : FindWaysUp(vertex)) {
      if (RunsAlongBorder(*m_TiltedTerrain, way)) {
        visit(way.m_Elem.m_Other);
        continue;
      }
      path.clear();
      if (m_FlowOpe->ClimbToVertex(vertex, way, path) < 0) m_Run.ReportError(kRun);
      if (path.empty()) continue;
      const PointPos& end = path.back().m_End.m_Pos;
      if (end.m_Kind == PointPos::OnVertex) visit(end.m_Index);
      reaches.push_back({vertex, std::vector<PathElem>(path.begin(), path.end())});
    }
  }
}

std::optional<Segmentation::Data::PathFromSaddle> Segmentation::TraceDescent(int saddle,
                                                                             const Slope& descent) const {
  Data::PathFromSaddle path;
  std::vector<PathElem>& elements = path.m_Elements;
  if (m_FlowOpe->Run(saddle, descent, VRKPolyDropPathOnTerrainOperator::kDescending, elements,
                     {.startsOnBoundary = true, .continuesOnBoundary = true}) < 0 ||
      elements.empty())
    return {};
  RestoreHeights(*m_Mesh, elements);  // first, for a level lake is tilted by more than its saddle is high
  const PathPoint& end = elements.back().m_End;
  path.m_Saddle = saddle;
  path.m_Drop = elements.front().m_Start.m_Point.z - end.m_Point.z;
  const int kind = end.m_Pos.m_Kind == PointPos::OnVertex ? GetKind(end.m_Pos.m_Index) : Kind::Undetermined;
  if (kind == Kind::Minimum || kind == Kind::BoundaryMinimum) path.m_Minimum = end.m_Pos.m_Index;
  return path;
}

Segmentation::Reach_t* Segmentation::FindNext(const Reach_t& reach) {
  const PointPos& end = reach.m_Path.back().m_End.m_Pos;
  if (end.m_Kind != PointPos::OnVertex || IsSaddle(end.m_Index)) return nullptr;
  const auto next = std::lower_bound(m_Reaches.begin(), m_Reaches.end(), end.m_Index,
                                     [](const Reach_t& r, int vertex) { return r.m_Start < vertex; });
  return next != m_Reaches.end() && next->m_Start == end.m_Index ? &*next : nullptr;
}

// Up the steepest ways to the next saddle, a peak or the border; unless the whole line is wanted only as far
// as no other line has come.
std::vector<PathElem> Segmentation::JoinReaches(Reach_t& first, bool isWhole) {
  std::vector<PathElem> path;
  for (Reach_t* reach = &first; reach && (isWhole || !reach->m_IsTaken);) {
    Reach_t* const next = FindNext(*reach);
    if (path.empty() && !m_KeepsFlows)
      path = std::move(reach->m_Path);  // nobody asks for it again
    else
      path.insert(path.end(), reach->m_Path.begin(), reach->m_Path.end());
    if (!isWhole) reach->m_IsTaken = true;
    reach = next;
  }
  return path;
}

// Lines that cross an edge at the same point are told of, and all kept.
void Segmentation::ReportCrossings() const {
  std::vector<std::pair<std::pair<int, int>, double>> crossings;
  for (const Reach_t& reach : m_Reaches)
    for (const PathElem& element : reach.m_Path)
      if (const PointPos& start = element.m_Start.m_Pos; start.m_Kind == PointPos::OnEdge)
        crossings.push_back({std::minmax(start.m_VertexI, start.m_VertexJ),
                             start.m_VertexI < start.m_VertexJ ? start.m_Param : 1 - start.m_Param});
  std::sort(crossings.begin(), crossings.end());
  for (std::size_t i = 1; i < crossings.size(); ++i)
    if (crossings[i] == crossings[i - 1]) m_Run.Print("MergeFlows", "interior merge");
}

// Joins the pieces to lines, each piece once: first those from saddles, then those that branch off them.
HRESULT Segmentation::MergeFlows(Data&) {
  const VRKPolyWatershedTimer timer("VRKPolyWatershedSegmentationOperatorImpl::MergeFlows");
  m_Run.Begin("MergeFlows");
  ReportCrossings();
  using Key = std::tuple<bool, double, double, double, double, double, double>;
  std::vector<std::pair<Key, Reach_t*>> starts;
  starts.reserve(m_Reaches.size());
  for (Reach_t& reach : m_Reaches) {
    const VRKMathPoint &p = reach.m_Path[0].m_Start.m_Point, &q = reach.m_Path[0].m_End.m_Point;
    starts.emplace_back(Key{!IsSaddle(reach.m_Start), p.x, p.y, p.z, q.x, q.y, q.z}, &reach);
  }
  std::sort(starts.begin(), starts.end());  // equal ones stand in one list, in their order
  double count = 0;
  for (const auto& [key, start] : starts) {
    if (m_Run.IsInterrupted()) return S_OK;
    m_Run.Progress(count++ / static_cast<double>(starts.size()));
    if (start->m_IsTaken) continue;
    if (m_KeepsFlows) m_KeptFlows.push_back(JoinReaches(*start, true));
    m_Flows.push_back({JoinReaches(*start, false), {}});
  }
  m_Reaches = {};
  timer.Stop();
  return S_OK;
}
