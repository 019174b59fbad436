#pragma once

#include <memory>

#include "../host/mesh/mesh.h"
#include "../host/mesh/operator_interfaces.h"
#include "VRKIPolyOperatorObserver.h"

// The unit vector that points straight downhill in every triangle of a terrain; zero for a horizontal one. A
// triangle counts as horizontal when the horizontal part of its corners' cross product is shorter than the
// tolerance's resolution: with 0.001 one of edge 0.02 and slope 0.5, or of edge 1 and a slope below 0.001.
// Give small terrains a smaller resolution: VRKPolyFlatAreaTilter::SuggestTolerance finds one.
//
//   auto slopes = VRKPolySteepestSlopeOperator::CreateInstance(terrain, tolerance);
//   VRKMathVector downhill;
//   if (slopes->Run() >= 0 && slopes->GetSlopeAtTriangle(triangle, downhill) >= 0) …
class VRK_EXPORT VRKPolySteepestSlopeOperator : public VRKLQMPolySteepestSlopeOperator {
 public:
  static std::unique_ptr<VRKPolySteepestSlopeOperator> CreateInstance(const VRKIPolyMesh& mesh,
                                                                      const VRKTolerance& tolerance);
  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;
  // Once true, Run does nothing: after an edit of the terrain make a new operator.
  virtual bool IsComputed() const = 0;
};
