#include "fillet_sections/strip_section.h"

#include <algorithm>

#include "fillet_sections/conic_fit.h"
#include "fillet_sections/section_march.h"
#include "kernels/axis_across.h"
#include "kernels/form_measure.h"
#include "kernels/row_fit.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"

namespace {

double GetSideLength(const std::array<VRKMathPoint, 3>& corners, int side) {
  return corners[side].DistanceTo(corners[(side + 1) % 3]);
}

// The long sides that a way across the strips crosses, and the triangles before them with their normals.
struct Way {
  std::vector<int> triangles;
  std::vector<std::pair<VRKMathPoint, VRKMathVector>> sides;  // start and direction, not of unit length
  std::vector<VRKMathVector> normals;
};

// From a side of a triangle on over long triangles, as far as the surface is smooth.
Way CrossStrips(const VRKIPolyMesh& mesh, int triangle, int side) {
  constexpr std::size_t kMost = 100;
  Way way;
  while (way.sides.size() < kMost) {
    const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(triangle);
    way.sides.emplace_back(p[side], p[(side + 1) % 3] - p[side]);
    way.triangles.push_back(triangle);
    way.normals.push_back(VRKFacetNormal(p));
    const VRKTrianglesBeside beside(mesh, triangle, side);
    if (beside.end() - beside.begin() != 1) break;  // a border, or bodies that touch
    const int next = *beside.begin();
    const std::array<VRKMathPoint, 3> q = mesh.GetTrianglePositions(next);
    if (!IsLong(q) || way.normals.back().GetAngleTo(VRKFacetNormal(q)) >= kSmoothAngle) break;
    const std::array<int, 3> neighbours = mesh.GetTriangleNeighbors(next);
    const auto entered = static_cast<int>(std::ranges::find(neighbours, triangle) - neighbours.begin());
    const int second = (entered + 1) % 3, third = (entered + 2) % 3;
    side = GetSideLength(q, second) > GetSideLength(q, third) ? second : third;
    triangle = next;
  }
  return way;
}

// Triangles near the start tell the axis: farther ones may belong to other faces.
VRKMathVector FindAxis(const Way& before, const Way& after) {
  constexpr std::size_t kNear = 5;
  std::vector<VRKMathVector> normals;
  for (const Way* way : {&before, &after})
    normals.insert(normals.end(), way->normals.begin(),
                   way->normals.begin() + std::min(kNear, way->normals.size()));
  return FindAxisAcross(normals);
}

// The other long sides are diagonals of the strips.
void KeepLinesAlong(const VRKMathVector& axis, double width, Way& way) {
  constexpr double kParallel = 0.1;  // of the width of a strip
  std::erase_if(way.sides,
                [&](const auto& side) { return Cross(side.second, axis).Norm() >= kParallel * width; });
}

// Points in a row that lie on one circle.
struct Arc {
  std::span<const VRKMathPoint> points;
  VRKPolyP2D_ConicFit2D circle;
};

std::optional<Arc> FitArc(std::span<const VRKMathPoint> points, const VRKMathPlane& plane) {
  constexpr double kMostOff = 2e-4;   // of the radius
  constexpr double kLeastBulge = 10;  // errors; points of a flat face lie near wide circles
  const auto circle = VRKPolyP2D_ConicFit2D::Fit(points, plane);
  if (!circle || circle->errors.largest > kMostOff * circle->radius ||
      kLeastBulge * circle->errors.largest >
          points.front().SquareDistanceTo(points.back()) / (8 * circle->radius))
    return std::nullopt;
  return Arc{points, *circle};
}

// The longest arc through points on both sides of a place in their row. Beside a rim some of them belong to
// the next face, which is flatter: so it grows from the smallest circle.
std::optional<Arc> FindArc(std::span<const VRKMathPoint> points, std::size_t place,
                           const VRKMathPlane& plane) {
  constexpr std::size_t kFewest = 4;
  std::optional<Arc> arc;
  std::size_t first = 0, end = 0;
  for (std::size_t i = place > kFewest ? place - kFewest + 1 : 0; i < place; ++i) {
    if (i + kFewest <= place || i + kFewest > points.size()) continue;
    const auto found = FitArc(points.subspan(i, kFewest), plane);
    if (!found || (arc && found->circle.radius >= arc->circle.radius)) continue;
    arc = found;
    first = i;
    end = i + kFewest;
  }
  const auto grow = [&](std::size_t newFirst, std::size_t newEnd) {
    constexpr double kSameRadius = 1.1;  // ratio
    const auto longer = FitArc(points.subspan(newFirst, newEnd - newFirst), plane);
    if (!longer || longer->circle.radius > kSameRadius * arc->circle.radius) return false;
    arc = longer;
    return true;
  };
  if (!arc) return std::nullopt;
  while (first > 0 && grow(first - 1, end)) --first;
  while (end < points.size() && grow(first, end + 1)) ++end;
  return arc;
}

// By their places round the axis, which span less than a half turn.
void SortRound(const CylinderValues& cylinder, std::vector<VRKMathPoint>& corners) {
  const VRKMathVector zero = GetNormal(cylinder, corners[0]), quarter = Cross(cylinder.axis, zero);
  std::ranges::sort(corners, {}, [&](const VRKMathPoint& p) {
    const VRKMathVector outward = GetNormal(cylinder, p);
    return std::atan2(Dot(outward, quarter), Dot(outward, zero));
  });
}

// Whether corners that lie exactly on a cylinder tell it. Those of one flat strip lie on any that is wide
// enough, and those at two or three places round an axis on many, as do those of a wall and one strip on each
// side: most of the turn then lies between two neighbours.
bool TellCylinder(std::span<const VRKMathPoint> corners, const CylinderValues& cylinder) {
  constexpr double kLeastBulge = 100;   // errors
  constexpr double kWidestStep = 0.45;  // of the whole turn
  const double error = GetLargestDistance(cylinder, corners);
  if (error > kExactOfRadius * cylinder.radius) return false;
  double turn = 0, widest = 0;
  for (std::size_t i = 1; i < corners.size(); ++i) {
    const double step = GetNormal(cylinder, corners[i - 1]).GetAngleTo(GetNormal(cylinder, corners[i]));
    turn += step;
    widest = std::max(widest, step);
  }
  return widest < kWidestStep * turn && cylinder.radius * turn * turn / 8 > kLeastBulge * error;
}

// Through the triangle's first corner.
SectionOnVertex MakeSection(const VRKIPolyMesh& mesh, int triangle, const CylinderValues& cylinder,
                            std::span<const VRKMathPoint> points) {
  SectionOnVertex section;
  section._Vertex = mesh.GetTriangle(triangle)[0];
  const VRKMathPlane plane(mesh.GetVertexPosition(section._Vertex), cylinder.axis);
  section._FitError = GetLargestDistance(cylinder, points);
  section._Radius = cylinder.radius;
  section._Center = plane.Project(cylinder.point);
  section._Axis = plane.GetNormal();
  for (const VRKMathPoint& p : points) section._Points.push_back(plane.Project(p));
  return section;
}

// Long triangles of a straight round have normals square to its axis, or nearly so where its ends have
// different corners. Asked before a fit, which takes a hundred times as long.
bool TurnAboutOneAxis(std::span<const VRKMathVector> normals) {
  constexpr double kMostLean = 0.02;  // of the turn
  const VRKMathVector along = Cross(normals.front(), normals.back());
  return std::ranges::all_of(normals, [&](const VRKMathVector& normal) {
    return std::abs(Dot(normal, along)) <= kMostLean * along.SquareNorm();
  });
}

// Of triangles in a row across the strips, the seed among them, that have all corners exactly on a cylinder.
// Beside a rim some rows reach over it, and may lie on a wider one: the smallest counts.
std::optional<SectionOnVertex> FindSectionOfRow(const VRKIPolyMesh& mesh, const Way& before,
                                                const Way& after) {
  constexpr std::size_t kRow = 5;
  std::vector<int> row(before.triangles.rbegin(), before.triangles.rend());
  const std::size_t seed = row.size() - 1;
  row.insert(row.end(), after.triangles.begin() + 1, after.triangles.end());
  std::vector<VRKMathVector> normals(before.normals.rbegin(), before.normals.rend());
  normals.insert(normals.end(), after.normals.begin() + 1, after.normals.end());
  std::optional<CylinderValues> smallest;
  std::vector<VRKMathPoint> onSmallest;
  for (std::size_t i = seed < kRow ? 0 : seed - kRow + 1; i <= seed && i + kRow <= row.size(); ++i) {
    if (!TurnAboutOneAxis(std::span(normals).subspan(i, kRow))) continue;
    VRKRawCollint five;
    for (std::size_t k = i; k < i + kRow; ++k) five.Append(row[k]);
    const auto cylinder = FitCylinderToRow(mesh, five);
    if (!cylinder || (smallest && cylinder->radius >= smallest->radius)) continue;
    std::vector<VRKMathPoint> corners = GetPositions(mesh, GetVerticesOfFacets(mesh, five));
    SortRound(*cylinder, corners);
    if (!TellCylinder(corners, *cylinder)) continue;
    smallest = cylinder;
    onSmallest = std::move(corners);
  }
  if (!smallest) return std::nullopt;
  return MakeSection(mesh, row[seed], *smallest, onSmallest);
}

int GetShortestSide(const std::array<VRKMathPoint, 3>& corners) {
  return std::ranges::min({0, 1, 2}, {}, [&](int side) { return GetSideLength(corners, side); });
}

// The section of a straight round that is meshed in long strips: through the corners of a few triangles in a
// row that tell a cylinder exactly, else, as on rounded coordinates, through the lines between the strips.
// Sections cut at single corners would be spoiled where the round ends in a mitre. None when fewer than four
// lines lie on a cylinder.
std::optional<SectionOnVertex> FindSectionAcrossStrips(const VRKIPolyMesh& mesh, int triangle) {
  const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(triangle);
  if (!IsLong(corners)) return std::nullopt;
  const int shortest = GetShortestSide(corners);
  Way before = CrossStrips(mesh, triangle, (shortest + 1) % 3),
      after = CrossStrips(mesh, triangle, (shortest + 2) % 3);
  // Lines are better where coordinates are rounded, but show nothing where the ends have different corners.
  if (auto section = FindSectionOfRow(mesh, before, after)) return section;
  VRKMathVector axis = FindAxis(before, after), sum;
  for (Way* way : {&before, &after}) KeepLinesAlong(axis, VRKFacetSmallestHeight(corners), *way);
  // Long lines tell the axis more exactly than normals where coordinates are rounded.
  std::ranges::reverse(before.sides);
  const std::size_t place = before.sides.size();
  before.sides.insert(before.sides.end(), after.sides.begin(), after.sides.end());
  for (const auto& [start, way] : before.sides) sum += Dot(way, axis) > 0 ? way : -way;
  if (sum == VRKMathVector{}) return std::nullopt;
  const VRKMathPlane plane(corners[0], sum.Normalized());
  std::vector<VRKMathPoint> points;
  for (const auto& [start, way] : before.sides) points.push_back(plane.Project(start));

  const auto arc = FindArc(points, place, plane);
  if (!arc) return std::nullopt;
  return MakeSection(mesh, triangle, {arc->circle.centre, plane.GetNormal(), arc->circle.radius},
                     arc->points);
}

// Whether the surface bends more beyond a triangle's short end than a circle does across its long sides. So
// do the cells of a ring that are longer across its round than along it: there the circle runs round the
// ring. Much shorter triangles belong to a round in which this one ends.
bool BendsMoreBeyondEnd(const VRKIPolyMesh& mesh, int triangle, double radius) {
  constexpr double kAsLong = 0.8;
  const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(triangle);
  const int end = GetShortestSide(corners);
  const VRKMathVector area = VRKFacetDoubledArea(corners);
  return std::ranges::any_of(VRKTrianglesBeside(mesh, triangle, end), [&](int next) {
    const VRKMathVector nextArea = VRKFacetDoubledArea(mesh.GetTrianglePositions(next));
    const double turn = area.GetAngleTo(nextArea);
    return turn < kSmoothAngle && nextArea.Norm() > kAsLong * area.Norm() &&
           turn * radius > area.Norm() / GetSideLength(corners, end);
  });
}

}  // namespace

bool IsLong(const std::array<VRKMathPoint, 3>& p) {
  constexpr double kLong = 3;  // times as long as wide
  const double longest = std::max({GetSideLength(p, 0), GetSideLength(p, 1), GetSideLength(p, 2)});
  return longest > kLong * VRKFacetSmallestHeight(p);
}

std::optional<RoundOfStrips> FindRoundOfStrips(const VRKIPolyMesh& mesh, int triangle) {
  auto section = FindSectionAcrossStrips(mesh, triangle);
  if (!section) return std::nullopt;
  const CylinderValues cylinder{section->_Center, section->_Axis, section->_Radius};
  const bool isStraight = !BendsMoreBeyondEnd(mesh, triangle, cylinder.radius);
  const auto getNormal = [&](int t) { return VRKFacetNormal(mesh.GetTrianglePositions(t)); };
  VRKRawCollint triangles = VRKWalkTriangles(mesh, {triangle}, [&](int from, int to) {
    return getNormal(from).GetAngleTo(getNormal(to)) < kSmoothAngle &&
           GetLargestDistance(cylinder, mesh.GetTrianglePositions(to)) <=
               kOnStraightRound * cylinder.radius &&
           (isStraight || BendsMoreBeyondEnd(mesh, to, cylinder.radius));
  });
  return RoundOfStrips{std::move(*section), std::move(triangles), isStraight};
}
