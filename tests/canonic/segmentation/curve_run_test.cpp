/*
 * Makes curves from points of known circles, straights and other lines, and checks which circles
 * the operators find in them. MakeArc gives the points, AddNoise may disturb them, and MakeCurve
 * turns them into a curve. FindArcs runs the detection, which divides a curve into arcs and a
 * remainder, and sums up the result for comparison. The RecognizeOper tests mostly call the two
 * recognisers, which name one form for a whole curve. Noise comes from generators with fixed
 * seeds. Where some failures are tolerable, a test counts the successes and compares them with a
 * limit.
 */
#include <gtest/gtest.h>

#include <ctime>
#include <optional>
#include <random>

#include "VRKPolyCanonicDetectOper.h"
#include "VRKPolyCanonicFastRecognizeOper.h"
#include "VRKPolyCanonicRecognizeOper.h"
#include "kernels/canonic_form.h"
#include "support/shapes.h"

namespace {

// The numbering starts at the point with index first and wraps around: four points with first = 2
// are appended in the order 2, 3, 0, 1. An empty list never reaches the modulo.
VRKIPolyCurve MakeCurve(const std::vector<VRKMathPoint>& points, bool isClosed, std::size_t first = 0) {
  VRKIPolyCurve curve;
  for (std::size_t i = 0; i < points.size(); ++i) curve.AppendVertex(points[(i + first) % points.size()]);
  curve.SetClosed(isClosed);
  return curve;
}

// Steps evenly from start through turn, both in radians. With withEnd there is one vertex more
// than edges, so 32 edges give 33. A full turn goes without it, since its end would repeat the
// first point.
std::vector<VRKMathPoint> MakeArc(double x, double radius, double start, double turn, int edges,
                                  bool withEnd) {
  std::vector<VRKMathPoint> points;
  for (int i = 0; i < edges + withEnd; ++i) {
    const double angle = start + turn * i / edges;
    points.push_back({x + radius * std::cos(angle), radius * std::sin(angle), 0});
  }
  return points;
}

struct Arcs {
  std::vector<int> sizes;  // of the arcs, then of the remainder, 0 without one
  // In the order of the arcs in sizes, which has one more entry for the remainder.
  std::vector<double> radii;
  double farthestOff = 0;  // of the vertices from their arcs
};

// Uses a fresh operator for each call, so no setting carries over. A tolerance that is not given
// stays as the operator has it by default.
Arcs FindArcs(const VRKIPolyCurve& curve, bool interpolate = false, std::optional<double> sag = {},
              std::optional<double> exact = {}) {
  VRKPolyCanonicDetectOper detection;
  if (exact) detection.SetToleranceExact(static_cast<float>(*exact));
  detection.SetUseUVInterpolation(interpolate);
  if (sag) detection.SetToleranceSag(static_cast<float>(*sag));
  VRKPolyIntegerSetCover cover;
  VRKPolySegmentLayer forms;
  EXPECT_EQ(detection.Run(curve, curve.GetVertexIterator(), cover, &forms), S_OK);
  Arcs arcs;
  int remainder = 0, total = 0;
  for (const int id : cover.GetSubSets()) {
    VRKMathPoint centre;
    VRKMathVector axis;
    double radius = 0;
    total += cover.GetNbElements(id);
    if (forms.GetGeometricForm(id).GetCircleParameters(centre, axis, radius)) {
      arcs.sizes.push_back(cover.GetNbElements(id));
      arcs.radii.push_back(radius);
      for (const int vertex : cover.GetSubSetElements(id)) {
        const VRKMathPoint p = curve.GetVertexPosition(vertex);
        // The height over the circle's plane and the distance from the cylinder around its axis
        // are perpendicular to each other. Together they give the distance from the circle itself:
        // 3 and 4 make 5.
        const double off = std::hypot(GetHeight(PlaneValues{centre, axis}, p),
                                      GetHeight(CylinderValues{centre, axis, radius}, p));
        arcs.farthestOff = std::max(arcs.farthestOff, off);
      }
    } else {
      // The vertices outside arcs must come as one set, however many stretches of the curve they
      // lie on.
      EXPECT_EQ(remainder, 0);
      remainder = cover.GetNbElements(id);
    }
  }
  // A vertex that is left out makes the sum too small, one that two sets share makes it too large.
  EXPECT_EQ(total, curve.GetNbVertices());
  // Appended even when it is 0. So a curve without arcs gives one entry, its number of vertices,
  // and a full circle gives its number followed by 0.
  arcs.sizes.push_back(remainder);
  return arcs;
}

TEST(CurveRun, CutsASlotIntoTwoArcsWhereverItsNumberingStarts) {
  const double half = support::kFullTurn / 2;
  std::vector<VRKMathPoint> slot = MakeArc(50, 10, -half / 2, half, 32, true);
  for (const double x : {40.0, 30.0, 20.0, 10.0}) slot.push_back({x, 10, 0});
  for (const VRKMathPoint& p : MakeArc(0, 10, half / 2, half, 32, true)) slot.push_back(p);
  for (const double x : {10.0, 20.0, 30.0, 40.0}) slot.push_back({x, -10, 0});
  // Goes through all 74 starts, so that the first vertex also falls inside an arc, whose vertices
  // then lie at both ends of the numbering. The arc must still be found in one piece.
  for (std::size_t first = 0; first < slot.size(); ++first) {
    const Arcs arcs = FindArcs(MakeCurve(slot, true, first));
    EXPECT_EQ(arcs.sizes, (std::vector<int>{33, 33, 8})) << first;
    for (const double radius : arcs.radii) EXPECT_NEAR(radius, 10, 1e-6);
  }
}

// Width and height are measured between the centres of the rounds, so the plate is larger by a
// radius on each side. The quarter arcs follow one another counterclockwise, starting at the
// corner with the largest x and y. Each has edges + 1 vertices, and the straights have none of
// their own.
std::vector<VRKMathPoint> MakeRoundedPlate(double width, double height, double radius, int edges) {
  std::vector<VRKMathPoint> corners;
  for (int i = 0; i < 4; ++i)
    for (const VRKMathPoint& p :
         MakeArc(0, radius, i * support::kFullTurn / 4, support::kFullTurn / 4, edges, true))
      corners.push_back({p.x + (i == 0 || i == 3 ? width : 0), p.y + (i < 2 ? height : 0), 7});
  return corners;
}

// As a plane cuts it out of a mesh: every edge has further vertices.
std::vector<VRKMathPoint> MakeSectionOfPlate(double width, double height, double radius, int edges) {
  const std::vector<VRKMathPoint> corners = MakeRoundedPlate(width, height, radius, edges);
  std::vector<VRKMathPoint> points;
  // The last corner is joined to the first by the modulo, so the closing straight gets its two
  // further vertices as well.
  for (std::size_t i = 0; i < corners.size(); ++i)
    for (const double share : {0.0, 0.31, 0.9})
      points.push_back(Lerp(corners[i], corners[(i + 1) % corners.size()], share));
  return points;
}

TEST(CurveRun, FindsTheRoundsOfSectionsThroughMeshes) {
  for (const double radius : {1.0, 30.0}) {
    const std::vector<VRKMathPoint> plate = MakeSectionOfPlate(400, 250, radius, 6);
    for (std::size_t first = 0; first < plate.size(); first += 5) {
      const Arcs arcs = FindArcs(MakeCurve(plate, true, first));
      // A round has 6 edges with 3 vertices each and its last corner, which makes 19. Two vertices
      // on each of the four straights remain, and 4 * 19 + 8 is the whole curve of 84.
      EXPECT_EQ(arcs.sizes, (std::vector<int>{19, 19, 19, 19, 8})) << radius << ' ' << first;
      // The vertices on the chords lie inside the circle, by up to 0.26 at radius 30. A mean over
      // all vertices would be too small by far more than this limit.
      for (const double found : arcs.radii) EXPECT_NEAR(found, radius, 1e-6);
    }
  }
}

// The plane meets the upright edges and the diagonals between them. With two decimals these end up to 0.01
// off their places, and so does the section: its vertices lie off the chords.
TEST(CurveRun, FindsTheRoundsOfSectionsThroughPlatesInFewDigits) {
  constexpr double kHeight = 0.4;  // of the plate, at which it is cut
  for (const double radius : {30.0, 100.0})
    for (const double turn : {0.3, 1.1, 2.5}) {
      // Turning comes before rounding, so that the errors point out of the plate's plane, too. A
      // coordinate of 1.234 becomes 1.23.
      const auto write = [&](const std::vector<VRKMathPoint>& corners) {
        std::vector<VRKMathPoint> written = support::Turned({corners, {}}, {1, 2, 3}, turn).points;
        for (VRKMathPoint& p : written)
          p = {std::round(100 * p.x) / 100, std::round(100 * p.y) / 100, std::round(100 * p.z) / 100};
        return written;
      };
      std::vector<VRKMathPoint> corners = MakeRoundedPlate(900, 500, radius, 12);
      const std::vector<VRKMathPoint> below = write(corners);
      // Changes the corners in place, so the lower ring must have been written before this.
      for (VRKMathPoint& p : corners) p.z += 10;
      const std::vector<VRKMathPoint> above = write(corners);
      std::vector<VRKMathPoint> section;
      for (std::size_t i = 0; i < below.size(); ++i) {
        section.push_back(Lerp(below[i], above[i], kHeight));
        // The diagonal leads to the next corner, so this point lies 0.4 of the way along the edge,
        // while the one before it lies at the corner. Both carry the rounding errors of the
        // vertices they are made from.
        section.push_back(Lerp(below[i], above[(i + 1) % above.size()], kHeight));
      }
      const Arcs arcs = FindArcs(MakeCurve(section, true));
      EXPECT_EQ(arcs.radii.size(), 4u) << radius << ' ' << turn;
      for (const double found : arcs.radii) EXPECT_NEAR(found, radius, 0.01 * radius);
    }
}

// Both ends of the flat stand on the circle, and its middle is within Sag of it. Edges that are longer than
// others are none: those beside a cross hole are short.
TEST(CurveRun, LeavesTheFlatOfAShaftOut) {
  constexpr double kFlat = 0.3, kFine = 1;  // radians
  // The arc begins with 40 steps of 0.025 radians and goes on with 40 of about 0.125. The edge
  // lengths thus differ by a factor of five within one arc.
  std::vector<VRKMathPoint> shaft = MakeArc(0, 20, kFlat, kFine, 40, false);
  for (const VRKMathPoint& p : MakeArc(0, 20, kFlat + kFine, support::kFullTurn - kFlat - kFine, 40, true))
    shaft.push_back(p);
  const VRKMathPoint from = shaft.back(), to = shaft.front();
  // The flat spans 0.3 radians, so its middle lies 20 * (1 - cos(0.15)) = 0.22 below the circle.
  // These four vertices must remain, while the 40 + 41 others make the arc.
  for (const double share : {0.2, 0.4, 0.6, 0.8}) shaft.push_back(Lerp(from, to, share));
  for (std::size_t first = 0; first < shaft.size(); first += 7)
    EXPECT_EQ(FindArcs(MakeCurve(shaft, true, first)).sizes, (std::vector<int>{81, 4})) << first;
}

// Where a plane cuts the triangles of a taper, a long edge follows two short ones.
TEST(CurveRun, TakesASectionThroughATaperAsOneArc) {
  constexpr int kFacets = 24;
  for (const double share : {0.05, 0.15, 0.25}) {  // of a facet, a short edge
    std::vector<VRKMathPoint> section;
    // Each facet gives three vertices. With a share of 0.05 the steps are 0.05, 0.05 and 0.9 of a
    // facet, the last one being the way to the next facet.
    for (int i = 0; i < kFacets; ++i)
      for (const VRKMathPoint& p : MakeArc(0, 12, i * support::kFullTurn / kFacets,
                                           2 * share * support::kFullTurn / kFacets, 2, true))
        section.push_back(p);
    const Arcs arcs = FindArcs(MakeCurve(section, true));
    ASSERT_EQ(arcs.sizes, (std::vector<int>{3 * kFacets, 0})) << share;
    EXPECT_NEAR(arcs.radii[0], 12, 1e-6);
  }
}

// Noise beyond the tolerance that a small round would need.
TEST(CurveRun, FindsALargeCircleInItsNoise) {
  std::mt19937 random(1);
  std::normal_distribution<> error(0, 0.01);
  // With 100 vertices a chord is 0.05 deep, five times the noise. With 4000 it is 0.00003 deep, so
  // the noise hides the curvature between neighbours completely.
  for (const int count : {100, 4000}) {
    std::vector<VRKMathPoint> points = MakeArc(0, 100, 0, support::kFullTurn, count, false);
    for (VRKMathPoint& p : points) p = {p.x + error(random), p.y + error(random), error(random)};
    const Arcs arcs = FindArcs(MakeCurve(points, true));
    ASSERT_EQ(arcs.sizes, (std::vector<int>{count, 0}));
    EXPECT_NEAR(arcs.radii[0], 100, 0.01);
  }
}

// Adds independent errors with the given standard deviation to x, y and z, so a point moves by
// about 1.7 times that value. The same seed gives the same errors again.
void AddNoise(std::vector<VRKMathPoint>& points, double deviation, std::uint32_t seed) {
  std::mt19937 random(seed);
  std::normal_distribution<> error(0, deviation);
  for (VRKMathPoint& p : points) p += VRKMathVector{error(random), error(random), error(random)};
}

// Of thousands of vertices some err by more than the others that lie on an arc, and one of them must not end
// it. A keyway that is as narrow does.
TEST(CurveRun, FindsTheArcsOfTracedOutlinesInOnePieceEach) {
  constexpr int kOutlines = 40, kAround = 2000;
  constexpr double kRadius = 20, kNoise = 0.002;
  int nbSlots = 0, nbRings = 0, nbKeyways = 0;
  for (std::uint32_t seed = 1; seed <= kOutlines; ++seed) {
    std::vector<VRKMathPoint> ring = MakeArc(0, kRadius, 0, support::kFullTurn, kAround, false),
                              slot = MakeArc(50, kRadius, -VRKPI / 2, VRKPI, kAround / 2, true);
    // Steps of 0.1 on the straights are near the 0.063 between vertices of the arcs, so spacing
    // hardly tells the two apart.
    for (double x = 49.9; x > 0; x -= 0.1) slot.push_back({x, kRadius, 0});
    for (const VRKMathPoint& p : MakeArc(0, kRadius, VRKPI / 2, VRKPI, kAround / 2, true)) slot.push_back(p);
    for (double x = 0.1; x < 50; x += 0.1) slot.push_back({x, -kRadius, 0});
    AddNoise(ring, kNoise, seed);
    AddNoise(slot, kNoise, seed);
    nbSlots += FindArcs(MakeCurve(slot, true)).radii.size() == 2;
    nbRings += FindArcs(MakeCurve(ring, true)).sizes == std::vector<int>{kAround, 0};
    // Moves six neighbouring vertices inwards by 2 percent of the radius, which is 0.4 or 200
    // times the noise. This changes the ring in place, so the whole ring has to be counted before
    // it.
    for (int i = 700; i < 706; ++i) ring[i] = Lerp(ring[i], {0, 0, 0}, 0.02);
    // The last entry is the remainder, which must hold at least the six vertices of the keyway.
    // More may fall out at its edges.
    nbKeyways += FindArcs(MakeCurve(ring, true)).sizes.back() >= 6;
  }
  // One outline in forty may fail by an unlucky error, whereas no keyway may be missed.
  EXPECT_GE(nbSlots, kOutlines - 1);
  EXPECT_GE(nbRings, kOutlines - 1);
  EXPECT_EQ(nbKeyways, kOutlines);
}

// Their first and last vertices tell as much of them as the others: the next ones are far.
TEST(CurveRun, TellsTheRadiiOfSmallRoundsInNoise) {
  for (std::uint32_t seed = 1; seed <= 50; ++seed) {
    // A round has seven vertices about 0.8 apart, while the straights beside it are 60 and 100
    // long without a vertex between.
    std::vector<VRKMathPoint> plate = MakeRoundedPlate(100, 60, 3, 6);
    AddNoise(plate, 0.005, seed);
    const Arcs arcs = FindArcs(MakeCurve(plate, true));
    ASSERT_EQ(arcs.radii.size(), 4u) << seed;
    for (const double radius : arcs.radii) EXPECT_NEAR(radius, 3, 0.09) << seed;
  }
}

// Three bends, each in another plane than the one before.
TEST(CurveRun, TellsTheBendsOfMeasuredTubes) {
  constexpr double step = 2;
  const std::vector<double> radii{30, 40, 50};
  std::vector<VRKMathPoint> line;
  VRKMathPoint p;
  VRKMathVector ahead{1, 0, 0}, aside{0, 1, 0};
  // Goes in steps along a direction that turns by bend * step at each vertex; a bend of 0 goes
  // straight. It records the point before moving, so the end of one walk becomes the first point
  // of the next and is not doubled.
  const auto walk = [&](double length, double bend) {
    for (double done = 0; done < length; done += step) {
      line.push_back(p);
      const VRKMathVector next = std::cos(bend * step) * ahead + std::sin(bend * step) * aside;
      // A chord of a circle runs along the bisector of the directions at its ends. The steps thus
      // stay on one circle, and for a bend of 1 / 30 its radius is 30.006.
      p += step * (ahead + next).Normalized();
      // Takes out what rounding and turning have put along the new direction, so that the next
      // bend again turns in the same plane.
      aside = (aside - Dot(aside, next) * next).Normalized();
      ahead = next;
    }
  };
  for (const double radius : radii) {
    walk(80, 0);
    // The length is 1.3 times the radius, so the tube turns by 1.3 radians whatever the radius is.
    walk(1.3 * radius, 1 / radius);
    // Turns the bending direction a quarter turn around the line, which puts the next bend in a
    // perpendicular plane.
    aside = Cross(ahead, aside);
  }
  walk(80, 0);
  for (std::uint32_t seed = 1; seed <= 20; ++seed) {
    std::vector<VRKMathPoint> measured = line;
    AddNoise(measured, 0.01, seed);
    Arcs arcs = FindArcs(MakeCurve(measured, false));
    ASSERT_EQ(arcs.radii.size(), radii.size()) << seed;
    // Sorted, because the arcs need not come in the order in which they lie on the line. The
    // expected radii ascend already.
    std::ranges::sort(arcs.radii);
    for (std::size_t i = 0; i < radii.size(); ++i) EXPECT_NEAR(arcs.radii[i], radii[i], 0.01 * radii[i]);
  }
}

// Its few vertices tell the noise all the same.
TEST(CurveRun, TellsTheBendOfAShortMeasuredLine) {
  constexpr double kRadius = 30, kTurn = 1.2;
  int nbRight = 0;
  for (std::uint32_t seed = 1; seed <= 50; ++seed) {
    std::vector<VRKMathPoint> line = MakeArc(0, kRadius, 0, kTurn, 6, true);
    // The tangent at the end of the bend. The line leaves along it and enters along y, which is
    // the tangent at the start, so there is no corner at either end.
    const VRKMathVector ahead{-std::sin(kTurn), std::cos(kTurn), 0};
    // With these two points, seven of the bend and two behind it, the line has eleven vertices in
    // all.
    line.insert(line.begin(), {{kRadius, -60, 0}, {kRadius, -30, 0}});
    for (int i = 0; i < 2; ++i) line.push_back(line.back() + 25 * ahead);
    AddNoise(line, 0.02, seed);
    const Arcs arcs = FindArcs(MakeCurve(line, false));
    // Counts a line if it gives exactly one arc and the radius is within 0.9 of 30.
    nbRight += arcs.radii.size() == 1 && std::abs(arcs.radii[0] - kRadius) < 0.03 * kRadius;
  }
  EXPECT_GE(nbRight, 45);
}

// Nothing across it tells the noise, and most of its vertices stand near an end of a bend.
TEST(CurveRun, TellsTheBendsOfAMeasuredPathInAPlane) {
  constexpr double kRadius = 10, kStep = support::kFullTurn / 16;
  int nbRight = 0;
  for (std::uint32_t seed = 1; seed <= 50; ++seed) {
    std::vector<VRKMathPoint> path{{0, 0, 0}};
    double direction = 0;
    const auto walk = [&](double length) {
      path.push_back(path.back() + length * VRKMathVector{std::cos(direction), std::sin(direction), 0});
    };
    for (const int side : {1, -1, 1, -1}) {
      walk(30);
      // Four steps of 22.5 degrees make a quarter turn. Half of each turn comes before its chord
      // and half after, so the vertices stand on a circle of radius 10 and the straights touch it
      // without a corner.
      for (int i = 0; i < 4; ++i) {
        direction += side * kStep / 2;
        walk(2 * kRadius * std::sin(kStep / 2));
        direction += side * kStep / 2;
      }
    }
    walk(30);
    AddNoise(path, 0.02, seed);
    // Takes the errors across the plane away, so that those within it are the sole sign of noise.
    for (VRKMathPoint& p : path) p.z = 0;
    // Looks at each radius by itself, so one missed bend does not discard the others. Fifty paths
    // with four bends each make the 200.
    for (const double radius : FindArcs(MakeCurve(path, false)).radii)
      nbRight += std::abs(radius - kRadius) < 0.03 * kRadius;
  }
  EXPECT_GE(nbRight, 195);  // of 200
}

// One of them has few steps and hardly rises above what counts as exact on so long an outline.
TEST(CurveRun, FindsTheSmallRoundsOfLongOutlinesInEachUnit) {
  for (const double unit : {1.0, 1 / 25.4, 0.001})
    for (const double radius : {1.5, 4.0}) {
      std::vector<VRKMathPoint> bracket;  // a bent strip
      // The outer side of the strip and then the inner one, 2 apart. The inner round of radius 1.5
      // rises 1.5 * (1 - cos(0.3)) = 0.067 over its chord, on an outline that is more than 250
      // long.
      for (const double r : {radius + 2, radius}) {
        std::vector<VRKMathPoint> side = MakeArc(0, r, 0, 0.6, 5, true);
        side.insert(side.begin(), {r, -130, 0});
        side.push_back(side.back() + 120 * VRKMathVector{-std::sin(0.6), std::cos(0.6), 0});
        // The inner side runs backwards, so that the two make one outline and do not cross. The
        // comparison is exact because r was copied from radius.
        if (r == radius) std::ranges::reverse(side);
        bracket.insert(bracket.end(), side.begin(), side.end());
      }
      for (VRKMathPoint& p : bracket) p = {unit * p.x, unit * p.y, 0};
      EXPECT_EQ(FindArcs(MakeCurve(bracket, true)).radii.size(), 2u) << unit << ' ' << radius;
    }
}

// As drawn shafts and frames have them. No other vertices tell the noise, and corners lie off all circles.
TEST(CurveRun, FindsTheOnlyRoundOfAnOutlineWithManySharpCorners) {
  constexpr double kRadius = 2;
  const struct {
    int edges;  // of the round
    double noise;
  } cases[]{{3, 1e-6}, {8, 1e-6}, {8, 0.002}};
  for (const double unit : {1.0, 0.001, 10.0})
    for (const auto& [edges, noise] : cases) {
      // The round leads from {-2, 0} to {0, -2}, where it runs along x. The first step of the
      // stairs goes on in that direction.
      std::vector<VRKMathPoint> outline =
          MakeArc(0, kRadius, support::kFullTurn / 2, support::kFullTurn / 4, edges, true);
      for (int i = 0; i < 9; ++i) {  // steps of many sizes
        // The product is taken before the remainder, so i = 2 gives 3 + 4 * 1.3 = 8.2 along x and,
        // in the next line, 2 + 4 * 0.9 = 5.6 along y.
        outline.push_back(outline.back() + VRKMathVector{3 + i * i % 5 * 1.3, 0, 0});
        outline.push_back(outline.back() + VRKMathVector{0, 2 + i * i % 7 * 0.9, 0});
      }
      // From this corner the closing edge runs straight down to the first vertex of the round and
      // touches the circle there.
      outline.push_back({-kRadius, outline.back().y, 0});
      AddNoise(outline, noise, 1);
      // Scaling follows the noise, so the errors grow and shrink with the outline and the limit
      // below can use the same factor.
      for (VRKMathPoint& p : outline) p = {unit * p.x, unit * p.y, unit * p.z};
      const Arcs arcs = FindArcs(MakeCurve(outline, true));
      ASSERT_EQ(arcs.radii.size(), 1u) << unit << ' ' << edges << ' ' << noise;
      EXPECT_NEAR(arcs.radii[0], unit * kRadius, unit * 10 * noise) << edges;
    }
}

// The corners of a symmetrical tooth stand on a circle, too, or nearly.
TEST(CurveRun, FindsNoArcsInTeethOfStraightEdges) {
  constexpr int kTeeth = 20;
  const struct {
    const char* name;
    std::vector<VRKMathPoint2D> half;  // of a tooth, from its tip on, in pitches
  } cases[]{{"thread", {{0.0625, 0.613}, {0.375, 0}}},
            {"rack", {{0.12, 0.72}, {0.38, 0}}},
            {"shallow teeth", {{0.155, 0.28}, {0.46, 0}}},
            {"comb of squares", {{0.25, 0.5}, {0.25, 0}}},
            {"blunt pins", {{0.05, 0.5}, {0.45, 0.25}, {0.45, 0}}}};
  for (const double pitch : {0.5, 20.0})
    for (const auto& [name, half] : cases) {
      std::vector<VRKMathPoint> outline{{pitch * kTeeth, -3 * pitch, 0}, {0, -3 * pitch, 0}};
      // A tooth is its half mirrored at the middle of the pitch: the left flank is read backwards
      // from the root to the tip, the right one forwards. For the thread, x is 0.125, 0.4375,
      // 0.5625 and 0.875 in the first pitch. Four such corners form a symmetrical trapezium, which
      // has a circle through them exactly.
      for (int i = 0; i < kTeeth; ++i) {
        for (auto p = half.rbegin(); p != half.rend(); ++p)
          outline.push_back({pitch * (i + 0.5 - p->x), pitch * p->y, 0});
        for (const VRKMathPoint2D& p : half) outline.push_back({pitch * (i + 0.5 + p.x), pitch * p.y, 0});
      }
      const VRKIPolyCurve curve = MakeCurve(outline, true);
      EXPECT_EQ(FindArcs(curve).sizes, std::vector<int>{curve.GetNbVertices()}) << name << ' ' << pitch;
      // A given Sag takes the place of the estimate and must not let arcs in either.
      EXPECT_TRUE(FindArcs(curve, false, 0.01 * pitch).radii.empty()) << name << ' ' << pitch;
    }
}

// Sides that go on along its tangents tell a round of few steps from a tooth. In noise its corners do not
// pass for errors of its own.
TEST(CurveRun, FindsRoundsOfFewStepsBetweenTheirSides) {
  constexpr int kPins = 12;
  constexpr double kRadius = 1;
  const struct {
    std::vector<double> ends;  // of its steps, from 0 to 1
    double noise;
  } cases[]{{{0.25, 0.75, 1}, 1e-6}, {{0.4, 0.8, 1}, 1e-6}, {{0.25, 0.5, 0.75, 1}, 0.03}};
  for (const auto& [ends, noise] : cases) {
    std::vector<VRKMathPoint> outline{{4 * kPins * kRadius, -9, 0}, {0, -9, 0}};
    for (int i = 0; i < kPins; ++i) {
      const double x = (4 * i + 2) * kRadius;
      // The side ends at the left end of the half circle, which is the start of the first step.
      // The round thus has one corner more than ends has entries.
      outline.insert(outline.end(), {{x - kRadius, -5, 0}, {x - kRadius, 0, 0}});
      for (const double end : ends) {
        // The angle falls from half a turn to 0. Ends of 0.25, 0.75 and 1 give 135, 45 and 0
        // degrees, so the steps are 45, 90 and 45 degrees, with shorter ones outside as in a
        // tooth.
        const double angle = (1 - end) * support::kFullTurn / 2;
        outline.push_back({x + kRadius * std::cos(angle), kRadius * std::sin(angle), 0});
      }
      outline.push_back({x + kRadius, -5, 0});
    }
    AddNoise(outline, noise, 1);
    EXPECT_EQ(FindArcs(MakeCurve(outline, true)).radii.size(), static_cast<std::size_t>(kPins)) << ends[0];
  }
}

// Rounding makes the outer steps of each differ from the inner ones, as those of a tooth do.
TEST(CurveRun, FindsTheRoundsOfADrawingWithFewDigits) {
  std::vector<VRKMathPoint> plate = MakeRoundedPlate(64, 32, 8, 5);
  // The second vertex of the first round, {71.608, 34.472}, becomes {71.6, 34.5}. Errors of up to
  // 0.05 stand against edges that are 2.5 long.
  for (VRKMathPoint& p : plate) p = {std::round(10 * p.x) / 10, std::round(10 * p.y) / 10, 0};
  const Arcs arcs = FindArcs(MakeCurve(plate, true));
  ASSERT_EQ(arcs.radii.size(), 4u);
  for (const double radius : arcs.radii) EXPECT_NEAR(radius, 8, 0.4);
}

// Rounding puts the edges of an arc deeper than their chord height.
TEST(CurveRun, FindsTheArcsOfADrawingWithItsChordHeightAsSag) {
  for (const double radius : {2.0, 10.0, 40.0})
    for (const double chord : {0.005, 0.02}) {
      // The arc cosine is half the angle of an edge with this chord height, so a quarter turn
      // takes its quotient into VRKPI / 4, rounded up. Radius 10 and height 0.02 give 12.4 and
      // thus 13 edges, whose real height is a little less.
      const int edges = static_cast<int>(std::ceil(VRKPI / 4 / std::acos(1 - chord / radius)));
      std::vector<VRKMathPoint> plate = MakeRoundedPlate(5 * radius, 3 * radius, radius, edges);
      for (VRKMathPoint& p : plate) p = {std::round(1000 * p.x) / 1000, std::round(1000 * p.y) / 1000, 0};
      const Arcs arcs = FindArcs(MakeCurve(plate, true), false, chord);
      ASSERT_EQ(arcs.radii.size(), 4u) << radius << ' ' << chord;
      for (const double found : arcs.radii) EXPECT_NEAR(found, radius, 0.03 * radius);
    }
}

// The middles of edges err as their ends do.
TEST(CurveRun, FindsMeasuredArcsFinerThanTheirNoise) {
  constexpr double kRadius = 20, kNoise = 0.02;
  std::vector<VRKMathPoint> plate = MakeRoundedPlate(60, 50, kRadius, 20);
  AddNoise(plate, kNoise, 1);
  // Half an edge spans VRKPI / 80, since 20 edges make a quarter turn. The chord height is 0.015,
  // less than the noise of 0.02, and so the Sag alone would be too tight for these vertices.
  const double chord = kRadius * (1 - std::cos(VRKPI / 80));
  EXPECT_EQ(FindArcs(MakeCurve(plate, true), false, chord, 5 * kNoise).radii.size(), 4u);
}

// Where a plane cuts a round that bends both ways, every second vertex is off the circle, here more and there
// less. By symmetry some rows still lie on one, but that is no reason to take the ring for an exact one.
TEST(CurveRun, KeepsASectionThroughABellyWhole) {
  constexpr int kVertices = 100;
  std::vector<VRKMathPoint> ring = MakeArc(0, 20, 0, support::kFullTurn, kVertices, false);
  for (int i = 0; i < kVertices; ++i) {
    // Even vertices go inwards where odd ones go outwards. The distance is 0.02 at the first
    // vertex, shrinks to nothing after a quarter of the ring and grows again with the signs
    // exchanged.
    const double grow = 1 + (i % 2 == 0 ? -1 : 1) * 0.001 * std::cos(support::kFullTurn * i / kVertices);
    ring[i] = {grow * ring[i].x, grow * ring[i].y, 0};
  }
  EXPECT_EQ(FindArcs(MakeCurve(ring, true)).sizes, (std::vector<int>{kVertices, 0}));
}

// It winds through space, which is no noise: wide arcs would be more than a millimetre off it.
TEST(CurveRun, FindsNoArcWhereABranchMeetsAPipe) {
  constexpr double kPipe = 35, kBranch = 25;
  for (const int nbEdges : {8, 10, 12}) {  // an odd number lets the middle four stand on a circle
    std::vector<VRKMathPoint> edge = MakeArc(0, kBranch, 0, support::kFullTurn / 2, nbEdges, true);
    // Puts the half circle on a pipe along y. Its height rises from 24.5 at both ends, where x is
    // 25 or -25, to 35 in the middle.
    for (VRKMathPoint& p : edge) p.z = std::sqrt(kPipe * kPipe - p.x * p.x);
    EXPECT_EQ(FindArcs(MakeCurve(edge, false)).sizes, std::vector<int>{nbEdges + 1});
  }
}

// Where a pipe ends on another one, and where a plane cuts it obliquely: that they wind, and bend more here
// than there, is no noise either.
TEST(CurveRun, FindsNoArcThatIsOffASmoothEdge) {
  constexpr double kPipe = 50, kBranch = 30, kSlope = 0.8;
  for (const int nbVertices : {20, 24, 30, 48, 96}) {
    // The branch stands 5 beside the pipe's axis, so its edge has no symmetry across it. Its
    // largest x is 35, which keeps the root below real.
    std::vector<VRKMathPoint> branch = MakeArc(5, kBranch, 0, support::kFullTurn, nbVertices, false),
                              cut = MakeArc(0, kPipe, 0, support::kFullTurn, nbVertices, false);
    for (VRKMathPoint& p : branch) {
      p.z = std::sqrt(kPipe * kPipe - p.x * p.x);
      // Moves the points along the pipe's axis, so they stay on the pipe while the branch leans.
      // It needs the z of the line before.
      p.y += kSlope * p.z;
    }
    // A plane with this slope cuts the pipe in an ellipse with half axes of 50 and 64.
    for (VRKMathPoint& p : cut) p.z = kSlope * p.x;
    // Arcs are allowed here, as long as their vertices lie within 0.05 of them. Without arcs the
    // distance stays 0 and the check holds as well.
    for (const auto& edge : {branch, cut})
      EXPECT_LT(FindArcs(MakeCurve(edge, true)).farthestOff, kPipe / 1000) << nbVertices;
  }
}

// Neighbouring points of such a section share a vertex of the mesh with its error.
TEST(CurveRun, FindsMostRoundsOfSectionsThroughScans) {
  constexpr double radius = 12, side = 0.6, error = 0.01;
  const std::vector<VRKMathPoint> corners = MakeRoundedPlate(30, 20, radius, 30);
  std::vector<VRKMathPoint> outline;
  for (std::size_t i = 0; i < corners.size(); ++i) {
    const VRKMathPoint &from = corners[i], &to = corners[(i + 1) % corners.size()];
    // Divides an edge into steps of about 0.6. An edge of a round is 0.63 long and remains one
    // step, while a straight of 30 gets fifty.
    const auto count = std::lround(from.DistanceTo(to) / side);
    for (int k = 0; k < count; ++k) outline.push_back(Lerp(from, to, static_cast<double>(k) / count));
  }
  int nbRight = 0;
  for (std::uint32_t seed = 1; seed <= 20; ++seed) {
    std::vector<VRKMathPoint> below = outline, above = outline, section;
    // Seeds 2 and 3 for the first section, 4 and 5 for the second: no two rows of vertices share
    // their errors.
    AddNoise(below, error, 2 * seed);
    AddNoise(above, error, 2 * seed + 1);
    // Each lower vertex serves two points in a row, one on the upright edge and one on the
    // diagonal to the next upper vertex. That upper vertex then serves the point after them, so
    // the errors are linked all along the section.
    for (std::size_t i = 0; i < outline.size(); ++i)
      for (const std::size_t other : {i, (i + 1) % outline.size()}) {
        section.push_back(Lerp(below[i], above[other], 0.4));
        section.back().z = 0;
      }
    const std::vector<double> radii = FindArcs(MakeCurve(section, true)).radii;
    // Right means exactly four arcs, with all their radii within 0.6 of 12.
    nbRight += radii.size() == 4 && std::ranges::all_of(radii, [&](double found) {
                 return std::abs(found - radius) < 0.05 * radius;
               });
  }
  EXPECT_GE(nbRight, 16);
}

// As line lasers give them: four neighbouring points tell nothing of a radius. The straights between the arcs
// leave them smoothly.
TEST(CurveRun, FindsTheArcsOfDenseProfilesWhole) {
  constexpr double turn = 1.2;
  const std::vector<double> radii{4, 9, 6, 3.5};
  // At a step of 0.1 and radius 9, four neighbouring points rise by about 0.001, a tenth of the
  // noise.
  for (const double step : {0.1, 0.2, 0.8})
    for (const std::uint32_t seed : {1u, 2u, 3u, 4u}) {
      std::mt19937 random(seed);
      std::normal_distribution<> error(0, 0.01);
      std::vector<VRKMathPoint> points;
      VRKMathPoint p;
      double direction = 0;
      // The noise goes into the recorded point and not into p, so the errors do not add up along
      // the path. The number of steps is rounded: at a step of 0.8 the last arc is 4.2 long and
      // gets five.
      const auto walk = [&](double length, double bend) {
        const auto count = std::lround(length / step);
        for (int i = 0; i < count; ++i, direction += bend * step) {
          points.push_back({p.x + error(random), p.y + error(random), 0});
          p += step * VRKMathVector{std::cos(direction), std::sin(direction), 0};
        }
      };
      for (std::size_t i = 0; i < radii.size(); ++i) {
        walk(8, 0);
        // The sign alternates, so the profile bends to one side and then to the other.
        walk(turn * radii[i], (i % 2 == 0 ? 1 : -1) / radii[i]);
      }
      walk(8, 0);
      const Arcs arcs = FindArcs(MakeCurve(points, false));
      ASSERT_EQ(arcs.radii.size(), radii.size()) << step << ' ' << seed;
      // Each true radius has to be near some found one, so the order of the arcs does not matter.
      for (const double radius : radii)
        EXPECT_TRUE(std::ranges::any_of(
            arcs.radii, [&](double found) { return std::abs(found - radius) < 0.07 * radius; }))
            << step << ' ' << seed << ' ' << radius;
    }
}

// Of few points, which rise hardly more than a run of a long straight by noise.
TEST(CurveRun, FindsTheTipsOfAGearInTheirNoise) {
  constexpr int kTeeth = 12;
  int nbFound = 0;
  for (const std::uint32_t seed : {1u, 2u, 3u, 4u, 5u}) {
    std::mt19937 random(seed);
    std::normal_distribution<> error(0, 0.003);
    std::vector<VRKMathPoint> points;
    // Even numbers are tips at radius 15, odd ones the grounds between them at radius 12, and both
    // count as arcs. Each has a share of 15 degrees and fills 12 of them with four points, 4
    // degrees apart.
    for (int i = 0; i < 2 * kTeeth; ++i)
      for (int k = 0; k < 4; ++k) {
        const double angle = support::kFullTurn * (i + 0.8 * k / 3) / (2 * kTeeth),
                     radius = i % 2 == 0 ? 15 : 12;
        points.push_back(
            {radius * std::cos(angle) + error(random), radius * std::sin(angle) + error(random), 0});
      }
    nbFound += static_cast<int>(FindArcs(MakeCurve(points, true)).radii.size());
  }
  // Five outlines with 24 arcs each make 120, of which 108 must be found.
  EXPECT_GE(nbFound, 0.9 * 5 * 2 * kTeeth);
}

TEST(CurveRun, LeavesVerticesThatAreNoNumbersOutOfArcs) {
  constexpr int kEdges = 40;
  for (const int place : {0, 1, 20, kEdges}) {
    std::vector<VRKMathPoint> arc = MakeArc(0, 10, 0, 3, kEdges, true);
    // Tries the place before the first vertex, two inside the arc and the one before its last
    // vertex.
    arc.insert(arc.begin() + place, {std::nan(""), 0, 0});
    const VRKIPolyCurve curve = MakeCurve(arc, false);
    // The arc goes on across such a vertex, which alone makes the remainder.
    EXPECT_EQ(FindArcs(curve).sizes, (std::vector<int>{kEdges + 1, 1})) << place;
    VRKPolyGeometricForm form;
    VRKPolyCanonicRecognizeOper().Run(curve, form);
    // The recogniser names a form for the whole curve, and this one has a vertex that lies on no
    // circle.
    EXPECT_FALSE(form.IsCircle()) << place;
  }
  const std::vector<VRKMathPoint> nowhere(9, {std::nan(""), 0, 0});
  EXPECT_EQ(FindArcs(MakeCurve(nowhere, true)).sizes, std::vector<int>{9});
}

TEST(CurveRun, FindsArcsInEveryUnit) {
  const double half = support::kFullTurn / 2;
  // The smallest scale makes a radius of 0.01, so a fixed tolerance made for millimetres would
  // swallow the shape.
  for (const double scale : {0.001, 0.04, 1.0}) {
    std::vector<VRKMathPoint> hook = MakeArc(0, 10 * scale, 0, half, 32, true);
    for (const double y : {-10.0, -20.0, -30.0}) hook.push_back({-10 * scale, y * scale, 0});
    const Arcs arcs = FindArcs(MakeCurve(hook, false));
    EXPECT_EQ(arcs.sizes, (std::vector<int>{33, 3})) << scale;
  }
}

TEST(CurveRun, TakesAWholeCircleAsOneArc) {
  for (const bool interpolate : {false, true})  // a curve without tangents has no curved middles
    EXPECT_EQ(FindArcs(MakeCurve(MakeArc(0, 10, 0, support::kFullTurn, 48, false), true), interpolate).sizes,
              (std::vector<int>{48, 0}));
}

TEST(CurveRun, FindsNoArcInStraightAndShortCurves) {
  std::vector<VRKMathPoint> line;
  // Single precision moves the points slightly off the straight. That must not pass for curvature.
  for (int i = 0; i < 50; ++i)
    line.push_back({static_cast<float>(0.1 * i), static_cast<float>(0.3 * i), static_cast<float>(0.7 * i)});
  // Three corners stand on a circle whatever the triangle, so they are no evidence of an arc.
  const std::vector<VRKMathPoint> triangle = MakeArc(0, 0.1, 0, support::kFullTurn, 3, false);
  EXPECT_EQ(FindArcs(MakeCurve(line, false)).sizes, std::vector<int>{50});
  EXPECT_EQ(FindArcs(MakeCurve(triangle, true)).sizes, std::vector<int>{3});
  EXPECT_EQ(FindArcs(MakeCurve(triangle, false)).sizes, std::vector<int>{3});
  EXPECT_EQ(FindArcs(MakeCurve({}, false)).sizes, std::vector<int>{0});
  // Nine vertices in one place have neither a direction nor a length to divide by.
  for (const bool isClosed : {false, true})
    EXPECT_EQ(FindArcs(MakeCurve(std::vector<VRKMathPoint>(9), isClosed)).sizes, std::vector<int>{9});
}

// The edge that closes the outline of a D is no part of its arc, wherever the numbering starts.
TEST(RecognizeOper, TakesNoArcWithAChordForACircle) {
  VRKPolyCanonicFastRecognizeOper fast;
  fast.SetCircleRecognition(true);
  for (const double share : {0.5, 0.75, 0.9, 1.0}) {
    // The curve is closed in each case. With a share of 0.9 the closing edge spans 36 degrees and
    // the others 6.75, with a share of 1 it is an edge like the rest.
    const std::vector<VRKMathPoint> outline = MakeArc(3, 10, 1, share * support::kFullTurn, 48, share < 1);
    for (const std::size_t first : {0, 5}) {
      VRKPolyGeometricForm form, ofFast;
      EXPECT_EQ(VRKPolyCanonicRecognizeOper().Run(MakeCurve(outline, true, first), form), S_OK);
      EXPECT_EQ(fast.Run(MakeCurve(outline, true, first), ofFast), S_OK);
      EXPECT_EQ(form.IsCircle(), share == 1) << share << ' ' << first;
      EXPECT_EQ(ofFast.IsCircle(), share == 1) << share << ' ' << first;
    }
  }
}

// As modellers write holes, whose edges lie deeper than those of other arcs may.
TEST(RecognizeOper, TakesCornersThatStandEvenlyOnACircleForOne) {
  const auto makeRing = [](int edges, double radius) {
    return MakeArc(0, radius, 0.1, support::kFullTurn, edges, false);
  };
  std::vector<VRKMathPoint> closedByVertex = makeRing(12, 5), oval = makeRing(12, 50), chamferedBar,
                            faraway = support::Moved(support::Turned({makeRing(12, 5), {}}, {1, 2, 3}, 1),
                                                     {900, 0, 0})
                                          .points;
  // The ring then ends where it starts and is passed as an open curve, yet it is a full circle.
  closedByVertex.push_back(closedByVertex.front());
  std::vector<VRKMathPoint> section, uneven = makeRing(12, 5);
  // Takes six corners with a point on the chord behind each. This has to come before a corner is
  // erased from the same ring below.
  for (int i = 0; i < 6; ++i) {
    section.push_back(uneven[i]);
    section.push_back(Lerp(uneven[i], uneven[i + 1], 0.3));
  }
  // The last point lies on a chord whose far corner is not in the section. Without it the section
  // ends at a corner.
  section.pop_back();
  // Leaves one step of 60 degrees among steps of 30.
  uneven.erase(uneven.begin() + 5);
  std::vector<VRKMathPoint> unknown = makeRing(12, 5);
  unknown.insert(unknown.begin() + 4, {std::nan(""), 0, 0});
  for (VRKMathPoint& p : oval) p.x *= 0.98;
  // Near 900 neighbouring numbers in single precision are 0.00006 apart, so the corners no longer
  // stand exactly on their circle.
  for (VRKMathPoint& p : faraway)
    p = {static_cast<float>(p.x), static_cast<float>(p.y), static_cast<float>(p.z)};
  // All twelve corners stand on one circle, but steps of 27 and 33 degrees alternate. Their
  // unevenness is what tells the bar from a ring.
  for (int i = 0; i < 6; ++i)
    for (const VRKMathPoint& p :
         MakeArc(0, 8, i * support::kFullTurn / 6, 0.45 * support::kFullTurn / 6, 1, true))
      chamferedBar.push_back(p);
  const struct {
    const char* name;
    std::vector<VRKMathPoint> points;
    bool isClosed, isCircle;
  } cases[]{{"of twelve edges", makeRing(12, 50), true, true},
            {"of sixteen", makeRing(16, 0.5), true, true},
            {"turned, in single precision", faraway, true, true},
            {"closed by a vertex", closedByVertex, false, true},
            {"open", makeRing(12, 5), false, true},
            {"open, of three edges", MakeArc(0, 50, 1, support::kFullTurn / 4, 3, true), false, true},
            {"open, with vertices on its chords", section, false, true},
            {"open, in steps of 36 degrees", makeRing(10, 5), false, false},
            {"open, in uneven steps", uneven, false, false},
            {"parabola", {{-3, 9, 0}, {-1, 1, 0}, {1, 1, 0}, {3, 9, 0}}, false, false},
            {"of eleven edges", makeRing(11, 50), true, false},
            {"oval", oval, true, false},
            {"with a vertex that is no number", unknown, true, false},
            {"hexagonal bar with chamfers", chamferedBar, true, false}};
  for (const auto& [name, points, isClosed, isCircle] : cases) {
    const VRKIPolyCurve curve = MakeCurve(points, isClosed);
    // The detection must agree with both recognisers: a circle is one arc with all vertices and an
    // empty remainder.
    EXPECT_EQ(FindArcs(curve).sizes == (std::vector<int>{curve.GetNbVertices(), 0}), isCircle) << name;
    VRKPolyCanonicFastRecognizeOper fast;
    fast.SetCircleRecognition(true);
    // Takes the recogniser by value, so the Sag set inside does not reach the caller's object.
    const auto check = [&](auto recogniser) {
      VRKPolyGeometricForm form, withSag;
      recogniser.Run(curve, form);
      EXPECT_EQ(form.IsCircle(), isCircle) << name;
      // Even the flattest closed ring, with sixteen edges at radius 0.5, has chords 0.0096 deep. A
      // Sag of 0.005 that the caller states therefore rules it out, although its corners stand
      // evenly.
      recogniser.SetToleranceSag(0.005f);
      recogniser.Run(curve, withSag);
      EXPECT_FALSE(withSag.IsCircle()) << name;
    };
    check(VRKPolyCanonicRecognizeOper());
    check(fast);
  }
}

// Computed by the caller, the same height may differ in its last digit.
TEST(RecognizeOper, TakesAFormWithItsOwnChordHeightAsSag) {
  for (const int edges : {14, 25, 40})
    for (const double radius : {1.0, 8.0, 30.0}) {
      // Half an edge spans VRKPI / edges. With 14 edges at radius 8 the height is 0.2.
      const double chord = radius * (1 - std::cos(VRKPI / edges));
      const std::vector<VRKMathPoint> ring = MakeArc(0, radius, 0.1, support::kFullTurn, edges, false);
      const auto check = [&](auto recogniser) {
        // The conversion may round the height down, and then the chords are deeper than the Sag by
        // that last digit.
        recogniser.SetToleranceSag(static_cast<float>(chord));
        VRKPolyGeometricForm ofCurve, ofTube;
        recogniser.Run(MakeCurve(ring, true), ofCurve);
        recogniser.Run(*support::MakeMesh(support::Tube(radius, 3 * radius, edges, 1)), ofTube);
        EXPECT_TRUE(ofCurve.IsCircle()) << edges << ' ' << radius;
        EXPECT_TRUE(ofTube.IsCylinder()) << edges << ' ' << radius;
      };
      VRKPolyCanonicFastRecognizeOper fast;
      fast.SetCircleRecognition(true);
      fast.SetCylinderRecognition(true);
      check(fast);
      check(VRKPolyCanonicRecognizeOper());
    }
}

// It also has vertices on the chords, which lie nearer to the axis.
TEST(RecognizeOper, TellsTheRadiusOfARoundThatAPlaneHasCut) {
  const struct {
    int edges;
    double radius, turn;
  } cases[]{{12, 4, 1}, {12, 300, 1}, {24, 0.5, 1}, {72, 4, 1}, {72, 300, 1}, {40, 4, 0.5}};
  for (const auto& [edges, radius, turn] : cases)
    for (const double share : {0.1, 0.5}) {  // of an edge, where the plane meets the diagonals
      const bool isClosed = turn == 1;
      const std::vector<VRKMathPoint> corners =
          MakeArc(7, radius, 1, turn * support::kFullTurn, edges, !isClosed);
      std::vector<VRKMathPoint> section;
      for (std::size_t i = 0; i < corners.size(); ++i)
        for (const double t : {0.0, share})
          section.push_back(Lerp(corners[i], corners[(i + 1) % corners.size()], t));
      // The last point lies between the end of the arc and its start, on a chord across the
      // opening, and is no part of the section.
      if (!isClosed) section.pop_back();
      AddNoise(section, 1e-6 * radius, 1);
      const auto getRadius = [&](auto recogniser) {
        VRKPolyGeometricForm form;
        VRKMathPoint centre;
        VRKMathVector axis;
        double found = 0;
        recogniser.Run(MakeCurve(section, isClosed), form);
        form.GetCircleParameters(centre, axis, found);
        return found;
      };
      VRKPolyCanonicFastRecognizeOper fast;
      fast.SetCircleRecognition(true);
      // With 12 edges at radius 4, the middle of a chord lies 0.136 nearer to the axis. A fit that
      // treats all vertices alike would miss the radius by about half of that, and the limit is
      // 0.00004.
      EXPECT_NEAR(getRadius(fast), radius, 1e-5 * radius) << edges << ' ' << share;
      EXPECT_NEAR(getRadius(VRKPolyCanonicRecognizeOper()), radius, 1e-5 * radius) << edges << ' ' << share;
    }
}

// However far Exact is above the noise: that is no reason to leave vertices out.
TEST(RecognizeOper, TellsTheRadiusOfAShallowNoisyArcByAllItsVertices) {
  constexpr double kRadius = 50, kNoise = 0.001;
  constexpr int kArcs = 20;
  for (const double exact : {10.0, 100.0}) {  // times the noise
    VRKPolyCanonicFastRecognizeOper fast;
    fast.SetCircleRecognition(true);
    fast.SetToleranceExact(exact * kNoise);
    double square = 0;
    for (std::uint32_t seed = 1; seed <= kArcs; ++seed) {
      // The arc rises 1.55 over its chord, and 501 vertices share the noise. Leaving many of them
      // out would make the radius noticeably less certain.
      std::vector<VRKMathPoint> arc = MakeArc(0, kRadius, 0, 0.5, 500, true);
      AddNoise(arc, kNoise, seed);
      VRKPolyGeometricForm form;
      VRKMathPoint centre;
      VRKMathVector axis;
      double radius = 0;
      fast.Run(MakeCurve(arc, false), form);
      ASSERT_TRUE(form.GetCircleParameters(centre, axis, radius));
      square += std::pow(radius - kRadius, 2);
    }
    // The root of the mean square over twenty arcs, which must stay below 0.015. A single arc may
    // err by more.
    EXPECT_LT(std::sqrt(square / kArcs), 0.0003 * kRadius) << exact;
  }
}

// A hatch, to and fro, and a spiral: neither is divided into its corners first.
TEST(RecognizeOper, RefusesLongOutlinesAsSoonAsItFindsACircle) {
  constexpr int kVertices = 100000;
  const auto getTime = [](bool isCircle, auto getPoint) {
    VRKIPolyCurve curve;
    for (int i = 0; i < kVertices; ++i) curve.AppendVertex(getPoint(i));
    curve.SetClosed(true);
    VRKPolyCanonicFastRecognizeOper fast;
    fast.SetCircleRecognition(true);
    VRKPolyGeometricForm form;
    // The clock starts when the curve is complete, so that building it does not count.
    const std::clock_t start = std::clock();
    fast.Run(curve, form);
    EXPECT_EQ(form.IsCircle(), isCircle);
    return static_cast<double>(std::clock() - start);
  };
  const auto getOnCircle = [](double turns, double radius) {
    return VRKMathPoint{radius * std::cos(turns * support::kFullTurn),
                        radius * std::sin(turns * support::kFullTurn), 0};
  };
  // The accepted circle has as many vertices as the refused outlines and serves as their measure,
  // so the speed of the machine cancels out.
  const double ofCircle = getTime(true, [&](int i) { return getOnCircle(1.0 * i / kVertices, 100); });
  const double ofHatch = getTime(false, [](int i) {
    // Whole-number division makes the pattern: the points are {0, 0}, {100, 0}, {100, 0.1}, {0,
    // 0.1}, {0, 0.2} and so on.
    return VRKMathPoint{(i + 1) / 2 % 2 * 100.0, i / 2 * 0.1, 0};
  });
  // The spiral makes 500 turns while its radius shrinks from 100 to 95.
  const double ofSpiral = getTime(false, [&](int i) { return getOnCircle(i / 200.0, 100 - 5e-5 * i); });
  EXPECT_LT(ofHatch, 10 * ofCircle);
  EXPECT_LT(ofSpiral, 10 * ofCircle);
}

// As a machine leaves them on an edge: neighbouring vertices err alike.
TEST(RecognizeOper, TakesNoStraightWithSlightWavesForACircle) {
  constexpr int kVertices = 500;
  constexpr double kLength = 100, kNoise = 0.02;
  VRKPolyCanonicFastRecognizeOper fast;
  fast.SetCircleRecognition(true);
  int nbCircles = 0, nbOfFast = 0;
  for (const double waves : {1.4, 1.6, 2.4, 2.6})
    for (std::uint32_t seed = 1; seed <= 20; ++seed) {
      std::vector<VRKMathPoint> edge;
      for (int i = 0; i < kVertices; ++i) {
        const double t = i / (kVertices - 1.0);
        // The waves are as high as the noise is wide, 0.02 on a length of 100. The seed also
        // serves as their phase in radians, so the edges begin at different places of a wave.
        edge.push_back({kLength * t, kNoise * std::sin(waves * support::kFullTurn * t + seed), 0});
      }
      AddNoise(edge, kNoise, seed);
      VRKPolyGeometricForm form, ofFast;
      VRKPolyCanonicRecognizeOper().Run(MakeCurve(edge, false), form);
      fast.Run(MakeCurve(edge, false), ofFast);
      nbCircles += form.IsCircle();
      nbOfFast += ofFast.IsCircle();
    }
  // Four numbers of waves with twenty seeds each make 80 edges, of which two may be mistaken.
  EXPECT_LE(nbCircles, 2);
  EXPECT_LE(nbOfFast, 2);
}

TEST(RecognizeOper, NamesTheFormOfACurve) {
  VRKPolyGeometricForm form;
  EXPECT_EQ(VRKPolyCanonicRecognizeOper().Run(MakeCurve(MakeArc(3, 10, 1, 2, 40, true), false), form), S_OK);
  EXPECT_TRUE(form.IsCircle());
  // Uses the form that still holds the circle, so the run has to replace what was there.
  EXPECT_EQ(VRKPolyCanonicRecognizeOper().Run(MakeCurve({{1, 2, 3}, {4, 5, 6}}, false), form), S_OK);
  VRKMathPoint from, to;
  ASSERT_TRUE(form.GetLineParameters(from, to));
  EXPECT_EQ(from, (VRKMathPoint{1, 2, 3}));
  EXPECT_EQ(to, (VRKMathPoint{4, 5, 6}));
}

}  // namespace
