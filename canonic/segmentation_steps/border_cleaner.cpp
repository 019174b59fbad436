#include <unordered_map>

#include "kernels/folded_angle.h"
#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/border_runs.h"
#include "segmentation_steps/cleaning.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"
#include "system/environment.h"
#include "system/output.h"

namespace {

constexpr int kMostMoves = 4;  // of one triangle; then its patch rests

// What a patch is like in the size of its triangles, and in their distance from its form. Kept up to date as
// they come and go one by one; measured anew after other changes.
class PatchStatistics {
 public:
  const SizeStatistics& GetSizes() const { return m_Sizes; }
  double GetSpread() const { return m_Distances.GetLargest(); }  // 0 for patches without a form

  bool IsCurrent(const SegmentationRun& run, int patch) const {
    return m_Stamp == run.segments.GetPartition().GetStamp(patch);
  }
  void Measure(const SegmentationRun& run, int patch) {
    *this = {};
    for (const int facet : run.segments.GetPatch(patch)->GetElements()) Add(run, patch, facet);
  }
  void Add(const SegmentationRun& run, int patch, int facet) {
    m_Sizes.Add(run, facet);
    if (const auto distance = GetFarthest(run, patch, facet)) m_Distances.Add(*distance);
    m_Stamp = run.segments.GetPartition().GetStamp(patch);
  }
  void Remove(const SegmentationRun& run, int patch, int facet) {
    m_Sizes.Remove(run, facet);
    if (const auto distance = GetFarthest(run, patch, facet)) m_Distances.Remove(*distance);
    m_Stamp = run.segments.GetPartition().GetStamp(patch);
  }

 private:
  static std::optional<double> GetFarthest(const SegmentationRun& run, int patch, int facet) {
    const auto distance = DistanceFacetToPatch(run, facet, *run.segments.GetPatch(patch));
    const double farthest = distance ? std::max(distance->ofVertices, distance->ofCentre) : VRKMathInfinite;
    return std::isfinite(farthest) ? std::optional(farthest) : std::nullopt;
  }

  SizeStatistics m_Sizes;
  SizeClasses m_Distances;
  std::uint32_t m_Stamp = 0;  // of the patch's triangles
};

// Each pass begins with all borders. After that a triangle is looked at again only when one beside it has
// moved.
class BorderCleaner {
 public:
  explicit BorderCleaner(SegmentationRun& run)
      : m_Run(run), m_NbMoves(std::vector<int>(static_cast<std::size_t>(run.mesh.GetNbTriangles()))) {}

  // Sweeps over the patches until nothing moves, then splits those that fell apart. True when more may be
  // gained by doing so again.
  bool Pass();

 private:
  struct Candidate {
    int facet, across;
  };

  VRKRawCollint PatchsCleaner_Step0(int id, const VRKRawCollint& border);
  std::vector<Candidate> GetCandidates(int id, const VRKRawCollint& border) const;
  bool IsBetterIn(int facet, int from, int to);
  void Move(int facet, int to);
  void Wake(int facet);
  VRKRawCollint TakeWoken(int id);
  const PatchStatistics& GetStatistics(int id);
  VRKNumberSet GetRestingPatches() const;

  SegmentationRun& m_Run;
  VRKRawCollint m_NbMoves;  // by triangle
  VRKRawCollint m_Tired;    // triangles that have moved as often as they may
  // By patch; the triangles that it held when one beside them moved.
  std::unordered_map<int, VRKRawCollint> m_Woken;
  std::unordered_map<int, PatchStatistics> m_Statistics;  // by patch
  double m_Seconds = 0;
  long m_NbLooks = 0;
};

void BorderCleaner::Move(int facet, int to) {
  if (++m_NbMoves[facet] == kMostMoves) m_Tired.Append(facet);
  const int from = m_Run.segments.GetElementPatch(facet);
  const bool isFromKnown = m_Statistics[from].IsCurrent(m_Run, from),
             isToKnown = m_Statistics[to].IsCurrent(m_Run, to);
  MoveFacetToPatch(m_Run, facet, to);
  if (isFromKnown) m_Statistics[from].Remove(m_Run, from, facet);
  if (isToKnown) m_Statistics[to].Add(m_Run, to, facet);
  Wake(facet);
  for (const int next : VRKTrianglesBeside(m_Run.mesh, facet)) Wake(next);
}

void BorderCleaner::Wake(int facet) {
  m_Woken[m_Run.segments.GetElementPatch(facet)].Append(facet);
}

VRKRawCollint BorderCleaner::TakeWoken(int id) {
  VRKRawCollint woken = std::exchange(m_Woken[id], {});
  woken.RemoveDuplicates();
  return woken;
}

const PatchStatistics& BorderCleaner::GetStatistics(int id) {
  PatchStatistics& statistics = m_Statistics[id];
  if (!statistics.IsCurrent(m_Run, id)) statistics.Measure(m_Run, id);
  return statistics;
}

VRKNumberSet BorderCleaner::GetRestingPatches() const {
  VRKNumberSet resting;
  for (const int facet : m_Tired) resting.Insert(m_Run.segments.GetElementPatch(facet));
  return resting;
}

// Every triangle with its first neighbour outside; those with more come again after all others.
std::vector<BorderCleaner::Candidate> BorderCleaner::GetCandidates(int id,
                                                                   const VRKRawCollint& border) const {
  std::vector<Candidate> first, others;
  for (const int facet : border) {
    if (m_Run.segments.GetElementPatch(facet) != id) continue;
    bool isFirst = true;
    for (const int next : VRKTrianglesBeside(m_Run.mesh, facet)) {
      if (m_Run.segments.GetElementPatch(next) == id) continue;
      (isFirst ? first : others).push_back({facet, next});
      isFirst = false;
    }
  }
  first.insert(first.end(), others.begin(), others.end());
  return first;
}

// By the distances from both forms, and by the size of the triangles on both sides.
bool BorderCleaner::IsBetterIn(int facet, int from, int to) {
  constexpr double kAlike = 10, kVeryAlike = 15, kMuchFarther = 5;
  const double onForm = m_Run.lengths.Get(0.001), near = m_Run.lengths.Get(0.05);
  const VRKPolyGeometric2DPatch &p = *m_Run.segments.GetPatch(from), &q = *m_Run.segments.GetPatch(to);
  const auto ofP = DistanceFacetToPatch(m_Run, facet, p), ofQ = DistanceFacetToPatch(m_Run, facet, q);
  if (ofP && !ofQ) return false;  // a form keeps what lies on it
  const double spreadP = GetStatistics(from).GetSpread(), spreadQ = GetStatistics(to).GetSpread();
  if (p.GetNbElements() == 1 && ofQ && ofQ->ofVertices < std::min(spreadQ, near) && ofQ->ofCentre < spreadQ)
    return true;

  const Likeness toP = GetStatistics(from).GetSizes().Compare(m_Run, facet),
                 toQ = GetStatistics(to).GetSizes().Compare(m_Run, facet);
  if (!ofP && ofQ) return std::max(ofQ->ofVertices, ofQ->ofCentre) <= std::max(spreadQ, onForm);
  if (!ofP) return toQ.ofMedians > toP.ofMedians && toQ.ofAreas > toP.ofAreas;

  const auto compareNeighbours = [&](int patch) {
    VRKRawCollint neighbours;
    for (const int next : VRKTrianglesBeside(m_Run.mesh, facet))
      if (m_Run.segments.GetElementPatch(next) == patch) neighbours.Append(next);
    return SizeStatistics(m_Run, neighbours).Compare(m_Run, facet);
  };
  const auto areBothAbove = [](const Likeness& a, const Likeness& b, double limit) {
    return std::min({a.ofMedians, b.ofMedians, a.ofAreas, b.ofAreas}) > limit;
  };
  const Likeness nearP = compareNeighbours(from), nearQ = compareNeighbours(to);
  const bool isAlone = nearP.ofMedians == 0 && nearP.ofAreas == 0;  // no neighbour in its own patch
  const bool suitsNeighbours = isAlone ? std::max(nearQ.ofMedians, nearQ.ofAreas) > kVeryAlike
                                       : nearQ.ofMedians + nearQ.ofAreas > nearP.ofMedians + nearP.ofAreas &&
                                             !areBothAbove(nearP, nearQ, kVeryAlike);

  if (ofP->ofVertices < ofQ->ofVertices) return false;
  if (ofP->ofVertices > kMuchFarther * ofQ->ofVertices && ofP->ofVertices > onForm &&
      ofQ->ofCentre < ofP->ofCentre)
    return true;
  if (toQ.ofMedians < kAlike && toQ.ofAreas < kAlike && !suitsNeighbours) return false;
  if (areBothAbove(toP, toQ, kVeryAlike) && !(ofQ->ofCentre <= spreadP && ofQ->ofCentre < ofP->ofCentre))
    return false;
  return (!p.IsFlat() && !q.IsFlat()) || (suitsNeighbours && ofQ->ofCentre <= spreadP);
}

// Hands triangles at the border of a patch over to neighbours that suit them better, save where it is smooth.
// Gives these neighbours.
VRKRawCollint BorderCleaner::PatchsCleaner_Step0(int id, const VRKRawCollint& border) {
  constexpr double kSmooth = 45;  // degrees
  SmoothBorder smoothBorder(m_Run, id);
  const bool isAlone = m_Run.segments.GetPatch(id)->GetNbElements() == 1;
  VRKRawCollint receivers;
  const std::vector<Candidate> candidates = GetCandidates(id, border);
  m_NbLooks += static_cast<long>(candidates.size());
  for (const auto& [facet, across] : candidates) {
    const int to = m_Run.segments.GetElementPatch(across);
    if (m_Run.segments.GetElementPatch(facet) != id || to == 0 || to == id ||
        FoldedAngle(m_Run._FacetNormals[facet], m_Run._FacetNormals[across]) > kSmooth ||
        !IsBetterIn(facet, id, to) || (!isAlone && smoothBorder.Holds(facet)))
      continue;
    Move(facet, to);
    smoothBorder.Release(facet);
    receivers.Append(to);
  }
  VRKRawCollint maybeEnclosed = border;
  if (receivers.Size() > 0) maybeEnclosed.Append(m_Woken[id]);
  for (const auto& [facet, by] : GetEnclosedFacets(m_Run, id, maybeEnclosed))
    if (m_Run.segments.GetElementPatch(facet) == id) Move(facet, by);
  receivers.RemoveDuplicates();
  return receivers;
}

bool SplitPatches(SegmentationRun& run) {
  const VRKRawCollint pieces = SplitAndRecognize(run, true);
  for (const int piece : pieces) ExtrairePlanDuCylindre(run, piece);
  return pieces.Size() > 0;
}

bool BorderCleaner::Pass() {
  constexpr int kMostSweeps = 100;
  // Bounds the work by a count, so that the result does not depend on the machine.
  const long mostLooks = 20L * std::max(500'000, m_Run.mesh.GetNbTriangles());
  VRKRawCollint work = m_Run.segments.GetPartition().GetSubSets();
  int sweep = 1;
  for (; sweep <= kMostSweeps; ++sweep) {
    const VRKechTimer timer;
    VRKRawCollint touched;
    for (const int id : work) {
      if (!m_Run.segments.IsPatchRegistred(id)) continue;
      const VRKRawCollint woken = TakeWoken(id);
      const VRKRawCollint receivers = PatchsCleaner_Step0(
          id, sweep == 1 ? BoundaryFacetsOfPatch(m_Run, *m_Run.segments.GetPatch(id)) : woken);
      if (receivers.Size() == 0) continue;
      touched.Append(receivers);
      touched.Append(id);
    }
    touched.RemoveDuplicates();
    m_Seconds += timer.GetCPU() / 1000;
    if (m_NbLooks > mostLooks) {
      VRKHVMOutput::GetOut() << "\n CPU for PatchsCleaner_Step0  = " << m_Seconds
                             << " alors que InitSegmentCPU = " << m_Run._InitSegmentCPU
                             << " iteration = " << sweep << "    Infos =  " << work.Size() << "      "
                             << touched.Size() << "\n\n";
      SplitPatches(m_Run);
      return false;
    }
    if (touched.Size() == 0) break;
    work.RemoveAll();
    const VRKNumberSet isResting = GetRestingPatches();
    for (const int id : touched)
      if (m_Run.segments.IsPatchRegistred(id) && !isResting.Contains(id)) work.Append(id);
  }
  return SplitPatches(m_Run) || sweep > 2;
}

}  // namespace

void PatchsBorderCleaner(SegmentationRun& run) {
  constexpr int kMostPasses = 5;
  const VRKechTimer timer;
  BorderCleaner cleaner(run);
  for (int pass = 1; pass <= kMostPasses && cleaner.Pass(); ++pass) {
  }
  VRKHVMOutput::GetOut() << " CPU etape de PatchsCleaner_Step0+Step1 = " << timer.GetCPU() / 1000 << "\n";
  SplitPatches(run);
  ReturnStripsToForms(run);
  AbsorbTinyPatches(run);
  UpdateParametersOfPatches(run);
}
