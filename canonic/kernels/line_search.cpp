/*
 * Searches along a descent direction for a step that lowers the function enough and flattens its
 * slope enough. SearchAlongLine evaluates the function and decides when to stop; after each trial
 * UpdateStepInterval picks the next step by interpolation and narrows the interval that holds a
 * minimiser. Both work on the same Interval and step. Whatever the result, x, f and g belong to
 * the last step evaluated.
 */
#include "kernels/line_search.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kDecrease = 1e-4;           // sufficient-decrease constant
constexpr double kCurvature = 0.9;           // curvature constant
constexpr double kSmallestInterval = 5e-14;  // relative
constexpr double kSmallestStep = 1e-20, kLargestStep = 1e20;
constexpr int kMostEvaluations = 20;

// A step with the function's value and derivative along the line.
struct Trial {
  double st = 0, f = 0, d = 0;
};

// The interval that holds a minimiser: its best end x and the other end y.
struct Interval {
  Trial x, y;
  // Once set it stays set for the rest of the search.
  bool brackt = false;
  double stmin = 0, stmax = 0;
};

// γ of the cubic that interpolates two trials; theta is the paper's θ.
double Gamma(double theta, double dx, double dp) {
  const double s = std::max({std::abs(theta), std::abs(dx), std::abs(dp)});
  // Dividing by s keeps the squares from overflowing, and the maximum with 0 catches a radicand
  // that comes out negative.
  return s * std::sqrt(std::max(0.0, (theta / s) * (theta / s) - (dx / s) * (dp / s)));
}

// Chooses the next step from the trial p and shrinks the interval. Gives the number of the paper's case, 0
// when the interval is unsound.
int UpdateStepInterval(Interval& i, double& stp, const Trial& p) {
  Trial &x = i.x, &y = i.y;
  // Past this test x.d is not zero and stp differs from x.st, on which the divisions below depend.
  // The step must also lead downhill from x.
  if ((i.brackt && (stp <= std::min(x.st, y.st) || stp >= std::max(x.st, y.st))) || x.d * (stp - x.st) >= 0 ||
      i.stmax < i.stmin)
    return 0;
  const double theta = 3 * (x.f - p.f) / (stp - x.st) + x.d + p.d;
  const bool changesSign = p.d * (x.d / std::abs(x.d)) < 0;
  int info;
  bool bound;
  double next;
  if (p.f > x.f) {  // a higher value: the minimum is bracketed
    info = 1;
    bound = true;
    const double gamma = (stp < x.st ? -1 : 1) * Gamma(theta, x.d, p.d);
    const double r = ((gamma - x.d) + theta) / (((gamma - x.d) + gamma) + p.d);
    const double stpc = x.st + r * (stp - x.st);
    const double stpq = x.st + ((x.d / ((x.f - p.f) / (stp - x.st) + x.d)) / 2) * (stp - x.st);
    // Takes the cubic's step if it is nearer to x, else the middle of both. From value 0 and slope
    // −1 at 0, a trial at 1 with value 1 and slope 3 gives 0.25 by either formula.
    next = std::abs(stpc - x.st) < std::abs(stpq - x.st) ? stpc : stpc + (stpq - stpc) / 2;
    i.brackt = true;
  } else if (changesSign) {  // a lower value, derivatives of opposite sign: bracketed
    info = 2;
    bound = false;
    const double gamma = (stp > x.st ? -1 : 1) * Gamma(theta, x.d, p.d);
    const double r = ((gamma - p.d) + theta) / (((gamma - p.d) + gamma) + x.d);
    const double stpc = stp + r * (x.st - stp);
    const double stpq = stp + (p.d / (p.d - x.d)) * (x.st - stp);
    next = std::abs(stpc - stp) > std::abs(stpq - stp) ? stpc : stpq;
    i.brackt = true;
  } else if (std::abs(p.d) < std::abs(x.d)) {  // a lower value, the derivative shrinks
    info = 3;
    bound = true;
    const double gamma = (stp > x.st ? -1 : 1) * Gamma(theta, x.d, p.d);
    const double r = ((gamma - p.d) + theta) / ((gamma + (x.d - p.d)) + gamma);
    // The cubic may have no minimiser beyond the trial; the bound in the direction of search then
    // stands in.
    const double stpc = r < 0 && gamma != 0 ? stp + r * (x.st - stp) : stp > x.st ? i.stmax : i.stmin;
    const double stpq = stp + (p.d / (p.d - x.d)) * (x.st - stp);
    const bool cubicIsNearer = std::abs(stp - stpc) < std::abs(stp - stpq);
    // Inside a bracket the candidate nearer to the trial is taken, outside one the farther.
    next = cubicIsNearer == i.brackt ? stpc : stpq;
  } else {  // a lower value, the derivative does not shrink
    info = 4;
    bound = false;
    if (i.brackt) {
      // The cubic runs through the trial and the other end y here, not through x.
      const double toY = 3 * (p.f - y.f) / (y.st - stp) + y.d + p.d;
      const double gamma = (stp > y.st ? -1 : 1) * Gamma(toY, y.d, p.d);
      const double r = ((gamma - p.d) + toY) / (((gamma - p.d) + gamma) + y.d);
      next = stp + r * (y.st - stp);
    } else {
      next = stp > x.st ? i.stmax : i.stmin;
    }
  }

  if (p.f > x.f) {
    y = p;
  } else {
    // The old best end must move to y before x is overwritten. This way x keeps the lowest value
    // and the minimiser stays between the two.
    if (changesSign) y = x;
    x = p;
  }
  next = std::min(i.stmax, std::max(i.stmin, next));
  if (i.brackt && bound) {
    // Goes at most 0.66 of the way from x to y, so that the interval really shrinks: between 1 and
    // 2 the step ends at 1.66 or before.
    const double limit = x.st + 0.66 * (y.st - x.st);
    next = y.st > x.st ? std::min(limit, next) : std::max(limit, next);
  }
  stp = next;
  return info;
}

}  // namespace

int SearchAlongLine(const GradientFunction& function, const Unknowns& direction, Unknowns& x, double& f,
                    Unknowns& g, double& stp) {
  // On entry f and g must already be the value and gradient at x, because the slope and both tests
  // are derived from them.
  const double dginit = g.dot(direction);
  if (!(stp > 0) || !(dginit < 0)) return 0;
  const Unknowns start = x;
  const double finit = f, dgtest = kDecrease * dginit;
  Interval interval{{0, finit, dginit}, {0, finit, dginit}};
  double width = kLargestStep - kSmallestStep, width1 = 2 * width;
  bool stage1 = true;
  // Not 0, which would mark the interval as unsound on the first pass.
  int infoc = 1;

  for (int nfev = 0;;) {
    Trial &bestTrial = interval.x, &otherTrial = interval.y;
    if (interval.brackt) {
      interval.stmin = std::min(bestTrial.st, otherTrial.st);
      interval.stmax = std::max(bestTrial.st, otherTrial.st);
    } else {
      interval.stmin = bestTrial.st;
      // Without a bracket the step may grow fast: best end 1 and step 2 allow up to 6.
      interval.stmax = stp + 4 * (stp - bestTrial.st);
    }
    stp = std::clamp(stp, kSmallestStep, kLargestStep);
    const auto isOutside = [&] {
      return interval.brackt && (stp <= interval.stmin || stp >= interval.stmax);
    };
    const bool isNarrow =
        interval.brackt && interval.stmax - interval.stmin <= kSmallestInterval * interval.stmax;
    // When the search cannot go on, its last evaluation is spent on the best step, so that x, f
    // and g belong to that one.
    if (isOutside() || nfev >= kMostEvaluations - 1 || infoc == 0 || isNarrow) stp = bestTrial.st;

    x = start + stp * direction;
    f = function(x, g);
    ++nfev;
    const double dg = g.dot(direction), ftest1 = finit + stp * dgtest;
    int info = 0;
    // Later tests override earlier ones. Success outranks the other endings except a value that is
    // not finite, which must come last because minus infinity would pass as a decrease.
    if (isOutside() || infoc == 0) info = 6;
    if (stp == kLargestStep && f <= ftest1 && dg <= dgtest) info = 5;
    if (stp == kSmallestStep && (f > ftest1 || dg >= dgtest)) info = 4;
    if (nfev >= kMostEvaluations) info = 3;
    if (isNarrow) info = 2;
    // From value 5 and slope −10, a step of 1 needs a value of at most 4.999 and a slope of at
    // most 9 in size.
    if (f <= ftest1 && std::abs(dg) <= kCurvature * -dginit) info = 1;
    if (!std::isfinite(f)) info = 3;
    if (info != 0) return info;

    if (stage1 && f <= ftest1 && dg >= std::min(kDecrease, kCurvature) * dginit) stage1 = false;
    if (stage1 && f <= bestTrial.f && f > ftest1) {
      // Until a sufficient decrease is met the search works on f(stp) − stp · dgtest.
      const auto tilt = [&](Trial& t, double sign) {
        t.f -= sign * t.st * dgtest;
        t.d -= sign * dgtest;
      };
      Trial trial{stp, f, dg};
      tilt(trial, 1);
      tilt(bestTrial, 1);
      tilt(otherTrial, 1);
      infoc = UpdateStepInterval(interval, stp, trial);
      // The update may have moved the trial or the old best end into either place; each was tilted
      // by its own step, so this restores them all.
      tilt(bestTrial, -1);
      tilt(otherTrial, -1);
    } else {
      infoc = UpdateStepInterval(interval, stp, {stp, f, dg});
    }
    if (interval.brackt) {
      const double size = std::abs(otherTrial.st - bestTrial.st);
      // Bisects when two updates have not cut the interval below 0.66 of its length: after a
      // length of 3, one of 1.98 or more triggers it. The huge starting widths keep this from
      // happening at the first bracket.
      if (size >= 0.66 * width1) stp = bestTrial.st + 0.5 * (otherTrial.st - bestTrial.st);
      width1 = width;
      width = size;
    }
  }
}
