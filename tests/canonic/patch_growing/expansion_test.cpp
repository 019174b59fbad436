/*
 * Grows patches of triangles from one seed triangle on generated meshes and checks that they cover
 * the face the seed lies in, exactly on clean meshes and nearly on noisy ones, with the radii the
 * shape was built from. Typically a test builds a Shape, works out the expected triangle numbers
 * from its exact coordinates, and only then turns, moves or roughens it, which relies on those
 * steps keeping the numbers. Triangle and corner numbers count from 1 while the vectors of a Shape
 * count from 0, hence the many shifts by one. Speed tests compare two processor times with each
 * other.
 */
#include "patch_growing/expansion.h"

#include <gtest/gtest.h>

#include <ctime>
#include <functional>

#include "growth/expansion_run.h"
#include "growth_on_parts/answer_check.h"
#include "kernels/form_record.h"
#include "mesh/facet_geometry.h"
#include "support/shapes.h"
#include "support/tally.h"

namespace {

using Form = VRKPolyGeometricForm;
using support::Shape;

// A turned part between two flat ends, whose side is cut so often along the given profile.
Shape MakeTurned(int along, const std::function<VRKMathPoint2D(double)>& profileAt) {
  // The profile starts and ends on the axis, at the heights of its first and last points off it,
  // so that revolving it closes the part with two flat discs.
  std::vector<VRKMathPoint2D> profile{{0, profileAt(0).y}};
  // Both ends are included: 20 cuts give 21 points and so 20 bands, with t running from 0 to
  // exactly 1.
  for (int i = 0; i <= along; ++i) profile.push_back(profileAt(static_cast<double>(i) / along));
  profile.push_back({0, profileAt(1).y});
  return support::Revolved(profile, false, 72);
}

// Numbers of the triangles that do not lie in one of the flat ends, which a torus has not.
VRKRawCollint FindSide(const Shape& shape, int type) {
  if (type == Form::Torus) return VRKRawCollint(support::NumberFrom1(shape.triangles.size()));
  VRKRawCollint side;
  // A triangle belongs to a flat end when its three corners have one height. That holds only while
  // the axis is upright and the points are exact, so this must be given the shape before it is
  // turned or given noise.
  for (std::size_t t = 0; t < shape.triangles.size(); ++t) {
    const auto [a, b, c] = shape.triangles[t];
    const double z = shape.points[a - 1].z;
    const auto isLevel = [&](int v) { return std::abs(shape.points[v - 1].z - z) < 1e-9; };
    if (!isLevel(b) || !isLevel(c)) side.Append(static_cast<int>(t) + 1);
  }
  return side;
}

// Takes its argument by value, so the patch itself keeps its order. The expected lists are built
// in ascending order, which lets a plain comparison of the two tell whether they hold the same
// triangles.
VRKRawCollint Sorted(VRKRawCollint numbers) {
  numbers.QuickSort();
  return numbers;
}

struct Case {
  const char* name;
  int type;
  Shape shape;
  // A torus has the radius of its tube first and that of its ring second; a cylinder or a sphere
  // has 0 as the second.
  FormRadii radii;  // of a cone: at the ends, the larger one first
};
std::vector<Case> MakeCases() {
  const double quarter = support::kFullTurn / 4;
  return {
      {"cylinder",
       Form::Cylinder,
       MakeTurned(20,
                  [](double t) {
                    // Constant radius, so the side is a cylinder of height 40 between the two
                    // discs.
                    return VRKMathPoint2D{10, 40 * t};
                  }),
       {10, 0}},
      {"cone",
       Form::Cone,
       MakeTurned(20,
                  [](double t) {
                    // The radius falls from 10 to 4 over the height of 40, which gives the two
                    // radii expected below.
                    return VRKMathPoint2D{10 - 6 * t, 40 * t};
                  }),
       {10, 4}},
      {"sphere",
       Form::Sphere,
       MakeTurned(20,
                  [&](double t) {
                    // Runs from 0.6 of a quarter turn below the equator to 0.8 above it, that is
                    // from -54 to 72 degrees. The poles are cut off by flat ends of different
                    // size, so the zone is not symmetric.
                    const double latitude = quarter * (1.4 * t - 0.6);
                    return VRKMathPoint2D{10 * std::cos(latitude), 10 * std::sin(latitude)};
                  }),
       {10, 0}},
      {"torus", Form::Torus, support::Torus(20, 5, 40, 24, 3), {5, 20}},
  };
}

TEST(ExpandPatch, FindsExactlyTheFaceOfATriangle) {
  for (const Case& given : MakeCases())
    for (const bool isMoved : {false, true}) {
      // Taken from the shape as built, since the test for level corners would fail on the turned
      // one.
      const VRKRawCollint side = FindSide(given.shape, given.type);
      // The second round turns the part about a skew axis and puts it far from the origin, where
      // coordinates have fewer digits left for the shape itself; the radii must still come out
      // within 1e-6.
      const Shape placed =
          isMoved ? support::Moved(support::Turned(given.shape, {1, 2, 3}, 0.7), {1e4, -2e4, 5e3})
                  : given.shape;
      const auto mesh = support::MakeMesh(placed);
      // The list counts from 1, so place 1 is a triangle at the rim. For the cylinder, with 20
      // bands of 72 cells and two triangles each, the side has 2880 triangles and the places are
      // 1, 960 and 1447.
      for (const int place : {1, side.Size() / 3, side.Size() / 2 + 7}) {
        SCOPED_TRACE(testing::Message() << given.name << ' ' << isMoved << ' ' << place);
        const auto patch = ExpandPatch(*mesh, given.type, side[place], {});
        // Leaves the test at once when there is no patch, because the lines below dereference it.
        ASSERT_TRUE(patch);
        EXPECT_EQ(Sorted(patch->triangles), side);
        EXPECT_EQ(GetRecordType(patch->form), given.type);
        EXPECT_NEAR(GetRadii(patch->form).first, given.radii.first, 1e-6);
        EXPECT_NEAR(GetRadii(patch->form).second, given.radii.second, 1e-6);
      }
    }
}

// Bevelled round its top: the flats cut the cone off, so its triangles differ much in size.
Shape BevelledNut() {
  // The slope is measured from the level top, 25 degrees downwards; kFlat is the distance from the
  // axis to the middle of a flat.
  constexpr double kFlat = 10, kInner = 9.7, kSlope = 25 / VRKRadianToDegree, kSixth = support::kFullTurn / 6;
  std::vector<VRKMathPoint2D> profile{{0, 0}};
  // Five rings at radii 9.7, 9.95, 10.2, 10.45 and 10.7 will become the bevel; the innermost one
  // stays the edge of the level top.
  for (int i = 0; i <= 4; ++i) profile.push_back({kInner + i / 4.0, 0});
  profile.push_back({kInner + 1, -10});
  profile.push_back({0, -10});
  Shape nut = support::Revolved(profile, false, 48);
  for (VRKMathPoint& p : nut.points) {
    const double radius = std::hypot(p.x, p.y), angle = std::atan2(p.y, p.x);
    // The centre points and the ring at 9.7 keep their places, which leaves the inner edge of the
    // bevel a circle.
    if (radius < kInner + 1e-6) continue;
    // Distance from the axis to the hexagon in this direction. Taking off the nearest sixth of a
    // turn leaves at most 30 degrees: in the middle of a flat this gives 10, at a corner 10 / cos
    // 30 = 11.55.
    const double outer = kFlat / std::cos(angle - kSixth * std::round(angle / kSixth));
    // The rings span a width of 1, which is stretched here to reach the hexagon: by 0.3 in the
    // middle of a flat and by 1.85 at a corner. Hence the great difference in size between the
    // triangles.
    const double moved = kInner + (radius - kInner) * (outer - kInner);
    // The bottom stays at -10. On top the height falls in proportion to the new radius, so that
    // the corners lie on one cone however far each was moved: by 0.14 at the middle of a flat and
    // by 0.86 at a corner.
    p = {moved * std::cos(angle), moved * std::sin(angle),
         p.z < -5 ? p.z : -std::tan(kSlope) * (moved - kInner)};
  }
  return nut;
}

TEST(ExpandPatch, FindsABevelFromAllAroundIt) {
  const auto mesh = support::MakeMesh(BevelledNut());
  VRKRawCollint bevel;
  for (const int t : mesh->GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = mesh->GetTrianglePositions(t);
    // The height of the unit normal tells the faces apart: 1 on the level ends, 0 on the upright
    // flats and cos 25 = 0.906 on the bevel.
    const double rise = std::abs(Cross(p[1] - p[0], p[2] - p[0]).Normalized().z);
    if (rise > 0.5 && rise < 0.999) bevel.Append(t);
  }
  // With 4 bands of 48 cells the bevel has 384 triangles, so this starts from 24 of them, spread
  // over wide and narrow places.
  for (int place = 2; place <= bevel.Size(); place += 16) {
    const int seed = bevel[place];
    const auto patch = ExpandPatch(*mesh, Form::Cone, seed, {});
    ASSERT_TRUE(patch) << seed;
    EXPECT_EQ(Sorted(patch->triangles), bevel) << seed;
  }
}

TEST(ExpandPatch, EndsOnADimpledCylinder) {
  Shape shape = MakeTurned(20, [](double t) { return VRKMathPoint2D{10, 40 * t}; });
  const VRKRawCollint side = FindSide(shape, Form::Cylinder);
  // The side holds triangle numbers from 1, so one is taken off to index the vector; the corner
  // found is again a number from 1.
  const int dimple = shape.triangles[side[side.Size() / 2] - 1][0];
  VRKMathPoint& pushed = shape.points[dimple - 1];
  // Pushes the corner in from radius 10 to 9.5 at the same height, so that just the triangles
  // meeting there leave the cylinder.
  pushed = {0.95 * pushed.x, 0.95 * pushed.y, pushed.z};
  const auto mesh = support::MakeMesh(shape);
  const auto patch = ExpandPatch(*mesh, Form::Cylinder, side[5], {});
  ASSERT_TRUE(patch);
  // Six triangles meet at a corner inside a grid of cells that are split along the same diagonal.
  // The growth may leave these out, but it must go on round the dimple and keep the radius
  // unspoilt by it.
  EXPECT_GE(patch->triangles.Size(), side.Size() - 6);
  EXPECT_LE(patch->triangles.Size(), side.Size());
  EXPECT_NEAR(GetRadii(patch->form).first, 10, 0.001);
}

TEST(ExpandPatch, KeepsImposedValues) {
  // A copy, as the vector it comes from is gone after this line.
  const Case cylinder = MakeCases()[0];
  const auto mesh = support::MakeMesh(cylinder.shape);
  const VRKRawCollint side = FindSide(cylinder.shape, cylinder.type);
  for (const bool hasAxis : {false, true})
    for (const double radius : {0.0, 10.0}) {
      ExpansionSettings settings;
      // Its length is 3 on purpose: the result must be the same as for a unit vector.
      if (hasAxis) settings.axis = {0, 0, 3};
      settings.radius1 = radius;
      const auto patch = ExpandPatch(*mesh, Form::Cylinder, side[77], settings);
      ASSERT_TRUE(patch) << hasAxis << radius;
      EXPECT_EQ(Sorted(patch->triangles), side) << hasAxis << radius;
      EXPECT_NEAR(GetRadii(patch->form).first, 10, 1e-6);
    }
}

// Strips of the face would suit them.
TEST(ExpandPatch, RefusesImposedValuesThatContradictTheFace) {
  const Shape pipe = support::CappedTube(10, 40, 126, 80);
  const VRKRawCollint side = FindSide(pipe, Form::Cylinder);
  // Both meshes share their triangle numbers, so the side found on the exact pipe serves for the
  // scan too.
  const auto part = support::MakeMesh(pipe), scan = support::MakeMesh(support::WithNoise(pipe, 0.08, 3));
  for (const bool isScan : {false, true}) {
    const auto grow = [&](const VRKMathVector& axis, double radius) {
      ExpansionSettings settings;
      if (isScan) settings.scan.emplace().tolerance = 0.25;
      settings.axis = axis;
      settings.radius1 = radius;
      const auto patch = ExpandPatch(isScan ? *scan : *part, Form::Cylinder, side[777], settings);
      // A refusal counts as 0 triangles, which lets one comparison cover both outcomes.
      return patch ? patch->triangles.Size() : 0;
    };
    // A value slightly beside the true radius of 10 is still accepted, and the patch must then
    // cover the face and not just a strip of it.
    EXPECT_GT(grow({}, 10.1), 0.9 * side.Size());  // as measured on the part
    // These are off by 1 or more, far beyond the scan tolerance of 0.25, so there must be no
    // patch, not even a small one.
    for (const double radius : {7.0, 9.0, 11.0, 13.0, 20.0}) EXPECT_EQ(grow({}, radius), 0) << radius;
    // This axis leans by about 5.7 degrees from that of the pipe; the radius is left free, so the
    // axis alone has to cause the refusal.
    EXPECT_EQ(grow({1, 0, 10}, 0), 0);
  }
}

// The strip round such a triangle is so narrow that almost any cone goes through it.
TEST(ExpandPatch, FindsAConeFromItsNarrowestTriangles) {
  constexpr int kColumns = 100, kRows = 100;
  constexpr double kGrowth = 1.06;  // of the width from one column to the next
  Shape cone;
  for (int i = 0; i <= kColumns; ++i)
    for (int j = 0; j <= kRows; ++j) {
      // Sums up the growing widths, scaled to a turn of 2.5 in all. The first column takes 0.00044
      // of it, about 0.018 at radius 40, where a row is 0.65 high along the slope; the last column
      // is some 320 times as wide as the first.
      const double turn = 2.5 * (std::pow(kGrowth, i) - 1) / (std::pow(kGrowth, kColumns) - 1);
      const double height = static_cast<double>(j) / kRows, radius = 40 - 25 * height;
      cone.points.emplace_back(radius * std::cos(turn), radius * std::sin(turn), 60 * height);
      // The last column and the last row have points but no cell of their own beyond them.
      if (i == kColumns || j == kRows) continue;
      // Points are numbered column by column, with kRows + 1 in each, so b is the neighbour of a
      // in the next column. It may not have been added yet, which does no harm as only its number
      // is stored.
      const int a = i * (kRows + 1) + j + 1, b = a + kRows + 1;
      cone.triangles.push_back({a, b, b + 1});
      cone.triangles.push_back({a, b + 1, a + 1});
    }
  const auto mesh = support::MakeMesh(support::Turned(cone, {1, 2, 3}, 0.7));
  // A column has 200 triangles, so 20 and 100 lie in the first and narrowest one and 333 in the
  // second.
  for (const int seed : {20, 100, 333}) {
    const auto patch = ExpandPatch(*mesh, Form::Cone, seed, {});
    ASSERT_TRUE(patch) << seed;
    // The sheet has no ends or other faces, so the patch must be the entire mesh.
    EXPECT_EQ(patch->triangles.Size(), mesh->GetNbTriangles()) << seed;
    EXPECT_NEAR(GetRadii(patch->form).first, 40, 1e-6) << seed;
  }
}

// The strips of the round are slivers, and the first one lies a few millionths off the plane.
TEST(GetFlatRegion, EndsWhereAFineRoundBegins) {
  constexpr int kStrips = 8;
  constexpr double kRadius = 0.5, kTurn = 0.6 / VRKRadianToDegree;  // of each strip
  Shape sheet = support::Patch(kStrips + 1, 20, kStrips + 1, 1);
  for (VRKMathPoint& p : sheet.points) {
    const double angle = std::max(p.x - 1, 0.0) * kTurn;
    // The first column of points moves out to x = -10 at the height of the second, which makes the
    // first cell a plane 10 wide. From the second column on, the points follow the round in steps
    // of 0.6 degrees, each strip being about 0.005 wide and 20 long.
    p = {p.x < 0.5 ? -10 : kRadius * std::sin(angle), p.y, kRadius * std::cos(angle)};
  }
  const auto mesh = support::MakeMesh(sheet);
  ExpansionRun run(*mesh, Form::Cylinder, 1, {});
  // The flat cell was split into triangles 1 and 2; triangle 3 already belongs to the round.
  EXPECT_EQ(GetFlatRegion(run, 1).triangles, VRKRawCollint({1, 2}));
}

// A hole with a round at its end nearly lies on a ball, and so on tori whose axis may lean: round such an
// axis each corner has a circle of its own.
TEST(IsAnswer, RefusesATorusThatIsNearlyABall) {
  const TorusValues leaning{{0, 0, 0}, VRKMathVector{0.1, 0, 1}.Normalized(), 3.5, 0.02};
  std::vector<VRKMathPoint2D> profile;
  // The heights give three rings of points on a ball of radius 3.5 about the origin, close to its
  // equator.
  for (const double z : {-0.05, 0.05, 0.12}) profile.push_back({std::sqrt(3.5 * 3.5 - z * z), z});
  Shape zone = support::Revolved(profile, false, 48);
  for (VRKMathPoint& p : zone.points) {
    // Moves each corner exactly onto the leaning torus: the part of its offset square to the axis
    // points to the nearest place on the ring, and the corner is then set at the tube radius from
    // there. So the distances of the corners give no ground for a refusal; it must come from
    // elsewhere.
    const VRKMathVector fromCentre = p - leaning.centre;
    const VRKMathVector outward = fromCentre - Dot(fromCentre, leaning.axis) * leaning.axis;
    const VRKMathPoint onRing = leaning.centre + leaning.major * outward.Normalized();
    p = onRing + leaning.minor * (p - onRing).Normalized();
  }
  const auto mesh = support::MakeMesh(zone);
  ExpansionRun run(*mesh, Form::Torus, 1, {});
  const VRKRawCollint all(support::NumberFrom1(zone.triangles.size()));
  EXPECT_FALSE(IsAnswer(run, {OrderedNumbers(all), leaning}));
}

// Its triangles are wider than the tube, but its corners leave no other torus.
TEST(ExpandPatch, FindsACoarseUnevenTorus) {
  constexpr int kAlong = 20, kRound = 6;
  constexpr double kTurn = support::kFullTurn / 6, kRing = 83, kTube = 2.5;
  Shape bend = support::Torus(kRing, kTube, kAlong, kRound, kTurn);
  // The shifts come from sines of the index, so they look irregular but are the same in each run.
  for (std::size_t i = 0; i < bend.points.size(); ++i) {  // shift the corners along the tube and round it
    VRKMathPoint& p = bend.points[i];
    // At most 0.2 of a step along the tube and 0.4 of a step round it. Two neighbours can thus
    // approach each other by 0.8 of a step at most and never change places.
    const double along = std::atan2(p.y, p.x) + 0.2 * kTurn / kAlong * std::sin(7.0 * i);
    const double round =
        std::atan2(p.z, std::hypot(p.x, p.y) - kRing) + 0.4 * support::kFullTurn / kRound * std::sin(5.0 * i);
    // Each corner is set anew from its two angles, so despite the shifts it lies exactly on the
    // torus and the radii can be asked for within small limits.
    const double radius = kRing + kTube * std::cos(round);
    p = {radius * std::cos(along), radius * std::sin(along), kTube * std::sin(round)};
  }
  const auto mesh = support::MakeMesh(bend);
  const auto patch = ExpandPatch(*mesh, Form::Torus, mesh->GetNbTriangles() / 2, {});
  ASSERT_TRUE(patch);
  EXPECT_EQ(patch->triangles.Size(), mesh->GetNbTriangles());
  EXPECT_NEAR(GetRadii(patch->form).first, kTube, 1e-5);
  EXPECT_NEAR(GetRadii(patch->form).second, kRing, 1e-3);
}

TEST(ExpandPatch, StopsWhereATangentFaceBegins) {
  constexpr int kRows = 4, kSteps = 40;  // of the pipe and of the round over its end
  std::vector<VRKMathPoint2D> profile{{0, 0}};
  // Stops before the upper rim at height 20, which the round adds as its own first point at angle
  // 0; otherwise that point would be in the profile twice.
  for (int i = 0; i < kRows; ++i) profile.push_back({10, 5.0 * i});
  for (int i = 0; i <= kSteps; ++i) {
    const double angle = support::kFullTurn / 4 * i / kSteps;
    profile.push_back({9.5 + 0.5 * std::cos(angle), 5.0 * kRows + 0.5 * std::sin(angle)});
  }
  profile.push_back({0, 5.0 * kRows + 0.5});
  const Shape shape = support::Revolved(profile, false, 72);
  const auto mesh = support::MakeMesh(support::Turned(shape, {1, 2, 3}, 0.7));
  VRKRawCollint pipe;
  for (std::size_t t = 0; t < shape.triangles.size(); ++t) {
    const auto& corners = shape.triangles[t];
    // The first step of the round already has its upper corners at radius 9.9996, so the limit of
    // 1e-9 parts it from the pipe. That leaves 4 rows of 72 cells, 576 triangles, judged on the
    // shape before it is turned.
    if (std::all_of(corners.begin(), corners.end(), [&](int v) {
          const VRKMathPoint& p = shape.points[v - 1];
          return std::hypot(p.x, p.y) > 10 - 1e-9;
        }))
      pipe.Append(static_cast<int>(t) + 1);
  }
  const auto patch = ExpandPatch(*mesh, Form::Cylinder, pipe[100], {});
  ASSERT_TRUE(patch);
  EXPECT_EQ(Sorted(patch->triangles), pipe);
  EXPECT_NEAR(GetRadii(patch->form).first, 10, 1e-6);
}

// Noise of a sixth of an edge; seeds lie far apart on the form.
TEST(ExpandPatch, FindsFormsOnAScan) {
  std::vector<Case> cases = MakeCases();
  // These two get finer meshes of about 20000 triangles each, with edges near 0.5; the cone and
  // the sphere keep theirs of about 3000.
  cases[0].shape = support::CappedTube(10, 40, 126, 80);
  cases[3].shape = support::Torus(20, 5, 200, 50);
  support::Tally tally;
  for (const Case& given : cases) {
    const VRKRawCollint side = FindSide(given.shape, given.type);
    const bool isLarge = given.shape.triangles.size() > 10000;
    const double edge = isLarge ? 0.5 : 0.9;
    ExpansionSettings settings;
    // Half an edge is three times the noise, which is a sixth of an edge.
    settings.scan.emplace().tolerance = edge / 2;
    // The large shapes get 2 draws and the small ones 7, which makes 18 results in all; the share
    // of 0.7 asked for below thus needs 13 good ones.
    for (std::uint32_t draw = 0; draw < (isLarge ? 2u : 7u); ++draw) {
      const auto mesh = support::MakeMesh(support::WithNoise(given.shape, edge / 6, draw));
      const int seed = side[draw % 2 == 0 ? side.Size() / 3 : side.Size() / 2 + 63];
      SCOPED_TRACE(testing::Message() << given.name << ' ' << draw);
      // The same seed and mesh are grown twice, first without and then with cleaning, so that the
      // two results can be compared.
      settings.scan->cleanResult = false;
      const auto patch = ExpandPatch(*mesh, given.type, seed, settings);
      settings.scan->cleanResult = true;
      const auto clean = ExpandPatch(*mesh, given.type, seed, settings);
      ASSERT_TRUE(patch && clean);
      const auto [r, s] = GetRadii(patch->form);
      const int nbOfSide = VRKRawCollint::Intersection(patch->triangles, side).Size();
      const int nbOfOthers =
          mesh->GetNbTriangles() - side.Size();  // in some draws a ball takes a flat end in
      // A result counts as good if both radii are within 0.05, more than 94% of the side is found
      // and at most 1% of the other triangles are taken in. The torus has no others, so there none
      // is allowed. Cleaning may only make the patch smaller, and must leave more than 90% of the
      // side.
      tally.Add(std::abs(r - given.radii.first) < 0.05 && std::abs(s - given.radii.second) < 0.05 &&
                    nbOfSide > 0.94 * side.Size() &&
                    patch->triangles.Size() - nbOfSide <= 0.01 * nbOfOthers &&
                    clean->triangles.Size() <= patch->triangles.Size() &&
                    clean->triangles.Size() > 0.9 * side.Size(),
                given.name + std::to_string(draw));
    }
  }
  EXPECT_GE(tally.GetShare(), 0.7) << tally.GetMissed();
}

// A band between the ends of a wide tube, on a scan and on a clean mesh.
TEST(ExpandPatch, StaysBetweenDeactivatedTriangles) {
  const Shape tube = support::Tube(100, 60, 600, 60);
  const auto mesh = support::MakeMesh(support::WithNoise(tube, 0.05, 5));
  VRKMapOfIntToInt deactivated;
  VRKRawCollint band;
  for (const int t : mesh->GetTriangleIterator()) {
    const double height = VRKFacetCentroid(mesh->GetTrianglePositions(t)).z - 30;
    // Rows are 1 high, so centroids lie a third of a row from its rims: at 3.67 from the middle
    // inside the band and at 4.33 outside it. The limit of 4 is over 0.3 from both, more than the
    // noise of 0.05 shifts them, so one band serves for both meshes.
    if (std::abs(height) > 4)
      deactivated.Insert(t, 1);
    else
      band.Append(t);
  }
  for (const bool isScan : {false, true}) {
    ExpansionSettings settings;
    // Only the address is stored, so the map has to outlive the calls that use these settings.
    settings.deactivatedTriangles = &deactivated;
    if (isScan) settings.scan.emplace().tolerance = 0.2;
    const auto clean = support::MakeMesh(tube);
    const auto patch = ExpandPatch(isScan ? *mesh : *clean, Form::Cylinder, band[band.Size() / 2], settings);
    ASSERT_TRUE(patch) << isScan;
    EXPECT_EQ(Sorted(patch->triangles), band) << isScan;
    EXPECT_NEAR(GetRadii(patch->form).first, 100, 0.02);
  }
}

// A ring of them round a form: from beside it the growth must not get to the other side.
TEST(ExpandPatch, DoesNotJumpOverDeactivatedTriangles) {
  for (const auto& [type, shape, height] : {std::tuple{Form::Sphere, support::Icosphere(10, 4), 0.3},
                                            std::tuple{Form::Cone, support::Cone(10, 4, 40, 72, 40), 20.3}}) {
    const auto mesh = support::MakeMesh(shape);
    const auto getHeight = [&](int t) { return VRKFacetCentroid(mesh->GetTrianglePositions(t)).z - height; };
    VRKMapOfIntToInt ring;
    VRKRawCollint below;
    for (const int t : mesh->GetTriangleIterator())
      if (std::abs(getHeight(t)) < 0.6)
        ring.Insert(t, 1);
      else if (getHeight(t) < 0)
        below.Append(t);
    // The triangle just below the ring is the hardest start, as a first region round it could
    // easily reach over to the other side.
    const int highest = *std::max_element(below.begin(), below.end(),
                                          [&](int a, int b) { return getHeight(a) < getHeight(b); });
    ExpansionSettings settings;
    settings.deactivatedTriangles = &ring;
    const auto patch = ExpandPatch(*mesh, type, highest, settings);
    ASSERT_TRUE(patch) << type;
    EXPECT_EQ(Sorted(patch->triangles), below) << type;
    // A seed that is itself deactivated gives no patch.
    EXPECT_FALSE(ExpandPatch(*mesh, type, ring.begin()->first, settings)) << type;
  }
}

TEST(ExpandPatch, RefusesWhatIsNotThere) {
  const auto box = support::MakeMesh(support::Box(10, 10, 10, 6));
  for (const int type : {Form::Cylinder, Form::Cone, Form::Sphere, Form::Torus})
    for (const int seed : {1, 100}) EXPECT_FALSE(ExpandPatch(*box, type, seed, {})) << type << ' ' << seed;
  // Numbers below 1 or beyond the last triangle must give an empty result, not a failure.
  for (const int seed : {-1, 0, 1000000}) EXPECT_FALSE(ExpandPatch(*box, Form::Cylinder, seed, {}));
  // A line is a form but not one that a face can have, so it is refused as well.
  EXPECT_FALSE(ExpandPatch(*box, Form::Line, 1, {}));
}

// One triangle a strip, or many; from the middle of the round and from beside its rim.
struct Timed {
  // Stays 0 when the growth refuses the seed.
  int nbTriangles = 0;  // of the patch
  double time = 0;      // of the processor
};
Timed TimeClick(const VRKIPolyMesh& mesh, int type, int seed, double scanTolerance) {
  ExpansionSettings settings;
  if (scanTolerance > 0) settings.scan.emplace().tolerance = scanTolerance;
  // Counts the processor time of this process, so waiting for other programs adds little. The mesh
  // is built before, by the caller, and does not count; the unit does not matter, as times are
  // only set against each other.
  const std::clock_t start = std::clock();
  const auto patch = ExpandPatch(mesh, type, seed, settings);
  return {patch ? patch->triangles.Size() : 0, static_cast<double>(std::clock() - start)};
}

// Every first region and fit is tried before a form is refused: none of them may cost what the whole face
// does, or cut sections all over it.
TEST(ExpandPatch, RefusesATorusAlmostAsSoonAsSimplerForms) {
  struct Click {
    const char* name;
    Shape shape;
    double scanTolerance;
    int simplerForm;
  };
  const std::vector<Click> clicks{
      {"ball", support::Icosphere(10, 6), 0, Form::Sphere},
      {"scanned plate", support::WithNoise(support::Patch(50, 50, 70, 70), 0.05, 3), 0.15, Form::Cylinder}};
  for (const Click& click : clicks) {
    const auto mesh = support::MakeMesh(click.shape);
    const Timed simpler = TimeClick(*mesh, click.simplerForm, 5000, click.scanTolerance),
                torus = TimeClick(*mesh, Form::Torus, 5000, click.scanTolerance);
    EXPECT_EQ(torus.nbTriangles, 0) << click.name;
    // Set against a simpler form on the same mesh and seed, so the limit does not depend on the
    // speed of the machine.
    EXPECT_LT(torus.time, 5 * simpler.time) << click.name;
  }
}

// The corners of a flat face are searched for what a cone has left there, all at once.
TEST(ExpandPatch, RefusesAConeBesideALongOutlineAsSoonWhereThatIsJagged) {
  constexpr int kCorners = 60000;
  const auto getTime = [](double depth) {  // of the teeth
    Shape plate{{{0, 0, 0}}, {}};
    for (int i = 0; i < kCorners; ++i) {
      // Every other corner stands out by the depth; with a depth of 0 the outline is smooth and
      // has the same number of corners, so the two times differ by the teeth alone.
      const double angle = support::kFullTurn * i / kCorners, radius = 100 + (i % 2) * depth;
      for (const int z : {0, -10})
        plate.points.push_back({2 * radius * std::cos(angle), radius * std::sin(angle), 1.0 * z});
    }
    for (int i = 0; i < kCorners; ++i) {
      // Point 1 is the middle of the top and each corner adds two points, the upper one first:
      // corner 0 has 2 and 3, corner 1 has 4 and 5. The remainder leads the last corner back to 2
      // and closes the outline.
      const int a = 2 * i + 2, b = 2 * ((i + 1) % kCorners) + 2;  // and below them a + 1, b + 1
      // Two triangles of the wall and one of the top for each corner. Seed 1 is thus on the wall,
      // right beside the large flat face.
      plate.triangles.insert(plate.triangles.end(), {{a, a + 1, b + 1}, {a, b + 1, b}, {1, a, b}});
    }
    return TimeClick(*support::MakeMesh(plate), Form::Cone, 1, 0).time;
  };
  EXPECT_LT(getTime(0.001), 6 * getTime(0));
}

// All triangles of an end meet in its middle: what looks at the neighbours of each must not see all the
// others.
TEST(ExpandPatch, PassesFansOfTrianglesOnAScan) {
  constexpr int kAround = 3000, kAlong = 4;
  const auto open = support::MakeMesh(support::Tube(10, 10, kAround, kAlong)),
             closed = support::MakeMesh(support::CappedTube(10, 10, kAround, kAlong));
  const Timed ofOpen = TimeClick(*open, Form::Cylinder, kAround * kAlong, 0.1),
              ofClosed = TimeClick(*closed, Form::Cylinder, kAround * kAlong, 0.1);
  // Two triangles for each of 3000 times 4 cells, 24000 in all: the whole side, but nothing of the
  // fans at the ends.
  EXPECT_EQ(ofClosed.nbTriangles, 2 * kAround * kAlong);
  EXPECT_LT(ofClosed.time, 10 * ofOpen.time);
}

TEST(ExpandPatch, FindsARoundAsFillet) {
  for (const int along : {1, 5, 20})
    for (const bool isMoved : {false, true}) {
      const Shape block = support::RoundedLBlock(3, 8, 15, along);
      const auto mesh = support::MakeMesh(
          isMoved ? support::Moved(support::Turned(block, {1, 2, 3}, 0.7), {1e4, -2e4, 5e3}) : block);
      // The round has 8 strips of so many cells, each of two triangles, and they are numbered
      // first: these seeds are its first, its middle and its last one.
      for (const int seed : {1, 8 * along, 16 * along}) {
        SCOPED_TRACE(testing::Message() << along << ' ' << isMoved << ' ' << seed);
        const auto fillet = ExpandFillet(*mesh, seed, {});
        ASSERT_TRUE(fillet);
        EXPECT_EQ(Sorted(fillet->triangles), VRKRawCollint(support::NumberFrom1(16 * along)));
        EXPECT_NEAR(fillet->radius, 3, 0.06);
      }
      // The last triangle of the block lies beyond the round, on a plane, and must not lead to a
      // fillet.
      EXPECT_FALSE(ExpandFillet(*mesh, mesh->GetNbTriangles(), {}));
    }
}

// A shaft whose end is rounded by so many strips. The round's triangles are numbered from `first` to `last`.
struct RoundedShaft {
  Shape shape;
  int first = 0, last = 0;
};
RoundedShaft MakeRoundedShaft(double radius, int strips, int around) {
  constexpr double kShaft = 20, kLength = 30;
  std::vector<VRKMathPoint2D> profile{{0, 0}, {kShaft, 0}};
  for (int i = 0; i <= strips; ++i) {
    const double angle = support::kFullTurn / 4 * i / strips;
    // Starts on the shaft at height 30 - radius and ends on the flat end at 20 - radius from the
    // axis. With a radius of 3 that is from (20, 27) to (17, 30).
    profile.push_back({kShaft - radius * (1 - std::cos(angle)), kLength - radius * (1 - std::sin(angle))});
  }
  profile.push_back({0, kLength});
  RoundedShaft shaft{support::Revolved(profile, false, around)};
  for (std::size_t t = 0; t < shaft.shape.triangles.size(); ++t) {
    const auto& corners = shaft.shape.triangles[t];
    const auto isOnRound = [&](int v) { return shaft.shape.points[v - 1].z > kLength - radius - 1e-9; };
    const auto isOnEnd = [&](int v) { return shaft.shape.points[v - 1].z > kLength - 1e-9; };
    // Triangles of the shaft have a corner at height 0 and fail the first test. Those of the flat
    // end pass it, as they are higher still, and so need the second.
    if (!std::ranges::all_of(corners, isOnRound) || std::ranges::all_of(corners, isOnEnd)) continue;
    // Numbers start at 1, so 0 tells that none has been found yet.
    if (shaft.first == 0) shaft.first = static_cast<int>(t) + 1;
    shaft.last = static_cast<int>(t) + 1;
  }
  return shaft;
}

// Along a straight edge and round a shaft, where no corner lies between the rims and the middle row.
TEST(ExpandPatch, FindsARoundOfFewStripsAsFillet) {
  for (const int strips : {2, 3})
    for (const double scale : {0.01, 1.0, 100.0})
      for (const bool isShaft : {false, true}) {
        constexpr int kAlong = 12, kAround = 30;
        const RoundedShaft part =
            isShaft ? MakeRoundedShaft(3, strips, kAround)
                    : RoundedShaft{support::RoundedLBlock(3, strips, 15, kAlong), 1, 2 * strips * kAlong};
        const Shape turned = support::Turned(part.shape, {1, 2, 3}, 0.7);
        // Scaling comes last, so the offset shrinks or grows with the part and the mesh is the
        // same at each scale but for the unit.
        const auto mesh = support::MakeMesh(support::Scaled(support::Moved(turned, {300, -200, 100}), scale));
        for (int seed = part.first; seed <= part.last; seed += 13) {
          SCOPED_TRACE(testing::Message() << strips << ' ' << scale << ' ' << isShaft << ' ' << seed);
          const auto fillet = ExpandFillet(*mesh, seed, {});
          ASSERT_TRUE(fillet);
          const VRKRawCollint found = Sorted(fillet->triangles);
          // If no triangle occurs twice, the right count together with the right first and last
          // numbers means that the sorted list is the full range with no gap.
          EXPECT_EQ(found.Size(), part.last - part.first + 1);
          EXPECT_EQ(found[1], part.first);
          EXPECT_EQ(found[found.Size()], part.last);
          EXPECT_NEAR(fillet->radius, 3 * scale, 0.03 * scale);
        }
      }
}

// A block with one upright edge rounded by a radius of 3 and 8 strips, and chamfered all round its top. The
// round's triangles come first.
Shape ChamferedBlock(double degrees) {
  constexpr double kSide = 20, kRadius = 3, kChamfer = 1;
  constexpr int kStrips = 8;
  std::vector<VRKMathPoint> points;
  const auto addRing = [&](double inset, double z) {
    for (int i = 0; i <= kStrips; ++i) {
      const double angle = support::kFullTurn / 4 * i / kStrips, reach = kRadius - inset;
      // The arc keeps its centre at (17, 17) for each inset and only its radius shrinks, from 3 to
      // 2 at the top. Over the round the chamfer is therefore a piece of a cone that meets it in a
      // common edge.
      points.push_back(
          {kSide - kRadius + reach * std::cos(angle), kSide - kRadius + reach * std::sin(angle), z});
    }
    // The three sharp corners complete a ring: with the 9 points of the arc it has 12, the kStrips
    // + 4 handed to the loft.
    for (const VRKMathPoint& p :
         {VRKMathPoint{inset, kSide - inset, z}, {inset, inset, z}, {kSide - inset, inset, z}})
      points.push_back(p);
  };
  addRing(0, 0);
  addRing(0, 14);
  // The angle is measured from the level: the top ring is 1 further in and rises by the tangent,
  // 1.0 at 44.96 degrees and 2.75 at 70. At 70 the chamfer bends only 20 degrees away from the
  // wall, which makes the end of the round hardest to see.
  addRing(kChamfer, 14 + kChamfer * std::tan(degrees / VRKRadianToDegree));
  return support::Loft(points, kStrips + 4);
}

TEST(ExpandPatch, EndsARoundAtAChamfer) {
  constexpr int kNbOfRound = 2 * 8;
  for (const double degrees : {44.96, 50.0, 60.0, 70.0}) {
    const auto mesh = support::MakeMesh(support::Turned(ChamferedBlock(degrees), {1, 2, 3}, 0.7));
    for (const int seed : {5, 8, 11}) {
      const auto fillet = ExpandFillet(*mesh, seed, {});
      ASSERT_TRUE(fillet) << degrees << ' ' << seed;
      EXPECT_EQ(Sorted(fillet->triangles), VRKRawCollint(support::NumberFrom1(kNbOfRound)))
          << degrees << seed;
      EXPECT_NEAR(fillet->radius, 3, 0.06);
    }
  }
}

TEST(ExpandPatch, TakesNoOtherCylinderForAFillet) {
  // A closed profile that stays off the axis: its sweep is a bent bar with cylinders of radius 15
  // and 20 that end at sharp edges instead of running smoothly into planes.
  const std::vector<VRKMathPoint2D> bar{{15, 0}, {20, 0}, {20, 40}, {15, 40}};
  const Shape pipe = support::CappedTube(3, 20, 48, 12), wide = support::Tube(100, 20, 30, 12, 0.5),
              sharpEdged = support::Revolved(bar, true, 40, 1.5);
  // So fine that the sections of a small region show no whole turn.
  const Shape finePipe = support::CappedTube(3, 20, 200, 80), ball = support::Icosphere(10, 5);
  for (const Shape& shape : {finePipe, ball}) {
    const auto mesh = support::MakeMesh(shape);
    EXPECT_FALSE(ExpandFillet(*mesh, mesh->GetNbTriangles() / 2, {}));
  }
  for (const Shape& shape : {pipe, wide, sharpEdged}) {
    const auto mesh = support::MakeMesh(shape);
    for (int seed = 1; seed <= mesh->GetNbTriangles(); seed += 53)
      EXPECT_FALSE(ExpandFillet(*mesh, seed, {})) << seed;
  }
}

// Single sections of a taper look like circles, whose radius is about that of the shaft.
TEST(ExpandPatch, TakesNoTaperForAFillet) {
  const struct {
    double end, shaft, length;  // radii of the taper, its length
    int around;
  } cases[] = {{20, 25, 5, 48}, {20, 25, 12, 48}, {20, 40, 12, 24}, {30, 40, 12, 48}};
  for (const auto& [end, shaft, length, around] : cases) {
    // The straight shaft needs no line of its own here: it runs from the end of the taper to the
    // first point of the round, which is at the same radius 20 further on.
    std::vector<VRKMathPoint2D> profile{{0, 0}, {end, 0}, {shaft, length}};
    for (int i = 0; i <= 4; ++i) {  // a round of 2 at the far end
      const double angle = support::kFullTurn / 16 * i;
      profile.push_back({shaft - 2 + 2 * std::cos(angle), length + 20 + 2 * std::sin(angle)});
    }
    profile.push_back({0, length + 22});
    const auto mesh = support::MakeMesh(support::Revolved(profile, false, around));
    // The end disc has one triangle for each step around, the taper and the shaft two each, which
    // makes 5; the 4 strips of the round have 8. With 48 steps the round begins after triangle
    // 240.
    const int nbBeforeRound = 5 * around, nbOfRound = 8 * around;
    for (int seed = 1; seed <= nbBeforeRound + nbOfRound; seed += 7)
      EXPECT_EQ(ExpandFillet(*mesh, seed, {}).has_value(), seed > nbBeforeRound)
          << end << ' ' << shaft << ' ' << seed;
  }
}

// Two or three strips, whose rows of corners lie also on cylinders through the planes beside the round.
TEST(ExpandPatch, FindsARoundOfFewStripsAsCylinder) {
  for (const int strips : {2, 3})
    for (const int along : {3, 12}) {
      const auto mesh = support::MakeMesh(support::RoundedLBlock(3, strips, 15, along));
      const int nbOfRound = 2 * strips * along;
      for (int seed = 1; seed <= nbOfRound; seed += 5) {
        SCOPED_TRACE(testing::Message() << strips << ' ' << along << ' ' << seed);
        const auto patch = ExpandPatch(*mesh, Form::Cylinder, seed, {});
        ASSERT_TRUE(patch);
        EXPECT_EQ(Sorted(patch->triangles), VRKRawCollint(support::NumberFrom1(nbOfRound)));
        EXPECT_NEAR(GetRadii(patch->form).first, 3, 1e-6);
      }
    }
}

// A cylinder that is a little wider goes near the corners of both.
TEST(ExpandPatch, TakesNoPlaneBesideARoundForACylinder) {
  struct Round {
    int strips;
    double turn, width;  // degrees; of the plane
  };
  for (const auto& [strips, turn, width] : {Round{16, 60, 0.1}, {24, 90, 0.1}, {24, 30, 0.3}}) {
    const int nbColumns = strips + 2;
    Shape sheet = support::Patch(strips + 1, 1, strips + 1, 1);
    for (std::size_t i = 0; i < sheet.points.size(); ++i) {
      const int column = static_cast<int>(i) % nbColumns;
      // The first two columns both get angle 0, and the first is then moved down by the width. So
      // the first cell is a plane that runs smoothly into the round.
      const double angle = turn / VRKRadianToDegree * std::max(column - 1, 0) / strips;
      const double cut = 0.3 * column / nbColumns;  // both ends run towards each other
      // The height is 0 or 1 before the cut, which grows from 0 to nearly 0.3 along the columns.
      // The strips therefore get shorter away from the plane, from 12 to about 5.
      sheet.points[i] = {6.5 * std::cos(angle), 6.5 * std::sin(angle) - (column == 0 ? width : 0),
                         12 * std::clamp(sheet.points[i].y, cut, 1 - cut)};
    }
    const auto mesh = support::MakeMesh(sheet);
    // These are the two triangles of the plane, which must be refused although the cylinder beside
    // them nearly fits.
    for (const int seed : {1, 2}) EXPECT_FALSE(ExpandPatch(*mesh, Form::Cylinder, seed, {})) << strips;
    // With two triangles to a cell this seed lies about half-way along the round: number 16 is in
    // the eighth cell. It shows that the round itself can be found.
    EXPECT_TRUE(ExpandPatch(*mesh, Form::Cylinder, strips, {})) << strips;
  }
}

// One triangle long: some torus goes through all corners of the round and those beside it.
TEST(ExpandPatch, TakesNoRoundWithItsPlanesForATorus) {
  constexpr int kStrips = 8, kColumns = kStrips + 3;
  constexpr double kRadius = 2.5;
  for (const auto& [length, width] : {std::pair{1.0, 0.05}, {30.0, 1.0}, {30.0, 3.0}}) {
    Shape sheet = support::Patch(kColumns - 1, 1, kColumns - 1, 1);
    for (std::size_t i = 0; i < sheet.points.size(); ++i) {
      const int column = static_cast<int>(i) % kColumns;
      // Columns 1 to 9 follow the quarter round. Columns 0 and 10 repeat the angles at its ends
      // and are moved outwards along the tangents, which adds a flat cell on either side.
      const double angle = support::kFullTurn / 4 * std::clamp(column - 1, 0, kStrips) / kStrips;
      sheet.points[i] = {kRadius * std::cos(angle) - (column == kColumns - 1 ? width : 0),
                         kRadius * std::sin(angle) - (column == 0 ? width : 0), length * sheet.points[i].y};
    }
    const auto mesh = support::MakeMesh(sheet);
    // Triangles 8 and 13 are in the fourth and seventh cells, both well inside the round, whose
    // cells are the second to the ninth.
    for (const int seed : {8, 13}) EXPECT_FALSE(ExpandPatch(*mesh, Form::Torus, seed, {})) << length << width;
  }
}

TEST(ExpandPatch, TellsARoundFromThePlanesBesideIt) {
  constexpr int kNbOfRound = 2 * 8 * 5;
  const auto mesh = support::MakeMesh(support::RoundedLBlock(3, 8, 15, 5));
  for (const int seed : mesh->GetTriangleIterator())
    EXPECT_EQ(ExpandFillet(*mesh, seed, {}).has_value(), seed <= kNbOfRound) << seed;
}

TEST(ExpandPatch, FindsARoundOnAScan) {
  constexpr int kNbOfRound = 12 * 2 * 40;
  support::Tally tally;
  // The second one's noise is a quarter of the shorter edges: single pieces of the round say little.
  for (const double noise : {0.02, 0.1})
    for (std::uint32_t draw = 0; draw < 10; ++draw) {
      const auto mesh =
          support::MakeMesh(support::WithNoise(support::RoundedLBlock(3, 12, 15, 40), noise, draw));
      ExpansionSettings settings;
      settings.scan.emplace().tolerance = 3 * noise;
      for (const int seed : {345, 484, 622}) {
        const auto fillet = ExpandFillet(*mesh, seed, settings);
        // Stays 0 without a fillet. The first condition below then fails, and the fillet is not
        // dereferenced in the others.
        const auto nbRight =
            fillet ? std::ranges::count_if(fillet->triangles, [](int t) { return t <= kNbOfRound; }) : 0;
        // At least 932 of the 960 triangles must be found, with at most 28 others and a radius
        // within 0.15 of 3. Of the 60 results, 54 have to be that good.
        tally.Add(nbRight > 0.97 * kNbOfRound && fillet->triangles.Size() - nbRight < 0.03 * kNbOfRound &&
                      std::abs(fillet->radius - 3) < 0.15,
                  std::to_string(noise) + " draw " + std::to_string(draw) + " at " + std::to_string(seed));
      }
      // Not part of the tally: the last triangle, away from the round, has to be refused in each
      // single draw.
      EXPECT_FALSE(ExpandFillet(*mesh, mesh->GetNbTriangles(), settings));
    }
  EXPECT_GE(tally.GetShare(), 0.9) << tally.GetMissed();
}

TEST(ExpandPatch, MovesTheFormToAnImposedPoint) {
  const Case cylinder = MakeCases()[0];
  const auto mesh = support::MakeMeshWithGaps(cylinder.shape);
  int seed = 0;  // the triangles of the side come in the middle
  // Keeps the first number above half the count. The numbers have to come from the iterator, as in
  // a mesh with gaps they need not run from 1 to the count.
  for (const int t : mesh->GetTriangleIterator())
    if (mesh->GetNbTriangles() / 2 < t && seed == 0) seed = t;
  ExpansionSettings settings;
  // The point lies on the axis of the cylinder, so imposing it must change neither the radius nor
  // the triangles found.
  settings.point = VRKMathPoint{0, 0, 5};
  const auto patch = ExpandPatch(*mesh, Form::Cylinder, seed, settings);
  ASSERT_TRUE(patch);
  // Only the sizes are compared, since the numbers in the mesh with gaps need not match those of
  // the shape.
  EXPECT_EQ(patch->triangles.Size(), FindSide(cylinder.shape, cylinder.type).Size());
  EXPECT_NEAR(GetRadii(patch->form).first, 10, 1e-6);
}

}  // namespace
