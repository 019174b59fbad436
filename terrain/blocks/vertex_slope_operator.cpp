/*
 * Answers questions about slopes from a VertexSlopes table that it borrows, so the table must
 * outlive it and be computed before the getters are of use. They ask Has first, which also turns
 * away vertex numbers out of range, and then read the kept steepest slope or have a list built.
 * GetSlopeAtVertex takes the front of the list that GetSlopesAtVertex sorts.
 */
#include "blocks/vertex_slope_operator.h"

#include <algorithm>

namespace {

// Any flag but 0 reads the descending list.
int Normal(int flag) {
  return flag == 0 ? 0 : 1;
}

}  // namespace

// The lists are made sorted: the run only keeps the pace of a progress display that counts this operator.
HRESULT VRKPolyVertexSlopeOperator::Run() {
  const VRKPolyWatershedTimer timer("VRKPolyVertexSlopeOperator::Run");
  if (m_Run.IsSkipped("Run")) return S_OK;
  m_Run.Begin();
  // An interrupted run returns S_OK too, but without Finish or the timer's end line.
  if (m_Run.IsInterrupted()) return S_OK;
  timer.Stop();
  return m_Run.Finish();
}

HRESULT VRKPolyVertexSlopeOperator::GetSlopesAtVertex(int vertex, const Wedge_t& wedge, int flag,
                                                      std::vector<Slope>& slopes) const {
  if (!m_Slopes.Has(vertex, Normal(flag))) {
    m_Run.ReportError(kVertexSlope);
    return E_FAIL;
  }
  std::vector<std::pair<int, int>> elements;
  for (const auto& element : wedge) elements.emplace_back(element.type, element.index);
  const std::vector<Slope> found = m_Slopes.GetAllInto(vertex, Normal(flag), elements);
  slopes.insert(slopes.end(), found.begin(), found.end());
  // Slopes that the caller already had in the output are sorted in with the new ones; among
  // equally steep ones they stay in front.
  std::stable_sort(slopes.begin(), slopes.end(),
                   [&](const Slope& a, const Slope& b) { return IsSteeper(Normal(flag), a, b); });
  return S_OK;
}

HRESULT VRKPolyVertexSlopeOperator::GetAllSlopesAtVertex(int vertex, int flag,
                                                         std::vector<Slope>& slopes) const {
  if (!m_Slopes.Has(vertex, Normal(flag))) {
    m_Run.ReportError(kVertexSlope);
    return E_FAIL;
  }
  // Replaces what the output held, where GetSlopesAtVertex adds to it.
  slopes = m_Slopes.GetAll(vertex, Normal(flag));
  return S_OK;
}

HRESULT VRKPolyVertexSlopeOperator::GetSlopeAtVertex(int vertex, const Wedge_t& wedge, int flag,
                                                     Slope& slope) const {
  std::vector<Slope> slopes;
  if (GetSlopesAtVertex(vertex, wedge, flag, slopes) < 0) {
    m_Run.Print("GetSlopeAtVertex", " : error in GetSlopesAtVertex !");
    return E_FAIL;
  }
  if (slopes.empty()) return m_Run.Fail(kNoSlope, "GetSlopeAtVertex", " : no slope at vertex !");
  slope = slopes[0];
  return S_OK;
}

HRESULT VRKPolyVertexSlopeOperator::GetFirstSlope(int vertex, int flag, Slope& slope) const {
  // Flags are not normalised here: 2 fails, while the other getters read it as descending.
  if (flag != 0 && flag != 1) return E_FAIL;
  if (!m_Slopes.Has(vertex, flag)) {
    m_Run.ReportError(kVertexSlope);
    return E_FAIL;
  }
  slope = m_Slopes.GetSteepest(vertex, flag);
  return S_OK;
}

HRESULT VRKPolyVertexSlopeOperator::GetSlopeAtVertexInCell(
    int vertex, const std::function<bool(const StepElem&)>& isInCell, int flag, Slope& slope) const {
  if (!m_Slopes.Has(vertex, Normal(flag))) return E_FAIL;
  slope = m_Slopes.GetSteepest(vertex, Normal(flag));
  // The kept slope is tried first, as GetAll has to go round the vertex and sort.
  if (isInCell(slope.m_Elem)) return S_OK;
  const std::vector<Slope> slopes = m_Slopes.GetAll(vertex, Normal(flag));
  // The list has the steepest first, so the first match is the steepest into the cell.
  const auto found =
      std::find_if(slopes.begin(), slopes.end(), [&](const Slope& s) { return isInCell(s.m_Elem); });
  // The output already holds the steepest slope of all by now, so it means something only after
  // S_OK.
  if (found == slopes.end()) return E_FAIL;
  slope = *found;
  return S_OK;
}
