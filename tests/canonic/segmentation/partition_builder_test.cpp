/*
 * Drives VRKPolyBuildPartitionOfMesh from outside: a shape becomes a mesh, the builder runs on the
 * whole of it or on chosen triangles, and GetResult hands out the patches with their geometric
 * forms. What is expected follows from the shape, such as six patches on a box, or a type of form
 * where the number of patches is left open. The result belongs to the latest run, so a test reads
 * it before it runs the same builder again.
 */
#include <gtest/gtest.h>

#include "VRKPolyBuildPartitionOfMesh.h"
#include "support/messages.h"
#include "support/shapes.h"

namespace {

struct Result {
  const VRKPolyIntegerSetPartition* patches = nullptr;
  const VRKPolySegmentLayer* forms = nullptr;
};
// Both pointers start as null, so a builder that has no result shows as null patches. Nothing here
// deletes what they point to.
Result GetResult(const VRKPolyBuildPartitionOfMesh& builder) {
  Result result;
  builder.GetResult(result.patches, result.forms);
  return result;
}

TEST(BuildPartitionOfMesh, DividesAMeshOrSomeOfItsTriangles) {
  const auto mesh = support::MakeMesh(support::Box(10, 20, 30, 4));
  VRKPolyBuildPartitionOfMesh builder(mesh.get());
  EXPECT_FALSE(GetResult(builder).patches);
  ASSERT_EQ(builder.Run(), 0);
  EXPECT_EQ(GetResult(builder).patches->GetSubSets().Size(), 6);

  VRKRawCollint upright;  // the four sides, last triangles first
  // A triangle is upright unless its three corners share one height. Inserting at the front turns
  // the list round, so the builder cannot rely on a selection in the order of the mesh.
  for (const int t : mesh->GetTriangleIterator())
    if (const auto [a, b, c] = mesh->GetTrianglePositions(t); a.z != b.z || b.z != c.z)
      upright.InsertAt(1, t);
  ASSERT_EQ(builder.RunOnSelectedTriangles(upright), 0);
  const auto [patches, forms] = GetResult(builder);
  EXPECT_EQ(patches->GetSubSets().Size(), 4);
  // Subset 0 stands for a triangle without a patch, and Locate gives 0 for one that was not
  // selected. The two must agree for each triangle: the top and the bottom stay out, and no
  // selected triangle is left over.
  for (const int t : mesh->GetTriangleIterator())
    EXPECT_EQ(patches->GetSubSetOfElement(t) != 0, upright.Locate(t) != 0);
  for (const int patch : patches->GetSubSets()) {
    VRKMathPoint origin;
    VRKMathVector normal;
    ASSERT_TRUE(forms->GetGeometricForm(patch).GetPlaneParameters(origin, normal));
    for (const int t : patches->GetSubSetElements(patch))
      for (const VRKMathPoint& p : mesh->GetTrianglePositions(t))
        EXPECT_NEAR(Dot(p - origin, normal), 0, 1e-6);
  }
}

TEST(BuildPartitionOfMesh, DividesAMeshThatHasLostTriangles) {
  const auto mesh = support::MakeMeshWithGaps(support::Box(10, 20, 30, 4));
  VRKPolyBuildPartitionOfMesh builder(mesh.get());
  ASSERT_EQ(builder.Run(), 0);
  const VRKPolyIntegerSetPartition& patches = *GetResult(builder).patches;
  EXPECT_EQ(patches.GetSubSets().Size(), 6);
  for (const int t : mesh->GetTriangleIterator())
    for (const int u : mesh->GetTriangleNeighbors(t)) {
      const auto [a, b, c] = mesh->GetTrianglePositions(t);
      const auto [d, e, f] = mesh->GetTrianglePositions(u);
      // The cross product of the two normals vanishes where neighbours lie in one plane. Across an
      // edge of the box it is the product of two cell areas, at least 12.5 * 18.75 = 234 with
      // cells of 2.5, 5 and 7.5, so 1e-9 parts the cases clearly. Neighbours must share a patch
      // exactly where they are flat to each other.
      const bool isFlat = Cross(Cross(b - a, c - a), Cross(e - d, f - d)).Norm() < 1e-9;
      EXPECT_EQ(patches.GetSubSetOfElement(t) == patches.GetSubSetOfElement(u), isFlat);
    }
}

// Of so few digits that any three of their corners show another rim.
TEST(BuildPartitionOfMesh, FindsTheFlatEndsOfSlimPins) {
  struct Pin {
    double radius, height;
    int around;
    VRKMathVector axis;
    double turn;
  };
  for (const auto& [radius, height, around, axis, turn] :
       {Pin{0.18, 17, 56, {-5, 2, 2}, 0.7}, Pin{0.26, 16, 47, {-2, -1, 3}, 0.1},
        Pin{0.17, 16, 46, {2, -3, 3}, 2.5}, Pin{0.22, 17, 32, {-1, 2, 2}, 0.6}}) {
    support::Shape pin = support::Loft(support::Tube(radius, height, around, 1).points, around);
    // The two ends of the strip move towards each other by turns. With 56 corners it starts at low
    // = 1 and high = 56; 1 + 56 - 56 is odd, so low goes to 2, then 2 is even and high goes to 55.
    // Each step closes the gap by one, which gives 54 triangles per end. The upper end takes the
    // same corners, shifted by around and in reverse order, so that it faces the other way.
    for (int low = 1, high = around; low + 1 < high;) {  // strips across both ends
      const bool isLow = (low + around - high) % 2 == 1;
      const int next = isLow ? low + 1 : high - 1;
      pin.triangles.push_back({high, next, low});
      pin.triangles.push_back({low + around, next + around, high + around});
      (isLow ? low : high) = next;
    }
    const auto mesh = support::MakeMesh(support::Rounded(support::Turned(pin, axis, turn), 5));
    VRKPolyBuildPartitionOfMesh builder(mesh.get());
    ASSERT_EQ(builder.Run(), 0);
    const auto [patches, forms] = GetResult(builder);
    // The number of patches is left open; what counts is that no sliver of a flat end passes for a
    // fillet.
    for (const int patch : patches->GetSubSets())
      EXPECT_NE(forms->GetGeometricForm(patch).GetType(), VRKPolyGeometricForm::Fillet) << radius;
  }
}

// Also the free surfaces, which join flat faces by their areas, must leave the eight sides apart.
TEST(BuildPartitionOfMesh, FindsTheSameFacesInEveryUnit) {
  const support::Shape prism = support::CappedTube(10, 20, 8, 3);
  // The radius goes from 0.01 to 10000, so a fixed length among the tolerances would join or split
  // faces at one of the scales. Expected are eight sides and two ends.
  for (const double scale : {0.001, 0.04, 1.0, 1000.0}) {
    const auto mesh = support::MakeMesh(support::Scaled(prism, scale));
    VRKPolyBuildPartitionOfMesh builder(mesh.get());
    ASSERT_EQ(builder.Run(), 0);
    EXPECT_EQ(GetResult(builder).patches->GetSubSets().Size(), 10) << scale;
  }
}

// Within the noise a wide round consists of flat strips, and a shallow dome of flat pieces. Three flat faces
// that lean as much are none.
TEST(BuildPartitionOfMesh, TellsWideRoundsFromLeaningFacesUnderNoise) {
  support::Shape roof = support::Patch(90, 60, 36, 24), dome = roof;
  // Flat between 30 and 60, and falling to -2.1 at both borders, a lean of about 4 degrees. The
  // dome was copied while the patch was still flat, and then gets its own heights: 300 in the
  // middle and about 295.1 at its corners.
  for (VRKMathPoint& p : roof.points) p.z = -0.07 * std::max({0.0, 30 - p.x, p.x - 60});
  for (VRKMathPoint& p : dome.points)
    p.z = std::sqrt(300 * 300 - std::pow(p.x - 45, 2) - std::pow(p.y - 30, 2));
  for (const std::uint32_t seed : {1u, 2u, 3u})
    for (const auto& [shape, type] :
         {std::pair{support::Tube(85, 60, 36, 36, support::kFullTurn / 10), VRKPolyGeometricForm::Cylinder},
          std::pair{dome, VRKPolyGeometricForm::Sphere}, std::pair{roof, VRKPolyGeometricForm::Plane}}) {
      const auto mesh = support::MakeMesh(support::WithNoise(shape, 0.05, seed));
      VRKPolyBuildPartitionOfMesh builder(mesh.get());
      ASSERT_EQ(builder.Run(), 0);
      const auto [patches, forms] = GetResult(builder);
      for (const int patch : patches->GetSubSets())
        EXPECT_EQ(forms->GetGeometricForm(patch).GetType(), type) << seed;
    }
}

// Each row of a ball is a cone, too, as far as its noise tells.
TEST(BuildPartitionOfMesh, FindsHalfBallsInRegularRowsUnderNoise) {
  constexpr int kRows = 15;
  for (const std::uint32_t seed : {1u, 2u, 3u, 4u, 5u, 6u, 7u, 8u, 9u, 10u}) {
    const double radius = 8 + 3 * seed;
    std::vector<VRKMathPoint2D> profile{{0, 0}};
    // Rows go up in steps of 6 degrees from the rim, and 60 corners go round, also 6 degrees each.
    // The radius grows from 11 to 38 with the seed while the noise stays at 0.05, so the rows of
    // larger balls stand out better from it.
    for (int i = 0; i < kRows; ++i) {
      const double angle = support::kFullTurn / 4 * i / kRows;
      profile.push_back({radius * std::cos(angle), radius * std::sin(angle)});
    }
    // Given as an exact 0, since the cosine of a computed quarter turn is a tiny number and the
    // tip would become a tiny ring.
    profile.push_back({0, radius});
    const support::Shape half = support::Revolved(profile, false, 4 * kRows);
    const auto mesh =
        support::MakeMesh(support::Turned(support::WithNoise(half, 0.05, seed), {1, 2, 3}, seed));
    VRKPolyBuildPartitionOfMesh builder(mesh.get());
    ASSERT_EQ(builder.Run(), 0);
    const auto [patches, forms] = GetResult(builder);
    for (const int patch : patches->GetSubSets()) {
      const VRKPolyGeometricForm form = forms->GetGeometricForm(patch);
      EXPECT_TRUE(form.IsSphere() || form.IsPlane()) << seed;
    }
  }
}

// A pipe whose ends were cut to fit round others, where the corners stand at other angles: the folds of its
// twisted strips look like noise.
support::Shape FittedPipe() {
  constexpr int kAround = 16;
  std::vector<VRKMathPoint> rings;  // up the outer wall, down the inner one
  // The first ring comes again at the end, because Loft joins successive rings but not the last to
  // the first. Welding then makes the two equal rings one and closes the pipe.
  for (const auto& [radius, end] : {std::pair{25.0, -1}, {25, 1}, {22, 1}, {22, -1}, {25, -1}})
    for (int i = 0; i < kAround; ++i) {
      // The corners shift by up to 0.1 radians, about 5.7 degrees, and in opposite senses at the
      // two ends, which twists the strips between them. The ends follow a round of radius 40
      // across the pipe: on the outer wall z is 860 at y = 0 and about 868.8 at y = 25.
      const double even = support::kFullTurn * i / kAround, angle = even + 0.1 * end * std::sin(2 * even),
                   y = radius * std::sin(angle);
      rings.push_back({radius * std::cos(angle), y, end * (900 - std::sqrt(40 * 40 - y * y))});
    }
  return support::Welded(support::Loft(rings, kAround));
}

// The corners of a hexagon bar with chamfered edges stand on a cylinder, too.
TEST(BuildPartitionOfMesh, TellsPipesThatWereCutToFitFromBars) {
  struct Part {
    support::Shape shape;
    std::vector<int> radii;  // of walls
  };
  for (const auto& [shape, expected] :
       {Part{FittedPipe(), {22, 25}}, Part{support::TurnedBar(6, 9, 10, 300, 1), {}}})
    for (const double turn : {0.0, 0.7}) {
      const auto mesh = support::MakeMesh(support::Turned(shape, {1, 2, 3}, turn));
      VRKPolyBuildPartitionOfMesh builder(mesh.get());
      ASSERT_EQ(builder.Run(), 0);
      const auto [patches, forms] = GetResult(builder);
      std::vector<int> radii;
      for (const int patch : patches->GetSubSets()) {
        VRKMathPoint centre;
        VRKMathVector axis;
        double radius = 0;
        // The cut ends of the pipe lie on cylinders of radius 40. Leaving out what is wider than
        // 30 keeps the list to the walls of 22 and 25, and for the bar it must stay empty.
        if (!forms->GetGeometricForm(patch).GetCylinderParameters(centre, axis, radius) || radius > 30)
          continue;
        radii.push_back(static_cast<int>(std::lround(radius)));
        EXPECT_NEAR(radius, radii.back(), 1e-6);
      }
      std::ranges::sort(radii);
      EXPECT_EQ(radii, expected) << turn;
    }
}

TEST(BuildPartitionOfMesh, RefusesWhatIsNotThere) {
  EXPECT_EQ(VRKPolyBuildPartitionOfMesh(nullptr).Run(), 1);
  const auto mesh = support::MakeMesh(support::Box(10, 20, 30, 2));
  VRKPolyBuildPartitionOfMesh builder(mesh.get());
  EXPECT_EQ(builder.RunOnSelectedTriangles({}), 1);
  // This run has to succeed first: the null patches further down then show that a refused
  // selection also drops the result of an earlier run. The box has 12 * 2 * 2 = 48 triangles, so
  // 1000 is none of them, and one bad number among good ones is enough to refuse.
  EXPECT_EQ(builder.Run(), 0);
  EXPECT_EQ(builder.RunOnSelectedTriangles({1, 1000}), 1);
  EXPECT_FALSE(GetResult(builder).patches);
  EXPECT_EQ(VRKPolyBuildPartitionOfMesh(VRKIPolyMesh::New().get()).Run(), 1);
}

TEST(BuildPartitionOfMesh, PrintsItsParameters) {
  const auto mesh = support::MakeMesh(support::Box(10, 20, 30, 2));
  VRKPolyBuildPartitionOfMesh builder(mesh.get());
  // All these values are exact in binary, so they print without stray digits and compare equal
  // after the way from float to double. Each differs from the others, which would show two
  // parameters that changed places.
  builder.SetSegmentationParams(0.5f, 0.25f, 0.125f, 4, 3);
  builder.ForceComputeSag(false);
  support::Messages messages;
  builder.Run();
  EXPECT_TRUE(
      messages.Contain("    TolExact      = 0.5\n    TolSag        = 0.25\n    TolerAlign    = 4\n"
                       "    TolAlignExact = 0.125\n    SNT           = 3\n    Bands2Circles = 1\n"));
  EXPECT_EQ(builder.GetTolSag(), 0.25);
}

}  // namespace
