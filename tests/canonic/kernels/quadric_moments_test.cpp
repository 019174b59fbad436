/*
 * Compares moment sums gathered in batches of 7 and 13 points with the plain sum of products of
 * the ten monomials.
 */
#include "kernels/quadric_moments.h"

#include <gtest/gtest.h>

#include <random>

namespace {

TEST(QuadricMoments, EqualTheSumOfProducts) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> unit(-2, 2);
  std::vector<VRKMathPoint> points;
  for (int i = 0; i < 20; ++i) points.push_back({unit(random), unit(random), unit(random)});
  const VRKMathPoint reference{0.5, -1, 2};
  Eigen::Matrix<double, 10, 10> expected = Eigen::Matrix<double, 10, 10>::Zero();
  for (const VRKMathPoint& point : points) {
    const auto [x, y, z] = point - reference;
    Eigen::Matrix<double, 10, 1> m;
    // The order matters: constant and linear terms first, then the six quadratic ones, so that the
    // corners below match A, B and C.
    m << 1, x, y, z, x * x, y * y, z * z, x * y, x * z, y * z;
    expected += m * m.transpose();
  }
  QuadricMoments moments;
  // The sum of 1 · 1 is set by hand, for all 20 points at once.
  moments.sums[0] = 20;
  AccumulateQuadricMoments(std::span(points).first(7), reference, moments);  // in two batches
  const auto blocks = AccumulateQuadricMoments(std::span(points).subspan(7), reference, moments);
  EXPECT_LT((blocks.A - expected.topLeftCorner<4, 4>()).norm(), 1e-11);
  EXPECT_LT((blocks.B - expected.topRightCorner<4, 6>()).norm(), 1e-11);
  EXPECT_LT((blocks.C - expected.bottomRightCorner<6, 6>()).norm(), 1e-11);
}

}  // namespace
