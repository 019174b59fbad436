/*
 * Leads a path that ends in a bottom on over saddles into further basins, as long as the climb out
 * is no higher than a given depth. Run traces the descents from the saddles and keeps them in two
 * tables, one from bottoms to saddles and one from saddles to their paths, steepest first. The
 * ExtendPath methods read these tables and refuse until Run has finished. One way is found by
 * taking the lowest usable saddle again and again, all ways by a search over every saddle within
 * reach.
 */
#include <algorithm>

#include "blocks/flow_at_saddle.h"
#include "blocks/given_limits.h"
#include "flows_paths/path_pieces.h"
#include "watershed/drop_path_in_basin.h"

namespace {

class VRKPolyWatershedPathExtenderByDepth final : public VRKPolyWatershedPathExtender {
 public:
  VRKPolyWatershedPathExtenderByDepth(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance,
                                      bool lowestSaddleOnly)
      : VRKPolyWatershedPathExtender(tolerance), m_Mesh(mesh), m_LowestSaddleOnly(lowestSaddleOnly) {}

  void SetFlowOpe(VRKPolyDropPathOnTerrainOperator* flowOpe) override {
    // Null is ignored and leaves the former operator. A lent one is not owned and must live until
    // Run is done.
    if (flowOpe) m_FlowOpe = flowOpe;
  }
  void SetIndexOpe(VRKPolyCriticalMorseIndexOperator* indexOpe) override {
    if (indexOpe) m_IndexOpe = indexOpe;
  }
  void SetRingOpe(VRKPolyRingOperator* ringOpe) override {
    if (ringOpe) m_RingOpe = ringOpe;
  }
  void SetObserver(VRKIPolyOperatorObserver* observer) override { m_Run.SetObserver(observer); }

  HRESULT Run(double maxDepth) override;
  HRESULT ExtendPath(std::vector<PathElem_t>& path) const override;
  HRESULT ExtendPath(int bottom, std::vector<FlaggedPathFromSaddle_t>& pieces) const override;
  std::vector<int> GetExtendedBottoms() const override { return {}; }
  void GetBottomToSaddle(BottomToSaddle_t& saddles) const override { saddles = m_BottomToSaddle; }
  void GetPathsFromSaddle(PathsFromSaddle_t& paths) const override;

 private:
  using Path = Data_t::PathFromSaddle;
  // Two ways that meet in a saddle.
  struct Crossing {
    // Both lead into m_PathsFromSaddle and hold until it changes. The climb is stored as a descent
    // to the bottom, like all paths there.
    const Path *climb = nullptr, *descent = nullptr;
  };

  // Own or lent.
  struct SubOperators {
    VRKPolyRingOperator& rings;
    VRKPolyCriticalMorseIndexOperator& kinds;
    VRKPolyDropPathOnTerrainOperatorImpl& drop;
  };

  HRESULT RunSubOperators(const SubOperators& operators) const;
  HRESULT TraceDescents(const SubOperators& operators);
  std::vector<std::pair<double, int>> GetSaddlesByDrop(int bottom) const;
  Crossing FindWayOn(int bottom, const std::set<int>& bottoms) const;
  std::vector<PathPiece> FindWay(int bottom) const;
  std::vector<PathPiece> FindAllWays(int bottom) const;
  HRESULT RefuseBeforeRun() const;

  const VRKIPolyMesh& m_Mesh;
  // Decides between one way and all ways when a bottom is given. A path that is to be extended
  // takes one way in either case.
  const bool m_LowestSaddleOnly;
  OperatorRun m_Run{"VRKPolyWatershedPathExtenderByDepth"};
  VRKPolyRingOperator* m_RingOpe = nullptr;  // lent, as all of them
  VRKPolyCriticalMorseIndexOperator* m_IndexOpe = nullptr;
  VRKPolyDropPathOnTerrainOperator* m_FlowOpe = nullptr;

  // Written by Run.
  double m_MaxDepth = 0;
  BottomToSaddle_t m_BottomToSaddle;
  PathsFromSaddle_t m_PathsFromSaddle;  // without points
};

using ByDepth = VRKPolyWatershedPathExtenderByDepth;

// A second call after a finished one does nothing, even with another depth.
HRESULT ByDepth::Run(double maxDepth) {
  if (m_Run.IsComputed()) {
    m_Run.Print("Run", " : has already been computed -> skip");
    return S_OK;
  }
  // Own operators serve one run: the terrain may be edited after one that fails.
  VRKPolyRingOperatorImpl ownRings(m_Mesh);
  VRKPolyCriticalMorseIndexOperatorImplGen ownKinds(m_Mesh);
  VRKPolyDropPathOnTerrainOperatorImpl ownDrop(m_Mesh, m_Tolerance);
  ownRings.SetObserver(m_Run.GetObserver());
  ownKinds.SetObserver(m_Run.GetObserver());
  ownDrop.SetObserver(m_Run.GetObserver());
  // Set on the own operator alone; a lent one runs as its owner has set it up.
  ownDrop.ChangeSlopeTestStatus(false);
  auto* const drop = m_FlowOpe ? dynamic_cast<VRKPolyDropPathOnTerrainOperatorImpl*>(m_FlowOpe) : &ownDrop;
  // A lent operator of an unsuitable class gives null and is refused with the same message.
  if (!drop || dynamic_cast<VRKPolyDropPathInBasinOperatorImpl*>(drop))
    return m_Run.Fail(kNoSubOperator, "Run", " : a drop path that keeps to its basin does not serve");
  const SubOperators operators{m_RingOpe ? *m_RingOpe : ownRings, m_IndexOpe ? *m_IndexOpe : ownKinds, *drop};
  // The own drop path must use the same vertex kinds as the other steps. It is declared after
  // ownKinds and so is destroyed before it.
  if (!m_FlowOpe) drop->SetIndexOpe(&operators.kinds);

  // Emptied before anything can fail, so that no ways of an earlier run remain.
  m_BottomToSaddle.clear();
  m_PathsFromSaddle.clear();
  m_MaxDepth = maxDepth;
  if (RunSubOperators(operators) < 0) return E_FAIL;
  const bool areComputed =
      operators.rings.IsComputed() && operators.kinds.IsComputed() && operators.drop.IsComputed();
  // An operator can stop without an error and still not be computed. The run then succeeds but is
  // not finished, and ExtendPath goes on refusing.
  return areComputed ? TraceDescents(operators) : S_OK;
}

HRESULT ByDepth::RunSubOperators(const SubOperators& operators) const {
  const auto& [rings, kinds, drop] = operators;
  // Passes a failure on as E_FAIL, together with the code of the step.
  const auto report = [&](HRESULT status, int code) {
    if (status >= 0) return S_OK;
    m_Run.ReportError(code);
    return E_FAIL;
  };
  // The order matters: the drop path is set up only after the vertex kinds are there. What a lent
  // operator has computed already is not run again.
  if (!rings.IsComputed() && report(rings.Run(), kRingRun) < 0) return E_FAIL;
  if (!kinds.IsComputed() && report(kinds.Run(), kIndexRun) < 0) return E_FAIL;
  return kinds.IsComputed() && !drop.IsComputed() ? report(drop.Init(), kInit) : S_OK;
}

// Water goes on along the border, to the lowest place there.
HRESULT ByDepth::TraceDescents(const SubOperators& operators) {
  VRKPolyFlowAtSaddleOperImpl flows(m_Mesh, m_Tolerance);
  flows.SetObserver(m_Run.GetObserver());
  flows.SetRingOpe(operators.rings);
  flows.SetCriticalOpe(operators.kinds);
  flows.SetFlowOpe(operators.drop);
  flows.TraceDescentsOnly();
  flows.ContinueOnBoundary();
  if (flows.Run() < 0) {
    m_Run.ReportError(kRun);
    return E_FAIL;
  }
  if (!flows.IsComputed()) return S_OK;

  for (auto& [saddle, ofSaddle] : flows.m_Flows) {
    // FindWayOn takes the first path that fits, so this order is what makes it the steepest. Equal
    // slopes keep their order.
    std::ranges::stable_sort(ofSaddle, [](const auto& a, const auto& b) {
      return IsSteeper(VRKPolyDropPathOnTerrainOperator::kDescending, a.m_Slope, b.m_Slope);
    });
    // Made before any path is looked at, so each saddle named in m_BottomToSaddle has an entry
    // here and the later calls of at() find it.
    std::vector<Path>& paths = m_PathsFromSaddle[saddle];
    for (auto& flow : ofSaddle) {
      if (flow.m_Path.empty()) continue;
      const PathPoint &start = flow.m_Path.front().m_Start, &end = flow.m_Path.back().m_End;
      const int minimum = end.m_Pos.m_Kind == PointPos::OnVertex ? end.m_Pos.m_Index : -1;
      const double dropHeight = start.m_Point.z - end.m_Point.z;
      // A path that ends elsewhere than on a vertex belongs to no bottom. It is still stored, with
      // -1, and can serve as a way out.
      if (minimum != -1) m_BottomToSaddle[minimum].emplace(saddle, dropHeight);
      // The points stay empty and are filled when they are asked for.
      paths.push_back({{}, std::move(flow.m_Path), dropHeight, saddle, minimum});
    }
  }
  // From here on the tables may be read through ExtendPath.
  return m_Run.Finish();
}

HRESULT ByDepth::RefuseBeforeRun() const {
  return m_Run.Fail(8, "ExtendPath", " : Run has not been called previously");
}

// Saddles from which water runs to the bottom, the smallest drop first and at equal drops the
// smaller number. An unknown bottom gives none.
std::vector<std::pair<double, int>> ByDepth::GetSaddlesByDrop(int bottom) const {
  const auto heightOf = [&](int vertex) { return m_Mesh.GetVertexPosition(vertex).z; };
  std::vector<std::pair<double, int>> saddles;
  if (const auto found = m_BottomToSaddle.find(bottom); found != m_BottomToSaddle.end())
    for (const auto& [saddle, drop] : found->second)
      if (GetDifference(heightOf(bottom), heightOf(saddle), m_MaxDepth) <= m_MaxDepth)
        saddles.emplace_back(drop, saddle);
  std::sort(saddles.begin(), saddles.end());
  return saddles;
}

// Over the lowest saddle from which water runs to a bottom where it has not been, the steepest way.
ByDepth::Crossing ByDepth::FindWayOn(int bottom, const std::set<int>& bottoms) const {
  // If every descent from a saddle leads to a bottom already visited, the next higher saddle is
  // tried. Without any the result has no descent.
  for (const auto& [drop, saddle] : GetSaddlesByDrop(bottom)) {
    Crossing crossing;
    for (const Path& path : m_PathsFromSaddle.at(saddle)) {
      if (!crossing.climb && path.m_Minimum == bottom) crossing.climb = &path;
      // The set holds the present bottom too, so water does not run back into it. It never holds
      // -1, so a path that ends at no vertex is accepted.
      if (!crossing.descent && !bottoms.contains(path.m_Minimum)) crossing.descent = &path;
    }
    if (crossing.descent) return crossing;
  }
  return {};
}

// Goes on until a bottom on the border, an end at no vertex, or a basin without a way out. Each
// round adds a new bottom to the set, so it cannot go in circles.
std::vector<PathPiece> ByDepth::FindWay(int bottom) const {
  std::vector<PathPiece> way;
  std::set<int> bottoms;
  while (bottom != -1 && !m_Mesh.IsBoundaryVertex(bottom)) {
    bottoms.insert(bottom);
    const Crossing crossing = FindWayOn(bottom, bottoms);
    if (!crossing.descent) break;
    // There is a climb whenever there is a descent: the saddle was listed for this bottom because
    // one of its paths ends there.
    way.push_back(MakeClimb(*crossing.climb));
    way.push_back(MakeDescent(*crossing.descent));
    bottom = crossing.descent->m_Minimum;
  }
  return way;
}

HRESULT ByDepth::ExtendPath(std::vector<PathElem_t>& path) const {
  if (!m_Run.IsComputed()) return RefuseBeforeRun();
  if (path.empty()) return m_Run.Fail(19, "ExtendPath", " : empty path");
  const PointPos end = path.back().m_End.m_Pos;
  if (!end) {
    m_Run.ReportError(kNoSubOperator);
    return E_FAIL;
  }
  if (end.m_Kind != PointPos::OnVertex)
    return m_Run.Fail(5, "ExtendPath", " : the last point of the path does not lie on a mesh vertex");
  // Without a way on, the path stays as it was, and this is a success too.
  for (const PathPiece& piece : FindWay(end.m_Index)) AppendPiece(piece, path);
  return S_OK;
}

HRESULT ByDepth::ExtendPath(int bottom, std::vector<FlaggedPathFromSaddle_t>& pieces) const {
  if (!m_Run.IsComputed()) return RefuseBeforeRun();
  // On the border water has arrived. Pieces then keeps what it held, as it does below when nothing
  // is found.
  if (m_Mesh.IsBoundaryVertex(bottom)) return S_OK;
  std::vector<PathPiece> found = m_LowestSaddleOnly ? FindWay(bottom) : FindAllWays(bottom);
  // The stored paths have no points, so the pieces get theirs here.
  for (PathPiece& piece : found) FillPoints(piece);
  if (!found.empty()) pieces = std::move(found);
  return S_OK;
}

void ByDepth::GetPathsFromSaddle(PathsFromSaddle_t& paths) const {
  // Points are filled in the copy, and the table stays without them.
  paths = m_PathsFromSaddle;
  for (auto& [saddle, ofSaddle] : paths)
    for (Path& path : ofSaddle) path.m_Points = GetPoints(path.m_Elements);
}

// Depth first, over every saddle of each bottom reached.
std::vector<PathPiece> ByDepth::FindAllWays(int bottom) const {
  std::vector<PathPiece> found;
  std::set<int> bottoms, saddles;
  std::vector<int> waiting{bottom};
  while (!waiting.empty()) {
    const int from = waiting.back();
    waiting.pop_back();
    // A bottom can wait several times, once for each path that leads to it, but is worked through
    // once.
    if (!bottoms.insert(from).second) continue;
    std::vector<std::pair<double, int>> next = GetSaddlesByDrop(from);
    // By number here, not by drop: all of them are taken, and this fixes the order of the pieces.
    std::ranges::sort(next, {}, &std::pair<double, int>::second);
    for (const auto& [drop, saddle] : next) {
      const std::vector<Path>& paths = m_PathsFromSaddle.at(saddle);
      // Each saddle is crossed once, from the bottom that reaches it first. With a single path it
      // leads nowhere else.
      if (!saddles.insert(saddle).second || paths.size() < 2) continue;
      for (const Path& path : paths)
        if (path.m_Minimum == from) found.push_back(MakeClimb(path));
      for (const Path& path : paths) {
        if (path.m_Minimum == from) continue;
        found.push_back(MakeDescent(path));
        // This may be -1, for which no saddles are stored, so the search ends there by itself.
        waiting.push_back(path.m_Minimum);
      }
    }
  }
  return found;
}

}  // namespace

// The mesh is held by reference and must outlive the extender.
std::unique_ptr<VRKPolyWatershedPathExtender> VRKPolyWatershedPathExtender::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& tolerance, bool lowestSaddleOnly) {
  return std::make_unique<ByDepth>(mesh, tolerance, lowestSaddleOnly);
}
