#pragma once

#include <memory>

#include "../host/mesh/mesh.h"
#include "VRKIPolyOperatorObserver.h"

// The kind of every vertex of a terrain: slope, peak, pit or pass.
//
//   auto kinds = VRKPolyCriticalMorseIndexOperator::CreateInstance2(terrain);
//   int kind;
//   if (kinds->Run() >= 0 && kinds->GetIndex(vertex, kind) >= 0) …   // a VertexKind_t
class VRK_EXPORT VRKPolyCriticalMorseIndexOperator {
 public:
  enum VertexKind_t {
    Regular = 0,
    Maximum = 1,
    Minimum = 2,
    Saddle = 3,
    Undetermined = 4,
    BoundaryMaximum = 5,
    BoundaryMinimum = 6,
    BoundarySaddle = 7
  };

  // Gives border vertices no kind; fails where a ring cannot be ordered.
  static std::unique_ptr<VRKPolyCriticalMorseIndexOperator> CreateInstance(const VRKIPolyMesh& mesh);
  // Gives border vertices kinds of their own and takes any mesh.
  static std::unique_ptr<VRKPolyCriticalMorseIndexOperator> CreateInstance2(const VRKIPolyMesh& mesh);
  virtual ~VRKPolyCriticalMorseIndexOperator() = default;

  virtual HRESULT Run() = 0;
  virtual HRESULT GetIndex(int vertex, int& kind) = 0;  // fails (code 22) for a vertex without a kind
  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;
  // Once true, Run does nothing: after an edit of the terrain make a new operator.
  virtual bool IsComputed() const = 0;
};
