/*
 * Registers a builder through which steepest slope operators can be made without naming their
 * implementation.
 */
#include <cstring>

#include "VRKPolySteepestSlopeOperator.h"
#include "mesh/operator_interfaces.h"

namespace {

class VRKILQMQuorvexItfBldrImpl final : public VRKILQMQuorvexItfBldr {
 public:
  const char* IsA() const override { return "VRKILQMQuorvexItfBldrImpl"; }
  // A null name matches nothing; otherwise both the implementation's and the interface's name do.
  bool IsAKindOf(const char* name) const override {
    return name && (std::strcmp(name, IsA()) == 0 || std::strcmp(name, "VRKILQMQuorvexItfBldr") == 0);
  }
  std::unique_ptr<VRKLQMPolySteepestSlopeOperator> CreateSteepestSlopeOperator(
      const VRKIPolyMesh& mesh, const VRKTolerance& tolerance) override {
    return VRKPolySteepestSlopeOperator::CreateInstance(mesh, tolerance);
  }
};

// Constructing this object during static initialisation makes the entry, so nothing here needs to
// call it.
const VRKFillDictionary entry("VRKHVMObjectBuilder", "VRKILQMQuorvexItfBldr",
                              []() -> std::unique_ptr<VRKBaseUnknown> {
                                return std::make_unique<VRKILQMQuorvexItfBldrImpl>();
                              });

}  // namespace
