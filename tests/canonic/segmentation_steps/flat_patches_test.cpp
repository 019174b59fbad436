/*
 * Both tests put a whole mesh of known shape into one patch, run a planar step and tally the kinds
 * of patch that remain. The correction starts from a plane, which it may split or give up to free
 * surfaces; the extraction starts from a cylinder and splits a wall off it. Shapes are turned
 * first, so no result can lean on the coordinate axes.
 */
#include <gtest/gtest.h>

#include "canonic/segmentation_steps/step_run.h"
#include "segmentation_steps/steps.h"

// Where planes begin and end.

namespace {

struct Counts {
  // The order matters to the cases: {1, 1, 0} is one plane and one free surface.
  int planes = 0, freeSurfaces = 0, cylinders = 0;
  friend bool operator==(const Counts&, const Counts&) = default;
};
Counts Count(const StepRun& step) {
  Counts counts;
  for (const int id : step.partition.GetSubSets()) {
    const VRKPolyGeometric2DPatch& patch = *step.run.segments.GetPatch(id);
    counts.planes += patch.IsFlat();
    counts.freeSurfaces += patch.IsFreeSurf();
    counts.cylinders += patch.IsCylinder();
  }
  return counts;
}

TEST(PlanarCorrection, KeepsOnlyWhatIsFlat) {
  support::Shape wavy = support::Patch(40, 40, 20, 20), tilted = support::Patch(140, 140, 10, 10),
                 lifted = support::Patch(20, 20, 10, 10);
  for (VRKMathPoint& p : wavy.points) p.z = std::sin(p.x);
  for (VRKMathPoint& p : tilted.points) p.z = 0.03 * std::sin(5 * p.x);  // off the plane of each triangle
  // Both new coordinates use the old x, as the braces are evaluated before the assignment: x = 0
  // gives (2.5, 2.5) and x = 4 gives (4.5, 0.5), a slope of 45 degrees.
  for (VRKMathPoint& p : lifted.points)
    if (p.x < 5) p = {(p.x + 5) / 2, p.y, (5 - p.x) / 2};
  struct Case {
    const char* name;
    support::Shape shape;
    Counts left;
  };
  for (const auto& [name, shape, left] :
       {Case{"flat", support::Patch(40, 40, 20, 20), {1, 0, 0}}, Case{"noisy", tilted, {1, 0, 0}},
        Case{"wavy", wavy, {0, 1, 0}}, Case{"with a flap", lifted, {1, 1, 0}},
        Case{"strip of six planes", support::Tube(10, 5, 6, 1), {6, 0, 0}}}) {
    SCOPED_TRACE(name);
    StepRun step(support::Moved(support::Turned(shape, {1, 2, 3}, 0.7), {300, 200, -100}));
    step.AddPatch(PlaneValues(), IsAnywhere);
    CorrectionPlanarSurf(step.run);
    ExpectSoundPatches(step.run);
    EXPECT_EQ(Count(step), left);
    for (const int id : step.partition.GetSubSets())
      if (const auto* plane = step.run.segments.GetPatchAs<VRKPolyPlanarPatch>(id)) {
        for (const int facet : plane->GetElements())
          EXPECT_LT(GetDistance(plane->_Form, step.run._FacetCenters[facet]), 0.05);
      }
  }
}

// Half a tube of radius 10 that goes on straight on one side, 10 wide.
support::Shape HalfTubeWithWall(int around) {
  support::Shape shape = support::Patch(1, 30, around + 4, 6);
  const double turn = support::kFullTurn / 2;
  for (VRKMathPoint& p : shape.points) {
    // Number of the column. With 12 around, column 14 is past the half turn, so its angle stays
    // there and it lies at x = -10, z = -5.
    const double step = p.x * (around + 4);
    const double angle = turn * std::min(step, static_cast<double>(around)) / around,
                 straight = 10 * std::max(step - around, 0.0) / 4;
    p = {10 * std::cos(angle), p.y, 10 * std::sin(angle) - straight};
  }
  return shape;
}

TEST(PlaneExtraction, CutsAWallOffACylinderButNoStripOfIt) {
  for (const int around : {12, 48, 70}) {
    SCOPED_TRACE(around);
    StepRun step(support::Turned(HalfTubeWithWall(around), {1, 2, 3}, 0.7));
    // Turned like the shape; the difference of its points is the axis.
    const support::Shape frame = support::Turned({{{0, 0, 0}, {0, 1, 0}}, {}}, {1, 2, 3}, 0.7);
    const auto& cylinder =
        step.AddPatch(CylinderValues{frame.points[0], frame.points[1] - frame.points[0], 10}, IsAnywhere);
    EXPECT_TRUE(ExtrairePlanarPatch(step.run));
    ExpectSoundPatches(step.run);
    EXPECT_EQ(Count(step), (Counts{1, 0, 1}));
    // Two triangles per cell in six rows: 144 for 12 around, without the wall's 48.
    EXPECT_EQ(cylinder.GetNbElements(), 2 * 6 * around);
    EXPECT_FALSE(ExtrairePlanarPatch(step.run));
  }
}

}  // namespace
