#pragma once

#include "VRKPolyBasinMergerJournalOpe.h"
#include "VRKPolyWatershedSegmentationData.h"

// Makes fewer, larger basins: the shallowest one is joined to the one into which its water spills, again and
// again. A level lake is as high as it was given. The border counts as a wall: water that could leave the
// terrain over it goes to an inner pit.
//
//   auto merger = VRKPolyBasinMergerOperator::CreateInstance(*watershed->GetMesh(), basins);
//   merger->MergeBasins(merged, 3.0);   // every basin left is at least 3.0 deep
//   merger->MergeBasins(merged, 3);     // an int: three basins are left
class VRK_EXPORT VRKPolyBasinMergerOperator {
 public:
  using Data_t = VRKPolyWatershedSegmentationData_t;

  // Keeps both by address: the mesh of the segmentation operator, and the record that it has filled. Not one
  // that has been merged already: path extenders would find no ways through its basins.
  static std::unique_ptr<VRKPolyBasinMergerOperator> CreateInstance(const VRKIPolyMesh& mesh,
                                                                    const Data_t& data);
  virtual ~VRKPolyBasinMergerOperator() = default;

  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;
  virtual HRESULT AnnounceSubOperators() = 0;
  // While a basin is less deep than that. A segmentation without basins leaves the result alone, and so does
  // a run that fails or is interrupted (0).
  virtual HRESULT MergeBasins(Data_t& result, double maxDepth) = 0;
  // From a basin's bottom to its lowest saddle, without sign; infinite when it has none. On request only
  // frontiers with a basin on both sides count.
  virtual HRESULT ComputeDepth(const Data_t& data, const Data_t::Cell_t& cell, double& depth,
                               bool innerOnly) const = 0;
  // In place. The frontier that is crossed goes into the journal; it may be null.
  virtual HRESULT MergeTwoBasins(Data_t& data, int from, int into, const Data_t::Frontier_t* frontier) = 0;
  // While there are more basins than that (≥ 1) with a neighbour to spill into.
  virtual HRESULT MergeBasins(Data_t& result, int nbBasins) = 0;
};

// What CreateInstance gives is one of these: dynamic_cast leads to it.
class VRK_EXPORT VRKPolyBasinMergerOperatorPriv : public VRKPolyBasinMergerOperator {
 public:
  // Of the last merging by depth or count, and of the single merges after it.
  virtual VRKPolyBasinMergerJournalOpe* GetJournal() const = 0;
};
