#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "VRKPolySteepestSlopeOperator.h"

// Sorts the inner edges of a terrain: water runs away from a ridge edge on both sides and onto a valley edge
// from both.
//
//   auto edges = VRKPolyRidgeValleyOperator::CreateInstance(terrain, tolerance);
//   if (edges->Run() >= 0)
//     for (const auto& valley : edges->GetValleys()) use(valley.vertex1, valley.vertex2);
class VRK_EXPORT VRKPolyRidgeValleyOperator {
 public:
  struct Edge_t {
    int vertex1, vertex2;      // the smaller first
    int triangle1, triangle2;  // likewise
  };

  static std::unique_ptr<VRKPolyRidgeValleyOperator> CreateInstance(const VRKIPolyMesh& mesh,
                                                                    const VRKTolerance& tolerance);
  virtual ~VRKPolyRidgeValleyOperator() = default;

  virtual void SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) = 0;  // lent, before Run; null is ignored
  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;
  virtual HRESULT Run() = 0;
  // Once true, Run does nothing: after an edit of the terrain make a new operator.
  virtual bool IsComputed() const = 0;
  virtual std::vector<Edge_t> GetRidges() const = 0;  // by triangle number
  virtual std::vector<Edge_t> GetValleys() const = 0;
  virtual bool IsRidgeEdge(const std::pair<int, int>& edge) const = 0;  // ends in either order
  virtual bool IsValleyEdge(const std::pair<int, int>& edge) const = 0;
  virtual std::int64_t GetNbRidgeEdges() const = 0;
  virtual std::int64_t GetNbValleyEdges() const = 0;
};
