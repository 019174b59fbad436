#include "patches/geometric_form.h"

#include <gtest/gtest.h>

namespace {

TEST(GeometricForm, AnswersForItsOwnKindOnly) {
  VRKPolyGeometricForm form;
  VRKMathPoint point{7, 7, 7}, point2;
  VRKMathVector axis;
  double radius = 7, radius2 = 7;
  EXPECT_FALSE(form.GetSphereParameters(point, radius));
  form.SetTorus({1, 2, 3}, {0, 0, 2}, 1, -5);
  form.SetSeed(12);
  EXPECT_FALSE(form.GetCylinderParameters(point, axis, radius));
  EXPECT_FALSE(form.GetConeParameters(point, point2, axis, radius, radius2));
  EXPECT_EQ(point, (VRKMathPoint{7, 7, 7}));
  EXPECT_EQ(radius, 7);
  ASSERT_TRUE(form.GetTorusParameters(point, axis, radius, radius2));
  EXPECT_EQ(point, (VRKMathPoint{1, 2, 3}));
  EXPECT_EQ(axis, (VRKMathVector{0, 0, 2}));
  EXPECT_EQ(radius, 1);
  EXPECT_EQ(radius2, -5);
  EXPECT_EQ(form.GetSeed(), 12);
  form.SetFreeSurf();
  EXPECT_EQ(form.GetType(), 9);
  EXPECT_EQ(form.GetSeed(), 0);
}

TEST(GeometricForm, KeepsRadiusAndSpineOfAFilletInEitherOrder) {
  for (const bool isRadiusFirst : {true, false}) {
    VRKPolyGeometricForm form;
    form.SetPlane({}, {0, 0, 1});
    if (isRadiusFirst) form.SetFillet(3);
    VRKRawColldouble points, axes;
    for (const double x : {1.0, 2.0, 3.0}) points.Append(x);
    form.SetFilletSpine(points, axes, true);
    if (!isRadiusFirst) form.SetFillet(3);
    const VRKPolyGeometricForm copy = form;
    double radius = 0;
    ASSERT_TRUE(copy.GetFilletParameters(radius));
    EXPECT_EQ(radius, 3);
    VRKRawColldouble spine;
    bool isClosed = false;
    ASSERT_TRUE(copy.GetFilletSpineParameters(spine, axes, isClosed));
    EXPECT_EQ(spine.Size(), 3);
    EXPECT_TRUE(isClosed);
  }
}

}  // namespace
