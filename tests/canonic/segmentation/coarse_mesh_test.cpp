/*
 * Coarsens a noisy box that lies far from the origin and checks that the result is much smaller,
 * closed and true to the box in volume and place.
 */
#include "segmentation/coarse_mesh.h"

#include <gtest/gtest.h>

#include "support/measures.h"
#include "support/shapes.h"

// Means of the vertices alone would cut the edges off.
TEST(CoarseMesh, KeepsTheShapeOfANoisyBox) {
  constexpr double kNoise = 0.1, kSpacing = 2;
  const support::Shape box = support::Box(60, 40, 30, 80);
  const auto mesh = support::MakeMesh(support::Moved(support::WithNoise(box, kNoise, 1), {5000, -2000, 500}));
  const CoarseMesh coarse(*mesh, kSpacing);
  const VRKIPolyMesh& found = coarse.GetMesh();
  EXPECT_LT(found.GetNbTriangles(), mesh->GetNbTriangles() / 8);
  EXPECT_EQ(support::EulerNumber(found), 2);
  EXPECT_TRUE(support::IsClosed(support::GetTriangles(found)));
  // The volume is 72000 and the surface 10800, so an error of 100 means that the faces are off by
  // less than 0.01 on average.
  EXPECT_NEAR(support::EnclosedVolume(support::GetTriangles(found)), 60 * 40 * 30, 100);
  for (const int v : mesh->GetVertexIterator())
    EXPECT_LT(mesh->GetVertexPosition(v).DistanceTo(found.GetVertexPosition(coarse.GetVertex(v))),
              2 * kSpacing);
}
