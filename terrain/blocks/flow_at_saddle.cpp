#include "blocks/flow_at_saddle.h"

#include "blocks/saddle_wedges.h"

using FlowAtSaddle = VRKPolyFlowAtSaddleOperImpl;
using Kind = VRKPolyCriticalMorseIndexOperator;

HRESULT FlowAtSaddle::Run() {
  if (PrepareOperators() < 0) return E_FAIL;
  std::vector<int> saddles;
  for (const int vertex : m_Mesh.GetVertexIterator()) {
    int kind = Kind::Undetermined;
    if (const HRESULT status = m_CriticalOpe->GetIndex(vertex, kind); status < 0) return status;
    if (kind == Kind::Saddle || kind == Kind::BoundarySaddle) saddles.push_back(vertex);
  }
  return TraceFlows(saddles);
}

HRESULT FlowAtSaddle::Run(std::span<const int> vertices) {
  return PrepareOperators() < 0 ? E_FAIL : TraceFlows(vertices);
}

HRESULT FlowAtSaddle::PrepareOperators() {
  m_Flows.clear();
  const auto fail = [&](const char* text) {
    m_Run.Print("Run", text);
    return E_FAIL;
  };
  if (!m_RingOpe) m_RingOpe = &m_OwnRingOpe;
  if (!m_RingOpe->IsComputed() && m_RingOpe->Run() < 0) return fail(" : error in RingOpe::Run");
  if (!m_CriticalOpe) m_CriticalOpe = &m_OwnCriticalOpe;
  if (!m_CriticalOpe->IsComputed() && m_CriticalOpe->Run() < 0) return fail(" : error in m_CriticalOpe->Run");
  if (!m_FlowOpe.IsComputed()) {
    m_FlowOpe.SetIndexOpe(m_CriticalOpe);
    if (m_FlowOpe.Init() < 0) return fail(" : error in  m_FlowOpe->Init");
  }
  m_FlowOpe.m_StartOnBoundary = true;
  return m_FlowOpe.IsComputed() ? S_OK : E_FAIL;  // a lent operator was interrupted
}

HRESULT FlowAtSaddle::TraceFlows(std::span<const int> vertices) {
  for (const int vertex : vertices) {
    std::vector<Flow_t> flows;
    if (const HRESULT status = FindFlows(vertex, flows); status < 0) return status;
    m_Flows[vertex] = std::move(flows);
  }
  for (auto& [vertex, flows] : m_Flows)
    for (Flow_t& flow : flows)
      if (m_FlowOpe.Run(vertex, flow.m_Slope, flow.m_Down, flow.m_Path) < 0) return E_FAIL;
  return S_OK;
}

HRESULT FlowAtSaddle::FindFlows(int saddle, std::vector<Flow_t>& flows) const {
  const VRKPolyVertexSlopeOperator& slopeOpe = *m_FlowOpe.GetVertexSlopeOpe();
  const VRKPolyRingDecomposition ring = m_RingOpe->GetDecomposedOneRing(saddle);
  for (const auto& wedge : m_RingOpe->GetWedges(saddle, ring, 0).parts) {
    int kind = Kind::Undetermined;
    if (const HRESULT status = m_CriticalOpe->GetIndex(saddle, kind); status < 0) return status;
    std::vector<Slope> slopes;
    if (const auto wayUp = GetWayUp(wedge, kind); !wayUp.empty())
      slopeOpe.GetSlopesAtVertex(saddle, wayUp, 0, slopes);
    if (!slopes.empty() && !RunsAlongBorder(m_Mesh, slopes[0])) flows.push_back({slopes[0], {}, 0});
  }
  for (const auto& wedge : m_RingOpe->GetWedges(saddle, ring, 1).parts) {
    std::vector<Slope> slopes;
    slopeOpe.GetSlopesAtVertex(saddle, wedge, 1, slopes);
    if (!slopes.empty()) flows.push_back({slopes[0], {}, 1});
  }
  return S_OK;
}
