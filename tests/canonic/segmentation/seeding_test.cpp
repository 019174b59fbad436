/*
 * Builds small meshes whose geometry is known in advance and checks what two operators make of
 * them: one splits a mesh into patches with a form for each, the other names the single form of a
 * whole mesh. Shapes come from the support helpers and are turned into meshes. Segmented then runs
 * the first operator in its constructor, and the tests compare its sorted form types, areas or
 * radii with worked-out values. Several Seeding tests go beneath or around Segmented, driving the
 * operator or a SegmentationRun themselves, to reach options, return codes and single stages.
 */
#include "segmentation/seeding.h"

#include <gtest/gtest.h>

#include <random>

#include "VRKPolyCanonicDetectOper.h"
#include "VRKPolyCanonicRecognizeOper.h"
#include "canonic/patch_invariants.h"
#include "mesh/facet_geometry.h"
#include "segmentation_seeds/band_finder.h"
#include "segmentation_seeds/plane_seeds.h"
#include "support/form_families.h"
#include "support/shapes.h"

namespace {

using Form = VRKPolyGeometricForm;

// Holds one finished segmentation. The work is done in the constructor body, after patches and
// forms have been default-constructed, so a test can read the members straight away. The mesh is
// kept beside the results because patches hold only triangle numbers, and areas or counts have to
// be looked up in it.
struct Segmented {
  explicit Segmented(const support::Shape& shape, bool withFillets = false) : mesh(support::MakeMesh(shape)) {
    VRKPolyCanonicDetectOper segmentation;
    support::SwitchOnFamilies(segmentation);
    // Set after the families are switched on, so that withFillets has the last word on fillets.
    segmentation.SetFilletDetection(withFillets);
    status = segmentation.Run(*mesh, mesh->GetTriangleIterator(), patches, &forms, false);
  }
  // Sorting makes the result independent of the order in which patches were numbered. Expected
  // lists must therefore be written in ascending order of the form enumeration, repeated types
  // included.
  std::vector<int> GetTypes() const {
    std::vector<int> types;
    for (const int id : patches.GetSubSets()) types.push_back(forms.GetGeometricForm(id).GetType());
    std::sort(types.begin(), types.end());
    return types;
  }

  VRKPolyPtr<VRKIPolyMesh> mesh;
  VRKPolyIntegerSetPartition patches;
  VRKPolySegmentLayer forms;
  HRESULT status;
};

// The same surface elsewhere.
std::vector<support::Shape> GetPlacements(const support::Shape& shape) {
  // The unchanged shape comes first, then it is shifted, turned, both, and renumbered. Tests that
  // loop over these may compare only what survives such changes, such as types, radii and areas,
  // but not positions or axis directions.
  return {shape, support::Moved(shape, {1000, -2000, 500}), support::Turned(shape, {1, 2, 3}, 0.7),
          support::Moved(support::Turned(shape, {3, -1, 1}, 2.1), {-300, -400, -500}),
          support::Renumbered(shape, 3)};
}

// A shaft, its fillet in eight rows, a flat shoulder and a thicker end.
support::Shape TurnedPart() {
  // Profile points are radius and height. The shaft runs at radius 10 from height 0 to 20, where
  // the fillet takes over.
  std::vector<VRKMathPoint2D> profile{{10, 0}};
  for (int i = 0; i <= 8; ++i) {
    const double angle = support::kFullTurn / 4 * i / 8;
    // A quarter circle of radius 5 about (15, 20): i = 0 gives (10, 20), the end of the shaft, i =
    // 4 about (11.46, 23.54), and i = 8 gives (15, 25), the start of the shoulder. It leaves the
    // shaft and meets the shoulder tangentially, and revolved it is a torus of radii 5 and 15.
    profile.push_back({15 - 5 * std::cos(angle), 20 + 5 * std::sin(angle)});
  }
  profile.push_back({25, 25});
  profile.push_back({25, 40});
  return support::Revolved(profile, false, 64);
}

TEST(Seeding, FindsTheFourFacesOfATurnedPart) {
  for (const support::Shape& shape : GetPlacements(TurnedPart())) {
    const Segmented part(shape);
    EXPECT_EQ(part.GetTypes(), (std::vector<int>{Form::Plane, Form::Cylinder, Form::Cylinder, Form::Torus}));
    for (const int id : part.patches.GetSubSets()) {
      VRKMathPoint point;
      VRKMathVector axis;
      double minor = 0, major = 0;
      // The getter tells by its result whether the patch is a torus, so the other three patches
      // pass by. That there is a torus at all is settled by the type list above.
      if (part.forms.GetGeometricForm(id).GetTorusParameters(point, axis, minor, major)) {
        EXPECT_NEAR(minor, 5, 1e-6);
        EXPECT_NEAR(major, 15, 1e-6);
      }
    }
  }
}

// Tolerances that are not set suit the size: eight sides are no cylinder in metres either.
TEST(Seeding, FindsTheSameFacesInEveryUnit) {
  const support::Shape prism = support::CappedTube(10, 20, 8, 3), round = support::CappedTube(10, 20, 32, 3);
  for (const double scale : {0.001, 0.04, 1.0}) {
    // Parentheses make ten equal entries here: eight sides and two caps. Braces would make a list
    // of the two values instead.
    EXPECT_EQ(Segmented(support::Scaled(prism, scale)).GetTypes(), std::vector<int>(10, Form::Plane))
        << scale;
    EXPECT_EQ(Segmented(support::Scaled(round, scale)).GetTypes(),
              (std::vector<int>{Form::Plane, Form::Plane, Form::Cylinder}))
        << scale;
  }
}

TEST(Seeding, JoinsRowsThatStandStaggered) {
  // Each row is turned by half a step against the one below.
  support::Shape shape;
  constexpr int kAround = 32, kRows = 4;
  for (int row = 0; row <= kRows; ++row)
    for (int i = 0; i < kAround; ++i) {
      // Rows are offset by half of 11.25 degrees, so vertex i of a row stands midway between
      // vertices i and i + 1 of the row below.
      const double angle = support::kFullTurn * (i + 0.5 * row) / kAround;
      shape.points.push_back({10 * std::cos(angle), 10 * std::sin(angle), 5.0 * row});
    }
  // Vertex numbers start at 1 and wrap around the ring: vertex(0, 32) is 1 again, and vertex(1,
  // 31) is 64. Without the wrap the last strip would reach into the next row.
  const auto vertex = [](int row, int i) { return row * kAround + (i + kAround) % kAround + 1; };
  for (int row = 0; row < kRows; ++row)
    for (int i = 0; i < kAround; ++i) {
      // Both triangles run counterclockwise seen from outside, so neighbours cross their shared
      // edge in opposite directions and the normals agree.
      shape.triangles.push_back({vertex(row, i), vertex(row, i + 1), vertex(row + 1, i)});
      shape.triangles.push_back({vertex(row, i + 1), vertex(row + 1, i + 1), vertex(row + 1, i)});
    }
  EXPECT_EQ(Segmented(shape).GetTypes(), std::vector<int>{Form::Cylinder});
}

TEST(Seeding, KeepsFlatFacesFlatUnderNoise) {
  const support::Shape box = support::Box(10, 20, 30, 3);
  for (const double noise : {0.0, 0.001}) {
    const Segmented part(support::WithNoise(box, noise, 1));
    EXPECT_EQ(part.GetTypes(), std::vector<int>(6, Form::Plane)) << noise;
    VRKMathPoint point;
    VRKMathVector normal;
    for (const int id : part.patches.GetSubSets()) {
      ASSERT_TRUE(part.forms.GetGeometricForm(id).GetPlaneParameters(point, normal));
      // The box stands along the axes, so the largest component of a face's unit normal is 1
      // whichever face it is and whichever way it points.
      const double largest = std::max({std::abs(normal.x), std::abs(normal.y), std::abs(normal.z)});
      // For a normal tilted by a small angle the largest component drops by about half the angle
      // squared, so 1e-6 still admits a tilt of some 0.0014 radians.
      EXPECT_NEAR(largest, 1, noise == 0 ? 1e-14 : 1e-6);
    }
  }
}

// Where the last vertex of a ring stands beside the first, three vertices would fix its circle badly.
TEST(Seeding, TakesWholeRingsUnderNoise) {
  // At radius 100 the vertices stand about 6.3, 1.6 and 0.16 apart, while the noise stays 0.005.
  // The finer the ring, the more the noise bends the direction from one vertex to the next.
  for (const int around : {100, 400, 4000}) {
    const support::Shape tube = support::Tube(100, 200, around, 1),
                         tip = support::Cone(100, 0, 200, around, 1);
    EXPECT_EQ(Segmented(support::WithNoise(tube, 0.005, 1)).GetTypes(), std::vector<int>{Form::Cylinder})
        << around;
    EXPECT_EQ(Segmented(support::WithNoise(tip, 0.005, 1)).GetTypes(), std::vector<int>{Form::Cone})
        << around;
  }
}

// By chance two strips of a fine ring lie in one plane. Taken for a flat, they would break the ring, and it
// would be grown anew from each of its strips.
TEST(Seeding, GrowsAFineRingOnceUnderNoise) {
  for (const std::uint32_t seed : {1, 2, 3, 4}) {
    const auto mesh =
        support::MakeMesh(support::WithNoise(support::Cone(120, 118, 8, 3200, 1), 0.0002, seed));
    // The finders are called by hand instead of through the operator, because the number checked
    // at the end is a return value of the band finder. Both finders work on the same run.segments,
    // so the flats found first are what the bands start from.
    SegmentationOptions options;
    SegmentationReport report;
    VRKPolyIntegerSetPartition patches;
    SegmentationRun run(*mesh, options, report, patches, nullptr);
    VRKPolyPlaneSeedFinder planes(run.tolerances, run.segments);
    for (const int t : mesh->GetTriangleIterator())
      if (run.segments.IsElementAvailable(t)) planes.FindPlaneFromFacet(t);
    planes.SetOutlines(1);
    VRKPolyBandFinder bands(run.tolerances, run.segments);
    int nbLetGo = 0;
    // The count is read once, before the loop, so patches added while bands grow are not visited
    // as starting points.
    for (int id = 1, count = run.segments.GetNbPatchs(); id <= count; ++id)
      nbLetGo += bands.FindBands1Circle(id, 4);
    EXPECT_EQ(nbLetGo, 0) << seed;
  }
}

TEST(Seeding, LeavesEveryTriangleInOnePatchAndNeighboursConnected) {
  const support::Shape shapes[] = {
      TurnedPart(), support::Icosphere(10, 3), support::Box(10, 20, 30, 2),
      support::WithNoise(support::Torus(30, 8, 30, 12), 0.3, 2),
      support::Joined(support::Cone(10, 0, 20, 20, 3), support::Patch(5, 5, 3, 3))};
  for (const support::Shape& shape : shapes)
    for (const bool withFreeSurfaces : {false, true}) {
      const auto mesh = support::MakeMesh(shape);
      SegmentationOptions options;
      // A reference into options, not a copy: the settings below must reach options before the run
      // is built from it.
      VRKPolyCanonicDetectFlags& flags = options._DetectFlags;
      flags._Bands1Circle = flags._Bands2Circles = flags._BandsUniform = flags._BandsRevol = 1;
      flags._CylinderConeDetection = flags._TorusDetection = flags._FilletDetection =
          flags._PlaneSurfDetection = 1;
      flags._FreeSurfDetection = withFreeSurfaces;
      SegmentationReport report;
      VRKPolyIntegerSetPartition partition;
      SegmentationRun run(*mesh, options, report, partition, nullptr);
      SeedSegmentation(run, mesh->GetTriangleIterator());
      // Checked on the run after seeding alone, with and without free surfaces, so the patches
      // have to be sound whichever forms were allowed.
      ExpectSoundPatches(run);
    }
}

// They face somewhere all the same.
TEST(Seeding, GivesALooseTriangleWithoutAreaAPlane) {
  // With a zero side the three corners coincide; with (1, 0, 1) they are (5, 0, 0), (6, 0, 1) and
  // (7, 0, 2), on one line. Neither gives a cross product to take a normal from.
  for (const VRKMathVector& side : {VRKMathVector{}, VRKMathVector{1, 0, 1}}) {
    const support::Shape loose{{{5, 0, 0}, VRKMathPoint{5, 0, 0} + side, VRKMathPoint{5, 0, 0} + 2 * side},
                               {{1, 2, 3}}};
    const Segmented part(support::Joined(support::Box(1, 2, 3, 2), loose));
    EXPECT_EQ(part.GetTypes(), std::vector<int>(7, Form::Plane));
    for (const int id : part.patches.GetSubSets()) {
      VRKMathPoint point;
      VRKMathVector normal;
      part.forms.GetGeometricForm(id).GetPlaneParameters(point, normal);
      EXPECT_NEAR(normal.Norm(), 1, 1e-12);
      // A box face needs at least two triangles, so a patch of one can only be the loose triangle.
      const bool isLoose = part.patches.GetSubSetElements(id).Size() == 1;
      // The plane must contain the line of the corners. For a zero side the product is 0 whatever
      // the normal, and there the length check above does the work.
      EXPECT_NEAR(isLoose ? Dot(normal, side) : 0, 0, 1e-12);
    }
  }
}

// Set for one scope.
struct Environment {
  // Keeps the pointer to the name for the destructor, so the name must outlive the object; string
  // literals do. At the end of the scope the variable is unset, not put back to an earlier value.
  Environment(const char* variable, const char* value) : name(variable) { setenv(name, value, 1); }
  ~Environment() { unsetenv(name); }
  const char* name;
};

TEST(Seeding, FindsTheFacesOfPrismsWhenTheEnvironmentAsksForPlanesAlone) {
  // Has to be a named object: a temporary would be destroyed at the end of the statement, before
  // the first segmentation.
  const Environment planesOnly("Dada2VUri_SegmInPlanes", "");
  // With 90 sides the walls meet at only 4 degrees and still have to stay separate flats, whereas
  // 32 sides pass for a cylinder in FindsTheSameFacesInEveryUnit.
  for (const int nbSides : {3, 5, 12, 90})
    for (const support::Shape& shape : GetPlacements(support::CappedTube(10, 20, nbSides, 3))) {
      const Segmented prism(shape);
      EXPECT_EQ(prism.GetTypes(), std::vector<int>(nbSides + 2, Form::Plane));
      const double half = support::kFullTurn / nbSides / 2;
      // Radius 10 and height 20: the cap is nbSides triangles of 100 sin(half) cos(half), the wall
      // a chord of 20 sin(half) times 20. For 12 sides, half is 15 degrees, the cap 300 and the
      // wall about 103.5.
      const double cap = 100 * nbSides * std::sin(half) * std::cos(half), wall = 20 * 20 * std::sin(half);
      for (const int id : prism.patches.GetSubSets()) {
        double area = 0;
        for (const int t : prism.patches.GetSubSetElements(id)) {
          double part = 0;
          VRKFacetNormal(prism.mesh->GetTrianglePositions(t), &part);
          area += part;
        }
        // A patch must match one of the two areas, so a wall joined to its neighbour or a cap
        // missing a triangle shows up even if the number of patches were right.
        EXPECT_NEAR(std::min(std::abs(area - cap), std::abs(area - wall)), 0, 1e-8);
      }
    }
}

TEST(Seeding, DoesNothingWhenTheEnvironmentSwitchesItOff) {
  const support::Shape box = support::Box(1, 2, 3, 1);
  for (const char* value : {"0", "1"}) {
    const Environment switchedOff("disable_JXM_temporarily", value);
    const Segmented part(box);
    const bool runs = *value == '0';
    // The switched-off run answers 1, which by the HRESULT convention is no failure, so a caller
    // that tests only for failure will not notice that nothing was done.
    EXPECT_EQ(part.status, runs ? 0 : 1);
    EXPECT_EQ(part.patches.GetSubSets().Size(), runs ? 6 : 0);
  }
}

TEST(Seeding, ReportsWhatItFound) {
  const auto mesh = support::MakeMesh(support::CappedTube(10, 20, 64, 1));
  VRKPolyCanonicDetectOper segmentation;
  segmentation.SetBands1Circle(1);
  segmentation.SetCylinderConeDetection(1);
  VRKPolyIntegerSetPartition patches;
  VRKPolySegmentLayer forms;
  // Operator, patches and forms are reused on purpose: the second run starts from filled
  // containers and must report the same as the first.
  for (int run = 1; run <= 2; ++run) {
    segmentation.Run(*mesh, mesh->GetTriangleIterator(), patches, &forms, false);
    VRKRawCollint counts, sizes;
    VRKRawColldouble times, stats;
    segmentation.GetPartitionInfos(counts, sizes, times, stats);
    // Counts pile up over the runs, ten to a run, instead of being replaced.
    ASSERT_EQ(counts.Size(), 10 * run);
    VRKRawCollint last;
    // Takes the latest ten entries. Indices start at 1, so the first run reads 1 to 10 and the
    // second 11 to 20.
    for (int i = counts.Size() - 9; i <= counts.Size(); ++i) last.Append(counts[i]);
    EXPECT_EQ(last, VRKRawCollint({3, 2, 1, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(sizes[1], mesh->GetNbTriangles());
    EXPECT_EQ(stats[2], 3);
  }
}

// Triangles that share edges three times, run against each other, repeat or have no area.
TEST(Seeding, StandsMeshesThatAreNoSurface) {
  // A fixed seed, so a failing trial comes back with the same mesh.
  std::mt19937 random(1);
  for (int trial = 0; trial < 300; ++trial) {
    support::Shape shape;
    // 3 to 14 points on a whole-number grid of 1 to 4 steps a side. So coarse a grid makes
    // coinciding and collinear points common; with extent 1 they all lie at the origin.
    const int nbPoints = 3 + static_cast<int>(random() % 12), extent = 1 + static_cast<int>(random() % 4);
    for (int i = 0; i < nbPoints; ++i)
      shape.points.push_back({static_cast<double>(random() % extent), static_cast<double>(random() % extent),
                              static_cast<double>(random() % extent)});
    for (unsigned i = 0, count = 1 + random() % 40; i < count; ++i) {
      const int a = 1 + static_cast<int>(random() % nbPoints), b = 1 + static_cast<int>(random() % nbPoints),
                c = 1 + static_cast<int>(random() % nbPoints);
      // Only repeated vertex numbers are dropped. Different vertices at the same place stay, and
      // give the triangles without area.
      if (a != b && b != c && c != a) shape.triangles.push_back({a, b, c});
    }
    // A mesh without triangles is refused with E_FAIL, as RefusesGapsAndEmptyMeshes checks, and
    // has no patches to count.
    if (shape.triangles.empty()) continue;
    const Segmented found(shape, true);
    int count = 0;
    for (const int id : found.patches.GetSubSets()) count += found.patches.GetNbElements(id);
    EXPECT_EQ(count, found.mesh->GetNbTriangles());
  }
}

TEST(Seeding, RefusesGapsAndEmptyMeshes) {
  VRKPolyIntegerSetPartition patches;
  // Something for the refused runs to spoil: they must return before touching the partition they
  // were given, so element 7 has to be there afterwards.
  const int kept = patches.MakeSubSet();
  patches.AddElementToSubSet(7, kept);
  VRKPolyCanonicDetectOper segmentation;
  const auto gaps = support::MakeMeshWithGaps(support::Box(1, 1, 1, 1)), empty = VRKIPolyMesh::New();
  EXPECT_EQ(segmentation.Run(*gaps, gaps->GetTriangleIterator(), patches, nullptr, false), E_FAIL);
  EXPECT_EQ(segmentation.Run(*empty, empty->GetTriangleIterator(), patches, nullptr, false), E_FAIL);
  EXPECT_EQ(patches.GetSubSetElements(kept), VRKRawCollint{7});
}

// One case of the table below. The radii are in ascending order and empty for a plane; the name
// serves only to identify the case in a failure message.
struct Recognised {
  const char* name;
  support::Shape shape;
  int type;
  std::vector<double> radii;
};

// Open surfaces, vertices exactly on the form.
TEST(RecognizeOper, NamesTheFormOfASurface) {
  // Half a turn in radians, so half / 2 in the table stands for a quarter turn.
  const double half = support::kFullTurn / 2;
  const Recognised cases[] = {
      {"plane", support::Patch(10, 20, 5, 5), Form::Plane, {}},
      {"cylinder", support::Tube(10, 20, 64, 1), Form::Cylinder, {10}},
      {"cylinder of four rows", support::Tube(10, 20, 64, 4), Form::Cylinder, {10}},
      {"half cylinder", support::Tube(10, 20, 32, 3, half), Form::Cylinder, {10}},
      {"truncated cone", support::Cone(10, 5, 20, 64, 1), Form::Cone, {5, 10}},
      {"cone", support::Cone(10, 0, 20, 64, 1), Form::Cone, {0, 10}},
      {"torus", support::Torus(20, 5, 48, 24), Form::Torus, {5, 20}},
      {"sphere", support::LatitudeSphere(10, 32, 16), Form::Sphere, {10}},
      {"ball of equal triangles", support::Icosphere(10, 3), Form::Sphere, {10}},
      {"pipe bend", support::Torus(40, 10, 16, 24, half / 2), Form::Torus, {10, 40}},
      {"round", support::Torus(40, 5, 24, 6, half / 2, 0, half / 2), Form::Torus, {5, 40}},
  };
  for (const Recognised& expected : cases)
    for (const support::Shape& shape : GetPlacements(expected.shape)) {
      // A fresh form for each run, since the operator leaves the form alone when it finds no
      // single answer, and an earlier result would then pass for a new one.
      Form form;
      ASSERT_EQ(VRKPolyCanonicRecognizeOper().Run(*support::MakeMesh(shape), form), S_OK);
      ASSERT_EQ(form.GetType(), expected.type) << expected.name;
      VRKMathPoint p, q;
      VRKMathVector axis;
      std::vector<double> radii;
      double r = 0, s = 0;
      if (form.GetCylinderParameters(p, axis, r) || form.GetSphereParameters(p, r)) radii = {r};
      if (form.GetConeParameters(p, q, axis, r, s) || form.GetTorusParameters(p, axis, r, s))
        radii = {std::min(r, s), std::max(r, s)};
      // Stops the test on a mismatch, because the loop below indexes both lists by the same i. A
      // plane arrives here with no radii on either side.
      ASSERT_EQ(radii.size(), expected.radii.size());
      for (std::size_t i = 0; i < radii.size(); ++i)
        EXPECT_NEAR(radii[i], expected.radii[i], 1e-6) << expected.name;
    }
}

// The flat sides of this tube lie 0.09 inside of the cylinder.
TEST(RecognizeOper, KeepsToTheSagThatIsSet) {
  const auto tube = support::MakeMesh(support::Tube(10, 20, 24, 3));
  for (const float sag : {0.01f, 0.1f}) {
    VRKPolyCanonicRecognizeOper recogniser;
    recogniser.SetToleranceSag(sag);
    Form form;
    ASSERT_EQ(recogniser.Run(*tube, form), S_OK);
    // The sides of a 24-sided tube of radius 10 lie 10 (1 - cos 7.5°), about 0.086, inside at
    // their middle. A sag of 0.01 rules the cylinder out and 0.1 lets it through. The run returns
    // S_OK either way, so only the form tells.
    EXPECT_EQ(form.IsCylinder(), sag > 0.09f);
  }
}

// Also where triangles were cut in four: most corners then stand up to 0.09 inside, and say nothing.
TEST(RecognizeOper, KeepsToTheExactThatIsSet) {
  struct Surface {
    support::Shape shape;
    double noise;
    Form::Type type;
  };
  // Noise goes on before the refining, so the corners added later lie on the flat sides of the
  // coarse tube and not on the cylinder.
  const support::Shape coarse = support::WithNoise(support::Tube(10, 20, 24, 3), 0.01, 1);
  for (const auto& [shape, noise, type] :
       {Surface{support::WithNoise(support::Patch(40, 30, 20, 15), 0.05, 1), 0.05, Form::Plane},
        Surface{support::WithNoise(support::Tube(10, 30, 40, 10), 0.05, 1), 0.05, Form::Cylinder},
        Surface{support::WithNoise(support::Icosphere(10, 3), 0.05, 1), 0.05, Form::Sphere},
        Surface{support::Refined(support::Refined(coarse)), 0.01, Form::Cylinder}})
    for (const bool isTruthful : {false, true}) {
      VRKPolyCanonicRecognizeOper recogniser;
      // For noise 0.05 the tolerance is 0.08 when truthful and 0.002 when not. The second claims
      // far more precision than the vertices have, and the form must then stay untyped instead of
      // being forced.
      recogniser.SetToleranceExact(static_cast<float>((isTruthful ? 1.6 : 0.04) * noise));
      Form form;
      ASSERT_EQ(recogniser.Run(*support::MakeMesh(shape), form), S_OK);
      EXPECT_EQ(form.GetType(), isTruthful ? type : Form::Untyped) << type << ' ' << noise;
    }
}

// Hardly two of its triangles lie in one plane, and each is large beside the whole.
TEST(RecognizeOper, NamesACoarseRoundOfUnevenTriangles) {
  // A third of a turn in two steps: the sides are 60 degrees wide and the whole strip has only
  // three rows.
  support::Shape round = support::Tube(2.5, 15, 2, 3, support::kFullTurn / 3);
  std::mt19937 random(1);
  // The shifts reach 0.1 radians around and 0.5 along. Vertices start about 1.05 radians and 5
  // units apart, so none can pass its neighbour and fold the surface.
  std::uniform_real_distribution<double> shift(-0.1, 0.1);
  for (VRKMathPoint& p : round.points) {
    const double angle = std::atan2(p.y, p.x) + shift(random);
    // The radius is set to 2.5 again, so the vertices lie on the cylinder up to rounding however
    // they were shifted. That is why the radius can be asked for to 1e-6 below.
    p = {2.5 * std::cos(angle), 2.5 * std::sin(angle), p.z + 5 * shift(random)};
  }
  Form form;
  ASSERT_EQ(VRKPolyCanonicRecognizeOper().Run(*support::MakeMesh(round), form), S_OK);
  VRKMathPoint point;
  VRKMathVector axis;
  double radius = 0;
  ASSERT_TRUE(form.GetCylinderParameters(point, axis, radius));
  EXPECT_NEAR(radius, 2.5, 1e-6);
}

TEST(RecognizeOper, LeavesTheFormAloneWhenThereAreSeveral) {
  Form form;
  // Marked beforehand with a type that a new form does not have, so that a form left alone can be
  // told from one that was reset.
  form.SetFreeSurf();
  EXPECT_EQ(VRKPolyCanonicRecognizeOper().Run(*support::MakeMesh(support::Box(1, 2, 3, 2)), form), S_OK);
  EXPECT_EQ(form.GetType(), Form::FreeSurface);
  EXPECT_EQ(VRKPolyCanonicRecognizeOper().Run(*VRKIPolyMesh::New(), form), E_FAIL);
}

}  // namespace
