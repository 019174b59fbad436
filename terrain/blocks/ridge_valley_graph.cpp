/*
 * Builds a graph of ridge and valley lines from marked mesh edges and, on request, prolongs their
 * loose ends along flow paths. A run first builds a graph from the edges alone. The extension
 * finds the loose ends in that graph, traces a path from each, filters the paths and builds a
 * second graph in place of the first; the list of loose ends carries the paths from stage to
 * stage. An interruption ends the run with S_OK, so IsComputed must be asked whether the graph is
 * the one wanted.
 */
#include <algorithm>
#include <optional>
#include <sstream>
#include <stdexcept>

#include "VRKPolyRidgeValleyGraphOperator.h"
#include "blocks/drop_path.h"
#include "blocks/extension_filters.h"
#include "blocks/graph_builder.h"

namespace {

using Graph = VRKPolyRidgeValleyGraph;

// A loose end of a line and the path that goes on from it.
struct Extremity {
  int vertex;  // of the mesh
  int type;    // ValleyExtension or RidgeExtension
  std::vector<PathElem> path;
};

class VRKPolyRidgeValleyGraphOperatorImpl final : public VRKPolyRidgeValleyGraphOperator {
 public:
  // The edges and the mesh are kept by reference and must outlive the operator, while the
  // tolerance is copied.
  VRKPolyRidgeValleyGraphOperatorImpl(const VRKPolyRidgeValleyOperator& edges, const VRKIPolyMesh& mesh,
                                      const VRKTolerance& tolerance)
      : m_RidgeValleyOpe(edges),
        m_Mesh(mesh),
        m_Tolerance(tolerance),
        m_Run("VRKPolyRidgeValleyGraphOperatorImpl") {}

  HRESULT Run(const ExtensionOptions_t* options) override;
  bool IsComputed() const override { return m_IsComputed; }
  Graph GetGraph() const override { return m_Graph; }
  // A lent operator stays the property of the caller and must live as long as runs use it. Null
  // leaves the present one in place.
  void SetFlowOpe(VRKPolyDropPathOnTerrainOperator* flows) override {
    if (flows) m_FlowOpe = flows;
  }
  void SetObserver(VRKIPolyOperatorObserver* observer) override { m_Run.SetObserver(observer); }

 private:
  // The step must return a value, because it is held while the closing line is printed; stages
  // without a result return 0.
  template <class Step>
  auto Timed(const char* method, const char* text, Step&& step) const;
  HRESULT ExtendGraph(const ExtensionOptions_t& options);
  std::vector<Extremity> FindExtendableExtremities(const ExtensionOptions_t& options) const;
  HRESULT InitFlowOpe();
  HRESULT ComputeExtensions(std::vector<Extremity>& extremities) const;
  void FilterExtension(const ExtensionOptions_t& options, std::vector<Extremity>& extremities) const;
  void AddEdges(RidgeValleyGraphBuilder& builder) const;

  const VRKPolyRidgeValleyOperator& m_RidgeValleyOpe;
  const VRKIPolyMesh& m_Mesh;
  VRKTolerance m_Tolerance;
  OperatorRun m_Run;
  // Made at the first extension that finds no lent operator, then kept, so that later runs can
  // skip its Init.
  std::unique_ptr<VRKPolyDropPathOnTerrainOperator> m_OwnFlowOpe;
  VRKPolyDropPathOnTerrainOperator* m_FlowOpe = nullptr;  // own or lent
  // Replaced only when a build is complete: after a failed or interrupted extension it is still
  // the graph of the edges alone.
  Graph m_Graph;
  bool m_IsComputed = false;
};

// Runs a stage between two lines that say when it starts and how many seconds it took.
template <class Step>
auto VRKPolyRidgeValleyGraphOperatorImpl::Timed(const char* method, const char* text, Step&& step) const {
  m_Run.Print(method, std::string(" : Start ").append(text));
  const VRKechTimer timer;
  auto result = step();
  m_Run.Print(method, std::string(" : End ").append(text).append(" = ").append(
                          std::to_string(timer.GetElapsed() / 1000)));
  return result;
}

// Without options, or with no types in them, the graph of the edges is already the result.
// Otherwise ExtendGraph decides whether the run counts as computed.
HRESULT VRKPolyRidgeValleyGraphOperatorImpl::Run(const ExtensionOptions_t* options) {
  m_Run.Announce();
  m_IsComputed = false;
  RidgeValleyGraphBuilder builder = Timed("RunImpl", "filling RV initial data", [&] {
    RidgeValleyGraphBuilder edges;
    AddEdges(edges);
    return edges;
  });
  m_Graph = Timed("RunImpl", "Build Initial Graph", [&] { return std::move(builder).Build(); });
  if (m_Run.IsInterrupted()) return S_OK;
  if (options && !options->m_Types.empty()) return ExtendGraph(*options);
  m_IsComputed = true;
  return S_OK;
}

void VRKPolyRidgeValleyGraphOperatorImpl::AddEdges(RidgeValleyGraphBuilder& builder) const {
  // The ends are passed with their mesh vertices, since a flow path can later start only from such
  // a number; the points of extension paths pass −1 instead.
  const auto add = [&](const std::vector<VRKPolyRidgeValleyOperator::Edge_t>& edges, int type) {
    for (const auto& edge : edges)
      builder.Add(m_Mesh.GetVertexPosition(edge.vertex1), edge.vertex1,
                  m_Mesh.GetVertexPosition(edge.vertex2), edge.vertex2, 0, type);
  };
  add(m_RidgeValleyOpe.GetRidges(), Graph::Ridge);
  add(m_RidgeValleyOpe.GetValleys(), Graph::Valley);
}

HRESULT VRKPolyRidgeValleyGraphOperatorImpl::ExtendGraph(const ExtensionOptions_t& options) {
  std::vector<Extremity> extremities =
      Timed("ExtendGraph", "FindExtendableExtremities", [&] { return FindExtendableExtremities(options); });
  if (m_Run.IsInterrupted()) return S_OK;
  if (m_Run.GetObserver()) m_Run.GetObserver()->ReportCount(static_cast<std::int64_t>(extremities.size()));
  if (const HRESULT status = Timed("ExtendGraph", "Init Flow ope", [&] { return InitFlowOpe(); }); status < 0)
    return status;
  // Init can return without an error and still leave nothing computed, so the own operator is
  // asked. A lent one is taken as ready.
  const bool isFlowOpeReady = m_FlowOpe != m_OwnFlowOpe.get() || m_OwnFlowOpe->IsComputed();
  if (m_Run.IsInterrupted() || !isFlowOpeReady) return S_OK;
  if (Timed("ExtendGraph", "Compute extension", [&] { return ComputeExtensions(extremities); }) < 0)
    return E_FAIL;
  if (m_Run.IsInterrupted()) return S_OK;
  Timed("ExtendGraph", "filter extension", [&] {
    FilterExtension(options, extremities);
    return 0;
  });
  if (m_Run.IsInterrupted()) return S_OK;

  // Build has used up the first builder, so the edges are added anew. With extensions only they
  // are left out: they then served just to find the loose ends.
  RidgeValleyGraphBuilder builder;
  Timed("ExtendGraph", "filling RV final data", [&] {
    if (!options.m_ExtensionsOnly) AddEdges(builder);
    // Steps across a needle or between vertices at one place may have no length: they add nothing.
    for (const Extremity& extremity : extremities)
      for (const PathElem& step : extremity.path)
        if (!builder.Add(step.m_Start.m_Point, -1, step.m_End.m_Point, -1, 1, extremity.type))
          m_Run.Print("ExtendGraph", ": confused points in same segment - 3!");
    return 0;
  });
  m_Graph = Timed("ExtendGraph", "Build Final Graph", [&] { return std::move(builder).Build(); });
  m_IsComputed = true;
  return S_OK;
}

// Low ends of valleys and high ends of ridges, where a line ends alone. An end that is level counts as low.
std::vector<Extremity> VRKPolyRidgeValleyGraphOperatorImpl::FindExtendableExtremities(
    const ExtensionOptions_t& options) const {
  m_Run.Begin("FindExtendableExtremities");
  std::vector<Extremity> extremities;
  double nbDone = 0;
  for (const Graph::Node_t& node : m_Graph.m_Nodes) {
    if (m_Run.IsInterrupted()) break;
    m_Run.Progress(nbDone++ / static_cast<double>(m_Graph.m_Nodes.size()));
    if (node.m_Arcs.size() != 1) continue;
    const Graph::Arc_t& arc = m_Graph.m_Arcs[node.m_Arcs[0]];
    // The element may name its ends in either order, so the far one is whichever is not this
    // vertex.
    const auto& [a, b] = m_Graph.m_Elements[m_Graph.m_Vertices[node.m_Vertex].m_Elements[0]].m_Ends;
    const Graph::Vertex_t &here = m_Graph.m_Vertices[node.m_Vertex],
                          &far = m_Graph.m_Vertices[a == node.m_Vertex ? b : a];
    const bool isHigh = here.m_Position.z > far.m_Position.z;
    // At equal values the arc counts as a ridge.
    const bool isRidge = arc.m_Types[Graph::Ridge] >= arc.m_Types[Graph::Valley];
    // Goes on only where high and ridge agree. A valley end at 10 with its neighbour at 12 is low
    // and is kept, while a ridge end with the same heights is dropped.
    if (isHigh != isRidge || !options.m_Types.contains(isRidge ? Graph::Ridge : Graph::Valley)) continue;
    extremities.push_back({here.m_MeshVertex, isRidge ? Graph::RidgeExtension : Graph::ValleyExtension, {}});
  }
  return extremities;
}

HRESULT VRKPolyRidgeValleyGraphOperatorImpl::InitFlowOpe() {
  if (!m_FlowOpe) {
    m_OwnFlowOpe = VRKPolyDropPathOnTerrainOperator::CreateInstance(m_Mesh, m_Tolerance);
    m_OwnFlowOpe->ChangeSlopeTestStatus(false);
    m_FlowOpe = m_OwnFlowOpe.get();
  }
  // Its owner has to initialise it; neither Init nor the observer is touched here.
  if (m_FlowOpe != m_OwnFlowOpe.get()) return S_OK;  // lent
  // Set again for each extension, as the observer may have changed since the operator was made.
  m_OwnFlowOpe->SetObserver(m_Run.GetObserver());
  if (m_OwnFlowOpe->IsComputed()) return S_OK;
  const HRESULT status = m_FlowOpe->Init();
  return status < 0 ? m_Run.Fail(kInit, "ExtendGraph", " : error in m_FlowOpe->Init ") : status;
}

HRESULT VRKPolyRidgeValleyGraphOperatorImpl::ComputeExtensions(std::vector<Extremity>& extremities) const {
  m_Run.Begin("ComputeExtensions", "ComputeExtensions");  // callers know this label without the class
  // Shared by all calls of the loop, hence atomic; apart from it a call writes only the path of
  // its own extremity. A failed path is just noted there, and the stage reports the error once at
  // the end.
  std::atomic<HRESULT> status{S_OK};
  m_Run.ForEach(extremities, "RVGraphOpe", false, [&](Extremity& extremity) {
    // Valleys go on with the water and ridges against it, which fits the low and high ends chosen
    // before.
    const int flag = extremity.type == Graph::ValleyExtension ? VRKPolyDropPathOnTerrainOperator::kDescending
                                                              : VRKPolyDropPathOnTerrainOperator::kAscending;
    if (m_FlowOpe->Run(extremity.vertex, flag, extremity.path) < 0) status = E_FAIL;
  });
  if (status < 0) m_Run.ReportError(kRun);
  return status;
}

// Empties or shortens paths but keeps their extremities in the list; an empty path adds no step to
// the final graph.
void VRKPolyRidgeValleyGraphOperatorImpl::FilterExtension(const ExtensionOptions_t& options,
                                                          std::vector<Extremity>& extremities) const {
  const auto print = [&](const char* text, auto value) {
    std::ostringstream line;
    line << text << value;
    m_Run.Print("FilterExtension", line.str());
  };
  m_Run.Begin("FilterExtension");
  print(" : length val   = ", options.m_Length);
  print(" : covering val = ", options.m_Covering);
  print(" : nb extension before filters = ", extremities.size());
  std::optional<CoveringTest> covering;
  // The graph still holds the edges alone at this point, so paths are tested against these lines
  // and not against one another.
  if (options.m_UseCovering) covering.emplace(m_Graph);
  std::unique_ptr<VRKPolySteepestSlopeOperator> slopes;
  if (options.m_UseSlope) {
    slopes = VRKPolySteepestSlopeOperator::CreateInstance(m_Mesh, m_Tolerance);
    // Leaves Run as an exception, unlike the errors of the other stages, which come back as a
    // status.
    if (slopes->Run() < 0) throw std::runtime_error("error in slope ope");
  }

  double nbDone = 0;
  for (auto& [vertex, type, path] : extremities) {
    // Length goes first, so that a path already too short skips the covering test.
    if ((options.m_UseLength && !IsLongerThan(path, options.m_Length)) ||
        (covering && !covering->CoversMoreThan(path, options.m_Covering)))
      path.clear();
    // Follows the length test, so a path that gets shorter here is not measured again.
    if (slopes) TrimAtFlatStep(options.m_Slope, *slopes, path);
    // The paths after this one stay unfiltered, but ExtendGraph asks for the interruption too and
    // stops before it uses them.
    if (m_Run.IsInterrupted()) return;
    m_Run.Progress(nbDone++ / static_cast<double>(extremities.size()));
  }
  // The loop has then reported nothing, so the end of the stage is reported here.
  if (extremities.empty())
    m_Run.Progress(1.0);
  else
    print(" : nb extension after filters = ", extremities.size());  // emptied ones still count
}

}  // namespace

std::unique_ptr<VRKPolyRidgeValleyGraphOperator> VRKPolyRidgeValleyGraphOperator::CreateInstanceNew(
    const VRKPolyRidgeValleyOperator& edges, const VRKIPolyMesh& mesh, const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyRidgeValleyGraphOperatorImpl>(edges, mesh, tolerance);
}
