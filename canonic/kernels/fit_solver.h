#pragma once

#include "kernels/fit_limits.h"
#include "kernels/fit_problem.h"

struct FitOutcome {
  Unknowns y;
  double value = 0;
  int status = -1;  // as VRKPolyLBFGSMinimizer::Minimize gives it
};

// Levenberg–Marquardt steps (Marquardt 1963) from a y that is nearly right: usually 1 to 5. Every step kept
// lowers the sum of squares, which is returned.
double Polish(const FitProblem& problem, Unknowns& y);

// Minimises a problem's sum of squares from y on: limited-memory BFGS (Liu and Nocedal 1989), then
// the steps of Polish. Never ends higher than it started.
FitOutcome SolveFit(const FitProblem& problem, const Unknowns& y, const FitLimits& limits);

// Last steps on residuals that do not grow with the radii, for every kind but cones.
struct RefinedForm {
  FormValues form;
  double value = 0;  // sum of squares, the points filling a box of diagonal 30
};
RefinedForm RefineForm(const ObjectiveKind& objective, const FitPoints& points, const FormValues& start);
// Noise draws the engine towards a ring without radius, where its residuals fade. A good start then leads to
// a better torus by itself.
FormValues RefineTorus(const ObjectiveKind& objective, const FitPoints& points, const FormValues& fitted,
                       const FormValues& start);
