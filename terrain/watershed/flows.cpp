// Watershed lines climb from the saddles, water runs down from them; lines that run into one another are cut.
#include <algorithm>
#include <tuple>

#include "system/hash_table.h"
#include "watershed/segmentation.h"

using Segmentation = VRKPolyWatershedSegmentationOperatorImpl;
using Kind = VRKPolyCriticalMorseIndexOperator;

HRESULT Segmentation::TracingWatershed(Data&) {
  const VRKPolyWatershedTimer timer("VRKPolyWatershedSegmentationOperatorImpl::TracingWatershed");
  m_FlowOpe->m_StartOnBoundary = true;
  m_Run.Begin("TracingWatershed");
  std::vector<std::vector<Flow_t>> flows(m_Saddles.size());
  if (!m_Run.ForEach(m_Saddles, "TraceOpe", true, [&](const Saddle_t& saddle) {
        TraceAscents(saddle, flows[static_cast<std::size_t>(&saddle - m_Saddles.data())]);
      }))
    return S_OK;
  for (std::vector<Flow_t>& ofSaddle : flows)
    std::move(ofSaddle.begin(), ofSaddle.end(), std::back_inserter(m_Flows));
  const auto key = [](const Flow_t& flow) {
    const VRKMathPoint &p = flow.m_Path[0].m_Start.m_Point, &q = flow.m_Path[0].m_End.m_Point;
    return std::tie(p.x, p.y, p.z, q.x, q.y, q.z);
  };
  std::stable_sort(m_Flows.begin(), m_Flows.end(),
                   [&](const Flow_t& a, const Flow_t& b) { return key(a) < key(b); });
  if (m_KeepsFlows)
    for (const Flow_t& flow : m_Flows) m_KeptFlows.push_back(flow.m_Path);

  m_FlowOpe->m_ContinueOnBoundary = true;
  const bool isComplete =
      m_Run.ForEach(m_Saddles, "TraceOpe", true, [&](Saddle_t& saddle) { TraceDescents(saddle); });
  m_FlowOpe->m_ContinueOnBoundary = false;
  if (!isComplete) return S_OK;
  for (const Saddle_t& saddle : m_Saddles)
    for (const Data::PathFromSaddle& path : saddle.m_Paths)
      m_SaddlesByBottom[path.m_Minimum].emplace(saddle.m_Vertex, path.m_Drop);  // the first path counts
  timer.Stop();
  return S_OK;
}

bool Segmentation::IsSaddle(const PathPoint& point) const {
  if (point.m_Pos.m_Kind != PointPos::OnVertex) return false;
  const int kind = GetKind(point.m_Pos.m_Index);
  return kind == Kind::Saddle || kind == Kind::BoundarySaddle;
}

// A line ends on the next saddle, from which others go on. One that fails is reported and stops those after
// it.
void Segmentation::TraceAscents(const Saddle_t& saddle, std::vector<Flow_t>& flows) const {
  for (const Slope& slope : saddle.m_Ascents) {
    std::vector<PathElem> path;
    const HRESULT status =
        m_FlowOpe->Run(saddle.m_Vertex, slope, VRKPolyDropPathOnTerrainOperator::kAscending, path);
    if (path.empty()) continue;
    if (status < 0) {
      m_Run.ReportError(kRun);
      return;
    }
    path.erase(std::find_if(path.begin() + 1, path.end(),
                            [&](const PathElem& element) { return IsSaddle(element.m_Start); }),
               path.end());
    path.shrink_to_fit();
    flows.push_back({std::move(path), {}});
  }
}

void Segmentation::TraceDescents(Saddle_t& saddle) const {
  std::vector<Data::PathFromSaddle> paths;
  for (const Slope& slope : saddle.m_Descents) {
    Data::PathFromSaddle path;
    const HRESULT status = m_FlowOpe->Run(saddle.m_Vertex, slope,
                                          VRKPolyDropPathOnTerrainOperator::kDescending, path.m_Elements);
    if (path.m_Elements.empty()) continue;
    if (status < 0) {
      m_Run.ReportError(kRun);
      return;
    }
    const PathPoint& end = path.m_Elements.back().m_End;
    path.m_Saddle = saddle.m_Vertex;
    path.m_Drop = path.m_Elements.front().m_Start.m_Point.z - end.m_Point.z;
    const int kind = end.m_Pos.m_Kind == PointPos::OnVertex ? GetKind(end.m_Pos.m_Index) : Kind::Undetermined;
    if (kind == Kind::Minimum || kind == Kind::BoundaryMinimum) path.m_Minimum = end.m_Pos.m_Index;
    path.m_Elements.shrink_to_fit();
    paths.push_back(std::move(path));
  }
  saddle.m_Paths = std::move(paths);
}

// A line is cut where it leaves a vertex by a step that an earlier line has taken: from there on the two are
// one.
HRESULT Segmentation::MergeFlows(Data&) {
  const VRKPolyWatershedTimer timer("VRKPolyWatershedSegmentationOperatorImpl::MergeFlows");
  m_Run.Begin("MergeFlows");
  using Coordinates = std::array<double, 3>;
  const auto coordinatesOf = [](const PathPoint& point) {
    return Coordinates{point.m_Point.x, point.m_Point.y, point.m_Point.z};
  };
  VRKHTable_K_D<std::pair<int, Coordinates>, bool> stepsSeen;
  VRKHTable_K_D<std::pair<std::pair<int, int>, Coordinates>, bool> pointsSeen;
  double count = 0;
  for (Flow_t& flow : m_Flows) {
    const auto isTaken = [&](const PathElem& element) {
      const PointPos& start = element.m_Start.m_Pos;
      if (start.m_Kind == PointPos::OnVertex)
        return !stepsSeen.Insert({start.m_Index, coordinatesOf(element.m_End)}, true);
      if (start.m_Kind == PointPos::OnEdge &&
          !pointsSeen.Insert({std::minmax(start.m_VertexI, start.m_VertexJ), coordinatesOf(element.m_Start)},
                             true))
        m_Run.Print("MergeFlows", "interior merge");
      return false;
    };
    flow.m_Path.erase(std::find_if(flow.m_Path.begin(), flow.m_Path.end(), isTaken), flow.m_Path.end());
    if (m_Run.IsInterrupted()) return S_OK;
    m_Run.Progress(count++ / static_cast<double>(m_Flows.size()));
  }
  timer.Stop();
  return S_OK;
}
