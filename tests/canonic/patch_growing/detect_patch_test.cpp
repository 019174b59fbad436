/*
 * Clicks triangles of generated meshes and checks which triangles and which form come back, or
 * that the click is refused. A test usually builds a Shape, turns, moves, scales, cuts or roughens
 * it, makes a mesh of it and compares the found triangles with a known set or count. Seeds and
 * expected sets rest on the order in which the shapes list their triangles, numbered from 1, so a
 * change to that order moves them. Many tests use one detector for several clicks, and so also
 * require that a run leaves nothing behind that changes the next. The fit of a quadric to normals
 * is tested directly.
 */
#include "VRKPolyDetectPatch.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "canonic/patch_growing/clicked_face.h"
#include "kernels/folded_angle.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_tree.h"
#include "patch_growing/cylinder_finder.h"
#include "support/shapes.h"

namespace {

using Form = VRKPolyGeometricForm;
using support::Shape;

// Beside parts of some ten units, a coordinate of 2e4 has a square of 4e8, so a fit that works
// with squares about the origin would lose many digits when they cancel.
constexpr VRKMathVector kFar{1e4, -2e4, 5e3};

// Every second triangle is turned over.
Shape HalfInverted(Shape shape) {
  // Swapping two corners reverses the way a triangle faces. Indices 0, 2, 4 are the triangles 1,
  // 3, 5, so the seed 93 of the next test is itself one of those turned over.
  for (std::size_t t = 0; t < shape.triangles.size(); t += 2)
    std::swap(shape.triangles[t][0], shape.triangles[t][1]);
  return shape;
}

TEST(DetectPatch, FindsTheFaceOfABoxWhicheverWayItsTrianglesAreTurned) {
  const VRKMathVector axis{1, 2, 3};
  const Shape box = support::Moved(support::Turned(support::Box(30, 20, 10, 10), axis, 0.7), kFar);
  // With 10 cells to a side each face has 2 * 10 * 10 triangles, and the first face comes first.
  VRKRawCollint face(support::NumberFrom1(200));
  for (const bool newVersion : {false, true})
    for (const Shape& shape : {box, HalfInverted(box)}) {
      const auto mesh = support::MakeMesh(shape);
      VRKPolyDetectPatch detection;
      detection.SetNewVersion(newVersion);
      const Clicked found = Click(detection, Form::Plane, 93, *mesh);
      ASSERT_EQ(found.status, S_OK);
      EXPECT_EQ(found.triangles, face);
      VRKMathPoint point;
      VRKMathVector normal;
      ASSERT_TRUE(found.form.GetPlaneParameters(point, normal));
      const std::array<VRKMathPoint, 3> p = mesh->GetTrianglePositions(93);
      EXPECT_LT(FoldedAngle(normal, Cross(p[1] - p[0], p[2] - p[0])), 1e-6);
      // The point may be anywhere in the plane, so only its offset along the normal is checked.
      EXPECT_NEAR(Dot(point - p[0], normal), 0, 1e-9);
    }
}

// The triangles beside one corner are a thousand times smaller than the largest ones, and lie askew by
// rounding.
TEST(DetectPatch, FindsTheFaceOfABoxFromItsSmallestTriangles) {
  constexpr int kCells = 40, kOfFace = 2 * kCells * kCells;
  Shape box = support::Box(1, 1, 1, kCells);
  // This maps 0 to 0 and 1 to 100, so the faces stay flat, while the cells grow from 0.019 beside
  // the origin to 15.9 at the far end: 1000 to the power 1/40 is 1.19, and 1000 to the power 39/40
  // is 841.
  for (VRKMathPoint& p : box.points)
    for (double* x : {&p.x, &p.y, &p.z}) *x = 100 * (std::pow(1000, *x) - 1) / 999;
  const auto mesh = support::MakeMesh(support::Rounded(support::Turned(box, {1, 2, 3}, 0.7), 6));
  for (int face = 0; face < 6; ++face) {
    const auto getArea = [&](int t) {
      const std::array<VRKMathPoint, 3> p = mesh->GetTrianglePositions(t);
      // Twice the area, which sorts the same.
      return Cross(p[1] - p[0], p[2] - p[0]).Norm();
    };
    std::vector<int> triangles(kOfFace);
    // The face's own numbers, 3200 for each face, are then sorted by area, so place 0 is its
    // smallest triangle and place 3199 its largest.
    std::iota(triangles.begin(), triangles.end(), 1 + face * kOfFace);
    std::sort(triangles.begin(), triangles.end(), [&](int a, int b) { return getArea(a) < getArea(b); });
    for (const int place : {0, 10, 100, 1000, kOfFace - 1}) {
      VRKPolyDetectPatch detection;
      const Clicked found = Click(detection, Form::Plane, triangles[place], *mesh);
      // At an edge, what is smaller than the rounding lies on both faces.
      std::array<int, 6> nbOfFace{};
      // Numbers start at 1, hence t - 1: triangle 3200 still belongs to face 0, and 3201 to face
      // 1.
      for (const int t : found.triangles) ++nbOfFace[static_cast<std::size_t>((t - 1) / kOfFace)];
      const int most = *std::max_element(nbOfFace.begin(), nbOfFace.end());
      // At least 3136 triangles must be of one face and at most 64 of the others together. The
      // last check ties the answer to the click.
      EXPECT_GE(most, 0.98 * kOfFace) << face << ' ' << place;
      EXPECT_LE(found.triangles.Size() - most, 0.02 * kOfFace) << face << ' ' << place;
      EXPECT_GT(found.triangles.Locate(triangles[place]), 0) << face << ' ' << place;
    }
  }
}

// A hundredth of an edge turns triangles by more than the tolerance.
TEST(DetectPatch, FindsTheFacesOfANoisyPart) {
  for (const double unit : {1.0, 1 / 25.4}) {
    // The noise goes on before the scaling and shrinks with the part, so both units show the same
    // shape with the same relative noise.
    const auto place = [&](const Shape& shape) {
      return support::MakeMesh(
          support::Scaled(support::Turned(support::WithNoise(shape, 0.02, 3), {1, 2, 3}, 0.7), unit));
    };
    VRKPolyDetectPatch detection;
    const auto box = place(support::Box(30, 20, 10, 10));
    for (const int seed : {1, 93, 200})
      EXPECT_EQ(Click(detection, Form::Plane, seed, *box).triangles, VRKRawCollint(support::NumberFrom1(200)))
          << unit << ' ' << seed;
    const auto ball = place(support::LatitudeSphere(10, 36, 18));
    EXPECT_GE(Click(detection, Form::Sphere, 600, *ball).triangles.Size(), 0.95 * ball->GetNbTriangles());
    // A ball is the limit of a torus whose ring shrinks to nothing, so a loose fit could take it
    // for one.
    EXPECT_EQ(Click(detection, Form::Torus, 600, *ball).status, E_FAIL);
  }
}

TEST(DetectPatch, FindsABallFarFromTheOrigin) {
  for (const VRKMathVector& shift : {VRKMathVector{}, kFar}) {
    const auto ball = support::MakeMesh(support::Moved(support::LatitudeSphere(10, 36, 18), shift));
    int seed = 0;  // beside the equator
    // The last triangle whose first corner stands at the height of the centre wins. The shift is
    // taken off, as the ball was moved.
    for (const int t : ball->GetTriangleIterator())
      if (std::abs(ball->GetTrianglePositions(t)[0].z - shift.z) < 1e-6) seed = t;
    VRKPolyDetectPatch detection;
    detection.SetNewVersion(false);
    const Clicked found = Click(detection, Form::Sphere, seed, *ball);
    ASSERT_EQ(found.status, S_OK);
    EXPECT_EQ(found.triangles.Size(), ball->GetNbTriangles());
    VRKMathPoint centre;
    double radius = 0;
    ASSERT_TRUE(found.form.GetSphereParameters(centre, radius));
    EXPECT_NEAR(radius, 10, 1e-9);
    EXPECT_NEAR(centre.DistanceTo(VRKMathPoint{} + shift), 0, 1e-9);
  }
}

TEST(DetectPatch, FindsAPipeByItsStrips) {
  constexpr int kAround = 72;
  for (const int rows : {1, 20}) {
    const Shape tube = support::CappedTube(10, 40, kAround, rows);
    for (const bool isMoved : {false, true}) {
      const auto mesh =
          support::MakeMesh(isMoved ? support::Moved(support::Turned(tube, {1, 2, 3}, 0.7), kFar) : tube);
      VRKPolyDetectPatch detection;
      detection.SetNewVersion(false);
      // The two caps come first with 72 triangles each, so with one row the wall runs from 145 to
      // 288. The seeds are its first triangle and the one in its middle, here 216, and 1584 with
      // twenty rows.
      for (const int seed : {2 * kAround + 1, (rows + 2) * kAround}) {
        const Clicked found = Click(detection, Form::Cylinder, seed, *mesh);
        ASSERT_EQ(found.status, S_OK) << rows << ' ' << seed;
        EXPECT_EQ(found.triangles.Size(), 2 * kAround * rows) << seed;
        VRKMathPoint centre;
        VRKMathVector axis;
        double radius = 0;
        ASSERT_TRUE(found.form.GetCylinderParameters(centre, axis, radius));
        EXPECT_NEAR(radius, 10, 1e-6);
      }
    }
  }
}

// A strip alone tells its radius only roughly.
TEST(DetectPatch, FindsAPipeWithSlightNoiseByItsStrips) {
  const Shape tube = support::WithNoise(support::Tube(3, 9, 60, 8), 0.0009, 2);
  const auto mesh = support::MakeMesh(tube);
  VRKPolyDetectPatch detection;
  detection.SetNewVersion(false);
  // The tube has 2 * 60 * 8 = 960 triangles. A row has 120, which shares no factor with 29, so the
  // 34 seeds all stand at different places around it.
  for (int seed = 1; seed <= 960; seed += 29)
    EXPECT_EQ(Click(detection, Form::Cylinder, seed, *mesh).triangles.Size(), 960) << seed;
}

// In any unit. Its outer strips have corners whose triangles all lie in one plane, and whose normals are not
// those of the round.
TEST(DetectPatch, FindsTheRoundOfABlockByItsStrips) {
  constexpr int kStrips = 16, kAlong = 10;
  for (const double unit : {1.0, 0.001})
    for (const double radius : {1.0, 3.0}) {
      const Shape block = support::Scaled(support::RoundedLBlock(radius, kStrips, 20, kAlong), unit);
      VRKPolyDetectPatch detection;
      detection.SetNewVersion(false);
      // The round comes first with 2 * 16 * 10 = 320 triangles, and the seed 160 lies in its
      // middle. The mesh lives only to the end of this statement, so what is read from found later
      // must not need it.
      const Clicked found = Click(detection, Form::Cylinder, kStrips * kAlong, *support::MakeMesh(block));
      VRKMathPoint centre;
      VRKMathVector axis;
      // It stays 0 if no cylinder was found, and the check of the radius then fails.
      double own = 0;
      found.form.GetCylinderParameters(centre, axis, own);
      EXPECT_NEAR(own / unit, radius, 0.005 * radius) << unit;
      EXPECT_EQ(found.triangles.Size(), 2 * kStrips * kAlong) << unit << ' ' << radius;
    }
}

// A turned part in millimetres, in other units, and beside a part of a large machine.
TEST(DetectPatch, FindsTheSameFacesInEveryUnit) {
  const Shape part = support::TurnedPart();
  Shape machine = part;
  machine.points.insert(machine.points.end(), {{1e5, 0, 0}, {1e5, 1, 0}, {1e5, 0, 1}});
  const int last = static_cast<int>(machine.points.size());
  // The far triangle comes last, so those of the part keep their numbers and both answers can be
  // compared as they are. It stretches the mesh to 1e5 while the part measures some tens.
  machine.triangles.push_back({last - 2, last - 1, last});
  const auto original = support::MakeMesh(part);
  const VRKPolyTriangleTree tree(*original);
  // The points need only be nearer to the wanted face than to any other, as the tree then looks up
  // the closest triangle. The one for the cylinder stands 15.03 from the axis.
  const std::vector<std::pair<int, VRKMathPoint>> clicks{{Form::Plane, {25, 1, 12}},
                                                         {Form::Cylinder, {15, 1, 30}},
                                                         {Form::Cone, {12, 1, 45}},
                                                         {Form::Sphere, {10, 1, 63}},
                                                         {Form::Torus, {16.5, 1, 13.5}}};
  for (const auto& [type, point] : clicks) {
    const int seed = tree.GetClosest(point).triangle;
    VRKPolyDetectPatch detection;
    const Clicked expected = Click(detection, type, seed, *original);
    ASSERT_EQ(expected.status, S_OK) << type;
    EXPECT_EQ(Click(detection, type, seed, *support::MakeMesh(machine)).triangles, expected.triangles)
        << type;
    // Scaling keeps the numbers, so the very same triangles must come back over nine orders of
    // magnitude. A tolerance fixed in units of length would fail at one of the ends.
    for (const double scale : {1e-4, 0.001, 0.0254, 1000.0, 1e5})
      EXPECT_EQ(Click(detection, type, seed, *support::MakeMesh(support::Scaled(part, scale))).triangles,
                expected.triangles)
          << type << ' ' << scale;
  }
}

// Also in single precision away from the origin, where new corners are off the sides on which they stand.
TEST(DetectPatch, FindsTheSameFacesHoweverFineTheMesh) {
  const Shape part = support::Turned(support::TurnedPart(), {1, 2, 3}, 0.7);
  const auto original = support::MakeMesh(part);
  // The click points are given for the part before its turn, so the seeds are looked up here.
  // Turning keeps the numbers.
  const auto unturned = support::MakeMesh(support::TurnedPart());
  const VRKPolyTriangleTree tree(*unturned);
  const Shape refined = support::Refined(part);
  const auto once = support::MakeMesh(refined);
  // Near 150 a float steps by 1.5e-5, so the move has to come before the storing for the error to
  // show.
  const auto stored = support::MakeMesh(support::InSinglePrecision(support::Moved(refined, {150, 150, 150})));
  const auto twice = support::MakeMesh(support::Refined(support::Refined(part)));
  for (const auto& [type, point] :
       std::vector<std::pair<int, VRKMathPoint>>{{Form::Cylinder, {15, 1, 30}},
                                                 {Form::Cone, {12, 1, 45}},
                                                 {Form::Sphere, {10, 1, 63}},
                                                 {Form::Torus, {16.5, 1, 13.5}}}) {
    const int seed = tree.GetClosest(point).triangle;
    VRKPolyDetectPatch detection;
    const int nbExpected = Click(detection, type, seed, *original).triangles.Size();
    EXPECT_GT(nbExpected, 0) << type;
    // Refining puts four triangles in place of each, in order: number 5 becomes 17 to 20. So 4 *
    // seed - 3 and 4 * seed are the first and the last piece of the clicked one, and after two
    // rounds 16 * seed is the last of sixteen.
    for (const int k : {3, 0})
      EXPECT_EQ(Click(detection, type, 4 * seed - k, *once).triangles.Size(), 4 * nbExpected) << type << k;
    EXPECT_EQ(Click(detection, type, 4 * seed, *stored).triangles.Size(), 4 * nbExpected) << type;
    EXPECT_EQ(Click(detection, type, 16 * seed, *twice).triangles.Size(), 16 * nbExpected) << type;
  }
}

// Every fifth triangle has a gap along its first side, closed by one without area: what repairs leave where a
// corner stands on a side of another triangle, or two corners at one place (share 0).
Shape WithClosedGaps(Shape shape, double share) {
  // The end is fixed beforehand because the loop appends triangles, which must not get gaps in
  // their turn. The corners are copied for a like reason, as the triangle they come from is
  // overwritten below.
  for (std::size_t t = 0, end = shape.triangles.size(); t < end; t += 5) {
    const auto [a, b, c] = shape.triangles[t];
    shape.points.push_back(Lerp(shape.points[a - 1], shape.points[b - 1], share));
    const int between = static_cast<int>(shape.points.size());
    // With corners 1, 2, 3 and a new corner 41 this gives {41, 2, 3} in the old place, then {1,
    // 41, 3} and the flat {1, 2, 41} at the end. The flat one keeps the side from 1 to 2 that the
    // neighbour still uses. With share 0 the second has no area either.
    shape.triangles[t] = {between, b, c};
    shape.triangles.push_back({a, between, c});
    shape.triangles.push_back({a, b, between});
  }
  return shape;
}

TEST(DetectPatch, FindsTheSameFacesOnARepairedMesh) {
  const Shape part = support::Turned(support::TurnedPart(), {1, 2, 3}, 0.7);
  const int nbTriangles = static_cast<int>(part.triangles.size());
  const auto unturned = support::MakeMesh(support::TurnedPart());
  const VRKPolyTriangleTree tree(*unturned);
  const auto click = [&](const Shape& shape, int type, int seed) {
    VRKPolyDetectPatch detection;
    VRKRawCollint found;
    // Pieces added by a repair have numbers above those of the part and are dropped, so that all
    // answers can be compared with the one on the unrepaired part.
    for (const int t : Click(detection, type, seed, *support::MakeMesh(shape)).triangles)
      if (t <= nbTriangles) found.Append(t);
    return found;
  };
  for (const auto& [type, point] :
       std::vector<std::pair<int, VRKMathPoint>>{{Form::Plane, {25, 1, 12}},
                                                 {Form::Cylinder, {15, 1, 30}},
                                                 {Form::Cone, {12, 1, 45}},
                                                 {Form::Sphere, {10, 1, 63}},
                                                 {Form::Torus, {16.5, 1, 13.5}}}) {
    int seed = tree.GetClosest(point).triangle;
    // Indices 0, 5, 10 got the gaps, which are the numbers 1, 6, 11 with remainder 1. A seed of
    // 676 would become 677.
    seed += seed % 5 == 1;  // not one with a gap
    const VRKRawCollint expected = click(part, type, seed);
    EXPECT_GT(expected.Size(), 0) << type;
    EXPECT_EQ(click(HalfInverted(part), type, seed), expected) << type;
    for (const double share : {0.0, 0.4})
      EXPECT_EQ(click(WithClosedGaps(part, share), type, seed), expected) << type << ' ' << share;
  }
}

TEST(DetectPatch, FindsPointedCones) {
  // The top radius is 0, and with a base radius of 10 these heights make half angles from about 73
  // down to 18 degrees.
  for (const double height : {3.0, 6.0, 30.0})
    for (const int along : {1, 4}) {
      const Shape cone = support::Cone(10, 0, height, 32, along);
      const auto mesh = support::MakeMesh(support::Rounded(support::Turned(cone, {1, 2, 3}, 0.7), 6));
      for (const int seed : {1, mesh->GetNbTriangles()}) {
        VRKPolyDetectPatch detection;
        EXPECT_EQ(Click(detection, Form::Cone, seed, *mesh).triangles.Size(), mesh->GetNbTriangles())
            << height << ' ' << along << ' ' << seed;
      }
    }
}

// Bodies that were joined have common corners, and sides with four triangles, where they touch.
TEST(DetectPatch, StaysOnTheClickedBody) {
  constexpr int kAround = 48;
  // Pairs of radius and height. Both bodies have a face at height 10, the washer's from radius 10
  // to 20 looking down and the plate's from 10 to 60 looking up. They share corners only on the
  // circle of radius 10, where four triangles meet at each side.
  const std::vector<VRKMathPoint2D> washer{{20, 10}, {20, 15}, {10, 15}, {10, 10}},
      plate{{60, 0}, {60, 10}, {10, 10}, {10, 0}};
  const Shape onPlate =
      support::Joined(support::Revolved(plate, true, kAround), support::Revolved(washer, true, kAround));
  const Shape inBore =
      support::Joined(support::Revolved(plate, true, kAround), support::CappedTube(10, 50, kAround, 1));
  const Shape box = support::Box(20, 20, 20, 1),
              boxes = support::Joined(box, support::Moved(box, {20, 0, 0}));
  const struct {
    const char* name;
    const Shape& shape;
    int type;
    VRKMathPoint at;        // the clicked triangle is the nearest one there
    VRKMathVector outside;  // that looks this way
    int nbTriangles;
  } clicks[] = {{"under the washer", onPlate, Form::Plane, {15, 0, 10}, {0, 0, -1}, 2 * kAround},
                {"top of the plate", onPlate, Form::Plane, {40, 0, 10}, {0, 0, 1}, 2 * kAround},
                {"pin", inBore, Form::Cylinder, {10, 0, 40}, {1, 0, 0}, 2 * kAround},
                {"bore", inBore, Form::Cylinder, {10, 0, 5}, {-1, 0, 0}, 2 * kAround},
                {"top of a box", boxes, Form::Plane, {5, 5, 20}, {0, 0, 1}, 2}};
  for (const auto& click : clicks) {
    const auto mesh = support::MakeMesh(support::Welded(click.shape));
    // If welding had joined nothing, the cases would test two separate bodies.
    EXPECT_FALSE(mesh->HasAtMostTwoTrianglesPerSide());
    int seed = 0;
    double nearest = VRKMathInfinite;
    for (const int t : mesh->GetTriangleIterator()) {
      const std::array<VRKMathPoint, 3> corners = mesh->GetTrianglePositions(t);
      const double distance = VRKFacetCentroid(corners).DistanceTo(click.at);
      // Where two bodies touch, both have triangles at the clicked place, so the nearest one alone
      // could be on the wrong body. The limit of 0.9 lets the normal lean by about 26 degrees,
      // which leaves out the one facing the other way.
      if (distance >= nearest || Dot(VRKFacetNormal(corners), click.outside) < 0.9) continue;
      nearest = distance;
      seed = t;
    }
    VRKPolyDetectPatch detection;
    EXPECT_EQ(Click(detection, click.type, seed, *mesh).triangles.Size(), click.nbTriangles) << click.name;
  }
}

// Its middle third is bent. On a plate so small the bend is a face, and no blend; on a large part it might be
// one.
Shape BentPlate(int cells) {
  constexpr double kLength = 10, kRadius = 20;
  Shape plate = support::Box(3 * kLength, kLength, 2, cells);
  for (VRKMathPoint& p : plate.points) {
    // The angle grows only over the middle third, up to 10 / 20 = 0.5, and beyond is what remains
    // straight on either side. A corner at x = 5 has angle 0 and beyond -5 and stays where it was;
    // one at x = 30 has angle 0.5 and 10 beyond.
    const double angle = std::clamp(p.x - kLength, 0.0, kLength) / kRadius, radius = kRadius - p.z,
                 beyond = p.x - kLength - angle * kRadius;
    p = {kLength + radius * std::sin(angle) + beyond * std::cos(angle), p.y,
         kRadius - radius * std::cos(angle) + beyond * std::sin(angle)};
  }
  return plate;
}

TEST(DetectPatch, FindsTheSameWhateverElseIsInTheMesh) {
  // The seed 342 lies near the middle of the first face, which has 2 * 18 * 18 = 648 triangles.
  constexpr int kCells = 18, kSeed = kCells * (kCells + 1);
  const Shape plate = BentPlate(kCells), frame = support::Moved(support::Box(2000, 40, 40, 1), {0, 200, 0});
  const auto alone = support::MakeMesh(plate), together = support::MakeMesh(support::Joined(frame, plate));
  // The frame comes first in the joined mesh and pushes the plate's numbers up by its own count,
  // so the seed and the expected triangles are shifted by the same amount.
  const int nbOfFrame = static_cast<int>(frame.triangles.size());
  // Each detector keeps to its own mesh through all three kinds.
  VRKPolyDetectPatch onPlate, onBoth;
  for (const int type : {Form::Fillet, Form::Cylinder, Form::Plane}) {
    const Clicked found = Click(onPlate, type, kSeed, *alone);
    EXPECT_EQ(found.status == S_OK, type != Form::Fillet) << type;
    VRKRawCollint expected;
    for (const int t : found.triangles) expected.Append(t + nbOfFrame);
    EXPECT_EQ(Click(onBoth, type, kSeed + nbOfFrame, *together).triangles, expected) << type;
  }
}

// As repaired meshes have it.
TEST(DetectPatch, PassesACornerInTheMiddleOfAnEdgeAcrossTheCurve) {
  const auto tube = support::MakeMesh(support::CappedTube(10, 40, 24, 1));
  int seed = 0, from = 0, to = 0;
  for (const int t : tube->GetTriangleIterator()) {
    const std::array<int, 3> corners = tube->GetTriangle(t);
    for (int k = 0; k < 3; ++k) {
      const VRKMathPoint a = tube->GetVertexPosition(corners[k]),
                         b = tube->GetVertexPosition(corners[(k + 1) % 3]);
      // What remains is a side on a rim, with both ends at one height and on the circle of radius
      // 10, of a triangle of the wall and not of a cap, whose normal runs along z.
      if (std::abs(a.z - b.z) > 1e-9 || std::abs(a.x * a.x + a.y * a.y - 100) > 1e-6 ||
          std::abs(b.x * b.x + b.y * b.y - 100) > 1e-6 ||
          std::abs(VRKFacetNormal(tube->GetTrianglePositions(t)).z) > 0.5)
        continue;
      seed = t;
      from = corners[k];
      to = corners[(k + 1) % 3];
    }
  }
  VRKPolyDetectPatch detection;
  const int nbBefore = Click(detection, Form::Cylinder, seed, *tube).triangles.Size();
  EXPECT_EQ(nbBefore, 2 * 24);
  ASSERT_NE(tube->SplitBar(from, to), 0);
  // Splitting halves both triangles at the side, one of the wall and one of the cap, so the wall
  // grows from 48 to 49. Halfway along the chord the new corner is only 10 * cos(7.5 degrees) =
  // 9.91 from the axis, yet both halves must be found.
  EXPECT_EQ(Click(detection, Form::Cylinder, seed, *tube).triangles.Size(), nbBefore + 1);
}

TEST(DetectPatch, LeavesTheFlatEndOfAConeOut) {
  constexpr int kAround = 96, kRows = 40;
  for (const double top : {2.0, 4.0}) {
    std::vector<VRKMathPoint2D> profile{{0, 0}};
    for (int i = 0; i <= kRows; ++i) profile.push_back({10 - (10 - top) * i / kRows, 30.0 * i / kRows});
    // The corners at half the radius of the end do not lie on the cone, those at its rim do.
    profile.insert(profile.end(), {{top / 2, 30}, {0, 30}});
    for (const double scale : {0.001, 1.0}) {
      const auto cone = support::MakeMesh(support::Scaled(support::Revolved(profile, false, kAround), scale));
      VRKPolyDetectPatch detection;
      // The bottom has 96 triangles and the cone 2 * 96 * 40 = 7680; 3936 is half the cone further
      // on.
      const int middle = kAround + kAround * kRows;  // after the bottom's
      EXPECT_EQ(Click(detection, Form::Cone, middle, *cone).triangles.Size(), 2 * kAround * kRows)
          << top << ' ' << scale;
    }
  }
}

// Its rim lies on the ball, and so do all corners of its triangles where it has none inside.
TEST(DetectPatch, LeavesAFlatSpotOnABallOut) {
  constexpr int kAround = 96, kRows = 60;
  for (const double flat : {2.0, 4.0})
    for (const int rowsOfFlat : {1, 4}) {
      std::vector<VRKMathPoint2D> profile{{0, -10}};
      // At this latitude the ball is as wide as the flat spot: for 2 it is 78 degrees, and the
      // profile turns inwards there.
      const double end = std::acos(flat / 10);
      for (int i = 1; i <= kRows; ++i) {
        const double angle = -VRKPI / 2 + (end + VRKPI / 2) * i / kRows;
        profile.push_back({10 * std::cos(angle), 10 * std::sin(angle)});
      }
      // From the rim inwards to the axis: with 4 rows and a flat of 2 the radii are 1.5, 1, 0.5
      // and 0.
      for (int i = rowsOfFlat - 1; i >= 0; --i) profile.push_back({flat * i / rowsOfFlat, profile[kRows].y});
      const auto ball = support::MakeMesh(support::Revolved(profile, false, kAround));
      VRKPolyDetectPatch detection;
      // The row at the pole has one triangle for each step around, the other 59 rows have two.
      EXPECT_EQ(Click(detection, Form::Sphere, kAround * kRows, *ball).triangles.Size(),
                kAround * (2 * kRows - 1))
          << flat << ' ' << rowsOfFlat;
    }
}

// The dome, turned by so many degrees to each side of the middle of its tube, comes first, then the bore.
constexpr int kAroundDome = 20, kOfDome = 2 * 4 * kAroundDome;
// Five corners make four rows of 40 triangles, numbers 1 to 160. Closing the profile joins the
// last corner to the first, and this fifth side is the bore, 161 to 200. With ring 0 the dome is a
// zone of a ball of radius tube, otherwise part of a torus.
Shape MakeDomedRing(double ring, double tube, double toSide) {
  std::vector<VRKMathPoint2D> profile;
  for (const double share : {-1.0, -0.5, 0.0, 0.5, 1.0}) {
    const double angle = share * toSide / VRKRadianToDegree;
    profile.push_back({ring + tube * std::cos(angle), tube * std::sin(angle)});
  }
  return support::Turned(support::Revolved(profile, true, kAroundDome), {1, 2, 3}, 0.7);
}

// A bead, or a ring whose outside is domed: all corners of the bore's wall stand on the dome, but it faces
// the other way. On the last two rings the tube is wider than the ring, or goes on beyond its middle.
TEST(DetectPatch, LeavesTheBoreOfABallOut) {
  const struct {
    double ring, tube, toSide, noise;
  } domes[] = {{0, 10, 35, 0}, {0, 10, 60, 0}, {0, 10, 50, 0.01},
               {10, 3, 30, 0}, {5, 20, 50, 0}, {10, 8, 110, 0}};
  for (const auto& [ring, tube, toSide, noise] : domes) {
    const auto mesh = support::MakeMesh(support::WithNoise(MakeDomedRing(ring, tube, toSide), noise, 1));
    const int type = ring > 0 ? Form::Torus : Form::Sphere;
    VRKPolyDetectPatch detection;
    // Seeds 1 and 98. Both must give exactly the triangles of the dome.
    for (int t = 1; t <= kOfDome; t += 97)
      EXPECT_EQ(Click(detection, type, t, *mesh).triangles, VRKRawCollint(support::NumberFrom1(kOfDome)))
          << ring << ' ' << toSide << ' ' << t;
    EXPECT_EQ(Click(detection, type, kOfDome + 5, *mesh).status, E_FAIL) << ring << ' ' << toSide;
  }
}

// It is hardly smaller than the dome that it meets in a sharp edge.
TEST(DetectPatch, FindsTheBoreOfADomedRing) {
  // At 15 degrees to each side the bore has a radius of 10 * cos(15 degrees) = 9.66, against 10 at
  // the middle of the dome.
  const auto ring = support::MakeMesh(MakeDomedRing(0, 10, 15));
  VRKPolyDetectPatch detection;
  EXPECT_EQ(Click(detection, Form::Cylinder, kOfDome + 5, *ring).triangles.Size(), 2 * kAroundDome);
  EXPECT_EQ(Click(detection, Form::Sphere, kOfDome + 5, *ring).status, E_FAIL);
}

// Noise turns every second strip anywhere.
TEST(DetectPatch, KeepsTheNarrowTrianglesOfANoisyBall) {
  constexpr int kAround = 60, kRows = 40;
  std::vector<VRKMathPoint2D> profile;
  for (int i = 0; i <= kRows; ++i)
    for (const double narrow : {0.0, 0.01}) {
      // Corners come in pairs a hundredth of a step apart, so wide and narrow rows alternate. A
      // narrow one is 20 * 0.01 * pi / 41 = 0.015 wide, far less than the noise of 0.1. The
      // profile starts at -0.49 of a half turn, so the ball is open at its poles.
      const double angle = VRKPI * ((i + narrow) / (kRows + 1) - 0.49);
      profile.push_back({20 * std::cos(angle), 20 * std::sin(angle)});
    }
  const auto ball = support::MakeMesh(support::WithNoise(support::Revolved(profile, false, kAround), 0.1, 1));
  VRKPolyDetectPatch detection;
  // Of the 81 rows 41 are narrow, so an answer with the wide ones alone would hold less than half
  // of the triangles.
  EXPECT_GE(Click(detection, Form::Sphere, kAround * kRows, *ball).triangles.Size(),
            0.87 * ball->GetNbTriangles());
}

// The inner part of its surface lies beyond the axis.
TEST(DetectPatch, FindsTheWholeOfARingThatRunsThroughItself) {
  // On the inside the distance from the axis is 5 - 20 = -15, on the other side of it.
  const auto ring = support::MakeMesh(support::Turned(support::Torus(5, 20, 40, 60), {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  for (const int seed : {7, 1200, 2400})
    EXPECT_EQ(Click(detection, Form::Torus, seed, *ring).triangles.Size(), ring->GetNbTriangles()) << seed;
}

TEST(FitQuadricToVertexNormals, KnowsACylinder) {
  const double r = 4;
  for (const VRKMathVector& shift : {VRKMathVector{}, kFar}) {
    const Shape tube = support::Tube(r, 10, 12, 3);
    std::vector<VRKMathVector> normals;
    // The normals are worked out before the move, about the tube's own axis, since moving does not
    // change them.
    for (const VRKMathPoint& p : tube.points) normals.push_back({p.x / r, p.y / r, 0});
    const auto mesh = support::MakeMesh(support::Moved(tube, shift));
    const VRKRawCollint vertices(support::NumberFrom1(tube.points.size()));
    const VRKPolyCanonicOperData data(mesh.get(), false);
    std::array<double, 10> c{};
    ASSERT_EQ(FitQuadricToVertexNormals(data, vertices, normals, c), 0);
    // The quadric is a * ((X - x)^2 + (Y - y)^2) - r / 2, whose gradient on the tube has length 1,
    // as the normals do. Mixed and linear terms are stored by half, so X has -a * x and not twice
    // that. With r = 4 and no shift, a is 0.125 and the last value -2.
    const double a = 1 / (2 * r), x = shift.x, y = shift.y;
    const std::array<double, 10> expected{a, 0, 0, -a * x, a, 0, -a * y, 0, 0, a * (x * x + y * y) - r / 2};
    for (std::size_t i = 0; i < 10; ++i)
      EXPECT_NEAR(c[i], expected[i], 1e-9 * std::max(1.0, std::abs(expected[i])));
    // Without normals the fit reports 1 and not 0, and so it does without vertices.
    EXPECT_EQ(FitQuadricToVertexNormals(data, vertices, {}, c), 1);
    EXPECT_EQ(FitQuadricToVertexNormals(data, {}, {}, c), 1);
  }
}

// One row of triangles between faces with triangles as large.
TEST(DetectPatch, FindsATaperBetweenTwoShafts) {
  struct Case {
    int around;
    // The radii of the first and the second shaft, then three lengths along the axis.
    double radius, other, before, taper, after;
  };
  for (const Case& c : {Case{28, 11, 18.5, 8.9, 26.2, 29.6},
                        {24, 8.5, 19.3, 6.2, 24.8, 18.3},
                        {16, 31.5, 39.2, 32.4, 30, 38.8}}) {
    const double end = c.before + c.taper + c.after;
    const std::vector<VRKMathPoint2D> profile{
        {0, 0}, {c.radius, 0}, {c.radius, c.before}, {c.other, c.before + c.taper}, {c.other, end}, {0, end}};
    const auto shaft = support::MakeMesh(support::Revolved(profile, false, c.around));
    VRKRawCollint taper;  // after the end and the first shaft
    // With 28 steps around, the end takes 1 to 28, the first shaft 29 to 84 and the taper 85 to
    // 140. The list counts from 1, so the seed taper[28] is 112, in the middle.
    for (int t = 1; t <= 2 * c.around; ++t) taper.Append(3 * c.around + t);
    VRKPolyDetectPatch detection;
    EXPECT_EQ(Click(detection, Form::Cone, taper[c.around], *shaft).triangles, taper) << c.around;
  }
}

// On so few triangles it cannot be told from how they bend.
TEST(DetectPatch, FindsElbowsWhoseNoiseDoesNotShow) {
  for (const std::uint32_t seed : {1, 2, 3}) {
    const Shape elbow = support::WithNoise(support::Torus(30, 8, 6, 8, VRKPI / 2), 0.04, seed);
    const auto mesh = support::MakeMesh(elbow);
    VRKPolyDetectPatch detection;
    // At least 87 of 2 * 6 * 8 = 96 triangles; the seed 48 is in the middle.
    EXPECT_GT(Click(detection, Form::Torus, 48, *mesh).triangles.Size(), 0.9 * mesh->GetNbTriangles())
        << seed;
  }
}

// A hole in a flat plate, whose corners stand a little off the circle: modellers write it as a spline, single
// precision moves them far from the origin, and tools that reduce a mesh do so by as much as its facets lie
// inside it, 0.004 of the radius.
TEST(DetectPatch, FindsAHoleWithAnErrorOfItsOwn) {
  constexpr int kAround = 36;
  const std::vector<VRKMathPoint2D> profile{{3.5, 0}, {60, 0}, {60, 4}, {3.5, 4}};
  const Shape plate = support::Revolved(profile, true, kAround);
  VRKRawCollint hole;  // the last side of the profile
  for (int t = 1; t <= 2 * kAround; ++t) hole.Append(6 * kAround + t);
  const auto asSpline = [&](double error) {  // of the radius
    Shape shape = plate;
    // Only the corners of the hole are nearer than 4 to the axis; the outer rim at 60 stays a
    // circle.
    for (VRKMathPoint& p : shape.points)
      if (std::hypot(p.x, p.y) < 4) {
        // Eight waves around, sampled every 10 degrees. The largest error, 2.5e-3 of the radius,
        // is still less than the 1 - cos(5 degrees) = 0.0038 by which the facets lie inside the
        // circle.
        const double factor = 1 + error * std::cos(8 * std::atan2(p.y, p.x));
        p.x *= factor;
        p.y *= factor;
      }
    return support::Turned(shape, {1, 2, 3}, 0.7);
  };
  const Shape stored = support::InSinglePrecision(support::Moved(asSpline(0), {155, 300, 200}));
  for (const Shape& shape : {asSpline(1.5e-4), asSpline(7e-4), asSpline(2.5e-3), stored}) {
    const auto mesh = support::MakeMesh(shape);
    VRKPolyDetectPatch detection;
    EXPECT_EQ(Click(detection, Form::Cylinder, hole[20], *mesh).triangles, hole);
    // With errors of this size the corners may lie a little nearer to one of these forms than to a
    // cylinder, and still none may be found.
    for (const int type : {Form::Cone, Form::Sphere, Form::Torus})
      EXPECT_EQ(Click(detection, type, hole[20], *mesh).status, E_FAIL) << type;
  }
}

// Tools that reduce a mesh move corners a little off the planes, too, and the narrow triangles there lean.
TEST(DetectPatch, FindsThePlaneOfAReducedPlateFromMostOfItsTriangles) {
  constexpr int kAround = 24;
  const std::vector<VRKMathPoint2D> profile{{3.5, 0}, {60, 0}, {60, 4}, {3.5, 4}};
  Shape plate = support::Revolved(profile, true, kAround);
  std::mt19937 random(3);
  // The generator gives 32 bits, so the quotient runs from 0 to 2 and each corner moves by at most
  // 0.01 up or down.
  for (VRKMathPoint& p : plate.points) p.z += 0.01 * (random() / 2147483648.0 - 1);
  const auto mesh = support::MakeMesh(support::Turned(plate, {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  int nbWhole = 0;
  // The top is the third side of the profile, after 48 triangles each for the bottom and the outer
  // side: numbers 97 to 144. Whole means all 48, which at least 36 of the clicks must give.
  for (int t = 4 * kAround + 1; t <= 6 * kAround; ++t)
    nbWhole += Click(detection, Form::Plane, t, *mesh).triangles.Size() == 2 * kAround;
  EXPECT_GE(nbWhole, 1.5 * kAround);
}

// The shape of such a solid had passed for noise, and most of its faces for one plane; so beside a
// large body, too.
TEST(DetectPatch, KeepsToTheClickedFaceOfATwistedColumn) {
  constexpr int kSides = 5;
  constexpr std::array kRadii{10.0, 7.0, 12.0, 10.0};
  std::vector<VRKMathPoint> corners;
  for (int row = 0; row < 4; ++row)
    for (int i = 0; i < kSides; ++i) {
      // Rows 1 and 3 are turned by 0.3 of a side, 21.6 degrees, against rows 0 and 2, so the sides
      // between them are twisted.
      const double angle = support::kFullTurn * (i + 0.3 * (row % 2)) / kSides;
      corners.push_back({kRadii[row] * std::cos(angle), kRadii[row] * std::sin(angle), 3.0 * row});
    }
  const Shape column = support::CappedLoft(corners, kSides);
  const Shape two = support::Joined(column, support::Moved(column, {0, 30, 0}));
  // The plate starts at x = 50, clear of both columns, and is many times larger than they are.
  const Shape plate = support::Moved(support::Box(400, 400, 20, 1), {50, 0, 0});
  for (const Shape& shape : {column, support::Joined(two, plate)}) {
    const auto mesh = support::MakeMesh(shape);
    const auto getNormal = [&](int t) { return VRKFacetNormal(mesh->GetTrianglePositions(t)); };
    VRKPolyDetectPatch detection;
    for (const int t : mesh->GetTriangleIterator()) {
      const Clicked found = Click(detection, Form::Plane, t, *mesh);
      EXPECT_EQ(found.status, S_OK) << t;
      for (const int own : found.triangles)
        EXPECT_LT(getNormal(own).GetAngleTo(getNormal(t)), 0.01) << t << ' ' << own;
    }
  }
}

// Each strip of it leans hardly more than the one before.
TEST(DetectPatch, EndsAPlaneWhereAWideArcRunsOutOfIt) {
  constexpr double kFlat = 30, kRadius = 2000, kMostLean = 0.03;
  Shape sheet = support::Patch(140, 20, 80, 1);
  // Beyond x = 30 the sheet sinks like a circle of radius 2000, and its slope at x is (x - 30) /
  // 2000. Strips are 140 / 80 = 1.75 wide, so each leans only 0.0009 more than the one before. The
  // slope of 0.03 is reached at x = 90, the farthest the plane may go.
  for (VRKMathPoint& p : sheet.points) p.z -= std::pow(std::max(p.x - kFlat, 0.0), 2) / (2 * kRadius);
  const auto mesh = support::MakeMesh(support::Turned(sheet, {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  double farthest = 0;
  // Corners have the same numbers in the mesh as in the sheet, from 1, so x is read from the sheet
  // as it was before the turn.
  for (const int t : Click(detection, Form::Plane, 1, *mesh).triangles)
    for (const int corner : mesh->GetTriangle(t)) farthest = std::max(farthest, sheet.points[corner - 1].x);
  EXPECT_GE(farthest, kFlat);
  EXPECT_LE(farthest, kFlat + kMostLean * kRadius);
}

// Files of five digits move the corners of narrow facets by half of what these lie inside: some had passed
// for what a turned bar keeps of its cylinder, the others for flats between.
TEST(DetectPatch, KeepsSmallHolesWholeInFilesOfFiveDigits) {
  constexpr int kAround = 64;
  const std::vector<VRKMathPoint2D> profile{{0.5, 0}, {9, 0}, {9, 2}, {0.5, 2}};
  const Shape plate = support::Revolved(profile, true, kAround);
  // Coordinates from 10 to 100 keep three decimals in such a file, while facets lie 0.5 * (1 -
  // cos(180 / 64 degrees)) = 0.0006 inside the hole.
  for (const double x : {12.4, 27.3, 52.4}) {
    const auto mesh = support::MakeMesh(support::Rounded(support::Moved(plate, {x, 6.1, 0.3}), 5));
    VRKPolyDetectPatch detection;
    // The hole is the last side, 385 to 512. An odd step takes both triangles of the facets in
    // turn.
    for (int t = 6 * kAround + 1; t <= 8 * kAround; t += 13)
      EXPECT_EQ(Click(detection, Form::Cylinder, t, *mesh).triangles.Size(), 2 * kAround) << x << ' ' << t;
  }
}

// Five metres away its corners are off by half a thousandth of a millimetre, and lie on more forms by chance.
TEST(DetectPatch, AnswersTheSameFarFromTheOriginInSinglePrecision) {
  const Shape part = support::Turned(support::TurnedPart(), {1, 2, 3}, 0.7);
  const Shape far = support::InSinglePrecision(support::Moved(part, {5000, 3500, 1500}));
  const auto mesh = support::MakeMesh(part), stored = support::MakeMesh(far);
  VRKPolyDetectPatch detection;
  // Moving and storing keep the numbers, so the answer on the exact part is the measure for the
  // stored one.
  for (const int t : {675, 1349, 2023})
    EXPECT_EQ(Click(detection, Form::Cylinder, t, *stored).triangles,
              Click(detection, Form::Cylinder, t, *mesh).triangles)
        << t;
}

// There rounding turns the strips of a round by some degrees, but by less than they lean.
TEST(DetectPatch, EndsAPlaneAtARoundFarFromTheOrigin) {
  constexpr int kStrips = 6;
  const Shape bar = support::Turned(support::RoundedLBlock(5, kStrips, 3000, 1), {1, 0, 0}, VRKPI / 2);
  // At 60000 a float steps by 0.004, at 150000 by 0.016. The round comes first with 12 triangles,
  // so the clicked wall is 13 and 14.
  for (const double x : {0.0, 60000.0, 150000.0}) {
    const auto mesh =
        support::MakeMesh(support::InSinglePrecision(support::Moved(bar, {x, 9000.3, 12000.1})));
    VRKPolyDetectPatch detection;
    constexpr int kWall = 2 * kStrips + 1;
    EXPECT_EQ(Click(detection, Form::Plane, kWall, *mesh).triangles, VRKRawCollint({kWall, kWall + 1})) << x;
  }
}

// Its rims lie exactly on the ball, but only nearly on the hole.
TEST(DetectPatch, FindsAHoleThroughABall) {
  constexpr int kAround = 63;
  const double radius = 8, ofBall = 18;
  std::mt19937 random(7);
  std::uniform_real_distribution<double> error(-3e-5, 3e-5);
  Shape hole = support::Tube(radius, 1, kAround, 1);
  for (VRKMathPoint& p : hole.points) {
    // With own = 8 the height is the root of 324 - 64, 16.12, so each corner is 18 from the centre
    // whatever its error. No corner stands between the two rims.
    const double own = radius + error(random), height = std::sqrt(ofBall * ofBall - own * own);
    p = {p.x * own / radius, p.y * own / radius, p.z > 0.5 ? height : -height};
  }
  const auto mesh = support::MakeMesh(support::Turned(hole, {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  EXPECT_GE(Click(detection, Form::Cylinder, 9, *mesh).triangles.Size(), 0.95 * 2 * kAround);
  // All corners lie on this ball, so only the way the facets lean can tell that they are not part
  // of it.
  EXPECT_EQ(Click(detection, Form::Sphere, 9, *mesh).status, E_FAIL);
}

// Of the triangles that run along the z axis.
double GetUprightArea(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles) {
  // Cuts leave pieces of any size, so area and not the number of triangles tells whether a
  // cylinder was found whole.
  double sum = 0;
  for (const int t : triangles) {
    double area = 0;
    if (std::abs(VRKFacetNormal(mesh.GetTrianglePositions(t), &area).z) < 0.001) sum += area;
  }
  return sum;
}

// A pencil that was sharpened after faceting has corners inside its cylinder.
TEST(DetectPatch, FindsFacetsThatWereCut) {
  const Shape rod = support::Moved(support::CappedTube(10, 20, 24, 1), {0, 0, -20});
  const auto mesh = support::MakeMesh(support::Sharpened(rod, 4, 0.9, 17));
  const VRKRawCollint all(support::NumberFrom1(static_cast<std::size_t>(mesh->GetNbTriangles())));
  const double whole = GetUprightArea(*mesh, all);
  VRKPolyDetectPatch detection;
  for (int seed = 1; seed <= all.Size(); seed += 9) {
    // Triangles of the point and the ends have no upright area and are passed over, as are slivers
    // smaller than 0.1.
    if (GetUprightArea(*mesh, {seed}) < 0.1) continue;
    const Clicked found = Click(detection, Form::Cylinder, seed, *mesh);
    EXPECT_NEAR(GetUprightArea(*mesh, found.triangles), whole, 0.001 * whole) << seed;
    VRKMathPoint centre;
    VRKMathVector axis;
    double radius = 0;
    found.form.GetCylinderParameters(centre, axis, radius);
    EXPECT_NEAR(radius, 10, 1e-6) << seed;
  }
}

// The sides of a taper's facets stand on it, and their middles lean another way along the axis.
TEST(DetectPatch, FindsATaperWithTwoFlats) {
  const std::vector<VRKMathPoint2D> profile{{0, 0}, {20, 0}, {12, 25}, {0, 25}};
  for (const int around : {24, 32}) {
    const Shape taper =
        support::CutOff(support::CutOff(support::Revolved(profile, false, around), {13, 0, 12}, {1, 0.1, 0}),
                        {-13, 0, 12}, {-1, 0.2, 0});
    const auto mesh = support::MakeMesh(taper);
    VRKRawCollint facets;
    // The taper narrows by 8 over 25, so its normals have a z of about 0.3. The two flats have 0
    // and the ends 1 or -1, and so this range holds the facets of the taper alone.
    for (const int t : mesh->GetTriangleIterator())
      if (const double z = VRKFacetNormal(mesh->GetTrianglePositions(t)).z; z > 0.1 && z < 0.9)
        facets.Append(t);
    VRKPolyDetectPatch detection;
    for (int i = 1; i <= facets.Size(); i += facets.Size() / 6)
      EXPECT_GE(Click(detection, Form::Cone, facets[i], *mesh).triangles.Size(), 0.95 * facets.Size())
          << around << ' ' << facets[i];
  }
}

// Most corners lie inside it, on the circles of the six cuts.
TEST(DetectPatch, FindsABallThatWasCutToACube) {
  Shape ball = support::Turned(support::LatitudeSphere(10, 24, 12), {1, 2, 3}, 0.7);
  // Each cut is 8 from the centre of a ball of radius 10 and leaves a circle of radius 6. The ball
  // remains towards the corners of the cube, where it is only 5.8 along each axis.
  for (const double side : {-1, 1})
    for (const VRKMathVector& axis : {VRKMathVector{1, 0, 0}, {0, 1, 0}, {0, 0, 1}})
      ball = support::CutOff(ball, VRKMathPoint{} + 8 * side * axis, side * axis);
  const auto mesh = support::MakeMesh(ball);
  VRKPolyDetectPatch detection;
  for (int corner = 0; corner < 8; ++corner) {
    // The three bits choose the signs: corner 5 is {1, -1, 1}. The triangle whose normal goes
    // farthest this way is then the seed, in the middle of what remains of the ball there.
    const VRKMathVector out{corner & 1 ? 1.0 : -1.0, corner & 2 ? 1.0 : -1.0, corner & 4 ? 1.0 : -1.0};
    int seed = 1;
    for (const int t : mesh->GetTriangleIterator())
      if (Dot(VRKFacetNormal(mesh->GetTrianglePositions(t)) -
                  VRKFacetNormal(mesh->GetTrianglePositions(seed)),
              out) > 0)
        seed = t;
    VRKMathPoint centre;
    double radius = 0;
    Click(detection, Form::Sphere, seed, *mesh).form.GetSphereParameters(centre, radius);
    EXPECT_NEAR(radius, 10, 1e-4) << corner;
  }
}

// A simplifier moves some corners of two lines by more than the others.
TEST(DetectPatch, KeepsATaperWholeBesideInexactLines) {
  for (const int along : {1, 2, 3}) {
    Shape taper = support::WithNoise(support::Cone(20, 12, 15, 48, along), 0.002, 1);
    // Of the 48 lines those at a quarter and three quarters of the turn have x near 0. Their
    // corners move outwards by 0.013 at radius 20 and 0.008 at radius 12, several times the noise
    // of 0.002.
    for (VRKMathPoint& p : taper.points)
      if (std::abs(p.x) < 0.01) p.y *= 1 + 0.01 / 15;
    const auto mesh = support::MakeMesh(taper);
    VRKPolyDetectPatch detection;
    for (int seed = 1; seed <= mesh->GetNbTriangles(); seed += mesh->GetNbTriangles() / 6)
      EXPECT_GT(Click(detection, Form::Cone, seed, *mesh).triangles.Size(), 0.85 * mesh->GetNbTriangles())
          << along << ' ' << seed;
  }
}

// A cylinder through all corners leans inwards then, and other forms lie nearer.
TEST(DetectPatch, FindsFacetsThatWereCutAtBothEnds) {
  const auto sharpen = [](const Shape& shape) { return support::Sharpened(shape, 8, 0.3, 17); };
  Shape rod = sharpen(support::Moved(support::CappedTube(10, 40, 24, 3), {0, 0, -40}));
  // Sharpened works on one end, so the rod is turned over for the second call. With y and z both
  // negated this is a half turn, which keeps the triangles facing outwards; z alone would mirror
  // them. The length from -40 to 0 falls onto itself.
  for (VRKMathPoint& p : rod.points) p = {p.x, -p.y, -40 - p.z};  // the other end up
  const auto mesh = support::MakeMesh(support::Rounded(sharpen(rod), 6));
  const VRKRawCollint all(support::NumberFrom1(static_cast<std::size_t>(mesh->GetNbTriangles())));
  const double whole = GetUprightArea(*mesh, all);
  VRKPolyDetectPatch detection;
  for (const int seed : {86, 196, 271, 286})
    EXPECT_NEAR(GetUprightArea(*mesh, Click(detection, Form::Cylinder, seed, *mesh).triangles), whole,
                0.01 * whole)
        << seed;
}

// The facet on top of a pipe goes on in one plane through the bend behind it.
TEST(DetectPatch, KeepsTheFacetsOfAPipeThatGoOnInItsBend) {
  constexpr int kAround = 14, kAlongBend = 9;
  // A facet spans 360 / 14 = 25.7 degrees. Starting half of that before the top, at 77.1 degrees,
  // puts one facet level on top, so it runs on flat through all nine rows of the bend.
  const double start = VRKPI / 2 - VRKPI / kAround;
  const Shape bend = support::Torus(20, 5, kAlongBend, kAround, VRKPI / 2, start, start + 2 * VRKPI),
              upright = support::Turned(support::Tube(5, 30, kAround, 1), {0, 0, 1}, start),
              pipe = support::Moved(support::Turned(upright, {1, 0, 0}, VRKPI / 2), {20, 0, 0});
  const auto mesh = support::MakeMesh(support::Welded(support::Joined(pipe, bend)));
  VRKPolyDetectPatch detection;
  // The pipe has 28 triangles. More are allowed, because those on top of the bend lie in the plane
  // of its own top facet.
  EXPECT_GE(Click(detection, Form::Cylinder, 9, *mesh).triangles.Size(), 2 * kAround);
  EXPECT_EQ(Click(detection, Form::Torus, 2 * kAround + 9, *mesh).triangles.Size(), 2 * kAround * kAlongBend);

  // It had been cut out of a bend between long pipes, which fell in halves.
  Shape second = support::Inverted(pipe);
  // Exchanging x and y mirrors the pipe, which is why it was inverted before. It runs along y, so
  // the factor 3 makes it longer, from 30 to 90, and leaves its section alone.
  for (VRKMathPoint& p : second.points) p = {3 * p.y, p.x, p.z};
  const auto between =
      support::MakeMesh(support::Welded(support::Joined(support::Joined(pipe, bend), second)));
  for (const int seed : {9, 150})
    EXPECT_EQ(Click(detection, Form::Torus, 2 * kAround + seed, *between).triangles.Size(),
              2 * kAround * kAlongBend)
        << seed;
}

// The four edges of a narrow flat and the strips beside it stand on one circle.
TEST(DetectPatch, FindsNoTorusAcrossTheFlatOfABentBar) {
  constexpr int kAlongBend = 6, kAround = 12;
  constexpr double kBend = 100, kRound = 10, kHalfWidth = 2, kHalfHeight = 20, kStraight = 150;
  std::vector<VRKMathPoint> sections;
  for (int i = -1; i <= kAlongBend + 1; ++i) {
    // Nine sections: the first and the last stand 150 before and behind the bend, as clamping
    // gives them the angle of its nearest end. The seven between turn by 15 degrees each.
    const double turn = VRKPI / 2 * std::clamp(i, 0, kAlongBend) / kAlongBend, ahead = i < 0 ? -kStraight
                                                                                       : i > kAlongBend
                                                                                           ? kStraight
                                                                                           : 0;
    for (int k = 0; k < kAround; ++k) {  // two strips for each corner
      // The integer division repeats an angle at each corner's start: k = 0, 1, 2 give 0, 45, 90
      // degrees and k = 3, 4, 5 give 90, 135, 180. So strip 2 joins two corners at the same angle
      // and is the flat, 4 wide, while the one on the outer side is 40 high.
      const double angle = VRKPI / 4 * (k - k / 3);
      const double out = kBend + (k < 3 || k >= 9 ? kHalfWidth : -kHalfWidth) + kRound * std::cos(angle);
      sections.push_back({out * std::cos(turn) - ahead * std::sin(turn),
                          out * std::sin(turn) + ahead * std::cos(turn),
                          (k < 6 ? kHalfHeight : -kHalfHeight) + kRound * std::sin(angle)});
    }
  }
  const auto bar = support::MakeMesh(support::CappedLoft(sections, kAround));
  VRKPolyDetectPatch detection;
  // The strips on both sides of the narrow flat, in the fifth of eight rows and so within the
  // bend: triangles 99 and 103.
  for (const int strip : {1, 3})
    EXPECT_EQ(Click(detection, Form::Torus, 2 * (4 * kAround + strip) + 1, *bar).status, E_FAIL) << strip;
}

// A bend of three degrees ends a plane on a part, but not one on a scan.
TEST(DetectPatch, FindsTheSameFaceAfterARunOnAScan) {
  Shape roof = support::Patch(60, 40, 60, 40);
  // Flat up to x = 30 and then falling by 3 degrees, so the first half of the triangles is one
  // face.
  for (VRKMathPoint& p : roof.points) p.z -= std::tan(3 * VRKPI / 180) * std::max(p.x - 30, 0.0);
  const auto part = support::MakeMesh(roof), scan = support::MakeMesh(support::WithNoise(roof, 0.05, 1));
  VRKPolyDetectPatch detection;
  detection.SetToleranceDigit(5);
  const VRKRawCollint before = Click(detection, Form::Plane, 1, *part).triangles;
  EXPECT_EQ(before.Size(), part->GetNbTriangles() / 2);
  for (const int type : {Form::Plane, Form::Cylinder}) {
    VRKRawCollint triangles;
    Form form;
    // What is found on the scan does not matter here. The run only gives the detector a chance to
    // keep settings that suit noise, with which the next click on the part would pass over the
    // bend.
    detection.RunDigit(type, 1, *scan, triangles, form);
    EXPECT_EQ(Click(detection, Form::Plane, 1, *part).triangles, before) << type;
  }
}

}  // namespace
