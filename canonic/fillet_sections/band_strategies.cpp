#include <algorithm>

#include "fillet_sections/fillet_band.h"
#include "kernels/median.h"
#include "kernels/sample.h"
#include "math/polyline.h"
#include "mesh_tools/geodesic.h"
#include "system/output.h"

namespace {

using Sections = std::vector<SectionOnVertex>;

// Cuts across a band from a vertex: the plane holds its normal and the way to a point of the border.
struct VertexCut {
  int vertex = 0;
  const char* warning = nullptr;                // when the vertex has no normal
  std::function<bool(int segment)> isAdmitted;  // of the border's segments; empty = all
};

// Towards the border, and where one border goes all round, across that way too: its nearest part may be an
// end of the band. The smaller circle comes first.
Sections CutTowardsBorder(const FilletBand& band, BandIntersector& intersector, const VertexCut& start) {
  const VRKMathPoint p = band.mesh.GetVertexPosition(start.vertex);
  const BorderLines::Closest closest = band.borderLines->GetClosest(p, start.isAdmitted);
  const VRKMathVector normal = band.mesh.GetNormal(start.vertex);
  const VRKMathVector across = (closest.point - p).Normalized();
  if (normal == VRKMathVector{}) VRKHVMOutput::GetOut() << start.warning << "\n";
  if (closest.distance == VRKMathInfinite || Cross(normal, across).SquareNorm() < 1e-6) return {};
  Sections sections;
  const auto cutWith = [&](const VRKMathPlane& plane, const VRKMathPoint& seed) {
    BandIntersector::Cut cut = intersector.ComputeSection(plane, seed);
    if (cut.isAccepted) sections.push_back(std::move(cut.section));
  };
  cutWith({p, across, normal}, closest.point);
  if (sections.empty() || band.borders.size() == 1) cutWith({p, across}, p);
  std::ranges::stable_sort(sections, {}, &SectionOnVertex::_Radius);
  return sections;
}

// The smaller circles of all vertices, or the larger ones.
struct CirclesOfSize {
  std::vector<double> radii, nbPoints, turns;

  void Add(const SectionOnVertex& section) {
    radii.push_back(section._Radius);
    nbPoints.push_back(static_cast<double>(section._Points.size()));
    turns.push_back(GetPolylineLength(section._Points) / section._Radius);
  }
  double GetSpread() const {  // of the radii, as a share of them
    const double median = GetMedian(radii);
    return GetMedian(GetDeviations(radii, median)) / median;
  }
};

// The ball that rolls along a band has one radius. Mostly the smaller circles are its, but crowned and
// waisted bodies are narrower than it: their own circles differ from place to place. So do those of a round
// that widens along a bend, but there the larger ones are not equal either. Few points tell little, and so do
// arcs that hardly go further round than the larger ones: their radii may differ by noise alone.
bool IsBallOfLargerCircles(std::span<const Sections> cuts) {
  constexpr double kMoreClosely = 3, kFurther = 1.5, kFewPoints = 5;
  constexpr double kOneRadius = 0.01, kEqual = 1e-6;  // spread of the ball's radii, and by rounding
  CirclesOfSize smaller, larger;
  for (const Sections& sections : cuts) {
    if (sections.empty()) continue;
    smaller.Add(sections.front());
    larger.Add(sections.back());
  }
  const double nbPoints = GetMedian(smaller.nbPoints), spread = larger.GetSpread();
  const bool isMeasured = smaller.radii.size() > kFewPoints && nbPoints > kFewPoints &&
                          GetMedian(larger.nbPoints) <= nbPoints &&
                          kFurther * GetMedian(larger.turns) <= GetMedian(smaller.turns);
  return isMeasured && spread < kOneRadius && kMoreClosely * std::max(spread, kEqual) <= smaller.GetSpread();
}

// From each inner vertex to the nearest border, and from each vertex of the first border to the other one.
std::vector<VertexCut> FindStarts(const FilletBand& band) {
  std::vector<VertexCut> starts;
  for (const int v : band.mesh.GetVertexIterator())
    if (!band.vertices[v].isOnBorder) starts.push_back({v, " _Normals_V[i] non definie ! 2035", {}});
  const int size = static_cast<int>(band.borders[0].size());
  const auto isOnOther = [size](int segment) { return segment >= size; };
  if (band.borders.size() == 2)
    for (const int v : band.borders[0])
      starts.push_back({v, " _Normals_V[iv-1] non definie ! 2124", isOnOther});
  // On a large band the rest is reached from these.
  constexpr std::size_t kMostStarts = 10000;
  return TakeAtMost(kMostStarts, starts);
}

Sections CutFromVertices(FilletBand& band) {
  const std::vector<VertexCut> starts = FindStarts(band);
  std::optional<bool> isLarger;  // as soon as it is known, only these circles are kept
  const auto cutFrom = [&](const std::vector<VertexCut>& some) {
    return CutInParallel(band.intersectors, static_cast<int>(some.size()), [&](BandIntersector& own, int i) {
      Sections sections = CutTowardsBorder(band, own, some[i]);
      if (isLarger && sections.size() > 1) sections.erase(*isLarger ? sections.begin() : sections.end() - 1);
      return sections;
    });
  };
  // Both circles of all vertices of a large band may take a gigabyte: there a part of them tells.
  constexpr std::size_t kMany = 5000;
  if (starts.size() > kMany) isLarger = IsBallOfLargerCircles(cutFrom(TakeAtMost(kMany / 10, starts)));
  auto cuts = cutFrom(starts);
  if (!isLarger) isLarger = IsBallOfLargerCircles(cuts);
  Sections sections;
  for (std::size_t i = 0; i < cuts.size(); ++i) {
    if (cuts[i].empty()) continue;
    sections.push_back(std::move(*isLarger ? cuts[i].back() : cuts[i].front()));
    band.Record(starts[i].vertex, sections.back());
  }
  return sections;
}

// Eleven planes across an edge, evenly spaced along it. The best section is that of both ends.
Sections CutAcrossEdge(FilletBand& band, int a, int b) {
  const VRKMathPoint p = band.mesh.GetVertexPosition(a), q = band.mesh.GetVertexPosition(b);
  Sections sections;
  double best = VRKMathInfinite;
  for (int i = 0; i <= 10; ++i) {
    const VRKMathPoint origin = Lerp(p, q, i / 10.0);
    const BandIntersector::Cut cut = band.intersectors[0].ComputeSection({origin, q - p}, origin);
    if (!cut.isAccepted) continue;
    sections.push_back(cut.section);
    if (cut.section._FitError >= best) continue;
    best = cut.section._FitError;
    band.Record(a, cut.section);
    band.Record(b, cut.section);
  }
  return sections;
}

VRKRawCollint FindShortestWayAcross(const FilletBand& band) {
  std::vector<char> isOnSecond(band.vertices.size());
  for (const int v : band.borders[1]) isOnSecond[v] = 1;
  VRKPolyMeshGeodesicOperator paths(band.mesh);
  VRKRawCollint shortest;
  paths.SetStartExtremities(band.borders[0]);
  if (paths.RunToNearest([&](int v) { return isOnSecond[v] != 0; }) == 0) paths.GetShortestPath(shortest);
  return shortest;
}

// Along the shortest way from one end of a tube to the other, across it.
Sections CutAlongTube(FilletBand& band) {
  const VRKRawCollint way = FindShortestWayAcross(band);
  if (way.Size() == 2) return CutAcrossEdge(band, way[1], way[2]);
  Sections sections;
  for (int i = 1; i <= way.Size(); ++i) {
    const VRKMathPoint p = band.mesh.GetVertexPosition(way[i]);
    const VRKMathVector along = band.mesh.GetVertexPosition(way[std::min(i + 1, way.Size())]) -
                                band.mesh.GetVertexPosition(way[std::max(i - 1, 1)]);
    if (along == VRKMathVector{}) {  // vertices at one place
      VRKHVMOutput::GetOut() << " ATTENTION : DIRECTION NULLE ???? BUG BUG \n";
      continue;
    }
    const BandIntersector::Cut cut = band.intersectors[0].ComputeSection({p, along}, p);
    if (!cut.isAccepted) continue;
    sections.push_back(cut.section);
    band.Record(way[i], cut.section);
  }
  return sections;
}

// Without inner vertices: across the longest border edge when it has at most one rival, else through every
// border edge.
Sections CutFromBorderEdges(FilletBand& band) {
  const std::vector<int>& border = band.borders[0];
  const std::vector<VRKMathPoint>& points = band.borderPoints[0];
  std::vector<double> squares;
  for (std::size_t i = 0; i + 1 < points.size(); ++i)
    squares.push_back(points[i].SquareDistanceTo(points[i + 1]));
  const auto longest = std::ranges::max_element(squares);
  const auto isLong = [&](double square) { return square > *longest / 2; };
  if (std::ranges::count_if(squares, isLong) < 3) {
    const auto i = longest - squares.begin();
    return CutAcrossEdge(band, border[i], border[i + 1]);
  }
  Sections sections;
  for (std::size_t i = 0; i + 1 < border.size(); ++i) {
    const int t = band.mesh.GetEdgeTrianglePair(border[i], border[i + 1])[0];
    VRKMathPoint centre;
    VRKMathVector normal;
    band.operData.GetTriangleCenter(t, centre);
    band.operData.GetFacetNormal(t, normal);
    const VRKMathVector edge = points[i + 1] - points[i];
    if (Cross(normal, edge).SquareNorm() < 1e-6) continue;
    const BandIntersector::Cut cut = band.intersectors[0].ComputeSection({centre, edge, normal}, centre);
    if (!cut.isAccepted) continue;
    sections.push_back(cut.section);
    band.Record(border[i], cut.section);
  }
  return sections;
}

}  // namespace

std::vector<SectionOnVertex> CutFirstSections(FilletBand& band) {
  if (IsClosedBand(band)) return CutAlongTube(band);
  for (const int v : band.mesh.GetVertexIterator())
    if (!band.vertices[v].isOnBorder) return CutFromVertices(band);
  return CutFromBorderEdges(band);
}
