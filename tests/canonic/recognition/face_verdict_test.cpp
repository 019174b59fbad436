#include <gtest/gtest.h>

#include "recognition/face_recognition.h"
#include "support/shapes.h"

namespace {

using Form = VRKPolyGeometricForm;

std::unique_ptr<FaceRecognition> MakeRecognition(const Form& form) {
  auto state = std::make_unique<FaceRecognition>();
  state->_Form = form;
  return state;
}

Form FreeSurface() {
  Form form;
  form.SetFreeSurf();
  return form;
}

// Triangle centres that stand off a form: it is kept up to a share of its radii, or up to the face's own
// tolerance when that is larger and below 1.
TEST(FaceVerdict, RefusesFormsThatStandOffTheTriangles) {
  struct Case {
    Form form;
    bool (*check)(FaceRecognition&);
    VRKMathPoint onForm;
    double tolerance, limit;
  };
  const VRKMathVector z{0, 0, 1};
  const Form cylinder = MakeRecord(CylinderValues{{}, z, 2}), sphere = MakeRecord(SphereValues{{}, 3}),
             cone = MakeRecord(TruncatedCone{{}, {0, 0, 5}, z, 4, 1}),
             torus = MakeRecord(TorusValues{{}, z, 1, 10});
  for (const Case& c :
       {Case{cylinder, CheckCylinderResult, {2, 0, 0}, 0.5, 0.5},
        Case{cylinder, CheckCylinderResult, {2, 0, 0}, 1.5, 0.2},
        Case{sphere, CheckSphereResult, {3, 0, 0}, 0, 0.3}, Case{cone, CheckConeResult, {4, 0, 0}, 0, 0.4},
        Case{torus, CheckTorusResult, {11, 0, 0}, 0, 0.5}})
    for (const double share : {0.99, 1.01}) {
      const auto recognition = MakeRecognition(c.form);
      FaceRecognition& state = *recognition;
      state._TolCheck = c.tolerance;
      state._FilteredCenters = {c.onForm + VRKMathVector{share * c.limit, 0, 0}};
      EXPECT_EQ(c.check(state), share < 1) << c.form.GetType() << ' ' << c.limit;
      EXPECT_EQ(state._Form->GetType(), share < 1 ? c.form.GetType() : Form::FreeSurface);
    }
}

// Of ten points none may stand off the plane, of twenty one.
TEST(FaceVerdict, PlaneMayMissFewOfManyPoints) {
  for (const auto& [nbPoints, nbOff, isPlane] :
       {std::tuple{10, 0, true}, {10, 1, false}, {11, 1, false}, {20, 1, true}, {20, 2, false}}) {
    const auto recognition = MakeRecognition(FreeSurface());
    FaceRecognition& state = *recognition;
    state._TolAlignExact = 0.01;
    for (int i = 0; i < nbPoints; ++i)
      state._Points.push_back({10.0 * (i % 5), 10.0 * (i / 5), i < nbOff ? 0.04 : 0});
    EXPECT_EQ(DetectIsPlane(state), isPlane) << nbPoints << ' ' << nbOff;
  }
}

TEST(FaceVerdict, ForcedDetectionKeepsTheNearestCandidate) {
  const auto recognition = MakeRecognition(FreeSurface());
  FaceRecognition& state = *recognition;
  state._BestForm = FreeSurface();
  state._FilteredPoints = {{5, 0, 0}, {0, 5, 1}, {-5, 0, 2}};
  const VRKMathVector z{0, 0, 1};
  Test_wrt_BestForm(state, {}, {}, z, 5, 5);
  EXPECT_EQ(state._BestForm->GetType(), Form::FreeSurface);  // not forced
  state._ForceDetection = true;
  state._ForcedType = 2;
  for (const double radius : {7.0, 5.5, 6.0}) Test_wrt_BestForm(state, {}, {}, z, radius, radius);
  VRKMathPoint p;
  VRKMathVector d;
  double r = 0;
  ASSERT_TRUE(state._BestForm->GetCylinderParameters(p, d, r));
  EXPECT_EQ(r, 5.5);
  EXPECT_NEAR(state._BestFormError, 0.5, 1e-12);
}

// The circles of a coarse face widen the tolerances for that face alone.
TEST(FaceVerdict, EachDetectionSetsItsOwnTolerances) {
  const auto coarse = support::MakeMesh(support::Tube(10, 30, 12, 6));
  const auto fine = support::MakeMesh(support::Tube(10, 30, 80, 6));
  const auto detect = [](FaceRecognition& state, const VRKIPolyMesh& mesh) {
    state._Surface = &mesh;
    ASSERT_TRUE(PrepareFace(state));
    DetectForms(state);
    EXPECT_GT(state._TolInit, 0);
  };
  FaceRecognition first, second;
  detect(first, *fine);
  detect(second, *coarse);
  detect(second, *fine);
  EXPECT_EQ(second._TolInit, first._TolInit);
  EXPECT_EQ(second._TolCylinder, first._TolCylinder);
}

}  // namespace
