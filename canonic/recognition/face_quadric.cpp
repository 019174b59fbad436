#include "math/matrix.h"
#include "recognition/face_recognition.h"

namespace {

using Coefficients = Eigen::Matrix<double, 10, 1>;  // A … J, as ComputeQuadricCoeff gives them

// pᵀ M p = 0 for p = (x, y, z, 1).
Eigen::Matrix4d ToMatrix(const Coefficients& q) {
  Eigen::Matrix4d matrix;
  matrix << q[0], q[1], q[2], q[3], q[1], q[4], q[5], q[6], q[2], q[5], q[7], q[8], q[3], q[6], q[8], q[9];
  return matrix;
}

Coefficients GetMonomials(const Eigen::Vector3d& p) {
  const double x = p.x(), y = p.y(), z = p.z();
  Coefficients row;
  row << x * x, 2 * x * y, 2 * x * z, 2 * x, y * y, 2 * y * z, 2 * y, z * z, 2 * z, 1;
  return row;
}

// Derivatives of the monomials.
Eigen::Matrix<double, 10, 3> GetGradients(const Eigen::Vector3d& p) {
  const double x = 2 * p.x(), y = 2 * p.y(), z = 2 * p.z();
  Eigen::Matrix<double, 3, 10> rows;
  rows << x, y, z, 2, 0, 0, 0, 0, 0, 0,  //
      0, x, 0, 0, y, z, 2, 0, 0, 0,      //
      0, 0, x, 0, 0, y, 0, z, 2, 0;
  return rows.transpose();
}

// Of a surface of revolution two principal curvatures of the quadric are equal; the third direction is the
// axis.
VRKMathVector GetAxisOfRevolution(const VRKMathEigenVal<3>& eigen) {
  const auto& w = eigen.values;
  return ToVector(eigen.vectors.col(w[1] - w[0] > w[2] - w[1] ? 0 : 2));
}

void SetQuadric(FaceRecognition& state, const Coefficients& local, const FitPoints& frame) {
  const Eigen::Matrix4d quadric = ToMatrix(local);
  const VRKMathNxNFullSymMatrix<3> quadratic(quadric.topLeftCorner<3, 3>());
  const Eigen::Vector3d right = -quadric.topRightCorner<3, 1>();
  const VRKMathEigenVal<3> eigen = quadratic.EvalEigenVal();
  constexpr double kVanishing = 1e-9;  // of the largest eigenvalue: a cylinder has no centre along its axis
  const Eigen::Vector3d centre =
      eigen.SolveMinimumNorm(right, kVanishing * eigen.values.cwiseAbs().maxCoeff());
  Eigen::Vector3d exact = centre;
  quadratic.Solve(right, exact);
  state._QuadricCenter = frame.GetCentre() + ToVector(centre) / frame.GetScale();
  state._SphereCenterInit = frame.GetCentre() + ToVector(exact) / frame.GetScale();
  state._QuadricAxis = GetAxisOfRevolution(eigen);
  SetQuadricCoefficients(state, quadric, frame);
}

}  // namespace

void SetQuadricCoefficients(FaceRecognition& state, const Eigen::Matrix4d& quadric, const FitPoints& frame) {
  Eigen::Matrix4d transform = Eigen::Matrix4d::Identity() * frame.GetScale();
  transform.col(3) << ToEigen(frame.Transform({}) - VRKMathPoint{}), 1;
  const Eigen::Matrix4d m = transform.transpose() * quadric * transform;
  state._QuadricCoeff = {m(0, 0), m(0, 1), m(0, 2), m(0, 3), m(1, 1),
                         m(1, 2), m(1, 3), m(2, 2), m(2, 3), m(3, 3)};
}

// The quadric whose value at the points is 0 and whose gradient there is their normal.
bool ComputeQuadric(FaceRecognition& state) {
  if (state._QuadricIsComputed) return true;
  if (state._Points.empty() || state._Normals.size() != state._Points.size()) return false;
  const FitPoints frame(state._Points);
  VRKMathNxNFullSymMatrix<10> matrix;
  Coefficients right = Coefficients::Zero();
  for (std::size_t i = 0; i < state._Points.size(); ++i) {
    const Eigen::Vector3d p = ToEigen(frame.Transform(state._Points[i]) - VRKMathPoint{});
    const Coefficients value = GetMonomials(p);
    const Eigen::Matrix<double, 10, 3> gradient = GetGradients(p) * frame.GetScale();
    matrix += value * value.transpose() + gradient * gradient.transpose();
    right += gradient * ToEigen(state._Normals[i]);
  }
  Coefficients quadric;
  if (!matrix.Solve(right, quadric)) return false;
  SetQuadric(state, quadric, frame);
  state._QuadricIsComputed = true;
  return true;
}

// The quadric q(p) − 1 = 0.
bool ComputeConic_withoutNormal(FaceRecognition& state) {
  if (state._Points.empty()) return false;
  const FitPoints frame(state._Points);
  VRKMathNxNFullSymMatrix<9> matrix;
  Eigen::Matrix<double, 9, 1> right = Eigen::Matrix<double, 9, 1>::Zero();
  for (const VRKMathPoint& point : state._Points) {
    const VRKMathVector p = frame.Transform(point) - VRKMathPoint{};
    const Eigen::Matrix<double, 9, 1> value = GetMonomials(ToEigen(p)).head<9>();
    matrix += value * value.transpose();
    right += value;
  }
  Eigen::Matrix<double, 9, 1> solution;
  if (!matrix.Solve(right, solution)) return false;
  Coefficients quadric;
  quadric << solution, -1;
  SetQuadric(state, quadric, frame);
  return true;
}
