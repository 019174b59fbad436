/*
 * Checks on strips of known widths and turns whether triangles form a round or just a fold between
 * flat faces, and whether one strip is a flat among the even strips of a round. For the first
 * question MakeShape builds the strips, GetCylinder lays a cylinder through their edges, and both
 * go to IsMoreThanFold with the ids of the triangles in question. The second needs no mesh, since
 * IsFlatBetween works on depths alone.
 */
#include "part_surface/facets_on_form.h"

#include <gtest/gtest.h>

#include "math/circle.h"
#include "support/shapes.h"

namespace {

// Flat strips side by side, 10 long.
struct Strips {
  std::vector<double> widths;
  // One fewer than the widths.
  std::vector<double> turns;  // in degrees, from each to the next
};

support::Shape MakeShape(const Strips& strips) {
  support::Shape shape{{{0, 0, 0}, {0, 10, 0}}, {}};
  double direction = 0;
  for (std::size_t i = 0; i < strips.widths.size(); ++i) {
    // The first strip runs along x; a positive turn bends the next one down, a negative one back
    // up.
    if (i > 0) direction -= strips.turns[i - 1] / VRKRadianToDegree;
    const VRKMathVector across{std::cos(direction), 0, std::sin(direction)};
    // Strip i begins at the edge a, a + 1 and ends at a + 2, a + 3, so neighbours share an edge.
    const int a = 2 * static_cast<int>(i) + 1;
    // Each push shifts the end of the list, so two places back is first the one end of the last
    // edge, then the other.
    for (int k = 0; k < 2; ++k)
      shape.points.push_back(shape.points[shape.points.size() - 2] + strips.widths[i] * across);
    shape.triangles.insert(shape.triangles.end(), {{a, a + 2, a + 3}, {a, a + 3, a + 1}});
  }
  return shape;
}

// Through the first three edges from that of a strip on.
CylinderValues GetCylinder(const support::Shape& shape, std::size_t strip) {
  // Even places hold the ends at y = 0. Two strips must follow from here; two of width 2 that turn
  // by 45 degrees give the radius 1 / sin(22.5°), about 2.61.
  const auto circle = VRKMathSetOfPointsND::FindCircle(
      std::array{shape.points[2 * strip], shape.points[2 * strip + 2], shape.points[2 * strip + 4]}, 1e-9);
  return {circle->centre, {0, 1, 0}, circle->radius};
}

TEST(IsMoreThanFold, TellsRoundsFromFlatFacesThatMeet) {
  struct Case {
    const char* name;
    Strips strips;
    int first, last;  // those that are asked about, from 0
    bool isRound;
  };
  // A turn of 8 degrees between two of 80 is a fold; 45 between two of 22.5 is an arc that runs
  // smoothly into its neighbours.
  for (const Case& c : {Case{"roof on its walls", {{9, 5, 5, 9}, {80, 8, 80}}, 1, 2, false},
                        {"uneven roof", {{9, 5, 2, 9}, {80, 8, 80}}, 1, 2, false},
                        {"roof alone", {{5, 5}, {8}}, 0, 1, false},
                        {"socket that turns back", {{5, 5, 5, 5}, {60, -30, 60}}, 1, 2, false},
                        {"fillet of two rows", {{9, 2, 2, 9}, {22.5, 45, 22.5}}, 1, 2, true},
                        {"part of a round", {{2, 2, 2, 2}, {10, 10, 10}}, 1, 2, true},
                        {"three rows alone", {{2, 2, 2}, {15, 15}}, 0, 2, true}})
    for (const int trianglesOfOne : {1, 4}) {
      SCOPED_TRACE(c.name);
      const support::Shape shape = MakeShape(c.strips);
      const auto mesh = support::MakeMesh(trianglesOfOne == 1 ? shape : support::Refined(shape));
      VRKRawCollint triangles;
      // Relies on refined triangles staying together in fours: strips 1 and 2 then have the ids 9
      // to 24.
      for (int t = 2 * trianglesOfOne * c.first; t < 2 * trianglesOfOne * (c.last + 1); ++t)
        triangles.Append(t + 1);
      EXPECT_EQ(IsMoreThanFold(*mesh, triangles, GetCylinder(shape, static_cast<std::size_t>(c.first))),
                c.isRound);
      // Two flat faces have few corners, which lie on some ring as well.
      EXPECT_EQ(IsMoreThanFold(*mesh, triangles, TorusValues{{}, {0, 1, 0}, 3, 10}), c.last - c.first > 1);
    }
}

// Corners on a slanted line go round the cylinder in equal steps, but face nowhere.
TEST(IsMoreThanFold, SeesNoRoundInTrianglesWithoutArea) {
  const auto mesh =
      support::MakeMesh({{{-1, -10, 0}, {0, 0, 0}, {1, 10, 0}, {-5, 0, 0}}, {{1, 2, 3}, {2, 1, 4}}});
  VRKRawCollint triangles;
  triangles.Append(1);
  for (const CanonicForm& form : {CanonicForm(CylinderValues{{0, 0, -3}, {0, 1, 0}, 3}),
                                  CanonicForm(TorusValues{{}, {0, 1, 0}, 3, 10})})
    EXPECT_FALSE(IsMoreThanFold(*mesh, triangles, form));
}

TEST(IsFlatBetween, MeasuresAStripByEvenOnes) {
  constexpr double kRadius = 10;
  // Height of an arc over its chord, nearly: 0.05 for the width 2 and 0.61 for 7, twelve times as
  // much, but 0.19 for 3.9.
  const auto getDepth = [](double width) { return width * width / (8 * kRadius); };
  struct Case {
    const char* name;
    double width;
    std::vector<double> others;
    bool isFlat;
  };
  for (const Case& c : {Case{"flat of a shaft", 7, {2, 2, 2, 2}, true},
                        {"wide strip", 3.9, {2, 2, 2, 2}, false},
                        {"narrow strips where a cut ends", 7, {0.1, 2, 2, 2, 2, 0.3}, true},
                        {"reduced mesh", 9, {1, 2, 4}, false},
                        {"one other", 7, {2}, false},
                        {"wall beside a tiny round", 8.1, {2}, true},
                        {"two others, one of them narrow", 7, {0.5, 2}, true},
                        {"wide strip beside a narrow one", 3.9, {0.5, 2}, false}}) {
    std::vector<double> depths;
    for (const double width : c.others) depths.push_back(getDepth(width));
    EXPECT_EQ(IsFlatBetween(getDepth(c.width), depths, 0), c.isFlat) << c.name;
    EXPECT_FALSE(IsFlatBetween(getDepth(c.width), depths, getDepth(c.width))) << c.name;  // within the noise
  }
}

}  // namespace
