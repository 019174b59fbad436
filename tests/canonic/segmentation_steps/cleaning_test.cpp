/*
 * Tests single steps of the segmentation on small meshes whose patches are laid out by hand, so
 * that the right outcome is known beforehand. Most tests build a StepRun, give it patches, call
 * one step and compare the partition afterwards. The order of the AddPatch calls matters: the
 * first one usually covers the whole mesh, and later ones take their triangles out of it.
 */
#include <gtest/gtest.h>

#include "VRKPolyCanonicDetectOper.h"
#include "canonic/segmentation_steps/step_run.h"
#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/border_runs.h"
#include "segmentation_steps/cleaning.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"

namespace {

using Form = VRKPolyGeometricForm;

TEST(FormDetection, GivesAFreeSurfaceItsForm) {
  using Kind = VRKPolyGeometric2DPatch;
  struct Case {
    support::Shape shape;
    int kind, code;
  };
  for (const auto& [shape, kind, code] : {Case{support::Patch(20, 10, 8, 5), Kind::Planar, Form::Plane},
                                          Case{support::Tube(10, 20, 32, 6), Kind::Cylinder, Form::Cylinder},
                                          Case{support::Cone(10, 5, 12, 32, 6), Kind::Cone, Form::Cone},
                                          Case{support::Icosphere(7, 3), Kind::Sphere, Form::Sphere},
                                          Case{support::Torus(30, 5, 48, 16), Kind::Torus, Form::Torus}}) {
    SCOPED_TRACE(code);
    StepRun step(support::Turned(shape, {1, 2, 3}, 0.7));
    // An empty form makes this a free surface, which is what the detection starts from.
    const int surface = step.AddPatch({}, IsAnywhere).GetId();
    const int found = DetectOneForm(step.run, surface, kAllButFillets, false);
    // Success shows as a new patch id. Without one the checks below would look at the free surface
    // again, so the test ends here.
    ASSERT_NE(found, surface);
    ExpectSoundPatches(step.run);
    EXPECT_EQ(step.GetNbPatches(), 1);
    EXPECT_EQ(step.run.segments.GetPatch(found)->GetPatchType(), kind);
    EXPECT_EQ(step.report._ZonesToDebug, VRKRawCollint{code});
    EXPECT_EQ(DetectOneForm(step.run, found, kAllButFillets, false), found);  // it has a form now
  }
}

// One patch inside another one: the border between them holds its triangles where all of it is smooth.
TEST(SmoothBorder, HoldsOnStraightAndEvenlyCurvedRuns) {
  struct Case {
    const char* name;
    support::Shape shape;
    // A plain function pointer, so the conditions below cannot capture anything and carry their
    // own numbers.
    bool (*isInside)(const VRKMathPoint& middle);
    bool isHeld;
  };
  // Cells are 1 wide. The tooth is a single triangle: in the cell from x = 9 to 10 and y = 10 to
  // 11 the two centres lie at x = 9.33 and 9.67, and only the second is past 9.5. The octagon's
  // border turns by 45 degrees at each corner, yet evenly, so it still holds.
  for (const auto& [name, shape, isInside, isHeld] :
       {Case{"straight", support::Patch(20, 20, 20, 20), [](const VRKMathPoint& p) { return p.x > 10; },
             true},
        Case{"corner", support::Patch(20, 20, 20, 20),
             [](const VRKMathPoint& p) { return p.x > 10 && p.y > 10; }, false},
        Case{"one tooth", support::Patch(20, 20, 20, 20),
             [](const VRKMathPoint& p) { return p.x > 10 || (p.x > 9.5 && std::abs(p.y - 10.5) < 0.5); },
             false},
        Case{"octagon", support::Tube(10, 20, 8, 4), [](const VRKMathPoint& p) { return p.z > 10; }, true}}) {
    SCOPED_TRACE(name);
    StepRun step(shape);
    step.AddPatch({}, IsAnywhere);
    const int inner = step.AddPatch({}, isInside).GetId();
    SmoothBorder border(step.run, inner);
    int nbAtBorder = 0;
    for (const int facet : step.run.segments.GetPatch(inner)->GetElements()) {
      const VRKTrianglesBeside beside(*step.mesh, facet);
      if (std::ranges::all_of(beside,
                              [&](int next) { return step.run.segments.GetElementPatch(next) == inner; }))
        continue;
      // Only triangles with a neighbour in another patch get this far.
      ++nbAtBorder;
      EXPECT_EQ(border.Holds(facet), isHeld) << facet;
    }
    // Keeps the test from passing without having asked anything: even the octagon has 8 sides
    // along its border.
    EXPECT_GE(nbAtBorder, 8);
  }
}

// Keeps a plain list beside the classes and compares their answers. The numbers lie between
// exp(-3) and exp(3), about 0.05 and 20, and every third step takes one out again, so 667 of 2000
// go.
TEST(SizeClasses, TellTheMeanLikenessWhileNumbersComeAndGo) {
  std::vector<double> sizes;
  SizeClasses classes;
  for (int i = 0; i < 2000; ++i) {
    sizes.push_back(std::exp(3 * std::sin(i * 1.7)));
    classes.Add(sizes.back());
    if (i % 3 != 0) continue;
    // The product is taken first, then the remainder, so the index stays inside the list and
    // wanders through it.
    const auto gone = sizes.begin() + i * 7 % std::ssize(sizes);
    // Must come before the erase, after which the iterator no longer points to this number.
    classes.Remove(*gone);
    sizes.erase(gone);
  }
  // The classes may round: the largest number is allowed to be off by 4 percent.
  EXPECT_NEAR(classes.GetLargest(), std::ranges::max(sizes), 0.04 * std::ranges::max(sizes));
  for (const double size : {0.01, 0.3, 1.0, 7.0, 100.0}) {
    double sum = 0;
    // Likeness is 20 for equal sizes and falls with their ratio, to 10 where one is twice the
    // other.
    for (const double other : sizes) sum += 20 * std::min(size / other, other / size);
    EXPECT_NEAR(classes.GetMeanLikeness(size), sum / static_cast<double>(sizes.size()), 0.01) << size;
  }
  // Without numbers the mean is 0, not the result of a division by zero.
  EXPECT_EQ(SizeClasses().GetMeanLikeness(1), 0);
}

// A flat square beside another one; the border between them is a step of saw teeth.
TEST(BorderCleaner, GivesTrianglesBackToTheFormOnWhichTheyLie) {
  support::Shape bent = support::Patch(20, 20, 20, 20);
  for (VRKMathPoint& p : bent.points)
    if (p.x > 10) p.z = 0.5 * (p.x - 10);
  StepRun step(support::Turned(bent, {1, 2, 3}, 0.4));
  const auto& mesh = *step.mesh;
  const VRKMathPoint corner = mesh.GetVertexPosition(1);
  // Vertices 1 and 2 are neighbours in the first row, so this is the sheet's x direction after the
  // turn. The distance from the corner along it is the x from before the turn, also on the sloping
  // half.
  const VRKMathVector along = (mesh.GetVertexPosition(2) - corner).Normalized();
  std::array<VRKPolyGeometric2DPatch*, 2> planes{
      &step.AddPatch(PlaneValues(), IsAnywhere),
      &step.AddPatch(PlaneValues(), [&](const VRKMathPoint& p) { return Dot(p - corner, along) > 10; })};
  // Copies taken before any triangle is moved; they are what the cleaner has to restore.
  std::array<VRKRawCollint, 2> truth{planes[0]->GetElements(), planes[1]->GetElements()};
  // The patches were made with default planes. Each now gets the plane of its first triangle,
  // which still lies on its own side because nothing has been moved yet.
  for (VRKPolyGeometric2DPatch* plane : planes)
    plane->_Form = PlaneValues{step.run._FacetCenters[plane->GetFirstElement()],
                               step.run._FacetNormals[plane->GetFirstElement()]};
  int nbMoved = 0;  // every third triangle along the fold
  // The counter goes up for each candidate, not just for those moved: the column from x = 10 to 11
  // has 40 triangles, of which 13 change sides.
  for (const int facet : truth[1])
    if (Dot(step.run._FacetCenters[facet] - corner, along) < 11 && ++nbMoved % 3 == 0)
      MoveFacetToPatch(step.run, facet, planes[0]->GetId());
  ASSERT_GT(nbMoved, 30);
  PatchsBorderCleaner(step.run);
  ExpectSoundPatches(step.run);
  for (const std::size_t side : {0, 1}) {
    const VRKRawCollint left = planes[side]->GetElements();
    // Each side has 10 by 20 cells of two triangles, so 400 common ones means that all are back.
    EXPECT_EQ(VRKRawCollint::Intersection(truth[side], left).Size(), 400);
  }
}

// Folded up at the rim of a plate, where it has one neighbour only.
TEST(BorderCleaner, LeavesAFlapItsOwnFace) {
  support::Shape plate = support::Patch(20, 20, 10, 10);
  plate.points.push_back({1, -1, 1});
  plate.triangles.push_back({2, 1, static_cast<int>(plate.points.size())});
  StepRun step(support::Turned(plate, {1, 2, 3}, 0.4));
  // The flap was added last, so its number equals the number of triangles.
  const int flap = step.mesh->GetNbTriangles();
  const auto getPlane = [&](int facet) {
    return PlaneValues{step.run._FacetCenters[facet], step.run._FacetNormals[facet]};
  };
  step.AddPatch(getPlane(1), IsAnywhere);
  const VRKPolyGeometric2DPatch& alone = step.run.segments.AddPatchOfForm(getPlane(flap));
  MoveFacetToPatch(step.run, flap, alone.GetId());
  PatchsBorderCleaner(step.run);
  EXPECT_EQ(step.GetNbPatches(), 2);
}

// A pipe that turns into a fillet with a ragged border: one side of it reaches farther up. The sections run
// along the whole pipe.
TEST(FilletMerge, KeepsTheSpineAsFarAsTheFilletGoes) {
  constexpr double kRadius = 5, kLength = 60, kReach = 44, kStep = 2;
  StepRun step(support::Tube(kRadius, kLength, 16, 30));
  step.AddPatch(CylinderValues{{}, {0, 0, 1}, kRadius}, IsAnywhere);
  VRKPolyFilletPatch& fillet = step.run.segments.AddFilletPatch();
  for (const int facet : step.mesh->GetTriangleIterator()) {
    const VRKMathPoint centre = step.run._FacetCenters[facet];
    // Two opposite quarters of the pipe become fillet up to 44, the other two only up to 30.
    if (centre.z < (centre.x * centre.y > 0 ? kReach : kReach - 14))
      MoveFacetToPatch(step.run, facet, fillet.GetId());
  }
  std::vector<SectionOnVertex> sections;
  // Gives 30 sections, at z = 1, 3, 5 and so on up to 59, well past the end of the fillet.
  for (double z = kStep / 2; z < kLength; z += kStep) {
    SectionOnVertex& section = sections.emplace_back();
    section._Center = {0, 0, z};
    section._Axis = {0, 0, 1};
    section._Radius = kRadius;
    // The last point repeats the first and closes the circle.
    for (int k = 0; k <= 16; ++k) {
      const double angle = support::kFullTurn / 16 * k;
      section._Points.push_back({kRadius * std::cos(angle), kRadius * std::sin(angle), z});
    }
  }
  fillet._Radius = kRadius;
  fillet.SetSections(true, std::move(sections));
  MergeFilletStep(step.run);
  DropSectionsOffFillets(step.run);
  ASSERT_GT(fillet._Sections.size(), 1u);
  // Sections may go only from the far end: those left must be the first ones, without a gap, at z
  // = 1, 3, 5 and so on.
  for (std::size_t i = 0; i < fillet._Sections.size(); ++i)
    EXPECT_EQ(fillet._Sections[i]._Center.z, kStep * (static_cast<double>(i) + 0.5));
  // With a tolerance of 2.5 round 44, the last section has to be the one at 43 or 45. Stopping at
  // 30, where the shorter quarters end, would fail.
  EXPECT_NEAR(fillet._Sections.back()._Center.z, kReach, kRadius / 2);
}

TEST(StripReturn, JoinsAPieceToTheLargerCylinderOnWhichItLies) {
  for (const double height : {10.0, 20.0}) {  // of the piece, out of 30
    StepRun step(support::Tube(10, 30, 32, 6));
    step.AddPatch(CylinderValues{{}, {0, 0, 1}, 10}, IsAnywhere);
    // Takes the piece out of the cylinder. At 10 the cylinder keeps 20 and is the larger one, so
    // the piece goes back; at 20 it keeps only 10 and both stay.
    step.AddPatch({}, [&](const VRKMathPoint& p) { return p.z < height; });
    ReturnStripsToForms(step.run);
    ExpectSoundPatches(step.run);
    EXPECT_EQ(step.GetNbPatches(), height < 15 ? 1 : 2);
  }
}

// A turned foot with its shaft that nothing has taken apart yet.
TEST(FreeSurfaces, AreSegmentedAsMeshesOfTheirOwn) {
  // Pairs of radius and height: a wall of radius 30, a flat ring at height 10 and a shaft of
  // radius 12. The profile is left open, so there is no bottom or top, which makes two cylinders
  // and one plane.
  const std::array<VRKMathPoint2D, 4> profile{{{30, 0}, {30, 10}, {12, 10}, {12, 40}}};
  StepRun step(support::Turned(support::Revolved(profile, false, 48), {1, 2, 3}, 0.7));
  step.AddPatch({}, IsAnywhere);
  // The step hands each free surface to this callback as a part, and the callback fills patches
  // and forms for it. Here a fresh operator does that, with the detection switches passed on from
  // the options.
  step.run.runWithMerges = [](const VRKIPolySurface& part, const SegmentationOptions& options,
                              SegmentationReport&, VRKPolyIntegerSetPartition& patches,
                              VRKPolySegmentLayer& forms) {
    EXPECT_FALSE(options._SegmFreeSurf);  // one level deep
    VRKPolyCanonicDetectOper segmentation;
    segmentation.SetBands2Circles(options._DetectFlags._Bands2Circles);
    segmentation.SetCylinderConeDetection(options._DetectFlags._CylinderConeDetection);
    segmentation.SetPlaneSurfDetection(options._DetectFlags._PlaneSurfDetection);
    return segmentation.Run(part, part.GetTriangleIterator(), patches, &forms, true);
  };
  SegmentationOfFreeSurf(step.run);
  ExpectSoundPatches(step.run);
  int nbCylinders = 0, nbPlanes = 0;
  for (const int id : step.partition.GetSubSets()) {
    nbCylinders += step.run.segments.GetPatch(id)->IsCylinder();
    nbPlanes += step.run.segments.GetPatch(id)->IsPlanar();
  }
  EXPECT_EQ(step.GetNbPatches(), 3);
  EXPECT_EQ(nbCylinders, 2);
  EXPECT_EQ(nbPlanes, 1);
}

// Teeth along the middle of a flat square, two cells high.
TEST(BorderStraightening, CutsTeethOff) {
  StepRun step(support::Patch(20, 20, 20, 20));
  step.AddPatch(PlaneValues(), IsAnywhere);
  // The limit alternates between y = 10 and y = 12 every 3 units of x.
  const int upper =
      step.AddPatch(PlaneValues(),
                    [](const VRKMathPoint& p) { return p.y > 10 + 2 * (static_cast<int>(p.x / 3) % 2); })
          .GetId();
  // Length of the border in edges. An edge is met from both of its triangles and counted from the
  // one with the lower number.
  const auto getLength = [&] {
    int count = 0;
    for (const int facet : step.mesh->GetTriangleIterator())
      for (const int next : step.mesh->GetTriangleNeighbors(facet))
        count += next > facet &&
                 step.run.segments.GetElementPatch(facet) != step.run.segments.GetElementPatch(next);
    return count;
  };
  const int before = getLength();
  PatchsCleaner_Step2(step.run, upper);
  ExpectSoundPatches(step.run);
  EXPECT_EQ(step.GetNbPatches(), 2);
  // The teeth make 20 edges along and 6 steps of 2 edges, 32 in all. At most 24 may be left; a
  // straight border would have 20.
  EXPECT_LE(getLength(), before * 3 / 4);
  const int after = getLength();
  PatchsCleaner_Step2(step.run, upper);
  // A second pass must not make the border longer again.
  EXPECT_LE(getLength(), after);
}

TEST(PatchCleaner, TakesNeedlesOutOfTheBorderOfPlanes) {
  support::Shape patch = support::Patch(10, 10, 2, 2);
  // The patch has 9 vertices and 8 triangles, so this is vertex 10 and the needle is triangle 9.
  // It is 5 long and only 0.0001 high.
  patch.points.push_back({-1e-4, 2.4, 0});  // beside the side from vertex 1 to 4
  patch.triangles.push_back({1, 4, 10});
  StepRun step(patch);
  const auto& plane = step.AddPatch(PlaneValues{{}, {0, 0, 1}}, IsAnywhere);
  PatchsCleaner(step.run);
  ExpectSoundPatches(step.run);
  EXPECT_EQ(step.report._SmallAngleTriangles, VRKRawCollint{9});
  // The needle has left the plane, and the 8 proper triangles have stayed.
  EXPECT_EQ(plane.GetNbElements(), 8);
}

// A patch covers a part of the top, another one a part of a side; every other triangle is a patch of its own.
TEST(SpeckJoining, GivesSpecksToTheFaceOnWhichTheyLieWithinTheNoise) {
  constexpr double kSize = 20, kNoise = 0.05;
  StepRun step(support::WithNoise(support::Box(kSize, kSize, kSize, 20), kNoise, 1));
  const VRKMathPoint corner = step.mesh->GetBoundingBox().GetHighLimit();
  const auto isOnTop = [&](const VRKMathPoint& p) { return p.z > corner.z - 4 * kNoise; };
  const auto isOnSide = [&](const VRKMathPoint& p) { return p.x > corner.x - 4 * kNoise; };
  // Specks come first, one patch for each triangle; the two faces below then take theirs out of
  // them.
  for (const int facet : step.mesh->GetTriangleIterator())
    MoveFacetToPatch(step.run, facet, step.run.segments.AddFreeSurfPatch().GetId());
  // The highest corner of the box lies on the outer edge of the noise, so the plane is set one
  // kNoise below it. This patch covers only the half of the top away from the side, and the side
  // patch only its lower half, which leaves specks on both next to their common edge.
  const int top =
      step.AddPatch(PlaneValues{{0, 0, corner.z - kNoise}, {0, 0, 1}},
                    [&](const VRKMathPoint& p) { return isOnTop(p) && p.x < corner.x - kSize / 2; })
          .GetId();
  const int side =
      step.AddPatch(PlaneValues{{corner.x - kNoise, 0, 0}, {1, 0, 0}},
                    [&](const VRKMathPoint& p) { return isOnSide(p) && p.z < corner.z - kSize / 2; })
          .GetId();
  JoinSpecks(step.run);
  ExpectSoundPatches(step.run);
  for (const int facet : step.mesh->GetTriangleIterator()) {
    const VRKMathPoint& centre = step.run._FacetCenters[facet];
    const int owner = step.run.segments.GetElementPatch(facet);
    // Checked both ways: the face must take all triangles of the top and none from elsewhere.
    EXPECT_EQ(owner == top, isOnTop(centre)) << facet;
    EXPECT_EQ(owner == side, isOnSide(centre)) << facet;
  }
}

// A face in two parts, each of which fits the form by itself.
TEST(HalfJoining, MakesOneFaceOfPartsThatHaveACommonForm) {
  const CanonicForm plane = PlaneValues{{}, {0, 0, 1}}, cylinder = CylinderValues{{}, {0, 0, 1}, 10},
                    sphere = SphereValues{{}, 10};
  for (const double noise : {0.0, 0.02})
    for (const auto& [shape, form] :
         {std::pair(support::Patch(20, 20, 20, 20), plane),
          std::pair(support::Tube(10, 20, 48, 10), cylinder), std::pair(support::Icosphere(10, 3), sphere)}) {
      SCOPED_TRACE(testing::Message() << form.index() << " " << noise);
      StepRun step(support::WithNoise(shape, noise, 1));
      step.AddPatch(form, IsAnywhere);
      // The parts differ much in size: on the square only a corner of about 12 out of 400 units of
      // area stays with the first patch.
      step.AddPatch(form, [](const VRKMathPoint& p) { return p.x + p.y > 5; });
      JoinHalves(step.run);
      ExpectSoundPatches(step.run);
      EXPECT_EQ(step.GetNbPatches(), 1);
    }
}

// A roof that rises by a hundredth of its width, which is far more than the noise explains.
TEST(HalfJoining, LeavesFacesOfTheirOwnApart) {
  support::Shape roof = support::Patch(20, 20, 20, 20);
  // The ridge at x = 10 is 0.2 high, 20 times the noise.
  for (VRKMathPoint& p : roof.points) p.z = 0.02 * std::min(p.x, 20 - p.x);
  StepRun step(support::WithNoise(roof, 0.01, 1));
  // A slope of 0.02 upwards in x tilts the normal by -0.02; the other half mirrors it and passes
  // through x = 20, where the height is 0 again.
  step.AddPatch(PlaneValues{{}, VRKMathVector{-0.02, 0, 1}.Normalized()}, IsAnywhere);
  step.AddPatch(PlaneValues{{20, 0, 0}, VRKMathVector{0.02, 0, 1}.Normalized()},
                [](const VRKMathPoint& p) { return p.x > 10; });
  JoinHalves(step.run);
  EXPECT_EQ(step.GetNbPatches(), 2);
}

// Both ends of a pipe, which touched until another face came between them.
TEST(HalfJoining, LeavesPartsThatNoLongerTouchApart) {
  const CanonicForm pipe = CylinderValues{{}, {0, 0, 1}, 10};
  StepRun step(support::Tube(10, 20, 48, 10));
  step.AddPatch(pipe, IsAnywhere);
  step.AddPatch(pipe, [](const VRKMathPoint& p) { return p.z > 10; });
  // Takes a band out of both parts, so that they end at 6 and 14 with the same form but no common
  // edge.
  step.AddPatch({}, [](const VRKMathPoint& p) { return p.z > 6 && p.z < 14; });
  JoinHalves(step.run);
  EXPECT_EQ(step.GetNbPatches(), 3);
}

// A noisy pipe that came as a cone of a tenth of a degree, and a true taper.
TEST(PlainForms, MakeACylinderOfAConeThatDoesNotTaper) {
  for (const double top : {10.0, 9.0}) {
    StepRun step(support::WithNoise(support::Cone(10, top, 20, 48, 10), 0.02, 1));
    // The straight pipe gets a cone that narrows by 0.01 over its height of 20, less than the
    // noise of 0.02. The true taper narrows by 1, which noise cannot explain.
    step.AddPatch(TruncatedCone{{0, 0, 0}, {0, 0, 20}, {0, 0, 1}, 10, top == 10 ? 9.99 : top}, IsAnywhere);
    TakePlainForms(step.run);
    ExpectSoundPatches(step.run);
    ASSERT_EQ(step.GetNbPatches(), 1);
    // The step may have replaced the patch, so its id is read from the partition. The collection
    // counts from 1.
    const auto* patch = step.run.segments.GetPatch(step.partition.GetSubSets()[1]);
    EXPECT_EQ(patch->IsCylinder(), top == 10) << top;
    EXPECT_EQ(patch->IsCone(), top < 10) << top;
  }
}

// A hole that was meshed anew: between its rims corners stand on the facets that it had before, up to a
// fiftieth of a sag inside. A torus of many metres follows them; one that bends by more stays.
TEST(PlainForms, MakeACylinderOfATorusThatFollowsAMesher) {
  constexpr int kAround = 12;
  constexpr double kHeight = 12;
  // How far the middle of a chord lies inside the circle: 10 * (1 - cos 15°), about 0.34.
  const double sag = 10 * (1 - std::cos(support::kFullTurn / kAround / 2));
  for (const bool isBent : {false, true}) {
    support::Shape hole = support::Tube(10, kHeight, kAround, 4);
    for (std::size_t i = 0; i < hole.points.size(); ++i) {
      VRKMathPoint& p = hole.points[i];
      // The rows at both rims keep their full radius; only the three between them move.
      if (p.z < 1 || p.z > kHeight - 1) continue;
      // As a share of the radius 10. Unbent, the remainder 0 to 7 gives 0.004 to 0.018 of a sag,
      // scattered from corner to corner; bent, all three rows go in by two sags, about 0.68.
      const double depth = sag * (isBent ? 2 : 0.004 + 0.002 * static_cast<double>(i * 5 % 8)) / 10;
      p = {p.x * (1 - depth), p.y * (1 - depth), p.z};
    }
    // Start values for the fit: with radii of tube and tube + 10 the torus has radius 10 at its
    // narrowest, at half height. At the rims, 6 away, a tube of 30 has widened by about 36 / 60 =
    // 0.6, one of 4000 by only 0.0045.
    const double tube = isBent ? 30 : 4000;
    const auto torus = FitAnew(TorusValues{{0, 0, kHeight / 2}, {0, 0, 1}, tube, tube + 10}, hole.points);
    // The result is dereferenced below, so a failed fit has to end the test here.
    ASSERT_TRUE(torus);
    StepRun step(hole);
    step.AddPatch(*torus, IsAnywhere);
    TakePlainForms(step.run);
    const auto* patch = step.run.segments.GetPatch(step.partition.GetSubSets()[1]);
    EXPECT_EQ(patch->IsCylinder(), !isBent);
  }
}

}  // namespace
