/*
 * Fits a plane, sphere or cone with imposed values, and holds the preparation and the finish that
 * constrained fits share. A sphere or cone run checks its values, lets InitDataForConstraintes
 * fill the points and a starting centre, offers fits from several starts to a BestFit and has
 * KeepFit store the winner. The plane needs neither quadric nor starts, as its normal is given.
 * The overloads that take points put them into the state and then call the run that works on it.
 */
#include "recognition/constrained_fits.h"

#include "kernels/algebraic_sphere.h"
#include "kernels/imposed_fits.h"
#include "system/output.h"

namespace {

using Recogniser = VRKPolyCanonicRecognizePolyFace;

// Every vertex and every triangle counts: nothing is left out along straight borders.
bool ReadWholeFace(FaceRecognition& state) {
  if (state._ConstraintDataReady) return true;
  if (!ReadFace(state)) return false;
  state._FilteredPoints = state._Points;
  state._FilteredCenters = state._TriangleCenters;
  state._FitPoints.emplace(state._FilteredPoints);
  // Set last, so that a failed read is tried again by the next run, while a finished one is
  // reused.
  state._ConstraintDataReady = true;
  return true;
}

std::vector<VRKMathPoint> GetVertices(const VRKIPolySurface& surface) {
  std::vector<VRKMathPoint> points;
  for (const int v : surface.GetVertexIterator()) points.push_back(surface.GetVertexPosition(v));
  return points;
}

// A few triangles without area do no harm to a fit, but a face on one line has no normal anywhere.
bool HasArea(const FaceRecognition& state) {
  if (FindMeanPlane(state._Points)) return true;
  VRKHVMOutput::GetOut() << " Erreur lors du calcul de la normal a la facet : " << state._Triangles[1]
                         << '\n';
  return false;
}

}  // namespace

bool InitDataForConstraintes(FaceRecognition& state) {
  // A point set gets its quadric and _FitPoints from StartFromQuadric. A face is read first, since
  // HasArea and ComputeQuadric work on what was read.
  if (!(state._IsPointSet ? StartFromQuadric(state) : ReadWholeFace(state) && HasArea(state))) return false;
  // A face without a quadric is no failure: the centre of its points serves as the start instead.
  if (!state._IsPointSet && !ComputeQuadric(state)) {
    VRKHVMOutput::GetOut() << " ERROR IN ComputeQuadric \n";
    state._QuadricCenter = state._SphereCenterInit = state._FitPoints->GetCentre();
  }
  // KeepFit leaves the forms alone when nothing was found, so those of an earlier run have to go
  // here.
  ClearForms(state);
  state._ListOfPointsOK.RemoveAll();
  return true;
}

int KeepFit(FaceRecognition& state, const BestFit& best) {
  if (!best.IsFound()) return 1;
  state._Form = best.GetForm();
  SetBestForm(state, best.GetForm());
  return 0;
}

bool IsImposed(const VRKMathVector& axis) {
  // The limit is a squared length: (0.002, 0, 0) gives 4e-6 and is imposed, (0.0005, 0, 0) gives
  // 2.5e-7 and counts as not given. NaN fails the first test.
  return axis.SquareNorm() > 1e-6 && axis.Normalized() != VRKMathVector{};
}

int Recogniser::Run_FixedConstraintsForPlane(const VRKMathVector& iNormal) {
  FaceRecognition& state = *_State;
  const VRKMathVector normal = iNormal.Normalized();
  const std::vector<VRKMathPoint> points =
      state._Surface ? GetVertices(FaceAlone(*state._Surface).Get()) : state._Points;
  const bool isReadable = !points.empty() && (state._IsPointSet || ReadWholeFace(state));
  // The comparison is negated so that a NaN normal is refused too.
  if (!(iNormal.SquareNorm() >= 1e-6) || normal == VRKMathVector{} || !isReadable) {
    VRKHVMOutput::GetOut() << " Invalid Planar Constraint \n";
    return 1;
  }
  ClearForms(state);
  state._ListOfPointsOK.RemoveAll();
  if (state._IsPointSet && !state._AllPointsOK) {
    RansacForPlaneDetection(state, &normal);
    return Is<PlaneValues>(*state._Form) ? 0 : 1;
  }
  // With the normal fixed only the offset is free, and the centre of the points settles it without
  // a search.
  state._Form = PlaneValues{FitPoints(points).GetCentre(), normal};
  SetBestForm(state, *state._Form);
  return 0;
}

int Recogniser::Run_FixedConstraintsForSphere(double, double iRadius, const VRKMathPoint*) {
  FaceRecognition& state = *_State;
  if (!(iRadius > 0) || !InitDataForConstraintes(state)) return 1;
  state._FixedConstraintForm = true;
  // A shallow cap fits on both sides of its points.
  const FitPoints& points = *state._FitPoints;
  std::vector<VRKMathPoint> starts{state._QuadricCenter, points.GetCentre()};
  if (const auto sphere = FitAlgebraicSphere(points.GetPoints())) starts.push_back(sphere->centre);
  BestFit best(points.GetPoints());
  // Each start is also mirrored through the centre of the points: a start at height 4 with the
  // centre at 1 gives 1 + (1 - 4) = -2. Three starts make six fits.
  for (const VRKMathPoint& start : starts)
    for (const VRKMathPoint& centre : {start, points.GetCentre() + (points.GetCentre() - start)})
      best.Offer(FitSphereOfRadius(points, iRadius, centre));
  return KeepFit(state, best);
}

int Recogniser::Run_FixedConstraintsForCone(double, VRKMathVector& ioAxis, double, double,
                                            const VRKMathPoint* iPoint) {
  FaceRecognition& state = *_State;
  if (!IsImposed(ioAxis) || !InitDataForConstraintes(state)) return 1;
  ioAxis.Normalize();
  state._FixedConstraintForm = true;
  const FitPoints& points = *state._FitPoints;
  std::vector<VRKMathPoint> starts{state._QuadricCenter, points.GetCentre()};
  // The caller's point is one more start and no condition: a cone from another start may win.
  if (iPoint) starts.push_back(*iPoint);
  BestFit best(points.GetPoints());
  for (const VRKMathPoint& start : starts)
    if (const auto cone = FitConeAlong(points, ioAxis, start, 0.5))
      best.Offer(Truncate(*cone, points.GetPoints()));
  return KeepFit(state, best);
}

int Recogniser::Run_FixedConstraintsForPlane(std::span<const VRKMathPoint> iPoints,
                                             const VRKMathVector& iNormal) {
  if (!_State->_Surface) TakePoints(*_State, iPoints);  // of a recogniser with a face that face is fitted
  return Run_FixedConstraintsForPlane(iNormal);
}
int Recogniser::Run_FixedConstraintsForSphere(std::span<const VRKMathPoint> iPoints, double iTol,
                                              double iRadius, const VRKMathPoint* iCenter) {
  // Has to come before the run, which takes its points from the state.
  TakePoints(*_State, iPoints);
  return Run_FixedConstraintsForSphere(iTol, iRadius, iCenter);
}
int Recogniser::Run_FixedConstraintsForCone(std::span<const VRKMathPoint> iPoints, double iTol,
                                            VRKMathVector& ioAxis, double iValue1, double iValue2,
                                            const VRKMathPoint* iPoint) {
  TakePoints(*_State, iPoints);
  return Run_FixedConstraintsForCone(iTol, ioAxis, iValue1, iValue2, iPoint);
}
int Recogniser::Run_FixedConstraintsForTorus(std::span<const VRKMathPoint> iPoints, double iTol,
                                             VRKMathVector& ioAxis, double iMinorRadius, double iMajorRadius,
                                             const VRKMathPoint* iCenter) {
  TakePoints(*_State, iPoints);
  return Run_FixedConstraintsForTorus(iTol, ioAxis, iMinorRadius, iMajorRadius, iCenter);
}
int Recogniser::Run_FixedConstraintsForCylinder(std::span<const VRKMathPoint> iPoints, double iTol,
                                                VRKMathVector& ioAxis, double iRadius,
                                                const VRKMathPoint* iInitCenter) {
  TakePoints(*_State, iPoints);
  // ioAxis is passed on by reference, so an imposed axis comes back to the caller with unit length
  // once the preparation has succeeded.
  return Run_FixedConstraintsForCylinder(iTol, ioAxis, iRadius, iInitCenter);
}
