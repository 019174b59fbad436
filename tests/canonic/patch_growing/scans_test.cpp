/*
 * Checks the growth of faces on noisy meshes and in point clouds, starting from clicked seeds.
 * Most mesh tests build an exact part, disturb a copy that keeps its triangle numbers, run
 * RunDigit on the copy and judge the answer by the exact part. The cloud tests sample points from
 * known parts and call RunCloud. Where an outcome depends on the noise, several draws go into a
 * tally and a share of them must succeed. Seeds, triangles and points count from 1.
 */
#include <gtest/gtest.h>

#include <functional>
#include <numeric>
#include <random>
#include <sstream>

#include "VRKPolyDetectPatch.h"
#include "kernels/folded_angle.h"
#include "mesh/facet_geometry.h"
#include "support/messages.h"
#include "support/plants.h"
#include "support/shapes.h"
#include "support/tally.h"
#include "system/output.h"

namespace {

using Form = VRKPolyGeometricForm;

// A tube with flat ends, evenly meshed as scans are.
support::Shape EvenTube() {
  // Steps of 10 / 15 and 60 / 90 are both 0.67, and 96 sides of a circle of radius 10 are 0.65
  // long, so the triangles are about equal everywhere. The outer loops stop one step short of the
  // rims, which the middle loop sets; a point given twice would make a row without area.
  std::vector<VRKMathPoint2D> profile;
  for (int i = 0; i < 15; ++i) profile.push_back({10 * i / 15.0, 0});
  for (int i = 0; i <= 90; ++i) profile.push_back({10, 60 * i / 90.0});
  for (int i = 14; i >= 0; --i) profile.push_back({10 * i / 15.0, 60});
  return support::Revolved(profile, false, 96);
}
// Turned first, so that the noise of 0.08 acts along the axes of the space and not along those of
// the part. Tests that use this compare triangle numbers with the unturned shape, so neither step
// may reorder them.
support::Shape Scanned(const support::Shape& shape, std::uint32_t draw = 7) {
  return support::WithNoise(support::Turned(shape, {1, 2, -1}, 0.8), 0.08, draw);
}

// By its truth: the triangles of the side and of the ends.
struct Share {
  double ofSide = 0, ofEnds = 0;
};
// Needs the part as built, upright and free of noise: there the normals of the side have z = 0 and
// those of the ends 1 or -1. Only the numbers of the found triangles are used, so they may come
// from the disturbed mesh. The part must have both kinds of triangles, or a share is divided by
// zero.
Share GetShare(const support::Shape& exact, const VRKRawCollint& triangles) {
  const auto mesh = support::MakeMesh(exact);
  const auto isSide = [&](int t) {
    const std::array<VRKMathPoint, 3> p = mesh->GetTrianglePositions(t);
    return std::abs(Cross(p[1] - p[0], p[2] - p[0]).Normalized().z) < 0.5;
  };
  double side = 0, ends = 0;
  Share share;
  for (const int t : mesh->GetTriangleIterator()) ++(isSide(t) ? side : ends);
  for (const int t : triangles) ++(isSide(t) ? share.ofSide : share.ofEnds);
  return {share.ofSide / side, share.ofEnds / ends};
}

TEST(ScanRuns, GrowACylinderFromTwoSidesAndAPlaneFromOne) {
  const support::Shape exact = EvenTube();
  const auto mesh = support::MakeMesh(Scanned(exact)), still = support::MakeMesh(exact);
  int side = 0, opposite = 0, end = 0;
  // Seeds are looked up on the undisturbed part by position: two on opposite sides at half the
  // height, and one on the upper end between the radii 4 and 6. The last match wins.
  for (const int t : still->GetTriangleIterator()) {
    const VRKMathPoint p = still->GetTrianglePositions(t)[0];
    if (std::abs(p.z - 30) < 0.5 && p.x > 9.99) side = t;
    if (std::abs(p.z - 30) < 0.5 && p.x < -9.99) opposite = t;
    if (p.z > 59.9 && std::hypot(p.x, p.y) < 6 && std::hypot(p.x, p.y) > 4) end = t;
  }
  VRKPolyDetectPatch detection;
  // A length here, nearly four times the noise. For the plane below the same setting is an angle,
  // so it has to be set again before that run.
  detection.SetToleranceDigit(0.3);
  VRKRawCollint triangles;
  Form form;
  ASSERT_EQ(detection.RunDigit(Form::Cylinder, {side, opposite}, *mesh, triangles, form), S_OK);
  VRKMathPoint point;
  VRKMathVector axis;
  double radius = 0;
  ASSERT_TRUE(form.GetCylinderParameters(point, axis, radius));
  EXPECT_NEAR(radius, 10, 0.02);
  const Share ofCylinder = GetShare(exact, triangles);
  EXPECT_GT(ofCylinder.ofSide, 0.95);
  EXPECT_LT(ofCylinder.ofEnds, 0.1);

  ASSERT_NE(end, 0);
  detection.SetToleranceDigit(8);  // degrees
  ASSERT_EQ(detection.RunDigit(Form::Plane, {end}, *mesh, triangles, form), S_OK);
  VRKMathVector normal;
  ASSERT_TRUE(form.GetPlaneParameters(point, normal));
  // The axis still comes from the cylinder found above, while the point has been overwritten. The
  // end of the tube must be square to it.
  EXPECT_LT(FoldedAngle(normal, axis), 1);
  EXPECT_LT(GetShare(exact, triangles).ofSide, 0.02);
}

// The noise hides for several triangles that a face bends down beyond the middle, at once or more and more.
TEST(ScanRuns, EndPlanesWhereTheFaceBends) {
  support::Tally tally;
  struct Bend {
    const char* name;
    double (*getDepth)(double);  // so far beyond the middle
  };
  // One edge beyond the middle the first shape has dropped by 0.07 and the second by 0.025, both
  // less than the noise of 0.08. At the sheet's end, 15 beyond, the drops are 1.05 and 6.8.
  for (const auto& [name, getDepth] :
       {Bend{"by 4 degrees", [](double x) { return std::tan(4 / VRKRadianToDegree) * x; }},
        Bend{"into a round", [](double x) { return 20 - std::sqrt(400 - x * x); }}}) {
    support::Shape sheet = support::Patch(60, 40, 60, 40);
    for (VRKMathPoint& p : sheet.points)
      if (p.x > 45) p.z -= getDepth(p.x - 45);
    // Made before the noise and used to tell the flat triangles. The bend changes z alone, so x
    // still says on which side of 45 a triangle lies.
    const auto exact = support::MakeMesh(sheet);
    const auto isFlat = [&](int t) { return VRKFacetCentroid(exact->GetTrianglePositions(t)).x < 45; };
    // Each row has 60 cells or 120 triangles, so 2441 is in cell 20 of row 20: half way across the
    // sheet and 25 away from the bend.
    const int seed = 40 * 60 + 41;
    ASSERT_TRUE(isFlat(seed));
    for (std::uint32_t draw = 0; draw < 10; ++draw) {
      const auto mesh = support::MakeMesh(Scanned(sheet, draw));
      VRKPolyDetectPatch detection;
      // Wider than the bend of 4 degrees, so the angle between the two faces alone does not end
      // the growth.
      detection.SetToleranceDigit(5);  // degrees
      VRKRawCollint triangles;
      Form form;
      ASSERT_EQ(detection.RunDigit(Form::Plane, VRKRawCollint{seed}, *mesh, triangles, form), S_OK);
      const auto nbRight = std::count_if(triangles.begin(), triangles.end(), isFlat);
      // The flat part has 45 * 40 * 2 = 3600 triangles. More than 3456 must be found and fewer
      // than 144 beyond it, which is less than two columns of 80.
      tally.Add(nbRight > 0.96 * 45 * 40 * 2 && triangles.Size() - nbRight < 0.04 * 45 * 40 * 2,
                name + std::to_string(draw));
    }
  }
  EXPECT_GE(tally.GetShare(), 0.85) << tally.GetMissed();
}

// A few hundred triangles round the seed hardly show errors that are smooth over as many.
TEST(ScanRuns, FindPlanesWithWideErrorsWhole) {
  support::Tally tally;
  for (std::uint32_t draw = 1; draw <= 20; ++draw) {
    const support::Shape sheet = support::WithSmoothNoise(support::Patch(50, 40, 50, 40), 0.1, 4, draw);
    const auto mesh = support::MakeMesh(support::Turned(sheet, {1, 2, -1}, 0.8));
    VRKPolyDetectPatch detection;
    detection.SetToleranceDigit(5);  // degrees
    VRKRawCollint triangles;
    Form form;
    // Runs from 198 to 3941, so the seeds spread over the 4000 triangles and stay within them.
    const int seed = static_cast<int>(1 + draw * 197);
    ASSERT_EQ(detection.RunDigit(Form::Plane, VRKRawCollint{seed}, *mesh, triangles, form), S_OK);
    tally.Add(triangles.Size() > 0.9 * 50 * 40 * 2, std::to_string(draw));
  }
  EXPECT_GE(tally.GetShare(), 0.8) << tally.GetMissed();
}

// Beside an edge most of what smoothes the noise away lies on the same side.
TEST(ScanRuns, FindAPlaneAlsoFromBesideItsEdges) {
  constexpr int kCells = 30, kNbOfFace = 2 * kCells * kCells;
  const auto mesh =
      support::MakeMesh(support::WithNoise(support::Box(kCells, kCells, kCells, kCells), 0.1, 3));
  // A row of a face has 60 triangles. Steps of 37 therefore shift from column to column and bring
  // seeds close to the edges as well as into the middle.
  for (int seed = 1; seed <= mesh->GetNbTriangles(); seed += 37) {
    VRKPolyDetectPatch detection;
    detection.SetToleranceDigit(5);  // degrees
    VRKRawCollint triangles;
    Form form;
    ASSERT_EQ(detection.RunDigit(Form::Plane, VRKRawCollint{seed}, *mesh, triangles, form), S_OK) << seed;
    // The limit is 90 triangles, one and a half rows along an edge. That leaves room for the
    // uncertain border but not for growth into the next face.
    EXPECT_NEAR(triangles.Size(), kNbOfFace, 0.05 * kNbOfFace) << seed;
  }
}

// The next face begins within what smoothes the noise away: over a sharp edge, or where a round begins.
TEST(ScanRuns, FindTheWholeFaceAlsoFromBesideItsBorder) {
  constexpr double kRadius = 10, kHeight = 16, kRound = 6;
  constexpr int kNbOfSide = 24, kNbOfRound = 14, kAround = 96;
  // The outline goes out along the foot, up the side to height 16, round by a quarter turn to
  // radius 4 at height 22, and back to the axis. Steps of about 0.67 keep the triangles even.
  std::vector<VRKMathPoint2D> profile;
  for (int i = 0; i < 15; ++i) profile.push_back({kRadius * i / 15, 0});
  for (int i = 0; i < kNbOfSide; ++i) profile.push_back({kRadius, kHeight * i / kNbOfSide});
  for (int i = 0; i <= kNbOfRound; ++i) {
    const double angle = support::kFullTurn / 4 * i / kNbOfRound;
    profile.push_back({kRadius - kRound * (1 - std::cos(angle)), kHeight + kRound * std::sin(angle)});
  }
  for (int i = 5; i >= 0; --i) profile.push_back({(kRadius - kRound) * i / 6, kHeight + kRound});
  const support::Shape post = support::Revolved(profile, false, kAround);
  const auto exact = support::MakeMesh(post);
  const auto getHeight = [&](int t) { return VRKFacetCentroid(exact->GetTrianglePositions(t)).z; };
  // The foot lies at height 0 and the round begins at 16, so the height of the middle is enough to
  // tell the side. It is read from the exact post, where noise cannot push a triangle over the
  // limit.
  const auto isOfSide = [&](int t) { return getHeight(t) > 0.01 && getHeight(t) < kHeight; };
  support::Tally tally;
  // Beside the sharp edge at the foot, in the middle, and just below the round.
  for (const double height : {0.9, 8.0, kHeight - 0.9}) {
    int seed = 0;
    for (const int t : exact->GetTriangleIterator())
      if (std::abs(getHeight(t) - height) < 0.3) seed = t;
    for (std::uint32_t draw = 0; draw < 8; ++draw) {
      const double noise = draw % 2 == 0 ? 0.002 : 0.05;
      const auto mesh = support::MakeMesh(support::WithNoise(post, noise, draw));
      VRKPolyDetectPatch detection;
      detection.SetToleranceDigit(3 * noise);
      VRKRawCollint triangles;
      Form form;
      const HRESULT status = detection.RunDigit(Form::Cylinder, VRKRawCollint{seed}, *mesh, triangles, form);
      constexpr int kNbOfFace = 2 * kNbOfSide * kAround;
      const auto nbRight = std::ranges::count_if(triangles, isOfSide);
      // The side has 2 * 24 * 96 = 4608 triangles. The first row of the round leaves the cylinder
      // by only 6 * (1 - cos(6.4 degrees)) = 0.04, within the tolerance of 0.15 for the stronger
      // noise. So up to 322 foreign triangles, less than two rows of 192, are allowed.
      tally.Add(status == S_OK && nbRight > 0.97 * kNbOfFace && triangles.Size() - nbRight < 0.07 * kNbOfFace,
                "height " + std::to_string(height) + " draw " + std::to_string(draw));
    }
  }
  EXPECT_GE(tally.GetShare(), 0.8) << tally.GetMissed();
}

// A pipe bends by less than the noise for several triangles: the bend is not part of the straight end.
TEST(ScanRuns, EndAPipeWhereItBends) {
  constexpr double kStraight = 30, kLength = 60, kRadius = 60;
  std::vector<VRKMathPoint2D> profile;
  for (int i = 0; i <= 60; ++i) profile.push_back({10, kLength * i / 60});
  support::Shape pipe = support::Revolved(profile, false, 64);
  // Has to be made before the points are bent: it is what tells later which triangles belong to
  // the straight half.
  const auto straight = support::MakeMesh(pipe);
  const auto isStraight = [&](int t) {
    return VRKFacetCentroid(straight->GetTrianglePositions(t)).z < kStraight;
  };
  for (VRKMathPoint& p : pipe.points)
    if (p.z > kStraight) {
      // Bends the upper half about an axis at x = 60, z = 30. The corner at x = 10, z = 60 turns
      // by 0.5 at a distance of 50 and comes to x = 16.1, z = 54.0. At z = 30 the turn is 0, so
      // both halves meet without a step.
      const double angle = (p.z - kStraight) / kRadius, fromCentre = kRadius - p.x;
      p = {kRadius - fromCentre * std::cos(angle), p.y, kStraight + fromCentre * std::sin(angle)};
    }
  const auto mesh = support::MakeMesh(Scanned(pipe));
  int seed = 0;
  for (const int t : straight->GetTriangleIterator())
    if (std::abs(VRKFacetCentroid(straight->GetTrianglePositions(t)).z - 15) < 0.5) seed = t;
  VRKPolyDetectPatch detection;
  detection.SetToleranceDigit(0.24);
  VRKRawCollint triangles;
  Form form;
  ASSERT_EQ(detection.RunDigit(Form::Cylinder, VRKRawCollint{seed}, *mesh, triangles, form), S_OK);
  const auto nbRight = std::count_if(triangles.begin(), triangles.end(), isStraight);
  EXPECT_GT(nbRight, 0.98 * mesh->GetNbTriangles() / 2);
  // After s beyond the straight part the pipe has strayed by about s * s / 120, which reaches the
  // noise of 0.08 only after three rows. The limit of 499 triangles is just under four rows of
  // 128.
  EXPECT_LT(triangles.Size() - nbRight, 0.13 * mesh->GetNbTriangles() / 2);
}

// A patch may surround them like dirt.
TEST(ScanRuns, LeaveFlatEndsAndPocketsOut) {
  // A cone from radius 10 to 4 over a height of 30, closed by a flat end. The second loop starts
  // at 4 * 5 / 6, since the rim is already there.
  std::vector<VRKMathPoint2D> profile;
  for (int i = 0; i <= 45; ++i) profile.push_back({10 - 6 * i / 45.0, 30 * i / 45.0});
  for (int i = 5; i >= 0; --i) profile.push_back({4 * i / 6.0, 30});
  const support::Shape cone = support::Revolved(profile, false, 96), tube = support::Tube(10, 60, 96, 90);
  support::Shape pipe = tube;
  // Pushes a patch of the wall, within 3 of the point at half height on the side of positive x,
  // inwards by 3 to form a pocket.
  for (VRKMathPoint& p : pipe.points)
    if (std::hypot(p.y, p.z - 30) < 3 && p.x > 0) p.x -= 3;
  const auto isOnCone = [](const VRKMathPoint& p) { return p.z < 29.99; };
  const auto isOnPipe = [](const VRKMathPoint& p) { return std::hypot(p.x, p.y) > 9; };
  VRKPolyDetectPatch detection;
  detection.SetToleranceDigit(0.24);
  // Truth and seed come from the exact shape, the growth runs on its scan. The seed has x < -5,
  // which is the side away from the pocket.
  const auto check = [&](int type, const support::Shape& shape, const auto& isOwn) {
    const auto exact = support::MakeMesh(shape), mesh = support::MakeMesh(Scanned(shape));
    int nbOwn = 0, nbFound = 0, nbForeign = 0, seed = 0;
    const auto isOwnTriangle = [&](int t) { return isOwn(VRKFacetCentroid(exact->GetTrianglePositions(t))); };
    for (const int t : exact->GetTriangleIterator()) {
      nbOwn += isOwnTriangle(t);
      const VRKMathPoint centre = VRKFacetCentroid(exact->GetTrianglePositions(t));
      if (std::abs(centre.z - 15) < 0.5 && centre.x < -5) seed = t;
    }
    VRKRawCollint triangles;
    Form form;
    EXPECT_EQ(detection.RunDigit(type, seed, *mesh, triangles, form), S_OK) << type;
    for (const int t : triangles) ++(isOwnTriangle(t) ? nbFound : nbForeign);
    EXPECT_GT(nbFound, 0.98 * nbOwn) << type;
    // For the cone this allows 43 of 8640 triangles, far less than one row of 192. So a flat end
    // taken in as if it were a hole in the patch would fail.
    EXPECT_LT(nbForeign, 0.005 * nbOwn) << type;
  };
  check(Form::Cone, cone, isOnCone);
  check(Form::Cylinder, pipe, isOnPipe);
}

// A sheet with a groove across its middle, which bends up smoothly at its end. Triangles that are not to be
// visited end it at the other one.
TEST(ScanRuns, JoinThePartsOfAFaceAcrossAGap) {
  support::Shape sheet = support::Patch(60, 40, 90, 60);
  for (VRKMathPoint& p : sheet.points) {
    constexpr double kBend = 50, kRadius = 40;
    // The groove sinks by 3 between about 22 and 28. Beyond 50 the sheet follows an arc of radius
    // 40 and has risen by 1.27 at its end.
    if (std::abs(p.x - 25) < 3) p.z -= 3;
    if (p.x > kBend) p.z += kRadius - std::sqrt(kRadius * kRadius - (p.x - kBend) * (p.x - kBend));
  }
  const auto exact = support::MakeMesh(sheet);
  int nbFlat = 0, left = 0, right = 0;
  VRKMapOfIntToInt forbidden;
  // What lies beyond the forbidden strip is flat too, but cut off from both seeds, so it is not
  // counted as expected.
  const auto isFlat = [&](int t) {
    const VRKMathPoint centre = VRKFacetCentroid(exact->GetTrianglePositions(t));
    return std::abs(centre.z) < 1e-9 && centre.x > 6;
  };
  for (const int t : exact->GetTriangleIterator()) {
    const VRKMathPoint centre = VRKFacetCentroid(exact->GetTrianglePositions(t));
    nbFlat += isFlat(t);
    // Three columns across the whole width, so that no path round them is left. The numbers hold
    // for the scans as well, since these keep the order of the triangles.
    if (centre.x < 6 && centre.x > 4) forbidden.Insert(t, 1);
    // One seed on either side of the groove, 15 and 40 along the sheet.
    if (std::abs(centre.y - 20) < 0.5 && std::abs(centre.x - 15) < 0.5) left = t;
    if (std::abs(centre.y - 20) < 0.5 && std::abs(centre.x - 40) < 0.5) right = t;
  }
  support::Tally tally;
  // The same sheet is run at two levels, with a tolerance of its own for each. Of the 16 runs
  // together 14 must succeed.
  for (const auto& [level, tolerance] : {std::pair{1, 5.0}, {2, 0.25}})
    for (std::uint32_t draw = 0; draw < 8; ++draw) {
      const auto mesh = support::MakeMesh(Scanned(sheet, draw));
      VRKPolyDetectPatch detection;
      detection.ActivateTheLastLevel(level);
      detection.SetToleranceDigit(tolerance);
      detection.TrianglesNotToVisit(&forbidden);
      VRKRawCollint triangles;
      Form form;
      ASSERT_EQ(detection.RunDigit(Form::Plane, {left, right}, *mesh, triangles, form), S_OK) << level;
      const auto nbRight = std::count_if(triangles.begin(), triangles.end(), isFlat);
      // The arc stays within 0.25 of the flat for about 4.5, as 4.5 * 4.5 / 80 = 0.25. That is
      // nearly seven columns of 120 triangles, which the limit of 15 percent lets pass.
      tally.Add(
          nbRight > 0.97 * nbFlat && triangles.Size() - nbRight < 0.15 * nbFlat,  // where the bend begins
          "level " + std::to_string(level) + " draw " + std::to_string(draw));
      for (const int t : triangles) ASSERT_FALSE(forbidden.Find(t)) << level;
    }
  EXPECT_GE(tally.GetShare(), 0.85) << tally.GetMissed();
}

TEST(ScanRuns, JoinThePartsOfAPipeAcrossAGroove) {
  support::Shape pipe = support::Tube(10, 60, 96, 90);
  const auto exact = support::MakeMesh(pipe);
  int below = 0, above = 0;
  for (const int t : exact->GetTriangleIterator()) {
    const double height = VRKFacetCentroid(exact->GetTrianglePositions(t)).z;
    if (std::abs(height - 15) < 0.5) below = t;
    if (std::abs(height - 45) < 0.5) above = t;
  }
  int nbGroove = 0;
  // The comma keeps both actions under the one condition, so points are counted just where they
  // are pushed in to radius 7.
  for (VRKMathPoint& p : pipe.points)
    if (std::abs(p.z - 30) < 3) p = {0.7 * p.x, 0.7 * p.y, p.z}, ++nbGroove;
  VRKPolyDetectPatch detection;
  detection.SetToleranceDigit(0.24);
  VRKRawCollint triangles;
  Form form;
  const auto mesh = support::MakeMesh(Scanned(pipe));
  ASSERT_EQ(detection.RunDigit(Form::Cylinder, {below, above}, *mesh, triangles, form), S_OK);
  // Each moved ring has 96 points, and n such rings in a row touch n + 1 rows of 192 triangles.
  // Nine rings give 2 * (864 + 96) = 1920 triangles that are no longer on the cylinder, which
  // leaves 15360.
  const int nbOwn = mesh->GetNbTriangles() - 2 * (nbGroove + 96);
  EXPECT_NEAR(triangles.Size(), nbOwn, 0.02 * nbOwn);
}

// A small piece shows its form poorly, which then reaches only a strip of the large one.
TEST(ScanRuns, JoinThePartsOfAFaceWhicheverWasClickedFirst) {
  constexpr int kRing = 2 * 28;  // triangles
  const struct {
    int type;
    support::Shape shape;
  } faces[] = {{Form::Cylinder, support::Tube(25, 58, 72, 28)}, {Form::Torus, support::Torus(25, 9, 72, 28)}};
  for (const auto& [type, shape] : faces)
    for (std::uint32_t draw = 0; draw < 6; ++draw) {
      const auto mesh = support::MakeMesh(support::WithNoise(shape, 0.06, draw));
      // Sorting by the turn round the axis puts the triangles into 72 strips of 56, whichever way
      // the shape itself numbers them. On the tube a strip runs lengthwise, on the torus it goes
      // once round its tube.
      std::vector<int> inRings(shape.triangles.size());  // by the turn round the axis
      std::iota(inRings.begin(), inRings.end(), 1);
      std::ranges::sort(inRings, {}, [&](int t) {
        const VRKMathPoint centre = VRKFacetCentroid(mesh->GetTrianglePositions(t));
        return std::atan2(centre.y, centre.x);
      });
      // Taking out two pairs of strips leaves one part of 9 and one of 59. The numbers in inRings
      // are used again below, so removing triangles must not renumber the others.
      for (const int ring : {0, 1, 11, 12})
        for (int i = 0; i < kRing; ++i) mesh->RemoveTriangle(inRings[ring * kRing + i]);
      const int ofSmall = inRings[4 * kRing + 9], ofLarge = inRings[40 * kRing + 30];
      VRKPolyDetectPatch detection;
      detection.SetToleranceDigit(0.15);
      VRKRawCollint triangles;
      Form form;
      // The seed on the small part comes first in the list. The patch must still hold 97 percent
      // of what is left of both parts.
      ASSERT_EQ(detection.RunDigit(type, {ofSmall, ofLarge}, *mesh, triangles, form), S_OK) << draw;
      EXPECT_GE(triangles.Size(), 0.97 * mesh->GetNbTriangles()) << type << ' ' << draw;
    }
}

// Spheres follow the tube and give the points that lead its recognition.
TEST(ScanRuns, GrowABentPipe) {
  const support::Shape bend = support::Torus(60, 10, 240, 80, support::kFullTurn / 2);
  support::Tally bySpheres, tally;
  for (std::uint32_t draw = 0; draw < 5; ++draw) {
    const auto mesh = support::MakeMesh(Scanned(bend, draw));
    std::ostringstream report;
    // The output is caught so that the steps of the run can be read from it. The old target is put
    // back before the first assertion, because a failing one leaves the test and would keep the
    // output pointed at a stream that no longer exists.
    std::ostream* const target = VRKHVMOutput::SetTarget(&report);
    VRKPolyDetectPatch detection;
    detection.SetToleranceDigit(0.4);  // so wide that the spheres find the tube
    VRKRawCollint triangles;
    Form form;
    // There are 160 triangles to a section, so the seed lies in section 120 of 240 and half way
    // round the tube.
    const HRESULT status =
        detection.RunDigit(Form::Torus, VRKRawCollint{120 * 160 + 81}, *mesh, triangles, form);
    VRKHVMOutput::SetTarget(target);
    ASSERT_EQ(status, S_OK);
    bySpheres.Add(report.str().find(" Print Bqv : _ImposedNbOfPtsForFillet = ") != std::string::npos,
                  std::to_string(draw));
    // The growth must be reported before the recognition. If its line is missing, find gives npos,
    // the largest value, and the comparison fails.
    EXPECT_LT(report.str().find(" CPU Pour ExpandFunction = "),
              report.str().find(" CPU Pour Reconnaissance de canonique = "));
    VRKMathPoint centre;
    VRKMathVector axis;
    double tube = 0, ring = 0;
    ASSERT_TRUE(form.GetTorusParameters(centre, axis, tube, ring));
    tally.Add(triangles.Size() > 0.95 * mesh->GetNbTriangles() && std::abs(tube - 10) < 0.05 &&
                  std::abs(ring - 60) < 0.5,
              std::to_string(draw));
  }
  // That the spheres led the recognition is asked of at least one of the five draws; the right
  // torus is asked of four.
  EXPECT_GT(bySpheres.GetShare(), 0);
  EXPECT_GE(tally.GetShare(), 0.7) << tally.GetMissed();
}

// Each value is the true one, so the face must come back as without it.
TEST(ScanRuns, FindFacesByTheirOwnValues) {
  std::vector<VRKMathPoint2D> profile;  // a disk with a chamfer
  // Leaves out the point b, with which the next line begins. The last point is therefore added by
  // hand after the last call.
  const auto addLine = [&](const VRKMathPoint2D& a, const VRKMathPoint2D& b, int count) {
    for (int i = 0; i < count; ++i) profile.push_back(a + i / double(count) * (b - a));
  };
  addLine({0, 0}, {26, 0}, 26);
  addLine({26, 0}, {30, 3}, 5);
  addLine({30, 3}, {30, 15}, 12);
  addLine({30, 15}, {0, 15}, 30);
  profile.push_back({0, 15});
  const support::Shape disk = support::Revolved(profile, false, 180);
  const auto exact = support::MakeMesh(disk);
  int chamfer = 0;
  for (const int t : exact->GetTriangleIterator())
    if (std::abs(VRKFacetCentroid(exact->GetTrianglePositions(t)).z - 1.5) < 0.3) chamfer = t;
  VRKRawCollint triangles;
  Form form;
  support::Tally tally;
  for (std::uint32_t draw = 0; draw < 10; ++draw) {
    const auto mesh = support::MakeMesh(support::WithNoise(disk, 0.05, draw));
    const bool hasRadii = draw % 2 == 1;
    VRKPolyDetectPatch detection;
    detection.SetToleranceDigit(0.15);
    // A radius of 0 imposes none. So even draws fix the axis alone and odd ones also the radii 26
    // and 30, the true ends of the chamfer, which is 5 rows of 360 triangles.
    detection.FixedConstraintsForCone({0, 0, 1}, hasRadii ? 26 : 0, hasRadii ? 30 : 0);
    const HRESULT status = detection.RunDigit(Form::Cone, chamfer, *mesh, triangles, form);
    // The radii cut off what the noise puts beyond them.
    tally.Add(status == S_OK && triangles.Size() > (hasRadii ? 0.65 : 0.95) * 5 * 180 * 2,
              std::to_string(draw));
  }
  EXPECT_GE(tally.GetShare(), 0.8) << tally.GetMissed();

  const auto bend = support::MakeMesh(support::Torus(30, 8, 120, 48, support::kFullTurn / 3));
  VRKPolyDetectPatch another;
  // Fixes the axis and leaves both radii free. This bend has no noise, so the answer must be the
  // whole mesh.
  another.FixedConstraintsForTorus({0, 0, 1}, 0, 0);
  ASSERT_EQ(another.RunDigit(Form::Torus, 3000, *bend, triangles, form), S_OK);
  EXPECT_EQ(triangles.Size(), bend->GetNbTriangles());
}

// A chamfer at the foot of a disk, so many triangles wide and at an angle to the ground.
struct Chamfer {
  // Lengths are in edges of about 1, the slope is in degrees. For 30, 5 and 30 the chamfer runs
  // from radius 25.67 at the ground to 30 at height 2.5.
  double outer, width, slope;
  double GetInner() const { return outer - width * std::cos(slope / VRKRadianToDegree); }
  double GetHeight() const { return width * std::sin(slope / VRKRadianToDegree); }
};
support::Shape MakeDisk(const Chamfer& chamfer) {
  std::vector<VRKMathPoint2D> profile;
  const auto addLine = [&](const VRKMathPoint2D& a, const VRKMathPoint2D& b) {
    // As many steps as the line is long, so that edges stay close to 1 whatever the chamfer is. A
    // line shorter than a half would get no point at all, not even its first.
    const auto count = std::lround(std::hypot(b.x - a.x, b.y - a.y));
    for (int i = 0; i < count; ++i) profile.push_back(a + i / static_cast<double>(count) * (b - a));
  };
  const VRKMathPoint2D inner{chamfer.GetInner(), 0}, outer{chamfer.outer, chamfer.GetHeight()};
  const VRKMathPoint2D top{outer.x, outer.y + 12};
  addLine({0, 0}, inner);
  addLine(inner, outer);
  addLine(outer, top);
  profile.push_back(top);
  return support::Revolved(profile, false, static_cast<int>(std::lround(support::kFullTurn * outer.x)));
}

TEST(ScanRuns, FindNarrowAndShallowChamfers) {
  support::Tally tally;
  struct Case {
    const char* name;
    Chamfer chamfer;
    bool hasAxis, hasRadii;
    double least;  // imposed radii cut off the rows of triangles at both ends
  };
  for (const auto& [name, chamfer, hasAxis, hasRadii, least] :
       {Case{"five triangles wide", {30, 5, 30}, false, false, 0.9},
        Case{"by its radii", {30, 8, 30}, false, true, 0.7},
        Case{"hardly off the ground", {30, 8, 15}, false, false, 0.75},
        Case{"hardly off the ground, by its axis and radii", {30, 12, 15}, true, true, 0.8}}) {
    const support::Shape disk = MakeDisk(chamfer);
    const auto exact = support::MakeMesh(disk);
    const auto getHeight = [&](int t) { return VRKFacetCentroid(exact->GetTrianglePositions(t)).z; };
    // Leaves out the ground at height 0 and the upright wall, whose triangles have their middles
    // above the chamfer.
    const auto isOfChamfer = [&](int t) {
      return getHeight(t) > 0.01 && getHeight(t) < chamfer.GetHeight() - 0.01;
    };
    int seed = 0, nbOfChamfer = 0;
    for (const int t : exact->GetTriangleIterator()) {
      nbOfChamfer += isOfChamfer(t);
      if (std::abs(getHeight(t) - chamfer.GetHeight() / 2) < 0.3) seed = t;
    }
    // Set up once for each case: a null axis and radii of 0 mean that nothing is imposed. The four
    // draws then share these settings.
    VRKPolyDetectPatch detection;
    detection.SetToleranceDigit(0.3);
    detection.FixedConstraintsForCone(hasAxis ? VRKMathVector{0, 0, 1} : VRKMathVector{},
                                      hasRadii ? chamfer.GetInner() : 0, hasRadii ? chamfer.outer : 0);
    for (std::uint32_t draw = 0; draw < 4; ++draw) {
      const auto mesh = support::MakeMesh(support::WithNoise(disk, 0.1, draw));
      VRKRawCollint triangles;
      Form form;
      const HRESULT status = detection.RunDigit(Form::Cone, seed, *mesh, triangles, form);
      const auto nbRight = std::count_if(triangles.begin(), triangles.end(), isOfChamfer);
      tally.Add(
          status == S_OK && nbRight > least * nbOfChamfer && triangles.Size() - nbRight < 0.02 * nbOfChamfer,
          name + std::to_string(draw));
    }
  }
  // Four cases with four draws each; 11 of the 16 runs must succeed.
  EXPECT_GE(tally.GetShare(), 0.65) << tally.GetMissed();
}

// Much smaller than the taper that would be found without its radii.
TEST(ScanRuns, FindNarrowBandsOfATaper) {
  const support::Shape taper = support::Turned(support::Cone(20, 8, 40, 90, 40), {1, 2, 3}, 0.7);
  // The radius falls by 0.3 with each row of 180 triangles, so row 20 begins at 20 - 20 * 0.3 =
  // 14.
  const int seed = 2 * 90 * 20 + 1;  // of radius 14
  for (const double noise : {0.0, 0.1}) {
    const auto mesh = support::MakeMesh(support::WithNoise(taper, noise, 3));
    for (const double width : {3.0, 6.0}) {
      VRKPolyDetectPatch detection;
      detection.SetToleranceDigit(0.3);
      VRKRawCollint triangles;
      Form form;
      detection.FixedConstraintsForCone({}, 14 - width / 2, 14 + width / 2);
      EXPECT_EQ(detection.RunDigit(Form::Cone, seed, *mesh, triangles, form), S_OK) << width;
      // A width of 3 covers 10 of the 40 rows, or 3 / 12 * 7200 = 1800 triangles. The margin is
      // three rows.
      EXPECT_NEAR(triangles.Size(), width / 12 * 2 * 90 * 40, 3 * 2 * 90)
          << noise;  // a row or two at the ends
      // This band begins at 15, beyond the clicked triangle at 14, so the run must not succeed
      // although the band exists on the part.
      detection.FixedConstraintsForCone({}, 15, 15 + width);
      EXPECT_NE(detection.RunDigit(Form::Cone, seed, *mesh, triangles, form), S_OK) << width;
    }
  }
}

// Rows of the pipes lie within the tolerance of a torus that is somewhat too wide, and so on.
TEST(ScanRuns, GiveBendsTheirOwnRadiusWherePipesGoOn) {
  constexpr double kTube = 10, kBend = 30, kSide = 1.6;
  constexpr int kAround = 39, kRowsOfPipe = 8;
  for (const double degrees : {30, 60}) {
    const double turn = degrees / VRKRadianToDegree;
    const int rows = static_cast<int>(kBend * turn / kSide), nbOfBend = 2 * kAround * rows;
    std::vector<VRKMathPoint> sections;
    for (int row = -kRowsOfPipe; row <= rows + kRowsOfPipe; ++row) {
      // The clamp splits each row into a turn and a straight rest. Row -2 has no turn and lies 3.2
      // before the bend; two rows after its end the turn is full and the point goes 3.2 further
      // along the tangent. So pipes and bend join smoothly.
      const double angle = turn * std::clamp(row, 0, rows) / rows,
                   beyond = kSide * (row - std::clamp(row, 0, rows)), c = std::cos(angle),
                   s = std::sin(angle);
      for (int k = 0; k < kAround; ++k) {
        const double a = support::kFullTurn * k / kAround, r = kBend + kTube * std::cos(a);
        sections.push_back({r * c - beyond * s, r * s + beyond * c, kTube * std::sin(a)});
      }
    }
    const support::Shape pipe = support::Loft(sections, kAround);
    for (const bool isTubeImposed : {false, true})
      for (std::uint32_t draw = 1; draw <= 2; ++draw) {
        const auto mesh = support::MakeMesh(support::WithNoise(pipe, 0.08 * kSide, draw));
        VRKPolyDetectPatch detection;
        detection.SetToleranceDigit(0.15 * kSide);
        // Imposes the radius of the tube alone; axis and ring must still be found.
        if (isTubeImposed) detection.FixedConstraintsForTorus({}, kTube, 0);
        VRKRawCollint triangles;
        Form form;
        // Skips the 8 rows of the first pipe, 624 triangles, and goes one or two fifths into the
        // bend. For 30 degrees and draw 1 this is 624 + 702 / 5 = 764.
        const int seed = 2 * kAround * kRowsOfPipe + static_cast<int>(draw) * nbOfBend / 5;
        ASSERT_EQ(detection.RunDigit(Form::Torus, seed, *mesh, triangles, form), S_OK) << degrees << draw;
        VRKMathPoint centre;
        VRKMathVector axis;
        double tube = 0, bend = 0;
        ASSERT_TRUE(form.GetTorusParameters(centre, axis, tube, bend));
        EXPECT_NEAR(tube, kTube, 0.1) << degrees << draw;
        // The count below has no upper limit. A torus that reached into the pipes would show here,
        // by a ring that is too wide.
        EXPECT_NEAR(bend, kBend, 0.1 * kBend) << degrees << draw;
        EXPECT_GT(triangles.Size(), 0.9 * nbOfBend) << degrees << draw;
      }
  }
}

// There most of what smoothes the noise away belongs to the tangent faces.
TEST(ScanRuns, FindNarrowRoundsAlsoFromBesideTheirBorders) {
  constexpr int kAround = 68, kRows = 6, kRowsBeside = 6;
  constexpr double kRound = 4, kRing = 15, kSide = kRound * support::kFullTurn / 4 / kRows;
  std::vector<VRKMathPoint2D> profile;  // in over a shoulder and up the shaft
  // Rows below 0 lie on the flat shoulder, from radius 21.3 in to 15. Six rows then turn up to
  // radius 11 at height 4, and the rest climb the shaft. Both neighbours are tangent to the round.
  for (int row = -kRowsBeside; row <= kRows + kRowsBeside; ++row) {
    const double angle = support::kFullTurn / 4 * std::clamp(row, 0, kRows) / kRows,
                 beyond = kSide * (row - std::clamp(row, 0, kRows));
    profile.push_back({kRing - kRound * std::sin(angle) - beyond * std::cos(angle),
                       kRound - kRound * std::cos(angle) + beyond * std::sin(angle)});
  }
  const support::Shape shoulder = support::Revolved(profile, false, kAround);
  support::Tally tally;
  for (std::uint32_t draw = 0; draw < 5; ++draw)
    for (const int row : {0, kRows - 1}) {
      const auto mesh = support::MakeMesh(support::WithNoise(shoulder, 0.005 * kSide, draw));
      VRKPolyDetectPatch detection;
      detection.SetToleranceDigit(0.01 * kSide);
      VRKRawCollint triangles;
      Form form;
      // A row has 136 triangles and the draws move the seed by at most 68, so it stays in its row.
      const int seed = 2 * kAround * (kRowsBeside + row) + 1 + 17 * static_cast<int>(draw);
      const HRESULT status = detection.RunDigit(Form::Torus, seed, *mesh, triangles, form);
      VRKMathPoint centre;
      VRKMathVector axis;
      double tube = 0, ring = 0;
      tally.Add(status == S_OK && form.GetTorusParameters(centre, axis, tube, ring) &&
                    std::abs(tube - kRound) < 0.1 && triangles.Size() > 0.8 * 2 * kAround * kRows,
                std::to_string(draw) + " in row " + std::to_string(row));
    }
  EXPECT_GE(tally.GetShare(), 0.85) << tally.GetMissed();
}

// Neighbouring corners err alike, and most of what surrounds a triangle lies to one side of the form.
TEST(ScanRuns, FindBoresWithSmoothErrorsFromAnyTriangle) {
  constexpr int kAround = 38, kRows = 14, kNbOfBore = 2 * kAround * kRows;
  constexpr double kRadius = 6;
  // The outline is closed, and the bore comes first so that its triangles have the numbers 1 to
  // 1064. Both the seeds and the count of right triangles rely on this.
  std::vector<VRKMathPoint2D> profile;  // down the bore first
  for (int i = 0; i < kRows; ++i) profile.push_back({kRadius, kRows - static_cast<double>(i)});
  for (int i = 0; i < 8; ++i) profile.push_back({kRadius + i, 0});
  for (int i = 0; i < kRows; ++i) profile.push_back({kRadius + 8, static_cast<double>(i)});
  for (int i = 0; i < 8; ++i) profile.push_back({kRadius + 8 - i, kRows});
  const support::Shape ring = support::Revolved(profile, true, kAround);
  support::Tally tally;
  for (std::uint32_t draw = 1; draw <= 10; ++draw) {
    const auto mesh = support::MakeMesh(support::WithSmoothNoise(ring, 0.02, 2, draw));
    // Steps of 151 are one less than two rows of 76, so the eight seeds wander round the bore and
    // reach from its first row to its last.
    for (int seed = 1; seed <= kNbOfBore; seed += 151) {
      VRKPolyDetectPatch detection;
      detection.SetToleranceDigit(0.06);
      VRKRawCollint triangles;
      Form form;
      const HRESULT status = detection.RunDigit(Form::Cylinder, seed, *mesh, triangles, form);
      const auto nbRight = std::ranges::count_if(triangles, [](int t) { return t <= kNbOfBore; });
      tally.Add(status == S_OK && nbRight > 0.7 * kNbOfBore && triangles.Size() - nbRight < 0.02 * kNbOfBore,
                std::to_string(draw) + " from " + std::to_string(seed));
    }
  }
  // Ten draws with eight seeds make 80 runs, of which no more than one may fail.
  EXPECT_GE(tally.GetShare(), 0.98) << tally.GetMissed();
}

// Noise moves the outermost corners over the radii of a drawing. Of a taper cut lengthwise both halves count.
TEST(ScanRuns, KeepTheRimsOfATaperWhoseEndRadiiAreImposed) {
  constexpr int kAround = 72, kRows = 12, kRowsBeside = 8;
  std::vector<VRKMathPoint2D> profile;
  // A cylinder of radius 14, a taper down to 8 over 12 rows, and a cylinder of radius 8. The clamp
  // holds the radius constant in the 8 rows on either side.
  for (int row = -kRowsBeside; row <= kRows + kRowsBeside; ++row)
    profile.push_back({14 - 6.0 * std::clamp(row, 0, kRows) / kRows, static_cast<double>(row)});
  const support::Shape exact = support::Revolved(profile, false, kAround);
  // Two triangles to a cell and 72 cells to a row; the rows of the first cylinder come out
  // negative. Triangle 1153 gives 1152 / 2 / 72 - 8 = 0, the first row of the taper.
  const auto getRow = [](int t) { return (t - 1) / 2 / kAround - kRowsBeside; };
  const auto isOfTaper = [&](int t) { return getRow(t) >= 0 && getRow(t) < kRows; };
  for (const bool isCut : {false, true})
    for (std::uint32_t draw = 0; draw < 4; ++draw) {
      const auto mesh = support::MakeMesh(support::WithNoise(exact, 0.08, draw));
      // Takes out columns 0, 1, 36 and 37 in every row, which cuts the part into two halves that
      // do not touch. That is why 4 of 72 columns are missing in the expected number.
      for (int t = 1; t <= mesh->GetMaxTriangleIndex(); ++t)
        if (isCut && (t - 1) / 2 % (kAround / 2) < 2) mesh->RemoveTriangle(t);
      // Column 18 of the middle row, half way between the cuts. Adding 72 triangles moves it by 36
      // columns to the same place in the other half.
      const int first = 2 * kAround * (kRowsBeside + kRows / 2) + kAround / 2 + 1;
      VRKRawCollint seeds{first}, triangles;
      if (isCut) seeds.Append(first + kAround);
      VRKPolyDetectPatch detection;
      detection.SetToleranceDigit(0.15);
      detection.FixedConstraintsForCone({}, 14, 8);
      Form form;
      ASSERT_EQ(detection.RunDigit(Form::Cone, seeds, *mesh, triangles, form), S_OK) << draw;
      const int nbOfTaper = 2 * kRows * (kAround - (isCut ? 4 : 0));
      // One row is a twelfth of the taper, or 8 percent. So losing the row at either end already
      // fails.
      EXPECT_GT(std::ranges::count_if(triangles, isOfTaper), 0.97 * nbOfTaper) << isCut << draw;
    }
}

// Drafts to both sides of a parting line: a growth that reaches over it finds the larger one.
TEST(ScanRuns, GiveTheConeThatHoldsTheClick) {
  constexpr int kLower = 9, kHeight = 24, kAround = 76;
  std::vector<VRKMathPoint2D> profile;
  // The radius is largest at row 9, 12, and shrinks by 0.087 a row to both sides. Carried on past
  // that row, the lower cone leaves the barrel by 0.35 after two rows, still less than the
  // tolerance of 0.45. The upper part has 15 rows and would win by size.
  for (int i = 0; i <= kHeight; ++i)
    profile.push_back({12 - std::tan(5 / VRKRadianToDegree) * std::abs(i - kLower), static_cast<double>(i)});
  const support::Shape barrel = support::Revolved(profile, false, kAround);
  const auto exact = support::MakeMesh(barrel), mesh = support::MakeMesh(support::WithNoise(barrel, 0.15, 7));
  const auto getHeight = [&](int t) { return VRKFacetCentroid(exact->GetTrianglePositions(t)).z; };
  int seed = 0;
  for (const int t : exact->GetTriangleIterator())
    if (std::abs(getHeight(t) - kLower / 2.0) < 0.5) seed = t;
  VRKPolyDetectPatch detection;
  detection.SetToleranceDigit(0.45);
  VRKRawCollint triangles;
  Form form;
  ASSERT_EQ(detection.RunDigit(Form::Cone, seed, *mesh, triangles, form), S_OK);
  constexpr int kNbOfLower = 2 * kLower * kAround;
  const auto nbRight =
      std::count_if(triangles.begin(), triangles.end(), [&](int t) { return getHeight(t) < kLower; });
  EXPECT_GT(nbRight, 0.9 * kNbOfLower);
  // Allows 68 triangles, less than half a row of 152, above the parting line.
  EXPECT_LT(triangles.Size() - nbRight, 0.05 * kNbOfLower);
}

// It rises by less than three tolerances, but a plane leaves it clearly.
TEST(ScanRuns, FindAShallowArch) {
  // An arc of 0.37 at radius 30 rises by 30 * (1 - cos(0.185)) = 0.51. A plane laid through its
  // middle is off by 0.26 at best, just more than the tolerance of 0.24.
  const support::Shape arch = support::Tube(30, 20, 20, 36, 0.37);
  const auto mesh = support::MakeMesh(support::WithNoise(arch, 0.08, 7));
  VRKPolyDetectPatch detection;
  detection.SetToleranceDigit(0.24);
  VRKRawCollint triangles;
  Form form;
  ASSERT_EQ(detection.RunDigit(Form::Cylinder, mesh->GetNbTriangles() / 2 + 20, *mesh, triangles, form),
            S_OK);
  EXPECT_GT(triangles.Size(), 0.95 * mesh->GetNbTriangles());
  VRKMathPoint point;
  VRKMathVector axis;
  double radius = 0;
  ASSERT_TRUE(form.GetCylinderParameters(point, axis, radius));
  EXPECT_NEAR(radius, 30, 3);
}

TEST(ScanRuns, PutImposedPlanesThroughTheMiddleOfTheNoise) {
  const auto sheet = support::MakeMesh(support::WithNoise(support::Patch(40, 40, 40, 40), 0.02, 3));
  VRKPolyDetectPatch detection;
  detection.SetToleranceDigit(5);  // degrees
  // Its length does not matter: the result must be the exact unit vector, so the direction is
  // taken over and not fitted. The position is fitted, and has to lie within a tenth of the noise.
  detection.FixedConstraintsForPlane({0, 0, 7});
  VRKRawCollint triangles;
  Form form;
  // A list in braces is one also with a single seed.
  std::ostringstream report;
  std::ostream* const target = VRKHVMOutput::SetTarget(&report);
  const HRESULT status = detection.RunDigit(Form::Plane, {1601}, *sheet, triangles, form);
  // Put back before the assertion, which would otherwise leave the test with the output still
  // going to the local stream.
  VRKHVMOutput::SetTarget(target);
  ASSERT_EQ(status, S_OK);
  EXPECT_NE(report.str().find("currentFacet / oTrianglesList"), std::string::npos);
  VRKMathPoint point;
  VRKMathVector normal;
  ASSERT_TRUE(form.GetPlaneParameters(point, normal));
  EXPECT_EQ(normal, (VRKMathVector{0, 0, 1}));
  EXPECT_NEAR(point.z, 0, 0.002);
}

// Without noise the tolerance must still pass the rounding of the corners.
TEST(ScanRuns, FindTheWholeOfAnExactPlane) {
  const auto sheet = support::MakeMesh(
      support::Moved(support::Turned(support::Patch(50, 50, 100, 100), {1, 2, 3}, 0.7), {300, -200, 100}));
  VRKPolyDetectPatch detection;
  VRKRawCollint triangles;
  Form form;
  // One seed in the middle of the sheet and one at its corner. No tolerance is set, so the default
  // has to cope with coordinates rounded some hundreds away from the origin.
  ASSERT_EQ(detection.RunDigit(Form::Plane, {10101, 3}, *sheet, triangles, form), S_OK);
  EXPECT_EQ(triangles.Size(), sheet->GetNbTriangles());
}

// It lies on a torus whose ring is enormous.
TEST(ScanRuns, DoNotTakeAPipeForATorus) {
  const auto pipe = support::MakeMesh(support::CappedTube(10, 60, 48, 20));
  VRKPolyDetectPatch detection;
  detection.SetToleranceDigit(0.1);
  VRKRawCollint triangles;
  Form form;
  for (const int seed : {700, 1001})  // half way up
    EXPECT_EQ(detection.RunDigit(Form::Torus, {seed}, *pipe, triangles, form), E_FAIL) << seed;
}

TEST(ScanRuns, RefuseWrongSeedsAndForms) {
  const auto mesh = support::MakeMesh(Scanned(EvenTube()));
  VRKPolyDetectPatch detection;
  // Filled beforehand, so that the first refused call must show that it empties the list.
  VRKRawCollint triangles{1, 2};
  Form form;
  // An empty list, the number 0 and one far too large are refused for each form. On the ball below
  // the seed is valid, but there is no plane to grow.
  for (const int type : {Form::Plane, Form::Cylinder, Form::FreeSurface})
    for (const VRKRawCollint& seeds : {VRKRawCollint{}, VRKRawCollint{0}, VRKRawCollint{10000000}}) {
      EXPECT_EQ(detection.RunDigit(type, seeds, *mesh, triangles, form), E_FAIL);
      EXPECT_EQ(triangles.Size(), 0);
    }
  const auto ball = support::MakeMesh(support::Icosphere(10, 2));
  EXPECT_EQ(detection.RunDigit(Form::Plane, {1}, *ball, triangles, form), E_FAIL);
  EXPECT_EQ(triangles.Size(), 0);
}

TEST(ScanRuns, ReportHowManyTrianglesWereTakenOutOfTheMesh) {
  // With gaps the largest number exceeds the count of triangles. The seed is that largest number,
  // so code that took the count as the limit would refuse it.
  const auto mesh = support::MakeMeshWithGaps(support::Icosphere(10, 3));
  VRKPolyDetectPatch detection;
  VRKRawCollint triangles;
  Form form;
  support::Messages messages;
  // Switches the printing on for this run alone. The check in between is an EXPECT, which goes on
  // after a failure, so the variable is cleared in any case.
  setenv("Activate_PolyPrint", "1", 1);
  EXPECT_EQ(detection.RunDigit(Form::Sphere, mesh->GetMaxTriangleIndex(), *mesh, triangles, form), S_OK);
  unsetenv("Activate_PolyPrint");
  const int nbRemoved = mesh->GetMaxTriangleIndex() - mesh->GetNbTriangles();
  EXPECT_TRUE(messages.Contain(" _MapDesActivateTrs.Size() = " + std::to_string(nbRemoved) + "\n"));
  EXPECT_EQ(triangles.Size(), mesh->GetNbTriangles());
}

TEST(CloudPick, GivesTheClickedPipe) {
  const support::PlantCloud cloud =
      support::SamplePart(support::Pipe{{0, 0, 0}, {0, 0, 2000}, 100}, 20000, 0.5, 3);
  VRKPolyDetectPatch detection(cloud.points);
  VRKRawCollint points;
  Form form;
  // The first argument is a mode, and 2 goes with cylinders. The seed 0 is refused, since points
  // count from 1.
  EXPECT_EQ(detection.RunCloud(2, 0, 2, points, form), E_FAIL);
  EXPECT_EQ(detection.RunCloud(Form::Cylinder, 77, 2, points, form), E_FAIL);  // a form is no mode
  int nbFound = 0;
  for (const int seed : {77, 5000, 12345}) {
    // One of the three clicks may fail. Those that succeed must give the radius and 95 percent of
    // the points.
    if (detection.RunCloud(2, seed, 2, points, form) != S_OK) continue;
    VRKMathPoint point;
    VRKMathVector axis;
    double radius = 0;
    ASSERT_TRUE(form.GetCylinderParameters(point, axis, radius));
    EXPECT_NEAR(radius, 100, 0.5);
    EXPECT_GT(points.Size(), 19000);
    double largest = 0, mean = 0, within = 0;
    int index = 0;
    detection.GetErrors(largest, mean, within, index, point);
    EXPECT_GT(largest, mean);
    ++nbFound;
  }
  EXPECT_GE(nbFound, 2);
}

// Three quarters of the points lie on the form, the others anywhere round it.
std::vector<VRKMathPoint> WithStrayPoints(std::vector<VRKMathPoint> points, double reach) {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> anywhere(-reach, reach);
  // A third as many points are added as there were: 30000 become 40000. They go to the end, so
  // numbers up to 30000 still mean points of the form.
  for (std::size_t i = points.size() / 3; i > 0; --i)
    points.push_back({anywhere(random), anywhere(random), anywhere(random)});
  return points;
}

TEST(CloudRuns, GrowPlanesAndPipesAmongStrayPoints) {
  support::Shape square = support::Moved(support::Patch(100, 100, 1, 1), {-50, -50, 0});
  for (VRKMathPoint& p : square.points) p.z = 0.3 * p.x - 0.2 * p.y;
  const auto flat = WithStrayPoints(support::SamplePoints(square, 30000, 2), 50);
  const auto pipe = WithStrayPoints(
      support::SamplePart(support::Pipe{{0, 0, -400}, {0, 0, 400}, 100}, 30000, 0.5, 3).points, 400);
  // One flag for each point of the cloud; here all of them take part.
  const std::vector<int> active(pipe.size(), 1);
  VRKPolyDetectPatch detection;
  VRKRawCollint seeds, points;
  Form form;
  VRKMathPoint point;
  VRKMathVector axis;
  double radius = 0;
  const auto countOwn = [&] {
    return std::count_if(points.begin(), points.end(), [](int number) { return number <= 30000; });
  };
  for (const int seed : {3, 4444, 29000}) {
    ASSERT_EQ(detection.RunCloud(Form::Plane, seed, flat, 0.1, seeds, points, form), S_OK);
    ASSERT_TRUE(form.GetPlaneParameters(point, axis));
    // The plane z = 0.3 x - 0.2 y has this normal. The angle is folded, so it does not matter to
    // which side the found one points.
    EXPECT_LT(FoldedAngle(axis, {0.3, -0.2, -1}), 0.05);
    EXPECT_GT(countOwn(), 29400);

    ASSERT_EQ(detection.RunCloud(Form::Cylinder, seed, pipe, active, 2, seeds, points, form), S_OK);
    ASSERT_TRUE(form.GetCylinderParameters(point, axis, radius));
    EXPECT_NEAR(radius, 100, 0.5);
    EXPECT_GT(countOwn(), 29000);
  }
  // Without flags only planes.
  EXPECT_EQ(detection.RunCloud(Form::Cylinder, 1, pipe, 2, seeds, points, form), E_FAIL);
  EXPECT_EQ(detection.RunCloud(Form::Plane, 0, flat, 2, seeds, points, form), E_FAIL);
  // Two points do not fix a plane.
  EXPECT_EQ(detection.RunCloud(Form::Plane, 1, std::span(flat).first(2), 2, seeds, points, form), E_FAIL);
}

TEST(CloudRuns, KeepWhatIsImposedAndRefuseWhatDoesNotSuit) {
  const auto pipe = support::SamplePart(support::Pipe{{0, 0, 0}, {0, 0, 2000}, 100}, 20000, 0.5, 3).points;
  const std::vector<int> active(pipe.size(), 1);
  VRKPolyDetectPatch detection(pipe);
  const double notANumber = std::nan("");
  // A null vector or a radius of 0 leaves that value free, and the axis need not have the length
  // 1.
  const VRKMathVector none, along{0, 0, 2}, across{1, 0, 0};
  const VRKMathPoint onAxis{0, 0, 7}, beside{300, 0, 0}, nowhere{notANumber, 0, 0};
  struct Case {
    const char* name;
    std::function<void()> impose;
    bool suits;
  };
  // A single detection serves every case, so each impose must replace what the last one set: after
  // the axis, the radius is imposed with a free axis. A point that is no number counts as none,
  // which is why that case suits.
  for (const Case& c : {
           Case{"axis", [&] { detection.FixedConstraintsForCylinder(along, 0.0); }, true},
           Case{"radius", [&] { detection.FixedConstraintsForCylinder(none, 100); }, true},
           Case{"both", [&] { detection.FixedConstraintsForCylinder(along, 100); }, true},
           Case{"point", [&] { detection.FixedConstraintsForCylinder(none, onAxis); }, true},
           Case{"axis and point", [&] { detection.FixedConstraintsForCylinder(along, onAxis); }, true},
           Case{"no number", [&] { detection.FixedConstraintsForCylinder(none, nowhere); }, true},
           Case{"other axis", [&] { detection.FixedConstraintsForCylinder(across, 0.0); }, false},
           Case{"other radius", [&] { detection.FixedConstraintsForCylinder(none, 50); }, false},
           Case{"other point", [&] { detection.FixedConstraintsForCylinder(along, beside); }, false},
       })
    for (const bool byOctree : {false, true}) {
      SCOPED_TRACE(std::string(c.name) + (byOctree ? ", by the octree" : ", by the detector"));
      // Both ways into the cloud must obey the same constraints, with the same outcome.
      c.impose();
      VRKRawCollint seeds, points;
      Form form;
      const HRESULT status =
          byOctree ? detection.RunCloud(Form::Cylinder, 77, pipe, active, 2, seeds, points, form)
                   : detection.RunCloud(2, 77, 2, points, form);
      ASSERT_EQ(status, c.suits ? S_OK : E_FAIL);
      if (!c.suits) continue;
      EXPECT_GT(points.Size(), 19000);
      VRKMathPoint point;
      VRKMathVector axis;
      double radius = 0;
      ASSERT_TRUE(form.GetCylinderParameters(point, axis, radius));
      EXPECT_NEAR(radius, 100, 0.05);
      EXPECT_LT(Cross(onAxis - point, axis).Norm(), 0.1);
      // The point is given at half the length of the pipe, also where one at z = 7 was imposed.
      // That one fixes where the axis runs, not which of its points is returned.
      EXPECT_NEAR(point.z, 1000, 20);  // in the middle
    }
}

TEST(CloudRuns, LeaveOutAClickedPointThatIsNotActive) {
  const auto points = support::SamplePoints(support::Patch(10, 10, 1, 1), 500, 3);
  std::vector<int> active(points.size(), 1);
  // Flags count from 0, so this one belongs to point 77. The click there still finds the plane,
  // but the point itself is left out, and Locate gives 0 for it.
  active[76] = 0;
  VRKPolyDetectPatch detection;
  VRKRawCollint seeds, patch;
  Form form;
  ASSERT_EQ(detection.RunCloud(Form::Plane, 77, points, active, 0.1, seeds, patch, form), S_OK);
  EXPECT_EQ(patch.Size(), 499);
  EXPECT_EQ(patch.Locate(77), 0);
}

TEST(CloudRuns, FindTheSameWhateverWasPickedBefore) {
  const auto ball = support::SamplePoints(support::Icosphere(10, 3), 5000, 3);
  VRKPolyDetectPatch detection(ball);
  detection.SetToleranceDigit(0.1);  // so each pick divides the cloud anew
  VRKRawCollint first, second;
  Form form;
  // Two equal picks on the same object must agree even in the order of their points, so the first
  // may leave nothing behind that steers the second.
  ASSERT_EQ(detection.RunCloud(1, 77, 0.1, first, form), S_OK);
  ASSERT_EQ(detection.RunCloud(1, 77, 0.1, second, form), S_OK);
  EXPECT_TRUE(std::ranges::equal(first, second));
}

// An application may reuse its array, and scanners mark lost points by coordinates that are no numbers.
TEST(CloudRuns, SeeTheCloudAsItIsNow) {
  auto points =
      support::SamplePart(support::Wall{{0, 0, 0}, {1000, 0, 0}, {0, 1000, 0}}, 20000, 0.5, 3).points;
  VRKPolyDetectPatch detection;
  VRKRawCollint seeds, patch;
  Form form;
  ASSERT_EQ(detection.RunCloud(Form::Plane, 77, points, 2, seeds, patch, form), S_OK);
  // The same array with the same size now holds another cloud: the wall turns from z = 0 to x = 0,
  // and a tenth of the points lose a coordinate. An index kept from the first run would give the
  // old normal.
  for (std::size_t i = 0; i < points.size(); ++i)
    points[i] = {i % 10 == 0 ? std::nan("") : points[i].z, points[i].x, points[i].y};
  ASSERT_EQ(detection.RunCloud(Form::Plane, 77, points, 2, seeds, patch, form), S_OK);
  // Of 20000 points 2000 are lost, so 18000 can be found at most. Point 77 has the index 76 and
  // keeps its coordinates.
  EXPECT_GT(patch.Size(), 17900);
  VRKMathPoint point;
  VRKMathVector normal;
  ASSERT_TRUE(form.GetPlaneParameters(point, normal));
  EXPECT_LT(FoldedAngle(normal, {1, 0, 0}), 0.05);
  // Point 1 has the index 0 and is one of the lost ones, so a click on it is refused, as is a
  // tolerance that is no number.
  EXPECT_EQ(detection.RunCloud(Form::Plane, 1, points, 2, seeds, patch, form), E_FAIL);
  EXPECT_EQ(detection.RunCloud(Form::Plane, 77, points, std::nan(""), seeds, patch, form), E_FAIL);
}

}  // namespace
