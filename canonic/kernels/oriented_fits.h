#pragma once

#include <optional>

#include "kernels/fit_points.h"
#include "kernels/form_fits.h"
#include "math/matrix.h"

// Surfaces F = 0 whose value at given points is 0 and whose gradient there is their normal, by linear least
// squares: no start is needed. Quadrics are matrices M with F(p) = (p, 1)ᵀ M (p, 1), in the coordinates of
// FitPoints::Transform.

// None when the points do not fix one, as those of a plane. A distance of one unit counts like a normal that
// is off by a radian.
std::optional<Eigen::Matrix4d> ComputeConic(const FitPoints& points, std::span<const VRKMathVector> normals,
                                            double unit = 1);
// None for a plane.
std::optional<SphereValues> ApproximatePatchBySphere(std::span<const VRKMathPoint> points,
                                                     std::span<const VRKMathVector> normals);
// Its axis makes the same angle with all normals, and leans to their side. Zero vectors are passed over. The
// tip of what is nearly a cylinder is any point of its axis. None when all normals are one.
std::optional<ConeValues> ApproximatePatchByCone(std::span<const VRKMathPoint> points,
                                                 std::span<const VRKMathVector> normals);

// In the coordinates of the model.
struct QuadricFeatures {
  VRKMathPoint pseudoCentre;  // on the axis of a cylinder, near the points
  VRKMathPoint centre;        // the exact one, or else the same
  VRKMathVector axis;         // of revolution, if the quadric has one
};
QuadricFeatures ComputeCaracteristicOfConic(const Eigen::Matrix4d& quadric, const FitPoints& frame);

// Curvature of the level surface through a point; negative where it bends away from its normal, as on a ball.
struct QuadricCurvature {
  // Class of the shape index (Koenderink and van Doorn 1992): 1 ball, 3 ridge, 5 saddle, 7 groove, 9 bowl,
  // even ones between; 0 = none, on a plane.
  int shape = 0;
  double gaussian = 0, mean = 0;
};
QuadricCurvature EvalCurvature(const Eigen::Matrix4d& quadric, const FitPoints& frame, const VRKMathPoint& p);

// The values x², 2xy, 2xz, 2x, y², 2yz, 2y, z², 2z, 1 that a quadric's coefficients multiply, and its matrix.
using QuadricCoefficients = Eigen::Matrix<double, 10, 1>;
QuadricCoefficients GetQuadricMonomials(const Eigen::Vector3d& p);
Eigen::Matrix4d GetQuadricMatrix(const QuadricCoefficients& coefficients);
// Those of a fitted quadric in the coordinates of the model.
QuadricCoefficients GetModelCoefficients(const Eigen::Matrix4d& quadric, const FitPoints& frame);
