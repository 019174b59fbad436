#include "VRKPolyWatershedFlowGraphOpe.h"
#include "blocks/drop_path.h"
#include "flows_paths/triangle_flows.h"
#include "flows_paths/valley_graph.h"

namespace {

class VRKPolyWatershedFlowGraphOpeImpl final : public VRKPolyWatershedFlowGraphOpe {
 public:
  VRKPolyWatershedFlowGraphOpeImpl(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance)
      : m_Mesh(terrain),
        m_OwnSlopeOpe(terrain, tolerance),
        m_OwnRidgeValleyOpe(terrain, tolerance),
        m_FlowOpe(VRKPolyDropPathOnTerrainOperator::CreateInstance(terrain, tolerance)) {
    m_FlowOpe->ChangeSlopeTestStatus(false);
  }

  void SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) override {
    if (slopes) m_SlopeOpe = slopes;
  }
  void SetRidgeValleyOpe(VRKPolyRidgeValleyOperator* edges) override {
    if (edges) m_RidgeValleyOpe = edges;
  }
  void SetRingOpe(std::unique_ptr<VRKPolyRingOperator>) override {}
  void SetFlowOpe(std::unique_ptr<VRKPolyDropPathOnTerrainOperator> drop) override {
    if (drop) m_FlowOpe = std::move(drop);
  }
  void SetFlowMode(int mode) override { m_FlowMode = mode; }

  HRESULT Run(std::shared_ptr<VRKPolyWatershedFlowGraph>& graph) override {
    graph.reset();
    if (RunSubOperators() < 0) return E_FAIL;
    if (!m_FlowOpe->IsComputed()) return S_OK;
    const auto result = std::make_shared<VRKPolyWatershedFlowGraph>();
    if (ComputeTriangleFlows(m_Mesh, *m_SlopeOpe, *result) < 0) return E_FAIL;
    ValleyGraph valleys(m_Mesh, *result);
    valleys.AddValleys(*m_RidgeValleyOpe);
    valleys.PropagateFlows(m_FlowMode);
    const auto trace = [&](int vertex, ValleyGraph::Path_t& path) {
      return m_FlowOpe->Run(vertex, VRKPolyDropPathOnTerrainOperator::kDescending, path);
    };
    if (valleys.AddOutletPaths(valleys.FindOutlets(), trace, [](ValleyGraph::Path_t&&) {}) < 0) return E_FAIL;
    graph = result;
    return S_OK;
  }

 private:
  // Each needs the one before it; one that was interrupted has not computed and stops the rest.
  HRESULT RunSubOperators() {
    if (!m_SlopeOpe->IsComputed() && m_SlopeOpe->Run() < 0) return E_FAIL;
    if (!m_SlopeOpe->IsComputed()) return S_OK;
    m_OwnRidgeValleyOpe.SetSlopeOpe(m_SlopeOpe);
    if (!m_RidgeValleyOpe->IsComputed() && m_RidgeValleyOpe->Run() < 0) return E_FAIL;
    if (!m_RidgeValleyOpe->IsComputed() || m_FlowOpe->IsComputed()) return S_OK;
    m_FlowOpe->SetSlopeOpe(m_SlopeOpe);
    m_FlowOpe->SetRidgeValleyOpe(m_RidgeValleyOpe);
    return m_FlowOpe->Init();
  }

  const VRKIPolyMesh& m_Mesh;
  VRKPolySteepestSlopeOperatorImpl m_OwnSlopeOpe;
  VRKPolyRidgeValleyOperatorImpl2 m_OwnRidgeValleyOpe;
  VRKPolySteepestSlopeOperator* m_SlopeOpe = &m_OwnSlopeOpe;  // own or lent
  VRKPolyRidgeValleyOperator* m_RidgeValleyOpe = &m_OwnRidgeValleyOpe;
  std::unique_ptr<VRKPolyDropPathOnTerrainOperator> m_FlowOpe;  // own or taken over
  int m_FlowMode = 0;
};

}  // namespace

std::unique_ptr<VRKPolyWatershedFlowGraphOpe> VRKPolyWatershedFlowGraphOpe::CreateInstance(
    const VRKIPolyMesh& terrain, const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyWatershedFlowGraphOpeImpl>(terrain, tolerance);
}
