#pragma once

#include "VRKPolyWatershedPathExtender.h"
#include "blocks/path_points.h"

// The pieces of the way that water takes through the basins that it fills.
using PathPiece = VRKPolyWatershedPathExtender::FlaggedPathFromSaddle_t;

// Of a path that was traced down from a saddle; without points.
PathPiece MakeClimb(VRKPolyWatershedSegmentationData_t::PathFromSaddle path);
PathPiece MakeDescent(VRKPolyWatershedSegmentationData_t::PathFromSaddle path);
std::vector<PathPoint> GetPoints(const std::vector<PathElem>& path);  // its start and the end of each element
void FillPoints(PathPiece& piece);                                    // from its elements, as it is walked
void AppendPiece(const PathPiece& piece, std::vector<PathElem>& path);
double GetLength(const std::vector<PathElem>& path);

// What an extender by merges knows about the ways through merged basins without building them. Whole ways are
// long, and most of them run together: what holds for one is its first leg and what holds for the way of the
// next bottom.
class MergedWays {
 public:
  // From a bottom to the next one, traced downhill, with what the merges cut off.
  struct Leg {
    int m_Next;                      // the bottom itself, and no elements, when it is a final one
    std::vector<PathElem> m_Climb;   // to the saddle; a path that comes to the bottom cuts it
    std::vector<PathElem> m_Onward;  // from there, and up out of the next bottom, to the next saddle
  };
  virtual Leg GetLeg(int bottom) const = 0;
  // All bottoms, each after the next one on its way.
  virtual const std::vector<int>& GetBottomsFromTheEnd() const = 0;

  struct Way {
    int m_FinalBottom;  // −1 for a path that does not end in a bottom
    double m_Length;    // of the path as ExtendPath would return it
  };
  virtual Way Measure(const std::vector<PathElem>& path) const = 0;  // without changing it

 protected:
  ~MergedWays() = default;
};
