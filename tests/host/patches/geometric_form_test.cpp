/*
 * Checks a geometric form that can be of one of several kinds, driven by a table. A row holds the
 * kind's number, its question, a setter, a getter and the parameters expected back, and the tests
 * combine the rows to see that a form answers for its current kind and keeps nothing of an earlier
 * one. Further tests cover moving, the seed and the two-part data of a fillet, including copies
 * that must stay as they are when the original moves.
 */
#include "patches/geometric_form.h"

#include <gtest/gtest.h>

namespace {

using Form = VRKPolyGeometricForm;

// All parameters that any kind has, in the order of its setter.
struct Parameters {
  // No row sets a point, axis or radius of sevens. A getter that writes to its outputs although it
  // answers false is therefore noticed, and so is one that leaves out a parameter.
  VRKMathPoint point1{7, 7, 7}, point2{7, 7, 7};
  VRKMathVector axis1{7, 7, 7}, axis2{7, 7, 7};
  double radius1 = 7, radius2 = 7;
  bool operator==(const Parameters&) const = default;
};

struct Kind {
  int type;
  bool (Form::*isOfKind)() const;  // null: the kind has no question of its own
  void (*set)(Form&);
  bool (*get)(const Form&, Parameters&);
  Parameters expected;
};

constexpr VRKMathPoint kPoint1{1, 2, 3}, kPoint2{4, 5, 6};
// The axes are not of unit length, and the rows expect them back just as they were given.
constexpr VRKMathVector kAxis1{0, 0, 2}, kAxis2{0, 3, 0};
constexpr Parameters kNone;

// The expected values fill the slots in the order of Parameters, and slots that a kind does not
// have keep the sevens. Negative radii must come back with their sign. Type 7 has two rows because
// it has two setters.
const Kind kKinds[] = {
    {1,
     nullptr,
     [](Form& f) { f.SetLine(kPoint1, kPoint2); },
     [](const Form& f, Parameters& p) { return f.GetLineParameters(p.point1, p.point2); },
     {kPoint1, kPoint2}},
    {2,
     &Form::IsPlane,
     [](Form& f) { f.SetPlane(kPoint1, kAxis1); },
     [](const Form& f, Parameters& p) { return f.GetPlaneParameters(p.point1, p.axis1); },
     {kPoint1, kNone.point2, kAxis1}},
    {3,
     &Form::IsCircle,
     [](Form& f) { f.SetCircle(kPoint1, kAxis1, -5); },
     [](const Form& f, Parameters& p) { return f.GetCircleParameters(p.point1, p.axis1, p.radius1); },
     {kPoint1, kNone.point2, kAxis1, kNone.axis2, -5}},
    {4,
     &Form::IsCylinder,
     [](Form& f) { f.SetCylinder(kPoint1, kAxis1, 5); },
     [](const Form& f, Parameters& p) { return f.GetCylinderParameters(p.point1, p.axis1, p.radius1); },
     {kPoint1, kNone.point2, kAxis1, kNone.axis2, 5}},
    {5,
     &Form::IsCone,
     [](Form& f) { f.SetCone(kPoint1, kPoint1, kAxis1, 5, 6); },
     [](const Form& f, Parameters& p) {
       return f.GetConeParameters(p.point1, p.point2, p.axis1, p.radius1, p.radius2);
     },
     {kPoint1, kPoint1, kAxis1, kNone.axis2, 5, 6}},
    {6,
     &Form::IsSphere,
     [](Form& f) { f.SetSphere(kPoint1, 5); },
     [](const Form& f, Parameters& p) { return f.GetSphereParameters(p.point1, p.radius1); },
     {kPoint1, kNone.point2, kNone.axis1, kNone.axis2, 5}},
    {7,
     &Form::IsTorus,
     [](Form& f) { f.SetTorus(kPoint1, kAxis1, 1, -5); },
     [](const Form& f, Parameters& p) {
       return f.GetTorusParameters(p.point1, p.axis1, p.radius1, p.radius2);
     },
     {kPoint1, kNone.point2, kAxis1, kNone.axis2, 1, -5}},
    {7,
     &Form::IsTorus,
     [](Form& f) {
       // This setter takes a whole frame, and the frame's third axis is the one expected back. The
       // radii are 1 and 5; the getter does not return the last two numbers.
       f.SetTorus({kPoint1, {1, 0, 0}, {0, 1, 0}, kAxis1}, 1, 5, 0, 2);
     },
     [](const Form& f, Parameters& p) {
       return f.GetTorusParameters(p.point1, p.axis1, p.radius1, p.radius2);
     },
     {kPoint1, kNone.point2, kAxis1, kNone.axis2, 1, 5}},
    {8,
     &Form::IsFillet,
     [](Form& f) { f.SetFillet(5); },
     [](const Form& f, Parameters& p) { return f.GetFilletParameters(p.radius1); },
     {kNone.point1, kNone.point2, kNone.axis1, kNone.axis2, 5}},
    {9, nullptr, [](Form& f) { f.SetFreeSurf(); }, [](const Form&, Parameters&) { return true; }, {}},
    {10,
     nullptr,
     [](Form& f) { f.SetBand(kPoint2, kPoint1, kAxis2, kAxis1, 6, 5); },
     [](const Form& f, Parameters& p) {
       // The second point, axis and radius were given first, so a form that sorts or swaps its two
       // ends would be found out.
       return f.GetBandParameters(p.point1, p.point2, p.axis1, p.axis2, p.radius1, p.radius2);
     },
     {kPoint2, kPoint1, kAxis2, kAxis1, 6, 5}},
};

// Each kind is set on a form of every other kind, and asked for the parameters of every kind.
TEST(GeometricForm, AnswersForItsOwnKindOnly) {
  for (const Kind& before : kKinds)
    for (const Kind& kind : kKinds) {
      Form form;
      EXPECT_EQ(form.GetType(), 0);
      // Setting one kind over another shows whether parameters of the first remain readable.
      before.set(form);
      kind.set(form);
      // The seed comes after the kind, because setting a kind clears it.
      form.SetSeed(12);
      EXPECT_EQ(form.GetType(), kind.type);
      EXPECT_EQ(form.GetSeed(), 12);
      for (const Kind& asked : kKinds) {
        if (asked.isOfKind) {
          EXPECT_EQ((form.*asked.isOfKind)(), asked.type == kind.type);
        }
        Parameters parameters;
        const bool isKnown = asked.get(form, parameters);
        // Type 9 has no parameters and its row answers true for any form, so it is excepted here.
        // It writes nothing, and the comparison of the parameters below holds for it all the same.
        EXPECT_EQ(isKnown, asked.type == kind.type || asked.type == 9);
        EXPECT_EQ(parameters, asked.type == kind.type ? kind.expected : kNone);
      }
    }
}

TEST(GeometricForm, MovesWithAllItsPoints) {
  const VRKMathVector by{10, -20, 30};
  for (const Kind& kind : kKinds) {
    Form form;
    kind.set(form);
    form.Move(by);
    Parameters parameters, expected = kind.expected;
    EXPECT_EQ(kind.get(form, parameters), true);
    // Only the points that the kind has are shifted; an unused one still holds (7,7,7) and is
    // skipped. The point (1,2,3) becomes (11,−18,33), while axes and radii stay.
    for (VRKMathPoint* point : {&expected.point1, &expected.point2})
      if (*point != kNone.point1) *point += by;
    EXPECT_EQ(parameters, expected);
  }
  Form fillet;
  // Points and axes are flat lists of x, y and z, here for two points with an upright axis each.
  fillet.SetFilletSpine(VRKRawColldouble({1, 2, 3, 4, 5, 6}), VRKRawColldouble({0, 0, 1, 0, 0, 1}), false);
  const Form still = fillet;  // shares the spine
  fillet.Move(by);
  // The moved form has 1 + 10 = 11 as its first x and 6 + 30 = 36 as its last z. The copy must
  // keep 1 and 6, so a move may not write to a spine that another form uses. The lists are counted
  // from 1.
  for (const auto& [form, first] : {std::pair(fillet, 11.0), {still, 1.0}}) {
    VRKRawColldouble points, axes;
    bool isClosed = true;
    ASSERT_TRUE(form.GetFilletSpineParameters(points, axes, isClosed));
    EXPECT_EQ(points[1], first);
    EXPECT_EQ(points[6], first == 1 ? 6 : 36);
    EXPECT_EQ(axes, VRKRawColldouble({0, 0, 1, 0, 0, 1}));
  }
}

TEST(GeometricForm, LosesItsSeedWithItsKind) {
  Form form;
  form.SetPlane(kPoint1, kAxis1);
  form.SetSeed(12);
  // A new kind starts without a seed, so the one given to the plane must read as 0.
  form.SetFreeSurf();
  EXPECT_EQ(form.GetSeed(), 0);
}

TEST(GeometricForm, KeepsRadiusAndSpineOfAFilletInEitherOrder) {
  for (const bool isRadiusFirst : {true, false}) {
    VRKPolyGeometricForm form;
    // Starts as another kind, so the first fillet setter changes the kind and the second must add
    // to what the first one stored instead of starting over.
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
    // Starts with the opposite of what was stored, so that the check fails if the getter does not
    // write it.
    bool isClosed = false;
    ASSERT_TRUE(copy.GetFilletSpineParameters(spine, axes, isClosed));
    EXPECT_EQ(spine.Size(), 3);
    EXPECT_TRUE(isClosed);
  }
}

}  // namespace
