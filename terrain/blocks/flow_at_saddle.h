#pragma once

#include <map>
#include <span>

#include "blocks/drop_path.h"

// Traces one path from a saddle into each of its wedges: down the lower ones, up the higher ones.
class VRKPolyFlowAtSaddleOperImpl {
 public:
  struct Flow_t {
    Slope m_Slope;  // the path's first, the steepest into the wedge
    std::vector<PathElem> m_Path;
    int m_Down;  // 1 descends, 0 ascends
  };

  VRKPolyFlowAtSaddleOperImpl(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : m_Mesh(mesh),
        m_Run("VRKPolyFlowAtSaddleOperImpl"),
        m_OwnRingOpe(mesh),
        m_OwnCriticalOpe(mesh),
        m_OwnFlowOpe(mesh, tolerance) {}

  // Operators that the owner lends, before the first Run; those that have not run do so then. The own drop
  // path refuses terrain with horizontal triangles: lend one that does not test for them.
  void SetRingOpe(VRKPolyRingOperator& rings) { m_RingOpe = &rings; }
  void SetCriticalOpe(VRKPolyCriticalMorseIndexOperator& kinds) { m_CriticalOpe = &kinds; }
  void SetFlowOpe(VRKPolyDropPathOnTerrainOperatorImpl& flows) { m_FlowOpe = &flows; }
  void SetObserver(VRKIPolyOperatorObserver* observer);  // not given to lent operators
  void TraceDescentsOnly() { m_HasAscents = false; }
  void ContinueOnBoundary() { m_ContinuesOnBoundary = true; }  // paths go on along the border

  HRESULT Run();                                    // for all saddles of the mesh
  HRESULT Run(std::span<const int> vertices);       // for these, whatever their kind
  bool IsComputed() const { return m_IsComputed; }  // the last run has completed

  // By saddle: into the higher wedges first, then into the lower ones. None where no slope leads into a
  // wedge, nor up to or along the border.
  std::map<int, std::vector<Flow_t>> m_Flows;

 private:
  HRESULT PrepareOperators();
  bool AreOperatorsReady() const {  // none was interrupted
    return m_RingOpe->IsComputed() && m_CriticalOpe->IsComputed() && m_FlowOpe->IsComputed();
  }
  HRESULT FindSaddles(std::vector<int>& saddles) const;
  HRESULT TraceFlows(std::span<const int> vertices);
  HRESULT FindFlows(int saddle, std::vector<Flow_t>& flows) const;
  HRESULT FindAscents(int saddle, const VRKPolyRingDecomposition& ring, std::vector<Flow_t>& flows) const;

  const VRKIPolyMesh& m_Mesh;
  OperatorRun m_Run;
  VRKPolyRingOperatorImpl m_OwnRingOpe;
  VRKPolyCriticalMorseIndexOperatorImplGen m_OwnCriticalOpe;
  VRKPolyDropPathOnTerrainOperatorImpl m_OwnFlowOpe;
  VRKPolyRingOperator* m_RingOpe = &m_OwnRingOpe;  // own or lent
  VRKPolyCriticalMorseIndexOperator* m_CriticalOpe = &m_OwnCriticalOpe;
  VRKPolyDropPathOnTerrainOperatorImpl* m_FlowOpe = &m_OwnFlowOpe;
  bool m_HasAscents = true, m_ContinuesOnBoundary = false;
  bool m_IsComputed = false;
};
