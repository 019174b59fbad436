#include "patch_growing/blend_spine.h"

#include <functional>
#include <queue>

#include "fillet_sections/border_lines.h"
#include "fillet_sections/radius_filter.h"
#include "fillet_sections/vertex_normals.h"
#include "mesh/mesh_copy.h"

namespace {

// Where the centre of the ball stands when it touches a corner of the blend's triangles: one radius along the
// normal, or at the centre of the section there, which is more accurate.
struct BallPlace {
  VRKMathPoint centre;
  const SectionOnVertex* section = nullptr;  // null without one, or where it leans
  double deviation = 0;                      // of the section's centre from the normal
};
using BallPlaces = std::vector<BallPlace>;  // by vertex of the blend's own mesh

// To the side of the surface where the centres of the sections are.
BallPlaces PlaceBalls(const VRKIPolyMesh& blend, double radius,
                      const std::vector<const SectionOnVertex*>& sections) {
  const std::vector<VRKMathVector> normals = ComputeVertexNormals(blend);
  int nbAbove = 0;  // less those below
  for (const int v : blend.GetVertexIterator())
    if (sections[v])
      nbAbove += Dot(sections[v]->_Center - blend.GetVertexPosition(v), normals[v]) > 0 ? 1 : -1;
  const double height = nbAbove > 0 ? radius : -radius;
  BallPlaces places(sections.size());
  for (const int v : blend.GetVertexIterator()) {
    const VRKMathPoint onNormal = blend.GetVertexPosition(v) + height * normals[v];
    places[v].centre = onNormal;
    if (!sections[v]) continue;
    const double deviation = sections[v]->_Center.DistanceTo(onNormal);
    if (deviation <= radius / 2) places[v] = {sections[v]->_Center, sections[v], deviation};
  }
  return places;
}

// The shortest ways of the ball from a vertex along the mesh. They lead nowhere across the round, and along
// the whole of a straight piece, however long its triangles are.
struct BallWays {
  std::vector<double> lengths;  // by vertex; infinite where none leads
  std::vector<int> before;      // by vertex; 0 at the start
  int farthest = 0;             // vertex

  std::vector<VRKMathPoint> GetWay(const BallPlaces& places, int end) const {
    std::vector<VRKMathPoint> way;
    for (int v = end; v != 0; v = before[v]) way.push_back(places[v].centre);
    std::ranges::reverse(way);
    return way;
  }
};

// Dijkstra 1959. A step is left out unless it is free. The farthest vertex has a section, or lies among
// others without one: a single one may be the corner of a flat triangle that has joined the blend.
BallWays FindWays(const VRKIPolyMesh& blend, const BallPlaces& places, int start,
                  const std::function<bool(int from, int to)>& isFree = {}) {
  BallWays ways{std::vector<double>(places.size(), VRKMathInfinite), std::vector<int>(places.size()), start};
  using Candidate = std::pair<double, int>;  // length, vertex
  std::priority_queue<Candidate, std::vector<Candidate>, std::greater<>> queue;
  ways.lengths[start] = 0;
  queue.emplace(0, start);
  VRKRawCollint neighbours;
  while (!queue.empty()) {
    const auto [length, v] = queue.top();
    queue.pop();
    if (length > ways.lengths[v]) continue;
    if (places[v].section || !places[ways.before[v]].section) ways.farthest = v;
    blend.GetVertexNeighborsOfVertex(v, neighbours);
    for (const int next : neighbours) {
      const double further = length + places[v].centre.DistanceTo(places[next].centre);
      if (further >= ways.lengths[next] || (isFree && !isFree(v, next))) continue;
      ways.lengths[next] = further;
      ways.before[next] = v;
      queue.emplace(further, next);
    }
  }
  return ways;
}

struct SpineWay {
  SpineWay(std::vector<VRKMathPoint> line, bool closes) : centres(std::move(line)), isClosed(closes) {
    for (std::size_t i = 1; i < centres.size(); ++i)
      lengths.push_back(lengths.back() + centres[i - 1].DistanceTo(centres[i]));
  }
  std::vector<VRKMathPoint> centres;
  std::vector<double> lengths{0};  // up to each centre
  bool isClosed;
};

// Cut in the middle of the way from one end to the other, a ring still leads from one side of the cut to the
// other. That way, from the cut on; empty where there is none.
std::vector<VRKMathPoint> FindRing(const VRKIPolyMesh& blend, const BallPlaces& places, const BallWays& ways,
                                   double radius) {
  const double length = ways.lengths[ways.farthest], half = length / 2;
  int after = ways.farthest;
  while (ways.lengths[ways.before[after]] > half) after = ways.before[after];
  const int before = ways.before[after];
  const auto getMiddle = [&](int from, int to) {
    const double share = (half - ways.lengths[from]) / (ways.lengths[to] - ways.lengths[from]);
    return Lerp(places[from].centre, places[to].centre, share);
  };
  const VRKMathPoint cut = getMiddle(before, after);
  // Vertices beside the cut may lead round it: then a wider cut tells. The other side of a thin ring is near.
  for (const double reach : {radius / 2, radius}) {
    const BallWays round = FindWays(blend, places, after, [&](int from, int to) {
      const bool passesMiddle = (ways.lengths[from] > half) != (ways.lengths[to] > half);
      return !passesMiddle || getMiddle(from, to).DistanceTo(cut) > std::min(reach, length / 4);
    });
    if (round.lengths[before] == VRKMathInfinite) return {};
    if (round.lengths[before] <= length) continue;
    std::vector<VRKMathPoint> ring{cut};
    std::ranges::copy(round.GetWay(places, before), std::back_inserter(ring));
    return ring;
  }
  return {};
}

// From one end to the other, or once round a ring.
SpineWay FindSpineWay(const VRKIPolyMesh& blend, const BallPlaces& places, int anyVertex, double radius) {
  const int start = FindWays(blend, places, anyVertex).farthest;
  const BallWays ways = FindWays(blend, places, start);
  if (ways.lengths[ways.farthest] > 0)
    if (std::vector<VRKMathPoint> ring = FindRing(blend, places, ways, radius); !ring.empty())
      return {std::move(ring), true};
  return {ways.GetWay(places, ways.farthest), false};
}

struct Station {
  double length = 0;  // of the way up to there
  SectionOnVertex section;
};

// The sections beside the way, one for each quarter of the radius: that whose centre is nearest to the
// normal.
std::vector<Station> FindStations(const SpineWay& way, const BallPlaces& places, double radius) {
  const BorderLines line({&way.centres, 1});
  const auto isOnWay = [&](int segment) {  // not from the end to the beginning
    return way.isClosed || segment == 0 || segment + 1 < std::ssize(way.centres);
  };
  std::vector<std::pair<double, int>> beside;  // length, vertex
  for (int v = 0; v < std::ssize(places); ++v) {
    if (!places[v].section) continue;
    const BorderLines::Closest closest = line.GetClosest(places[v].centre, isOnWay);
    if (closest.distance <= radius / 2)
      beside.emplace_back(
          way.lengths[closest.segment] + way.centres[closest.segment].DistanceTo(closest.point), v);
  }
  std::ranges::sort(beside);
  std::vector<std::pair<double, int>> chosen;
  double first = -VRKMathInfinite;  // of a quarter
  for (const auto& [length, v] : beside)
    if (length - first >= radius / 4) {
      first = length;
      chosen.emplace_back(length, v);
    } else if (places[v].deviation < places[chosen.back().second].deviation) {
      chosen.back() = {length, v};
    }
  std::vector<Station> stations;
  for (const auto& [length, v] : chosen) stations.push_back({length, *places[v].section});
  return stations;
}

// Sections are cut near the seed alone. On a fine mesh the way itself tells centres and axes of the rest.
void FillGaps(const SpineWay& way, double radius, std::vector<Station>& stations) {
  const auto isNear = [&](const Station& a, double length) { return std::abs(a.length - length) < radius; };
  std::vector<Station> added;
  for (std::size_t i = 0; i < way.centres.size(); ++i) {
    const double length = way.lengths[i];
    const auto next = std::ranges::upper_bound(stations, length, {}, &Station::length);
    if ((next != stations.end() && isNear(*next, length)) ||
        (next != stations.begin() && isNear(*std::prev(next), length)) ||
        (!added.empty() && isNear(added.back(), length)))
      continue;
    const VRKMathVector along =
        way.centres[std::min(i + 1, way.centres.size() - 1)] - way.centres[i > 0 ? i - 1 : 0];
    SectionOnVertex section;
    section._Radius = radius;
    section._Center = way.centres[i];
    section._Axis = along.Normalized();
    added.push_back({length, std::move(section)});
  }
  std::ranges::move(added, std::back_inserter(stations));
  std::ranges::sort(stations, {}, &Station::length);
}

// By vertex of the blend's own mesh; null without one, or where it leans.
std::vector<const SectionOnVertex*> FindSections(const VRKPolyMeshCopyOper& copier, const VRKIPolyMesh& blend,
                                                 const std::vector<SectionOnVertex>& sections) {
  const std::vector<char> isLeaning = FindLeaning(sections);
  std::vector<const SectionOnVertex*> byVertex(static_cast<std::size_t>(blend.GetMaxVertexIndex()) + 1);
  for (std::size_t i = 0; i < sections.size(); ++i)
    if (const int v = copier.GetNewVertex(sections[i]._Vertex); v != 0 && !isLeaning[i])
      byVertex[v] = &sections[i];
  return byVertex;
}

}  // namespace

void OrderSections(ExpansionRun& run, FilletRegion& blend) {
  if (blend.sections.empty() || blend.sections.front()._Points.empty()) return;
  VRKPolyMeshCopyOper copier;
  const VRKPolyPtr<VRKIPolyMesh> mesh = copier.Run(run._Mesh, blend.triangles);
  if (!mesh) return;
  const std::vector<const SectionOnVertex*> sections = FindSections(copier, *mesh, blend.sections);
  const auto any = std::ranges::find_if(sections, [](const SectionOnVertex* s) { return s != nullptr; });
  std::vector<Station> stations;
  if (any != sections.end()) {
    const BallPlaces places = PlaceBalls(*mesh, blend.radius, sections);
    const SpineWay way = FindSpineWay(*mesh, places, static_cast<int>(any - sections.begin()), blend.radius);
    stations = FindStations(way, places, blend.radius);
    FillGaps(way, blend.radius, stations);
    blend.isClosed = way.isClosed;
  }
  blend.sections.clear();
  for (Station& station : stations) blend.sections.push_back(std::move(station.section));
}
