/*
 * Fits planes, circles and rectangles to points and tells how sharply a mesh bends. Planes and
 * circles start from the inertial frame of the points, whose first two axes span the mean plane
 * and whose third is its normal. Circles are fitted in the coordinates of that plane, put back
 * into space and judged by one common test; a cylinder may correct them before. The rectangle is
 * sought by turning a box within a given plane.
 */
#include <optional>

#include "VRKPolySegm_Utilities.h"
#include "kernels/canonic_form.h"
#include "kernels/form_fits.h"
#include "math/circle.h"
#include "math/inertial_frame.h"
#include "mesh_tools/checks.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/geo_util.h"

int VRKPolySegm_Utilities::ComputeMeanPlane_P(std::span<const VRKMathPoint> points, VRKMathPlane& plane,
                                              bool cleanNormal) {
  const auto frame = InertialFrame_P(points);
  // Here 0 means success; on 1 the plane of the caller stays as it was.
  if (!frame) return 1;
  plane = VRKMathPlane(frame->centroid, frame->axes[0], frame->axes[1]);
  if (cleanNormal) {
    constexpr double kSmallest = 1e-6;
    VRKMathVector normal = frame->axes[2];
    for (double* component : {&normal.x, &normal.y, &normal.z})
      if (std::abs(*component) < kSmallest) *component = 0;
    // The plane is made anew from the cleaned normal alone, so its directions no longer come from
    // the frame. A normal of (1e-8, 0, 1) becomes (0, 0, 1).
    if (normal.Norm() > kSmallest) plane = VRKMathPlane(frame->centroid, normal);
  }
  return 0;
}

namespace {

struct Circle {
  double radius = 0;
  VRKMathPoint centre;
  VRKMathVector normal;
};

// Circle in the mean plane; none when the points lie on one line or no real circle comes out.
std::optional<Circle> FitAlgebraicCircle(std::span<const VRKMathPoint> points) {
  const auto frame = InertialFrame_P(points);
  const VRKMathPlane plane(frame->centroid, frame->axes[0], frame->axes[1]);
  std::vector<VRKMathPoint2D> uv(points.size());
  for (std::size_t i = 0; i < points.size(); ++i) plane.Project(points[i], uv[i].x, uv[i].y);
  const auto circle = VRKFitCircle(uv);
  if (!circle) return std::nullopt;
  return Circle{circle->radius, plane.EvalPoint(circle->centre.x, circle->centre.y), frame->axes[2]};
}

// By the largest distance across the axis, of the points and of the middles between consecutive ones.
bool IsAccepted(const Circle& circle, std::span<const VRKMathPoint> points, double& error) {
  const auto measure = [&](const VRKMathPoint& p) {
    error = std::max(error, GetDistance(CylinderValues{circle.centre, circle.normal, circle.radius}, p));
  };
  error = 0;
  for (const VRKMathPoint& p : points) measure(p);
  // The middles show gaps between points, which must therefore come in their order. Three points
  // 120 degrees apart lie on their circle, but the middles of their chords are half a radius
  // inside, more than the fifth allowed. The gap from the last point to the first is not measured,
  // so open arcs pass.
  for (std::size_t i = 0; i + 1 < points.size(); ++i) measure(Lerp(points[i], points[i + 1], 0.5));
  return error <= circle.radius / 5;
}

// Points in one plane do not fix the axis of a cylinder: the circle then stays.
void RefineByCylinder(std::span<const VRKMathPoint> points, Circle& circle) {
  const bool isFlat = std::all_of(points.begin(), points.end(), [&](const VRKMathPoint& p) {
    return GetDistance(PlaneValues{circle.centre, circle.normal}, p) <= circle.radius / 100;
  });
  if (isFlat) return;
  const auto cylinder = FitCylinder(FitPoints(points), {circle.centre, circle.normal, circle.radius});
  if (!cylinder) return;
  // Points that barely leave the plane can lead the cylinder astray, so it only replaces a circle
  // that it nearly confirms: from a radius of 10, one between 9 and 11.
  const double angle = cylinder->axis.AngleTo(circle.normal);
  if (angle < 5 && std::abs(cylinder->radius - circle.radius) < circle.radius / 10)
    circle = {cylinder->radius, cylinder->point, cylinder->axis};
}

}  // namespace

bool VRKPolySegm_Utilities::DetectBestCircle(std::span<const VRKMathPoint> points, double& radius,
                                             VRKMathPoint& centre, VRKMathVector& normal, double& error) {
  radius = error = 0;
  centre = {};
  normal = {};
  if (points.size() < 3) return false;
  const std::optional<Circle> circle = FitAlgebraicCircle(points);
  if (!circle) return false;
  // Handed out before the verdict: false with a circle filled in means that the points stray too
  // far from it, false with zeros that there is none.
  radius = circle->radius;
  centre = circle->centre;
  normal = circle->normal;
  return IsAccepted(*circle, points, error);
}

bool VRKPolySegm_Utilities::DetectCircle(std::span<const VRKMathPoint> points, bool refine, double& radius,
                                         VRKMathPoint& centre, VRKMathVector& normal, double& error) {
  radius = error = 0;
  centre = {};
  normal = {};
  if (points.size() < 3) return false;
  std::optional<Circle> circle = FitAlgebraicCircle(points);
  if (!circle) return false;
  // A short piece of a huge circle is nearly straight: with a diagonal of 10 the radius must stay
  // below 20. Written as a negation, this also turns away a radius that is not a number.
  if (!(2 * GetBoxOfPoints(points).GetDiagonal() > circle->radius)) return false;
  if (refine) RefineByCylinder(points, *circle);
  radius = circle->radius;
  centre = circle->centre;
  normal = circle->normal;
  return IsAccepted(*circle, points, error);
}

namespace {

// Bounds of plane points along axes turned by an angle.
struct Rectangle {
  double cosine = 1, sine = 0;
  double lowA = 0, highA = 0, lowB = 0, highB = 0;
  double GetArea() const { return (highA - lowA) * (highB - lowB); }
  VRKMathPoint GetCorner(const VRKMathPlane& plane, double a, double b) const {
    // Undoes the turn of BoundAtAngle: at 90 degrees (2, 1) has a = 1 and b = -2, which lead back
    // to (2, 1).
    return plane.EvalPoint(a * cosine - b * sine, a * sine + b * cosine);
  }
};

Rectangle BoundAtAngle(const std::vector<VRKMathPoint2D>& uv, double degrees) {
  const double angle = degrees / VRKRadianToDegree;
  // The bounds start inside out, so that the first point sets all four.
  Rectangle r{std::cos(angle),  std::sin(angle), VRKMathInfinite,
              -VRKMathInfinite, VRKMathInfinite, -VRKMathInfinite};
  for (const VRKMathPoint2D& p : uv) {
    const double a = p.x * r.cosine + p.y * r.sine, b = -p.x * r.sine + p.y * r.cosine;
    r.lowA = std::min(r.lowA, a);
    r.highA = std::max(r.highA, a);
    r.lowB = std::min(r.lowB, b);
    r.highB = std::max(r.highB, b);
  }
  return r;
}

}  // namespace

bool VRKPolySegm_Utilities::ReajustPlane(const VRKMathPlane& plane, std::span<const VRKMathPoint> points,
                                         VRKMathPoint& corner1, VRKMathPoint& corner2, VRKMathPoint& corner3,
                                         VRKMathPoint& corner4, double margin) {
  if (points.empty()) return false;
  std::vector<VRKMathPoint2D> uv(points.size());
  for (std::size_t i = 0; i < points.size(); ++i) plane.Project(points[i], uv[i].x, uv[i].y);

  double bestAngle = 0;
  Rectangle best = BoundAtAngle(uv, 0);
  const auto tryAngle = [&](double degrees) {
    const Rectangle r = BoundAtAngle(uv, degrees);
    // Where areas are equal, the angle tried first stays.
    if (r.GetArea() < best.GetArea()) {
      best = r;
      bestAngle = degrees;
    }
  };
  for (int degrees = 10; degrees <= 90; degrees += 10) tryAngle(degrees);
  // Kept apart, as bestAngle moves while the single degrees are tried. A long rectangle at 37
  // degrees is met as 40 first, then as 40 - 3.
  const double coarse = bestAngle;
  for (int offset = -9; offset <= 9; ++offset) tryAngle(coarse + offset);

  // The margin comes after the choice and has no influence on the angle.
  const double lowA = best.lowA - margin, highA = best.highA + margin;
  const double lowB = best.lowB - margin, highB = best.highB + margin;
  // Corners 1 and 4 lie opposite each other: the way round the rectangle is 1, 2, 4, 3.
  corner1 = best.GetCorner(plane, lowA, lowB);
  corner2 = best.GetCorner(plane, lowA, highB);
  corner3 = best.GetCorner(plane, highA, lowB);
  corner4 = best.GetCorner(plane, highA, highB);
  return true;
}

bool VRKPolySegm_Utilities::IsSharpInMesh(const VRKIPolyMesh* mesh, double angle) {
  if (!mesh) return false;
  const VRKPolyGeoUtil geometry(*mesh);
  // By triangle number. Entry 0 belongs to no triangle and stays 0, so there is a largest area
  // even in a mesh without triangles.
  std::vector<double> areas(static_cast<std::size_t>(mesh->GetMaxTriangleIndex()) + 1);
  for (const int triangle : mesh->GetTriangleIterator())
    geometry.GetTriangleNormal(triangle, &areas[triangle]);
  const double smallest = 0.001 * *std::max_element(areas.begin(), areas.end());

  double largestBend = 0;
  for (const auto& [a, b] : VRKPolyBarsExtractor::Run(*mesh)) {
    const auto [t, u] = mesh->GetEdgeTrianglePair(a, b);
    // An edge on the border has one triangle only and no bend.
    if (t == 0 || u == 0) continue;
    const auto [small, large] = std::minmax(areas[t], areas[u]);
    // The normal of a sliver says little, that of a triangle without area nothing.
    if (small == 0 || small < smallest || small < 0.1 * large) continue;
    largestBend = std::max(largestBend, geometry.GetTriangleNormal(t).AngleTo(geometry.GetTriangleNormal(u)));
  }
  // An angle of 0 is reached by every mesh, as the largest bend starts there.
  return largestBend >= angle;
}
