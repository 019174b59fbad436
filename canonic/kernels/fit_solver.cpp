/*
 * Minimises the sum of squares of a FitProblem in two stages: a limited-memory BFGS descent that
 * needs values and gradients only, then damped least-squares steps on linearised residuals.
 * SolveFit runs both and compares the end with the start. RefineForm runs the second stage alone,
 * between Transform and TransformBack, and RefineTorus does so from two starts. In both stages the
 * unknowns, their value and their derivatives belong together and must be replaced together.
 */
#include "kernels/fit_solver.h"

#include <algorithm>
#include <cmath>
#include <deque>

#include "kernels/line_search.h"
#include "kernels/triangular_factor.h"

namespace {

// With the names of the paper: s steps, y changes of the gradient.
class LimitedMemoryBFGS {
 public:
  // The lambda holds the problem by reference, so the problem must outlive this object; the limits
  // are copied.
  LimitedMemoryBFGS(const FitProblem& problem, const FitLimits& limits)
      : m_Function([&problem](const Unknowns& x, Unknowns& g) { return problem.GetValue(x, g); }),
        m_Limits(limits) {}

  // Gives the status; nbSearches counts the line searches that moved x.
  int Run(Unknowns& x, int& nbSearches) {
    nbSearches = 0;
    Unknowns g(x.size());
    double f = m_Function(x, g);
    if (!std::isfinite(f) || !g.allFinite()) return -1;
    if (g.norm() <= m_Limits.gradientTolerance) return 4;
    for (int iteration = 1;; ++iteration) {
      const Unknowns xOld = x, gOld = g;
      Unknowns direction = GetDirection(g);
      // A search that ended at one of its limits may leave a direction that does not descend: start afresh.
      if (!(g.dot(direction) < 0)) {
        m_Pairs.clear();
        direction = -g;
      }
      const double fOld = f;
      // Without pairs the direction is −g, so 1 / |g| makes the first trial move x by length 1:
      // |g| = 50 gives a step of 0.02. With pairs the direction already carries a length, and 1
      // suits it.
      double step = m_Pairs.empty() ? 1 / g.norm() : 1;
      if (SearchAlongLine(m_Function, direction, x, f, g, step) == 0) return -1;
      if (!std::isfinite(f) || !g.allFinite() || !x.allFinite()) {
        x = xOld;
        return -1;
      }
      ++nbSearches;
      Remember(x - xOld, g - gOld);
      // Tested after the search: a limit of 100 gives status 5 after search 101, before
      // convergence is looked at. A limit of 0 means none.
      if (m_Limits.iterationLimit > 0 && iteration > m_Limits.iterationLimit) return 5;
      if (g.norm() <= m_Limits.gradientTolerance) return 4;
      // Relative to the value where that exceeds 1, absolute below, so that a sum near 0 can still
      // end the loop.
      if (fOld - f <= m_Limits.decreaseTolerance * std::max({1.0, std::abs(f), std::abs(fOld)})) return 1;
      if ((x - xOld).norm() <= m_Limits.stepTolerance) return 2;
    }
  }

 private:
  struct Pair {
    Unknowns s, y;
    double rho;
  };

  void Remember(Unknowns s, Unknowns y) {
    // If y · s is 0, rho is infinite and the next direction holds NaN; Run then drops all pairs
    // and goes on along −g.
    const double rho = 1 / y.dot(s);
    m_Pairs.push_back({std::move(s), std::move(y), rho});
    if (static_cast<int>(m_Pairs.size()) > m_Limits.nbPairs) m_Pairs.pop_front();
  }

  // Two-loop recursion.
  Unknowns GetDirection(const Unknowns& g) const {
    Unknowns q = -g;
    if (m_Pairs.empty()) return q;
    std::vector<double> alpha(m_Pairs.size());
    // From the newest pair to the oldest; the second loop must run the other way, with the alphas
    // kept here.
    for (std::size_t i = m_Pairs.size(); i-- > 0;) {
      alpha[i] = m_Pairs[i].rho * m_Pairs[i].s.dot(q);
      q -= alpha[i] * m_Pairs[i].y;
    }
    const Pair& last = m_Pairs.back();
    // Takes the curvature along the newest pair as a first guess for all directions, which gives q
    // the length of a step.
    q *= last.y.dot(last.s) / last.y.squaredNorm();
    for (std::size_t i = 0; i < m_Pairs.size(); ++i)
      q += (alpha[i] - m_Pairs[i].rho * m_Pairs[i].y.dot(q)) * m_Pairs[i].s;
    return q;
  }

  GradientFunction m_Function;
  FitLimits m_Limits;
  std::deque<Pair> m_Pairs;
};

// The changes that lower |e + J · change|² + damping · |J|² |change|² most, for any damping. By orthogonal
// reduction: the normal equations would lose what a short piece of a cone says about its slope.
class DampedSteps {
 public:
  DampedSteps(const Eigen::VectorXd& e, const Eigen::MatrixXd& J)
      : m_Factor(Factor::Zero(J.cols() + 1, J.cols() + 1)), m_Largest(J.colwise().norm().maxCoeff()) {
    Eigen::MatrixXd rows(J.rows(), J.cols() + 1);
    // With −e as last column the reduction treats it like J, so the factor alone is enough for
    // Get, however many residuals there are.
    rows << J, -e;
    TakeIntoFactor(rows, m_Factor);
  }

  // Works on a copy of the factor, so that one linearisation serves several dampings.
  Unknowns Get(double damping) const {
    const Eigen::Index n = m_Factor.cols() - 1;
    Factor factor = m_Factor, rows = Factor::Zero(n, n + 1);
    // The root, because the rows are squared in the sum: damping 1e-4 and |J| = 50 give 0.5 on the
    // diagonal, hence 0.25 |change|².
    rows.diagonal().setConstant(std::sqrt(damping) * m_Largest);
    TakeIntoFactor(rows, factor);
    return factor.topLeftCorner(n, n).triangularView<Eigen::Upper>().solve(factor.col(n).head(n));
  }

 private:
  // Bounds the size at compile time, which keeps the factors off the heap; J may have at most
  // kNbSlots columns.
  static constexpr int kMost = kNbSlots + 1;
  using Factor = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, 0, kMost, kMost>;
  Factor m_Factor;   // of J, and of −e beside it
  double m_Largest;  // |J|, the length of its longest column
};

}  // namespace

double Polish(const FitProblem& problem, Unknowns& y) {
  constexpr int kMostSteps = 50;
  problem.NormaliseAxis(y);
  Eigen::VectorXd e, trialE;
  Eigen::MatrixXd J, trialJ;
  double f = problem.Linearise(y, e, J);
  DampedSteps steps(e, J);
  double damping = 1e-9;
  // Refused steps count, too. From 1e-9, eleven refusals in a row take the damping beyond 1e6 and
  // end the loop.
  for (int step = 0; step < kMostSteps && damping < 1e6; ++step) {
    const Unknowns change = steps.Get(damping);
    if (!change.allFinite()) break;
    Unknowns trial = y + change;
    problem.NormaliseAxis(trial);
    const double trialF = problem.Linearise(trial, trialE, trialJ);
    // Also refuses NaN. y, e and J stay as they are, and the larger damping gives a shorter change
    // from the same place.
    if (!(trialF < f)) {
      damping *= 30;
      continue;
    }
    // Must be found before y and f are replaced; the step that settles is still kept.
    const bool isSettled = f - trialF <= 1e-14 * f || change.norm() <= 1e-15 * y.norm();
    y = trial;
    e.swap(trialE);
    J.swap(trialJ);
    steps = DampedSteps(e, J);
    f = trialF;
    // The floor lets a few refusals raise the damping again after a long run of good steps.
    damping = std::max(damping / 30, 1e-15);
    if (isSettled) break;
  }
  return f;
}

FitOutcome SolveFit(const FitProblem& problem, const Unknowns& y, const FitLimits& limits) {
  FitOutcome outcome{y};
  int nbSearches = 0;
  outcome.status = LimitedMemoryBFGS(problem, limits).Run(outcome.y, nbSearches);
  if (nbSearches > 0) Polish(problem, outcome.y);
  Unknowns gradient(y.size());
  outcome.value = problem.GetValue(outcome.y, gradient);
  const double first = problem.GetValue(y, gradient);
  // Both values come from GetValue and so compare alike; the negation also sends a NaN back to the
  // start. The status stays that of the search.
  if (nbSearches == 0 || !(outcome.value <= first)) {
    outcome.y = y;
    outcome.value = first;
  }
  return outcome;
}

RefinedForm RefineForm(const ObjectiveKind& objective, const FitPoints& points, const FormValues& start) {
  const FormValues transformed = Transform(start, points);
  const FitProblem problem(objective.family, objective.unknowns, transformed, points,
                           FitProblem::Residual::PerRadius);
  Unknowns y = problem.GetUnknowns(transformed);
  const double value = Polish(problem, y);
  return {TransformBack(problem.GetForm(y), points), value};
}

FormValues RefineTorus(const ObjectiveKind& objective, const FitPoints& points, const FormValues& fitted,
                       const FormValues& start) {
  const RefinedForm far = RefineForm(objective, points, fitted), near = RefineForm(objective, points, start);
  // A tie goes to the fit from the engine's result; a NaN there gives way to the other.
  return near.value < far.value || std::isnan(far.value) ? near.form : far.form;
}
