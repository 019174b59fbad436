/*
 * Provides first estimates and small tests for the detection of forms: circles through points or
 * plane sections, a cylinder along a given axis, a sphere from points and normals, and a vote of
 * the triangle normals on an axis. The fits return nothing when their input does not determine a
 * result, so callers must test before use. None of them changes the face.
 */
#include "VRKPolySegm_Utilities.h"
#include "fillet_sections/conic_fit.h"
#include "kernels/folded_angle.h"
#include "kernels/oriented_fits.h"
#include "recognition/corners.h"
#include "recognition/face_recognition.h"

std::vector<VRKMathPoint> RemoveAlignedPoints(std::span<const VRKMathPoint> points) {
  constexpr double kAligned = 5;  // degrees
  std::vector<VRKMathPoint> kept;
  for (const std::size_t corner : FindCorners(points, kAligned)) kept.push_back(points[corner]);
  return kept;
}

std::optional<InitialCircle> FoundCirclePar3Points(const VRKMathPoint& p1, const VRKMathPoint& p2,
                                                   const VRKMathPoint& p3) {
  // In this plane p2 is the origin and p1 lies on the first axis at x1. The division by y3 below
  // relies on Set refusing points on one line.
  VRKMathPlane plane;
  if (!plane.Set(p2, p1, p3)) return std::nullopt;
  const double x1 = p1.DistanceTo(p2);
  double x3 = 0, y3 = 0;
  plane.Project(p3, x3, y3);
  // The centre is as far from p2 as from p1 and p3. With x1 = 4 and p3 at (1, 3), x = 2 and y = (9
  // + 1 - 4) / 6 = 1, so the radius is the root of 5.
  const double x = x1 / 2, y = (y3 * y3 + x3 * x3 - x3 * x1) / (2 * y3);
  const double radius = std::hypot(x, y);
  const VRKMathPoint centre = plane.EvalPoint(x, y);
  double deviation = 0;
  // The chords stray farthest from their arcs at the midpoints. These lie in the plane of the
  // circle, so the distance to a sphere of the same centre and radius serves.
  for (const VRKMathPoint& end : {p1, p3})
    deviation = std::max(deviation, GetDistance(SphereValues{centre, radius}, Lerp(p2, end, 0.5)));
  return InitialCircle{radius, centre, plane.GetNormal(), deviation};
}

std::optional<InitialCircle> FoundCircle(std::span<const VRKMathPoint> points) {
  const std::vector<VRKMathPoint> corners = RemoveAlignedPoints(points);
  if (corners.size() < 3) return std::nullopt;
  // First, middle and last corner spread the three points along the line; neighbours would magnify
  // small errors.
  return FoundCirclePar3Points(corners.front(), corners[corners.size() / 2], corners.back());
}

std::optional<InitialCircle> CallPlaneMeshIntersector(VRKPolyPlaneMeshIntersector& intersector,
                                                      const VRKIPolyMesh& mesh, const VRKMathPlane& plane) {
  const std::vector<VRKPolyPlaneMeshIntersector::Wire> wires = intersector.Intersect(plane, mesh);
  if (wires.empty()) return std::nullopt;
  // The longest wire is the one with the most points, whatever its length.
  const auto& longest = *std::max_element(wires.begin(), wires.end(), [](const auto& a, const auto& b) {
    return a.points.size() < b.points.size();
  });
  std::vector<VRKMathPoint> points;
  for (const auto& point : longest.points) points.push_back(point.position);
  InitialCircle circle;
  if (!VRKPolySegm_Utilities::DetectCircle(points, false, circle.radius, circle.centre, circle.axis,
                                           circle.deviation))
    return std::nullopt;
  return circle;
}

std::optional<CylinderValues> FitCircleAlong(const FitPoints& points, const VRKMathVector& axis) {
  // The circle is fitted in a plane across the axis, so its centre and radius are those of the
  // cylinder.
  const auto circle = VRKPolyP2D_ConicFit2D::Fit(points.GetPoints(), VRKMathPlane(points.GetCentre(), axis));
  if (!circle) return std::nullopt;
  return CylinderValues{circle->centre, axis, circle->radius};
}

std::optional<SphereValues> FoundSphereForDigit(const FaceRecognition& state) {
  // Points and normals are paired by index, so their counts must agree. The rough sphere drawn
  // from both only starts the fit, which uses the points alone.
  if (state._Points.empty() || state._Normals.size() != state._Points.size()) return std::nullopt;
  const auto start = ApproximatePatchBySphere(state._Points, state._Normals);
  return start ? FitSphere(FitPoints(state._Points), *start) : std::nullopt;
}

bool TestOnNormalsIsOK(const FaceRecognition& state, const VRKMathVector& axis) {
  const auto nbAcross =
      std::count_if(state._TriangleNormals.begin(), state._TriangleNormals.end(),
                    [&](const VRKMathVector& normal) { return FoldedAngle(normal, axis) >= 75; });
  // Doubling avoids the rounding of a halved count: 3 of 6 normals suffice, 3 of 7 do not.
  return 2 * static_cast<std::size_t>(nbAcross) >= state._TriangleNormals.size();
}
