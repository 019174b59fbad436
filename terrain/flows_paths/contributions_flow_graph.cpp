/*
 * Gathers the ground that drains to a triangle by following a ready graph of flows between
 * triangles upstream. Run starts at the asked triangle, takes the links into each one found, notes
 * its cumulated coefficient and at last copies the found triangles out of the mesh. The graph is
 * shared and only read; its entries are looked up by the mesh's own triangle numbers, so both must
 * describe the same triangles.
 */
#include "VRKPolyWatershedContributionsOperator.h"
#include "VRKPolyWatershedFlowGraph.h"
#include "mesh/mesh_copy.h"

namespace {

class VRKPolyWatershedContributionsOperator_FlowGraph final
    : public VRKPolyWatershedContributionsOperatorPriv {
 public:
  VRKPolyWatershedContributionsOperator_FlowGraph(const VRKIPolyMesh& mesh,
                                                  std::shared_ptr<const VRKPolyWatershedFlowGraph> graph)
      : VRKPolyWatershedContributionsOperatorPriv(mesh), m_Graph(std::move(graph)) {}
  using VRKPolyWatershedContributionsOperator::Run;

  void SetObserver(VRKIPolyOperatorObserver*) override {}

  HRESULT Run(int triangle, VRKPolyPtr<VRKIPolyMesh>& area, std::map<int, double>& flows) override {
    flows.clear();
    if (!m_Graph || !m_Mesh.IsValidTriangle(triangle) ||
        triangle >= static_cast<int>(m_Graph->m_TriangleFlows.size()))
      return E_FAIL;
    std::vector<int> waiting{triangle}, found;
    std::vector<bool> isVisited(m_Graph->m_TriangleFlows.size());
    isVisited[triangle] = true;
    while (!waiting.empty()) {
      const int t = waiting.back();
      waiting.pop_back();
      found.push_back(t);
      flows[t] = m_Graph->m_TriangleFlows[t].m_CumulatedCoeff;
      for (const auto& link : m_Graph->m_TriangleFlows[t].m_In)
        if (link.m_Triangle > 0 && !isVisited[link.m_Triangle]) {
          // Marked when it is put in line, not when it is taken out: a triangle reached by two
          // links, or by a circle of flows, would otherwise be listed twice.
          isVisited[link.m_Triangle] = true;
          waiting.push_back(link.m_Triangle);
        }
    }
    area = VRKPolyMeshCopyOper().Run(m_Mesh, found);
    return area ? S_OK : E_FAIL;
  }

 private:
  const std::shared_ptr<const VRKPolyWatershedFlowGraph> m_Graph;
};

}  // namespace

std::unique_ptr<VRKPolyWatershedContributionsOperator> VRKPolyWatershedContributionsOperator::CreateInstance(
    const VRKIPolyMesh& mesh, std::shared_ptr<const VRKPolyWatershedFlowGraph> graph) {
  return std::make_unique<VRKPolyWatershedContributionsOperator_FlowGraph>(mesh, std::move(graph));
}
