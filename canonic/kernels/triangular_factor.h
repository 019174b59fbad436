#pragma once

#include <Eigen/Dense>
#include <cmath>

// Takes more rows into a triangular factor R: |R c|² grows by |rows · c|² for every c. One mirror for each
// column brings it onto the diagonal (Householder 1958). Uses up the rows.
template <class Rows, class Factor>
void TakeIntoFactor(Rows& rows, Factor& factor) {
  constexpr double kNothing = 1e-200;  // a column's square whose reciprocal might be infinite
  for (Eigen::Index k = 0; k < factor.cols(); ++k) {
    const auto column = rows.col(k);
    const double square = column.squaredNorm(), pivot = factor(k, k);
    if (square < kNothing) continue;
    const double length = std::copysign(std::sqrt(pivot * pivot + square), -pivot);
    const double first = pivot - length;  // the mirror's normal: this, then the column
    factor(k, k) = length;
    for (Eigen::Index j = k + 1; j < factor.cols(); ++j) {
      const double share = (first * factor(k, j) + column.dot(rows.col(j))) / (length * first);
      factor(k, j) += share * first;
      rows.col(j) += share * column;
    }
  }
}
