#include <gtest/gtest.h>

#include <random>

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "support/shapes.h"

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

Shape Wave() {
  Shape wave = support::Patch(12, 12, 30, 30);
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
      {"HalfConeWithTip", support::Cone(10, 0, 10, 32, 8, kFullTurn / 2), Form::Cone, {45}, 10},
      {"SphereOctant", Octant(7), Form::Sphere, {7}, 7},
      {"ClosedSphere", support::Icosphere(7, 3), Form::Sphere, {7}, 7},
      {"QuarterTorus", support::Torus(30, 5, 24, 32, kFullTurn / 4), Form::Torus, {5, 30}, 30},
      {"HalfTorus", support::Torus(30, 5, 48, 32, kFullTurn / 2), Form::Torus, {5, 30}, 30},
      {"ClosedTorus", support::Torus(30, 5, 96, 32), Form::Torus, {5, 30}, 30},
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

Form Recognise(const Shape& shape, bool filter) {
  const auto mesh = support::MakeMesh(shape);
  Recogniser recogniser(*mesh);
  recogniser.SetFiltreAlignPts(filter);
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
      if (c.largestRadius * placement.scale >= 500) continue;
      const Shape placed = placement.Place(c.shape);
      for (const bool filter : {false, true})
        for (const Shape& shape : {placed, support::Renumbered(placed, 5)}) {
          SCOPED_TRACE(testing::Message()
                       << c.name << " scaled by " << placement.scale << ", turned by " << placement.angle
                       << ", at " << placement.shift << (filter ? ", filtered" : ""));
          ExpectForm(c, placement, Recognise(shape, filter));
        }
    }
}

}  // namespace
