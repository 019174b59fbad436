#include <gtest/gtest.h>

#include "canonic/patch_growing/clicked_face.h"
#include "mesh/facet_geometry.h"
#include "support/shapes.h"

// Clicks on the corners that a cone or cylinder leaves on a part with flat sides, and on what resembles them.
namespace {

using Form = VRKPolyGeometricForm;
using support::Shape;

// Each corner has two or three facets of the cone, or as few strips that end where flats cut it: too few to
// show it alone.
TEST(DetectPatch, FindsTheConeOnTheCornersOfAHexagonHead) {
  const std::vector<VRKMathPoint2D> profile{{0, -8}, {10, -8}, {10, 0}, {0, 0}};
  const Shape prism = support::Revolved(profile, false, 6);
  std::vector<Shape> heads;
  for (const int around : {27, 32, 48}) heads.push_back(support::Sharpened(prism, 9, 1.73, around));
  for (const int strips : {2, 5}) heads.push_back(support::ChamferedPrism(6, 10, 8, 9, 1.73, strips));
  for (std::size_t i = 0; i < heads.size(); ++i) {
    const auto mesh = support::MakeMesh(heads[i]);
    VRKPolyDetectPatch detection;
    if (i == 1) detection.FixedConstraintsForCone({0, 0, 1}, 0, 0);
    for (const int t : mesh->GetTriangleIterator()) {
      double area = 0;
      const double z = VRKFacetNormal(mesh->GetTrianglePositions(t), &area).z;
      if (z < 0.1 || z > 0.95 || area < 0.1) continue;
      SCOPED_TRACE(testing::Message() << i << ' ' << t);
      VRKMathPoint wide, narrow;
      VRKMathVector axis;
      double radius = 0, smaller = 0;
      Click(detection, Form::Cone, t, *mesh).form.GetConeParameters(wide, narrow, axis, radius, smaller);
      EXPECT_NEAR(radius, 9 - 1.73 * wide.z, 1e-4);
      EXPECT_NEAR(smaller, 9 - 1.73 * narrow.z, 1e-4);
      for (const int other : {Form::Cylinder, Form::Sphere, Form::Torus, Form::Fillet})
        EXPECT_EQ(Click(detection, other, t, *mesh).status, E_FAIL) << other;
    }
  }
}

// A chamfer that goes all round, of a nut that was cut after faceting. Some of its triangles have all their
// vertices on the cone, as on the corners of a head, but it goes on beside them. And the taper between a bar
// and its turned end: on the corners of the bar it is wider, and its facets run deeper inside the cone.
TEST(DetectPatch, FindsTheWholeConeOnNutsAndBars) {
  const auto sharpen = [](int sides, double radius, double slope, int around) {
    const std::vector<VRKMathPoint2D> profile{{0, -8}, {10, -8}, {10, 0}, {0, 0}};
    return support::Cleaned(
        support::Sharpened(support::Revolved(profile, false, sides), radius, slope, around));
  };
  const Shape nut = sharpen(6, 8.4, 1.73, 40), bar = sharpen(5, 6, 1, 16);
  const auto turn = [](const Shape& shape) { return support::Turned(shape, {1, 2, 3}, 0.7); };
  const VRKMathVector axis = turn({{{0, 0, 1}}, {}}).points[0] - VRKMathPoint();
  // As a file of six digits holds it, too: there some triangles lean.
  for (const Shape& shape :
       {support::Refined(turn(nut)), support::Rounded(turn(nut), 6), support::Rounded(turn(bar), 6)}) {
    const auto mesh = support::MakeMesh(shape);
    std::vector<double> areas{0};  // by triangle
    VRKRawCollint chamfer;
    double whole = 0;
    for (const int t : mesh->GetTriangleIterator()) {
      const double z = Dot(VRKFacetNormal(mesh->GetTrianglePositions(t), &areas.emplace_back()), axis);
      if (z < 0.1 || z > 0.99) continue;
      chamfer.Append(t);
      whole += areas[t];
    }
    VRKPolyDetectPatch detection;
    for (const int seed : chamfer) {
      if (areas[seed] < 0.005 * whole) continue;
      double found = 0;
      for (const int t : Click(detection, Form::Cone, seed, *mesh).triangles) found += areas[t];
      EXPECT_NEAR(found, whole, 0.05 * whole) << mesh->GetNbTriangles() << ' ' << seed;
    }
  }
}

// In place of triangles t and t + 1, which form a rectangle, a frame of eight and a pocket as deep as told;
// or a frame of six, where the slot is open at its end.
Shape WithSlot(Shape shape, int t, double depth, bool isOpen = false) {
  const std::array<int, 3>&first = shape.triangles[t - 1], &second = shape.triangles[t];
  const std::array frame{first[0], first[1], first[2], second[2]};
  const VRKMathPoint corner = shape.points[frame[0] - 1];
  const VRKMathVector across = shape.points[frame[1] - 1] - corner,
                      along = shape.points[frame[3] - 1] - corner;
  const VRKMathVector down = -depth * Cross(across, along).Normalized();
  const int rim = static_cast<int>(shape.points.size()) + 1, bottom = rim + 4;
  const double end = isOpen ? 1 : 0.7;
  for (const VRKMathVector& level : {VRKMathVector{}, down})
    for (const auto& [u, v] : {std::pair{0.25, 0.3}, {0.75, 0.3}, {0.75, end}, {0.25, end}})
      shape.points.push_back(corner + u * across + v * along + level);
  for (int i = 0; i < 4; ++i) {
    if (isOpen && i == 2) continue;
    const int next = (i + 1) % 4;
    shape.triangles.push_back({frame[i], frame[next], rim + next});
    shape.triangles.push_back({frame[i], rim + next, rim + i});
    shape.triangles.push_back({rim + i, rim + next, bottom + next});
    shape.triangles.push_back({rim + i, bottom + next, bottom + i});
  }
  shape.triangles[t - 1] = {bottom, bottom + 1, bottom + 2};
  shape.triangles[t] = {bottom, bottom + 2, bottom + 3};
  return shape;
}

// All vertices of the flat sides stand on the cylinder, and these turn from it by no more than coarse facets
// do. Round a slot the triangles are others, and their middles lie deeper.
TEST(DetectPatch, TellsTheCornersOfATurnedBarFromItsSides) {
  constexpr int kStrips = 3, kSide = 2 * kStrips + 1;  // triangle of the first side
  struct Case {
    int sides;
    double radius;
    int nbSlots = 0;
    bool isOpen = false;
  };
  for (const auto& [sides, radius, nbSlots, isOpen] :
       {Case{6, 6.7}, {6, 6.9}, {6, 6.7, 1}, {5, 6.8, 1, true}, {8, 6.6, 2, true}}) {
    Shape shape = support::TurnedBar(sides, 6.5, radius, 30, kStrips);
    for (int i = 0; i < nbSlots; ++i) shape = WithSlot(shape, kSide + 4 * i * (kStrips + 1), 2, isOpen);
    const auto mesh = support::MakeMesh(support::Turned(shape, {1, 2, 3}, 0.7));
    VRKPolyDetectPatch detection;
    for (int t = 1; t <= 2 * sides * (kStrips + 1); t += 2) {
      SCOPED_TRACE(testing::Message() << sides << ' ' << radius << ' ' << t);
      const Clicked clicked = Click(detection, Form::Cylinder, t, *mesh);
      if ((t - 1) / 2 % (kStrips + 1) == kStrips) {
        EXPECT_EQ(clicked.status, E_FAIL);
        continue;
      }
      VRKMathPoint centre;
      VRKMathVector axis;
      double found = 0;
      clicked.form.GetCylinderParameters(centre, axis, found);
      EXPECT_NEAR(found, radius, 1e-6);
      EXPECT_EQ(clicked.triangles.Size(), 2 * kStrips);
    }
  }
}

// Corners at both ends of a shaft of radius 10, at these shares of the turn.
std::vector<VRKMathPoint> GetCorners(const std::vector<double>& places) {
  std::vector<VRKMathPoint> corners;
  for (const double z : {0.0, 25.0})
    for (const double place : places) {
      const double angle = support::kFullTurn * place;
      corners.push_back({10 * std::cos(angle), 10 * std::sin(angle), z});
    }
  return corners;
}

// The wall of a rim with notches in its lower end: narrow triangles run to the roofs of these, wide ones from
// one to the next.
Shape NotchedRim() {
  constexpr int kNotches = 12, kStrips = 3, kEach = 2 * kStrips + 3;
  Shape rim;
  const auto add = [&](double place, double z) {
    const double angle = support::kFullTurn * place / kNotches;
    rim.points.push_back({10 * std::cos(angle), 10 * std::sin(angle), z});
  };
  for (int notch = 0; notch < kNotches; ++notch) {
    add(notch, 5);
    for (int k = 0; k <= kStrips; ++k) add(notch + 0.6 * k / kStrips - 0.3, 2);
    for (int k = 0; k <= kStrips; ++k) add(notch + 0.4 * k / kStrips + 0.3, 0);
    const int end = notch * kEach + 1, last = end + kStrips + 1,
              nextEnd = notch + 1 < kNotches ? end + kEach : 1;
    for (int k = 1; k <= kStrips; ++k) {
      rim.triangles.push_back({end, end + k, end + k + 1});
      rim.triangles.push_back({last, last + k, last + k + 1});
    }
    rim.triangles.push_back({last, last + kStrips + 1, nextEnd + 1});
    rim.triangles.push_back({end, last, nextEnd + 1});
    rim.triangles.push_back({end, nextEnd + 1, nextEnd});
  }
  return rim;
}

// They resemble a bar whose corners were turned: a circle drawn as a long and two short arcs of as many
// segments each, a shaft that lost two neighbouring lines at two places, one with wide and narrow strips in
// turn, and lands between notches.
TEST(DetectPatch, FindsShaftsWithStripsOfTwoWidths) {
  std::vector<double> arcs, lines;
  for (int i = 0; i < 12; ++i) arcs.push_back(0.6 * i / 12);
  for (int i = 0; i < 24; ++i) arcs.push_back(0.6 + 0.4 * i / 24);
  for (int i = 0; i < 36; ++i)
    if (i % 18 != 3 && i % 18 != 4) lines.push_back(i / 36.0);
  for (const Shape& shaft : {support::Loft(GetCorners(arcs), 36), support::Loft(GetCorners(lines), 32),
                             support::WithUnevenStrips(support::Tube(10, 25, 20, 1), 20), NotchedRim()}) {
    const auto mesh = support::MakeMesh(support::Turned(shaft, {1, 2, 3}, 0.7));
    VRKPolyDetectPatch detection;
    for (int seed = 1; seed <= mesh->GetNbTriangles(); seed += 5)
      EXPECT_EQ(Click(detection, Form::Cylinder, seed, *mesh).triangles.Size(), mesh->GetNbTriangles())
          << seed;
  }
}

// Its wide strips are no sides of a bar because slots part some of them.
TEST(DetectPatch, FindsAShaftWithSlotsAndStripsOfTwoWidths) {
  constexpr int kStrips = 20;
  Shape shaft = support::WithUnevenStrips(support::Tube(10, 25, kStrips, 1), kStrips);
  int nbOfWall = 2 * kStrips;
  for (const int strip : {0, 4, 10}) {
    shaft = WithSlot(shaft, 2 * strip + 1, 1, true);
    nbOfWall += 4;  // six in place of two
  }
  const auto mesh = support::MakeMesh(support::Turned(shaft, {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  for (int strip = 1; strip < kStrips; strip += 2)
    EXPECT_EQ(Click(detection, Form::Cylinder, 2 * strip + 1, *mesh).triangles.Size(), nbOfWall) << strip;
}

// Its triangles lean by more than those of any coarse shaft.
TEST(DetectPatch, FindsACoarseRingWithSixStrips) {
  const auto mesh = support::MakeMesh(support::Turned(support::Torus(20, 10, 12, 6), {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  for (const int seed : {1, 8, 50})
    EXPECT_EQ(Click(detection, Form::Torus, seed, *mesh).triangles.Size(), mesh->GetNbTriangles()) << seed;
}

// Two shallow ones, each as wide as six strips, which make a fifth of the shaft.
TEST(DetectPatch, LeavesNarrowFlatsOfAShaftOut) {
  constexpr int kLines = 64, kStripsBetween = 26;
  std::vector<double> lines;
  for (int i = 0; i < kLines; ++i)
    if (const int place = i % (kLines / 2); place <= kStripsBetween) lines.push_back(double(i) / kLines);
  const auto mesh = support::MakeMesh(
      support::Turned(support::Loft(GetCorners(lines), static_cast<int>(lines.size())), {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  for (int seed = 1; seed <= 2 * kStripsBetween; seed += 5)
    EXPECT_EQ(Click(detection, Form::Cylinder, seed, *mesh).triangles,
              VRKRawCollint(support::NumberFrom1(2 * kStripsBetween)))
        << seed;
  EXPECT_EQ(Click(detection, Form::Cylinder, 2 * kStripsBetween + 1, *mesh).status, E_FAIL);
}

// Lands of radius 10 between slots. One of them has other corners at its lower end, so that its triangles
// lean.
Shape SlottedWheel() {
  Shape wheel{{{0, 0, 0}, {0, 0, 4}}, {}};
  const auto addCorners = [&](double radius, double below, double above) {  // degrees
    for (const auto& [degrees, z] : {std::pair{below, 0}, {above, 4}}) {
      const double angle = degrees / 360 * support::kFullTurn;
      wheel.points.push_back({radius * std::cos(angle), radius * std::sin(angle), static_cast<double>(z)});
    }
  };
  for (int land = 0; land < 360; land += 45) {
    for (const double step : {0, 4, 8, 12, 16, 20})
      addCorners(10, land + step + (land == 0 && step > 0 && step < 20 ? 0.5 : 0), land + step);
    for (const int step : {21, 44}) addCorners(8, land + step, land + step);
  }
  const int end = static_cast<int>(wheel.points.size());
  for (int a = 3; a < end; a += 2) {
    const int b = a + 2 < end ? a + 2 : 3;  // and above them a + 1, b + 1
    wheel.triangles.insert(wheel.triangles.end(),
                           {{a, b, b + 1}, {a, b + 1, a + 1}, {1, b, a}, {2, a + 1, b + 1}});
  }
  return wheel;
}

TEST(DetectPatch, FindsTheLandsOfASlottedWheel) {
  constexpr int kPerCorner = 4;  // triangles: two of the wall, one of each end
  const auto mesh = support::MakeMesh(support::Turned(SlottedWheel(), {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  for (int seed = 1; seed <= mesh->GetNbTriangles(); seed += 8 * kPerCorner)
    for (const int t : {seed, seed + 2 * kPerCorner + 1}) {
      VRKMathPoint centre;
      VRKMathVector axis;
      double radius = 0;
      Click(detection, Form::Cylinder, t, *mesh).form.GetCylinderParameters(centre, axis, radius);
      EXPECT_NEAR(radius, 10, 1e-6) << t;
    }
}

// With a corner more on the side that two triangles share.
Shape WithCornerOnSide(Shape shape, int from, int to, const VRKMathPoint& place) {
  shape.points.push_back(place);
  const int added = static_cast<int>(shape.points.size());
  for (std::size_t t = 0, end = shape.triangles.size(); t < end; ++t) {
    std::array<int, 3> half = shape.triangles[t], otherHalf = half;
    std::ranges::replace(half, from, added);
    std::ranges::replace(otherHalf, to, added);
    if (half == shape.triangles[t] || otherHalf == shape.triangles[t]) continue;
    shape.triangles[t] = half;
    shape.triangles.push_back(otherHalf);
  }
  return shape;
}

// A round plate whose hole of radius 3 ends in a round of 1 at the top, a quarter in three strips. Its rows
// of triangles come last.
constexpr int kStrips = 3;
VRKMathPoint2D GetPlaceOnRound(double strip) {
  const double angle = support::kFullTurn / 4 * strip / kStrips;
  return {4 - std::sin(angle), 7 + std::cos(angle)};
}
Shape PlateWithRoundedHole(int around) {
  std::vector<VRKMathPoint2D> profile{{3, 0}, {12, 0}, {12, 8}};
  for (int i = 0; i <= kStrips; ++i) profile.push_back(GetPlaceOnRound(i));
  return support::Revolved(profile, true, around);
}

// Meshers leave such a corner on the seam of a round. Its first row does not end at one depth then.
TEST(DetectPatch, FindsTheRoundBetweenAHoleAndAPlate) {
  for (const int around : {24, 32}) {
    const int onSeam = 3 * around + 1;
    const VRKMathPoint2D place = GetPlaceOnRound(0.5);
    const Shape plate =
        WithCornerOnSide(PlateWithRoundedHole(around), onSeam, onSeam + around, {place.x, 0, place.y});
    const auto mesh = support::MakeMesh(support::Turned(plate, {1, 2, 3}, 0.7));
    VRKPolyDetectPatch detection;
    for (int t = 6 * around + 1; t <= 12 * around; t += around)
      EXPECT_EQ(Click(detection, Form::Torus, t, *mesh).triangles.Size(), 2 * kStrips * around + 2)
          << around << ' ' << t;
  }
}

// All vertices of its first row stand on one cone, in several pieces, as on a chamfered head.
TEST(DetectPatch, FindsARoundThatWasCutInPieces) {
  constexpr int kAround = 24, kPieces = 4, kPerPiece = kAround / kPieces, kGap = 2;  // strips round the hole
  Shape plate = PlateWithRoundedHole(kAround);
  std::vector<std::array<int, 3>> kept;
  for (int i = 0; i < static_cast<int>(plate.triangles.size()); ++i)
    if (i < 6 * kAround || i / 2 % kPerPiece >= kGap) kept.push_back(plate.triangles[i]);
  plate.triangles = kept;
  const auto mesh = support::MakeMesh(support::Turned(plate, {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  for (int t = 6 * kAround + 1; t <= 6 * kAround + 2 * kStrips * kPieces * (kPerPiece - kGap); t += 7)
    EXPECT_EQ(Click(detection, Form::Torus, t, *mesh).triangles.Size(), 2 * kStrips * (kPerPiece - kGap))
        << t;
}

// Where it was cut, some corners lie inside the cylinder, and one that stands on it between two lines turns
// the triangles there: by their facets it had a taper.
TEST(DetectPatch, FindsAShaftThatWasCutAfterFaceting) {
  constexpr int kAround = 42;
  constexpr double kRadius = 7;
  const double angle = support::kFullTurn * (kAround / 2 + 0.5) / kAround;
  const Shape shaft =
      WithCornerOnSide(support::CappedTube(kRadius, 46, kAround, 1), 2 + kAround / 2,
                       3 + kAround / 2 + kAround, {kRadius * std::cos(angle), kRadius * std::sin(angle), 23});
  const Shape cut = support::CutOff(shaft, {5, 0, 36}, {1, 0, 0.1});
  const auto mesh = support::MakeMesh(support::Turned(cut, {1, 2, 3}, 0.7));
  VRKPolyDetectPatch detection;
  for (int t = kAround + 5; t <= 3 * kAround; t += 9) {
    EXPECT_GE(Click(detection, Form::Cylinder, t, *mesh).triangles.Size(), 2 * kAround) << t;
    EXPECT_EQ(Click(detection, Form::Cone, t, *mesh).status, E_FAIL) << t;
  }
}

}  // namespace
