#include "segmentation_steps/form_choice.h"

#include "VRKPolySegm_Utilities.h"
#include "kernels/algebraic_sphere.h"
#include "kernels/torus_start.h"
#include "math/circle.h"
#include "segments/patch_geometry.h"

namespace {

// The quadric's axis of revolution, and two across it: on a short piece it may take the wrong one.
VRKMathPlane GetFrame(const PatchShape& shape) {
  const auto quadric = ComputeConic(shape.fitPoints, shape.normals);
  if (!quadric) return VRKMathPlane(shape.fitPoints.GetCentre(), {0, 0, 1});
  const QuadricFeatures features = ComputeCaracteristicOfConic(*quadric, shape.fitPoints);
  return VRKMathPlane(features.pseudoCentre, features.axis);
}

std::array<VRKMathVector, 3> GetDirections(const VRKMathPlane& frame) {
  return {frame.GetNormal(), frame.GetFirstDirection(), frame.GetSecondDirection()};
}

// The plane and centre of the circle along which a narrow strip runs.
std::optional<VRKMathPlane> FitRing(const PatchShape& shape) {
  VRKMathPlane plane;
  if (VRKPolySegm_Utilities::ComputeMeanPlane_P(shape.points, plane, false) != 0) return std::nullopt;
  std::vector<VRKMathPoint2D> projected;
  for (const VRKMathPoint& p : shape.points) {
    VRKMathPoint2D& q = projected.emplace_back();
    plane.Project(p, q.x, q.y);
  }
  const auto circle = VRKFitCircle(projected);
  if (!circle) return std::nullopt;
  return VRKMathPlane(plane.EvalPoint(circle->centre.x, circle->centre.y), plane.GetNormal());
}

CanonicForm GetPlane(const SegmentationRun& run, const PatchShape& shape) {
  const auto mean = GetMeanPlane(run.mesh, shape.facets, GetMeanNormal(run, shape.facets));
  return mean ? PlaneValues{mean->GetOrigin(), mean->GetNormal()} : CanonicForm();
}

}  // namespace

std::optional<CanonicForm> FitClosestCone(const PatchShape& shape) {
  BestFit best(shape.points, 0);
  const auto offer = [&](const ConeValues& start) {
    if (const auto cone = FitCone(shape.fitPoints, start, kConeIterations))
      best.Offer(Truncate(*cone, shape.points));
  };
  if (const auto start = GetConeOfNormals(shape)) offer(*start);
  for (const VRKMathVector& axis : GetDirections(GetFrame(shape)))
    offer({shape.fitPoints.GetCentre(), axis, 0});
  return best.IsFound() ? std::optional(best.GetForm()) : std::nullopt;
}

std::optional<CanonicForm> FitClosestTorus(const PatchShape& shape, std::span<const InitialCircle> circles) {
  std::vector<std::pair<double, TorusValues>> starts;  // with the largest distance of the points
  const auto addStart = [&](const VRKMathPoint& point, const VRKMathVector& axis) {
    if (const auto start = StartTorusFromProfile(shape.points, point, axis))
      starts.emplace_back(GetLargestDistance(*start, shape.points), *start);
  };
  const VRKMathPlane frame = GetFrame(shape);
  addStart(frame.GetOrigin(), frame.GetNormal());
  if (const auto ring = FitRing(shape)) addStart(ring->GetOrigin(), ring->GetNormal());
  for (const InitialCircle& circle : circles)
    for (const VRKMathVector& axis : GetDirections(VRKMathPlane(circle.centre, circle.axis)))
      addStart(circle.centre, axis);

  constexpr std::size_t kMostFits = 3;  // they cost much more than starts
  std::stable_sort(starts.begin(), starts.end(),
                   [](const auto& a, const auto& b) { return a.first < b.first; });
  if (starts.size() > kMostFits) starts.resize(kMostFits);
  BestFit best(shape.points, 0);
  for (const auto& [distance, start] : starts)
    if (const auto torus = FitTorus(shape.fitPoints, start, kTorusIterations); torus && torus->HasHole())
      best.Offer(torus);
  return best.IsFound() ? std::optional(best.GetForm()) : std::nullopt;
}

bool AreCentresAsNear(const CanonicForm& form, std::span<const VRKMathPoint> centres,
                      double distanceFromOther) {
  constexpr double kMuchFarther = 1.5, kBulge = 0.05;  // the latter of the radius, over a coarse triangle
  return GetLargestDistance(form, centres) <=
         std::max(kMuchFarther * distanceFromOther, kBulge * GetSmallestRadius(form));
}

CanonicForm SettleForm(const SegmentationRun& run, const PatchShape& shape, const CanonicForm& form,
                       std::span<const InitialCircle> circles) {
  constexpr double kCloser = 0.5, kMuchCloser = 0.2, kNearlyAsClose = 1.2, kMuchDeeper = 3;
  constexpr double kHardlyBent = 10;  // radius per diagonal
  const double exact = run.lengths.Widen(run.lengths.exact / 10);
  double distance = GetLargestDistance(form, shape.points);
  const CanonicForm plane = GetPlane(run, shape);
  const double fromPlane = GetLargestDistance(plane, shape.points);
  const bool isHardlyBent =
      GetLargestRadius(form) > kHardlyBent * shape.diagonal && fromPlane <= kNearlyAsClose * distance;
  // A form bulges over its triangles by less than its vertices leave the plane. Else only they lie on it.
  const bool isBulging = GetLargestDistance(form, shape.centres) > kMuchDeeper * fromPlane;
  if ((isHardlyBent || isBulging) && fromPlane <= run.lengths.flat) return plane;
  CanonicForm closest = form;
  const auto offer = [&](const std::optional<CanonicForm>& other, double closer) {
    if (distance <= exact || !other) return;
    const double fromOther = GetLargestDistance(*other, shape.points);
    if (fromOther > closer * distance ||
        !AreCentresAsNear(*other, shape.centres, GetLargestDistance(form, shape.centres)))
      return;
    closest = *other;
    distance = fromOther;
  };
  if (Is<CylinderValues>(form)) offer(FitClosestCone(shape), kCloser);
  if (const auto sphere = FitAlgebraicSphere(shape.points); sphere && !Is<SphereValues>(form))
    offer(*sphere, kMuchCloser);
  offer(FitClosestTorus(shape, circles), kMuchCloser);
  return closest;
}
