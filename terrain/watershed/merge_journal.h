#pragma once

#include "VRKPolyBasinMergerJournalOpe.h"
#include "system/hash_table.h"

class VRKPolyBasinMergerJournalOpeImpl final : public VRKPolyBasinMergerJournalOpe {
 public:
  HRESULT GetPath(int basin, std::vector<MergeRecord_t>& records) const override;
  bool GetNextMerge(int basin, MergeRecord_t& record) const override;
  HRESULT Run(const std::vector<int>& finalBasins) override;

  void AddRecord(const MergeRecord_t& record);
  int FindHolder(int basin);  // the basin that holds it now
  void Clear() { *this = {}; }

 private:
  // The merge by which a basin's water goes on, and the basin behind it; none in a final basin.
  struct Step {
    int record = -1, next = 0;
  };

  std::vector<MergeRecord_t> m_Records;
  VRKMapOfIntToInt m_BackPointers;  // a merged basin → one that holds it
  VRKHTable_K_D<int, Step> m_Steps;
};
