#include <gtest/gtest.h>

#include <random>

#include "canonic/patch_growing/clicked_face.h"
#include "math/polyline.h"
#include "support/shapes.h"

namespace {

using Form = VRKPolyGeometricForm;
using support::Shape;

// The first strip of a round leaves the plane beside it by hardly more than the rounding.
TEST(DetectPatch, FindsAllStripsOfARoundInAFileOfSixDigits) {
  for (const double radius : {1.0, 3.0})
    for (const int strips : {8, 16})
      for (const double angle : {0.7, 1.9}) {
        const Shape block = support::Turned(support::RoundedLBlock(radius, strips, 20, 2), {1, 2, 3}, angle);
        const auto mesh = support::MakeMesh(support::Rounded(support::Moved(block, {150, 150, 150}), 6));
        VRKPolyDetectPatch detection;
        EXPECT_EQ(Click(detection, Form::Cylinder, 2 * strips, *mesh).triangles,
                  VRKRawCollint(support::NumberFrom1(static_cast<std::size_t>(4 * strips))))
            << radius << ' ' << strips << ' ' << angle;
      }
}

// With a round of so many rows along both rims, and a flat edge between them.
Shape MakeDiscWithTwoRounds(double radius, double round, double edge, int rows, int around) {
  std::vector<VRKMathPoint2D> profile{{0, 0}};
  for (const double top : {0.0, 1.0})
    for (int k = 0; k <= rows; ++k) {
      const double angle = VRKPI / 2 * (top + static_cast<double>(k) / rows);
      profile.push_back(
          {radius - round + round * std::sin(angle), round + top * edge - round * std::cos(angle)});
    }
  profile.push_back({0, 2 * round + edge});
  return support::Welded(support::Revolved(profile, false, around));
}

// The rounds' first rows leave the edge by so little that they lie within any tolerance. The triangles of the
// edge are long beside theirs.
TEST(DetectPatch, FindsTheEdgeOfADiscBetweenFineRounds) {
  constexpr int kAround = 64;
  constexpr double kRadius = 10, kRound = 0.3;
  for (const int rows : {8, 16})
    for (const double edge : {0.3, 1.0}) {
      const auto mesh = support::MakeMesh(MakeDiscWithTwoRounds(kRadius, kRound, edge, rows, kAround));
      VRKRawCollint own;
      for (const int t : mesh->GetTriangleIterator())
        if (std::ranges::all_of(mesh->GetTrianglePositions(t), [](const VRKMathPoint& p) {
              return std::abs(std::hypot(p.x, p.y) - kRadius) < 1e-9;
            }))
          own.Append(t);
      ASSERT_EQ(own.Size(), 2 * kAround);
      VRKPolyDetectPatch detection;
      EXPECT_EQ(Click(detection, Form::Cylinder, own[kAround], *mesh).triangles, own) << rows << ' ' << edge;
    }
}

// Another round follows so soon that sections run over the flat between them, and over the narrowest one into
// that round.
TEST(DetectPatch, FindsTheFilletBesideANarrowFlat) {
  constexpr int kRows = 8;
  const struct {
    int around;
    double edge;
  } discs[] = {{24, 0.2}, {24, 0.4}, {48, 0.1}};
  for (const auto& [around, edge] : discs) {
    const Shape disc = MakeDiscWithTwoRounds(10, 1, edge, kRows, around);
    const auto mesh = support::MakeMesh(support::Turned(disc, {1, 2, 3}, 0.7));
    VRKPolyDetectPatch detection;
    for (int row = 0; row < kRows - 1; ++row)
      EXPECT_EQ(Click(detection, Form::Fillet, around * (2 * row + 1) + around / 2, *mesh).triangles.Size(),
                2 * kRows * around)
          << edge << ' ' << row;
  }
}

// Two strips and one of the faces beside them lie on rounds of any radius. And cells that are longer across
// the round than along it are long strips, too, but of the ring.
TEST(DetectPatch, TellsTheRadiusOfTheRoundAtAShoulder) {
  struct Case {
    double shaft;
    int strips, around;
  };
  for (const auto& [shaft, strips, around] : {Case{5, 2, 24}, {15, 2, 60}, {9, 3, 324}}) {
    std::vector<VRKMathPoint2D> profile{{0, 0}, {shaft + 3, 0}, {shaft + 3, 2}};
    for (int i = 0; i <= strips; ++i) {
      const double angle = VRKPI / 2 * i / strips;
      profile.push_back({shaft + 1 - std::sin(angle), 3 - std::cos(angle)});
    }
    profile.insert(profile.end(), {{shaft, 20}, {0, 20}});
    const auto mesh = support::MakeMesh(support::Revolved(profile, false, around));
    const int size = 2 * strips * around;
    VRKPolyDetectPatch detection;
    for (const double place : {0.12, 0.35, 0.5, 0.74}) {
      const int seed = 5 * around + 1 + static_cast<int>(place * size);
      const Clicked found = Click(detection, Form::Fillet, seed, *mesh);
      double radius = 0;
      found.form.GetFilletParameters(radius);
      EXPECT_NEAR(radius, 1, 0.01) << shaft << ' ' << seed;
      EXPECT_EQ(found.triangles.Size(), size) << shaft << ' ' << seed;
    }
  }
}

// Of two strips, between flat faces that are fans of triangles. The other triangle of each facet is refused.
TEST(DetectPatch, FindsTheFilletAtTheRimOfACoarseDisc) {
  const double cut = std::sqrt(0.5);
  const std::vector<VRKMathPoint2D> profile{{0, 0},   {40, 0}, {40, 19}, {39 + cut, 19 + cut},
                                            {39, 20}, {0, 20}};
  const auto disc = support::MakeMesh(support::Revolved(profile, false, 32));
  VRKPolyDetectPatch detection;
  for (int seed = 3 * 32 + 1; seed <= 5 * 32; seed += 6) {
    const auto [status, triangles, form] = Click(detection, Form::Fillet, seed, *disc);
    ASSERT_EQ(status, S_OK) << seed;
    double radius = 0;
    form.GetFilletParameters(radius);
    EXPECT_NEAR(radius, 1, 1e-6) << seed;
  }
}

// It turns by half a circle, give or take the last digits.
TEST(DetectPatch, FindsTheFilletAtTheEndOfAFlatPin) {
  constexpr int kStrips = 16, kAround = 2 * (kStrips + 1);
  std::vector<VRKMathPoint> points;
  for (const double z : {0.0, 12.0})
    for (int i = 0; i < kAround; ++i) {
      const bool isLeft = i > kStrips;
      const double angle = VRKPI * (i - isLeft) / kStrips - VRKPI / 2;
      points.push_back({(isLeft ? -10 : 10) + 1.25 * std::cos(angle), 1.25 * std::sin(angle), z});
    }
  const auto mesh = support::MakeMesh(support::Turned(support::Loft(points, kAround), {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  for (const int seed : {3, 16, 30})
    EXPECT_EQ(Click(detection, Form::Fillet, seed, *mesh).triangles.Size(), 2 * kStrips) << seed;
}

// The corners of a plate, or a half disc, in so many strips to a quarter of a turn; its edge comes first, two
// triangles to a strip.
Shape MakeThinPlate(double thickness, double radius, int strips, bool isHalfDisc) {
  std::vector<VRKMathPoint> points;
  for (const double z : {0.0, thickness})
    for (int corner = 0; corner < (isHalfDisc ? 2 : 4); ++corner)
      for (int i = isHalfDisc && corner == 1; i <= strips; ++i) {  // the quarters of a half disc share a line
        const double angle = support::kFullTurn / 4 * (corner + static_cast<double>(i) / strips),
                     x = isHalfDisc ? 0 : (corner % 3 == 0 ? 1 : -1) * 20,
                     y = isHalfDisc ? 0 : (corner < 2 ? 1 : -1) * 12;
        points.push_back({x + radius * std::cos(angle), y + radius * std::sin(angle), z});
      }
  return support::CappedLoft(points, static_cast<int>(points.size()) / 2);
}

// Its ends are sharp, and far longer than the sides where it runs on into the straight edges.
TEST(DetectPatch, FindsTheRoundedCornersOfThinPlates) {
  for (const double thickness : {0.4, 1.6})
    for (const int strips : {4, 16}) {
      SCOPED_TRACE(testing::Message() << thickness << ' ' << strips);
      const auto plate = support::MakeMesh(
                     support::Turned(MakeThinPlate(thickness, 8, strips, false), {1, 2, 3}, 0.7)),
                 halfDisc = support::MakeMesh(
                     support::Turned(MakeThinPlate(thickness, 8, strips, true), {1, 2, 3}, 0.7));
      VRKPolyDetectPatch detection;
      for (const int seed : {1, strips, 2 * strips}) {
        EXPECT_EQ(Click(detection, Form::Fillet, seed, *plate).triangles,
                  VRKRawCollint(support::NumberFrom1(2 * strips)));
        EXPECT_EQ(Click(detection, Form::Fillet, seed, *halfDisc).status, E_FAIL);
      }
    }
}

// On a small part three decimals are five digits, and pass for noise.
TEST(DetectPatch, FindsRoundsOfFewStripsInThreeDecimals) {
  constexpr int kStrips = 4;
  for (const double draft : {0.0, 1.2}) {
    Shape plate = MakeThinPlate(14, 5, kStrips, false);
    const std::size_t around = plate.points.size() / 2;
    for (std::size_t i = 0; i < around; ++i) {  // each corner leans inwards, or stays upright
      const double angle =
          support::kFullTurn / 4 *
          (static_cast<double>(i / (kStrips + 1)) + static_cast<double>(i % (kStrips + 1)) / kStrips);
      plate.points[around + i] -= draft * VRKMathVector{std::cos(angle), std::sin(angle), 0};
    }
    for (const double turn : {0.7, 1.9, 2.6}) {
      Shape turned = support::Turned(plate, {1, 2, 3}, turn);
      for (VRKMathPoint& p : turned.points)
        p = {std::round(p.x * 1e3) / 1e3, std::round(p.y * 1e3) / 1e3, std::round(p.z * 1e3) / 1e3};
      const auto mesh = support::MakeMesh(turned);
      VRKPolyDetectPatch detection;
      for (const int seed : {1, 4, 2 * kStrips})
        EXPECT_EQ(Click(detection, draft > 0 ? Form::Cone : Form::Cylinder, seed, *mesh).triangles,
                  VRKRawCollint(support::NumberFrom1(2 * kStrips)))
            << draft << ' ' << turn << ' ' << seed;
    }
  }
}

// The last strip of each lies in one plane with the first one of the next, also where the mesh is refined.
TEST(DetectPatch, FindsTheRoundsOfACorrugatedSheet) {
  constexpr int kRounds = 4;
  for (const int strips : {3, 6})
    for (const bool isRefined : {false, true}) {
      const double turn = VRKPI / 2, step = turn / strips;
      std::vector<VRKMathPoint> points{{0, 0, 0}, {0, 0, 30}};
      double direction = -turn / 2;
      for (int strip = 0; strip < kRounds * strips; ++strip) {
        const double sign = strip / strips % 2 == 0 ? 1 : -1;
        direction += sign * step / 2;
        const VRKMathVector way =
            10 * std::sin(step / 2) * VRKMathVector{std::cos(direction), std::sin(direction), 0};
        direction += sign * step / 2;
        for (int side = 0; side < 2; ++side) points.push_back(points[points.size() - 2] + way);
      }
      Shape sheet{points, {}};
      for (int a = 1; a + 3 <= static_cast<int>(points.size()); a += 2)
        sheet.triangles.insert(sheet.triangles.end(), {{a, a + 1, a + 3}, {a, a + 3, a + 2}});
      if (isRefined) sheet = support::Refined(sheet);
      const int ofRound = (isRefined ? 8 : 2) * strips;
      const auto mesh = support::MakeMesh(support::Turned(sheet, {1, 2, 3}, 0.7));
      VRKPolyDetectPatch detection;
      for (int seed = 2; seed <= kRounds * ofRound; seed += 5) {
        const VRKRawCollint found = Click(detection, Form::Cylinder, seed, *mesh).triangles;
        EXPECT_EQ(found.Size(), ofRound) << strips << ' ' << isRefined << ' ' << seed;
        EXPECT_TRUE(
            std::ranges::all_of(found, [&](int t) { return (t - 1) / ofRound == (seed - 1) / ofRound; }))
            << strips << ' ' << isRefined << ' ' << seed;
      }
    }
}

// That has no inner corners: the triangles at its rim turn into the round as those of the round do.
TEST(DetectPatch, EndsTheRoundOfADiscAtItsLevelFace) {
  constexpr int kStrips = 4;
  for (const int around : {20, 36, 64}) {
    std::vector<VRKMathPoint> rings;
    const auto addRing = [&](double radius, double z) {
      for (int i = 0; i < around; ++i) {
        const double angle = support::kFullTurn * i / around;
        rings.push_back({radius * std::cos(angle), radius * std::sin(angle), z});
      }
    };
    addRing(20, -10);
    for (int i = 0; i <= kStrips; ++i) {
      const double angle = support::kFullTurn / 4 * i / kStrips;
      addRing(15 + 5 * std::cos(angle), 5 * std::sin(angle));
    }
    const auto disc = support::MakeMesh(support::CappedLoft(rings, around));
    VRKPolyDetectPatch detection;
    for (int strip = 1; strip <= kStrips; ++strip) {
      const Clicked found = Click(detection, Form::Fillet, 2 * around * strip + around, *disc);
      EXPECT_EQ(found.triangles.Size(), 2 * around * kStrips) << around << ' ' << strip;
    }
  }
}

// Their cells beside the clicked one lie near its cylinder as well, and reach farther round it.
TEST(DetectPatch, FindsTheFilletRoundADiscWhoseEdgeIsOneRound) {
  constexpr int kRows = 16, kAround = 64;  // rows of a quarter
  for (const double round : {1.0, 3.0}) {
    const Shape disc = support::Cleaned(MakeDiscWithTwoRounds(20, round, 0, kRows, kAround));
    const auto mesh = support::MakeMesh(support::Turned(disc, {1, 2, 3}, 0.7));
    VRKPolyDetectPatch detection;
    for (const int row : {5, 21})
      EXPECT_EQ(Click(detection, Form::Fillet, kAround * (2 * row + 1), *mesh).triangles.Size(),
                4 * kRows * kAround)
          << round << ' ' << row;
  }
}

// A block of 60 by 45 by 30 with four rounded uprights and a smaller round along its top, each turning by a
// quarter in so many strips. Rows of triangles go round it: the uprights stand in the first one, the top's
// round above; at last come bottom and top.
struct RoundedBlock {
  Shape shape;
  VRKRawCollint ofUprights;  // triangles
  int firstOfTopRound = 0, lastOfTopRound = 0;
};

RoundedBlock MakeRoundedBlock(double upright, double top, int strips) {
  constexpr double kWidth = 60, kDepth = 45, kHeight = 30;
  const int around = 4 * (strips + 1);
  std::vector<VRKMathPoint> points;
  const auto addRow = [&](double inset, double z) {
    for (int corner = 0; corner < 4; ++corner)
      for (int i = 0; i <= strips; ++i) {
        const double angle = support::kFullTurn / 4 * (corner + static_cast<double>(i) / strips);
        const double x = (corner == 1 || corner == 2 ? -1 : 1) * (kWidth / 2 - upright),
                     y = (corner < 2 ? 1 : -1) * (kDepth / 2 - upright), reach = upright - inset;
        points.push_back({x + reach * std::cos(angle), y + reach * std::sin(angle), z});
      }
  };
  addRow(0, 0);
  for (int j = 0; j <= strips; ++j) {
    const double angle = support::kFullTurn / 4 * j / strips;
    addRow(top * (1 - std::cos(angle)), kHeight - top * (1 - std::sin(angle)));
  }
  RoundedBlock block{support::CappedLoft(points, around), {}, 2 * around + 1, 2 * around * (strips + 1)};
  for (int i = 0; i < around; ++i)
    if (i % (strips + 1) != strips)
      for (const int t : {2 * i + 1, 2 * i + 2}) block.ofUprights.Append(t);
  return block;
}

// They run on into each other without an edge.
TEST(DetectPatch, TellsTheUprightRoundsOfABlockFromTheOneAlongItsTop) {
  for (const auto& [upright, top] : {std::pair{6.0, 3.0}, {4.0, 1.0}, {10.0, 5.0}})
    for (const int strips : {8, 16}) {
      const RoundedBlock block = MakeRoundedBlock(upright, top, strips);
      const auto mesh = support::MakeMesh(support::Turned(block.shape, {1, 2, 3}, 0.7));
      VRKPolyDetectPatch detection;
      for (const int place : {1, strips, 3 * strips + 1}) {
        SCOPED_TRACE(testing::Message() << upright << ' ' << top << ' ' << strips << ' ' << place);
        const auto [status, triangles, form] = Click(detection, Form::Fillet, block.ofUprights[place], *mesh);
        ASSERT_EQ(status, S_OK);
        double radius = 0;
        form.GetFilletParameters(radius);
        EXPECT_NEAR(radius, upright, 0.01 * upright);
        EXPECT_GE(VRKRawCollint::Intersection(triangles, block.ofUprights).Size(), 2 * strips);
        EXPECT_EQ(triangles.Size(), 2 * strips);
      }
      const int onTop = (block.firstOfTopRound + block.lastOfTopRound) / 2;
      const auto [status, triangles, form] = Click(detection, Form::Fillet, onTop, *mesh);
      EXPECT_EQ(status, S_OK) << upright << ' ' << top << ' ' << strips;
      EXPECT_EQ(VRKRawCollint::Intersection(triangles, block.ofUprights).Size(), 0)
          << upright << ' ' << top << ' ' << strips;
    }
}

// It turns by less than one strip of its tube from the next.
TEST(DetectPatch, FindsAShortRoundOnAWideRim) {
  const Shape round = support::Torus(60, 1, 4, 5, 0.25, 0, VRKPI / 2);
  const auto mesh = support::MakeMesh(support::Turned(round, {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  EXPECT_EQ(Click(detection, Form::Torus, 12, *mesh).triangles.Size(), mesh->GetNbTriangles());
  EXPECT_EQ(Click(detection, Form::Sphere, 12, *mesh).status, E_FAIL);
}

// 10 thick, with a round along the upper edge.
Shape MakeDisc(double radius, double round, int strips, int around) {
  std::vector<VRKMathPoint2D> profile{{0, 0}, {radius, 0}};
  for (int k = 0; k <= strips; ++k) {
    const double angle = VRKPI / 2 * k / strips;
    profile.push_back({radius - round * (1 - std::cos(angle)), 10 - round * (1 - std::sin(angle))});
  }
  profile.push_back({0, 10});
  return support::Revolved(profile, false, around);
}

// All circles of its corners stand close together.
TEST(DetectPatch, FindsTheThinRoundOfAWideDisc) {
  constexpr double kRadius = 75, kRound = 0.5;
  constexpr int kStrips = 6, kAround = 96;
  const auto disc =
      support::MakeMesh(support::Turned(MakeDisc(kRadius, kRound, kStrips, kAround), {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  for (const int place : {1, 3 * kAround, 11 * kAround})  // after the end and the edge
    EXPECT_EQ(Click(detection, Form::Torus, 3 * kAround + place, *disc).triangles.Size(),
              2 * kStrips * kAround)
        << place;
}

// Between its few corners the rim runs as deep as the round is wide: where the circles are turned against
// each other, triangles cut across the tube.
TEST(DetectPatch, FindsAThinRoundAlongACoarseRim) {
  constexpr double kRound = 0.5, kTurn = -0.4;  // of a step
  constexpr int kStrips = 4, kAround = 24;
  for (const double radius : {12.0, 20.0}) {
    Shape disc = MakeDisc(radius, kRound, kStrips, kAround);
    for (VRKMathPoint& p : disc.points) {
      const double turn = kTurn * support::kFullTurn / kAround * std::max(0.0, (p.z - 10) / kRound + 1);
      p = {std::cos(turn) * p.x - std::sin(turn) * p.y, std::sin(turn) * p.x + std::cos(turn) * p.y, p.z};
    }
    const auto mesh = support::MakeMesh(support::Turned(disc, {1, 2, 3}, 0.7));
    VRKPolyDetectPatch detection;
    for (int place = 1; place <= 2 * kStrips * kAround; place += 25)  // after the end and the edge
      EXPECT_EQ(Click(detection, Form::Torus, 3 * kAround + place, *mesh).triangles.Size(),
                2 * kStrips * kAround)
          << radius << ' ' << place;
  }
}

// Every corner of a turned part is moved along its circle, so that slivers lean on its rounds and normals
// tell little.
Shape MakeUneven(Shape turned, int around) {
  std::mt19937 random(1);
  for (VRKMathPoint& p : turned.points) {
    const double share = static_cast<double>(random()) / std::mt19937::max() - 0.5;
    const double angle = 0.8 * share * support::kFullTurn / around;
    p = {std::cos(angle) * p.x - std::sin(angle) * p.y, std::sin(angle) * p.x + std::cos(angle) * p.y, p.z};
  }
  return turned;
}

TEST(DetectPatch, FindsTheWholeRoundOfADiscWithAnUnevenMesh) {
  constexpr double kRadius = 20, kRound = 0.3;
  constexpr int kStrips = 10, kAround = 96;
  const Shape disc = MakeUneven(MakeDisc(kRadius, kRound, kStrips, kAround), kAround);
  const auto mesh = support::MakeMesh(support::Turned(disc, {1, 2, 3}, 0.7));
  VRKRawCollint whole;  // after the end and the edge
  for (int t = 3 * kAround + 1; t <= (3 + 2 * kStrips) * kAround; ++t) whole.Append(t);
  VRKPolyDetectPatch detection;
  for (const int place : {487, 878, 1269}) {  // away from the rims
    const VRKRawCollint found = Click(detection, Form::Fillet, whole[place], *mesh).triangles;
    EXPECT_TRUE(found == whole) << place << ' ' << found.Size();
  }
}

// As at the shoulder of a bottle. Sections tell the radius of a wide round by some percent, and nothing of a
// narrow one, whose slivers even look like noise.
TEST(DetectPatch, FindsTheWholeRoundBetweenTapersWithAnUnevenMesh) {
  struct Case {
    double radius;
    int strips, around;
  };
  for (const auto& [radius, strips, around] : {Case{2, 4, 96}, {0.5, 4, 48}, {0.5, 6, 48}}) {
    constexpr double kFirst = 0.5, kTurn = 0.9;  // of the normal above the horizontal
    std::vector<VRKMathPoint2D> round;
    for (int i = 0; i <= strips; ++i) {
      const double angle = kFirst + kTurn * i / strips;
      round.push_back({18 + radius * std::cos(angle), 10 + radius * std::sin(angle)});
    }
    const VRKMathPoint2D low{round.front().x + 8 * std::sin(kFirst), round.front().y - 8 * std::cos(kFirst)},
        high{round.back().x - 10 * std::sin(kFirst + kTurn), round.back().y + 10 * std::cos(kFirst + kTurn)};
    std::vector<VRKMathPoint2D> profile{{0, low.y}, low};
    profile.insert(profile.end(), round.begin(), round.end());
    profile.insert(profile.end(), {high, {0, high.y}});
    const Shape bottle = MakeUneven(support::Revolved(profile, false, around), around);
    const auto mesh = support::MakeMesh(support::Turned(bottle, {1, 2, 3}, 0.7));
    const int before = 3 * around, own = 2 * strips * around;  // triangles
    int nbWhole = 0;
    constexpr int kClicks = 12;
    for (int i = 0; i < kClicks; ++i) {
      VRKPolyDetectPatch detection;
      const Clicked found = Click(detection, Form::Fillet, before + 1 + i * own / kClicks, *mesh);
      double foundRadius = 0;
      found.form.GetFilletParameters(foundRadius);
      nbWhole += std::abs(found.triangles.Size() - own) <= own / 100 &&
                 std::abs(foundRadius - radius) <= 1e-3 * radius;
    }
    EXPECT_GE(nbWhole, kClicks - 1) << radius << ' ' << strips;
  }
}

// All corners of the end lie on the round as well.
TEST(DetectPatch, FindsARoundFromItsStripBesideAFlatEnd) {
  constexpr int kStrips = 8, kAround = 32;
  constexpr double kRound = 1;
  for (const double radius : {10.0, 40.0}) {
    std::vector<VRKMathPoint2D> profile{{0, 0}};
    for (int k = 0; k <= kStrips; ++k) {
      const double angle = VRKPI / 2 * k / kStrips;
      profile.push_back({radius - kRound + kRound * std::sin(angle), kRound - kRound * std::cos(angle)});
    }
    profile.insert(profile.end(), {{radius, 40}, {0, 40}});
    const auto shaft = support::MakeMesh(support::Revolved(profile, false, kAround));
    VRKRawCollint round;  // after the end
    for (int t = 1; t <= 2 * kStrips * kAround; ++t) round.Append(kAround + t);
    VRKPolyDetectPatch detection;
    EXPECT_EQ(Click(detection, Form::Torus, round[1], *shaft).triangles, round) << radius;
  }
}

struct Section {
  double height;
  std::vector<VRKMathPoint2D> outline;  // seen whole from its first corner; as many as the others have
};

// The walls between sections, two triangles each in the order of the outline, then both ends.
Shape Bar(const std::vector<Section>& sections) {
  const int around = static_cast<int>(sections[0].outline.size());
  std::vector<VRKMathPoint> points;
  for (const auto& [height, outline] : sections)
    for (const VRKMathPoint2D& p : outline) points.push_back({p.x, p.y, height});
  return support::CappedLoft(points, around);
}

Shape Bar(const std::vector<VRKMathPoint2D>& outline, double height) {
  return Bar({{0, outline}, {height, outline}});
}

// 30 by 20 and 10 high, its top edge rounded by 2 and its corners by more: all four, or two, and the edge
// then ends at the side between the others.
Shape PlateWithRoundedEdge(bool isClosed, double corner, int strips) {
  constexpr double kRound = 2;
  std::vector<Section> sections{{0, {}}};
  for (int i = 0; i <= strips; ++i) sections.push_back({8 + kRound * std::sin(VRKPI / 2 * i / strips), {}});
  for (std::size_t i = 0; i < sections.size(); ++i) {
    const double inset =
        i == 0 ? 0 : kRound * (1 - std::cos(VRKPI / 2 * static_cast<double>(i - 1) / strips));
    const auto addCorner = [&](double x, double y, int quarter) {
      for (int k = 0; k <= strips; ++k) {
        const double angle = VRKPI / 2 * (quarter + static_cast<double>(k) / strips);
        sections[i].outline.push_back(
            {x + (corner - inset) * std::cos(angle), y + (corner - inset) * std::sin(angle)});
      }
    };
    addCorner(15 - corner, 10 - corner, 0);
    if (isClosed) {
      addCorner(corner - 15, 10 - corner, 1);
      addCorner(corner - 15, corner - 10, 2);
    } else {
      sections[i].outline.push_back({-15, 10 - inset});
      sections[i].outline.push_back({-15, inset - 10});
    }
    addCorner(15 - corner, corner - 10, 3);
  }
  return Bar(sections);
}

// Long strips beside the small triangles of the corners: sections that are cut there lean, and lose the way.
TEST(DetectPatch, FindsTheWholeRoundAlongTheEdgeOfACoarsePlate) {
  constexpr int kStrips = 3, kRow = 8 * (kStrips + 1);
  for (const double corner : {3.0, 5.0}) {
    const Shape plate = PlateWithRoundedEdge(true, corner, kStrips);
    const auto mesh = support::MakeMesh(support::Turned(plate, {1, 2, 3}, 0.7));
    const auto isOwn = [](int t) { return t > kRow && t <= kRow * (kStrips + 1); };  // above the walls
    for (int seed = kRow + 1; isOwn(seed); seed += 5) {
      VRKPolyDetectPatch detection;
      const VRKRawCollint found = Click(detection, Form::Fillet, seed, *mesh).triangles;
      EXPECT_EQ(std::ranges::count_if(found, isOwn), kRow * kStrips) << corner << ' ' << seed;
    }
  }
}

// A rib whose ends are as round as its foot: on the rim that they share, sections show both.
TEST(DetectPatch, FindsTheWholeFootOfARib) {
  constexpr double kRadius = 1.5;
  constexpr int kStrips = 4, kAroundEnd = 12, kRow = 4 * (kAroundEnd + 1);
  const auto getOutline = [](double offset) {
    std::vector<VRKMathPoint2D> outline;
    for (const int end : {1, -1})
      for (int i = 0; i <= kAroundEnd; ++i) {
        const double angle = VRKPI * i / kAroundEnd - end * VRKPI / 2;
        outline.push_back(
            {end * 12 + (kRadius + offset) * std::cos(angle), (kRadius + offset) * std::sin(angle)});
      }
    return outline;
  };
  std::vector<Section> rib{{-4, getOutline(12)}, {0, getOutline(12)}};
  for (int i = 0; i <= kStrips; ++i) {
    const double angle = VRKPI / 2 * i / kStrips;
    rib.push_back({kRadius * (1 - std::cos(angle)), getOutline(kRadius * (1 - std::sin(angle)))});
  }
  rib.push_back({10, getOutline(0)});
  const auto mesh = support::MakeMesh(support::Turned(Bar(rib), {1, 2, 3}, 0.7));
  const int first = 2 * kRow + 1;  // after the plate
  for (int seed = first; seed < first + kStrips * kRow; seed += 5) {
    VRKPolyDetectPatch detection;
    EXPECT_EQ(Click(detection, Form::Fillet, seed, *mesh).triangles.Size(), kStrips * kRow) << seed;
  }
}

// Where two edges of a block meet without a round between, their coarse strips near the top lean little.
TEST(DetectPatch, EndsARoundedEdgeAtTheMitre) {
  constexpr int kStrips = 3, kRow = 8;
  std::vector<Section> block{{0, {{15, 10}, {-15, 10}, {-15, -10}, {15, -10}}}};
  for (int i = 0; i <= kStrips; ++i) {
    const double angle = VRKPI / 2 * i / kStrips, x = 13 + 2 * std::cos(angle), y = x - 5;
    block.push_back({8 + 2 * std::sin(angle), {{x, y}, {-x, y}, {-x, -y}, {x, -y}}});
  }
  const auto mesh = support::MakeMesh(support::Turned(Bar(block), {1, 2, 3}, 0.7));
  const auto getEdge = [](int t) { return (t - 1) % kRow / 2; };
  for (int seed = kRow + 1; seed <= kRow * (kStrips + 1); ++seed) {
    VRKPolyDetectPatch detection;
    const VRKRawCollint found = Click(detection, Form::Fillet, seed, *mesh).triangles;
    EXPECT_EQ(found.Size(), 2 * kStrips) << seed;
    EXPECT_TRUE(std::ranges::all_of(found, [&](int t) { return getEdge(t) == getEdge(seed); })) << seed;
  }
}

// The inner corner of an L and its lower edge are rounded by 2. The ball lies outside the one and inside the
// other, which hardly leaves the first in its nearest rows.
TEST(DetectPatch, EndsTheRoundOfAnInnerCornerWhereTheBallChangesSides) {
  constexpr int kStrips = 12, kMostRows = 3;
  constexpr double kRadius = 2;
  const auto getOutline = [](double inset) {
    std::vector<VRKMathPoint2D> outline{{inset, inset}, {20 - inset, inset}, {20 - inset, 10 - inset}};
    for (int i = 0; i <= kStrips; ++i) {
      const double angle = VRKPI / 2 * i / kStrips, radius = kRadius + inset;
      outline.push_back({12 - radius * std::sin(angle), 12 - radius * std::cos(angle)});
    }
    outline.insert(outline.end(), {{10 - inset, 20 - inset}, {inset, 20 - inset}});
    return outline;
  };
  std::vector<Section> block;
  for (int i = kStrips; i >= 0; --i) {
    const double angle = VRKPI / 2 * i / kStrips;
    block.push_back({-kRadius * std::sin(angle), getOutline(kRadius * (1 - std::cos(angle)))});
  }
  block.push_back({8, getOutline(0)});
  const auto mesh = support::MakeMesh(support::Turned(Bar(block), {1, 2, 3}, 0.7));
  const int first = 2 * kStrips * static_cast<int>(block[0].outline.size()) + 7;  // of the wall
  const auto isOwn = [&](int t) { return t >= first && t < first + 2 * kStrips; };
  for (int seed = first; isOwn(seed); ++seed) {
    VRKPolyDetectPatch detection;
    const VRKRawCollint found = Click(detection, Form::Fillet, seed, *mesh).triangles;
    EXPECT_EQ(std::ranges::count_if(found, isOwn), 2 * kStrips) << seed;
    EXPECT_LE(found.Size(), 2 * kStrips * (1 + kMostRows)) << seed;
  }
}

// With a round of 1 at its shoulder.
Shape ShaftWithShoulder(int strips, int around) {
  std::vector<VRKMathPoint2D> profile{{0, 0}, {8, 0}, {8, 2}};
  for (int i = 0; i <= strips; ++i) {
    const double angle = VRKPI / 2 * i / strips;
    profile.push_back({6 - std::sin(angle), 3 - std::cos(angle)});
  }
  profile.insert(profile.end(), {{5, 20}, {0, 20}});
  return support::Revolved(profile, false, around);
}

// The ball's centres in their order along the round: from end to end, or once about the shaft or the plate.
// On coarse ones normals tell nothing of them.
TEST(DetectPatch, GivesTheSpineOfAClickedFillet) {
  constexpr int kStrips = 6;
  struct Case {
    Shape shape;
    int seed;
    bool isClosed;
    double length;
  };
  for (const auto& [shape, seed, isClosed, length] :
       {Case{support::RoundedLBlock(3, kStrips, 20, 20), 36, false, 20},
        {ShaftWithShoulder(kStrips, 60), 660, true, 2 * VRKPI * 6},
        {ShaftWithShoulder(2, 36), 197, true, 2 * VRKPI * 6},
        {PlateWithRoundedEdge(true, 6, kStrips), 160, true, 52 + 2 * VRKPI * 4},
        {PlateWithRoundedEdge(true, 4, 4), 52, true, 68 + 2 * VRKPI * 2},
        {PlateWithRoundedEdge(true, 2.3, kStrips), 160, true, 81.6 + 2 * VRKPI * 0.3},
        {PlateWithRoundedEdge(true, 6, 40), 7000, true, 52 + 2 * VRKPI * 4},
        {PlateWithRoundedEdge(false, 6, kStrips), 100, false, 56 + VRKPI * 4},
        {PlateWithRoundedEdge(false, 6, 40), 4000, false, 56 + VRKPI * 4}}) {
    VRKPolyDetectPatch detection;
    const Clicked found = Click(detection, Form::Fillet, seed, *support::MakeMesh(shape));
    VRKRawColldouble centres, axes;
    bool isRing = !isClosed;
    ASSERT_TRUE(found.form.GetFilletSpineParameters(centres, axes, isRing));
    EXPECT_EQ(isRing, isClosed);
    std::vector<VRKMathPoint> spine;
    for (int i = 1; i <= centres.Size(); i += 3)
      spine.push_back({centres[i], centres[i + 1], centres[i + 2]});
    if (isClosed) spine.push_back(spine.front());
    EXPECT_NEAR(GetPolylineLength(spine), length, 0.02 * length);
  }
}

// The corners of each lie on balls and tori, and those of some of their walls on cylinders.
TEST(DetectPatch, TakesNoFlatFacesOfABarForARound) {
  const std::vector<std::vector<VRKMathPoint2D>> outlines{
      {{0, 0}, {20, 0}, {20, 12}, {0, 12}},                   // four walls
      {{0, 0}, {20, 0}, {20, 8}, {17, 11}, {3, 11}, {0, 8}},  // land between equal chamfers
      {{2, 0}, {18, 0}, {20, 2}, {20, 10}, {18, 12}, {2, 12}, {0, 10}, {0, 2}}};
  for (std::size_t i = 0; i < outlines.size(); ++i) {
    const auto mesh = support::MakeMesh(support::Turned(Bar(outlines[i], 9), {1, 2, 3}, 0.7));
    for (const int type : {Form::Cylinder, Form::Cone, Form::Sphere, Form::Torus})
      for (const int seed : mesh->GetTriangleIterator()) {
        VRKPolyDetectPatch detection;
        EXPECT_EQ(Click(detection, type, seed, *mesh).status, E_FAIL) << i << ' ' << type << ' ' << seed;
      }
  }
}

// A simplifier has taken lines of a shaft: strips of up to four times the width of others stand beside them.
TEST(DetectPatch, TakesNoWideStripOfAReducedShaftForAFlat) {
  constexpr int kLines = 32;
  for (std::uint32_t draw = 1; draw <= 6; ++draw) {
    std::mt19937 random(draw);
    std::vector<VRKMathPoint2D> outline;
    for (int line = 0, nbGone = 0; line < kLines; ++line) {
      const bool isGone = line > 0 && nbGone < 3 && random() % 5 < 2;
      nbGone = isGone ? nbGone + 1 : 0;
      const double angle = support::kFullTurn * line / kLines;
      if (!isGone) outline.push_back({10 * std::cos(angle), 10 * std::sin(angle)});
    }
    const auto mesh = support::MakeMesh(support::Turned(Bar(outline, 30), {1, 2, 3}, 0.7));
    const int nbOfWall = 2 * static_cast<int>(outline.size());
    VRKPolyDetectPatch detection;
    for (int seed = 1; seed <= nbOfWall; seed += 7)
      EXPECT_GE(Click(detection, Form::Cylinder, seed, *mesh).triangles.Size(), 0.9 * nbOfWall)
          << draw << ' ' << seed;
  }
}

// A bore that was meshed anew with few, even triangles: its corners stand on the former facets, and triangles
// run across it.
TEST(DetectPatch, FindsARemeshedBoreOfSevenSides) {
  constexpr int kSides = 7, kRows = 6, kFacets = 96;
  constexpr double kRadius = 10, kSide = support::kFullTurn / kSides, kFacet = support::kFullTurn / kFacets;
  for (std::uint32_t draw = 1; draw <= 4; ++draw) {
    std::mt19937 random(draw);
    const auto getShift = [&] { return 0.6 * (static_cast<double>(random()) / std::mt19937::max() - 0.5); };
    std::vector<VRKMathPoint> points;
    for (int row = 0; row <= kRows; ++row)
      for (int side = 0; side < kSides; ++side) {
        const double angle = (side - 0.5 * row + getShift()) * kSide;
        const double fromMiddle = std::remainder(angle, kFacet);
        const double radius = kRadius * std::cos(kFacet / 2) / std::cos(fromMiddle);
        const bool isAtEnd = row == 0 || row == kRows;
        points.push_back({radius * std::cos(angle), radius * std::sin(angle),
                          0.87 * kRadius * kSide * (row + (isAtEnd ? 0 : getShift()))});
      }
    const auto mesh = support::MakeMesh(support::Inverted(support::CappedLoft(points, kSides)));
    VRKPolyDetectPatch detection;
    for (int seed = 1; seed <= 2 * kSides * kRows; seed += 9)
      EXPECT_EQ(Click(detection, Form::Cylinder, seed, *mesh).triangles.Size(), 2 * kSides * kRows)
          << draw << ' ' << seed;
  }
}

// A round of 7 between two flats that was remeshed: its corners stand on the former facets, and most forms
// that pass near them reach over the flats.
TEST(DetectPatch, EndsARemeshedRoundWhereTheFlatsBegin) {
  constexpr double kRadius = 7, kFlat = 14, kTurn = VRKPI / 2, kLength = 2 * kFlat + kTurn * kRadius;
  constexpr int kFacets = 18, kCells = 25, kRows = 12;
  const auto getPlace = [](int line) {
    const double angle = kTurn * line / kFacets;
    return VRKMathPoint(kRadius * std::sin(angle), 0, kRadius * std::cos(angle));
  };
  for (const double shift : {0.2, 0.35}) {  // of every second row, in cells
    Shape sheet = support::Patch(kLength, 20, kCells, kRows);
    for (VRKMathPoint& p : sheet.points) {
      const bool isShifted = std::lround(p.y / 20 * kRows) % 2 == 1 && p.x > 0.1 && p.x < kLength - 0.1;
      const double x = p.x + (isShifted ? shift * kLength / kCells : 0);
      const double place = (x - kFlat) / (kRadius * kTurn) * kFacets;
      const int facet = std::clamp(static_cast<int>(place), 0, kFacets - 1);
      const VRKMathPoint onFacet = Lerp(getPlace(facet), getPlace(facet + 1), place - facet);
      p = place < 0         ? VRKMathPoint(x - kFlat, p.y, kRadius)
          : place > kFacets ? VRKMathPoint(kRadius, p.y, kLength - kFlat - x)
                            : VRKMathPoint(onFacet.x, p.y, onFacet.z);
    }
    const auto mesh = support::MakeMesh(support::Turned(sheet, {1, 2, 3}, 0.7));
    for (int column = kCells / 2 - 2; column <= kCells / 2 + 2; ++column) {
      VRKPolyDetectPatch detection;
      VRKMathPoint centre;
      VRKMathVector axis;
      double radius = 0;
      Click(detection, Form::Cylinder, 2 * (kRows / 2 * kCells + column) + 1, *mesh)
          .form.GetCylinderParameters(centre, axis, radius);
      EXPECT_NEAR(radius, kRadius, 0.01 * kRadius) << shift << ' ' << column;
    }
  }
}

// All corners of the flat lie on the shaft. A chamfer beside it leans as much as it does.
TEST(DetectPatch, LeavesTheFlatOfAShaftOut) {
  for (const int strips : {14, 40})
    // Of the flat, radians; and by how much of their width strips are off even places.
    for (const auto& [half, uneven] : {std::pair{0.45, 0.0}, {0.8, 0.0}, {0.8, 0.2}}) {
      const auto getSection = [&](double height, double radius) {
        const double end = std::acos(10 * std::cos(half) / radius);
        Section section{height, {}};
        for (int i = 0; i <= strips; ++i) {
          const double place = i < strips ? i - uneven * (i % 3) : i;
          const double angle = end + (2 * VRKPI - 2 * end) * place / strips;
          section.outline.push_back({radius * std::cos(angle), radius * std::sin(angle)});
        }
        return section;
      };
      const std::vector<Section> shaft{getSection(0, 10), getSection(30, 10)};
      std::vector<Section> chamfered = shaft;
      chamfered.push_back(getSection(30.8, 9.5));
      for (const std::vector<Section>& sections : {shaft, chamfered}) {
        const auto mesh = support::MakeMesh(support::Turned(Bar(sections), {1, 2, 3}, 0.7));
        VRKPolyDetectPatch detection;
        EXPECT_EQ(Click(detection, Form::Cylinder, strips, *mesh).triangles,
                  VRKRawCollint(support::NumberFrom1(2 * strips)))
            << strips << ' ' << half << ' ' << sections.size();
        EXPECT_EQ(Click(detection, Form::Cylinder, 2 * strips + 1, *mesh).status, E_FAIL)
            << strips << ' ' << half << ' ' << sections.size();
      }
    }
}

// Few triangles show a round when they bend much more than the noise.
TEST(DetectPatch, FindsRoundsOfFewTrianglesOnANoisyPart) {
  constexpr int kStrips = 7;
  std::vector<VRKMathPoint2D> outline;
  for (int corner = 0; corner < 4; ++corner)
    for (int i = 0; i <= kStrips; ++i) {
      const double angle = VRKPI / 2 * (corner + static_cast<double>(i) / kStrips);
      outline.push_back({(corner == 1 || corner == 2 ? -15 : 15) + 5 * std::cos(angle),
                         (corner > 1 ? -8 : 8) + 5 * std::sin(angle)});
    }
  int nbFound = 0;
  for (const std::uint32_t seed : {1, 2, 3, 4, 5}) {
    const auto mesh = support::MakeMesh(support::WithNoise(Bar(outline, 20), 0.01, seed));
    VRKPolyDetectPatch detection;
    for (int corner = 0; corner < 4; ++corner) {
      const int first = 2 * (kStrips + 1) * corner;
      const VRKRawCollint found = Click(detection, Form::Cylinder, first + kStrips, *mesh).triangles;
      const auto isOwn = [&](int t) { return t > first && t <= first + 2 * kStrips; };
      nbFound += found.Size() >= 2 * kStrips - 2 && std::ranges::all_of(found, isOwn);
    }
  }
  EXPECT_GE(nbFound, 18);  // of 20
}

}  // namespace
