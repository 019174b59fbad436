/*
 * Finds for every bottom the longest way that water takes to it, all of them in one Init. Drops
 * are let go from the triangles along the watershed lines and the border, grouped by the bottom
 * where they end, and the longest of each group is kept. Bottoms without one, and those on the
 * border, are then also tried by climbing away from them. The results stay in m_LongestPaths,
 * which Run merely looks up, so a successful Init has to come first.
 */
#include "flows_paths/longest_path.h"

#include <ctime>

#include "system/output.h"

using LongestPath = VRKPolyLongestPathInBasinOperImpl;

// The instance keeps references or pointers to the mesh, the bottoms, the segmentation, the drop
// path and the extender, so they must outlive it.
std::unique_ptr<VRKPolyLongestPathInBasinOper> VRKPolyLongestPathInBasinOper::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& /*tolerance*/, const std::vector<int>& bottoms,
    const VRKPolyWatershedSegmentationOperator& segmentation, VRKPolyDropPathOnTerrainOperator& drop,
    const VRKPolyWatershedPathExtender* extender) {
  return std::make_unique<LongestPath>(mesh, bottoms, segmentation, drop, extender);
}

namespace {

void PrintElapsed(const char* what, std::chrono::steady_clock::time_point start) {
  const std::time_t now = std::time(nullptr);
  // ctime_r writes up to 26 characters, a line break at the end included, so the elapsed time
  // starts a new line.
  char date[32];
  const auto seconds =
      std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - start);
  VRKHVMOutput::GetOut() << what << ctime_r(&now, date) << "elapsed time: " << seconds.count() << "s\n";
}

}  // namespace

void LongestPath::LongestPath_t::Offer(std::vector<PathElem>&& path, double length) {
  // Starting from a length of 0, a path without length is refused, and so is one whose length is
  // not a number. Of equals the first stays: of 5, 7 and 7 the second path is kept.
  if (!(length > m_Length)) return;
  m_Path = std::move(path);
  m_Length = length;
}

HRESULT LongestPath::Init(Data_t* data) {
  m_Run.Announce();
  const auto start = std::chrono::steady_clock::now();
  m_Run.Begin("Init");
  HRESULT status = S_OK;
  // A null segmentation is one of another class, for which the cast in the constructor failed.
  // Meshes are compared by address, so an equal copy is refused too.
  if (!m_Segmentation || m_Segmentation->GetMesh().get() != &m_Mesh)
    status = m_Run.Fail(kNoSubOperator, "InitImpl", " : the mesh is not that of the segmentation");
  else if (!m_Drop)
    status = m_Run.Fail(kNoSubOperator, "InitImpl", " : no drop path");
  else
    status = InitImpl(data);
  PrintElapsed("parallel ", start);
  return status;
}

HRESULT LongestPath::InitImpl(Data_t* data) {
  m_StartPoints.clear();
  m_LongestPaths.clear();
  bool isComplete = false;
  const AtEndOfRun cleanUp([&] {
    // An early return by failure or interruption leaves both results empty instead of half filled.
    if (isComplete) return;
    m_StartPoints.clear();
    m_LongestPaths.clear();
  });
  HRESULT status = DropFromStarts();
  if (status >= 0 && !m_Run.IsInterrupted()) status = InitFallback();
  // Tested before the status: an interrupted run counts as a success without results, even when a
  // step has failed as well.
  if (m_Run.IsInterrupted()) return S_OK;
  if (status < 0) return status;
  // Set before the record is filled, so that a failure there keeps the paths for Run.
  isComplete = true;
  return data ? FillRecord(*data) : S_OK;
}

HRESULT LongestPath::DropFromStarts() {
  std::vector<Drop_t> drops;
  // A triangle with several edges on the lines is visited once for each of them, but gets one
  // drop.
  std::vector<bool> isStart(static_cast<std::size_t>(m_Mesh.GetMaxTriangleIndex()) + 1);
  const HRESULT status = VisitStarts(false, [&](int t, int, int) {
    if (!isStart[t])
      drops.push_back({m_Drop->PlaceInTriangle(VRKFacetCentroid(m_Mesh.GetTrianglePositions(t)), t)});
    isStart[t] = true;
  });
  if (status < 0) {
    m_Run.Print("InitOpe", " : error in GetStartingPoints");
    m_Run.Print("InitImpl", " : error in InitOpe");
    return status;
  }
  if (MeasureDrops(drops, m_Run, true) < 0) return E_FAIL;
  std::map<int, std::vector<const Drop_t*>> dropsByBottom;
  // RestoreHeights works on a path, so each start is wrapped in a path of one element.
  std::vector<PathElem> start(1);
  for (const Drop_t& drop : drops) {
    if (!drop.m_HasRun) continue;
    start[0].m_Start = drop.m_Start;
    RestoreHeights(m_Mesh, start);
    m_StartPoints.push_back(start[0].m_Start.m_Point);
    // A drop that ends at no bottom still counts as a start point. The pointers lead into drops,
    // which must not grow from here on.
    if (drop.m_Way.m_FinalBottom != -1) dropsByBottom[drop.m_Way.m_FinalBottom].push_back(&drop);
  }

  // The entries of m_LongestPaths are made here, before the threads start. Each thread then writes
  // to its own entry and the map itself no longer changes.
  std::vector<std::pair<const std::vector<const Drop_t*>*, LongestPath_t*>> basins;
  for (const auto& [bottom, ofBottom] : dropsByBottom)
    basins.emplace_back(&ofBottom, &m_LongestPaths[bottom]);
  // Atomic, as several threads may clear it. One basin that fails does not stop the others.
  std::atomic<bool> areFound{true};
  VRKParallelFor(0, static_cast<int>(basins.size()), [&](int i) {
    const auto& [ofBottom, longest] = basins[i];
    if (!m_Run.IsInterrupted() && (FindLongest(*ofBottom, *longest) < 0 || FinishPath(*longest) < 0))
      areFound = false;
  });
  return areFound ? S_OK : E_FAIL;
}

// The path must not be empty. Through merged basins it stays as it is and its further way is just
// measured; otherwise the extender lengthens the path itself.
HRESULT LongestPath::Follow(std::vector<PathElem>& path, MergedWays::Way& way) const {
  RestoreHeights(m_Mesh, path);
  if (m_MergedWays) {
    way = m_MergedWays->Measure(path);
    return S_OK;
  }
  const auto getBottom = [&] {
    const PointPos& end = path.back().m_End.m_Pos;
    return end.m_Kind == PointPos::OnVertex ? end.m_Index : -1;
  };
  if (m_Extender && getBottom() != -1 && m_Extender->ExtendPath(path) < 0) return E_FAIL;
  // The bottom is asked for again, as ExtendPath may have moved the end of the path.
  way = {getBottom(), GetLength(path)};
  return S_OK;
}

// Adds the part that Follow only measured, for the winner of a basin alone instead of for each
// drop. Without merged basins nothing is left to add.
HRESULT LongestPath::FinishPath(LongestPath_t& longest) const {
  if (!m_MergedWays || longest.m_Path.empty() || m_Extender->ExtendPath(longest.m_Path) >= 0) return S_OK;
  m_Run.ReportError(24);
  return E_FAIL;
}

// Ways up serve where no drop has arrived, and compete at the border.
HRESULT LongestPath::InitFallback() {
  m_Run.Print("InitFallback", " : start fallback");
  const auto start = std::chrono::steady_clock::now();
  int nbFallbacks = 0, nbOnBoundary = 0;
  for (const int bottom : m_Bottoms) {
    // Makes an entry if there is none, so that Run later knows each of these bottoms, even one
    // whose path stays empty.
    LongestPath_t& longest = m_LongestPaths[bottom];
    const bool isMissing = longest.m_Path.empty(), isOnBoundary = m_Mesh.IsBoundaryVertex(bottom);
    nbFallbacks += isMissing;
    nbOnBoundary += isOnBoundary;
    // At the border a climb of 55 replaces a drop of 40; inside, the drop stays and no climb is
    // tried.
    if ((isMissing || isOnBoundary) && OfferClimbs(bottom, longest) < 0) {
      m_Run.Print("InitImpl", " : error in InitFallback");
      return E_FAIL;
    }
  }
  PrintElapsed("fallback", start);
  m_Run.Print("InitFallback", " : [I] - NbFallback = " + std::to_string(nbFallbacks) +
                                  " |on boundary = " + std::to_string(nbOnBoundary));
  return S_OK;
}

HRESULT LongestPath::OfferClimbs(int bottom, LongestPath_t& longest) const {
  for (const int t : m_Mesh.GetFacetNeighborsOfVertex(bottom)) {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(t);
    if (VRKFacetDoubledArea(p).z == 0) continue;
    std::vector<PathElem> path;
    if (m_Drop->Run(VRKFacetCentroid(p), t, VRKPolyDropPathOnTerrainOperator::kAscending, path) < 0) {
      m_Run.ReportError(kRun);
      return E_FAIL;
    }
    if (path.empty()) continue;
    const PathPoint start{m_Mesh.GetVertexPosition(bottom), PointPos::AtVertex(bottom)};
    // The climb begins at the centroid, so a first element joins it to the bottom across the same
    // triangle.
    path.insert(path.begin(),
                {start, path.front().m_Start, PathElem::AcrossTriangle, path.front().m_Triangle});
    RestoreHeights(m_Mesh, path);
    const double length = GetLength(path);
    longest.Offer(std::move(path), length);
  }
  return S_OK;
}

HRESULT LongestPath::FillRecord(Data_t& data) {
  for (auto& [bottom, cell] : data.m_Cells) {
    std::vector<PathElem> path;
    // Named with its class, so that this lookup is called and not an override.
    if (LongestPath::Run(bottom, path) < 0) {
      m_Run.Print("InitImpl", " : error in ->Run");
      return E_FAIL;
    }
    cell.m_LongestPath.clear();
    // Starts of all elements and the end of the last: three elements give four points.
    for (const PathElem& element : path) cell.m_LongestPath.push_back(element.m_Start.m_Point);
    if (!path.empty()) cell.m_LongestPath.push_back(path.back().m_End.m_Point);
  }
  return S_OK;
}

HRESULT LongestPath::Run(int bottom, std::vector<PathElem>& path) {
  const auto found = m_LongestPaths.find(bottom);
  // An unknown bottom fails and leaves path untouched, while a known one without a way gives an
  // empty path and success.
  if (found == m_LongestPaths.end()) return E_FAIL;
  path = found->second.m_Path;
  return S_OK;
}
