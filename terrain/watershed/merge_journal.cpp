/*
 * Keeps the merges of basins, and tells which basin holds another and by which merges water gets
 * to a final basin. AddRecord fills the list and the back pointers that FindHolder follows. Run,
 * called once the records are in, searches outwards from the final basins and stores one step per
 * basin reached; GetNextMerge and GetPath read these steps.
 */
#include "watershed/merge_journal.h"

#include <algorithm>

#include "system/output.h"

using Journal = VRKPolyBasinMergerJournalOpeImpl;

// Merges made on copies of one record may go both ways between two basins: the first counts.
void Journal::AddRecord(const MergeRecord_t& record) {
  // After 3 into 5, a record of 5 into 3 finds 5 as the holder of 3 and sets no pointer; otherwise
  // FindHolder would circle for ever. The record itself is still listed.
  if (FindHolder(record.m_Into) != record.m_From) m_BackPointers.Insert(record.m_From, record.m_Into);
  m_Records.push_back(record);
}

// Shortens the chains that it follows, so that a search among all merges stays short.
int Journal::FindHolder(int basin) {
  int holder = basin;
  while (const int* next = m_BackPointers.Find(holder)) holder = *next;
  // With 2 → 5 → 9, both 2 and 5 point to 9 afterwards. The next basin is read before its pointer
  // is overwritten.
  while (basin != holder) {
    const int next = m_BackPointers.Locate(basin);
    m_BackPointers.Update(basin, holder);
    basin = next;
  }
  return holder;
}

// Walks from each final basin against the water.
HRESULT Journal::Run(const std::vector<int>& finalBasins) {
  std::vector<std::pair<int, int>> recordsOfSide;  // basin, place of a record
  for (int i = 0; i < static_cast<int>(m_Records.size()); ++i) {
    recordsOfSide.emplace_back(m_Records[i].m_FromSide, i);
    recordsOfSide.emplace_back(m_Records[i].m_IntoSide, i);
  }
  std::sort(recordsOfSide.begin(), recordsOfSide.end());
  const auto findRecords = [&](int basin) {
    return std::lower_bound(recordsOfSide.begin(), recordsOfSide.end(), std::pair{basin, 0});
  };

  VRKHTable_K_D<int, Step> steps;
  for (const int finalBasin : finalBasins) {
    const auto first = findRecords(finalBasin);
    // A final basin without records gets no step, and one already reached from another is not
    // started again.
    if (first == recordsOfSide.end() || first->first != finalBasin || steps.Find(finalBasin)) continue;
    steps.Insert(finalBasin, {});
    std::vector<int> waiting{finalBasin};
    while (!waiting.empty()) {
      const int basin = waiting.back();
      waiting.pop_back();
      const int arrival = steps.Find(basin)->record;
      for (auto side = findRecords(basin); side != recordsOfSide.end() && side->first == basin; ++side) {
        // The record that led here is no second path. Any other record to a basin already reached
        // closes a ring, and Run fails with the former steps untouched.
        if (side->second == arrival) continue;
        const MergeRecord_t& record = m_Records[side->second];
        const int other = record.m_FromSide == basin ? record.m_IntoSide : record.m_FromSide;
        if (!steps.Insert(other, {side->second, basin})) {
          VRKHVMOutput::GetOut() << "VRKPolyBasinMergerJournalOpeImpl::Run : path already exist\n";
          return E_FAIL;
        }
        waiting.push_back(other);
      }
    }
  }
  m_Steps = std::move(steps);
  return S_OK;
}

bool Journal::GetNextMerge(int basin, MergeRecord_t& record) const {
  const Step* step = m_Steps.Find(basin);
  if (!step || step->record < 0) return false;
  record = m_Records[step->record];
  // Only the copy is turned, so that it leads from the given basin towards the final one; GetPath
  // relies on this to move on.
  if (record.m_FromSide != basin) {
    std::swap(record.m_FromSide, record.m_IntoSide);
    std::swap(record.m_From, record.m_Into);
  }
  return true;
}

HRESULT Journal::GetPath(int basin, std::vector<MergeRecord_t>& records) const {
  // An unknown basin leaves the caller's list as it was, while a final basin with a step empties
  // it.
  if (!m_Steps.Find(basin)) return S_OK;
  records.clear();
  for (MergeRecord_t record; GetNextMerge(basin, record); basin = record.m_IntoSide)
    records.push_back(record);
  return S_OK;
}
