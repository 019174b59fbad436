/*
 * Looks for rows of small planes that together lie on one cylinder. MakePlaneEntries condenses
 * each first plane into an entry, and detect_adjacent_planes_condidate_for_cylinders starts a
 * separate CandidateSearch from each plane that is large enough, so one tube may be found from
 * several starts. A search walks from its start along similar planes, fits a cylinder to them,
 * drops planes from the end until the fit is good, and then grows over the planes around. These
 * steps hand over through the members and rely on that order. Planes are known throughout by their
 * places in the table of first planes.
 */
#include "cloud_primitives/tube_candidates.h"

#include <algorithm>
#include <deque>
#include <unordered_set>

#include "cloud_primitives/adjacency.h"
#include "kernels/folded_angle.h"
#include "system/output.h"
#include "system/parallel.h"

namespace {

double GetShare(const CloudDetection& run, const AbstractPrimitive& primitive) {  // percent of the cloud
  return 100.0 * static_cast<double>(primitive._Content.size()) / static_cast<double>(run._Points.size());
}

}  // namespace

// Runs in parallel without locks, as each turn writes only to the entry of its own place. For a
// plane with more than 30 percent of the cloud the turn ends early: nbPoints, points, box and
// volume keep their defaults, so readers must look at isTooLarge first.
std::vector<PlaneEntry> MakePlaneEntries(const CloudDetection& run) {
  constexpr double kLargestShare = 30;
  constexpr std::size_t kEnough = 1000;
  std::vector<PlaneEntry> entries(run._TabOfFirstPrimitives.size());
  VRKParallelFor(0, static_cast<int>(entries.size()), [&](int i) {
    PlaneEntry& entry = entries[i];
    entry.plane = run._TabOfFirstPrimitives[i];
    for (const AbstractPrimitive* neighbor : GetNeighbors(*entry.plane))
      entry.neighbors.push_back(neighbor->_Index);
    entry.isTooLarge = GetShare(run, *entry.plane) > kLargestShare;
    if (entry.isTooLarge) return;
    const std::vector<int>& content = entry.plane->_Content;
    entry.nbPoints = content.size();
    // Only the sample is limited to 1000 points; the box below takes in all points of the plane,
    // so it has its full extent.
    entry.points.Append(run, TakeAtMost(kEnough, content));
    for (const int point : content) entry.box.AddInside(run._Points[point]);
    const VRKMathVector extent = entry.box.GetHighLimit() - entry.box.GetLowLimit();
    entry.volume = extent.x * extent.y * extent.z;
  });
  return entries;
}

// Measures each step against the first one, not against the one before, so a slow bend adds up.
// With a limit of 4.5 degrees, steps that turn by 3 degrees each fail at the third, which is 6
// degrees off the first.
std::optional<VRKMathVector> FindCommonDirection(std::span<const VRKMathPoint> points, double angle) {
  if (points.size() < 3) return std::nullopt;
  for (std::size_t i = 2; i < points.size(); ++i)
    if (FoldedAngle(points[i] - points[i - 1], points[1] - points[0]) > angle) return std::nullopt;
  return (points.back() - points.front()).Normalized();
}

namespace {

// The planes of one tube, from one of them on.
class CandidateSearch {
 public:
  CandidateSearch(const CloudDetection& run, std::span<const PlaneEntry> entries, int start,
                  std::size_t recognitionLimit)
      : m_Run(run), m_Entries(entries), m_Start(start), m_RecognitionLimit(recognitionLimit) {}

  // To be called once per object: it resets only m_Planes and m_Visited, while the points, ends
  // and candidates would pile up. A failed first fit gives an empty result; when TrimGroup says
  // no, m_Planes is returned as it stands, without growth.
  std::vector<int> Run() {
    m_Planes = {m_Start};
    m_Visited = {m_Start};
    if (m_Entries[m_Start].isTooLarge) {
      const PlanePrimitive& plane = *m_Entries[m_Start].plane;
      VRKHVMOutput::GetOut() << " content = " << plane._Content.size()
                             << "         percent = " << GetShare(m_Run, plane) << "\n";
      return m_Planes;
    }
    WalkAlong();
    if (!FitGroup()) return {};
    if (TrimGroup()) Grow();
    return m_Planes;
  }

 private:
  void WalkAlong();
  int FindNext(int current);
  void ContinueByDistance(int current);
  bool FitGroup();
  bool TrimGroup();
  void Grow();
  void Register(int entry);
  bool Accept(int entry);

  const CloudDetection& m_Run;
  const std::span<const PlaneEntry> m_Entries;
  const int m_Start;
  const std::size_t m_RecognitionLimit;  // groups of fewer points are refined

  std::vector<int> m_Planes;  // the result
  std::vector<int> m_Group;   // the planes whose points fix the cylinder
  std::unordered_set<int> m_Visited;
  std::vector<VRKMathPoint> m_Origins;  // of the planes of the walk
  std::deque<int> m_Candidates;         // planes beside the walk, some of them several times
  std::optional<VRKMathVector> m_Axis;  // when the origins lie on a line
  bool m_IsJoined = false;              // no row was found: the group holds all candidates
  OrientedPoints m_Points;              // of the group
  std::vector<std::size_t> m_Ends;      // where the points of each plane of the group end
  CylinderValues m_Cylinder;
  int m_NbFits = 1;                    // that had a say in it
  std::size_t m_NbWelcome = 0;         // points of the group on it
  std::unordered_set<int> m_Rejected;  // planes off it
};

// From plane to plane, each time to the neighbour whose box is most alike, until the row ends or turns.
void CandidateSearch::WalkAlong() {
  constexpr double kLargestTurn = 60;
  m_Origins = {m_Entries[m_Start].plane->_Plane.origin};
  for (int current = m_Start;;) {
    if (m_Entries[current].neighbors.empty()) return ContinueByDistance(current);
    const int next = FindNext(current);
    if (next < 0) return;
    const VRKMathPoint& origin = m_Entries[next].plane->_Plane.origin;
    const std::size_t count = m_Origins.size();
    // The turn needs two origins before the new one, so the first step may go in any direction. A
    // plane refused here is not marked as visited and stays among the candidates, so Grow can
    // still take it.
    if (count >= 2 &&
        (m_Origins[count - 1] - m_Origins[count - 2]).AngleTo(origin - m_Origins[count - 1]) > kLargestTurn)
      return;
    m_Origins.push_back(origin);
    m_Planes.push_back(next);
    m_Visited.insert(next);
    current = next;
  }
}

// Gives -1 when no neighbour qualifies. Normals are compared with the start's, not with the
// current plane's, which keeps the walk from creeping round the tube.
int CandidateSearch::FindNext(int current) {
  constexpr double kSimilarNormals = 45;
  constexpr double kLargestRatio = 3;
  const double volume = m_Entries[current].volume;
  double smallest = VRKMathInfinite;
  int best = -1;
  for (const int neighbor : m_Entries[current].neighbors) {
    const PlaneEntry& entry = m_Entries[neighbor];
    if (entry.isTooLarge || m_Visited.contains(neighbor) ||
        FoldedAngle(entry.plane->_Plane.normal, m_Entries[m_Start].plane->_Plane.normal) > kSimilarNormals)
      continue;
    // Stored before the volumes are compared, so neighbours of another size, and the one chosen as
    // next, become candidates too.
    m_Candidates.push_back(neighbor);
    const auto [smaller, larger] = std::minmax({volume, entry.volume});
    // Volumes 2 and 7 differ by a factor of 3.5 and are passed over; 2 and 5 go on with a
    // difference of 3. A box without volume would mean a division by zero, so there the difference
    // alone decides.
    if (smaller > 0 && larger / smaller > kLargestRatio) continue;
    if (larger - smaller <= smallest) {
      smallest = larger - smaller;
      best = neighbor;
    }
  }
  return best;
}

// A plane that touches none may still lie in a row with others of its size.
void CandidateSearch::ContinueByDistance(int current) {
  constexpr double kLargestRatio = 2;
  constexpr double kAligned = 4.5;
  for (const AbstractPrimitive* found :
       compute_the_nearest_neighbors_by_distance(m_Run, *m_Entries[current].plane)) {
    const PlaneEntry& entry = m_Entries[found->_Index];
    const auto [smaller, larger] = std::minmax({entry.nbPoints, m_Entries[current].nbPoints});
    if (entry.isTooLarge || m_Visited.contains(found->_Index) ||
        static_cast<double>(larger) > kLargestRatio * static_cast<double>(smaller) ||
        FoldedAngle(entry.plane->_Plane.normal, m_Entries[m_Start].plane->_Plane.normal) > kAligned)
      continue;
    m_Planes.push_back(found->_Index);
    m_Origins.push_back(entry.plane->_Plane.origin);
  }
  // The only place that sets m_Axis; it stays empty with fewer than three origins or when they do
  // not line up.
  m_Axis = FindCommonDirection(m_Origins, kAligned);
}

bool CandidateSearch::FitGroup() {
  constexpr double kShareInside = 0.2;
  m_Group = m_Planes;
  // True when the start has no neighbour of similar volume to walk to, but at least two with
  // similar normals.
  m_IsJoined = m_Planes.size() <= 1 && m_Candidates.size() >= 2;
  if (m_IsJoined) m_Group.insert(m_Group.end(), m_Candidates.begin(), m_Candidates.end());
  // What lies beside the start takes part in the first fit.
  OrientedPoints all;
  const VRKMathBox& box = m_Entries[m_Start].box;
  for (const int candidate : m_Candidates) {
    const OrientedPoints& points = m_Entries[candidate].points;
    const std::size_t formerSize = all.Size();
    for (std::size_t i = 0; i < points.Size(); ++i) {
      if (!box.IsContaining(points.positions[i])) continue;
      all.positions.push_back(points.positions[i]);
      all.normals.push_back(points.normals[i]);
    }
    // Of a candidate with 500 points, 100 in the start's box are taken out again and 101 stay.
    if (static_cast<double>(all.Size() - formerSize) <= kShareInside * static_cast<double>(points.Size()))
      all.Truncate(formerSize);
  }
  for (const int entry : m_Group) {
    m_Points.Append(m_Entries[entry].points);
    m_Ends.push_back(m_Points.Size());
  }
  // The planes of the walk are among the candidates as well, so their points in the start's box
  // count twice in this first fit. m_Points itself holds the group alone.
  all.Append(m_Points);

  if (!m_Axis) return FitLeastSquareCylinder(m_Run, all, m_Cylinder);
  // The known direction counts as a fit of its own, which leaves Accept one refit fewer.
  m_NbFits = 2;
  return FitLeastSquareCylinderGivenDirection(m_Run, all.positions, *m_Axis, m_Cylinder);
}

// Drops planes from the end of the group until most of its points lie on one cylinder.
bool CandidateSearch::TrimGroup() {
  constexpr double kEnough = 70, kAccepted = 65, kWorthRefining = 20;
  constexpr int kNbIterations = 100;
  std::size_t nbPoints = 0;  // of whole planes: m_Points holds some of each
  for (const int entry : m_Group) nbPoints += m_Entries[entry].nbPoints;
  double percentage = GetWelcomePercentage(m_Run, m_Points.positions, m_Cylinder);
  while (percentage < kEnough) {
    // A dropped plane may come back: once it is no longer visited, Grow can test it again as a
    // candidate. The start is first in the group and so goes last.
    m_Visited.erase(m_Group.back());
    nbPoints -= m_Entries[m_Group.back()].nbPoints;
    m_Group.pop_back();
    m_Ends.pop_back();
    if (m_Group.empty()) return false;
    // With planes of 400, 1000 and 250 points the ends are 400, 1400 and 1650; dropping the last
    // plane cuts the points to 1400. The group must not be empty here, as m_Ends would have no
    // last element.
    m_Points.Truncate(m_Ends.back());
    FitLeastSquareCylinder(m_Run, m_Points, m_Cylinder);
    percentage = GetWelcomePercentage(m_Run, m_Points.positions, m_Cylinder);
    if (!m_IsJoined && percentage > kWorthRefining && nbPoints < m_RecognitionLimit)
      percentage = RefineCylinder(m_Run, m_Points.positions, kNbIterations, m_Cylinder);
  }
  // A joined group is not copied: until Grow registers its planes, m_Planes holds the start alone,
  // which is then the result if the radius is not sought.
  if (!m_IsJoined) m_Planes = m_Group;
  return percentage > kAccepted && HasSoughtRadius(m_Run, m_Cylinder.radius);
}

// Adds the planes around the group that lie on its cylinder.
void CandidateSearch::Grow() {
  m_NbWelcome = CountWelcome(m_Run, m_Points.positions, m_Cylinder);
  // The group took in the candidates directly, without marking them as visited. Registering its
  // remaining planes rebuilds the result and queues their neighbours, among which dropped planes
  // can turn up again.
  if (m_IsJoined) {
    m_Candidates.clear();
    m_Planes.clear();
    for (const int entry : m_Group) Register(entry);
  }
  // Comes to an end because only Register adds candidates, and it takes a plane just once, as
  // visited ones are skipped.
  while (!m_Candidates.empty()) {
    const int candidate = m_Candidates.front();
    m_Candidates.pop_front();
    if (!m_Entries[candidate].isTooLarge && !m_Visited.contains(candidate) &&
        !m_Rejected.contains(candidate) && !Accept(candidate))
      m_Rejected.insert(candidate);
  }
}

void CandidateSearch::Register(int entry) {
  m_Visited.insert(entry);
  m_Planes.push_back(entry);
  for (const int neighbor : m_Entries[entry].neighbors)
    if (!m_Visited.contains(neighbor)) m_Candidates.push_back(neighbor);
}

// The first planes refine the cylinder; after them it stays.
bool CandidateSearch::Accept(int entry) {
  constexpr int kMostFits = 4;
  constexpr double kWelcomeShare = 0.7;
  const bool refits = m_NbFits <= kMostFits;
  const OrientedPoints& points = m_Entries[entry].points;
  const std::size_t nbWelcome =
      CountWelcome(m_Run, points.positions, m_Cylinder) + (refits ? m_NbWelcome : 0);
  const std::size_t nbPoints = points.Size() + (refits ? m_Points.Size() : 0);
  if (static_cast<double>(nbWelcome) < kWelcomeShare * static_cast<double>(nbPoints)) return false;
  if (refits) {
    const std::size_t formerSize = m_Points.Size();
    // m_Ends is not kept up from here on, so TrimGroup cannot work on these points any more.
    m_Points.Append(points);
    // Fitted on a copy, so that a refusal leaves m_Cylinder as it was; the points are cut back for
    // the same reason.
    CylinderValues fitted = m_Cylinder;
    // A small plane changes the share of all points too little to tell that it lies elsewhere.
    if (!FitLeastSquareCylinder(m_Run, m_Points, fitted) ||
        static_cast<double>(CountWelcome(m_Run, points.positions, fitted)) <
            kWelcomeShare * static_cast<double>(points.Size())) {
      m_Points.Truncate(formerSize);
      return false;
    }
    ++m_NbFits;
    m_Cylinder = fitted;
    m_NbWelcome = CountWelcome(m_Run, m_Points.positions, m_Cylinder);
    // The verdicts held for the former cylinder. Clearing them does not queue the planes again:
    // they are tested anew only if they stand in the queue once more or a new plane brings them.
    m_Rejected.clear();
  }
  Register(entry);
  return true;
}

}  // namespace

std::vector<std::vector<int>> detect_adjacent_planes_condidate_for_cylinders(
    const CloudDetection& run, std::span<const PlaneEntry> entries) {
  constexpr std::size_t kLargestLimit = 2000;
  std::size_t largest = 0;
  for (const PlaneEntry& entry : entries) largest = std::max(largest, entry.plane->_Content.size());
  // A hundredth of the largest plane, at most 2000: 150000 points give 1500, 500000 give 2000.
  // Below 100 points it is 0, and no group is refined.
  const std::size_t recognitionLimit = std::min(kLargestLimit, largest / 100);
  std::vector<std::vector<int>> candidates(entries.size());
  VRKParallelFor(0, static_cast<int>(entries.size()), [&](int i) {
    const PlaneEntry& entry = entries[i];
    // Left-over planes and those with too few points start no search and keep an empty list, but a
    // search from another plane may still take them in.
    if (!entry.plane->_IsLeftOver && std::ssize(entry.plane->_Content) >= run._ParamSizeOfNeighborhood)
      candidates[i] = CandidateSearch(run, entries, i, recognitionLimit).Run();
  });
  return candidates;
}
