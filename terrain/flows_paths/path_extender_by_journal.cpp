/*
 * Leads water on from the pit where its path ends: over the saddle where the basin spills, down
 * into the next basin, and so on to a final one. Run must come first: it runs the merge journal,
 * finds the ways from each spill's saddle down to the bottoms on both sides, and stores them by
 * bottom and saddle. ExtendPath, GetLeg and Measure then look these up and cut copies of them
 * where two meet. Stored ways run downhill, so a climb is a stored way read backwards.
 */
#include <algorithm>

#include "flows_paths/path_pieces.h"
#include "flows_paths/shortest_path.h"
#include "mesh/facet_geometry.h"
#include "system/hash_table.h"
#include "system/output.h"
#include "watershed/merge_journal.h"
#include "watershed/segmentation.h"

namespace {

class VRKPolyWatershedPathExtenderByJournal final : public VRKPolyWatershedPathExtender, public MergedWays {
 public:
  VRKPolyWatershedPathExtenderByJournal(const VRKPolyBasinMergerOperator& merger,
                                        const VRKPolyWatershedSegmentationOperator& segmentation,
                                        std::vector<int> finalBasins, const Data_t& data,
                                        const VRKTolerance& tolerance,
                                        const VRKPolyDropPathOnTerrainOperator* flowOpe)
      : VRKPolyWatershedPathExtender(tolerance),
        m_Mesh(segmentation.GetMesh()),
        m_Segmentation(dynamic_cast<const VRKPolyWatershedSegmentationOperatorImpl*>(&segmentation)),
        m_FinalBasins(std::move(finalBasins)),
        m_Data(data),
        m_FlowOpe(flowOpe) {
    // With a merger or journal of another type m_Journal stays empty. Nothing is reported here;
    // Run then fails with kNoSubOperator.
    if (const auto* priv = dynamic_cast<const VRKPolyBasinMergerOperatorPriv*>(&merger))
      if (const auto* journal = dynamic_cast<const VRKPolyBasinMergerJournalOpeImpl*>(priv->GetJournal()))
        m_Journal = *journal;
  }

  void SetObserver(VRKIPolyOperatorObserver* observer) override { m_Run.SetObserver(observer); }
  HRESULT Run(double maxDepth) override;
  HRESULT ExtendPath(std::vector<PathElem_t>& path) const override;
  HRESULT ExtendPath(int bottom, std::vector<FlaggedPathFromSaddle_t>& pieces) const override;
  std::vector<int> GetExtendedBottoms() const override;
  void GetBottomToSaddle(BottomToSaddle_t& saddles) const override;
  void GetPathsFromSaddle(PathsFromSaddle_t& paths) const override;
  const VRKPolyWatershedSegmentationOperator* GetSegmentation() const override { return m_Segmentation; }
  const Data_t* GetSegmentationData() const override { return &m_Data; }
  Leg GetLeg(int bottom) const override;
  const std::vector<int>& GetBottomsFromTheEnd() const override { return m_BottomsFromTheEnd; }
  Way Measure(const std::vector<PathElem>& path) const override;

 private:
  using Path = Data_t::PathFromSaddle;
  using MergeRecord = VRKPolyBasinMergerJournalOpe::MergeRecord_t;

  // What Run finds: a way between a bottom and a saddle. One without elements was not found.
  struct Piece_t {
    int m_Bottom, m_Saddle;
    Path m_Path;
  };

  Path FindPath(int bottom, int saddle) const;
  std::optional<Path> TraceFromSaddle(int bottom, int saddle) const;
  bool TraceInBasin(int bottom, int saddle, std::vector<PathElem>& elements) const;
  bool FindShortestPath(int bottom, int saddle, std::vector<PathElem>& elements) const;
  // Hands out a copy, so that callers can cut it with TruncatePath while the table keeps the whole
  // path for other ways.
  Path GetPath(int bottom, int saddle) const { return m_Paths.Locate({bottom, saddle}); }
  bool GetNextLeg(int bottom, MergeRecord& leg) const;
  void OrderBottoms();
  void MeasureWays();
  std::vector<PathPiece> MakePieces(int bottom) const;
  HRESULT Refuse(const char* text, int code) const;
  void PrintStatistics(std::size_t nbPieces) const;

  const VRKPolyPtr<VRKIPolyMesh> m_Mesh;
  const VRKPolyWatershedSegmentationOperatorImpl* const m_Segmentation;
  std::optional<VRKPolyBasinMergerJournalOpeImpl> m_Journal;  // a copy: the merger may merge again
  const std::vector<int> m_FinalBasins;
  const Data_t& m_Data;
  const VRKPolyDropPathOnTerrainOperator* const m_FlowOpe;  // may be null
  OperatorRun m_Run{"VRKPolyWatershedPathExtender"};
  const OperatorRun m_Messages{"VRKPolyWatershedPathExtenderByJournal"};

  // Written by Run.
  VRKHTable_K_D<std::pair<int, int>, Path> m_Paths;  // by bottom and saddle
  std::vector<int> m_BottomsFromTheEnd;
  VRKHTable_K_D<int, Way> m_Ways;  // by bottom, without the first climb
  // Mutable because the const FindPath counts here, atomic so that calls on several threads lose
  // no count.
  mutable std::atomic<int> m_NbFallbackCalls{0}, m_NbDijkstraCalls{0};
};

using ByJournal = VRKPolyWatershedPathExtenderByJournal;

// Its vertex or edge and the weight there. The coordinates do not tell it: on a vertical wall two points have
// the same x and y, and a path that runs on tilted ground has other heights.
std::array<double, 3> PlaceOf(const PathPoint& point) {
  const PointPos& position = point.m_Pos;
  const double i = position.m_VertexI, j = position.m_VertexJ, w = position.m_Param, index = position.m_Index;
  // The number stands twice, which cannot happen for an edge, whose two ends differ.
  if (position.m_Kind == PointPos::OnVertex) return {index, index, 1};
  // An edge may be named from either end: 7, 3 with weight 0.25 and 3, 7 with weight 0.75 both
  // give {3, 7, 0.75}.
  if (position.m_Kind == PointPos::OnEdge) return i < j ? std::array{i, j, w} : std::array{j, i, 1 - w};
  // The minus sign keeps this number from matching a vertex or an edge with the same one.
  return {-index, point.m_Point.x, point.m_Point.y};
}

// Of two descents to one bottom leaves each only up to the place where they meet: the first start point that
// they share, or one inside the steps before it, where one path has come upon an edge that the other follows.
void TruncatePath(std::vector<PathElem>& first, std::vector<PathElem>& second) {
  // A table of the starts in second, so that each step of first needs one lookup instead of a walk
  // along second.
  VRKHTable_K_D<std::array<double, 3>, std::size_t> places(static_cast<int>(second.size()));
  for (std::size_t j = 0; j < second.size(); ++j) places.Insert(PlaceOf(second[j].m_Start), j);
  std::size_t i = 0, j = second.size();
  for (; i < first.size(); ++i)
    if (const std::size_t* place = places.Find(PlaceOf(first[i].m_Start))) {
      j = *place;
      break;
    }
  // Without a shared start the paths may still meet in their common end, and only their last steps
  // need a look. If the ends differ too, or a path is empty, both stay as they are.
  if (i == first.size() &&
      (first.empty() || second.empty() || PlaceOf(first.back().m_End) != PlaceOf(second.back().m_End)))
    return;
  // With steps 10→11→12→13 and 20→21→12→13 the shared start is 12, so i and j are both 2: what
  // stays is 10→11→12 and 20→21→12.
  first.resize(i);
  second.resize(j);
  if (first.empty() || second.empty()) return;
  // If 21 lies inside the step 11→12, the paths already meet there: first then ends with 11→21 and
  // second loses 21→12. Otherwise that stretch would be walked down and straight up again. The
  // second branch is the same with the roles exchanged.
  if (LiesInside(first.back(), second.back().m_Start)) {
    first.back().m_End = second.back().m_Start;
    second.pop_back();
  } else if (LiesInside(second.back(), first.back().m_Start)) {
    second.back().m_End = first.back().m_Start;
    first.pop_back();
  }
}

// The depth is not used. A repeated call after a finished run changes nothing and returns S_OK.
HRESULT ByJournal::Run(double) {
  m_Run.Announce();
  if (m_Run.IsComputed()) {
    m_Messages.Print("RunImpl", " : has already been computed -> skip");
    return S_OK;
  }
  m_Run.Begin();
  if (!m_Segmentation || !m_Mesh || !m_Journal) {
    m_Run.ReportError(kNoSubOperator);
    return E_FAIL;
  }
  // Has to come before the first GetNextLeg, which reads the merges from this journal.
  if (m_Journal->Run(m_FinalBasins) < 0) {
    m_Run.ReportError(43);
    m_Messages.Print("RunImpl", " : error in Journal->Run");
    return E_FAIL;
  }
  m_Paths.RemoveAll();
  m_NbFallbackCalls = m_NbDijkstraCalls = 0;
  std::vector<Piece_t> pieces;
  // A spill needs two paths: if bottom 5 leaves over saddle 40 into 3, the pairs are (5, 40) and
  // (3, 40). Final basins have no next leg and add none.
  for (const auto& [bottom, cell] : m_Data.m_Cells)
    if (MergeRecord leg; GetNextLeg(bottom, leg))
      for (const int side : {leg.m_FromSide, leg.m_IntoSide}) pieces.push_back({side, leg.m_Saddle, {}});
  // Each call writes to its own piece only; the shared table is filled afterwards, in one thread.
  // When ForEach returns false the table stays empty although the result is S_OK, so that code
  // alone does not tell that there are paths.
  if (!m_Run.ForEach(pieces, "FindPath", true,
                     [&](Piece_t& piece) { piece.m_Path = FindPath(piece.m_Bottom, piece.m_Saddle); }))
    return S_OK;
  for (Piece_t& piece : pieces) m_Paths.Insert({piece.m_Bottom, piece.m_Saddle}, std::move(piece.m_Path));
  // MeasureWays goes through the list that OrderBottoms makes, and both need the legs; MeasureWays
  // also needs the paths stored above.
  OrderBottoms();
  MeasureWays();
  PrintStatistics(pieces.size());
  return m_Run.Finish();
}

void ByJournal::PrintStatistics(std::size_t nbPieces) const {
  m_Messages.Print("RunImpl", " : Nb calls total = " + std::to_string(nbPieces));
  m_Messages.Print("RunImpl", " : Nb calls to fallback = " + std::to_string(m_NbFallbackCalls));
  m_Messages.Print("RunImpl", " : Nb calls to fallback Dijkstra = " + std::to_string(m_NbDijkstraCalls));
  // At least 1 in the divisor, for a terrain without any spill. 3 fallbacks among 12 pieces print
  // 25.
  VRKHVMOutput::GetOut() << "VRKPolyWatershedPathExtenderByJournal::RunImpl : % fallback = "
                         << m_NbFallbackCalls * 100.0 / std::max<std::size_t>(1, nbPieces) << "\n";
}

// Where no water runs down from the saddle itself, it is traced from beside it inside the basin; else the
// shortest way serves.
ByJournal::Path ByJournal::FindPath(int bottom, int saddle) const {
  if (std::optional<Path> traced = TraceFromSaddle(bottom, saddle)) return std::move(*traced);
  // Stays like this, with −1 for both ends and no elements, when no way is found.
  Path path{{}, {}, 0, -1, -1};
  if (m_FlowOpe) ++m_NbFallbackCalls;
  bool isFound = m_FlowOpe && TraceInBasin(bottom, saddle, path.m_Elements);
  if (!isFound) {
    ++m_NbDijkstraCalls;
    isFound = FindShortestPath(bottom, saddle, path.m_Elements);
  }
  if (isFound) {
    // The difference in height between the two ends, whatever the path does between them: 120.5
    // and 118 give 2.5.
    path.m_Drop = std::abs(m_Mesh->GetVertexPosition(saddle).z - m_Mesh->GetVertexPosition(bottom).z);
    path.m_Saddle = saddle;
    path.m_Minimum = bottom;
  }
  return path;
}

std::optional<ByJournal::Path> ByJournal::TraceFromSaddle(int bottom, int saddle) const {
  const auto& saddles = m_Segmentation->GetSaddles();
  // The binary search relies on saddles sorted by vertex number.
  const auto found = std::lower_bound(saddles.begin(), saddles.end(), saddle,
                                      [](const auto& s, int vertex) { return s.m_Vertex < vertex; });
  if (found == saddles.end() || found->m_Vertex != saddle) return {};
  // Several descents may reach the same bottom; the first in the saddle's own order wins.
  for (const Slope& descent : found->m_Descents)
    if (std::optional<Path> path = m_Segmentation->TraceDescent(saddle, descent);
        path && path->m_Minimum == bottom)
      return path;
  return {};
}

// Starts in the middle of each triangle of the basin at the saddle, until a path ends at the bottom. Then the
// saddle takes the place of the start; a path that would climb from there serves only when no other is found.
bool ByJournal::TraceInBasin(int bottom, int saddle, std::vector<PathElem>& elements) const {
  // The caller passes elements empty: that is how the loop below knows that no path has been kept
  // yet.
  bool hasTriangle = false;
  const PathPoint start{m_Mesh->GetVertexPosition(saddle), PointPos::AtVertex(saddle)};
  for (const int t : m_Mesh->GetFacetNeighborsOfVertex(saddle)) {
    if (m_Data.m_TriangleBasins[t] != bottom) continue;
    hasTriangle = true;
    std::vector<PathElem> path;
    if (m_FlowOpe->Run(VRKFacetCentroid(m_Mesh->GetTrianglePositions(t)), t,
                       VRKPolyDropPathOnTerrainOperator::kDescending, path) < 0) {
      m_Messages.Print("Fallback", " : error in InteralFlow");
      continue;
    }
    // Water from this triangle may stop elsewhere, even though the triangle belongs to the basin.
    if (path.empty() || path.back().m_End.m_Pos != PointPos::AtVertex(bottom)) continue;
    path.front().m_Start = start;
    RestoreHeights(*m_Mesh, path);
    // Example: with the saddle at 50.0, a first step that ends at 50.3 climbs. Such a path is kept
    // in reserve, and later climbing ones do not replace it; one whose first step ends at 49.8
    // does, and ends the search.
    const bool climbs = path.front().m_End.m_Point.z > start.m_Point.z;
    if (elements.empty() || !climbs) elements = std::move(path);
    if (!climbs) break;
  }
  if (!hasTriangle) m_Messages.Print("Fallback", " : no tr available");
  return !elements.empty();
}

bool ByJournal::FindShortestPath(int bottom, int saddle, std::vector<PathElem>& elements) const {
  const auto cell = m_Data.m_Cells.find(bottom);
  if (cell == m_Data.m_Cells.end()) return false;
  ShortestPathFallbackOperator shortest(*m_Mesh, cell->second);
  if (shortest.Init() >= 0 && shortest.FindPath(saddle, bottom, elements) >= 0) return true;
  m_Messages.Print("FallbackByDijkstra", " : NewOpe->FindPath has failed");
  return false;
}

// The merge over whose saddle the water of a bottom leaves; none in a final basin.
bool ByJournal::GetNextLeg(int bottom, MergeRecord& leg) const {
  // Merges without a saddle are passed over: if 5 merges into 3 with saddle −1 and 3 into 8 over
  // saddle 40, the leg of 5 is the one from 3 to 8. Hence m_FromSide may differ from the bottom
  // asked for, and paths must be looked up by m_FromSide. Use leg only after true.
  for (; m_Journal->GetNextMerge(bottom, leg); bottom = leg.m_IntoSide)
    if (leg.m_Saddle >= 0) return true;
  return false;
}

// A climb out of a bottom starts where it leaves the descent into it.
std::vector<PathPiece> ByJournal::MakePieces(int bottom) const {
  // Climbs stand at even places and descents at odd ones. A path that was not found still takes
  // its place, without elements, since the loop below counts on this order.
  std::vector<PathPiece> pieces;
  for (MergeRecord leg; GetNextLeg(bottom, leg); bottom = leg.m_IntoSide) {
    pieces.push_back(MakeClimb(GetPath(leg.m_FromSide, leg.m_Saddle)));
    pieces.push_back(MakeDescent(GetPath(leg.m_IntoSide, leg.m_Saddle)));
  }
  // Pairs each descent with the climb that follows it: of four pieces only 1 and 2 are cut. The
  // first climb is left whole for the path that arrives there, and the last descent runs down to
  // the final bottom.
  for (std::size_t i = 1; i + 1 < pieces.size(); i += 2)
    TruncatePath(pieces[i].m_Elements, pieces[i + 1].m_Elements);
  return pieces;
}

MergedWays::Leg ByJournal::GetLeg(int bottom) const {
  MergeRecord merge, next;
  if (!GetNextLeg(bottom, merge)) return {bottom, {}, {}};
  Leg leg{merge.m_IntoSide, GetPath(merge.m_FromSide, merge.m_Saddle).m_Elements,
          GetPath(merge.m_IntoSide, merge.m_Saddle).m_Elements};
  if (!GetNextLeg(merge.m_IntoSide, next)) return leg;
  // Both paths were traced down towards the next bottom, so TruncatePath can compare them. The
  // climb is appended as traced, from its saddle downwards, and does not join the descent head to
  // tail.
  std::vector<PathElem> climb = GetPath(next.m_FromSide, next.m_Saddle).m_Elements;
  TruncatePath(leg.m_Onward, climb);
  leg.m_Onward.insert(leg.m_Onward.end(), climb.begin(), climb.end());
  return leg;
}

void ByJournal::OrderBottoms() {
  m_BottomsFromTheEnd.clear();
  VRKHTable_K_D<int, bool> isListed(static_cast<int>(m_Data.m_Cells.size()));
  std::vector<int> way;
  for (const auto& [start, cell] : m_Data.m_Cells) {
    way.clear();
    MergeRecord leg;
    // Insert is false for a bottom already listed, which ends the walk: its own way is in the list
    // by then. With 3→8 and 5→3, starting at 3 gives 8, 3; starting at 5 then adds only 5.
    for (int bottom = start; isListed.Insert(bottom, true); bottom = leg.m_IntoSide) {
      way.push_back(bottom);
      if (!GetNextLeg(bottom, leg)) break;
    }
    m_BottomsFromTheEnd.insert(m_BottomsFromTheEnd.end(), way.rbegin(), way.rend());
  }
}

void ByJournal::MeasureWays() {
  // The legs are independent and are measured in parallel, each into its own slot. The sums build
  // on one another and follow in one thread.
  std::vector<Way> legs(m_BottomsFromTheEnd.size());
  VRKParallelFor(0, static_cast<int>(legs.size()), [&](int i) {
    const Leg leg = GetLeg(m_BottomsFromTheEnd[i]);
    legs[i] = {leg.m_Next, GetLength(leg.m_Onward)};
  });
  m_Ways.RemoveAll();
  for (std::size_t i = 0; i < legs.size(); ++i) {
    const int bottom = m_BottomsFromTheEnd[i];
    // The next bottom stands earlier in the list, so its way is known. A final bottom names itself
    // as the next and is not in the table yet, which gives it length 0. With legs of 40 for 3→8
    // and 25 for 5→3, bottom 5 gets 65 and final bottom 8.
    const Way* rest = m_Ways.Find(legs[i].m_FinalBottom);
    m_Ways.Insert(bottom,
                  rest ? Way{rest->m_FinalBottom, legs[i].m_Length + rest->m_Length} : Way{bottom, 0});
  }
}

// The path must not be empty.
MergedWays::Way ByJournal::Measure(const std::vector<PathElem>& path) const {
  const PointPos end = path.back().m_End.m_Pos;
  const Way* way = end.m_Kind == PointPos::OnVertex ? m_Ways.Find(end.m_Index) : nullptr;
  MergeRecord leg;
  if (!way) return {end.m_Kind == PointPos::OnVertex ? end.m_Index : -1, GetLength(path)};
  if (!GetNextLeg(end.m_Index, leg)) return {end.m_Index, GetLength(path)};
  // Cuts copies in the same way as ExtendPath cuts the path and the first climb. That climb is
  // missing in m_Ways because its length depends on where the path meets it.
  std::vector<PathElem> drop = path, climb = GetPath(leg.m_FromSide, leg.m_Saddle).m_Elements;
  TruncatePath(drop, climb);
  return {way->m_FinalBottom, GetLength(drop) + GetLength(climb) + way->m_Length};
}

HRESULT ByJournal::ExtendPath(int bottom, std::vector<FlaggedPathFromSaddle_t>& pieces) const {
  if (!m_Run.IsComputed()) return Refuse(" : Run has not been called previously", 8);
  // An unknown bottom is no error and leaves pieces untouched; a final one empties them.
  if (!m_Data.m_Cells.contains(bottom)) return S_OK;
  pieces = MakePieces(bottom);
  // Points come after the cutting, or they would show the parts cut off.
  for (PathPiece& piece : pieces) FillPoints(piece);
  return S_OK;
}

HRESULT ByJournal::ExtendPath(std::vector<PathElem_t>& path) const {
  if (!m_Run.IsComputed()) return Refuse(" : Run has not been called previously", 8);
  if (path.empty()) return Refuse(" : empty path", 0);
  const PointPos end = path.back().m_End.m_Pos;
  if (!end) return E_FAIL;
  // A path that ends elsewhere, such as on an edge, is left as it is, with success.
  if (end.m_Kind != PointPos::OnVertex || !m_Data.m_Cells.contains(end.m_Index)) return S_OK;
  std::vector<PathPiece> pieces = MakePieces(end.m_Index);
  // Must precede the appending, while the climb still runs downhill like the path. The path may
  // lose all its steps if it starts on the climb.
  if (!pieces.empty()) TruncatePath(path, pieces[0].m_Elements);
  for (const PathPiece& piece : pieces) AppendPiece(piece, path);
  return S_OK;
}

HRESULT ByJournal::Refuse(const char* text, int code) const {
  m_Messages.Print("ExtendPath", text);
  // Code 0 stands for a refusal that is only printed.
  if (code != 0) m_Run.ReportError(code);
  return E_FAIL;
}

std::vector<int> ByJournal::GetExtendedBottoms() const {
  std::vector<int> bottoms;
  if (!m_Run.IsComputed()) return bottoms;
  for (const auto& [bottom, cell] : m_Data.m_Cells) bottoms.push_back(bottom);
  return bottoms;
}

void ByJournal::GetBottomToSaddle(BottomToSaddle_t& saddles) const {
  PathsFromSaddle_t paths;
  GetPathsFromSaddle(paths);
  // Emplace keeps the first drop for a pair, which matches the choice of TraceFromSaddle.
  std::map<int, std::map<int, double>> drops;  // by bottom and saddle; the first path counts
  for (const auto& [saddle, ofSaddle] : paths)
    for (const Path& path : ofSaddle) drops[path.m_Minimum].emplace(saddle, path.m_Drop);
  for (const auto& [bottom, ofBottom] : drops) saddles[bottom] = {ofBottom.begin(), ofBottom.end()};
}

// Traces anew from the segmentation, so it needs no Run and leaves out the fallback paths.
void ByJournal::GetPathsFromSaddle(PathsFromSaddle_t& paths) const {
  if (!m_Segmentation) return;
  const auto& saddles = m_Segmentation->GetSaddles();
  std::vector<std::vector<Path>> traced(saddles.size());
  VRKParallelFor(0, static_cast<int>(saddles.size()), [&](int i) {
    for (const Slope& descent : saddles[i].m_Descents)
      if (std::optional<Path> path = m_Segmentation->TraceDescent(saddles[i].m_Vertex, descent)) {
        path->m_Points = GetPoints(path->m_Elements);
        traced[i].push_back(std::move(*path));
      }
  });
  // The map is filled in one thread, after the parallel part. A saddle without a traced descent
  // gets an empty list.
  for (std::size_t i = 0; i < saddles.size(); ++i) paths[saddles[i].m_Vertex] = std::move(traced[i]);
}

}  // namespace

// The data, the segmentation and the flow operator are not copied: they must outlive the extender.
std::unique_ptr<VRKPolyWatershedPathExtender> VRKPolyWatershedPathExtender::CreateInstance(
    const VRKPolyBasinMergerOperator& merger, const VRKPolyWatershedSegmentationOperator& segmentation,
    std::vector<int> finalBasins, const Data_t& data, const VRKTolerance& tolerance,
    VRKPolyDropPathOnTerrainOperator* flowOpe) {
  return std::make_unique<ByJournal>(merger, segmentation, std::move(finalBasins), data, tolerance, flowOpe);
}
