/*
 * Evaluates curved triangles and curves from their end points with normals or tangents. An edge
 * becomes four Bézier points, and the triangle blends its three edges with a centre point made
 * from them. An edge depends only on its own two corners, so triangles that share corners and
 * normals meet without a gap.
 */
#pragma once

#include <array>

#include "vector.h"

// Curved point-normal triangles (Vlachos, Peters, Boyd and Mitchell 2001): a cubic patch that touches the
// normals at its corners.
struct VRKPolyMathPNTriangleSurface {
  using Edge = std::array<VRKMathPoint, 4>;  // Bézier points from p to q

  static Edge GetEdge(const VRKMathPoint& p, const VRKMathPoint& q, const VRKMathVector& np,
                      const VRKMathVector& nq) {
    const VRKMathVector d = q - p;
    // The inner points lie a third of the chord away, moved into the tangent planes, which takes
    // unit normals. With d = (3, 0, 0) and np = (0.6, 0, 0.8) the first one is p + (0.64, 0,
    // -0.48).
    return {p, p + (d - Dot(d, np) * np) / 3, q - (d - Dot(d, nq) * nq) / 3, q};
  }
  static VRKMathPoint EvaluateEdge(const VRKMathPoint& p, const VRKMathPoint& q, const VRKMathVector& np,
                                   const VRKMathVector& nq, double t) {
    return EvaluateCubic(GetEdge(p, q, np, nq), t);
  }
  // Weights in corner order, sum 1.
  static VRKMathPoint Evaluate(const std::array<VRKMathPoint, 3>& corners,
                               const std::array<VRKMathVector, 3>& normals,
                               const std::array<double, 3>& weights) {
    VRKMathVector result, sumOfInner, sumOfCorners;  // relative to the first corner
    const VRKMathPoint& origin = corners[0];
    for (int i = 0; i < 3; ++i) {
      const int j = (i + 1) % 3;
      const Edge edge = GetEdge(corners[i], corners[j], normals[i], normals[j]);
      const double wi = weights[i], wj = weights[j];
      // Each edge adds its start but not its end, so that every corner counts once.
      result += wi * wi * wi * (edge[0] - origin) + 3 * wi * wi * wj * (edge[1] - origin) +
                3 * wi * wj * wj * (edge[2] - origin);
      sumOfInner += (edge[1] - origin) + (edge[2] - origin);
      sumOfCorners += corners[i] - origin;
    }
    const VRKMathVector e = sumOfInner / 6, v = sumOfCorners / 3;
    return origin + (result + 6 * weights[0] * weights[1] * weights[2] * (e + (e - v) / 2));
  }
  static VRKMathPoint EvaluateCubic(const Edge& b, double t) {
    const double s = 1 - t;
    // b[0] has the rest of the weight: at t = 0.5 the others get 0.375, 0.375 and 0.125.
    return b[0] + (3 * s * s * t * (b[1] - b[0]) + 3 * s * t * t * (b[2] - b[0]) + t * t * t * (b[3] - b[0]));
  }
};

// Cubic curve between two points with unit tangents.
struct VRKPolyMathCubicBezierCurve {
  static VRKMathPoint Evaluate(const VRKMathPoint& p, const VRKMathPoint& q, const VRKMathVector& tp,
                               const VRKMathVector& tq, double t) {
    const VRKMathVector d = q - p;
    // Each tangent enters twice, so its sign does not matter.
    return VRKPolyMathPNTriangleSurface::EvaluateCubic(
        {p, p + Dot(d, tp) * tp / 3, q - Dot(d, tq) * tq / 3, q}, t);
  }
};
