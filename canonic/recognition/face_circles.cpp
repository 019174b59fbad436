/*
 * Gathers into _InitCircles the circles from which fits of a face start, and raises _TolInit as
 * far as these deviate from the mesh. ComputeInitsOnMesh takes the holes, each as a whole or by
 * three corners at a time. AdvancedInitsOnMesh cuts all borders into arcs, falls back on the
 * former when these give nothing, and with an imposed tolerance on vertices adds circles of scan
 * lines. Both replace the former list, while _TolInit carries over from one call to the next.
 */
#include "kernels/folded_angle.h"
#include "recognition/border_curves.h"
#include "recognition/circle_chain.h"
#include "recognition/face_candidates.h"
#include "recognition/scan_line_circles.h"

std::vector<InitialCircle> GetDistinctCircles(const FaceRecognition& state) {
  // The first circle of a radius stays, so the order of the list decides. With a tolerance of 0.5,
  // radii of 10, 10.4 and 10.8 leave 10 and 10.8, since the dropped 10.4 is not compared any more.
  if (!state._TolOnVerticesIsSet) return state._InitCircles;
  std::vector<InitialCircle> distinct;
  for (const InitialCircle& circle : state._InitCircles)
    if (std::none_of(distinct.begin(), distinct.end(), [&](const InitialCircle& other) {
          return std::abs(circle.radius - other.radius) < state._TolOnVertices;
        }))
      distinct.push_back(circle);
  return distinct;
}

namespace {

constexpr std::size_t kMostCircles = 50;  // each starts several fits

// So that many small holes do not hide the border that matters.
void KeepLongest(const FaceRecognition& state, std::vector<VRKRawCollint>& curves) {
  // Few curves keep their order; they are sorted only when some must go.
  if (curves.size() <= kMostCircles) return;
  SortByLength(state, curves);
  curves.resize(kMostCircles);
}

bool IsRadiusOfFace(const FaceRecognition& state, double radius) {
  return radius > ScaleLimit(state, 0.1) && radius < ScaleByDiagonal(state, 1000);
}

void RaiseTolerance(FaceRecognition& state, double deviation) {
  // The cap wins over the deviation: with _TolCheck 0.2 and _TolInit 0.1, a deviation of 0.3 gives
  // 0.3, but one of 0.9 gives 0.4.
  state._TolInit = std::min(std::max(state._TolInit, deviation), 2 * state._TolCheck);
}

// A border of which every vertex lies on one circle.
std::optional<InitialCircle> FitWholeBorder(const FaceRecognition& state, const VRKRawCollint& border) {
  VRKPolyCircleChain chain(&*state._OperData);
  for (const int v : border) chain.AddVertex(v);  // refuses the last one, which repeats the first
  bool isCircle = false;
  chain.Fit(state._Tolerances, isCircle);
  if (!isCircle || !IsRadiusOfFace(state, chain._Radius)) return std::nullopt;
  InitialCircle circle{chain._Radius, chain._Centre, chain._Axis, 0};
  // The vertices have passed the fit, so what is left to measure is how far the middles of edges
  // are off. The chain counts from 1, and k + 1 ends at its last vertex.
  for (int k = 1; k < chain._Chain.Size(); ++k)
    circle.deviation =
        std::max(circle.deviation, chain.DistanceToEdgeMiddle(chain._Chain[k], chain._Chain[k + 1]));
  return circle;
}

// The circles through every three consecutive corners of a border that is no circle, up to so many in all.
void AddCirclesOfCorners(FaceRecognition& state, const VRKRawCollint& border) {
  constexpr double kCorner = 75, kUneven = 1.5;  // degrees; ratio of two edges
  // The first point is never the middle one of three, so the walk begins where a circle is least
  // likely to pass.
  const std::vector<VRKMathPoint> p =
      RemoveAlignedPoints(GetPositions(state, StartAtSharpestCorner(state, border)));
  for (std::size_t k = 2; k < p.size() && state._InitCircles.size() <= kMostCircles; ++k) {
    const VRKMathVector first = p[k - 1] - p[k - 2], second = p[k] - p[k - 1];
    if (FoldedAngle(first, second) > kCorner) continue;
    const auto circle = FoundCirclePar3Points(p[k - 2], p[k - 1], p[k]);
    if (!circle || !IsRadiusOfFace(state, circle->radius)) continue;
    const auto [shorter, longer] = std::minmax({first.Norm(), second.Norm()});
    // Any three points off a line have a circle, so uneven edges speak against it. Edges of 2 and
    // 3.5, a ratio of 1.75, count only with a deviation below _Sag; edges of 2 and 2.8 always do.
    if (circle->deviation >= state._Tolerances._Sag && longer > kUneven * shorter) continue;
    state._InitCircles.push_back(*circle);
    // A coarse circle may start a fit but must not loosen the tolerance: at radius 10 a deviation
    // of 2.5 still raises it, one of 3 does not.
    if (circle->deviation <= circle->radius / 4) RaiseTolerance(state, circle->deviation);
  }
}

}  // namespace

bool ComputeInitsOnMesh(FaceRecognition& state) {
  state._InitCircles.clear();
  // A copy, since KeepLongest may reorder and shorten it.
  std::vector<VRKRawCollint> borders = state._Holes;
  KeepLongest(state, borders);
  for (const VRKRawCollint& border : borders) {
    if (const auto circle = FitWholeBorder(state, border)) {
      state._InitCircles.push_back(*circle);
      RaiseTolerance(state, circle->deviation);
    } else {
      AddCirclesOfCorners(state, border);
    }
  }
  return !state._InitCircles.empty();
}

namespace {

// The borders of a digitised mesh are noisy: their circles are found along runs of even curvature.
std::vector<InitialCircle> ComputeInitsOnDigitMesh(const FaceRecognition& state) {
  std::vector<InitialCircle> circles;
  for (const VRKRawCollint& border : state._Borders) {
    const std::vector<VRKMathPoint> points = GetPositions(state, border);
    VRKPolyScanLineCircleFitter fitter(points, ScaleLimit(state, VRKGetDefaultTolerance().GetResolution()));
    fitter.Run();
    // The limit counts the circles of all borders together, so those of the last borders are the
    // ones left out.
    for (const auto& [radius, centre, normal, error] : fitter.GetResults())
      if (circles.size() < kMostCircles) circles.push_back({radius, centre, normal, error});
  }
  return circles;
}

// Half way along the quadric's axis.
std::optional<InitialCircle> CutAcrossQuadricAxis(const FaceRecognition& state) {
  if (state._QuadricAxis.Norm() < kNoAxis) return std::nullopt;
  double low = VRKMathInfinite, high = -VRKMathInfinite;
  for (const VRKMathPoint& p : state._Points) {
    const double height = Dot(p - state._QuadricCenter, state._QuadricAxis);
    low = std::min(low, height);
    high = std::max(high, height);
  }
  VRKPolyPlaneMeshIntersector intersector;
  // Heights from -2 to 8 put the plane at 3 along the axis, which takes an axis of length one.
  const auto circle = CallPlaneMeshIntersector(
      intersector, *state._Mesh,
      VRKMathPlane(state._QuadricCenter + (low + high) / 2 * state._QuadricAxis, state._QuadricAxis));
  return circle && circle->deviation <= circle->radius / 10 ? circle : std::nullopt;
}

// Of the arcs between the corners of the borders.
void FindCirclesOfArcs(FaceRecognition& state) {
  constexpr std::size_t kManyArcs = 5;
  std::vector<VRKRawCollint> arcs;
  // One border with fewer than five parts clears this. Without any border it stays true, so a
  // closed face is cut across its axis, too.
  bool areAllRagged = true;
  for (const VRKRawCollint& border : state._Borders) {
    const std::vector<VRKRawCollint> parts = CutAtCorners(state, border);
    areAllRagged = areAllRagged && parts.size() >= kManyArcs;
    arcs.insert(arcs.end(), parts.begin(), parts.end());
  }
  KeepLongest(state, arcs);

  state._InitCircles.clear();
  std::vector<InitialCircle> wholeBorders;
  for (const VRKRawCollint& arc : arcs)
    if (const auto circle = FindCircleOfCurve(state, arc)) {
      state._InitCircles.push_back(*circle);
      // An arc that ends at its first vertex runs all the way round.
      if (arc[1] == arc[arc.Size()]) wholeBorders.push_back(*circle);
    }
  // Put first, so that fits start from it before the arcs, which are short on such borders.
  if (areAllRagged)
    if (const auto circle = CutAcrossQuadricAxis(state))
      state._InitCircles.insert(state._InitCircles.begin(), *circle);
  for (const InitialCircle& circle : state._InitCircles) RaiseTolerance(state, circle.deviation);
  // Two full circles, as at both ends of a tube, replace all others, even the section across the
  // axis. The tolerance has been raised for the dropped ones as well.
  if (wholeBorders.size() == 2) state._InitCircles = wholeBorders;
}

}  // namespace

bool AdvancedInitsOnMesh(FaceRecognition& state) {
  std::vector<InitialCircle> ofScanLines;
  if (state._TolOnVerticesIsSet) ofScanLines = ComputeInitsOnDigitMesh(state);
  // A forced form is the one that follows the noise most closely, so that more starts do not make it better.
  if (state._ForceDetection && !ofScanLines.empty()) {
    state._InitCircles = ofScanLines;
    return true;
  }
  FindCirclesOfArcs(state);
  if (state._InitCircles.empty()) ComputeInitsOnMesh(state);
  // Only now, because both calls above clear the list. Being last, these circles also give way to
  // arcs of nearly the same radius in GetDistinctCircles.
  state._InitCircles.insert(state._InitCircles.end(), ofScanLines.begin(), ofScanLines.end());
  return !state._InitCircles.empty();
}
