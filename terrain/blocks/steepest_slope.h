#pragma once

#include "VRKPolySteepestSlopeOperator.h"
#include "blocks/operator_run.h"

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
  VRKMathVector ComputeDirection(int triangle) const;

  const VRKIPolyMesh& m_Mesh;
  VRKTolerance m_Tolerance;
  OperatorRun m_Run;
  std::vector<VRKMathVector> m_Directions;  // by triangle; kNone for numbers that the mesh does not have
};
