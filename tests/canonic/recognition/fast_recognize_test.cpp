#include <gtest/gtest.h>

#include <random>

#include "VRKPolyCanonicFastRecognizeOper.h"
#include "math/tolerance.h"
#include "support/shapes.h"

namespace {

using support::kFullTurn;
using support::Shape;
using Type = VRKPolyGeometricForm::Type;

// A shape on axis z through the origin, with the numbers that its form must have: radii in the order of the
// form's getter.
struct Case {
  const char* name;
  Shape shape;
  Type type;
  std::vector<double> radii;
};

// Part of a sphere round its pole, as triangles that share no vertices.
Shape LooseCap(double radius, double halfAngle, int around, int along) {
  std::vector<VRKMathPoint2D> profile;
  for (int i = 0; i < along; ++i) {
    const double angle = halfAngle * (along - i) / along;
    profile.push_back({radius * std::sin(angle), radius * std::cos(angle)});
  }
  profile.push_back({0, radius});
  const Shape cap = support::Revolved(profile, false, around);
  Shape loose;
  for (const auto& triangle : cap.triangles) {
    for (const int corner : triangle) loose.points.push_back(cap.points[corner - 1]);
    const int n = static_cast<int>(loose.points.size());
    loose.triangles.push_back({n - 2, n - 1, n});
  }
  return loose;
}

// The top of a tube that reaches across its axis, as on heads of screws; pointed when the centre of the arc
// lies beyond the axis.
Shape Dome(double tube, double centre) {
  std::vector<VRKMathPoint2D> profile;
  constexpr int kAlong = 12;
  const double low = 0.5, high = std::acos(-centre / tube);
  for (int i = 0; i < kAlong; ++i) {
    const double angle = low + (high - low) * i / kAlong;
    profile.push_back({centre + tube * std::cos(angle), tube * std::sin(angle)});
  }
  profile.push_back({0, tube * std::sin(high)});
  return support::Revolved(profile, false, 64);
}

const std::vector<Case>& Cases() {
  static const std::vector<Case> cases{
      {"Plane", support::Patch(20, 10, 8, 5), Type::Plane, {}},
      {"Tube", support::Tube(10, 30, 48, 6), Type::Cylinder, {10}},
      {"CoarseTube", support::Tube(1, 3, 24, 1), Type::Cylinder, {1}},
      {"HalfTube", support::Tube(10, 30, 40, 6, kFullTurn / 2), Type::Cylinder, {10}},
      {"QuarterTubeInside",
       support::Inverted(support::Tube(10, 30, 24, 6, kFullTurn / 4)),
       Type::Cylinder,
       {10}},
      {"SmallPartOfTube", support::Tube(10, 2, 10, 5, kFullTurn / 24), Type::Cylinder, {10}},
      {"Cone20", support::Cone(10, 5, 5 / std::tan(20 / VRKRadianToDegree), 64, 6), Type::Cone, {20}},
      {"Cone65", support::Cone(10, 5, 5 / std::tan(65 / VRKRadianToDegree), 64, 6), Type::Cone, {65}},
      {"HalfCone",
       support::Cone(10, 5, 8, 40, 6, kFullTurn / 2),
       Type::Cone,
       {std::atan2(5, 8) * VRKRadianToDegree}},
      {"ConeInside",
       support::Inverted(support::Cone(10, 5, 8, 64, 6)),
       Type::Cone,
       {std::atan2(5, 8) * VRKRadianToDegree}},
      {"ConeWithTip", support::Cone(10, 0, 10, 64, 8), Type::Cone, {45}},
      {"Fan", support::Cone(10, 0, 10, 64, 1), Type::Cone, {45}},
      {"Icosphere", support::Icosphere(7, 4), Type::Sphere, {7}},
      {"SmallLooseCap", LooseCap(100, 0.15, 24, 6), Type::Sphere, {100}},
      {"Torus", support::Torus(30, 5, 128, 48), Type::Torus, {5, 30}},
      {"QuarterTorus", support::Torus(30, 5, 40, 48, kFullTurn / 4), Type::Torus, {5, 30}},
      {"EdgeOfALongBend", support::Torus(80, 2.5, 100, 4, 0.8, 0, kFullTurn / 4), Type::Torus, {2.5, 80}},
      {"RoundedRim", support::Torus(1.5, 1, 63, 16, kFullTurn, 0, kFullTurn / 4), Type::Torus, {1, 1.5}},
      {"WideTube", support::Torus(4, 5, 128, 40, kFullTurn, -1.2, 1.2), Type::Torus, {5, 4}},
      {"Dome", Dome(8, 1), Type::Torus, {8, 1}},
      {"PointedDome", Dome(8, -1), Type::Torus, {8, 1}},
      {"OuterTorus", support::Torus(30, 5, 100, 30, kFullTurn / 2, -1.2, 1.2), Type::Torus, {5, 30}},
  };
  return cases;
}

enum Switch { Plane = 1, Cylinder = 2, Cone = 4, Sphere = 8, Torus = 16, All = 31 };

void SwitchOn(VRKPolyCanonicFastRecognizeOper& recogniser, int switches) {
  recogniser.SetPlaneRecognition(switches & Plane);
  recogniser.SetCylinderRecognition(switches & Cylinder);
  recogniser.SetConeRecognition(switches & Cone);
  recogniser.SetSphereRecognition(switches & Sphere);
  recogniser.SetTorusRecognition(switches & Torus);
}

// With lengths given in `unit`.
VRKPolyGeometricForm Recognize(const Shape& shape, int switches = All, double unit = 1) {
  VRKPolyCanonicFastRecognizeOper recogniser;
  recogniser.SetToleranceSag(0.1 * unit);
  recogniser.SetToleranceExact(0.001 * unit);
  SwitchOn(recogniser, switches);
  VRKPolyGeometricForm form;
  EXPECT_EQ(recogniser.Run(*support::MakeMesh(shape), form), S_OK);
  return form;
}

// Radii, or the half-angle in degrees of a cone, and how far the axis lies from the line through `origin`
// along `axis`.
struct Found {
  std::vector<double> radii;
  double axisError = 0;
};

Found Describe(const VRKPolyGeometricForm& form, const VRKMathPoint& origin, const VRKMathVector& axis) {
  VRKMathPoint p, p2;
  VRKMathVector d = axis;
  double r1 = 0, r2 = 0;
  Found found;
  if (form.GetCylinderParameters(p, d, r1)) found.radii = {r1};
  if (form.GetConeParameters(p, p2, d, r1, r2))
    found.radii = {std::abs(std::atan2(r1 - r2, Dot(p2 - p, d))) * VRKRadianToDegree};
  if (form.GetSphereParameters(p, r1)) found.radii = {r1};
  if (form.GetTorusParameters(p, d, r1, r2)) found.radii = {r1, r2};
  if (!found.radii.empty()) found.axisError = Cross(p - origin, axis).Norm() + Cross(d, axis).Norm();
  return found;
}

TEST(FastRecognition, FindsEachFormWhereverItLies) {
  const VRKMathVector turnAxis{1, -2, 0.5};
  for (const Case& c : Cases())
    for (const double away : {0.0, 1000.0, 100000.0})
      for (const double angle : {0.0, 1.1}) {
        const VRKMathVector offset{away, -2 * away, away / 3};
        const auto place = [&](const Shape& shape) {
          return support::Renumbered(support::Moved(support::Turned(shape, turnAxis, angle), offset), 17);
        };
        const VRKMathVector axis =
            support::Turned({{{0, 0, 1}}, {}}, turnAxis, angle).points[0] - VRKMathPoint{};
        const VRKPolyGeometricForm form = Recognize(place(c.shape));
        SCOPED_TRACE(std::string(c.name) + " at " + std::to_string(away) + " turned by " +
                     std::to_string(angle));
        ASSERT_EQ(form.GetType(), c.type);
        const Found found = Describe(form, VRKMathPoint{} + offset, axis);
        ASSERT_EQ(found.radii.size(), c.radii.size());
        for (std::size_t i = 0; i < c.radii.size(); ++i)
          EXPECT_NEAR(found.radii[i], c.radii[i], 1e-5 * c.radii[i]);
        EXPECT_LT(found.axisError, 0.005);
      }
}

TEST(FastRecognition, FindsEachFormAtEveryScale) {
  for (const Case& c : Cases())
    for (const double unit : {0.001, 1000.0})
      EXPECT_EQ(Recognize(support::Scaled(c.shape, unit), All, unit).GetType(), c.type)
          << c.name << ' ' << unit;
}

// With limits that suit a part in millimetres they were planes and cylinders in metres. Small faces lie far
// from the origin, where six digits put their corners less exactly.
TEST(FastRecognition, TellsFacesAlikeInEveryUnit) {
  Shape bent = support::Patch(40, 20, 10, 5), oval = support::Tube(15, 20, 48, 4);
  for (VRKMathPoint& p : bent.points) p.z = 0.1 * std::max(0.0, p.x - 20);
  for (VRKMathPoint& p : oval.points) p.y *= 0.9;
  const Case cases[]{{"Bent", bent, Type::Untyped, {}},
                     {"Oval", oval, Type::Untyped, {}},
                     {"Taper", support::Cone(15, 14.5, 20, 48, 4), Type::Cone, {}},
                     {"SmallPlane", support::Patch(2, 1, 4, 2), Type::Plane, {}},
                     {"SmallTube", support::Tube(1, 2, 24, 3), Type::Cylinder, {}}};
  for (const Case& c : cases)
    for (const double unit : {1.0, 1 / 25.4, 0.001}) {
      VRKPolyCanonicFastRecognizeOper recogniser;
      SwitchOn(recogniser, All);
      const Shape away = support::Moved(support::Turned(c.shape, {1, 2, 3}, 0.7), {150, -120, 90});
      VRKPolyGeometricForm form;
      recogniser.Run(*support::MakeMesh(support::Rounded(support::Scaled(away, unit), 6)), form);
      EXPECT_EQ(form.GetType(), c.type) << c.name << ' ' << unit;
    }
}

// With one switch on, nothing but that form: no sphere as a torus without major radius, no cylinder as a flat
// cone.
TEST(FastRecognition, FindsNoFormButItsOwn) {
  const std::array<std::pair<int, Type>, 5> switches{{{Plane, Type::Plane},
                                                      {Cylinder, Type::Cylinder},
                                                      {Cone, Type::Cone},
                                                      {Sphere, Type::Sphere},
                                                      {Torus, Type::Torus}}};
  for (const Case& c : Cases())
    for (const auto& [only, type] : switches)
      EXPECT_EQ(Recognize(c.shape, only).GetType(), type == c.type ? type : Type::Untyped)
          << c.name << ' ' << only;
}

// Curved middles are closer to the form; at the tip of a cone there is no normal to bend them.
TEST(FastRecognition, FindsFormsByCurvedTriangles) {
  for (const Case& c : Cases()) {
    VRKPolyCanonicFastRecognizeOper recogniser;
    recogniser.SetUseUVInterpolation(true);
    SwitchOn(recogniser, All);
    VRKPolyGeometricForm form;
    recogniser.Run(*support::MakeMesh(support::Renumbered(c.shape, 3)), form);
    EXPECT_EQ(form.GetType(), c.type) << c.name;
  }
}

// Big uneven triangles: the normals that the mesh makes of them are far off the form's own.
TEST(FastRecognition, FindsFormsOnCoarseMeshes) {
  std::vector<VRKMathPoint2D> arc;
  for (int i = 0; i < 4; ++i) arc.push_back({10 * std::cos(0.7 * i - 0.8), 10 * std::sin(0.7 * i - 0.8)});
  const std::array<std::pair<Shape, Type>, 4> shapes{
      {{support::Tube(10, 12, 6, 5, kFullTurn / 2), Type::Cylinder},
       {support::Cone(10, 5, 5, 6, 3, kFullTurn / 2), Type::Cone},
       {support::Revolved(arc, false, 4, kFullTurn / 2), Type::Sphere},
       {support::Torus(10, 4, 5, 4, kFullTurn / 2, -1.5, 1.5), Type::Torus}}};
  for (auto [shape, type] : shapes) {
    std::mt19937 random(5);
    std::uniform_real_distribution<double> angle(-0.2, 0.2);
    for (VRKMathPoint& p : shape.points)  // each slips along its own circle round the axis
      p = support::Turned({{p}, {}}, {0, 0, 1}, angle(random)).points[0];
    VRKPolyCanonicFastRecognizeOper recogniser;
    recogniser.SetToleranceSag(3);
    SwitchOn(recogniser, All);
    VRKPolyGeometricForm form;
    recogniser.Run(*support::MakeMesh(support::Moved(shape, {0, 0, 500})), form);
    EXPECT_EQ(form.GetType(), type);
    VRKMathPoint point{0, 0, 500};
    VRKMathVector axis;
    double radius = 0;
    form.GetCylinderParameters(point, axis, radius);
    EXPECT_NEAR(point.z, 506, 6);  // beside the face, not anywhere on its axis
  }
}

// The normals of a form turned by `lean` (radians) towards its axis, which is z; every second one to the
// other side of the surface.
VRKPolyPtr<VRKIPolyMesh> WithLeaningNormals(const Shape& shape, double lean) {
  const auto mesh = support::MakeMesh(shape);
  for (const int v : mesh->GetVertexIterator()) {
    const VRKMathVector normal = mesh->GetNormal(v), up{0, 0, 1};
    const VRKMathVector across = (up - Dot(up, normal) * normal).Normalized();
    mesh->SetNormal(v, (v % 2 == 0 ? -1 : 1) * (std::cos(lean) * normal + std::sin(lean) * across));
  }
  return mesh;
}

// Align limits the scalar product: 0.1 are 6 degrees against an axis and 26 between two normals.
TEST(FastRecognition, ChecksGivenNormals) {
  struct {
    Shape shape;
    Type type;
    double accepted, refused;  // degrees
  } const cases[]{{support::Turned(support::Patch(20, 10, 8, 5), {1, 0, 0}, 1), Type::Plane, 24, 28},
                  {support::Tube(10, 30, 48, 6), Type::Cylinder, 5, 7},
                  {support::Cone(10, 5, 5, 64, 6), Type::Cone, 6, 12},
                  {support::Torus(30, 5, 128, 48), Type::Torus, 24, 28}};
  for (const auto& [shape, type, accepted, refused] : cases)
    for (const double degrees : {0.0, accepted, refused}) {
      VRKPolyCanonicFastRecognizeOper recogniser;
      SwitchOn(recogniser, All);
      VRKPolyGeometricForm form;
      recogniser.Run(*WithLeaningNormals(shape, degrees / VRKRadianToDegree), form);
      EXPECT_EQ(form.GetType(), degrees < refused ? type : Type::Untyped) << type << ' ' << degrees;
    }
}

// The axis that its normals suggest leans so far that the tube seen along it is no circle: only its two ends
// are.
TEST(FastRecognition, FindsTheAxisOfATallTubeByItsEnds) {
  Shape tube = support::Tube(3, 30, 3, 1, kFullTurn / 4);
  for (VRKMathPoint& p : tube.points)
    if (p.z > 0) p = {1.00005 * p.x, 1.00005 * p.y, p.z};
  for (const double unit : {0.001, 1.0, 1000.0}) {
    VRKPolyCanonicFastRecognizeOper recogniser;
    SwitchOn(recogniser, Cylinder);
    recogniser.SetToleranceSag(0.1 * unit);
    recogniser.SetToleranceExact(0.001 * unit);
    VRKPolyGeometricForm form;
    const auto mesh = support::MakeMesh(support::Scaled(tube, unit));
    for (const int v : mesh->GetVertexIterator()) {
      const VRKMathPoint p = tube.points[v - 1];
      mesh->SetNormal(v, VRKMathVector{p.x, p.y, 0.06});
    }
    recogniser.Run(*mesh, form);
    EXPECT_TRUE(form.IsCylinder()) << unit;
  }
}

TEST(FastRecognition, TestsTheRimOfAFan) {
  Shape fan = support::Cone(10, 0, 10, 64, 1);
  fan.points[5] = fan.points[5] + 0.05 * (fan.points[5] - VRKMathPoint{}).Normalized();
  EXPECT_EQ(Recognize(fan).GetType(), Type::Untyped);
}

TEST(FastRecognition, RefusesFreeFormSurfaces) {
  auto wave = support::Patch(12, 12, 40, 40);
  for (VRKMathPoint& p : wave.points) p.z = std::sin(p.x) * std::sin(p.y);
  EXPECT_EQ(Recognize(wave).GetType(), Type::Untyped);
  auto dented = support::Tube(10, 30, 48, 6);
  dented.points[100].x += 0.01;
  EXPECT_EQ(Recognize(dented).GetType(), Type::Untyped);
  auto lifted = support::Patch(10, 10, 5, 5);
  lifted.points[12].z = 0.002;
  EXPECT_EQ(Recognize(lifted).GetType(), Type::Untyped);
}

TEST(FastRecognition, SliversTakeNoPart) {
  Shape patch = support::Patch(10, 10, 5, 5);
  patch.points.push_back({5, 0, 1e-7});  // beside the middle of a border edge
  patch.triangles.push_back({3, 4, static_cast<int>(patch.points.size())});
  EXPECT_EQ(Recognize(patch).GetType(), Type::Plane);
}

// A vertex amid a straight side of a half tube, with a needle between it and the side's ends. Rounding has
// put it beyond the side, so the needle is folded over.
TEST(FastRecognition, FoldedNeedlesTakeNoPart) {
  Shape tube = support::Tube(10, 30, 40, 6, kFullTurn / 2);
  const auto isOnBorder = [&](int corner) { return std::abs(tube.points[corner - 1].y) < 1e-9; };
  const int middle = static_cast<int>(tube.points.size()) + 1;
  for (std::size_t t = 0; t < tube.triangles.size(); ++t)
    for (int k = 0; k < 3; ++k) {
      const int a = tube.triangles[t][k], b = tube.triangles[t][(k + 1) % 3],
                c = tube.triangles[t][(k + 2) % 3];
      if (!isOnBorder(a) || !isOnBorder(b) || static_cast<int>(tube.points.size()) == middle) continue;
      tube.points.push_back(Lerp(tube.points[a - 1], tube.points[b - 1], 0.5) - VRKMathVector{0, 1e-9, 0});
      tube.triangles[t] = {a, middle, c};
      tube.triangles.push_back({middle, b, c});
      tube.triangles.push_back({a, b, middle});
    }
  ASSERT_EQ(static_cast<int>(tube.points.size()), middle);
  EXPECT_EQ(Recognize(tube).GetType(), Type::Cylinder);
}

TEST(FastRecognition, FindsNoFormWithoutArea) {
  const VRKMathPoint p{1, 1, 1}, q{2.1, 2.2, 2.3};
  const std::vector<Shape> shapes{
      {{p}, {}},
      {{p, q}, {}},
      {{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {}},
      {{p, p, p, p}, {{1, 2, 3}, {2, 3, 4}}},
      {{p, Lerp(p, q, 0.3), q}, {{1, 2, 3}}},
  };
  for (std::size_t i = 0; i < shapes.size(); ++i)
    for (const int switches : {Plane, Cylinder, Cone, Sphere, Torus, All})
      EXPECT_EQ(Recognize(shapes[i], switches).GetType(), Type::Untyped) << i << ' ' << switches;
}

// Its triangles lie in it whatever their tolerance.
TEST(FastRecognition, MeasuresOnlyTheVerticesOfAPlane) {
  VRKPolyCanonicFastRecognizeOper recogniser;
  recogniser.SetPlaneRecognition(true);
  recogniser.SetToleranceSag(0);
  VRKPolyGeometricForm form;
  recogniser.Run(*support::MakeMesh(support::Turned(support::Patch(20, 10, 8, 5), {1, -2, 0.5}, 1.1)), form);
  EXPECT_TRUE(form.IsPlane());
}

TEST(FastRecognition, AnswersForEmptyInput) {
  VRKPolyCanonicFastRecognizeOper recogniser;
  VRKPolyGeometricForm form;
  form.SetFreeSurf();
  EXPECT_EQ(recogniser.Run(*support::MakeMesh({}), form), S_OK);  // nothing is switched on
  EXPECT_EQ(form.GetType(), Type::Untyped);
  recogniser.SetPlaneRecognition(true);
  EXPECT_EQ(recogniser.Run(*support::MakeMesh({}), form), E_FAIL);
  EXPECT_EQ(recogniser.SetToleranceAlignExact(0.5), E_FAIL);
}

VRKIPolyCurve Polygon(int corners, double turn, double radius) {
  VRKIPolyCurve curve;
  for (int i = 0; i < corners; ++i) {
    const double angle = turn * i / corners;
    curve.AppendVertex({5 + radius * std::cos(angle), radius * std::sin(angle), 2});
  }
  return curve;
}

TEST(FastRecognition, TellsLinesAndCircles) {
  VRKPolyCanonicFastRecognizeOper both, circleOnly;
  for (auto* recogniser : {&both, &circleOnly}) recogniser->SetCircleRecognition(true);
  both.SetLineRecognition(true);

  const VRKIPolyCurve polygon = Polygon(12, kFullTurn, 1);
  for (const auto* recogniser : {&both, &circleOnly}) {
    VRKPolyGeometricForm form;
    EXPECT_EQ(recogniser->Run(polygon, form), S_OK);
    VRKMathPoint centre;
    VRKMathVector axis;
    double radius = 0;
    ASSERT_TRUE(form.GetCircleParameters(centre, axis, radius));
    EXPECT_NEAR(radius, 1, 1e-9);
    EXPECT_LT(centre.DistanceTo({5, 0, 2}), 1e-9);
  }
  VRKIPolyCurve scrambled;  // the same vertices: their chords leave the circle
  for (int i = 0; i < 12; ++i) scrambled.AppendVertex(polygon.GetVertexPosition(1 + 5 * i % 12));
  VRKIPolyCurve straight, bent;
  for (int i = 0; i < 4; ++i) {
    straight.AppendVertex({10.0 * i, i == 1 ? 0.02 : 0, 0});
    bent.AppendVertex({10.0 * i, i == 1 ? 3.0 : 0, 0});
  }
  const auto type = [&](const VRKIPolyCurve& curve) {
    VRKPolyGeometricForm form;
    both.Run(curve, form);
    return form.GetType();
  };
  EXPECT_EQ(type(scrambled), Type::Untyped);
  EXPECT_EQ(type(straight), Type::Line);
  EXPECT_EQ(type(bent), Type::Untyped);
  EXPECT_EQ(type({}), Type::Untyped);
}

// An ellipse, a rectangle and a circle. A tolerance that is set counts as it is.
TEST(FastRecognition, TellsCurvesAlikeInEveryUnit) {
  for (const double unit : {1.0, 1 / 25.4, 0.001})
    for (const double width : {0.7, 0.9, 1.0})
      for (const int corners : {4, 60}) {
        VRKIPolyCurve curve;
        for (int i = 0; i < corners; ++i) {
          const double angle = kFullTurn * (i + 0.5) / corners;
          curve.AppendVertex({50 * unit * std::cos(angle), 50 * unit * width * std::sin(angle), 0});
        }
        curve.SetClosed(true);
        VRKPolyCanonicFastRecognizeOper recogniser;
        recogniser.SetCircleRecognition(true);
        VRKPolyGeometricForm form, coarse;
        recogniser.Run(curve, form);
        EXPECT_EQ(form.IsCircle(), width == 1 && corners == 60) << unit << ' ' << width << ' ' << corners;
        recogniser.SetToleranceSag(20 * unit);
        recogniser.Run(curve, coarse);
        EXPECT_TRUE(coarse.IsCircle()) << unit << ' ' << width << ' ' << corners;
      }
}

// A straight of vertices that are measured lies on circles of metres, too; an arc on no straight. The more
// vertices, the slighter an arc they show: by its rise in standard deviations.
TEST(FastRecognition, TellsMeasuredEdgesFromArcs) {
  constexpr double length = 80, error = 0.01;
  VRKPolyCanonicFastRecognizeOper recogniser;
  recogniser.SetCircleRecognition(true);
  std::mt19937 random(1);
  std::normal_distribution<> normal(0, error);
  for (const auto& [count, least] : {std::pair{8, 20}, {80, 6}, {800, 4}})
    for (int trial = 0; trial < 20; ++trial)
      for (const double bulge : {0.0, least * error, 20 * error}) {
        VRKIPolyCurve curve;
        for (int i = 0; i <= count; ++i) {
          const double t = 2.0 * i / count - 1;
          curve.AppendVertex({length / 2 * t, bulge * (1 - t * t) + normal(random), normal(random)});
        }
        VRKPolyGeometricForm form;
        recogniser.Run(curve, form);
        EXPECT_EQ(form.IsCircle(), bulge > 0) << count << ' ' << trial;
      }
}

TEST(FastRecognition, TellsWhatIsALine) {
  VRKPolyCanonicFastRecognizeOper recogniser;
  recogniser.SetLineRecognition(true);
  struct {
    std::vector<VRKMathPoint> points;
    bool isClosed, isLine;
  } const cases[]{
      {{{1, 1, 1}, {1, 1, 1.0001}}, false, true},  // two vertices, however near
      {{{0, 0, 0}, {10, 0.02, 0}, {20, 0, 0}}, false, true},
      {{{0, 0, 0}, {1, 0.02, 0}, {20, 0, 0}}, false, false},  // the angle at the start counts
      {{{0, 0, 0}, {10, 0, 0}, {20, 0, 0}}, true, false},
      {{{0, 0, 0}, {10, 0, 0}, {0.0005, 0, 0}}, false, false},  // its ends coincide
  };
  for (const auto& [points, isClosed, isLine] : cases) {
    VRKIPolyCurve curve;
    for (const VRKMathPoint& p : points) curve.AppendVertex(p);
    curve.SetClosed(isClosed);
    VRKPolyGeometricForm form;
    EXPECT_EQ(recogniser.Run(curve, form), S_OK);
    EXPECT_EQ(form.GetType(), isLine ? Type::Line : Type::Untyped) << points[1].x;
  }
}

// The sides of a hexagon lie too far inside its circle, the curves that its tangents give do not.
TEST(FastRecognition, MeasuresCurvedEdgesByTheirTangents) {
  VRKIPolyCurve hexagon = Polygon(6, kFullTurn, 2);
  const auto isCircle = [&](bool curved) {
    VRKPolyCanonicFastRecognizeOper recogniser;
    recogniser.SetCircleRecognition(true);
    recogniser.SetUseUVInterpolation(curved);
    VRKPolyGeometricForm form;
    recogniser.Run(hexagon, form);
    return form.GetType() == Type::Circle;
  };
  EXPECT_FALSE(isCircle(false));
  EXPECT_FALSE(isCircle(true));  // there are no tangents yet
  for (const int v : hexagon.GetVertexIterator()) {
    const VRKMathVector u = hexagon.GetVertexPosition(v) - VRKMathPoint{5, 0, 2};
    hexagon.SetTangent(v, {-u.y / 2, u.x / 2, 0});
  }
  EXPECT_TRUE(isCircle(true));
  EXPECT_FALSE(isCircle(false));
}

}  // namespace
