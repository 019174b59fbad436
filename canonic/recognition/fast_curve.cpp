#include "recognition/fast_curve.h"

#include "kernels/canonic_form.h"
#include "kernels/canonic_oper_data.h"
#include "kernels/form_judge.h"
#include "math/circle.h"
#include "recognition/curve_corners.h"

bool RecognizeLine(const VRKIPolyCurve& curve, const VRKPolyFastRecognizeTolerances& tolerances,
                   VRKPolyGeometricForm& form) {
  constexpr double kLargestSine = 0.01;  // between the chord and the direction of a vertex from the start
  const VRKMathPoint start = curve.GetVertexPosition(curve.GetFirstVertex());
  const VRKMathPoint end = curve.GetVertexPosition(curve.GetLastVertex());
  if (curve.GetNbVertices() != 2) {
    if (curve.IsClosed() || !(start.DistanceTo(end) > tolerances.Exact)) return false;
    const VRKMathVector direction = (end - start).Normalized();
    for (const int vertex : curve.GetVertexIterator())
      if (Cross(direction, (curve.GetVertexPosition(vertex) - start).Normalized()).Norm() > kLargestSine)
        return false;
  }
  form.SetLine(start, end);
  return true;
}

namespace {

// The circle that fits the points best, when these and the middles of all edges lie within Sag of it.
std::optional<CylinderValues> FitCircle(const VRKIPolyCurve& curve, std::span<const VRKMathPoint> points,
                                        const VRKPolyFastRecognizeTolerances& tolerances) {
  const auto circle = VRKMathSetOfPointsND::FindCircle(points, tolerances.Sag);
  if (!circle) return std::nullopt;
  const CylinderValues cylinder{circle->centre, Cross(circle->direction1, circle->direction2),
                                circle->radius};
  const VRKPolyCanonicOperData data(&curve, tolerances.UseUVInterpolation);
  for (const int vertex : curve.GetVertexIterator()) {
    const int next = curve.GetNextVertex(vertex);  // a closed curve may close with a chord
    if (next == 0) break;
    VRKMathPoint middle;
    if (data.GetEdgeMiddle(vertex, next, middle) < 0) return std::nullopt;
    if (GetDistance(cylinder, middle) > tolerances.Sag) return std::nullopt;
  }
  return cylinder;
}

}  // namespace

// Where a plane has cut a mesh, vertices on the chords make an arc too small. Its corners alone tell it. Of
// noisy vertices nearly all are corners.
bool RecognizeCircle(const VRKIPolyCurve& curve, const VRKPolyFastRecognizeTolerances& tolerances,
                     VRKPolyGeometricForm& form) {
  constexpr double kEnough = 4.75;   // standard deviations
  constexpr double kStraight = 0.1;  // of Exact
  constexpr double kOnChord = 0.5;   // of the distance of all vertices from their circle
  std::vector<VRKMathPoint> points, corners;
  for (const int vertex : curve.GetVertexIterator()) points.push_back(curve.GetVertexPosition(vertex));
  const auto circle = FitCircle(curve, points, tolerances);
  if (!circle || (!curve.IsClosed() && IsLineAsNear(*circle, points, kEnough))) return false;
  const double misfit = std::sqrt(GetMeanSquare(*circle, points));
  for (const int vertex :
       FindCornersOfCurve(curve, std::min(kStraight * tolerances.Exact, kOnChord * misfit)))
    corners.push_back(curve.GetVertexPosition(vertex));
  const bool hasChords = corners.size() < points.size();
  const CylinderValues found = hasChords ? FitCircle(curve, corners, tolerances).value_or(*circle) : *circle;
  form.SetCircle(found.point, found.axis, found.radius);
  return true;
}
