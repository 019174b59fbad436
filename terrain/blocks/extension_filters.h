#pragma once

#include "VRKPolyRidgeValleyGraph.h"
#include "blocks/path_points.h"
#include "system/hash_table.h"

// Which extensions of ridge and valley lines are worth keeping. All thresholds are strict.

bool IsLongerThan(const std::vector<PathElem>& path, double length);

// Tells how far a path runs along the lines of a graph: steps that begin or end exactly on a vertex count.
class CoveringTest {
 public:
  explicit CoveringTest(const VRKPolyRidgeValleyGraph& graph);
  bool CoversMoreThan(const std::vector<PathElem>& path, double length) const;

 private:
  VRKHTable_K_D<std::array<double, 3>, char> m_Points;
};

// Ends a path before its first step that is flatter than this slope, rise over run. A vertical step is never
// flat, nor one whose triangle has no slope stored.
void TrimAtFlatStep(double slope, VRKPolySteepestSlopeOperator& slopes, std::vector<PathElem>& path);
// The pieces between the flat steps. The last piece is there even when it is empty.
std::vector<std::vector<PathElem>> SplitAtFlatSteps(double slope, VRKPolySteepestSlopeOperator& slopes,
                                                    const std::vector<PathElem>& path);
