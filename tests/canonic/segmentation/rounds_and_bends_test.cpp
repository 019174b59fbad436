#include <gtest/gtest.h>

#include <random>

#include "canonic/segmentation/segmented_shape.h"
#include "support/measures.h"

// Whole runs with merge stages on solids whose rounds, chamfers and bends are known.

namespace {

using Form = VRKPolyGeometricForm;

// Every edge and corner of a box rounded: the points of a larger box, brought to the radius from the core.
support::Shape RoundedBox(const VRKMathVector& core, double radius, int flatCells, int roundCells) {
  const int cells = flatCells + 2 * roundCells;
  support::Shape box = support::Box(cells, cells, cells, cells);
  const auto place = [&](double index, double size) {  // 0 and `size` bound the core
    const auto bulge = [&](double steps) {
      return radius * std::tan(support::kFullTurn / 8 * steps / roundCells);
    };
    const double fromStart = index - roundCells, fromEnd = fromStart - flatCells;
    if (fromStart < 0) return -bulge(-fromStart);
    return fromEnd > 0 ? size + bulge(fromEnd) : size * fromStart / flatCells;
  };
  VRKMathPoint low = box.points[0];
  for (const VRKMathPoint& p : box.points)
    low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
  for (VRKMathPoint& p : box.points) {
    const VRKMathVector index = p - low;
    const VRKMathPoint outer{place(index.x, core.x), place(index.y, core.y), place(index.z, core.z)};
    const VRKMathPoint inner{std::clamp(outer.x, 0.0, core.x), std::clamp(outer.y, 0.0, core.y),
                             std::clamp(outer.z, 0.0, core.z)};
    p = inner + radius * (outer - inner).Normalized();
  }
  return box;
}

TEST(RefinedForms, FindTheRoundsOfABox) {
  const support::Shape box = RoundedBox({30, 20, 10}, 3, 6, 4);
  for (const support::Shape& shape :
       {box, support::Moved(support::Turned(box, {1, 2, 3}, 0.7), {50, 60, 70})}) {
    const Segmented rounded(shape);
    const Faces planes = rounded.Get(Form::Plane), cylinders = rounded.Get(Form::Cylinder),
                spheres = rounded.Get(Form::Sphere);
    EXPECT_EQ(planes.count, 6);
    EXPECT_NEAR(planes.area, 2200, 1);
    EXPECT_EQ(cylinders.count, 12);
    EXPECT_NEAR(cylinders.area, 1130.97, 12);
    EXPECT_EQ(spheres.count, 8);
    EXPECT_NEAR(spheres.area, 113.1, 3);
    for (const double radius : cylinders.radii) EXPECT_NEAR(radius, 3, 0.03);
    for (const double radius : spheres.radii) EXPECT_NEAR(radius, 3, 0.03);
  }
}

// Their triangles lie so far off the rounds that it looks like noise.
TEST(RefinedForms, FindTheRoundsOfCoarseBoxes) {
  for (const auto& [core, radius] :
       {std::pair(VRKMathVector{44, 24, 14}, 8.0), {VRKMathVector{172, 22, 22}, 14.0}}) {
    const Segmented rounded(RoundedBox(core, radius, 1, 2));
    EXPECT_EQ(rounded.Get(Form::Plane).count, 6) << radius;
    EXPECT_EQ(rounded.Get(Form::Cylinder).count, 12) << radius;
    EXPECT_EQ(rounded.Get(Form::Sphere).count, 8) << radius;
  }
}

// A corner of a block whose edges are rounded by three strips, with these edges and the sides of the block.
support::Shape RoundedCorner() {
  constexpr double kLength = 20, kDegree = support::kFullTurn / 360;
  std::vector<VRKMathPoint> ball;
  for (const auto& [polar, azimuth] : {std::pair{0.0, 0.0},
                                       {30, 0},
                                       {60, 0},
                                       {90, 0},
                                       {90, 30},
                                       {90, 60},
                                       {90, 90},
                                       {60, 90},
                                       {30, 90},
                                       {45, 22.5},
                                       {45, 67.5}})
    ball.push_back({std::sin(polar * kDegree) * std::cos(azimuth * kDegree),
                    std::sin(polar * kDegree) * std::sin(azimuth * kDegree), std::cos(polar * kDegree)});
  support::Shape corner;
  const auto add = [&](const VRKMathPoint& a, VRKMathPoint b, VRKMathPoint c) {
    if (Dot(Cross(b - a, c - a), a + (b - a) / 3 + (c - a) / 3 - VRKMathPoint()) < 0) std::swap(b, c);
    const int first = static_cast<int>(corner.points.size()) + 1;
    corner.points.insert(corner.points.end(), {a, b, c});
    corner.triangles.push_back({first, first + 1, first + 2});
  };
  const auto addStrip = [&](const VRKMathPoint& a, const VRKMathPoint& b, const VRKMathVector& along) {
    add(a, b, b + along);
    add(a, b + along, a + along);
  };
  for (const auto& [a, b, c] : std::vector<std::array<int, 3>>{{8, 1, 0},
                                                               {4, 3, 2},
                                                               {6, 5, 7},
                                                               {9, 2, 1},
                                                               {9, 4, 2},
                                                               {10, 8, 7},
                                                               {10, 5, 4},
                                                               {10, 1, 8},
                                                               {10, 9, 1},
                                                               {10, 4, 9},
                                                               {10, 7, 5}})
    add(ball[a], ball[b], ball[c]);
  const std::array<VRKMathVector, 3> edges{{{0, -kLength, 0}, {0, 0, -kLength}, {-kLength, 0, 0}}};
  for (std::size_t edge = 0; edge < 3; ++edge) {
    for (std::size_t i = 3 * edge; i < 3 * edge + 3; ++i) addStrip(ball[i], ball[(i + 1) % 9], edges[edge]);
    addStrip(ball[3 * edge], ball[3 * edge] + edges[edge], edges[(edge + 2) % 3]);
  }
  return support::Welded(corner);
}

// Its rows of triangles lie on cones, and each triangle is large beside the ball.
TEST(RefinedForms, FindTheBallInACoarselyRoundedCorner) {
  const support::Shape corner = RoundedCorner();
  for (const double size : {1.0, 30.0})
    for (const support::Shape& shape : GetPlacements(support::Scaled(corner, size))) {
      const Segmented found(support::Rounded(shape, 7));
      EXPECT_EQ(found.Get(Form::Sphere).count, 1) << size;
      EXPECT_EQ(found.Get(Form::Cylinder).count, 3) << size;
      EXPECT_EQ(found.Get(Form::Plane).count, 3) << size;
    }
}

// A box whose sides lean inwards, with corners of three strips: the rows between its ends cut only the middle
// one, and both ends are cut twice as finely.
support::Shape DraftedBox(double radius, double height, double slope, int rows) {
  constexpr int kHalfStrips = 6;
  std::vector<VRKMathPoint> points;
  for (int row = 0; row <= rows; ++row)
    for (int corner = 0; corner < 4; ++corner)
      for (int half = 0; half <= kHalfStrips; ++half) {
        const double share = static_cast<double>(row) / rows;
        // What a row does not cut goes to the next vertex that is there, and is cleaned away.
        const double z = height * (half % kHalfStrips == 0 ? std::round(share) : share);
        const int place = row % rows == 0 || half % 2 == 0 ? half : half == 1 ? 2 : half - 1;
        const double turn = support::kFullTurn / 4 * (corner + static_cast<double>(place) / kHalfStrips);
        const double r = radius - slope * z;
        points.push_back({(corner % 3 == 0 ? 35 : -35) + r * std::cos(turn),
                          (corner < 2 ? 20 : -20) + r * std::sin(turn), z});
      }
  return support::Cleaned(support::CappedLoft(points, 4 * (kHalfStrips + 1)));
}

TEST(RefinedForms, FindTheRoundedCornersOfBoxesWithDraft) {
  for (const double height : {20, 40})
    for (const double slope : {0.01, 0.03})
      for (const int rows : {5, 9}) {
        SCOPED_TRACE(testing::Message() << height << " " << slope << " " << rows);
        const Segmented box(support::Turned(DraftedBox(5, height, slope, rows), {1, 2, 3}, 0.7));
        const Faces cones = box.Get(Form::Cone);
        EXPECT_EQ(box.Get(Form::Plane).count, 6);
        EXPECT_EQ(cones.count, 4);
        const double whole = support::kFullTurn * (5 - slope * height / 2) * height;
        EXPECT_NEAR(cones.area, whole, 0.02 * whole);
      }
}

// However high and however turned: so coarse sides lie about as deep as the estimated Sag allows.
TEST(RefinedForms, TakeTwelveSidesForACylinderAndNineForAPrism) {
  for (const double height : {2.0, 5.0, 10.0})
    for (const int sides : {9, 12})
      for (const support::Shape& shape : GetPlacements(support::CappedTube(10, height, sides, 1))) {
        const Segmented found(shape);
        EXPECT_EQ(found.Get(Form::Cylinder).count, sides == 12) << height;
        EXPECT_EQ(found.Get(Form::Plane).count, sides == 12 ? 2 : sides + 2) << height;
      }
}

// Both edges of equal chamfers lie on one torus with those of the sides between.
TEST(RefinedForms, TakeNoPrismWithChamfersForATorus) {
  struct Case {
    int sides;
    double height, width, depth;  // of the chamfers the last two
  };
  for (const auto& [sides, height, width, depth] : {Case{6, 24, 3.3, 5.5},
                                                    {6, 9.8, 2.2, 3.3},
                                                    {7, 17.6, 4.2, 7.6},
                                                    {8, 24, 1.2, 2.1},
                                                    {9, 12.3, 2, 2.8}}) {
    const std::vector<VRKMathPoint2D> profile{
        {0, 0}, {10 - width, 0}, {10, depth}, {10, height - depth}, {10 - width, height}, {0, height}};
    for (const support::Shape& shape : GetPlacements(support::Revolved(profile, false, sides)))
      EXPECT_EQ(Segmented(shape).Get(Form::Plane).count, 3 * sides + 2) << height;
  }
}

// Where its tip is as far above the ring below it as that is above the base, all corners lie on one torus.
TEST(RefinedForms, TakeNoPostWithAPointedTopForATorus) {
  const std::vector<VRKMathPoint2D> profile{{0, 0}, {5, 0}, {5, 10}, {0, 15}};
  for (const int sides : {5, 8})
    for (const support::Shape& shape : GetPlacements(support::Revolved(profile, false, sides)))
      EXPECT_EQ(Segmented(shape).Get(Form::Plane).count, 2 * sides + 1) << sides;
}

// The row that was cut is wider than all whole ones: by itself it is a cone.
TEST(RefinedForms, KeepTheCutRowOfABall) {
  for (const int around : {12, 20, 32}) {
    const support::Shape ball = support::LatitudeSphere(10, around, around / 2);
    for (const support::Shape& shape : GetPlacements(support::CutOff(ball, {0, 0, 0.8}, {0, 0, -1}))) {
      const Segmented found(support::Rounded(shape, 7));
      EXPECT_EQ(found.Get(Form::Sphere).count, 1) << around;
      EXPECT_EQ(found.Get(Form::Plane).count, 1) << around;
      EXPECT_EQ(found.Get(Form::Cone).count, 0) << around;
    }
  }
}

// The axis of few strips leans by what the digits leave.
TEST(RefinedForms, KeepLongRoundsOfFewStripsWholeInThreeDecimals) {
  for (const int strips : {2, 3, 5})
    for (const double angle : {1, 2, 3, 4, 5})
      EXPECT_EQ(
          Segmented(support::WithDecimals(
                        support::Turned(support::RoundedLBlock(1, strips, 300, 1), {1, 2, 3}, angle), 3))
              .Get(Form::Cylinder)
              .count,
          1)
          << strips << " " << angle;
}

// A thousandth of a millimetre is much beside a part of one or two, however finely that is cut.
TEST(RefinedForms, FindTheFacesOfSmallPartsInThreeDecimals) {
  const std::vector<VRKMathPoint2D> profile{{0, 0}, {0.45, 0}, {0.45, 0.6}, {0.2, 0.6}, {0.2, 1.3}, {0, 1.3}};
  for (const int around : {20, 32, 52}) {
    const support::Shape pin = support::Revolved(profile, false, around);
    for (const support::Shape& shape :
         {pin, support::Refined(pin), support::Turned(pin, {1, 2, 3}, 0.7),
          support::Joined(pin, support::Moved(support::Turned(pin, {1, 2, 3}, 0.7), {3, 0, 0}))}) {
      const Segmented found(support::WithDecimals(shape, 3));
      const int bodies = shape.points.size() == 2 * pin.points.size() ? 2 : 1;
      EXPECT_EQ(found.Get(Form::Cylinder).count, 2 * bodies) << around;
      EXPECT_EQ(found.Get(Form::Plane).count, 3 * bodies) << around;
    }
  }
}

// Millimetres, inches and metres.
TEST(RefinedForms, AreTheSameInEveryUnit) {
  for (const support::Shape& shape : {RoundedBox({30, 20, 10}, 3, 6, 4), support::TurnedPart(),
                                      support::WithNoise(support::Box(30, 20, 10, 12), 0.02, 1)}) {
    const support::Shape part = support::Turned(shape, {1, 2, 3}, 0.7);
    const auto patches = Segmented(part).GetPatches();
    for (const double scale : {1 / 25.4, 0.001})
      EXPECT_EQ(Segmented(support::Scaled(part, scale)).GetPatches(), patches) << scale;
  }
}

// Micrometres in six digits.
TEST(RefinedForms, AreTheSameInSmallUnitsWithFewDigits) {
  const support::Shape part = support::Turned(support::TurnedPart(), {1, 2, 3}, 0.7);
  EXPECT_EQ(Segmented(support::Rounded(support::Scaled(part, 1000), 6)).GetPatches(),
            Segmented(part).GetPatches());
}

TEST(RefinedForms, DoNotDependOnOtherBodies) {
  const support::Shape box = RoundedBox({30, 20, 10}, 3, 6, 4);
  support::Shape row = box;
  for (int i = 1; i < 20; ++i) row = support::Joined(row, support::Moved(box, {64.0 * i, 0, 0}));
  const auto alone = Segmented(box).GetPatches(), inRow = Segmented(row).GetPatches();
  EXPECT_TRUE(std::equal(alone.begin(), alone.end(), inRow.begin()));
}

// A piece of pipe in so many rows: straight and so long, or an arc of a turn round an axis so far away.
struct PipePiece {
  double length, turn;  // or radius
  int rows;
};

// Pieces that go on smoothly, with the turns in one plane. The first of the lines along it starts so many
// strips from there.
support::Shape Pipe(double radius, int around, const std::vector<PipePiece>& pieces, double start = 0) {
  support::Shape pipe;
  VRKMathPoint middle;
  double direction = 0;
  const auto addRing = [&] {
    const VRKMathVector across{-std::sin(direction), std::cos(direction), 0}, up{0, 0, 1};
    for (int i = 0; i < around; ++i) {
      const double angle = support::kFullTurn * (i + start) / around;
      pipe.points.push_back(middle + radius * std::cos(angle) * across + radius * std::sin(angle) * up);
    }
  };
  addRing();
  for (const PipePiece& piece : pieces)
    for (int row = 0; row < piece.rows; ++row) {
      const double half = piece.turn / piece.rows / 2;
      const double step = half > 0 ? 2 * piece.length * std::sin(half) : piece.length / piece.rows;
      direction += half;
      middle += step * VRKMathVector{std::cos(direction), std::sin(direction), 0};
      direction += half;
      addRing();
    }
  const int count = static_cast<int>(pipe.points.size());
  for (int ring = 0; ring + around < count; ring += around)
    for (int i = 0; i < around; ++i) {
      const int a = ring + i + 1, b = ring + (i + 1) % around + 1;
      pipe.triangles.push_back({a, b, a + around});
      pipe.triangles.push_back({b, b + around, a + around});
    }
  return pipe;
}

TEST(RefinedForms, FindABendBetweenTwoPipes) {
  const support::Shape bend = Pipe(10, 32, {{50, 0, 12}, {40, support::kFullTurn / 4, 12}, {50, 0, 12}});
  for (const double noise : {0.0, 0.01}) {
    const Segmented pipe(support::WithNoise(support::Turned(bend, {1, 2, 3}, 0.7), noise, 1));
    const Faces cylinders = pipe.Get(Form::Cylinder), tori = pipe.Get(Form::Torus);
    EXPECT_GE(cylinders.count, 2);
    EXPECT_LE(cylinders.count, noise > 0 ? 3 : 2);  // a part of the first row may stand alone
    EXPECT_NEAR(cylinders.area, 2 * 3141.6, 120);
    ASSERT_EQ(tori.count, 1) << noise;
    EXPECT_NEAR(tori.area, 3947.8, 120);
    EXPECT_NEAR(tori.radii[0], 10, 0.1);
    EXPECT_NEAR(tori.radii[1], 40, 0.4);
  }
}

// Any two rings of a pipe lie on a ball as well, and a straight end nearly on the torus that follows it.
TEST(RefinedForms, TellABendFromBallsAndFromItsStraightEnds) {
  const double eighth = support::kFullTurn / 8;
  const std::vector<std::vector<PipePiece>> pipes{{{20, eighth, 16}},
                                                  {{13, eighth, 3}},
                                                  {{10, 0, 1}, {50, eighth, 3}, {5, 0, 1}},
                                                  {{10, 0, 1}, {30, eighth, 4}, {5, 0, 1}},
                                                  {{10, 0, 1}, {50, 2 * eighth, 6}, {5, 0, 1}}};
  for (const std::vector<PipePiece>& pieces : pipes) {
    SCOPED_TRACE(testing::Message() << pieces[pieces.size() / 2].length);
    const Segmented pipe(support::Turned(Pipe(10, 48, pieces), {1, 2, 3}, 0.7));
    const Faces tori = pipe.Get(Form::Torus);
    EXPECT_EQ(pipe.Get(Form::Cylinder).count, static_cast<int>(pieces.size()) - 1);
    ASSERT_EQ(tori.count, 1);
    EXPECT_NEAR(tori.radii[0], 10, 1e-3);
    EXPECT_NEAR(tori.radii[1], pieces[pieces.size() / 2].length, 1e-2);
  }
}

// The rows of the round between a cylinder and a cone are so low that the faces beside it nearly continue
// them.
TEST(RefinedForms, LeaveTheFacesBesideAFineRoundWhole) {
  for (const double round : {0.5, 1.0})
    for (const int rows : {4, 8})
      for (const double length : {3, 10}) {
        SCOPED_TRACE(testing::Message() << round << " " << rows << " " << length);
        constexpr double kLean = 0.3;
        std::vector<VRKMathPoint2D> profile{{0, 0}, {10, 0}};
        for (int i = 0; i <= rows; ++i)
          profile.push_back(
              {10 - round + round * std::cos(kLean * i / rows), 10 + round * std::sin(kLean * i / rows)});
        const auto [x, y] = profile.back();
        profile.push_back({x - length * std::sin(kLean), y + length * std::cos(kLean)});
        profile.push_back({0, profile.back().y});
        const Segmented pin(support::Turned(support::Revolved(profile, false, 32), {1, 2, 3}, 0.7));
        EXPECT_EQ(pin.Get(Form::Plane).count, 2);
        EXPECT_EQ(pin.Get(Form::Cone).count, 1);
        EXPECT_NEAR(pin.Get(Form::Cylinder).area, 628, 2);
        ASSERT_EQ(pin.Get(Form::Torus).count, 1);
        EXPECT_NEAR(pin.Get(Form::Torus).radii[0], round, 1e-3);
      }
}

// Its upright edges are rounds of radius 1, of so many strips each.
support::Shape RoundedBlock(double width, double depth, double height, int strips) {
  const int corners = 4 * (strips + 1);
  std::vector<VRKMathPoint> points;
  for (const double z : {0.0, height})
    for (int i = 0; i < corners; ++i) {
      const int corner = i / (strips + 1);
      const double angle = support::kFullTurn / 4 * (corner + i % (strips + 1) / double(strips));
      points.push_back({(corner % 3 == 0 ? width - 1 : 1) + std::cos(angle),
                        (corner < 2 ? depth - 1 : 1) + std::sin(angle), z});
    }
  return support::CappedLoft(points, corners);
}

// The corners of a square one lie on a torus, and its flat sides on circles with the strips beside them: with
// two on each side, when these are narrow.
TEST(RefinedForms, FindTheSidesOfBlocksWithRoundedEdges) {
  struct Block {
    double width, depth, height;
    int strips;
  };
  for (const auto& [width, depth, height, strips] : {Block{10, 10, 2, 3},
                                                     {10, 10, 10, 3},
                                                     {40, 30, 2, 3},
                                                     {20, 5, 100, 3},
                                                     {40, 6, 50, 32},
                                                     {10, 30, 50, 48},
                                                     {40, 30, 10, 64}}) {
    SCOPED_TRACE(testing::Message() << width << " " << depth << " " << height << " " << strips);
    const Segmented found(support::Turned(RoundedBlock(width, depth, height, strips), {1, 2, 3}, 0.7));
    EXPECT_EQ(found.Get(Form::Plane).count, 6);
    EXPECT_EQ(found.Get(Form::Cylinder).count, 4);
    const double strip = 2 * std::sin(support::kFullTurn / 8 / strips);
    EXPECT_NEAR(found.Get(Form::Cylinder).area, 4 * strips * strip * height, 1e-6);
  }
}

// About as wide as a strip of the rounds, a flat face between two of them lies near a wider one.
TEST(RefinedForms, TellTwoRoundsFromTheNarrowFlatBetweenThem) {
  for (const int strips : {4, 8, 16})
    for (const double flat : {0.5, 1.0, 2.5})  // strips wide
      for (const double height : {0.5, 5.0, 40.0})
        for (const double scale : {0.1, 1.0, 20.0}) {
          SCOPED_TRACE(testing::Message() << strips << " " << flat << " " << height << " " << scale);
          const double depth = 2 + flat * support::kFullTurn / 4 / strips;
          const support::Shape block = RoundedBlock(30, depth, height, strips);
          const Segmented found(support::Scaled(support::Turned(block, {1, 2, 3}, 0.7), scale));
          EXPECT_EQ(found.Get(Form::Plane).count, 6);
          const Faces rounds = found.Get(Form::Cylinder);
          EXPECT_EQ(rounds.count, 4);
          for (const double radius : rounds.radii) EXPECT_NEAR(radius, scale, 1e-4 * scale);
        }
}

// All corners of the flat face lie on the torus.
TEST(RefinedForms, KeepTheFlatFaceInWhichATorusEnds) {
  for (const double turn : {1.2, 2.2, 3.14}) {
    SCOPED_TRACE(turn);
    std::vector<VRKMathPoint2D> profile;
    for (int i = 0; i <= 8; ++i) {
      const double angle = turn * (i / 8.0 - 0.5);
      profile.push_back({20 - 5 * std::sin(angle), 5 * std::cos(angle)});
    }
    const Segmented ring(support::Turned(support::Revolved(profile, true, 32), {1, 2, 3}, 0.7));
    EXPECT_EQ(ring.Get(Form::Plane).count, 1);
    EXPECT_EQ(ring.Get(Form::Torus).count, 1);
  }
}

// A flat face of few triangles looks like a piece of the torus.
TEST(RefinedForms, KeepTheSmallFlatFaceInWhichACoarseTorusEnds) {
  constexpr int kSides = 8;
  constexpr double kRing = 4, kTube = 2, kTwist = 0.4;  // of a step, every other section
  std::vector<VRKMathPoint> points;
  const auto addSection = [&](double radius, double z, double twist) {
    for (int i = 0; i < kSides; ++i) {
      const double turn = support::kFullTurn * (i + twist) / kSides;
      points.push_back({radius * std::cos(turn), radius * std::sin(turn), z});
    }
  };
  addSection(kRing + kTube, -2 * kTube, 0);
  for (const auto& [degrees, twist] :
       {std::pair(0.0, 0.0), {30.0, 0.0}, {45.0, kTwist}, {75.0, 0.0}, {90.0, 0.0}}) {
    const double angle = degrees * support::kFullTurn / 360;
    addSection(kRing + kTube * std::cos(angle), kTube * std::sin(angle), twist);
  }
  const Segmented disc(support::Turned(support::CappedLoft(points, kSides), {1, 2, 3}, 0.7));
  EXPECT_EQ(disc.Get(Form::Plane).count, kSides + 2);  // the sides are flat as well
  EXPECT_EQ(disc.Get(Form::Torus).count, 1);
}

// A plate whose upright edges and upper rim are rounded, the rim by a tube of radius 2 that runs on round the
// edges. As modellers place them, the points between two borders of a face stand otherwise than those on
// them.
support::Shape PlateWithRoundRim(double ring, int stepsOfEdge) {
  constexpr double kTube = 2, kToEdge = 15, kHeight = 8, kDegree = support::kFullTurn / 360, kDrawnIn = 0.3;
  std::vector<VRKMathPoint> points;
  const auto addSection = [&](double radius, double z, double drawnIn) {
    for (int edge = 0; edge < 4; ++edge)
      for (int i = 0; i <= stepsOfEdge; ++i) {
        const double middle = (90 * edge + 45) * kDegree,
                     fromMiddle = (90.0 * i / stepsOfEdge - 45) * kDegree;
        const bool isOnBorder = i == 0 || i == stepsOfEdge;
        const double turn = middle + fromMiddle * (isOnBorder ? 1 : 1 - drawnIn);
        points.push_back({kToEdge * std::cos(middle) + radius * std::cos(turn),
                          kToEdge * std::sin(middle) + radius * std::sin(turn), z});
      }
  };
  addSection(ring + kTube, -kHeight, 0);
  for (const double angle : {0, 30, 45, 75, 90})
    addSection(ring + kTube * std::cos(angle * kDegree), kTube * std::sin(angle * kDegree),
               angle > 0 && angle < 90 ? kDrawnIn : 0);
  return support::CappedLoft(points, 4 * (stepsOfEdge + 1));
}

// Their strips differ in width: some make cones, the others run across these.
TEST(RefinedForms, FindTheSmallToriAtTheCornersOfAPlate) {
  for (const auto& [ring, stepsOfEdge] : {std::pair(0.6, 18), {1.0, 18}, {1.0, 3}, {8.0, 3}})
    for (const support::Shape& shape : GetPlacements(PlateWithRoundRim(ring, stepsOfEdge))) {
      SCOPED_TRACE(testing::Message() << ring << " " << stepsOfEdge);
      const Segmented plate(shape);
      EXPECT_EQ(plate.Get(Form::Plane).count, 6);
      EXPECT_EQ(plate.Get(Form::Cylinder).count, 8);
      const Faces tori = plate.Get(Form::Torus);
      ASSERT_EQ(tori.count, 4);
      for (std::size_t i = 0; i < tori.radii.size(); i += 2) {
        EXPECT_NEAR(tori.radii[i], 2, 1e-4);
        EXPECT_NEAR(tori.radii[i + 1], ring, 1e-4);
      }
    }
}

// Their triangles reach across them, from the rim to the rim.
TEST(RefinedForms, KeepTheFlatEndsOfWheelsWithARoundRim) {
  constexpr int kRows = 4;
  for (const auto& [height, bulge] : {std::pair(2.0, 0.6), {10.0, 4.0}, {5.0, -1.5}})
    for (const int around : {24, 32}) {
      SCOPED_TRACE(testing::Message() << height << " " << around);
      const double tube = (height * height / 4 + bulge * bulge) / (2 * std::abs(bulge));
      const double half = std::asin(height / 2 / tube);
      std::vector<VRKMathPoint> points;
      for (int row = 0; row <= kRows; ++row) {
        const double angle = half * (2.0 * row / kRows - 1);
        const double radius = 10 + std::copysign(tube * (std::cos(angle) - std::cos(half)), bulge);
        for (int i = 0; i < around; ++i) {
          const double turn = support::kFullTurn * (i + row / 2.0) / around;
          points.push_back({radius * std::cos(turn), radius * std::sin(turn), tube * std::sin(angle)});
        }
      }
      const Segmented wheel(support::Turned(support::CappedLoft(points, around), {1, 2, 3}, 0.7));
      EXPECT_EQ(wheel.Get(Form::Plane).count, 2);
      ASSERT_EQ(wheel.Get(Form::Torus).count, 1);
      EXPECT_NEAR(wheel.Get(Form::Torus).radii[0], tube, 1e-3);
    }
}

// There the triangles outside are several times as large as those inside.
TEST(RefinedForms, FindTightBendsOfFewRowsWhole) {
  struct Bend {
    int around, parts, rows;  // parts of a whole turn
    double radius, straight;
  };
  for (const auto& [around, parts, rows, radius, straight] :
       {Bend{32, 3, 3, 15, 20}, {32, 4, 3, 15, 200}, {16, 4, 4, 20, 200}, {32, 3, 3, 20, 200}}) {
    SCOPED_TRACE(testing::Message() << around << " " << parts << " " << rows << " " << radius);
    const Segmented pipe(support::Turned(
        Pipe(10, around,
             {{straight, 0, 1}, {radius, support::kFullTurn / parts, rows}, {0.7 * straight, 0, 1}}),
        {1, 2, 3}, 0.7));
    EXPECT_EQ(pipe.Get(Form::Cylinder).count, 2);
    EXPECT_EQ(pipe.Get(Form::Torus).count, 1);
    EXPECT_EQ(pipe.Get(Form::Fillet).count, 0);
  }
}

// The middles of sides lie off the torus by as much as the triangles do.
TEST(RefinedForms, FindTheSameFacesHoweverFinelyTheyAreCut) {
  const double quarter = support::kFullTurn / 4;
  for (const support::Shape& shape :
       {Pipe(10, 32, {{200, 0, 1}, {15, quarter, 3}, {140, 0, 1}}),
        Pipe(10, 16, {{200, 0, 1}, {20, quarter, 4}, {140, 0, 1}}),
        Pipe(10, 12, {{50, 0, 1}, {30, quarter, 6}, {35, 0, 1}}), support::TurnedPart()}) {
    support::Shape cut = support::Turned(shape, {1, 2, 3}, 0.7);
    auto patches = Segmented(cut).GetPatches();
    for (int round = 0; round < 2; ++round) {
      cut = support::Refined(cut);
      std::vector<std::array<int, 2>> ofPieces;  // four of each triangle
      for (const auto& [first, kind] : patches)
        ofPieces.insert(ofPieces.end(), 4, {first > 0 ? 4 * first - 3 : 0, kind});
      patches = std::move(ofPieces);
      EXPECT_EQ(Segmented(cut).GetPatches(), patches);
    }
  }
}

// Along the plane of the bend a row of facets runs flat over bend and straights, and is larger than what is
// left of the bend.
TEST(RefinedForms, FindNoHalvesOfABentRod) {
  for (const int around : {14, 18, 22})
    for (const support::Shape& shape :
         GetPlacements(Pipe(10, around, {{200, 0, 1}, {20, support::kFullTurn / 4, 6}, {150, 0, 1}}))) {
      const Segmented rod(shape);
      EXPECT_EQ(rod.Get(Form::Cylinder).count, 2) << around;
      EXPECT_EQ(rod.Get(Form::Torus).count, 1) << around;
      EXPECT_EQ(rod.Get(Form::Plane).count, 0) << around;
    }
}

// The corners of a square and of a hexagon stand on a circle, too.
TEST(RefinedForms, TakeNoBentBarForATorus) {
  for (const int sides : {4, 6})
    for (const double radius : {8, 15})
      for (const int rows : {4, 8})
        for (const support::Shape& shape : GetPlacements(
                 Pipe(5, sides, {{60, 0, 1}, {radius, support::kFullTurn / 4, rows}, {90, 0, 1}}, 0.5)))
          EXPECT_EQ(Segmented(shape).Get(Form::Torus).count, 0) << sides << " " << radius << " " << rows;
}

// A ring and a bent wire with five strips round their tube, and a disc whose rim is half a tube in three.
TEST(RefinedForms, FindTubesInFewStrips) {
  std::vector<VRKMathPoint2D> disc{{0, -1}};
  for (int i = 0; i <= 3; ++i) {
    const double angle = support::kFullTurn / 6 * i;
    disc.push_back({14 + std::sin(angle), -std::cos(angle)});
  }
  disc.push_back({0, 1});
  struct Case {
    support::Shape shape;
    double tube, ring;
  };
  for (const auto& [part, tube, ring] :
       {Case{support::Torus(12, 1, 30, 5), 1, 12},
        {Pipe(0.5, 5, {{10, 0, 1}, {8, support::kFullTurn / 4, 8}, {10, 0, 1}}), 0.5, 8},
        {support::Revolved(disc, false, 32), 1, 14}})
    for (const support::Shape& shape : GetPlacements(part)) {
      const Faces tori = Segmented(shape).Get(Form::Torus);
      ASSERT_EQ(tori.count, 1) << ring;
      EXPECT_NEAR(tori.radii[0], tube, 1e-3 * tube);
      EXPECT_NEAR(tori.radii[1], ring, 1e-3 * ring);
    }
}

TEST(RefinedForms, TellTwoBendsOfOnePipeApart) {
  const double quarter = support::kFullTurn / 4;
  for (const double second : {30, 60})
    for (const int around : {24, 48})
      for (const double noise : {0.0, 0.001}) {
        const support::Shape pipe = support::WithNoise(
            Pipe(5, around, {{30, 0, 1}, {20, quarter, 10}, {second, quarter / 2, 10}, {30, 0, 1}}), noise,
            1);
        for (const support::Shape& shape :
             {pipe, support::Moved(support::Turned(pipe, {1, 2, 3}, 0.7), {100, 200, 300})}) {
          Faces tori = Segmented(shape).Get(Form::Torus);
          ASSERT_EQ(tori.count, 2) << second << " " << around << " " << noise;
          std::sort(tori.radii.begin(), tori.radii.end());
          EXPECT_NEAR(tori.radii[2] / tori.radii[0], 4, 0.04);
          EXPECT_NEAR(tori.radii[3] / tori.radii[0], second / 5, second / 500);
        }
      }
}

// Noise of a thousandth of the pipe's radius, on triangles that are coarse enough to hide it.
TEST(RefinedForms, FindTheBendsOfNoisyPipesOfAnySize) {
  const double quarter = support::kFullTurn / 4;
  for (const double second : {40, 60})
    for (const int around : {24, 48}) {
      const support::Shape pipe = support::WithNoise(
          Pipe(5, around, {{30, 0, 1}, {20, quarter, 10}, {second, quarter / 2, 10}, {30, 0, 1}}), 0.005, 2);
      for (const double scale : {0.2, 1.0, 5.0, 25.0}) {
        SCOPED_TRACE(testing::Message() << second << " " << around << " " << scale);
        const Segmented found(support::Scaled(support::Turned(pipe, {1, 2, 3}, 0.7), scale));
        EXPECT_EQ(found.Get(Form::Cylinder).count, 2);
        Faces tori = found.Get(Form::Torus);
        ASSERT_EQ(tori.count, 2);
        std::sort(tori.radii.begin(), tori.radii.end());
        EXPECT_NEAR(tori.radii[2] / scale, 20, 0.2);
        EXPECT_NEAR(tori.radii[3] / scale, second, second / 100);
      }
    }
}

// The ends of a land between two equal chamfers, and theirs, stand on one circle in the profile, as the rows
// of a round do.
TEST(RefinedForms, TellChamfersFromARound) {
  const auto expect = [](const std::vector<VRKMathPoint2D>& profile, int cones, int tori, const char* name) {
    for (const int around : {32, 64})
      for (const double noise : {0.0, 0.001}) {
        const support::Shape ring = support::WithNoise(support::Revolved(profile, true, around), noise, 1);
        std::vector<support::Shape> shapes = GetPlacements(ring);
        shapes.push_back(support::Scaled(ring, 3));
        for (const support::Shape& shape : shapes) {
          const Segmented found(shape);
          EXPECT_EQ(found.Get(Form::Cone).count, cones) << name << " " << around << " " << noise;
          EXPECT_EQ(found.Get(Form::Torus).count, tori) << name << " " << around << " " << noise;
        }
      }
  };
  for (const double land : {4, 10}) {
    const double width = 2 * std::sin(VRKPI / 9), height = land / 2 + 2 * std::cos(VRKPI / 9);
    expect({{10, -height},
            {20 - width, -height},
            {20, -land / 2},
            {20, land / 2},
            {20 - width, height},
            {10, height}},
           2, 0, "chamfers");
  }
  std::vector<VRKMathPoint2D> round{{10, -5}};
  for (const double degrees :
       {-90, -72, -60, -40, -25, -5, 10, 28, 40, 60, 72, 90})  // rows of unequal heights
    round.push_back({20 + 5 * std::cos(degrees * VRKPI / 180), 5 * std::sin(degrees * VRKPI / 180)});
  round.push_back({10, 5});
  expect(round, 0, 1, "round");
}

// A block with four upright rounds of radius 2, so many strips each, whose upper and lower edges are
// chamfered.
support::Shape ChamferedBlock(int strips) {
  std::vector<VRKMathPoint2D> centres{{20, 3}, {-20, 3}, {-20, -3}, {20, -3}};
  std::vector<VRKMathPoint> points;
  for (const auto& [radius, z] : {std::pair{1.8, 0.0}, {2.0, 0.2}, {2.0, 3.8}, {1.8, 4.0}})
    for (int k = 0; k < 4; ++k)
      for (int i = 0; i <= strips; ++i) {
        const double angle = support::kFullTurn / 4 * (k + static_cast<double>(i) / strips);
        points.push_back(
            {centres[k].x + radius * std::cos(angle), centres[k].y + radius * std::sin(angle), z});
      }
  const int around = 4 * (strips + 1);
  return support::CappedLoft(points, around);
}

// The two edges of a chamfer lie on a ball as well, within the noise perhaps nearer.
TEST(RefinedForms, TakeNoChamferForABall) {
  for (const int strips : {3, 5})
    for (const std::uint32_t seed : {1, 2, 3}) {
      SCOPED_TRACE(testing::Message() << strips << " " << seed);
      const support::Shape block = support::Scaled(ChamferedBlock(strips), 6);
      EXPECT_EQ(Segmented(support::WithNoise(block, 0.003, seed)).Get(Form::Sphere).count, 0);
      EXPECT_EQ(Segmented(support::Rounded(block, 6)).Get(Form::Cone).count, 8);
    }
}

// The cylinder bulges farther over its triangles than the chamfers leave it.
TEST(RefinedForms, KeepChamfersBesideWideTriangles) {
  for (const double land : {4, 20}) {
    const std::vector<VRKMathPoint2D> profile{{25, -land / 2 - 1}, {49.8, -land / 2 - 1}, {50, -land / 2},
                                              {50, land / 2},      {49.8, land / 2 + 1},  {25, land / 2 + 1}};
    const support::Shape ring = support::Turned(support::Revolved(profile, true, 24), {1, 2, 3}, 0.7);
    for (const support::Shape& shape :
         {ring, support::Scaled(ring, 0.04), support::Scaled(ring, 25), support::WithNoise(ring, 0.002, 1)}) {
      const Segmented found(shape);
      EXPECT_EQ(found.Get(Form::Cone).count, 2);
      EXPECT_EQ(found.Get(Form::Cylinder).count, 2);
    }
  }
}

// A round with a row of triangles across it. Only corners between its two edges tell it from a chamfer.
TEST(RefinedForms, FindARoundOfOneIrregularRow) {
  constexpr int kCells = 12;
  constexpr double kSector = support::kFullTurn / 8 / kCells;
  for (const std::uint32_t seed : {1u, 7u, 8u}) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> any(0, 1);
    support::Shape round;
    const auto add = [&](double place, double turn) {
      const double r = 80 + 2 * std::cos(turn), angle = kSector * place;
      round.points.push_back({r * std::cos(angle), r * std::sin(angle), 2 * std::sin(turn)});
      return static_cast<int>(round.points.size());
    };
    std::vector<std::array<int, 2>> edges;  // below and above
    for (int i = 0; i <= kCells; ++i)
      edges.push_back({add(i + any(random) / 2, 0), add(i + any(random) / 2, VRKPI / 2)});
    for (int i = 0; i < kCells; ++i) {
      const auto [a, d] = edges[i];
      const auto [b, c] = edges[i + 1];
      if (i % 3 == 1) {
        const int middle = add(i + 0.6 + any(random) / 2, VRKPI / 4 * (0.8 + 0.4 * any(random)));
        for (const auto& [p, q] : {std::pair{a, b}, {b, c}, {c, d}, {d, a}})
          round.triangles.push_back({p, q, middle});
      } else {
        round.triangles.push_back({a, b, c});
        round.triangles.push_back({a, c, d});
      }
    }
    for (const double scale : {0.04, 1.0, 25.0}) {
      const Segmented found(support::Scaled(support::Turned(round, {1, 2, 3}, 0.7), scale));
      const Faces tori = found.Get(Form::Torus);
      ASSERT_EQ(tori.count, 1) << seed << " " << scale;
      EXPECT_NEAR(tori.radii[0], 2 * scale, 1e-3 * scale);
      EXPECT_NEAR(tori.radii[1], 80 * scale, 1e-3 * scale);
      EXPECT_EQ(found.Get(Form::Plane).count, 0);
    }
  }
}

// On few triangles of irregular shape the surface turns by more than 30 degrees from one to the next.
TEST(RefinedForms, KeepAnIrregularBendWhole) {
  for (const auto& [cells, seed] : {std::pair{6, 2u}, {6, 3u}, {10, 2u}, {12, 6u}}) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> shift(-0.35, 0.35);
    support::Shape bend =
        support::Torus(60, 15, 3 * cells, cells, support::kFullTurn / 4, 0, support::kFullTurn / 2);
    for (VRKMathPoint& p : bend.points) {
      const double turn = std::atan2(p.y, p.x) + shift(random) * support::kFullTurn / (12 * cells),
                   tube = std::atan2(p.z, std::hypot(p.x, p.y) - 60) +
                          shift(random) * support::kFullTurn / (2 * cells),
                   r = 60 + 15 * std::cos(tube);
      p = {r * std::cos(turn), r * std::sin(turn), 15 * std::sin(tube)};
    }
    const Segmented found(bend);
    EXPECT_EQ(found.Get(Form::Torus).count, 1) << cells;
    for (const int other : {Form::Plane, Form::Cylinder, Form::Cone, Form::FreeSurface})
      EXPECT_EQ(found.Get(other).count, 0) << cells << " " << other;
  }
}

// New vertices between the ends of a side, on the triangles of both of its sides.
void DivideSide(support::Shape& shape, int from, int to, int parts) {
  std::vector<int> along{from};
  for (int i = 1; i < parts; ++i) {
    shape.points.push_back(
        Lerp(shape.points[from - 1], shape.points[to - 1], static_cast<double>(i) / parts));
    along.push_back(static_cast<int>(shape.points.size()));
  }
  along.push_back(to);
  for (std::size_t t = 0, count = shape.triangles.size(); t < count; ++t)
    for (int k = 0; k < 3; ++k) {
      const std::array<int, 3> old = shape.triangles[t];
      const int a = old[k], b = old[(k + 1) % 3], tip = old[(k + 2) % 3];
      if (std::minmax(a, b) != std::minmax(from, to)) continue;
      if (a == to) std::ranges::reverse(along);
      shape.triangles[t] = {along[0], along[1], tip};
      for (std::size_t i = 1; i + 1 < along.size(); ++i)
        shape.triangles.push_back({along[i], along[i + 1], tip});
      if (a == to) std::ranges::reverse(along);
      break;
    }
}

// As where a constructive modeller has led the corners of a bore beside it to the end of a round: most of the
// round's corners stand in one line there, and any three rows lie on some cylinder.
TEST(RefinedForms, KeepRoundsThatEndInADividedSide) {
  constexpr double kRadius = 3, kHeight = 20;
  for (const int strips : {5, 8})
    for (const int parts : {15, 25})
      for (std::uint32_t draw = 1; draw <= 8; ++draw) {
        SCOPED_TRACE(testing::Message() << strips << ' ' << parts << ' ' << draw);
        support::Shape block = support::RoundedLBlock(kRadius, strips, kHeight, 1);
        DivideSide(block, 1, static_cast<int>(block.points.size()) / 2 + 1, parts);
        const Segmented found(support::WithNoise(support::Turned(block, {1, 2, 3}, 0.7), 2e-5, draw));
        EXPECT_EQ(found.Get(Form::Plane).count, 8);
        ASSERT_EQ(found.Get(Form::Cylinder).count, 1);
        EXPECT_NEAR(found.Get(Form::Cylinder).radii[0], kRadius, 0.01 * kRadius);
      }
}

// A simplifier leaves strips of any width. None of the wide ones is a flat.
TEST(RefinedForms, KeepShaftsAndTapersWithUnevenStripsWhole) {
  for (const int around : {24, 36, 72})
    for (const double top : {10, 7}) {
      SCOPED_TRACE(testing::Message() << around << ' ' << top);
      const std::vector<VRKMathPoint2D> profile{{0, 0}, {10, 0}, {top, 25}, {0, 25}};
      const support::Shape part =
          support::WithUnevenStrips(support::Revolved(profile, false, around), around);
      const Segmented found(support::Turned(part, {1, 2, 3}, 0.7));
      EXPECT_EQ(found.Get(top == 10 ? Form::Cylinder : Form::Cone).count, 1);
      EXPECT_EQ(found.Get(Form::Plane).count, 2);
    }
}

}  // namespace
