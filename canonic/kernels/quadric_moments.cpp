/*
 * Adds the powers of points to 35 running sums and copies these into the blocks of a symmetric
 * matrix. Which sum goes where is worked out at compile time from the exponents, so that filling a
 * block is a plain lookup. The sums stay with the caller between calls, so points may come in
 * portions, as long as all are taken from the same reference.
 */
#include "kernels/quadric_moments.h"

namespace {

// Exponents of x, y and z of each sum.
constexpr std::array<std::array<int, 3>, 35> kExponents{
    {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {2, 0, 0}, {0, 2, 0}, {0, 0, 2}, {1, 1, 0}, {1, 0, 1},
     {0, 1, 1}, {3, 0, 0}, {1, 2, 0}, {1, 0, 2}, {2, 1, 0}, {2, 0, 1}, {1, 1, 1}, {0, 3, 0}, {0, 1, 2},
     {0, 2, 1}, {0, 0, 3}, {4, 0, 0}, {2, 2, 0}, {2, 0, 2}, {3, 1, 0}, {3, 0, 1}, {2, 1, 1}, {0, 4, 0},
     {0, 2, 2}, {1, 3, 0}, {1, 2, 1}, {0, 3, 1}, {0, 0, 4}, {1, 1, 2}, {1, 0, 3}, {0, 1, 3}}};

// Places of the monomials of l and q among the sums.
constexpr std::array<int, 4> kLinear{0, 1, 2, 3};
constexpr std::array<int, 6> kQuadratic{4, 5, 6, 7, 8, 9};

// Place of the sum of the product of two monomials.
constexpr int Product(int first, int second) {
  // Exponents add up: x, entry 1, times xy, entry 7, gives {2, 1, 0}, entry 13.
  for (int i = 0; i < 35; ++i) {
    bool isProduct = true;
    for (int c = 0; c < 3; ++c)
      isProduct = isProduct && kExponents[i][c] == kExponents[first][c] + kExponents[second][c];
    if (isProduct) return i;
  }
  // The tables below never get this: their factors have degree 2 at most, and all 35 monomials up
  // to degree 4 are listed.
  return -1;
}

template <std::size_t Rows, std::size_t Columns>
constexpr auto MakeTable(const std::array<int, Rows>& rows, const std::array<int, Columns>& columns) {
  std::array<std::array<int, Columns>, Rows> table{};
  for (std::size_t r = 0; r < Rows; ++r)
    for (std::size_t c = 0; c < Columns; ++c) table[r][c] = Product(rows[r], columns[c]);
  return table;
}
constexpr auto kA = MakeTable(kLinear, kLinear);
constexpr auto kB = MakeTable(kLinear, kQuadratic);
constexpr auto kC = MakeTable(kQuadratic, kQuadratic);

template <class Matrix, class Table>
void Fill(Matrix& matrix, const Table& table, const std::array<double, 35>& sums) {
  for (int r = 0; r < matrix.rows(); ++r)
    for (int c = 0; c < matrix.cols(); ++c) matrix(r, c) = sums[table[r][c]];
}

}  // namespace

QuadricScatterBlocks AccumulateQuadricMoments(std::span<const VRKMathPoint> points,
                                              const VRKMathPoint& reference, QuadricMoments& moments) {
  for (const VRKMathPoint& point : points) {
    const VRKMathVector p = point - reference;
    std::array<std::array<double, 5>, 3> powers;
    const std::array<double, 3> xyz{p.x, p.y, p.z};
    for (int c = 0; c < 3; ++c) {
      powers[c][0] = 1;
      for (int i = 1; i < 5; ++i) powers[c][i] = powers[c][i - 1] * xyz[c];
    }
    // Entry 0 is left out, as the caller counts the points; A(0, 0) shows that count as it stands.
    for (std::size_t i = 1; i < kExponents.size(); ++i)
      moments.sums[i] +=
          powers[0][kExponents[i][0]] * powers[1][kExponents[i][1]] * powers[2][kExponents[i][2]];
  }
  QuadricScatterBlocks blocks;
  Fill(blocks.A, kA, moments.sums);
  Fill(blocks.B, kB, moments.sums);
  Fill(blocks.C, kC, moments.sums);
  return blocks;
}
