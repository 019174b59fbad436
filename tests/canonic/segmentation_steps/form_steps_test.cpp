#include <gtest/gtest.h>

#include "canonic/segmentation_steps/step_run.h"
#include "segmentation_steps/form_choice.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_record.h"
#include "segments/surface_on_form.h"

namespace {

using Form = VRKPolyGeometricForm;

std::vector<int> GetKinds(const StepRun& step) {
  std::vector<int> kinds;
  for (const int id : step.partition.GetSubSets())
    kinds.push_back(GetRefinedFormOfPatch(*step.run.segments.GetPatch(id), step.run.lengths).GetType());
  std::sort(kinds.begin(), kinds.end());
  return kinds;
}

struct Piece {
  const char* name;
  support::Shape shape;
  int type;
  double radius;  // the largest one
};

TEST(FreeSurfaceForms, AreRecognisedWhereverTheyLie) {
  const double quarter = support::kFullTurn / 4;
  const Piece pieces[] = {{"quarter cylinder", support::Tube(10, 20, 12, 4, quarter), Form::Cylinder, 10},
                          {"cylinder", support::Tube(0.5, 2, 24, 4), Form::Cylinder, 0.5},
                          {"steep cone", support::Cone(10, 8, 20, 24, 6, 2 * quarter), Form::Cone, 10},
                          {"flat cone", support::Cone(10, 4, 3, 32, 4), Form::Cone, 10},
                          {"sphere", support::Icosphere(10, 3), Form::Sphere, 10}};
  for (const Piece& piece : pieces)
    for (const double noise : {0.0, 1e-4})
      for (const support::Shape& shape :
           {piece.shape, support::Moved(support::Turned(piece.shape, {1, 2, 3}, 0.7), {3000, -2000, 500})}) {
        SCOPED_TRACE(piece.name);
        StepRun step(support::WithNoise(shape, noise, 1));
        step.AddPatch({}, IsAnywhere);
        step.run._LateStages = true;
        NewMethodForDetectCanonicsForms(step.run, 64);
        ExpectSoundPatches(step.run);
        ASSERT_EQ(GetKinds(step), std::vector<int>{piece.type});
        const Form form = GetRefinedFormOfPatch(*step.run.segments.GetPatch(step.partition.GetSubSets()[1]),
                                                step.run.lengths);
        VRKMathPoint p, q;
        VRKMathVector axis;
        double r = 0, s = 0;
        EXPECT_TRUE(form.GetCylinderParameters(p, axis, r) || form.GetSphereParameters(p, r) ||
                    form.GetConeParameters(p, q, axis, r, s) || form.GetTorusParameters(p, axis, r, s));
        EXPECT_NEAR(std::max(r, s), piece.radius, noise > 0 ? 0.01 * piece.radius : 1e-6);
      }
}

// Tori are looked for beside patches that have a form.
TEST(FreeSurfaceForms, FindARingFilletBesideItsPlane) {
  const support::Shape ring = support::Torus(20, 3, 48, 8, support::kFullTurn, 0, support::kFullTurn / 4);
  StepRun step(support::Moved(ring, {300, -200, 50}));
  step.AddPatch({}, IsAnywhere);
  step.AddPatch(PlaneValues{{}, {0, 0, 1}}, [](const VRKMathPoint& p) { return p.z > 52.9; });
  step.run._TorusOnFreeSurf = step.run._LateStages = true;
  NewMethodForDetectCanonicsForms(step.run, 64);
  EXPECT_EQ(GetKinds(step), (std::vector<int>{Form::Plane, Form::Torus}));
}

// The corners of a face and of a narrow strip that bends away lie on a cylinder too.
TEST(FreeSurfaceForms, TakeAFaceOfFewTrianglesForAPlane) {
  support::Shape face = support::Patch(200, 18, 1, 2);
  for (VRKMathPoint& p : face.points) {
    if (p.y > 17) p.z = -0.05;
    if (p.y == 9) p.y = 17.2;
  }
  StepRun step(support::Turned(face, {1, 2, 3}, 0.7));
  step.AddPatch({}, IsAnywhere);
  step.run._LateStages = true;
  NewMethodForDetectCanonicsForms(step.run, 64);
  EXPECT_EQ(GetKinds(step), std::vector<int>{Form::Plane});
}

TEST(FreeSurfaceForms, StayFreeWhenThereAreNone) {
  support::Shape saddle = support::Patch(20, 20, 12, 12);
  for (VRKMathPoint& p : saddle.points) p.z = 0.04 * ((p.x - 10) * (p.x - 10) - (p.y - 10) * (p.y - 10));
  StepRun step(saddle);
  step.AddPatch({}, IsAnywhere);
  step.run._LateStages = true;
  NewMethodForDetectCanonicsForms(step.run, 64);
  EXPECT_EQ(GetKinds(step), std::vector<int>{Form::FreeSurface});
}

TEST(SagCorrections, CutACylinderOffItsEnds) {
  StepRun step(support::CappedTube(10, 60, 32, 4));
  step.AddPatch(CylinderValues{{}, {0, 0, 1}, 10}, IsAnywhere);
  CorrectionConeCylinder_SagError(step.run, 85, 60);
  ExpectSoundPatches(step.run);
  ASSERT_EQ(step.GetNbPatches(), 3);
  step.run._LateStages = true;
  NewMethodForDetectCanonicsForms(step.run, 64);
  for (const int facet : step.mesh->GetTriangleIterator()) {
    const bool isWall = std::abs(step.run._FacetNormals[facet].z) < 0.5;
    EXPECT_EQ(step.run.segments.GetPatch(step.run.segments.GetElementPatch(facet))->IsCylinder(), isWall);
  }
}

// Some facets have a corner in their middle, which lies under the pipe, and on the edges between them.
// Together with the rims they are near a ring of many metres.
TEST(SettleForm, TakesNoPipeWithCutFacetsForARing) {
  constexpr int kAround = 72, kDivided = 4;
  constexpr double kRadius = 6.04, kHeight = 27.7, kStep = support::kFullTurn / kAround;
  support::Shape pipe;
  const auto add = [&](double turn, double radius, double height) {
    pipe.points.emplace_back(radius * std::cos(turn), radius * std::sin(turn), height);
    return static_cast<int>(pipe.points.size());
  };
  for (int i = 0; i < kAround; ++i)
    for (const double height : {0.0, kHeight}) add(i * kStep, kRadius, height);  // 2 i + 1 and 2 i + 2
  int middle = 0;  // of the edge before a facet; 0 = none
  for (int i = 0; i < kAround; ++i) {
    const int next = (i + 1) % kAround, place = i % (kAround / 2);
    std::vector<int> outline{2 * i + 1, 2 * next + 1};
    const int after = place + 1 < kDivided ? add((i + 1) * kStep, kRadius, kHeight / 2) : 0;
    if (after > 0) outline.push_back(after);
    outline.insert(outline.end(), {2 * next + 2, 2 * i + 2});
    if (middle > 0) outline.push_back(middle);
    middle = after;
    if (place >= kDivided) {
      pipe.triangles.push_back({outline[0], outline[1], outline[2]});
      pipe.triangles.push_back({outline[0], outline[2], outline[3]});
      continue;
    }
    const int centre = add((i + 0.5) * kStep, kRadius * std::cos(kStep / 2), kHeight / 2);
    for (std::size_t k = 0; k < outline.size(); ++k)
      pipe.triangles.push_back({outline[k], outline[(k + 1) % outline.size()], centre});
  }
  const StepRun step(pipe);
  VRKRawCollint all;
  for (const int facet : step.mesh->GetTriangleIterator()) all.Append(facet);
  const PatchShape shape(step.run, all);
  const CylinderValues cylinder{{}, {0, 0, 1}, kRadius};
  EXPECT_TRUE(Is<CylinderValues>(SettleForm(step.run, shape, cylinder, {})));
}

// All corners of the hole stand on the shaft, which a ring of many metres follows. Some lie a little beside
// the hole, as modellers place them where faces cross.
TEST(SettleForm, TakesNoCrossHoleForARing) {
  constexpr double kShaft = 10, kHole = 2, kBeside = 1e-3;
  support::Shape hole = support::Tube(kHole, 1, 32, 1);
  for (std::size_t i = 0; i < hole.points.size(); ++i) {
    VRKMathPoint& p = hole.points[i];
    const double share = i % 2 == 0 ? 1 : 1 - kBeside / kHole, half = std::sqrt(kShaft * kShaft - p.x * p.x);
    p = {share * p.x, share * p.y, p.z > 0.5 ? half : -half};
  }
  const StepRun step(hole);
  VRKRawCollint all;
  for (const int facet : step.mesh->GetTriangleIterator()) all.Append(facet);
  const PatchShape shape(step.run, all);
  const std::vector<InitialCircle> circles{{kShaft, {0, 0, 0.02}, VRKMathVector{0.01, 1, 0}.Normalized()}};
  EXPECT_TRUE(Is<CylinderValues>(SettleForm(step.run, shape, CylinderValues{{}, {0, 0, 1}, kHole}, circles)));
}

// The square of 1e173 is infinite, but the ball has a surface all the same: steps count on a distance from
// it.
TEST(SurfaceOnForm, KnowsADistanceHoweverFarACornerIs) {
  support::Shape ball = support::Icosphere(10, 2);
  ball.points[0].z = 1e173;
  StepRun step(ball);
  const auto& patch = step.AddPatch(SphereValues{{}, 10}, IsAnywhere);
  for (const int facet : step.mesh->GetTriangleIterator())
    ASSERT_TRUE(DistanceFacetToPatch(step.run, facet, patch));
  CorrectionConeCylinder_SagError(step.run, 85, 60);
  ReturnStripsToForms(step.run);
  ExpectSoundPatches(step.run);
}

// A cone that is nearly a cylinder is given up. Its form comes back from the free surface.
TEST(ConeAnalysis, RemembersTheConesThatItGivesUp) {
  for (const double difference : {0.05, 2.0}) {
    StepRun step(support::Cone(60, 60 - difference, 120, 32, 1));
    const TruncatedCone form{{}, {0, 0, 120}, {0, 0, 1}, 60, 60 - difference};
    auto& cone = static_cast<VRKPolyBandPatch&>(step.AddPatch(form, IsAnywhere));
    cone.CreateCircles(step.run.data);
    cone.GetFirstCircle()->_Centre = {0, 0, 0};
    cone.GetSecondCircle()->_Centre = {0, 0, 120};
    AnalyseConePatchs(step.run);
    ASSERT_EQ(step.GetNbPatches(), 1);
    const int id = step.partition.GetSubSets()[1];
    const auto* surface = step.run.segments.GetPatchAs<VRKPolyFreeSurfPatch>(id);
    ASSERT_EQ(surface != nullptr, difference < 0.1);
    if (!surface) continue;
    ASSERT_EQ(surface->_SubZones.size(), 1);
    EXPECT_TRUE(Is<TruncatedCone>(surface->_SubZones[0].form));
    EXPECT_EQ(surface->_SubZones[0].facets.Size(), 64);
  }
}

// A free surface that has swallowed the upper half of a wall gives it back, and keeps the end.
TEST(ExactForms, TakeTheirTrianglesFromFreeSurfaces) {
  StepRun step(support::CappedTube(10, 20, 24, 4));
  const auto isWall = [](const VRKMathPoint& centre) { return centre.z > 0.1 && centre.z < 19.9; };
  const int cylinder = step.AddPatch(CylinderValues{{}, {0, 0, 1}, 10}, isWall).GetId();
  step.AddPatch(PlaneValues{{}, {0, 0, -1}}, [](const VRKMathPoint& centre) { return centre.z < 0.1; });
  step.AddPatch({}, [](const VRKMathPoint& centre) { return centre.z > 10; });
  GrowExactForms(step.run);
  for (const int facet : step.mesh->GetTriangleIterator())
    EXPECT_EQ(step.run.segments.GetElementPatch(facet) == cylinder, isWall(step.run._FacetCenters[facet]));
  EXPECT_EQ(step.GetNbPatches(), 3);
}

// The last row of a coarse dome has a cone of its own on which its corners lie as exactly, as a chamfer has.
TEST(ExactForms, TakeTheRowsOfABallButNoChamferBesideIt) {
  for (const bool isChamfer : {false, true}) {
    SCOPED_TRACE(isChamfer);
    std::vector<VRKMathPoint2D> profile;  // from the rim up
    for (const double degrees : {40, 30, 20, 10, 0}) {
      const double angle = degrees / VRKRadianToDegree;
      profile.push_back({20 * std::sin(angle), 20 * std::cos(angle)});
    }
    if (isChamfer) profile[0].x += 0.5;
    StepRun step(support::Revolved(profile, false, 24));
    const double edge = profile[1].y;
    const auto& ball = step.AddPatch(SphereValues{{}, 20}, [&](const VRKMathPoint& p) { return p.z > edge; });
    step.AddPatch(TruncatedCone{{0, 0, profile[0].y}, {0, 0, edge}, {0, 0, 1}, profile[0].x, profile[1].x},
                  [&](const VRKMathPoint& p) { return p.z < edge; });
    const int before = ball.GetNbElements();
    GrowExactForms(step.run);
    EXPECT_EQ(ball.GetNbElements(), isChamfer ? before : step.mesh->GetNbTriangles());
  }
}

// A shaft that flares out, and two triangles of the flare that the shaft has taken: no face of their own.
TEST(ExactParts, ReturnWhatTheyHaveTakenFromAFreeSurface) {
  const std::vector<VRKMathPoint2D> profile{{10, 0}, {10, 5}, {10, 10}, {10.1, 12}, {10.5, 14}, {11.2, 16}};
  StepRun step(support::Revolved(profile, false, 32));
  const auto isFlare = [](const VRKMathPoint& p) { return p.z > 10; };
  const int shaft = step.AddPatch(CylinderValues{{}, {0, 0, 1}, 10}, IsAnywhere).GetId();
  const int flare = step.AddPatch({}, isFlare).GetId();
  int nbTaken = 0;
  for (const int facet : step.mesh->GetTriangleIterator()) {
    const VRKMathPoint& p = step.run._FacetCenters[facet];
    const double edge = std::atan2(p.y, p.x) * 32 / support::kFullTurn;
    if (!isFlare(p) || p.z > 12 || edge < 0 || edge > 1) continue;
    MoveFacetToPatch(step.run, facet, shaft);
    ++nbTaken;
  }
  ASSERT_EQ(nbTaken, 2);
  KeepExactParts(step.run);
  JoinCrumbs(step.run);
  ExpectSoundPatches(step.run);
  EXPECT_EQ(step.GetNbPatches(), 2);
  for (const int facet : step.mesh->GetTriangleIterator())
    EXPECT_EQ(step.run.segments.GetElementPatch(facet) == flare, isFlare(step.run._FacetCenters[facet]));
}

// A round whose corners are slightly off its cylinder, as where its radius changes, and a flat that goes on
// from it smoothly. A strip in the middle lies as near to the cylinder as the others do.
TEST(JoinCrumbs, TakesStripsOfARoundThatIsNotExactButNoFlat) {
  constexpr double kStrip = support::kFullTurn / 32;
  support::Shape shape = support::Tube(10, 5, 16, 1, 16 * kStrip);
  const auto getColumn = [](const VRKMathPoint& p) { return std::atan2(p.y, p.x) / kStrip; };
  for (VRKMathPoint& p : shape.points) {
    const long column = std::lround(getColumn(p));
    const double radius = 10 + 0.01 * static_cast<double>(column % 3), angle = kStrip * 15;
    p = column < 16 ? VRKMathPoint{radius * p.x / 10, radius * p.y / 10, p.z}
                    : VRKMathPoint{10 * std::cos(angle) - 20 * std::sin(angle),
                                   10 * std::sin(angle) + 20 * std::cos(angle), p.z};
  }
  StepRun step(shape);
  const int round = step.AddPatch(CylinderValues{{}, {0, 0, 1}, 10.01}, IsAnywhere).GetId();
  const auto isStrip = [&](const VRKMathPoint& p) { return getColumn(p) > 7 && getColumn(p) < 8; };
  const auto isFlat = [&](const VRKMathPoint& p) { return p.x < -10; };
  step.AddPatch(PlaneValues{}, isStrip);
  const int flat = step.AddPatch(PlaneValues{}, isFlat).GetId();
  JoinCrumbs(step.run);
  for (const int facet : step.mesh->GetTriangleIterator())
    EXPECT_EQ(step.run.segments.GetElementPatch(facet), isFlat(step.run._FacetCenters[facet]) ? flat : round);
}

// A free-form round of strips that are 2 wide, and a wall of 6 on which it ends. Both have four corners, as
// has a strip that came apart from the round.
TEST(JoinCrumbs, TakesAFacetOfAFreeSurfaceButNoWallBesideIt) {
  support::Shape shape = support::Patch(9, 10, 9, 1);
  std::vector<VRKMathPoint2D> outline{{0, 0}};
  double heading = 0;  // degrees
  for (int strip = 0; strip < 9; ++strip) {
    heading += strip % 3 == 0 ? 2 : 8;
    const double length = strip < 8 ? 2 : 6, angle = heading / VRKRadianToDegree;
    outline.push_back(
        {outline.back().x + length * std::cos(angle), outline.back().y + length * std::sin(angle)});
  }
  for (VRKMathPoint& p : shape.points) {
    const VRKMathPoint2D& at = outline[static_cast<std::size_t>(std::lround(p.x))];
    p = {at.x, p.y, at.y};
  }
  StepRun step(shape);
  const auto liesOn = [&](std::size_t strip) {
    return [&outline, strip](const VRKMathPoint& p) {
      return p.x > outline[strip].x && p.x < outline[strip + 1].x;
    };
  };
  const int round = step.AddPatch({}, IsAnywhere).GetId();
  step.AddPatch(PlaneValues{}, liesOn(3));
  const int wall = step.AddPatch(PlaneValues{}, liesOn(8)).GetId();
  JoinCrumbs(step.run);
  for (const int facet : step.mesh->GetTriangleIterator())
    EXPECT_EQ(step.run.segments.GetElementPatch(facet) == wall, liesOn(8)(step.run._FacetCenters[facet]));
  EXPECT_EQ(step.run.segments.GetPatch(round)->GetNbElements(), 16);
}

// A shaft of 32 edges; the last one spans several of them.
support::Shape ShaftWithFlat(int edgesOfFlat) {
  support::Shape shaft;
  const int count = 32 - edgesOfFlat + 1;
  for (const double z : {0.0, 20.0})
    for (int i = 0; i < count; ++i) {
      const double angle = support::kFullTurn * i / 32;
      shaft.points.push_back({10 * std::cos(angle), 10 * std::sin(angle), z});
    }
  for (int i = 0; i < count; ++i) {
    const int a = i + 1, b = (i + 1) % count + 1;
    shaft.triangles.push_back({a, b, a + count});
    shaft.triangles.push_back({b, b + count, a + count});
  }
  return shaft;
}

TEST(ReturnStrips, TakesBackAStripButNoFlat) {
  for (const int edges : {1, 4}) {
    StepRun step(ShaftWithFlat(edges));
    step.AddPatch(CylinderValues{{}, {0, 0, 1}, 10}, IsAnywhere);
    auto& plane = step.AddPatch(PlaneValues(), [&](const VRKMathPoint& p) {
      const double middle = -support::kFullTurn * edges / 64;
      return p.x * std::cos(middle) + p.y * std::sin(middle) > 10 * std::cos(middle) - 1e-6 &&
             std::abs(std::atan2(p.y, p.x) - middle) < -middle;
    });
    ASSERT_EQ(plane.GetNbElements(), 2);
    ReturnStripsToForms(step.run);
    ExpectSoundPatches(step.run);
    EXPECT_EQ(step.GetNbPatches(), edges == 1 ? 1 : 2);
  }
}

// From one row to the next it turns by 30 degrees and more.
TEST(ReturnStrips, TakesBackARowOfASmallRound) {
  constexpr double kQuarter = support::kFullTurn / 4;
  for (const int rows : {2, 3}) {
    StepRun step(support::Torus(19.7, 0.3, 40, rows, support::kFullTurn, 0, kQuarter));
    step.AddPatch(TorusValues{{}, {0, 0, 1}, 0.3, 19.7}, IsAnywhere);
    const double lowest = 0.3 * std::sin(kQuarter * (rows - 1) / rows);
    step.AddPatch({}, [&](const VRKMathPoint& p) { return p.z > lowest; });
    ASSERT_EQ(step.GetNbPatches(), 2);
    ReturnStripsToForms(step.run);
    ExpectSoundPatches(step.run);
    EXPECT_EQ(step.GetNbPatches(), 1) << rows;
  }
}

// Two halves of a sheet, its second one turned up.
support::Shape FoldedSheet(double degrees) {
  support::Shape sheet = support::Patch(20, 10, 16, 8);
  const double slope = std::tan(degrees / VRKRadianToDegree);
  for (VRKMathPoint& p : sheet.points)
    p.z = 0.3 * std::sin(p.x) * std::sin(0.7 * p.y) + slope * std::max(p.x - 10, 0.0);
  return sheet;
}

TEST(FreeSurfaceMerge, StopsAtCreases) {
  for (const double degrees : {0.0, 75.0}) {
    StepRun step(FoldedSheet(degrees));
    for (const double side : {-1.0, 1.0})
      step.AddPatch({}, [&](const VRKMathPoint& p) { return side * (p.x - 10) > 0; });
    MergeTouchingFreeSurfs(step.run);
    ExpectSoundPatches(step.run);
    EXPECT_EQ(step.GetNbPatches(), degrees > 0 ? 2 : 1);
  }
}

TEST(SmallPatches, GoWhereTheyFit) {
  // A triangle of its own, and a small patch, on a large free surface.
  StepRun step(FoldedSheet(0));
  step.AddPatch({}, IsAnywhere);
  const int single = step.run.segments.AddPlanarPatch().GetId();
  MoveFacetToPatch(step.run, 100, single);
  RemoveIsolateTriangles(step.run);
  EXPECT_EQ(step.GetNbPatches(), 1);
  const int pair = step.run.segments.AddCurvedPatch(CylinderValues()).GetId();
  for (const int facet : {101, 102}) MoveFacetToPatch(step.run, facet, pair);
  RemoveIsolateTriangles(step.run);
  EXPECT_EQ(step.GetNbPatches(), 2);
  RemoveSmallPatches(step.run);
  ExpectSoundPatches(step.run);
  EXPECT_EQ(step.GetNbPatches(), 1);
}

TEST(SmallPatches, LeaveAFaceOfOneLargeTriangleAlone) {
  support::Shape shape;  // the large one, and two small ones across its long side
  shape.points = {{0, 0, 0}, {10, 0, 0}, {0, 10, 0}, {5, -2, 0}, {5, 0, 0}};
  shape.triangles = {{1, 2, 3}, {1, 4, 2}, {4, 1, 5}};
  StepRun step(shape);
  step.AddPatch(PlaneValues{{}, {0, 0, 1}}, IsAnywhere);
  MoveFacetToPatch(step.run, 1, step.run.segments.AddPlanarPatch().GetId());
  RemoveIsolateTriangles(step.run);
  ExpectSoundPatches(step.run);
  EXPECT_EQ(step.GetNbPatches(), 2);
}

// A free surface has taken every ninth triangle of a face, and the face is larger than what was taken.
TEST(PlanarAnalysis, GivesAFaceItsTrianglesBack) {
  for (const bool full : {true, false}) {
    StepRun step(support::Turned(support::Box(10, 10, 10, 6), {1, 2, 3}, 0.7));
    const VRKMathVector normal = step.run._FacetNormals[1];
    const auto isOnFace = [&](int facet) { return step.run._FacetNormals[facet].AngleTo(normal) < 1; };
    auto& plane = step.run.segments.AddPlanarPatch();
    plane._Form = PlaneValues{step.run._FacetCenters[1], normal};
    const int taken = step.run.segments.AddFreeSurfPatch().GetId();
    const int others = step.run.segments.AddFreeSurfPatch().GetId();
    for (const int facet : step.mesh->GetTriangleIterator())
      MoveFacetToPatch(step.run, facet, !isOnFace(facet) ? others : facet % 9 == 0 ? taken : plane.GetId());
    AnalysePlanarPatches(step.run, full);
    ExpectSoundPatches(step.run);
    const int owner = step.run.segments.GetElementPatch(1);  // the second way makes a new patch
    for (const int facet : step.mesh->GetTriangleIterator())
      EXPECT_EQ(step.run.segments.GetElementPatch(facet) == owner, isOnFace(facet));
  }
}

// Noise turns the normals of the needles between the halves of a face by many degrees.
TEST(PlanarAnalysis, JoinsHalvesOfAFaceAcrossNeedles) {
  constexpr double kNeedle = 0.004, kNoise = 0.001;
  for (const auto& [slope, nbPatches] : {std::pair{0.0, 1}, std::pair{0.05, 2}}) {
    support::Shape face = support::Patch(18, 16, 9, 8);
    for (VRKMathPoint& p : face.points)
      if (p.x > 9) {
        p.x -= 2 - kNeedle;
        p.z = -slope * (p.x - 8);
      }
    StepRun step(support::WithNoise(face, kNoise, 1));
    step.AddPatch(PlaneValues(), [](const VRKMathPoint& p) { return p.x < 7.9; });
    step.AddPatch(PlaneValues(), [](const VRKMathPoint& p) { return p.x > 8.1; });
    step.AddPatch(PlaneValues(), [](const VRKMathPoint& p) { return std::abs(p.x - 8) < 0.1; });
    AnalysePlanarPatches(step.run, false);
    ExpectSoundPatches(step.run);
    EXPECT_EQ(step.GetNbPatches(), nbPatches) << slope;
  }
}

// So finely meshed that each triangle is parallel to the next one to a twentieth of a degree.
TEST(PlanarAnalysis, LeavesAHillToItsFreeSurface) {
  constexpr double kRadius = 200, kFlat = 1, kFarthest = 4;  // there the hill is 0.04 lower
  support::Shape hill = support::Patch(40, 4, 200, 8);
  for (VRKMathPoint& p : hill.points) p.z = -(p.x - 20) * (p.x - 20) / (2 * kRadius);
  StepRun step(hill);
  const int rest = step.AddPatch({}, [](const VRKMathPoint&) { return true; }).GetId();
  step.AddPatch(PlaneValues{{20, 0, 0}, {0, 0, 1}},
                [](const VRKMathPoint& p) { return std::abs(p.x - 20) < kFlat; });
  AnalysePlanarPatches(step.run, false);
  ExpectSoundPatches(step.run);
  for (const int facet : step.mesh->GetTriangleIterator()) {
    const bool isFar = std::abs(step.run._FacetCenters[facet].x - 20) > kFarthest;
    EXPECT_TRUE(!isFar || step.run.segments.GetElementPatch(facet) == rest) << facet;
  }
}

// The three rings of vertices lie on a torus too, which bulges over the wall.
TEST(FormExpansion, KeepsAWallBesideTheFirstStripOfAFillet) {
  const VRKMathPoint2D profile[] = {{28, 0}, {28, 26}, {28.08, 26.8}};
  StepRun step(support::WithNoise(support::Revolved(profile, false, 54), 0.002, 1));
  step.AddPatch(CylinderValues{{}, {0, 0, 1}, 28}, [](const VRKMathPoint& p) { return p.z < 26; });
  step.AddPatch(CylinderValues{{}, {0, 0, 1}, 28.04}, [](const VRKMathPoint& p) { return p.z > 26; });
  step.run._LateStages = true;
  NewMethodForExpandCanonicsForms(step.run);
  EXPECT_EQ(GetKinds(step), (std::vector<int>{Form::Cylinder, Form::Cylinder}));
}

// The rims of a scanned face round off by more than it is off its plane elsewhere. A wide cylinder passes
// through its middle as well, but no nearer to them.
TEST(SettleForm, TakesAFlatFaceWithRoundedRimsForAPlane) {
  constexpr double kDepth = 0.5;
  support::Shape face = support::Patch(40, 30, 40, 30);
  for (VRKMathPoint& p : face.points)
    if (p.x == 0 || p.x == 40 || p.y == 0 || p.y == 30) p.z -= kDepth;
  const StepRun step(support::WithSmoothNoise(face, 0.05, 2, 1));
  ASSERT_GT(step.run.lengths.noise, 0);
  VRKRawCollint all;
  for (const int facet : step.mesh->GetTriangleIterator()) all.Append(facet);
  const CylinderValues wide{{20, 15, -2000}, {1, 0, 0}, 2000};
  EXPECT_TRUE(Is<PlaneValues>(SettleForm(step.run, PatchShape(step.run, all), wide, {})));
}

}  // namespace
