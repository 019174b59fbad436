/*
 * Grows sets of triangles outwards from a seed, as a first guess at the face it lies on.
 * GrowFromSeed first estimates how much the mesh turns per triangle, then takes neighbours that
 * continue the region evenly, refusing foreign flat faces, odd edges and odd areas.
 * GrowBySimilarity compares with the seed's area or size instead, and also serves GrowFromSeed as
 * a probe. FindStart tries these rules in turn until one gives enough triangles. GrowRound and
 * RestartFromSeed are separate growths, by distance and by normals.
 */
#include "growth/seed_growths.h"

#include <queue>

#include "growth/flat_regions.h"
#include "growth/report_cpu.h"
#include "growth/triangle_shape.h"
#include "mesh_tools/triangle_walk.h"

namespace {

constexpr double kSharpEdge = 60;  // degrees

double GetTurn(ExpansionRun& run, int a, int b) {  // degrees
  return GetShape(run, a).normal.AngleTo(GetShape(run, b).normal);
}

// The two triangles must be neighbours, since the length is that of the edge they share.
double GetSharedEdgeLength(const VRKIPolyMesh& mesh, int a, int b) {
  const auto [from, to] = mesh.GetBar(a, b);
  return mesh.GetVertexPosition(from).DistanceTo(mesh.GetVertexPosition(to));
}

// A larger factor tolerates more: 2 asks for a similarity below 10, 5 for one below 4.
bool DifferByMoreThan(double factor, double a, double b) {
  return GetSimilarity(a, b) < 20 / factor;
}

// Among the neighbours in the set, the one from which the triangle goes on best; the first of equal ones.
struct Link {
  int triangle = 0;  // 0 = none
  double score = 0;
};
// Gives triangle 0 when no neighbour is in the set, so callers test for that before they use the
// link.
Link FindBestLink(ExpansionRun& run, const OrderedNumbers& set, int triangle, double referenceAngle) {
  Link best;
  for (const int neighbour : VRKTrianglesBeside(run._Mesh, triangle)) {
    if (!set.Contains(neighbour)) continue;
    const double score = CompareTriangles(run, triangle, neighbour, referenceAngle);
    if (best.triangle == 0 || score > best.score) best = {neighbour, score};
  }
  return best;
}

// Mean length of the edges that a growth has crossed. Long narrow triangles alternate between short and long
// edges, so an odd edge alone says nothing: only when size or area are odd as well.
class CrossedEdges {
 public:
  // Nothing is odd before the first edge is added. Callers add an edge only once its triangle is
  // accepted, so that refused ones do not shift the mean.
  bool IsOdd(ExpansionRun& run, int from, int to, double length, double factor) const {
    if (m_Count == 0 || !DifferByMoreThan(factor, m_Sum / m_Count, length)) return false;
    const TriangleShape a = GetShape(run, from), b = GetShape(run, to);
    return DifferByMoreThan(2, a.size, b.size) || DifferByMoreThan(2, a.area, b.area);
  }
  void Add(double length) {
    m_Sum += length;
    ++m_Count;
  }

 private:
  double m_Sum = 0;
  int m_Count = 0;
};

}  // namespace

// The turn to the best neighbour, at least 1, is a first guess. A short path of well matching
// triangles then replaces it by the smallest turn above 1 degree that it met. With turns of 0.2,
// 7.5 and 8 the result is 7.5; with none above 1 the first guess stays.
double EstimateReferenceAngle(ExpansionRun& run, int seed) {
  OrderedNumbers path;
  path.Add(seed);
  Link first;
  for (const int t : VRKTrianglesBeside(run._Mesh, seed)) {
    const double score = CompareTriangles(run, seed, t, 1);
    if (first.triangle == 0 || score > first.score) first = {t, score};
  }
  double reference = first.triangle != 0 ? std::max(1.0, GetTurn(run, seed, first.triangle)) : 1;

  // Tested before a triangle is added, so the path may reach 10, the seed included.
  constexpr int kLongestPath = 9;
  double smallest = VRKMathInfinite;
  OrderedNumbers candidates;
  for (const int t : VRKTrianglesBeside(run._Mesh, seed)) candidates.Add(t);
  // The candidates grow while they are read: each triangle taken proposes its best successor
  // outside the path.
  for (int i = 1; i <= candidates.GetSize() && path.GetSize() <= kLongestPath; ++i) {
    const int t = candidates.GetNumbers()[i];
    const Link link = FindBestLink(run, path, t, 1);
    if (link.triangle == 0 || !(link.score > 10)) continue;
    const double turn = GetTurn(run, link.triangle, t);
    if (!(turn < kSharpEdge)) continue;
    path.Add(t);
    // Turns up to 1 degree, as between the coplanar halves of one facet, would otherwise pull the
    // reference towards 0.
    if (turn > 1) smallest = std::min(smallest, turn);
    Link next;
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t)) {
      if (path.Contains(neighbour)) continue;
      const double score = CompareTriangles(run, t, neighbour, 1);
      if (next.triangle == 0 || score > next.score) next = {neighbour, score};
    }
    if (next.triangle != 0) candidates.Add(next.triangle);
  }
  if (std::isfinite(smallest)) reference = smallest;
  return reference;
}

namespace {

// The growths test their size before adding, hence the one triangle more. For scans the settings
// can lower this number but not raise it.
int GetMost(const ExpansionRun& run) {  // triangles, but for the last one
  return run.IsOfScan() ? std::min(kLargestStart, run._Settings.scan->maxNbTriangles) : kLargestStart;
}

// The growth from the seed, with the sums that its rules ask for.
struct Growth {
  OrderedNumbers region;
  double area = 0;
  CrossedEdges edges;

  double GetMeanArea() const { return area / region.GetSize(); }
  // For a triangle that is not in the region yet: the area is added without a check and would be
  // counted twice.
  void Take(ExpansionRun& run, int triangle) {
    region.Add(triangle);
    area += GetShape(run, triangle).area;
  }
};

// The triangle begins a flat face that is no part of a form made of many small triangles.
bool IsForeignFlat(const FlatRegion& flat, const Growth& growth, FlatRule rule) {
  // A flat face with a hole in it is foreign whatever its size.
  if (flat.nbBorders >= 2) return true;
  // Once part of the flat face was taken, the rest may follow.
  for (const int t : flat.triangles)
    if (growth.region.Contains(t)) return false;
  // Take a region of 3 triangles with area 3 and a flat face of 8 with area 8, both of mean 1.
  // ByMeanArea lets it in, as 2 is not below 1. ByArea refuses it because 3 < 8, provided
  // HasEqualArea finds neither 8 and 3 nor 2 and 1 equal.
  const double flatMean = flat.area / flat.triangles.Size(), mean = growth.GetMeanArea();
  if (rule == FlatRule::ByMeanArea) return 2 * mean < flatMean;
  return !HasEqualArea(flat.area, growth.area) && !HasEqualArea(2 * mean, flatMean) &&
         (growth.area < flat.area || 2 * mean < flatMean);
}

// Far larger or smaller than the triangles so far, and not the beginning of a zone of such triangles.
bool IsOddArea(ExpansionRun& run, int triangle, const Growth& growth) {
  if (!DifferByMoreThan(2, growth.GetMeanArea(), GetShape(run, growth.region.GetNumbers()[1]).area))
    return false;
  constexpr int kEnough = 20;
  // A probe of about 20 triangles is enough to judge the mean area around this one, and keeps the
  // cost of each test small.
  const VRKRawCollint alike = GrowBySimilarity(run, triangle, LikeSeed::InArea, 15, kEnough);
  // One or two alike make no zone. A larger zone passes only when its mean area has a similarity
  // of at least 10 to that of the region.
  return alike.Size() <= 2 || GetSimilarity(growth.GetMeanArea(), AddUp(run, alike).area / alike.Size()) < 10;
}

}  // namespace

VRKRawCollint GrowFromSeed(ExpansionRun& run, int seed, FlatRule rule) {
  const double reference = EstimateReferenceAngle(run, seed);
  OrderedNumbers foreign;
  Growth growth;
  growth.Take(run, seed);
  std::vector<int> front;
  const auto advance = [&](int triangle) {
    for (const int t : VRKTrianglesBeside(run._Mesh, triangle))
      if (!growth.region.Contains(t)) front.push_back(t);
  };
  advance(seed);
  const int most = GetMost(run);
  // The vector is a queue read by index, because advance appends to it and may move its storage. A
  // triangle can stand in it several times, once for each neighbour taken, so one refused for a
  // poor link gets another chance when the region has grown beside it.
  for (std::size_t i = 0; i < front.size() && growth.region.GetSize() <= most; ++i) {
    const int t = front[i];
    if (growth.region.Contains(t) || foreign.Contains(t)) continue;
    const Link link = FindBestLink(run, growth.region, t, reference);
    // Written as negations, so that a score or an angle that is not a number also refuses the
    // triangle.
    if (link.triangle == 0 || !(link.score > 10) || !(GetTurn(run, link.triangle, t) < kSharpEdge)) continue;
    // The second and third triangles skip the flat rules: the sums of one or two triangles are too
    // weak to compare with.
    if (growth.region.GetSize() > 2) {
      const FlatRegion& flat = GetFlatRegion(run, t);
      if (IsForeignFlat(flat, growth, rule)) {
        // The whole flat face is refused at once, so its other triangles are skipped without a new
        // test.
        foreign.Add(flat.triangles);
        continue;
      }
    }
    const double edge = GetSharedEdgeLength(run._Mesh, t, link.triangle);
    if (growth.edges.IsOdd(run, link.triangle, t, edge, 3) || IsOddArea(run, t, growth)) continue;
    growth.edges.Add(edge);
    growth.Take(run, t);
    advance(t);
  }
  return growth.region.GetNumbers();
}

// Values are compared with the seed's and not with those of the last triangle, so that they cannot
// drift away in small steps. The result may hold one triangle more than maxCount.
VRKRawCollint GrowBySimilarity(ExpansionRun& run, int seed, LikeSeed measure, double minScore, int maxCount) {
  const auto getValue = [&](int triangle) {
    const TriangleShape shape = GetShape(run, triangle);
    return measure == LikeSeed::InArea ? shape.area : shape.size;
  };
  const double seedValue = getValue(seed);
  OrderedNumbers region, setAside;
  region.Add(seed);
  CrossedEdges edges;
  std::vector<int> front;
  const auto advance = [&](int triangle) {
    for (const int t : VRKTrianglesBeside(run._Mesh, triangle))
      if (!region.Contains(t)) front.push_back(t);
  };
  advance(seed);
  const int most = std::min(maxCount, GetMost(run));
  for (std::size_t i = 0; i < front.size() && region.GetSize() <= most; ++i) {
    const int t = front[i];
    if (region.Contains(t) || setAside.Contains(t)) continue;
    const double value = getValue(t);
    if (!(GetSimilarity(value, seedValue) > minScore)) continue;
    const FlatRegion& flat = GetFlatRegion(run, t);
    if (flat.nbBorders > 1) setAside.Add(flat.triangles);
    int nearest = 0;  // the neighbour in the region that is most like it
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t))
      if (region.Contains(neighbour) && (nearest == 0 || GetSimilarity(getValue(neighbour), value) >
                                                             GetSimilarity(getValue(nearest), value)))
        nearest = neighbour;
    if (nearest == 0 || GetTurn(run, nearest, t) > kSharpEdge) continue;
    const double edge = GetSharedEdgeLength(run._Mesh, t, nearest);
    // Laxer than in GrowFromSeed: the edge counts as different below a similarity of 4, there
    // below about 6.7.
    if (edges.IsOdd(run, nearest, t, edge, 5)) continue;
    edges.Add(edge);
    region.Add(t);
    advance(t);
  }
  return region.GetNumbers();
}

VRKRawCollint GrowRound(ExpansionRun& run, int seed, int count, double largestTurn) {
  return GrowRound(run, seed, count, [&](int from, int to) {
    return GetNormalOfFace(run, from).AngleTo(GetNormalOfFace(run, to)) < largestTurn;
  });
}

VRKRawCollint GrowRound(const ExpansionRun& run, int seed, int count,
                        const std::function<bool(int, int)>& goesOn) {
  const auto getCentre = [&](int t) { return VRKFacetCentroid(run._Mesh.GetTrianglePositions(t)); };
  const VRKMathPoint centre = getCentre(seed);
  using Candidate = std::pair<double, int>;  // squared distance from the seed; triangle
  // With std::greater the nearest triangle is on top; the default order would give the farthest.
  // Equal distances go by the lower number.
  std::priority_queue<Candidate, std::vector<Candidate>, std::greater<>> front;
  OrderedNumbers region, met;
  front.emplace(0, seed);
  met.Add(seed);
  while (!front.empty() && region.GetSize() < count) {
    const int t = front.top().second;
    front.pop();
    region.Add(t);
    // The order matters: a neighbour refused over this edge must not be marked as met, since it
    // may still be reached over another one. Once met, it enters the front a single time.
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t))
      if (goesOn(t, neighbour) && met.Add(neighbour))
        front.emplace(getCentre(neighbour).SquareDistanceTo(centre), neighbour);
  }
  return region.GetNumbers();
}

VRKRawCollint RestartFromSeed(ExpansionRun& run, int seed) {
  double largestTurn = 0;  // from the seed to a neighbour
  for (const int t : VRKTrianglesBeside(run._Mesh, seed))
    if (const double turn = GetTurn(run, seed, t); turn <= kSharpEdge)
      largestTurn = std::max(largestTurn, turn);
  const auto isLikeSeed = [&](int t) {
    return GetTurn(run, seed, t) <= 1.1 * largestTurn &&
           HasSimilarSize(GetShape(run, t).size, GetShape(run, seed).size);
  };
  return VRKWalkTriangles(run._Mesh, {seed}, isLikeSeed, kLargestStart);
}

// Each attempt replaces the one before, even if it finds less. The last test also includes
// equality: a first growth of exactly 4 triangles skips the second and third attempts but still
// goes to the one by size.
VRKRawCollint FindStart(ExpansionRun& run) {
  constexpr int kEnough = 4;
  const VRKechTimer timer;
  VRKRawCollint triangles = GrowFromSeed(run, run._SeedTriangle, FlatRule::ByArea);
  if (triangles.Size() < kEnough) triangles = GrowFromSeed(run, run._SeedTriangle, FlatRule::ByMeanArea);
  if (triangles.Size() < kEnough) triangles = GrowBySimilarity(run, run._SeedTriangle, LikeSeed::InArea, 15);
  if (triangles.Size() <= kEnough) triangles = GrowBySimilarity(run, run._SeedTriangle, LikeSeed::InSize, 15);
  ReportCPU(" CPU Pour ExpandFunction = ", timer);
  return triangles;
}
