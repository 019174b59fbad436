#include "segmentation_steps/form_choice.h"

#include "VRKPolySegm_Utilities.h"
#include "kernels/algebraic_sphere.h"
#include "kernels/form_judge.h"
#include "kernels/torus_start.h"
#include "math/circle.h"
#include "part_surface/exactness.h"
#include "segments/patch_geometry.h"
#include "segments/surface_on_form.h"
#include "system/parallel.h"

namespace {

// Largest distance of a sphere or torus, of that of a form that bends one way only. Narrow strips lie on any
// of them: they follow noise by less.
constexpr double kMuchCloser = 0.2;

// The quadric's axis of revolution, and two across it: on a short piece it may take the wrong one.
VRKMathPlane GetFrame(const PatchShape& shape) {
  const auto quadric = ComputeConic(shape);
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

// A cone beside the cylinder would lie much closer to the points. To the first order that is a linear fit, a
// hundredth of the work of fitting a cone. Few points lie on many forms: it tells nothing of them.
bool MayBeCone(const CylinderValues& cylinder, std::span<const VRKMathPoint> points) {
  constexpr std::size_t kFew = 12;
  constexpr double kCloser = 0.8;  // largest distance, of the present one
  if (points.size() < kFew) return true;
  const VRKMathPlane frame(cylinder.point, cylinder.axis);
  Eigen::Matrix<double, Eigen::Dynamic, 6> changes(points.size(), 6);  // by radius, place, slope and axis
  Eigen::VectorXd heights(points.size());
  for (Eigen::Index i = 0; i < heights.size(); ++i) {
    const VRKMathVector u = points[static_cast<std::size_t>(i)] - cylinder.point;
    const double x = Dot(u, frame.GetFirstDirection()), y = Dot(u, frame.GetSecondDirection()),
                 along = Dot(u, cylinder.axis) / cylinder.radius, fromAxis = std::hypot(x, y);
    heights[i] = fromAxis - cylinder.radius;
    changes.row(i) << 1, x / fromAxis, y / fromAxis, along, along * x / fromAxis, along * y / fromAxis;
  }
  const Eigen::VectorXd left = heights - changes * changes.colPivHouseholderQr().solve(heights);
  return !(left.cwiseAbs().maxCoeff() >= kCloser * heights.cwiseAbs().maxCoeff());
}

// Rims round off on scans, by more than a flat face may be off its plane: there its farthest corner may be
// hardly farther off than from the form.
bool IsNearPlane(const SegmentationRun& run, double fromPlane, double fromForm) {
  constexpr double kHardlyFarther = 1.2;
  return fromPlane <= run.lengths.flat || (run.lengths.noise > 0 && fromPlane <= kHardlyFarther * fromForm);
}

// Whether a plane that is near suits the triangles as well: where it is as near, or where the form bulges
// over them by more than their vertices leave the plane, so that only these lie on it.
bool IsAsGoodAsFlat(const SegmentationRun& run, const PatchShape& shape, const CanonicForm& form,
                    double fromPlane) {
  constexpr double kMuchDeeper = 3;
  return GetLargestDistance(form, shape.centres) > kMuchDeeper * fromPlane ||
         IsPlaneAsNear(form, shape.points, run.lengths.deviation);
}

// The corners of a chamfer stand on its two edges, those of a ball in rows between as well.
bool StandsOnEdges(const CanonicForm& cone, std::span<const VRKMathPoint> points) {
  constexpr double kBeside = 0.1;  // of the height
  const auto& [centre1, centre2, axis, radius1, radius2] = std::get<TruncatedCone>(cone);
  const double height = Dot(centre2 - centre1, axis);
  return std::ranges::all_of(points, [&](const VRKMathPoint& p) {
    const double share = Dot(p - centre1, axis) / height;
    return std::min(std::abs(share), std::abs(1 - share)) <= kBeside;
  });
}

// The closest of the forms that `fit` makes of the starts, all side by side.
template <class Start, class Fit>
std::optional<CanonicForm> FitClosest(const PatchShape& shape, const std::vector<Start>& starts, Fit&& fit) {
  std::vector<CanonicForm> forms(starts.size());
  VRKParallelFor(0, static_cast<int>(starts.size()), [&](int i) {
    if (const auto form = fit(starts[i])) forms[i] = *form;
  });
  BestFit best(shape.points, 0);
  for (const CanonicForm& form : forms) best.Offer(form);
  return best.IsFound() ? std::optional(best.GetForm()) : std::nullopt;
}

}  // namespace

std::optional<CanonicForm> FitClosestCone(const PatchShape& shape) {
  std::vector<ConeValues> starts;
  if (const auto start = GetConeOfNormals(shape)) starts.push_back(*start);
  for (const VRKMathVector& axis : GetDirections(GetFrame(shape)))
    starts.push_back({shape.fitPoints.GetCentre(), axis, 0});
  shape.fitPoints.GetPlaces(2);  // once for all fits
  return FitClosest(shape, starts, [&](const ConeValues& start) {
    const auto cone = FitCone(shape.fitPoints, start, kConeIterations);
    return cone ? Truncate(*cone, shape.points) : std::nullopt;
  });
}

std::optional<CanonicForm> FindChamfer(const PatchShape& shape, const CanonicForm& round) {
  const auto cone = FitClosestCone(shape);
  const double distance = std::max(GetLargestDistance(round, shape.points), kExact * shape.diagonal);
  return cone && kMuchCloser * GetLargestDistance(*cone, shape.points) <= distance ? cone : std::nullopt;
}

bool IsBendSure(const TorusValues& torus, const PatchShape& shape) {
  constexpr std::size_t kFewest = 24;
  return torus.HasHole() || (shape.points.size() >= kFewest &&
                             GetLargestDistance(torus, shape.points) <= kExact * shape.diagonal);
}

std::optional<CanonicForm> FitClosestTorus(const PatchShape& shape, std::span<const InitialCircle> circles) {
  std::vector<std::pair<VRKMathPoint, VRKMathVector>> axes;
  const VRKMathPlane frame = GetFrame(shape);
  axes.emplace_back(frame.GetOrigin(), frame.GetNormal());
  if (const auto ring = FitRing(shape)) axes.emplace_back(ring->GetOrigin(), ring->GetNormal());
  for (const InitialCircle& circle : circles)
    for (const VRKMathVector& axis : GetDirections(VRKMathPlane(circle.centre, circle.axis)))
      axes.emplace_back(circle.centre, axis);

  struct Start {
    std::optional<TorusValues> torus;
    double distance = VRKMathInfinite;  // the largest one of the points
  };
  std::vector<Start> starts(axes.size());
  VRKParallelFor(0, static_cast<int>(axes.size()), [&](int i) {
    const auto torus = StartTorusFromProfile(shape.points, axes[i].first, axes[i].second);
    if (torus) starts[i] = {torus, GetLargestDistance(*torus, shape.points)};
  });
  constexpr std::size_t kMostFits = 3;  // they cost much more than starts
  std::erase_if(starts, [](const Start& start) { return !start.torus; });
  std::stable_sort(starts.begin(), starts.end(),
                   [](const Start& a, const Start& b) { return a.distance < b.distance; });
  if (starts.size() > kMostFits) starts.resize(kMostFits);
  if (!starts.empty()) shape.fitPoints.GetPlaces(4);  // once for all fits
  return FitClosest(shape, starts, [&](const Start& start) {
    const auto torus = FitTorus(shape.fitPoints, *start.torus, kTorusIterations);
    return torus && IsBendSure(*torus, shape) ? torus : std::nullopt;
  });
}

CanonicForm SettleForm(const SegmentationRun& run, const PatchShape& shape, const CanonicForm& form,
                       std::span<const InitialCircle> circles, bool mayBeTorus) {
  const CanonicForm plane = GetPlane(run, shape);
  const double fromPlane = GetLargestDistance(plane, shape.points),
               fromForm = GetLargestDistance(form, shape.points);
  if (IsNearPlane(run, fromPlane, fromForm) && IsAsGoodAsFlat(run, shape, form, fromPlane)) return plane;
  // The judge of forms asks for less: a few corners of cut facets, which lie under a pipe, would make it a
  // ring of many metres.
  constexpr double kCloser = 0.5;  // a cone has one parameter more than a cylinder
  CanonicForm closest = form;
  double distance = fromForm;
  const auto offer = [&](auto&& fit, double closer) {
    if (distance <= run.lengths.GetCloseFit()) return;
    const std::optional<CanonicForm> other = fit();
    if (!other) return;
    const double fromOther = GetLargestDistance(*other, shape.points);
    if (fromOther > closer * distance ||
        GetLargestDistance(*other, shape.centres) > kFarthestFromForm * shape.diagonal ||
        !AreCentresAsNear(*other, shape.centres, GetLargestDistance(form, shape.centres)))
      return;
    closest = *other;
    distance = fromOther;
  };
  if (const auto* cylinder = std::get_if<CylinderValues>(&form))
    offer([&] { return MayBeCone(*cylinder, shape.points) ? FitClosestCone(shape) : std::nullopt; }, kCloser);
  if (!Is<SphereValues>(form)) offer([&] { return FitAlgebraicSphere(shape.points); }, kMuchCloser);
  if (mayBeTorus) offer([&] { return FitClosestTorus(shape, circles); }, kMuchCloser);
  const auto chamfer = Is<SphereValues>(closest) ? FindChamfer(shape, closest) : std::nullopt;
  return chamfer && StandsOnEdges(*chamfer, shape.points) ? *chamfer : closest;
}
