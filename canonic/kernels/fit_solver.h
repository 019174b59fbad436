#pragma once

#include "kernels/fit_problem.h"

struct FitLimits {
  int nbPairs = 0;  // correction pairs kept, at most the number of unknowns; 0 = that number
  double gradientTolerance = 1e-9, decreaseTolerance = 1e-9, stepTolerance = 1e-9;
  int iterationLimit = 100000;  // 0 = none; limit k makes k + 1 line searches
};

struct FitOutcome {
  Unknowns y;
  double value = 0;
  int status = -1;  // as VRKPolyLBFGSMinimizer::Minimize gives it
};

// Minimises a problem's sum of squares from y on: limited-memory BFGS (Liu and Nocedal 1989), then a few
// Levenberg–Marquardt steps (Marquardt 1963). Never ends higher than it started.
FitOutcome SolveFit(const FitProblem& problem, const Unknowns& y, const FitLimits& limits);
