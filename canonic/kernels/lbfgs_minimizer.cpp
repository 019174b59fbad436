#include "kernels/lbfgs_minimizer.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <optional>

#include "kernels/fit_problem.h"
#include "kernels/line_search.h"
#include "system/output.h"

namespace {

// Works on a problem's unknowns with the names of Nocedal's papers: s steps, y changes of the gradient.
class LimitedMemoryBFGS {
 public:
  LimitedMemoryBFGS(const FitProblem& problem, const VRKPolyLBFGSMinimizer::Limits& limits)
      : m_Function(
            [&problem](const Eigen::VectorXd& x, Eigen::VectorXd& g) { return problem.GetValue(x, g); }),
        m_Limits(limits) {}

  // Gives the status; nbSearches counts the line searches that moved x.
  int Run(Eigen::VectorXd& x, int& nbSearches) {
    nbSearches = 0;
    Eigen::VectorXd g(x.size());
    double f = m_Function(x, g);
    if (!std::isfinite(f) || !g.allFinite()) return -1;
    if (g.norm() <= m_Limits.gradientTolerance) return 4;
    double step = 1 / g.norm();
    for (int iteration = 1;; ++iteration, step = 1) {
      const Eigen::VectorXd xOld = x, gOld = g, direction = GetDirection(g);
      const double fOld = f;
      // Once x has moved, a direction that does not descend means that only rounding is left.
      if (SearchAlongLine(m_Function, direction, x, f, g, step) == 0) return nbSearches > 0 ? 1 : -1;
      if (!std::isfinite(f) || !g.allFinite() || !x.allFinite()) {
        x = xOld;
        return -1;
      }
      ++nbSearches;
      Remember(x - xOld, g - gOld);
      if (m_Limits.iterationLimit > 0 && iteration > m_Limits.iterationLimit) return 5;
      if (g.norm() <= m_Limits.gradientTolerance) return 4;
      if (fOld - f <= m_Limits.decreaseTolerance * std::max({1.0, std::abs(f), std::abs(fOld)})) return 1;
      if ((x - xOld).norm() <= m_Limits.stepTolerance) return 2;
    }
  }

 private:
  struct Pair {
    Eigen::VectorXd s, y;
    double rho;
  };

  void Remember(Eigen::VectorXd s, Eigen::VectorXd y) {
    const double rho = 1 / y.dot(s);
    m_Pairs.push_back({std::move(s), std::move(y), rho});
    if (static_cast<int>(m_Pairs.size()) > m_Limits.nbPairs) m_Pairs.pop_front();
  }

  // Two-loop recursion.
  Eigen::VectorXd GetDirection(const Eigen::VectorXd& g) const {
    Eigen::VectorXd q = -g;
    if (m_Pairs.empty()) return q;
    std::vector<double> alpha(m_Pairs.size());
    for (std::size_t i = m_Pairs.size(); i-- > 0;) {
      alpha[i] = m_Pairs[i].rho * m_Pairs[i].s.dot(q);
      q -= alpha[i] * m_Pairs[i].y;
    }
    const Pair& last = m_Pairs.back();
    q *= last.y.dot(last.s) / last.y.squaredNorm();
    for (std::size_t i = 0; i < m_Pairs.size(); ++i)
      q += (alpha[i] - m_Pairs[i].rho * m_Pairs[i].y.dot(q)) * m_Pairs[i].s;
    return q;
  }

  GradientFunction m_Function;
  VRKPolyLBFGSMinimizer::Limits m_Limits;
  std::deque<Pair> m_Pairs;
};

// Levenberg–Marquardt steps from a point that is nearly right: usually 1 to 5. Every step kept lowers the sum
// of squares.
void Polish(const FitProblem& problem, Eigen::VectorXd& y) {
  constexpr int kMostSteps = 50;
  problem.NormaliseAxis(y);
  Eigen::VectorXd e, trialE;
  Eigen::MatrixXd J, trialJ;
  double f = problem.Linearise(y, e, J);
  double damping = 1e-9;
  for (int step = 0; step < kMostSteps && damping < 1e6; ++step) {
    Eigen::MatrixXd A = J.transpose() * J;
    const Eigen::VectorXd diagonal = A.diagonal().cwiseMax(1e-12 * A.diagonal().maxCoeff());
    A.diagonal() += damping * diagonal;
    const Eigen::VectorXd change = A.ldlt().solve(-J.transpose() * e);
    if (!change.allFinite()) return;
    Eigen::VectorXd trial = y + change;
    problem.NormaliseAxis(trial);
    const double trialF = problem.Linearise(trial, trialE, trialJ);
    if (!(trialF < f)) {
      damping *= 30;
      continue;
    }
    const bool isSettled = f - trialF <= 1e-14 * f || change.norm() <= 1e-15 * y.norm();
    y = trial;
    e.swap(trialE);
    J.swap(trialJ);
    f = trialF;
    damping = std::max(damping / 30, 1e-12);
    if (isSettled) return;
  }
}

bool IsUnknown(const std::vector<Slot>& unknowns, Slot slot) {
  return std::find(unknowns.begin(), unknowns.end(), slot) != unknowns.end();
}

// A radius of 0 would stay 0, because its derivative has the factor r: start from the mean distance of the
// points to what the radius is measured from.
void StartFromMeanDistance(FormFamily family, const std::vector<Slot>& unknowns, const FitPoints& points,
                           FormValues& form) {
  const std::vector<VRKMathPoint> sample = points.GetSample();
  const VRKMathPoint centre = form.GetPoint();
  const VRKMathVector axis = form.GetAxis().Normalized();
  const auto heightAndRadius = [&](const VRKMathPoint& p) {
    const VRKMathVector u = p - centre;
    const double height = family == FormFamily::Sphere ? 0 : Dot(u, axis);
    return std::array{height, (u - height * axis).Norm()};
  };
  const auto mean = [&](auto&& distance) {
    double sum = 0;
    for (const VRKMathPoint& p : sample) sum += distance(heightAndRadius(p));
    return sum / static_cast<double>(std::max<std::size_t>(sample.size(), 1));
  };
  if (IsUnknown(unknowns, Slot::Radius) && form[Slot::Radius] == 0)
    form[Slot::Radius] = mean([](const auto& p) { return p[1]; });
  if (IsUnknown(unknowns, Slot::MinorRadius) && form[Slot::MinorRadius] == 0)
    form[Slot::MinorRadius] =
        mean([&](const auto& p) { return std::hypot(p[0], p[1] - form[Slot::Radius]); });
}

struct Outcome {
  FormValues form;
  double value = 0;
  int status = -1;
};

Outcome Solve(FormFamily family, const std::vector<Slot>& unknowns, const FormValues& start,
              const FitPoints& points, const VRKPolyLBFGSMinimizer::Limits& limits) {
  const FitProblem problem(family, unknowns, start, points);
  Eigen::VectorXd y = problem.GetStart(), gradient(y.size());
  const Eigen::VectorXd first = y;
  const double firstValue = problem.GetValue(first, gradient);
  int nbSearches = 0;
  const int status = LimitedMemoryBFGS(problem, limits).Run(y, nbSearches);
  if (nbSearches > 0) Polish(problem, y);
  const double value = problem.GetValue(y, gradient);
  if (nbSearches == 0 || !(value <= firstValue)) return {start, firstValue, status};
  return {problem.GetForm(y), value, status};
}

// Cones. With the axis D = d / cos α the residual is |u|² − (u·D)²: unlike |u|² cos²α − (u·d)² it does not
// fade as the cone opens. The length of D, or of the imposed axis' factor, stands for the angle.
class ConeFit {
 public:
  ConeFit(bool hasImposedAxis, const FitPoints& points, const VRKPolyLBFGSMinimizer::Limits& limits)
      : m_HasImposedAxis(hasImposedAxis), m_Points(points), m_Limits(limits) {
    m_Unknowns = {Slot::PointX, Slot::PointY, Slot::PointZ};
    if (hasImposedAxis)
      m_Unknowns.push_back(Slot::AxisFactor);
    else
      m_Unknowns.insert(m_Unknowns.end(), {Slot::AxisX, Slot::AxisY, Slot::AxisZ});
    m_Limits.nbPairs = std::min(m_Limits.nbPairs, static_cast<int>(m_Unknowns.size()));
  }

  Outcome Run(const FormValues& start) const {
    const Outcome first = SolveFrom(start);
    const std::optional<FormValues> second = GetStartFromProfile(start);
    if (!second) return first;
    const Outcome other = SolveFrom(*second);
    const bool isBetter = first.status < 0 || other.value < first.value;
    return other.status >= 0 && isBetter ? other : first;
  }

 private:
  // The apex decides much. A second start takes it where the straight line through the points' distances from
  // the axis reaches 0.
  std::optional<FormValues> GetStartFromProfile(const FormValues& start) const {
    const VRKMathPoint origin = start.GetPoint();
    const VRKMathVector axis = start.GetAxis().Normalized();
    const std::vector<VRKMathPoint> sample = m_Points.GetSample();
    const double n = static_cast<double>(sample.size());
    double sumT = 0, sumR = 0, sumTT = 0, sumTR = 0;
    std::vector<std::array<double, 2>> profile;
    for (const VRKMathPoint& p : sample) {
      const double t = Dot(p - origin, axis), r = (p - origin - t * axis).Norm();
      profile.push_back({t, r});
      sumT += t / n;
      sumR += r / n;
    }
    for (const auto& [t, r] : profile) {
      sumTT += (t - sumT) * (t - sumT);
      sumTR += (t - sumT) * (r - sumR);
    }
    if (!(sumTT > 0)) return std::nullopt;
    const double slope = sumTR / sumTT;
    if (!(std::abs(slope) > 1e-9)) return std::nullopt;
    FormValues cone = start;
    cone.SetPoint(origin + (sumT - sumR / slope) * axis);
    cone[Slot::HalfAngle] = std::atan(std::abs(slope));
    return cone;
  }

  Outcome SolveFrom(const FormValues& start) const {
    const double factor = 1 / std::max(std::abs(std::cos(start[Slot::HalfAngle])), 0.1);
    FormValues form = start;
    form[Slot::HalfAngle] = 0;
    if (m_HasImposedAxis)
      form[Slot::AxisFactor] = factor;
    else
      form.SetAxis(factor * start.GetAxis().Normalized());
    Outcome outcome = Solve(FormFamily::Cone, m_Unknowns, form, m_Points, m_Limits);
    if (outcome.status < 0) return {start, outcome.value, outcome.status};

    const double length =
        m_HasImposedAxis ? std::abs(outcome.form[Slot::AxisFactor]) : outcome.form.GetAxis().Norm();
    if (m_HasImposedAxis)
      outcome.form[Slot::AxisFactor] = 1;
    else
      outcome.form.SetAxis(outcome.form.GetAxis().Normalized());
    outcome.form[Slot::HalfAngle] = length > 1 ? std::acos(1 / length) : 0.0;
    outcome.value /= length * length * length * length;
    return outcome;
  }

  bool m_HasImposedAxis;
  const FitPoints& m_Points;
  VRKPolyLBFGSMinimizer::Limits m_Limits;
  std::vector<Slot> m_Unknowns;
};

// Lengths grow by the scale and points are moved; directions and angles stay.
FormValues Transform(const FormValues& form, const FitPoints& points) {
  FormValues transformed = form;
  transformed.SetPoint(points.Transform(form.GetPoint()));
  transformed[Slot::Radius] *= points.GetScale();
  transformed[Slot::MinorRadius] *= points.GetScale();
  return transformed;
}
FormValues TransformBack(const FormValues& form, const FitPoints& points) {
  FormValues original = form;
  original.SetPoint(points.GetCentre() + (form.GetPoint() - VRKMathPoint{}) / points.GetScale());
  original[Slot::Radius] /= points.GetScale();
  original[Slot::MinorRadius] /= points.GetScale();
  return original;
}

}  // namespace

double VRKPolyLBFGSMinimizer::Minimize(int kind, const FitPoints& points, std::span<double> x,
                                       const Limits& limits, int& status) const {
  status = -1;
  const ObjectiveKind objective = GetObjectiveKind(kind, m_HasImposedAxisPoint);
  double value = 0;
  std::vector<double> gradient(std::max(x.size(), objective.unknowns.size()));
  if (objective.unknowns.empty() || objective.unknowns.size() != x.size()) {
    if (objective.unknowns.empty())
      EvalObjective(kind, points.GetPoints(), x, value, gradient);  // prints why
    return value;
  }
  Limits used = limits;
  if (used.nbPairs == 0) used.nbPairs = static_cast<int>(x.size());
  const bool areLimitsSound = used.nbPairs > 0 && used.nbPairs <= static_cast<int>(x.size()) &&
                              used.gradientTolerance >= 0 && used.decreaseTolerance >= 0 &&
                              used.stepTolerance >= 0 && used.iterationLimit >= 0;
  const bool isStartFinite =
      std::all_of(x.begin(), x.end(), [](double start) { return std::isfinite(start); });
  if (!areLimitsSound || !isStartFinite || !points.IsFinite()) {
    EvalObjective(kind, points.GetPoints(), x, value, gradient);
    return value;
  }

  FormValues form = m_Imposed;
  for (std::size_t i = 0; i < x.size(); ++i) form[objective.unknowns[i]] = x[i];
  FormValues start = Transform(form, points);
  StartFromMeanDistance(objective.family, objective.unknowns, points, start);
  const bool isAngleFree = IsUnknown(objective.unknowns, Slot::HalfAngle);
  const Outcome outcome = isAngleFree ? ConeFit(kind == ObjConeImposedAxis, points, used).Run(start)
                                      : Solve(objective.family, objective.unknowns, start, points, used);
  status = outcome.status;
  const FormValues result = TransformBack(outcome.form, points);
  if (outcome.form.values != start.values)
    for (std::size_t i = 0; i < x.size(); ++i) x[i] = result[objective.unknowns[i]];
  const double scale = points.GetScale(), squareScale = scale * scale;
  const double unit = squareScale * squareScale;
  return outcome.value / (objective.family == FormFamily::Torus ? unit * unit : unit);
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
  std::fill_n(gradient.begin(), objective.unknowns.size(), 0.0);
  std::array<double, kNbSlots> derivative;
  for (const VRKMathPoint& p : points) {
    const double residual = GetResidual(objective.family, form, p, derivative);
    value += residual * residual;
    for (std::size_t i = 0; i < objective.unknowns.size(); ++i)
      gradient[i] += 2 * residual * derivative[static_cast<std::size_t>(objective.unknowns[i])];
  }
}
