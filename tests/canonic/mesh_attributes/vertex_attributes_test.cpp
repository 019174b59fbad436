/*
 * Compares attributes of vertices and triangles, the smoothing filter and the colours by value
 * with results known from geometry. The tests on meshes build one from a shape, construct an
 * operator on it, call Run and then read values by id; vertices count from 1, so vertex v belongs
 * to points[v - 1]. The filter moves the vertices of the mesh instead, so its tests keep the
 * earlier positions to compare with. VertexAreas turns the weights of triangle corners into the
 * areas over which the curvature test integrates.
 */
#include <gtest/gtest.h>

#include <set>

#include "VRKPolyMeshBilateralFiltering.h"
#include "VRKPolyMeshKRingOpe.h"
#include "VRKPolyMeshScalarDerivativeOpe.h"
#include "VRKPolyScalarColorizer.h"
#include "VRKPolyVertexCurvatureAttributeOpe.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/checks.h"
#include "support/shapes.h"
#include "support/terrains.h"

namespace {

using support::MakeMesh;
using support::MakeMeshWithGaps;

double Area(const VRKIPolyMesh& mesh) {
  double sum = 0, area = 0;
  for (const int t : mesh.GetTriangleIterator()) {
    VRKFacetNormal(mesh.GetTrianglePositions(t), &area);
    sum += area;
  }
  return sum;
}

// Part of each vertex in the mesh's area.
std::vector<double> VertexAreas(const VRKIPolyMesh& mesh) {
  VRKPolyVoronoiWeighting weighting(mesh, VRKGetDefaultTolerance());
  weighting.Run();
  // One place more than there are vertices, so that ids serve as indices; place 0 stays 0.
  std::vector<double> areas(static_cast<std::size_t>(mesh.GetNbVertices()) + 1);
  // Corner k of triangle t gives its part to the vertex there, which ends with the sum over the
  // triangles around it.
  for (const int t : mesh.GetTriangleIterator())
    for (int k = 0; k < 3; ++k) areas[mesh.GetTriangle(t)[k]] += weighting.Get(t, k);
  return areas;
}

TEST(VertexNormals, WeighSmallTrianglesMore) {
  // Two triangles at right angles meet in vertex 1; the one with edges twice as long counts a quarter.
  const std::vector<VRKMathPoint> points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 2}, {0, 2, 0}};
  const std::vector<std::array<int, 3>> triangles{{1, 2, 3}, {1, 5, 4}};
  const auto mesh = VRKIPolyMesh::New(points, triangles);
  VRKPolyVertexNormalAttributeOpe normals(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(normals.Run(), S_OK);
  // One over the product of the two edge lengths gives 1 / (1 * 1) = 1 along z and 1 / (2 * 2) =
  // 0.25 along x. Weights by area, 0.5 against 2, would lean the normal the other way.
  const VRKMathVector expected = VRKMathVector{0.25, 0, 1}.Normalized();
  EXPECT_LT((normals.Get(1) - expected).Norm(), 1e-15);
  EXPECT_EQ(normals.ToDouble(1), normals.Get(1).z);
  // Zero, a negative number and the first one after the five vertices.
  for (const int unknown : {0, -3, 6}) EXPECT_THROW(normals.Get(unknown), std::out_of_range);
}

TEST(VoronoiWeighting, PartsAddUpToTheArea) {
  const auto mesh =
      MakeMeshWithGaps(support::WithNoise(support::Icosphere(5, 3), 0.3, 7));  // obtuse triangles too
  double sum = 0;
  for (const double area : VertexAreas(*mesh)) sum += area;
  // The ratio makes the tolerance a relative one, whatever the size of the mesh.
  EXPECT_NEAR(sum / Area(*mesh), 1, 1e-12);
}

TEST(VoronoiWeighting, SplitsKnownTriangles) {
  const double h = std::sqrt(3.0) / 2;
  const std::vector<VRKMathPoint> points{{0, 0, 0},   {1, 0, 0},       {0, 1, 0},
                                         {0.5, h, 0}, {0.5, h / 3, 0}, {2, 0, 0}};
  const std::vector<std::array<int, 3>> triangles{{1, 2, 3}, {1, 2, 4}, {5, 1, 2}, {1, 2, 6}};
  const auto mesh = VRKIPolyMesh::New(points, triangles);
  VRKPolyVoronoiWeighting weighting(*mesh, VRKGetDefaultTolerance());
  weighting.Run();
  // Areas on the base of length 1: the heights are h and h / 3, hence h / 2 and h / 6.
  const double equilateral = h / 2, obtuse = h / 6;
  // The corner with the right or obtuse angle comes first and gets half of the area, the others a
  // quarter each. The last triangle has its corners on one line; its weights must be 0, and NaN
  // would fail the comparison.
  const std::array<std::array<double, 3>, 4> expected{{{0.25, 0.125, 0.125},
                                                       {equilateral / 3, equilateral / 3, equilateral / 3},
                                                       {obtuse / 2, obtuse / 4, obtuse / 4},
                                                       {0, 0, 0}}};
  for (int t = 0; t < 4; ++t)
    for (int k = 0; k < 3; ++k) EXPECT_NEAR(weighting.Get(t + 1, k), expected[t][k], 1e-15) << t << ' ' << k;
}

// Integral of the Gaussian curvature against 2π times the Euler characteristic, and the curvatures against
// the radii.
TEST(VertexCurvature, FollowsGaussAndBonnet) {
  // Adds up curvature times area and divides by 4π, so a sphere gives 1 and a torus 0. With
  // absolute values the torus gives 2, for its outer side holds 4π and its inner side -4π, which
  // no longer cancel.
  const auto total = [](const VRKIPolyMesh& mesh, const VRKPolyVertexCurvatureAttributeOpe& curvature,
                        bool absolute) {
    const std::vector<double> areas = VertexAreas(mesh);
    double sum = 0;
    for (const int v : mesh.GetVertexIterator()) {
      const double k = curvature.Get(v).MinCurvature * curvature.Get(v).MaxCurvature;
      sum += (absolute ? std::abs(k) : k) * areas[v];
    }
    return sum / (2 * support::kFullTurn);
  };
  const auto sphere = MakeMesh(support::Moved(support::Icosphere(5, 4), {100, -200, 300}));
  VRKPolyVertexCurvatureAttributeOpe onSphere(*sphere, VRKGetDefaultTolerance(), false);
  ASSERT_EQ(onSphere.Run(), S_OK);
  EXPECT_NEAR(total(*sphere, onSphere, false), 1, 0.003);
  // Radius 5 in both directions: 1 / 5 + 1 / 5 = 0.4.
  for (const int v : sphere->GetVertexIterator()) EXPECT_NEAR(onSphere.ToDouble(v), 0.4, 3e-4);

  const auto torus = MakeMesh(support::Torus(10, 3, 120, 60));
  VRKPolyVertexCurvatureAttributeOpe onTorus(*torus, VRKGetDefaultTolerance(), false);
  ASSERT_EQ(onTorus.Run(), S_OK);
  EXPECT_NEAR(total(*torus, onTorus, false), 0, 0.01);
  EXPECT_NEAR(total(*torus, onTorus, true), 2, 0.02);
  // Around the tube the curvature is 1 / 3 at each vertex. The other one runs from -1 / 7 inside
  // to 1 / 13 outside and so is the smaller one throughout.
  for (const int v : torus->GetVertexIterator()) EXPECT_NEAR(onTorus.Get(v).MaxCurvature, 1 / 3.0, 5e-4);
}

// In whatever unit its lengths are given, also at the ends and at the borders along it.
TEST(VertexCurvature, CylinderBendsAroundItsAxis) {
  // A shape of one point, turned like the tube below, shows where the z axis goes.
  const VRKMathVector axis = support::Turned({{{0, 0, 1}}, {}}, {1, 2, 3}, 0.7).points[0] - VRKMathPoint{};
  // A full turn closes the tube; 3 radians leave it open, with two borders along the axis.
  for (const auto& [unit, turn] :
       {std::pair{1.0, support::kFullTurn}, {1e-4, support::kFullTurn}, {1.0, 3.0}}) {
    const auto tube =
        MakeMesh(support::Scaled(support::Turned(support::Tube(2, 10, 64, 20, turn), {1, 2, 3}, 0.7), unit));
    VRKPolyVertexCurvatureAttributeOpe curvature(*tube, VRKGetDefaultTolerance(), false);
    ASSERT_EQ(curvature.Run(), S_OK);
    for (const int v : tube->GetVertexIterator()) {
      const auto data = curvature.Get(v);
      // Curvature is one over a length: in the unit 1e-4 the radius is 2e-4 and the curvature
      // 5000, which times the unit is 0.5 again.
      EXPECT_NEAR(data.MinCurvature * unit, 0, 1e-3);
      EXPECT_NEAR(data.MaxCurvature * unit, 0.5, 2e-3);
      // A principal direction has no sign, so it may point either way along the axis.
      EXPECT_NEAR(std::abs(Dot(data.MinDirection, axis)), 1, 1e-4);
    }
  }
}

TEST(VertexCurvature, TolerantModeLeavesBadElementsOut) {
  auto shape = support::Icosphere(5, 3);
  shape.points.push_back({50, 50, 50});  // of no triangle
  shape.points.push_back(Lerp(shape.points[0], shape.points[11], 0.5));
  shape.triangles.push_back({1, 12, static_cast<int>(shape.points.size())});  // no area
  const auto mesh = MakeMesh(shape);
  VRKPolyVertexCurvatureAttributeOpe strict(*mesh, VRKGetDefaultTolerance(), false);
  VRKPolyVertexCurvatureAttributeOpe tolerant(*mesh, VRKGetDefaultTolerance(), true);
  EXPECT_EQ(strict.Run(), E_FAIL);
  ASSERT_EQ(tolerant.Run(), S_OK);
  EXPECT_TRUE(tolerant.EnableTolerantMode());
  // The icosphere has 10 * 4^3 + 2 = 642 vertices, two of which also belong to the triangle
  // without area and must not suffer from it. Vertex 643 is the lone one.
  for (int v = 1; v <= 642; ++v) EXPECT_NEAR(tolerant.ToDouble(v), 0.4, 0.01);
  EXPECT_EQ(tolerant.ToDouble(643), 0);
  VRKPolyVertexCurvatureAttributeOpe::CurvData_t data;
  EXPECT_EQ(tolerant.Get(9999, data), 1);
  EXPECT_THROW(tolerant.ToDouble(0), std::out_of_range);
}

// Its edges all but agree in direction and tell nothing about the bend across them.
TEST(VertexCurvature, NeedlesDoNotFlattenTheirCorners) {
  auto shape = support::Icosphere(5, 3);
  const VRKMathPoint top = shape.points[0];
  const VRKMathVector normal = (top - VRKMathPoint{}).Normalized();
  const VRKMathVector along = Cross(normal, {0.3, 0.5, 0.7}).Normalized();
  // The needle starts at vertex 1 in its tangent plane, 1e4 long and 1e-3 wide. Its area of 5 is
  // some twenty times that of a facet of the sphere, so weights by area alone would let it flatten
  // the vertex.
  for (const double side : {-5e-4, 5e-4})
    shape.points.push_back(top + (1e4 * along + side * Cross(normal, along)));
  const int last = static_cast<int>(shape.points.size());
  shape.triangles.push_back({1, last - 1, last});
  const auto mesh = MakeMesh(shape);
  VRKPolyVertexCurvatureAttributeOpe curvature(*mesh, VRKGetDefaultTolerance(), false);
  ASSERT_EQ(curvature.Run(), S_OK);
  EXPECT_NEAR(curvature.ToDouble(1), 0.4, 0.01);
}

TEST(ScalarDerivative, OfAnAffineFieldIsItsProjection) {
  auto shape = support::Icosphere(3, 3);
  shape.triangles.push_back({1, 12, 6});
  shape.points.push_back(shape.points[0]);
  shape.triangles.push_back({1, 12, static_cast<int>(shape.points.size())});  // a sliver gets zero, not NaN
  const auto mesh = MakeMeshWithGaps(shape);
  const VRKMathVector slope{2, 3, -1};
  std::vector<double> field;
  for (const int v : mesh->GetVertexIterator())
    field.push_back(Dot(slope, mesh->GetVertexPosition(v) - VRKMathPoint{}));
  VRKPolyMeshScalarDerivativeOpe derivative(*mesh, field);
  ASSERT_EQ(derivative.Run(), S_OK);
  // GetVector counts from 0 in the order of the iterator, not by the ids of the triangles.
  int i = 0;
  for (const int t : mesh->GetTriangleIterator()) {
    const VRKMathVector n = VRKFacetNormal(mesh->GetTrianglePositions(t));
    // Within a triangle the gradient is the slope without its part along the normal; for the
    // normal (0, 0, 1) that leaves (2, 3, 0). A zero normal marks a triangle without area, which
    // has zero as its gradient.
    const VRKMathVector expected = n == VRKMathVector{} ? n : slope - Dot(slope, n) * n;
    EXPECT_LT((derivative.GetVector(i++) - expected).Norm(), 1e-9);
  }
  // One value too few for the vertices makes Run fail.
  field.pop_back();
  EXPECT_EQ(VRKPolyMeshScalarDerivativeOpe(*mesh, field).Run(), E_FAIL);
}

TEST(KRing, HoldsWhatKStepsReach) {
  const auto torus = MakeMesh(support::Torus(10, 3, 40, 30));
  // With six neighbours at each vertex, step i adds 6 * i vertices to the one in the middle: 1 + 6
  // + 12 + 18 + 24 = 61 for k = 4. The torus is wide enough that such a ring does not meet itself.
  for (int k = 0; k <= 4; ++k) {
    VRKPolyMeshKRingOpe rings(*torus, static_cast<std::uint64_t>(k));
    // Before Run there are no rings to read, not even for a vertex that exists.
    EXPECT_THROW(rings.GetVertexRing(1), std::out_of_range);
    ASSERT_EQ(rings.Run(), S_OK);
    for (const int v : torus->GetVertexIterator())
      EXPECT_EQ(static_cast<int>(rings.GetVertexRing(v).size()), 1 + 3 * k * (k + 1));
  }
}

TEST(KRingThreads, EqualABreadthFirstSearch) {
  const auto mesh = MakeMesh(support::Renumbered(support::RandomTerrain(30, 1, 1, 3), 5));
  const int k = 3;
  VRKPolyMeshKRingOpe rings(*mesh, k);
  ASSERT_EQ(rings.Run(), S_OK);
  VRKRawCollint neighbours;
  for (const int start : mesh->GetVertexIterator()) {
    // Steps of -1 mark vertices not reached yet. The queue is never emptied, so in the end it
    // holds the whole ring, its start included.
    std::vector<int> steps(static_cast<std::size_t>(mesh->GetNbVertices()) + 1, -1), queue{start};
    steps[start] = 0;
    for (std::size_t i = 0; i < queue.size(); ++i) {
      // A vertex k steps away belongs to the ring, but its neighbours are not reached through it.
      if (steps[queue[i]] == k) continue;
      mesh->GetVertexNeighborsOfVertex(queue[i], neighbours);
      for (const int w : neighbours)
        if (steps[w] < 0) {
          // Set when the vertex is queued, not when it is visited, so that no vertex enters twice.
          steps[w] = steps[queue[i]] + 1;
          queue.push_back(w);
        }
    }
    // The ring is expected in ascending order, the queue is in order of distance.
    std::sort(queue.begin(), queue.end());
    const auto ring = rings.GetVertexRing(start);
    ASSERT_TRUE(std::equal(ring.begin(), ring.end(), queue.begin(), queue.end()));
  }
}

// The sheet and its back have the vertices of the rim in common, whose normals cancel.
support::Shape MeshOnBothSides(support::Shape sheet, double size) {
  const auto count = static_cast<int>(sheet.points.size());
  std::vector<int> onBack(sheet.points.size() + 1);
  for (int v = 1; v <= count; ++v) {
    const VRKMathPoint p = sheet.points[v - 1];
    // Exact comparison works on a patch that still has its sides on the axes, so turning and
    // moving come afterwards.
    const bool isOnRim = p.x == 0 || p.y == 0 || p.x == size || p.y == size;
    if (!isOnRim) sheet.points.push_back(p);
    // After the push the number of points is the id of the new one, as ids count from 1.
    onBack[v] = isOnRim ? v : static_cast<int>(sheet.points.size());
  }
  // A copy, since the loop appends to the list it would otherwise walk through.
  const auto front = sheet.triangles;
  // Two corners change places, so that the back faces the other way.
  for (const auto& [a, b, c] : front) sheet.triangles.push_back({onBack[a], onBack[c], onBack[b]});
  return sheet;
}

TEST(BilateralFiltering, KeepsAFlatSheetFlat) {
  const support::Shape patch = support::Patch(20, 20, 20, 20);
  for (const support::Shape& shape : {patch, MeshOnBothSides(patch, 20)})
    for (const auto policy :
         {VRKPolyMeshBilateralFiltering::VERTEX_NORMAL, VRKPolyMeshBilateralFiltering::FITTED_PLANE}) {
      const auto sheet = support::Turned(support::Moved(shape, {-10, -10, 0}), {1, 0.3, 0}, 0.6);
      const auto mesh = MakeMesh(sheet);
      VRKPolyMeshBilateralFiltering filter(*mesh, VRKGetDefaultTolerance(), 0.1, 1);
      filter.SetVecPolicy(policy);
      ASSERT_EQ(filter.Run(2), S_OK);
      // The whole position counts, not just the distance from the plane: vertices must not slide
      // within the sheet, nor may its rim shrink.
      for (const int v : mesh->GetVertexIterator())
        EXPECT_LT(mesh->GetVertexPosition(v).DistanceTo(sheet.points[v - 1]), 1e-12);
    }
}

TEST(BilateralFiltering, SmoothsASheetAndKeepsItsFold) {
  // Two planes that meet at right angles in the line x = 20, z = 0.
  auto folded = support::Patch(40, 40, 40, 40);
  // The part beyond the fold is set upright at its old distance from it: x = 25 becomes x = 20, z
  // = 5.
  for (VRKMathPoint& p : folded.points)
    if (p.x > 20) p = {20, p.y, p.x - 20};
  const auto error = [](const VRKMathPoint& p) { return std::min(std::abs(p.z), std::abs(p.x - 20)); };
  const auto mesh =
      MakeMesh(support::WithNoise(folded, 0.087, 11));  // uniform noise of standard deviation 0.05
  const auto rms = [&] {
    double sum = 0;
    for (const int v : mesh->GetVertexIterator()) sum += std::pow(error(mesh->GetVertexPosition(v)), 2);
    return std::sqrt(sum / mesh->GetNbVertices());
  };
  const double before = rms();
  VRKPolyMeshBilateralFiltering filter(*mesh, VRKGetDefaultTolerance(), 0.1, 1);
  ASSERT_EQ(filter.Run(3), S_OK);
  EXPECT_LT(rms(), before / 2);
  // Rows have 41 vertices, and the 21st of each lies at x = 20. Starting at 62 and stopping 41
  // before the end skips the first and the last row.
  for (int v = 21 + 41; v <= mesh->GetNbVertices() - 41; v += 41)  // the fold, without its ends
    EXPECT_LT(mesh->GetVertexPosition(v).DistanceTo(folded.points[v - 1]), 0.4);
}

// The vertices of a box's edges come no farther off them than the noise has brought them.
TEST(BilateralFiltering, LeavesEdgesInPlace) {
  const support::Shape box = support::Box(20, 20, 20, 20);
  const auto mesh = MakeMesh(support::WithNoise(box, 0.05, 1));
  const auto getRms = [&] {
    double sum = 0;
    int count = 0;
    for (const int v : mesh->GetVertexIterator()) {
      const VRKMathPoint& from = box.points[v - 1];
      const VRKMathVector by = mesh->GetVertexPosition(v) - from;
      std::vector<double> offEdge;
      // Only moves across the faces a vertex lies on count. At (0, 20, 7) these are the moves in x
      // and y, while the one in z runs along the edge.
      for (const auto& [place, move] : {std::pair{from.x, by.x}, {from.y, by.y}, {from.z, by.z}})
        if (place == 0 || place == 20) offEdge.push_back(move);
      // One entry means the inside of a face, three a corner of the box.
      if (offEdge.size() != 2) continue;
      sum += offEdge[0] * offEdge[0] + offEdge[1] * offEdge[1];
      ++count;
    }
    return std::sqrt(sum / count);
  };
  const double before = getRms();
  VRKPolyMeshBilateralFiltering filter(*mesh, VRKGetDefaultTolerance(), 0.05, 1);
  ASSERT_EQ(filter.Run(1), S_OK);
  EXPECT_LT(getRms(), before);
}

// The plane nearest to the ring of a high spike stands upright; the spike must sink all the same.
TEST(BilateralFiltering, LowersSpikes) {
  for (const double height : {0.5, 1.0, 3.0, 5.0}) {
    auto sheet = support::Patch(10, 10, 10, 10);
    // The middle of 11 rows of 11: 5 * 11 + 5 = 60, which is vertex 61 in the mesh.
    sheet.points[60].z = height;
    const auto mesh = MakeMesh(support::Turned(sheet, {1, 0.3, 0}, 0.6));
    const VRKMathPoint foot = support::Turned(support::Patch(10, 10, 10, 10), {1, 0.3, 0}, 0.6).points[60];
    VRKPolyMeshBilateralFiltering filter(*mesh, VRKGetDefaultTolerance(), 5, 5);
    ASSERT_EQ(filter.Run(5), S_OK);
    EXPECT_LT(mesh->GetVertexPosition(61).DistanceTo(foot), 0.3 * height) << height;
  }
}

TEST(BilateralFiltering, LeavesVerticesWithoutWeightOrDirectionWhereTheyAre) {
  const auto mesh = MakeMesh(support::RandomTerrain(5, 1, 1, 2));
  const VRKMathPoint before = mesh->GetVertexPosition(15);
  // The square of 1e-200 is 0 in double precision, so weights that divide by it could become 0 or
  // NaN.
  VRKPolyMeshBilateralFiltering filter(*mesh, VRKGetDefaultTolerance(), 1e-200, 1e-200);
  ASSERT_EQ(filter.Run(1), S_OK);
  EXPECT_EQ(mesh->GetVertexPosition(15), before);

  VRKPolyMeshBilateralFiltering withoutDirection(*mesh, VRKGetDefaultTolerance(), 0.1, 1);
  withoutDirection.SetVecPolicy(static_cast<VRKPolyMeshBilateralFiltering::VecPolicy>(2));
  ASSERT_EQ(withoutDirection.Run(1), S_OK);
  EXPECT_EQ(mesh->GetVertexPosition(15), before);
}

TEST(ScalarColorizer, SpreadsColoursByRank) {
  // In order the values are 1, 3, 5, 5. The 3 is one step of three up, hence row 255 / 3 = 85;
  // equal values each take a place in the order but share a colour.
  VRKPolyScalarColorizer colours({{1, 5.0}, {2, 1.0}, {3, 5.0}, {4, 3.0}});
  colours.Run();
  EXPECT_EQ(colours.Get(2), (std::array{0.0, 0.20387, 0.96251}));  // row 0
  EXPECT_EQ(colours.Get(1), colours.Get(3));
  const auto third = colours.Get(4);  // row 85, between the known rows 84 and 88
  EXPECT_NEAR(third[0], 0.29078 + (0.33186 - 0.29078) / 4, 0.003);
  // Running again must start afresh and not build on the colours already there.
  colours.Run();
  EXPECT_EQ(colours.Get(4), third);
  EXPECT_THROW(colours.Get(5), std::out_of_range);
}

// One value marks missing data, in single precision the lowest of all numbers.
TEST(ScalarColorizer, KeepsColoursApartBesideAMark) {
  for (const double mark : {-9999.0, 999'999'999.0, -1e12, -3.4028234663852886e38, 1.7e308, VRKMathInfinite})
    for (const double unit : {1.0, 1e-8}) {
      std::map<int, double> values{{-1, mark}, {0, mark}};
      for (int i = 1; i <= 100; ++i) values[i] = unit * (200 + 0.1 * i);
      VRKPolyScalarColorizer colours(values);
      colours.Run();
      std::set<std::array<double, 3>> found;
      for (const auto& [element, value] : values) found.insert(colours.Get(element));
      // A hundred values with a colour each and one colour for both marks. In the small unit the
      // values are just 1e-9 apart, so what counts as equal must not grow with the mark.
      EXPECT_EQ(found.size(), 101u) << mark << ' ' << unit;
    }
}

// Distances from the plane of a plate that stands far from the origin: 0 but for rounding, except in a dent.
TEST(ScalarColorizer, GivesAPlateOneColourBesideItsDent) {
  // Here steps of 1e-11 beside 0.3 must vanish, about 3e-11 of the largest value, while beside the
  // mark -9999 steps of 1e-9, about 1e-13 of it, must not. The ratio to the largest value alone
  // cannot tell the two cases apart.
  for (const double depth : {0.3, 40.1, 2500.7}) {
    std::map<int, double> distances{{0, -depth}};
    for (int i = 1; i <= 100; ++i) distances[i] = 1e-11 * (i % 7);
    VRKPolyScalarColorizer colours(distances);
    colours.Run();
    for (int i = 2; i <= 100; ++i) EXPECT_EQ(colours.Get(i), colours.Get(1)) << depth;
    EXPECT_NE(colours.Get(0), colours.Get(1)) << depth;
  }
}

// Moduli in pascals are as large as some marks, and rounded, too.
TEST(ScalarColorizer, GivesRoundedModuliOneColour) {
  // The middle two differ by about 5e-12 of their size, which counts as rounding.
  VRKPolyScalarColorizer colours({{1, 0.0}, {2, 2.1e11}, {3, 2.1e11 + 1}, {4, 2.2e11}});
  colours.Run();
  EXPECT_EQ(colours.Get(2), colours.Get(3));
  EXPECT_NE(colours.Get(1), colours.Get(2));
  EXPECT_NE(colours.Get(3), colours.Get(4));
}

// The curvatures of a turned box are 0 but for rounding on its faces.
TEST(ScalarColorizer, GivesFlatFacesOneColour) {
  const support::Shape box = support::Box(10, 10, 10, 10);
  const auto mesh = support::MakeMesh(support::Turned(box, {1, 2, 3}, 0.7));
  VRKPolyVertexCurvatureAttributeOpe curvature(*mesh, VRKGetDefaultTolerance(), true);
  ASSERT_EQ(curvature.Run(), S_OK);
  // Infinity and NaN stand among the values and must not spoil the colours of the others.
  std::map<int, double> values{{0, VRKMathInfinite}, {-1, std::nan("")}};
  for (const int v : mesh->GetVertexIterator()) values[v] = curvature.ToDouble(v);
  VRKPolyScalarColorizer colours(values);
  colours.Run();
  std::set<std::array<double, 3>> onFaces;
  for (const int v : mesh->GetVertexIterator()) {
    const VRKMathPoint& p = box.points[v - 1];
    const auto isInside = [](double x) { return x > 1.5 && x < 8.5; };
    // Two coordinates from 2 to 8 and the third at 0 or 10: vertices of a face at least two cells
    // from its edges, where the bend does not reach.
    if (isInside(p.x) + isInside(p.y) + isInside(p.z) == 2) onFaces.insert(colours.Get(v));
  }
  EXPECT_EQ(onFaces.size(), 1u);
  EXPECT_NE(colours.Get(0), *onFaces.begin());
}

}  // namespace
