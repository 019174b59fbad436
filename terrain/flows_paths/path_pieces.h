#pragma once

#include "VRKPolyWatershedPathExtender.h"
#include "blocks/path_points.h"

// The pieces of the way that water takes through the basins that it fills.
using PathPiece = VRKPolyWatershedPathExtender::FlaggedPathFromSaddle_t;

// Of a path that was traced down from a saddle; without points.
PathPiece MakeClimb(VRKPolyWatershedSegmentationData_t::PathFromSaddle path);
PathPiece MakeDescent(VRKPolyWatershedSegmentationData_t::PathFromSaddle path);
void FillPoints(PathPiece& piece);  // from its elements, as it is walked
void AppendPiece(const PathPiece& piece, std::vector<PathElem>& path);
double GetLength(const std::vector<PathElem>& path);

// An extender by merges tells where a path would lead, and how long it would be, without building it.
class MergedWays {
 public:
  struct Way {
    int m_FinalBottom;  // −1 for a path that does not end in a bottom
    double m_Length;    // of the path as ExtendPath would return it
  };
  virtual Way Measure(const std::vector<PathElem>& path) const = 0;

 protected:
  ~MergedWays() = default;
};
