#include "VRKPolySegm_Utilities.h"
#include "fillet_sections/conic_fit.h"
#include "kernels/folded_angle.h"
#include "kernels/form_distances.h"
#include "math/matrix.h"
#include "recognition/face_recognition.h"

std::vector<VRKMathPoint> RemoveAlignedPoints(std::span<const VRKMathPoint> points) {
  constexpr double kAligned = 5;  // degrees
  std::vector<VRKMathPoint> kept(points.begin(), points.end());
  for (std::size_t size = 0; kept.size() != size && kept.size() > 2;) {
    size = kept.size();
    std::vector<VRKMathPoint> corners{kept[0]};
    VRKMathVector direction = kept[1] - kept[0];
    VRKMathPoint last = kept[1];
    for (std::size_t k = 2; k < kept.size(); ++k) {
      const VRKMathVector step = kept[k] - last;
      if (FoldedAngle(direction, step) < kAligned) continue;
      corners.push_back(kept[k - 1]);
      direction = step;
      last = kept[k];
    }
    corners.push_back(kept.back());
    kept = std::move(corners);
  }
  return kept;
}

std::optional<InitialCircle> FoundCirclePar3Points(const VRKMathPoint& p1, const VRKMathPoint& p2,
                                                   const VRKMathPoint& p3) {
  constexpr double kSmallest = 0.1, kLargest = 1000;
  VRKMathPlane plane;
  if (!plane.Set(p2, p1, p3)) return std::nullopt;
  const double x1 = p1.DistanceTo(p2);
  double x3 = 0, y3 = 0;
  plane.Project(p3, x3, y3);
  const double x = x1 / 2, y = (y3 * y3 + x3 * x3 - x3 * x1) / (2 * y3);
  const double radius = std::hypot(x, y);
  if (!(radius > kSmallest && radius < kLargest)) return std::nullopt;
  const VRKMathPoint centre = plane.EvalPoint(x, y);
  double deviation = 0;
  for (const VRKMathPoint& end : {p1, p3})
    deviation = std::max(deviation, DistanceToSphere(Lerp(p2, end, 0.5), radius, centre));
  return InitialCircle{radius, centre, plane.GetNormal(), deviation};
}

std::optional<InitialCircle> FoundCircle(std::span<const VRKMathPoint> points) {
  const std::vector<VRKMathPoint> corners = RemoveAlignedPoints(points);
  if (corners.size() < 3) return std::nullopt;
  return FoundCirclePar3Points(corners.front(), corners[corners.size() / 2], corners.back());
}

std::optional<InitialCircle> CallPlaneMeshIntersector(VRKPolyPlaneMeshIntersector& intersector,
                                                      const VRKIPolyMesh& mesh, const VRKMathPlane& plane) {
  const std::vector<VRKPolyPlaneMeshIntersector::Wire> wires = intersector.Intersect(plane, mesh);
  if (wires.empty()) return std::nullopt;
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
  const auto circle = VRKPolyP2D_ConicFit2D::Fit(points.GetPoints(), VRKMathPlane(points.GetCentre(), axis));
  if (!circle) return std::nullopt;
  return CylinderValues{circle->centre, axis, circle->radius};
}

// The sphere a |p|² + 2 (b, c, d)·p + e = 0 whose gradient at the points is their normal, then fitted to the
// points alone.
std::optional<SphereValues> FoundSphereForDigit(const FaceRecognition& state) {
  if (state._Points.empty() || state._Normals.size() != state._Points.size()) return std::nullopt;
  const FitPoints frame(state._Points);
  VRKMathNxNFullSymMatrix<5> matrix;
  Eigen::Matrix<double, 5, 1> right = Eigen::Matrix<double, 5, 1>::Zero(), solution;
  for (std::size_t i = 0; i < state._Points.size(); ++i) {
    const Eigen::Vector3d p = ToEigen(state._Points[i] - frame.GetCentre());
    Eigen::Matrix<double, 5, 1> value;
    value << p.squaredNorm(), 2 * p, 1;
    Eigen::Matrix<double, 5, 3> gradient = Eigen::Matrix<double, 5, 3>::Zero();
    gradient.row(0) = 2 * p.transpose();
    gradient.middleRows<3>(1).diagonal().setConstant(2);
    matrix += value * value.transpose() + gradient * gradient.transpose();
    right += gradient * ToEigen(state._Normals[i]);
  }
  constexpr double kFlat = 1e-6;
  if (!matrix.Solve(right, solution) || std::abs(solution[0]) < kFlat) return std::nullopt;
  const Eigen::Vector3d centre = -solution.segment<3>(1) / solution[0];
  const double squareRadius = centre.squaredNorm() - solution[4] / solution[0];
  return FitSphere(frame, {frame.GetCentre() + ToVector(centre), std::sqrt(std::max(squareRadius, 0.0))});
}

bool TestOnNormalsIsOK(const FaceRecognition& state, const VRKMathVector& axis) {
  const auto nbAcross =
      std::count_if(state._TriangleNormals.begin(), state._TriangleNormals.end(),
                    [&](const VRKMathVector& normal) { return FoldedAngle(normal, axis) >= 75; });
  return 2 * static_cast<std::size_t>(nbAcross) >= state._TriangleNormals.size();
}
