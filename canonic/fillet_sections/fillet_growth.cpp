#include "fillet_sections/fillet_growth.h"

#include <algorithm>
#include <cmath>

#include "fillet_sections/radius_filter.h"
#include "fillet_sections/strip_section.h"
#include "kernels/canonic_form.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/geo_util.h"
#include "mesh_tools/triangle_walk.h"
#include "system/output.h"

namespace {

// Differences from the seed's radius, as shares of it: accepted, accepted where a straight round has told the
// radius exactly, better replaced, right.
constexpr double kRadiusBand = 0.3, kBandOfStraight = 0.05, kDoubtful = 0.1, kRightRadius = 0.02;
constexpr double kAgreement = 0.05;    // of the radii at a seed, as a share of them
constexpr double kLargestRatio = 1.2;  // of a radius to the smallest one near: larger ones show flat faces
constexpr double kAlong = VRKPI / 8;
// Vertices nearer than this share of the radius to one with a section can do with that one.
constexpr double kSpacing = 0.05;
// Largest distances from a section's circle, as shares of its radius: of a seed's corners, of any others.
constexpr double kMeets = 0.0015, kOnCircle = 0.01;

// Angle between two lines, 0 … π/2.
double GetLineAngle(const VRKMathVector& a, const VRKMathVector& b) {
  const double angle = a.GetAngleTo(b);
  return std::min(angle, VRKPI - angle);
}

// From the circle of a section, moved along the fillet.
double GetDistanceFromCircle(const SectionOnVertex& section, const VRKMathPoint& p) {
  return GetDistance(CylinderValues{section._Center, section._Axis, section._Radius}, p);
}

double GetLargestDistanceFromCircle(const SectionOnVertex& section,
                                    const std::array<VRKMathPoint, 3>& corners) {
  double largest = 0;
  for (const VRKMathPoint& p : corners) largest = std::max(largest, GetDistanceFromCircle(section, p));
  return largest;
}

// Any three points lie on a circle, also one of a face and two of the strip beside it.
bool ShowsCircle(const std::vector<VRKMathPoint>& points) {
  constexpr double kMostUneven = 3;  // longest step by the shortest
  if (points.size() != 3) return points.size() > 3;
  const auto [shorter, longer] =
      std::minmax({points[0].DistanceTo(points[1]), points[1].DistanceTo(points[2])});
  return longer <= kMostUneven * shorter;
}

}  // namespace

FilletGrowth::FilletGrowth(const VRKIPolyMesh& mesh, bool keepsPoints)
    : m_Mesh(mesh),
      m_KeepsPoints(keepsPoints),
      m_Intersector(mesh, SectionMarch::Normals::OfSmoothTriangles),
      m_IsCrossed(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1),
      m_Normals(m_IsCrossed.size()),
      m_Triangles(m_IsCrossed.size()),
      m_Vertices(static_cast<std::size_t>(mesh.GetMaxVertexIndex()) + 1),
      m_SectionOfVertex(m_Vertices.size()),
      m_RadiusBand(kRadiusBand) {
  m_Intersector.march.SetRegion(&m_IsCrossed);
  m_Intersector.fewestPoints = 3;  // a ring of triangles gives no more
  // Vertices stand a little off their row where coordinates are rounded. The plane is bent to them: sections
  // through vertices tell the radius best, and on the last row of the region there are no others.
  m_Intersector.march.SetSnapping(0.03);
  // Reached on very fine bands only, where the sections grow longer with the number of triangles.
  m_Intersector.march.SetWorkLimit(50000000 + std::int64_t{1200} * mesh.GetNbTriangles());
  const VRKPolyGeoUtil geometry(mesh);
  for (const int t : mesh.GetTriangleIterator()) m_Normals[t] = geometry.GetTriangleNormal(t);
}

void FilletGrowth::Run(int seed) {
  if (TakeStraightRound(seed)) {
    m_RadiusBand = kBandOfStraight;
  } else {
    seed = ChooseSeed(seed);
    m_IsCrossed[seed] = 1;
    m_Triangles[seed] = TriangleState::InFront;
    Process(seed);
    CorrectSeed(seed);
  }
  if (!EndSeedWave()) return;
  for (std::vector<int> front = FindNextFront(); !front.empty(); front = FindNextFront()) {
    m_Accepted.clear();
    for (const int t : front) Process(t);
  }
}

// Of triangles round the axis of a section, radians. A slit narrower than the turn between two triangles of a
// round is none.
double FilletGrowth::GetTurnRound(const SectionOnVertex& section, const VRKRawCollint& triangles) const {
  const VRKMathPlane plane(section._Center, section._Axis);
  std::vector<double> turns;
  for (const int t : triangles)
    for (const VRKMathPoint& p : m_Mesh.GetTrianglePositions(t)) {
      double x = 0, y = 0;
      plane.Project(p, x, y);
      turns.push_back(std::atan2(y, x));
    }
  std::sort(turns.begin(), turns.end());
  double gap = turns.front() + 2 * VRKPI - turns.back();
  for (std::size_t i = 1; i < turns.size(); ++i) gap = std::max(gap, turns[i] - turns[i - 1]);
  return gap < kSmoothAngle ? 2 * VRKPI : 2 * VRKPI - gap;
}

// Along the fillet a straight round may go on in a bend. What lies beside its long sides is another face.
bool FilletGrowth::TakeStraightRound(int seed) {
  auto round = FindStraightRound(m_Mesh, seed);
  if (!round) return false;
  auto& [section, triangles] = *round;
  section._Angle = GetTurnRound(section, triangles);
  for (const int t : triangles) {
    m_IsCrossed[t] = 1;
    m_Triangles[t] = TriangleState::Accepted;
    m_Accepted.push_back(t);
    for (const int v : m_Mesh.GetTriangle(t))
      if (!GetSection(v)) Record(MoveAlong(section, v), v);
  }
  for (const int t : triangles)
    for (const int neighbour : VRKTrianglesBeside(m_Mesh, t)) {
      const auto [a, b] = m_Mesh.GetBar(t, neighbour);
      const VRKMathVector side = m_Mesh.GetVertexPosition(b) - m_Mesh.GetVertexPosition(a);
      if (m_Triangles[neighbour] != TriangleState::Accepted && GetLineAngle(side, section._Axis) < kAlong)
        m_Triangles[neighbour] = TriangleState::Rejected;
    }
  return true;
}

// Beside the rim of a round the sections mix it with the plane, and their radii differ; beside a border there
// may be none. Then a triangle round the seed whose radii agree better is the start, but not one of a much
// larger radius.
int FilletGrowth::ChooseSeed(int seed) {
  struct Candidate {
    int triangle;
    double radius, spread;
  };
  std::vector<Candidate> candidates;
  const auto offer = [&](int t, std::span<const SectionOnVertex> sections) {
    if (sections.size() < 3) return;
    const auto [smallest, largest] = std::ranges::minmax(::GetRadii(sections));
    candidates.push_back({t, smallest, (largest - smallest) / smallest});
  };
  const std::vector<SectionOnVertex> ofSeed = MeasureSections(seed);
  offer(seed, ofSeed);
  const std::array<int, 3> corners = m_Mesh.GetTriangle(seed);
  const auto isAtBorder = [&](int v) { return m_Mesh.IsBoundaryVertex(v); };
  const bool isAlone = candidates.empty() && std::ranges::none_of(corners, isAtBorder) &&
                       MeasureSections(seed, true).size() < 3;
  if (isAlone || (!candidates.empty() && candidates[0].spread <= kAgreement)) return seed;
  constexpr std::size_t kMostTrials = 30;  // at the tip of a fan
  std::vector<int> around;
  for (const int v : corners) {
    const std::span<const int> triangles = m_Mesh.GetFacetNeighborsOfVertex(v);
    for (std::size_t i = 0; i < triangles.size(); i += triangles.size() / kMostTrials + 1)
      if (triangles[i] != seed && IsSmooth(seed, triangles[i])) around.push_back(triangles[i]);
  }
  std::sort(around.begin(), around.end());
  around.erase(std::unique(around.begin(), around.end()), around.end());
  for (const int t : around) offer(t, MeasureSections(t));
  if (candidates.empty()) return seed;
  const double smallest = std::ranges::min_element(candidates, {}, &Candidate::radius)->radius;
  std::erase_if(candidates, [&](const Candidate& c) { return c.radius > kLargestRatio * smallest; });
  const Candidate best = *std::ranges::min_element(candidates, {}, &Candidate::spread);
  return best.spread > kAgreement && FindCommon(seed, ofSeed) ? seed : best.triangle;
}

// At the triangle's corners, as if it were the seed; fewer than three where a corner has no section, or only
// one that shows no radius.
std::vector<SectionOnVertex> FilletGrowth::MeasureSections(int triangle, bool takesDoubtful) {
  std::vector<SectionOnVertex> sections;
  m_IsCrossed[triangle] = 1;
  for (const int v : m_Mesh.GetTriangle(triangle)) {
    SectionOnVertex section = FindSection(triangle, v, takesDoubtful);
    if (section._Radius > 0) sections.push_back(std::move(section));
  }
  m_IsCrossed[triangle] = 0;
  std::fill(m_Triangles.begin(), m_Triangles.end(), TriangleState::Unknown);
  return sections;
}

bool FilletGrowth::IsSmooth(int triangle, int neighbour) const {
  return m_Normals[triangle].GetAngleTo(m_Normals[neighbour]) < kSmoothAngle;
}

void FilletGrowth::Process(int triangle) {
  TriangleState decision = TriangleState::Accepted;
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  for (int k = 0; k < 3; ++k) {
    const int vertex = corners[k];
    if (m_Vertices[vertex] == VertexState::HasSection) continue;
    if (m_Vertices[vertex] == VertexState::Rejected) {
      decision = TriangleState::Rejected;
      break;
    }
    if (TakeSectionBeside(triangle, vertex)) continue;
    SectionOnVertex section = FindSection(triangle, vertex);
    if (!IsNear(section, kDoubtful) && Borrow(triangle, vertex)) continue;
    if (section._Radius > 0)
      Record(std::move(section), vertex);
    else
      decision = HasToWait(triangle, k) ? TriangleState::Waiting : TriangleState::Rejected;
  }
  if (decision == TriangleState::Accepted && IsFlat(triangle)) decision = TriangleState::Rejected;
  m_Triangles[triangle] = decision;
  if (decision == TriangleState::Accepted) m_Accepted.push_back(triangle);
  if (decision != TriangleState::Rejected) m_IsCrossed[triangle] = 1;
}

// Of a triangle of the fillet the centres of the sections at the corners stand along a line, its spine. Those
// of a flat one, whose corners stand on the rims of fillets round it, keep its shape.
bool FilletGrowth::IsFlat(int triangle) const {
  constexpr double kFlat = 0.5;  // height as a share of the radius; smaller ones drown in errors
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  std::array<VRKMathPoint, 3> centres;
  for (int k = 0; k < 3; ++k) centres[k] = GetSection(corners[k])->_Center;
  return m_Radii.mean > 0 && VRKFacetSmallestHeight(centres) > kFlat * m_Radii.mean;
}

// A corner without a section waits while the region grows, up to three more trials, when it lies along the
// fillet from a corner that has one.
bool FilletGrowth::HasToWait(int triangle, int corner) {
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  VertexState& state = m_Vertices[corners[corner]];
  if (state == VertexState::Unknown) {
    m_Pending.push_back(triangle);
    const double angle = UseToWait(corners[corner], corners[(corner + 1) % 3], corners[(corner + 2) % 3]);
    if (m_IsSecondRound && angle < kAlong) m_Accepted.push_back(triangle);
    // On an open border it has too few triangles until the region has grown round it.
    const bool waits = angle < VRKPI / 4 || m_Mesh.IsBoundaryVertex(corners[corner]);
    state = waits ? VertexState::Waiting1 : VertexState::Rejected;
  } else {
    state = state == VertexState::Waiting1   ? VertexState::Waiting2
            : state == VertexState::Waiting2 ? VertexState::Waiting3
                                             : VertexState::Rejected;
  }
  return state != VertexState::Rejected;
}

// Angle between the fillet and the way to a vertex from one of the triangle's other two; of the ways along
// the fillet, below 45 degrees, the first. π/2 when there is none.
double FilletGrowth::UseToWait(int vertex, int next, int last) const {
  const SectionOnVertex *atNext = GetSection(next), *atLast = GetSection(last);
  const VRKMathPoint p = m_Mesh.GetVertexPosition(vertex);
  const VRKMathVector fromNext = p - m_Mesh.GetVertexPosition(next),
                      fromLast = p - m_Mesh.GetVertexPosition(last);
  std::vector<double> angles;
  if (atNext) angles.push_back(GetLineAngle(fromNext, atNext->_Axis));
  if (atLast) angles.push_back(GetLineAngle(fromLast, atLast->_Axis));
  if (atNext && atLast) {
    angles.push_back(GetLineAngle(fromNext, atLast->_Axis));
    angles.push_back(GetLineAngle(fromLast, atNext->_Axis));
  }
  const auto along = std::ranges::find_if(angles, [](double angle) { return angle < VRKPI / 4; });
  return along == angles.end() ? VRKPI / 2 : *along;
}

// Undecided triangles round the vertex. Those that lean too much against the triangle are no part of the
// fillet.
std::vector<int> FilletGrowth::FindNearTriangles(int triangle, int vertex) {
  std::vector<int> near;
  for (const int t : m_Mesh.GetFacetNeighborsOfVertex(vertex)) {
    if (m_Triangles[t] == TriangleState::Accepted || m_Triangles[t] == TriangleState::Rejected) continue;
    if (IsSmooth(triangle, t))
      near.push_back(t);
    else
      m_Triangles[t] = TriangleState::Rejected;
  }
  return near;
}

bool FilletGrowth::IsNear(const SectionOnVertex& section, double share) const {
  return std::abs(section._Radius - m_Radii.mean) <= share * m_Radii.mean;
}

bool FilletGrowth::IsExpected(const SectionOnVertex& section) const {
  return section._Radius > 0 && (m_Radii.mean < 0 || IsNear(section, m_RadiusBand));
}

// Three or four points always lie near some circle, also one through a long flat face or along a rim. Where
// triangles round the vertex lean against each other as the strips of a coarse round do, the narrower one
// tells the radius roughly; a section of so few points that is far wider shows none.
double FilletGrowth::GetLargestRadiusOfFewPoints(int vertex) const {
  constexpr double kLeastTurn = VRKPI / 9, kMostTurn = VRKPI / 3;  // flatter, sharper edges tell nothing
  constexpr double kFarWider = 3;
  const std::span<const int> around = m_Mesh.GetFacetNeighborsOfVertex(vertex);
  double smallest = VRKMathInfinite;
  for (const int t : around)
    for (const int neighbour : VRKTrianglesBeside(m_Mesh, t)) {
      const double turn = m_Normals[t].GetAngleTo(m_Normals[neighbour]);
      const auto [a, b] = m_Mesh.GetBar(t, neighbour);
      if (turn < kLeastTurn || turn > kMostTurn || (a != vertex && b != vertex)) continue;
      double area = 0;
      VRKFacetNormal(m_Mesh.GetTrianglePositions(t), &area);
      const double height = 2 * area / m_Mesh.GetVertexPosition(a).DistanceTo(m_Mesh.GetVertexPosition(b));
      smallest = std::min(smallest, height / turn);
    }
  return kFarWider * smallest;
}

// Near the rim of the fillet the section may reach beyond it: then each of the near triangles is left out in
// turn, and at last all others.
SectionOnVertex FilletGrowth::FindSection(int triangle, int vertex, bool takesDoubtful) {
  const std::vector<int> near = FindNearTriangles(triangle, vertex);
  std::vector<int> added;
  for (const int t : near)
    if (!m_IsCrossed[t]) added.push_back(t);
  const auto findWith = [&](auto&& isCrossed) {
    for (const int t : added) m_IsCrossed[t] = isCrossed(t);
    SectionOnVertex section = m_Intersector.FindBest(vertex);
    for (const int t : added) m_IsCrossed[t] = 0;
    return section;
  };
  std::optional<double> largestOfFew;  // asked only where a section has so few points
  const auto isExpected = [&](const SectionOnVertex& found) {
    constexpr std::size_t kFewPoints = 4;
    if (!IsExpected(found)) return false;
    if (takesDoubtful || found._Points.size() > kFewPoints) return true;
    if (!largestOfFew) largestOfFew = GetLargestRadiusOfFewPoints(vertex);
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
bool FilletGrowth::TakeSectionBeside(int triangle, int vertex) {
  return TakeSection(triangle, vertex, [&](const SectionOnVertex& cut, double distance) {
    return distance <= kSpacing * cut._Radius;
  });
}

// Long triangles have corners at the ends of the fillet only. Where an end slants, or stands on other rows of
// corners than the far one, a section there crosses too little to show the circle.
bool FilletGrowth::Borrow(int triangle, int vertex) {
  return IsLong(m_Mesh.GetTrianglePositions(triangle)) &&
         TakeSection(triangle, vertex, [&](const SectionOnVertex& cut, double) { return IsRight(&cut); });
}

// From another corner of the triangle.
template <class IsAllowed>
bool FilletGrowth::TakeSection(int triangle, int vertex, IsAllowed&& isAllowed) {
  if (m_Radii.mean < 0) return false;  // the seed's radii must be its own
  const VRKMathPoint p = m_Mesh.GetVertexPosition(vertex);
  for (const int v : m_Mesh.GetTriangle(triangle)) {
    if (!GetSection(v)) continue;
    const int cutAt = m_CutAt[m_SectionOfVertex[v] - 1];
    const SectionOnVertex& cut = *GetSection(cutAt);
    if (!isAllowed(cut, p.DistanceTo(m_Mesh.GetVertexPosition(cutAt))) ||
        GetDistanceFromCircle(cut, p) > kOnCircle * cut._Radius)
      continue;
    FindNearTriangles(triangle, vertex);  // rejects those beyond a sharp edge
    Record(MoveAlong(cut, vertex), cutAt);
    return true;
  }
  return false;
}

SectionOnVertex FilletGrowth::MoveAlong(SectionOnVertex section, int vertex) const {
  const VRKMathVector way = m_Mesh.GetVertexPosition(vertex) - m_Mesh.GetVertexPosition(section._Vertex);
  const VRKMathVector along = Dot(way, section._Axis) * section._Axis;
  section._Vertex = vertex;
  section._Center += along;
  for (VRKMathPoint& q : section._Points) q += along;
  return section;
}

void FilletGrowth::Record(SectionOnVertex section, int cutAt) {
  m_Turn = std::max(m_Turn, ShowsCircle(section._Points) ? section._Angle : 0);
  if (!m_KeepsPoints) section._Points = {};
  m_MeanFitError = (m_MeanFitError + section._FitError) / 2;
  m_SectionOfVertex[section._Vertex] = static_cast<int>(m_Sections.size()) + 1;
  m_Vertices[section._Vertex] = VertexState::HasSection;
  m_Sections.push_back(std::move(section));
  m_CutAt.push_back(cutAt);
}

// At a slanting end a section is cut askew: it has another radius, and its circle, moved along, misses the
// other corners of a long triangle. The one that counts there, too, meets all of them; it is the smallest of
// several. Null when there is none, or nothing to choose.
const SectionOnVertex* FilletGrowth::FindCommon(int triangle,
                                                std::span<const SectionOnVertex> sections) const {
  const std::array<VRKMathPoint, 3> corners = m_Mesh.GetTrianglePositions(triangle);
  if (sections.empty() || !IsLong(corners)) return nullptr;
  const double smallest = std::ranges::min_element(sections, {}, &SectionOnVertex::_Radius)->_Radius;
  const SectionOnVertex* common = nullptr;
  std::size_t nbMeeting = 0;
  for (const SectionOnVertex& section : sections) {
    if (GetLargestDistanceFromCircle(section, corners) > kMeets * smallest) continue;
    ++nbMeeting;
    if (section._Radius <= (common ? common->_Radius : kLargestRatio * smallest)) common = &section;
  }
  return nbMeeting < 3 ? common : nullptr;
}

void FilletGrowth::CorrectSeed(int seed) {
  const SectionOnVertex* found = FindCommon(seed, m_Sections);
  if (!found) return;
  const SectionOnVertex common = *found;
  for (const int v : m_Mesh.GetTriangle(seed)) {
    const SectionOnVertex* own = GetSection(v);
    if (!own)
      Record(MoveAlong(common, v), common._Vertex);
    else if (std::abs(own->_Radius - common._Radius) > kRightRadius * common._Radius)
      m_Sections[m_SectionOfVertex[v] - 1] = MoveAlong(common, v);
  }
  if (m_Triangles[seed] == TriangleState::Accepted) return;
  m_Triangles[seed] = TriangleState::Accepted;
  m_Accepted.push_back(seed);
}

// False when the growth ends here: without a section, or when an extreme radius stands out from a few that
// agree.
bool FilletGrowth::EndSeedWave() {
  const RadiusStatistics radii = RadiusStatistics::Measure(m_Sections);
  if (radii.count == 0) return false;
  m_Radii = {radii.mean, radii.smallest, radii.largest};
  const double furthest = std::max(radii.mean - radii.smallest, radii.largest - radii.mean);
  if (radii.IsWithin(3.5 / 1.1) && furthest > 0.1 * radii.mean) return false;
  VRKHVMOutput::GetOut() << " ****** Rayon moyen de la graine = " << radii.mean << "\n";
  m_Intersector.tolerance = radii.mean / 20;
  m_Intersector.march.SetReach(2 * (1 + m_RadiusBand) * radii.mean + m_Intersector.tolerance);
  return true;
}

std::vector<int> FilletGrowth::FindNextFront() {
  std::vector<int> front;
  const auto join = [&](int t) {
    m_Triangles[t] = TriangleState::InFront;
    front.push_back(t);
  };
  for (const int t : m_Accepted)
    for (const int neighbour : VRKTrianglesBeside(m_Mesh, t)) {
      const TriangleState state = m_Triangles[neighbour];
      if (state == TriangleState::Waiting || (state == TriangleState::Unknown && UseToCompute(t, neighbour)))
        join(neighbour);
    }
  if (!front.empty()) return front;
  m_IsSecondRound = true;
  for (const int t : std::exchange(m_Pending, {}))
    if (m_Triangles[t] == TriangleState::Waiting) join(t);
  return front;
}

namespace {

// Whether a point at some distance from a vertex with a section lies off the circle of that section, also
// when that is moved along a fillet that bends: by the angle `bend` per length.
bool IsBesideCircle(const SectionOnVertex& section, const VRKMathPoint& p, double distance, double bend) {
  const double radius = section._Radius, along = Dot(p - section._Center, section._Axis);
  // Sections of coarse triangles are less exact; a plane would lie off by four times as much.
  const double allowance =
      std::max(kOnCircle * radius, distance * distance / (8 * radius)) + bend * along * along / 2;
  return GetDistanceFromCircle(section, p) > allowance;
}

}  // namespace

// Sections of another radius lean, and the fillet soon leaves their circles.
bool FilletGrowth::IsRight(const SectionOnVertex* section) const {
  return section && IsNear(*section, kRightRadius);
}

// The smallest angle between the right sections at a triangle's corners, per distance of their centres; 0
// where these are at one place.
double FilletGrowth::GetBend(int triangle) const {
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  double bend = VRKMathInfinite;
  for (int k = 0; k < 3; ++k) {
    const SectionOnVertex *a = GetSection(corners[k]), *b = GetSection(corners[(k + 1) % 3]);
    const double distance = IsRight(a) && IsRight(b) ? a->_Center.DistanceTo(b->_Center) : 0;
    if (distance > kOnCircle * m_Radii.mean)
      bend = std::min(bend, GetLineAngle(a->_Axis, b->_Axis) / distance);
  }
  return bend < VRKMathInfinite ? bend : 0;
}

// Whether the neighbour of an accepted triangle may join. It is rejected for good where the surface leaves
// the fillet across its direction: beside the circle of a section, or beyond the fillet's width.
bool FilletGrowth::UseToCompute(int triangle, int neighbour) {
  const std::array<int, 2> edge = m_Mesh.GetBar(triangle, neighbour);
  const std::array sections{GetSection(edge[0]), GetSection(edge[1])};
  if (!sections[0] && !sections[1]) return false;
  if (!IsSmooth(triangle, neighbour)) return false;
  const std::array<int, 3> corners = m_Mesh.GetTriangle(neighbour);
  const int opposite = *std::ranges::find_if(corners, [&](int v) { return v != edge[0] && v != edge[1]; });
  const VRKMathPoint p = m_Mesh.GetVertexPosition(opposite);
  const double distance = std::min(p.DistanceTo(m_Mesh.GetVertexPosition(edge[0])),
                                   p.DistanceTo(m_Mesh.GetVertexPosition(edge[1])));
  const double bend = GetBend(triangle);
  for (const int i : {0, 1}) {
    const SectionOnVertex *section = sections[i], *other = sections[1 - i];
    if (!section) continue;
    const double angle = GetLineAngle(p - m_Mesh.GetVertexPosition(edge[i]), section->_Axis);
    const bool isBeside = angle >= VRKPI / 4 && IsBesideCircle(*section, p, distance, bend) &&
                          (IsRight(section) || !IsRight(other) || IsBesideCircle(*other, p, distance, bend));
    const bool isBeyondWidth = angle >= kAlong && distance > 2 * std::sqrt(2) * section->_Radius;
    if (!isBeside && !isBeyondWidth) continue;
    m_Triangles[neighbour] = TriangleState::Rejected;
    return false;
  }
  return true;
}

bool FilletGrowth::IsFillet() const {
  return m_Turn > VRKPI / 12 && std::ranges::count(m_Triangles, TriangleState::Accepted) > 0;
}

VRKRawCollint FilletGrowth::GetTriangles() const {
  VRKRawCollint triangles;
  for (const int t : m_Mesh.GetTriangleIterator())
    if (m_Triangles[t] == TriangleState::Accepted) triangles.Append(t);
  return triangles;
}
