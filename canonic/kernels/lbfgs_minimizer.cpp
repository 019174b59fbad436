/*
 * Minimises the sum of squared residuals of a form over its free values. Minimize lays x over the
 * imposed values, moves the form into the scaled coordinates of the point set, fits there and
 * writes the result back into x. Cones are fitted as cylinders whose radius changes along the
 * axis, the other families directly. Imposed values must be set before Minimize is called;
 * FitFreeValues does so for callers that hold a whole form. EvalObjective takes the residuals in
 * the caller's own coordinates.
 */
#include "kernels/lbfgs_minimizer.h"

#include <algorithm>
#include <cmath>

#include "kernels/cone_section.h"
#include "kernels/fit_solver.h"
#include "system/output.h"

namespace {

bool IsUnknown(const std::vector<Slot>& unknowns, Slot slot) {
  return std::find(unknowns.begin(), unknowns.end(), slot) != unknowns.end();
}

// A radius of 0 would stay 0, because its derivative has the factor r: start from the mean distance of the
// points to what the radius is measured from.
void StartFromMeanDistance(FormFamily family, const std::vector<Slot>& unknowns, const FitPoints& points,
                           FormValues& form) {
  // Only a free radius of exactly 0 is replaced; an imposed 0 stays.
  const bool isRadiusMissing = IsUnknown(unknowns, Slot::Radius) && form[Slot::Radius] == 0;
  const bool isMinorMissing = IsUnknown(unknowns, Slot::MinorRadius) && form[Slot::MinorRadius] == 0;
  if (!isRadiusMissing && !isMinorMissing) return;
  const std::vector<VRKMathPoint> sample = points.GetSample();
  const VRKMathPoint centre = form.GetPoint();
  const VRKMathVector axis = form.GetAxis().Normalized();
  const auto heightAndRadius = [&](const VRKMathPoint& p) {
    const VRKMathVector u = p - centre;
    // Without a height the norm below is the full distance from the centre, as a sphere needs.
    const double height = family == FormFamily::Sphere ? 0 : Dot(u, axis);
    return std::array{height, (u - height * axis).Norm()};
  };
  const auto mean = [&](auto&& distance) {
    double sum = 0;
    for (const VRKMathPoint& p : sample) sum += distance(heightAndRadius(p));
    // The divisor is at least 1, so an empty sample gives 0 instead of a division by zero.
    return sum / static_cast<double>(std::max<std::size_t>(sample.size(), 1));
  };
  // The major radius must be set first, because the minor one is measured from the ring it
  // describes. With a ring of 3, a point at height 4 and 6 from the axis adds hypot(4, 3) = 5.
  if (isRadiusMissing) form[Slot::Radius] = mean([](const auto& p) { return p[1]; });
  if (isMinorMissing)
    form[Slot::MinorRadius] =
        mean([&](const auto& p) { return std::hypot(p[0], p[1] - form[Slot::Radius]); });
}

// What a fit made of a start. A start that was good already comes back as it was.
struct FittedForm {
  FormValues form;
  double value = 0;
  int status = -1;
};

FittedForm FitForm(const ObjectiveKind& objective, const FormValues& start, const FitPoints& points,
                   const FitLimits& limits) {
  FormValues form = start;
  StartFromMeanDistance(objective.family, objective.unknowns, points, form);
  const FitProblem problem(objective.family, objective.unknowns, form, points);
  const FitOutcome outcome = SolveFit(problem, problem.GetUnknowns(form), limits);
  return {problem.GetForm(outcome.y), outcome.value, outcome.status};
}

// With a rough point on it a free axis may turn towards another cone, or away to infinity: the rest is fitted
// first.
FormValues HoldAxis(const std::vector<Slot>& unknowns, const FormValues& start, const FitPoints& points,
                    const FitLimits& limits) {
  // With an imposed axis there is nothing to hold.
  if (!IsUnknown(unknowns, Slot::AxisX)) return start;
  std::vector<Slot> others = unknowns;
  std::erase_if(others,
                [](Slot slot) { return slot == Slot::AxisX || slot == Slot::AxisY || slot == Slot::AxisZ; });
  FitLimits heldLimits = limits;
  // Without the axis there are fewer unknowns, and the pairs must not outnumber them: 7 pairs with
  // 5 unknowns left become 5.
  heldLimits.nbPairs = std::min(limits.nbPairs, static_cast<int>(others.size()));
  const FitProblem problem(FormFamily::Cylinder, others, start, points);
  // Only the form is used; value and status are dropped, since the full fit follows from here.
  return problem.GetForm(SolveFit(problem, problem.GetUnknowns(start), heldLimits).y);
}

FittedForm FitConeBySection(const ObjectiveKind& objective, const FormValues& start, const FitPoints& points,
                            FitLimits limits) {
  // The radius of the section is free in every case, even where the half angle is imposed. A free
  // half angle is replaced by the slope.
  std::vector<Slot> unknowns{Slot::Radius};
  for (const Slot slot : objective.unknowns) unknowns.push_back(slot == Slot::HalfAngle ? Slot::Slope : slot);
  const bool isSlopeFree = IsUnknown(unknowns, Slot::Slope);
  // The caller's start written as a section. It is the yardstick for the result, while the fit
  // itself sets out from the profile's section below.
  const FormValues given = GetSection(start);
  const FormValues section = GetSectionOfProfile(given, points, isSlopeFree);
  const FitProblem problem(FormFamily::Cylinder, unknowns, section, points);

  // In the caller's residuals, which hold the factor cos²α.
  const auto faded = [](double value, const FormValues& cone) {
    // Each residual holds cos²α, so their squares hold cos⁴α. At 60° the factor is 0.0625, and a
    // value of 16 becomes 1.
    return value * std::pow(std::cos(cone[Slot::HalfAngle]), 4);
  };
  Unknowns gradient;
  const double startValue = problem.GetValue(problem.GetUnknowns(given), gradient);
  if (!isSlopeFree && given[Slot::Slope] == 0) return {start, startValue, -1};  // an imposed angle of 0
  // The start is already stationary. Returning it untouched lets Minimize leave x exactly as it
  // was, with status 4 for the gradient.
  if (gradient.norm() <= limits.gradientTolerance) return {start, faded(startValue, start), 4};
  const FormValues held = HoldAxis(unknowns, section, points, limits);
  const FitOutcome outcome = SolveFit(problem, problem.GetUnknowns(held), limits);
  // Keeps the start when the fit ended higher, and through the negation also when its value is not
  // a number.
  if (!(outcome.value <= startValue)) return {start, faded(startValue, start), outcome.status};
  const FormValues cone = GetCone(problem.GetForm(outcome.y), start);
  return {cone, faded(outcome.value, cone), outcome.status};
}

// Limits that are not numbers fail too, since their comparisons are false. Minimize replaces 0
// pairs before it asks.
bool AreSound(const FitLimits& limits, std::size_t nbUnknowns) {
  return limits.nbPairs > 0 && limits.nbPairs <= static_cast<int>(nbUnknowns) &&
         limits.gradientTolerance >= 0 && limits.decreaseTolerance >= 0 && limits.stepTolerance >= 0 &&
         limits.iterationLimit >= 0;
}

}  // namespace

double VRKPolyLBFGSMinimizer::Minimize(int kind, const FitPoints& points, std::span<double> x,
                                       const Limits& limits, int& status) const {
  // Set first, so that each early return reports invalid input.
  status = -1;
  double value = 0;
  const ObjectiveKind objective = GetObjectiveKind(kind, m_HasImposedAxisPoint);
  // Must come before EvalObjective, which reads one entry of x for each unknown.
  if (!objective.unknowns.empty() && objective.unknowns.size() != x.size()) return value;
  FitLimits used = limits;
  if (used.nbPairs == 0) used.nbPairs = static_cast<int>(x.size());
  const bool isStartFinite =
      std::all_of(x.begin(), x.end(), [](double start) { return std::isfinite(start); });
  if (objective.unknowns.empty() || !AreSound(used, x.size()) || !isStartFinite || !points.IsFinite()) {
    std::vector<double> gradient(x.size());
    // The value at an unusable start is still worked out for the caller, while status stays −1 and
    // x is not touched.
    EvalObjective(kind, points.GetPoints(), x, value, gradient);  // prints why when the kind is unknown
    return value;
  }

  FormValues form = m_Imposed;
  for (std::size_t i = 0; i < x.size(); ++i) form[objective.unknowns[i]] = x[i];
  const FormValues start = Transform(form, points);
  const FittedForm fitted = objective.family == FormFamily::Cone
                                ? FitConeBySection(objective, start, points, used)
                                : FitForm(objective, start, points, used);
  status = fitted.status;
  // An unmoved form is not sent back through the transformation, whose rounding would alter x.
  if (fitted.form.values != start.values) {
    const FormValues result = TransformBack(fitted.form, points);
    for (std::size_t i = 0; i < x.size(); ++i) x[i] = result[objective.unknowns[i]];
  }
  const double squareScale = points.GetScale() * points.GetScale();
  // Undoes the scaling of the value. Squared residuals grow with the fourth power of length, those
  // of a torus with the eighth: at scale 0.1 a fitted value of 1 becomes 1e4, or 1e8 for a torus.
  const double unit = squareScale * squareScale;
  return fitted.value / (objective.family == FormFamily::Torus ? unit * unit : unit);
}

void VRKPolyLBFGSMinimizer::EvalObjective(int kind, std::span<const VRKMathPoint> points,
                                          std::span<const double> x, double& value,
                                          std::span<double> gradient) const {
  const ObjectiveKind objective = GetObjectiveKind(kind, m_HasImposedAxisPoint);
  if (objective.unknowns.empty()) {
    VRKHVMOutput::GetOut() << " Function not defined  =============================== \n";
    return;
  }
  FormValues form = m_Imposed;
  for (std::size_t i = 0; i < objective.unknowns.size(); ++i) form[objective.unknowns[i]] = x[i];
  value = 0;
  // Value and gradient are summed over the points, so both start from 0. The gradient needs room
  // for one entry per unknown.
  std::fill_n(gradient.begin(), objective.unknowns.size(), 0.0);
  std::array<double, kNbSlots> derivative;
  for (const VRKMathPoint& p : points) {
    const double residual = GetResidual(objective.family, form, p, derivative);
    value += residual * residual;
    // The derivative covers every slot; only those of the unknowns are picked, in the order of x.
    for (std::size_t i = 0; i < objective.unknowns.size(); ++i)
      gradient[i] += 2 * residual * derivative[static_cast<std::size_t>(objective.unknowns[i])];
  }
}

std::optional<FormValues> FitFreeValues(int kind, const FitPoints& points, const FormValues& start,
                                        int iterationLimit, bool hasImposedAxisPoint) {
  const ObjectiveKind objective = GetObjectiveKind(kind, hasImposedAxisPoint);
  const auto hasAxis = [&](const FormValues& form) {
    return objective.family == FormFamily::Sphere || form.GetAxis().Normalized() != VRKMathVector{};
  };
  if (!hasAxis(start)) return std::nullopt;
  VRKPolyLBFGSMinimizer engine;
  // Axis and radii are handed over whether free or not, because Minimize overwrites the free slots
  // with x.
  engine.SetImposedAxis(start.GetAxis());
  engine.SetImposedRadius(start[Slot::Radius]);
  engine.SetImposedMinorRadius(start[Slot::MinorRadius]);
  // Set only on request, since the setter also changes which objective the kind selects.
  if (hasImposedAxisPoint) engine.SetImposedAxisPoint(start.GetPoint());
  std::vector<double> x;
  for (const Slot slot : objective.unknowns) x.push_back(start[slot]);
  int status = 0;
  engine.Minimize(kind, points, x, {.iterationLimit = iterationLimit}, status);
  FormValues form = start;
  for (std::size_t i = 0; i < x.size(); ++i) form[objective.unknowns[i]] = x[i];
  const bool isFinite = std::all_of(x.begin(), x.end(), [](double value) { return std::isfinite(value); });
  // A fit stopped by the iteration limit has status 5 and still counts. The axis is tested again
  // because a free one may have shrunk to nothing.
  return status >= 0 && isFinite && hasAxis(form) ? std::optional(form) : std::nullopt;
}
