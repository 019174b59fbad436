#include <gtest/gtest.h>

#include <random>

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "support/messages.h"
#include "support/shapes.h"
#include "support/tally.h"

namespace {

using support::kFullTurn;
using support::Shape;
using Form = VRKPolyGeometricForm;
using Recogniser = VRKPolyCanonicRecognizePolyFace;

// A shape with its axis on z through the origin, and the radii that its form must have, in the order of the
// form's getter; of a cone the half-angle in degrees.
struct Case {
  const char* name;
  Shape shape;
  Form::Type type;
  std::vector<double> radii;
  double largestRadius = 0;
};

Shape Octant(double radius) {
  std::vector<VRKMathPoint2D> profile;
  for (int i = 0; i <= 20; ++i)
    profile.push_back({radius * std::cos(i * VRKPI / 40), radius * std::sin(i * VRKPI / 40)});
  profile.back().x = 0;
  return support::Revolved(profile, false, 20, kFullTurn / 4);
}

// So far up and down from the equator, in radians.
Shape BallSector(double radius, double latitude, double turn) {
  std::vector<VRKMathPoint2D> profile;
  for (int i = -7; i <= 7; ++i)
    profile.push_back({radius * std::cos(i * latitude / 7), radius * std::sin(i * latitude / 7)});
  return support::Revolved(profile, false, 24, turn);
}

// Of a shallow dent, from its bottom to the rim, which is so many radians away.
std::vector<VRKMathPoint2D> BallProfile(double radius, double rim) {
  std::vector<VRKMathPoint2D> profile;
  for (int i = 0; i <= 10; ++i)
    profile.push_back({radius * std::sin(i * rim / 10), -radius * std::cos(i * rim / 10)});
  return profile;
}

Shape Wave() {
  Shape wave = support::Patch(12, 12, 20, 20);
  for (VRKMathPoint& p : wave.points) p.z = std::sin(p.x) * std::sin(p.y);
  return wave;
}

Shape ConeOf(double degrees) {
  return support::Cone(20, 10, 10 / std::tan(degrees / VRKRadianToDegree), 64, 8);
}

const std::vector<Case>& Cases() {
  static const std::vector<Case> cases{
      {"Plane", support::Patch(20, 10, 8, 5), Form::Plane, {}},
      {"Tube", support::Tube(10, 30, 48, 6), Form::Cylinder, {10}, 10},
      {"HalfTube", support::Tube(10, 30, 24, 6, kFullTurn / 2), Form::Cylinder, {10}, 10},
      {"Cone20", ConeOf(20), Form::Cone, {20}, 20},
      {"Cone65", ConeOf(65), Form::Cone, {65}, 20},
      {"QuarterCone68", support::Cone(10, 5, 2, 12, 6, kFullTurn / 4), Form::Cone, {68.199}, 10},
      {"HalfConeWithTip", support::Cone(10, 0, 10, 32, 8, kFullTurn / 2), Form::Cone, {45}, 10},
      {"SphereOctant", Octant(7), Form::Sphere, {7}, 7},
      {"ClosedSphere", support::Icosphere(7, 3), Form::Sphere, {7}, 7},
      {"QuarterTorus", support::Torus(30, 5, 24, 32, kFullTurn / 4), Form::Torus, {5, 30}, 30},
      {"HalfTorus", support::Torus(30, 5, 48, 32, kFullTurn / 2), Form::Torus, {5, 30}, 30},
      {"ClosedTorus", support::Torus(30, 5, 96, 32), Form::Torus, {5, 30}, 30},
      {"TorusPiece", support::Torus(30, 5, 24, 10, 0.5, -1, 1), Form::Torus, {5, 30}, 30},
      {"OuterBand", support::Torus(30, 5, 96, 16, kFullTurn, -1.2, 1.2), Form::Torus, {5, 30}, 30},
      {"LargeQuarterTorus", support::Torus(300, 50, 24, 32, kFullTurn / 4), Form::Torus, {50, 300}, 300},
      {"LargeHalfTorus", support::Torus(300, 50, 48, 32, kFullTurn / 2), Form::Torus, {50, 300}, 300},
      {"Wave", Wave(), Form::FreeSurface, {}, 20},
  };
  return cases;
}

// A rigid motion with a scale; keeps where the axis goes.
struct Placement {
  double scale = 1, angle = 0;
  VRKMathVector turnAxis{0, 0, 1}, shift;

  Shape Place(const Shape& shape) const {
    return support::Moved(support::Turned(support::Scaled(shape, scale), turnAxis, angle), shift);
  }
  VRKMathVector GetAxis() const {
    return support::Turned({{{0, 0, 1}}, {}}, turnAxis, angle).points[0] - VRKMathPoint{};
  }
};

std::vector<Placement> Placements() {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> any(-1, 1);
  const auto direction = [&] { return VRKMathVector{any(random), any(random), any(random)}; };
  std::vector<Placement> placements{{}};
  for (int i = 0; i < 3; ++i) placements.push_back({1, 3 * any(random), direction(), 100 * direction()});
  placements.push_back({1, 1, direction(), {10000, -10000, 10000}});
  placements.push_back({0.1, 2, direction(), direction()});
  placements.push_back({10, -2, direction(), 1000 * direction()});
  placements.push_back({0.001, -1, direction(), 0.1 * direction()});
  placements.push_back({1000, 2, direction(), 1e5 * direction()});
  return placements;
}

// Radii as in Case, and the distance of the form's axis from the one through `origin`; degrees between them.
struct Found {
  std::vector<double> radii;
  double offset = 0, angle = 0;
};

Found Describe(const Form& form, const VRKMathPoint& origin, const VRKMathVector& axis) {
  VRKMathPoint p, p2;
  VRKMathVector d = axis;
  double r1 = 0, r2 = 0;
  Found found;
  if (form.GetCylinderParameters(p, d, r1) || form.GetSphereParameters(p, r1)) found.radii = {r1};
  if (form.GetConeParameters(p, p2, d, r1, r2))
    found.radii = {std::atan2(std::abs(r1 - r2), p.DistanceTo(p2)) * VRKRadianToDegree};
  if (form.GetTorusParameters(p, d, r1, r2)) found.radii = {r1, r2};
  if (found.radii.empty()) return found;
  found.offset = Cross(p - origin, axis).Norm();
  found.angle = std::min(d.AngleTo(axis), 180 - d.AngleTo(axis));
  return found;
}

Form Recognise(const Shape& shape, bool filter, double largestRadius = 500) {
  const auto mesh = support::MakeMesh(shape);
  Recogniser recogniser(*mesh);
  recogniser.SetFiltreAlignPts(filter);
  recogniser.SetMaxRadius(largestRadius);
  EXPECT_EQ(recogniser.Run(), 0);
  Form form;
  recogniser.GetType(form);
  return form;
}

void ExpectForm(const Case& c, const Placement& placement, const Form& form) {
  ASSERT_EQ(form.GetType(), c.type);
  const Found found = Describe(form, VRKMathPoint{} + placement.shift, placement.GetAxis());
  ASSERT_EQ(found.radii.size(), c.radii.size());
  for (std::size_t i = 0; i < c.radii.size(); ++i) {
    const double expected = c.radii[i] * (c.type == Form::Cone ? 1 : placement.scale);
    EXPECT_NEAR(found.radii[i], expected, 0.001 * expected);
  }
  EXPECT_LE(found.offset, 0.001 * c.largestRadius * placement.scale);
  EXPECT_LT(found.angle, 0.05);
}

TEST(FaceRecogniser, FindsEachFormWhereverItLies) {
  for (const Case& c : Cases())
    for (const Placement& placement : Placements()) {
      const Shape placed = placement.Place(c.shape);
      for (const bool filter : {false, true}) {
        SCOPED_TRACE(testing::Message()
                     << c.name << " scaled by " << placement.scale << ", turned by " << placement.angle
                     << ", at " << placement.shift << (filter ? ", renumbered and filtered" : ""));
        ExpectForm(c, placement,
                   Recognise(filter ? support::Renumbered(placed, 5) : placed, filter,
                             std::max(500.0, 1.01 * c.largestRadius * placement.scale)));
      }
    }
}

// Noise lets a cone follow a cylinder more closely than the cylinder itself, and a torus follow any form.
TEST(FaceRecogniser, MeasuresTheFormThatItFinds) {
  for (const Case& c : Cases())
    for (const bool filter : {false, true}) {
      const auto mesh = support::MakeMesh(c.shape);
      Recogniser recogniser(*mesh);
      recogniser.SetFiltreAlignPts(filter);
      ASSERT_EQ(recogniser.Run(), 0);
      Form form;
      recogniser.GetType(form);
      double largest = 0, within = 0;
      recogniser.GetMaxError(0.01, largest, within);
      const bool isFound = c.type != Form::FreeSurface;
      EXPECT_EQ(largest < 1e-6, isFound) << c.name << ' ' << filter;
      EXPECT_EQ(within, isFound ? 100 : 0) << c.name << ' ' << filter;
    }
}

TEST(FaceRecogniser, FindsTheSimplestFormOfNoisyFaces) {
  support::Tally all;
  for (const Case& c : Cases()) {
    support::Tally ofCase;
    for (const std::uint32_t draw : {1u, 2u, 3u, 4u}) {
      const Shape noisy = support::WithNoise(c.shape, 1e-3 * c.largestRadius, draw);
      const bool isRight = Recognise(noisy, draw % 2 == 0).GetType() == c.type;
      all.Add(isRight, c.name + std::to_string(draw));
      ofCase.Add(isRight, c.name + std::to_string(draw));
    }
    EXPECT_GE(ofCase.GetShare(), 0.5) << ofCase.GetMissed();
  }
  EXPECT_GE(all.GetShare(), 0.95) << all.GetMissed();
}

TEST(FaceRecogniser, FindsTheSameFormsOfNoisyFacesInEverySize) {
  const auto getType = [](const Shape& shape) {
    const auto mesh = support::MakeMesh(shape);
    Recogniser recogniser(*mesh);
    EXPECT_EQ(recogniser.Run(), 0);
    Form form;
    recogniser.GetType(form);
    return form.GetType();
  };
  for (const Case& c : Cases()) {
    const Shape noisy = support::WithNoise(c.shape, 1e-3 * c.largestRadius, 1);
    const int type = getType(noisy);
    for (const double scale : {0.01, 100.0})
      EXPECT_EQ(getType(support::Scaled(noisy, scale)), type) << c.name << ' ' << scale;
  }
}

// The noise is a little larger than that of a plane may be, and wide forms follow it more closely.
TEST(FaceRecogniser, TakesNoNoisyWallForACurvedOne) {
  const std::vector<VRKMathPoint2D> disc{{10, 0}, {0, 0}};
  const std::array<Shape, 3> walls{support::Patch(20, 10, 3, 2), support::Patch(30, 4, 12, 2),
                                   support::Revolved(disc, false, 60)};
  support::Tally planes;
  for (std::size_t i = 0; i < walls.size(); ++i)
    for (std::uint32_t draw = 1; draw <= 30; ++draw) {
      const int type = Recognise(support::WithNoise(walls[i], 0.024, draw), false).GetType();
      const std::string name = std::to_string(i) + ' ' + std::to_string(draw);
      EXPECT_TRUE(type == Form::Plane || type == Form::FreeSurface) << type << ": " << name;
      planes.Add(type == Form::Plane, name);
    }
  EXPECT_GE(planes.GetShare(), 0.5) << planes.GetMissed();
}

// A torus of hardly any ring is two spheres, of which one or the other lies nearer to noisy points than a
// ball.
TEST(FaceRecogniser, TakesNoNoisyBallForATorus) {
  for (const double latitude : {0.2, 0.6, 1.2})
    for (const double turn : {0.7, 1.5, 3.0, kFullTurn})
      for (const bool areSpheresOn : {true, false}) {
        const auto mesh = support::MakeMesh(support::WithNoise(BallSector(7, latitude, turn), 0.014, 3));
        Recogniser recogniser(*mesh);
        recogniser.SetDetectOption({true, true, true, areSpheresOn, true, true});
        ASSERT_EQ(recogniser.Run(), 0);
        Form form;
        recogniser.GetType(form);
        EXPECT_EQ(form.IsSphere(), areSpheresOn) << latitude << ' ' << turn;
        EXPECT_FALSE(form.IsTorus()) << latitude << ' ' << turn;
      }
}

// The triangles of a thin round on a wide ring stand off its tube by more than the tube is thick.
TEST(FaceRecogniser, FindsEdgeRoundsOfCoarseRings) {
  struct Ring {
    double major, minor;
    int around, across;
  };
  const double quarter = kFullTurn / 4;
  for (const auto& [major, minor, around, across] :
       {Ring{90, 1, 24, 6}, Ring{60, 2, 16, 4}, Ring{70, 1, 12, 3}, Ring{30, 1, 12, 3}})
    for (const double start : {0.0, quarter}) {  // on a shaft, in a bore
      const Shape round = support::Torus(major, minor, around, across, kFullTurn, start, start + quarter);
      for (const Placement& placement : Placements()) {
        SCOPED_TRACE(testing::Message() << major << ' ' << start << ", scaled by " << placement.scale);
        ExpectForm({"", {}, Form::Torus, {minor, major}, major}, placement,
                   Recognise(placement.Place(round), false, 2 * major * placement.scale));
      }
    }
}

// Neighbours err alike there, which bends a flat face by more than an exact one may. An arch bends it as a
// whole.
TEST(FaceRecogniser, FindsThePlanesOfScans) {
  for (std::uint32_t draw = 1; draw <= 10; ++draw)
    for (const double sag : {0.0, 0.6}) {
      Shape sheet = support::Patch(30, 25, 30, 25);
      for (VRKMathPoint& p : sheet.points) p.z = -sag * std::pow(p.x / 15 - 1, 2);
      const Shape scan = support::Turned(support::WithSmoothNoise(sheet, 0.05, 2, draw), {1, 2, 3}, 0.7);
      EXPECT_EQ(Recognise(scan, false).IsPlane(), sag == 0) << draw;
    }
}

// Bent along x, with rims that round off; by how much both sink.
Shape SheetWithRims(double depth, double bend, double rim) {
  Shape sheet = support::Patch(40, depth, 60, static_cast<int>(1.5 * depth));
  for (VRKMathPoint& p : sheet.points) {
    const double toBorder = std::min({p.x, 40 - p.x, p.y, depth - p.y});
    p.z = -bend * std::pow(p.x / 20 - 1, 2) - rim * std::pow(std::max(0.0, 1 - toBorder / 2), 2);
  }
  return sheet;
}

// A scan rounds the edges off, and a face is cut out with its half of them. What bends in its middle is no
// plane, nor is a tray.
TEST(FaceRecogniser, FindsThePlanesOfScansWithTheirRims) {
  struct Sheet {
    double bend, rim;
    bool isPlane;
  };
  for (const double deviation : {0.0, 0.03})
    for (const double depth : {15.0, 30.0})
      for (const auto& [bend, rim, isPlane] :
           {Sheet{0, 1, true}, {1, 1, false}, {1, 0, false}, {0, 8, false}}) {
        const Shape sheet = SheetWithRims(depth, bend, rim);
        const Form form = Recognise(support::WithSmoothNoise(sheet, deviation, 1, 1), false);
        VRKMathPoint origin;
        VRKMathVector normal;
        EXPECT_EQ(form.GetPlaneParameters(origin, normal), isPlane)
            << deviation << ' ' << depth << ' ' << bend << ' ' << rim;
        EXPECT_TRUE(!isPlane || std::abs(normal.z) > 0.9999);  // within 0.8 degrees
      }
}

// The middle of a long one hardly shows that it is one.
TEST(FaceRecogniser, TakesNoShallowArchWithRimsForAPlane) {
  for (const auto& [deviation, bend] : {std::pair{0.0, 0.0}, {0.0, 0.1}, {0.01, 0.0}, {0.01, 0.3}}) {
    const Shape arch = support::WithSmoothNoise(SheetWithRims(100, bend, 1), deviation, 1, 1);
    EXPECT_EQ(Recognise(arch, false).IsPlane(), bend == 0) << deviation << ' ' << bend;
  }
}

// The second tolerance is a distance for planes.
TEST(FaceRecogniser, TakesACallersToleranceForPlanes) {
  Shape wave = support::Patch(30, 25, 30, 25);
  for (VRKMathPoint& p : wave.points) p.z = 0.2 * std::sin(p.x / 5);
  const auto mesh = support::MakeMesh(wave);
  for (const double tolerance : {0.02, 0.3}) {
    Recogniser recogniser(*mesh);
    recogniser.SetToleranceAlign(1, tolerance);
    ASSERT_EQ(recogniser.Run(), 0);
    Form form;
    recogniser.GetType(form);
    EXPECT_EQ(form.IsPlane(), tolerance > 0.2);
  }
}

// However well the noise of a wall may be known, and however near a form may be for its radius.
TEST(FaceRecogniser, GivesNoFormBeyondACallersTolerance) {
  struct Face {
    Shape shape;
    Form::Type type;
    void (*setTolerance)(Recogniser&, double);
  };
  const auto ofPlanes = [](Recogniser& recogniser, double t) { recogniser.SetToleranceAlign(1, t); };
  const auto ofSag = [](Recogniser& recogniser, double t) { recogniser.SetToleranceSag(t); };
  const auto onVertices = [](Recogniser& recogniser, double t) { recogniser.SetTolOnVertices(t); };
  const Shape tube = support::Tube(10, 30, 48, 12), cone = support::Cone(10, 5, 10, 48, 8);
  for (auto& [shape, type, setTolerance] : {
           Face{support::Patch(30, 25, 30, 25), Form::Plane, ofPlanes},
           Face{tube, Form::Cylinder, ofSag},
           Face{tube, Form::Cylinder, onVertices},
           Face{cone, Form::Cone, ofSag},
           Face{cone, Form::Cone, onVertices},
           Face{support::Icosphere(10, 3), Form::Sphere, onVertices},
           Face{support::Torus(30, 10, 60, 16, 2), Form::Torus, ofSag},
           Face{support::Torus(30, 10, 60, 24, 2), Form::Torus, onVertices},
       })
    for (const bool isExact : {true, false})
      for (const double tolerance : {1e-9, 0.002, 0.1}) {
        const Shape scan = support::WithSmoothNoise(shape, isExact ? 0 : 0.02, 0.5, 1);
        const auto mesh = support::MakeMesh(support::Turned(scan, {1, 2, 3}, 0.7));
        Recogniser recogniser(*mesh);
        recogniser.SetDetectOption({true, true, true, true, true, false});
        setTolerance(recogniser, tolerance);
        ASSERT_EQ(recogniser.Run(), 0);
        Form form;
        recogniser.GetType(form);
        EXPECT_EQ(form.GetType(), isExact || tolerance > 0.01 ? type : Form::FreeSurface)
            << type << ' ' << isExact << ' ' << tolerance;
      }
}

// A ball passes through both rings of their corners, and a cone through any six corners.
TEST(FaceRecogniser, FindsNoisyChamfersAndThoseOfCorners) {
  for (const double degrees : {45.0, 60.0}) {
    const double angle = degrees / VRKRadianToDegree;
    const Shape chamfer = support::Cone(30, 30 - 2 * std::sin(angle), 2 * std::cos(angle), 24, 1);
    for (std::uint32_t draw = 1; draw <= 20; ++draw)
      for (const double tolerance : {0.0, 0.12}) {
        const auto mesh = support::MakeMesh(support::WithNoise(chamfer, 0.06, draw));
        Recogniser recogniser(*mesh);
        if (tolerance > 0) recogniser.SetTolOnVertices(tolerance);
        ASSERT_EQ(recogniser.Run(), 0);
        Form form;
        recogniser.GetType(form);
        EXPECT_TRUE(form.IsCone()) << degrees << ' ' << draw << ' ' << tolerance;
      }
  }
  for (const int strips : {2, 3, 4})
    for (const Placement& placement : Placements())
      ExpectForm({"", {}, Form::Cone, {45}, 5}, placement,
                 Recognise(placement.Place(support::Cone(5, 4, 1, strips, 1, kFullTurn / 4)), false, 1e4));
}

// The triangles of both stand off the cylinder through their corners by more than a tenth of its radius.
TEST(FaceRecogniser, TellsCoarseCylindersFromPrisms) {
  Shape coarse = support::Tube(10, 30, 2, 12, 1.9);
  std::mt19937 random(1);
  std::uniform_real_distribution<double> shift(-0.35, 0.35);
  for (VRKMathPoint& p : coarse.points) {
    const double angle = std::atan2(p.y, p.x);
    if (std::abs(angle - 0.95) > 0.1) continue;  // on a straight border
    const double moved = angle + shift(random);
    p = {10 * std::cos(moved), 10 * std::sin(moved), p.z};
  }
  for (const bool filter : {false, true}) {
    EXPECT_TRUE(Recognise(coarse, filter).IsCylinder());
    EXPECT_FALSE(Recognise(support::Tube(10, 30, 6, 12), filter).IsCylinder());
    EXPECT_FALSE(Recognise(support::Tube(10, 30, 2, 12, 2.1), filter).IsCylinder());
  }
}

// All sections of a ball have its centre and radius.
TEST(FaceRecogniser, TakesABallForAFilletOnlyWhenAskedForNothingElse) {
  const auto mesh = support::MakeMesh(BallSector(7, 0.6, 1.5));
  for (const bool isAlone : {true, false}) {
    support::Messages messages;
    Recogniser recogniser(*mesh);
    recogniser.SetDetectOption({!isAlone, false, false, false, false, true});
    ASSERT_EQ(recogniser.Run(), 0);
    Form form;
    recogniser.GetType(form);
    VRKMathPoint centre;
    double radius = 0;
    ASSERT_TRUE(isAlone ? form.GetFilletParameters(radius) : form.GetSphereParameters(centre, radius));
    EXPECT_NEAR(radius, 7, 1e-3);
    EXPECT_EQ(messages.Contain(" Fillet avec meme Rayon et meme centre "), !isAlone);
  }
}

// A form is sound when nothing in it is zero that gives it its shape, or not a number.
bool IsSound(const Form& form) {
  VRKMathPoint p, p2;
  VRKMathVector axis{0, 0, 1};
  double r1 = 1, r2 = 1;
  form.GetPlaneParameters(p, axis);
  form.GetCylinderParameters(p, axis, r1);
  form.GetSphereParameters(p, r1);
  form.GetTorusParameters(p, axis, r1, r2);
  if (form.GetConeParameters(p, p2, axis, r1, r2)) {
    if (!(p.DistanceTo(p2) > 0)) return false;
    r2 = 1;  // may be a tip
  }
  form.GetFilletParameters(r1);
  return std::isfinite(p.x + p.y + p.z) && std::abs(axis.Norm() - 1) < 1e-9 && r1 > 0 && r2 > 0 &&
         std::isfinite(r1 + r2);
}

// Every way to ask: all forms, one alone, one forced.
template <class Ask>
void ForEachQuestion(Ask&& ask) {
  for (int kind = 0; kind <= 12; ++kind)
    for (const bool filter : {false, true}) {
      SCOPED_TRACE(testing::Message() << "question " << kind << (filter ? ", filtered" : ""));
      ask([&](Recogniser& recogniser) {
        recogniser.SetFiltreAlignPts(filter);
        Recogniser::Switches only{};
        if (kind > 6) recogniser.ForceDetection(kind - 6);
        if (kind == 0 || kind > 6) return;
        only[kind - 1] = true;
        recogniser.SetDetectOption(only);
      });
    }
}

TEST(FaceRecogniser, FindsNoFormWithoutArea) {
  const VRKMathPoint p{1, 1, 1}, q{2.1, 2.2, 2.3};
  Shape line = support::Patch(10, 10, 5, 5), slivers = line, point = line;
  for (VRKMathPoint& v : line.points) v = Lerp(p, q, v.x + 0.37 * v.y);
  for (VRKMathPoint& v : slivers.points) v.y *= 1e-13;
  for (VRKMathPoint& v : point.points) v = p;
  const std::vector<std::pair<const char*, Shape>> shapes{
      {"one triangle", {{p, q, {0, 0, 0}}, {{1, 2, 3}}}},
      {"one triangle on a line", {{p, Lerp(p, q, 0.3), q}, {{1, 2, 3}}}},
      {"points on a line", line},
      {"slivers", slivers},
      {"equal points", point},
  };
  for (const auto& [name, shape] : shapes)
    ForEachQuestion([&](auto&& setUp) {
      const auto mesh = support::MakeMesh(shape);
      Recogniser recogniser(*mesh);
      setUp(recogniser);
      EXPECT_EQ(recogniser.Run(), 0) << name;
      Form form;
      recogniser.GetType(form);
      EXPECT_TRUE(IsSound(form)) << name << ' ' << form.GetType();
      EXPECT_TRUE(form.GetType() == Form::FreeSurface || (shape.triangles.size() == 1 && form.IsPlane()))
          << name << ' ' << form.GetType();
    });
}

TEST(FaceRecogniser, RefusesMeshesThatAreNoFace) {
  const std::array meshes{support::MakeMesh({}), support::MakeMesh({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {}}),
                          support::MakeMeshWithGaps(support::Tube(10, 30, 24, 3))};
  for (const auto& mesh : meshes) {
    Recogniser recogniser(*mesh);
    Form form;
    form.SetLine({}, {1, 1, 1});
    EXPECT_EQ(recogniser.Run(), 1);
    recogniser.GetType(form);
    EXPECT_EQ(form.GetType(), Form::Line);  // as it was
  }
}

TEST(FaceRecogniser, LooksForNothingWithEverySwitchOff) {
  for (const Case& c : Cases()) {
    const auto mesh = support::MakeMesh(c.shape);
    Recogniser recogniser(*mesh);
    recogniser.SetDetectOption({});
    EXPECT_EQ(recogniser.Run(), 0);
    Form form;
    recogniser.GetType(form);
    EXPECT_EQ(form.GetType(), Form::FreeSurface) << c.name;
  }
}

// A cylinder is a cone of equal radii, and comes out as a cylinder when only cones are looked for.
TEST(FaceRecogniser, FindsNoFormButTheOneAskedFor) {
  const std::array kinds{Form::Plane, Form::Cylinder, Form::Cone, Form::Sphere, Form::Torus};
  for (const Case& c : Cases())
    for (std::size_t kind = 0; kind < kinds.size(); ++kind) {
      const auto mesh = support::MakeMesh(c.shape);
      Recogniser recogniser(*mesh);
      Recogniser::Switches only{};
      only[kind] = true;
      recogniser.SetDetectOption(only);
      recogniser.Run();
      Form form;
      recogniser.GetType(form);
      const bool isFound = c.type == kinds[kind] || (c.type == Form::Cylinder && kinds[kind] == Form::Cone);
      EXPECT_EQ(form.GetType(), isFound ? c.type : Form::FreeSurface) << c.name << ' ' << kind;
    }
}

// The best candidate comes out, with its distance, however poor it is; or none when it is too poor.
TEST(FaceRecogniser, ForcesAForm) {
  const std::array kinds{Form::Plane, Form::Cylinder, Form::Cone, Form::Sphere, Form::Torus};
  for (const Case& c : Cases())
    for (std::size_t kind = 0; kind < kinds.size(); ++kind) {
      SCOPED_TRACE(testing::Message() << c.name << ' ' << kind);
      const auto mesh = support::MakeMesh(c.shape);
      Recogniser recogniser(*mesh);
      recogniser.ForceDetection(static_cast<int>(kind) + 1);
      recogniser.Run();
      Form form;
      recogniser.GetType(form);
      EXPECT_TRUE(form.GetType() == kinds[kind] || form.GetType() == Form::FreeSurface) << form.GetType();
      EXPECT_TRUE(IsSound(form));
      double largest = 0, within = 0;
      recogniser.GetMaxError(0.01, largest, within);
      if (c.type == kinds[kind]) {
        ExpectForm(c, {}, form);
        EXPECT_LT(largest, 1e-6);
        EXPECT_EQ(within, 100);
      } else if (!(c.type == Form::Cylinder && kinds[kind] == Form::Cone)) {
        EXPECT_GT(largest, 0.001);  // wide tori come near to a cone
      }
    }
}

// A straight pipe lies on rings hundreds of times as wide as itself, and in the waist of tubes as huge. On an
// elbow the fit is nearer to the truth than where it starts, whichever comes nearer to the farthest vertex.
TEST(FaceRecogniser, ForcesToriWithTheRadiusOfNoisyTubes) {
  struct Tube {
    support::Shape shape;
    double noise;
    std::uint32_t seed;
    double tolerance;  // of the vertices; 0: not set
  };
  for (const auto& [shape, noise, seed, tolerance] :
       {Tube{support::Tube(10, 60, 24, 8), 0.02, 6, 0.06}, Tube{support::Tube(10, 30, 24, 8), 0.02, 1, 0.06},
        Tube{support::Torus(50, 10, 12, 24, 1), 0.3, 4, 0}}) {
    const auto mesh = support::MakeMesh(support::WithNoise(shape, noise, seed));
    Recogniser recogniser(*mesh);
    recogniser.ForceDetection(5);
    if (tolerance > 0) recogniser.SetTolOnVertices(tolerance);
    ASSERT_EQ(recogniser.Run(), 0);
    Form form;
    recogniser.GetType(form);
    VRKMathPoint centre;
    VRKMathVector axis;
    double minor = 0, major = 0;
    ASSERT_TRUE(form.GetTorusParameters(centre, axis, minor, major)) << "seed " << seed;
    EXPECT_NEAR(minor, 10, 0.01) << "seed " << seed;
  }
}

// Sections stand round the spine, a helix of radius 30, and follow it from one end to the other.
void ExpectSectionsAlongHelix(const std::vector<Recogniser::Section>& sections) {
  ASSERT_GT(sections.size(), 5u);
  const auto turn = [](const Recogniser::Section& s) { return std::atan2(s._Center.y, s._Center.x); };
  const double direction = turn(sections.back()) > turn(sections.front()) ? 1 : -1;
  for (std::size_t i = 0; i < sections.size(); ++i) {
    EXPECT_NEAR(sections[i]._Radius, 5, 0.1);
    EXPECT_NEAR(std::hypot(sections[i]._Center.x, sections[i]._Center.y), 30, 0.1);
    EXPECT_NEAR(sections[i]._Center.z, 5 * turn(sections[i]), 0.1);
    EXPECT_TRUE(i == 0 || (turn(sections[i]) - turn(sections[i - 1])) * direction > -0.01);
  }
}

TEST(FaceRecogniser, FindsFillets) {
  for (const bool isClosed : {false, true})
    for (const bool isAcross : {false, true}) {
      SCOPED_TRACE(testing::Message() << isClosed << isAcross);
      const auto mesh = support::MakeMesh(
          support::HelicalTube(30, 5, 5, 60, isClosed ? 32 : 10, 2.5, isClosed ? kFullTurn : 1.5));
      Recogniser recogniser(*mesh);
      recogniser.SetFilletVersion(isAcross, true);
      ASSERT_EQ(recogniser.Run(), 0);
      Form form;
      recogniser.GetType(form);
      double radius = 0;
      ASSERT_TRUE(form.GetFilletParameters(radius)) << form.GetType();
      EXPECT_NEAR(radius, 5, 0.05);
      std::vector<Recogniser::Section> sections;
      bool closed = false;
      recogniser.GetParameters(sections, closed);
      EXPECT_EQ(closed, isClosed && !isAcross);
      ExpectSectionsAlongHelix(sections);
      std::vector<double> radii;
      std::vector<VRKMathVector> axes;
      recogniser.GetInfosFillet(radii, axes);
      EXPECT_EQ(std::ssize(radii), isAcross ? mesh->GetNbTriangles() : 0);
    }
}

TEST(FaceRecogniser, CutsFilletsAtImposedPoints) {
  const auto mesh = support::MakeMesh(support::HelicalTube(30, 5, 5, 60, 10, 2.5, 1.5));
  std::vector<VRKMathPoint> points;
  for (int i = 1; i < 10; ++i)
    points.push_back({34 * std::cos(0.25 * i), 34 * std::sin(0.25 * i), 1.25 * i + 3});
  Recogniser recogniser(*mesh);
  recogniser.ForceDetection(6);
  recogniser.SetTolOnVertices(0.5);
  recogniser.ImposedPlaneMeshIntersector(points, 5);
  ASSERT_EQ(recogniser.Run(), 0);
  std::vector<Recogniser::Section> sections;
  bool closed = false;
  recogniser.GetParameters(sections, closed);
  EXPECT_EQ(sections.size(), points.size());
  ExpectSectionsAlongHelix(sections);
}

// Noise of a fifth of an edge. The imposed tolerance holds for every form, whatever the unit.
TEST(FaceRecogniser, FindsNoisyFacesWithinTheToleranceOfTheirVertices) {
  const std::array<std::pair<support::Shape, int>, 6> faces{{
      {support::Patch(20, 10, 20, 10), Form::Plane},
      {support::Tube(16 / 3.0, 5, 8, 5, 1.5), Form::Cylinder},
      {support::Tube(10, 15, 30, 15, 3), Form::Cylinder},
      {support::Cone(10, 4, 10, 60, 12), Form::Cone},
      {support::Icosphere(10, 3), Form::Sphere},
      {support::Torus(20, 5, 60, 15, 3, 0, 2.5), Form::Torus},
  }};
  for (const double unit : {0.01, 1.0, 20.0})
    for (const auto& [shape, kind] : faces)
      for (const std::uint32_t seed : {1u, 5u}) {
        const support::Shape placed = support::Turned(support::Scaled(shape, unit), {1, -2, 0.5}, 1.1);
        const auto mesh = support::MakeMesh(support::WithNoise(placed, 0.2 * unit, seed));
        Recogniser recogniser(*mesh);
        recogniser.SetTolOnVertices(0.4 * unit);
        ASSERT_EQ(recogniser.Run(), 0);
        Form form;
        recogniser.GetType(form);
        EXPECT_EQ(form.GetType(), kind) << "seed " << seed << ", unit " << unit;
      }
}

// A division gives some triangles of the faces beside to a scanned one. Their corners lie on no pipe and on
// no other ring either.
TEST(FaceRecogniser, FindsScannedFacesWithTheirRims) {
  constexpr double kNoise = 0.03;
  for (const auto& [shape, type] : {std::pair{support::Cone(20, 12, 20, 80, 12), Form::Cone},
                                    {support::Tube(20, 20, 80, 12), Form::Cylinder},
                                    {support::Revolved(BallProfile(30, 0.4), false, 60), Form::Sphere}})
    for (std::uint32_t seed = 1; seed <= 5; ++seed) {
      support::Shape face = support::WithNoise(shape, kNoise, seed);
      const double top = std::ranges::max(shape.points, {}, &VRKMathPoint::z).z;
      std::mt19937 random(seed);
      for (VRKMathPoint& p : face.points)  // level with the rim, towards the axis
        if (p.z > top - 3 * kNoise && random() % 3 == 0) p = {0.98 * p.x, 0.98 * p.y, p.z};
      const auto mesh = support::MakeMesh(support::Turned(face, {1, 2, 3}, 1));
      Recogniser recogniser(*mesh);
      recogniser.SetTolOnVertices(2 * kNoise);
      ASSERT_EQ(recogniser.Run(), 0);
      Form form;
      recogniser.GetType(form);
      EXPECT_EQ(form.GetType(), type) << seed;
    }
}

// As the groups of a file are given. Sections tell the vertices by their given numbers.
TEST(FaceRecogniser, ReadsFacesWithTheVerticesOfTheirPart) {
  support::Shape part = support::HelicalTube(30, 5, 5, 60, 10, 2.5, 1.5);
  for (int i = 0; i < 50; ++i) {
    part.points.insert(part.points.begin(), {100.0 + i, 0, 10.0 * i});
    for (auto& triangle : part.triangles)
      for (int& corner : triangle) ++corner;
  }
  const auto mesh = support::MakeMesh(part);
  Recogniser recogniser(*mesh);
  ASSERT_EQ(recogniser.Run(), 0);
  Form form;
  recogniser.GetType(form);
  EXPECT_TRUE(form.IsFillet());
  std::vector<Recogniser::Section> sections;
  bool isClosed = false;
  recogniser.GetParameters(sections, isClosed);
  ExpectSectionsAlongHelix(sections);
  for (const Recogniser::Section& section : sections)
    EXPECT_NEAR(mesh->GetVertexPosition(section._Vertex).DistanceTo(section._Center), 5, 0.05);
}

// Of a thousand vertices a few are farther off than that.
TEST(FaceRecogniser, FindsConesWithinThreeTimesTheirNoise) {
  constexpr double kNoise = 0.1, kIndependent = 0.01;
  for (std::uint32_t draw = 1; draw <= 6; ++draw) {
    const auto mesh = support::MakeMesh(
        support::WithSmoothNoise(support::Cone(20, 10, 20, 48, 20, 4), kNoise, kIndependent, draw));
    Recogniser recogniser(*mesh);
    recogniser.SetTolOnVertices(3 * kNoise);
    ASSERT_EQ(recogniser.Run(), 0);
    Form form;
    recogniser.GetType(form);
    EXPECT_EQ(form.GetType(), Form::Cone) << draw;
  }
}

}  // namespace
