#include "norm_of_square.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>
#include <vector>

// A row of the square adds up rows of m. One with thousands of entries, as of the tip of a cone, would be
// added to the row of each neighbour: there it stays apart. The sum s + Σ c h, where h are such long rows,
// has the squared length |s|² + 2 Σ c ⟨s, h⟩ + ΣΣ c c′ ⟨h, h′⟩.
double GetNormOfSquare(const VRKMathSparseMxNMatrix& m) {
  constexpr int mostEntries = 200;
  using Entry = VRKMathSparseMxNMatrix::InnerIterator;
  const auto isLong = [&](Eigen::Index row) {
    return m.outerIndexPtr()[row + 1] - m.outerIndexPtr()[row] > mostEntries;
  };
  std::map<std::pair<Eigen::Index, Eigen::Index>, double> products;  // of two long rows
  const auto getProduct = [&](Eigen::Index g, Eigen::Index h) {
    const auto [place, isNew] = products.try_emplace(std::minmax(g, h));
    if (isNew) place->second = m.row(g).dot(m.row(h));
    return place->second;
  };

  Eigen::VectorXd sums = Eigen::VectorXd::Zero(m.cols());
  std::vector<std::pair<Eigen::Index, double>> apart;  // long rows and their factors
  double squares = 0;
  for (Eigen::Index row = 0; row < m.rows(); ++row) {
    const auto isApart = [&](const Entry& a) { return isLong(a.col()) && !isLong(row); };
    apart.clear();
    for (Entry a(m, row); a; ++a)
      if (isApart(a))
        apart.emplace_back(a.col(), a.value());
      else
        for (Entry b(m, a.col()); b; ++b) sums[b.col()] += a.value() * b.value();
    for (Entry a(m, row); a; ++a) {
      if (isApart(a)) continue;
      for (Entry b(m, a.col()); b; ++b) {
        const double sum = std::exchange(sums[b.col()], 0.0);
        squares += sum * sum;
        for (const auto& [h, factor] : apart)
          if (sum != 0) squares += 2 * factor * sum * m.coeff(h, b.col());
      }
    }
    for (const auto& [g, factor] : apart)
      for (const auto& [h, other] : apart) squares += factor * other * getProduct(g, h);
  }
  return std::sqrt(squares);
}
