#include "recognition/curve_corners.h"

#include <algorithm>

namespace {

double GetDistanceFromStraight(const VRKMathPoint& from, const VRKMathPoint& to, const VRKMathPoint& p) {
  return p.DistanceTo(ProjectOnSegment(p, from, to));
}

// Places are vertices that count on from the last one round a closed curve.
class CornerFinder {
 public:
  CornerFinder(const VRKIPolyCurve& curve, double tolerance)
      : m_Curve(curve), m_Tolerance(tolerance), m_Turns(static_cast<std::size_t>(curve.GetNbVertices())) {
    for (const int v : curve.GetVertexIterator()) {
      const int before = curve.GetPreviousVertex(v), after = curve.GetNextVertex(v);
      if (before != 0 && after != 0)
        m_Turns[v - 1] = GetDistanceFromStraight(GetPosition(before), GetPosition(after), GetPosition(v));
    }
  }

  // The vertices that are sure to stay: those off the straight between their neighbours, and the ends.
  std::vector<int> FindSureCorners() const {
    std::vector<int> ends{1, m_Curve.GetNbVertices()};
    if (m_Curve.IsClosed()) {
      ends[0] = FindFarthestFrom(GetPosition(1));
      ends[1] = FindFarthestFrom(GetPosition(ends[0]));
    }
    std::vector<int> corners;
    for (const int v : m_Curve.GetVertexIterator())
      if (m_Turns[v - 1] > m_Tolerance || v == ends[0] || v == ends[1]) corners.push_back(v);
    return corners;
  }

  // Adds those that the piece from one place to another needs between these.
  void Divide(int first, int last, std::vector<int>& corners) const {
    std::vector<std::pair<int, int>> pieces{{first, last}};
    while (!pieces.empty()) {
      const auto [from, to] = pieces.back();
      pieces.pop_back();
      const int farthest = FindFarthestBetween(from, to);
      if (farthest == 0) continue;
      corners.push_back(GetVertex(farthest));
      pieces.emplace_back(from, farthest);
      pieces.emplace_back(farthest, to);
    }
  }

 private:
  int GetVertex(int place) const { return (place - 1) % m_Curve.GetNbVertices() + 1; }
  VRKMathPoint GetPosition(int place) const { return m_Curve.GetVertexPosition(GetVertex(place)); }

  int FindFarthestFrom(const VRKMathPoint& p) const {
    int farthest = 1;
    for (const int v : m_Curve.GetVertexIterator())
      if (GetPosition(v).SquareDistanceTo(p) > GetPosition(farthest).SquareDistanceTo(p)) farthest = v;
    return farthest;
  }

  // A side that runs along the straight may have vertices in its middle, as far off as its corners: of those
  // that are about the farthest, the one where the curve turns most. 0 = all are near enough.
  int FindFarthestBetween(int from, int to) const {
    const VRKMathPoint start = GetPosition(from), end = GetPosition(to);
    double largest = 0;
    for (int place = from + 1; place < to; ++place)
      largest = std::max(largest, GetDistanceFromStraight(start, end, GetPosition(place)));
    if (largest <= m_Tolerance) return 0;
    int farthest = 0;
    double mostTurn = -1;
    for (int place = from + 1; place < to; ++place) {
      const double turn = m_Turns[GetVertex(place) - 1];
      if (turn <= mostTurn || GetDistanceFromStraight(start, end, GetPosition(place)) < largest - m_Tolerance)
        continue;
      mostTurn = turn;
      farthest = place;
    }
    return farthest;
  }

  const VRKIPolyCurve& m_Curve;
  const double m_Tolerance;
  std::vector<double> m_Turns;  // by vertex, from 0: how far it is off the straight between its neighbours
};

}  // namespace

std::vector<int> FindCornersOfCurve(const VRKIPolyCurve& curve, double tolerance) {
  if (curve.GetNbVertices() == 0) return {};
  const CornerFinder finder(curve, tolerance);
  const std::vector<int> sure = finder.FindSureCorners();
  std::vector<int> corners = sure;
  for (std::size_t i = 1; i < sure.size(); ++i) finder.Divide(sure[i - 1], sure[i], corners);
  if (curve.IsClosed()) finder.Divide(sure.back(), sure.front() + curve.GetNbVertices(), corners);
  std::sort(corners.begin(), corners.end());
  return corners;
}
