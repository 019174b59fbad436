/*
 * Copies whole meshes and parts of them and compares each copy with its source.
 * VRKPolyMeshCopyOper renumbers: Run makes the new mesh, and the getters then translate between
 * old and new numbers for the latest Run alone. VRKPolyMeshCopier instead keeps the numbers
 * together with their gaps. Vertices and triangles count from 1, and 0 stands for none.
 */
#include "mesh/mesh_copy.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/shapes.h"

namespace {

TEST(MeshCopy, GivesTheSideOfACylinderRadialNormals) {
  const auto mesh = support::MakeMeshWithGaps(support::CappedTube(10, 30, 24, 6));
  std::vector<int> side;
  for (const int t : mesh->GetTriangleIterator()) {
    const auto p = mesh->GetTrianglePositions(t);
    // The normal of a side triangle is level, with z near 0, and that of a cap is upright, with z
    // near 1 or -1.
    if (std::abs(Cross(p[1] - p[0], p[2] - p[0]).Normalized().z) < 0.5) side.push_back(t);
  }
  const VRKMathVector given = VRKMathVector{1, 2, 3}.Normalized();
  const int marked = mesh->GetTriangle(side[5])[1];
  mesh->SetNormal(marked, given);
  VRKPolyMeshCopyOper copier;
  const auto copy = copier.Run(*mesh, side);
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->GetNbTriangles(), static_cast<int>(side.size()));
  for (const int v : copy->GetVertexIterator()) {
    const int old = copier.GetOldVertex(v);
    EXPECT_EQ(copier.GetNewVertex(old), v);
    const VRKMathPoint p = copy->GetVertexPosition(v);
    EXPECT_EQ(p, mesh->GetVertexPosition(old));
    // The caps stay behind, so at the rims too the normal comes from side triangles alone: at
    // radius 10 the point (10, 0, z) has (1, 0, 0). The normal set by hand goes along unchanged.
    const VRKMathVector expected = old == marked ? given : VRKMathVector{p.x / 10, p.y / 10, 0};
    EXPECT_LT((copy->GetNormal(v) - expected).Norm(), 1e-12);
  }
  for (const int t : copy->GetTriangleIterator()) EXPECT_EQ(copier.GetOldNumTriangle(t), side[t - 1]);
  EXPECT_FALSE(copier.Run(*mesh, {}));
  // One unknown number refuses the whole list, and the failed Run also drops the numbers of the
  // good one before.
  EXPECT_FALSE(copier.Run(*mesh, std::vector{side[0], 999999}));
  EXPECT_EQ(copier.GetOldVertex(1), 0);  // no copy, no numbers
  EXPECT_EQ(copier.GetNewVertex(mesh->GetTriangle(side[0])[0]), 0);
  EXPECT_EQ(copier.GetOldNumTriangle(1), 0);
}

TEST(MeshCopy, NumbersVerticesByFirstAppearance) {
  const auto mesh = support::MakeMesh(support::Icosphere(1, 3));  // 642 vertices, 1280 triangles
  VRKPolyMeshCopyOper copier;
  for (const int count : {1, 7, 100, 160, 161, 1280}) {
    std::vector<int> part;
    // 37 and 1280 share no factor, so no triangle comes twice: 6, 43, 80 and so on.
    for (int i = 0; i < count; ++i) part.push_back(1 + (i * 37 + 5) % 1280);
    const auto copy = copier.Run(*mesh, part);
    ASSERT_TRUE(copy);
    std::vector<int> seen;
    for (int i = 0; i < count; ++i)
      for (int k = 0; k < 3; ++k) {
        const int old = mesh->GetTriangle(part[i])[k];
        const auto place = std::find(seen.begin(), seen.end(), old);
        // A vertex not seen yet stands at end(), which gives the next free number: the first
        // triangle's corners become 1, 2 and 3.
        const int expected = static_cast<int>(place - seen.begin()) + 1;
        if (place == seen.end()) seen.push_back(old);
        ASSERT_EQ(copy->GetTriangle(i + 1)[k], expected);
        ASSERT_EQ(copier.GetNewVertex(old), expected);
        ASSERT_EQ(copier.GetOldVertex(expected), old);
      }
    EXPECT_EQ(copy->GetNbVertices(), static_cast<int>(seen.size()));
  }
}

TEST(MeshCopy, CopiesNumbersAndGapsOrClosesThem) {
  const auto mesh = support::MakeMeshWithGaps(support::Box(1, 2, 3, 3));
  mesh->AddVertex({5, 5, 5});
  ASSERT_LT(mesh->GetNbTriangles(), mesh->GetMaxTriangleIndex());
  const auto same = VRKPolyMeshCopier::Copy(*mesh);
  EXPECT_EQ(same->GetMaxTriangleIndex(), mesh->GetMaxTriangleIndex());
  for (int t = 0; t <= mesh->GetMaxTriangleIndex(); ++t)
    EXPECT_EQ(same->GetTriangle(t), mesh->GetTriangle(t));
  EXPECT_NE(same->GetStamp(), mesh->GetStamp());
  same->SetVertexPosition(1, {9, 9, 9});
  EXPECT_NE(mesh->GetVertexPosition(1), same->GetVertexPosition(1));

  const auto compact = VRKPolyMeshCopyOper().Run(*mesh);
  // Without a list, Run closes the gaps among triangles but keeps the vertices and their numbers,
  // even of the one without a triangle.
  EXPECT_EQ(compact->GetMaxTriangleIndex(), mesh->GetNbTriangles());
  EXPECT_EQ(compact->GetNbVertices(), mesh->GetNbVertices());
  for (const int v : mesh->GetVertexIterator())
    EXPECT_EQ(compact->GetVertexPosition(v), mesh->GetVertexPosition(v));
}

}  // namespace
