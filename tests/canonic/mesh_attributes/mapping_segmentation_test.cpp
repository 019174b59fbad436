/*
 * Checks how a mesh is divided into patches, from the helpers up to the whole run. The first tests
 * take k-means, edge curvature, smoothed normals and the merging of small zones alone, on inputs
 * small enough to work out by hand. The others set up a VRKPolyMappingSegmentation, call Run and
 * read the patches back through GetPatches, comparing counts, coverage and connectedness. One
 * object often runs several times, since settings and patches stay with it between runs. Tests
 * that compare two results or count on certain clusters mostly switch random starts off first.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <set>

#include "VRKPolyMappingSegmentation.h"
#include "mesh/facet_geometry.h"
#include "mesh/mesh_copy.h"
#include "mesh_attributes/edge_curvature.h"
#include "mesh_attributes/k_means.h"
#include "mesh_attributes/patch_clean_up.h"
#include "mesh_attributes/smoothed_normals.h"
#include "mesh_tools/components.h"
#include "support/shapes.h"

namespace {

using Criterion = VRKPolyCriterionForMappingSegmentation;

// Copies the patches out, so that a result can still be compared after a later run. GetPatch
// counts from 1, the vector from 0.
std::vector<VRKRawCollint> GetPatches(const VRKPolyMappingSegmentation& segmentation) {
  std::vector<VRKRawCollint> patches(static_cast<std::size_t>(segmentation.GetNbPatchesResult()));
  for (std::size_t i = 0; i < patches.size(); ++i) segmentation.GetPatch(static_cast<int>(i) + 1, patches[i]);
  return patches;
}

// Uses the triangle's own corners alone, unlike SmoothedNormals, so that a patch is judged by the
// real shape of the mesh.
VRKMathVector Normal(const VRKIPolyMesh& mesh, int t) {
  return VRKFacetNormal(mesh.GetTrianglePositions(t));
}

TEST(KMeans, FindsTheBestClusters) {
  // 12 points; the best of all 3^12 assignments is the truth.
  const auto cost = [](std::span<const double> points, const std::vector<int>& assignment) {
    double sum = 0;
    for (int cluster = 0; cluster < 3; ++cluster) {
      double x = 0, y = 0, n = 0;
      for (int i = 0; i < 12; ++i)
        if (assignment[i] == cluster) x += points[2 * i], y += points[2 * i + 1], ++n;
      // The second pass needs the finished sums for the mean. A cluster without points has n = 0,
      // but then no point reaches the division, and it costs nothing.
      for (int i = 0; i < 12; ++i)
        if (assignment[i] == cluster)
          sum += std::pow(points[2 * i] - x / n, 2) + std::pow(points[2 * i + 1] - y / n, 2);
    }
    return sum;
  };
  std::mt19937 random(1);
  std::normal_distribution<double> noise;
  for (const double separation : {10.0, 1.0}) {
    std::vector<double> points;
    for (int i = 0; i < 12; ++i) {
      // Points are stored as x, y pairs. They scatter round (0, 0), (s, s) and (2s, 0) in turn, s
      // being the separation, so that point i belongs to group i % 3.
      points.push_back(separation * (i % 3) + noise(random));
      points.push_back(separation * (i % 3 == 1) + noise(random));
    }
    double best = 1e30;
    std::vector<int> assignment(12);
    for (int code = 0; code < 531441; ++code) {
      // Reads the code as twelve digits in base 3, lowest first: code 5 = 2 + 1 * 3 puts point 0
      // in cluster 2, point 1 in cluster 1 and the rest in cluster 0. Codes up to 3^12 - 1 =
      // 531440 thus meet every assignment.
      for (int i = 0, rest = code; i < 12; ++i, rest /= 3) assignment[i] = rest % 3;
      best = std::min(best, cost(points, assignment));
    }
    // The first three points are the starts, one from each group.
    std::vector<double> centroids(points.begin(), points.begin() + 6);
    const double found = cost(points, VRKPolyKMeansClustering(2, 3, 12, points).Run(centroids));
    // No assignment can cost less than the best one; the margin is for rounding. Reaching it is
    // asked only of groups far apart, since k-means may stop at a local minimum when they overlap.
    EXPECT_GE(found, best - 1e-9);
    if (separation == 10) {
      EXPECT_NEAR(found, best, 1e-9);
    }
  }
}

// All three clusters start at 1, and the tie goes to the first. It takes 1, 2 and 3 and moves to
// their mean 2, while the other two get nothing and must not disturb the run. The value that is
// not a number gets -1 and stays out of the mean.
TEST(KMeans, EmptiedClustersStayEmpty) {
  const std::vector<double> points{1, 2, 3, std::nan("")};
  std::vector<double> centroids{1, 1, 1};
  EXPECT_EQ(VRKPolyKMeansClustering(1, 3, 4, points).Run(centroids), (std::vector{0, 0, 0, -1}));
  EXPECT_DOUBLE_EQ(centroids[0], 2);
}

// Values known for a ridge: dihedral angle times length in one direction, nothing along the others.
TEST(EdgeCurvature, OfARidgeAndOfAFlatSheetWithASliver) {
  // Neither result can be 5, so a value left unwritten shows up.
  double min = 5, max = 5;
  VRKMathVector minDir, maxDir;
  auto shape = support::Patch(4, 4, 4, 4);
  // Folds the half beyond x = 2 down by a right angle without stretching it: x = 3 goes to z = -1.
  // Vertex 13, the middle one of 5 by 5, lies on the fold.
  for (VRKMathPoint& p : shape.points)
    if (p.x > 2) p = {2, p.y, 2 - p.x};
  const auto ridge = support::MakeMesh(shape);
  const VRKPolyEdgeCurvatureTensorEstimator onRidge(*ridge);
  ASSERT_EQ(onRidge.ComputeCurvatures(13, min, max, minDir, maxDir), 0);
  EXPECT_NEAR(min, 0, 1e-12);
  // A quarter turn along each of the two fold edges at the vertex: (1 + 1) * kFullTurn / 4.
  EXPECT_NEAR(max, support::kFullTurn / 2, 1e-12);  // two edges of length 1
  EXPECT_NEAR(std::abs(minDir.y), 1, 1e-12);

  // The third corner of the first triangle lies on its side 1–2, whose other half a second one covers.
  const std::vector<VRKMathPoint> points{{0, 0, 0}, {2, 0, 0}, {1, 0, 0}, {1, 1, 0}, {1, -1, 0}};
  const std::vector<std::array<int, 3>> triangles{{1, 2, 4}, {2, 1, 3}, {1, 5, 3}, {3, 5, 2}};
  const auto flat = VRKIPolyMesh::New(points, triangles);
  const VRKPolyEdgeCurvatureTensorEstimator onFlat(*flat);
  // The second triangle has no area and hence no normal. An angle measured against it would appear
  // as curvature on a flat sheet, so the maximum must be exactly 0 at all five vertices.
  for (const int v : flat->GetVertexIterator()) {
    ASSERT_EQ(onFlat.ComputeCurvatures(v, min, max, minDir, maxDir), 0);
    EXPECT_EQ(max, 0) << v;
  }
  shape.triangles.push_back({13, 18, 25});  // a third triangle on an edge
  min = 5;
  const auto branching = support::MakeMesh(shape);
  EXPECT_EQ(VRKPolyEdgeCurvatureTensorEstimator(*branching).ComputeCurvatures(13, min, max, minDir, maxDir),
            1);
  // A refused vertex leaves the caller's values as they were.
  EXPECT_EQ(min, 5);
}

TEST(MappingSegmentation, FindsTheFacesOfABox) {
  const auto shape = support::Box(10, 8, 6, 6);
  // With gaps, triangle numbers no longer run without holes, so code that counts up to the number
  // of triangles would miss some.
  for (const bool hasGaps : {false, true}) {
    const auto mesh = hasGaps ? support::MakeMeshWithGaps(shape) : support::MakeMesh(shape);
    VRKPolyMappingSegmentation segmentation(mesh.get());
    segmentation.SetKMeansParams(6, Criterion::NORMALS);
    segmentation.SetRandomInitCentroid(false);
    ASSERT_EQ(segmentation.Run(), S_OK);
    const auto patches = GetPatches(segmentation);
    ASSERT_EQ(patches.size(), 6u);
    for (const VRKRawCollint& patch : patches) {
      // A face has 6 by 6 cells of two triangles.
      EXPECT_EQ(patch.Size(), 72);
      for (const int t : patch) EXPECT_LT(Normal(*mesh, t).AngleTo(Normal(*mesh, patch[1])), 1e-6);
    }
  }
}

// Several clusters start on each face; their equal normals differ by rounding alone, which must not share the
// face out between them. A sliver belongs to the face on which it lies.
TEST(MappingSegmentation, FindsTheFacesOfATurnedBoxWithTooManyClusters) {
  auto shape = support::Box(10, 8, 6, 12);
  // Splits one triangle at a point 0.3 along its side a–b. The neighbour across that side still
  // runs from a to b in one piece, so the flat triangle a, b, middle closes the seam between it
  // and the two new ones.
  const auto [a, b, c] = shape.triangles[30];
  shape.points.push_back(Lerp(shape.points[a - 1], shape.points[b - 1], 0.3));
  const int middle = static_cast<int>(shape.points.size());
  shape.triangles[30] = {a, middle, c};
  shape.triangles.push_back({middle, b, c});
  shape.triangles.push_back({a, b, middle});
  for (const double angle : {0.0, 0.3, 1.1, 2.0})
    for (const double step : {0.0, 1e-11}) {  // of coordinates read from a file
      // Axis and angle both change, so that the coordinates round differently in each case.
      auto turned = support::Turned(shape, {1, 2, -0.7 + angle}, angle);
      if (step > 0)
        for (VRKMathPoint& p : turned.points)
          for (double* x : {&p.x, &p.y, &p.z}) *x = step * std::round(*x / step);
      // Rounded coordinates stay at size 1, the others grow a thousandfold: whatever tells equal
      // normals from different ones must not depend on the unit.
      const double size = step > 0 ? 1 : 1000;
      const auto mesh = support::MakeMesh(support::Scaled(turned, size));
      VRKPolyMappingSegmentation segmentation(mesh.get());
      segmentation.SetSplitOption(true);
      ASSERT_EQ(segmentation.Run(), S_OK);
      EXPECT_EQ(segmentation.GetNbPatchesResult(), 6) << angle << ' ' << size;
    }
}

// One pass over all triangles, though none has a normal.
TEST(MappingSegmentation, EndsSoonOnMeshesWithoutArea) {
  // The sheet has no height, which leaves 100 * 100 * 2 = 20000 triangles without area. Only the
  // result is asserted; work that grew with the square of that number would show in the running
  // time.
  const auto mesh = support::MakeMesh(support::Patch(100, 0, 100, 100));
  VRKPolyMappingSegmentation segmentation(mesh.get());
  EXPECT_EQ(segmentation.Run(), S_OK);
}

TEST(SmoothedNormals, ComeToSliversAcrossTheirLongestSide) {
  // Two planes at right angles, and between them a row of triangles folded flat onto their common line.
  const std::vector<VRKMathPoint> points{{0, 0, 0}, {10, 0, 0}, {5, 5, 0}, {4, 0, 0}, {7, 0, 0}, {5, 0, 5}};
  const std::vector<std::array<int, 3>> triangles{{1, 2, 3}, {2, 1, 4}, {2, 4, 5}, {4, 1, 6}};
  const auto mesh = VRKIPolyMesh::New(points, triangles);
  const SmoothedNormals normals(*mesh);
  // Triangle 2 has sides of 10, 6 and 4. Across the longest lies triangle 1, across the shortest
  // triangle 4 in the other plane, so the normal must come from triangle 1.
  EXPECT_EQ(normals.GetTriangle(2), normals.GetTriangle(1));
  // The longest side of triangle 3, from x = 4 to x = 10, leads to triangle 2, which has no normal
  // of its own: the normal travels through two flat triangles.
  EXPECT_EQ(normals.GetTriangle(3), normals.GetTriangle(2));
  EXPECT_NE(normals.GetTriangle(4), normals.GetTriangle(1));

  // Two of them on one side with a triangle that has a normal, named after both.
  const std::vector<std::array<int, 3>> onOneSide{{2, 1, 4}, {2, 1, 5}, {1, 2, 3}};
  const auto fan = VRKIPolyMesh::New(points, onOneSide);
  const SmoothedNormals ofFan(*fan);
  EXPECT_EQ(ofFan.GetTriangle(1), ofFan.GetTriangle(3));
  EXPECT_EQ(ofFan.GetTriangle(2), ofFan.GetTriangle(3));
}

TEST(MappingSegmentation, PutsEveryTriangleWhereItsNormalBelongs) {
  const auto mesh = support::MakeMesh(support::Icosphere(5, 3));
  VRKPolyMappingSegmentation segmentation(mesh.get());
  segmentation.SetKMeansParams(6, Criterion::NORMALS);
  ASSERT_EQ(segmentation.Run(), S_OK);
  const auto patches = GetPatches(segmentation);
  const SmoothedNormals normals(*mesh);
  std::vector<VRKMathVector> means;
  std::set<int> met;
  for (const VRKRawCollint& patch : patches) {
    VRKMathVector sum;
    for (const int t : patch) {
      // The means are taken over the same smoothed normals that are compared below; with plain
      // ones a triangle near a border could seem to be in the wrong patch.
      sum += normals.GetWithNeighbours(t, 2);
      EXPECT_TRUE(met.insert(t).second);
    }
    means.push_back(sum / patch.Size());
  }
  // Together with the insertions above, which must all be new, this shows that the patches share
  // no triangle and leave none out.
  EXPECT_EQ(static_cast<int>(met.size()), mesh->GetNbTriangles());
  // Once the clusters have settled, no triangle is closer to another patch's mean than to its own.
  // The margin lets ties fall either way.
  for (std::size_t i = 0; i < patches.size(); ++i)
    for (const int t : patches[i])
      for (const VRKMathVector& mean : means)
        EXPECT_LE((normals.GetWithNeighbours(t, 2) - means[i]).Norm(),
                  (normals.GetWithNeighbours(t, 2) - mean).Norm() + 1e-9);
}

TEST(MappingSegmentation, VertexCriteriaCoverTheMesh) {
  const auto mesh = support::MakeMesh(support::Torus(10, 3, 30, 15));
  for (const auto criterion : {Criterion::VORONOI, Criterion::CURVATURES}) {
    VRKPolyMappingSegmentation segmentation(mesh.get());
    segmentation.SetKMeansParams(4, criterion);
    segmentation.SetSplitOption(true);
    ASSERT_EQ(segmentation.Run(), S_OK);
    // A set, because patches made from vertices may share triangles: the sizes added up could
    // exceed the mesh.
    std::set<int> met;
    for (const VRKRawCollint& patch : GetPatches(segmentation)) met.insert(patch.begin(), patch.end());
    EXPECT_EQ(static_cast<int>(met.size()), mesh->GetNbTriangles());
  }
}

TEST(MappingSegmentation, VerticesWithoutTrianglesChangeNothing) {
  support::Shape shape = support::Turned(support::Box(20, 30, 50, 6), {1, 2, 3}, 0.7);
  const auto alone = support::MakeMesh(shape);
  // Both points go in after the first twenty, so old vertex 20 keeps its number and 21 becomes 23.
  // One lies at the origin, the other so far off that it would spoil any extent or mean it
  // entered.
  for (const double place : {0.0, 1e8}) shape.points.insert(shape.points.begin() + 20, {place, place, place});
  for (auto& triangle : shape.triangles)
    for (int& v : triangle) v += v > 20 ? 2 : 0;
  const auto withOthers = support::MakeMesh(shape);
  for (const auto criterion : {Criterion::VORONOI, Criterion::CURVATURES}) {
    const auto getPatches = [&](const VRKIPolyMesh& mesh) {
      VRKPolyMappingSegmentation segmentation(&mesh);
      // Without fixed starts the two meshes could give different patches for reasons of chance.
      segmentation.SetRandomInitCentroid(false);
      segmentation.SetKMeansParams(5, criterion);
      EXPECT_EQ(segmentation.Run(), S_OK);
      return GetPatches(segmentation);
    };
    EXPECT_EQ(getPatches(*withOthers), getPatches(*alone));
  }
}

// Two boxes: clusters by normals hold a face of each, the split takes them apart.
TEST(MappingSegmentation, SplitsAndSetsSmallZonesAside) {
  const auto shape =
      support::Joined(support::Box(10, 10, 10, 6), support::Moved(support::Box(1, 1, 1, 2), {50, 0, 0}));
  const auto mesh = support::MakeMesh(shape);
  VRKPolyMappingSegmentation segmentation(mesh.get());
  segmentation.SetKMeansParams(6, Criterion::NORMALS);
  segmentation.SetRandomInitCentroid(false);
  segmentation.SetSplitOption(true);
  ASSERT_EQ(segmentation.Run(), S_OK);
  EXPECT_EQ(segmentation.GetNbPatchesResult(), 12);

  VRKRawCollint small;
  for (const bool merge : {false, true}) {  // the small box touches no kept patch
    // Faces of the large box have 72 triangles, those of the small one 2 * 2 * 2 = 8. A limit of
    // 20 therefore takes out the six small faces, 48 triangles in all, and merging changes
    // nothing.
    segmentation.SetFilterSmallZones(20, merge);
    ASSERT_EQ(segmentation.Run(), S_OK);
    EXPECT_EQ(segmentation.GetNbPatchesResult(), 6);
    segmentation.GetSmallZones(small);
    EXPECT_EQ(small.Size(), 48);
  }
}

// Three strips side by side; the narrow one in the middle leans like the first.
TEST(MappingSegmentation, MergesASmallZoneIntoTheClosestNeighbour) {
  support::Shape strips;
  // The strips slope by 0, about 11 and about 38 degrees, so the middle one is some 11 degrees
  // from the first and 27 from the last.
  const std::array<double, 4> x{0, 10, 11, 21}, z{0, 0, -0.2, -8};
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j <= 10; ++j) strips.points.push_back({x[i], static_cast<double>(j), z[i]});
  for (int i = 0; i < 3; ++i)
    for (int j = 1; j <= 10; ++j) {
      const int a = 11 * i + j, b = a + 11;
      strips.triangles.push_back({a, b, b + 1});
      strips.triangles.push_back({a, b + 1, a + 1});
    }
  const auto mesh = support::MakeMesh(strips);
  std::vector<VRKRawCollint> patches(4);  // the middle strip comes in two pieces
  // Each strip has 20 triangles. The middle one, 21 to 40, is cut into pieces of 12 and 8, both
  // under the limit of 15.
  for (int t = 1; t <= 60; ++t) patches[t <= 20 ? 0 : t <= 32 ? 1 : t <= 40 ? 2 : 3].Append(t);

  const VRKRawCollint small = TakeSmallZones(15, patches);
  EXPECT_EQ(small.Size(), 20);
  ASSERT_EQ(patches.size(), 2u);
  // What comes back is the part that found no patch to join. Both pieces go to the first strip, 20
  // + 20, even though they also touch the last one.
  EXPECT_EQ(MergeSmallZones(*mesh, SmoothedNormals(*mesh), small, patches).Size(), 0);
  EXPECT_EQ(patches[0].Size(), 40);
  EXPECT_EQ(patches[1].Size(), 20);
}

// Patches by vertices overlap, and where an edge has three triangles a zone is met again from the third one.
TEST(MappingSegmentation, MergesEveryTriangleOnce) {
  const std::vector<VRKMathPoint> points{{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {-1, 0, 0}, {0, 0, 1}, {2, 1, 0}};
  const std::vector<std::array<int, 3>> triangles{{1, 3, 2}, {1, 2, 4}, {1, 2, 5}, {3, 6, 2}};
  const auto fan = VRKIPolyMesh::New(points, triangles);
  // Only triangle 1 touches the patch, across side 2–3. Triangles 2 and 3 hang on side 1–2 and
  // follow through it, each reachable from the other as well, yet each is to be entered once.
  std::vector<VRKRawCollint> patches{{4}};
  EXPECT_EQ(MergeSmallZones(*fan, SmoothedNormals(*fan), {1, 2, 3}, patches).Size(), 0);
  EXPECT_EQ(patches[0], (VRKRawCollint{4, 1, 2, 3}));

  const auto sheet = support::MakeMesh(support::Patch(20, 20, 20, 20));
  VRKPolyMappingSegmentation segmentation(sheet.get());
  segmentation.SetKMeansParams(20, Criterion::VORONOI);
  // 800 triangles over 20 clusters come to 40 each before overlaps, below the limit of 60, so
  // there is something to merge.
  segmentation.SetFilterSmallZones(60, true);
  ASSERT_EQ(segmentation.Run(), S_OK);
  std::set<int> met;
  for (const VRKRawCollint& patch : GetPatches(segmentation)) {
    // A triangle entered twice would make the patch larger than its set.
    EXPECT_EQ(std::set<int>(patch.begin(), patch.end()).size(), static_cast<std::size_t>(patch.Size()));
    met.insert(patch.begin(), patch.end());
  }
  EXPECT_EQ(static_cast<int>(met.size()), sheet->GetNbTriangles());
}

// Clusters by vertices share the triangles between them: a small zone that joins one of its neighbours may
// hang together through triangles of the others alone.
TEST(MappingSegmentation, KeepsEachPatchTogetherWhenSmallZonesJoinIt) {
  for (const int nbClusters : {6, 12, 24}) {
    support::Shape bumpy = support::Torus(2, 0.7, 60, 30);
    for (VRKMathPoint& p : bumpy.points)
      p += 0.1 * VRKMathVector{std::sin(2 * p.y), std::sin(3 * p.z), std::sin(2 * p.x)};
    const auto mesh = support::MakeMesh(bumpy);
    VRKPolyMappingSegmentation segmentation(mesh.get());
    segmentation.SetKMeansParams(nbClusters, Criterion::CURVATURES);
    segmentation.SetSplitOption(true);
    // A tenth of an even share: for 3600 triangles the limits are 60, 30 and 15.
    segmentation.SetFilterSmallZones(mesh->GetNbTriangles() / (10 * nbClusters), true);
    ASSERT_EQ(segmentation.Run(), S_OK);
    std::set<int> met;
    for (const VRKRawCollint& patch : GetPatches(segmentation)) {
      // Copies the patch into a mesh of its own, where only its own triangles can connect it, and
      // counts the pieces.
      EXPECT_EQ(VRKPolyMeshComponentOper::Run(*VRKPolyMeshCopyOper().Run(*mesh, patch)).size(), 1u)
          << nbClusters;
      met.insert(patch.begin(), patch.end());
    }
    EXPECT_EQ(std::ssize(met), mesh->GetNbTriangles());
  }
}

TEST(MappingSegmentation, CutsAFoldedSheetAtItsFold) {
  auto folded = support::Patch(20, 10, 20, 10);
  // (0.8, 0.6) has length 1, so the half beyond x = 10 is tilted by about 37 degrees but keeps its
  // size, and both halves have equally many triangles.
  for (VRKMathPoint& p : folded.points)
    if (p.x > 10) p = {10 + (p.x - 10) * 0.8, p.y, (p.x - 10) * 0.6};
  const auto mesh = support::MakeMesh(folded);
  VRKPolyMappingSegmentation segmentation(mesh.get());
  segmentation.SetKMeansParams(2, Criterion::NORMALS);
  segmentation.SetCuttingPatch(0);
  ASSERT_EQ(segmentation.Run(), S_OK);
  const auto halves = GetPatches(segmentation);
  ASSERT_EQ(halves.size(), 2u);
  EXPECT_EQ(halves[0].Size(), halves[1].Size());
  for (const VRKRawCollint& half : halves)
    for (const int t : half) EXPECT_LT(Normal(*mesh, t).AngleTo(Normal(*mesh, half[1])), 1e-6);
}

// Two triangles, or a row of them: rounding alone tells on which side of the line through their centres one
// lies. The cut then leaves one half empty, which the split must bear.
TEST(MappingSegmentation, CutsCentresOnOneLineWithoutRegardToRounding) {
  support::Shape row;
  for (int i = 0; i < 12; ++i)
    row = support::Joined(row, {{{3.0 * i, 0, 0}, {3.0 * i + 1, 0, 0}, {3.0 * i, 1, 0}}, {{1, 2, 3}}});
  for (const auto& shape : {row, support::Patch(1, 1, 1, 1)})
    for (const int degrees : {0, 30, 77}) {
      const auto mesh =
          support::MakeMesh(support::Turned(shape, {0, 0, 1}, degrees * support::kFullTurn / 360));
      VRKPolyMappingSegmentation segmentation(mesh.get());
      segmentation.SetKMeansParams(2, Criterion::NORMALS);
      segmentation.SetCuttingPatch(0);
      ASSERT_EQ(segmentation.Run(), S_OK);
      const auto halves = GetPatches(segmentation);
      ASSERT_EQ(halves.size(), 2u);
      // Centres on the line count as one side, whatever sign rounding gives them. The first half
      // takes everything, and the second is still reported, though empty.
      EXPECT_EQ(halves[0].Size(), mesh->GetNbTriangles());
      segmentation.SetSplitOption(true);
      EXPECT_EQ(segmentation.Run(), S_OK);
    }
}

// However the starts are drawn, no two clusters begin in the same face, also where none is quite flat.
TEST(MappingSegmentation, FindsTheFacesOfABoxFromRandomStarts) {
  const support::Shape box = support::Turned(support::Box(10, 8, 6, 5), {1, 2, 3}, 1);
  for (const double noise : {0.0, 0.01}) {
    const auto mesh = support::MakeMesh(support::Renumbered(support::WithNoise(box, noise, 1), 7));
    VRKPolyMappingSegmentation segmentation(mesh.get());
    segmentation.SetKMeansParams(6, Criterion::NORMALS);
    // One object runs twenty times without fixed starts, so a single unlucky choice among them
    // would fail the test.
    for (int run = 0; run < 20; ++run) {
      ASSERT_EQ(segmentation.Run(), S_OK);
      ASSERT_EQ(segmentation.GetNbPatchesResult(), 6) << noise;
      for (const VRKRawCollint& patch : GetPatches(segmentation)) EXPECT_EQ(patch.Size(), 50) << noise;
    }
  }
}

TEST(MappingSegmentation, DrawsSeedsAfterARunWithFewerThanTwo) {
  const auto shape = support::Torus(10, 3, 30, 15);
  // Makes two runs with one object and returns the patches of the second, which has the same five
  // clusters on the same torus in each case. Only what the first run left behind can make a
  // difference.
  const auto runLast = [&](bool random, int nbFirst, bool isEmptyFirst) {
    const auto mesh = isEmptyFirst ? VRKIPolyMesh::New() : support::MakeMesh(shape);
    VRKPolyMappingSegmentation segmentation(mesh.get());
    segmentation.SetRandomInitCentroid(random);
    segmentation.SetKMeansParams(nbFirst, Criterion::VORONOI);
    EXPECT_EQ(segmentation.Run(), S_OK);
    if (isEmptyFirst) {
      EXPECT_EQ(segmentation.GetNbPatchesResult(), 0);
      // The segmentation refers to the caller's mesh, so what is added after the first run counts
      // in the second.
      for (const VRKMathPoint& p : shape.points) mesh->AddVertex(p);
      for (const auto& [a, b, c] : shape.triangles) mesh->AddTriangle(a, b, c);
    }
    segmentation.SetKMeansParams(5, Criterion::VORONOI);
    EXPECT_EQ(segmentation.Run(), S_OK);
    return GetPatches(segmentation);
  };
  const auto even = runLast(false, 5, false), drawn = runLast(true, 5, true);
  // A first run with two clusters leaves the even starts in force.
  EXPECT_EQ(runLast(false, 2, false), even);
  EXPECT_NE(drawn, even);
  // After a run with one cluster, or on an empty mesh, the next one draws its starts even though
  // random starts are off. Equality with drawn also requires that the draw repeats from one object
  // to another.
  EXPECT_EQ(runLast(false, 1, false), drawn);
  EXPECT_EQ(runLast(false, 5, true), drawn);
}

// Removing a triangle shifts the numbers in the private copy that a later run makes.
TEST(MappingSegmentation, KeepsThePatchesWhenALaterRunMakesNone) {
  const auto mesh = support::MakeMesh(support::Box(10, 8, 6, 3));
  VRKPolyMappingSegmentation segmentation(mesh.get());
  segmentation.SetKMeansParams(6, Criterion::NORMALS);
  segmentation.SetRandomInitCentroid(false);
  ASSERT_EQ(segmentation.Run(), S_OK);
  const auto patches = GetPatches(segmentation);
  ASSERT_EQ(patches.size(), 6u);
  mesh->RemoveTriangle(1);
  segmentation.SetKMeansParams(6, static_cast<Criterion>(3));
  // The failed run must leave both the number of patches and their triangles as they were.
  EXPECT_EQ(segmentation.Run(), E_FAIL);
  EXPECT_EQ(GetPatches(segmentation), patches);
  segmentation.SetCuttingPatch(0);  // asks for two clusters
  // The cut succeeds although the criterion set before it is refused on its own. S_OK does not
  // promise new patches: the six old ones stay.
  EXPECT_EQ(segmentation.Run(), S_OK);
  EXPECT_EQ(GetPatches(segmentation), patches);
}

TEST(MappingSegmentation, RefusesWhatItCannotDo) {
  EXPECT_EQ(VRKPolyMappingSegmentation(nullptr).Run(), E_FAIL);
  const auto mesh = support::MakeMesh(support::Patch(3, 3, 3, 3));
  VRKPolyMappingSegmentation segmentation(mesh.get());
  segmentation.SetKMeansParams(0, Criterion::NORMALS);
  EXPECT_EQ(segmentation.Run(), E_FAIL);
  segmentation.SetKMeansParams(2, static_cast<Criterion>(3));
  EXPECT_EQ(segmentation.Run(), E_FAIL);
  // Valid settings again, so that the patch number is the only reason left to refuse. No run has
  // succeeded yet, hence there is no patch to cut.
  segmentation.SetKMeansParams(2, Criterion::NORMALS);
  segmentation.SetCuttingPatch(999);
  EXPECT_EQ(segmentation.Run(), E_FAIL);
  EXPECT_EQ(segmentation.GetNbPatchesResult(), 0);
}

}  // namespace
