/*
 * Cuts meshes with planes, starting from a given vertex, and measures the circle that a section at
 * a vertex follows. Contours and points are compared with a second intersector or with lengths
 * worked out by hand; radii and angles with those of generated tubes and spheres. An intersector
 * is bound to one mesh at construction, reports through GetError why a run failed, and refuses to
 * run once that mesh has been changed.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "VRKPolyP2D_PlaneIntersector_V7K.h"
#include "mesh_tools/plane_section.h"
#include "support/shapes.h"

namespace {

double GetLength(const std::vector<std::array<VRKMathPoint, 2>>& segments) {
  double length = 0;
  for (const auto& [a, b] : segments) length += a.DistanceTo(b);
  return length;
}

// Through vertices and along edges nothing may be missing; the march leaves a vertex by any triangle.
TEST(PlaneIntersector, FindsTheWholeSection) {
  const support::Shape bumpy = support::WithNoise(support::Patch(12, 12, 12, 12), 0.2, 3);
  const auto mesh = support::MakeMesh(bumpy), flat = support::MakeMesh(support::Patch(12, 12, 12, 12));
  // A row has 13 vertices and numbers start at 1, so this is the vertex at (6, 6), the middle of
  // the sheet.
  const int centre = 6 * 13 + 7;
  VRKPolyP2D_PlaneIntersector intersector(mesh.get()), flatIntersector(flat.get());
  std::vector<std::array<VRKMathPoint, 2>> segments;
  std::vector<VRKMathPoint> points;
  VRKRawCollint contours;
  // Steps of 7.5 degrees over half a turn. They include planes along the grid lines and along both
  // diagonals, where the section meets vertices instead of crossing edges.
  for (int i = 0; i < 24; ++i) {
    const double angle = VRKPI * i / 24;
    const VRKMathPlane plane(mesh->GetVertexPosition(centre), {std::cos(angle), std::sin(angle), 0});
    ASSERT_EQ(intersector.Run(plane, centre), S_OK);
    ASSERT_EQ(intersector.GetResultContours(points, contours), S_OK);
    std::size_t expected = 0;
    for (const auto& wire : VRKPolyPlaneMeshIntersector().Intersect(plane, *mesh))
      expected += wire.points.size();
    EXPECT_EQ(points.size(), expected) << i;
    // Each contour ends with -1, so a single one means that the section came out in one piece.
    EXPECT_EQ(std::count(contours.begin(), contours.end(), -1), 1) << i;

    ASSERT_EQ(flatIntersector.Run({{6, 6, 0}, plane.GetNormal()}, centre), S_OK);
    ASSERT_EQ(flatIntersector.GetResultContours(points, contours), S_OK);
    // Contours are indexed from 1 and hold point numbers that also start at 1; the last entry is
    // the -1, so the end point stands just before it. The distance is that of a line through the
    // middle of a square of side 12: at 45 degrees 12 / 0.707, about 16.97.
    EXPECT_NEAR(points[contours[1] - 1].DistanceTo(points[contours[contours.Size() - 1] - 1]),
                12 / std::max(std::abs(std::cos(angle)), std::abs(std::sin(angle))), 1e-9)
        << i;
  }
}

TEST(PlaneIntersector, ClosesRoundASphere) {
  const VRKMathVector away{100000, -70000, 30000};
  const auto mesh = support::MakeMesh(support::Moved(support::LatitudeSphere(10, 72, 36), away));
  const VRKMathPoint centre = VRKMathPoint{} + away;
  // Looks for a vertex near the cutting plane, which need not pass through it: the nearest ring of
  // vertices lies at a height of about 5.74, not 6.
  int vertex = 1;
  while (std::abs(mesh->GetVertexPosition(vertex).z - centre.z - 6) > 0.5) ++vertex;
  VRKPolyP2D_PlaneIntersector intersector(mesh.get());
  ASSERT_EQ(intersector.Run({centre + VRKMathVector{0, 0, 6}, {0, 0, 1}}, vertex), S_OK);
  std::vector<std::array<VRKMathPoint, 2>> segments;
  intersector.GetResultSegments(segments);
  // At height 6 a sphere of radius 10 has a circle of radius √(100 - 36) = 8, so its length is
  // 16π.
  EXPECT_NEAR(GetLength(segments), 16 * VRKPI, 0.01 * 16 * VRKPI);
  double angle = 0;
  std::vector<VRKMathPoint> points;
  ASSERT_EQ(intersector.ComputeAngle(centre, {0, 0, 1}, 8, angle, points), S_OK);
  EXPECT_EQ(angle, 2 * VRKPI);
  // The section consists of chords, so its points lie on the circle or slightly inside it: 7.979
  // to 8.001 is allowed.
  for (const VRKMathPoint& p : points) EXPECT_NEAR(std::hypot(p.x - centre.x, p.y - centre.y), 7.99, 0.011);
}

// A quarter round in six facets is nearer to its true radius than the facets are.
TEST(PlaneIntersector, MeasuresARoundAtEveryVertex) {
  for (const VRKMathVector& away : {VRKMathVector{}, {100000, 100000, 0}})
    for (const double turn : {0.0, 0.7}) {
      const support::Shape arc = support::Tube(5, 20, 6, 10, VRKPI / 2);
      const auto mesh = support::MakeMesh(support::Moved(support::Turned(arc, {1, 2, 3}, turn), away));
      VRKPolyP2D_PlaneIntersector intersector(mesh.get());
      double sum = 0, sumOfSquares = 0;
      int count = 0;
      SectionOnVertex section;
      for (const int v : mesh->GetVertexIterator()) {
        ASSERT_EQ(intersector.RunOnVertex(v, section), S_OK);
        // A negative radius means that no circle was found at this vertex, so it must not enter
        // the mean.
        if (section._Radius < 0) continue;
        EXPECT_NEAR(section._Radius, 5, 0.25);
        sum += section._Radius;
        sumOfSquares += section._Radius * section._Radius;
        ++count;
      }
      EXPECT_GE(count, mesh->GetNbVertices() - 2);  // two corners have two neighbours only
      // A facet spans 15 degrees, and its middle lies about 0.043 inside the round. The mean has
      // to be better than that.
      EXPECT_NEAR(sum / count, 5, 0.02);
      // The standard deviation, as the root of the mean square less the squared mean. Rounding can
      // make that difference slightly negative when all radii agree, hence the absolute value.
      EXPECT_LT(std::sqrt(std::abs(sumOfSquares / count - sum / count * sum / count)), 0.05);
    }
}

TEST(PlaneIntersector, KeepsToTheListedTriangles) {
  const auto mesh = support::MakeMesh(support::CappedTube(5, 10, 24, 10));
  std::vector<int> side;
  for (const int t : mesh->GetTriangleIterator()) {
    const auto p = mesh->GetTrianglePositions(t);
    // The normal of a side triangle has no z component, while that of a cap triangle points along
    // z.
    if (std::abs(Cross(p[1] - p[0], p[2] - p[0]).z) < 1e-9) side.push_back(t);
  }
  int rim = 1;
  // Finds a vertex at z = 0 that is at least 4 from the axis, which passes over the middle of the
  // cap.
  while (std::abs(mesh->GetVertexPosition(rim).z) > 1e-9 || mesh->GetVertexPosition(rim).DistanceTo({}) < 4)
    ++rim;
  VRKPolyP2D_PlaneIntersector_V7K intersector(mesh.get());
  SectionOnVertex section;
  ASSERT_EQ(intersector.RunOnVertex(rim, section, side), S_OK);
  EXPECT_NEAR(section._Radius, 5, 0.05);  // its normal does not lean towards the cap
  EXPECT_NEAR(section._Angle, 2 * VRKPI, 1e-12);
}

TEST(PlaneIntersector, RefusesWhatItCannotCut) {
  const auto small = support::MakeMesh(support::Patch(1, 1, 1, 1)),
             patch = support::MakeMesh(support::Patch(9, 9, 9, 9));
  VRKPolyP2D_PlaneIntersector none(nullptr), few(small.get()), good(patch.get());
  SectionOnVertex section;
  EXPECT_EQ(none.GetError(), 1000002);
  EXPECT_EQ(few.GetError(), 9001000);
  EXPECT_EQ(few.RunOnVertex(1, section), E_FAIL);
  EXPECT_EQ(few.GetError(), 9001000);
  // The two kinds of run report differently on a mesh that is too small: RunOnVertex keeps the
  // error of the constructor, Run replaces it.
  EXPECT_EQ(few.Run({}, 1), E_FAIL);
  EXPECT_EQ(few.GetError(), 1000002);
  // The patch has 10 x 10 vertices, so 101 is the first number beyond the end.
  for (const int vertex : {0, -1, 101}) {
    EXPECT_EQ(good.RunOnVertex(vertex, section), E_FAIL);
    EXPECT_EQ(good.GetError(), 9001005);
  }
  ASSERT_EQ(good.RunOnVertex(45, section), S_OK);  // flat: no circle
  EXPECT_EQ(section._Radius, -1);
  // Changes the mesh behind the intersector's back. What it prepared at construction no longer
  // matches, so both runs must fail even for a vertex that worked before.
  patch->SplitBar(45, 46);
  EXPECT_EQ(good.RunOnVertex(45, section), E_FAIL);
  EXPECT_EQ(good.Run({}, 45), E_FAIL);
}

}  // namespace
