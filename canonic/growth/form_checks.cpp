/*
 * Measures how far triangles and their corners are from a form, selects those that are near
 * enough, and fits the form again to points. Selection first gathers one distance for each
 * triangle, that of its farthest corner, then compares it with a limit made from the median, the
 * noise or the rounding. Refitting turns the fixed values of the run into optional ones and starts
 * from the form at hand, whose type it keeps.
 */
#include "growth/form_checks.h"

#include "growth/region_tools.h"
#include "growth/triangle_shape.h"
#include "kernels/folded_angle.h"
#include "kernels/form_measure.h"
#include "kernels/imposed_fits.h"
#include "kernels/median.h"
#include "mesh_tools/facet_sets.h"
#include "system/output.h"

std::vector<VRKMathPoint> GetVertexPositions(const ExpansionRun& run, const VRKRawCollint& triangles) {
  return GetPositions(run._Mesh, GetVerticesOfFacets(run._Mesh, triangles));
}

std::vector<SurfacePoint> GetSurface(ExpansionRun& run, const VRKRawCollint& triangles) {
  std::vector<SurfacePoint> surface;
  for (const int t : triangles) {
    const TriangleShape shape = GetShape(run, t);
    surface.push_back({VRKFacetCentroid(run._Mesh.GetTrianglePositions(t)), shape.normal, shape.area});
  }
  return surface;
}

std::vector<SurfacePoint> GetPlainSurface(const ExpansionRun& run, const VRKRawCollint& triangles) {
  std::vector<SurfacePoint> surface;
  for (const int t : triangles) {
    SurfacePoint& point = surface.emplace_back();
    point.position = VRKFacetCentroid(run._Mesh.GetTrianglePositions(t));
    // One call gives the normal and writes the weight of the point just added.
    point.normal = run._GeoUtil.GetTriangleNormal(t, &point.weight);
  }
  return surface;
}

double GetLargestVertexDistance(const ExpansionRun& run, const FormRegion& region) {
  return GetLargestDistance(region.form, GetVertexPositions(run, region.triangles.GetNumbers()));
}

// Not the same as the distance of the vertices: with corners on a cylinder of radius 10 at 0, 0
// and 30 degrees, the centre lies 0.3 inside although each corner is exact.
double GetLargestCentreDistance(const ExpansionRun& run, const FormRegion& region) {
  double largest = 0;
  for (const int triangle : region.triangles)
    largest = std::max(largest,
                       GetDistance(region.form, VRKFacetCentroid(run._Mesh.GetTrianglePositions(triangle))));
  return largest;
}

double GetSlack(const ExpansionRun& run, const VRKRawCollint& triangles) {
  return ScaleLimit(run, triangles, 0.001);
}

// The share is taken of the box round these triangles, so the limit follows their extent, but it
// does not fall below the corner error of the run.
double GetRounding(const ExpansionRun& run, const VRKRawCollint& triangles, double share) {
  return std::max(run._CornerError, share * GetBoxDiagonalOfTriangles(run, triangles));
}

// The slope is the change of radius along the axis. With radius1 = 2 and a slope of 0.5 the apex
// lies 4 before centre1, and the half angle is atan(0.5), about 0.46 radians. A negative slope
// puts the apex on the other side.
std::optional<ConeValues> FindApex(const TruncatedCone& cone) {
  const double slope = cone.GetSlope();
  if (slope == 0 || !std::isfinite(slope)) return std::nullopt;
  return ConeValues{cone.centre1 - cone.radius1 / slope * cone.axis, cone.axis, std::atan(std::abs(slope))};
}

namespace {

// The fits work on the whole cone, so the truncated one is taken to its apex first and cut to the
// points afterwards. Radii fixed in the run are not used here: for a cone they bound a band, which
// KeepBand cuts out.
std::optional<TruncatedCone> RefitCone(const ExpansionRun& run, const FitPoints& points,
                                       const TruncatedCone& cone) {
  const auto start = FindApex(cone);
  if (!start) return std::nullopt;
  const auto fit = run._FixedAxis != VRKMathVector{}
                       ? FitConeAlong(points, run._FixedAxis, start->apex, start->halfAngle)
                       : FitCone(points, *start);
  return fit ? Truncate(*fit, points.GetPoints()) : std::nullopt;
}

}  // namespace

// In the run a null axis and a radius of 0 mean free; here they become empty values, so that a fit
// cannot take them for real ones.
ImposedTorus GetImposedTorus(const ExpansionRun& run) {
  const auto getImposed = [](double radius) { return radius > 0 ? std::optional(radius) : std::nullopt; };
  return {run._FixedAxis != VRKMathVector{} ? std::optional(run._FixedAxis) : std::nullopt,
          getImposed(run._FixedRadius1), getImposed(run._FixedRadius2)};
}

std::optional<CanonicForm> Refit(const ExpansionRun& run, const CanonicForm& form,
                                 std::span<const VRKMathPoint> positions) {
  const FitPoints points(positions);
  const ImposedTorus imposed = GetImposedTorus(run);
  const auto& radius1 = imposed.minor;  // of a cylinder and a sphere, too
  if (const auto* cylinder = std::get_if<CylinderValues>(&form))
    return FitCylinder(points, ImposedCylinder{imposed.axis, radius1}, *cylinder);
  // With a fixed radius only the centre is left to find, so only that is passed on as the start.
  if (const auto* sphere = std::get_if<SphereValues>(&form))
    return radius1 ? FitSphereOfRadius(points, *radius1, sphere->centre) : FitSphere(points, *sphere);
  if (const auto* torus = std::get_if<TorusValues>(&form))
    return run.HasConstraint() ? FitTorus(points, imposed, *torus) : FitTorus(points, *torus);
  if (const auto* cone = std::get_if<TruncatedCone>(&form)) return RefitCone(run, points, *cone);
  return std::nullopt;
}

double GetDistanceOfTriangle(const ExpansionRun& run, const CanonicForm& form, int triangle) {
  double distance = 0;
  for (const VRKMathPoint& corner : run._Mesh.GetTrianglePositions(triangle))
    distance = std::max(distance, GetDistance(form, corner));
  return distance;
}

namespace {

std::vector<double> GetDistancesOfTriangles(const ExpansionRun& run,
                                            const FormRegion& region) {  // in their order
  std::vector<double> distances;
  for (const int triangle : region.triangles)
    distances.push_back(GetDistanceOfTriangle(run, region.form, triangle));
  return distances;
}

// The distances must be in the order of the region's triangles. They count from 0, the numbers
// from 1, hence the shift.
VRKRawCollint SelectWithin(const FormRegion& region, std::span<const double> distances, double limit) {
  VRKRawCollint near;
  for (std::size_t i = 0; i < distances.size(); ++i)
    if (distances[i] <= limit) near.Append(region.triangles.GetNumbers()[static_cast<int>(i) + 1]);
  return near;
}

}  // namespace

// For distances of 0.01, 0.02 and 0.9, three times the median is 0.06, and the last triangle goes.
// The least limit matters when most corners are exact: the median is then almost 0 and would throw
// out triangles for mere rounding.
VRKRawCollint GetTrianglesNearForm(const ExpansionRun& run, const FormRegion& region, double timesMedian,
                                   double leastLimit) {
  const std::vector<double> distances = GetDistancesOfTriangles(run, region);
  return SelectWithin(region, distances, std::max(timesMedian * GetMedian(distances), leastLimit));
}

VRKRawCollint GetExactTriangles(const ExpansionRun& run, const FormRegion& region, double noise) {
  return SelectWithin(region, GetDistancesOfTriangles(run, region),
                      std::max(noise, GetRounding(run, region.triangles.GetNumbers())));
}

double GetLeanInMiddle(ExpansionRun& run, const CanonicForm& form, int triangle) {
  const VRKMathPoint middle = VRKFacetCentroid(run._Mesh.GetTrianglePositions(triangle));
  return FoldedAngle(GetShape(run, triangle).normal, GetNormal(form, middle));
}

// A facet that spans 30 degrees of a cylinder leans by about 5 in its middle, a flat end across
// the pipe by 90.
bool FacesAsForm(ExpansionRun& run, const CanonicForm& form, int triangle) {
  constexpr double kAlong = 30, kAlongTorus = 60;  // degrees
  return GetLeanInMiddle(run, form, triangle) < (Is<TorusValues>(form) ? kAlongTorus : kAlong);
}

// The distance is set against the smallest height: 0.1 on a height of 1 is 5.7 degrees, on a
// height of 0.1 it is 45. With atan2 a height of 0 needs no division and gives 90 degrees for a
// corner off the form.
double GetTurnOff(const ExpansionRun& run, const CanonicForm& form, int triangle) {
  return std::atan2(GetDistanceOfTriangle(run, form, triangle),
                    VRKFacetSmallestHeight(run._Mesh.GetTrianglePositions(triangle))) *
         VRKRadianToDegree;
}

// Compared by area, not by number, so that many narrow triangles of a neighbour do not outvote a
// few large exact ones.
bool IsExact(ExpansionRun& run, const FormRegion& region) {
  return 2 * AddUp(run, GetExactTriangles(run, region)).area >=
         AddUp(run, region.triangles.GetNumbers()).area;
}
