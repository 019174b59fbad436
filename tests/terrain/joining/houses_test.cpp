#include <cmath>
#include <functional>

#include "mesh_tools/triangle_tree.h"
#include "support/measures.h"
#include "terrain/joining/joined_pieces.h"

namespace {

// A closed body, whose sides the ground divides in its own way.
TEST(MeshMerger, SetsAHouseIntoTheGroundAroundIt) {
  for (const int parts : {1, 2, 3})
    for (const double foundation : {0.0, 2.0}) {
      const int cells = 3 * parts;
      support::Shape ground = support::Patch(30, 30, cells, cells);
      std::erase_if(ground.triangles, [&](const std::array<int, 3>& t) {
        double x = 0, y = 0;
        for (const int v : t) {
          x += ground.points[v - 1].x / 3;
          y += ground.points[v - 1].y / 3;
        }
        return std::max(std::abs(x - 15), std::abs(y - 15)) < 5;
      });
      const support::Shape house = support::Renumbered(
          support::Moved(support::Box(10, 10, 4 + foundation, 1), {10, 10, -foundation}), parts);
      for (const double turn : {0.0, 0.3, 1.1}) {
        const auto merged =
            Join({support::MakeMesh(Surveyed(ground, turn)), support::MakeMesh(Surveyed(house, turn))});
        EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 4), 800 * 4, 0.1)
            << parts << ' ' << foundation << ' ' << turn;
        EXPECT_EQ(support::EulerNumber(*merged), 1) << parts << ' ' << foundation << ' ' << turn;
      }
    }
}

// Its points lie off the walls by up to a centimetre, a hundredth of their distance.
TEST(MeshMerger, SetsAHouseIntoAFineScanOfTheGround) {
  support::Shape ground = support::Patch(20, 20, 20, 20);
  std::erase_if(ground.triangles, [&](const std::array<int, 3>& t) {
    return std::ranges::all_of(t, [&](int v) {
      const VRKMathPoint& p = ground.points[v - 1];
      return std::max(std::abs(p.x - 10), std::abs(p.y - 10)) <= 5;
    });
  });
  const support::Shape house = support::Moved(support::Box(10, 10, 8, 1), {5, 5, -2});
  for (double turn = 0.1; turn < 1.6; turn += 0.1) {
    const auto merged =
        Join({support::MakeMesh(Surveyed(ground, turn, 100)), support::MakeMesh(Surveyed(house, turn, 100))});
    EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 6), 300 * 6, 1) << turn;
    EXPECT_EQ(support::EulerNumber(*merged), 1) << turn;
  }
}

// A plan in whole decimetres lies beside them: it says nothing of houses in whole millimetres.
TEST(MeshMerger, KeepsTheGapBetweenTwoHouses) {
  const auto plan = support::MakeMesh(support::Moved(support::Patch(60, 60, 1, 1), {-70.3, -80.7, 0}));
  for (const double gap : {0.02, 0.05, 0.1}) {
    const support::Shape house = support::Moved(support::Box(8, 12, 5, 1), {0.123, 0.456, 0});
    const auto merged =
        Join({plan, support::MakeMesh(house), support::MakeMesh(support::Moved(house, {8 + gap, 0.321, 1}))});
    EXPECT_EQ(support::EulerNumber(*merged), 3) << gap;
  }
}

// The end of a sheet has cut it open, or its triangles run the other way round than the ground's, or half of
// its floor does, or all of it, while a wall runs both ways round. Without a foundation it shares the feet of
// its walls with the ground.
TEST(MeshMerger, TakesNoFloorForTheRoofOfItsHouse) {
  support::Shape ground = support::Patch(30, 20, 3, 2);
  std::erase_if(ground.triangles, [](const auto& t) { return t[0] == 2 && (t[1] == 3 || t[1] == 7); });
  for (const double foundation : {0.0, 1.0})
    for (const int numbering : {1, 2, 3}) {
      const support::Shape whole = support::Renumbered(
          support::Moved(support::Box(10, 10, 5 + foundation, 1), {10, 0, -foundation}), numbering);
      const auto isAll = [&](const std::array<int, 3>& t, const auto& holds) {
        return std::ranges::all_of(t, [&](int v) { return holds(whole.points[v - 1]); });
      };
      const auto cutOpen = [&](support::Shape house) {
        std::erase_if(house.triangles, [&](const auto& t) {
          return isAll(t, [](const VRKMathPoint& p) { return p.y == 0; });
        });
        return house;
      };
      const support::Shape open = cutOpen(whole);
      support::Shape halfTurned = whole;
      const auto half = std::ranges::find_if(halfTurned.triangles, [&](const auto& t) {
        return isAll(t, [&](const VRKMathPoint& p) { return p.z == -foundation; });
      });
      std::swap((*half)[0], (*half)[1]);
      support::Shape allTurned = open;
      for (const auto& [a, b, c] : open.triangles)
        if (isAll({a, b, c}, [](const VRKMathPoint& p) { return p.y == 10; }))
          allTurned.triangles.push_back({b, a, c});
      for (auto& t : allTurned.triangles)
        if (isAll(t, [&](const VRKMathPoint& p) { return p.z == -foundation; })) std::swap(t[0], t[1]);
      for (const support::Shape& house : {whole, open, support::Inverted(whole), support::Inverted(open),
                                          halfTurned, cutOpen(halfTurned), allTurned})
        for (const double turn : {0.0, 0.4}) {
          const support::Shape site = support::Welded(support::Joined(house, ground));
          const auto merged = Join({support::MakeMesh(Surveyed(site, turn))});
          EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 5), 500 * 5, 0.1)
              << foundation << ' ' << numbering << ' ' << turn;
        }
    }
}

// A house with four walls 10 m from its middle on ground that lies at 1 m: its eaves hang over the ground, or
// its walls end above the roof, or a tower stands on it.
TEST(MeshMerger, KeepsRoofsThatDoNotEndAtTheirWalls) {
  using Profile = std::vector<VRKMathPoint2D>;  // distance from the middle, height
  const auto make = [](std::initializer_list<Profile> profiles) {
    support::Shape shape;
    for (const Profile& profile : profiles)
      shape = support::Joined(shape, support::Revolved(profile, false, 4));
    return shape;
  };
  const support::Shape ground = make({{{30, 1}, {10, 1}}}),
                       walls = make({{{10, 1}, {10, 6}, {5, 6}}, {{0, 1}, {10, 1}}}),
                       roof = make({{{5, 6}, {0, 6}}});
  struct {
    support::Shape part;
    double height;  // in the middle
  } const houses[] = {{make({{{11, 6}, {10, 6}}}), 6},
                      {make({{{10, 6}, {10, 7}}}), 6},
                      {make({{{5, 6}, {5, 9}, {0, 9}}}), 9}};
  for (const auto& [part, height] : houses)
    for (const bool isOneMesh : {true, false})
      for (const int numbering : {1, 2, 3, 4}) {
        const support::Shape house = support::Joined(support::Joined(walls, roof), part);
        const auto finish = [&](const support::Shape& shape) {
          return support::MakeMesh(Surveyed(support::Renumbered(support::Welded(shape), numbering), 0.4));
        };
        const auto merged = isOneMesh ? Join({finish(support::Joined(ground, house))})
                                      : Join({finish(ground), finish(house)});
        const VRKPolyTriangleTree tree(*merged);
        for (const auto& [x, expected] : {std::pair{0.1, height}, {4.0, height}, {6.0, 6.0}}) {
          const VRKMathPoint at = Surveyed({{{x, 0.1, 0}}, {}}, 0.4).points[0];
          EXPECT_NEAR(tree.GetVerticalHits(at.x, at.y).back().point.z, expected, 1e-6)
              << height << ' ' << isOneMesh << ' ' << numbering;
        }
      }
}

// There the floor of a house, or what there is of it, goes on as the ground, which is no underside.
TEST(MeshMerger, KeepsTheGroundBeforeAGate) {
  support::Shape ground = support::Patch(30, 30, 3, 3);
  std::erase_if(ground.triangles, [](const auto& t) { return t[0] == 6 && (t[1] == 7 || t[1] == 11); });
  support::Shape house = support::Moved(support::Box(10, 10, 6, 1), {10, 10, 0});
  std::erase_if(house.triangles, [&](const std::array<int, 3>& t) {
    return std::ranges::all_of(t, [&](int v) { return house.points[v - 1].y == 10; });
  });
  for (std::size_t missing = 0; missing <= house.triangles.size(); ++missing) {
    support::Shape part = house;
    if (missing < part.triangles.size())
      part.triangles.erase(part.triangles.begin() + static_cast<int>(missing));
    for (const support::Shape& turned : {part, support::Inverted(part)}) {
      const auto merged = Join({support::MakeMesh(support::Welded(support::Joined(turned, ground)))});
      EXPECT_GE(support::PlanArea(*merged), 800 - 1e-6) << missing;
    }
  }
}

// Each triangle comes into the tile in which its middle lies: the floor may lie in one, what is above it in
// the other, and the walls beside it in either. The house may be inside out.
TEST(MeshMerger, JoinsAHouseThatWasCutWithItsGround) {
  support::Shape ground = support::Patch(30, 30, 3, 3);
  std::erase_if(ground.triangles, [](const auto& t) { return t[0] == 6 && (t[1] == 7 || t[1] == 11); });
  support::Shape house = support::Moved(support::Box(10, 10, 6, 1), {-5, -5, 0}),
                 floor = support::Turned(house, {0, 0, 1}, VRKPI / 2);  // divided along the other diagonal
  const auto isOfFloor = [&](const std::array<int, 3>& t) {
    return std::ranges::all_of(t, [&](int v) { return house.points[v - 1].z == 0; });
  };
  std::erase_if(house.triangles, isOfFloor);
  std::erase_if(floor.triangles, std::not_fn(isOfFloor));
  house = support::Moved(support::Joined(house, floor), {15, 15, 0});
  for (const support::Shape& built : {house, support::Inverted(house)})
    for (const double turn : {0.0, 0.6, 1.2, 1.8, 2.4, 3.0})
      for (const double along : {-4.0, -2.0, 0.0, 2.0, 4.0}) {
        const support::Shape site = support::Welded(support::Joined(built, ground));
        std::array<support::Shape, 2> tiles{site, site};
        for (const int side : {0, 1})
          std::erase_if(tiles[side].triangles, [&](const std::array<int, 3>& t) {
            double distance = -along;  // of its middle from the border
            for (const int v : t)
              distance += ((site.points[v - 1].x - 15) * std::cos(turn) +
                           (site.points[v - 1].y - 15) * std::sin(turn)) /
                          3;
            return (distance > 0) == (side == 0);
          });
        const auto a = support::MakeMesh(tiles[0]), b = support::MakeMesh(tiles[1]);
        for (const Pieces& pieces : {Pieces{a, b}, Pieces{b, a}}) {
          const auto merged = Join(pieces);
          EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 6), 800 * 6, 0.1)
              << turn << ' ' << along;
          EXPECT_NEAR(support::PlanArea(*merged), 900, 0.1) << turn << ' ' << along;
        }
      }
}

// A strip of the old one runs the other way round, as floors do, but it fills the gap in the new one.
TEST(MeshMerger, KeepsAnOldSurveyBelowANewOne) {
  support::Shape old = support::Patch(40, 40, 4, 4),
                 recent = support::Moved(support::Patch(40, 40, 40, 40), {0, 0, 0.2});
  for (std::array<int, 3>& t : old.triangles)
    if (std::ranges::all_of(t, [&](int v) { return std::abs(old.points[v - 1].y - 15) <= 5; }))
      std::swap(t[0], t[1]);
  std::erase_if(recent.triangles, [&](const std::array<int, 3>& t) {
    return std::ranges::all_of(t, [&](int v) {
      const VRKMathPoint& p = recent.points[v - 1];
      return std::max(std::abs(p.x - 12.5), std::abs(p.y - 12.5)) < 0.6;
    });
  });
  ASSERT_EQ(recent.triangles.size(), 3198u);
  EXPECT_NEAR(support::PlanArea(*Join({support::MakeMesh(old), support::MakeMesh(recent)})), 1600, 1e-3);
}

// Its walls end at the ground below their corners, and hang over it in between.
TEST(MeshMerger, SetsAHouseOntoUnevenGround) {
  support::Shape ground = support::Patch(30, 30, 6, 6);
  for (VRKMathPoint& p : ground.points) p.z = std::fmod(p.x + p.y, 10) == 0 ? 0 : -0.5;
  std::erase_if(ground.triangles, [&](const std::array<int, 3>& t) {
    return std::ranges::all_of(t, [&](int v) {
      const VRKMathPoint& p = ground.points[v - 1];
      return std::max(std::abs(p.x - 15), std::abs(p.y - 15)) <= 5;
    });
  });
  support::Shape house = support::Moved(support::Box(10, 10, 6, 1), {10, 10, 0});
  const double volume = support::VolumeBelow(support::GetTriangles(*support::MakeMesh(ground)), 6);
  for (const double turn : {0.0, 0.3, 1.1}) {
    const auto merged =
        Join({support::MakeMesh(Surveyed(ground, turn)), support::MakeMesh(Surveyed(house, turn))});
    EXPECT_NEAR(support::VolumeBelow(support::GetTriangles(*merged), 6), volume, 0.1) << turn;
    EXPECT_EQ(support::EulerNumber(*merged), 1) << turn;
  }
}

}  // namespace
