#pragma once

#include "VRKPolyWatershedPathExtender.h"

// The order in which water crosses the saddles of a terrain when every basin fills up and spills over: from
// its own basin over the first saddle, through the next one over the second, and so on.
//
//   auto sequence = VRKPolyMergeSequenceOperator::CreateInstance(*watershed, basins);
//   std::map<int, int> saddles;
//   if (sequence->Run() < 0 || sequence->GetIncomingSaddles(saddle, 2.5, saddles) < 0) …
class VRK_EXPORT VRKPolyMergeSequenceOperator {
 public:
  // Keeps both by address: a segmentation that has run, and its record.
  static std::unique_ptr<VRKPolyMergeSequenceOperator> CreateInstance(
      const VRKPolyWatershedSegmentationOperator& segmentation,
      const VRKPolyWatershedSegmentationData_t& data);
  virtual ~VRKPolyMergeSequenceOperator() = default;

  virtual HRESULT Run() = 0;
  // The saddles from which water reaches a saddle over climbs lower than a height, itself included: each with
  // the number of steps from one saddle to the next that begin or end there, over all basins. Saddles that no
  // water leaves for another one are unknown.
  virtual HRESULT GetIncomingSaddles(int saddle, double maxDrop, std::map<int, int>& saddles) const = 0;
  // Along all merges; null before Run. It lives as long as this operator.
  virtual const VRKPolyWatershedPathExtender* GetPathExtender() const = 0;
};
