/*
 * Finds a torus from two border curves of a mesh face. The circles of the curves are read either
 * as parallels round the ring's axis or as the two ends of a bent tube, and a plane cut through
 * the mesh supplies what they lack. Either reading yields only a start, which FitTorusOfFace
 * refines and IsTorusOfFace checks before Accept.
 */
#include "kernels/folded_angle.h"
#include "recognition/border_curves.h"
#include "recognition/face_candidates.h"

namespace {

// Two circles round one axis, as two parallels of a torus are.
bool AreCoaxial(const InitialCircle& a, const InitialCircle& b, double tolerance) {
  constexpr double kParallel = 5;  // degrees
  // The cross product measures how far b's centre lies from a's axis; a shift along the axis is
  // free, and the radii may differ.
  return FoldedAngle(a.axis, b.axis) < kParallel &&
         Cross(b.centre - a.centre, a.axis).Norm() <= std::max(tolerance, a.radius / 100);
}

// Parallels give the axis; a plane through it cuts the tube in a circle.
std::optional<TorusValues> StartFromParallels(const FaceRecognition& state, const InitialCircle& a,
                                              const VRKMathPoint& onBorder) {
  // A border point on the axis spans no plane with it, hence the test for a zero normal.
  const VRKMathVector normal = Cross(a.axis, onBorder - a.centre).Normalized();
  if (normal == VRKMathVector{}) return std::nullopt;
  VRKPolyPlaneMeshIntersector intersector;
  const auto section = CallPlaneMeshIntersector(intersector, *state._Mesh, VRKMathPlane(a.centre, normal));
  if (!section) return std::nullopt;
  // The foot of the section's centre on the axis is the ring's centre. For the z axis through the
  // origin and a section of radius 4 round (30, 0, 5), it is (0, 0, 5), with radii 4 and 30.
  const VRKMathPoint centre = a.centre + Dot(section->centre - a.centre, a.axis) * a.axis;
  return TorusValues{centre, a.axis, section->radius, centre.DistanceTo(section->centre)};
}

// The ends of a bent tube have their like half way between them; the spine passes through all three centres.
std::optional<TorusValues> StartFromEnds(const FaceRecognition& state, const InitialCircle& a,
                                         const InitialCircle& b) {
  const double smaller = std::min(a.radius, b.radius);
  // Radii 10 and 10.15 with a _TolCheck of 0.05 give a tolerance of 0.1, so the pair is refused.
  const double tolerance = std::max(smaller / 100, 2 * state._TolCheck);
  if (std::abs(a.radius - b.radius) >= tolerance) return std::nullopt;
  VRKPolyPlaneMeshIntersector intersector;
  const auto middle = CallPlaneMeshIntersector(
      intersector, *state._Mesh, VRKMathPlane(Lerp(a.centre, b.centre, 0.5), b.centre - a.centre));
  if (!middle || std::abs(middle->radius - a.radius) >= tolerance) return std::nullopt;
  // A straight tube ends here, as its three centres stand on one line and give no circle.
  const auto spine = FoundCirclePar3Points(a.centre, middle->centre, b.centre);
  if (!spine) return std::nullopt;
  return TorusValues{spine->centre, spine->axis, a.radius, spine->radius};
}

bool DetectTorusBetween(FaceRecognition& state, const VRKRawCollint& curveA, const VRKRawCollint& curveB) {
  const auto a = FindCircleOfCurve(state, curveA), b = FindCircleOfCurve(state, curveB);
  if (!a || !b) return false;
  const VRKMathPoint onBorder = state._Points[curveA[curveA.Size() / 2 + 1] - 1];
  // Coaxial circles are never tried as ends, even when their start fails.
  const auto start = AreCoaxial(*a, *b, state._TolCheck) ? StartFromParallels(state, *a, onBorder)
                                                         : StartFromEnds(state, *a, *b);
  if (!start) return false;
  const auto torus = FitTorusOfFace(state, *start);
  return torus && IsTorusOfFace(state, *torus, state._TolCheck) && Accept(state, *torus);
}

}  // namespace

bool DetectTorusByThreeCircles(FaceRecognition& state) {
  return state._Borders.size() == 2 && DetectTorusBetween(state, state._Borders[0], state._Borders[1]);
}

bool QuickDetectTorus(FaceRecognition& state) {
  std::vector<VRKRawCollint> curves = state._Borders;
  // A single border can still serve if its corners divide it into at least two curves.
  if (curves.size() == 1) curves = CutAtCorners(state, curves.front());
  if (curves.size() < 2) return false;
  SortByLength(state, curves);
  return DetectTorusBetween(state, curves[0], curves[1]);
}
