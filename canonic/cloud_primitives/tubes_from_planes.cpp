/*
 * Fits cylinders to candidate groups of planes and turns the good ones into tubes. FindTubes hands
 * the groups to TubeFit, a few in parallel, then gives out the points one tube after another, so
 * that a point ends up in one tube at most. It only reads the run: tubes are inserted once all
 * fits are done. After that the planes give up the points they lost, and neighbours and merging
 * come last, on the new state.
 */
#include "cloud_primitives/tubes_from_planes.h"

#include <algorithm>

#include "cloud_primitives/adjacency.h"
#include "cloud_primitives/tube_candidates.h"
#include "kernels/folded_angle.h"
#include "system/parallel.h"

namespace {

// What one plane and its companions make.
struct FoundTube {
  CylinderValues cylinder;
  std::vector<int> points;  // none: no tube
};

// The planes of one candidate with their points, and what can be fitted to them.
class TubeFit {
 public:
  TubeFit(const CloudDetection& run, std::span<const PlaneEntry> entries, std::vector<int> planes)
      : m_Run(run), m_Entries(entries), m_Planes(std::move(planes)) {
    // Appended in the order of the planes, so the points of the first plane lie in front.
    // KeepFittingPlanes relies on that.
    for (const int entry : m_Planes) m_Points.Append(m_Entries[entry].points);
  }

  FoundTube Run() {
    constexpr double kAccepted = 70, kWorthRefining = 40;
    Fit();
    // A cylinder at 40 percent or less stays unrefined but is not lost yet: KeepFittingPlanes may
    // drop the planes that spoil it and fit the rest well enough.
    if (GetPercentage() > kWorthRefining) Refine();
    if (!HasSoughtRadius(m_Run, m_Cylinder.radius)) return {};
    // KeepFittingPlanes changes both the points and the cylinder, so the percentage and the ball
    // test must come after it.
    if (!KeepFittingPlanes() || GetPercentage() < kAccepted ||
        AreRatherOfBall(m_Points.positions, m_Cylinder))
      return {};
    FoundTube tube{m_Cylinder, {}};
    for (const int entry : m_Planes) {
      const std::vector<int>& content = m_Entries[entry].plane->_Content;
      tube.points.insert(tube.points.end(), content.begin(), content.end());
    }
    return tube;
  }

 private:
  double GetPercentage() const { return GetWelcomePercentage(m_Run, m_Points.positions, m_Cylinder); }
  void Refine() {
    constexpr int kNbIterations = 100;
    constexpr std::size_t kEnough = 5000;
    // Only the refinement is limited to 5000 points; GetPercentage still counts them all.
    RefineCylinder(m_Run, TakeAtMost(kEnough, m_Points.positions), kNbIterations, m_Cylinder);
  }

  void Fit() {
    constexpr std::size_t kFewestForAxis = 4;
    constexpr double kAligned = 5;
    std::vector<VRKMathPoint> origins;
    // Gathers the origins of planes parallel to the one before them in the list. With normals at
    // 0, 3, 60 and 62 degrees the steps are 3, 57 and 2, so the second and fourth origins are
    // taken. Fewer than four planes give none.
    for (std::size_t i = 1; i < m_Planes.size() && m_Planes.size() >= kFewestForAxis; ++i) {
      const PlaneValues& plane = m_Entries[m_Planes[i]].plane->_Plane;
      if (FoldedAngle(m_Entries[m_Planes[i - 1]].plane->_Plane.normal, plane.normal) <= kAligned)
        origins.push_back(plane.origin);
    }
    if (const auto axis = FindCommonDirection(origins, kAligned))
      FitLeastSquareCylinderGivenDirection(m_Run, m_Points.positions, *axis, m_Cylinder);
    else
      FitLeastSquareCylinder(m_Run, m_Points, m_Cylinder);
  }

  // Drops the planes that do not lie on the cylinder, the first one excepted, and fits the others again.
  // False when too few remain.
  bool KeepFittingPlanes() {
    constexpr double kFitting = 90, kWorthRefining = 30;
    std::vector<int> kept{m_Planes.front()};
    for (std::size_t i = 1; i < m_Planes.size(); ++i)
      if (GetWelcomePercentage(m_Run, m_Entries[m_Planes[i]].points.positions, m_Cylinder) >= kFitting)
        kept.push_back(m_Planes[i]);
    if (kept.size() == m_Planes.size()) return true;
    if (kept.size() < 2) return false;

    m_Planes = kept;
    // The first plane is always kept and its points lie in front, so cutting back to their number
    // leaves just these; the other kept planes are appended again.
    m_Points.Truncate(m_Entries[m_Planes.front()].points.Size());
    for (std::size_t i = 1; i < m_Planes.size(); ++i) m_Points.Append(m_Entries[m_Planes[i]].points);
    FitLeastSquareCylinder(m_Run, m_Points, m_Cylinder);
    const double percentage = GetPercentage();
    // From 90 percent on there is no need to refine, and at 30 or less Run turns the tube down
    // anyway, since it asks for 70.
    if (percentage > kWorthRefining && percentage < kFitting) Refine();
    return HasSoughtRadius(m_Run, m_Cylinder.radius) &&
           std::ssize(m_Points.positions) >= m_Run._ParamSizeOfNeighborhood;
  }

  const CloudDetection& m_Run;
  const std::span<const PlaneEntry> m_Entries;
  std::vector<int> m_Planes;
  OrientedPoints m_Points;
  CylinderValues m_Cylinder;
};

// A point goes to the first tube that claims it. Only a few tubes are fitted at a time: most planes are taken
// by a tube before their own turn comes, and need no fit then.
std::vector<FoundTube> FindTubes(const CloudDetection& run, std::span<const PlaneEntry> entries,
                                 std::span<const std::vector<int>> candidates) {
  constexpr int kAtOnce = 8;
  std::vector<FoundTube> tubes;
  std::vector<char> isClaimed(run._Points.size());
  // Points of each entry that no tube has claimed yet. A candidate is skipped only when this is 0
  // for all of its planes.
  std::vector<std::size_t> nbFree(entries.size());
  std::vector<int> pending;  // places of candidates
  for (std::size_t i = 0; i < entries.size(); ++i) {
    nbFree[i] = entries[i].nbPoints;
    if (candidates[i].size() >= 2) pending.push_back(static_cast<int>(i));
  }
  const auto isTaken = [&](int candidate) {
    return std::all_of(candidates[candidate].begin(), candidates[candidate].end(),
                       [&](int entry) { return nbFree[entry] == 0; });
  };
  for (std::size_t next = 0; next < pending.size();) {
    std::vector<int> batch;
    // Sees the claims of earlier batches only, so candidates of one batch may share points. The
    // loop over found settles that in batch order, whichever fit ends first.
    for (; next < pending.size() && std::ssize(batch) < kAtOnce; ++next)
      if (!isTaken(pending[next])) batch.push_back(pending[next]);
    std::vector<FoundTube> found(batch.size());
    VRKParallelFor(0, static_cast<int>(batch.size()),
                   [&](int i) { found[i] = TubeFit(run, entries, candidates[batch[i]]).Run(); });
    for (FoundTube& tube : found) {
      std::erase_if(tube.points, [&](int point) { return isClaimed[point] != 0; });
      for (const int point : tube.points) {
        isClaimed[point] = true;
        // Holds only while the _Index of a point's plane is also its place in entries.
        --nbFree[run._PrimitivesInv[point]->_Index];
      }
      if (std::ssize(tube.points) >= run._ParamSizeOfNeighborhood) tubes.push_back(std::move(tube));
    }
  }
  return tubes;
}

// Planes that lost points to tubes are fitted again; a rest that is no plane takes no further part.
void ShrinkPlanes(CloudDetection& run) {
  // Each task changes its own plane and only reads _PrimitivesInv, so the planes can be done side
  // by side.
  VRKParallelFor(0, static_cast<int>(run._TabOfFirstPrimitives.size()), [&](int i) {
    PlanePrimitive& plane = *run._TabOfFirstPrimitives[i];
    std::erase_if(plane._Content, [&](int point) { return run._PrimitivesInv[point] != &plane; });
    if (std::ssize(plane._Content) <= run._ParamSizeOfNeighborhood) return;
    PlaneValues fitted;
    if (FitLeastSquarePlaneGeneral(GetPositions(run, plane._Content), fitted))
      plane._Plane = fitted;
    else
      plane._State = AbstractPrimitive::EXCLUDED;
  });
}

}  // namespace

void DetectCylinderWithRansacBqv_new(CloudDetection& run) {
  std::vector<FoundTube> found;
  {
    const std::vector<PlaneEntry> entries = MakePlaneEntries(run);
    found = FindTubes(run, entries, detect_adjacent_planes_condidate_for_cylinders(run, entries));
  }
  std::vector<TubePrimitive*> tubes;
  for (FoundTube& tube : found) {
    auto& primitive = run._Primitives.Insert(std::make_unique<TubePrimitive>());
    primitive._State = AbstractPrimitive::TUBE_OF_PLANES;
    SetContent(run, primitive, std::move(tube.points));
    SetGeometry(run, primitive, tube.cylinder);
    tubes.push_back(&primitive);
  }
  ShrinkPlanes(run);
  // Waits until every tube has its points and the planes have shrunk, so that no neighbour is
  // sought from a half-changed state.
  for (TubePrimitive* tube : tubes) UpdateNeighbors(run, *tube);
  update_planar_topology(run);
  merge_step_cylinders(run);
}
