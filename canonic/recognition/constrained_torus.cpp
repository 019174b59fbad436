#include "VRKPolySegm_Utilities.h"
#include "kernels/algebraic_torus.h"
#include "kernels/imposed_fits.h"
#include "kernels/torus_start.h"
#include "math/inertial_frame.h"
#include "mesh_tools/facet_sets.h"
#include "part_surface/exactness.h"
#include "recognition/constrained_fits.h"

namespace {

// The solution that the caller gave, when it tells all that is not imposed. A centre at the origin counts as
// not given.
std::optional<TorusValues> GetInitialSolution(const FaceRecognition& state, const ImposedTorus& imposed) {
  const bool isComplete =
      state._InitPoint.DistanceTo({}) > 0 && (imposed.axis || IsImposed(state._InitAxis)) &&
      (imposed.minor || state._InitValue1 > 0) && (imposed.major || state._InitValue2 > 0);
  if (!isComplete) return std::nullopt;
  return TorusValues{state._InitPoint, state._InitAxis, state._InitValue1, state._InitValue2};
}

// The circle through the imposed section points is the middle of the tube.
std::optional<TorusValues> GetSpineOfSections(const FaceRecognition& state) {
  double radius = 0, error = 0;
  VRKMathPoint centre;
  VRKMathVector normal;
  if (!VRKPolySegm_Utilities::DetectBestCircle(state._ImposedPlanePoints, radius, centre, normal, error))
    return std::nullopt;
  return TorusValues{centre, normal, state._ImposedPlaneDistance, radius};
}

// Starts round an axis direction, through given centres and through the middle of the circle that the points
// form, seen along it.
void AddStartsAlong(const VRKMathVector& axis, const FaceRecognition& state,
                    std::vector<VRKMathPoint> axisPoints, std::vector<TorusValues>& starts) {
  if (const auto circle = FitCircleAlong(*state._FitPoints, axis)) axisPoints.push_back(circle->point);
  for (const VRKMathPoint& point : axisPoints)
    if (const auto torus = StartTorusFromProfile(state._Points, point, axis)) starts.push_back(*torus);
}

std::vector<VRKMathVector> GetAxisDirections(const FaceRecognition& state, const ImposedTorus& imposed) {
  if (imposed.axis) return {*imposed.axis};
  std::vector<VRKMathVector> directions;
  if (state._QuadricAxis != VRKMathVector{}) directions.push_back(state._QuadricAxis);
  if (const auto frame = InertialFrame_P(state._Points))
    directions.insert(directions.end(), frame->axes.begin(), frame->axes.end());
  return directions;
}

std::optional<CylinderValues> FitPipe(const FaceRecognition& state) {
  BestFit best(state._Points, 0);
  for (const VRKMathVector& axis : GetAxisDirections(state, {}))
    if (const auto circle = FitCircleAlong(*state._FitPoints, axis))
      best.Offer(FitCylinder(*state._FitPoints, *circle));
  return best.IsFound() ? std::optional(std::get<CylinderValues>(best.GetForm())) : std::nullopt;
}

// A short noisy elbow does not show its centre, but its pipe. That is bent to both sides across the given
// axis, or else to four: the nearest torus that is fitted from there, with nothing imposed.
std::optional<TorusValues> BendPipe(const FaceRecognition& state, const ImposedTorus& imposed) {
  constexpr double kUsualRing = 5;  // radii of the pipe
  const FitPoints& points = *state._FitPoints;
  const auto pipe = FitPipe(state);
  if (!pipe) return std::nullopt;
  const VRKMathPlane section(points.GetCentre(), pipe->axis);
  const VRKMathPoint middle = pipe->point - section.GetHeight(pipe->point) * pipe->axis;
  const VRKMathVector u = section.GetFirstDirection(), v = section.GetSecondDirection();
  const double ring = imposed.major.value_or(kUsualRing * pipe->radius);
  BestFit best(state._Points, 0);
  for (const VRKMathVector& axis :
       imposed.axis ? std::vector{*imposed.axis, -*imposed.axis} : std::vector{u, v, -u, -v}) {
    const VRKMathVector toCentre = Cross(axis, pipe->axis).Normalized();
    best.Offer(FitTorus(points, {middle + ring * toCentre, axis, pipe->radius, ring}));
  }
  return best.IsFound() ? std::optional(std::get<TorusValues>(best.GetForm())) : std::nullopt;
}

// The nearest torus to the points. Three circles round an axis also lie on tori that cross themselves, a
// little nearer or farther: as long as no radius is imposed, one with a hole comes first.
class BestTorus {
 public:
  BestTorus(std::span<const VRKMathPoint> points, const ImposedTorus& imposed)
      // With both radii imposed, and one of them a little off, rings that lie askew across a short bend may
      // be as near on average.
      : m_Nearest(points, imposed.minor && imposed.major ? std::optional(0.0) : std::nullopt),
        m_WithHole(points),
        m_IsHoleExpected(!imposed.minor && !imposed.major),
        m_Exact(kExact * GetBoxOfPoints(points).GetDiagonal()) {}

  void Offer(const std::optional<TorusValues>& torus) {
    m_Nearest.Offer(torus);
    if (m_IsHoleExpected && torus && torus->HasHole()) m_WithHole.Offer(torus);
  }
  bool IsFound() const { return m_Nearest.IsFound(); }
  const BestFit& Get() const {
    constexpr double kAsNear =
        3;  // times; errors across one surface are shorter across another that crosses it
    return m_WithHole.GetMeanDistance() <= kAsNear * m_Nearest.GetMeanDistance() + m_Exact ? m_WithHole
                                                                                           : m_Nearest;
  }
  bool IsExact() const { return Get().GetLargestDistance() <= m_Exact; }  // no other torus comes nearer

 private:
  BestFit m_Nearest, m_WithHole;
  const bool m_IsHoleExpected;
  const double m_Exact;
};

void FitFromManyStarts(const FaceRecognition& state, const ImposedTorus& imposed, BestTorus& best) {
  const FitPoints& points = *state._FitPoints;
  std::vector<TorusValues> starts;
  if (const auto bent = BendPipe(state, imposed)) starts.push_back(*bent);
  if (const auto spine = GetSpineOfSections(state)) starts.push_back(*spine);
  std::vector<VRKMathPoint> centres{state._QuadricCenter};  // or the one that the caller gave
  if (const auto axis = FindTorusAxis(points)) centres.insert(centres.begin(), axis->centre);
  for (const VRKMathVector& axis : GetAxisDirections(state, imposed))
    AddStartsAlong(axis, state, centres, starts);
  for (const TorusValues& start : starts) {
    best.Offer(FitTorus(points, imposed, start));
    if (best.IsExact()) return;
    // What is imposed may lie far from the start: with it set free the fit comes nearer.
    if (const auto free = FitTorus(points, {.axis = imposed.axis}, start))
      best.Offer(FitTorus(points, imposed, *free));
    if (best.IsExact()) return;
  }
}

}  // namespace

int VRKPolyCanonicRecognizePolyFace::Run_FixedConstraintsForTorus(double, VRKMathVector& ioAxis,
                                                                  double iMinorRadius, double iMajorRadius,
                                                                  const VRKMathPoint* iCenter) {
  FaceRecognition& state = *_State;
  ImposedTorus imposed;
  if (IsImposed(ioAxis)) imposed.axis = ioAxis.Normalized();
  if (iMinorRadius > 0) imposed.minor = iMinorRadius;
  if (iMajorRadius > 0) imposed.major = iMajorRadius;
  if (!imposed.axis && !imposed.minor && !imposed.major) return 1;
  if (!InitDataForConstraintes(state)) return 1;
  if (imposed.axis) ioAxis = *imposed.axis;
  if (iCenter) state._QuadricCenter = *iCenter;
  state._FixedConstraintForm = true;
  BestTorus best(state._Points, imposed);
  if (const auto start = GetInitialSolution(state, imposed))
    best.Offer(FitTorus(*state._FitPoints, imposed, *start));
  if (!best.IsFound()) FitFromManyStarts(state, imposed, best);
  return KeepFit(state, best.Get());
}
