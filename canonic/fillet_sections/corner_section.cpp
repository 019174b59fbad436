#include "fillet_sections/corner_section.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "fillet_sections/strip_section.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"

namespace {

// Undecided triangles round the vertex. Those that lean too much against the triangle are no part of the
// fillet.
std::vector<int> FindNearTriangles(GrowthRun& run, int triangle, int vertex) {
  std::vector<int> near;
  for (const int t : run.mesh.GetFacetNeighborsOfVertex(vertex)) {
    if (run.triangles[t] == TriangleState::Accepted || run.triangles[t] == TriangleState::Rejected) continue;
    if (run.IsSmooth(triangle, t))
      near.push_back(t);
    else
      run.triangles[t] = TriangleState::Rejected;
  }
  return near;
}

bool IsExpected(const GrowthRun& run, const SectionOnVertex& section) {
  return section._Radius > 0 && (run.radii.mean < 0 || run.IsNear(section, run.radiusBand));
}

// Three or four points always lie near some circle, also one through a long flat face or along a rim. Where
// triangles round the vertex lean against each other as the strips of a coarse round do, the narrower one
// tells the radius roughly; a section of so few points that is far wider shows none.
double GetLargestRadiusOfFewPoints(const GrowthRun& run, int vertex) {
  constexpr double kLeastTurn = VRKPI / 9, kMostTurn = VRKPI / 3;  // flatter, sharper edges tell nothing
  constexpr double kFarWider = 3;
  const std::span<const int> around = run.mesh.GetFacetNeighborsOfVertex(vertex);
  double smallest = VRKMathInfinite;
  for (const int t : around)
    for (const int neighbour : VRKTrianglesBeside(run.mesh, t)) {
      const double turn = run.normals[t].GetAngleTo(run.normals[neighbour]);
      const auto [a, b] = run.mesh.GetBar(t, neighbour);
      if (turn < kLeastTurn || turn > kMostTurn || (a != vertex && b != vertex)) continue;
      double area = 0;
      VRKFacetNormal(run.mesh.GetTrianglePositions(t), &area);
      const double height =
          2 * area / run.mesh.GetVertexPosition(a).DistanceTo(run.mesh.GetVertexPosition(b));
      smallest = std::min(smallest, height / turn);
    }
  return kFarWider * smallest;
}

// From another corner of the triangle.
template <class IsAllowed>
bool TakeSection(GrowthRun& run, int triangle, int vertex, IsAllowed&& isAllowed) {
  if (run.radii.mean < 0) return false;  // the seed's radii must be its own
  const VRKMathPoint p = run.mesh.GetVertexPosition(vertex);
  for (const int v : run.mesh.GetTriangle(triangle)) {
    if (!run.GetSection(v)) continue;
    const int cutAt = run.cutAt[run.sectionOfVertex[v] - 1];
    const SectionOnVertex& cut = *run.GetSection(cutAt);
    if (!isAllowed(cut, p.DistanceTo(run.mesh.GetVertexPosition(cutAt))) ||
        GetDistanceFromCircle(cut, p) > kOnCircle * cut._Radius)
      continue;
    FindNearTriangles(run, triangle, vertex);  // rejects those beyond a sharp edge
    run.Record(run.MoveAlong(cut, vertex), cutAt);
    return true;
  }
  return false;
}

}  // namespace

// Near the rim of the fillet the section may reach beyond it: then each of the near triangles is left out in
// turn, and at last all others.
SectionOnVertex FindSection(GrowthRun& run, int triangle, int vertex, bool takesDoubtful) {
  const std::vector<int> near = FindNearTriangles(run, triangle, vertex);
  std::vector<int> added;
  for (const int t : near)
    if (!run.isCrossed[t]) added.push_back(t);
  const auto findWith = [&](auto&& isCrossed) {
    for (const int t : added) run.isCrossed[t] = isCrossed(t);
    SectionOnVertex section = run.cutter.FindBest(vertex);
    for (const int t : added) run.isCrossed[t] = 0;
    return section;
  };
  std::optional<double> largestOfFew;  // asked only where a section has so few points
  const auto isExpected = [&](const SectionOnVertex& found) {
    constexpr std::size_t kFewPoints = 4;
    if (!IsExpected(run, found)) return false;
    if (takesDoubtful || found._Points.size() > kFewPoints) return true;
    if (!largestOfFew) largestOfFew = GetLargestRadiusOfFewPoints(run, vertex);
    return found._Radius <= *largestOfFew;
  };
  SectionOnVertex section = findWith([](int) { return true; });
  if (isExpected(section)) return section;
  if (section._Radius > 0)
    for (const int left : added) {
      if (left == triangle) continue;
      section = findWith([&](int t) { return t != left; });
      if (isExpected(section)) return section;
    }
  section = findWith([&](int t) { return t == triangle; });
  return isExpected(section) ? section : SectionOnVertex{};
}

// A section crosses the whole width of the band: on a fine mesh one for each vertex would cost far more than
// the mesh grows. So a vertex that lies on the circle of a section cut close by takes that one, moved along
// the fillet. It is always one that was cut, so that errors don't add up.
bool TakeSectionBeside(GrowthRun& run, int triangle, int vertex) {
  constexpr double kSpacing = 0.05;  // of the radius
  return TakeSection(run, triangle, vertex, [&](const SectionOnVertex& cut, double distance) {
    return distance <= kSpacing * cut._Radius;
  });
}

// Long triangles have corners at the ends of the fillet only. Where an end slants, or stands on other rows of
// corners than the far one, a section there crosses too little to show the circle.
bool Borrow(GrowthRun& run, int triangle, int vertex) {
  return IsLong(run.mesh.GetTrianglePositions(triangle)) &&
         TakeSection(run, triangle, vertex,
                     [&](const SectionOnVertex& cut, double) { return run.IsRight(&cut); });
}
