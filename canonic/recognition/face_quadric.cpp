#include "kernels/oriented_fits.h"
#include "recognition/face_recognition.h"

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
  Eigen::Matrix4d transform = Eigen::Matrix4d::Identity() * frame.GetScale();
  transform.col(3) << ToEigen(frame.Transform({}) - VRKMathPoint{}), 1;
  const Eigen::Matrix4d m = transform.transpose() * quadric * transform;
  state._QuadricCoeff = {m(0, 0), m(0, 1), m(0, 2), m(0, 3), m(1, 1),
                         m(1, 2), m(1, 3), m(2, 2), m(2, 3), m(3, 3)};
}

bool ComputeQuadric(FaceRecognition& state) {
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
