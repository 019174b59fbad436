#include "math/matrix.h"

#include <gtest/gtest.h>

#include <random>

#include "math/circle.h"
#include "math/curved_facets.h"
#include "math/plane.h"
#include "math/sparse.h"

namespace {

template <int N>
void CheckEigenvectors(std::mt19937& random) {
  std::uniform_real_distribution<double> unit(-1, 1);
  for (int i = 0; i < 300; ++i) {
    VRKMathNxNFullSymMatrix<N> m;
    for (int row = 0; row < 1 + i % (N + 2); ++row) {  // also matrices of low rank
      Eigen::Matrix<double, N, 1> r;
      for (double& value : r) value = unit(random);
      m += (row % 2 ? -1 : 1) * r * r.transpose();
    }
    const auto eigen = m.EvalEigenVal();
    const double largest = eigen.values.cwiseAbs().maxCoeff();
    for (int k = 0; k < N; ++k) {
      EXPECT_LT((m * eigen.vectors.col(k) - eigen.values[k] * eigen.vectors.col(k)).norm(),
                1e-13 * largest + 1e-300);
      EXPECT_NEAR(eigen.vectors.col(k).norm(), 1, 1e-13);
      if (k > 0) {
        EXPECT_LE(eigen.values[k - 1], eigen.values[k]);
      }
    }
    if constexpr (N == 3) {
      EXPECT_NEAR(eigen.vectors.determinant(), 1, 1e-12);
    }
  }
}

TEST(SymmetricMatrix, HasEigenvectorsInOrder) {
  std::mt19937 random(2);
  CheckEigenvectors<2>(random);
  CheckEigenvectors<3>(random);
  CheckEigenvectors<4>(random);
  CheckEigenvectors<5>(random);
  CheckEigenvectors<6>(random);
  VRKMathNxNFullSymMatrix<3> m;
  m(0, 0) = std::nan("");
  EXPECT_EQ(m.EvalEigenVal().vectors, Eigen::Matrix3d::Zero());
}

// Points in a plane: the smallest value is 0, and the normals of one wall have one sign in spite of noise.
TEST(SymmetricMatrix, TellsFlatPointsAndKeepsTheSignOfTheirNormal) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> unit(-1, 1);
  const auto covariance = [&](const VRKMathVector& a, const VRKMathVector& b, const VRKMathVector& noise) {
    VRKMathNxNFullSymMatrix<3> m;
    for (int i = 0; i < 12; ++i) {
      const Eigen::Vector3d d = ToEigen(unit(random) * a + unit(random) * b + unit(random) * noise);
      m += d * d.transpose();
    }
    return m;
  };
  for (int i = 0; i < 10000; ++i) {
    const VRKMathVector a{unit(random), unit(random), unit(random)},
        b{unit(random), unit(random), unit(random)};
    ASSERT_GE(covariance(a, b, {}).EvalEigenVal().values[0], 0);
  }
  for (int azimuth = 0; azimuth < 360; azimuth += 15)
    for (int height = 0; height <= 90; height += 15) {
      const double p = azimuth / VRKRadianToDegree, q = height / VRKRadianToDegree;
      const VRKMathVector n{std::cos(p) * std::cos(q), std::sin(p) * std::cos(q), std::sin(q)};
      const VRKMathVector a{-std::sin(p), std::cos(p), 0}, b = Cross(n, a);
      int nbPositive = 0;
      for (int i = 0; i < 50; ++i)
        nbPositive += Dot(ToVector(covariance(a, b, 0.01 * n).EvalEigenVal().vectors.col(0)), n) > 0;
      EXPECT_TRUE(nbPositive == 0 || nbPositive == 50) << azimuth << ' ' << height;
    }
}

// The quadric through points of a cylinder or sphere is found; points of a plane give none.
TEST(SymmetricMatrix, SolvesCurvedPatchesAndRefusesFlatOnes) {
  std::mt19937 random(4);
  std::uniform_real_distribution<double> unit(-1, 1);
  for (const double radius : {0.5, 30.0, 1000.0})
    for (const double turn : {0.2, 1.0, 6.2})
      for (const bool isFlat : {false, true}) {
        // x² + y² = 2 a x + 2 b y + c: the circle under a cylinder, or a line.
        std::vector<Eigen::Vector2d> points;
        Eigen::Vector2d mean = Eigen::Vector2d::Zero();
        for (int i = 0; i < 100; ++i) {
          const double s = turn * unit(random) / 2;
          points.emplace_back(100000 + radius * (isFlat ? 1 : std::cos(s)),
                              50000 + radius * (isFlat ? s : std::sin(s)));
          mean += points.back() / 100;
        }
        VRKMathNxNFullSymMatrix<3> m;
        Eigen::Vector3d right = Eigen::Vector3d::Zero(), x;
        for (const Eigen::Vector2d& point : points) {
          const Eigen::Vector2d p = point - mean;
          const Eigen::Vector3d row(2 * p.x(), 2 * p.y(), 1);
          m += row * row.transpose();
          right += p.squaredNorm() * row;
        }
        ASSERT_EQ(m.Solve(right, x), !isFlat) << radius << ' ' << turn;
        if (!isFlat) {
          EXPECT_NEAR(x.x() + mean.x(), 100000, 1e-5 * radius);
        }
      }
}

TEST(CircleFinder, FindsArcsAndNothingElse) {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> unit(-1, 1);
  int nbFound = 0;
  for (int i = 0; i < 2000; ++i) {
    const double radius = std::pow(10, 3.35 * unit(random) + 1.35), turn = 0.3 + 2.8 * std::abs(unit(random));
    const VRKMathPoint centre{unit(random) * 10, unit(random) * 10, unit(random) * 10};
    const VRKMathPlane plane(centre, VRKMathVector{unit(random), unit(random), unit(random)});
    const int n = 3 + i % 10;
    std::vector<VRKMathPoint> points;
    for (int k = 0; k < n; ++k) {
      const double angle = turn * k / (n - 1);
      points.push_back(plane.EvalPoint(radius * std::cos(angle), radius * std::sin(angle)));
    }
    const double tolerance = 1e-4 * radius;
    const auto circle = VRKMathSetOfPointsND::FindCircle(points, tolerance);
    ASSERT_TRUE(circle);
    EXPECT_NEAR(circle->radius, radius, 1e-6 * radius);
    EXPECT_LT(circle->centre.DistanceTo(centre), 1e-6 * radius + 1e-9);
    nbFound += 1;
    if (n < 5) continue;
    points[n / 2] += 20 * tolerance * plane.GetNormal();
    EXPECT_FALSE(VRKMathSetOfPointsND::FindCircle(points, tolerance));
  }
  EXPECT_EQ(nbFound, 2000);
  const VRKMathPoint p{1, 2, 3};
  const VRKMathVector d{0.3, -0.7, 0.2};
  for (int n = 0; n < 12; ++n) {
    std::vector<VRKMathPoint> line;
    for (int k = 0; k < n; ++k) line.push_back(p + k * k * d);
    EXPECT_FALSE(VRKMathSetOfPointsND::FindCircle(line, 1e-3));
    EXPECT_FALSE(
        VRKMathSetOfPointsND::FindCircle(std::vector<VRKMathPoint>(static_cast<std::size_t>(n), p), 1e-3));
    for (std::size_t k = 0; k < line.size(); ++k) line[k] = p + static_cast<double>(k % 2) * d;
    EXPECT_FALSE(VRKMathSetOfPointsND::FindCircle(line, 1e-3));  // two places
  }
}

// On a sphere the curved triangle comes far nearer to it than the flat one, and touches it at the corners.
TEST(CurvedFacets, FollowASphere) {
  const std::array<VRKMathVector, 3> normals{VRKMathVector{1, 0.1, 0}.Normalized(),
                                             VRKMathVector{0.9, 0.5, 0.1}.Normalized(),
                                             VRKMathVector{0.9, 0.2, 0.4}.Normalized()};
  std::array<VRKMathPoint, 3> corners;
  for (int k = 0; k < 3; ++k) corners[k] = VRKMathPoint{} + 10 * normals[k];
  const auto evaluate = [&](double a, double b) {
    return VRKPolyMathPNTriangleSurface::Evaluate(corners, normals, {a, b, 1 - a - b});
  };
  const double flat = 10 - ((VRKMathVector{} + (corners[0] - VRKMathPoint{}) + (corners[1] - VRKMathPoint{}) +
                             (corners[2] - VRKMathPoint{})) /
                            3)
                               .Norm();
  EXPECT_LT(std::abs((evaluate(1. / 3, 1. / 3) - VRKMathPoint{}).Norm() - 10), flat / 20);
  EXPECT_LT(evaluate(0, 1).DistanceTo(corners[1]), 1e-12);
  EXPECT_LT(evaluate(0.3, 0.7).DistanceTo(VRKPolyMathPNTriangleSurface::EvaluateEdge(
                corners[0], corners[1], normals[0], normals[1], 0.7)),
            1e-12);
  const double turn = 30 / VRKRadianToDegree, c = std::cos(turn), d = std::sin(turn);
  const VRKMathPoint middle =
      VRKPolyMathCubicBezierCurve::Evaluate({1, 0, 0}, {c, d, 0}, {0, 1, 0}, {-d, c, 0}, 0.5);
  EXPECT_NEAR((middle - VRKMathPoint{}).Norm(), 1, 0.005);
  EXPECT_NEAR(std::atan2(middle.y, middle.x), turn / 2, 1e-12);
}

// A tube of springs held at one end only: the least pivot is tiny but true.
TEST(SparseSystem, SolvesWhatHangsByAThread) {
  constexpr int kAround = 12, kAlong = 400, kSize = kAround * kAlong + 1;
  std::vector<Eigen::Triplet<double>> entries;
  const auto spring = [&](int a, int b) {
    for (const auto& [i, j, value] : {std::tuple{a, a, 1.0}, {b, b, 1.0}, {a, b, -1.0}, {b, a, -1.0}})
      entries.emplace_back(i, j, value);
  };
  for (int j = 0; j < kAlong; ++j)
    for (int i = 0; i < kAround; ++i) {
      spring(j * kAround + i, j * kAround + (i + 1) % kAround);
      if (j > 0) spring(j * kAround + i, (j - 1) * kAround + i);
      if (j == 0) entries.emplace_back(i, i, 1.0);  // held at 0
    }
  VRKMathSparseMxNMatrix m(kSize, kSize);
  m.setFromTriplets(entries.begin(), entries.end());
  const VRKMathSparseSymMatrix system(m);
  ASSERT_EQ(system.GetSize(), kSize);
  // Pulling the far ring with force 1 each stretches every ring by 1.
  Eigen::VectorXd force = Eigen::VectorXd::Zero(kSize);
  force.segment((kAlong - 1) * kAround, kAround).setOnes();
  const Eigen::VectorXd x = system.Solve(force);
  for (int j = 0; j < kAlong; ++j) EXPECT_NEAR(x[j * kAround + 5], j + 1, 1e-6);
  EXPECT_EQ(x[kSize - 1], 0);  // held by nothing, pulled by nothing
}

}  // namespace
