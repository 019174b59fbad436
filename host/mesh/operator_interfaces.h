#pragma once

#include <memory>

#include "../math/tolerance.h"
#include "../math/vector.h"
#include "../system/object_model.h"
#include "../system/status.h"

class VRKIPolyMesh;

// What every implementation of the steepest slope operator offers.
class VRK_EXPORT VRKLQMPolySteepestSlopeOperator {
 public:
  virtual ~VRKLQMPolySteepestSlopeOperator() = default;
  virtual HRESULT Run() = 0;
  virtual HRESULT GetSlopeAtTriangle(int triangle, VRKMathVector& direction) = 0;
};

// Builder of terrain operators, created through the dictionary as
// VRKFillDictionary::Create("VRKHVMObjectBuilder", "VRKILQMQuorvexItfBldr").
class VRK_EXPORT VRKILQMQuorvexItfBldr : public VRKBaseUnknown {
 public:
  virtual std::unique_ptr<VRKLQMPolySteepestSlopeOperator> CreateSteepestSlopeOperator(
      const VRKIPolyMesh& mesh, const VRKTolerance& tolerance) = 0;
};
