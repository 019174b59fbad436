#include <gtest/gtest.h>

#include <algorithm>

#include "VRKPolyP2D_FilletSegmentation_V7K.h"
#include "support/shapes.h"

namespace {

struct Grown {
  HRESULT status;
  int error;
  double radius = 0, angle = 0;  // 0 without a fillet
  VRKRawCollint triangles;
};

Grown Grow(const support::Shape& shape, int seed) {
  const auto mesh = support::MakeMesh(shape);
  VRKPolyP2D_FilletSegmentation_V7K growth(mesh.get(), support::NumberFrom1(mesh->GetNbTriangles()), seed);
  Grown grown{growth.Run(), growth.GetError(), 0, 0, {}};
  VRKPolyGeometricForm form;
  growth.GetInfoFillet(form);
  form.GetFilletParameters(grown.radius);
  growth.GetAngleFillet(grown.angle);
  growth.GetSegmentedTriangle(grown.triangles);
  return grown;
}

// One triangle a strip, or many; from the middle of the round and from beside its rim.
TEST(FilletSegmentation, GrowsTheRoundOfABlockAndNothingElse) {
  for (const int along : {1, 4, 20})
    for (const double turn : {0.0, 0.6})
      for (const int seed : {1, 2, 7 * along, 8 * along + 1, 16 * along}) {
        const Grown grown =
            Grow(support::Turned(support::RoundedLBlock(3, 8, 15, along), {1, 2, 3}, turn), seed);
        ASSERT_EQ(grown.status, S_OK);
        EXPECT_NEAR(grown.radius, 3, 0.06) << along << ' ' << seed;
        EXPECT_GT(grown.angle, 1.5);
        EXPECT_LT(grown.angle, VRKPI);
        EXPECT_EQ(grown.triangles, VRKRawCollint(support::NumberFrom1(16 * along))) << along << ' ' << seed;
      }
}

// Sections at the upper corners, to which all triangles reach, are cut askew there.
TEST(FilletSegmentation, GrowsRoundsWithASlantingEndWhole) {
  for (const int strips : {8, 16})
    for (const double slope : {0.05, 0.5, 1.0}) {
      support::Shape block = support::RoundedLBlock(5, strips, 25, 1);
      for (VRKMathPoint& p : block.points)
        if (p.z > 1) p.z += slope * (p.x + 0.3 * p.y);
      for (int seed = 1; seed <= 2 * strips; ++seed) {
        const Grown grown = Grow(block, seed);
        EXPECT_NEAR(grown.radius, 5, 0.1) << strips << ' ' << slope << ' ' << seed;
        EXPECT_EQ(grown.triangles, VRKRawCollint(support::NumberFrom1(2 * strips)))
            << strips << ' ' << slope << ' ' << seed;
      }
    }
}

// A quarter round of 5 between two sheets, its strips joined anyhow between ends with different corners. Its
// own triangles come first, one for each corner.
support::Shape UnevenRound(int below, int above, double slope) {
  support::Shape round;
  const auto addEnd = [&](int strips, double z, double lean) {
    std::vector<int> row;
    const auto add = [&](double x, double y) {
      round.points.push_back({x, y, z + lean * (x + 0.3 * y)});
      row.push_back(static_cast<int>(round.points.size()));
    };
    add(-10, 5);
    for (int i = 0; i <= strips; ++i) {
      const double angle = VRKPI / 2 * (1 - static_cast<double>(i) / strips);
      add(5 * std::cos(angle), 5 * std::sin(angle));
    }
    add(5, -10);
    return row;
  };
  const std::vector<int> low = addEnd(below, 0, 0), high = addEnd(above, 40, slope);
  for (int i = 1, j = 1; i <= below || j <= above;)
    if (i > below || (j <= above && (j - 1) * below <= (i - 1) * above)) {
      round.triangles.push_back({low[i], high[j + 1], high[j]});
      ++j;
    } else {
      round.triangles.push_back({low[i], low[i + 1], high[j]});
      ++i;
    }
  for (const auto& [i, j] : {std::pair{0, 0}, std::pair{below + 1, above + 1}}) {
    round.triangles.push_back({low[i], low[i + 1], high[j + 1]});
    round.triangles.push_back({low[i], high[j + 1], high[j]});
  }
  return support::Turned(round, {1, 2, 3}, 0.6);
}

TEST(FilletSegmentation, GrowsRoundsWithOtherCornersAtEachEndWhole) {
  for (const double slope : {0.0, 1.0})
    for (const auto& [below, above] : {std::pair{12, 13}, std::pair{12, 16}, std::pair{20, 21}}) {
      const int size = below + above;
      const support::Shape round = UnevenRound(below, above, slope);
      for (int seed = 1; seed <= size; ++seed) {
        const Grown grown = Grow(round, seed);
        EXPECT_NEAR(grown.radius, 5, 0.01) << below << ' ' << above << ' ' << seed;
        EXPECT_EQ(grown.triangles, VRKRawCollint(support::NumberFrom1(size)))
            << below << ' ' << above << ' ' << seed;
      }
    }
}

// All corners stand at a slanting end, and no section through one shows the radius.
TEST(FilletSegmentation, GrowsRoundsBetweenMitresWhole) {
  for (const int strips : {6, 16})
    for (const double slope : {0.3, 1.0}) {
      support::Shape block = support::RoundedLBlock(2, strips, 40, 1);
      for (VRKMathPoint& p : block.points) p.z += (p.z > 1 ? slope : -slope) * (p.x + 0.5 * p.y);
      for (int seed = 1; seed <= 2 * strips; ++seed) {
        const Grown grown = Grow(support::Turned(block, {1, 2, 3}, 0.6), seed);
        EXPECT_NEAR(grown.radius, 2, 1e-6) << strips << ' ' << slope << ' ' << seed;
        EXPECT_EQ(grown.triangles, VRKRawCollint(support::NumberFrom1(2 * strips)))
            << strips << ' ' << slope << ' ' << seed;
      }
    }
}

// Each of their triangles has four numbers.
TEST(FilletSegmentation, GrowsRoundsOfAFewTriangles) {
  for (const int strips : {4, 6, 12}) {
    const support::Shape round = support::Tube(5, 20, strips, 1, VRKPI / 2);
    for (int seed = 1; seed <= 8 * strips; ++seed) {
      const Grown grown = Grow(round, seed);
      EXPECT_NEAR(grown.radius, 5, 0.1) << strips << ' ' << seed;
      EXPECT_EQ(grown.triangles, VRKRawCollint(support::NumberFrom1(8 * strips))) << strips << ' ' << seed;
    }
  }
  // Only along the bend of two strips there are enough corners for a circle.
  for (const support::Shape& other : {support::Box(10, 10, 10, 1), support::Cone(5, 4, 6, 8, 1),
                                      support::Torus(10, 5, 4, 2, VRKPI / 2, 0, VRKPI / 2)})
    for (std::size_t seed = 1; seed <= 4 * other.triangles.size(); ++seed)
      EXPECT_EQ(Grow(other, static_cast<int>(seed)).radius, 0) << other.triangles.size() << ' ' << seed;
}

TEST(FilletSegmentation, FollowsACurvedFilletWhateverItsNumbering) {
  const support::Shape blend = support::Torus(30, 5, 40, 8, VRKPI, 0, VRKPI / 2);
  for (const std::uint32_t numbering : {1u, 2u, 3u}) {
    const Grown grown = Grow(support::Renumbered(blend, numbering), 300);
    EXPECT_NEAR(grown.radius, 5, 0.1);
    EXPECT_GE(grown.triangles.Size(), 638);  // a corner with two neighbours has no section
  }
}

// Files give coordinates to some decimals only.
TEST(FilletSegmentation, GrowsTheSameOnRoundedCoordinates) {
  for (const int along : {4, 20}) {
    support::Shape shape = support::Turned(support::RoundedLBlock(3, 8, 15, along), {1, 2, 3}, 0.6);
    for (VRKMathPoint& p : shape.points)
      for (double* x : {&p.x, &p.y, &p.z}) *x = std::round(*x * 1000) / 1000;
    for (const int seed : {2, 7 * along, 8 * along + 1, 16 * along - 2})
      EXPECT_EQ(Grow(shape, seed).triangles, VRKRawCollint(support::NumberFrom1(16 * along)))
          << along << ' ' << seed;
  }
}

// Neighbours share a section there. Growing takes no longer than the mesh grows, and still ends at the rim.
TEST(FilletSegmentation, GrowsFineRoundsWhole) {
  for (const auto& [strips, along] : {std::pair{2000, 1}, {160, 40}, {40, 400}}) {
    const support::Shape block =
        support::Turned(support::RoundedLBlock(3, strips, 15, along), {1, 2, 3}, 0.6);
    const int size = 2 * strips * along;
    for (const int seed : {size / 2, size}) {
      const Grown grown = Grow(block, seed);
      EXPECT_NEAR(grown.radius, 3, 0.01) << strips << ' ' << seed;
      EXPECT_NEAR(grown.angle, VRKPI / 2, 0.3) << strips << ' ' << seed;
      EXPECT_EQ(grown.triangles, VRKRawCollint(support::NumberFrom1(size))) << strips << ' ' << seed;
    }
  }
}

// A block whose upright edge has a round of 3; its top and bottom edges are chamfered all the way round. The
// triangles of the round are listed.
support::Shape ChamferedBlock(int strips, int along, std::vector<int>& round) {
  std::vector<VRKMathPoint> points;
  const int nbCorners = strips + 4;
  const auto addRing = [&](double inset, double z) {
    points.insert(points.end(), {{inset, inset, z}, {20 - inset, inset, z}});
    for (int i = 0; i <= strips; ++i) {
      const double angle = VRKPI / 2 * i / strips, r = 3 - inset;
      points.push_back({17 + r * std::cos(angle), 17 + r * std::sin(angle), z});
    }
    points.push_back({inset, 20 - inset, z});
  };
  addRing(1, 0);
  for (int i = 0; i <= along; ++i) addRing(0, 1 + 14.0 * i / along);
  addRing(1, 16);
  for (int ring = 1; ring <= along; ++ring)
    for (int i = 2; i < 2 + strips; ++i) {
      const int first = 2 * (ring * nbCorners + i) + 1;
      round.insert(round.end(), {first, first + 1});
    }
  return support::Loft(points, nbCorners);
}

// Such chamfers lean by 45 degrees, and on rounded coordinates by a little less.
TEST(FilletSegmentation, EndsAtChamfers) {
  for (const int strips : {4, 8})
    for (const int along : {1, 10}) {
      std::vector<int> round;
      support::Shape block = support::Turned(ChamferedBlock(strips, along, round), {1, 2, 3}, 0.6);
      for (VRKMathPoint& p : block.points)
        for (double* x : {&p.x, &p.y, &p.z}) *x = std::round(*x * 1000) / 1000;
      for (std::size_t i = 0; i < round.size(); i += along) {
        const Grown grown = Grow(block, round[i]);
        EXPECT_NEAR(grown.radius, 3, 0.06) << strips << ' ' << along << ' ' << i;
        EXPECT_EQ(grown.triangles, VRKRawCollint(round)) << strips << ' ' << along << ' ' << i;
      }
    }
}

// Of triangles that are wider than long, leaning sections leave the first ones at once.
TEST(FilletSegmentation, TellsTheRadiusFromWideTriangles) {
  for (const int along : {20, 100})
    for (int strip = 0; strip < 8; ++strip) {
      const support::Shape band = support::Tube(5, 10, 8, along, VRKPI / 2);
      const auto isInMiddle = [&](const std::array<int, 3>& corners) {
        const VRKMathPoint p = Lerp(band.points[corners[0] - 1], band.points[corners[2] - 1], 0.5);
        return std::abs(p.z - 5) < 10.0 / along &&
               static_cast<int>(8 * std::atan2(p.y, p.x) / (VRKPI / 2)) == strip;
      };
      const auto seed = std::ranges::find_if(band.triangles, isInMiddle) - band.triangles.begin();
      EXPECT_NEAR(Grow(band, static_cast<int>(seed) + 1).radius, 5, 0.15) << along << ' ' << strip;
    }
}

// As modellers cut curved rounds: leaning sections are longer there and rise higher, along the curve.
TEST(FilletSegmentation, TellsTheRadiusFromLongTriangles) {
  const support::Shape round = support::Turned(support::Torus(20, 5, 8, 6, 1.5, 0, VRKPI / 2), {1, 2, 3}, 1);
  for (const double noise : {0.0, 0.002})  // as files round coordinates
    for (int seed = 1; seed <= 96; ++seed) {
      const Grown grown = Grow(support::WithNoise(round, noise, 1), seed);
      EXPECT_NEAR(grown.radius, 5, 0.06) << noise << ' ' << seed;
      EXPECT_GE(grown.triangles.Size(), 94) << noise << ' ' << seed;  // a corner may have two neighbours only
    }
}

// Single triangles inside it had been refused for one section that leans.
TEST(FilletSegmentation, LeavesNoGapsInARoundAboutAShaft) {
  constexpr int kFirst = 449, kLast = 1984;
  const support::Shape part = support::TurnedPart();
  for (const int seed : {kFirst, 1000, kLast}) {
    const VRKRawCollint grown = Grow(part, seed).triangles;
    EXPECT_EQ(grown.Size(), kLast - kFirst + 1) << seed;
    EXPECT_TRUE(std::ranges::all_of(grown, [](int t) { return t >= kFirst && t <= kLast; })) << seed;
  }
}

// Where a section leans, the growth still goes on to both ends.
TEST(FilletSegmentation, GrowsNarrowBandsBothWays) {
  const support::Shape band = support::Torus(43.8, 1.99, 64, 3, 0.79, 5.15, 6.47);
  for (int seed = 1; seed <= 384; seed += 13) EXPECT_GT(Grow(band, seed).triangles.Size(), 370) << seed;
}

TEST(FilletSegmentation, FollowsCoarseBends) {
  const support::Shape bend = support::Torus(26.6, 10.42, 26, 3, 2.79, 5.62, 6.91);
  for (int seed = 1; seed <= 156; seed += 11) EXPECT_GT(Grow(bend, seed).triangles.Size(), 140) << seed;
}

// A flat rectangle, the last two triangles, with rounds of 1 along its sides and balls at its corners.
support::Shape RoundedTop(double width, double depth, int steps) {
  const VRKMathPoint centres[] = {{width, depth, 0}, {0, depth, 0}, {0, 0, 0}, {width, 0, 0}};
  support::Shape top;
  for (int level = 0; level < steps; ++level)
    for (int corner = 0; corner < 4; ++corner)
      for (int i = 0; i <= steps; ++i) {
        const double up = VRKPI / 2 * level / steps, turn = VRKPI / 2 * (corner + i / double(steps));
        top.points.push_back(centres[corner] + VRKMathVector{std::cos(up) * std::cos(turn),
                                                             std::cos(up) * std::sin(turn), std::sin(up)});
      }
  for (const VRKMathPoint& centre : centres) top.points.push_back(centre + VRKMathVector{0, 0, 1});
  const int ring = 4 * (steps + 1), flat = steps * ring;
  const auto getVertex = [&](int level, int i) {
    return level < steps ? level * ring + i % ring + 1 : flat + i % ring / (steps + 1) + 1;
  };
  for (int level = 0; level < steps; ++level)
    for (int i = 0; i < ring; ++i) {
      const int a = getVertex(level, i), b = getVertex(level, i + 1), c = getVertex(level + 1, i + 1),
                d = getVertex(level + 1, i);
      top.triangles.push_back({a, b, c});
      if (c != d) top.triangles.push_back({a, c, d});
    }
  top.triangles.insert(top.triangles.end(), {{flat + 1, flat + 2, flat + 3}, {flat + 1, flat + 3, flat + 4}});
  return top;
}

// Every corner of the flat triangles has a section of the right radius.
TEST(FilletSegmentation, LeavesOutAFlatFaceWithRoundsOnAllSides) {
  for (const double width : {2.35, 18.0}) {
    const support::Shape top = RoundedTop(width, 1.57, 8);
    const auto nbOfRounds = static_cast<int>(top.triangles.size()) - 2;
    for (int seed = 1; seed <= nbOfRounds; seed += 6) {
      const VRKRawCollint grown = Grow(top, seed).triangles;
      EXPECT_GT(grown.Size(), 0.9 * nbOfRounds) << width << ' ' << seed;
      EXPECT_LE(grown[grown.Size()], nbOfRounds) << width << ' ' << seed;
    }
  }
}

TEST(FilletSegmentation, GrowsWideTrianglesUpToAnOpenBorder) {
  for (const int along : {50, 500})
    EXPECT_EQ(Grow(support::Tube(5, 10, 8, along, VRKPI / 2), 8 * along).triangles.Size(), 16 * along);
}

TEST(FilletSegmentation, GrowsAllRoundAShaftOnCoarseTriangles) {
  std::vector<VRKMathPoint2D> profile{{50, 0}};  // a flange and a shaft of radius 30, with a round of 5
  for (int i = 0; i <= 4; ++i) {
    const double angle = VRKPI / 8 * i;
    profile.push_back({35 - 5 * std::sin(angle), 5 - 5 * std::cos(angle)});
  }
  profile.push_back({30, 20});
  const support::Shape shape = support::Revolved(profile, false, 100);
  const auto isOnRound = [&](int t) {
    return std::ranges::all_of(shape.triangles[t - 1], [&](int v) {
      const VRKMathPoint& p = shape.points[v - 1];
      return p.z < 5.001 && std::hypot(p.x, p.y) < 35.001;
    });
  };
  int seed = 1;
  while (!isOnRound(seed)) ++seed;
  const Grown grown = Grow(shape, seed + 2);
  EXPECT_NEAR(grown.radius, 5, 0.05);
  EXPECT_GT(grown.triangles.Size(), 700);  // of 800
  EXPECT_TRUE(std::ranges::all_of(grown.triangles, isOnRound));
}

// Nor two strips that stand at 45 degrees, each nearly level with the face beside it.
TEST(FilletSegmentation, TakesNearlyFlatFacesForNone) {
  for (const double turn : {0.001, 0.2})
    EXPECT_EQ(Grow(support::Tube(50 / turn, 20, 20, 8, turn), 160).radius, 0) << turn;
  for (const int along : {4, 10})
    EXPECT_EQ(Grow(support::RoundedLBlock(1, 2, 25, along), 5).radius, 0) << along;
}

// Sections of so few points lie on circles through the long walls and along the rim as well.
TEST(FilletSegmentation, FindsNoWideRadiusOnRoundsOfTwoStrips) {
  for (const int along : {1, 10})
    for (int seed = 1; seed <= 4 * along; ++seed)
      EXPECT_EQ(Grow(support::RoundedLBlock(3, 2, 15, along), seed).radius, 0) << along << ' ' << seed;
  const double round = std::sqrt(0.5);
  const std::vector<VRKMathPoint2D> disc{{0, 0},   {40, 0}, {40, 19}, {39 + round, 19 + round},
                                         {39, 20}, {0, 20}};
  for (int seed = 3 * 72 + 1; seed <= 7 * 72; seed += 5)
    EXPECT_LT(Grow(support::Revolved(disc, false, 72), seed).radius, 1.1) << seed;
}

TEST(FilletSegmentation, LeavesFacesWithoutASectionAlone) {
  const Grown onPlane = Grow(support::RoundedLBlock(3, 8, 15, 20), 16 * 20 + 2 * 20 + 7);
  EXPECT_EQ(onPlane.status, S_OK);
  EXPECT_EQ(onPlane.radius, 0);
  EXPECT_EQ(onPlane.triangles.Size(), 0);
  EXPECT_EQ(onPlane.angle, -1);
}

// Sections over a few of their triangles showed half the radius, and the growth ended beside the seed.
TEST(FilletSegmentation, GrowsNoisyRoundsWhole) {
  constexpr int strips = 16, along = 40, size = 2 * strips * along;
  for (const double noise : {0.01, 0.03})
    for (const bool isHollow : {false, true}) {
      support::Shape block = support::WithNoise(support::RoundedLBlock(4, strips, 15, along), noise, 1);
      if (isHollow) block = support::Inverted(block);
      for (int seed = size / 8; seed < size; seed += size / 4) {
        const Grown grown = Grow(support::Turned(block, {1, 2, 3}, 0.6), seed);
        EXPECT_NEAR(grown.radius, 4, 0.12) << noise << ' ' << seed;
        const auto nbOfRound = std::ranges::count_if(grown.triangles, [](int t) { return t <= size; });
        EXPECT_GT(nbOfRound, 0.95 * size) << noise << ' ' << seed;
        EXPECT_LT(grown.triangles.Size() - nbOfRound, 0.05 * size) << noise << ' ' << seed;
      }
    }
}

TEST(FilletSegmentation, RefusesHostileInputAtOnce) {
  support::Shape equal = support::Patch(1, 1, 30, 30);
  for (VRKMathPoint& p : equal.points) p = {7, 7, 7};
  const struct {
    const char* name;
    support::Shape shape;
    int seed, error;
  } cases[] = {{"nothing", {}, 1, 9001000},
               {"two triangles", support::Patch(1, 1, 1, 1), 1, 9001000},
               {"all points equal", equal, 1, 9001000},
               {"no such seed", support::Patch(9, 9, 9, 9), 163, 9001008}};
  for (const auto& c : cases) {
    const Grown grown = Grow(c.shape, c.seed);
    EXPECT_EQ(grown.status, E_FAIL) << c.name;
    EXPECT_EQ(grown.error, c.error) << c.name;
    EXPECT_EQ(grown.triangles.Size(), 0) << c.name;
  }
  EXPECT_EQ(VRKPolyP2D_FilletSegmentation_V7K(nullptr, {}, 1).Run(), E_FAIL);
}

}  // namespace
