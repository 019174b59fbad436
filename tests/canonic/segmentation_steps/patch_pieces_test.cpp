/*
 * Checks the steps that split, grow and merge patches of a segmentation, on small shapes whose
 * triangles can be counted by hand. StepRun builds the mesh and its run; a test lays out patches
 * with AddPatch, calls a step and reads the result through the run's segments or partition. A
 * patch added later takes triangles from earlier ones, so the order of the AddPatch calls matters.
 */
#include <gtest/gtest.h>

#include "canonic/segmentation_steps/step_run.h"
#include "segmentation_steps/facet_propagation.h"
#include "segmentation_steps/steps.h"

namespace {

TEST(Connexity, LeavesTheFormWithTheLargestPiece) {
  for (const bool keepForm : {true, false}) {
    // 16 cells around and 6 along make 192 triangles, 32 for a ring 5 high. The strip takes the
    // second ring, which leaves 32 below it and 4 * 32 = 128 above.
    StepRun step(support::Tube(10, 30, 16, 6));
    const auto& cylinder = step.AddPatch(CylinderValues(), IsAnywhere);
    const int id = cylinder.GetId();
    // An undivided patch yields an empty list, not itself as its one piece.
    EXPECT_EQ(AnalyseConnexityOfPatch(step.run, id, keepForm).Size(), 0);
    // A strip cuts off two pieces, of 5 and 20 high.
    const int strip =
        step.AddPatch(PlaneValues(), [](const VRKMathPoint& p) { return p.z > 5 && p.z < 10; }).GetId();
    const VRKRawCollint pieces = AnalyseConnexityOfPatch(step.run, id, keepForm);
    ASSERT_EQ(pieces.Size(), 2);
    ExpectSoundPatches(step.run);
    EXPECT_EQ(step.run.segments.GetPatch(strip)->GetNbElements(), 32);
    for (const int piece : pieces) {
      const VRKPolyGeometric2DPatch& patch = *step.run.segments.GetPatch(piece);
      const bool isLarger = patch.GetNbElements() == 128;
      EXPECT_TRUE(isLarger || patch.GetNbElements() == 32);
      EXPECT_EQ(patch.IsCylinder(), isLarger && keepForm);
    }
  }
}

TEST(Connexity, StopsAtABarrier) {
  StepRun step(support::Patch(6, 1, 6, 1));
  step.AddPatch({}, IsAnywhere);
  VRKRawCollint barrier;
  for (const int facet : step.mesh->GetTriangleIterator())
    if (const double x = step.run._FacetCenters[facet].x; x > 2 && x < 3) barrier.Append(facet);
  EXPECT_EQ(ConnexePropagateFacet(step.run, 1).Size(), 12);
  // The barrier is the third cell. From facet 1 the walk takes the two cells before it, 4
  // triangles, and cannot get round it in a sheet one cell wide.
  EXPECT_EQ(ConnexeExpandFacet(step.run, 1, barrier).Size(), 4);
  // Once its patch is gone, facet 1 has no owner and the propagation returns nothing.
  step.run.segments.RemovePatch(1);
  EXPECT_EQ(ConnexePropagateFacet(step.run, 1).Size(), 0);
}

// A strip that turns by 4 degrees from cell to cell.
support::Shape BentStrip() {
  return support::Tube(10, 1, 20, 1, 80 / VRKRadianToDegree);
}

TEST(FacetPropagation, FollowsASurfaceThatBendsGently) {
  struct Case {
    PropagationMode mode;
    double angle;
    bool onlyFreeSurfaces;
    int nbTaken;
  };
  for (const Case& c :
       {Case{PropagationMode::FreeSurface, 5, false, 40}, Case{PropagationMode::FreeSurface, 3, false, 2},
        Case{PropagationMode::FreeSurface, 5, true, 1},  // its owner is a cylinder
        Case{PropagationMode::Planar, 5, false, 1}}) {
    StepRun step(BentStrip());
    const int owner = step.AddPatch(CylinderValues(), IsAnywhere).GetId();
    // The two triangles of a cell are coplanar, so 3 degrees still takes the seed's whole cell,
    // while 5 passes the bends of 4 degrees and takes all 40.
    const int found = PropagateFacet(step.run, c.mode, 1, c.angle, c.onlyFreeSurfaces);
    ASSERT_NE(found, 0);
    EXPECT_EQ(step.run.segments.GetPatch(found)->GetNbElements(), c.nbTaken);
    EXPECT_EQ(step.run.segments.GetPatch(owner)->GetNbElements(), 40 - c.nbTaken);
    EXPECT_EQ(step.run.segments.GetPatch(found)->IsPlanar(), c.mode == PropagationMode::Planar);
  }
  StepRun empty(BentStrip());
  // Facet 1 belongs to no patch here: the result is 0 and no empty patch is left behind.
  EXPECT_EQ(PropagateFacet(empty.run, PropagationMode::Planar, 1, 5, false), 0);
  EXPECT_EQ(empty.run.segments.GetNbPatchs(), 0);
}

// A ridge along y, its halves 10 wide, with the angle between their normals.
support::Shape Ridge(double degrees) {
  support::Shape ridge = support::Patch(20, 10, 4, 2);
  const double slope = std::tan(degrees / 2 / VRKRadianToDegree);
  for (VRKMathPoint& p : ridge.points) p.z = -slope * std::abs(p.x - 10);
  return ridge;
}

// As long as one plane holds them.
TEST(PlanarMerge, JoinsNearlyParallelNeighbours) {
  for (const auto& [degrees, nbPatches] : {std::pair{0.0, 1}, {0.2, 1}, {0.9, 2}, {15.0, 2}}) {
    StepRun step(support::Turned(Ridge(degrees), {1, 2, 3}, 0.4));
    step.run._AreaPercent = 1;  // both halves are large
    // Vertices 1, 3 and 5 are the start, middle and end of the first row, so they give the ridge
    // and the x direction after the turn.
    const VRKMathPoint ridge = step.mesh->GetVertexPosition(3);
    const VRKMathVector along =
        (step.mesh->GetVertexPosition(5) - step.mesh->GetVertexPosition(1)).Normalized();
    // Both halves start as cylinders, so the planar patches asked for below, merged or not, must
    // come from the step itself.
    for (const double side : {-1.0, 1.0})
      step.AddPatch(CylinderValues{{}, {}, 1e6},
                    [&](const VRKMathPoint& p) { return side * Dot(p - ridge, along) > 0; });
    MergesPlanarPatchs(step.run);
    ExpectSoundPatches(step.run);
    EXPECT_EQ(step.GetNbPatches(), nbPatches) << degrees;
    for (const int id : step.partition.GetSubSets()) {
      const auto* planar = step.run.segments.GetPatchAs<VRKPolyPlanarPatch>(id);
      ASSERT_TRUE(planar);
      for (const int facet : planar->GetElements())
        EXPECT_LT(GetDistance(planar->_Form, step.run._FacetCenters[facet]), 0.01);
    }
  }
}

}  // namespace
