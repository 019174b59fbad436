#pragma once

#include <optional>
#include <vector>

#include "mesh/mesh.h"

// The direction from a vertex to the next goes straight on to a third, within a tolerance in degrees.
bool IsStraight(const VRKMathPoint& from, const VRKMathPoint& through, const VRKMathPoint& to,
                double tolerance);

// Finds where straight runs of edges end, as along a row of a meshed plane. Thousands of small faces on such
// a plane ask for the same few runs: a long one is walked once, and its vertices then know its ends.
class StraightRuns {
 public:
  StraightRuns(const VRKIPolySurface& surface, double tolerance)  // in degrees
      : m_Surface(surface), m_Tolerance(tolerance) {}

  // Of the run from a vertex through another. Whether it goes straight on is always measured from the start.
  int GetEnd(int start, int through);
  // Of the runs through each neighbour of a vertex.
  const VRKRawCollint& GetEndsAround(int vertex);

 private:
  struct Place {
    int line, position;  // both from 0
  };
  struct Line {
    int first, last;  // zeros when runs along it end elsewhere from other starts
  };
  struct EndsAround {
    int vertex = 0;
    VRKRawCollint ends;
  };

  std::vector<int> Walk(int start, int through) const;            // the vertices after these two
  std::optional<int> FindKnownEnd(int start, int through) const;  // 0 = to be walked from each start
  void KeepLine(int end, int beforeEnd);
  bool HasSameEndsFromAll(const std::vector<int>& line) const;

  const VRKIPolySurface& m_Surface;
  double m_Tolerance;
  std::vector<Line> m_Lines;                 // long ones
  std::vector<std::vector<Place>> m_Places;  // on these, by vertex
  // All triangles at a vertex ask in turn, so that the last answers are kept.
  std::vector<EndsAround> m_EndsAround = std::vector<EndsAround>(1024);
};
