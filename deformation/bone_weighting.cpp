#include "bone_weighting.h"

#include <algorithm>
#include <array>
#include <limits>

#include "mesh_tools/components.h"
#include "system/output.h"
#include "system/parallel.h"
#include "weight_diffusion.h"

std::unique_ptr<VRKPolyWeightingOper> VRKCreatePolyWeightingOper(VRKIPolyMesh* iMesh, int iNbBones) {
  if (iNbBones < 0 || iNbBones > std::numeric_limits<short>::max()) return nullptr;
  return std::make_unique<VRKPolyWeightingOperImp>(iMesh, iNbBones);
}

HRESULT VRKPolyWeightingOperImp::SetBones(int iBone, const VRKMathPoint& iStart, const VRKMathPoint& iEnd,
                                          std::span<const int> iTriangles) {
  if (!m_Mesh || iBone < 0 || iBone >= GetNbBones()) return E_FAIL;
  Bone& bone = m_Bones[iBone];
  if (!bone.line.Set(iStart, iEnd)) {
    bone.length = 0;
    bone.radius = 1e-7;
    return S_OK;
  }
  bone.length = bone.line.GetScale();
  const VRKRawCollint linked = GetLinkedVertices(iTriangles);
  const double reach = linked.Size() > 0 ? GetMeanDistance(bone, linked) : GetDistanceToNearestTriangle(bone);
  bone.radius = std::max({reach, 0.0001, bone.length / 8});
  VRKHVMOutput::GetOut() << " Bone " << iBone << " Radius = " << bone.radius
                         << " Nombre de sommets lie = " << linked.Size() << "\n";
  m_CarrierOfTriangle.resize(m_Mesh->GetMaxTriangleIndex(), kNoBone);  // the mesh may have grown
  for (const int triangle : iTriangles)
    if (m_Mesh->IsValidTriangle(triangle)) {
      int& carrier = m_CarrierOfTriangle[triangle - 1];
      carrier = carrier == kNoBone || carrier == iBone ? iBone : kSeveralBones;
    }
  return S_OK;
}

VRKRawCollint VRKPolyWeightingOperImp::GetLinkedVertices(std::span<const int> triangles) const {
  VRKRawCollint vertices;
  for (const int triangle : triangles) {
    if (m_Mesh->IsValidTriangle(triangle))
      for (const int corner : m_Mesh->GetTriangle(triangle)) vertices.Append(corner);
    else
      VRKHVMOutput::GetOut() << "Wrong Triangle Index in Set Bones!\n";
  }
  vertices.RemoveDuplicates();
  return vertices;
}

double VRKPolyWeightingOperImp::GetMeanDistance(const Bone& bone, std::span<const int> vertices) const {
  double sum = 0;
  for (const int vertex : vertices) sum += bone.line.DistanceTo(m_Mesh->GetVertexPosition(vertex));
  return sum / static_cast<double>(vertices.size());
}

// A little more than the mean distance of the triangle's corners; 0 when there is no triangle.
double VRKPolyWeightingOperImp::GetDistanceToNearestTriangle(const Bone& bone) {
  if (!m_Tree || !m_Tree->IsFor(*m_Mesh)) m_Tree.emplace(*m_Mesh);
  const int triangle = m_Tree->GetClosest(bone.line.EvalPoint(0.5)).triangle;
  return triangle == 0 ? 0.0 : 1.2 * GetMeanDistance(bone, m_Mesh->GetTriangle(triangle));
}

// Towards the ends of a thick bone its radius falls to a tenth of the length.
VRKPolyWeightingOperImp::Hold VRKPolyWeightingOperImp::Bone::GetHold(const VRKMathPoint& p) const {
  if (!HasDirection()) return {};
  const double squareLength = length * length, squareRadius = radius * radius;
  const double t = line.Project(p);
  const double squareDistance = p.SquareDistanceTo(line.EvalPoint(std::clamp(t, 0.0, 1.0)));
  if (squareDistance > squareLength + squareRadius) return {0, squareDistance};

  constexpr double endZone = 0.1;  // share of the length
  const double squareEndRadius = endZone * endZone * squareLength;
  double reach = squareRadius;
  if ((t < endZone || t > 1 - endZone) && squareRadius > squareEndRadius) {
    const double intoZone = std::min(endZone, t < endZone ? endZone - t : t - (1 - endZone)) / endZone;
    reach = (1 - intoZone) * squareRadius + intoZone * squareEndRadius;
  }
  return {reach, squareDistance};
}

// The bones whose triangles hold the vertex: two where they meet. A triangle that several bones list tells
// nothing.
std::vector<int> VRKPolyWeightingOperImp::GetCarriers(int vertex) const {
  std::vector<int> carriers;
  for (const int triangle : m_Mesh->GetFacetNeighborsOfVertex(vertex))
    if (triangle <= std::ssize(m_CarrierOfTriangle))
      if (const int bone = m_CarrierOfTriangle[triangle - 1];
          bone >= 0 && !std::ranges::count(carriers, bone))
        carriers.push_back(bone);
  return carriers;
}

// Beyond the end of a short bone, as in a hand, a longer one beside it reaches farther, and so does the thick
// one of a thigh beside a finger. So the bones that carry the vertex reach as far as any other, and score at
// least as high.
std::vector<BoneShare> VRKPolyWeightingOperImp::EstimateShares(int vertex) const {
  const VRKMathPoint p = m_Mesh->GetVertexPosition(vertex);
  std::vector<BoneShare> shares;
  double farthest = 0, highest = 0;
  for (int bone = 0; bone < GetNbBones(); ++bone) {
    const Hold hold = m_Bones[bone].GetHold(p);
    shares.push_back({bone, hold.GetScore()});
    farthest = std::max(farthest, hold.squareReach);
    highest = std::max(highest, shares.back().share);
  }
  const std::vector<int> carriers = GetCarriers(vertex);
  for (const int bone : carriers)
    if (m_Bones[bone].HasDirection()) {
      const Hold own{farthest, m_Bones[bone].GetHold(p).squareDistance};
      shares[bone].share = std::max(highest, own.GetScore());
    }
  double sum = 0;
  for (const BoneShare& share : shares) sum += share.share;
  std::erase_if(shares, [&](const BoneShare& share) {
    return !(share.share > 0.1 * sum) && !std::ranges::count(carriers, share.bone);
  });
  return shares;
}

// A piece of the mesh out of reach of all bones follows those that carry its triangles.
void VRKPolyWeightingOperImp::WeighPiecesOutOfReach() {
  for (const VRKRawCollint& piece : VRKPolyMeshComponentOper::Run(*m_Mesh)) {
    const VRKRawCollint vertices = GetLinkedVertices(piece);
    if (std::any_of(vertices.begin(), vertices.end(),
                    [&](int v) { return m_Vertices[v - 1].GetMaxWeight() > 0; }))
      continue;
    for (const int vertex : vertices) {
      std::vector<BoneShare> shares;
      for (const int bone : GetCarriers(vertex)) shares.push_back({bone, 1});
      m_Vertices[vertex - 1].SetWeights(shares);
    }
  }
}

HRESULT VRKPolyWeightingOperImp::ComputeWeights() {
  if (!m_Mesh || m_Bones.empty() || m_Mesh->GetNbVertices() == 0) return E_FAIL;
  const int nbVertices = m_Mesh->GetNbVertices();
  m_Vertices.resize(nbVertices);
  std::vector<char> isWithout(nbVertices, 0);
  VRKParallelFor(0, nbVertices, [&](int k) {
    const std::vector<BoneShare> shares = EstimateShares(k + 1);
    if (shares.empty())
      isWithout[k] = 1;
    else
      m_Vertices[k].SetWeights(shares);
  });
  VRKHVMOutput::GetOut() << std::count(isWithout.begin(), isWithout.end(), 1)
                         << " Verticies without initial Weights\n";
  WeighPiecesOutOfReach();
  DiffuseWeights(*m_Mesh, GetNbBones(), m_Vertices);
  return S_OK;
}

HRESULT VRKPolyWeightingOperImp::GetWeights(int iIndex, std::span<const short>& oBones,
                                            std::span<const float>& oWeights) const {
  if (iIndex < 0 || iIndex >= std::ssize(m_Vertices)) return E_FAIL;
  oBones = m_Vertices[iIndex].bones;
  oWeights = m_Vertices[iIndex].weights;
  return S_OK;
}
