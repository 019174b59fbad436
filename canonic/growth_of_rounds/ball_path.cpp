#include "growth_of_rounds/ball_path.h"

#include <functional>
#include <queue>

#include "fillet_sections/border_lines.h"
#include "fillet_sections/vertex_normals.h"
#include "growth_of_rounds/rolling_ball.h"

namespace {

// On the ring or axis of the round that holds the corner. Where several meet, the nearest centre to the
// expected one counts.
std::optional<VRKMathPoint> FindCentreOnRounds(const FilletRegion& blend, const VRKIPolyMesh& mesh,
                                               int corner, const VRKMathPoint& expected) {
  const VRKMathPoint p = mesh.GetVertexPosition(corner);
  std::optional<VRKMathPoint> nearest;
  for (const int t : mesh.GetFacetNeighborsOfVertex(corner))
    for (const CanonicForm& round : blend.rounds.GetAt(blend.triangles[t])) {
      const VRKMathPoint centre = p - GetRadii(round).first * GetNormal(round, p);
      if (!nearest || centre.DistanceTo(expected) < nearest->DistanceTo(expected)) nearest = centre;
    }
  return nearest;
}

// The shortest paths of the ball from a vertex along the mesh. They lead nowhere across the round, and along
// the whole of a straight piece, however long its triangles are.
struct ShortestPaths {
  std::vector<double> lengths;  // by vertex; infinite where none leads
  std::vector<int> before;      // by vertex; 0 at the start
  int farthest = 0;             // vertex

  std::vector<VRKMathPoint> GetPath(const BallPlaces& places, int end) const {
    std::vector<VRKMathPoint> path;
    for (int v = end; v != 0; v = before[v]) path.push_back(places[v].centre);
    std::ranges::reverse(path);
    return path;
  }
};

// Dijkstra 1959. A step is left out unless it is free. The farthest vertex belongs to several triangles: a
// flat one that has joined the blend may have a corner far outside.
ShortestPaths FindPaths(const VRKIPolyMesh& mesh, const BallPlaces& places, int start,
                        const std::function<bool(int from, int to)>& isFree = {}) {
  ShortestPaths paths{std::vector<double>(places.size(), VRKMathInfinite), std::vector<int>(places.size()),
                      start};
  using Candidate = std::pair<double, int>;  // length, vertex
  std::priority_queue<Candidate, std::vector<Candidate>, std::greater<>> queue;
  paths.lengths[start] = 0;
  queue.emplace(0, start);
  VRKRawCollint neighbours;
  while (!queue.empty()) {
    const auto [length, v] = queue.top();
    queue.pop();
    if (length > paths.lengths[v]) continue;
    if (places[v].isOnRound || mesh.GetFacetNeighborsOfVertex(v).size() > 1) paths.farthest = v;
    mesh.GetVertexNeighborsOfVertex(v, neighbours);
    for (const int next : neighbours) {
      const double further = length + places[v].centre.DistanceTo(places[next].centre);
      if (further >= paths.lengths[next] || (isFree && !isFree(v, next))) continue;
      paths.lengths[next] = further;
      paths.before[next] = v;
      queue.emplace(further, next);
    }
  }
  return paths;
}

// Whether a line that comes back to its beginning leads round something, not along the path and back.
bool GoesRound(const std::vector<VRKMathPoint>& ring, double length, const std::vector<VRKMathPoint>& path,
               double radius) {
  const BorderLines line({&path, 1}, BorderLines::Ends::Open);
  const double apart = std::min(radius, length / 2) / 4;
  return std::ranges::any_of(ring,
                             [&](const VRKMathPoint& p) { return line.GetClosest(p).distance > apart; });
}

// Cut in the middle of the path from one end to the other, a ring still leads from one side of the cut to the
// other. That path, once round; empty where there is none.
std::vector<VRKMathPoint> FindRing(const VRKIPolyMesh& mesh, const BallPlaces& places,
                                   const ShortestPaths& paths, double radius) {
  const double length = paths.lengths[paths.farthest], half = length / 2;
  int after = paths.farthest;
  while (paths.lengths[paths.before[after]] > half) after = paths.before[after];
  const int before = paths.before[after];
  const auto getMiddle = [&](int from, int to) {
    const double share = (half - paths.lengths[from]) / (paths.lengths[to] - paths.lengths[from]);
    return Lerp(places[from].centre, places[to].centre, share);
  };
  const VRKMathPoint cut = getMiddle(before, after);
  // Vertices beside the cut may lead round it: then a wider cut tells. The other side of a thin ring is near.
  for (const double reach : {radius / 2, radius, 2 * radius, 4 * radius}) {
    const ShortestPaths round = FindPaths(mesh, places, after, [&](int from, int to) {
      const bool passesMiddle = (paths.lengths[from] > half) != (paths.lengths[to] > half);
      return !passesMiddle || getMiddle(from, to).DistanceTo(cut) > std::min(reach, length / 4);
    });
    if (round.lengths[before] == VRKMathInfinite) return {};
    if (round.lengths[before] <= length) continue;
    std::vector<VRKMathPoint> ring = round.GetPath(places, before);
    ring.push_back(ring.front());
    if (GoesRound(ring, round.lengths[before], paths.GetPath(places, paths.farthest), radius)) return ring;
  }
  return {};
}

}  // namespace

BallPlaces PlaceBalls(const ExpansionRun& run, const FilletRegion& blend, const VRKIPolyMesh& mesh,
                      const std::vector<const SectionOnVertex*>& sections) {
  const std::vector<VRKMathVector> normals = ComputeVertexNormals(mesh);
  const double height = FindSignedRadius(run, blend, run._SeedTriangle);
  BallPlaces places(sections.size());
  for (const int v : mesh.GetVertexIterator()) {
    const VRKMathPoint onNormal = mesh.GetVertexPosition(v) + height * normals[v];
    if (const auto centre = FindCentreOnRounds(blend, mesh, v, onNormal)) {
      places[v] = {*centre, true};
      continue;
    }
    places[v].centre = onNormal;
    if (!sections[v]) continue;
    const double deviation = sections[v]->_Center.DistanceTo(onNormal);
    if (deviation <= blend.radius / 2) places[v] = {sections[v]->_Center, false, sections[v], deviation};
  }
  return places;
}

BallPath::BallPath(std::vector<VRKMathPoint> line, bool closes) : centres(std::move(line)), isClosed(closes) {
  for (std::size_t i = 1; i < centres.size(); ++i)
    lengths.push_back(lengths.back() + centres[i - 1].DistanceTo(centres[i]));
}

VRKMathPoint BallPath::GetPoint(double length) const {
  const auto next = static_cast<std::size_t>(std::ranges::upper_bound(lengths, length) - lengths.begin());
  if (next == 0) return centres.front();
  if (next == centres.size()) return centres.back();
  return Lerp(centres[next - 1], centres[next],
              (length - lengths[next - 1]) / (lengths[next] - lengths[next - 1]));
}

BallPath FindBallPath(const VRKIPolyMesh& mesh, const BallPlaces& places, double radius) {
  const int start = FindPaths(mesh, places, 1).farthest;
  const ShortestPaths paths = FindPaths(mesh, places, start);
  if (paths.lengths[paths.farthest] > 0)
    if (std::vector<VRKMathPoint> ring = FindRing(mesh, places, paths, radius); !ring.empty())
      return {std::move(ring), true};
  return {paths.GetPath(places, paths.farthest), false};
}
