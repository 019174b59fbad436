/*
 * Checks the numerical core on problems whose answers are known by construction: eigenvectors of
 * small symmetric matrices, least-squares fits, circles through points, curved triangles and a
 * large sparse system. Most tests build a shape from random numbers, add up a matrix or a list of
 * points from it, and ask for the shape back. The generators have fixed seeds, so a failing case
 * comes again on the next run. Degenerate input such as flat patches, straight lines or coinciding
 * points must be refused, not answered with a wild result.
 */
#include "math/matrix.h"

#include <gtest/gtest.h>

#include <random>

#include "math/circle.h"
#include "math/curved_facets.h"
#include "math/plane.h"
#include "math/sparse.h"

namespace {

// Builds symmetric matrices as sums of outer products and checks the definition of an eigenvector,
// m v = value v, along with unit length and ascending order.
template <int N>
void CheckEigenvectors(std::mt19937& random) {
  std::uniform_real_distribution<double> unit(-1, 1);
  for (int i = 0; i < 300; ++i) {
    VRKMathNxNFullSymMatrix<N> m;
    // Takes 1 to N + 2 terms; fewer than N leave the value 0 among the eigenvalues, possibly
    // repeated. The alternating sign below makes values of both signs occur.
    for (int row = 0; row < 1 + i % (N + 2); ++row) {  // also matrices of low rank
      Eigen::Matrix<double, N, 1> r;
      for (double& value : r) value = unit(random);
      m += (row % 2 ? -1 : 1) * r * r.transpose();
    }
    const auto eigen = m.EvalEigenVal();
    const double largest = eigen.values.cwiseAbs().maxCoeff();
    for (int k = 0; k < N; ++k) {
      // The error may grow with the largest value, since rounding does. The added 1e-300 keeps the
      // strict comparison true should both sides be 0.
      EXPECT_LT((m * eigen.vectors.col(k) - eigen.values[k] * eigen.vectors.col(k)).norm(),
                1e-13 * largest + 1e-300);
      EXPECT_NEAR(eigen.vectors.col(k).norm(), 1, 1e-13);
      if (k > 0) {
        EXPECT_LE(eigen.values[k - 1], eigen.values[k]);
      }
    }
    // In space the three vectors must also form a right-handed frame, so that they can serve as a
    // rotation; a determinant of -1 would mean a mirror image.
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
  // A NaN must not spread into the vectors: the caller gets zeros, which can be told from a real
  // result because those have length 1.
  m(0, 0) = std::nan("");
  EXPECT_EQ(m.EvalEigenVal().vectors, Eigen::Matrix3d::Zero());
}

// Points in a plane: the smallest value is 0, and the normals of one wall have one sign in spite of noise.
TEST(SymmetricMatrix, TellsFlatPointsAndKeepsTheSignOfTheirNormal) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> unit(-1, 1);
  // Sums the outer products of 12 random combinations of the three vectors. Without noise these
  // lie in the plane of a and b, so the matrix has rank 2 at most.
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
    // The exact value is 0, and rounding could push it slightly below. It must be held at 0 or
    // above, so that a square root of it stays a number.
    ASSERT_GE(covariance(a, b, {}).EvalEigenVal().values[0], 0);
  }
  for (int azimuth = 0; azimuth < 360; azimuth += 15)
    for (int height = 0; height <= 90; height += 15) {
      const double p = azimuth / VRKRadianToDegree, q = height / VRKRadianToDegree;
      // n is the unit normal for this azimuth and height, and a and b complete it to an
      // orthonormal frame, so the patch spreads evenly about n.
      const VRKMathVector n{std::cos(p) * std::cos(q), std::sin(p) * std::cos(q), std::sin(q)};
      const VRKMathVector a{-std::sin(p), std::cos(p), 0}, b = Cross(n, a);
      // Either sign is accepted, but all 50 noisy patches of the same wall must agree on it. A
      // count such as 49 means that noise flipped one normal.
      int nbPositive = 0;
      for (int i = 0; i < 50; ++i)
        nbPositive += Dot(ToVector(covariance(a, b, 0.01 * n).EvalEigenVal().vectors.col(0)), n) > 0;
      EXPECT_TRUE(nbPositive == 0 || nbPositive == 50) << azimuth << ' ' << height;
    }
}

// The two lists run in parallel: gradients[i] belongs to points[i].
struct Patch {
  std::vector<Eigen::Vector3d> points, gradients;
};

// The quadric xᵀ A x + 2 bᵀ x + c = 0 through the points with the given gradients, about the points' mean.
struct Quadric {
  // While this is false, a and b are uninitialised and must not be read; mean is set either way.
  bool isFound = false;
  Eigen::Matrix3d a;
  Eigen::Vector3d b, mean = Eigen::Vector3d::Zero();
};

// Solves for the ten coefficients by least squares, adding up the normal equations point by point.
// The gradients are needed to fix the scale: with the values alone, all zeros would be a solution.
Quadric FitQuadric(const Patch& patch) {
  Quadric quadric;
  for (const Eigen::Vector3d& p : patch.points) quadric.mean += p / static_cast<double>(patch.points.size());
  VRKMathNxNFullSymMatrix<10> m;
  Eigen::Matrix<double, 10, 1> right = right.Zero(), q;
  for (std::size_t i = 0; i < patch.points.size(); ++i) {
    // Coordinates are taken from the mean because their squares enter the matrix. At a distance of
    // 100000 these would be near 1e10 and drown the curvature of a small patch.
    const Eigen::Vector3d p = patch.points[i] - quadric.mean, &g = patch.gradients[i];
    const double x = p.x(), y = p.y(), z = p.z();
    Eigen::Matrix<double, 4, 10> rows;
    // The unknowns are a00, a01, a02, b0, a11, a12, b1, a22, b2, c. The first row states that the
    // quadric is 0 at the point, the other three that its gradient 2 (A x + b) equals g.
    rows << x * x, 2 * x * y, 2 * x * z, 2 * x, y * y, 2 * y * z, 2 * y, z * z, 2 * z, 1,  //
        2 * x, 2 * y, 2 * z, 2, 0, 0, 0, 0, 0, 0,                                          //
        0, 2 * x, 0, 0, 2 * y, 2 * z, 2, 0, 0, 0,                                          //
        0, 0, 2 * x, 0, 0, 2 * y, 0, 2 * z, 2, 0;
    m += rows.transpose() * rows;
    right += rows.transpose() * Eigen::Vector4d(0, g.x(), g.y(), g.z());
  }
  quadric.isFound = m.Solve(right, q);
  if (!quadric.isFound) return quadric;
  quadric.a << q[0], q[1], q[2], q[1], q[4], q[5], q[2], q[5], q[7];
  quadric.b << q[3], q[6], q[8];
  return quadric;
}

// A slightly curved patch gives its axis or centre, a flat one is refused, wherever they lie.
TEST(SymmetricMatrix, SolvesCurvedPatchesAndRefusesFlatOnes) {
  enum Kind { cylinder, sphere, cone, plane, line };
  std::mt19937 random(4);
  std::uniform_real_distribution<double> unit(-0.5, 0.5);
  for (const Kind kind : {cylinder, sphere, cone, plane, line})
    for (const double radius : {0.5, 30.0, 1000.0})
      for (const double degrees : {1.0, 10.0, 90.0, 360.0})
        for (const double distance : {0.0, 1000.0, 100000.0}) {
          const VRKMathPlane frame(VRKMathPoint{distance, -distance / 2, distance / 3},
                                   VRKMathVector{unit(random), unit(random), unit(random)});
          const Eigen::Vector3d centre = ToEigen(frame.GetOrigin() - VRKMathPoint{}),
                                axis = ToEigen(frame.GetNormal()), first = ToEigen(frame.GetFirstDirection()),
                                second = ToEigen(frame.GetSecondDirection());
          const double turn = degrees / VRKRadianToDegree, slope = std::tan(20 / VRKRadianToDegree);
          Patch patch;
          for (int i = 0; i < 200; ++i) {
            // unit gives -0.5 to 0.5, so the patch spans the whole turn. At 1 degree it bulges by
            // only turn² / 8 = 3.8e-5 of the radius.
            const double angle = turn * unit(random), along = std::min(turn, 1.0) * unit(random);
            const Eigen::Vector3d outward = std::cos(angle) * first + std::sin(angle) * second;
            // This gradient serves the plane and the line, which both lie across the second
            // direction; the curved kinds replace it.
            Eigen::Vector3d place, gradient = second;
            if (kind == cylinder) {
              place = outward + along * axis;
              gradient = outward;
            } else if (kind == sphere) {
              place = gradient = std::cos(along) * outward + std::sin(along) * axis;
            } else if (kind == cone) {
              place = (1 + slope * along) * outward + along * axis;
              // This is the gradient of (r² - (1 + slope z)²) / 2 on the cone. Its length must
              // vary along the axis, or no quadric would match all the points.
              gradient = (1 + slope * along) * (outward - slope * axis);
            } else {
              place = angle * first + (kind == plane ? along : 0.0) * axis;
            }
            patch.points.push_back(centre + radius * place);
            patch.gradients.push_back(gradient);
          }
          SCOPED_TRACE(testing::Message() << "kind " << kind << ", radius " << radius << ", " << degrees
                                          << " degrees, at " << distance);
          const Quadric quadric = FitQuadric(patch);
          // On a flat patch, any multiple of the squared distance from the plane can be added
          // without changing value or gradient at the points. The solution is not unique, so Solve
          // must refuse.
          ASSERT_EQ(quadric.isFound, kind != plane && kind != line);
          if (kind == sphere) {
            // The centre is where the gradient vanishes: A x = -b, counted from the mean.
            const Eigen::Vector3d found = quadric.mean - quadric.a.inverse() * quadric.b;
            EXPECT_LT((found - centre).norm(), 1e-5 * radius);
          } else if (kind == cylinder || kind == cone) {
            // The value of the axis is 0 for a cylinder and the only negative one for a cone.
            const auto eigen = VRKMathNxNFullSymMatrix<3>(quadric.a).EvalEigenVal();
            // The length of the cross product is the sine of the angle between the two, so an axis
            // pointing the other way passes too.
            EXPECT_LT(eigen.vectors.col(0).cross(axis).norm(), 1e-5);
          }
        }
}

TEST(CircleFinder, FindsArcsAndNothingElse) {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> unit(-1, 1);
  for (int i = 0; i < 2000; ++i) {
    const double radius = 0.01 * std::pow(5e6, std::abs(unit(random)));  // 0.01 to 50,000
    const double turn = 0.02 * std::pow(300, std::abs(unit(random)));    // 0.02 to 6 radians
    const VRKMathPoint centre{unit(random) * 10, unit(random) * 10, unit(random) * 10};
    const VRKMathPlane plane(centre, VRKMathVector{unit(random), unit(random), unit(random)});
    const int n = 3 + i % 10;
    std::vector<VRKMathPoint> points;
    for (int k = 0; k < n; ++k) {
      const double angle = turn * k / (n - 1);
      points.push_back(plane.EvalPoint(radius * std::cos(angle), radius * std::sin(angle)));
    }
    // An arc rises by about radius * turn² / 8 above its chord. For radius 100 and turn 0.02 that
    // is 0.005, which makes the tolerance 5e-6.
    const double tolerance = 1e-3 * radius * turn * turn / 8;  // a thousandth of a short arc's height
    const auto circle = VRKMathSetOfPointsND::FindCircle(points, tolerance);
    ASSERT_TRUE(circle) << radius << ' ' << turn;
    EXPECT_NEAR(circle->radius, radius, 1e-6 * radius);
    EXPECT_LT(circle->centre.DistanceTo(centre), 1e-6 * radius);
    if (n < 7) continue;  // so few points may still lie near another circle
    // The middle point is moved off the plane first, then along the radius, by twice the
    // tolerance; either must spoil the circle.
    for (const VRKMathVector& aside : {plane.GetNormal(), (points[n / 2] - centre).Normalized()}) {
      std::vector<VRKMathPoint> moved = points;
      moved[n / 2] += 2 * tolerance * aside;
      EXPECT_FALSE(VRKMathSetOfPointsND::FindCircle(moved, tolerance)) << radius << ' ' << turn;
    }
  }
}

TEST(CircleFinder, FindsNoneOnALineOrAtTwoPlaces) {
  std::mt19937 random(6);
  std::uniform_real_distribution<double> unit(-1, 1);
  for (int i = 0; i < 1000; ++i) {
    // Lengths run from 0.01 to 100. Far from the origin, rounding moves the points slightly off
    // their line, and that must not pass for a huge circle.
    const double distance = i % 2 ? 100000 : 10, length = std::pow(10, 2 * unit(random));
    const VRKMathPoint p{distance * unit(random), distance * unit(random), distance * unit(random)};
    const VRKMathVector d = length * VRKMathVector{unit(random), unit(random), unit(random)}.Normalized();
    std::vector<VRKMathPoint> line, twoPlaces;
    // The count runs from 0 to 12, so empty lists and one or two points are covered as well.
    for (int k = 0; k < i % 13; ++k) {
      line.push_back(p + unit(random) * d);
      twoPlaces.push_back(p + (k % 2) * d);
    }
    EXPECT_FALSE(VRKMathSetOfPointsND::FindCircle(line, 1e-3));
    EXPECT_FALSE(VRKMathSetOfPointsND::FindCircle(twoPlaces, 1e-3));
    EXPECT_FALSE(VRKMathSetOfPointsND::FindCircle(std::vector<VRKMathPoint>(line.size(), p), 1e-3));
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
  // The gap between the sphere of radius 10 and the centroid of the flat triangle, the yardstick
  // for the curved one.
  const double flat = 10 - ((VRKMathVector{} + (corners[0] - VRKMathPoint{}) + (corners[1] - VRKMathPoint{}) +
                             (corners[2] - VRKMathPoint{})) /
                            3)
                               .Norm();
  EXPECT_LT(std::abs((evaluate(1. / 3, 1. / 3) - VRKMathPoint{}).Norm() - 10), flat / 20);
  EXPECT_LT(evaluate(0, 1).DistanceTo(corners[1]), 1e-12);
  // With a third weight of 0 the surface must follow the edge curve, which takes only the two ends
  // and their normals. The third corner thus has no influence there.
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
  // Writes both halves of the symmetric matrix. Several springs share a diagonal cell, which works
  // because setFromTriplets adds up entries for the same cell.
  const auto spring = [&](int a, int b) {
    for (const auto& [i, j, value] : {std::tuple{a, a, 1.0}, {b, b, 1.0}, {a, b, -1.0}, {b, a, -1.0}})
      entries.emplace_back(i, j, value);
  };
  for (int j = 0; j < kAlong; ++j)
    for (int i = 0; i < kAround; ++i) {
      spring(j * kAround + i, j * kAround + (i + 1) % kAround);
      if (j > 0) spring(j * kAround + i, (j - 1) * kAround + i);
      // A spring to the fixed ground has only a diagonal entry. Without these the whole tube could
      // shift freely and the matrix would be singular.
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
  // The pull of 1 passes through one spring per ring, so ring 0 moves by 1 and ring 399 by 400.
  for (int j = 0; j < kAlong; ++j) EXPECT_NEAR(x[j * kAround + 5], j + 1, 1e-6);
  // The last unknown has an empty row, so its pivot is exactly 0; it must give 0 and leave the
  // rest of the solution intact.
  EXPECT_EQ(x[kSize - 1], 0);  // held by nothing, pulled by nothing
}

}  // namespace
