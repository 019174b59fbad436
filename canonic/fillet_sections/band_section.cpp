/*
 * Cuts a triangle mesh with a plane, keeps the piece of the cut near a seed point and describes it
 * by a circle. ComputeSection leads: CutNear picks and trims one wire, GetCurvedPosition lifts its
 * points off the flat edges, WithoutRepeats thins them, and the least-squares circle then competes
 * with one through three points. Each cut spends from a shared budget of points, so the answer to
 * a call can depend on the calls before it. The functions that judge a finished section rely on
 * its stored points being in order, with the first repeated at the end of a closed one.
 */
#include "fillet_sections/band_section.h"

#include <algorithm>

#include "VRKPolySegm_Utilities.h"
#include "kernels/canonic_form.h"
#include "math/circle.h"
#include "math/curved_facets.h"
#include "math/polyline.h"
#include "mesh_tools/facet_sets.h"

namespace {

using Point = VRKPolyPlaneMeshIntersector::Point;

// The circle through the first, the middle and the last point; false when it is too large for them, or its
// radius is not between 0.1 and 1000.
bool FitCircleByThreePoints(std::span<const VRKMathPoint> points, SectionOnVertex& circle) {
  if (points.size() < 3) return false;
  const std::array chosen{points.front(), points[points.size() / 2], points.back()};
  const auto found = VRKMathSetOfPointsND::FindCircle(chosen, VRKMathInfinite);
  if (!found || found->radius >= 2 * GetBoxOfPoints(points).GetDiagonal() || found->radius <= 0.1 ||
      found->radius >= 1000)
    return false;
  circle._Radius = found->radius;
  circle._Center = found->centre;
  circle._Axis = Cross(found->direction1, found->direction2);
  // The circle passes through the three points themselves, so the error is taken at the middles of
  // the two chords. With radius 10 and a chord of 60 degrees the middle is 8.66 from the axis, an
  // error of 1.34.
  const CylinderValues cylinder{circle._Center, circle._Axis, circle._Radius};
  circle._FitError = 0;
  for (int i = 0; i < 2; ++i)
    circle._FitError = std::max(circle._FitError, GetDistance(cylinder, Lerp(chosen[i], chosen[i + 1], 0.5)));
  return true;
}

// The part of a line round its point nearest to the seed, up to turns of more than 130 degrees.
std::vector<Point> CutAtSharpTurns(std::vector<Point> line, const VRKMathPoint& seed) {
  // Needs a neighbour on both sides. The loops below ask only for points strictly between an end
  // and the start, and they keep the sharp point itself as the end of the part. The line must not
  // be empty.
  const auto isSharp = [&](std::size_t i) {
    const VRKMathVector before = line[i].position - line[i - 1].position;
    return before.AngleTo(line[i + 1].position - line[i].position) > 130;
  };
  const auto distance = [&](const Point& p) { return p.position.SquareDistanceTo(seed); };
  const std::size_t start = std::ranges::min_element(line, {}, distance) - line.begin();
  std::size_t first = start, last = start;
  while (first > 0 && (first == start || !isSharp(first))) --first;
  while (last + 1 < line.size() && (last == start || !isSharp(last))) ++last;
  return {line.begin() + first, line.begin() + last + 1};
}

double GetMeanStep(std::span<const VRKMathPoint> points) {
  return points.size() < 2 ? 0 : GetPolylineLength(points) / static_cast<double>(points.size() - 1);
}

// A plane through a vertex meets each of its edges beside it. The last point stays: it may close the section.
std::vector<VRKMathPoint> WithoutRepeats(std::span<const VRKMathPoint> points) {
  // Points at 0, 1, 1.01 and 2.01 have a mean step of 0.67, so the limit is 0.0335 and the point
  // at 1.01 goes. When all points coincide the limit is 0 and one is left.
  const double shortestStep = GetMeanStep(points) / 20;
  std::vector<VRKMathPoint> apart;
  for (const VRKMathPoint& p : points)
    if (apart.empty() || apart.back().DistanceTo(p) > shortestStep) apart.push_back(p);
  if (!apart.empty()) apart.back() = points.back();
  return apart;
}

}  // namespace

std::vector<Point> BandIntersector::CutNear(const VRKMathPlane& plane, const VRKMathPoint& seed) {
  // Tested before the cut, so one cut may overdraw the budget and the next is refused. All wires
  // are charged below, also those that are then dropped, since they cost time too.
  if (m_NbPointsLeft < 0) return {};
  std::vector<VRKPolyPlaneMeshIntersector::Wire> wires = m_Intersector.Intersect(plane, m_Mesh);
  for (const auto& wire : wires) m_NbPointsLeft -= std::ssize(wire.points);
  double nearest = VRKMathInfinite;
  VRKPolyPlaneMeshIntersector::Wire* found = nullptr;
  std::size_t start = 0;
  for (auto& wire : wires)
    for (std::size_t i = 0; i < wire.points.size(); ++i) {
      const double distance = wire.points[i].position.SquareDistanceTo(seed);
      if (distance >= nearest) continue;
      nearest = distance;
      found = &wire;
      start = i;
    }
  if (!found) return {};
  if (!found->closed) return CutAtSharpTurns(std::move(found->points), seed);
  // With c nearest to the seed, the loop a b c d becomes c d a b, and the repeated first point
  // makes it c d a b c.
  std::rotate(found->points.begin(), found->points.begin() + static_cast<std::ptrdiff_t>(start),
              found->points.end());
  found->points.push_back(found->points.front());
  return std::move(found->points);
}

VRKMathPoint BandIntersector::GetCurvedPosition(const Point& point) const {
  // A second vertex of 0 marks a point that sits on the first vertex, where there is no edge to
  // curve.
  if (point.vertex2 == 0) return point.position;
  const VRKMathPoint p = m_Mesh.GetVertexPosition(point.vertex1), q = m_Mesh.GetVertexPosition(point.vertex2);
  // The last argument is the share of the edge passed from the first vertex: 2 along an edge of 8
  // gives 0.25. Points left on the straight edges would lie off the rounded surface and falsify
  // the radius.
  return VRKPolyMathPNTriangleSurface::EvaluateEdge(p, q, m_Mesh.GetNormal(point.vertex1),
                                                    m_Mesh.GetNormal(point.vertex2),
                                                    p.DistanceTo(point.position) / p.DistanceTo(q));
}

BandIntersector::Cut BandIntersector::ComputeSection(const VRKMathPlane& plane, const VRKMathPoint& seed) {
  Cut cut;
  std::vector<VRKMathPoint> points;
  for (const Point& point : CutNear(plane, seed)) {
    const bool isAtSecond =
        point.vertex2 != 0 && m_Mesh.GetVertexPosition(point.vertex2).SquareDistanceTo(point.position) <=
                                  m_Mesh.GetVertexPosition(point.vertex1).SquareDistanceTo(point.position);
    // Filled before repeats are removed, so this list may be longer than the section's points and
    // must not be indexed along with them.
    cut.vertices.push_back(isAtSecond ? point.vertex2 : point.vertex1);
    points.push_back(GetCurvedPosition(point));
  }
  points = WithoutRepeats(points);
  SectionOnVertex& section = cut.section;
  section._Radius = section._FitError = 0;
  if (GetPolylineLength(points) < m_ShortestCut) return cut;
  // Writes into the section even when it returns false, which is how a refused cut still shows the
  // circle that was tried.
  cut.isAccepted = FitCircle(points, section);
  SectionOnVertex simple;
  if (FitCircleByThreePoints(points, simple)) {
    // A tenth of the radius lets each of the two chords span about 51 degrees, as 1 - cos(25.8°)
    // is 0.1.
    const bool isGood = simple._FitError <= simple._Radius / 10;
    if (!cut.isAccepted) {
      // An expected radius of 5 admits 4.5 to 5.5, whatever the error. Without one, only a section
      // of exactly three points can be rescued here.
      cut.isAccepted = m_ExpectedRadius > 0
                           ? std::abs(simple._Radius - m_ExpectedRadius) <= m_ExpectedRadius / 10
                           : points.size() == 3 && isGood;
      section = simple;
    } else if (isGood && simple._FitError < section._FitError) {
      section = simple;
    }
  }
  // Stored last, because taking over the simple circle replaces the whole section, points
  // included.
  section._Points = std::move(points);
  return cut;
}

bool FitCircle(std::span<const VRKMathPoint> points, SectionOnVertex& circle) {
  constexpr double kLargestRadius = 20;  // as a multiple of the length: the points turn by 3 degrees
  const auto fit = [](std::span<const VRKMathPoint> chosen, SectionOnVertex& c) {
    if (chosen.size() < 3) return false;
    // No chord is longer than twice the radius, so a sound radius is at least half the distance
    // from first to middle point; asking for a quarter leaves a margin.
    VRKPolySegm_Utilities::DetectBestCircle(chosen, c._Radius, c._Center, c._Axis, c._FitError);
    // Points along a line give a huge circle, or a tiny one between them.
    return c._Radius > chosen.front().DistanceTo(chosen[chosen.size() / 2]) / 4 &&
           c._Radius < kLargestRadius * GetPolylineLength(chosen);
  };
  if (!fit(points, circle)) return false;
  const auto distance = [&](const VRKMathPoint& p) {
    return GetDistance(CylinderValues{circle._Center, circle._Axis, circle._Radius}, p);
  };
  double sum = 0;
  for (const VRKMathPoint& p : points) sum += distance(p);
  // On a perfect circle all distances are about equal to their mean; without the small addition a
  // strict comparison would drop points at random.
  const double limit = sum / static_cast<double>(points.size()) + 1e-6 * circle._Radius;  // not by rounding
  std::vector<VRKMathPoint> near;
  for (const VRKMathPoint& p : points)
    if (distance(p) < limit) near.push_back(p);
  SectionOnVertex better;
  // Gaps inside the line are bridged by straight steps, so losing inner points hardly shortens it,
  // while losing the ends does. The second fit goes to its own variable, so the first circle
  // survives its failure.
  if (GetPolylineLength(near) > 0.75 * GetPolylineLength(points) && fit(near, better)) circle = better;
  return true;
}

bool GoesAllRound(const SectionOnVertex& section) {
  const std::vector<VRKMathPoint>& points = section._Points;
  // The smallest loop is a triangle, which has four points with the first one repeated.
  if (points.size() < 4) return false;
  return points.front().DistanceTo(points.back()) < GetMeanStep(points) / 2;
}

double ComputeSectionAngle(const SectionOnVertex& section) {
  if (GoesAllRound(section)) return 2 * VRKPI;
  const std::vector<VRKMathPoint>& points = section._Points;
  double angle = 0;
  for (std::size_t i = 1; i < points.size(); ++i)
    angle += (points[i - 1] - section._Center).GetAngleTo(points[i] - section._Center);
  return angle;
}
