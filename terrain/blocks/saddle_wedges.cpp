/*
 * Widens a run of neighbours by the elements that the links at its two ends name, and tests
 * whether a step follows a border edge.
 */
#include "blocks/saddle_wedges.h"

#include "VRKPolyCriticalMorseIndexOperator.h"

VRKPolyVertexSlopeOperator::Wedge_t GetWayUp(const VRKPolyVertexSlopeOperator::Wedge_t& higher,
                                             int saddleKind) {
  if (higher.empty()) return {};
  const auto &first = higher.front(), &last = higher.back();
  const bool isOpen = (first.type == 1 && !first.previous) || (last.type == 1 && !last.next);
  if (isOpen && saddleKind == VRKPolyCriticalMorseIndexOperator::BoundarySaddle) return {};

  VRKPolyVertexSlopeOperator::Wedge_t way;
  way.reserve(higher.size() + 2);
  // The added elements get empty links, so the result can be read in order but not followed
  // onwards from its ends.
  if (first.type == 1 && first.previous) way.push_back({first.previous.index, first.previous.type, {}, {}});
  way.insert(way.end(), higher.begin(), higher.end());
  if (last.type == 1 && last.next) way.push_back({last.next.index, last.next.type, {}, {}});
  return way;
}

bool RunsAlongBorder(const VRKIPolyMesh& mesh, const Slope& slope) {
  const StepElem& step = slope.m_Elem;
  return step.m_Type == StepElem::Edge && mesh.IsBoundaryEdge(step.m_Index, step.m_Other);
}
