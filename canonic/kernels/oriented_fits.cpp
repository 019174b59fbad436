/*
 * Fits quadrics, spheres and cones to points with normals, and reads centre, axis and curvature
 * off a fitted quadric. The quadric and sphere fits add up normal equations point by point and
 * solve them once; the cone fit takes its axis from an eigenvector and its tip from a second small
 * system. ComputeConic works in the scaled coordinates of its FitPoints, so its matrix has a
 * meaning only together with that frame, which the functions that evaluate it take as well. The
 * sphere and cone fits only shift the points to their centre and answer in model coordinates.
 */
#include "kernels/oriented_fits.h"

#include "math/plane.h"
#include "system/parallel_collect.h"

// The order is that of the upper triangle of the symmetric matrix, row by row, and
// GetQuadricMatrix and GetModelCoefficients rely on it. Entries off the diagonal occur twice in
// the matrix, hence the factor 2: this row times the coefficients is F(p).
QuadricCoefficients GetQuadricMonomials(const Eigen::Vector3d& p) {
  const double x = p.x(), y = p.y(), z = p.z();
  QuadricCoefficients row;
  row << x * x, 2 * x * y, 2 * x * z, 2 * x, y * y, 2 * y * z, 2 * y, z * z, 2 * z, 1;
  return row;
}

Eigen::Matrix4d GetQuadricMatrix(const QuadricCoefficients& q) {
  Eigen::Matrix4d matrix;
  matrix << q[0], q[1], q[2], q[3], q[1], q[4], q[5], q[6], q[2], q[5], q[7], q[8], q[3], q[6], q[8], q[9];
  return matrix;
}

QuadricCoefficients GetModelCoefficients(const Eigen::Matrix4d& quadric, const FitPoints& frame) {
  Eigen::Matrix4d transform = Eigen::Matrix4d::Identity() * frame.GetScale();
  // The shift is the image of the model's origin. Filling the whole column also sets its last
  // entry back from the scale to 1.
  transform.col(3) << ToEigen(frame.Transform({}) - VRKMathPoint{}), 1;
  // With local = T p, F is pᵀ (Tᵀ M T) p, so this is the same surface in the model.
  const Eigen::Matrix4d m = transform.transpose() * quadric * transform;
  QuadricCoefficients coefficients;
  coefficients << m(0, 0), m(0, 1), m(0, 2), m(0, 3), m(1, 1), m(1, 2), m(1, 3), m(2, 2), m(2, 3), m(3, 3);
  return coefficients;
}

namespace {

// Derivatives of the monomials.
Eigen::Matrix<double, 10, 3> GetGradients(const Eigen::Vector3d& p) {
  // Doubled once here, as every derivative that is not constant carries the factor 2: that of 2xy
  // by x is 2y.
  const double x = 2 * p.x(), y = 2 * p.y(), z = 2 * p.z();
  Eigen::Matrix<double, 3, 10> rows;
  rows << x, y, z, 2, 0, 0, 0, 0, 0, 0,  //
      0, x, 0, 0, y, z, 2, 0, 0, 0,      //
      0, 0, x, 0, 0, y, 0, z, 2, 0;
  return rows.transpose();
}

}  // namespace

std::optional<Eigen::Matrix4d> ComputeConic(const FitPoints& points, std::span<const VRKMathVector> normals,
                                            double unit) {
  // Each part of the points has sums of its own, so the parallel work shares nothing that it
  // writes.
  struct Sums {
    VRKMathNxNFullSymMatrix<10> matrix;
    QuadricCoefficients right = QuadricCoefficients::Zero();
  };
  const auto add = [&](int first, int end) {
    Sums sums;
    for (int i = first; i < end; ++i) {
      const Eigen::Vector3d p = ToEigen(points.Transform(points.GetPoints()[i]) - VRKMathPoint{});
      // The wanted value is 0, so this adds to the matrix but nothing to the right side. With a
      // unit of 2, squared distances count a quarter.
      const QuadricCoefficients value = GetQuadricMonomials(p) / unit;
      // Chain rule: the frame stretches lengths by its scale, and the normals are those of the
      // model.
      const Eigen::Matrix<double, 10, 3> gradient = GetGradients(p) * points.GetScale();
      sums.matrix += value * value.transpose() + gradient * gradient.transpose();
      sums.right += gradient * ToEigen(normals[i]);
    }
    return sums;
  };
  Sums all;
  for (const Sums& part : VRKParallelByParts(0, static_cast<int>(normals.size()), 4096, add)) {
    all.matrix += part.matrix;
    all.right += part.right;
  }
  QuadricCoefficients quadric;
  if (!all.matrix.Solve(all.right, quadric)) return std::nullopt;
  return GetQuadricMatrix(quadric);
}

// a |p|² + 2 (b, c, d)·p + e = 0
std::optional<SphereValues> ApproximatePatchBySphere(std::span<const VRKMathPoint> points,
                                                     std::span<const VRKMathVector> normals) {
  const FitPoints frame(points);
  VRKMathNxNFullSymMatrix<5> matrix;
  Eigen::Matrix<double, 5, 1> right = Eigen::Matrix<double, 5, 1>::Zero(), solution;
  for (std::size_t i = 0; i < points.size(); ++i) {
    const Eigen::Vector3d p = ToEigen(points[i] - frame.GetCentre());
    Eigen::Matrix<double, 5, 1> value;
    value << p.squaredNorm(), 2 * p, 1;
    Eigen::Matrix<double, 5, 3> gradient = Eigen::Matrix<double, 5, 3>::Zero();
    // The gradient of a |p|² + 2 (b, c, d)·p is 2 a p + 2 (b, c, d): this row belongs to a, the
    // next three to b, c and d.
    gradient.row(0) = 2 * p.transpose();
    gradient.middleRows<3>(1).diagonal().setConstant(2);
    matrix += value * value.transpose() + gradient * gradient.transpose();
    right += gradient * ToEigen(normals[i]);
  }
  // The gradient has length 1 on the surface, so a is about 1 / (2 r): the limit stands for a
  // radius of 500,000 in model units.
  constexpr double kFlat = 1e-6;
  if (!matrix.Solve(right, solution) || std::abs(solution[0]) < kFlat) return std::nullopt;
  // From completing the square. With a = 0.25, no linear part and e = −1, the centre is 0 and the
  // squared radius 4.
  const Eigen::Vector3d centre = -solution.segment<3>(1) / solution[0];
  const double squareRadius = centre.squaredNorm() - solution[4] / solution[0];
  return SphereValues{frame.GetCentre() + ToVector(centre), std::sqrt(std::max(squareRadius, 0.0))};
}

// The normals of a cone satisfy n·a = sin α: axis and half-angle from the combination of (n, −1) nearest to
// zero. All tangent planes pass through the tip: n·(p − tip) = 0.
std::optional<ConeValues> ApproximatePatchByCone(std::span<const VRKMathPoint> points,
                                                 std::span<const VRKMathVector> normals) {
  const VRKMathPoint origin = FitPoints(points).GetCentre();
  VRKMathNxNFullSymMatrix<4> angles;
  VRKMathNxNFullSymMatrix<3> planes;
  Eigen::Vector3d right = Eigen::Vector3d::Zero();
  for (std::size_t i = 0; i < points.size(); ++i) {
    // A zero vector would add the row (0, 0, 0, −1) and pull the sine towards 0.
    if (normals[i] == VRKMathVector{}) continue;
    const Eigen::Vector3d n = ToEigen(normals[i]);
    const Eigen::Vector4d row(n.x(), n.y(), n.z(), -1);
    angles += row * row.transpose();
    planes += n * n.transpose();
    right += n * Dot(normals[i], points[i] - origin);
  }
  // The eigenvector of the smallest eigenvalue is the unit vector with the least sum of squares of
  // n·a − s, where a is its first three entries and s the last.
  Eigen::Vector4d k = angles.EvalEigenVal().vectors.col(0);
  const double length = k.head<3>().norm();
  // The sign of an eigenvector is arbitrary; a sine that is not negative makes the axis lean to
  // the side of the normals.
  if (k[3] < 0) k = -k;
  // Keeps the sine below 1. Written with negations, so that NaN is refused too.
  if (!(length > 0) || !(k[3] < length)) return std::nullopt;
  constexpr double kVanishing = 1e-9;  // of the largest eigenvalue
  const VRKMathEigenVal<3> eigen = planes.EvalEigenVal();
  const Eigen::Vector3d tip = eigen.SolveMinimumNorm(right, kVanishing * eigen.values[2]);
  // Only the ratio counts, as the four entries together have length 1, not the axis: a ratio of
  // 0.5 gives a half-angle of 30°.
  return ConeValues{origin + ToVector(tip), ToVector(k.head<3>() / length), std::asin(k[3] / length)};
}

QuadricFeatures ComputeCaracteristicOfConic(const Eigen::Matrix4d& quadric, const FitPoints& frame) {
  const VRKMathNxNFullSymMatrix<3> quadratic(quadric.topLeftCorner<3, 3>());
  // The centre is where the gradient vanishes: A c = −b, with A the quadratic part and b the
  // linear one.
  const Eigen::Vector3d right = -quadric.topRightCorner<3, 1>();
  const VRKMathEigenVal<3> eigen = quadratic.EvalEigenVal();
  constexpr double kVanishing = 1e-9;  // of the largest eigenvalue: a cylinder has no centre along its axis
  const Eigen::Vector3d centre =
      eigen.SolveMinimumNorm(right, kVanishing * eigen.values.cwiseAbs().maxCoeff());
  // Starts as the pseudo-centre, so that it has a value where the system has no single solution.
  Eigen::Vector3d exact = centre;
  quadratic.Solve(right, exact);
  // Of a surface of revolution two eigenvalues are equal; the third direction is the axis.
  const auto& w = eigen.values;
  // Eigenvalues ascend, and the one with the wider gap to the middle stands alone: 0, 1, 1 of a
  // cylinder gives column 0, while 1, 1, 4 gives column 2.
  const VRKMathVector axis = ToVector(eigen.vectors.col(w[1] - w[0] > w[2] - w[1] ? 0 : 2));
  return {frame.GetCentre() + ToVector(centre) / frame.GetScale(),
          frame.GetCentre() + ToVector(exact) / frame.GetScale(), axis};
}

// From the second fundamental form in any frame across the gradient.
QuadricCurvature EvalCurvature(const Eigen::Matrix4d& quadric, const FitPoints& frame,
                               const VRKMathPoint& p) {
  const Eigen::Vector3d local = ToEigen(frame.Transform(p) - VRKMathPoint{});
  const Eigen::Vector3d gradient = 2 * (quadric * local.homogeneous()).head<3>();
  const double length = gradient.norm();
  // No normal exists where the gradient vanishes, as at the tip of a cone; shape 0 is returned
  // there.
  if (!(length > 0)) return {};
  const VRKMathPlane tangent(VRKMathPoint{}, ToVector(gradient));
  const Eigen::Vector3d u = ToEigen(tangent.GetFirstDirection()), v = ToEigen(tangent.GetSecondDirection());
  // Second derivatives over the length of the gradient. The scale turns curvatures of the frame
  // into those of the model, and the minus makes a ball negative.
  const Eigen::Matrix3d bend = -2 * frame.GetScale() / length * quadric.topLeftCorner<3, 3>();
  const double l = u.dot(bend * u), m = u.dot(bend * v), n = v.dot(bend * v);

  const double mean = (l + n) / 2, halfDifference = std::hypot((l - n) / 2, m);  // of the two curvatures
  QuadricCurvature curvature{0, l * n - m * m, mean};
  if (mean != 0 || halfDifference != 0) {
    const double index = std::atan2(mean, halfDifference) / (VRKPI / 2);  // −1 … 1
    // Adding 1.125 puts each class in the middle of its step: −1 gives 0.5 and class 1, 0 gives
    // 4.5 and class 5, 1 gives 8.5 and class 9.
    curvature.shape = 1 + static_cast<int>((index + 1.125) * 4);
  }
  return curvature;
}
