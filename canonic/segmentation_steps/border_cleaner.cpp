#include "kernels/folded_angle.h"
#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/border_runs.h"
#include "segmentation_steps/cleaning.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "system/environment.h"
#include "system/output.h"

namespace {

constexpr int kMostMoves = 4;  // of one triangle; then its patch rests

// Triangles along a border that is straight or evenly curved, on the loops that the given ones touch.
VRKNumberSet GetProtectedFacets(const SegmentationRun& run, int id, const VRKRawCollint& facets) {
  constexpr double kSmooth = 30;  // degrees
  VRKNumberSet isProtected;
  if (run.segments.GetPatch(id)->GetNbElements() == 1) return isProtected;
  for (const BorderRun& border : GetBorderRuns(run, id, facets)) {
    const std::vector<double> turns = GetTurns(run, border);
    const bool isSmooth = !turns.empty() && *std::max_element(turns.begin(), turns.end()) <= kSmooth;
    if (!isSmooth && !TurnsEvenly(turns)) continue;
    for (int k = 2; k <= border.vertices.Size(); ++k)
      isProtected.Insert(getEdgeRightTriangle(run.mesh, border.vertices[k], border.vertices[k - 1]));
  }
  return isProtected;
}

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
  struct Statistics {  // of a patch, as long as hardly any triangle has come or gone
    int count = 0;
    double spread = 0;
    SizeStatistics sizes;
  };
  struct Candidate {
    int facet, across;
  };

  VRKRawCollint PatchsCleaner_Step0(int id, const VRKRawCollint& border);
  std::vector<Candidate> GetCandidates(int id, const VRKRawCollint& border) const;
  bool IsBetterIn(int facet, int from, int to);
  void Move(int facet, int to);
  void Wake(int facet);
  VRKRawCollint TakeWoken(int id);
  const Statistics& GetStatistics(int id);
  VRKNumberSet GetRestingPatches() const;

  SegmentationRun& m_Run;
  VRKRawCollint m_NbMoves;             // by triangle
  VRKRawCollint m_Tired;               // triangles that have moved as often as they may
  std::vector<VRKRawCollint> m_Woken;  // by patch: triangles that it held when one beside them moved
  VRKHTable_K_D<int, Statistics> m_Statistics;
  double m_Seconds = 0;
  long m_NbLooks = 0;
};

void BorderCleaner::Move(int facet, int to) {
  if (++m_NbMoves[facet] == kMostMoves) m_Tired.Append(facet);
  MoveFacetToPatch(m_Run, facet, to);
  Wake(facet);
  for (const int next : VRKTrianglesBeside(m_Run.mesh, facet)) Wake(next);
}

void BorderCleaner::Wake(int facet) {
  const auto owner = static_cast<std::size_t>(m_Run.segments.GetElementPatch(facet));
  if (owner >= m_Woken.size()) m_Woken.resize(owner + 1);
  m_Woken[owner].Append(facet);
}

VRKRawCollint BorderCleaner::TakeWoken(int id) {
  if (id >= static_cast<int>(m_Woken.size())) return {};
  VRKRawCollint woken = std::exchange(m_Woken[id], {});
  woken.RemoveDuplicates();
  return woken;
}

const BorderCleaner::Statistics& BorderCleaner::GetStatistics(int id) {
  const VRKPolyGeometric2DPatch& patch = *m_Run.segments.GetPatch(id);
  const Statistics* known = m_Statistics.Find(id);
  const int count = patch.GetNbElements();
  if (!known || std::abs(count - known->count) > count / 50)
    m_Statistics.Update(id, {count, GetSpread(m_Run, patch), SizeStatistics(m_Run, patch.GetElements())});
  return *m_Statistics.Find(id);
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
  const double spreadP = GetStatistics(from).spread, spreadQ = GetStatistics(to).spread;
  if (p.GetNbElements() == 1 && ofQ && ofQ->ofVertices < std::min(spreadQ, near) && ofQ->ofCentre < spreadQ)
    return true;

  const Likeness toP = GetStatistics(from).sizes.Compare(m_Run, facet),
                 toQ = GetStatistics(to).sizes.Compare(m_Run, facet);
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

// Hands triangles at the border of a patch over to neighbours that suit them better. Gives these neighbours.
VRKRawCollint BorderCleaner::PatchsCleaner_Step0(int id, const VRKRawCollint& border) {
  constexpr double kSmooth = 45;            // degrees
  std::optional<VRKNumberSet> isProtected;  // as the border was before the first move
  VRKRawCollint receivers;
  const std::vector<Candidate> candidates = GetCandidates(id, border);
  m_NbLooks += static_cast<long>(candidates.size());
  for (const auto& [facet, across] : candidates) {
    const int to = m_Run.segments.GetElementPatch(across);
    if (m_Run.segments.GetElementPatch(facet) != id || to == 0 || to == id ||
        FoldedAngle(m_Run._FacetNormals[facet], m_Run._FacetNormals[across]) > kSmooth ||
        !IsBetterIn(facet, id, to))
      continue;
    if (!isProtected) isProtected = GetProtectedFacets(m_Run, id, border);
    if (isProtected->Contains(facet)) continue;
    Move(facet, to);
    receivers.Append(to);
  }
  VRKRawCollint maybeEnclosed = border;
  if (receivers.Size() > 0 && id < static_cast<int>(m_Woken.size())) maybeEnclosed.Append(m_Woken[id]);
  for (const auto& [facet, by] : GetEnclosedFacets(m_Run, id, maybeEnclosed))
    if (m_Run.segments.GetElementPatch(facet) == id) Move(facet, by);
  receivers.RemoveDuplicates();
  return receivers;
}

bool SplitPatches(SegmentationRun& run) {
  bool hasSplit = false;
  FindWholePatches(run);
  for (const int id : run.segments.GetPartition().GetSubSets())
    for (const int piece : SplitAndRecognize(run, id, true)) {
      ExtrairePlanDuCylindre(run, piece);
      hasSplit = true;
    }
  return hasSplit;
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
