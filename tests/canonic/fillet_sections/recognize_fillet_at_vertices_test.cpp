/*
 * Runs the recogniser on generated meshes and checks whether it calls them a fillet, a plane or
 * neither, and with what radius and angle. The recogniser takes a mesh and a list of triangle
 * numbers; Run does the work, and the form, angle and sections are fetched afterwards. The shapes
 * are rescaled, turned, moved, renumbered and roughened, none of which may change the verdict.
 * Shapes that resemble a fillet only in places, such as cones, capped pipes and bowls, must be
 * turned down.
 */
#include <gtest/gtest.h>

#include "VRKPolyP2D_RecognizeFilletV_2.h"
#include "support/shapes.h"

namespace {

// Radius and angle are compared only if the recogniser reports a fillet, so for the other types
// they are mere fillers.
struct Case {
  const char* name;
  support::Shape shape;
  int type;
  double radius, angle;
};

// With a few round holes.
support::Shape WavySheet() {
  support::Shape sheet = support::Patch(6, 6, 20, 20), rest;
  const std::vector<VRKMathPoint> holes{{1, 1, 0}, {2, 4, 0}, {3, 2, 0}, {4.5, 4.5, 0}, {5, 1, 0}};
  const auto isInHole = [&](const VRKMathPoint& p) {
    return std::ranges::any_of(holes, [&](const VRKMathPoint& hole) { return p.DistanceTo(hole) < 0.5; });
  };
  // Maps an old vertex number to its new one, with 0 for a vertex not met yet. Numbers start at 1,
  // hence the extra element.
  std::vector<int> number(sheet.points.size() + 1);
  for (std::array<int, 3> corners : sheet.triangles) {
    // The first corner alone decides whether a triangle falls into a hole, so the rims are
    // slightly ragged.
    if (isInHole(sheet.points[corners[0] - 1])) continue;
    for (int& v : corners) {
      // A vertex is copied when the first remaining triangle uses it. Vertices inside the holes
      // that no triangle uses are thus left out, and shared ones stay shared.
      if (number[v] == 0) {
        const auto& [x, y, z] = sheet.points[v - 1];
        rest.points.push_back({x, y, std::sin(x) * std::sin(y)});
        number[v] = static_cast<int>(rest.points.size());
      }
      v = number[v];
    }
    rest.triangles.push_back(corners);
  }
  return rest;
}

// Its radius grows from 1 in the middle to 1.7 and more at the corners.
support::Shape Bowl() {
  support::Shape bowl = support::Patch(2, 2, 20, 20);
  // A paraboloid, at distance r from its middle, has the radii √(1 + r²) and (1 + r²)^1.5. Both
  // are 1 in the middle; at a corner, where r² = 2, they are about 1.73 and 5.2. No single radius
  // fits the whole.
  for (VRKMathPoint& p : bowl.points) p.z = ((p.x - 1) * (p.x - 1) + (p.y - 1) * (p.y - 1)) / 2;
  return bowl;
}

std::vector<Case> MakeCases() {
  using Form = VRKPolyGeometricForm;
  return {{"blend along a curve", support::Torus(30, 5, 24, 8, VRKPI / 2, 0, VRKPI / 2), Form::Fillet, 5,
           VRKPI / 2},
          {"quarter of a cylinder", support::Tube(5, 20, 6, 10, VRKPI / 2), Form::Fillet, 5, VRKPI / 2},
          {"tube", support::Tube(5, 20, 24, 10), Form::Fillet, 5, 2 * VRKPI},
          {"ten triangles", support::Tube(5, 20, 5, 1, VRKPI / 2), Form::Fillet, 5, VRKPI / 2},
          {"cone", support::Cone(3, 10, 10, 24, 12, VRKPI / 2), Form::Untyped, 0, 0},
          {"pipe with its caps", support::CappedTube(10, 30, 24, 6), Form::Untyped, 0, 0},
          {"long pipe with its caps", support::CappedTube(10, 100, 24, 12), Form::Untyped, 0, 0},
          {"wavy sheet", WavySheet(), Form::Untyped, 0, 0},
          {"bowl", Bowl(), Form::Untyped, 0, 0},
          {"flat", support::Patch(9, 9, 9, 9), Form::Plane, 0, -1}};
}

TEST(RecognizeFilletAtVertices, TellsFilletsOfAnySize) {
  support::Shape egg = support::Icosphere(1, 3);
  // A sphere stretched by a fifth: round everywhere, yet not a fillet.
  for (VRKMathPoint& p : egg.points) p.z *= 1.2;
  support::Shape round = support::Torus(30, 5, 24, 8, VRKPI / 2, 0, VRKPI / 2);
  for (const double scale : {0.1, 1.0, 100.0})
    for (const support::Shape* shape : {&egg, &round}) {
      const auto mesh = support::MakeMesh(support::Scaled(*shape, scale));
      VRKPolyP2D_RecognizeFilletV_2 recogniser(mesh.get(), support::NumberFrom1(shape->triangles.size()));
      ASSERT_EQ(recogniser.Run(), S_OK);
      VRKPolyGeometricForm form;
      recogniser.GetInfoFillet(form);
      double radius = 0;
      EXPECT_EQ(form.GetFilletParameters(radius), shape == &round) << scale;
      if (shape != &round) continue;
      // The tolerance grows with the shape, so each size is held to the same 2 percent of the
      // radius.
      EXPECT_NEAR(radius, 5 * scale, 0.1 * scale);
      std::span<const SectionOnVertex> sections;
      recogniser.GetPtrStructureSection(sections);
      // The blend runs round the z axis, and the middle of its cross-section is 30 away from it.
      // Every section must therefore have its centre at that distance, which a skewed cut would
      // miss.
      for (const SectionOnVertex& section : sections)
        EXPECT_NEAR(std::hypot(section._Center.x, section._Center.y), 30 * scale, 0.5 * scale);
    }
}

TEST(RecognizeFilletAtVertices, TellsFilletsWhereverTheyLie) {
  for (const Case& c : MakeCases())
    for (const VRKMathVector& away : {VRKMathVector{}, {100000, -100000, 50000}})
      for (const std::uint32_t seed : {0u, 5u}) {
        // The turn takes the shapes off the coordinate axes, and the move costs digits. Seed 0
        // keeps the numbering and the other shuffles it, so the verdict cannot hang on the order
        // of vertices or triangles.
        const support::Shape turned = support::Moved(support::Turned(c.shape, {3, 1, -2}, 0.8), away);
        const auto mesh = support::MakeMesh(seed == 0 ? turned : support::Renumbered(turned, seed));
        VRKPolyP2D_RecognizeFilletV_2 recogniser(mesh.get(), support::NumberFrom1(c.shape.triangles.size()));
        // Has to be set before Run, so that the sections keep the points checked at the end of the
        // loop.
        recogniser.SetReturnPointSection();
        ASSERT_EQ(recogniser.Run(), S_OK) << c.name;
        VRKPolyGeometricForm form;
        recogniser.GetInfoFillet(form);
        EXPECT_EQ(form.GetType(), c.type) << c.name;
        double radius = 0, angle = 0;
        std::span<const SectionOnVertex> sections;
        if (form.GetFilletParameters(radius)) {
          EXPECT_NEAR(radius, c.radius, 0.03) << c.name;
          recogniser.GetAngleFillet(angle);
          EXPECT_NEAR(angle, c.angle, 0.2) << c.name;
          recogniser.GetPtrStructureSection(sections);
          // Fatal, because the next line reads the first section.
          ASSERT_FALSE(sections.empty());
          EXPECT_GE(sections[0]._Points.size(), 4u);
        }
      }
}

// Sections of both are nearly circles of slightly different radii.
TEST(RecognizeFilletAtVertices, TellsGentlyCurvedFacesFromRoughShallowRounds) {
  // The dome starts as a copy of the sheet while that is still flat; the loops below then shape
  // each one on its own.
  support::Shape waves = support::Patch(60, 60, 20, 20), dome = waves;
  for (VRKMathPoint& p : waves.points) p.z = 6 * std::sin(p.x / 30) * std::sin(p.y / 20);
  for (VRKMathPoint& p : dome.points) {
    const double x = p.x / 30 - 1, y = p.y / 30 - 1;
    p.z = x * x * (5 + x + y);
  }
  // Only 20 degrees of a round with radius 5, so it rises no more than 5 * (1 - cos(10°)), about
  // 0.076, above its chord. Noise of 0.015 is a fifth of that, which makes the radii scatter
  // although the shape is a true fillet.
  const support::Shape round = support::Torus(30, 5, 24, 8, VRKPI / 2, 0, 20 / VRKRadianToDegree);
  const struct {
    const char* name;
    support::Shape shape;
    bool isFillet;
  } cases[] = {{"waves", waves, false},
               {"rough waves", support::WithNoise(waves, 0.01, 1), false},
               {"dome", dome, false},
               {"rough round", support::WithNoise(round, 0.015, 1), true},
               {"another", support::WithNoise(round, 0.015, 2), true}};
  for (const auto& [name, shape, isFillet] : cases) {
    const auto mesh = support::MakeMesh(shape);
    VRKPolyP2D_RecognizeFilletV_2 recogniser(mesh.get(), support::NumberFrom1(shape.triangles.size()));
    ASSERT_EQ(recogniser.Run(), S_OK);
    VRKPolyGeometricForm form;
    recogniser.GetInfoFillet(form);
    EXPECT_EQ(form.IsFillet(), isFillet) << name;
  }
}

// On triangles that are longer across the blend than along it, too.
TEST(RecognizeFilletAtVertices, CutsAcrossABlendRoundACurve) {
  const auto mesh = support::MakeMesh(support::Torus(26.6, 10.42, 38, 5, 2.79, 5.62, 6.91));
  VRKPolyP2D_RecognizeFilletV_2 recogniser(mesh.get(), support::NumberFrom1(mesh->GetNbTriangles()));
  ASSERT_EQ(recogniser.Run(), S_OK);
  double radius = 0, deviation = 0, smallest = 0, largest = 0;
  ASSERT_EQ(recogniser.GetInfoFillet(radius, deviation, smallest, largest), S_OK);
  // A section cut aslant shows a larger radius than one cut square to the blend, so this narrow
  // tolerance checks the cutting direction as well.
  EXPECT_NEAR(radius, 10.42, 0.01);
  EXPECT_LT(deviation, 0.01);
}

TEST(RecognizeFilletAtVertices, FindsRoundsOfAnySizeAndLength) {
  for (const double scale : {0.001, 0.01, 1.0, 1000.0})
    for (const double length : {10, 150, 2000}) {  // in radii
      // There are 16 facets across the round but just one along it. A facet is about 0.098 radii
      // wide, so at a length of 2000 radii its triangles are some 20,000 times longer than wide.
      const auto mesh = support::MakeMesh(support::Tube(scale, length * scale, 16, 1, VRKPI / 2));
      VRKPolyP2D_RecognizeFilletV_2 recogniser(mesh.get(), support::NumberFrom1(mesh->GetNbTriangles()));
      ASSERT_EQ(recogniser.Run(), S_OK) << scale;
      VRKPolyGeometricForm form;
      recogniser.GetInfoFillet(form);
      double radius = 0;
      EXPECT_TRUE(form.GetFilletParameters(radius)) << scale << ' ' << length;
      // Divided by the scale, as a fixed tolerance would mean nothing between radii of 0.001 and
      // 1000.
      EXPECT_NEAR(radius / scale, 1, 1e-3);
    }
}

TEST(RecognizeFilletAtVertices, HeedsAnExpectedRadius) {
  const auto mesh = support::MakeMesh(support::Torus(30, 5, 24, 8, VRKPI / 2, 0, VRKPI / 2));
  VRKPolyP2D_RecognizeFilletV_2 recogniser(mesh.get(), support::NumberFrom1(mesh->GetNbTriangles()));
  // The true radius is 5. An expected 5.1 is close enough, but 5.5 is not, and the shape then gets
  // no type. The same recogniser runs twice, so the second run must not keep the form found by the
  // first.
  for (const auto& [expected, type] : {std::pair{5.1, 8}, {5.5, 0}}) {
    recogniser.SetRayon(expected, 5);
    ASSERT_EQ(recogniser.Run(), S_OK);
    VRKPolyGeometricForm form;
    recogniser.GetInfoFillet(form);
    EXPECT_EQ(form.GetType(), type);
  }
}

TEST(RecognizeFilletAtVertices, RefusesHostileInputAtOnce) {
  support::Shape slivers = support::Patch(1, 1, 30, 30), points = slivers;
  // Puts all vertices on the x axis, so that every triangle has an area of zero.
  for (VRKMathPoint& p : slivers.points) p = {p.x, 0, 0};
  for (VRKMathPoint& p : points.points) p = {7, 7, 7};
  const struct {
    const char* name;
    support::Shape shape;
    int nbListed, error;
  } cases[] = {{"nothing", {}, 0, 9001000},
               {"one triangle", support::Patch(1, 1, 1, 1), 1, 9001000},
               {"slivers only", slivers, 1800, 9001000},
               {"all points equal", points, 1800, 9001000},
               {"bad numbers", support::Patch(9, 9, 3, 3), 10000, 9001000}};
  for (const auto& c : cases) {
    const auto mesh = support::MakeMesh(c.shape);
    std::vector<int> triangles = support::NumberFrom1(c.nbListed);
    // Leaves the numbers 16 to 10000 for a mesh of 18 triangles. Just three of them exist, too few
    // to work with.
    if (c.nbListed == 10000) triangles.erase(triangles.begin(), triangles.begin() + 15);
    VRKPolyP2D_RecognizeFilletV_2 recogniser(mesh.get(), triangles);
    EXPECT_EQ(recogniser.Run(), E_FAIL) << c.name;
    EXPECT_EQ(recogniser.GetError(), c.error) << c.name;
    VRKPolyGeometricForm form;
    recogniser.GetInfoFillet(form);
    // After a failed run the form can still be asked for and has type 0.
    EXPECT_EQ(form.GetType(), 0) << c.name;
  }
  VRKPolyP2D_RecognizeFilletV_2 recogniser(nullptr, {});
  EXPECT_EQ(recogniser.Run(), E_FAIL);
  // A null mesh has an error of its own, distinct from that for too few usable triangles.
  EXPECT_EQ(recogniser.GetError(), 1000002);
}

}  // namespace
