/*
 * Gathers connected triangles of one plane into regions, on demand. GetFlatRegion looks in the
 * run's store first, and only an unknown triangle becomes the seed of a new region, so the order
 * of the questions decides how a nearly flat area is divided. The stored object is handed out by
 * reference, and the growing passes tell regions apart by its address.
 */
#include "growth/flat_regions.h"

#include "growth/expansion_run.h"
#include "growth/region_tools.h"
#include "growth/triangle_shape.h"
#include "kernels/canonic_form.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/ordered_numbers.h"

namespace {

bool IsInPlaneOf(ExpansionRun& run, int triangle, int reference) {
  const TriangleShape shape = GetShape(run, reference);
  const PlaneValues plane{VRKFacetCentroid(run._Mesh.GetTrianglePositions(reference)), shape.normal};
  const std::array<VRKMathPoint, 3> p = run._Mesh.GetTrianglePositions(triangle);
  return std::all_of(p.begin(), p.end(),
                     [&](const VRKMathPoint& q) { return GetDistance(plane, q) <= run._PlaneError; });
}

// Slivers have no reliable normal: they are measured against the plane of the largest triangle so far.
VRKRawCollint GrowInPlane(ExpansionRun& run, int seed) {
  // Measured against the seed's normal, not the neighbour's, so that a gentle curve cannot creep
  // in: with strips that turn by 0.06 degrees each, the second is 0.12 off and stays out.
  constexpr double kFlat = 0.1, kSliver = 1;  // degrees
  const VRKMathVector normal = GetShape(run, seed).normal;
  double largestArea = GetShape(run, seed).area;
  int largest = seed;
  return VRKWalkTriangles(run._Mesh, {seed}, [&](int t) {
    // A triangle belongs to the first region that takes it: else rounded coordinates, whose normals never
    // quite agree, would have the same face grown anew for every triangle.
    if (run._FlatRegions.Find(t)) return false;
    const TriangleShape shape = GetShape(run, t);
    const double angle = shape.normal.AngleTo(normal);
    const bool isSliver = shape.smallestAngle < kSliver && (angle < 1 || shape.normal == VRKMathVector{});
    if (isSliver ? !IsInPlaneOf(run, t, largest) : !(angle < kFlat)) return false;
    // The larger the triangle, the less rounded corners tilt its plane, hence slivers met later
    // are compared with this one.
    if (shape.area > largestArea) {
      largestArea = shape.area;
      largest = t;
    }
    return true;
  });
}

}  // namespace

const FlatRegion& GetFlatRegion(ExpansionRun& run, int triangle) {
  if (const FlatRegion* known = run._FlatRegions.Find(triangle)) return *known;
  FlatRegion region;
  region.triangles = GrowInPlane(run, triangle);
  constexpr int kWithoutHoles = 4;  // so few triangles surround nothing
  if (region.triangles.Size() > kWithoutHoles)
    region.nbBorders = static_cast<int>(GetBorderLoops(run._Mesh, region.triangles).size());
  region.area = AddUp(run, region.triangles).area;
  return run._FlatRegions.Add(region.triangles, std::move(region));
}

double GetWidth(const ExpansionRun& run, const FlatRegion& flat) {
  const VRKNumberSet isInside(flat.triangles);
  double border = 0;
  for (const int t : flat.triangles) {
    const std::array<VRKMathPoint, 3> corners = run._Mesh.GetTrianglePositions(t);
    // A side is border when no triangle beside it is of the region, which includes sides with no
    // neighbour at all.
    for (int side = 0; side < 3; ++side)
      if (std::ranges::none_of(VRKTrianglesBeside(run._Mesh, t, side),
                               [&](int beside) { return isInside.Contains(beside); }))
        border += corners[side].DistanceTo(corners[(side + 1) % 3]);
  }
  // A strip of 100 by 2 gives 400 / 204, or about 1.96. Without a border there is no width.
  return border > 0 ? 2 * flat.area / border : 0;
}

// A hole decides alone, even when nothing lies beyond. Otherwise, with 100 taken, two triangles of
// 30 together open widely, while 15 do not.
bool OpensWidely(const FlatRegion& flat, const FlatRest& beyond, double areaTaken) {
  return flat.nbBorders >= 2 ||
         (beyond.count > 1 && beyond.area > areaTaken / 5 && !HasEqualArea(beyond.area, areaTaken));
}

bool IsOfFlatFace(ExpansionRun& run, int triangle) {
  constexpr int kMostInStrip = 2;
  return GetFlatRegion(run, triangle).triangles.Size() > kMostInStrip;
}
