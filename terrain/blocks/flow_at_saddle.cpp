/*
 * Finds the first slope of each path at a saddle, then lets the drop path operator trace the paths
 * in parallel. Both runs first bring the ring, kind and drop path operators up to date, in that
 * order, because each relies on the former. The flows found go into m_Flows, whose elements the
 * tracing then fills in place. An interruption gives S_OK with IsComputed() false, so callers must
 * look at both.
 */
#include "blocks/flow_at_saddle.h"

#include "blocks/saddle_wedges.h"

using FlowAtSaddle = VRKPolyFlowAtSaddleOperImpl;
using DropPath = VRKPolyDropPathOnTerrainOperatorImpl;
using Kind = VRKPolyCriticalMorseIndexOperator;

void FlowAtSaddle::SetObserver(VRKIPolyOperatorObserver* observer) {
  m_Run.SetObserver(observer);
  m_OwnRingOpe.SetObserver(observer);
  m_OwnCriticalOpe.SetObserver(observer);
  m_OwnFlowOpe.SetObserver(observer);
}

HRESULT FlowAtSaddle::Run() {
  if (PrepareOperators() < 0) return E_FAIL;
  if (!AreOperatorsReady()) return S_OK;
  std::vector<int> saddles;
  const HRESULT status = FindSaddles(saddles);
  return status < 0 ? status : TraceFlows(saddles);
}

HRESULT FlowAtSaddle::Run(std::span<const int> vertices) {
  if (PrepareOperators() < 0) return E_FAIL;
  return AreOperatorsReady() ? TraceFlows(vertices) : S_OK;
}

// Each needs the one before it; one that was interrupted has not computed and stops the rest.
HRESULT FlowAtSaddle::PrepareOperators() {
  m_Flows.clear();
  m_IsComputed = false;
  const auto fail = [&](const char* text) {
    m_Run.Print("Run", text);
    return E_FAIL;
  };
  if (!m_RingOpe->IsComputed() && m_RingOpe->Run() < 0) return fail(" : error in RingOpe::Run");
  if (!m_RingOpe->IsComputed()) return S_OK;
  if (!m_CriticalOpe->IsComputed() && m_CriticalOpe->Run() < 0) return fail(" : error in m_CriticalOpe->Run");
  if (!m_CriticalOpe->IsComputed()) return S_OK;
  if (m_FlowOpe->IsComputed()) return S_OK;
  // The own drop path has to use the same kinds as this operator, which may be lent ones; a lent
  // drop path keeps its own setting.
  if (m_FlowOpe == &m_OwnFlowOpe) m_OwnFlowOpe.SetIndexOpe(m_CriticalOpe);
  return m_FlowOpe->Init() < 0 ? fail(" : error in  m_FlowOpe->Init") : S_OK;
}

HRESULT FlowAtSaddle::FindSaddles(std::vector<int>& saddles) const {
  for (const int vertex : m_Mesh.GetVertexIterator()) {
    int kind = Kind::Undetermined;
    if (const HRESULT status = m_CriticalOpe->GetIndex(vertex, kind); status < 0) return status;
    if (kind == Kind::Saddle || kind == Kind::BoundarySaddle) saddles.push_back(vertex);
  }
  return S_OK;
}

HRESULT FlowAtSaddle::TraceFlows(std::span<const int> vertices) {
  m_Run.Begin();
  // The entry is made even if no slope is found. A vertex that is given twice gets its flows
  // twice, as FindFlows appends.
  for (const int vertex : vertices)
    if (const HRESULT status = FindFlows(vertex, m_Flows[vertex]); status < 0) return status;

  // The pointers lead into the vectors of m_Flows, so these must not grow until the loop is over.
  // Each body writes the path of its own flow.
  std::vector<std::pair<int, Flow_t*>> flows;
  for (auto& [vertex, atVertex] : m_Flows)
    for (Flow_t& flow : atVertex) flows.emplace_back(vertex, &flow);
  std::atomic<HRESULT> status{S_OK};
  const DropPath::BorderRule border{true, m_ContinuesOnBoundary};
  m_IsComputed = m_Run.ForEach(flows, "FlowAtSaddle", true, [&](const std::pair<int, Flow_t*>& start) {
    const auto& [vertex, flow] = start;
    if (m_FlowOpe->Run(vertex, flow->m_Slope, flow->m_Down, flow->m_Path, border) < 0) status = E_FAIL;
  });
  // An interruption drops all flows, since some paths would be missing. A failed path does not
  // stop the others: the flows stay, but the run does not count as computed.
  if (!m_IsComputed) m_Flows.clear();  // interrupted
  m_IsComputed = m_IsComputed && status >= 0;
  return status;
}

HRESULT FlowAtSaddle::FindFlows(int saddle, std::vector<Flow_t>& flows) const {
  const VRKPolyRingDecomposition ring = m_RingOpe->GetDecomposedOneRing(saddle);
  // Ascents go first, which gives the order promised for m_Flows.
  if (m_HasAscents)
    if (const HRESULT status = FindAscents(saddle, ring, flows); status < 0) return status;
  for (const auto& wedge : m_RingOpe->GetWedges(saddle, ring, 1).parts) {
    std::vector<Slope> slopes;
    m_FlowOpe->GetVertexSlopeOpe()->GetSlopesAtVertex(saddle, wedge, 1, slopes);
    if (!slopes.empty()) flows.push_back({slopes[0], {}, 1});
  }
  return S_OK;
}

HRESULT FlowAtSaddle::FindAscents(int saddle, const VRKPolyRingDecomposition& ring,
                                  std::vector<Flow_t>& flows) const {
  int kind = Kind::Undetermined;
  if (const HRESULT status = m_CriticalOpe->GetIndex(saddle, kind); status < 0) return status;
  for (const auto& wedge : m_RingOpe->GetWedges(saddle, ring, 0).parts) {
    std::vector<Slope> slopes;
    // Without a way up the slopes stay empty, and the wedge is passed over by the test below.
    if (const auto wayUp = GetWayUp(wedge, kind); !wayUp.empty())
      m_FlowOpe->GetVertexSlopeOpe()->GetSlopesAtVertex(saddle, wayUp, 0, slopes);
    // Only ascents are dropped for running along the border; descents are kept there.
    if (!slopes.empty() && !RunsAlongBorder(m_Mesh, slopes[0])) flows.push_back({slopes[0], {}, 0});
  }
  return S_OK;
}
