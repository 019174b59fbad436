/*
 * Builds solids whose flat and round faces are known by construction, turns, scales or roughens
 * them, and lets Segmented divide them. Get then gives the count, the total area and the radii of
 * the patches of one form, to be compared with numbers worked out from the measures of the shape.
 * GetPlacements supplies one shape in several positions, as the faces found must not depend on
 * where it lies. Two tests call VRKPolyCanonicDetectOper itself, one to switch the merge stages
 * off and one to see what it refuses.
 */
#include <gtest/gtest.h>

#include <random>

#include "canonic/segmentation/segmented_shape.h"
#include "support/measures.h"

// Whole runs with merge stages on solids whose faces are known.

namespace {

using Form = VRKPolyGeometricForm;

// 60 × 40 × 20 with a hole of radius 8, in long triangles as a modeller makes them.
support::Shape PiercedBlock() {
  constexpr int kAround = 64;
  support::Shape block;
  // Each level adds its four corners and then the 64 points of the rim, so the bottom has the
  // numbers 1 to 68 and the top has the same ones plus kTop = 68. The corners start in the first
  // quadrant and go counter-clockwise, as the rim does.
  for (const double z : {0.0, 20.0}) {
    for (const auto& [x, y] : {std::pair{30, 20}, {-30, 20}, {-30, -20}, {30, -20}})
      block.points.push_back({static_cast<double>(x), static_cast<double>(y), z});
    for (int i = 0; i < kAround; ++i) {
      const double angle = support::kFullTurn * i / kAround;
      block.points.push_back({8 * std::cos(angle), 8 * std::sin(angle), z});
    }
  }
  constexpr int kTop = 4 + kAround;
  // Both helpers wrap round, so that corner(4, 0) is corner 0 again and rim(64, 0) is rim point 0.
  // They return vertex numbers, which start at 1.
  const auto corner = [](int k, int level) { return (k + 4) % 4 + 1 + level; };
  const auto rim = [](int i, int level) { return 5 + i % kAround + level; };
  const auto addFlat = [&](int a, int b, int c) {  // counter-clockwise from above
    block.triangles.push_back({a + kTop, b + kTop, c + kTop});
    block.triangles.push_back({a, c, b});
  };
  for (int i = 0; i < kAround; ++i) {
    // Each corner fans out over the 16 rim edges of its own quarter. That leaves four gaps per
    // level, one along each outer side, which the second loop fills with a triangle to the rim
    // point between two quarters: 16 for the side from corner 0 to corner 1.
    addFlat(corner(i / 16, 0), rim(i + 1, 0), rim(i, 0));
    // The wall of the hole faces the axis, away from the material.
    block.triangles.push_back({rim(i, 0), rim(i, kTop), rim(i + 1, 0)});
    block.triangles.push_back({rim(i + 1, 0), rim(i, kTop), rim(i + 1, kTop)});
  }
  for (int k = 0; k < 4; ++k) {
    addFlat(corner(k, 0), corner(k + 1, 0), rim(16 * (k + 1), 0));
    block.triangles.push_back({corner(k, 0), corner(k, kTop), corner(k + 1, 0)});
    block.triangles.push_back({corner(k + 1, 0), corner(k, kTop), corner(k + 1, kTop)});
  }
  return block;
}

TEST(RefinedForms, FindTheFacesOfAPiercedBlockWhereverItLies) {
  for (const support::Shape& shape : GetPlacements(PiercedBlock())) {
    const Segmented block(shape);
    const Faces planes = block.Get(Form::Plane), cylinders = block.Get(Form::Cylinder);
    EXPECT_EQ(planes.count, 6);
    // The top is 60 * 40 less the polygon of 64 corners in the hole, which has 200.7391 and not
    // the 201.06 of a full circle. Likewise the wall is measured as 64 flat strips of 0.7851 by
    // 20, which makes 1004.9060.
    EXPECT_NEAR(planes.area, 2 * (2199.2609 + 40 * 20 + 60 * 20), 1e-3);
    ASSERT_EQ(cylinders.count, 1);
    EXPECT_NEAR(cylinders.area, 1004.9060, 1e-3);
    EXPECT_NEAR(cylinders.radii[0], 8, 1e-3);
  }
}

// With noise that bends a flat face by more than Exact, in inches, millimetres and micrometres.
TEST(RefinedForms, TellNothingApartThatNoiseHides) {
  for (const double scale : {1 / 25.4, 1.0, 1000.0}) {
    SCOPED_TRACE(scale);
    const auto measure = [&](const support::Shape& shape) {
      // Noise comes first and the scale last, so that noise and shape keep their proportion in
      // each unit. Dividing areas by the square of the scale and radii by the scale then allows
      // one set of limits.
      return Segmented(
          support::Scaled(support::Turned(support::WithNoise(shape, 0.05, 1), {1, 2, 3}, 0.7), scale));
    };
    const Faces planes = measure(support::Box(60, 40, 30, 20)).Get(Form::Plane);
    EXPECT_EQ(planes.count, 6);
    // The whole surface is 10800, so the limit of 100 lets less than one percent of it go to
    // patches of another form.
    EXPECT_NEAR(planes.area / (scale * scale), 2 * (60 * 40 + 60 * 30 + 40 * 30), 100);
    const Faces cylinders = measure(support::Tube(20, 60, 60, 30)).Get(Form::Cylinder);
    ASSERT_EQ(cylinders.count, 1);
    EXPECT_NEAR(cylinders.radii[0] / scale, 20, 0.05);
  }
}

// The noise is a third of a triangle's side, so that neighbours face up to 40 degrees apart: in some draws a
// piece of a flat face is left alone.
TEST(RefinedForms, FindTheFacesOfDenseScans) {
  for (const double scale : {1 / 25.4, 1.0}) {
    SCOPED_TRACE(scale);
    const auto measure = [&](const support::Shape& shape) {
      return Segmented(
          support::Scaled(support::Turned(support::WithNoise(shape, 0.1, 1), {1, 2, 3}, 0.7), scale));
    };
    // The shortest cells are 20 / 70 = 0.29 wide against a noise of 0.1. One plane more than the
    // six sides is accepted, and the count of 12 * 70 * 70 = 58800 shows that no triangle was
    // dropped on the way.
    const Segmented box = measure(support::Box(40, 30, 20, 70));
    EXPECT_GE(box.Get(Form::Plane).count, 6);
    EXPECT_LE(box.Get(Form::Plane).count, 7);
    EXPECT_EQ(box.GetNbTriangles(), 12 * 70 * 70);
    const Faces cylinders = measure(support::Tube(20, 60, 300, 150)).Get(Form::Cylinder);
    ASSERT_EQ(cylinders.count, 1);
    EXPECT_NEAR(cylinders.radii[0] / scale, 20, 0.03);
    const Faces spheres = measure(support::LatitudeSphere(20, 300, 150)).Get(Form::Sphere);
    ASSERT_EQ(spheres.count, 1);
    EXPECT_NEAR(spheres.radii[0] / scale, 20, 0.03);
  }
}

// Smooth over several triangles, so that neighbours face nearly alike, but bend the faces by far more than
// Exact.
TEST(RefinedForms, FindTheFacesOfReconstructedScans) {
  // The length over which the noise changes is 2 or 3.5, while the cells of the rod are about 1
  // wide. The noise therefore bends several neighbours together and does not fold them against
  // each other.
  for (const double length : {2.0, 3.5}) {
    SCOPED_TRACE(length);
    const auto measure = [&](const support::Shape& shape) {
      return Segmented(support::Turned(support::WithSmoothNoise(shape, 0.05, length, 1), {1, 2, 3}, 0.7));
    };
    const Faces planes = measure(support::Box(40, 30, 20, 30)).Get(Form::Plane);
    EXPECT_EQ(planes.count, 6);
    EXPECT_NEAR(planes.area, 2 * (40 * 30 + 40 * 20 + 30 * 20), 100);
    const Segmented rod = measure(support::CappedTube(15, 40, 90, 40));
    ASSERT_EQ(rod.Get(Form::Cylinder).count, 1);
    EXPECT_NEAR(rod.Get(Form::Cylinder).radii[0], 15, 0.05);
  }
}

// Without merges each triangle of such a scan, which faces somewhere else, is left about alone.
TEST(RefinedForms, AreNotLookedForInDenseScansWithoutMergeStages) {
  const auto scan = support::MakeMesh(support::WithNoise(support::Tube(20, 60, 300, 150), 0.1, 1));
  for (const bool areOn : {false, true}) {
    VRKPolyCanonicDetectOper segmentation;
    support::SwitchOnFamilies(segmentation);
    segmentation.SetProcessingCoarseMesh(areOn);
    VRKPolyIntegerSetPartition patches;
    ASSERT_EQ(segmentation.Run(*scan, scan->GetTriangleIterator(), patches, nullptr, true), S_OK);
    // The scan has 90000 triangles. Without the stages more than 9000 patches must remain, and
    // with them at most 9000, so the comparison checks both sides of the switch.
    EXPECT_EQ(patches.GetSubSets().Size() > scan->GetNbTriangles() / 10, !areOn);
  }
}

// All vertices stand on edges, so that only the folds between triangles tell the noise.
TEST(RefinedForms, FindTheFacesOfANoisyBlockInLongTriangles) {
  for (const double noise : {0.02, 0.05}) {
    const Segmented block(support::WithNoise(PiercedBlock(), noise, 1));
    EXPECT_EQ(block.Get(Form::Plane).count, 6);
    const Faces cylinders = block.Get(Form::Cylinder);
    ASSERT_EQ(cylinders.count, 1);
    // The radius may be off by as much as a single vertex was moved.
    EXPECT_NEAR(cylinders.radii[0], 8, noise);
  }
}

// All vertices stand on edges, so that only the folds in flat faces tell the noise from the chamfers.
TEST(RefinedForms, FindTheChamfersOfNoisyRings) {
  for (const double radius : {20, 50})
    for (const int around : {24, 64}) {
      // Going round the closed outline gives a flat bottom, a chamfer, the outer wall, a chamfer,
      // a flat top and, from the last point back to the first, the bore. That makes two planes,
      // two cones and two cylinders. The chamfers are 0.5 wide and 1 high for both radii.
      const std::vector<VRKMathPoint2D> profile{{radius / 2, -3}, {radius - 0.5, -3}, {radius, -2},
                                                {radius, 2},      {radius - 0.5, 3},  {radius / 2, 3}};
      const support::Shape ring = support::Turned(support::Revolved(profile, true, around), {1, 2, 3}, 0.7);
      for (const double noise : {0.0, 0.01}) {
        SCOPED_TRACE(testing::Message() << radius << " " << around << " " << noise);
        const Segmented found(support::WithNoise(ring, noise, 1));
        EXPECT_EQ(found.Get(Form::Plane).count, 2);
        EXPECT_EQ(found.Get(Form::Cylinder).count, 2);
        EXPECT_EQ(found.Get(Form::Cone).count, 2);
      }
    }
}

// Long ones are as thick as the tolerance of their triangles' middles.
TEST(RefinedForms, FindRodsAndTapersOfAnyLength) {
  for (const int around : {16, 64})
    for (const double length : {10, 25, 50, 400})
      for (const double top : {1.0, 0.5}) {
        SCOPED_TRACE(testing::Message() << around << " " << length << " " << top);
        // With top = 1 the side is a cylinder, with 0.5 a cone. Over a length of 400 the cone
        // narrows by 0.5, an angle of about 0.07 degrees, and must still not pass for a cylinder.
        const std::vector<VRKMathPoint2D> profile{{0, 0}, {1, 0}, {top, length}, {0, length}};
        const Segmented rod(support::Turned(support::Revolved(profile, false, around), {1, 2, 3}, 0.7));
        EXPECT_EQ(rod.Get(top == 1 ? Form::Cylinder : Form::Cone).count, 1);
        EXPECT_EQ(rod.Get(Form::Plane).count, 2);
      }
}

// Details of large parts are as small as those of others.
TEST(RefinedForms, FindTheChamferOfALargeDisc) {
  for (const double radius : {50.0, 1000.0}) {
    // The chamfer takes 0.5 off a radius of 50 or 1000. With 64 strips the larger wall stands off
    // its true circle by about 1.2 in the middle of a strip, more than the chamfer is wide, so a
    // tolerance taken from the size of the part would swallow it.
    const std::vector<VRKMathPoint2D> profile{
        {0, 0}, {radius, 0}, {radius, 9.5}, {radius - 0.5, 10}, {0, 10}};
    const Segmented disc(support::Turned(support::Revolved(profile, false, 64), {1, 2, 3}, 0.7));
    EXPECT_EQ(disc.Get(Form::Plane).count, 2) << radius;
    EXPECT_EQ(disc.Get(Form::Cylinder).count, 1) << radius;
    EXPECT_EQ(disc.Get(Form::Cone).count, 1) << radius;
  }
}

// The tube of its round is wider than the ring.
TEST(RefinedForms, FindTheFacesOfAPin) {
  for (const int around : {16, 64})
    for (const double round : {5, 10}) {
      SCOPED_TRACE(testing::Message() << around << " " << round);
      constexpr double kFlat = 2;
      std::vector<VRKMathPoint2D> profile{{0, 0}};
      for (int i = 0; i <= 6; ++i) {
        // Six steps of 15 degrees lead from the flat end to the wall. With round = 5 they start at
        // (2, 0) and end at (7, 5), where the straight side takes over without a kink.
        const double angle = support::kFullTurn / 24 * i;
        profile.push_back({kFlat + round * std::sin(angle), round - round * std::cos(angle)});
      }
      profile.push_back({kFlat + round, 50});
      profile.push_back({0, 50});
      const Segmented pin(support::Turned(support::Revolved(profile, false, around), {1, 2, 3}, 0.7));
      EXPECT_EQ(pin.Get(Form::Cylinder).count, 1);
      EXPECT_EQ(pin.Get(Form::Plane).count, 2);
      ASSERT_EQ(pin.Get(Form::Torus).count, 1);
      // The first radius of a torus is that of its tube and the second that of the ring its middle
      // runs along. Here the tube has 5 or 10 and the ring 2, so the full torus would cut through
      // itself.
      EXPECT_NEAR(pin.Get(Form::Torus).radii[0], round, 1e-3);
      EXPECT_NEAR(pin.Get(Form::Torus).radii[1], kFlat, 1e-3);
    }
}

// Modellers mesh it in few rows, of which some are twice as high as others.
TEST(RefinedForms, FindTheRoundOfACoarsePin) {
  for (const double round : {0.5, 1.0, 2.0}) {
    std::vector<VRKMathPoint2D> profile{{0, 0}, {10, 0}};
    // In steps of 15 degrees the rows span 30, 15, 30 and 15 degrees. Each row by itself is a
    // cone, so the test asks for no cones as well as for one torus.
    for (const int i : {0, 2, 3, 5, 6}) {
      const double angle = support::kFullTurn / 24 * i;
      profile.push_back({10 - round + round * std::cos(angle), 20 - round + round * std::sin(angle)});
    }
    profile.push_back({0, 20});
    const Segmented pin(support::Revolved(profile, false, 24));
    EXPECT_EQ(pin.Get(Form::Cone).count, 0) << round;
    ASSERT_EQ(pin.Get(Form::Torus).count, 1) << round;
    EXPECT_NEAR(pin.Get(Form::Torus).radii[0], round, 1e-3);
  }
}

// Corners and middles of anything small lie near some cone or cylinder.
TEST(RefinedForms, LeaveSmallFlatFacesFlat) {
  // The block gives each mesh the same large extent and adds six planes of its own. The faces of
  // the small shape beside it must be found however little they measure against the whole.
  const support::Shape body = support::Moved(support::Box(40, 30, 20, 1), {-100, 0, 0});
  const auto makeRoof = [](double width, double depth, double height) {
    support::Shape roof = support::Box(width, depth, height, 2);
    // Two cells across put a row of vertices along the middle, and lifting it makes the ridge. It
    // rises by 0.035 of the width over half the width, a slope of 0.07 or 4 degrees on either
    // side. The two slopes, four walls and the floor make seven faces.
    for (VRKMathPoint& p : roof.points)
      if (p.x == width / 2 && p.z == height) p.z += 0.035 * width;  // its sides meet at 8 degrees
    return roof;
  };
  // Revolved in four steps, each slanted or upright line of the profile gives four flat faces and
  // each level one gives a single face. The pointed pin has 1 + 4 + 4 = 9, the chamfered one 1 + 4
  // + 4 + 4 + 1 = 14.
  const std::vector<VRKMathPoint2D> pointed{{0, 0}, {0.45, 0}, {0.45, 5}, {0, 6}},
      chamfered{{0, 0}, {0.2, 0}, {0.3, 0.2}, {0.3, 3}, {0.2, 3.2}, {0, 3.2}};
  struct Case {
    const char* name;
    support::Shape shape;
    int nbFaces;
  };
  for (const Case& c : {Case{"pointed pin", support::Revolved(pointed, false, 4), 9},
                        {"chamfered pin", support::Revolved(chamfered, false, 4), 14},
                        {"roof", makeRoof(10, 6, 4), 7},
                        {"narrow roof", makeRoof(1, 2, 0.5), 7}})
    for (const support::Shape& shape : GetPlacements(support::Joined(body, c.shape))) {
      SCOPED_TRACE(c.name);
      EXPECT_EQ(Segmented(shape).Get(Form::Plane).count, 6 + c.nbFaces);
    }
}

TEST(RefinedForms, TellALowConeFromTheFlatFacesBesideIt) {
  for (const double degrees : {2, 8}) {
    SCOPED_TRACE(degrees);
    // The cone leads from the flat ring at height 10 up to a flat top. At 2 degrees it rises by
    // about 0.35 over a width of 10, at 8 degrees by about 1.4. Bottom, ring and top are the three
    // planes, and none of them may take in the cone.
    const double top = 10 + 10 * std::tan(support::kFullTurn / 360 * degrees);
    const std::vector<VRKMathPoint2D> profile{{0, 0}, {30, 0}, {30, 10}, {20, 10}, {10, top}, {0, top}};
    const Segmented disc(support::Turned(support::Revolved(profile, false, 32), {1, 2, 3}, 0.7));
    EXPECT_EQ(disc.Get(Form::Plane).count, 3);
    EXPECT_EQ(disc.Get(Form::Cone).count, 1);
    EXPECT_EQ(disc.Get(Form::Cylinder).count, 1);
  }
}

// Floors that fall to a drain by a few percent, and the bottoms of tanks.
TEST(RefinedForms, FindSlopesThatAreNearlyFlat) {
  for (const double width : {200, 5000})
    for (const double slope : {0.01, 0.02, 0.05}) {
      SCOPED_TRACE(testing::Message() << width << ' ' << slope);
      const std::vector<VRKMathPoint2D> profile{
          {0, -width}, {width, -width}, {width, 0}, {0, -slope * width}};
      // In four steps the same profile is a square basin with a floor, four walls and four slopes.
      // At a slope of 0.01 neighbouring slopes meet at about 1.1 degrees and still count as faces
      // of their own. In 64 steps they have to become one cone.
      EXPECT_EQ(Segmented(support::Revolved(profile, false, 4)).Get(Form::Plane).count, 9);
      const Segmented tank(support::Revolved(profile, false, 64));
      EXPECT_EQ(tank.Get(Form::Plane).count, 1);
      EXPECT_EQ(tank.Get(Form::Cylinder).count, 1);
      EXPECT_EQ(tank.Get(Form::Cone).count, 1);
    }
}

// Each side of the low pyramid is one small triangle beside a flat ring.
TEST(RefinedForms, TellALowPyramidFromTheFlatFaceRoundIt) {
  // A bottom, six walls, the flat ring and six sides of the pyramid make 14. The sides rise by
  // 0.45 over 8.66, about 3 degrees.
  const std::vector<VRKMathPoint2D> profile{{0, -21}, {22, -21}, {22, 0}, {10, 0}, {0, 0.45}};
  const support::Shape block = support::Turned(support::Revolved(profile, false, 6), {1, 2, 3}, 0.7);
  EXPECT_EQ(Segmented(block).Get(Form::Plane).count, 14);
}

// Waves of half a millimetre, and coordinates of four digits.
TEST(RefinedForms, LeaveUnevenPlatesWhole) {
  support::Shape waves = support::Box(1000, 700, 300, 40);
  for (VRKMathPoint& p : waves.points)
    if (p.z == 300) p.z += 0.5 * std::sin(0.019 * p.x + 1) * std::sin(0.021 * p.y + 1);
  for (const support::Shape& plate :
       {support::Turned(waves, {1, 2, 3}, 0.5),
        support::Rounded(support::Turned(support::Box(5000, 3500, 500, 10), {1, 2, 3}, 0.7), 4)})
    EXPECT_EQ(Segmented(plate).Get(Form::Plane).count, 6);
}

// Though the faces are found on a mesh without the new corners.
TEST(RefinedForms, TellAsMuchOfRefinedPartsAsOfOthers) {
  support::Shape box = support::Box(10, 20, 30, 3);
  // The count is taken before the loop, since the list grows inside it and the new triangles are
  // not to be visited. Of 108 triangles every seventh gets a partner, 16 in all. The corner
  // numbers are copied first, because adding to the list may move its contents.
  for (std::size_t t = 0, count = box.triangles.size(); t < count; t += 7) {
    const int a = box.triangles[t][0], b = box.triangles[t][1];
    box.points.push_back(Lerp(box.points[a - 1], box.points[b - 1], 0.5));
    box.triangles.push_back({b, a, static_cast<int>(box.points.size())});  // without area
  }
  const support::Shape refined = support::Refined(box);
  // Triangles without area, and what refining makes of them, must be in the result as well.
  EXPECT_EQ(Segmented(refined).GetNbTriangles(), static_cast<int>(refined.triangles.size()));
  const support::Shape ball = support::CutOff(support::Icosphere(10, 2), {0, 0, 3}, {0.3, 0.1, 1});
  for (const support::Shape& shape : {ball, support::Refined(ball)})
    EXPECT_GT(Segmented(shape).recognisedKinds.Size(), 0);
}

TEST(RefinedForms, FindTheFacesOfRefinedPartsWithSlightNoise) {
  const support::Shape part = support::Refined(support::Turned(support::TurnedPart(), {1, 2, 3}, 0.7));
  for (const double noise : {5e-4, 2e-3})
    for (const auto& [draw, scale] : {std::pair(1u, 1.0), {2u, 1.0}, {1u, 50.0}}) {
      // The scale comes after the noise, so the part that is 50 times as large is also 50 times as
      // rough.
      SCOPED_TRACE(testing::Message() << noise << ' ' << draw << ' ' << scale);
      const Segmented faces(support::Scaled(support::WithNoise(part, noise, draw), scale));
      EXPECT_EQ(faces.Get(Form::Plane).count, 2);
      EXPECT_EQ(faces.Get(Form::Cylinder).count, 2);
      EXPECT_EQ(faces.Get(Form::Cone).count, 2);
      EXPECT_EQ(faces.Get(Form::Sphere).count, 1);
      EXPECT_EQ(faces.Get(Form::Torus).count, 1);
      EXPECT_EQ(faces.Get(Form::FreeSurface).count, 0);
    }
}

TEST(RefinedForms, FindTheSameFacesWhicheverSideTrianglesFace) {
  const support::Shape part = support::Turned(support::TurnedPart(), {1, 2, 3}, 0.7);
  for (const support::Shape& shape : {part, support::WithNoise(part, 0.05, 1)}) {
    support::Shape mixed = shape;
    for (std::size_t t = 0; t < mixed.triangles.size(); ++t)
      if (t % 3 == 0 || t % 7 == 0) std::swap(mixed.triangles[t][0], mixed.triangles[t][1]);
    EXPECT_EQ(Segmented(mixed).GetPatches(), Segmented(shape).GetPatches());
  }
}

// A shaft of radius 10 with equal flats along all of it, so far from its axis.
support::Shape FlattedShaft(double distance, int around, int along, double length = 30, int nbFlats = 1) {
  // The flat covers this angle on either side of its middle: 60 degrees for a distance of 5 and
  // about 37 for 8. The points start where one flat ends and stop where the next begins.
  const double half = std::acos(distance / 10), turn = support::kFullTurn / nbFlats;
  // The number of strips has to be a multiple of nbFlats. A row then holds (strips + 1) * nbFlats
  // points, the same as the around + nbFlats given to Loft below. The flats need no points of
  // their own: each is the strip between the last point of one arc and the first of the next.
  const int strips = around / nbFlats;
  std::vector<VRKMathPoint> points;
  for (int row = 0; row <= along; ++row)
    for (int flat = 0; flat < nbFlats; ++flat)
      for (int i = 0; i <= strips; ++i) {
        const double angle = flat * turn + half + (turn - 2 * half) * i / strips;
        points.push_back({10 * std::cos(angle), 10 * std::sin(angle), length * row / along});
      }
  return support::Loft(points, around + nbFlats);
}

TEST(RefinedForms, FindTheShaftBesideItsFlat) {
  for (const double distance : {5, 8})
    for (const int along : {1, 4})
      for (const double noise : {0.0, 0.002}) {
        const support::Shape shaft = support::WithNoise(FlattedShaft(distance, 40, along), noise, 1);
        std::vector<support::Shape> shapes = GetPlacements(shaft);
        shapes.push_back(support::Inverted(shapes.back()));  // a hole
        shapes.push_back(support::Scaled(shaft, 4));
        for (const support::Shape& shape : shapes) {
          // The enlarged shaft is the last one in the list and is known by its address, which
          // works because the loop goes by reference and the list no longer changes.
          const double scale = &shape == &shapes.back() ? 4 : 1;
          const Segmented found(shape);
          const Faces cylinders = found.Get(Form::Cylinder), planes = found.Get(Form::Plane);
          ASSERT_EQ(cylinders.count, 1) << distance << " " << along << " " << noise << " " << scale;
          EXPECT_NEAR(cylinders.radii[0], 10 * scale, 0.01 * scale);
          ASSERT_EQ(planes.count, 1);
          // The flat is 2 * sqrt(100 - distance²) wide and 30 long, so 360 for a distance of 8.
          // Loft puts no ends on the shaft, which is why the flat is its one plane.
          EXPECT_NEAR(planes.area, 60 * std::sqrt(100 - distance * distance) * scale * scale,
                      0.1 * scale * scale);
        }
      }
}

// On long ones the strips' own depth is allowed to be larger than that of such flats.
TEST(RefinedForms, FindShallowFlatsOnLongShafts) {
  for (const int nbFlats : {1, 2})
    for (const double depth : {0.6, 1.2, 2.5})
      for (const double length : {50, 150, 300})
        for (const int around : {24, 40}) {
          SCOPED_TRACE(testing::Message() << nbFlats << ' ' << depth << ' ' << length << ' ' << around);
          const support::Shape shaft = FlattedShaft(10 - depth, around, 1, length, nbFlats);
          const Segmented found(support::Turned(shaft, {1, 2, 3}, 0.7));
          const Faces planes = found.Get(Form::Plane);
          EXPECT_EQ(planes.count, nbFlats);
          // With a distance of 10 - depth, half the width is the root of depth * (20 - depth):
          // about 3.41 for a depth of 0.6. The number of cylinder patches is left open, as two
          // flats part the wall into two arcs.
          EXPECT_NEAR(planes.area, nbFlats * 2 * std::sqrt(depth * (20 - depth)) * length, 1e-6 * length);
          for (const double radius : found.Get(Form::Cylinder).radii) EXPECT_NEAR(radius, 10, 1e-6);
        }
}

// A faceted ball that was turned off round an axis beside its own: the corners there lie inside it.
TEST(RefinedForms, GiveFacetsThatWereCutToTheirBall) {
  for (const int around : {32, 36}) {
    SCOPED_TRACE(around);
    // The ball reaches from -15 to 25 along x, so turning it to a radius of 18 about the z axis
    // cuts it on one side and hardly touches the other.
    const support::Shape whole = support::Moved(support::LatitudeSphere(20, around, around / 2), {5, 0, 0});
    const support::Shape ball = support::Rounded(support::Sharpened(whole, 18, 0, 25), 6);
    double area = 0;
    for (const auto& [a, b, c] : ball.triangles) {
      const VRKMathVector product =
          Cross(ball.points[b - 1] - ball.points[a - 1], ball.points[c - 1] - ball.points[a - 1]);
      // Upright triangles are the walls that the cut left and do not belong to the ball. Facets
      // beside its equator lean by about 5 degrees, well above this limit of 0.01. The sphere
      // found must hold nearly all of what is summed here.
      if (std::abs(product.z) > 0.01 * product.Norm()) area += product.Norm() / 2;
    }
    const Faces found = Segmented(ball).Get(Form::Sphere);
    ASSERT_EQ(found.count, 1);
    EXPECT_NEAR(found.radii[0], 20, 1e-4);
    EXPECT_GT(found.area, 0.98 * area);
  }
}

// A cone that was cut with a hexagon leaves two or three facets on each corner, or a ring with six waves.
TEST(RefinedForms, GiveTheCornersOfHexagonHeadsTheirCone) {
  const std::vector<VRKMathPoint2D> profile{{0, -8}, {10, -8}, {10, 0}, {0, 0}};
  const support::Shape prism = support::Revolved(profile, false, 6);
  const auto divide = [&](const support::Shape& head) {
    return Segmented(support::Turned(head, {1, 2, 3}, 0.7)).Get(Form::Cone);
  };
  for (const int around : {24, 27, 38, 50})
    for (const double slope : {1.2, 1.73, 2.5})
      for (const double radius : {8.2, 8.9, 9.3}) {
        SCOPED_TRACE(testing::Message() << around << ' ' << slope << ' ' << radius);
        const support::Shape head = support::Sharpened(prism, radius, slope, around);
        double area = 0;  // of what is neither flat nor upright
        for (const auto& [a, b, c] : head.triangles) {
          const VRKMathVector product =
              Cross(head.points[b - 1] - head.points[a - 1], head.points[c - 1] - head.points[a - 1]);
          // Takes what faces upwards at a slant and so leaves out the level top, the upright sides
          // and the bottom.
          if (product.z > 0.01 * product.Norm() && product.z < 0.99 * product.Norm())
            area += product.Norm() / 2;
        }
        const Faces cones = divide(head);
        // The flats of the hexagon are 10 * cos(30 degrees) = 8.66 from the axis. A radius of 8.2
        // lies inside them, so the cone runs round as one ring. With 8.9 or 9.3 it meets the six
        // corners alone and leaves six separate pieces.
        EXPECT_EQ(cones.count, radius < 8.66 ? 1 : 6);
        EXPECT_NEAR(cones.area, area, 0.001 * area);
      }
  // Wide facets are faces of their own, as on cut stones.
  for (const int around : {6, 8, 12, 16})
    for (const double radius : {8.9, 9.3})
      EXPECT_EQ(divide(support::Sharpened(prism, radius, 1.73, around)).count, 0) << around << ' ' << radius;
}

// Where the chamfer was there before faceting, its triangles fan out to the flats.
TEST(RefinedForms, GiveTheCornersOfChamferedHeadsTheirCone) {
  for (const int sides : {4, 6, 8})
    for (const int strips : {2, 4})
      for (const double slope : {0.6, 1.73, 3.7})
        for (const double share : {0.4, 0.8}) {  // of the way from the flats to the corners
          SCOPED_TRACE(testing::Message() << sides << ' ' << strips << ' ' << slope << ' ' << share);
          // The chamfer starts between the flats and the corners, so each corner gets a piece of
          // its own and the pieces do not touch. For six sides the flats are at 8.66, and shares
          // of 0.4 and 0.8 give radii of about 9.20 and 9.73.
          const double flat = 10 * std::cos(support::kFullTurn / 2 / sides),
                       radius = flat + share * (10 - flat);
          const Segmented found(
              support::Turned(support::ChamferedPrism(sides, 10, 8, radius, slope, strips), {1, 2, 3}, 0.7));
          EXPECT_EQ(found.Get(Form::Cone).count, sides);
          EXPECT_EQ(found.Get(Form::Plane).count, sides + 2);
        }
}

// Likewise of a cylinder that was cut with a bar.
TEST(RefinedForms, GiveTheCornersOfTurnedBarsTheirCylinder) {
  for (const int sides : {4, 6})
    for (const int around : {24, 36, 48}) {
      SCOPED_TRACE(testing::Message() << sides << ' ' << around);
      support::Shape bar = support::CappedTube(10, 15, around, 1);
      for (int i = 0; i < sides; ++i) {
        // The offset of 0.3 keeps the middle of each cut away from the corners of the facets: with
        // 24 facets and six sides the first cut is at 18 degrees, between the corners at 15 and
        // 30.
        const double angle = support::kFullTurn * (i + 0.3) / sides;
        const VRKMathVector out(std::cos(angle), std::sin(angle), 0);
        // A plane at 9.2 takes about 23 degrees of the round on either side of its middle. With
        // six sides about 14 degrees remain between two cuts, hardly one facet when there are 24
        // of them, and this has to be enough to find the radius of 10.
        bar = support::CutOff(bar, VRKMathPoint() + 9.2 * out, out);
      }
      const Segmented found(support::Turned(bar, {1, 2, 3}, 0.7));
      const Faces cylinders = found.Get(Form::Cylinder);
      EXPECT_EQ(cylinders.count, sides);
      for (const double radius : cylinders.radii) EXPECT_NEAR(radius, 10, 1e-6);
      EXPECT_EQ(found.Get(Form::Plane).count, sides + 2);
    }
}

// Its few rows come as one cone each.
TEST(RefinedForms, FindTheBallOfACoarseLens) {
  const auto getHeight = [](double x) { return std::sqrt(203 * 203 - x * x) - 197.3; };
  std::vector<VRKMathPoint2D> profile{{0, 0}, {24.25, 0}};
  // Three rows of a ball of radius 203, which rise from about 4.25 at the rim to 5.7 in the
  // middle. With so slight a bend each row fits a cone well, so the absence of cones is checked
  // too.
  for (const double x : {24.25, 16.188, 8.101, 0.0}) profile.push_back({x, getHeight(x)});
  const Segmented found(support::Turned(support::Revolved(profile, false, 42), {1, 2, 3}, 0.7));
  EXPECT_EQ(found.Get(Form::Sphere).count, 1);
  EXPECT_EQ(found.Get(Form::Cone).count, 0);
}

// Three strips whose corners lie far apart along the bend, and hardly off one plane.
TEST(RefinedForms, FindTheSlightBendOfALargeSheetInSinglePrecision) {
  constexpr double kRadius = 10, kBend = 5;  // degrees
  support::Shape sheet = support::Patch(5, 100, 5, 1);
  for (VRKMathPoint& p : sheet.points) {
    // The patch has six rows of vertices at x = 0 to 5, so strip goes from -1 to 4. From 0 to 3
    // the angle grows in steps of 5 / 3 degrees and makes the bend. The clamp holds the outer rows
    // at 0 and 5 degrees, where the next lines push them 200 outwards to make two plates that run
    // on straight from it.
    const double strip = p.x - 1, angle = kBend * std::clamp(strip / 3, 0.0, 1.0) / VRKRadianToDegree;
    const double straight = strip < 0 ? -200 : strip > 3 ? 200 : 0;
    p.x = kRadius * std::sin(angle) + straight * std::cos(angle);
    p.z = kRadius * (1 - std::cos(angle)) + straight * std::sin(angle);
  }
  for (const double turn : {0.0, 0.3, 0.7, 1.1}) {
    SCOPED_TRACE(turn);
    const support::Shape turned = support::Moved(support::Turned(sheet, {1, 2, 3}, turn), {237, -12, 5});
    // Near 237 single precision moves in steps of about 1.5e-5, while the whole bend stands less
    // than 0.01 off its chord. The radius must come out within one percent all the same.
    const Segmented found(support::InSinglePrecision(turned));
    EXPECT_EQ(found.Get(Form::Plane).count, 2);
    ASSERT_EQ(found.Get(Form::Cylinder).count, 1);
    EXPECT_NEAR(found.Get(Form::Cylinder).radii[0], kRadius, 0.01 * kRadius);
  }
}

TEST(RefinedForms, LeaveAClosedFormInOnePiece) {
  const Segmented ball(support::Moved(support::Icosphere(10, 3), {100, 200, 300}));
  EXPECT_EQ(ball.Get(Form::Sphere).count, 1);
  // A full sphere has 4 * pi * 100 = 1256.6. The facets lie inside it and measure a little less,
  // which the limit of 15 allows for.
  EXPECT_NEAR(ball.Get(Form::Sphere).area, 1256.6, 15);
  const Segmented ring(support::Turned(support::Torus(30, 8, 48, 24), {1, 2, 3}, 0.7));
  EXPECT_EQ(ring.Get(Form::Torus).count, 1);
}

// Vertices exactly on the form but at random places, so that some triangles are needles that point anywhere.
TEST(RefinedForms, JoinWhatLiesOnOneForm) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> shift(-0.35, 0.35);
  for (const int cells : {12, 16}) {
    support::Shape ball = support::LatitudeSphere(30, 2 * cells, cells),
                   ring = support::Torus(60, 15, 3 * cells, cells);
    for (VRKMathPoint& p : ball.points) {
      const VRKMathVector moved{shift(random), shift(random), shift(random)};
      // Neighbours on the equator are about 94 / cells apart, so a vertex moves by up to about a
      // third of that in each direction. Taking the unit vector times 30 then puts it back on the
      // sphere, and just its place along the surface has changed.
      p = VRKMathPoint{} + 30 * (p - VRKMathPoint{} + 90.0 / cells * moved).Normalized();
    }
    for (VRKMathPoint& p : ring.points) {
      // Both angles are read from the old position before p is overwritten. They shift by up to
      // 0.35 of a step, and the point is built anew from them, so it stays on the torus.
      const double turn = std::atan2(p.y, p.x) + shift(random) * support::kFullTurn / (3 * cells),
                   tube = std::atan2(p.z, std::hypot(p.x, p.y) - 60) +
                          shift(random) * support::kFullTurn / cells;
      const double r = 60 + 15 * std::cos(tube);
      p = {r * std::cos(turn), r * std::sin(turn), 15 * std::sin(tube)};
    }
    EXPECT_EQ(Segmented(ball).Get(Form::Sphere).count, 1) << cells;
    EXPECT_EQ(Segmented(ring).Get(Form::Torus).count, 1) << cells;
  }
}

// Four triangles share each side where they touch.
TEST(RefinedForms, EndWhereAnotherBodyTouchesTheirs) {
  const support::Shape cube = support::Box(20, 20, 20, 6), plate = support::Box(40, 40, 10, 12);
  // The cells match wherever the bodies touch, 20 / 6 on the cube and 40 / 12 on the plate, so
  // welding makes their vertices common. Each body keeps its six faces, those inside the contact
  // included, which makes twelve. The faces of the two cubes that lie in one plane must not run on
  // from one cube to the other.
  const support::Shape row = support::Welded(support::Joined(cube, support::Moved(cube, {20, 0, 0}))),
                       column = support::Welded(support::Joined(plate, support::Moved(cube, {10, 10, 10})));
  for (const support::Shape& shape : GetPlacements(row))
    EXPECT_EQ(Segmented(shape).Get(Form::Plane).count, 12);
  for (const support::Shape& shape : GetPlacements(column)) {
    const Faces planes = Segmented(shape).Get(Form::Plane);
    EXPECT_EQ(planes.count, 12);
    // The top of the plate counts in full, also under the cube.
    EXPECT_NEAR(planes.area, 2 * 1600 + 4 * 400 + 6 * 400, 1e-3);
  }
}

// Inside the bore each triangle of the ring lies on one of the pin.
TEST(RefinedForms, KeepAPinInItsBoreWhole) {
  constexpr int kAround = 24;
  // The bore has rows at heights 10, 20 and 30, as the pin has with four rows over 40, so their
  // vertices coincide and are welded. Expected are the outer wall, the bore and the pin as three
  // cylinders, the last two with the same radius and axis, and two planes for each body.
  const std::vector<VRKMathPoint2D> profile{{30, 10}, {30, 30}, {10, 30}, {10, 20}, {10, 10}};
  const support::Shape ring = support::Revolved(profile, true, kAround),
                       pin = support::CappedTube(10, 40, kAround, 4),
                       both = support::Welded(support::Joined(ring, pin));
  std::vector<support::Shape> shapes = GetPlacements(both);
  shapes.push_back(support::Scaled(both, 0.04));
  shapes.push_back(support::WithNoise(both, 0.01, 1));
  for (const support::Shape& shape : shapes) {
    const Segmented found(shape);
    EXPECT_EQ(found.Get(Form::Plane).count, 4);
    EXPECT_EQ(found.Get(Form::Cylinder).count, 3);
  }
}

// A coarse strip beside one with twice as many triangles; triangles without area close the joint. The strips
// meet at an angle of that slope.
support::Shape StripsWithJoint(int cells, double slope) {
  support::Shape coarse = support::Patch(10.0 * cells, 10, cells, 1),
                 fine = support::Patch(10.0 * cells, 10, 2 * cells, 1);
  // The fine strip moves up to y = 10 and rises from there. The right side still reads the old y,
  // so the height is 0 along the joint.
  for (VRKMathPoint& p : fine.points) p = {p.x, p.y + 10, p.y * slope};
  support::Shape strips = support::Welded(support::Joined(coarse, fine));
  const auto find = [&](double x) {
    // Gives the vertex at x on the joint by exact comparison. It works because the vertices there
    // are whole multiples of 5. The 1 added turns the position into a vertex number.
    return static_cast<int>(std::find(strips.points.begin(), strips.points.end(), VRKMathPoint{x, 10, 0}) -
                            strips.points.begin()) +
           1;
  };
  for (int i = 0; i < cells; ++i)
    strips.triangles.push_back({find(10 * i), find(10 * i + 10), find(10 * i + 5)});
  return strips;
}

TEST(RefinedForms, LookThroughTrianglesWithoutArea) {
  for (const support::Shape& shape : GetPlacements(StripsWithJoint(20, 0)))
    EXPECT_EQ(Segmented(shape).Get(Form::Plane).count, 1);
  for (const support::Shape& shape : GetPlacements(StripsWithJoint(20, 1)))
    EXPECT_EQ(Segmented(shape).Get(Form::Plane).count, 2);
}

TEST(RefinedForms, RefuseTrianglesOfAnotherMesh) {
  const auto mesh = support::MakeMesh(support::Box(10, 10, 10, 2)),
             other = support::MakeMesh(support::Box(10, 10, 10, 3));
  VRKPolyIntegerSetPartition patches;
  VRKPolyCanonicDetectOper segmentation;
  // The other box has 12 * 3 * 3 = 108 triangles and this one 48, so the later numbers do not
  // exist here. The curve below has one vertex and is asked for nine.
  EXPECT_EQ(segmentation.Run(*mesh, other->GetTriangleIterator(), patches, nullptr, true), E_FAIL);
  VRKIPolyCurve curve, longer;
  for (int i = 0; i < 9; ++i) longer.AppendVertex({1.0 * i, 1.0 * i * i, 0});
  curve.AppendVertex({0, 0, 0});
  EXPECT_EQ(segmentation.Run(curve, longer.GetVertexIterator(), patches, nullptr), E_FAIL);
}

// Every triangle still ends in one patch.
TEST(RefinedForms, SurviveOddMeshes) {
  support::Shape flattened = support::Icosphere(10, 2), line = support::Patch(10, 10, 4, 4),
                 point = support::Patch(10, 10, 2, 2), pinched = support::Box(10, 10, 10, 4);
  for (VRKMathPoint& p : flattened.points) p.z = 0;  // folded over itself
  for (VRKMathPoint& p : line.points) p.y = 0;
  for (VRKMathPoint& p : point.points) p = {1, 2, 3};
  // Every third vertex falls onto the first one, which leaves triangles without area and others
  // drawn across the box.
  for (std::size_t i = 0; i < pinched.points.size(); i += 3) pinched.points[i] = pinched.points[0];
  support::Shape single;
  single.points = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
  single.triangles = {{1, 2, 3}};
  // The copy is taken once the single triangle is in place. The two triangles added to it have the
  // same three corners in opposite order, and all three share the edge from 1 to 2.
  support::Shape thrice = single;  // one edge with three triangles, one of them twice
  thrice.points.push_back({0, 0, 1});
  thrice.triangles.push_back({1, 2, 4});
  thrice.triangles.push_back({2, 1, 4});
  for (const support::Shape& shape :
       {flattened, line, point, pinched, single, thrice, support::WithNoise(support::Box(1, 1, 1, 6), 5, 1),
        support::Scaled(support::CappedTube(10, 20, 24, 3), 1e-7),
        support::Scaled(support::CappedTube(10, 20, 24, 3), 1e7)}) {
    const Segmented segmented(shape);
    // What forms are found is left open for these meshes, since flattened or crumpled shapes have
    // no right answer. The count shows that a run gets to its end and accounts for each triangle,
    // with radii from 1e-6 to 1e8.
    EXPECT_EQ(segmented.GetNbTriangles(), static_cast<int>(shape.triangles.size()));
  }
}

}  // namespace
