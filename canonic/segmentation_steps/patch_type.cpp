#include "segmentation_steps/patch_type.h"

#include "kernels/algebraic_sphere.h"
#include "kernels/folded_angle.h"
#include "part_surface/facets_on_form.h"
#include "segmentation_steps/form_choice.h"
#include "segments/patch_topology.h"

namespace {

constexpr double kMost = 90;     // percent of the points that must lie on a form
constexpr double kMaxTurn = 60;  // degrees between a fitted axis and its start

class TypeDetector {
 public:
  TypeDetector(const SegmentationRun& run, const PatchShape& shape, const TypeRequest& request)
      : m_Run(run), m_Shape(shape), m_Request(request) {}

  // None: go on. No form: the triangles are too small a part of theirs, and nothing else is tried.
  using Verdict = std::optional<CanonicForm>;
  Verdict TryStartCircles() const;
  Verdict TryGrownCone() const;
  Verdict TryQuadric() const;

 private:
  std::optional<VRKMathVector> GetAxisAcrossNormals() const;
  Verdict TryCylinder(const CylinderValues& start) const;
  Verdict TryCone(const ConeValues& start) const;
  Verdict TrySphere() const;

  bool AreOnForm(const CanonicForm& form, double tolerance) const;
  bool AreCentresNear(const CanonicForm& form, double radius) const;
  bool AreOthersOnForm(const CanonicForm& form, double tolerance) const;
  double GetShareOfNormals(const VRKMathVector& axis, double below) const;
  double GetTolerance(double radius) const { return m_Run.lengths.GetTolerance(radius); }
  bool IsSmall() const { return m_Shape.points.size() < 6 || m_Shape.facets.Size() < 4; }
  Verdict LimitArea(const CanonicForm& form, double area) const;
  bool CanBeSwept(const std::vector<QuadricCurvature>& curvatures) const;

  const SegmentationRun& m_Run;
  const PatchShape& m_Shape;
  const TypeRequest& m_Request;
};

// Most vertices lie within the tolerance, or nearly all within twice as much.
bool TypeDetector::AreOnForm(const CanonicForm& form, double tolerance) const {
  constexpr double kHalf = 45, kNearlyAll = 99;
  const double within = MeasureForm(form, m_Shape.points, tolerance).within;
  if (within > kMost) return true;
  return within >= kHalf &&
         MeasureForm(form, m_Shape.points, std::min(2 * tolerance, m_Run.lengths.Get(0.1))).within >
             kNearlyAll;
}

// Few vertices lie on many forms: a flat face of two triangles has its corners on a cylinder as well.
bool TypeDetector::AreCentresNear(const CanonicForm& form, double radius) const {
  return GetLargestDistance(form, m_Shape.centres) <=
         std::max(m_Run.lengths.Widen(m_Run.tolerances._Sag), radius / 20);
}

bool TypeDetector::AreOthersOnForm(const CanonicForm& form, double tolerance) const {
  constexpr double kEnough = 75;
  return m_Request.others.empty() || MeasureForm(form, m_Request.others, tolerance).within >= kEnough;
}

// The percentage of triangles whose normals make a smaller angle with the axis.
double TypeDetector::GetShareOfNormals(const VRKMathVector& axis, double below) const {
  const auto count = std::count_if(m_Shape.facets.begin(), m_Shape.facets.end(), [&](int facet) {
    return FoldedAngle(m_Run._FacetNormals[facet], axis) < below;
  });
  return 100.0 * static_cast<double>(count) / m_Shape.facets.Size();
}

TypeDetector::Verdict TypeDetector::LimitArea(const CanonicForm& form, double area) const {
  return m_Request.isLate || area <= m_Request.areaRatio * m_Shape.area ? form : CanonicForm();
}

double GetExtent(std::span<const VRKMathPoint> points, const VRKMathVector& axis) {
  double low = VRKMathInfinite, high = -VRKMathInfinite;
  for (const VRKMathPoint& p : points) {
    low = std::min(low, Dot(p - points[0], axis));
    high = std::max(high, Dot(p - points[0], axis));
  }
  return high - low;
}

TypeDetector::Verdict TypeDetector::TryCylinder(const CylinderValues& start) const {
  constexpr double kAcross = 45, kAlong = 60;  // degrees from the axis
  const auto cylinder = FitCylinder(m_Shape.fitPoints, start, kRoundIterations);
  if (!cylinder || FoldedAngle(cylinder->axis, start.axis) > kMaxTurn) return std::nullopt;
  const double tolerance = GetTolerance(cylinder->radius);
  if (!AreOnForm(*cylinder, tolerance) || !AreOthersOnForm(*cylinder, tolerance) ||
      !AreCentresNear(*cylinder, cylinder->radius) || GetShareOfNormals(cylinder->axis, kAcross) > 50 ||
      (IsSmall() && GetShareOfNormals(cylinder->axis, kAlong) > kMost))
    return std::nullopt;
  return LimitArea(*cylinder, 2 * VRKPI * cylinder->radius * GetExtent(m_Shape.points, cylinder->axis));
}

// The direction that stands across the normals of a cylinder's triangles. None when they bend as much along
// it as across: no cylinder does.
std::optional<VRKMathVector> TypeDetector::GetAxisAcrossNormals() const {
  constexpr double kDevelopable = 0.3, kCoarse = 0.01;  // of the sum of squares; squared sine
  VRKMathNxNFullSymMatrix<3> sum;
  double area = 0;
  for (const int facet : m_Shape.facets) {
    const Eigen::Vector3d normal = ToEigen(m_Run._FacetNormals[facet]);
    sum += m_Run._FacetAreas[facet] * normal * normal.transpose();
    area += m_Run._FacetAreas[facet];
  }
  const auto eigen = sum.EvalEigenVal();
  if (eigen.values[0] > std::max(kDevelopable * eigen.values[1], kCoarse * area)) return std::nullopt;
  return ToVector(eigen.vectors.col(0));
}

// A fit depends on little but the direction of its start.
TypeDetector::Verdict TypeDetector::TryStartCircles() const {
  constexpr double kSameDirection = 5;  // degrees
  const auto axis = GetAxisAcrossNormals();
  if (!m_Request.cylinder || !axis) return std::nullopt;
  std::vector<VRKMathVector> tried{*axis};
  if (const Verdict verdict = TryCylinder({m_Shape.fitPoints.GetCentre(), *axis, m_Shape.diagonal}))
    return verdict;
  for (const InitialCircle& circle : m_Request.circles) {
    if (std::any_of(tried.begin(), tried.end(), [&](const VRKMathVector& direction) {
          return FoldedAngle(direction, circle.axis) < kSameDirection;
        }))
      continue;
    tried.push_back(circle.axis);
    if (const Verdict verdict = TryCylinder({circle.centre, circle.axis, circle.radius})) return verdict;
  }
  return std::nullopt;
}

double GetConeArea(const TruncatedCone& cone) {  // of the whole cone over its larger circle
  return VRKPI * cone.radius1 * std::hypot(cone.radius1, cone.centre1.DistanceTo(cone.centre2));
}

TypeDetector::Verdict TypeDetector::TryGrownCone() const {
  const auto* grown = std::get_if<TruncatedCone>(&m_Request.grown);
  if (!m_Request.cone || !grown) return std::nullopt;
  const auto fit = FitCone(m_Shape.fitPoints, {grown->centre1, grown->axis, 0}, kConeIterations);
  const auto cone = fit ? Truncate(*fit, m_Shape.points) : std::nullopt;
  if (!cone || FoldedAngle(cone->axis, grown->axis) >= kMaxTurn) return std::nullopt;
  double tolerance = m_Request.grownDistance > 0 ? m_Request.grownDistance : GetTolerance(cone->radius1);
  if (tolerance > cone->radius2) tolerance = std::min(tolerance, GetTolerance(cone->radius1));
  if (MeasureForm(*cone, m_Shape.centres, tolerance).within <= kMost) return std::nullopt;
  if (!m_Request.others.empty() && MeasureForm(*cone, m_Request.others, tolerance).within <= kMost)
    return std::nullopt;
  return LimitArea(*cone, GetConeArea(*cone));
}

TypeDetector::Verdict TypeDetector::TryCone(const ConeValues& start) const {
  const auto fit = FitCone(m_Shape.fitPoints, start, kConeIterations);
  const auto cone = fit ? Truncate(*fit, m_Shape.points) : std::nullopt;
  if (!cone || FoldedAngle(cone->axis, start.axis) > kMaxTurn) return std::nullopt;
  const double tolerance = GetTolerance(cone->radius1);
  if (!AreOnForm(*cone, tolerance) || !AreCentresNear(*cone, cone->radius1) ||
      !AreOthersOnForm(*cone, tolerance))
    return std::nullopt;
  return LimitArea(*cone, GetConeArea(*cone));
}

TypeDetector::Verdict TypeDetector::TrySphere() const {
  constexpr double kLargestRadius = 1000, kLateRatio = 200, kEnough = 75;
  const auto start = FitAlgebraicSphere(m_Shape.points);
  const auto sphere = start ? FitSphere(m_Shape.fitPoints, *start, kRoundIterations) : std::nullopt;
  if (!sphere || sphere->radius > kLargestRadius * m_Run.lengths.largeUnit) return std::nullopt;
  const double tolerance = GetTolerance(sphere->radius), given = m_Request.grownDistance;
  if (!AreOnForm(*sphere, tolerance) || !AreOthersOnForm(*sphere, tolerance)) return std::nullopt;

  const FormMeasure ofCentres = MeasureForm(*sphere, m_Shape.centres, given > 0 ? given : tolerance);
  if (ofCentres.largest >= sphere->radius / 100) {
    if (ofCentres.within < kEnough || (given > 0 && ofCentres.largest > 1.1 * given)) return std::nullopt;
  }
  const double area = 4 * VRKPI * sphere->radius * sphere->radius;
  if (area > (m_Request.isLate ? kLateRatio : m_Request.areaRatio) * m_Shape.area) return std::nullopt;
  return *sphere;
}

// Before the late stages only surfaces that bend in one direction, and evenly, are taken for cylinders and
// cones.
bool TypeDetector::CanBeSwept(const std::vector<QuadricCurvature>& curvatures) const {
  constexpr double kStable = 75;
  const double flat = m_Run.lengths.GetGaussianCurvature(0.0011);
  if (IsSmall()) return false;
  if (m_Request.isLate) return true;
  if (GetShare(curvatures, [&](const QuadricCurvature& c) {
        return c.shape != 0 && std::abs(c.gaussian) < flat;
      }) < kMost)
    return false;
  // A length is compared with a curvature: both in units of the mesh.
  const double largestChange = m_Run.lengths.GetMeanCurvature(m_Request.largestChange / m_Run.lengths.unit);
  int nbStable = 0;
  for (std::size_t i = 1; i < curvatures.size(); ++i)
    nbStable += std::abs(curvatures[i].mean - curvatures[i - 1].mean) < largestChange;
  return 100.0 * nbStable >= kStable * static_cast<double>(curvatures.size() - 1);
}

TypeDetector::Verdict TypeDetector::TryQuadric() const {
  const auto quadric = ComputeConic(m_Shape);
  if (!quadric) return std::nullopt;
  std::vector<QuadricCurvature> curvatures;
  double low = VRKMathInfinite, high = -VRKMathInfinite;
  for (const VRKMathPoint& p : m_Shape.points) {
    curvatures.push_back(EvalCurvature(*quadric, m_Shape.fitPoints, p));
    low = std::min(low, curvatures.back().mean);
    high = std::max(high, curvatures.back().mean);
  }
  const double mean = (std::abs(low) + std::abs(high)) / 2;
  if (!(mean > 0)) return std::nullopt;

  const VRKMathVector axis = ComputeCaracteristicOfConic(*quadric, m_Shape.fitPoints).axis;
  if (CanBeSwept(curvatures)) {
    // On a short piece the quadric may take the wrong one of its axes.
    const VRKMathPlane across(m_Shape.fitPoints.GetCentre(), axis);
    const std::array axes{axis, across.GetFirstDirection(), across.GetSecondDirection()};
    const VRKMathPoint start = m_Shape.fitPoints.GetCentre() - m_Shape.normals[0] * (1 / (2 * mean));
    if (m_Request.cylinder && GetAxisAcrossNormals())
      for (const VRKMathVector& direction : axes)
        if (const Verdict verdict = TryCylinder({start, direction, 1 / (2 * mean)})) return verdict;
    if (m_Request.cone) {
      if (const auto cone = GetConeOfNormals(m_Shape))
        if (const Verdict verdict = TryCone(*cone)) return verdict;
      if (const Verdict verdict = TryCone({m_Shape.fitPoints.GetCentre(), axis, 0})) return verdict;
    }
  }
  return m_Request.sphere ? TrySphere() : std::nullopt;
}

}  // namespace

int GiveForm(SegmentationRun& run, const VRKRawCollint& facets, const CanonicForm& form) {
  VRKPolyGeometric2DPatch& patch = run.segments.AddPatchOfForm(form);
  for (const int facet : facets) MoveFacetToPatch(run, facet, patch.GetId());
  return patch.GetId();
}

std::optional<CanonicForm> FindType(const SegmentationRun& run, const PatchShape& shape,
                                    const TypeRequest& request) {
  if (shape.facets.Size() == 0) return std::nullopt;
  const TypeDetector detector(run, shape, request);
  TypeDetector::Verdict verdict;
  if (!request.circles.empty()) {
    verdict = detector.TryStartCircles();
    if (!verdict) verdict = detector.TryGrownCone();
  }
  if (!verdict) verdict = detector.TryQuadric();
  if (!verdict || IsNothing(*verdict)) return std::nullopt;
  const CanonicForm form = SettleForm(run, shape, *verdict, request.circles, request.torus);
  const bool isNear = GetLargestDistance(form, shape.points) <= request.farthest &&
                      GetLargestDistance(form, shape.centres) <= request.farthestCentre;
  return isNear && FollowForm(run.mesh, shape.facets, form) ? std::optional(form) : std::nullopt;
}

int DetectTypeOfPatch(SegmentationRun& run, const PatchShape& shape, const TypeRequest& request) {
  const auto form = FindType(run, shape, request);
  return form ? GiveForm(run, shape.facets, *form) : 0;
}
