#pragma once

#include <optional>

#include "VRKPolyWeightingOper.h"
#include "math/plane.h"
#include "mesh_tools/triangle_tree.h"
#include "vertex_weights.h"

class VRKPolyWeightingOperImp final : public VRKPolyWeightingOper {
 public:
  VRKPolyWeightingOperImp(VRKIPolyMesh* mesh, int nbBones) : m_Mesh(mesh), m_Bones(nbBones) {}

  HRESULT SetBones(int iBone, const VRKMathPoint& iStart, const VRKMathPoint& iEnd,
                   std::span<const int> iTriangles) override;
  int GetNbBones() const override { return static_cast<int>(m_Bones.size()); }
  HRESULT ComputeWeights() override;
  HRESULT GetWeights(int iIndex, std::span<const short>& oBones,
                     std::span<const float>& oWeights) const override;

 private:
  // How a bone holds a point. Without reach it does not.
  struct Hold {
    double squareReach = 0, squareDistance = 0;

    double GetScore() const {  // 2 on the bone, 1 as far off as it reaches
      return squareReach > 0 ? 2 * squareReach / (squareReach + squareDistance) : 0;
    }
  };
  struct Bone {
    VRKMathLine line;   // parameter 0 at the start, 1 at the end
    double length = 0;  // 0 = not set, or without direction
    double radius = 0;

    bool HasDirection() const { return length >= 1e-4; }
    Hold GetHold(const VRKMathPoint& p) const;
  };

  VRKRawCollint GetLinkedVertices(std::span<const int> triangles) const;
  double GetMeanDistance(const Bone& bone, std::span<const int> vertices) const;
  double GetDistanceToNearestTriangle(const Bone& bone);
  std::vector<int> GetCarriers(int vertex) const;
  std::vector<BoneShare> EstimateShares(int vertex) const;
  void WeighPiecesOutOfReach();

  VRKIPolyMesh* m_Mesh;  // borrowed, may be null
  std::vector<Bone> m_Bones;
  std::vector<int> m_CarrierOfTriangle;  // its bone, or one of the two below; entry t - 1 is triangle t
  static constexpr int kNoBone = -1, kSeveralBones = -2;
  std::vector<VertexWeights_t> m_Vertices =
      std::vector<VertexWeights_t>(m_Mesh ? m_Mesh->GetNbVertices() : 0);
  std::optional<VRKPolyTriangleTree> m_Tree;  // for bones without triangles
};
