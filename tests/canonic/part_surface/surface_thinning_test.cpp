/*
 * Thins meshes and checks what is left: corners added by refining must go, corners that carry the
 * shape must stay, and Locate must lead from each old triangle to one that still exists. Run may
 * be called repeatedly with growing limits before the result is read.
 */
#include "part_surface/surface_thinning.h"

#include <gtest/gtest.h>

#include "mesh/facet_geometry.h"
#include "support/shapes.h"

namespace {

// A triangle that was taken out keeps its place in the list with 0 as its first corner.
int Count(const SurfaceThinning& thinning) {
  const auto triangles = thinning.GetTriangles();
  return static_cast<int>(std::ranges::count_if(triangles, [](const auto& t) { return t[0] != 0; }));
}

// A ridge that begins inside a flat square: its first corner lies in the plane of the square, as do most of
// its neighbours, and is needed all the same.
support::Shape Dart() {
  return {{{0, 0, 0}, {4, 0, 0}, {4, 2, 1}, {4, 4, 0}, {0, 4, 0}, {2, 2, 0}},
          {{1, 2, 6}, {2, 3, 6}, {3, 4, 6}, {4, 5, 6}, {5, 1, 6}}};
}

}  // namespace

TEST(SurfaceThinning, TakesOutWhatRefiningAdded) {
  const support::Shape tube = support::Turned(support::CappedTube(10, 30, 12, 1), {1, 2, 3}, 0.7);
  for (const double noise : {0.0, 1e-3}) {
    const auto mesh =
        support::MakeMesh(support::WithNoise(support::Refined(support::Refined(tube)), noise, 1));
    SurfaceThinning thinning(*mesh);
    // Noise of 1e-3 gives the limits 1e-3, 2e-3 and 4e-3; without noise 1e-9 leaves room for
    // rounding.
    for (const double limit : {0.25, 0.5, 1.0}) thinning.Run(limit * std::max(4 * noise, 1e-9));
    // Twelve sides of two triangles and two caps of twelve corners, each cut into 12 - 2 = 10: 44
    // in all.
    EXPECT_EQ(Count(thinning), 12 * 2 + 2 * 10);  // without the middles of the caps
    const auto triangles = thinning.GetTriangles();
    for (const int t : mesh->GetTriangleIterator()) {
      const std::array<int, 3> place = triangles[thinning.Locate(t)];
      ASSERT_NE(place[0], 0);
      const VRKMathVector normal = VRKFacetNormal(mesh->GetTrianglePositions(t));
      const VRKMathPoint a = mesh->GetVertexPosition(place[0]), b = mesh->GetVertexPosition(place[1]),
                         c = mesh->GetVertexPosition(place[2]);
      // The triangle found must face within about 8 degrees of the old one.
      EXPECT_GT(Dot(normal, VRKFacetNormal({a, b, c})), 0.99);
    }
  }
}

TEST(SurfaceThinning, KeepsWhatTheSurfaceNeeds) {
  for (const support::Shape& shape : {Dart(), support::Icosphere(10, 3), support::Box(1, 2, 3, 1)}) {
    const auto mesh = support::MakeMesh(shape);
    SurfaceThinning thinning(*mesh);
    thinning.Run(0.01);
    EXPECT_EQ(thinning.GetNbRemoved(), 0);
  }
}

TEST(SurfaceThinning, LocatesTrianglesWhereSquaresOverflow) {
  support::Shape box = support::Box(1, 1, 1, 2);
  // Its square, 1e400, is infinite in double precision, so squared distances to this corner cannot
  // be compared.
  box.points[5].x = 1e200;
  const auto mesh = support::MakeMesh(box);
  SurfaceThinning thinning(*mesh);
  thinning.Run(1e200);
  ASSERT_GT(thinning.GetNbRemoved(), 0);
  const auto triangles = thinning.GetTriangles();
  for (const int t : mesh->GetTriangleIterator()) EXPECT_NE(triangles[thinning.Locate(t)][0], 0);
}
