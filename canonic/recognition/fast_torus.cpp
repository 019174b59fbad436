#include <algorithm>

#include "kernels/form_fits.h"
#include "math/matrix.h"
#include "recognition/fast_surface.h"

namespace {

// Any two rings of vertices lie on a sphere, and so on tori of hardly a ring. Only those are no tori: exact
// surfaces show a ring of a thousandth of the tube.
bool IsPlausible(const FastSurface& surface, const TorusValues& t) {
  const double smallestRing = std::max(surface.GetTolerances().Exact, 0.001 * t.minor);
  return Is<TorusValues>(GetTrueForm(t, {.smallestRing = smallestRing})) &&
         surface.IsRadiusPlausible(t.major) && surface.IsRadiusPlausible(t.minor);
}

using Complex = Eigen::Matrix<double, 6, 1>;

struct Axis {
  VRKMathVector direction;
  VRKMathVector nearest;  // its point nearest to the centroid
};

// All normal lines of a torus meet its axis: a line (A, M = A × X) with A·(n × p) + M·n = 0 (Pottmann and
// Randrup 1998). Those of a short piece also nearly meet the line through the centres of the tube's ends. So
// the two vectors that fulfil it best are mixed to the lines among their combinations: those with A·M = 0.
std::vector<Axis> FindAxes(const FastSurface& surface) {
  VRKMathNxNFullSymMatrix<6> lines;
  for (const auto& v : surface.GetVertices()) {
    const VRKMathVector place = (v.position - surface.GetCentroid()) / surface.GetDiagonal();
    Complex row;
    row << ToEigen(Cross(v.normal, place)), ToEigen(v.normal);
    lines += row * row.transpose();
  }
  const auto vectors = lines.EvalEigenVal().vectors;
  const Complex k = vectors.col(0), l = vectors.col(1);
  const auto product = [](const Complex& a, const Complex& b) {
    return a.head<3>().dot(b.tail<3>()) + b.head<3>().dot(a.tail<3>());
  };
  const double kk = product(k, k), kl = product(k, l), ll = product(l, l);
  const double discriminant = kl * kl - kk * ll;
  std::vector<Complex> found{k};
  constexpr double kRounding = 1e-20;  // on a full turn k is the axis, and all products are 0
  if (discriminant > kRounding) {
    const double w = -(kl + std::copysign(std::sqrt(discriminant), kl));
    found.push_back(w * k + kk * l);
    found.push_back(ll * k + w * l);
  }

  std::vector<Axis> axes;
  for (const Complex& line : found) {
    const VRKMathVector direction = ToVector(line.head<3>()), moment = ToVector(line.tail<3>());
    const double length = direction.Norm();
    if (length > 0) axes.push_back({direction / length, Cross(moment, direction) / (length * length)});
  }
  return axes;
}

// Coordinates are taken about the centroid and divided by the surface's extent.
std::optional<TorusValues> FindRadii(const FastSurface& surface, const Axis& line) {
  const double extent = surface.GetDiagonal();
  const auto place = [&](const FastSurface::Vertex& v) {
    return (v.position - surface.GetCentroid()) / extent;
  };
  const auto& [axis, onAxis] = line;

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

CanonicForm RecognizeTorus(const FastSurface& surface) {
  if (!(surface.GetDiagonal() > 0)) return {};
  std::vector<TorusValues> candidates;
  for (const Axis& axis : FindAxes(surface))
    if (const auto torus = FindRadii(surface, axis)) candidates.push_back(*torus);
  const auto accepts = [&](const TorusValues& t) { return IsPlausible(surface, t) && surface.Accepts(t); };
  const auto accepted = std::ranges::find_if(candidates, accepts);
  const bool isAccepted = accepted != candidates.end();
  if (isAccepted && surface.IsExactlyOn(*accepted)) return *accepted;
  if (surface.GetVertices().size() >= kEnoughVertices) {
    const std::vector<VRKMathPoint> positions = surface.GetPositions();
    const FitPoints points(positions);
    // From the accepted one on, if there is one.
    for (auto start = isAccepted ? accepted : candidates.begin(); start != candidates.end(); ++start)
      if (const auto fitted = FitTorus(points, *start); fitted && accepts(*fitted)) return *fitted;
  }
  return isAccepted ? CanonicForm(*accepted) : CanonicForm();
}
