/*
 * Builds the flow graph of a terrain in fixed steps: slopes and edges, flows of the triangles,
 * valleys, the flows passed on along them, and last the ways of water from the outlets. Each step
 * reads what the one before has left, and the valley graph writes into the result. Slope, edge and
 * drop operators may be set before Run and then serve in place of own ones; the first two are only
 * lent, the drop operator is owned.
 */
#include "VRKPolyWatershedFlowGraphOpe.h"
#include "blocks/drop_path.h"
#include "flows_paths/slope_operators.h"
#include "flows_paths/triangle_flows.h"
#include "flows_paths/valley_graph.h"

namespace {

class VRKPolyWatershedFlowGraphOpeImpl final : public VRKPolyWatershedFlowGraphOpe {
 public:
  VRKPolyWatershedFlowGraphOpeImpl(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance)
      : m_Mesh(terrain), m_Tolerance(tolerance) {}

  void SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) override {
    // Null leaves the one set before in place.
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
    const auto slopes = std::make_shared<SlopeOperators>(m_Mesh, m_Tolerance, m_SlopeOpe, m_RidgeValleyOpe);
    if (slopes->Run() < 0) return E_FAIL;
    // Not computed is no failure: the caller gets S_OK with a null graph and has to test for that.
    if (!slopes->AreComputed()) return S_OK;
    const auto result = std::make_shared<VRKPolyWatershedFlowGraph>();
    if (ComputeTriangleFlows(m_Mesh, slopes->GetSlopes(), *result) < 0) return E_FAIL;

    // Once initialised a drop path keeps what it has read, so one that is given waits until nothing else can
    // fail on a bad mesh.
    VRKPolyDropPathOnTerrainOperatorImpl ownFlowOpe(m_Mesh, m_Tolerance);
    ownFlowOpe.ChangeSlopeTestStatus(false);
    VRKPolyDropPathOnTerrainOperator& drop = m_GivenFlowOpe ? *m_GivenFlowOpe : ownFlowOpe;
    // A given operator that is already computed, as on a second Run, is used as it is and goes on
    // with the slopes it was initialised with.
    if (!drop.IsComputed() && InitFlowOpe(drop, slopes) < 0) return E_FAIL;
    if (!drop.IsComputed()) return S_OK;

    ValleyGraph valleys(m_Mesh, *result);
    valleys.AddValleys(slopes->GetEdges());
    valleys.PropagateFlows(m_FlowMode);
    constexpr int kDescending = VRKPolyDropPathOnTerrainOperator::kDescending;
    const auto trace = [&](int vertex, const auto& isPassed, ValleyGraph::Path_t& path) {
      // One that is given may let water go on by where it comes from: its ways are followed to their ends.
      return m_GivenFlowOpe ? m_GivenFlowOpe->Run(vertex, kDescending, path)
                            : ownFlowOpe.Run(vertex, kDescending, isPassed, path);
    };
    if (valleys.AddOutletPaths(valleys.FindOutlets(), trace, [](ValleyGraph::Path_t&&) {}) < 0) return E_FAIL;
    // Handed out only now, so a run that stops early never shows a half filled graph.
    graph = result;
    return S_OK;
  }

 private:
  HRESULT InitFlowOpe(VRKPolyDropPathOnTerrainOperator& drop, const std::shared_ptr<SlopeOperators>& slopes) {
    drop.SetSlopeOpe(&slopes->GetSlopes());
    drop.SetRidgeValleyOpe(&slopes->GetEdges());
    // The given operator outlives Run and was passed plain pointers into the slopes, so they are
    // kept alive here. The own one ends with Run, before the slopes do.
    if (m_GivenFlowOpe) m_SlopesOfGivenFlowOpe = slopes;
    return drop.Init();
  }

  const VRKIPolyMesh& m_Mesh;
  const VRKTolerance m_Tolerance;
  VRKPolySteepestSlopeOperator* m_SlopeOpe = nullptr;  // lent
  VRKPolyRidgeValleyOperator* m_RidgeValleyOpe = nullptr;
  // Declared before the operator and so destroyed after it.
  std::shared_ptr<SlopeOperators> m_SlopesOfGivenFlowOpe;            // which goes on reading them
  std::unique_ptr<VRKPolyDropPathOnTerrainOperator> m_GivenFlowOpe;  // serves instead of an own one
  int m_FlowMode = 0;
};

}  // namespace

std::unique_ptr<VRKPolyWatershedFlowGraphOpe> VRKPolyWatershedFlowGraphOpe::CreateInstance(
    const VRKIPolyMesh& terrain, const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyWatershedFlowGraphOpeImpl>(terrain, tolerance);
}
