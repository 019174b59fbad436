/*
 * Splits the triangles of a mesh into two lists of triangle numbers. Each triangle is reduced to
 * its centre, the centres are projected onto a plane aligned with their smallest rectangle, and
 * two lines sort them into four quarters. The smoothed normals then decide which two adjoining
 * quarters go together. Centres are held by position from 0 and triangles are numbered from 1, so
 * the order of the centres must stay that of the triangle numbers throughout.
 */
#include "mesh_attributes/cut_in_two.h"

#include <array>
#include <optional>

#include "VRKPolySegm_Utilities.h"
#include "mesh/facet_geometry.h"
#include "system/output.h"

namespace {

using Quarters = std::array<VRKRawCollint, 4>;  // by (u, v): low low, high low, low high, high high

std::vector<VRKMathPoint> TriangleCentres(const VRKIPolyMesh& mesh) {
  std::vector<VRKMathPoint> centres;
  centres.reserve(static_cast<std::size_t>(mesh.GetNbTriangles()));
  for (const int triangle : mesh.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(triangle);
    centres.push_back(VRKFacetCentroid(p));
  }
  return centres;
}

// The mean plane with its axes along the sides of the smallest rectangle round the points.
std::optional<VRKMathPlane> PlaneAlongRectangle(std::span<const VRKMathPoint> points) {
  VRKMathPlane plane;
  if (VRKPolySegm_Utilities::ComputeMeanPlane_P(points, plane, true) != 0) {
    VRKHVMOutput::GetOut() << " ERROR In ComputeMeanPlane_P  \n";
    return std::nullopt;
  }
  VRKMathPoint c1, c2, c3, c4;
  VRKPolySegm_Utilities::ReajustPlane(plane, points, c1, c2, c3, c4, 0.0);
  VRKMathPlane turned;
  if (turned.Set(c1, c2, c3)) return turned;
  // All centres on one line: the rectangle has no width and no plane of its own.
  const bool alongFirstSide = c1.DistanceTo(c2) >= c1.DistanceTo(c3);
  // The longer side gives the line's direction, as the other may have no length. The cross product
  // with the mean normal supplies a second axis at right angles to it.
  const VRKMathVector along = alongFirstSide ? c2 - c1 : c3 - c1;
  return VRKMathPlane(c1, along, Cross(plane.GetNormal(), along));
}

Quarters DivideInQuarters(std::span<const VRKMathPoint> centres, const VRKMathPlane& plane,
                          int imposedTriangle) {
  std::vector<VRKMathPoint2D> uv(centres.size());
  VRKMathBox2D box;
  for (std::size_t i = 0; i < centres.size(); ++i) {
    plane.Project(centres[i], uv[i].x, uv[i].y);
    box.AddInside(uv[i]);
  }
  const VRKMathVector2D size = box.GetHighLimit() - box.GetLowLimit();
  VRKMathPoint2D middle = box.GetLowLimit() + size / 2;
  // This comes before the imposed triangle is looked up, so that its centre is flattened too and
  // all points still compare equal in y.
  if (size.y <= 1e-9 * size.x)  // one line: rounding must not deal its points out to both sides
    for (VRKMathPoint2D& p : uv) p.y = middle.y;
  if (imposedTriangle > 0) {
    VRKHVMOutput::GetOut() << "Imposed Facet for cutting " << imposedTriangle << "\n";
    // The number must not exceed that of the triangles; 0 or less keeps the middle lines.
    middle = uv[imposedTriangle - 1];
  }
  Quarters quarters;
  // A centre on a dividing line counts as high, so an imposed triangle itself falls in quarter 3.
  // With the middle at (5, 4), a centre at (7, 2) gives 1 + 0, quarter 1.
  for (std::size_t i = 0; i < uv.size(); ++i)
    quarters[(uv[i].x < middle.x ? 0 : 1) + (uv[i].y < middle.y ? 0 : 2)].Append(static_cast<int>(i) + 1);
  return quarters;
}

// The two neighbouring quarters whose mean directions differ least; equal ones keep the earlier pair.
std::optional<std::array<int, 2>> FindClosestPair(const Quarters& quarters, const SmoothedNormals& normals) {
  std::array<VRKMathVector, 4> directions;
  // The sums need no scaling to unit length, because only the angle between them is used.
  for (int i = 0; i < 4; ++i)
    for (const int triangle : quarters[i]) directions[i] += normals.GetWithNeighbours(triangle, 2);

  std::optional<std::array<int, 2>> closest;
  double smallest = 180;
  // The diagonal pairs 0, 3 and 1, 2 are left out, as those quarters touch only at the middle
  // point. For angles of 30, 12, 12 and 40 the pair 0, 2 wins.
  for (const std::array<int, 2>& pair :
       {std::array{0, 1}, std::array{0, 2}, std::array{1, 3}, std::array{2, 3}}) {
    if (quarters[pair[0]].Size() == 0 || quarters[pair[1]].Size() == 0) continue;
    const double angle = directions[pair[0]].AngleTo(directions[pair[1]]);
    if (angle < smallest - kAngleRounding) {
      smallest = angle;
      closest = pair;
    }
  }
  return closest;
}

}  // namespace

std::vector<VRKRawCollint> CuttingOnePatch(const VRKIPolyMesh& mesh, const SmoothedNormals& normals,
                                           int imposedTriangle) {
  const std::vector<VRKMathPoint> centres = TriangleCentres(mesh);
  const std::optional<VRKMathPlane> plane = PlaneAlongRectangle(centres);
  if (!plane) return {};
  const Quarters quarters = DivideInQuarters(centres, *plane, imposedTriangle);
  const auto pair = FindClosestPair(quarters, normals);
  if (!pair) {
    VRKHVMOutput::GetOut() << " On n'a pas trouve de solution ? \n";
    return {};
  }
  std::vector<VRKRawCollint> halves(2);
  for (const int quarter : *pair) halves[0].Append(quarters[quarter]);
  // Every triangle ends up in exactly one of the two lists; the second is empty when both
  // remaining quarters are.
  for (int quarter = 0; quarter < 4; ++quarter)
    if (quarter != (*pair)[0] && quarter != (*pair)[1]) halves[1].Append(quarters[quarter]);
  return halves;
}
