#include "growth_on_scans/bend_fit.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>

#include "kernels/form_judge.h"
#include "math/matrix.h"

namespace {

// The middle line of a pipe: an arc, and the tangents at its ends.
struct Bend {
  VRKMathPoint centre;
  VRKMathVector middle, axis;  // unit vectors: from the centre to the middle of the arc, and of the arc
  double tube = 0, radius = 0;
  double first = 0, last = 0;  // angles of the ends from the middle, in the sense of the axis

  VRKMathVector GetDirection(double angle) const {  // from the centre
    return std::cos(angle) * middle + std::sin(angle) * Cross(axis, middle);
  }
};

// Where a point is nearest to the middle line.
struct Foot {
  VRKMathPoint point;
  double angle = 0;   // of the place on the arc, or of the end at which the tangent begins
  double beyond = 0;  // along the tangent, in the sense of the arc: positive after its last end
};

Foot Locate(const Bend& bend, const VRKMathPoint& p) {
  const VRKMathVector u = p - bend.centre;
  const double angle = std::atan2(Dot(u, Cross(bend.axis, bend.middle)), Dot(u, bend.middle)),
               end = std::clamp(angle, bend.first, bend.last);
  const VRKMathVector outwards = bend.GetDirection(end), along = Cross(bend.axis, outwards);
  const double beyond = end == angle ? 0 : Dot(u, along);
  return {bend.centre + bend.radius * outwards + beyond * along, end, beyond};
}

// Centre, turns of the axis about the middle direction and the one square to it, both radii, both ends.
enum Unknown { CentreX, CentreY, CentreZ, AboutMiddle, AboutSide, Tube, Radius, First, Last, kNbUnknowns };
using Vector = Eigen::Matrix<double, kNbUnknowns, 1>;
using Matrix = Eigen::Matrix<double, kNbUnknowns, kNbUnknowns>;

struct Equations {
  Matrix left = Matrix::Zero();
  Vector right = Vector::Zero();
  double squares = 0;  // of the distances
};

// The nearest place slides along the line as this changes, which leaves the distance as it is.
Equations Linearise(const Bend& bend, std::span<const VRKMathPoint> points) {
  Equations equations;
  const VRKMathVector side = Cross(bend.axis, bend.middle);
  for (const VRKMathPoint& p : points) {
    const auto [foot, angle, beyond] = Locate(bend, p);
    const VRKMathVector n = (p - foot).Normalized(), turn = Cross(foot - bend.centre, n),
                        outwards = bend.GetDirection(angle);
    const double distance = p.DistanceTo(foot) - bend.tube;
    Vector change;  // of the distance by each unknown
    change << -n.x, -n.y, -n.z, -Dot(turn, bend.middle), -Dot(turn, side), -1, -Dot(n, outwards),
        beyond < 0 ? beyond * Dot(n, outwards) : 0, beyond > 0 ? beyond * Dot(n, outwards) : 0;
    equations.left += change * change.transpose();
    equations.right -= distance * change;
    equations.squares += distance * distance;
  }
  return equations;
}

Bend Change(const Bend& bend, const Vector& by) {
  Bend changed = bend;
  changed.centre += VRKMathVector{by[CentreX], by[CentreY], by[CentreZ]};
  const VRKMathVector side = Cross(bend.axis, bend.middle),
                      turn = by[AboutMiddle] * bend.middle + by[AboutSide] * side;
  changed.axis = (bend.axis + Cross(turn, bend.axis)).Normalized();
  changed.tube += by[Tube];
  changed.radius += by[Radius];
  changed.first += by[First];
  changed.last += by[Last];
  // The ends count from the middle.
  const double shift = (changed.first + changed.last) / 2;
  const VRKMathVector middle = bend.GetDirection(shift) + Cross(turn, bend.GetDirection(shift));
  changed.middle = (middle - Dot(middle, changed.axis) * changed.axis).Normalized();
  changed.first -= shift;
  changed.last -= shift;
  return changed;
}

bool IsSound(const Bend& bend) {
  return bend.tube > 0 && bend.radius > bend.tube && bend.last > bend.first &&
         bend.last - bend.first <= VRKPI * 2;
}

using Fixed = std::array<bool, kNbUnknowns>;
Fixed GetFixed(const ImposedTorus& imposed, bool hasPipes) {
  Fixed isFixed{};
  isFixed[AboutMiddle] = isFixed[AboutSide] = imposed.axis.has_value();
  isFixed[Tube] = imposed.minor.has_value();
  isFixed[Radius] = imposed.major.has_value();
  isFixed[First] = isFixed[Last] = !hasPipes;
  return isFixed;
}

// An end beyond which no point lies stays where it is, too.
Vector Solve(const Equations& equations, double damping, const Fixed& isFixed) {
  auto [left, right, squares] = equations;
  left.diagonal() *= 1 + damping;
  for (int i = 0; i < kNbUnknowns; ++i) {
    if (left(i, i) > 0 && !isFixed[static_cast<std::size_t>(i)]) continue;
    left.row(i).setZero();
    left.col(i).setZero();
    left(i, i) = 1;
    right[i] = 0;
  }
  return left.ldlt().solve(right);
}

// Levenberg–Marquardt steps (Marquardt 1963). Gives the mean square of the distances.
double Fit(std::span<const VRKMathPoint> points, const Fixed& isFixed, Bend& bend) {
  constexpr int kMostSteps = 60;
  constexpr double kSettled = 1e-6;  // of the sum of squares
  constexpr double kLargestDamping = 1e8;
  Equations equations = Linearise(bend, points);
  double damping = 1e-3;
  for (int step = 0; step < kMostSteps && damping < kLargestDamping; ++step) {
    const Bend changed = Change(bend, Solve(equations, damping, isFixed));
    const Equations next = IsSound(changed) ? Linearise(changed, points) : Equations();
    if (!IsSound(changed) || !(next.squares < equations.squares)) {
      damping *= 10;
      continue;
    }
    const bool isSettled = equations.squares - next.squares <= kSettled * equations.squares;
    bend = changed;
    equations = next;
    damping /= 10;
    if (isSettled) break;
  }
  return equations.squares / static_cast<double>(points.size());
}

// The torus with ends where the points end.
Bend MakeBend(const TorusValues& torus, std::span<const VRKMathPoint> points) {
  VRKMathVector middle;
  for (const VRKMathPoint& p : points) middle += p - torus.centre;
  middle = (middle - Dot(middle, torus.axis) * torus.axis).Normalized();
  Bend bend{torus.centre, middle, torus.axis, torus.minor, torus.major, -VRKPI, VRKPI};
  double first = 0, last = 0;
  for (const VRKMathPoint& p : points) {
    const double angle = Locate(bend, p).angle;
    first = std::min(first, angle);
    last = std::max(last, angle);
  }
  bend.first = first;
  bend.last = last;
  return bend;
}

// A narrower bend between the same two pipes.
Bend Narrow(const Bend& bend, double share) {
  Bend narrow = bend;
  const double half = (bend.last - bend.first) / 2, angle = (bend.first + bend.last) / 2;
  narrow.radius *= share;
  narrow.centre += (bend.radius - narrow.radius) / std::cos(half) * bend.GetDirection(angle);
  return narrow;
}

}  // namespace

std::optional<TorusValues> FitBendBetweenPipes(std::span<const VRKMathPoint> points,
                                               const ImposedTorus& imposed, const TorusValues& torus) {
  constexpr double kWidest = 0.9 * VRKPI;  // of an arc whose tangents still meet
  const Bend whole = MakeBend(torus, points);
  if (!IsSound(whole) || whole.last - whole.first > kWidest) return std::nullopt;
  Bend ring = whole;
  ring.first = -VRKPI;
  ring.last = VRKPI;
  double smallest = Fit(points, GetFixed(imposed, false), ring);
  std::optional<TorusValues> best;
  for (const double share : {0.7, 0.35}) {
    Bend bend = Narrow(whole, imposed.major ? 1 : share);
    const double square = Fit(points, GetFixed(imposed, true), bend);
    if (!IsNearerThanByChance(square, smallest, points.size())) continue;
    smallest = square;
    best = {bend.centre, bend.axis, bend.tube, bend.radius};
  }
  return best;
}
