#include "recognition/fast_curve.h"

#include "kernels/canonic_form.h"
#include "kernels/canonic_oper_data.h"
#include "kernels/form_judge.h"
#include "math/circle.h"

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

bool RecognizeCircle(const VRKIPolyCurve& curve, const VRKPolyFastRecognizeTolerances& tolerances,
                     VRKPolyGeometricForm& form) {
  constexpr double kEnough = 4.75;  // standard deviations
  std::vector<VRKMathPoint> points;
  for (const int vertex : curve.GetVertexIterator()) points.push_back(curve.GetVertexPosition(vertex));
  const auto circle = VRKMathSetOfPointsND::FindCircle(points, tolerances.Sag);
  if (!circle) return false;

  const CylinderValues cylinder{circle->centre, Cross(circle->direction1, circle->direction2),
                                circle->radius};
  if (!curve.IsClosed() && IsLineAsNear(cylinder, points, kEnough)) return false;
  const VRKPolyCanonicOperData data(&curve, tolerances.UseUVInterpolation);
  for (const int vertex : curve.GetVertexIterator()) {
    const int next = curve.GetNextVertex(vertex);  // a closed curve may close with a chord
    if (next == 0) break;
    VRKMathPoint middle;
    if (data.GetEdgeMiddle(vertex, next, middle) < 0) return false;
    if (GetDistance(cylinder, middle) > tolerances.Sag) return false;
  }
  form.SetCircle(cylinder.point, cylinder.axis, cylinder.radius);
  return true;
}
