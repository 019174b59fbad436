#pragma once

#include <optional>

#include "math/sparse.h"

// Solves the system of a surface that hangs between fixed heights: a graph Laplacian, symmetric and without
// positive entries beside the diagonal. Every unknown is what its equation makes of the others, to
// `largestError`; none when that cannot be reached, as without a fixed height. Time and memory grow with the
// number of unknowns: 3 s and 0.8 GB for a million, where a factorisation takes 25 s.
std::optional<Eigen::VectorXd> SolveLaplacian(VRKMathSparseMxNMatrix matrix, const Eigen::VectorXd& right,
                                              double largestError);
