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
        m_OwnFlowOpe(terrain, tolerance) {
    m_OwnFlowOpe.ChangeSlopeTestStatus(false);
  }

  void SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) override {
    if (slopes) m_SlopeOpe = slopes;
  }
  void SetRidgeValleyOpe(VRKPolyRidgeValleyOperator* edges) override {
    if (edges) m_RidgeValleyOpe = edges;
  }
  void SetRingOpe(std::unique_ptr<VRKPolyRingOperator>) override {}
  void SetFlowOpe(std::unique_ptr<VRKPolyDropPathOnTerrainOperator> drop) override {
    if (drop) m_GivenFlowOpe = std::move(drop);
  }
  void SetFlowMode(int mode) override { m_FlowMode = mode; }

  HRESULT Run(std::shared_ptr<VRKPolyWatershedFlowGraph>& graph) override {
    graph.reset();
    if (RunSubOperators() < 0) return E_FAIL;
    if (!m_SlopeOpe->IsComputed() || !m_RidgeValleyOpe->IsComputed() || !GetFlowOpe().IsComputed())
      return S_OK;
    const auto result = std::make_shared<VRKPolyWatershedFlowGraph>();
    if (ComputeTriangleFlows(m_Mesh, *m_SlopeOpe, *result) < 0) return E_FAIL;
    ValleyGraph valleys(m_Mesh, *result);
    valleys.AddValleys(*m_RidgeValleyOpe);
    valleys.PropagateFlows(m_FlowMode);
    constexpr int kDescending = VRKPolyDropPathOnTerrainOperator::kDescending;
    const auto trace = [&](int vertex, const auto& isPassed, ValleyGraph::Path_t& path) {
      // One that is given may let water go on by where it comes from: its ways are followed to their ends.
      return m_GivenFlowOpe ? m_GivenFlowOpe->Run(vertex, kDescending, path)
                            : m_OwnFlowOpe.Run(vertex, kDescending, isPassed, path);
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
    if (!m_RidgeValleyOpe->IsComputed() || GetFlowOpe().IsComputed()) return S_OK;
    GetFlowOpe().SetSlopeOpe(m_SlopeOpe);
    GetFlowOpe().SetRidgeValleyOpe(m_RidgeValleyOpe);
    return GetFlowOpe().Init();
  }
  VRKPolyDropPathOnTerrainOperator& GetFlowOpe() { return m_GivenFlowOpe ? *m_GivenFlowOpe : m_OwnFlowOpe; }

  const VRKIPolyMesh& m_Mesh;
  VRKPolySteepestSlopeOperatorImpl m_OwnSlopeOpe;
  VRKPolyRidgeValleyOperatorImpl2 m_OwnRidgeValleyOpe;
  VRKPolySteepestSlopeOperator* m_SlopeOpe = &m_OwnSlopeOpe;  // own or lent
  VRKPolyRidgeValleyOperator* m_RidgeValleyOpe = &m_OwnRidgeValleyOpe;
  VRKPolyDropPathOnTerrainOperatorImpl m_OwnFlowOpe;
  std::unique_ptr<VRKPolyDropPathOnTerrainOperator> m_GivenFlowOpe;  // serves instead
  int m_FlowMode = 0;
};

}  // namespace

std::unique_ptr<VRKPolyWatershedFlowGraphOpe> VRKPolyWatershedFlowGraphOpe::CreateInstance(
    const VRKIPolyMesh& terrain, const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyWatershedFlowGraphOpeImpl>(terrain, tolerance);
}
