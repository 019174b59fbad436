#pragma once

#include <set>
#include <unordered_map>

#include "VRKPolyWatershedSegmentationData.h"

// Divides a terrain into basins: the ground from which water runs to the same pit. The lines between them
// become edges of a copy of the terrain, so that each triangle of the copy lies in one basin.
//
//   auto watershed = VRKPolyWatershedSegmentationOperator::CreateInstance(terrain, tolerance);
//   VRKPolyWatershedSegmentationData_t basins;
//   if (watershed->Run(basins) < 0) …
//   for (const auto& [bottom, basin] : basins.m_Cells) …   // triangles of watershed->GetMesh()
class VRK_EXPORT VRKPolyWatershedSegmentationOperator {
 public:
  // The terrain is copied at once and is not needed afterwards. A resolution that does not serve it makes Run
  // fail; VRKPolyFlatAreaTilter::SuggestTolerance finds one for any unit.
  static std::unique_ptr<VRKPolyWatershedSegmentationOperator> CreateInstance(const VRKIPolyMesh& terrain,
                                                                              const VRKTolerance& tolerance);
  virtual ~VRKPolyWatershedSegmentationOperator() = default;

  // Serves once: the copy is changed. An interruption (0) and a failure leave the record empty.
  virtual HRESULT Run(VRKPolyWatershedSegmentationData_t& data) = 0;
  virtual VRKPolyPtr<VRKIPolyMesh> GetMesh() const = 0;  // after a run the divided terrain
  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;
  virtual const VRKTolerance& GetTolerance() const = 0;
};

// What the operators that build on a segmentation ask for besides.
class VRK_EXPORT VRKPolyWatershedSegmentationOperatorPriv : public VRKPolyWatershedSegmentationOperator {
 public:
  using PathElem_t = VRKPolyDropPathOnTerrainOperator::PathElem_t;
  using Slope_t = VRKPolyDropPathOnTerrainOperator::Slope_t;

  static std::unique_ptr<VRKPolyWatershedSegmentationOperatorPriv> CreateInstancePriv(
      const VRKIPolyMesh& terrain, const VRKTolerance& tolerance);

  // The two halves of Run, each once. Between them the flat areas are still tilted.
  virtual HRESULT RunWithoutUnflatten(VRKPolyWatershedSegmentationData_t& data) = 0;
  virtual HRESULT Unflatten(VRKPolyWatershedSegmentationData_t& data) = 0;

  virtual std::vector<std::vector<PathElem_t>> GetFlows()
      const = 0;                                    // the watershed lines, if they were kept
  virtual int GetNbRemainingTriangles() const = 0;  // that no minimum has reached
  // These two throw std::runtime_error before a run.
  virtual std::unordered_map<int, std::vector<Slope_t>> GetSlopesAtVertices() const = 0;
  virtual VRKPolyRidgeValleyOperator* GetRidgeValleyOpe() const = 0;
  virtual VRKPolyCriticalMorseIndexOperator* GetIndexOpe() const = 0;  // null before a run

  // Before Run:
  virtual void EnableDegenerateEdges() = 0;  // collect the edges of triangles that run clockwise from above
  virtual void EnableKeepFlows() = 0;
  virtual void EnableFlowOpeOption() = 0;  // without effect
  virtual std::set<std::pair<int, int>> GetDegenerateEdges() const = 0;
};
