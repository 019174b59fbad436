#include <algorithm>

#include "fillet_sections/conic_fit.h"
#include "kernels/axis_across.h"
#include "kernels/form_fits.h"
#include "kernels/scale_limit.h"
#include "math/circle.h"
#include "recognition/fast_surface.h"

namespace {

// Across its axis the vertices lie on a circle.
std::optional<CylinderValues> FindAcrossNormals(const FastSurface& surface) {
  std::vector<VRKMathVector> normals;
  for (const auto& v : surface.GetVertices()) normals.push_back(v.normal);
  const VRKMathPlane section(surface.GetCentroid(), FindAxisAcross(normals));
  const auto circle = VRKPolyP2D_ConicFit2D::Fit(surface.GetPositions(), section);
  if (!circle) return std::nullopt;
  return CylinderValues{circle->centre, section.GetNormal(), circle->radius};
}

// Sum of the cross products of pairs of normals, turned alike; the reference is the first long one unless it
// is given.
VRKMathVector SumOfCrossProducts(const std::vector<VRKMathVector>& normals, VRKMathVector reference) {
  constexpr int kMostPairs = 1000;
  constexpr double kSmallestSine = 0.001;  // between the two normals of the reference
  VRKMathVector sum;
  int nbPairs = 0;
  for (std::size_t i = 0; i < normals.size(); ++i)
    for (std::size_t j = i + 1; j < normals.size(); ++j) {
      if (++nbPairs > kMostPairs) return sum.Normalized();
      const VRKMathVector product = Cross(normals[i], normals[j]);
      if (reference == VRKMathVector{} && product.Norm() > kSmallestSine) reference = product;
      const double side = Dot(product, reference);
      if (side != 0) sum += side > 0 ? product : -product;
    }
  return sum.Normalized();
}

// Circle of the points seen along the axis, in the plane through a point of it.
std::optional<CylinderValues> FitCircleInPlane(const std::vector<VRKMathPoint>& points,
                                               const VRKMathPoint& origin, const VRKMathVector& axis,
                                               double tolerance) {
  const VRKMathPlane plane(origin, axis);
  std::vector<VRKMathPoint> projected;
  for (const VRKMathPoint& p : points) projected.push_back(plane.Project(p));
  const auto circle = VRKMathSetOfPointsND::FindCircle(projected, tolerance);
  if (!circle) return std::nullopt;
  return CylinderValues{circle->centre, axis, circle->radius};
}

// When the section is no circle the axis leans: the circles of the two halves along it tell where it runs.
std::optional<CylinderValues> FitTwoSections(const FastSurface& surface, const VRKMathVector& axis) {
  const double largestDifference = ScaleLimit(surface.GetDiagonal(), 0.01);  // of the radii
  const double sag = surface.GetTolerances().Sag;
  std::vector<VRKMathPoint> upper, lower;
  for (const auto& v : surface.GetVertices())
    (Dot(v.position - surface.GetCentroid(), axis) > 0 ? upper : lower).push_back(v.position);
  if (upper.size() < 3 || lower.size() < 3) return std::nullopt;
  const auto first = FitCircleInPlane(upper, upper[0], axis, sag),
             second = FitCircleInPlane(lower, lower[0], axis, sag);
  if (!first || !second || !(std::abs(first->radius - second->radius) < largestDifference))
    return std::nullopt;
  return CylinderValues{first->point, (first->point - second->point).Normalized(),
                        (first->radius + second->radius) / 2};
}

std::optional<CylinderValues> FindFromNormalPairs(const FastSurface& surface) {
  std::vector<VRKMathVector> normals;
  for (const auto& v : surface.GetVertices())
    if (v.normal != VRKMathVector{}) normals.push_back(v.normal);
  const VRKMathVector estimate = SumOfCrossProducts(normals, {});
  const auto sineTo = [](const VRKMathVector& axis) {
    return [axis](const VRKMathVector& n) { return Cross(axis, n).Norm(); };
  };
  std::erase_if(normals, [&](const VRKMathVector& n) { return !(sineTo(estimate)(n) > 0.7); });
  if (normals.size() < 2) return std::nullopt;
  const VRKMathVector axis = SumOfCrossProducts(normals, estimate);
  const bool arePerpendicular = std::all_of(
      normals.begin(), normals.end(), [&](const VRKMathVector& n) { return 1 - sineTo(axis)(n) <= 0.02; });
  if (axis == VRKMathVector{} || !arePerpendicular) return std::nullopt;
  auto c = FitCircleInPlane(surface.GetPositions(), surface.GetCentroid(), axis, surface.GetTolerances().Sag);
  if (!c) c = FitTwoSections(surface, axis);
  if (!c) return std::nullopt;
  double lowest = VRKMathInfinite;
  for (const auto& v : surface.GetVertices()) lowest = std::min(lowest, Dot(v.position - c->point, c->axis));
  c->point += lowest * c->axis;
  return c;
}

// From a start whose axis is roughly right; the point is the one beside the centroid.
std::optional<CylinderValues> Refit(const FastSurface& surface, const CylinderValues& start) {
  const std::vector<VRKMathPoint> positions = surface.GetPositions();
  if (positions.size() < kEnoughVertices) return std::nullopt;
  auto c = FitCylinder(FitPoints(positions), start);
  if (c) c->point += Dot(surface.GetCentroid() - c->point, c->axis) * c->axis;
  return c;
}

}  // namespace

CanonicForm RecognizeCylinder(const FastSurface& surface) {
  const auto accepts = [&](const std::optional<CylinderValues>& c) {
    return c && surface.IsRadiusPlausible(c->radius) && surface.Accepts(*c);
  };
  const auto first = FindAcrossNormals(surface);
  const bool isAccepted = accepts(first);
  if (isAccepted && surface.IsExactlyOn(*first)) return *first;
  if (const auto refitted = first ? Refit(surface, *first) : std::nullopt; accepts(refitted))
    return *refitted;
  if (isAccepted) return *first;
  const auto ofPairs = FindFromNormalPairs(surface);
  return ofPairs && surface.Accepts(*ofPairs) ? CanonicForm(*ofPairs) : CanonicForm();
}
