/*
 * Fits a cylinder whose axis, radius or both are imposed to the prepared points.
 * Run_FixedConstraintsForCylinder picks the kind of fit from what the caller gave, and the helpers
 * supply the cylinders to start from. The candidates go to one BestFit, whose winner KeepFit
 * writes to the state. InitDataForConstraintes has to succeed first, as the fits read _FitPoints
 * and _QuadricAxis from the state.
 */
#include "kernels/imposed_fits.h"
#include "math/inertial_frame.h"
#include "recognition/constrained_fits.h"
#include "system/output.h"

namespace {

// Points of the axis from which a cylinder of imposed radius is fitted: a shallow arc fits on both of its
// sides.
std::vector<VRKMathPoint> GetAxisPoints(const FitPoints& points, const VRKMathVector& axis, double radius) {
  std::vector<VRKMathPoint> starts;
  if (const auto circle = FitCircleAlong(points, axis)) starts.push_back(circle->point);
  std::vector<VRKMathPoint> flattened;
  // Flattening along the axis, which must have unit length, keeps the length of a long cylinder
  // from weighing in the frame.
  for (const VRKMathPoint& p : points.GetPoints())
    flattened.push_back(p - Dot(p - points.GetCentre(), axis) * axis);
  const VRKMathVector across = Cross(axis, InertialFrame_P(flattened)->axes[0]).Normalized();
  // With radius 10 these two starts lie 10 to either side of the centre of the points, 20 apart.
  for (const double side : {-1.0, 1.0}) starts.push_back(points.GetCentre() + side * radius * across);
  return starts;
}

void FitAlongAxis(BestFit& best, const FitPoints& points, const VRKMathVector& axis) {
  const auto circle = FitCircleAlong(points, axis);
  if (!circle) return;
  // The plain circle competes too, so there is still a result when the refined fit gives none.
  best.Offer(circle);
  best.Offer(FitCylinder(points, {.axis = axis}, *circle));
}

// The axis is searched from that of the quadric and from the principal axes of the points.
void FitOfRadius(BestFit& best, const FitPoints& points, const VRKMathVector& quadricAxis, double radius) {
  std::vector<VRKMathVector> directions;
  // A zero vector stands for no quadric axis. With one, and three principal axes, at most 4 * 3 =
  // 12 fits are tried.
  if (quadricAxis != VRKMathVector{}) directions.push_back(quadricAxis);
  const auto frame = InertialFrame_P(points.GetPoints());
  directions.insert(directions.end(), frame->axes.begin(), frame->axes.end());
  for (const VRKMathVector& direction : directions)
    for (const VRKMathPoint& start : GetAxisPoints(points, direction, radius))
      best.Offer(FitCylinder(points, {.radius = radius}, {start, direction, radius}));
}

// Tells the shares of the points on the cylinders from two starts: none, as there is neither.
void ReportNoCylinder(const FaceRecognition& state) {
  if (state._IsPointSet)
    VRKHVMOutput::GetOut() << " on rentre dans le cas 4 :: error  0         opercent_pts_ok_2 0\n";
}

}  // namespace

int VRKPolyCanonicRecognizePolyFace::Run_FixedConstraintsForCylinder(double, VRKMathVector& ioAxis,
                                                                     double iRadius,
                                                                     const VRKMathPoint* iInitCenter) {
  FaceRecognition& state = *_State;
  const bool hasAxis = IsImposed(ioAxis), hasRadius = iRadius > 0;
  if (!hasAxis && !hasRadius) return 1;
  if (!InitDataForConstraintes(state)) {
    ReportNoCylinder(state);
    return 1;
  }
  if (hasAxis) ioAxis.Normalize();
  if (iInitCenter)
    VRKHVMOutput::GetOut() << " contrainte sur cylindre passant par iInitCenter = " << *iInitCenter << '\n';
  state._FixedConstraintForm = true;
  const FitPoints& points = *state._FitPoints;
  BestFit best(points.GetPoints());
  // The order of the cases matters: axis and point together come before a given radius, which then
  // stays free.
  if (hasAxis && iInitCenter)
    best.Offer(FitCylinder(points, {.axis = ioAxis, .axisPoint = *iInitCenter}, {*iInitCenter, ioAxis, 0}));
  else if (hasAxis && hasRadius)
    for (const VRKMathPoint& start : GetAxisPoints(points, ioAxis, iRadius))
      best.Offer(FitCylinder(points, {.axis = ioAxis, .radius = iRadius}, {start, ioAxis, iRadius}));
  else if (hasAxis)
    FitAlongAxis(best, points, ioAxis);
  else
    FitOfRadius(best, points, state._QuadricAxis, iRadius);
  if (!best.IsFound()) ReportNoCylinder(state);
  return KeepFit(state, best);
}
