#pragma once

#include <vector>

#include "../host/system/export.h"
#include "../host/system/status.h"

// The merges that a basin merger has made, and the way that they open for the water of each basin. Basins are
// those of the segmentation, before any merge, by their bottom vertex.
class VRK_EXPORT VRKPolyBasinMergerJournalOpe {
 public:
  struct MergeRecord_t {
    int m_FromSide = -1, m_IntoSide = -1;  // basins on the two sides of the saddle; −1 when not known
    int m_From = -1, m_Into = -1;          // the basin that was merged away, and that which took it up
    int m_Saddle = -1;
    // Height of the first basin's bottom above the second's, as the merge was made: a record that is given
    // out the other way round keeps the sign.
    double m_HeightDifference = 0;
  };

  // The merges on the way from a basin to the final one, in the order in which its water meets them. A basin
  // that Run has not reached leaves the list as it was.
  virtual HRESULT GetPath(int basin, std::vector<MergeRecord_t>& records) const = 0;
  // The first of them, from the basin to the one on its into-side; false when there is none.
  virtual bool GetNextMerge(int basin, MergeRecord_t& record) const = 0;
  // Finds the ways to the given final basins; fails when the merges go round in a circle.
  virtual HRESULT Run(const std::vector<int>& finalBasins) = 0;

 protected:
  VRKPolyBasinMergerJournalOpe() = default;
  virtual ~VRKPolyBasinMergerJournalOpe() = default;
};
