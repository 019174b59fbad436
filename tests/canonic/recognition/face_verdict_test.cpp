#include <gtest/gtest.h>

#include "recognition/face_recognition.h"
#include "support/shapes.h"

namespace {

std::unique_ptr<FaceRecognition> MakeRecognition(const CanonicForm& form) {
  auto state = std::make_unique<FaceRecognition>();
  state->_Form = form;
  return state;
}

// Triangle centres that stand off a form: it is kept up to a share of its radii, or up to the face's own
// tolerance when that is larger and below 1, and never beyond a tenth of the face's extent.
TEST(FaceVerdict, RefusesFormsThatStandOffTheTriangles) {
  struct Case {
    CanonicForm form;
    bool (*check)(FaceRecognition&);
    VRKMathPoint onForm;
    double tolerance, limit;
  };
  const VRKMathVector z{0, 0, 1};
  const CylinderValues cylinder{{}, z, 2};
  const SphereValues sphere{{}, 3};
  const TruncatedCone cone{{}, {0, 0, 5}, z, 4, 1};
  const TorusValues torus{{}, z, 1, 10}, wideTorus{{}, z, 100, 150};
  for (const Case& c :
       {Case{cylinder, CheckCylinderResult, {2, 0, 0}, 0.5, 0.5},
        Case{cylinder, CheckCylinderResult, {2, 0, 0}, 1.5, 0.2},
        Case{sphere, CheckSphereResult, {3, 0, 0}, 0, 0.3}, Case{cone, CheckConeResult, {4, 0, 0}, 0, 0.4},
        Case{torus, CheckTorusResult, {11, 0, 0}, 0, 0.5},
        Case{wideTorus, CheckTorusResult, {250, 0, 0}, 0, 2}})
    for (const double share : {0.99, 1.01}) {
      const auto recognition = MakeRecognition(c.form);
      FaceRecognition& state = *recognition;
      state._BoxDiagonal = state._Size = 20;
      state._TolCheck = c.tolerance;
      state._FilteredCenters = {c.onForm + share * c.limit * GetNormal(c.form, c.onForm)};
      EXPECT_EQ(c.check(state), share < 1) << c.form.index() << ' ' << c.limit;
      EXPECT_EQ(state._Form->index(), share < 1 ? c.form.index() : CanonicForm().index());
    }
}

// Coarse triangles may stand off by twice as much where corners show the form: exact ones, and those that a
// mesher has moved by a small part of what the triangles bulge.
TEST(FaceVerdict, KeepsFormsOfCoarseTrianglesThatCornersShow) {
  const CylinderValues cylinder{{}, {0, 0, 1}, 2};
  for (const double share : {0.0, 0.04, 0.06}) {
    const auto recognition = MakeRecognition(cylinder);
    FaceRecognition& state = *recognition;
    state._BoxDiagonal = state._Size = 20;
    state._MeshSag = 0.3;
    state._Points = support::Tube(2 - share * state._MeshSag, 5, 12, 1).points;
    state._FilteredCenters = {{1.7, 0, 0}};
    EXPECT_EQ(CheckCylinderResult(state), share < 0.05) << share;
  }
}

// Of ten points none may stand off the plane, of twenty one.
TEST(FaceVerdict, PlaneMayMissFewOfManyPoints) {
  for (const auto& [nbPoints, nbOff, isPlane] :
       {std::tuple{10, 0, true}, {10, 1, false}, {11, 1, false}, {20, 1, true}, {20, 2, false}}) {
    const auto recognition = MakeRecognition({});
    FaceRecognition& state = *recognition;
    state._TolAlignExact = 0.01;
    state._TriangleCenters.emplace_back();
    for (int i = 0; i < nbPoints; ++i)
      state._Points.push_back({10.0 * (i % 5), 10.0 * (i / 5), i < nbOff ? 0.04 : 0});
    EXPECT_EQ(DetectIsPlane(state), isPlane) << nbPoints << ' ' << nbOff;
  }
}

TEST(FaceVerdict, ForcedDetectionKeepsTheNearestCandidate) {
  const auto recognition = MakeRecognition({});
  FaceRecognition& state = *recognition;
  state._BestForm.emplace();
  state._FilteredPoints = {{5, 0, 0}, {0, 5, 1}, {-5, 0, 2}};
  const VRKMathVector z{0, 0, 1};
  Test_wrt_BestForm(state, CylinderValues{{}, z, 5});
  EXPECT_TRUE(IsNothing(*state._BestForm));  // not forced
  state._ForceDetection = true;
  state._ForcedType = 2;
  for (const double radius : {7.0, 5.5, 6.0}) Test_wrt_BestForm(state, CylinderValues{{}, z, radius});
  ASSERT_TRUE(Is<CylinderValues>(*state._BestForm));
  EXPECT_EQ(GetRadii(*state._BestForm).first, 5.5);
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
