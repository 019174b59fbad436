#include "growth_of_rounds/blend_spine.h"

#include "fillet_sections/border_lines.h"
#include "fillet_sections/radius_filter.h"
#include "growth_of_rounds/ball_path.h"
#include "math/polyline.h"
#include "mesh/mesh_copy.h"

namespace {

struct Station {
  double length = 0;  // of the path up to there
  SectionOnVertex section;
};

// The sections beside the path, one for each quarter of the radius: that whose centre is nearest to the
// ball's.
std::vector<Station> FindStations(const BallPath& path, const BallPlaces& places, double radius) {
  const BorderLines line({&path.centres, 1}, BorderLines::Ends::Open);
  std::vector<std::pair<double, int>> beside;  // length, vertex
  for (int v = 0; v < std::ssize(places); ++v) {
    if (!places[v].section) continue;
    const BorderLines::Closest closest = line.GetClosest(places[v].section->_Center);
    if (closest.distance <= radius / 2)
      beside.emplace_back(
          path.lengths[closest.segment] + path.centres[closest.segment].DistanceTo(closest.point), v);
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

// Sections are cut near the seed alone, and few on a coarse mesh. The path itself tells centres and axes of
// the rest.
void FillGaps(const BallPath& path, double radius, double step, std::vector<Station>& stations) {
  std::vector<Station> added;
  for (std::size_t i = 0; i + path.isClosed < path.centres.size(); ++i) {
    const double length = path.lengths[i];
    const bool isEnd = !path.isClosed && (i == 0 || i + 1 == path.centres.size());
    const auto isNear = [&](const Station& a) {
      return std::abs(a.length - length) < (isEnd ? step / 4 : step);
    };
    const auto next = std::ranges::upper_bound(stations, length, {}, &Station::length);
    if ((next != stations.end() && isNear(*next)) || (next != stations.begin() && isNear(*std::prev(next))) ||
        (!added.empty() && isNear(added.back())))
      continue;
    SectionOnVertex section;
    section._Radius = radius;
    section._Center = path.centres[i];
    section._Axis = (path.GetPoint(length + radius / 4) - path.GetPoint(length - radius / 4)).Normalized();
    added.push_back({length, std::move(section)});
  }
  std::ranges::move(added, std::back_inserter(stations));
  std::ranges::sort(stations, {}, &Station::length);
}

// By vertex of the blend's own mesh; null without one, or where it leans.
std::vector<const SectionOnVertex*> FindSections(const VRKPolyMeshCopyOper& copier, const VRKIPolyMesh& mesh,
                                                 const std::vector<SectionOnVertex>& sections) {
  const std::vector<char> isLeaning = FindLeaning(sections);
  std::vector<const SectionOnVertex*> byVertex(static_cast<std::size_t>(mesh.GetMaxVertexIndex()) + 1);
  for (std::size_t i = 0; i < sections.size(); ++i)
    if (const int v = copier.GetNewVertex(sections[i]._Vertex); v != 0 && !isLeaning[i])
      byVertex[v] = &sections[i];
  return byVertex;
}

// Sections that were cut one after the other, along nearly the whole path.
bool FollowPath(const std::vector<SectionOnVertex>& sections, const BallPath& path) {
  constexpr double kNearlyWhole = 0.8;
  if (!sections.front()._Points.empty()) return false;
  std::vector<VRKMathPoint> line;
  for (const SectionOnVertex& section : sections) line.push_back(section._Center);
  return GetPolylineLength(line) >= kNearlyWhole * path.GetLength();
}

// Those of a ring may have been cut on past the first one.
void EndAfterOneRound(double radius, std::vector<SectionOnVertex>& sections) {
  const VRKMathPoint first = sections[0]._Center;
  for (std::size_t i = 2; i < sections.size(); ++i) {
    const VRKMathPoint &before = sections[i - 1]._Center, &after = sections[i]._Center;
    const VRKMathVector along = sections[1]._Center - first;
    if (Dot(before - first, along) >= 0 || Dot(after - first, along) < 0 ||
        first.DistanceTo(ProjectOnSegment(first, before, after)) > radius / 2)
      continue;
    sections.resize(i);
    return;
  }
}

}  // namespace

void OrderSections(ExpansionRun& run, FilletRegion& blend) {
  if (run.IsOfScan() || blend.sections.empty()) return;
  VRKPolyMeshCopyOper copier;
  const VRKPolyPtr<VRKIPolyMesh> mesh = copier.Run(run._Mesh, blend.triangles);
  if (!mesh) return;
  const BallPlaces places = PlaceBalls(run, blend, *mesh, FindSections(copier, *mesh, blend.sections));
  const BallPath path = FindBallPath(*mesh, places, blend.radius);
  blend.isClosed = path.isClosed;
  if (blend.rounds.IsEmpty() && FollowPath(blend.sections, path)) {
    if (path.isClosed) EndAfterOneRound(blend.radius, blend.sections);
    return;
  }
  constexpr int kFewestSteps = 8;  // a ring may be much smaller than the ball
  std::vector<Station> stations = FindStations(path, places, blend.radius);
  const double step = run.IsNoisy() ? blend.radius : blend.radius / 2;
  FillGaps(path, blend.radius, std::min(step, path.GetLength() / kFewestSteps), stations);
  blend.sections.clear();
  for (Station& station : stations) blend.sections.push_back(std::move(station.section));
}
