#include <algorithm>

#include "kernels/oriented_fits.h"
#include "math/circle.h"
#include "recognition/fast_surface.h"

namespace {

// A cone by one of its sections: the radius shrinks along the axis by the tangent of the half-angle.
struct Cone {
  VRKMathPoint centre;
  VRKMathVector axis;
  double radius = 0, halfAngle = 0;

  double GetHeight(const VRKMathPoint& p) const { return Dot(p - centre, axis); }
  double GetDistanceFromAxis(const VRKMathPoint& p) const { return Cross(p - centre, axis).Norm(); }
};

// Its radii over the surface differ by more than the tolerance within which a cylinder would pass.
bool HasSlope(const FastSurface& surface, const Cone& cone) {
  double low = VRKMathInfinite, high = -VRKMathInfinite;
  for (const auto& v : surface.GetVertices()) {
    low = std::min(low, cone.GetHeight(v.position));
    high = std::max(high, cone.GetHeight(v.position));
  }
  const double slope = std::tan(cone.halfAngle);
  const TruncatedCone part{cone.centre + low * cone.axis, cone.centre + high * cone.axis, cone.axis,
                           cone.radius - low * slope, cone.radius - high * slope};
  return Is<TruncatedCone>(GetTrueForm(part, {.leastTaper = surface.GetTolerances().Exact}));
}

std::optional<TruncatedCone> AcceptCone(const FastSurface& surface, const Cone& cone) {
  if (!surface.IsRadiusPlausible(cone.radius) || !HasSlope(surface, cone)) return std::nullopt;
  // The second radius may be negative: then the tip lies before the second point.
  const TruncatedCone candidate{cone.centre, cone.centre + cone.axis, cone.axis, cone.radius,
                                cone.radius - std::tan(cone.halfAngle)};
  return surface.Accepts(candidate) ? std::optional(candidate) : std::nullopt;
}

// A fan of triangles round a tip: the vertex common to all of them, over a ring on a circle.
std::optional<TruncatedCone> RecognizeFan(const FastSurface& surface) {
  const VRKIPolySurface& mesh = surface.GetSurface();
  const auto triangles = mesh.GetTriangleIterator();
  if (triangles.IsEnd() || mesh.GetNbTriangles() < 3) return std::nullopt;
  int tip = 0;
  for (const int corner : mesh.GetTriangle(triangles.Get()))
    if (static_cast<int>(mesh.GetFacetNeighborsOfVertex(corner).size()) == mesh.GetNbTriangles())
      tip = corner;
  if (tip == 0) return std::nullopt;

  std::vector<VRKMathPoint> ring;
  for (const int v : mesh.GetVertexIterator())
    if (v != tip) ring.push_back(mesh.GetVertexPosition(v));
  const auto circle = VRKMathSetOfPointsND::FindCircle(ring, surface.GetTolerances().Sag);
  if (!circle) return std::nullopt;
  const VRKMathPoint apex = mesh.GetVertexPosition(tip);
  Cone cone{circle->centre, Cross(circle->direction1, circle->direction2), circle->radius, 0};
  const double height = cone.GetHeight(apex), exact = surface.GetTolerances().Exact;
  if (!(cone.GetDistanceFromAxis(apex) < exact) || !(std::abs(height) > exact)) return std::nullopt;
  const TruncatedCone candidate{cone.centre, apex, cone.axis, cone.radius, 0};
  return surface.Accepts(candidate) ? std::optional(candidate) : std::nullopt;
}

std::optional<Cone> ComputeAxisFromNormals(const FastSurface& surface) {
  std::vector<VRKMathVector> normals;
  for (const auto& v : surface.GetVertices()) normals.push_back(v.normal);
  const auto found = ApproximatePatchByCone(surface.GetPositions(), normals);
  if (!found || !(found->halfAngle >= VRKGetDefaultTolerance().EpsgForRelativeTest())) return std::nullopt;
  return Cone{surface.GetCentroid(), found->axis, 0, found->halfAngle};
}

// Section through the centroid: where the lines of the cone through the vertices meet its plane.
bool ComputeSectionCircle(const FastSurface& surface, Cone& cone) {
  constexpr double kNearAxis = 0.03;  // sine between a normal and the axis below which its line says nothing
  const VRKMathPlane plane(surface.GetCentroid(), cone.axis);
  std::vector<VRKMathPoint2D> uv;
  for (const auto& [p, n, isGiven] : surface.GetVertices()) {
    const VRKMathVector across = Cross(n, cone.axis), line = Cross(n, across);
    if (across.Norm() < kNearAxis) continue;
    VRKMathPoint2D& q = uv.emplace_back();
    plane.Project(p - plane.GetHeight(p) / Dot(cone.axis, line) * line, q.x, q.y);
  }
  const auto circle = VRKFitCircle(uv);
  if (!circle) return false;
  cone.centre = plane.EvalPoint(circle->centre.x, circle->centre.y);
  cone.radius = circle->radius;
  return true;
}

std::optional<Cone> Refit(const FastSurface& surface, const Cone& start) {
  constexpr std::size_t kFewestVertices = 8;  // of a chamfer of three strips; a cone passes through any six
  const std::vector<VRKMathPoint> positions = surface.GetPositions();
  if (positions.size() < kFewestVertices) return std::nullopt;
  const VRKMathPoint apex = start.centre + start.radius / std::tan(start.halfAngle) * start.axis;
  const auto fitted = FitCone(FitPoints(positions), {apex, start.axis, start.halfAngle});
  if (!fitted || !(fitted->halfAngle > 0)) return std::nullopt;
  const double height = Dot(surface.GetCentroid() - fitted->apex, fitted->axis);
  return Cone{fitted->apex + height * fitted->axis, height > 0 ? -fitted->axis : fitted->axis,
              std::abs(height) * std::tan(fitted->halfAngle), fitted->halfAngle};
}

}  // namespace

CanonicForm RecognizeCone(const FastSurface& surface) {
  if (const auto fan = RecognizeFan(surface)) return *fan;
  const auto found = ComputeAxisFromNormals(surface);
  if (!found) return {};
  // Normals may point inwards: then the cone shrinks the other way.
  for (const double side : {1.0, -1.0}) {
    Cone cone = *found;
    cone.axis = side * cone.axis;
    if (!ComputeSectionCircle(surface, cone)) continue;
    const auto accepted = AcceptCone(surface, cone);
    if (accepted && surface.IsExactlyOn(*accepted)) return *accepted;
    const auto refitted = Refit(surface, cone);
    if (const auto nearer = refitted ? AcceptCone(surface, *refitted) : std::nullopt) return *nearer;
    if (accepted) return *accepted;
  }
  return {};
}
