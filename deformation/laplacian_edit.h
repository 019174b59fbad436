#pragma once

#include <optional>
#include <vector>

#include "VRKPolyLaplacianEditOper.h"
#include "displacement_system.h"
#include "math/matrix.h"
#include "mesh_tools/triangle_tree.h"
#include "system/hash_table.h"

class VRKPolyLaplacianEditImp final : public VRKPolyLaplacianEditOper {
 public:
  explicit VRKPolyLaplacianEditImp(VRKIPolyMesh* mesh) : m_Mesh(mesh) {}

  HRESULT SetHandle(int iVertex, const VRKMathVector& iDisplacement) override;
  void SetBiLaplacianWeight(double iWeight) override { m_BiLaplacianWeight = iWeight; }
  int GetNbHandles() const override { return m_Handles.Size(); }
  HRESULT Run() override;
  HRESULT GetNeighborsInSphere(const VRKMathPoint& iCenter, int iVertex, double iRadius,
                               VRKRawCollint& oVertices) const override;
  int ProjectOnMesh(const VRKMathPoint& iPoint, VRKMathPoint& oProjected, int& oNearestVertex) override;

 private:
  HRESULT BuildOperator();
  bool SolveDisplacements(DisplacementSystem::Displacements& displacements) const;
  HRESULT MoveVertices(const DisplacementSystem::Displacements& displacements);
  int GetNbFree() const { return m_Vertices.Size() - m_Handles.Size(); }

  VRKIPolyMesh* m_Mesh;  // borrowed, may be null
  VRKRawCollint m_Handles;
  VRKListValVRKMathVector m_HandleDisplacements;  // parallel to the handles
  VRKMapOfIntToInt m_HandlePlaces;                // place in these lists by vertex
  double m_BiLaplacianWeight = 0.01;
  std::optional<VRKPolyTriangleTree> m_Tree;  // of the last projection

  // Made by the first run and kept.
  bool m_Built = false;
  VRKRawCollint m_Vertices;                    // free ones, then handles
  std::vector<VRKMathPoint> m_RestPositions;   // parallel to the vertices
  std::optional<DisplacementSystem> m_System;  // none when no vertex is free
};
