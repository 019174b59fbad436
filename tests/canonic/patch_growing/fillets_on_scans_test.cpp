/*
 * Builds synthetic scans of rounds whose true triangles are known and checks that growing a fillet
 * from a clicked triangle gives them back. A Blend describes the round. MakeScan sorts the
 * triangles of a flat sheet into round and not round, then bends, dents, shakes, turns, scales and
 * moves that sheet without renumbering it. The tests hand the mesh to ExpandFillet and compare its
 * triangles, radius and spine with the Blend. Mesh triangles count from 1, while the table of true
 * ones counts from 0.
 */
#include <gtest/gtest.h>

#include "mesh/facet_geometry.h"
#include "patch_growing/expansion.h"
#include "support/shapes.h"
#include "support/tally.h"

namespace {

using support::Shape;

// Lengths before scaling. kEndDepth must stay below the radius of a blend with ends, since Bend
// subtracts up to that much from it: 3 - 2.2 leaves 0.8.
constexpr double kEdge = 0.4, kFlat = 5, kEndDepth = 2.2;

// A round between two flat or conical faces, evenly cut into triangles.
struct Blend {
  const char* name;
  double radius = 3, turn = 90;  // degrees
  double ring = 0;               // radius of the circle along which the round runs; 0 = it is straight
  double length = 12, scale = 1;
  bool isHollow = false, isDented = false;
  bool hasEnds = false;     // flat faces square to the round, behind sharp edges
  double noise = 1.0 / 12;  // largest one of a coordinate, beside the triangles' edges

  // Noise moves each coordinate by at most noise * kEdge, so a corner by at most sqrt(3) = 1.73
  // times that, which 1.8 just covers. By default this is 1.8 / 12 * 0.4 = 0.06.
  double GetTolerance() const { return 1.8 * noise * kEdge * scale; }
  double GetWidth() const { return radius * turn / VRKRadianToDegree; }
};

// How far a point of the sheet lies beyond the ends of the round.
double GetDepth(const Blend& blend, double y) {
  // With ends, y = 1 lies 2.2 - 1 = 1.2 beyond the first one; between the ends the largest of the
  // three is 0.
  return blend.hasEnds ? std::max({kEndDepth - y, y - kEndDepth - blend.length, 0.0}) : 0;
}

// From the flat sheet to its place: the round begins kFlat behind the sheet's edge.
VRKMathPoint Bend(const Blend& blend, const VRKMathPoint& p) {
  // For radius 3 and 90 degrees the round is 4.71 wide. A point 2 past it has the full angle,
  // before = 0 and after = 2, and so lands at x = 3, z = 3 + 2 = 5.
  const double way = p.x - kFlat, width = blend.GetWidth();
  const double angle = std::clamp(way, 0.0, width) / blend.radius;
  const double before = std::min(way, 0.0), after = std::max(way - width, 0.0);
  // Beyond an end the point moves towards the axis of the round by its depth, while y is held at
  // the end below. So the rest of the sheet folds up into a flat face square to the round.
  const double radius = blend.radius - GetDepth(blend, p.y);
  const double x = before + radius * std::sin(angle) + after * std::cos(angle),
               z = blend.radius - radius * std::cos(angle) + after * std::sin(angle);
  if (blend.hasEnds) return {x, std::clamp(p.y, kEndDepth, kEndDepth + blend.length), z};
  if (blend.ring == 0) return {x, p.y, z};
  const double turn = p.y / blend.ring;
  return {(blend.ring + x) * std::cos(turn), (blend.ring + x) * std::sin(turn), z};
}

struct Scan {
  VRKPolyPtr<VRKIPolyMesh> mesh;
  std::vector<bool> isRound;  // by triangle, from 0
  std::vector<int> onRound;  // triangles to click on: in the middle, at a quarter, at the rims, beside an end
  int onFlatFace = 0;
};
Scan MakeScan(const Blend& blend, std::uint32_t draw) {
  const double width = blend.GetWidth() + 2 * kFlat,
               length = blend.length + (blend.hasEnds ? 2 * kEndDepth : 0);
  const int nbAcross = static_cast<int>(std::lround(width / kEdge)),
            nbAlong = static_cast<int>(std::lround(length / kEdge));
  const Shape sheet = support::Patch(width, length, nbAcross, nbAlong);
  Scan scan;
  // Sorted while the sheet is still flat, where x and y alone tell what a triangle will belong to.
  // The order must survive the steps below, as the result is looked up by triangle number.
  for (const auto& [a, b, c] : sheet.triangles) {
    const VRKMathPoint centre =
        VRKFacetCentroid({sheet.points[a - 1], sheet.points[b - 1], sheet.points[c - 1]});
    scan.isRound.push_back(centre.x > kFlat && centre.x < kFlat + blend.GetWidth() &&
                           GetDepth(blend, centre.y) == 0);
  }
  // Two triangles to a cell, cells counted along x first. On the default sheet of 37 by 30 cells,
  // the middle of the round falls in row 15, column 18: 2 * (37 * 15 + 18) + 1 = 1147.
  const auto getTriangleAt = [&](double x, double y) {
    return 2 * (nbAcross * static_cast<int>(y / length * nbAlong) + static_cast<int>(x / width * nbAcross)) +
           1;
  };
  for (const double share : {0.5, 0.25, 0.01, 0.99})
    scan.onRound.push_back(getTriangleAt(kFlat + share * blend.GetWidth(), length / 2));
  if (blend.hasEnds)
    for (const double share : {0.5, 0.2})
      scan.onRound.push_back(getTriangleAt(kFlat + share * blend.GetWidth(), kEndDepth + 1.5 * kEdge));
  scan.onFlatFace = getTriangleAt(kFlat / 2, length / 2);

  Shape shape = sheet;
  for (VRKMathPoint& p : shape.points) {
    // A bump 0.3 high that fades to 0.11 at a distance of 1. It is measured on the flat sheet, so
    // it must be worked out before p is bent. At three quarters of the length it stays clear of
    // the seeds in the middle.
    const VRKMathPoint dent{kFlat + blend.GetWidth() / 2, 0.75 * blend.length, 0};
    const double depth = blend.isDented ? 0.3 * std::exp(-p.SquareDistanceTo(dent)) : 0;
    p = Bend(blend, p) + VRKMathVector{0, 0, depth};
  }
  if (blend.isHollow) shape = support::Inverted(shape);
  // Noise comes before scaling, so that it grows with the part just as GetTolerance does. Moving
  // comes last, which leaves the smallest part, 0.12 long, some 370 away from the origin.
  shape = support::Turned(support::WithNoise(shape, blend.noise * kEdge, draw), {1, 2, 3}, 0.7);
  scan.mesh = support::MakeMesh(support::Moved(support::Scaled(shape, blend.scale), {300, -200, 100}));
  return scan;
}

TEST(FilletOnScan, IsFoundFromEveryPlaceOnIt) {
  support::Tally tally;
  std::uint32_t draw = 0;
  for (const Blend& blend :
       {Blend{.name = "quarter"}, Blend{.name = "hollow", .isHollow = true},
        Blend{.name = "slight turn", .radius = 8, .turn = 30}, Blend{.name = "strong turn", .turn = 150},
        Blend{.name = "wide", .radius = 10}, Blend{.name = "long", .length = 80},
        // Of a dense scan a small piece shows nothing but noise.
        Blend{.name = "dense", .radius = 18, .length = 40, .noise = 0.3},
        Blend{.name = "small", .scale = 0.01}, Blend{.name = "large", .scale = 100},
        Blend{.name = "ring", .ring = 15}, Blend{.name = "exact ring", .ring = 15, .noise = 0.01},
        Blend{.name = "between sharp ends", .length = 20, .hasEnds = true},
        Blend{.name = "exact, between sharp ends", .length = 20, .hasEnds = true, .noise = 0.01},
        Blend{.name = "dented", .length = 24, .isDented = true}}) {
    const Scan scan = MakeScan(blend, ++draw);
    ExpansionSettings settings;
    settings.scan.emplace().tolerance = blend.GetTolerance();
    const auto isFound = [&](int seed) {
      const auto fillet = ExpandFillet(*scan.mesh, seed, settings);
      if (!fillet || std::abs(fillet->radius / blend.scale - blend.radius) > 0.03 * blend.radius)
        return false;
      const auto nbRight =
          std::ranges::count_if(fillet->triangles, [&](int t) { return scan.isRound[t - 1]; });
      // Right triangles are weighed against the union of true and found ones, so missing and
      // surplus ones both count. With 1000 true and 1000 found, 970 right give 970 / 1030 = 0.94
      // and pass; 960 give 0.92 and fail.
      const auto nbRound = std::ranges::count(scan.isRound, true);
      const auto nbInEither = nbRound + fillet->triangles.Size() - nbRight;
      return static_cast<double>(nbRight) >= 0.93 * static_cast<double>(nbInEither);
    };
    for (const int seed : scan.onRound) tally.Add(isFound(seed), blend.name + std::to_string(seed));
    EXPECT_FALSE(ExpandFillet(*scan.mesh, scan.onFlatFace, settings)) << blend.name;
  }
  // Twelve blends with four seeds and two with six make 60 clicks, of which 51 must succeed.
  EXPECT_GE(tally.GetShare(), 0.85) << tally.GetMissed();
}

// The spine runs through the ball's centres in their order, and closes where the round does.
TEST(FilletOnScan, HasASpine) {
  constexpr double kRing = 12;
  for (const bool isClosed : {false, true}) {
    const Blend blend{.name = "ring", .ring = kRing};
    const Shape sheet = support::Patch(blend.GetWidth() + 2 * kFlat, 1, 37, 1);
    std::vector<VRKMathPoint2D> profile;
    for (int i = 0; i <= 37; ++i) {
      // At y = 0 the ring does not turn the point, so x is its distance from the ring's axis and z
      // its height: a profile ready to be revolved.
      const VRKMathPoint p = Bend(blend, {sheet.points[i].x, 0, 0});
      profile.push_back({p.x, p.z});
    }
    const double turn = isClosed ? support::kFullTurn : support::kFullTurn / 2;
    const Shape shape = support::Revolved(profile, false, static_cast<int>(turn * kRing / kEdge), turn);
    const auto mesh = support::MakeMesh(support::WithNoise(shape, blend.noise * kEdge, 3));
    // Half of the triangles fill 18.5 of the 37 rows along the profile, which is the middle of the
    // round.
    const int seed = mesh->GetNbTriangles() / 2;
    ExpansionSettings settings;
    settings.scan.emplace().tolerance = blend.GetTolerance();
    const auto fillet = ExpandFillet(*mesh, seed, settings);
    ASSERT_TRUE(fillet);
    EXPECT_EQ(fillet->isClosed, isClosed);
    double length = 0;
    for (std::size_t i = 0; i + 1 < fillet->sections.size(); ++i) {
      // The ball's centre lies where the round begins, at x = 0 before the ring is added, and one
      // radius up: 12 from the axis at height 3.
      const VRKMathPoint& p = fillet->sections[i]._Center;
      EXPECT_NEAR(std::hypot(p.x, p.y), kRing, 0.1);
      EXPECT_NEAR(p.z, blend.radius, 0.1);
      length += p.DistanceTo(fillet->sections[i + 1]._Center);
    }
    // A closed spine must measure about 2 * pi * 12 = 75.4, so its last section has to come back
    // close to the first one.
    EXPECT_NEAR(length, turn * kRing, 0.05 * turn * kRing);
  }
}

}  // namespace
