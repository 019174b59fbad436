#pragma once

#include <memory>
#include <vector>

#include "../host/mesh/mesh.h"
#include "VRKIPolyOperatorObserver.h"

// Cuts a terrain at a level: the level line becomes mesh edges. On request only what lies below the level, or
// above it, stays and is closed to a solid by vertical walls and a flat cap.
//
//   auto splitter = VRKPolyBasinSplitterOperator::CreateInstance(*pit, 120);
//   if (splitter->Run(VRKPolyBasinSplitterOperator::kBelow) < 0) …   // pit is now the solid under 120
class VRK_EXPORT VRKPolyBasinSplitterOperator {
 public:
  static constexpr int kBelow = 0, kAbove = 1, kLineOnly = 2;

  // Keeps the mesh by address and changes it, also when a run fails after its checks. Vertices that the level
  // line would almost touch, within 2e-11 of the whole, are moved onto it.
  static std::unique_ptr<VRKPolyBasinSplitterOperator> CreateInstance(VRKIPolyMesh& mesh, double level);
  virtual ~VRKPolyBasinSplitterOperator() = default;

  // Inserts the line into these only; their neighbours are not divided along with them. What is removed and
  // closed is always the whole mesh.
  virtual void SetTriangles(const std::vector<int>& triangles) = 0;
  // Serves once; fails for a level that is not finite. Any other mode inserts the line, removes nothing and
  // closes what is open.
  virtual HRESULT Run(int mode) = 0;
  // Of the mesh, before it is touched: that neighbours meet properly. It also refuses ground that hangs on by
  // a vertex only, as a basin may, although this is closed as well.
  virtual void DisableCheck() = 0;
  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;  // without effect: a run reports nothing
};
