/*
 * Fits a general quadric to the record's points, with their normals or without, and stores its
 * coefficients, centres and axis there as starts for the detectors. Both fits end in SetQuadric,
 * which needs the matrix together with the frame it was fitted in. A fit that fails returns before
 * that and leaves the earlier quadric in place.
 */
#include "recognition/face_quadric.h"

#include "kernels/oriented_fits.h"

namespace {

void SetQuadric(FaceRecognition& state, const Eigen::Matrix4d& quadric, const FitPoints& frame) {
  const QuadricFeatures features = ComputeCaracteristicOfConic(quadric, frame);
  state._QuadricCenter = features.pseudoCentre;
  state._SphereCenterInit = features.centre;
  state._QuadricAxis = features.axis;
  SetQuadricCoefficients(state, quadric, frame);
}

}  // namespace

void SetQuadricCoefficients(FaceRecognition& state, const Eigen::Matrix4d& quadric, const FitPoints& frame) {
  const QuadricCoefficients coefficients = GetModelCoefficients(quadric, frame);
  std::copy(coefficients.begin(), coefficients.end(), state._QuadricCoeff.begin());
}

bool ComputeQuadric(FaceRecognition& state) {
  // Only this fit sets the flag, so after ComputeConic_withoutNormal it still runs and overwrites
  // that result.
  if (state._QuadricIsComputed) return true;
  if (state._Points.empty() || state._Normals.size() != state._Points.size()) return false;
  const FitPoints frame(state._Points);
  const auto quadric = ComputeConic(frame, state._Normals);
  if (!quadric) return false;
  SetQuadric(state, *quadric, frame);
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
    const Eigen::Matrix<double, 9, 1> value = GetQuadricMonomials(ToEigen(p)).head<9>();
    // Sums the normal equations of least squares for q(p) = 1. The constant is fixed at −1, which
    // rules out the solution of all zeros but also quadrics through the frame's origin.
    matrix += value * value.transpose();
    right += value;
  }
  Eigen::Matrix<double, 9, 1> solution;
  if (!matrix.Solve(right, solution)) return false;
  QuadricCoefficients quadric;
  quadric << solution, -1;
  SetQuadric(state, GetQuadricMatrix(quadric), frame);
  return true;
}
