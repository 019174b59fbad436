/*
 * Measures triangles when they are first asked about and keeps the results in tables of the run.
 * GetShape is the base: the comparison, the sums and the mean normal read from it, and GetFaceView
 * takes its sizes from there, but its normals unsmoothed. A kept shape holds the normal by the
 * rule in force when it was made, so the rule has to be set before the first question.
 */
#include "growth/triangle_shape.h"

#include <map>

#include "growth/expansion_run.h"
#include "growth/seed_growths.h"
#include "kernels/sample.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/ordered_numbers.h"

namespace {

const VRKMathVector& GetVertexNormal(ExpansionRun& run, int vertex) {  // asked for by all of its neighbours
  if (!run._VertexNormals.Find(vertex))
    run._VertexNormals.Insert(vertex, run._GeoUtil.GetVertexNormal(vertex));
  return *run._VertexNormals.Find(vertex);
}

}  // namespace

VRKMathVector GetSmoothedVertexNormal(ExpansionRun& run, int vertex) {
  if (const VRKMathVector* known = run._SmoothedVertexNormals.Find(vertex)) return *known;
  VRKRawCollint neighbours;
  run._Mesh.GetVertexNeighborsOfVertex(vertex, neighbours);
  VRKMathVector sum;
  for (const int neighbour : neighbours) sum += GetVertexNormal(run, neighbour);
  const VRKMathVector normal = sum.Normalized();
  run._SmoothedVertexNormals.Insert(vertex, normal);
  return normal;
}

namespace {

// The triangles four steps away.
std::vector<int> GetFourthRing(const VRKIPolyMesh& mesh, int triangle) {
  OrderedNumbers seen;
  seen.Add(triangle);
  std::vector<int> front;
  // Lists neighbours without marking them as seen, so a triangle reached from two sides may be
  // listed twice.
  const auto advance = [&](int from, std::vector<int>& next) {
    for (const int neighbour : VRKTrianglesBeside(mesh, from))
      if (!seen.Contains(neighbour)) next.push_back(neighbour);
  };
  advance(triangle, front);
  for (int wave = 0; wave < 3; ++wave) {
    std::vector<int> next;
    // A triangle is marked only when its wave is worked through, and a repeated one goes no
    // further. The last wave is not sifted in this way, which does no harm to a caller that keeps
    // one normal for each degree.
    for (const int t : front)
      if (seen.Add(t)) advance(t, next);
    front = std::move(next);
  }
  return front;
}

// The mean of normals some way off, one for each whole degree by which they turn from the triangle's own: a
// side with many triangles does not outweigh the others.
VRKMathVector GetSmoothedTriangleNormal(const ExpansionRun& run, int triangle) {
  constexpr int kLargestTurn = 45;  // degrees
  const VRKMathVector own = run._GeoUtil.GetTriangleNormal(triangle);
  std::map<int, VRKMathVector> byDegree;
  for (const int t : GetFourthRing(run._Mesh, triangle)) {
    const VRKMathVector normal = run._GeoUtil.GetTriangleNormal(t);
    // Rounds to the nearest degree: 12.4 becomes 12 and 12.5 becomes 13.
    const int degree = static_cast<int>(std::floor(own.AngleTo(normal) + 0.5));
    // The first normal of a degree stays and later ones are dropped: ten triangles at 3 degrees
    // and one at 20 give a mean of two normals, not of eleven.
    if (degree <= kLargestTurn) byDegree.emplace(degree, normal);
  }
  if (byDegree.size() < 2) return own;
  VRKMathVector sum;
  for (const auto& [degree, normal] : byDegree) sum += normal;
  return sum / static_cast<double>(byDegree.size());
}

VRKMathVector GetNormal(ExpansionRun& run, int triangle) {
  if (run._NormalRule == NormalRule::Plain) return run._GeoUtil.GetTriangleNormal(triangle);
  if (run._NormalRule == NormalRule::OfTriangles) return GetSmoothedTriangleNormal(run, triangle);
  VRKMathVector sum;
  for (const int vertex : run._Mesh.GetTriangle(triangle)) sum += GetSmoothedVertexNormal(run, vertex);
  return sum.Normalized();
}

}  // namespace

const TriangleShape& GetShape(ExpansionRun& run, int triangle) {
  if (const TriangleShape* known = run._Shapes.Find(triangle)) return *known;
  const std::array<VRKMathPoint, 3> p = run._Mesh.GetTrianglePositions(triangle);
  const std::array<double, 3> angles = run._GeoUtil.GetAngles(triangle);
  return run._Shapes.Add({&triangle, 1},
                         {VRKFacetDoubledArea(p).Norm() / 2, std::sqrt(VRKFacetSquaredMedian(p)),
                          std::ranges::min(angles) * VRKRadianToDegree, GetNormal(run, triangle)});
}

const FaceView& GetFaceView(ExpansionRun& run, int triangle) {
  if (const FaceView* known = run._FaceViews.Find(triangle)) return *known;
  constexpr std::size_t kMostOfVertex = 100;  // the tip of a fan has thousands
  OrderedNumbers around;
  for (const int vertex : run._Mesh.GetTriangle(triangle))
    for (const int t : TakeAtMost(kMostOfVertex, run._Mesh.GetFacetNeighborsOfVertex(vertex))) around.Add(t);
  // The limit for each corner may have passed over the triangle itself. With it the set is never
  // empty, which the division by its size needs.
  around.Add(triangle);
  // Walks over a copy, because the loop adds to the set; so just one more ring is added.
  for (const int t : VRKRawCollint(around.GetNumbers()))
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t)) around.Add(neighbour);
  const double meanSize = AddUp(run, around.GetNumbers()).size / around.GetSize();
  struct Facet {
    VRKMathVector normal;
    double area = 0;
  };
  std::vector<Facet> facets;
  for (const int t : around) {
    Facet& facet = facets.emplace_back();
    facet.normal = run._GeoUtil.GetTriangleNormal(t, &facet.area);
  }
  const double noise = GetNormalNoise(run._DigitTol, meanSize);
  // Noise of 10 degrees allows a turn of 33; 5 degrees would give 16.5 and is raised to 20, and 20
  // would give 66 and is cut to 50.
  const double largestTurn = std::clamp(3.3 * noise, 20.0, 50.0);  // degrees
  const double sameFace = std::cos(largestTurn / VRKRadianToDegree);
  constexpr int kRounds = 4;
  FaceView view{run._GeoUtil.GetTriangleNormal(triangle), meanSize, {}};
  // Starts from the triangle's own normal, which noise may have turned, and moves to the mean of
  // the facets that agree with it, weighted by area. Each round chooses them anew about the last
  // mean.
  for (int round = 0; round < kRounds; ++round) {
    VRKMathVector sum;
    for (const Facet& facet : facets)
      if (Dot(facet.normal, view.normal) > sameFace) sum += facet.area * facet.normal;
    view.normal = sum.Normalized();
  }
  // The numbers count from 1 and the facets from 0, both in the order of the set.
  for (int i = 1; i <= around.GetSize(); ++i)
    if (Dot(facets[static_cast<std::size_t>(i) - 1].normal, view.normal) > sameFace)
      view.triangles.Append(around.GetNumbers()[i]);
  return run._FaceViews.Add({&triangle, 1}, std::move(view));
}

VRKMathVector GetNormalOfFace(ExpansionRun& run, int triangle) {
  return run.IsOfScan() ? GetFaceView(run, triangle).normal : GetShape(run, triangle).normal;
}

double GetSimilarity(double a, double b) {
  const auto [smaller, larger] = std::minmax(a, b);
  // Values of 2 and 8 give 5. Two zeros count as equal instead of being divided, while a single
  // zero gives 0.
  return larger > 0 ? 20 * smaller / larger : 20;
}

double CompareTriangles(ExpansionRun& run, int triangle1, int triangle2, double referenceAngle) {
  const TriangleShape first = GetShape(run, triangle1), second = GetShape(run, triangle2);
  const double size = GetSimilarity(first.size, second.size), area = GetSimilarity(first.area, second.area);
  constexpr double kSliver = 1;  // degrees
  const bool isFirstSliver = first.smallestAngle < kSliver, isSecondSliver = second.smallestAngle < kSliver;
  // Here just one of the two is a sliver, and their normals are left out of the score. Two slivers
  // are compared in full, like any other pair.
  if (isFirstSliver != isSecondSliver) {
    // A sliver among slivers says something about the mesh; a single one has no area to compare.
    const int sliver = isFirstSliver ? triangle1 : triangle2;
    const bool hasCompany = GrowBySimilarity(run, sliver, LikeSeed::InArea, 10, 2).Size() > 2;
    return hasCompany ? (area + size) / 2 : size;
  }
  // The best turn is the reference angle itself: with 10 degrees, turns of 5 and of 20 both score
  // 10. Without the lower limit of one degree, coplanar triangles would score 0 here instead of 2.
  const double turn = GetSimilarity(std::max(1.0, first.normal.AngleTo(second.normal)), referenceAngle);
  return (area + size + turn) / 3;
}

SizeSums AddUp(ExpansionRun& run, const VRKRawCollint& triangles) {
  SizeSums sums;
  for (const int triangle : triangles) {
    const TriangleShape shape = GetShape(run, triangle);
    sums.area += shape.area;
    sums.size += shape.size;
  }
  return sums;
}

VRKMathVector GetMeanNormal(ExpansionRun& run, const VRKRawCollint& triangles) {
  VRKMathVector sum;
  // Each triangle counts alike, whatever its area.
  for (const int triangle : triangles) sum += GetShape(run, triangle).normal;
  return sum.Normalized();
}
