/*
 * Cuts the closed border of a face into arcs at its corners and measures the arcs.
 * StartAtSharpestCorner turns the ring so that CutAtCorners begins at a corner; the arcs can then
 * be sorted by length or tried as circles. Lists of vertices count from 1, state._Points from 0,
 * hence the - 1 at each access.
 */
#include "recognition/border_curves.h"

#include "VRKPolySegm_Utilities.h"
#include "math/polyline.h"

namespace {

// Turning angle at position k of a list of vertices, degrees.
double GetTurn(const FaceRecognition& state, const VRKRawCollint& curve, int k) {
  const auto at = [&](int i) { return state._Points[curve[i] - 1]; };
  return (at(k) - at(k - 1)).AngleTo(at(k + 1) - at(k));
}

}  // namespace

VRKRawCollint StartAtSharpestCorner(const FaceRecognition& state, const VRKRawCollint& border) {
  VRKRawCollint twice = border;
  // The repeated last vertex must go before the ring is doubled, or it would stand twice in a row.
  // Doubled, the ring has neighbours on both sides for positions 2 to count + 1.
  twice.RemoveAt(twice.Size());
  const int count = twice.Size();
  twice.Append(twice);
  int sharpest = 2;
  for (int k = 3; k <= count + 1; ++k)
    if (GetTurn(state, twice, k) > GetTurn(state, twice, sharpest)) sharpest = k;
  VRKRawCollint turned;
  // With 4 vertices and the sharpest at 3 this reads 3, 4, 1, 2, 3: closed again.
  for (int k = 0; k <= count; ++k) turned.Append(twice[(sharpest + k - 1) % count + 1]);
  return turned;
}

std::vector<VRKRawCollint> CutAtCorners(const FaceRecognition& state, const VRKRawCollint& border) {
  constexpr double kCorner = 60;  // degrees
  const VRKRawCollint curve = StartAtSharpestCorner(state, border);
  std::vector<VRKRawCollint> arcs(1);
  for (int k = 1; k <= curve.Size(); ++k) {
    arcs.back().Append(curve[k]);
    // The corner vertex ends one arc and begins the next. The two ends of the curve lack a
    // neighbour to turn from.
    if (k > 1 && k < curve.Size() && GetTurn(state, curve, k) > kCorner) arcs.push_back({curve[k]});
  }
  return arcs;
}

std::vector<VRKMathPoint> GetPositions(const FaceRecognition& state, const VRKRawCollint& vertices) {
  std::vector<VRKMathPoint> points;
  for (const int v : vertices) points.push_back(state._Points[v - 1]);
  return points;
}

double GetLength(const FaceRecognition& state, const VRKRawCollint& curve) {
  return GetPolylineLength(GetPositions(state, curve));
}

void SortByLength(const FaceRecognition& state, std::vector<VRKRawCollint>& curves) {
  std::stable_sort(curves.begin(), curves.end(), [&](const VRKRawCollint& c, const VRKRawCollint& d) {
    return GetLength(state, c) > GetLength(state, d);
  });
}

std::optional<InitialCircle> FindCircleOfCurve(const FaceRecognition& state, const VRKRawCollint& curve) {
  const std::vector<VRKMathPoint> points = GetPositions(state, curve);
  if (points.size() == 3) {  // three points always have a circle
    constexpr double kUneven = 5;
    const double a = points[0].DistanceTo(points[1]), b = points[1].DistanceTo(points[2]);
    // Steps of 1 and 6 are refused, 1 and 5 pass.
    if (a > kUneven * b || b > kUneven * a) return std::nullopt;
  }
  InitialCircle circle;
  if (!VRKPolySegm_Utilities::DetectCircle(points, true, circle.radius, circle.centre, circle.axis,
                                           circle.deviation))
    return std::nullopt;
  return circle;
}
