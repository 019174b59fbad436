#include "VRKPolyMergeSequenceOperator.h"
#include "blocks/operator_run.h"

namespace {

using Data = VRKPolyWatershedSegmentationData_t;

// A saddle, and the steps that lead to it.
struct SequenceNode_t {
  std::map<int, double> Incoming;  // from another saddle: the height of the climb to that one
  int Count = 0;                   // steps that begin or end here
};

class VRKPolyMergeSequenceOperatorImpl final : public VRKPolyMergeSequenceOperator {
 public:
  VRKPolyMergeSequenceOperatorImpl(const VRKPolyWatershedSegmentationOperator& segmentation, const Data& data)
      : m_Segmentation(segmentation), m_Data(data) {}

  HRESULT Run() override;
  HRESULT GetIncomingSaddles(int saddle, double maxDrop, std::map<int, int>& saddles) const override;
  const VRKPolyWatershedPathExtender* GetPathExtender() const override { return m_PathExtender.get(); }

 private:
  HRESULT MergeAll();
  void AddJourney(int bottom);  // the saddles that the water of a basin crosses

  const VRKPolyWatershedSegmentationOperator& m_Segmentation;
  const Data& m_Data;
  const OperatorRun m_Run{"VRKPolyMergeSequenceOperatorImpl"};

  // Written by Run.
  std::unique_ptr<VRKPolyBasinMergerOperator> m_Merger;
  std::unique_ptr<VRKPolyWatershedPathExtender> m_PathExtender;
  std::map<int, SequenceNode_t> m_Nodes;  // by saddle
};

HRESULT VRKPolyMergeSequenceOperatorImpl::Run() {
  m_Nodes.clear();
  if (MergeAll() < 0) return E_FAIL;
  for (const auto& [bottom, cell] : m_Data.m_Cells) AddJourney(bottom);
  return S_OK;
}

HRESULT VRKPolyMergeSequenceOperatorImpl::MergeAll() {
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
  auto extender = VRKPolyWatershedPathExtender::CreateInstance(
      *m_Merger, m_Segmentation, std::move(bottoms), m_Data, m_Segmentation.GetTolerance(), nullptr);
  if (extender->Run(0) < 0) return E_FAIL;
  m_PathExtender = std::move(extender);
  return S_OK;
}

void VRKPolyMergeSequenceOperatorImpl::AddJourney(int bottom) {
  const auto heightOf = [&](int vertex) { return Data::GetHeight(m_Data.m_TiltedHeights, vertex); };
  std::vector<VRKPolyBasinMergerJournalOpe::MergeRecord_t> merges;
  dynamic_cast<VRKPolyBasinMergerOperatorPriv&>(*m_Merger).GetJournal()->GetPath(bottom, merges);
  std::erase_if(merges, [](const auto& merge) { return merge.m_Saddle < 0; });
  for (std::size_t i = 1; i < merges.size(); ++i) {
    const int from = merges[i - 1].m_Saddle, to = merges[i].m_Saddle;
    m_Nodes[to].Incoming[from] = heightOf(from) - heightOf(merges[i - 1].m_FromSide);
    ++m_Nodes[to].Count;
    ++m_Nodes[from].Count;
  }
}

HRESULT VRKPolyMergeSequenceOperatorImpl::GetIncomingSaddles(int saddle, double maxDrop,
                                                             std::map<int, int>& saddles) const {
  std::map<int, int> found;
  std::vector<int> waiting{saddle};
  while (!waiting.empty()) {
    const auto node = m_Nodes.find(waiting.back());
    waiting.pop_back();
    if (node == m_Nodes.end() || !found.emplace(node->first, node->second.Count).second) continue;
    for (const auto& [from, drop] : node->second.Incoming)
      if (drop < maxDrop) waiting.push_back(from);
  }
  for (const auto& [number, count] : found) saddles[number] = count;
  return S_OK;
}

}  // namespace

std::unique_ptr<VRKPolyMergeSequenceOperator> VRKPolyMergeSequenceOperator::CreateInstance(
    const VRKPolyWatershedSegmentationOperator& segmentation, const Data& data) {
  return std::make_unique<VRKPolyMergeSequenceOperatorImpl>(segmentation, data);
}
