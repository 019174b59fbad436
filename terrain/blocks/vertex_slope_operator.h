#pragma once

#include <functional>

#include "VRKPolyRingDecomposition.h"
#include "blocks/vertex_slopes.h"

// The drop path's view of the slopes at vertices: the whole list, the steepest, the steepest into a wedge or
// into a cell. Derived operators find slopes in other ways.
class VRKPolyVertexSlopeOperator {
 public:
  using Wedge_t = VRKPolyRingDecomposition::Part_t;

  explicit VRKPolyVertexSlopeOperator(const VertexSlopes& slopes)  // borrowed
      : m_Slopes(slopes), m_Run("VRKPolyVertexSlopeOperator") {}
  virtual ~VRKPolyVertexSlopeOperator() = default;

  void SetObserver(VRKIPolyOperatorObserver* observer) { m_Run.SetObserver(observer); }
  bool IsComputed() const { return m_Run.IsComputed(); }

  virtual HRESULT Run();
  // Every getter fails (code 17) for a vertex without slopes of that flag.
  // Appends the slopes that lead into the wedge, then sorts the whole output by steepness.
  virtual HRESULT GetSlopesAtVertex(int vertex, const Wedge_t& wedge, int flag,
                                    std::vector<Slope>& slopes) const;
  virtual HRESULT GetAllSlopesAtVertex(int vertex, int flag, std::vector<Slope>& slopes) const;
  virtual HRESULT GetSlopeAtVertex(int vertex, const Wedge_t& wedge, int flag,
                                   Slope& slope) const;  // steepest into the wedge
  virtual HRESULT GetFirstSlope(int vertex, int flag, Slope& slope) const;
  // The steepest of those that lead into an element of the cell; fails without one.
  virtual HRESULT GetSlopeAtVertexInCell(int vertex, const std::function<bool(const StepElem&)>& isInCell,
                                         int flag, Slope& slope) const;
  virtual bool HasDownSlopes(int vertex) const { return m_Slopes.Has(vertex, 1); }
  virtual bool HasUpSlopes(int vertex) const { return m_Slopes.Has(vertex, 0); }

 protected:
  const VertexSlopes& m_Slopes;
  OperatorRun m_Run;
};
