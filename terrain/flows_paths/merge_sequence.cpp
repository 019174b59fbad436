/*
 * Works out in which order water crosses the saddles when basins fill and spill into each other.
 * Run merges the basins without a limit of depth and reads the journal of these merges. Two merges
 * in a row, out of a basin and then out of the one it joined, make a step between two saddles,
 * weighted by the basins whose water takes it. GetIncomingSaddles follows these steps backwards,
 * so it finds nothing before Run. The path extender is made from the same merges.
 */
#include "VRKPolyMergeSequenceOperator.h"
#include "blocks/given_limits.h"
#include "blocks/operator_run.h"

namespace {

using Data = VRKPolyWatershedSegmentationData_t;
using MergeRecord = VRKPolyBasinMergerJournalOpe::MergeRecord_t;

// A saddle, and the steps that lead to it.
struct SequenceNode_t {
  struct Climb_t {
    double From, To;  // heights
  };
  std::map<int, Climb_t> Incoming;  // from another saddle: the climb to that one
  int Count = 0;                    // steps that begin or end here
};

class VRKPolyMergeSequenceOperatorImpl final : public VRKPolyMergeSequenceOperator {
 public:
  VRKPolyMergeSequenceOperatorImpl(const VRKPolyWatershedSegmentationOperator& segmentation, const Data& data)
      : m_Segmentation(segmentation), m_Data(data) {}

  HRESULT Run() override;
  HRESULT GetIncomingSaddles(int saddle, double maxDrop, std::map<int, int>& saddles) const override;
  // Null until the merges have succeeded. The next Run destroys the extender, so the pointer must
  // not be kept beyond it.
  const VRKPolyWatershedPathExtender* GetPathExtender() const override { return m_PathExtender.get(); }

 private:
  HRESULT MergeAll();
  std::map<int, int> CountJourneys(const VRKPolyBasinMergerJournalOpe& journal) const;

  const VRKPolyWatershedSegmentationOperator& m_Segmentation;
  const Data& m_Data;
  const OperatorRun m_Run{"VRKPolyMergeSequenceOperatorImpl"};

  // Written by Run.
  std::unique_ptr<VRKPolyBasinMergerOperator> m_Merger;
  // Declared after the merger it is made from, so it is destroyed first.
  std::unique_ptr<VRKPolyWatershedPathExtender> m_PathExtender;
  std::map<int, SequenceNode_t> m_Nodes;  // by saddle
};

// Rebuilds all nodes. If basin 4 merges over saddle 10 into basin 7, and 7 next over saddle 12,
// then 10 becomes an incoming saddle of 12. With the water of three basins leaving 4, both saddles
// count 3 more.
HRESULT VRKPolyMergeSequenceOperatorImpl::Run() {
  m_Nodes.clear();
  if (MergeAll() < 0) return E_FAIL;
  const auto& journal = *dynamic_cast<VRKPolyBasinMergerOperatorPriv&>(*m_Merger).GetJournal();
  const auto heightOf = [&](int vertex) { return Data::GetHeight(m_Data.m_TerrainHeights, vertex); };
  for (const auto& [bottom, nbJourneys] : CountJourneys(journal)) {
    MergeRecord merge, next;
    // A basin that merges no further, or whose next basin does not, makes no step. A saddle
    // without steps has no node.
    if (!journal.GetNextMerge(bottom, merge) || !journal.GetNextMerge(merge.m_IntoSide, next)) continue;
    m_Nodes[next.m_Saddle].Incoming[merge.m_Saddle] = {heightOf(bottom), heightOf(merge.m_Saddle)};
    m_Nodes[next.m_Saddle].Count += nbJourneys;
    m_Nodes[merge.m_Saddle].Count += nbJourneys;
  }
  return S_OK;
}

// By basin: from how many basins water leaves it, its own included. Each is passed on once all that come into
// it have been.
std::map<int, int> VRKPolyMergeSequenceOperatorImpl::CountJourneys(
    const VRKPolyBasinMergerJournalOpe& journal) const {
  // nbMissing holds how many basins have yet to pass their count on to this one. With 1 and 2
  // merging into 3, and 3 into 4, it starts as 2 for basin 3 and 1 for basin 4.
  std::map<int, int> nbJourneys, nbMissing;
  MergeRecord merge;
  for (const auto& [bottom, cell] : m_Data.m_Cells) {
    nbJourneys[bottom] = 1;
    if (journal.GetNextMerge(bottom, merge)) ++nbMissing[merge.m_IntoSide];
  }
  for (const auto& [bottom, cell] : m_Data.m_Cells) {
    // Starts at basins that nothing flows into. The others keep their key even when their number
    // is down to 0, so they are not started a second time.
    if (nbMissing.contains(bottom)) continue;
    for (int basin = bottom; journal.GetNextMerge(basin, merge); basin = merge.m_IntoSide) {
      nbJourneys[merge.m_IntoSide] += nbJourneys[basin];
      // Only the last to arrive goes on. In the example basin 1 stops at 3; basin 2 raises 3 to
      // its full count of 3 and carries it on, which gives 4 for basin 4.
      if (--nbMissing[merge.m_IntoSide] > 0) break;
    }
  }
  return nbJourneys;
}

HRESULT VRKPolyMergeSequenceOperatorImpl::MergeAll() {
  // Dropped before the merger is replaced, and after a failure there is none.
  m_PathExtender.reset();
  const VRKPolyPtr<VRKIPolyMesh> mesh = m_Segmentation.GetMesh();
  if (!mesh) return E_FAIL;
  m_Merger = VRKPolyBasinMergerOperator::CreateInstance(*mesh, m_Data);
  Data merged;
  if (m_Merger->MergeBasins(merged, VRKMathInfinite) < 0) {
    m_Run.Print("Run", " : error in Merge Segmentation Ope");
    return E_FAIL;
  }
  std::vector<int> bottoms;
  for (const auto& [bottom, cell] : merged.m_Cells) bottoms.push_back(bottom);
  // The journal is run with the bottoms that remain before Run asks it for merges, and before the
  // list is moved away below.
  if (dynamic_cast<VRKPolyBasinMergerOperatorPriv&>(*m_Merger).GetJournal()->Run(bottoms) < 0) return E_FAIL;
  auto extender = VRKPolyWatershedPathExtender::CreateInstance(
      *m_Merger, m_Segmentation, std::move(bottoms), m_Data, m_Segmentation.GetTolerance(), nullptr);
  if (extender->Run(0) < 0) return E_FAIL;
  // Kept only once it has run, so GetPathExtender gives none that is half done.
  m_PathExtender = std::move(extender);
  return S_OK;
}

// The saddle itself is among the results. One without a node adds nothing and is still a success.
HRESULT VRKPolyMergeSequenceOperatorImpl::GetIncomingSaddles(int saddle, double maxDrop,
                                                             std::map<int, int>& saddles) const {
  std::map<int, int> found;
  std::vector<int> waiting{saddle};
  while (!waiting.empty()) {
    const auto node = m_Nodes.find(waiting.back());
    waiting.pop_back();
    // A saddle found before is not followed again, which also ends the walk if steps lead round in
    // a circle.
    if (node == m_Nodes.end() || !found.emplace(node->first, node->second.Count).second) continue;
    for (const auto& [from, climb] : node->second.Incoming)
      if (GetDifference(climb.From, climb.To, maxDrop) < maxDrop) waiting.push_back(from);
  }
  // Added to what the map holds already; it is not cleared, and equal saddles are overwritten.
  for (const auto& [number, count] : found) saddles[number] = count;
  return S_OK;
}

}  // namespace

std::unique_ptr<VRKPolyMergeSequenceOperator> VRKPolyMergeSequenceOperator::CreateInstance(
    const VRKPolyWatershedSegmentationOperator& segmentation, const Data& data) {
  return std::make_unique<VRKPolyMergeSequenceOperatorImpl>(segmentation, data);
}
