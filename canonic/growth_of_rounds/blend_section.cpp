/*
 * Models the cross-section of a blend as an arc that runs on along its end tangents and travels
 * along a path that may curve. GuessBlendSection takes a first arc from positions and normals;
 * FitBlendSection improves a given one in small steps, judged by the heights that Locate measures.
 * The middle has to stay square to the axis, so whatever turns the axis here projects the middle
 * again afterwards.
 */
#include "growth_of_rounds/blend_section.h"

#include "math/matrix.h"

BlendSection::Place BlendSection::Locate(const VRKMathPoint& q) const {
  VRKMathVector u = q - centre;
  // Along the path's circle into the plane of the section.
  const double along = Dot(u, axis), inwards = 1 - Dot(u, bend);
  // The bend points to the centre of the path's circle and is as long as one over its radius. With
  // a bend of 0.1, a point 6 along and 2 inwards moves outwards by 36 / (0.8 + 1) * 0.1 = 2, onto
  // the circle of radius 10. As nothing is divided by the bend, a straight path needs no case of
  // its own.
  u -= along * along / (inwards + std::hypot(inwards, along * bend.Norm())) * bend;
  const double x = Dot(u, middle), y = Dot(u, Cross(axis, middle));
  const double direction = std::atan2(y, x), angle = std::clamp(direction, -halfTurn, halfTurn);
  const double c = std::cos(angle), s = std::sin(angle);
  // Past an end, the second value is the signed way along the tangent there, and the height is
  // taken from that tangent. With radius 1 and a half turn of 90°, the point x = -2, y = 1 lies 2
  // beyond at height 0.
  return {angle, direction == angle ? 0 : c * y - s * x, c * x + s * y - radius};
}

VRKMathVector BlendSection::GetNormal(double angle) const {
  return std::cos(angle) * middle + std::sin(angle) * Cross(axis, middle);
}

void BlendSection::EndAtLastPoints(std::span<const VRKMathPoint> points) {
  double low = halfTurn, high = -halfTurn;
  for (const VRKMathPoint& p : points) {
    const double angle = Locate(p).angle;
    low = std::min(low, angle);
    high = std::max(high, angle);
  }
  if (low > high) return;
  middle = GetNormal((low + high) / 2);
  halfTurn = (high - low) / 2;
}

// Keeps the tangents at both ends in place. With a half turn of 60°, growing the radius from 1 to
// 2 sets the centre back by 2, which is 1 along each end's normal.
void BlendSection::ChangeRadius(double newRadius) {
  centre -= (newRadius - radius) / std::cos(halfTurn) * middle;
  radius = newRadius;
}

// Turns the section about the middle of its arc, which must be read before the axis changes. The
// new axis must have unit length.
void BlendSection::ChangeAxis(const VRKMathVector& newAxis) {
  const VRKMathPoint onArc = GetMiddleOfArc();
  axis = newAxis;
  middle = (middle - Dot(middle, axis) * axis).Normalized();
  centre = onArc - radius * middle;
}

void BlendSection::Advance(double way) {
  // The path of a narrow ring is shorter than its outside.
  way /= std::max(1 - radius * Dot(middle, bend), 1.0);
  // The centre moves by the old axis and bend; the middle and the bend are then made square to the
  // new axis.
  centre += way * axis + way * way / 2 * bend;
  axis = (axis + way * bend).Normalized();
  middle = (middle - Dot(middle, axis) * axis).Normalized();
  bend -= Dot(bend, axis) * axis;
}

// Normals of a blend stand nearly square to its axis, so it is the direction in which their
// weighted squares are least. Its sign is arbitrary.
VRKMathVector FindBlendAxis(std::span<const SurfacePoint> surface) {
  VRKMathNxNFullSymMatrix<3> sum;
  for (const SurfacePoint& p : surface) {
    const Eigen::Vector3d normal = ToEigen(p.normal);
    sum += p.weight * normal * normal.transpose();
  }
  return ToVector(sum.EvalEigenVal().vectors.col(0));
}

// What leans along the blend, as a chamfer does in which it ends, is left out step by step.
VRKMathVector FindStraightDirection(std::vector<SurfacePoint> surface) {
  constexpr double kMost = 0.6;  // of the area
  const auto getArea = [&] {
    double area = 0;
    for (const SurfacePoint& p : surface) area += p.weight;
    return area;
  };
  const double whole = getArea();
  VRKMathVector direction;
  for (const double largestSine : {0.3, 0.1, 0.01}) {
    direction = FindBlendAxis(surface);
    std::erase_if(surface,
                  [&](const SurfacePoint& p) { return std::abs(Dot(p.normal, direction)) > largestSine; });
  }
  // A zero vector tells the caller that too little of the area runs straight.
  return getArea() > kMost * whole ? direction : VRKMathVector();
}

std::optional<BlendSection> GuessBlendSection(std::span<const SurfacePoint> surface) {
  if (surface.empty()) return std::nullopt;
  BlendSection section;
  section.axis = FindBlendAxis(surface);
  VRKMathVector sum;
  for (const SurfacePoint& p : surface) sum += p.weight * p.normal;
  section.middle = (sum - Dot(sum, section.axis) * section.axis).Normalized();

  // On an arc the way along it is the radius times the angle of the normal: a regression line.
  const VRKMathVector side = Cross(section.axis, section.middle);
  const VRKMathPoint origin = surface.front().position;
  double weight = 0, way = 0, angle = 0, wayByAngle = 0, squaredAngle = 0;
  for (const SurfacePoint& p : surface) {
    const double s = Dot(p.position - origin, side);
    const double a = std::atan2(Dot(p.normal, side), Dot(p.normal, section.middle));
    weight += p.weight;
    way += p.weight * s;
    angle += p.weight * a;
    wayByAngle += p.weight * s * a;
    squaredAngle += p.weight * a * a;
  }
  const double covariance = wayByAngle - way * angle / weight,
               variance = squaredAngle - angle * angle / weight;
  // Normals that all agree, as on a plane, give no slope; the negated test also catches NaN.
  if (!(variance > 0) || covariance == 0) return std::nullopt;
  const double radius = covariance / variance;  // negative when the normals point to the centre
  VRKMathVector toCentre;
  for (const SurfacePoint& p : surface)
    toCentre += p.weight / weight * (p.position - radius * p.normal - origin);
  section.centre = origin + toCentre;
  section.radius = std::abs(radius);
  // Angles spread evenly from -h to h have the variance h² / 3, so 0.12 gives a half turn of 0.6.
  section.halfTurn = std::min(std::sqrt(3 * variance / weight), VRKPI / 2);  // of evenly spread angles
  section.isHollow = radius < 0;
  if (section.isHollow) section.middle = -section.middle;
  return section;
}

namespace {

// What a fit changes: the centre towards the middle of the arc and across, the radius, the direction of the
// middle and the half turn, and how the section goes on: the axis and the bend, each towards the middle and
// across. Angles and bends count times a length, so that all are lengths.
constexpr int kRadius = 2, kFirstOfPath = 5, kAll = 9;
using Unknowns = Eigen::Matrix<double, kAll, 1>;

BlendSection Change(const BlendSection& section, const Unknowns& step, double reach) {
  BlendSection changed = section;
  const VRKMathVector& middle = section.middle;
  const VRKMathVector side = Cross(section.axis, middle);
  changed.centre += step[0] * middle + step[1] * side;
  changed.radius = std::max(section.radius + step[kRadius], section.radius / 4);
  changed.middle = section.GetNormal(step[3] / section.radius);
  changed.halfTurn = std::clamp(section.halfTurn + step[4] / section.radius, 0.0, VRKPI / 2);
  changed.axis = (section.axis + (step[5] * middle + step[6] * side) / reach).Normalized();
  changed.middle = (changed.middle - Dot(changed.middle, changed.axis) * changed.axis).Normalized();
  // A bend shifts the path by half its length times the squared way: with a reach of 10, a step of
  // 1 adds 0.02, which is 1 at the reach.
  changed.bend += 2 * (step[7] * middle + step[8] * side) / (reach * reach);
  changed.bend -= Dot(changed.bend, changed.axis) * changed.axis;
  return changed;
}

double AddSquares(std::span<const VRKMathPoint> points, const BlendSection& section) {
  double squares = 0;
  for (const VRKMathPoint& p : points) squares += std::pow(section.Locate(p).height, 2);
  return squares;
}

struct NormalEquations {
  Eigen::Matrix<double, kAll, kAll> left = Eigen::Matrix<double, kAll, kAll>::Zero();
  Unknowns right = Unknowns::Zero();
  // Makes the solution zero for this unknown and leaves the matrix symmetric, as the solver needs.
  void Keep(int unknown) {
    left.row(unknown).setZero();
    left.col(unknown).setZero();
    left(unknown, unknown) = 1;
    right[unknown] = 0;
  }
};
NormalEquations Linearise(std::span<const VRKMathPoint> points, const BlendSection& section, double reach,
                          const BlendFitOptions& options) {
  NormalEquations equations;
  for (const VRKMathPoint& p : points) {
    const auto [angle, beyond, height] = section.Locate(p);
    const double along = Dot(p - section.centre, section.axis) / reach;
    const double c = std::cos(angle), s = std::sin(angle);
    Unknowns row;  // derivatives of the height
    // Turning the middle or widening the arc changes only heights beyond an end, where the tangent
    // swings. Widening moves the two ends in opposite senses, hence the absolute value.
    row << -c, -s, -1, beyond / section.radius, std::abs(beyond) / section.radius, -along * c, -along * s,
        -along * along * c, -along * along * s;
    equations.left += row * row.transpose();
    equations.right -= height * row;
  }
  constexpr double kTiny = 1e-9;  // an arc without points beside it may end anywhere
  equations.left.diagonal().array() += kTiny * equations.left.trace();
  if (options.keepsPath)
    for (int i = kFirstOfPath; i < kAll; ++i) equations.Keep(i);
  return equations;
}

}  // namespace

// Levenberg–Marquardt steps (Marquardt 1963).
BlendFit FitBlendSection(std::span<const VRKMathPoint> points, const BlendFitOptions& options,
                         BlendSection& section) {
  constexpr int kMostSteps = 40;
  constexpr double kSettled = 1e-4;  // of the sum of squares
  constexpr double kLargestDamping = 1e6;
  double reach = section.radius;
  for (const VRKMathPoint& p : points)
    reach = std::max(reach, std::abs(Dot(p - section.centre, section.axis)));
  double squares = AddSquares(points, section), damping = 1e-3;
  for (int step = 0; step < kMostSteps && damping < kLargestDamping; ++step) {
    auto equations = Linearise(points, section, reach, options);
    equations.left.diagonal() *= 1 + damping;
    // Held only while stepping: the equations after the loop leave the radius free.
    if (options.keepsRadius) equations.Keep(kRadius);
    const BlendSection changed = Change(section, equations.left.ldlt().solve(equations.right), reach);
    const double now = AddSquares(points, changed);
    // Also refuses NaN. A refused step leaves the section alone and is tried again shorter.
    if (!(now <= squares)) {
      damping *= 10;
      continue;
    }
    const bool isSettled = squares - now <= kSettled * squares;
    section = changed;
    squares = now;
    if (isSettled) break;
    damping /= 10;
  }
  const auto [left, right] = Linearise(points, section, reach, options);
  const auto inverse = left.inverse().eval();
  const double error = std::sqrt(squares / static_cast<double>(points.size()));
  const double openness = std::sqrt(inverse(kRadius, kRadius));
  // The second value is the radius that one more undamped step would take, so it shows what the
  // points ask for even where the radius was kept.
  return {error, section.radius + inverse.row(kRadius).dot(right), error * openness, openness};
}
