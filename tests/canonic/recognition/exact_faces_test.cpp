#include <gtest/gtest.h>

#include <random>

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "kernels/folded_angle.h"
#include "mesh/mesh_copy.h"
#include "support/form_text.h"
#include "support/messages.h"
#include "support/placements.h"

namespace {

using Form = VRKPolyGeometricForm;
using Recogniser = VRKPolyCanonicRecognizePolyFace;

Form Recognise(const support::Shape& shape, bool isFiltered) {
  const auto mesh = support::MakeMesh(shape);
  Recogniser recogniser(*mesh);
  recogniser.SetFiltreAlignPts(isFiltered);
  recogniser.Run();
  Form form;
  recogniser.GetType(form);
  return form;
}

// A cone from its tip up, as modellers mesh the end of a drilled hole: `around` sides at the rim, a ring of
// `inside` corners half way down.
support::Shape DrillEnd(double radius, double degrees, int around, int inside, double turn) {
  support::Shape shape;
  const double rise = 1 / std::tan(degrees / VRKRadianToDegree);
  for (const auto& [r, count] : {std::pair{radius, around}, {radius / 2, inside}})
    for (int i = 0; i <= count; ++i)
      shape.points.push_back({r * std::cos(turn * i / count), r * std::sin(turn * i / count), r * rise});
  shape.points.push_back({0, 0, 0});
  const auto tip = static_cast<int>(shape.points.size());
  const int nbSides = around / inside;
  for (int i = 0; i < inside; ++i) {
    const int corner = around + 2 + i, first = i * nbSides + 1;
    shape.triangles.push_back({tip, corner + 1, corner});
    for (int j = 0; j < nbSides; ++j)
      shape.triangles.push_back({j < nbSides / 2 ? corner : corner + 1, first + j + 1, first + j});
    shape.triangles.push_back({corner, corner + 1, first + nbSides / 2});
  }
  return shape;
}

// Their triangles stand far off the cone, their vertices exactly on it.
TEST(ExactFaces, AreConesHoweverCoarse) {
  for (const double degrees : {30.0, 45.0, 59.0, 70.0})
    for (const double radius : {5.0, 20.0, 150.0})
      for (const double turn : {1.57, 3.14159, 4.7})
        for (const int around : {16, 32, 48})
          for (const int inside : {4, 8})
            for (const bool isFiltered : {false, true}) {
              const Form form = Recognise(DrillEnd(radius, degrees, around, inside, turn), isFiltered);
              EXPECT_TRUE(form.IsCone())
                  << support::GetKindName(form) << ": radius " << radius << ", half-angle " << degrees << ", "
                  << turn << " rad, " << around << " sides, " << inside << " inside, filter " << isFiltered;
            }
}

TEST(ExactFaces, AreWhatTheyAreWhereverTheyLie) {
  const struct {
    const char* name;
    support::Shape shape;
    Form::Type type;
    double radius;
  } cases[] = {
      {"drill end", DrillEnd(5, 59, 32, 4, 4.7), Form::Cone, 5},
      {"wide drill end", DrillEnd(5, 70, 48, 8, 1.57), Form::Cone, 5},
      // All corners but one lie on the rim.
      {"low fan round a tip", support::Cone(25, 0, 0.5, 96, 1), Form::Cone, 25},
      {"short piece of a wide cone", support::Cone(100, 84, 7.5, 10, 3, 0.12), Form::Cone, 100},
      // Every two neighbours on its border are in line.
      {"finely cut cylinder", support::Tube(100, 15, 20, 1, 0.15), Form::Cylinder, 100},
      {"coarse ball", support::LatitudeSphere(5, 8, 5), Form::Sphere, 5},
      {"round of two strips", support::Torus(6, 5, 36, 2, 4.6, 3.5, 4.3), Form::Torus, 5},
      // The first torus that passes the tests is no better than a cylinder of 14.94.
      {"torus that looks like a cylinder", support::Torus(30, 15, 24, 6, 0.4, 0.8, 3.8), Form::Torus, 15}};
  for (const auto& c : cases)
    for (const support::Placement& place : support::GetPlacements(10))
      for (const bool isFiltered : {false, true}) {
        const auto mesh = support::MakeMesh(place.Place(c.shape));
        Recogniser recogniser(*mesh);
        recogniser.SetFiltreAlignPts(isFiltered);
        recogniser.SetMaxRadius(1e6);
        recogniser.Run();
        Form form;
        recogniser.GetType(form);
        ASSERT_EQ(form.GetType(), c.type) << c.name << ", scale " << place.scale << ", filter " << isFiltered;
        VRKMathPoint p, q;
        VRKMathVector axis;
        double radius = 0, second = 0;
        EXPECT_TRUE(form.GetCylinderParameters(p, axis, radius) ||
                    form.GetConeParameters(p, q, axis, radius, second) ||
                    form.GetSphereParameters(p, radius) || form.GetTorusParameters(p, axis, radius, second));
        EXPECT_NEAR(radius / place.scale, c.radius, 1e-3) << c.name;
      }
}

// Their borders show no circles, and the quadric of a piece may have another axis.
TEST(ExactFaces, WithRaggedBordersAreTori) {
  std::mt19937 random(1);
  const auto draw = [&](double low, double high) {
    return std::uniform_real_distribution(low, high)(random);
  };
  for (int i = 0; i < 200; ++i) {
    const double minor = draw(2, 8), major = minor * draw(1.2, 6);
    const support::Shape ring = support::Turned(support::Torus(major, minor, 48, 24), {1, 2, 3}, draw(0, 3));
    const auto whole = support::MakeMesh(i % 2 == 0 ? ring : support::InSinglePrecision(ring));
    std::vector<int> piece{1 + static_cast<int>(draw(0, whole->GetNbTriangles()))};
    while (piece.size() < 60) {
      const int inside = piece[static_cast<std::size_t>(draw(0, static_cast<double>(piece.size())))];
      const int next = whole->GetTriangleNeighbors(inside)[static_cast<std::size_t>(draw(0, 3))];
      if (std::ranges::count(piece, next) == 0) piece.push_back(next);
    }
    const auto mesh = VRKPolyMeshCopyOper().Run(*whole, piece);
    Recogniser recogniser(*mesh);
    ASSERT_EQ(recogniser.Run(), 0);
    Form form;
    recogniser.GetType(form);
    VRKMathPoint centre;
    VRKMathVector axis;
    double r = 0, R = 0;
    EXPECT_TRUE(form.GetTorusParameters(centre, axis, r, R)) << i << ": " << form.GetType();
    EXPECT_NEAR(r, minor, 0.001 * minor) << i;
    EXPECT_NEAR(R, major, 0.001 * major) << i;
  }
}

// Within a thousandth of their extent these are flat.
TEST(ExactFaces, ThatAreNarrowAreCylinders) {
  const struct {
    const char* name;
    support::Shape shape;
    double radius;
  } cases[] = {{"round along an edge", support::Tube(0.1, 60, 16, 1, support::kFullTurn / 4), 0.1},
               {"rim of a thin disc", support::Tube(5, 0.01, 63, 1), 5}};
  for (const auto& c : cases)
    for (const support::Placement& place : support::GetPlacements(10))
      for (const bool isFiltered : {false, true}) {
        const Form form = Recognise(place.Place(c.shape), isFiltered);
        VRKMathPoint point;
        VRKMathVector axis;
        double radius = 0;
        EXPECT_TRUE(form.GetCylinderParameters(point, axis, radius)) << c.name << ", scale " << place.scale;
        EXPECT_NEAR(radius / place.scale, c.radius, 1e-3 * c.radius) << c.name;
      }
}

// Balls and tori also pass through two rings of corners, or a ring and a tip, and come as near as rounding
// lets tell. So do tori of other radii to a short piece of a wide ring.
TEST(ExactFaces, OfOneRowAreWhatTheyAreWithSixDigits) {
  const double degree = 1 / VRKRadianToDegree;
  const struct {
    const char* name;
    support::Shape shape;
    Form::Type type;
  } cases[] = {{"drill tip", support::Cone(3, 0, 3 / std::tan(59 * degree), 24, 1), Form::Cone},
               {"chamfer", support::Cone(3, 2.1, 0.9, 24, 1), Form::Cone},
               {"flat chamfer", support::Cone(3, 2.4, 0.6 / std::tan(60 * degree), 24, 1), Form::Cone},
               {"shallow strip", support::Tube(70, 21, 3, 1, 9 * degree), Form::Cylinder},
               {"short piece of a ring", support::Torus(60, 8, 3, 6, 10 * degree, -45 * degree, 45 * degree),
                Form::Torus}};
  for (const auto& c : cases) {
    int nbRight = 0;
    for (int i = 0; i < 20; ++i) {
      const support::Shape placed =
          support::Moved(support::Turned(c.shape, {1, 2, 0.1 * i}, 0.3 * i), {60, -40, 5.0 * i});
      const Form form = Recognise(support::Rounded(placed, 6), false);
      VRKMathPoint p;
      VRKMathVector axis;
      double minor = 8, major = 60;
      form.GetTorusParameters(p, axis, minor, major);
      nbRight += form.GetType() == c.type && std::abs(minor - 8) < 0.5 && std::abs(major - 60) < 5;
    }
    EXPECT_GE(nbRight, 18) << c.name;
  }
}

// The tolerance says how far the vertices lie off; the triangles of a coarse mesh stand off farther.
TEST(ExactFaces, AreFoundWithinATruthfulToleranceOnVertices) {
  const double noise = 0.01;
  for (const auto& [shape, type] : {std::pair{support::Torus(30, 10, 30, 12), Form::Torus},
                                    {support::Icosphere(10, 2), Form::Sphere},
                                    {support::Cone(10, 6, 4, 18, 4), Form::Cone},
                                    {support::Tube(10, 20, 18, 4), Form::Cylinder}}) {
    const auto mesh = support::MakeMesh(support::WithNoise(shape, noise, 1));
    Recogniser recogniser(*mesh);
    recogniser.SetTolOnVertices(2 * noise);
    recogniser.Run();
    Form form;
    recogniser.GetType(form);
    EXPECT_EQ(form.GetType(), type) << support::GetKindName(form);
  }
}

// Also a form found from the circles of its two borders, or on a nearly flat strip, is no larger than the
// caller allows, who may give that of the drawing.
TEST(ExactFaces, HeedTheLargestRadius) {
  for (const auto& [shape, radius] : {std::pair{support::Tube(100, 200, 48, 4), 100},
                                      {support::Cone(100, 60, 100, 48, 4), 100},
                                      {support::Tube(300, 30, 6, 3, 0.027), 300}})
    for (const double largest : {50.0, 0.99 * radius, 150.0, 450.0}) {
      const auto mesh = support::MakeMesh(shape);
      Recogniser recogniser(*mesh);
      recogniser.SetMaxRadius(largest);
      recogniser.Run();
      Form form;
      recogniser.GetType(form);
      EXPECT_EQ(form.IsCylinder() || form.IsCone(), 1.02 * largest > radius) << support::GetKindName(form);
    }
}

// Up to the rounding of their corners they lie on cylinders, too.
TEST(ExactFaces, ThatAreFlatStaySoInFiveDigits) {
  int nbPlanes = 0;
  for (int i = 0; i < 200; ++i) {
    const support::Shape face = support::Moved(
        support::Turned(support::Patch(20 + 0.1 * i, 2 + 0.1 * i, 4, 2), {1, 2, 0.1 * i}, 0.3 * i),
        {40, -30, 0.2 * i});
    nbPlanes += Recognise(support::Rounded(face, 5), false).IsPlane();
  }
  EXPECT_GE(nbPlanes, 199);
}

// A plane has no quadric of its own, which is no error.
TEST(ExactFaces, ThatAreFlatAskForNoQuadric) {
  support::Messages messages;
  EXPECT_TRUE(Recognise(support::Turned(support::Patch(9, 7, 5, 5), {1, 2, 3}, 1), false).IsPlane());
  EXPECT_FALSE(messages.Contain(" ERROR IN ComputeQuadric \n"));
}

struct Elbow {
  double degrees, minor;
  int number;
};

class ImposedElbow : public testing::TestWithParam<Elbow> {};

// Pipe elbows round a ring of 30, with every combination of true values imposed. Over all elbows each meets
// every placement, as a face and as a cloud.
TEST_P(ImposedElbow, IsFoundExactly) {
  const auto [degrees, minor, number] = GetParam();
  const support::Shape elbow = support::Torus(30, minor, 24, 24, degrees / VRKRadianToDegree);
  const std::vector<support::Placement> places = support::GetPlacements(30);
  for (int imposed = 1; imposed < 8; ++imposed) {
    const std::size_t turn = static_cast<std::size_t>(7 * number + imposed) % (2 * places.size());
    const support::Placement& place = places[turn / 2];
    const bool isCloud = turn % 2 != 0;
    const support::Shape placed = place.Place(elbow);
    const auto mesh = support::MakeMesh(placed);
    Recogniser face(*mesh), cloud(placed.points, {}, true);
    Recogniser& recogniser = isCloud ? cloud : face;
    VRKMathVector axis = (imposed & 1) != 0 ? place.Turn({0, 0, 1}) : VRKMathVector{};
    ASSERT_EQ(recogniser.Run_FixedConstraintsForTorus(0.01 * place.scale, axis,
                                                      (imposed & 2) != 0 ? minor * place.scale : 0,
                                                      (imposed & 4) != 0 ? 30 * place.scale : 0, nullptr),
              0);
    double largest = 0, within = 0;
    recogniser.GetMaxError(0.01 * place.scale, largest, within);
    EXPECT_LT(largest / place.scale, 1e-3)
        << "imposed " << imposed << ", cloud " << isCloud << ", scale " << place.scale;
  }
}
INSTANTIATE_TEST_SUITE_P(Elbows, ImposedElbow, testing::ValuesIn([] {
                           std::vector<Elbow> elbows;
                           for (const double degrees : {30.0, 45.0, 60.0, 90.0, 120.0})
                             for (const double minor : {3.0, 6.0, 10.0, 15.0, 20.0})
                               elbows.push_back({degrees, minor, static_cast<int>(elbows.size())});
                           return elbows;
                         }()),
                         [](const auto& elbow) {
                           return "Degrees" + std::to_string(static_cast<int>(elbow.param.degrees)) +
                                  "Radius" + std::to_string(static_cast<int>(elbow.param.minor));
                         });

}  // namespace
