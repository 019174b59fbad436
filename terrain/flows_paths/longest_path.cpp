#include "flows_paths/longest_path.h"

#include <ctime>

#include "mesh/facet_geometry.h"
#include "system/output.h"

using LongestPath = VRKPolyLongestPathInBasinOperImpl;

std::unique_ptr<VRKPolyLongestPathInBasinOper> VRKPolyLongestPathInBasinOper::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& /*tolerance*/, const std::vector<int>& bottoms,
    const VRKPolyWatershedSegmentationOperator& segmentation, VRKPolyDropPathOnTerrainOperator& drop,
    const VRKPolyWatershedPathExtender* extender) {
  return std::make_unique<LongestPath>(mesh, bottoms, segmentation, drop, extender);
}

namespace {

void PrintElapsed(const char* what, std::chrono::steady_clock::time_point start) {
  const std::time_t now = std::time(nullptr);
  char date[32];
  const auto seconds =
      std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - start);
  VRKHVMOutput::GetOut() << what << ctime_r(&now, date) << "elapsed time: " << seconds.count() << "s\n";
}

}  // namespace

double LongestPath::GetLength(const std::vector<PathElem>& path) {
  double length = 0;
  for (const PathElem& element : path) length += element.m_Start.m_Point.DistanceTo(element.m_End.m_Point);
  return length;
}

void LongestPath::LongestPath_t::Offer(std::vector<PathElem>&& path) {
  const double length = GetLength(path);
  if (!(length > m_Length)) return;
  m_Path = std::move(path);
  m_Length = length;
}

HRESULT LongestPath::Init(Data_t* data) {
  m_Run.Announce();
  const auto start = std::chrono::steady_clock::now();
  m_Run.Begin("Init");
  HRESULT status = S_OK;
  if (!m_Segmentation || m_Segmentation->GetMesh().get() != &m_Mesh)
    status = m_Run.Fail(kNoSubOperator, "InitImpl", " : the mesh is not that of the segmentation");
  else
    status = InitImpl(data);
  PrintElapsed("parallel ", start);
  return status;
}

HRESULT LongestPath::InitImpl(Data_t* data) {
  m_StartPoints.clear();
  m_LongestPaths.clear();
  HRESULT status = DropFromStarts();
  if (status >= 0 && !m_Run.IsInterrupted()) status = InitFallback();
  if (m_Run.IsInterrupted()) {
    m_LongestPaths.clear();
    return S_OK;
  }
  return status >= 0 && data ? FillRecord(*data) : status;
}

HRESULT LongestPath::DropFromStarts() {
  std::vector<PointPathRequest_t> starts;
  std::vector<bool> isStart(static_cast<std::size_t>(m_Mesh.GetMaxTriangleIndex()) + 1);
  const HRESULT status = VisitStarts(false, [&](int t, int, int) {
    if (!isStart[t]) starts.push_back({t, VRKFacetCentroid(m_Mesh.GetTrianglePositions(t))});
    isStart[t] = true;
  });
  if (status < 0) {
    m_Run.Print("InitOpe", " : error in GetStartingPoints");
    m_Run.Print("InitImpl", " : error in InitOpe");
    return status;
  }
  const bool areMerged = m_Extender && m_Extender->GetSegmentationData();
  CandidatesByBottom_t candidates;
  if (RunDrops(starts, areMerged ? nullptr : m_Extender, m_Run, true,
               [&](std::vector<PathElem>&& path, std::size_t start) {
                 m_StartPoints.push_back(path.front().m_Start.m_Point);
                 const PointPos& end = path.back().m_End.m_Pos;
                 if (end.m_Kind != PointPos::OnVertex) return;
                 if (areMerged)
                   candidates[end.m_Index].push_back({GetLength(path), start});
                 else
                   m_LongestPaths[end.m_Index].Offer(std::move(path));
               }) < 0)
    return E_FAIL;
  return areMerged ? FollowThroughMergedBasins(starts, candidates) : S_OK;
}

// The way on from a bottom is the same for all drops there, and may be very long.
HRESULT LongestPath::FollowThroughMergedBasins(const std::vector<PointPathRequest_t>& starts,
                                               const CandidatesByBottom_t& candidates) {
  struct Way {
    int m_From, m_To;
    double m_Length = 0;
  };
  std::vector<Way> ways;
  for (const auto& [bottom, drops] : candidates) ways.push_back({bottom, bottom});
  std::atomic<bool> hasFailed{false};
  VRKParallelFor(0, static_cast<int>(ways.size()), [&](int i) {
    std::vector<VRKPolyWatershedPathExtender::FlaggedPathFromSaddle_t> pieces;
    if (m_Run.IsInterrupted()) return;
    if (m_Extender->ExtendPath(ways[i].m_From, pieces) < 0) hasFailed = true;
    for (const auto& piece : pieces) {
      if (piece.m_Elements.empty()) continue;
      ways[i].m_Length += GetLength(piece.m_Elements);
      ways[i].m_To = piece.m_Points.back().m_Pos.m_Index;
    }
  });

  CandidatesByBottom_t ofFinalBottoms;
  for (const Way& way : ways)
    for (const auto& [length, start] : candidates.at(way.m_From))
      ofFinalBottoms[way.m_To].push_back({length + way.m_Length, start});
  const WalkAlongBorder walk(m_Drop);
  for (auto& [bottom, drops] : ofFinalBottoms)
    if (!m_Run.IsInterrupted() && FollowLongest(starts, drops, m_LongestPaths[bottom]) < 0) hasFailed = true;
  if (!hasFailed) return S_OK;
  m_Run.ReportError(24);
  return E_FAIL;
}

HRESULT LongestPath::FollowLongest(const std::vector<PointPathRequest_t>& starts,
                                   std::vector<Candidate_t>& candidates, LongestPath_t& longest) const {
  std::sort(candidates.begin(), candidates.end(), [](const Candidate_t& a, const Candidate_t& b) {
    return a.m_Length != b.m_Length ? a.m_Length > b.m_Length : a.m_Start < b.m_Start;
  });
  for (const Candidate_t& candidate : candidates) {
    if (candidate.m_Length <= longest.m_Length) break;
    const PointPathRequest_t& start = starts[candidate.m_Start];
    std::vector<PathElem> path;
    m_Drop.Run(start.Point, start.Triangle, VRKPolyDropPathOnTerrainOperator::kDescending, path);
    RestoreHeights(m_Mesh, path);
    if (m_Extender->ExtendPath(path) < 0) return E_FAIL;
    longest.Offer(std::move(path));
  }
  return S_OK;
}

// Ways up serve where no drop has arrived, and compete at the border.
HRESULT LongestPath::InitFallback() {
  m_Run.Print("InitFallback", " : start fallback");
  const auto start = std::chrono::steady_clock::now();
  int nbFallbacks = 0, nbOnBoundary = 0;
  for (const int bottom : m_Bottoms) {
    LongestPath_t& longest = m_LongestPaths[bottom];
    const bool isMissing = longest.m_Path.empty(), isOnBoundary = m_Mesh.IsBoundaryVertex(bottom);
    nbFallbacks += isMissing;
    nbOnBoundary += isOnBoundary;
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
    if (Cross(p[1] - p[0], p[2] - p[0]).z == 0) continue;
    std::vector<PathElem> path;
    if (m_Drop.Run(VRKFacetCentroid(p), t, VRKPolyDropPathOnTerrainOperator::kAscending, path) < 0) {
      m_Run.ReportError(kRun);
      return E_FAIL;
    }
    if (path.empty()) continue;
    const PathPoint start{m_Mesh.GetVertexPosition(bottom), PointPos::AtVertex(bottom)};
    path.insert(path.begin(),
                {start, path.front().m_Start, PathElem::AcrossTriangle, path.front().m_Triangle});
    RestoreHeights(m_Mesh, path);
    longest.Offer(std::move(path));
  }
  return S_OK;
}

HRESULT LongestPath::FillRecord(Data_t& data) {
  for (auto& [bottom, cell] : data.m_Cells) {
    std::vector<PathElem> path;
    if (LongestPath::Run(bottom, path) < 0) {
      m_Run.Print("InitImpl", " : error in ->Run");
      return E_FAIL;
    }
    cell.m_LongestPath.clear();
    for (const PathElem& element : path) cell.m_LongestPath.push_back(element.m_Start.m_Point);
    cell.m_LongestPath.push_back(path.back().m_End.m_Point);
  }
  return S_OK;
}

HRESULT LongestPath::Run(int bottom, std::vector<PathElem>& path) {
  const auto found = m_LongestPaths.find(bottom);
  if (found == m_LongestPaths.end() || found->second.m_Path.empty()) return E_FAIL;
  path = found->second.m_Path;
  return S_OK;
}
