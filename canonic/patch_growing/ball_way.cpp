#include "patch_growing/ball_way.h"

#include <functional>
#include <queue>

#include "fillet_sections/border_lines.h"
#include "fillet_sections/vertex_normals.h"
#include "patch_growing/blend_rounds.h"

namespace {

// On the ring or axis of the round that holds the corner. Others may pass through it across the surface: the
// nearest centre to the expected one counts.
std::optional<VRKMathPoint> FindCentreOnRounds(const std::vector<CanonicForm>& rounds,
                                               const VRKMathPoint& corner, const VRKMathPoint& expected) {
  constexpr double kOnRound = 1e-3;  // of its radius
  std::optional<VRKMathPoint> nearest;
  for (const CanonicForm& round : rounds) {
    const double radius = GetRadii(round).first;
    if (GetDistance(round, corner) > kOnRound * radius) continue;
    const VRKMathPoint centre = corner - radius * GetNormal(round, corner);
    if (!nearest || centre.DistanceTo(expected) < nearest->DistanceTo(expected)) nearest = centre;
  }
  return nearest;
}

// The shortest ways of the ball from a vertex along the mesh. They lead nowhere across the round, and along
// the whole of a straight piece, however long its triangles are.
struct ShortestWays {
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

// Dijkstra 1959. A step is left out unless it is free. The farthest vertex belongs to several triangles: a
// flat one that has joined the blend may have a corner far outside.
ShortestWays FindWays(const VRKIPolyMesh& mesh, const BallPlaces& places, int start,
                      const std::function<bool(int from, int to)>& isFree = {}) {
  ShortestWays ways{std::vector<double>(places.size(), VRKMathInfinite), std::vector<int>(places.size()),
                    start};
  using Candidate = std::pair<double, int>;  // length, vertex
  std::priority_queue<Candidate, std::vector<Candidate>, std::greater<>> queue;
  ways.lengths[start] = 0;
  queue.emplace(0, start);
  VRKRawCollint neighbours;
  while (!queue.empty()) {
    const auto [length, v] = queue.top();
    queue.pop();
    if (length > ways.lengths[v]) continue;
    if (places[v].isOnRound || mesh.GetFacetNeighborsOfVertex(v).size() > 1) ways.farthest = v;
    mesh.GetVertexNeighborsOfVertex(v, neighbours);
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

// Whether a line that comes back to its beginning leads round something, not along the way and back.
bool GoesRound(const std::vector<VRKMathPoint>& ring, double length, const std::vector<VRKMathPoint>& way,
               double radius) {
  const BorderLines line({&way, 1}, BorderLines::Ends::Open);
  const double apart = std::min(radius, length / 2) / 4;
  return std::ranges::any_of(ring,
                             [&](const VRKMathPoint& p) { return line.GetClosest(p).distance > apart; });
}

// Cut in the middle of the way from one end to the other, a ring still leads from one side of the cut to the
// other. That way, once round; empty where there is none.
std::vector<VRKMathPoint> FindRing(const VRKIPolyMesh& mesh, const BallPlaces& places,
                                   const ShortestWays& ways, double radius) {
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
  for (const double reach : {radius / 2, radius, 2 * radius, 4 * radius}) {
    const ShortestWays round = FindWays(mesh, places, after, [&](int from, int to) {
      const bool passesMiddle = (ways.lengths[from] > half) != (ways.lengths[to] > half);
      return !passesMiddle || getMiddle(from, to).DistanceTo(cut) > std::min(reach, length / 4);
    });
    if (round.lengths[before] == VRKMathInfinite) return {};
    if (round.lengths[before] <= length) continue;
    std::vector<VRKMathPoint> ring = round.GetWay(places, before);
    ring.push_back(ring.front());
    if (GoesRound(ring, round.lengths[before], ways.GetWay(places, ways.farthest), radius)) return ring;
  }
  return {};
}

}  // namespace

BallPlaces PlaceBalls(const ExpansionRun& run, const FilletRegion& blend, const VRKIPolyMesh& mesh,
                      const std::vector<const SectionOnVertex*>& sections) {
  const std::vector<VRKMathVector> normals = ComputeVertexNormals(mesh);
  const double height = FindWayToBall(run, blend, run._SeedTriangle);
  BallPlaces places(sections.size());
  for (const int v : mesh.GetVertexIterator()) {
    const VRKMathPoint corner = mesh.GetVertexPosition(v), onNormal = corner + height * normals[v];
    if (const auto centre = FindCentreOnRounds(blend.rounds, corner, onNormal)) {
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

BallWay::BallWay(std::vector<VRKMathPoint> line, bool closes) : centres(std::move(line)), isClosed(closes) {
  for (std::size_t i = 1; i < centres.size(); ++i)
    lengths.push_back(lengths.back() + centres[i - 1].DistanceTo(centres[i]));
}

VRKMathPoint BallWay::GetPoint(double length) const {
  const auto next = static_cast<std::size_t>(std::ranges::upper_bound(lengths, length) - lengths.begin());
  if (next == 0) return centres.front();
  if (next == centres.size()) return centres.back();
  return Lerp(centres[next - 1], centres[next],
              (length - lengths[next - 1]) / (lengths[next] - lengths[next - 1]));
}

BallWay FindBallWay(const VRKIPolyMesh& mesh, const BallPlaces& places, double radius) {
  const int start = FindWays(mesh, places, 1).farthest;
  const ShortestWays ways = FindWays(mesh, places, start);
  if (ways.lengths[ways.farthest] > 0)
    if (std::vector<VRKMathPoint> ring = FindRing(mesh, places, ways, radius); !ring.empty())
      return {std::move(ring), true};
  return {ways.GetWay(places, ways.farthest), false};
}
