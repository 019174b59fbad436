#pragma once

// When a fit stops.
struct FitLimits {
  int nbPairs = 0;  // correction pairs kept, at most the number of unknowns; 0 = that number
  double gradientTolerance = 1e-9, decreaseTolerance = 1e-9, stepTolerance = 1e-9;
  int iterationLimit = 100000;  // 0 = none; limit k makes k + 1 line searches
};
