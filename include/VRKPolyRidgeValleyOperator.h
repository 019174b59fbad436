#pragma once

#include <cstdint>
#include <functional>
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
  using EdgeTest_t = std::function<bool(const Edge_t&)>;

  static std::unique_ptr<VRKPolyRidgeValleyOperator> CreateInstance(const VRKIPolyMesh& mesh,
                                                                    const VRKTolerance& tolerance);
  virtual ~VRKPolyRidgeValleyOperator() = default;

  virtual void SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) = 0;  // lent, before Run; null is ignored
  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;
  virtual HRESULT Run() = 0;
  // Once true, Run does nothing: after an edit of the terrain make a new operator.
  virtual bool IsComputed() const = 0;
  // By triangle number; all, or those that pass a test.
  virtual std::vector<Edge_t> GetRidges(const EdgeTest_t& isWanted = {}) const = 0;
  virtual std::vector<Edge_t> GetValleys(const EdgeTest_t& isWanted = {}) const = 0;
  virtual bool IsRidgeEdge(const std::pair<int, int>& edge) const = 0;  // ends in either order
  virtual bool IsValleyEdge(const std::pair<int, int>& edge) const = 0;
  virtual std::int64_t GetNbRidgeEdges() const = 0;
  virtual std::int64_t GetNbValleyEdges() const = 0;
};
