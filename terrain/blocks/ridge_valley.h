#pragma once

#include <array>
#include <cstdint>

#include "VRKPolyRidgeValleyOperator.h"
#include "blocks/steepest_slope.h"

// Seen from above, a wall from the side: 1 when the descent in a triangle leads away from one of its sides,
// −1 onto it, 0 along it, and on a triangle without area or slope.
int GetRunoff(const VRKIPolyMesh& mesh, int triangle, int side, const VRKMathVector& descent);

class VRKPolyRidgeValleyOperatorImpl2 final : public VRKPolyRidgeValleyOperator {
 public:
  VRKPolyRidgeValleyOperatorImpl2(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : m_Mesh(mesh),
        m_OwnSlopeOpe(mesh, tolerance),
        m_SlopeOpe(&m_OwnSlopeOpe),
        m_Run("VRKPolyRidgeValleyOperatorImpl2") {}

  void SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) override {
    if (slopes) m_SlopeOpe = slopes;
  }
  void SetObserver(VRKIPolyOperatorObserver* observer) override {
    m_Run.SetObserver(observer);
    m_OwnSlopeOpe.SetObserver(observer);
  }
  HRESULT Run() override;
  HRESULT RunImpl();  // without announcing
  bool IsComputed() const override { return m_Run.IsComputed(); }
  std::vector<Edge_t> GetRidges(const EdgeTest_t& isWanted) const override {
    return GetEdges(Ridge, isWanted);
  }
  std::vector<Edge_t> GetValleys(const EdgeTest_t& isWanted) const override {
    return GetEdges(Valley, isWanted);
  }
  bool IsRidgeEdge(const std::pair<int, int>& edge) const override { return GetKind(edge) == Ridge; }
  bool IsValleyEdge(const std::pair<int, int>& edge) const override { return GetKind(edge) == Valley; }
  std::int64_t GetNbRidgeEdges() const override { return Count(Ridge); }
  std::int64_t GetNbValleyEdges() const override { return Count(Valley); }

 private:
  enum Kind : std::uint8_t { None, Ridge, Valley };
  // Of an edge the triangle with the lower number keeps the kind, at the side's first corner.
  using SideKinds = std::array<Kind, 3>;

  Kind Classify(int triangle, int side) const;
  Kind GetKind(const std::pair<int, int>& edge) const;
  std::vector<Edge_t> GetEdges(Kind kind, const EdgeTest_t& isWanted) const;
  std::int64_t Count(Kind kind) const;

  const VRKIPolyMesh& m_Mesh;
  VRKPolySteepestSlopeOperatorImpl m_OwnSlopeOpe;  // runs only when none is lent
  VRKPolySteepestSlopeOperator* m_SlopeOpe;
  OperatorRun m_Run;
  std::vector<SideKinds> m_Kinds;  // by triangle
};
