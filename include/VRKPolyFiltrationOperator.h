#pragma once

#include <memory>

#include "../host/mesh/mesh.h"
#include "VRKPolyPersistenceSimplificationOperatorData.h"

// Lists the vertices of a terrain from the lowest to the highest, each followed by its edges to earlier ones,
// in their order, too. Points are ordered by z, x and y, equal ones by their number.
class VRK_EXPORT VRKPolyFiltrationOperator {
 public:
  using Simplices_t = std::vector<VRKPolyPersistenceSimplificationOperatorData::Simplex>;

  static std::unique_ptr<VRKPolyFiltrationOperator> CreateInstance(const VRKIPolyMesh& mesh);
  virtual ~VRKPolyFiltrationOperator() = default;
  virtual HRESULT RunFiltration(Simplices_t& simplices) const = 0;
};
