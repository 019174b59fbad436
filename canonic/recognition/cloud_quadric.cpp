#include "kernels/algebraic_quadric.h"
#include "math/matrix.h"
#include "recognition/face_quadric.h"
#include "system/output.h"

namespace {

using Recogniser = VRKPolyCanonicRecognizePolyFace;

// The axis of a cylinder is one of the quadric's directions: the one whose cylinder holds most points.
bool SetCylinderAxis(FaceRecognition& state, const FitPoints& points, const Eigen::Matrix3d& directions) {
  BestFit best(state._Points, state._TolOnVertices);
  for (int k = 0; k < 3; ++k) best.Offer(FitCircleAlong(points, ToVector(directions.col(k))));
  if (!best.IsFound()) return false;
  state._QuadricCenter = GetPoint(best.GetForm());
  state._QuadricAxis = GetAxis(best.GetForm());
  return true;
}

// The axis of a cone is the direction whose eigenvalue alone has its sign.
bool SetConeAxis(FaceRecognition& state, const VRKMathEigenVal<3>& eigen) {
  const auto& w = eigen.values;  // increasing
  if (!(w[0] < 0 && w[2] > 0) || w[1] == 0) return false;
  state._QuadricAxis = ToVector(eigen.vectors.col(w[1] > 0 ? 0 : 2));
  return true;
}

}  // namespace

bool ComputeQuadricForInit(FaceRecognition& state) {
  const FitPoints points(state._Points);
  const auto quadric = FitAlgebraicQuadric(points);
  if (!quadric) return false;
  SetQuadricCoefficients(state, *quadric, points);
  state._QuadricAxis = {};
  state._QuadricCenter = {};
  const VRKMathNxNFullSymMatrix<3> quadratic(quadric->topLeftCorner<3, 3>());
  const VRKMathEigenVal<3> eigen = quadratic.EvalEigenVal();
  const int forcedForm = state._ForcedType - 1;
  if (forcedForm == Recogniser::Cylinder) {
    if (!SetCylinderAxis(state, points, eigen.vectors)) return false;
  } else {
    constexpr double kNoCentre = 1e-9;  // determinant for coefficients that are a unit vector
    if (std::abs(quadratic.determinant()) < kNoCentre) return false;
    const Eigen::Vector3d centre = eigen.SolveMinimumNorm(-quadric->topRightCorner<3, 1>(), 0);
    state._QuadricCenter = points.GetCentre() + ToVector(centre) / points.GetScale();
    if (forcedForm == Recogniser::Cone && !SetConeAxis(state, eigen)) return false;
  }
  state._SphereCenterInit = state._QuadricCenter;
  return true;
}

// Which of the quadric's directions is the axis follows from the forced form; when none is forced, only the
// other quadric names one, for noisy points as for exact ones.
bool StartFromQuadric(FaceRecognition& state) {
  state._QuadricAxis = {};
  const bool isFound = state._ForceDetection
                           ? ComputeQuadricForInit(state) || ComputeConic_withoutNormal(state)
                           : ComputeConic_withoutNormal(state) || ComputeQuadricForInit(state);
  state._FitPoints.emplace(state._Points);
  if (isFound) return true;
  const auto frame = InertialFrame_P(state._Points);
  if (!frame || IsFlat(*frame)) {
    VRKHVMOutput::GetOut() << " ATTENTION : ComputeQuadric Results   \n";
    return false;
  }
  state._QuadricCenter = state._SphereCenterInit = frame->centroid;
  state._QuadricAxis = {};
  return true;
}
