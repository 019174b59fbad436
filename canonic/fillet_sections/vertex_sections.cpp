#include "fillet_sections/vertex_sections.h"

#include <algorithm>

#include "VRKPolyP2D_UtilKTW.h"
#include "fillet_sections/conic_fit.h"
#include "math/polyline.h"

namespace {

constexpr int kNbDirections = 8;
constexpr double kSmallestStep = 2.5 / VRKRadianToDegree;
constexpr double kSameRadius = 0.05;  // relative difference

// Numbers the points of segments in the order in which they appear.
struct NumberedPoints {
  NumberedPoints(const SectionMarch& march, const std::vector<SectionSegment>& segments)
      : numbers(static_cast<int>(segments.size()) + 1) {
    for (const SectionSegment& segment : segments)
      for (const SectionPoint& point : segment)
        if (numbers.Insert(point.place, static_cast<int>(points.size()) + 1))
          points.push_back(march.GetPosition(point));
  }
  VRKHTable_K_D<std::pair<int, int>, int> numbers;
  std::vector<VRKMathPoint> points;
};

struct SectionCircle {
  double radius, error;  // the error is that of the farthest point
  std::span<const VRKMathPoint> points;
  bool isThroughVertices;  // else some points stand on edges, whose curves are estimates

  // How far the arc, a shallow one, rises above its chord. A leaning section is longer, but no higher.
  double GetRise() const {
    double squareChord = 0;
    for (const VRKMathPoint& p : points)
      for (const VRKMathPoint& q : points) squareChord = std::max(squareChord, p.SquareDistanceTo(q));
    return squareChord / (8 * radius);
  }
};

bool RunsThroughVertices(const std::vector<SectionSegment>& segments) {
  return std::ranges::all_of(segments, [](const SectionSegment& segment) {
    return segment[0].place.second == 0 && segment[1].place.second == 0;
  });
}

// A section that leans is larger: one smaller by 5 percent wins, among those of about the same radius the one
// nearer to its circle. Three points always lie on a circle: then rounding decides nothing, but the radius.
// And where triangles are wider than long, leaning sections end so soon that only one that rises as high
// tells its radius. On long triangles of a curved round they rise higher, along the curve: so that does not
// count against a section through vertices.
bool IsBetter(const SectionCircle& a, const SectionCircle& b) {
  if (a.points.size() == 3 && b.points.size() == 3 && !(a.isThroughVertices && b.isThroughVertices)) {
    const double asHigh = a.isThroughVertices == b.isThroughVertices ? 1.5 : 1.1;
    const double rise = a.GetRise(), otherRise = b.GetRise();
    if (rise > asHigh * otherRise && a.isThroughVertices >= b.isThroughVertices) return true;
    if (otherRise > asHigh * rise && b.isThroughVertices >= a.isThroughVertices) return false;
  }
  const double shrinkage = (b.radius - a.radius) / b.radius, rounding = 1e-6 * b.radius;
  if (std::abs(shrinkage) >= kSameRadius) return shrinkage > kSameRadius;
  if (std::abs(a.error - b.error) > rounding) return a.error < b.error;
  return shrinkage > 0;
}

// Points from the vertex to its nearest neighbour: the short edges of a round run across it, and a plane
// along them meets the vertices beside, which counts on its rim. Zero with fewer than three neighbours.
VRKMathVector GetShortestEdge(const VRKIPolyMesh& mesh, int vertex) {
  VRKRawCollint neighbours;
  mesh.GetVertexNeighborsOfVertex(vertex, neighbours);
  if (neighbours.Size() <= 2) return {};
  const VRKMathPoint p = mesh.GetVertexPosition(vertex);
  VRKMathVector shortest{VRKMathInfinite, 0, 0};
  for (const int v : neighbours) {
    const VRKMathVector edge = mesh.GetVertexPosition(v) - p;
    if (edge.SquareNorm() < shortest.SquareNorm()) shortest = edge;
  }
  return shortest;
}

// A unit vector across the normal and the direction; across the normal alone when these are parallel.
VRKMathVector GetAcross(const VRKMathVector& normal, const VRKMathVector& direction) {
  const VRKMathVector across = Cross(normal, direction.Normalized());
  return across.Norm() > 1e-9 ? across.Normalized() : VRKMathPlane({}, normal).GetFirstDirection();
}

// The direction of the edge that runs most across the shortest one, for rounds whose long edges do; across
// the shortest edge when there is none within 15 degrees of that.
VRKMathVector GetOtherDirection(const VRKIPolyMesh& mesh, int vertex, const VRKMathVector& normal,
                                const VRKMathVector& across) {
  VRKRawCollint neighbours;
  mesh.GetVertexNeighborsOfVertex(vertex, neighbours);
  const VRKMathPoint p = mesh.GetVertexPosition(vertex);
  VRKMathVector best = across;
  double largest = std::cos(VRKPI / 12);
  for (const int v : neighbours) {
    const VRKMathVector edge = mesh.GetVertexPosition(v) - p;
    const VRKMathVector direction = (edge - Dot(edge, normal) * normal).Normalized();
    const double cosine = Dot(direction, across);
    if (std::abs(cosine) <= largest) continue;
    largest = std::abs(cosine);
    best = cosine < 0 ? -direction : direction;
  }
  return best;
}

}  // namespace

std::vector<VRKMathPoint> VertexSections::GetPoints() const {
  return NumberedPoints(march, segments).points;
}

int VertexSections::GetContours(std::vector<VRKMathPoint>& points, VRKRawCollint& contours) const {
  NumberedPoints numbered(march, segments);
  std::vector<std::pair<int, int>> sides;  // an edge in the plane comes from both of its triangles
  for (const SectionSegment& segment : segments)
    sides.push_back(
        std::minmax({numbered.numbers.Locate(segment[0].place), numbered.numbers.Locate(segment[1].place)}));
  std::sort(sides.begin(), sides.end());
  sides.erase(std::unique(sides.begin(), sides.end()), sides.end());
  std::vector<StructBarresOfFreeEdges> bars;
  for (const auto& [a, b] : sides) bars.insert(bars.end(), {{a, b}, {b, a}});
  points = std::move(numbered.points);
  VRKRawCollint positions;
  return VRKPolyP2D_UtilKTW(&march.GetMesh()).ComputeContourOnBarres(bars, contours, positions);
}

bool VertexSections::MeasureAngle(const VRKMathPoint& centre, const VRKMathVector& axis, double radius,
                                  double& angle, std::vector<VRKMathPoint>& points) const {
  std::vector<VRKMathPoint> all;
  VRKRawCollint contours;
  if (GetContours(all, contours) < 0 || contours.Size() == 0) return false;
  points.clear();
  const int size = contours.Locate(-1) - 1;
  for (int i = 1; i <= size; ++i) points.push_back(all[contours[i] - 1]);
  if (contours[1] == contours[size]) {
    angle = 2 * VRKPI;
    return true;
  }
  // The arc lies on the side that agrees with the length.
  angle = (points.front() - centre).GetAngleTo(points.back() - centre, axis);
  if ((angle < VRKPI) != (GetPolylineLength(points) < VRKPI * radius)) angle = 2 * VRKPI - angle;
  return true;
}

SectionOnVertex VertexSections::FindBest(int vertex) {
  SectionOnVertex best;
  best._Axis = {0, 0, 1};
  const VRKMathPoint p = march.GetMesh().GetVertexPosition(vertex);
  const VRKMathVector normal = march.GetNormal(vertex), edge = GetShortestEdge(march.GetMesh(), vertex);
  if (normal == VRKMathVector{} || edge == VRKMathVector{}) return best;
  const VRKMathVector across = GetAcross(normal, edge), w = Cross(across, normal);
  // Sections that run through vertices tell the radius best.
  const VRKMathVector u = GetOtherDirection(march.GetMesh(), vertex, normal, across);

  std::vector<SectionSegment> bestSegments;
  const auto takeIfBest = [&](const VRKMathPlane& plane) {
    Cut(plane, vertex);
    std::vector<VRKMathPoint> points = GetPoints();
    if (std::ssize(points) < fewestPoints) return false;
    const auto circle = VRKPolyP2D_ConicFit2D::Fit(points, plane);
    if (!circle || circle->errors.largest > tolerance) return false;
    const SectionCircle found{circle->radius, circle->errors.largest, points, RunsThroughVertices(segments)};
    if (best._Radius > 0 &&
        !IsBetter(found, {best._Radius, best._FitError, best._Points, RunsThroughVertices(bestSegments)}))
      return false;
    best._Radius = circle->radius;
    best._FitError = circle->errors.largest;
    best._Center = circle->centre;
    best._Axis = plane.GetNormal();
    best._Points = std::move(points);
    bestSegments = segments;
    return true;
  };

  double start = 0, step = VRKPI / kNbDirections, radiusBefore = 1e30;
  while (true) {
    double bestAngle = -1;
    for (int k = 0; k < kNbDirections; ++k) {
      const double angle = start + k * step;
      if (takeIfBest({p, Cross(normal, w * std::cos(angle) + u * std::sin(angle))})) bestAngle = angle;
    }
    if (bestAngle < 0 || step < kSmallestStep || best._Radius > radiusBefore) break;
    radiusBefore = best._Radius;
    start = bestAngle - step;
    step = 2 * step / kNbDirections;
  }
  if (best._Radius < 0) return best;
  best._Vertex = vertex;
  segments = std::move(bestSegments);
  MeasureAngle(best._Center, best._Axis, best._Radius, best._Angle, best._Points);
  return best;
}
