#pragma once

#include "blocks/vertex_slope_operator.h"

// Slopes for tracing what flows to a place: found from the triangles' steepest lines and from the edges at a
// vertex, of which only border edges and those of ridges (upwards) or valleys (downwards) may be followed.
// The stored lists serve where that finds nothing.
class VRKPolyContribVertexSlopeOperator final : public VRKPolyVertexSlopeOperator {
 public:
  VRKPolyContribVertexSlopeOperator(const VRKIPolyMesh& mesh, const VertexSlopes& slopes,
                                    const VRKPolyRidgeValleyOperator& edges,
                                    VRKPolySteepestSlopeOperator& slopeOpe)
      : VRKPolyVertexSlopeOperator(slopes), m_Mesh(mesh), m_RidgeValleyOpe(edges), m_SlopeOpe(slopeOpe) {}

  // In the order of the wedge, not sorted.
  HRESULT GetSlopesAtVertex(int vertex, const Wedge_t& wedge, int flag,
                            std::vector<Slope>& slopes) const override;
  HRESULT GetAllSlopesAtVertex(int vertex, int flag, std::vector<Slope>& slopes) const override;

 private:
  class Search;

  const VRKIPolyMesh& m_Mesh;
  const VRKPolyRidgeValleyOperator& m_RidgeValleyOpe;
  VRKPolySteepestSlopeOperator& m_SlopeOpe;
};
