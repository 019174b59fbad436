// Which of many drops of water runs farthest. Their ways run together, and along a level shore each drop
// would pass all places below it: so each is followed only to a vertex where another has been, and measured
// from there.
#include <bit>

#include "flows_paths/longest_path.h"

using LongestPath = VRKPolyLongestPathInBasinOperImpl;
using Way = MergedWays::Way;

namespace {

constexpr int kDescending = VRKPolyDropPathOnTerrainOperator::kDescending;
// To the lowest place there.
constexpr VRKPolyDropPathOnTerrainOperatorImpl::BorderRule kAlongBorder{true, true};

double GetLength(const PathElem& step) {
  return step.m_Start.m_Point.DistanceTo(step.m_End.m_Point);
}

// What is kept of a path: whole ones would fill the memory.
struct Trace {
  std::vector<std::pair<int, double>> vertices;  // that it passes, with their distances from its start
  double length = 0;
  PathPoint end;

  explicit Trace(const std::vector<PathElem>& path = {}) {
    for (const PathElem& step : path) {
      const PointPos& start = step.m_Start.m_Pos;
      if (start.m_Kind == PointPos::OnVertex) vertices.emplace_back(start.m_Index, length);
      length += GetLength(step);
      end = step.m_End;
    }
  }
};

}  // namespace

// The ways on from vertices, by the context of the drops that pass them.
class LongestPath::KnownWays {
 public:
  explicit KnownWays(const LongestPath& search) : m_Search(search) {}

  const Way* Find(int vertex, int context) const { return m_Ways.Find({vertex, context}); }
  // Of a drop that has been followed to a vertex in here (0: to its end).
  HRESULT Add(const Trace& trace, int joined, int context, Way& way) {
    const PointPos& end = trace.end.m_Pos;
    if (joined == 0 && end.m_Kind == PointPos::OnVertex) {
      joined = end.m_Index;
      if (!Find(joined, context) && AddEnd(trace.end, context) < 0) return E_FAIL;
    }
    way = joined != 0 ? *Find(joined, context) : Way{-1, 0};
    double before = trace.length;  // of the start
    for (auto passed = trace.vertices.rbegin(); passed != trace.vertices.rend(); ++passed) {
      const auto& [vertex, distance] = *passed;
      way.m_Length += before - distance;
      before = distance;
      if (!m_Ways.Insert({vertex, context}, way)) way = *Find(vertex, context);
    }
    way.m_Length += before;
    return S_OK;
  }

 private:
  // Where drops end. Through merged basins they go on, and leave their own way where they meet the one
  // onwards.
  HRESULT AddEnd(const PathPoint& end, int context) {
    std::vector<PathElem> path{{end, end, PathElem::AlongEdge, -1}};
    Way way;
    if (m_Search.Follow(path, way) < 0) return E_FAIL;
    const int vertex = end.m_Pos.m_Index;
    m_Ways.Insert({vertex, context}, way);
    if (!m_Search.m_MergedWays) return S_OK;
    const std::vector<PathElem> climb = m_Search.m_MergedWays->GetLeg(vertex).m_Climb;  // traced downhill
    for (auto step = climb.rbegin(); step != climb.rend(); ++step) {
      way.m_Length -= GetLength(*step);
      const PointPos& start = step->m_Start.m_Pos;
      if (start.m_Kind == PointPos::OnVertex) m_Ways.Insert({start.m_Index, context}, way);
    }
    return S_OK;
  }

  const LongestPath& m_Search;
  VRKHTable_K_D<std::pair<int, int>, Way> m_Ways;  // by vertex and context
};

// In rounds: the first drop, then one half way between any two that have run, and so on. Each is then near to
// one that is known, and all of a round can run at once.
HRESULT LongestPath::MeasureDrops(std::vector<Drop_t>& drops, const OperatorRun& run, bool mustAllRun) const {
  struct Request {
    Drop_t* drop;
    int context;
    int joined = 0;
    HRESULT status = S_OK;
    Trace trace{};
  };
  KnownWays known(*this);
  std::atomic<unsigned> nbDone{0};
  const std::size_t size = drops.size(), first = std::bit_ceil(size);
  for (std::size_t gap = first; gap > 0 && !run.IsInterrupted(); gap /= 2) {
    std::vector<Request> requests;
    for (std::size_t i = gap == first ? 0 : gap; i < size; i += 2 * gap)
      requests.push_back({&drops[i], m_Drop->GetContext(drops[i].m_Start.m_Pos)});
    const auto follow = [&](Request& request) {
      const auto isKnown = [&](int vertex) {
        if (!known.Find(vertex, request.context)) return false;
        request.joined = vertex;
        return true;
      };
      std::vector<PathElem> path;
      request.status = m_Drop->Run(request.drop->m_Start, kDescending, isKnown, path, kAlongBorder);
      if (request.status < 0) run.ReportError(kRun);
      RestoreHeights(m_Mesh, path);
      request.trace = Trace(path);
      request.drop->m_HasRun = request.status >= 0 && (!path.empty() || request.joined != 0);
      if (!run.IsInterrupted()) run.Progress(nbDone++ / static_cast<double>(size));
    };
    TimedParallelForEach(requests, follow, "FastPathOpe");

    for (const Request& request : requests) {
      if (request.status < 0 && mustAllRun) return E_FAIL;
      if (!request.drop->m_HasRun ||
          known.Add(request.trace, request.joined, request.context, request.drop->m_Way) >= 0)
        continue;
      m_Run.ReportError(24);
      return E_FAIL;
    }
  }
  return S_OK;
}

// No way is longer than measured: where it comes back to itself, the loop is cut out. So those are traced
// whole, from the longest on, that may still win.
HRESULT LongestPath::FindLongest(std::vector<const Drop_t*> drops, LongestPath_t& longest) const {
  const auto isShorter = [](const Drop_t* a, const Drop_t* b) {
    const double lengthA = a->m_Way.m_Length, lengthB = b->m_Way.m_Length;
    return lengthA != lengthB ? lengthA < lengthB : a > b;  // of equal ones the first leads
  };
  std::make_heap(drops.begin(), drops.end(), isShorter);
  for (; !drops.empty() && drops[0]->m_Way.m_Length > (1 + 1e-9) * longest.m_Length; drops.pop_back()) {
    std::vector<PathElem> path;
    Way way;
    m_Drop->Run(
        drops[0]->m_Start, kDescending, [](int) { return false; }, path, kAlongBorder);
    if (!path.empty() && Follow(path, way) < 0) {
      m_Run.ReportError(24);
      return E_FAIL;
    }
    if (!path.empty()) longest.Offer(std::move(path), way.m_Length);
    std::pop_heap(drops.begin(), drops.end(), isShorter);
  }
  return S_OK;
}
