#pragma once

#include "blocks/ridge_valley.h"

// Slopes, ridges and valleys for one run. Own operators are made anew for it, since heights may have changed
// after the last one; lent ones (null: none) keep their results.
class SlopeOperators {
 public:
  SlopeOperators(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance,
                 VRKPolySteepestSlopeOperator* slopes, VRKPolyRidgeValleyOperator* edges)
      : m_OwnSlopes(terrain, tolerance),
        m_OwnEdges(terrain, tolerance),
        m_Slopes(slopes ? *slopes : m_OwnSlopes),
        m_Edges(edges ? *edges : m_OwnEdges) {
    m_OwnEdges.SetSlopeOpe(&m_Slopes);
  }
  SlopeOperators(const SlopeOperators&) = delete;
  SlopeOperators& operator=(const SlopeOperators&) = delete;

  HRESULT Run() {
    if (!m_Slopes.IsComputed() && m_Slopes.Run() < 0) return E_FAIL;
    return m_Slopes.IsComputed() && !m_Edges.IsComputed() && m_Edges.Run() < 0 ? E_FAIL : S_OK;
  }
  bool AreComputed() const { return m_Slopes.IsComputed() && m_Edges.IsComputed(); }  // none was interrupted

  VRKPolySteepestSlopeOperator& GetSlopes() { return m_Slopes; }
  VRKPolyRidgeValleyOperator& GetEdges() { return m_Edges; }

 private:
  VRKPolySteepestSlopeOperatorImpl m_OwnSlopes;
  VRKPolyRidgeValleyOperatorImpl2 m_OwnEdges;
  VRKPolySteepestSlopeOperator& m_Slopes;  // own or lent
  VRKPolyRidgeValleyOperator& m_Edges;
};
