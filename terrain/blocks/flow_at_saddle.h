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
        m_FlowOpe(mesh, tolerance) {}

  // Operators of the owner that have run; before the first Run.
  void SetRingOpe(VRKPolyRingOperator& rings) { m_RingOpe = &rings; }
  void SetCriticalOpe(VRKPolyCriticalMorseIndexOperator& kinds) { m_CriticalOpe = &kinds; }

  HRESULT Run();                               // for all saddles of the mesh
  HRESULT Run(std::span<const int> vertices);  // for these, whatever their kind

  // By saddle: into the higher wedges first, then into the lower ones. None where no slope leads into a
  // wedge, nor up to or along the border.
  std::map<int, std::vector<Flow_t>> m_Flows;

 private:
  HRESULT PrepareOperators();
  HRESULT TraceFlows(std::span<const int> vertices);
  HRESULT FindFlows(int saddle, std::vector<Flow_t>& flows) const;

  const VRKIPolyMesh& m_Mesh;
  OperatorRun m_Run;
  VRKPolyRingOperatorImpl m_OwnRingOpe;
  VRKPolyCriticalMorseIndexOperatorImplGen m_OwnCriticalOpe;
  VRKPolyRingOperator* m_RingOpe = nullptr;
  VRKPolyCriticalMorseIndexOperator* m_CriticalOpe = nullptr;
  VRKPolyDropPathOnTerrainOperatorImpl m_FlowOpe;
};
