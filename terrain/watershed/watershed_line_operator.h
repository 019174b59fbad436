#pragma once

#include "blocks/drop_path.h"

// Climbs the lines between basins: by the steepest way up, but where water comes down to a vertex along
// valleys and runs on, the line passes it all on one side. A line that crossed it would give the ground above
// to a basin that its water never reaches. Downhill it is a plain drop path.
class WatershedLineOperator final : public VRKPolyDropPathOnTerrainOperatorImpl {
 public:
  using VRKPolyDropPathOnTerrainOperatorImpl::VRKPolyDropPathOnTerrainOperatorImpl;

  // The first step from a saddle into a run of its higher neighbours, by one of the given slopes, the
  // steepest first.
  const Slope& ChooseAscent(int saddle, const VRKPolyVertexSlopeOperator::Wedge_t& higher,
                            const std::vector<Slope>& slopes) const;

 private:
  HRESULT GetSlopeAtVertex(int vertex, const Walk& walk, Slope& slope) const override;
  bool IsValleyInto(int vertex, int neighbour) const {
    return !IsLower(neighbour, vertex) && GetRidgeValleyOpe()->IsValleyEdge({vertex, neighbour});
  }
  VRKMathVector GetWayTo(int vertex, int neighbour) const {
    return m_Mesh.GetVertexPosition(neighbour) - m_Mesh.GetVertexPosition(vertex);
  }
};
