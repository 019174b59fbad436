#pragma once

#include <optional>

#include "VRKPolySteepestSlopeOperator.h"
#include "blocks/operator_run.h"

// The null vector on a level triangle; none when squares of the normal are too large or too small for a
// number.
std::optional<VRKMathVector> ComputeSteepestDescent(const std::array<VRKMathPoint, 3>& triangle,
                                                    const VRKTolerance& tolerance);

// Seen from above. Level triangles without room are no level ground: slivers, and walls too small to have a
// slope.
bool HasRoomOnPlan(const std::array<VRKMathPoint, 3>& triangle, const VRKTolerance& tolerance);

class VRKPolySteepestSlopeOperatorImpl final : public VRKPolySteepestSlopeOperator {
 public:
  VRKPolySteepestSlopeOperatorImpl(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : m_Mesh(mesh), m_Tolerance(tolerance), m_Run("VRKPolySteepestSlopeOperatorImpl") {}

  void SetObserver(VRKIPolyOperatorObserver* observer) override { m_Run.SetObserver(observer); }
  bool IsComputed() const override { return m_Run.IsComputed(); }
  HRESULT Run() override;
  HRESULT RunImpl();  // without announcing
  HRESULT GetSlopeAtTriangle(int triangle, VRKMathVector& direction) override;

 private:
  const VRKIPolyMesh& m_Mesh;
  VRKTolerance m_Tolerance;
  OperatorRun m_Run;
  std::vector<VRKMathVector> m_Directions;  // by triangle; kNone for numbers that the mesh does not have
};
