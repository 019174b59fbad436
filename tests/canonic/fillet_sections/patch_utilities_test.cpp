/*
 * Checks operations on triangle patches: extracting listed triangles, refining, chaining edges
 * into contours, fitting a cylinder to points and naming the form of a whole patch. Meshes are
 * built from generated shapes whose area, radius or topology is known, so results are compared
 * with exact figures. Several tests repeat the work far from the origin, where coordinates leave
 * fewer digits for small deviations. Triangles and vertices are numbered from 1, and 0 stands for
 * a missing neighbour.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "VRKPolyP2D_UtilKTW.h"
#include "fillet_sections/canonic_point_set.h"
#include "fillet_sections/whole_patch.h"
#include "support/measures.h"
#include "support/shapes.h"

namespace {

TEST(PatchUtilities, ExtractInTheOrderOfTheList) {
  const auto mesh = support::MakeMesh(support::Patch(3, 3, 3, 3));
  VRKPolyP2D_UtilKTW utilities(mesh.get());
  VRKPolyPtr<VRKIPolyMesh> patch;
  // The mesh has 18 triangles, so 99 and 0 name none and are passed over without an error.
  // Triangle 7 must come first in the patch because it comes first in the list.
  ASSERT_EQ(utilities.ExtractPolyMesh(std::array{7, 99, 2, 0}, patch), S_OK);
  ASSERT_EQ(patch->GetNbTriangles(), 2);
  EXPECT_EQ(patch->GetTrianglePositions(1), mesh->GetTrianglePositions(7));
  double area = 0;
  VRKPolyP2D_UtilKTW(patch.get()).ComputeArea(area);
  EXPECT_NEAR(area, 1, 1e-12);
  // An empty list succeeds as well and replaces the former patch by an empty one.
  ASSERT_EQ(utilities.ExtractPolyMesh({}, patch), S_OK);
  EXPECT_EQ(patch->GetNbTriangles(), 0);
}

// New vertices of a sphere lie far nearer to it than the middles of its edges, also on a second level.
TEST(PatchUtilities, RefineTowardsTheSurface) {
  const double radius = 10;
  for (const VRKMathVector& away : {VRKMathVector{}, {100000, 0, 0}}) {
    const auto mesh = support::MakeMesh(support::Moved(support::LatitudeSphere(radius, 24, 12), away));
    for (const bool isCurved : {false, true}) {
      VRKPolyPtr<VRKIPolyMesh> refined;
      ASSERT_EQ(VRKPolyP2D_UtilKTW(mesh.get()).LOD_PolyMesh(2, refined, isCurved), 0);
      EXPECT_EQ(refined->GetNbTriangles(), 16 * mesh->GetNbTriangles());
      // An Euler number of 2 shows that the sphere is still closed: new vertices on a shared edge
      // must be made once, not once for each triangle.
      EXPECT_EQ(support::EulerNumber(*refined), 2);
      double error = 0;
      for (const int v : refined->GetVertexIterator())
        error = std::max(error,
                         std::abs(refined->GetVertexPosition(v).DistanceTo(VRKMathPoint{} + away) - radius));
      if (isCurved)
        EXPECT_LT(error, 3e-3 * radius);
      else
        EXPECT_GT(error, 8e-3 * radius);
    }
  }
}

TEST(PatchUtilities, RefineJoinsVerticesAtOnePlace) {
  // The squares touch along x = 1, but each brings its own vertices there.
  support::Shape halves =
      support::Joined(support::Patch(1, 1, 1, 1), support::Moved(support::Patch(1, 1, 1, 1), {1, 0, 0}));
  const auto mesh = support::MakeMesh(halves);
  VRKPolyPtr<VRKIPolyMesh> refined;
  ASSERT_EQ(VRKPolyP2D_UtilKTW(mesh.get()).LOD_PolyMesh(1, refined, false), 0);
  EXPECT_EQ(refined->GetNbTriangles(), 16);
  EXPECT_TRUE(refined->IsEdge(refined->GetTriangle(1)[0], refined->GetTriangle(1)[1]));
  int nbBorders = 0;
  for (const int t : refined->GetTriangleIterator())
    for (const int neighbour : refined->GetTriangleNeighbors(t)) nbBorders += neighbour == 0;
  // The outline is 6 long and each unit edge is halved, which gives 12; two separate squares would
  // give 16.
  EXPECT_EQ(nbBorders, 12);  // of a 2 × 1 rectangle, not of two squares
}

TEST(PatchUtilities, ChainBarsIntoContours) {
  std::vector<StructBarresOfFreeEdges> bars;
  // A ring 5-6-7 and an open chain 2-3-4. Each bar is entered in both directions with the same
  // position, ten times the first vertex named here.
  for (const auto& [a, b] : {std::pair{5, 6}, {6, 7}, {7, 5}, {3, 4}, {2, 3}}) {
    bars.push_back({a, b, 10 * a});
    bars.push_back({b, a, 10 * a});
  }
  VRKPolyP2D_UtilKTW utilities(nullptr);
  VRKRawCollint vertices, positions;
  // The second pass starts with filled outputs and with bars that the first pass has reordered,
  // and must give the same result.
  for (int time = 0; time < 2; ++time) {
    ASSERT_EQ(utilities.ComputeContourOnBarres(bars, vertices, positions), S_OK);
    // Each contour ends with -1, and a closed one repeats its first vertex. A position belongs to
    // the bar that leaves the vertex, so the last vertex of a contour has 0.
    EXPECT_EQ(vertices, (VRKRawCollint{2, 3, 4, -1, 5, 6, 7, 5, -1}));
    EXPECT_EQ(positions, (VRKRawCollint{20, 30, 0, -1, 50, 60, 70, 0, -1}));
  }
  int count = 0;
  // The contour step has left the bars sorted by first vertex: 2 to 6 take indices 0 to 7, so the
  // two entries of 7 start at 8.
  EXPECT_EQ(VRKPolyP2D_UtilKTW::FindPositionBarre(7, bars, count), 8);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(VRKPolyP2D_UtilKTW::FindPositionBarre(9, bars, count), -1);
  // Takes away one direction of a bar at vertex 7, so that its opposite entry has no partner.
  bars.pop_back();
  EXPECT_EQ(utilities.ComputeContourOnBarres(bars, vertices, positions), E_FAIL);
  EXPECT_EQ(utilities.GetError(), 153624);
}

// The fit must end at the noise for stubs as well as for long pieces, whatever their place.
TEST(CanonicPointSet, FitsCylindersOfAnyLength) {
  for (const double length : {10.0, 17.0, 60.0})
    for (const VRKMathVector& away : {VRKMathVector{}, {100000, 100000, 100000}}) {
      const support::Shape tube = support::Turned(support::Tube(10, length, 36, 20), {1, 2, 0}, 0.02);
      // Values spread evenly over ±a have a root mean square of a / √3, hence the factor for an
      // expected 0.005. The noise is added before the move, so both places get the same shape.
      const support::Shape noisy = support::Moved(support::WithNoise(tube, 0.005 * std::sqrt(3), 1), away);
      const auto cylinder = VRKPolyP2D_CanonicPointSet(noisy.points).FitCylinder();
      ASSERT_TRUE(cylinder);
      EXPECT_NEAR(cylinder->radius, 10, 0.002);
      EXPECT_NEAR(cylinder->errors.rootMeanSquare, 0.005, 0.0005);
      EXPECT_NEAR(cylinder->height, length, 0.03);
    }
}

TEST(WholePatch, TellsTheFormOfAllVertices) {
  const struct {
    support::Shape shape;
    PatchEvaluation::Type type;
    bool isAccepted;
  } cases[] = {{support::Patch(9, 9, 9, 9), PatchEvaluation::Plane, true},
               {support::Tube(5, 20, 180, 20), PatchEvaluation::Cylinder, true},
               {support::Tube(5, 20, 24, 20), PatchEvaluation::Cylinder, false},  // its triangles lie inside
               {support::Icosphere(5, 5), PatchEvaluation::Sphere, true},
               {support::Patch(1, 1, 1, 2), PatchEvaluation::None, true}};
  for (const auto& c : cases) {
    const auto mesh = support::MakeMesh(support::Turned(c.shape, {1, 1, 0}, 1));
    const PatchEvaluation whole = Eval_Canonic_On_Polygon(*mesh);
    EXPECT_EQ(whole.type, c.type);
    EXPECT_EQ(whole.isAccepted, c.isAccepted);
    EXPECT_EQ(whole.quality, c.type == PatchEvaluation::None ? 0 : 100);
  }
}

}  // namespace
