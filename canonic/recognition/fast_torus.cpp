#include "kernels/form_distances.h"
#include "kernels/form_fits.h"
#include "math/matrix.h"
#include "recognition/fast_surface.h"

namespace {

// Unit normal of the torus at a point.
VRKMathVector NormalAt(const VRKMathPoint& p, const TorusValues& t) {
  const VRKMathVector u = p - t.centre;
  const VRKMathVector towards = (u - Dot(u, t.axis) * t.axis).Normalized();
  return (u - t.major * towards).Normalized();
}

bool IsTorus(const FastSurface& surface, const TorusValues& t) {
  // Without a major radius it is a sphere.
  return t.major > surface.GetTolerances().Exact && surface.IsRadiusPlausible(t.major) &&
         surface.IsRadiusPlausible(t.minor) &&
         surface.IsAccepted(
             [&](const VRKMathPoint& p) { return DistanceToTorus(p, t.minor, t.major, t.centre, t.axis); },
             [&](const FastSurface::Vertex& v) {
               return surface.IsParallel(v.normal, NormalAt(v.position, t));
             });
}

// All normal lines of a torus meet its axis: a line (A, M = A × X) with A·(n × p) + M·n = 0 (Pottmann and
// Randrup 1998). Coordinates are taken about the centroid and divided by the surface's extent.
std::optional<TorusValues> FindFromNormalLines(const FastSurface& surface) {
  const double extent = surface.GetDiagonal();
  if (!(extent > 0)) return std::nullopt;
  const auto place = [&](const FastSurface::Vertex& v) {
    return (v.position - surface.GetCentroid()) / extent;
  };

  VRKMathNxNFullSymMatrix<6> lines;
  for (const auto& v : surface.GetVertices()) {
    Eigen::Matrix<double, 6, 1> row;
    row << ToEigen(Cross(v.normal, place(v))), ToEigen(v.normal);
    lines += row * row.transpose();
  }
  const Eigen::Matrix<double, 6, 1> k = lines.EvalEigenVal().vectors.col(0);
  const double length = k.head<3>().norm();
  if (!(length > 0)) return std::nullopt;
  const VRKMathVector axis = ToVector(k.head<3>() / length), moment = ToVector(k.tail<3>() / length);
  const VRKMathVector onAxis = Cross(moment, axis);  // the point of the axis nearest to the centroid

  // p − r n lies on the core circle, at the height of the centre.
  VRKMathNxNFullSymMatrix<3> heights;
  for (const auto& v : surface.GetVertices()) {
    if (v.normal == VRKMathVector{}) continue;
    const Eigen::Vector3d row(Dot(v.normal, axis), 1, Dot(onAxis - place(v), axis));
    heights += row * row.transpose();
  }
  const Eigen::Vector3d e = heights.EvalEigenVal().vectors.col(0);
  if (e[2] == 0) return std::nullopt;
  const double minor = e[0] / e[2];
  const VRKMathVector centre = onAxis + e[1] / e[2] * axis;

  double sum = 0;
  int count = 0;
  for (const auto& v : surface.GetVertices()) {
    if (v.normal == VRKMathVector{}) continue;
    sum += (place(v) - minor * v.normal - centre).SquareNorm();
    ++count;
  }
  if (count == 0) return std::nullopt;
  return TorusValues{surface.GetCentroid() + extent * centre, axis, extent * std::abs(minor),
                     extent * std::sqrt(sum / count)};
}

}  // namespace

bool RecognizeTorus(const FastSurface& surface, VRKPolyGeometricForm& form) {
  auto torus = FindFromNormalLines(surface);
  if (!torus || !surface.IsRadiusPlausible(torus->major) || !surface.IsRadiusPlausible(torus->minor))
    return false;
  if (!IsTorus(surface, *torus)) {
    if (surface.GetVertices().size() < kSmallestRefit) return false;
    const std::vector<VRKMathPoint> positions = surface.GetPositions();
    torus = FitTorus(FitPoints(positions), *torus);
    if (!torus || !IsTorus(surface, *torus)) return false;
  }
  form.SetTorus(torus->centre, torus->axis, torus->minor, torus->major);
  return true;
}
