/*
 * Works out how water runs over a terrain, and from which triangles the water of a given one
 * comes. Run takes the flows from triangle to triangle, gathers them in a graph of valley edges,
 * and leads what arrives at inner dead ends on along drop paths that become part of the same
 * graph. GetTributaries needs only the list of triangle flows and walks it against the current.
 * The drop operator must be set and computed before Run.
 */
#include "VRKPolyWatershedTributaryEstimator.h"

#include "flows_paths/slope_operators.h"
#include "flows_paths/triangle_flows.h"
#include "flows_paths/valley_graph.h"

namespace {

class VRKPolyWatershedTributaryEstimatorImpl final : public VRKPolyWatershedTributaryEstimator {
 public:
  VRKPolyWatershedTributaryEstimatorImpl(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance)
      : m_Mesh(terrain), m_Tolerance(tolerance) {}

  // A null leaves the earlier operator in place, here and for the slopes. The two setters after
  // them do take a null: Run then fails for want of a drop operator, or leaves paths as they are
  // for want of an extender.
  void SetRidgeValleyOpe(VRKPolyRidgeValleyOperator* edges) override {
    if (edges) m_RidgeValleyOpe = edges;
  }
  void SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) override {
    if (slopes) m_SlopeOpe = slopes;
  }
  void SetFlowOpe(VRKPolyDropPathOnTerrainOperator* drop) override { m_FlowOpe = drop; }
  void SetPathExtender(const VRKPolyWatershedPathExtender* extender) override { m_PathExtender = extender; }

  HRESULT Run(TributaryGraph_t& result) override {
    result = {};
    if (!m_FlowOpe || !m_FlowOpe->IsComputed()) return E_FAIL;
    SlopeOperators slopes(m_Mesh, m_Tolerance, m_SlopeOpe, m_RidgeValleyOpe);
    if (slopes.Run() < 0) return E_FAIL;
    if (!slopes.AreComputed()) return S_OK;

    VRKPolyWatershedFlowGraph graph;
    if (ComputeTriangleFlows(m_Mesh, slopes.GetSlopes(), graph) < 0) return E_FAIL;
    ValleyGraph valleys(m_Mesh, graph);
    valleys.AddValleys(slopes.GetEdges());
    valleys.PropagateFlows(0);
    std::vector<ValleyGraph::Outlet_t> outlets = valleys.FindOutlets();
    // At the border the water leaves the terrain, so only dead ends inside it are traced.
    std::erase_if(outlets, [&](const auto& outlet) { return m_Mesh.IsBoundaryVertex(outlet.m_Vertex); });
    std::vector<ValleyGraph::Path_t> paths;
    const auto trace = [&](int vertex, const auto& /*isPassed*/, ValleyGraph::Path_t& path) {
      return TraceOutlet(vertex, path);
    };
    const auto keep = [&](ValleyGraph::Path_t&& path) { paths.push_back(std::move(path)); };
    if (valleys.AddOutletPaths(outlets, trace, keep) < 0) return E_FAIL;
    // The valley graph works on these lists, so they may be moved out only after the last path has
    // been added.
    result = {std::move(graph.m_TriangleFlows),     std::move(graph.m_TriangleNodes),
              std::move(graph.m_ValleyEdgeFlows),   std::move(graph.m_EdgeGraph.m_Nodes),
              std::move(graph.m_EdgeGraph.m_Edges), std::move(paths)};
    return S_OK;
  }

  // Walks upstream with a stack. Each triangle is listed once, with the share of the link that
  // reached it first, which also ends the walk where flows run in a circle. The list is added to,
  // not cleared.
  HRESULT GetTributaries(int triangle, const std::vector<TriangleFlow_t>& flows,
                         std::vector<Tributary_t>& tributaries) const override {
    if (triangle < 1 || triangle >= static_cast<int>(flows.size()) || flows[triangle].m_Area < 0)
      return E_FAIL;
    std::vector<bool> isVisited(flows.size());
    isVisited[triangle] = true;
    std::vector<std::pair<int, double>> waiting{{triangle, 1.0}};
    while (!waiting.empty()) {
      const auto [t, fraction] = waiting.back();
      waiting.pop_back();
      double sum = 0;
      int count = 0;
      for (const auto& link : flows[t].m_In)
        if (link.m_Triangle > 0) {
          sum += link.m_Weight;
          ++count;
        }
      for (const auto& link : flows[t].m_In) {
        if (link.m_Triangle <= 0 || isVisited[link.m_Triangle]) continue;
        isVisited[link.m_Triangle] = true;
        // Shares multiply on the way up: weights 3 and 1 give 0.75 and 0.25, and two equal links
        // above the first give 0.375 each. If the weights add up to 0, two links get half each.
        // Links to visited triangles are not followed but still count in the sum.
        waiting.emplace_back(link.m_Triangle, fraction * (sum > 0 ? link.m_Weight / sum : 1.0 / count));
      }
      tributaries.push_back({t, flows[t].m_CumulatedCoeff, fraction});
    }
    return S_OK;
  }

 private:
  // Water that stands in a pit goes on from there: to the extender a step on the spot is a path that ends in
  // it.
  HRESULT TraceOutlet(int vertex, ValleyGraph::Path_t& path) const {
    // Traces may run on several threads at once, each for another outlet, so this method writes
    // only to its own path.
    if (m_FlowOpe->Run(vertex, VRKPolyDropPathOnTerrainOperator::kDescending, path) < 0) return E_FAIL;
    const bool isInPit = path.empty();
    const bool hasLeft = !isInPit && path.back().m_End.m_Pos.m_Kind != PointPos::OnVertex;  // over the border
    if (!m_PathExtender || hasLeft) return S_OK;
    const PathPoint start{m_Mesh.GetVertexPosition(vertex), PointPos::AtVertex(vertex)};
    if (isInPit) path.push_back({start, start});
    if (m_PathExtender->ExtendPath(path) < 0) return E_FAIL;
    // Takes the step on the spot out again, which counts on the extender leaving it in first
    // place.
    if (isInPit) path.erase(path.begin());
    return S_OK;
  }

  const VRKIPolyMesh& m_Mesh;
  const VRKTolerance m_Tolerance;
  VRKPolySteepestSlopeOperator* m_SlopeOpe = nullptr;  // lent, as all of them
  VRKPolyRidgeValleyOperator* m_RidgeValleyOpe = nullptr;
  VRKPolyDropPathOnTerrainOperator* m_FlowOpe = nullptr;
  const VRKPolyWatershedPathExtender* m_PathExtender = nullptr;
};

}  // namespace

std::unique_ptr<VRKPolyWatershedTributaryEstimator> VRKPolyWatershedTributaryEstimator::CreateInstance(
    const VRKIPolyMesh& terrain, const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyWatershedTributaryEstimatorImpl>(terrain, tolerance);
}
