/*
 * Cuts terrains at water levels and checks that floor, surface and walls together close a body of
 * the right volume. The expected volume is measured separately from the terrain's triangles, and
 * the third terrain lies far from the origin, where coordinates keep fewer digits for small
 * differences.
 */
#include "mesh_tools/horizontal_clip.h"

#include <gtest/gtest.h>

#include "support/measures.h"
#include "support/terrains.h"

namespace {

TEST(HorizontalClip, GivesAClosedBodyOfTheRightVolume) {
  // Levels between the vertices, through many of them, below all and above all: the border stands in water
  // too.
  for (const support::Shape& shape :
       {support::RandomTerrain(40, 1, 10, 1), support::PlateauTerrain(40, 1, 10, 1, 2),
        support::Moved(support::HillyTerrain(40, 1, 10, 3), {5e5, 5e6, 0})}) {
    const auto terrain = support::MakeMesh(shape);
    const support::Triangles triangles = support::GetTriangles(*terrain);
    for (const double level : {-20.0, -1.0, 0.0, 3.3, 5.0, 20.0}) {
      const auto clip = VRKPolyHorizontalClip::Run(*terrain, level);
      support::Triangles body = clip.floor;
      body.insert(body.end(), clip.surface.begin(), clip.surface.end());
      body.insert(body.end(), clip.walls.begin(), clip.walls.end());
      EXPECT_TRUE(support::IsClosed(body));
      const double volume = support::VolumeBelow(triangles, level);
      // The tolerance grows with the volume but never falls below 1e-9, so an empty body can pass
      // as well.
      EXPECT_NEAR(support::EnclosedVolume(body), volume, 1e-9 * std::max(1.0, volume));
      EXPECT_EQ(body.empty(), volume == 0);
      for (const auto& triangle : clip.surface)
        for (const VRKMathPoint& p : triangle) ASSERT_EQ(p.z, level);
    }
  }
}

}  // namespace
