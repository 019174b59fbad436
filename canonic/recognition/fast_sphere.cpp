#include "kernels/algebraic_sphere.h"
#include "math/circle.h"
#include "recognition/fast_surface.h"

namespace {

// The first four vertices, in their order, that are well apart, not on one line and not in one plane.
std::vector<VRKMathPoint> ChooseFourPoints(const FastSurface& surface) {
  constexpr double kSmallestAngle = 0.02;  // radians
  const auto isOpen = [](double angle) { return angle > kSmallestAngle && angle < VRKPI - kSmallestAngle; };
  std::vector<VRKMathPoint> chosen;
  for (const auto& v : surface.GetVertices()) {
    const VRKMathPoint& p = v.position;
    if (chosen.empty()) {
      chosen.push_back(p);
      continue;
    }
    const VRKMathVector d = p - chosen[0];
    if (!(d.Norm() > surface.GetTolerances().Exact)) continue;
    const VRKMathVector first = chosen.size() > 1 ? chosen[1] - chosen[0] : VRKMathVector{};
    if (chosen.size() >= 2 && !isOpen(first.GetAngleTo(d))) continue;  // also passes over repeated points
    if (chosen.size() == 3 && !isOpen(Cross(first, chosen[2] - chosen[0]).GetAngleTo(Cross(first, d))))
      continue;
    chosen.push_back(p);
    if (chosen.size() == 4) break;
  }
  return chosen;
}

// The axes of the circles through two triples of points meet in the centre.
std::optional<SphereValues> FindThroughFourPoints(const FastSurface& surface) {
  const std::vector<VRKMathPoint> p = ChooseFourPoints(surface);
  if (p.size() < 4) return std::nullopt;
  const double sag = surface.GetTolerances().Sag;
  const auto first = VRKMathSetOfPointsND::FindCircle({p.data(), 3}, sag);
  const auto second = VRKMathSetOfPointsND::FindCircle({p.data() + 1, 3}, sag);
  if (!first || !second) return std::nullopt;
  VRKMathLine axis1, axis2;
  axis1.SetOrigin(first->centre);
  axis1.SetDirection(Cross(first->direction1, first->direction2));
  axis2.SetOrigin(second->centre);
  axis2.SetDirection(Cross(second->direction1, second->direction2));
  double on2 = 0, on1 = 0;
  const double largestRadius = VRKGetDefaultTolerance().GetLargeValue();
  if (axis1.Intersect(axis2, largestRadius, surface.GetTolerances().Exact, on2, on1) != 1)
    return std::nullopt;
  const VRKMathPoint centre = axis1.EvalPoint(on1);
  return SphereValues{centre, centre.DistanceTo(p[0])};
}

}  // namespace

CanonicForm RecognizeSphere(const FastSurface& surface) {
  const auto sphere = FitAlgebraicSphere(surface.GetPositions());
  if (sphere && surface.IsRadiusPlausible(sphere->radius) && surface.Accepts(*sphere)) return *sphere;
  const auto ofPoints = FindThroughFourPoints(surface);
  return ofPoints && surface.Accepts(*ofPoints) ? CanonicForm(*ofPoints) : CanonicForm();
}
