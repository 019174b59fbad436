#pragma once

#include "math/sparse.h"

// Frobenius norm of m², in time that grows with the entries of m. The square itself may be far larger.
double GetNormOfSquare(const VRKMathSparseMxNMatrix& m);
