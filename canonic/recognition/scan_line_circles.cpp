#include "recognition/scan_line_circles.h"

#include <algorithm>
#include <cmath>

#include "VRKPolySegm_Utilities.h"
#include "math/polyline.h"

namespace {

using Points = std::vector<VRKMathPoint>;

// Turn between consecutive edges, degrees; 0 at an edge without length.
double TurningAngle(const VRKMathPoint& before, const VRKMathPoint& at, const VRKMathPoint& after) {
  const VRKMathVector a = at - before, b = after - at;
  return a.SquareNorm() == 0 || b.SquareNorm() == 0 ? 0.0 : a.AngleTo(b);
}

// Lets a closed line start and end at its sharpest corner.
Points StartAtSharpestCorner(const Points& line) {
  const std::size_t n = line.size();
  std::size_t sharpest = 1;
  double largest = 0;
  for (std::size_t k = 1; k + 1 < n; ++k) {
    const double angle = TurningAngle(line[k - 1], line[k], line[k + 1]);
    if (angle > largest) {
      largest = angle;
      sharpest = k;
    }
  }
  const auto corner = line.begin() + static_cast<std::ptrdiff_t>(sharpest);
  Points turned(corner, line.end());
  turned.insert(turned.end(), line.begin() + 1, corner + 1);
  return turned;
}

// One pass of a running mean over the inner entries; each uses the entry before it as already smoothed.
template <class T, class Mean>
void SmoothOnce(std::vector<T>& values, Mean&& mean) {
  for (std::size_t j = 1; j + 1 < values.size(); ++j)
    values[j] = mean(values[j - 1], values[j], values[j + 1]);
}

// Smooths until the points have moved by more than the threshold on average.
void SmoothPoints(double threshold, Points& points) {
  constexpr int kMostPasses = 500;
  const Points original = points;
  const double nbInner = std::max(1.0, static_cast<double>(points.size()) - 2);
  for (int pass = 0; pass < kMostPasses; ++pass) {
    SmoothOnce(points, [](const VRKMathPoint& a, const VRKMathPoint& b, const VRKMathPoint& c) {
      return Lerp(b, Lerp(a, c, 0.5), 0.5);
    });
    double moved = 0;
    for (std::size_t j = 1; j + 1 < points.size(); ++j) moved += points[j].DistanceTo(original[j]);
    if (moved / nbInner > threshold) return;
  }
}

// Curvature of the circle through each point and its neighbours; the ends repeat the value beside them.
std::vector<double> Curvatures(const Points& p) {
  const double smallest = VRKGetDefaultTolerance().GetDegeneracyEpsilon();
  std::vector<double> curvature(p.size());
  for (std::size_t i = 1; i + 1 < p.size(); ++i) {
    const VRKMathVector a = p[i] - p[i - 1], b = p[i + 1] - p[i];
    const double chord = p[i - 1].DistanceTo(p[i + 1]), longest = std::max(a.Norm(), b.Norm());
    if (std::min({a.Norm(), b.Norm(), chord}) > smallest * longest)
      curvature[i] = 2 * std::sin(a.GetAngleTo(b)) / chord;
  }
  curvature.front() = curvature[1];
  curvature.back() = curvature[curvature.size() - 2];
  for (int pass = 0; pass < 25; ++pass)
    SmoothOnce(curvature, [](double a, double b, double c) { return 0.25 * a + 0.5 * b + 0.25 * c; });
  return curvature;
}

// Places where a run of rising, falling or level curvature ends, the ends of the line included. A run that
// ends where the curvature is nearly zero makes no break.
std::vector<int> FindRunEnds(const std::vector<double>& curvature) {
  constexpr double kNearlyZero = 1e-3, kRounding = 1e-6;  // of the range and of the largest value
  const int n = static_cast<int>(curvature.size());
  const auto [low, high] = std::minmax_element(curvature.begin(), curvature.end());
  const double threshold = kNearlyZero * (*high - *low), level = kRounding * *high;
  const auto endOfRun = [&](int start, auto&& goesOn) {
    int end = start;
    while (end + 1 < n && goesOn(curvature[end + 1] - curvature[end])) ++end;
    return end;
  };
  std::vector<int> ends{0};
  for (int i = 1; i < n - 2;) {
    int end = endOfRun(i, [&](double change) { return change > level; });
    if (end == i) end = endOfRun(i, [&](double change) { return change < -level; });
    if (end == i) end = endOfRun(i, [&](double change) { return std::abs(change) <= level; });
    if (end > i && std::abs(curvature[end]) > threshold) ends.push_back(end);
    i = std::max(end, i + 1);
  }
  if (ends.back() != n - 1) ends.push_back(n - 1);
  return ends;
}

// Unit normal of the plane in which a line turns from one direction to another; zero where it goes straight
// on, as rounding would point it anywhere.
VRKMathVector TurningNormal(const VRKMathVector& before, const VRKMathVector& after) {
  constexpr double kSmallestSine = 1e-6;
  const VRKMathVector normal = Cross(before, after);
  return normal.Norm() > kSmallestSine * before.Norm() * after.Norm() ? normal.Normalized() : VRKMathVector{};
}

// Normal of the line near its start, from the first five points; given the points in reverse order, near its
// end.
template <class At>
VRKMathVector EndNormal(int n, At&& p) {
  const VRKMathVector a = p(2) - p(1), b = p(3) - p(2);
  const VRKMathVector u = a + 50 * b + (n > 4 ? p(4) - p(3) : VRKMathVector{}),
                      v = b + 50 * a + (p(1) - p(0));
  return TurningNormal(v, u);
}

std::vector<VRKMathVector> BreakNormals(const Points& p, const std::vector<int>& breaks) {
  const int n = static_cast<int>(p.size());
  std::vector<VRKMathVector> normals(breaks.size());
  if (n < 4) {
    normals.front() = normals.back() = TurningNormal(p[1] - p[0], p[2] - p[1]);
  } else {
    normals.front() = EndNormal(n, [&](int i) { return p[i]; });
    // Turned round the edges change their signs twice, and their order turns the normal round.
    normals.back() = -EndNormal(n, [&](int i) { return p[n - 1 - i]; });
  }
  for (std::size_t k = 1; k + 1 < breaks.size(); ++k)
    normals[k] = TurningNormal(p[breaks[k]] - p[breaks[k - 1]], p[breaks[k + 1]] - p[breaks[k]]);
  return normals;
}

// Ends of the pieces of constant bend, as places in the resampled line.
std::vector<int> FindBreakPoints(Points points, double threshold) {
  if (points.size() < 3) return {};
  SmoothPoints(threshold, points);
  const std::vector<double> curvature = Curvatures(points);
  const std::vector<int> ends = FindRunEnds(curvature);
  const std::vector<VRKMathVector> normals = BreakNormals(points, ends);
  std::vector<int> breaks{ends.front()};
  for (std::size_t k = 1; k + 1 < ends.size(); ++k) {
    // An inflection is no break: the line changes sides where its curvature dips, or at its only inner place
    // without a corner there.
    const double here = curvature[ends[k]];
    const auto [lower, higher] = std::minmax(curvature[ends[k - 1]], curvature[ends[k + 1]]);
    const bool isInflection = here < lower || (ends.size() == 3 && here <= higher);
    if (!isInflection || Dot(normals[k - 1], normals[k + 1]) >= 0) breaks.push_back(ends[k]);
  }
  breaks.push_back(ends.back());
  return breaks;
}

// Breaks at which the line turns by more than 30 degrees.
Points FindCorners(const Points& samples, const std::vector<int>& breaks, bool isClosed) {
  constexpr double kSmallestTurn = 30;
  const std::size_t m = breaks.size();
  if (m <= 2) return {};
  Points corners{samples[breaks[0]]};
  for (std::size_t k = 1; k + 1 < m; ++k)
    if (TurningAngle(samples[breaks[k - 1]], samples[breaks[k]], samples[breaks[k + 1]]) > kSmallestTurn)
      corners.push_back(samples[breaks[k]]);
  if (isClosed &&
      TurningAngle(samples[breaks[m - 2]], samples[breaks[m - 1]], samples[breaks[0]]) > kSmallestTurn)
    corners.push_back(samples[breaks[m - 1]]);
  return corners;
}

// A circle needs three points at different places.
bool HasThreePlaces(std::span<const VRKMathPoint> points) {
  const auto second =
      std::find_if(points.begin(), points.end(), [&](const VRKMathPoint& p) { return p != points[0]; });
  return std::any_of(second, points.end(),
                     [&](const VRKMathPoint& p) { return p != points[0] && p != *second; });
}

// Places, from 0, at which the input line is cut. A corner between two input points is lost.
std::vector<std::size_t> FindCuts(std::span<const VRKMathPoint> points, const Points& corners,
                                  double resolution) {
  std::vector<std::size_t> cuts{0, points.size() - 1};
  for (const VRKMathPoint& corner : corners) {
    const auto nearest = std::min_element(points.begin(), points.end(), [&](const auto& a, const auto& b) {
      return corner.SquareDistanceTo(a) < corner.SquareDistanceTo(b);
    });
    if (corner.DistanceTo(*nearest) < resolution)
      cuts.push_back(static_cast<std::size_t>(nearest - points.begin()));
  }
  std::sort(cuts.begin(), cuts.end());
  cuts.erase(std::unique(cuts.begin(), cuts.end()), cuts.end());
  return cuts;
}

}  // namespace

int VRKPolyScanLineCircleFitter::Run() {
  m_Circles.clear();
  if (m_Points.empty()) return 1;
  Points line(m_Points.begin(), m_Points.end());
  if (!HasThreePlaces(line)) return 0;

  const bool isClosed = line.front().DistanceTo(line.back()) < m_Resolution;
  if (isClosed) line = StartAtSharpestCorner(line);
  const Points samples = ResamplePolyline(line, static_cast<int>(line.size()));
  const double threshold = std::min(line[line.size() - 2].DistanceTo(line.back()) / 1000, 1.0);
  const Points corners = FindCorners(samples, FindBreakPoints(samples, threshold), isClosed);
  const std::vector<std::size_t> cuts = FindCuts(m_Points, corners, m_Resolution);

  for (std::size_t j = 0; j + 1 < cuts.size(); ++j) {
    const auto piece = m_Points.subspan(cuts[j], cuts[j + 1] - cuts[j] + 1);
    if (!HasThreePlaces(piece)) continue;
    Circle circle;
    VRKPolySegm_Utilities::DetectBestCircle(piece, circle.radius, circle.centre, circle.normal, circle.error);
    // A straight piece gives a radius of rounding noise beyond any circle.
    if (circle.radius >= 10 * m_Resolution && circle.radius <= VRKGetDefaultTolerance().GetLargeValue())
      m_Circles.push_back(circle);
  }
  return 0;
}
