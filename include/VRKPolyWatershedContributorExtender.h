#pragma once

#include "VRKPolyWatershedContributionsOperator.h"
#include "VRKPolyWatershedPathExtender.h"

// Adds to the ground that drains to a line the basins whose water reaches it only after they have filled up
// and spilled over: those whose way through other basins crosses the line, seen from above.
//
//   auto extender = VRKPolyWatershedContributorExtender::CreateInstance(contributions.get(), line, *paths);
//   VRKPolyPtr<VRKIPolyMesh> all;
//   if (extender->Run(*area, 0, all, true) < 0) …
class VRK_EXPORT VRKPolyWatershedContributorExtender {
 public:
  // Keeps all by address. The path extender is one by merges and has run. Of the contributions operator only
  // the terrain counts; without one no way crosses the line.
  static std::unique_ptr<VRKPolyWatershedContributorExtender> CreateInstance(
      const VRKPolyWatershedContributionsOperator* contributions, const std::vector<VRKMathPoint>& polyline,
      const VRKPolyWatershedPathExtender& pathExtender);
  virtual ~VRKPolyWatershedContributorExtender() = default;

  // With `merge` the basins are merged into the ground already found, as pieces that may overlap; a merge
  // that fails, or nothing to add, leaves the result alone. Else triangles are only welded at equal x and y,
  // and the result is always a new mesh. `extended` tells whether there was a basin to add. The number is not
  // used.
  virtual HRESULT Run(const VRKIPolyMesh& contributor, double unused, VRKPolyPtr<VRKIPolyMesh>& result,
                      bool merge, bool* extended = nullptr) const = 0;
};
