#pragma once

#include <memory>
#include <set>

#include "VRKPolyDropPathOnTerrainOperator.h"
#include "VRKPolyRidgeValleyGraph.h"

// Chains the ridge and valley edges of a terrain into a graph. On request it extends their loose ends:
// valleys down to a pit, ridges up to a peak.
//
//   ridgeValley->Run();
//   auto graphs = VRKPolyRidgeValleyGraphOperator::CreateInstanceNew(*ridgeValley, terrain, tolerance);
//   graphs->Run(nullptr);
//   use(graphs->GetGraph());
class VRK_EXPORT VRKPolyRidgeValleyGraphOperator {
 public:
  struct ExtensionOptions_t {
    std::set<int> m_Types;  // 0 extends ridges, 1 valleys
    bool m_UseCovering = false;
    double m_Covering = 0;  // keep extensions that run along the lines for more than this length
    bool m_UseLength = false;
    double m_Length = 0;  // keep those that are longer
    bool m_UseSlope = false;
    double m_Slope = 0;  // end them where they become flatter: rise over run
    bool m_ExtensionsOnly = false;
  };

  // The edges have been run; else the graph is empty.
  static std::unique_ptr<VRKPolyRidgeValleyGraphOperator> CreateInstanceNew(
      const VRKPolyRidgeValleyOperator& edges, const VRKIPolyMesh& mesh, const VRKTolerance& tolerance);
  virtual ~VRKPolyRidgeValleyGraphOperator() = default;

  virtual HRESULT Run(const ExtensionOptions_t* options) = 0;  // null: no extensions
  virtual bool IsComputed() const = 0;  // the last run has completed; else the extensions may be missing
  virtual VRKPolyRidgeValleyGraph GetGraph() const = 0;
  // A drop path made by its factory and initialised, lent; null is ignored.
  virtual void SetFlowOpe(VRKPolyDropPathOnTerrainOperator* flows) = 0;
  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;
};
