/*
 * Measures paths and cuts them where they run too level. The length tests add up steps in space,
 * either all of them or those that touch a graph vertex, while trimming and splitting share one
 * test for flatness. Paths being measured or split stay unchanged; trimming shortens the caller's
 * own list.
 */
#include "blocks/extension_filters.h"

#include <algorithm>
#include <cmath>

#include "blocks/given_limits.h"

namespace {

double Length(const PathElem& step) {
  return step.m_Start.m_Point.DistanceTo(step.m_End.m_Point);
}

bool IsFlat(const PathElem& step, double threshold, VRKPolySteepestSlopeOperator& slopes) {
  VRKMathVector v = step.m_End.m_Point - step.m_Start.m_Point;
  // Across a triangle the stored slope replaces the step's own direction in v.
  if (step.m_Type == PathElem::AcrossTriangle && slopes.GetSlopeAtTriangle(step.m_Triangle, v) < 0)
    return false;
  const double run = std::hypot(v.x, v.y);
  if (run == 0) return v.z == 0 && threshold > 0;
  // The margin keeps a step whose slope equals the threshold, but for rounding, from counting as
  // flat.
  return (1 - kSlopeRounding) * threshold > std::abs(v.z) / run;
}

}  // namespace

bool IsLongerThan(const std::vector<PathElem>& path, double length) {
  double sum = 0;
  // With steps of 2, 3 and 4 and a length of 5 the sums are 2, 5 and 9: only the third step
  // exceeds it.
  return std::any_of(path.begin(), path.end(),
                     [&](const PathElem& step) { return (sum += Length(step)) > length; });
}

CoveringTest::CoveringTest(const VRKPolyRidgeValleyGraph& graph)
    : m_Points(static_cast<int>(graph.m_Vertices.size())) {
  for (const auto& vertex : graph.m_Vertices)
    m_Points.Insert({vertex.m_Position.x, vertex.m_Position.y, vertex.m_Position.z}, 1);
}

bool CoveringTest::CoversMoreThan(const std::vector<PathElem>& path, double length) const {
  const auto isOnLines = [&](const VRKMathPoint& p) { return m_Points.Find({p.x, p.y, p.z}) != nullptr; };
  double sum = 0;
  for (const PathElem& step : path)
    if (isOnLines(step.m_Start.m_Point) || isOnLines(step.m_End.m_Point)) sum += Length(step);
  return sum > length;
}

void TrimAtFlatStep(double slope, VRKPolySteepestSlopeOperator& slopes, std::vector<PathElem>& path) {
  path.erase(std::find_if(path.begin(), path.end(),
                          [&](const PathElem& step) { return IsFlat(step, slope, slopes); }),
             path.end());
}

std::vector<std::vector<PathElem>> SplitAtFlatSteps(double slope, VRKPolySteepestSlopeOperator& slopes,
                                                    const std::vector<PathElem>& path) {
  // Several flat steps in a row open just one new piece.
  std::vector<std::vector<PathElem>> pieces(1);
  for (const PathElem& step : path)
    if (!IsFlat(step, slope, slopes))
      pieces.back().push_back(step);
    else if (!pieces.back().empty())
      pieces.emplace_back();
  return pieces;
}
