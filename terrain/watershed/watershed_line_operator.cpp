/*
 * Steers a climbing line past the valleys that drain into a vertex. Both methods collect the
 * angles of valleys in a Range and look through slopes for the first one outside it, keeping the
 * default slope where no valley comes in or nothing fits. On its way, GetSlopeAtVertex counts
 * angles from the direction the path came from; at a saddle, ChooseAscent counts them from the
 * outflow.
 */
#include "watershed/watershed_line_operator.h"

#include <algorithm>

#include "blocks/plan_angle.h"

namespace {

struct Range {
  // An empty range is inverted, so the first Add sets both ends: 1.5 gives low = high = 1.5. This
  // needs angles between 0 and 2π.
  double low = 2 * VRKPI, high = 0;
  void Add(double angle) {
    low = std::min(low, angle);
    high = std::max(high, angle);
  }
  bool IsEmpty() const { return low > high; }
  // A way along a valley is not beside it, whatever rounding says.
  bool IsBefore(double angle) const { return angle > high + 1e-9; }
  bool IsAfter(double angle) const { return angle < low - 1e-9; }
};

}  // namespace

HRESULT WatershedLineOperator::GetSlopeAtVertex(int vertex, const Walk& walk, Slope& slope) const {
  const HRESULT status = VRKPolyDropPathOnTerrainOperatorImpl::GetSlopeAtVertex(vertex, walk, slope);
  if (status < 0 || walk.flag == kDescending || walk.path.empty() || !HasDownSlopes(vertex)) return status;
  const AngleFrom angleOf(walk.path.back().m_Start.m_Point - m_Mesh.GetVertexPosition(vertex));
  Range water;
  VRKRawCollint neighbours;
  m_Mesh.GetVertexNeighborsOfVertex(vertex, neighbours);
  for (const int neighbour : neighbours)
    if (IsValleyInto(vertex, neighbour)) water.Add(angleOf(GetWayTo(vertex, neighbour)));
  if (water.IsEmpty()) return S_OK;

  Slope outflow;
  GetFirstSlope(vertex, kDescending, outflow);
  // The outflow widens the range, so a way between the valleys and the outflow is passed over as
  // well.
  water.Add(angleOf(outflow.m_Direction));
  for (const Slope& way : GetSlopesAtVertices().GetAll(vertex, kAscending)) {
    const double angle = angleOf(way.m_Direction);
    if (!water.IsBefore(angle) && !water.IsAfter(angle)) continue;
    slope = way;
    break;
  }
  return S_OK;
}

// The run of higher neighbours next to the outflow, on either side, has the line beyond its valleys; the
// water of runs farther round must cross a line anyway.
const Slope& WatershedLineOperator::ChooseAscent(int saddle,
                                                 const VRKPolyVertexSlopeOperator::Wedge_t& higher,
                                                 const std::vector<Slope>& slopes) const {
  Slope outflow;
  if (!HasDownSlopes(saddle) || GetFirstSlope(saddle, kDescending, outflow) < 0) return slopes[0];
  const AngleFrom angleOf(outflow.m_Direction);
  Range run, water, others;
  for (const auto& element : higher) {
    if (element.type != 1) continue;
    const double angle = angleOf(GetWayTo(saddle, element.index));
    run.Add(angle);
    if (IsValleyInto(saddle, element.index)) water.Add(angle);
  }
  if (water.IsEmpty()) return slopes[0];
  VRKRawCollint neighbours;
  m_Mesh.GetVertexNeighborsOfVertex(saddle, neighbours);
  for (const int neighbour : neighbours) {
    const double angle = angleOf(GetWayTo(saddle, neighbour));
    if (!IsLower(neighbour, saddle) && (angle < run.low || angle > run.high)) others.Add(angle);
  }
  // With no higher neighbour beyond the run, others stays inverted (low 2π, high 0) and can set
  // both flags; then neither side is preferred and the first, steepest slope is returned.
  const bool isFirst = others.low > run.high, isLast = others.high < run.low;
  for (const Slope& way : slopes) {
    const double angle = angleOf(way.m_Direction);
    if ((isFirst && !isLast && water.IsBefore(angle)) || (isLast && !isFirst && water.IsAfter(angle)))
      return way;
  }
  return slopes[0];
}
