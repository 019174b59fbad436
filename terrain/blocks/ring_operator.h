/*
 * Answers questions about the neighbours and triangles round a vertex straight from the mesh,
 * whether or not Run has been called. The two calls that return a decomposition rest on const
 * helpers that fill an object and give a status, while m_Run holds the state of Run and takes the
 * errors.
 */
#pragma once

#include "VRKPolyRingOperator.h"
#include "blocks/operator_run.h"

// Reads everything from the mesh, whose adjacency needs no copy.
class VRKPolyRingOperatorImpl final : public VRKPolyRingOperator {
 public:
  explicit VRKPolyRingOperatorImpl(const VRKIPolyMesh& mesh)
      : m_Mesh(mesh), m_Run("VRKPolyRingOperatorImpl") {}

  void SetObserver(VRKIPolyOperatorObserver* observer) override { m_Run.SetObserver(observer); }
  HRESULT GetOrderedOneRing(int vertex, std::vector<int>& ring) override;
  VRKPolyRingDecomposition GetDecomposedOneRing(int vertex) override;
  VRKPolyRingDecomposition GetWedges(int vertex, const VRKPolyRingDecomposition& decomposition,
                                     int side) override;
  // The wedges are split by this order, and positions are read afresh at each call.
  bool IsLower(int a, int b) override {
    return LocalCmpPoint(m_Mesh.GetVertexPosition(a), m_Mesh.GetVertexPosition(b));
  }
  bool IsComputed() const override { return m_Run.IsComputed(); }
  HRESULT Run() override;

 private:
  int FindFirstTriangle(int vertex, int neighbour, bool isBoundary) const;
  bool FollowFan(int vertex, int start, int triangle, std::size_t most,
                 VRKPolyRingDecomposition::Part_t& part) const;
  HRESULT ComputeDecomposedOneRing(int vertex, VRKPolyRingDecomposition& decomposition) const;
  HRESULT ComputeWedges(const VRKPolyRingDecomposition& decomposition, int side,
                        VRKPolyRingDecomposition& wedges);

  // Held by reference, so the mesh must outlive the operator.
  const VRKIPolyMesh& m_Mesh;
  OperatorRun m_Run;
};
