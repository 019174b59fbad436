#pragma once

#include <Eigen/Dense>
#include <array>
#include <span>

#include "math/vector.h"

// Sums over points of all monomials x^i y^j z^k of degree 1 to 4, coordinates taken from a reference point.
// Entry 0 is the number of points and belongs to the caller; it is never changed here.
struct QuadricMoments {
  std::array<double, 35> sums{};
};

// The blocks of the 10 × 10 matrix Σ m mᵀ for the monomials of a quadric, l = (1, x, y, z) and q = (x², y²,
// z², xy, xz, yz).
struct QuadricScatterBlocks {
  Eigen::Matrix4d A;              // Σ l lᵀ
  Eigen::Matrix<double, 4, 6> B;  // Σ l qᵀ
  Eigen::Matrix<double, 6, 6> C;  // Σ q qᵀ
};

// Adds points to the sums and lays them out. With no points the blocks follow from the sums as they stand.
QuadricScatterBlocks AccumulateQuadricMoments(std::span<const VRKMathPoint> points,
                                              const VRKMathPoint& reference, QuadricMoments& moments);
