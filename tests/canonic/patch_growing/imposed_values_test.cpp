/*
 * Checks what values imposed on a detection, such as an axis, a point or radii, do to the patch
 * that grows from a click. The parts are exact or slightly disturbed solids whose triangle counts
 * follow from their rows, so a patch can be checked by its size. Click runs a detection on one
 * seed and returns status, triangles and form. Constraints stay in the detection object between
 * clicks, so the order of the calls matters: a count without constraints has to be taken before
 * the first one is set.
 */
#include <gtest/gtest.h>

#include "canonic/patch_growing/clicked_face.h"
#include "kernels/folded_angle.h"
#include "mesh/facet_geometry.h"
#include "support/shapes.h"

namespace {

using Form = VRKPolyGeometricForm;

TEST(DetectPatch, KeepsConesBetweenImposedRadii) {
  // From radius 10 at the height 0 to 4 at 30, in rows of equal height.
  const std::vector<VRKMathPoint2D> profile{{0, 0},  {10, 0}, {9, 5},  {8, 10}, {7, 15},
                                            {6, 20}, {5, 25}, {4, 30}, {0, 30}};
  constexpr int kAround = 36, kRow = 2 * kAround;
  const auto cone = support::MakeMesh(support::Revolved(profile, false, kAround));
  // The middles of a row's triangles lie at one and two thirds of its height of 5, so 11.7 meets
  // the row from radius 8 to 7 and 1.7 the one from 10 to 9. 0 stands for none, as triangles count
  // from 1.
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
  // A null axis leaves the direction free. Between the radii 6 and 9 lie three of the six rows;
  // the click at height 1.7 is on radius 9 to 10 and therefore outside.
  detection.FixedConstraintsForCone({}, 6, 9);
  EXPECT_EQ(Click(detection, Form::Cone, middle, *cone).triangles.Size(), 3 * kRow);
  EXPECT_EQ(Click(detection, Form::Cone, wide, *cone).status, E_FAIL);  // clicked outside
}

// As nominal values are.
TEST(DetectPatch, KeepsWholeFacesWhereImposedRadiiAreAHairOff) {
  // Cut at a slant after it was meshed: corners on the cut stand inside the rod.
  const support::Shape whole = support::CappedTube(10, 40, 36, 1),
                       cut = support::CutOff(support::CutOff(whole, {0, 0, 30}, {0.5, 0, 0.8}), {0, 0, 12},
                                             {0.1, 0.6, -0.8});
  for (const support::Shape& rod : {cut, support::WithNoise(support::CappedTube(10, 40, 36, 12), 0.2, 3)}) {
    const auto mesh = support::MakeMesh(rod);
    const std::vector<int> all = support::NumberFrom1(rod.triangles.size());
    const int seed = *std::ranges::find_if(all, [&](int t) {
      const VRKMathPoint centre = VRKFacetCentroid(mesh->GetTrianglePositions(t));
      return std::hypot(centre.x, centre.y) > 9 && std::abs(centre.z - 20) < 5;
    });
    VRKPolyDetectPatch detection;
    // Taken before anything is imposed, as the measure for the runs below. The detection is made
    // anew for each rod so that no radius of the last one remains.
    const int nbWhole = Click(detection, Form::Cylinder, seed, *mesh).triangles.Size();
    ASSERT_GT(nbWhole, 36);
    // Imposed radii of 10, 10.002 and 10.05 must still give nearly the whole side, while 11 below
    // is refused.
    for (const double off : {0.0, 0.0002, 0.005}) {
      detection.FixedConstraintsForCylinder({}, 10 * (1 + off));
      EXPECT_GE(Click(detection, Form::Cylinder, seed, *mesh).triangles.Size(), 0.95 * nbWhole) << off;
    }
    detection.FixedConstraintsForCylinder({}, 11);
    EXPECT_EQ(Click(detection, Form::Cylinder, seed, *mesh).status, E_FAIL);
  }
}

// On a gentle taper these may lead into the next row, and where it has many rows the exact ones do.
TEST(DetectPatch, KeepsBandsOfConesWhereImposedRadiiAreAHairOff) {
  constexpr int kAround = 36;
  struct Case {
    int nbRows, first, last;
    double row, off;  // by which the radius changes, and the share by which the imposed ones are off
  };
  for (const auto& [nbRows, first, last, row, off] :
       {Case{8, 2, 6, 0.5, 0.004}, {8, 2, 6, 0.5, -0.004}, {8, 2, 6, 0.02, 0}, {40, 8, 32, 0.02, 0}}) {
    // With 8 rows of 0.5, rows 2 to 6 run from radius 9 to 7. Off by 0.004, the imposed radii
    // become 8.964 and 7.028, inside the true band, and with the other sign outside it. The answer
    // must stay at 4 rows of 72 triangles.
    const double inner = 10 - last * row, outer = 10 - first * row;
    const auto cone = support::MakeMesh(support::Cone(10, 10 - nbRows * row, 32, kAround, nbRows));
    VRKPolyDetectPatch detection;
    // The larger radius comes first here and the smaller one first in the test above: either order
    // will do.
    detection.FixedConstraintsForCone({}, outer * (1 - off), inner * (1 + off));
    const int seed = (first + last) * kAround;  // in the middle
    EXPECT_EQ(Click(detection, Form::Cone, seed, *cone).triangles.Size(), 2 * kAround * (last - first))
        << nbRows << ' ' << row << ' ' << off;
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

  // The axis need not be a unit vector. The point lies 0.1 beside the true axis, so the result
  // shows whether the axis was really led through it.
  detection.FixedConstraintsForCylinder({0, 0, 5}, VRKMathPoint{0.1, 0, 7});
  // Constraints must survive both the copy constructor and the assignment, since the click is made
  // on the last copy.
  const VRKPolyDetectPatch copy = detection;
  VRKPolyDetectPatch another;
  another = copy;
  ASSERT_TRUE(Click(another, Form::Cylinder, 1441, *tube).form.GetCylinderParameters(point, axis, radius));
  EXPECT_NEAR(Cross(VRKMathPoint{0.1, 0, 7} - point, axis).Norm(), 0, 1e-9);
  EXPECT_EQ(FoldedAngle(axis, {0, 0, 1}), 0);

  // A unit vector counts however coarse the resolution is.
  VRKPolyDetectPatch coarse(VRKTolerance(1));
  // The axis leans by 37 degrees, so a click that honours it fails. Were it dropped as too short,
  // the tube would be found.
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
    // A centre off by 0.1 of 10 is accepted and handed back exactly as imposed, not fitted again;
    // one off by 1 is refused. Scaling part and point together must not change that.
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
  // Over a height of 1, a lean of 1 degree shifts the wall by 0.017 and one of 5 degrees by 0.087.
  for (const auto& [degrees, status] : {std::pair{1.0, S_OK}, {5.0, E_FAIL}}) {
    const double lean = degrees / VRKRadianToDegree;
    detection.FixedConstraintsForCylinder({std::sin(lean), 0, std::cos(lean)}, 0.0);
    EXPECT_EQ(Click(detection, Form::Cylinder, 60, *disc).status, status) << degrees;
  }

  constexpr int kRows = 8;
  std::vector<VRKMathPoint2D> profile;
  // From the rim, at radius 5 and height 8.66, up to the pole at height 10. The ball's centre is
  // the origin, so a centre imposed at -10 * off is wrong by just that share of the radius.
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
