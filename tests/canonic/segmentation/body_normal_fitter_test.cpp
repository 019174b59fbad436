/*
 * Builds meshes of known shape, runs the normal fitter on them and checks the faces that come
 * back. MakeBody wraps a mesh as a body of one face, so that further faces in the result come from
 * the fitter's own division. CountTriangles adds up the triangles of those faces, which shows
 * whether some were lost or doubled on the way. The normals are compared with what geometry gives
 * for a box and a drum.
 */
#include "VRKPolyBodyNormalFitter.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/shapes.h"

namespace {

VRKPolyBody MakeBody(const VRKPolyPtr<VRKIPolyMesh>& surface) {
  VRKPolyBody body;
  body.faces.push_back({surface, {}});
  // The fitter is to hand this value on unchanged, which the first test checks.
  body.sag = 0.3;
  return body;
}

int CountTriangles(const VRKPolyBody& body) {
  int count = 0;
  for (const VRKPolyFace& face : body.faces) count += face.surface->GetNbTriangles();
  return count;
}

TEST(BodyNormalFitter, GivesEachSideOfABoxItsExactNormal) {
  const support::Shape box = support::Box(10, 20, 30, 3);
  for (const bool hasGaps : {false, true}) {
    const VRKPolyBody fitted = VRKPolyBodyNormalFitter().Run(
        MakeBody(hasGaps ? support::MakeMeshWithGaps(box) : support::MakeMesh(box)));
    ASSERT_EQ(fitted.faces.size(), 6u);
    EXPECT_EQ(fitted.sag, 0.3);
    EXPECT_EQ(CountTriangles(fitted), static_cast<int>(box.triangles.size()));
    for (const VRKPolyFace& face : fitted.faces) {
      const VRKMathVector normal = face.surface->GetNormal(1);
      // A unit vector whose largest component is 1 runs along an axis, as the normals of this box
      // do.
      EXPECT_NEAR(std::max({std::abs(normal.x), std::abs(normal.y), std::abs(normal.z)}), 1, 1e-12);
      for (const int v : face.surface->GetVertexIterator()) {
        EXPECT_EQ(face.surface->GetNormal(v), normal);
        // The box's centre is {5, 10, 15}, so a normal that points inwards gives a negative
        // product here.
        EXPECT_GT(Dot(normal, face.surface->GetVertexPosition(v) - VRKMathPoint{5, 10, 15}), 0);
      }
    }
  }
}

// Reduced meshes have such triangles. Here they come first, and a whole side must not follow them.
TEST(BodyNormalFitter, TurnsNoFaceWithATriangleThatIsFoldedOver) {
  support::Shape box = support::Box(10, 20, 30, 3);
  const auto isInside = [](const VRKMathPoint& p) {
    return p.z == 30 && p.x > 0 && p.x < 5 && p.y > 0 && p.y < 10;
  };
  // The vertex keeps z = 30, so its triangles stay in the plane of the top and some merely turn to
  // face down.
  std::ranges::find_if(box.points, isInside)->x += 5;  // over the vertex beside it
  const auto isFolded = [&](const std::array<int, 3>& t) {
    const VRKMathPoint &a = box.points[t[0] - 1], &b = box.points[t[1] - 1], &c = box.points[t[2] - 1];
    return a.z == 30 && b.z == 30 && c.z == 30 && Cross(b - a, c - a).z < 0;
  };
  // The partition puts the folded triangles first and returns the range of the others. If that
  // range starts where the list does, nothing was folded and the test would prove nothing.
  ASSERT_FALSE(std::ranges::partition(box.triangles, isFolded).begin() == box.triangles.begin());
  const VRKPolyBody fitted = VRKPolyBodyNormalFitter().Run(MakeBody(support::MakeMesh(box)));
  ASSERT_EQ(fitted.faces.size(), 6u);
  for (const VRKPolyFace& face : fitted.faces)
    EXPECT_GT(Dot(face.surface->GetNormal(1), face.surface->GetVertexPosition(1) - VRKMathPoint{5, 10, 15}),
              0);
}

TEST(BodyNormalFitter, GathersSmallRegionsInOneFace) {
  // Two caps of 36 triangles, and a wall of rectangles with two triangles each.
  const auto drum = support::MakeMesh(support::CappedTube(10, 20, 36, 1));
  for (const int v : drum->GetVertexIterator()) drum->SetNormal(v, {1, 0, 0});
  VRKPolyBodyNormalFitter fitter;
  // A region of two triangles still counts as small here: the 36 rectangles end up in one face
  // behind the two caps. With a minimum of 1 they stay apart, which makes 36 + 2 = 38 faces.
  fitter.SetMinimumTriangles(2);
  const VRKPolyBody fitted = fitter.Run(MakeBody(drum));
  ASSERT_EQ(fitted.faces.size(), 3u);
  EXPECT_EQ(CountTriangles(fitted), drum->GetNbTriangles());
  const VRKIPolyMesh& wall = *fitted.faces.back().surface;
  EXPECT_EQ(wall.GetNbTriangles(), 72);
  for (const int v : wall.GetVertexIterator()) {
    const VRKMathPoint p = wall.GetVertexPosition(v);
    EXPECT_NEAR(Dot(wall.GetNormal(v), VRKMathVector{p.x, p.y, 0} / 10), 1, 1e-9)
        << "from the mesh, not as given";
  }
  fitter.SetMinimumTriangles(1);
  EXPECT_EQ(fitter.Run(MakeBody(drum)).faces.size(), 38u);
  EXPECT_TRUE(fitter.Run({}).faces.empty());
  EXPECT_TRUE(fitter.Run(MakeBody(VRKIPolyMesh::New())).faces.empty());
}

}  // namespace
