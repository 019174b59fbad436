/*
 * Checks how the vertices of a mesh are shared out among bones. A test creates the operator for a
 * mesh and a number of bones, gives bones a segment and a list of triangles with SetBones, calls
 * ComputeWeights and then reads the weights vertex by vertex. The shapes are tubes and sheets for
 * which symmetry or distance tells what the weights must be. Some tests also read the messages
 * that the operator writes on the way.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <numeric>

#include "VRKPolyWeightingOper.h"
#include "support/messages.h"
#include "support/shapes.h"

namespace {

class BoneWeighting : public testing::Test {
 protected:
  // Weight by bone of a vertex.
  static std::map<int, double> GetWeights(const VRKPolyWeightingOper& weighting, int vertex) {
    // The operator counts vertices from 0 and the mesh from 1, hence vertex - 1 below. A vertex
    // without weights gives an empty map.
    std::span<const short> bones;
    std::span<const float> weights;
    EXPECT_EQ(weighting.GetWeights(vertex - 1, bones, weights), S_OK);
    std::map<int, double> byBone;
    for (std::size_t i = 0; i < bones.size(); ++i) byBone[bones[i]] = weights[i];
    return byBone;
  }

  static std::vector<int> GetTrianglesBetween(const VRKIPolyMesh& mesh, double low, double high) {
    std::vector<int> triangles;
    for (const int t : mesh.GetTriangleIterator()) {
      const auto [a, b, c] = mesh.GetTrianglePositions(t);
      const double z = (a.z + b.z + c.z) / 3;
      // Half open, so that two ranges that meet at a height never both list a triangle.
      if (z >= low && z < high) triangles.push_back(t);
    }
    return triangles;
  }

  support::Messages m_Messages;
};

TEST_F(BoneWeighting, ThreadsShareATubeBetweenTwoBones) {
  constexpr double length = 20;
  const auto mesh = support::MakeMesh(support::Tube(1, length, 24, 40));
  const auto weighting = VRKCreatePolyWeightingOper(mesh.get(), 2);
  const VRKMathPoint bottom{0, 0, 0}, middle{0, 0, length / 2}, top{0, 0, length};
  ASSERT_EQ(weighting->SetBones(0, bottom, middle, GetTrianglesBetween(*mesh, 0, length / 2)), S_OK);
  // Rings stand 0.5 apart, so the lower half has 21 of them, from 0 to 10. With 24 vertices each
  // that makes 504, the ring at the joint included.
  EXPECT_TRUE(m_Messages.Contain(" Bone 0 Radius = 1.25 Nombre de sommets lie = 504\n"));
  ASSERT_EQ(weighting->SetBones(1, middle, top, GetTrianglesBetween(*mesh, length / 2, length)), S_OK);
  ASSERT_EQ(weighting->ComputeWeights(), S_OK);
  EXPECT_EQ(m_Messages.Take().find("sans Poid"), std::string::npos);

  // Keeps the first vertex met of each ring, from 0 at the bottom to 40 at the top.
  std::map<long, double> ofFirstBone;  // by ring, whose height is half its number
  for (const int v : mesh->GetVertexIterator()) {
    auto weights = GetWeights(*weighting, v);
    EXPECT_NEAR(weights[0] + weights[1], 1, 1e-6);
    const double z = mesh->GetVertexPosition(v).z;
    ofFirstBone.emplace(std::lround(2 * z), weights[0]);
    if (z < 1) {
      EXPECT_GT(weights[0], 0.95);
    }
    if (z > length - 1) {
      EXPECT_GT(weights[1], 0.95);
    }
    if (std::abs(z - length / 2) < 1e-9) {
      EXPECT_NEAR(weights[0], 0.5, 0.02);
    }
  }
  // The set-up is symmetric about ring 20, so what the first bone has at ring 5 the second must
  // have at ring 35.
  for (const auto& [ring, weight] : ofFirstBone)
    EXPECT_NEAR(weight, 1 - ofFirstBone.at(40 - ring), 0.01) << ring;
}

TEST_F(BoneWeighting, BonesWithoutTrianglesReachTheNearestPart) {
  const auto mesh = support::MakeMesh(support::Tube(2, 10, 60, 10));
  const auto weighting = VRKCreatePolyWeightingOper(mesh.get(), 2);
  // An empty list is allowed: no vertices are bound, but the bone still takes part by its
  // distance.
  EXPECT_EQ(weighting->SetBones(0, {0, 0, 3}, {0, 0, 7}, {}), S_OK);
  EXPECT_TRUE(m_Messages.Contain(" Bone 0 Radius = 2.4 Nombre de sommets lie = 0\n"));
  EXPECT_EQ(weighting->SetBones(1, {0, 0, 5}, {0, 0, 5}, std::vector{1}),
            S_OK);  // no direction: carries nothing
  // SetBones writes no line for the bone without length, although it was given a triangle and
  // returned S_OK.
  EXPECT_EQ(m_Messages.Take(), "");
  EXPECT_EQ(weighting->ComputeWeights(), S_OK);
  // This holds for the whole tube, also below 3 and above 7, past the ends of the bone.
  for (const int v : mesh->GetVertexIterator())
    EXPECT_EQ(GetWeights(*weighting, v), (std::map<int, double>{{0, 1}}));
}

// As a hand does, whose bone ends in its palm: the arm's, far longer, would reach farther.
TEST_F(BoneWeighting, WhatLiesBeyondAShortBoneFollowsIt) {
  constexpr double elbow = 0, wrist = 25, palm = 31, fingertips = 44;
  // The same part in three units: a fixed length in the computation would show up as a different
  // sharing.
  for (const double unit : {0.01, 1.0, 10.0}) {
    const auto mesh = support::MakeMesh(support::Scaled(support::Tube(3, fingertips, 24, 44), unit));
    const auto weighting = VRKCreatePolyWeightingOper(mesh.get(), 2);
    const double border = wrist * unit;
    weighting->SetBones(0, {0, 0, elbow}, {0, 0, border}, GetTrianglesBetween(*mesh, 0, border));
    // The hand's bone is 6 long but lists the triangles up to the fingertips, 13 beyond its end.
    // The arm's is 25 long.
    weighting->SetBones(1, {0, 0, border}, {0, 0, palm * unit},
                        GetTrianglesBetween(*mesh, border, fingertips * unit));
    ASSERT_EQ(weighting->ComputeWeights(), S_OK);
    for (const int v : mesh->GetVertexIterator())
      if (mesh->GetVertexPosition(v).z > palm * unit) {
        EXPECT_GT(GetWeights(*weighting, v)[1], 0.9) << unit << ' ' << v;
      }
  }
}

// Its two bones share the vertices between them, which the thigh must not get.
TEST_F(BoneWeighting, AHangingFingerDoesNotFollowTheThigh) {
  const support::Shape thigh = support::Tube(75, 420, 24, 20);
  // The finger has radius 8 and its axis stands at 93, so 93 - 8 - 75 = 10 is the gap to the
  // thigh. The joint at 222 falls on a ring of vertices, which both finger bones touch.
  constexpr double bottom = 200, joint = 222, top = 244, x = 93;
  const auto mesh =
      support::MakeMesh(support::Joined(thigh, support::Moved(support::Tube(8, 44, 8, 4), {x, 0, bottom})));
  const auto weighting = VRKCreatePolyWeightingOper(mesh.get(), 3);
  const int nbOfThigh = static_cast<int>(thigh.triangles.size());
  const auto getOfFinger = [&](double low, double high) {
    std::vector<int> triangles = GetTrianglesBetween(*mesh, low, high);
    // The thigh has triangles at the same heights. Joined puts its triangles first, so their
    // numbers tell them from the finger's.
    std::erase_if(triangles, [&](int t) { return t <= nbOfThigh; });
    return triangles;
  };
  weighting->SetBones(0, {0, 0, 0}, {0, 0, 420}, support::NumberFrom1(thigh.triangles.size()));
  weighting->SetBones(1, {x, 0, bottom}, {x, 0, joint}, getOfFinger(bottom, joint));
  weighting->SetBones(2, {x, 0, joint}, {x, 0, top}, getOfFinger(joint, top));
  ASSERT_EQ(weighting->ComputeWeights(), S_OK);
  for (int v = static_cast<int>(thigh.points.size()) + 1; v <= mesh->GetNbVertices(); ++v)
    EXPECT_EQ(GetWeights(*weighting, v).count(0), 0U) << v;
}

TEST_F(BoneWeighting, DistanceDecidesWhereAllBonesListATriangle) {
  const auto mesh = support::MakeMesh(support::Tube(1, 30, 24, 30));
  const auto weighting = VRKCreatePolyWeightingOper(mesh.get(), 3);
  // The lists say nothing here, as all three name the whole tube. What differs is where the bones
  // lie: 0 to 10, 10 to 20 and 20 to 30.
  for (int bone = 0; bone < 3; ++bone)
    weighting->SetBones(bone, {0, 0, 10.0 * bone}, {0, 0, 10.0 * (bone + 1)},
                        support::NumberFrom1(mesh->GetMaxTriangleIndex()));
  ASSERT_EQ(weighting->ComputeWeights(), S_OK);
  for (const int v : mesh->GetVertexIterator())
    if (const double z = mesh->GetVertexPosition(v).z; std::abs(std::remainder(z, 10)) > 2) {
      // std::remainder gives the distance to the nearest multiple of 10, so vertices up to 2 from
      // a joint or an end are left out. For the rest the height names the bone: 13 gives 1. It
      // also keeps out 30, which would name a bone 3.
      EXPECT_GT(GetWeights(*weighting, v)[static_cast<int>(z / 10)], 0.5) << v;
    }
}

TEST_F(BoneWeighting, FarPartsFollowTheBoneThatCarriesThem) {
  // The bone lies in the first sheet; the second sheet is carried by it but out of reach, the third is on its
  // own.
  const support::Shape sheet = support::Patch(2, 2, 2, 2);
  // A sheet has 9 vertices and 8 triangles, so the second one owns triangles 9 to 16 and vertices
  // 10 to 18.
  const auto mesh = support::MakeMesh(support::Joined(
      support::Joined(sheet, support::Moved(sheet, {100, 0, 0})), support::Moved(sheet, {200, 0, 0})));
  const auto weighting = VRKCreatePolyWeightingOper(mesh.get(), 1);
  // Triangle 99 does not exist: it is reported and passed over, and the call still succeeds with
  // the others.
  ASSERT_EQ(weighting->SetBones(0, {0, 1, 0}, {2, 1, 0}, std::vector{9, 10, 11, 12, 13, 14, 15, 16, 99}),
            S_OK);
  EXPECT_TRUE(m_Messages.Contain("Wrong Triangle Index in Set Bones!\n"));
  ASSERT_EQ(weighting->ComputeWeights(), S_OK);
  const std::string messages = m_Messages.Take();
  EXPECT_NE(messages.find("9 Verticies without initial Weights\n"), std::string::npos);
  // The messages count vertices from 0: 8 is the last of the first sheet, 9 the first of the
  // second and 26 the last of the third.
  EXPECT_EQ(messages.find(" Sommet 8 sans"), std::string::npos);
  EXPECT_EQ(messages.find(" Sommet 9 sans"), std::string::npos);
  EXPECT_NE(messages.find(" Sommet 26 sans Poid apres diffusion...\n"), std::string::npos);
  EXPECT_EQ(GetWeights(*weighting, 1), (std::map<int, double>{{0, 1}}));
  for (int v = 10; v <= 18; ++v) EXPECT_EQ(GetWeights(*weighting, v), (std::map<int, double>{{0, 1}})) << v;
  EXPECT_TRUE(GetWeights(*weighting, 19).empty());
}

TEST_F(BoneWeighting, RefusesWhatItCannotDo) {
  const auto mesh = support::MakeMesh(support::Patch(1, 1, 1, 1));
  EXPECT_EQ(VRKCreatePolyWeightingOper(mesh.get(), -1), nullptr);
  // Bone numbers are handed out as short, whose largest value is 32767.
  EXPECT_EQ(VRKCreatePolyWeightingOper(mesh.get(), 32768), nullptr);
  EXPECT_EQ(VRKCreatePolyWeightingOper(mesh.get(), 0)->ComputeWeights(), E_FAIL);
  // Without a mesh the operator can still be created; its calls fail instead.
  EXPECT_EQ(VRKCreatePolyWeightingOper(nullptr, 1)->SetBones(0, {}, {1, 0, 0}, {}), E_FAIL);
  const auto weighting = VRKCreatePolyWeightingOper(mesh.get(), 1);
  std::span<const short> bones;
  std::span<const float> weights;
  // The patch has 4 vertices, numbered 0 to 3 here, so 4 is the first one outside. As a bone it is
  // out of range as well, since bone 0 is the only one.
  for (const int outside : {-1, 4}) {
    EXPECT_EQ(weighting->SetBones(outside, {}, {1, 0, 0}, {}), E_FAIL);
    EXPECT_EQ(weighting->GetWeights(outside, bones, weights), E_FAIL);
  }
}

}  // namespace
