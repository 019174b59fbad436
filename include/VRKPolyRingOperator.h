#pragma once

#include <memory>
#include <tuple>
#include <vector>

#include "../host/mesh/mesh.h"
#include "VRKIPolyOperatorObserver.h"
#include "VRKPolyRingDecomposition.h"

// Questions about the neighbourhood of a terrain vertex: its neighbours in cyclic order, its fans, the runs
// of neighbours that lie higher or lower. Queries may come from any number of threads.
//
// All terrain operators order points by z, then x, then y: no two distinct positions are level.
class VRK_EXPORT VRKPolyRingOperator {
 public:
  static std::unique_ptr<VRKPolyRingOperator> CreateInstance(const VRKIPolyMesh& mesh);
  static bool LocalCmpPoint(const VRKMathPoint& p, const VRKMathPoint& q) {  // p is lower
    return std::tie(p.z, p.x, p.y) < std::tie(q.z, q.x, q.y);
  }
  static bool LocalCmpVector(const VRKMathVector& p, const VRKMathVector& q) {
    return std::tie(p.z, p.x, p.y) < std::tie(q.z, q.x, q.y);
  }
  virtual ~VRKPolyRingOperator() = default;

  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;
  // Appends the neighbours in their order around the vertex, from the lowest number on. Fails (code 7) at the
  // border and where an edge has more than two triangles.
  virtual HRESULT GetOrderedOneRing(int vertex, std::vector<int>& ring) = 0;
  virtual VRKPolyRingDecomposition GetDecomposedOneRing(int vertex) = 0;
  // The runs of lower (side 1) or higher (side 0) neighbours of a vertex with a single fan; triangles that
  // cross its level belong to none.
  virtual VRKPolyRingDecomposition GetWedges(int vertex, const VRKPolyRingDecomposition& decomposition,
                                             int side) = 0;
  virtual bool IsLower(int a, int b) = 0;  // vertex a lies below vertex b
  virtual bool IsComputed() const = 0;
  virtual HRESULT Run() = 0;  // not needed: every question is answered from the mesh
};
