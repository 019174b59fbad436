/*
 * Exercises the patches of a segmentation and the measures taken on a mesh, against shapes with
 * known areas, radii and noise. Fixture owns a mesh and a run on it; tests add patches, move
 * triangles into them with Fill and then ask for neighbours, contours, merges or fitted forms. The
 * tests of surfaces on a form and of noise need no patches: they pass triangles or whole meshes
 * straight to the measuring functions and compare with a value worked out from the shape.
 */
#include <gtest/gtest.h>

#include "canonic/patch_invariants.h"
#include "segments/mesh_noise.h"
#include "segments/patch_geometry.h"
#include "segments/smooth_noise.h"
#include "segments/surface_on_form.h"
#include "support/shapes.h"

namespace {

// A surface under segmentation.
struct Fixture {
  explicit Fixture(const support::Shape& shape) : mesh(support::MakeMesh(shape)) { InitAlloc(run); }

  // Asks isInside with the centre and the normal of a triangle and moves those it accepts. Going
  // through MoveFacetToPatch keeps the run's books in step, so the patches can be checked for
  // soundness right after.
  template <class IsInside>
  void Fill(int patch, IsInside&& isInside) {
    for (const int t : mesh->GetTriangleIterator())
      if (isInside(run._FacetCenters[t], run._FacetNormals[t])) MoveFacetToPatch(run, t, patch);
  }

  VRKPolyPtr<VRKIPolyMesh> mesh;
  SegmentationOptions options;
  SegmentationReport report;
  VRKPolyIntegerSetPartition partition;
  // Declared last because it is built from the members above: *mesh must exist by then, and
  // members are initialized in the order of declaration. InitAlloc follows in the constructor's
  // body.
  SegmentationRun run{*mesh, options, report, partition, nullptr};
};

// A box with one patch a face, in the order −x, +x, −y, +y, −z, +z.
struct BoxOfFaces : Fixture {
  // 4 cells along an edge give 16 cells or 32 triangles a face, 192 in all. The patches get the
  // ids 1 to 6 in the order in which the loops add them.
  BoxOfFaces() : Fixture(support::Box(10, 20, 30, 4)) {
    const VRKMathVector axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (const VRKMathVector& axis : axes)
      for (const double side : {-1.0, 1.0}) {
        VRKPolyPlanarPatch& face = run.segments.AddPlanarPatch();
        // The test also sets the plane as it goes: the last accepted centre stays as its point,
        // and any would do since they all lie in the face. A normal gives 1 with its own side and
        // 0 or −1 with the others, so 0.5 separates them.
        Fill(face.GetId(), [&](const VRKMathPoint& p, const VRKMathVector& normal) {
          if (Dot(normal, side * axis) <= 0.5) return false;
          face._Form = PlaneValues{p, side * axis};
          return true;
        });
      }
  }
};

TEST(Patches, KnowTheFacesOfABox) {
  BoxOfFaces box;
  SegmentationRun& run = box.run;
  ExpectSoundPatches(run);
  EXPECT_TRUE(VerifNbTriangles(run));
  // From the edges 10, 20 and 30: 20 * 30, 10 * 30 and 10 * 20, twice each.
  const double areas[] = {600, 600, 300, 300, 200, 200};
  for (int id = 1; id <= 6; ++id) {
    const VRKPolyGeometric2DPatch& face = *run.segments.GetPatch(id);
    EXPECT_NEAR(EstimateAreaOfPatch(run, face), areas[id - 1], 1e-9);
    EXPECT_EQ(run.segments.GetPatchNeighbors(id).Size(), 4);
    const int opposite = id % 2 == 1 ? id + 1 : id - 1;
    EXPECT_FALSE(run.segments.PatchsConnected(id, opposite));
    EXPECT_TRUE(ComputeNeighboorOfTwoPatchs(run, id, opposite).empty());
    // id % 6 + 1 is the opposite face for an odd id, as 1 gives 2, and shares no edge with it. For
    // an even id it is an adjacent face, as 6 gives 1, and the two share the 4 mesh edges of one
    // box edge.
    EXPECT_EQ(ComputeNeighboorOfTwoPatchs(run, id, id % 6 + 1).size(), id % 2 == 1 ? 0u : 4u);
    // The rim has 4 * 4 = 16 edges, but two triangles own two of them each, which leaves 14.
    EXPECT_EQ(BoundaryFacetsOfPatch(run, face).Size(), 14) << "two corners hold both sides in one triangle";

    // Must come before the contour is read. The closed rim is one loop with as many vertices as
    // edges, 16.
    UpdatePatchTopologyBqv(run, id);
    EXPECT_EQ(face.GetContour().GetLoops().size(), 1u);
    EXPECT_EQ(face.GetContour().GetAllContourVertices().Size(), 16);
    VRKRawCollint neighbours = face.GetContour().GetAllContourNeighbors();
    neighbours.QuickSort();
    VRKRawCollint connected = run.segments.GetPatchNeighbors(id);
    connected.QuickSort();
    EXPECT_EQ(neighbours, connected);

    const int seed = face.GetFirstElement();
    // The faces around stand at right angles to this normal, so the region has to stop at the box
    // edges and match the patch exactly.
    VRKRawCollint region = ExpandWithNormal(run, seed, run._FacetNormals[seed]);
    VRKRawCollint elements = face.GetElements();
    region.QuickSort();
    elements.QuickSort();
    EXPECT_EQ(region, elements);
    EXPECT_EQ(run.segments.GetElementPatch(ComputeSeedOfPatch(run, face)), id);
    const VRKRawCollint vertices = GetVerticesOfFacets(run.mesh, face.GetElements());
    // The normals must come from the given triangles alone. At the rim, the facets of the next
    // face would tilt them and the product would fall below 1.
    for (const VRKMathVector& n : ComputeNormalsVerticesOfPatch(run, face.GetElements(), vertices))
      EXPECT_NEAR(Dot(n, run._FacetNormals[seed]), 1, 1e-12);
  }
}

TEST(Patches, MergeWithTheirNeighboursAndTriangles) {
  BoxOfFaces box;
  SegmentationRun& run = box.run;
  VRKPolyFreeSurfPatch& all = run.segments.AddFreeSurfPatch();
  for (int id = 1; id <= 6; ++id) {
    // Both calls move the triangles of patch id into all. They differ in what they leave:
    // MergePatchs keeps the emptied patch, AbsorbPatch removes it, which the next check tells
    // apart by the parity of id.
    EXPECT_EQ(
        id % 2 == 0 ? run.segments.MergePatchs(all.GetId(), id) : run.segments.AbsorbPatch(all.GetId(), id),
        S_OK);
    EXPECT_EQ(run.segments.GetPatch(id) != nullptr, id % 2 == 0);
    ExpectSoundPatches(run);
    // The first face has 4 neighbours, as the opposite one does not touch it. Taking that one in
    // keeps 4, and from then on each step removes one: 3, 2, 1, 0.
    EXPECT_EQ(run.segments.GetPatchNeighbors(all.GetId()).Size(), id == 1 ? 4 : 6 - id);
  }
  // A patch cannot be merged with itself, and both ids must exist. The refused calls leave the
  // triangles where they were, as the count below shows.
  EXPECT_EQ(run.segments.MergePatchs(all.GetId(), all.GetId()), E_FAIL);
  EXPECT_EQ(run.segments.MergePatchs(all.GetId(), 99), E_FAIL);
  EXPECT_EQ(run.segments.MergePatchs(99, all.GetId()), E_FAIL);
  EXPECT_EQ(all.GetNbElements(), run.mesh.GetNbTriangles());
  UpdatePatchTopologyBqv(run, all.GetId());
  // The patch now covers the closed box, so no edge is left where it could end.
  EXPECT_TRUE(all.GetContour().GetLoops().empty());
  // The new patch takes over the triangles of the old one. The reference all is not used after
  // this call.
  EXPECT_EQ(run.segments.ReplacePatch<VRKPolyFreeSurfPatch>(all.GetId()).GetNbElements(),
            run.mesh.GetNbTriangles());
  ExpectSoundPatches(run);
}

TEST(Patches, AreConnectedByTheManagerAsByMoves) {
  BoxOfFaces box;
  VRKPolyIntegerSetPartition partition;
  // A second manager on the same mesh data, with a partition of its own so that the patches of the
  // box stay as they are. Copied in the order of their ids, the faces get the same numbers in
  // both.
  VRKPolySegmentManager segments(box.run.data, partition);
  for (int id = 1; id <= 6; ++id) {
    const int copy = segments.AddPlanarPatch().GetId();
    for (const int facet : box.run.segments.GetPatch(id)->GetElements())
      segments.AddElementToPatch(facet, copy);
  }
  // Works out the adjacency in one go after the triangles are in, where the box had it kept up
  // move by move.
  segments.ConnectAdjacentPatchs();
  for (int a = 1; a <= 6; ++a)
    for (int b = 1; b <= 6; ++b)
      EXPECT_EQ(segments.PatchsConnected(a, b), box.run.segments.PatchsConnected(a, b));
}

TEST(Patches, TakeTrianglesThatFitTheirForm) {
  Fixture tube(support::CappedTube(10, 20, 64, 4));
  SegmentationRun& run = tube.run;
  const auto& cylinder = run.segments.AddPatchOfForm(CylinderValues{{}, {0, 0, 1}, 10});
  // The plane's normal points down while that of the top cap points up: the side does not matter
  // for the fit, but the height does, since the cap at the bottom is refused.
  const auto& cap = run.segments.AddPatchOfForm(PlaneValues{{3, 4, 20}, {0, 0, -1}});
  const auto& flatCone = run.segments.AddPatchOfForm(TruncatedCone{{}, {}, {0, 0, 1}, 10, 0});
  for (const int t : run.mesh.GetTriangleIterator()) {
    const bool isWall = std::abs(run._FacetNormals[t].z) < 0.5;
    EXPECT_EQ(AddFacetToCanonicPatch(run, t, cylinder), isWall);
    EXPECT_EQ(AddFacetToCanonicPatch(run, t, cap), !isWall && run._FacetCenters[t].z > 10);
    EXPECT_FALSE(AddFacetToCanonicPatch(run, t, flatCone));
    // A free surface has no form to miss, so it takes walls and caps alike.
    EXPECT_TRUE(AddFacetToCanonicPatch(run, t, run.segments.AddFreeSurfPatch()));
  }
}

TEST(Patches, FitTheirFormAnewWhenThatIsNearer) {
  // The second shift puts the part thousands of units from the origin, where a fit that works with
  // raw coordinates would lose digits.
  for (const VRKMathVector& shift : {VRKMathVector{}, VRKMathVector{4000, -3000, 500}}) {
    Fixture tube(support::Moved(support::Turned(support::Tube(10, 20, 40, 5, 2), {1, 2, 3}, 1), shift));
    // Turns the z axis as a shape of one point, by the same rotation as the tube. It is not
    // shifted, being a direction.
    const auto axis = support::Turned({{{0, 0, 1}}, {}}, {1, 2, 3}, 1).points[0];
    // A start that is off in each value: the centre by up to 0.2, the axis by 0.03 and the radius
    // by 0.4. The fit has to bring them back.
    const auto& cylinder = tube.run.segments.AddCurvedPatch(CylinderValues{
        VRKMathPoint{0.2, -0.1, 0.1} + shift, (axis - VRKMathPoint{0.03, 0, 0}).Normalized(), 10.4});
    tube.Fill(cylinder.GetId(), [](auto&&...) { return true; });
    UpdateParametersOfPatch(tube.run, cylinder.GetId());
    EXPECT_NEAR(GetRadii(cylinder._Form).first, 10, 1e-4);
    // The axis may come out pointing either way.
    EXPECT_NEAR(std::abs(Dot(GetAxis(cylinder._Form), axis - VRKMathPoint{})), 1, 1e-8);
  }
  Fixture ring(support::Torus(30, 5, 60, 20, 3));
  const auto& torus = ring.run.segments.AddCurvedPatch(TorusValues{{}, {0, 0.02, 1}, 5.2, 29.5});
  ring.Fill(torus.GetId(), [](auto&&...) { return true; });
  UpdateParametersOfPatch(ring.run, torus.GetId());
  EXPECT_NEAR(GetRadii(torus._Form).first, 5, 1e-4);
  EXPECT_NEAR(GetRadii(torus._Form).second, 30, 1e-4);
}

TEST(Patches, ProjectPointsToTheEndOfAnEdge) {
  Fixture sheet({{{0, 0, 0}, {10, 0, 0}, {0, 10, 0}}, {{1, 2, 3}}});
  // The foot on the edge from vertex 1 to 2 would be (6, 0, 0). Vertex 2 is 4 away from it and
  // vertex 1 is 6, so the answer is vertex 2 and its position, not the foot.
  const MeshPlace onEdge = DistancePointToPolyMesh(sheet.run, {6, 0, 2});
  EXPECT_EQ(onEdge.vertex, 2);
  EXPECT_EQ(onEdge.point, (VRKMathPoint{10, 0, 0}));
  // Within the triangle the foot (2, 3, 0) itself is returned, with the nearest corner, vertex 1,
  // beside it.
  const MeshPlace inside = DistancePointToPolyMesh(sheet.run, {2, 3, 2});
  EXPECT_EQ(inside.triangle, 1);
  EXPECT_EQ(inside.vertex, 1);
  EXPECT_NEAR(inside.point.DistanceTo({2, 3, 0}), 0, 1e-12);
  // The triangle runs from 1 to 2, so it lies to the left of that direction and to the right of 2
  // to 1. 0 stands for no triangle.
  EXPECT_EQ(getEdgeRightTriangle(sheet.run.mesh, 2, 1), 1);
  EXPECT_EQ(getEdgeRightTriangle(sheet.run.mesh, 1, 2), 0);
}

TEST(Patches, OrientTheCirclesOfABand) {
  Fixture tube(support::Tube(10, 20, 8, 1));
  VRKPolyStrategyBandPatch& band = tube.run.segments.AddBandPatch();
  // Before CreateCircles there is nothing to swap, orient or set, and the circles can be created
  // just once.
  EXPECT_EQ(band.SwapCircles(), E_FAIL);
  EXPECT_EQ(band.OrientCircles(), E_FAIL);
  EXPECT_EQ(band.SetFirstCircle(VRKPolyCircleChain(&tube.run.data)), E_FAIL);
  EXPECT_EQ(band.CreateCircles(tube.run.data), S_OK);
  EXPECT_EQ(band.CreateCircles(tube.run.data), E_FAIL);
  band.GetFirstCircle()->_Centre = {0, 0, -5};
  band.GetFirstCircle()->_Axis = {0, 0, 1};
  band.GetSecondCircle()->_Axis = {0, 0, -1};
  // The first axis turns round to −1 and the second, already there, keeps its direction.
  band.OrientCircles();
  EXPECT_EQ(band.GetFirstCircle()->_Axis.z, -1);
  EXPECT_EQ(band.GetSecondCircle()->_Axis.z, -1);
}

// All corners of a rod's flat end stand on its cylinder. It has a third of the triangles and of the area.
TEST(SurfaceOnForm, AsksForMiddlesAndAreas) {
  const double radius = 10;
  support::Shape shape = support::Tube(radius, radius, 40, 1);
  const int nbOfWall = static_cast<int>(shape.triangles.size());
  // A fan from vertex 1 over the 40 vertices of the ring, 38 triangles. Being appended, they are
  // numbered after the 80 of the wall, which is how the two lists are told apart below.
  for (int i = 2; i < 40; ++i) shape.triangles.push_back({1, i, i + 1});
  const Fixture rod(shape);
  const CanonicForm cylinder = CylinderValues{{}, {0, 0, 1}, radius};
  VRKRawCollint wall, end;
  for (const int t : rod.mesh->GetTriangleIterator()) (t <= nbOfWall ? wall : end).Append(t);

  const FacetDistance own = GetLargestDistances(rod.run.data, wall, cylinder);
  EXPECT_NEAR(own.ofVertices, 0, 1e-12);
  EXPECT_GT(own.ofCentre, 0);
  // A chord over 1/40 of the circle is deepest at its middle, here 10 * (1 - cos 4.5°) = 0.031. A
  // facet's centre lies a third of the way along, so it stays below that.
  EXPECT_LT(own.ofCentre, radius * (1 - std::cos(VRKPI / 40)));
  const FacetDistance near{1e-9, 2 * own.ofCentre};
  EXPECT_TRUE(LiesOnForm(rod.run.data, wall, cylinder, near));
  // With a tolerance of a whole radius at the centres the flat end passes, since its corners fit.
  // The check of the centres is what refuses it in the next line.
  EXPECT_TRUE(LiesOnForm(rod.run.data, end, cylinder, {1e-9, radius}));
  EXPECT_FALSE(LiesOnForm(rod.run.data, end, cylinder, near));
  // Without a form nothing lies on it, however large the tolerances.
  EXPECT_FALSE(LiesOnForm(rod.run.data, wall, CanonicForm(), {1e9, 1e9}));
  wall.Append(end);
  // By area the wall has about 628 of 941, or 0.667. Counting triangles would give 80 of 118, or
  // 0.678, which the tolerance of 0.01 rules out.
  EXPECT_NEAR(GetShareOnForm(rod.run.data, wall, cylinder, near), 2 / 3.0, 0.01);
}

TEST(MeshLengths, TellNoiseFromShape) {
  using namespace support;
  Shape wavy = Patch(40, 40, 30, 30);
  for (VRKMathPoint& p : wavy.points) p.z = 3 * std::sin(p.x / 4) * std::cos(p.y / 5);
  Shape saddle = Patch(40, 40, 14, 14), swell = Patch(100, 100, 40, 40);  // so coarse that hills are rough
  for (VRKMathPoint& p : saddle.points) p.z = (p.x - 20) * (p.y - 15) / 20;
  for (VRKMathPoint& p : swell.points) p.z = 2 * std::sin(0.23 * p.x + 0.11 * p.y);
  const double thousandth = 1e-3;
  for (const auto& [name, shape] : {std::pair{"ball", Icosphere(10, 4)},
                                    {"coarse ring", Torus(30, 10, 48, 24)},
                                    {"wavy", wavy},
                                    {"saddle", saddle},
                                    {"swell", swell},
                                    {"pipe", Tube(10, 40, 48, 24)},
                                    {"box", Box(30, 20, 10, 12)},
                                    {"small ball", Icosphere(10, 2)},
                                    {"few triangles", Box(30, 20, 10, 2)}}) {
    SCOPED_TRACE(name);
    EXPECT_LT(MeasureVertexNoise(*MakeMesh(shape)), thousandth);
  }
  // Spread evenly over ± 0.05, the noise has a deviation of 0.05 / √3. It grows with the part. Those of
  // the fine patch are nearly turned over by it; the next three have hardly a vertex inside a face, and the
  // last has flat facets.
  const std::vector<VRKMathPoint2D> stepped{{20, 0}, {30, 0}, {30, 10}, {25, 10}, {25, 25}, {20, 25}};
  for (const double scale : {0.04, 1.0, 1000.0})
    for (const Shape& shape : {Patch(40, 40, 30, 30), Box(30, 20, 10, 12), Tube(10, 40, 48, 24),
                               Patch(10, 10, 80, 80), Box(60, 40, 30, 5), CappedTube(10, 40, 48, 1),
                               Revolved(stepped, true, 60), Refined(Icosphere(40, 2))}) {
      const Shape noisy = Scaled(Turned(WithNoise(shape, 0.05, 1), {1, 2, 3}, 0.7), scale);
      // At scale 1 this is 0.029, so a result between 0.023 and 0.040 passes.
      const double deviation = 0.05 / std::sqrt(3) * scale;
      const double found = MeasureVertexNoise(*MakeMesh(noisy));
      EXPECT_GT(found, 0.8 * deviation);
      EXPECT_LT(found, 1.4 * deviation);
    }
}

// With all edges and corners rounded; its flat faces are as wide as the rounds.
support::Shape RoundedCube(double side, double radius, int cells) {
  support::Shape cube = support::Box(side, side, side, cells);
  // The nearest point of a smaller cube, inset by radius on all sides. The clamp needs side to be
  // at least twice the radius.
  const auto getInner = [&](double x) { return std::clamp(x, radius, side - radius); };
  for (VRKMathPoint& p : cube.points) {
    const VRKMathPoint inner{getInner(p.x), getInner(p.y), getInner(p.z)};
    // Puts the point at distance radius from the inner one. In a cube of 20 with radius 7, (10,
    // 10, 0) stays where it is, while the corner (0, 0, 0) goes to about 2.96 in each coordinate.
    p = inner + radius * (p - inner).Normalized();
  }
  return cube;
}

// A strip with a raised ridge along its middle, in few digits.
support::Shape RidgedSheet(double cell, int flat, int slope, double rise) {
  // The odd row is the flat top. With flat 2, slope 3 and rise 3 there are 11 rows: the edges of
  // the rows stand at 0, 0, 0, 1, 2, 3, 3 and then go down the same way.
  const int rows = 2 * flat + 2 * slope + 1;
  support::Shape sheet = support::Patch(40 * cell, rows * cell, 40, rows);
  for (VRKMathPoint& p : sheet.points)
    p.z = rise * std::clamp((std::min(p.y, rows * cell - p.y) / cell - flat) / slope, 0.0, 1.0);
  // The digits are cut after the turn, so that the error reaches the flat parts too; before it,
  // their height of 0 would stay exact.
  return support::WithDecimals(support::Turned(sheet, {1, 2, 3}, 1), 2);
}

// Neighbours err alike, so that they hardly tell it. The flat facets of refined rounds are no noise, nor is
// what vertices err one by one, nor where flat faces turn into rounds or meet in blunt edges, nor the shape
// of a coarse sheet. A scan may end in the plane where it was cut.
TEST(MeshLengths, MeasureNoiseThatIsSmoothOverSeveralTriangles) {
  using namespace support;
  const auto measure = [](const VRKIPolyMesh& mesh) {
    return MeasureSmoothNoise(mesh, MeasureVertexNoise(mesh), MeshLengths(mesh, {}).areaOfBody);
  };
  struct Errors {
    double length, ofSingle, scale;  // the second ones are smaller, and vertices have them of their own
  };
  for (const auto& [length, ofSingle, scale] :
       {Errors{1.5, 0, 0.04}, {2.5, 0, 1000}, {1.5, 0.02, 1}, {1.5, 0.03, 1}})
    for (const Shape& shape : {Box(40, 30, 20, 30), CappedTube(15, 40, 90, 40), Icosphere(20, 5)}) {
      // Here 0.05 counts as the deviation itself, with no division by √3 as for the even spread
      // above.
      const double deviation = 0.05 * scale;
      const Shape scan = WithNoise(WithSmoothNoise(shape, 0.05, length, 1), ofSingle, 2);
      const auto mesh = MakeMesh(Scaled(Turned(scan, {1, 2, 3}, 0.7), scale));
      const double found = measure(*mesh);
      EXPECT_GT(found, 0.6 * deviation) << length << ' ' << ofSingle << ' ' << shape.points.size();
      EXPECT_LT(found, 1.6 * deviation) << length << ' ' << ofSingle << ' ' << shape.points.size();
    }
  Shape standing = WithSmoothNoise(Box(40, 30, 20, 30), 0.05, 1.5, 1);
  // Cuts the scan at height 1: what lay below becomes exactly flat and carries no noise, yet the
  // sides and the top must still give at least 0.6 of the deviation.
  for (VRKMathPoint& p : standing.points) p.z = std::max(p.z, 1.0);
  EXPECT_GT(measure(*MakeMesh(standing)), 0.03);
  Shape dome = Patch(100, 80, 20, 16);
  for (VRKMathPoint& p : dome.points) p.z = 10 * std::sin(VRKPI / 100 * p.x) * std::sin(VRKPI / 80 * p.y);
  for (const Shape& shape : {Box(40, 30, 20, 30), Icosphere(20, 5), Torus(30, 10, 120, 40), TurnedPart(),
                             Refined(Refined(Icosphere(20, 3))), Refined(Refined(TurnedPart())),
                             RoundedCube(20, 7, 24), dome, RidgedSheet(3, 2, 3, 3), RidgedSheet(3, 3, 2, 3)})
    for (const double amplitude : {0.0, 0.002}) {
      const auto mesh = MakeMesh(WithNoise(shape, amplitude, 1));
      // Exactly 0, not merely small: shape and errors of single vertices must not be reported as
      // smooth noise at all.
      EXPECT_EQ(measure(*mesh), 0) << shape.points.size();
    }
}

}  // namespace
