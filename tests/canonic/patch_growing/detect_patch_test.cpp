#include "VRKPolyDetectPatch.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "kernels/folded_angle.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_tree.h"
#include "patch_growing/cylinder_finder.h"
#include "support/shapes.h"

namespace {

using Form = VRKPolyGeometricForm;
using support::Shape;

constexpr VRKMathVector kFar{1e4, -2e4, 5e3};

// Every second triangle is turned over.
Shape HalfInverted(Shape shape) {
  for (std::size_t t = 0; t < shape.triangles.size(); t += 2)
    std::swap(shape.triangles[t][0], shape.triangles[t][1]);
  return shape;
}

struct Clicked {
  HRESULT status = E_FAIL;
  VRKRawCollint triangles;  // increasing
  Form form;
};
Clicked Click(VRKPolyDetectPatch& detection, int type, int seed, const VRKIPolySurface& surface) {
  VRKPolyIntegerSetPartition partition;
  VRKPolySegmentLayer layer;
  Clicked result;
  result.status = detection.Run(type, seed, surface, partition, layer);
  const VRKRawCollint patches = partition.GetSubSets();
  EXPECT_EQ(patches.Size(), result.status == S_OK ? 1 : 0);
  if (patches.Size() != 1) return result;
  result.triangles = partition.GetSubSetElements(patches[1]);
  result.triangles.QuickSort();
  result.form = layer.GetGeometricForm(patches[1]);
  return result;
}

TEST(DetectPatch, FindsTheFaceOfABoxWhicheverWayItsTrianglesAreTurned) {
  const VRKMathVector axis{1, 2, 3};
  const Shape box = support::Moved(support::Turned(support::Box(30, 20, 10, 10), axis, 0.7), kFar);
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
      EXPECT_NEAR(Dot(point - p[0], normal), 0, 1e-9);
    }
}

// The triangles beside one corner are a thousand times smaller than the largest ones, and lie askew by
// rounding.
TEST(DetectPatch, FindsTheFaceOfABoxFromItsSmallestTriangles) {
  constexpr int kCells = 40, kOfFace = 2 * kCells * kCells;
  Shape box = support::Box(1, 1, 1, kCells);
  for (VRKMathPoint& p : box.points)
    for (double* x : {&p.x, &p.y, &p.z}) *x = 100 * (std::pow(1000, *x) - 1) / 999;
  const auto mesh = support::MakeMesh(support::Rounded(support::Turned(box, {1, 2, 3}, 0.7), 6));
  for (int face = 0; face < 6; ++face) {
    const auto getArea = [&](int t) {
      const std::array<VRKMathPoint, 3> p = mesh->GetTrianglePositions(t);
      return Cross(p[1] - p[0], p[2] - p[0]).Norm();
    };
    std::vector<int> triangles(kOfFace);
    std::iota(triangles.begin(), triangles.end(), 1 + face * kOfFace);
    std::sort(triangles.begin(), triangles.end(), [&](int a, int b) { return getArea(a) < getArea(b); });
    for (const int place : {0, 10, 100, 1000, kOfFace - 1}) {
      VRKPolyDetectPatch detection;
      const Clicked found = Click(detection, Form::Plane, triangles[place], *mesh);
      // At an edge, what is smaller than the rounding lies on both faces.
      std::array<int, 6> nbOfFace{};
      for (const int t : found.triangles) ++nbOfFace[static_cast<std::size_t>((t - 1) / kOfFace)];
      const int most = *std::max_element(nbOfFace.begin(), nbOfFace.end());
      EXPECT_GE(most, 0.98 * kOfFace) << face << ' ' << place;
      EXPECT_LE(found.triangles.Size() - most, 0.02 * kOfFace) << face << ' ' << place;
      EXPECT_GT(found.triangles.Locate(triangles[place]), 0) << face << ' ' << place;
    }
  }
}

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

// The rounds' first rows leave the edge by so little that they lie within any tolerance. The triangles of the
// edge are long beside theirs.
TEST(DetectPatch, FindsTheEdgeOfADiscBetweenFineRounds) {
  constexpr int kAround = 64;
  constexpr double kRadius = 10, kRound = 0.3;
  for (const int rows : {8, 16})
    for (const double edge : {0.3, 1.0}) {
      std::vector<VRKMathPoint2D> profile{{0, 0}};
      for (const double top : {0.0, 1.0})
        for (int k = 0; k <= rows; ++k) {
          const double angle = VRKPI / 2 * (top + static_cast<double>(k) / rows);
          profile.push_back(
              {kRadius - kRound + kRound * std::sin(angle), kRound + top * edge - kRound * std::cos(angle)});
        }
      profile.push_back({0, 2 * kRound + edge});
      const auto mesh = support::MakeMesh(support::Welded(support::Revolved(profile, false, kAround)));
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

// A hundredth of an edge turns triangles by more than the tolerance.
TEST(DetectPatch, FindsTheFacesOfANoisyPart) {
  for (const double unit : {1.0, 1 / 25.4}) {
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
    EXPECT_EQ(Click(detection, Form::Torus, 600, *ball).status, E_FAIL);
  }
}

TEST(DetectPatch, FindsABallFarFromTheOrigin) {
  for (const VRKMathVector& shift : {VRKMathVector{}, kFar}) {
    const auto ball = support::MakeMesh(support::Moved(support::LatitudeSphere(10, 36, 18), shift));
    int seed = 0;  // beside the equator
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

// A turned part in millimetres, in other units, and beside a part of a large machine.
TEST(DetectPatch, FindsTheSameFacesInEveryUnit) {
  const Shape part = support::TurnedPart();
  Shape machine = part;
  machine.points.insert(machine.points.end(), {{1e5, 0, 0}, {1e5, 1, 0}, {1e5, 0, 1}});
  const int last = static_cast<int>(machine.points.size());
  machine.triangles.push_back({last - 2, last - 1, last});
  const auto original = support::MakeMesh(part);
  const VRKPolyTriangleTree tree(*original);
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
  const auto unturned = support::MakeMesh(support::TurnedPart());
  const VRKPolyTriangleTree tree(*unturned);
  const Shape refined = support::Refined(part);
  const auto once = support::MakeMesh(refined);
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
    for (const int k : {3, 0})
      EXPECT_EQ(Click(detection, type, 4 * seed - k, *once).triangles.Size(), 4 * nbExpected) << type << k;
    EXPECT_EQ(Click(detection, type, 4 * seed, *stored).triangles.Size(), 4 * nbExpected) << type;
    EXPECT_EQ(Click(detection, type, 16 * seed, *twice).triangles.Size(), 16 * nbExpected) << type;
  }
}

// Every fifth triangle has a gap along its first side, closed by one without area: what repairs leave where a
// corner stands on a side of another triangle, or two corners at one place (share 0).
Shape WithClosedGaps(Shape shape, double share) {
  for (std::size_t t = 0, end = shape.triangles.size(); t < end; t += 5) {
    const auto [a, b, c] = shape.triangles[t];
    shape.points.push_back(Lerp(shape.points[a - 1], shape.points[b - 1], share));
    const int between = static_cast<int>(shape.points.size());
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
    seed += seed % 5 == 1;  // not one with a gap
    const VRKRawCollint expected = click(part, type, seed);
    EXPECT_GT(expected.Size(), 0) << type;
    EXPECT_EQ(click(HalfInverted(part), type, seed), expected) << type;
    for (const double share : {0.0, 0.4})
      EXPECT_EQ(click(WithClosedGaps(part, share), type, seed), expected) << type << ' ' << share;
  }
}

TEST(DetectPatch, FindsPointedCones) {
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
    EXPECT_FALSE(mesh->HasAtMostTwoTrianglesPerSide());
    int seed = 0;
    double nearest = VRKMathInfinite;
    for (const int t : mesh->GetTriangleIterator()) {
      const std::array<VRKMathPoint, 3> corners = mesh->GetTrianglePositions(t);
      const double distance = VRKFacetCentroid(corners).DistanceTo(click.at);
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
    const double angle = std::clamp(p.x - kLength, 0.0, kLength) / kRadius, radius = kRadius - p.z,
                 beyond = p.x - kLength - angle * kRadius;
    p = {kLength + radius * std::sin(angle) + beyond * std::cos(angle), p.y,
         kRadius - radius * std::cos(angle) + beyond * std::sin(angle)};
  }
  return plate;
}

TEST(DetectPatch, FindsTheSameWhateverElseIsInTheMesh) {
  constexpr int kCells = 18, kSeed = kCells * (kCells + 1);
  const Shape plate = BentPlate(kCells), frame = support::Moved(support::Box(2000, 40, 40, 1), {0, 200, 0});
  const auto alone = support::MakeMesh(plate), together = support::MakeMesh(support::Joined(frame, plate));
  const int nbOfFrame = static_cast<int>(frame.triangles.size());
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
  EXPECT_EQ(Click(detection, Form::Cylinder, seed, *tube).triangles.Size(), nbBefore + 1);
}

TEST(DetectPatch, KeepsConesBetweenImposedRadii) {
  // From radius 10 at the height 0 to 4 at 30, in rows of equal height.
  const std::vector<VRKMathPoint2D> profile{{0, 0},  {10, 0}, {9, 5},  {8, 10}, {7, 15},
                                            {6, 20}, {5, 25}, {4, 30}, {0, 30}};
  constexpr int kAround = 36, kRow = 2 * kAround;
  const auto cone = support::MakeMesh(support::Revolved(profile, false, kAround));
  const auto getSeed = [&](double height) {
    for (const int t : cone->GetTriangleIterator()) {
      const VRKMathPoint centre = VRKFacetCentroid(cone->GetTrianglePositions(t));
      if (std::abs(centre.z - height) < 1 && std::hypot(centre.x, centre.y) > 4) return t;
    }
    return 0;
  };
  const int middle = getSeed(11.7), wide = getSeed(1.7);
  ASSERT_TRUE(middle != 0 && wide != 0);
  VRKPolyDetectPatch detection;
  EXPECT_EQ(Click(detection, Form::Cone, middle, *cone).triangles.Size(), 6 * kRow);
  detection.FixedConstraintsForCone({}, 6, 9);
  EXPECT_EQ(Click(detection, Form::Cone, middle, *cone).triangles.Size(), 3 * kRow);
  EXPECT_EQ(Click(detection, Form::Cone, wide, *cone).status, E_FAIL);  // clicked outside
}

TEST(DetectPatch, LeavesTheFlatEndOfAConeOut) {
  constexpr int kAround = 96, kRows = 40;
  for (const double top : {2.0, 4.0}) {
    std::vector<VRKMathPoint2D> profile{{0, 0}};
    for (int i = 0; i <= kRows; ++i) profile.push_back({10 - (10 - top) * i / kRows, 30.0 * i / kRows});
    profile.insert(profile.end(), {{top / 2, 30}, {0, 30}});
    for (const double scale : {0.001, 1.0}) {
      const auto cone = support::MakeMesh(support::Scaled(support::Revolved(profile, false, kAround), scale));
      VRKPolyDetectPatch detection;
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
      const double end = std::acos(flat / 10);
      for (int i = 1; i <= kRows; ++i) {
        const double angle = -VRKPI / 2 + (end + VRKPI / 2) * i / kRows;
        profile.push_back({10 * std::cos(angle), 10 * std::sin(angle)});
      }
      for (int i = rowsOfFlat - 1; i >= 0; --i) profile.push_back({flat * i / rowsOfFlat, profile[kRows].y});
      const auto ball = support::MakeMesh(support::Revolved(profile, false, kAround));
      VRKPolyDetectPatch detection;
      EXPECT_EQ(Click(detection, Form::Sphere, kAround * kRows, *ball).triangles.Size(),
                kAround * (2 * kRows - 1))
          << flat << ' ' << rowsOfFlat;
    }
}

TEST(FitQuadricToVertexNormals, KnowsACylinder) {
  const double r = 4;
  for (const VRKMathVector& shift : {VRKMathVector{}, kFar}) {
    const Shape tube = support::Tube(r, 10, 12, 3);
    std::vector<VRKMathVector> normals;
    for (const VRKMathPoint& p : tube.points) normals.push_back({p.x / r, p.y / r, 0});
    const auto mesh = support::MakeMesh(support::Moved(tube, shift));
    const VRKRawCollint vertices(support::NumberFrom1(tube.points.size()));
    const VRKPolyCanonicOperData data(mesh.get(), false);
    std::array<double, 10> c{};
    ASSERT_EQ(FitQuadricToVertexNormals(data, vertices, normals, c), 0);
    const double a = 1 / (2 * r), x = shift.x, y = shift.y;
    const std::array<double, 10> expected{a, 0, 0, -a * x, a, 0, -a * y, 0, 0, a * (x * x + y * y) - r / 2};
    for (std::size_t i = 0; i < 10; ++i)
      EXPECT_NEAR(c[i], expected[i], 1e-9 * std::max(1.0, std::abs(expected[i])));
    EXPECT_EQ(FitQuadricToVertexNormals(data, vertices, {}, c), 1);
    EXPECT_EQ(FitQuadricToVertexNormals(data, {}, {}, c), 1);
  }
}

TEST(DetectPatch, RefusesWhatIsNotThere) {
  const auto box = support::MakeMeshWithGaps(support::Box(10, 10, 10, 4));
  for (const bool newVersion : {false, true}) {
    VRKPolyDetectPatch detection;
    detection.SetNewVersion(newVersion);
    for (const int type :
         std::vector<int>{Form::Cylinder, Form::Cone, Form::Sphere, Form::Torus, Form::Fillet, 99})
      EXPECT_EQ(Click(detection, type, box->GetMaxTriangleIndex(), *box).status, E_FAIL) << type;
    for (const int seed : {-1, 0, 1, box->GetMaxTriangleIndex() + 1})
      EXPECT_EQ(Click(detection, Form::Plane, seed, *box).status, E_FAIL) << seed;
    VRKPolyIntegerSetPartition patches;
    VRKPolySegmentLayer forms;
    patches.AddElementToSubSet(5, patches.MakeSubSet());  // of an earlier run
    EXPECT_EQ(detection.Run(Form::Plane, 0, *box, patches, forms), E_FAIL);
    EXPECT_EQ(patches.GetSubSets().Size(), 0);
  }
}

// All corners lie in two circles, and so also on a sphere and on tori.
TEST(DetectPatch, TakesNoPipeForABall) {
  for (const double height : {3, 8, 20}) {
    const auto pipe = support::MakeMesh(support::CappedTube(10, height, 72, 1));
    VRKPolyDetectPatch detection;
    EXPECT_EQ(Click(detection, Form::Cylinder, 145, *pipe).triangles.Size(), 2 * 72);
    for (const int type : {Form::Sphere, Form::Torus})
      EXPECT_EQ(Click(detection, type, 145, *pipe).status, E_FAIL) << height << ' ' << type;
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
  Shape pin;
  for (const double z : {0.0, 12.0})
    for (int i = 0; i < kAround; ++i) {
      const bool isLeft = i > kStrips;
      const double angle = VRKPI * (i - isLeft) / kStrips - VRKPI / 2;
      pin.points.push_back({(isLeft ? -10 : 10) + 1.25 * std::cos(angle), 1.25 * std::sin(angle), z});
    }
  for (int i = 0; i < kAround; ++i) {
    const int next = (i + 1) % kAround;
    pin.triangles.push_back({i + 1, next + 1, next + kAround + 1});
    pin.triangles.push_back({i + 1, next + kAround + 1, i + kAround + 1});
  }
  const auto mesh = support::MakeMesh(support::Turned(pin, {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  for (const int seed : {3, 16, 30})
    EXPECT_EQ(Click(detection, Form::Fillet, seed, *mesh).triangles.Size(), 2 * kStrips) << seed;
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
  RoundedBlock block;
  const auto addRow = [&](double inset, double z) {
    for (int corner = 0; corner < 4; ++corner)
      for (int i = 0; i <= strips; ++i) {
        const double angle = support::kFullTurn / 4 * (corner + static_cast<double>(i) / strips);
        const double x = (corner == 1 || corner == 2 ? -1 : 1) * (kWidth / 2 - upright),
                     y = (corner < 2 ? 1 : -1) * (kDepth / 2 - upright), reach = upright - inset;
        block.shape.points.push_back({x + reach * std::cos(angle), y + reach * std::sin(angle), z});
      }
  };
  addRow(0, 0);
  for (int j = 0; j <= strips; ++j) {
    const double angle = support::kFullTurn / 4 * j / strips;
    addRow(top * (1 - std::cos(angle)), kHeight - top * (1 - std::sin(angle)));
  }
  auto& triangles = block.shape.triangles;
  for (int row = 0; row <= strips; ++row)
    for (int i = 0; i < around; ++i) {
      const int a = row * around + i + 1, b = row * around + (i + 1) % around + 1;
      triangles.push_back({a, b, b + around});
      triangles.push_back({a, b + around, a + around});
      const int last = static_cast<int>(triangles.size());
      if (row == 0 && i % (strips + 1) != strips)
        for (const int t : {last - 1, last}) block.ofUprights.Append(t);
    }
  block.firstOfTopRound = 2 * around + 1;
  block.lastOfTopRound = static_cast<int>(triangles.size());
  const int lastRow = (strips + 1) * around;
  for (int i = 2; i < around; ++i) {
    triangles.push_back({1, i + 1, i});
    triangles.push_back({lastRow + 1, lastRow + i, lastRow + i + 1});
  }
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

// Every corner is moved along its circle, so that slivers lean on the round and normals tell little.
TEST(DetectPatch, FindsTheWholeRoundOfADiscWithAnUnevenMesh) {
  constexpr double kRadius = 20, kRound = 0.3;
  constexpr int kStrips = 10, kAround = 96;
  Shape disc = MakeDisc(kRadius, kRound, kStrips, kAround);
  std::mt19937 random(1);
  for (VRKMathPoint& p : disc.points) {
    const double share = static_cast<double>(random()) / std::mt19937::max() - 0.5;
    const double angle = 0.8 * share * support::kFullTurn / kAround;
    p = {std::cos(angle) * p.x - std::sin(angle) * p.y, std::sin(angle) * p.x + std::cos(angle) * p.y, p.z};
  }
  const auto mesh = support::MakeMesh(support::Turned(disc, {1, 2, 3}, 0.7));
  VRKRawCollint whole;  // after the end and the edge
  for (int t = 3 * kAround + 1; t <= (3 + 2 * kStrips) * kAround; ++t) whole.Append(t);
  VRKPolyDetectPatch detection;
  for (const int place : {487, 878, 1269}) {  // away from the rims
    const VRKRawCollint found = Click(detection, Form::Fillet, whole[place], *mesh).triangles;
    EXPECT_TRUE(found == whole) << place << ' ' << found.Size();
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

// One row of triangles between faces with triangles as large.
TEST(DetectPatch, FindsATaperBetweenTwoShafts) {
  struct Case {
    int around;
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
    EXPECT_GT(Click(detection, Form::Torus, 48, *mesh).triangles.Size(), 0.9 * mesh->GetNbTriangles())
        << seed;
  }
}

// A hole in a flat plate, whose corners stand a little off the circle: modellers write it as a spline, tools
// that simplify a mesh move them, and single precision does so far from the origin.
TEST(DetectPatch, FindsAHoleWithAnErrorOfItsOwn) {
  constexpr int kAround = 36;
  const std::vector<VRKMathPoint2D> profile{{3.5, 0}, {60, 0}, {60, 4}, {3.5, 4}};
  const Shape plate = support::Revolved(profile, true, kAround);
  VRKRawCollint hole;  // the last side of the profile
  for (int t = 1; t <= 2 * kAround; ++t) hole.Append(6 * kAround + t);
  const auto asSpline = [&](double error) {  // of the radius
    Shape shape = plate;
    for (VRKMathPoint& p : shape.points)
      if (std::hypot(p.x, p.y) < 4) {
        const double factor = 1 + error * std::cos(8 * std::atan2(p.y, p.x));
        p.x *= factor;
        p.y *= factor;
      }
    return support::Turned(shape, {1, 2, 3}, 0.7);
  };
  const Shape stored = support::InSinglePrecision(support::Moved(asSpline(0), {155, 300, 200}));
  for (const Shape& shape : {asSpline(1.5e-4), asSpline(7e-4), stored}) {
    const auto mesh = support::MakeMesh(shape);
    VRKPolyDetectPatch detection;
    EXPECT_EQ(Click(detection, Form::Cylinder, hole[20], *mesh).triangles, hole);
    for (const int type : {Form::Cone, Form::Sphere, Form::Torus})
      EXPECT_EQ(Click(detection, type, hole[20], *mesh).status, E_FAIL) << type;
  }
}

// Five metres away its corners are off by half a thousandth of a millimetre, and lie on more forms by chance.
TEST(DetectPatch, AnswersTheSameFarFromTheOriginInSinglePrecision) {
  const Shape part = support::Turned(support::TurnedPart(), {1, 2, 3}, 0.7);
  const Shape far = support::InSinglePrecision(support::Moved(part, {5000, 3500, 1500}));
  const auto mesh = support::MakeMesh(part), stored = support::MakeMesh(far);
  VRKPolyDetectPatch detection;
  for (const int t : {675, 1349, 2023})
    EXPECT_EQ(Click(detection, Form::Cylinder, t, *stored).triangles,
              Click(detection, Form::Cylinder, t, *mesh).triangles)
        << t;
}

// Its rims lie exactly on the ball, but only nearly on the hole.
TEST(DetectPatch, FindsAHoleThroughABall) {
  constexpr int kAround = 63;
  const double radius = 8, ofBall = 18;
  std::mt19937 random(7);
  std::uniform_real_distribution<double> error(-3e-5, 3e-5);
  Shape hole = support::Tube(radius, 1, kAround, 1);
  for (VRKMathPoint& p : hole.points) {
    const double own = radius + error(random), height = std::sqrt(ofBall * ofBall - own * own);
    p = {p.x * own / radius, p.y * own / radius, p.z > 0.5 ? height : -height};
  }
  const auto mesh = support::MakeMesh(support::Turned(hole, {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  EXPECT_GE(Click(detection, Form::Cylinder, 9, *mesh).triangles.Size(), 0.95 * 2 * kAround);
  EXPECT_EQ(Click(detection, Form::Sphere, 9, *mesh).status, E_FAIL);
}

// Of the triangles that run along the z axis.
double GetUprightArea(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles) {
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

// A cylinder through all corners leans inwards then, and other forms lie nearer.
TEST(DetectPatch, FindsFacetsThatWereCutAtBothEnds) {
  const auto sharpen = [](const Shape& shape) { return support::Sharpened(shape, 8, 0.3, 17); };
  Shape rod = sharpen(support::Moved(support::CappedTube(10, 40, 24, 3), {0, 0, -40}));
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

// All its corners lie on the rod.
TEST(DetectPatch, TakesTheFlatEndOfARodForNoRod) {
  Shape rod = support::Tube(3, 12, 32, 1);
  const int nbTriangles = static_cast<int>(rod.triangles.size());
  std::vector<int> rim;
  for (std::size_t v = 0; v < rod.points.size(); ++v)
    if (rod.points[v].z > 6) rim.push_back(static_cast<int>(v) + 1);
  for (std::size_t i = 2; i < rim.size(); ++i) rod.triangles.push_back({rim[0], rim[i - 1], rim[i]});
  const auto mesh = support::MakeMesh(rod);
  VRKPolyDetectPatch detection;
  EXPECT_EQ(Click(detection, Form::Cylinder, nbTriangles + 12, *mesh).status, E_FAIL);
  EXPECT_EQ(Click(detection, Form::Cylinder, 12, *mesh).triangles.Size(), nbTriangles);
}

struct Section {
  double height;
  std::vector<VRKMathPoint2D> outline;  // convex, with as many corners as the others
};
// The walls between sections, two triangles each in the order of the outline, then both ends.
Shape Bar(const std::vector<Section>& sections) {
  Shape bar;
  const int n = static_cast<int>(sections[0].outline.size());
  for (const auto& [height, outline] : sections)
    for (const VRKMathPoint2D& p : outline) bar.points.push_back({p.x, p.y, height});
  const int top = static_cast<int>(bar.points.size()) - n;
  for (int below = 0; below < top; below += n)
    for (int i = below + 1; i <= below + n; ++i) {
      const int next = i < below + n ? i + 1 : below + 1;
      bar.triangles.insert(bar.triangles.end(), {{i, next, n + next}, {i, n + next, n + i}});
    }
  for (int i = 3; i <= n; ++i)
    bar.triangles.insert(bar.triangles.end(), {{1, i, i - 1}, {top + 1, top + i - 1, top + i}});
  return bar;
}
Shape Bar(const std::vector<VRKMathPoint2D>& outline, double height) {
  return Bar({{0, outline}, {height, outline}});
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

// All corners of the flat lie on the shaft. A chamfer beside it leans as much as it does.
TEST(DetectPatch, LeavesTheFlatOfAShaftOut) {
  for (const int strips : {14, 40})
    for (const double half : {0.45, 0.8}) {  // of the flat, radians
      const auto getSection = [&](double height, double radius) {
        const double end = std::acos(10 * std::cos(half) / radius);
        Section section{height, {}};
        for (int i = 0; i <= strips; ++i) {
          const double angle = end + (2 * VRKPI - 2 * end) * i / strips;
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

// The facet on top of a pipe goes on in one plane through the bend behind it.
TEST(DetectPatch, KeepsTheFacetsOfAPipeThatGoOnInItsBend) {
  constexpr int kAround = 14, kAlongBend = 9;
  const double start = VRKPI / 2 - VRKPI / kAround;
  const Shape bend = support::Torus(20, 5, kAlongBend, kAround, VRKPI / 2, start, start + 2 * VRKPI),
              upright = support::Turned(support::Tube(5, 30, kAround, 1), {0, 0, 1}, start),
              pipe = support::Moved(support::Turned(upright, {1, 0, 0}, VRKPI / 2), {20, 0, 0});
  const auto mesh = support::MakeMesh(support::Welded(support::Joined(pipe, bend)));
  VRKPolyDetectPatch detection;
  EXPECT_GE(Click(detection, Form::Cylinder, 9, *mesh).triangles.Size(), 2 * kAround);
  EXPECT_EQ(Click(detection, Form::Torus, 2 * kAround + 9, *mesh).triangles.Size(), 2 * kAround * kAlongBend);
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

// Strips across their faces lie on other forms to the tolerance, but not exactly.
TEST(DetectPatch, TakesNoStripOfAnotherFormForAnAnswer) {
  for (const bool isRounded : {false, true}) {
    support::Shape torus = support::Torus(20, 5, 60, 40), ball = support::Icosphere(10, 3);
    for (support::Shape* shape : {&torus, &ball})
      for (VRKMathPoint& p : shape->points)
        if (isRounded)
          p = {std::round(1e4 * p.x) / 1e4, std::round(1e4 * p.y) / 1e4, std::round(1e4 * p.z) / 1e4};
    const auto ring = support::MakeMesh(torus), sphere = support::MakeMesh(ball);
    for (const int type : {Form::Cylinder, Form::Cone, Form::Sphere, Form::Torus}) {
      VRKPolyDetectPatch detection;
      EXPECT_EQ(Click(detection, type, 777, *ring).triangles.Size(),
                type == Form::Torus ? ring->GetNbTriangles() : 0)
          << type << isRounded;
      EXPECT_EQ(Click(detection, type, 777, *sphere).triangles.Size(),
                type == Form::Sphere ? sphere->GetNbTriangles() : 0)
          << type << isRounded;
    }
  }
}

// Within its noise a strip across a face lies on other forms as well; the whole face does not.
TEST(DetectPatch, TakesNoStripOfAnotherFormOnANoisyPart) {
  const struct {
    int type;
    Shape shape;
  } faces[] = {{Form::Torus, support::Torus(20, 5, 60, 40)}, {Form::Cone, support::Cone(20, 8, 25, 72, 20)}};
  for (const auto& face : faces) {
    const auto mesh = support::MakeMesh(support::WithNoise(face.shape, 0.01, 5));
    VRKPolyDetectPatch detection;
    for (const int type : {Form::Cylinder, Form::Cone, Form::Sphere, Form::Torus})
      for (const int seed : {777, 1401}) {
        const int count = Click(detection, type, seed, *mesh).triangles.Size();
        if (type == face.type)
          EXPECT_GE(count, 0.95 * mesh->GetNbTriangles()) << type << ' ' << seed;
        else
          EXPECT_EQ(count, 0) << face.type << " as " << type << ' ' << seed;
      }
  }
}

TEST(DetectPatch, TakesNoPieceOfANoisyRingForAPipe) {
  const auto ring = support::MakeMesh(support::WithNoise(support::Torus(20, 2, 60, 12), 0.01, 0));
  for (const int seed : {7, 367, 727, 1087}) {
    VRKPolyDetectPatch detection;
    EXPECT_LT(Click(detection, Form::Cylinder, seed, *ring).status, 0) << seed;
  }
}

// A narrow chamfer lies near a wide cylinder, ball and torus, but on none of them. Noise may cost a corner.
TEST(DetectPatch, TakesNoChamferForAnotherForm) {
  for (const double turn : {1.0, 1.5, 3.0}) {
    const Shape chamfer = support::Cone(30, 27, std::sqrt(3.0), 24, 2, turn);
    const auto mesh = support::MakeMesh(support::WithNoise(chamfer, 0.0001, 3));
    VRKPolyDetectPatch detection;
    EXPECT_GE(Click(detection, Form::Cone, 48, *mesh).triangles.Size(), 0.95 * mesh->GetNbTriangles())
        << turn;
    for (const int type : {Form::Cylinder, Form::Sphere, Form::Torus})
      EXPECT_EQ(Click(detection, type, 48, *mesh).status, E_FAIL) << turn << ' ' << type;
  }
}

// Noise and dents bend a plane in every way, but none of them all over.
TEST(DetectPatch, TakesNoDentedPlaneForAWideForm) {
  std::mt19937 random(3);
  for (int plate = 0; plate < 10; ++plate) {
    Shape shape = support::WithNoise(support::Patch(40, 30, 20, 20), 0.01 * (plate % 5), 7 + plate);
    for (int dent = 0; dent < 4; ++dent) shape.points[random() % shape.points.size()].z += 0.4;
    const auto mesh = support::MakeMesh(support::Turned(shape, {1, 2, 3}, 0.7));
    for (const int type : std::vector<int>{Form::Cylinder, Form::Cone, Form::Sphere}) {
      VRKPolyDetectPatch detection;
      const int seed = 1 + static_cast<int>(random() % 800);
      const Clicked found = Click(detection, type, seed, *mesh);
      EXPECT_LT(found.triangles.Size(), 100) << plate << ' ' << type << ' ' << seed;  // a dent may have one
    }
  }
}

// A few triangles of a noisy plane lie near many forms.
TEST(DetectPatch, TakesNoNoiseForAForm) {
  const auto sheet = support::MakeMesh(support::WithNoise(support::Patch(40, 40, 40, 40), 0.2, 3));
  VRKPolyDetectPatch detection;
  for (int seed = 500; seed < 2700; seed += 240) {
    VRKPolyIntegerSetPartition partition;
    VRKPolySegmentLayer layer;
    EXPECT_EQ(detection.Run(Form::Cylinder, seed, *sheet, partition, layer), E_FAIL) << seed;
  }
}

// A bend of three degrees ends a plane on a part, but not one on a scan.
TEST(DetectPatch, FindsTheSameFaceAfterARunOnAScan) {
  Shape roof = support::Patch(60, 40, 60, 40);
  for (VRKMathPoint& p : roof.points) p.z -= std::tan(3 * VRKPI / 180) * std::max(p.x - 30, 0.0);
  const auto part = support::MakeMesh(roof), scan = support::MakeMesh(support::WithNoise(roof, 0.05, 1));
  VRKPolyDetectPatch detection;
  detection.SetToleranceDigit(5);
  const VRKRawCollint before = Click(detection, Form::Plane, 1, *part).triangles;
  EXPECT_EQ(before.Size(), part->GetNbTriangles() / 2);
  for (const int type : {Form::Plane, Form::Cylinder}) {
    VRKRawCollint triangles;
    Form form;
    detection.RunDigit(type, 1, *scan, triangles, form);
    EXPECT_EQ(Click(detection, Form::Plane, 1, *part).triangles, before) << type;
  }
}

TEST(DetectPatch, KeepsImposedValuesToTheirForm) {
  const auto tube = support::MakeMesh(support::CappedTube(10, 40, 72, 20));
  VRKPolyDetectPatch detection;
  detection.FixedConstraintsForSphere(VRKMathPoint{1, 2, 3});  // says nothing about cylinders
  VRKMathPoint point;
  VRKMathVector axis;
  double radius = 0;
  ASSERT_TRUE(Click(detection, Form::Cylinder, 1441, *tube).form.GetCylinderParameters(point, axis, radius));
  EXPECT_NEAR(radius, 10, 1e-6);

  detection.FixedConstraintsForCylinder({0, 0, 5}, VRKMathPoint{0.1, 0, 7});
  const VRKPolyDetectPatch copy = detection;
  VRKPolyDetectPatch another;
  another = copy;
  ASSERT_TRUE(Click(another, Form::Cylinder, 1441, *tube).form.GetCylinderParameters(point, axis, radius));
  EXPECT_NEAR(Cross(VRKMathPoint{0.1, 0, 7} - point, axis).Norm(), 0, 1e-9);
  EXPECT_EQ(FoldedAngle(axis, {0, 0, 1}), 0);

  // A unit vector counts however coarse the resolution is.
  VRKPolyDetectPatch coarse(VRKTolerance(1));
  coarse.FixedConstraintsForCylinder({0.6, 0, 0.8}, 0.0);
  EXPECT_EQ(Click(coarse, Form::Cylinder, 1441, *tube).status, E_FAIL);
}

TEST(DetectPatch, TakesImposedPointsOnlyWhereTheySuit) {
  // The middles of its triangles lie 2 mm inside the cylinder.
  const auto coarse = support::MakeMesh(support::CappedTube(100, 40, 16, 4));
  VRKPolyDetectPatch detection;
  detection.FixedConstraintsForCylinder({0, 0, 1}, VRKMathPoint{0, 0, 3});
  EXPECT_EQ(Click(detection, Form::Cylinder, 81, *coarse).triangles.Size(), 2 * 16 * 4);

  // Whatever the unit is.
  for (const double unit : {1.0, 1 / 25.4, 0.001}) {
    const auto ball = support::MakeMesh(support::Scaled(support::Icosphere(10, 3), unit));
    detection.FixedConstraintsForSphere(VRKMathPoint{0.1 * unit, 0, 0});
    const Clicked found = Click(detection, Form::Sphere, 100, *ball);
    EXPECT_EQ(found.triangles.Size(), ball->GetNbTriangles());
    VRKMathPoint centre;
    double radius = 0;
    ASSERT_TRUE(found.form.GetSphereParameters(centre, radius));
    EXPECT_EQ(centre.x, 0.1 * unit);
    detection.FixedConstraintsForSphere(VRKMathPoint{unit, 0, 0});
    EXPECT_EQ(Click(detection, Form::Sphere, 100, *ball).status, E_FAIL);

    const auto pipe = support::MakeMesh(support::Scaled(support::CappedTube(10, 40, 72, 20), unit));
    for (const double off : {0.1, 1.0}) {
      detection.FixedConstraintsForCylinder({0, 0, 1}, VRKMathPoint{off * unit, 0, 0});
      EXPECT_EQ(Click(detection, Form::Cylinder, 1441, *pipe).status, off == 0.1 ? S_OK : E_FAIL);
    }
  }
}

// The corners of a shallow face lie near very different forms.
TEST(DetectPatch, RefusesWrongImposedValuesOnShallowFaces) {
  const auto disc = support::MakeMesh(support::CappedTube(10, 1, 48, 1));
  VRKPolyDetectPatch detection;
  for (const auto& [degrees, status] : {std::pair{1.0, S_OK}, {5.0, E_FAIL}}) {
    const double lean = degrees / VRKRadianToDegree;
    detection.FixedConstraintsForCylinder({std::sin(lean), 0, std::cos(lean)}, 0.0);
    EXPECT_EQ(Click(detection, Form::Cylinder, 60, *disc).status, status) << degrees;
  }

  constexpr int kRows = 8;
  std::vector<VRKMathPoint2D> profile;
  for (int i = kRows; i >= 0; --i) {
    const double angle = VRKPI / 6 * i / kRows;
    profile.push_back({10 * std::sin(angle), 10 * std::cos(angle)});
  }
  const auto dome = support::MakeMesh(support::Revolved(profile, false, 36));
  for (const auto& [off, status] : {std::pair{0.01, S_OK}, {0.2, E_FAIL}}) {  // of the radius
    detection.FixedConstraintsForSphere(10 * (1 + off));
    EXPECT_EQ(Click(detection, Form::Sphere, 100, *dome).status, status) << off;
    detection.FixedConstraintsForSphere(VRKMathPoint{0, 0, -10 * off});
    EXPECT_EQ(Click(detection, Form::Sphere, 100, *dome).status, status) << off;
  }
}

}  // namespace
