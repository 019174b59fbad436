/*
 * Holds a chain of vertices that grows at one end and the circle fitted to it. Vertices join
 * through AddVertex; Fit then goes through three of them when the axis is free, or round the given
 * _Axis when _AxisOnly is set. The distance methods measure from _Radius, _Centre and _Axis, so
 * these must be set, by a fit or by hand, before a distance means anything. FitAllVertices is a
 * second fit that replaces the circle if it holds. Positions in _Chain count from 1.
 */
#include "recognition/circle_chain.h"

#include <algorithm>

#include "kernels/canonic_form.h"
#include "math/circle.h"
#include "math/plane.h"

// FitAllVertices takes its result over through this operator, so a new field has to be copied here
// as well or it would be lost.
VRKPolyCircleChain& VRKPolyCircleChain::operator=(const VRKPolyCircleChain& other) {
  _Radius = other._Radius;
  _Centre = other._Centre;
  _Axis = other._Axis;
  _AxisOnly = other._AxisOnly;
  _Fitted = other._Fitted;
  _Chain = other._Chain;
  _FitVertices = other._FitVertices;
  _FitCoefficients = other._FitCoefficients;
  _Orientation = other._Orientation;
  return *this;
}

int VRKPolyCircleChain::SetOrientation(int orientation) {
  _Orientation = orientation;
  return 0;
}

HRESULT VRKPolyCircleChain::AddVertex(int vertex) {
  const int size = _Chain.Size();
  // The test looks at the end that does not grow. Chain 4, 7, 9 refuses 4 with orientation 0 and 9
  // with orientation 1; a repeat of 7 would pass.
  if (_Orientation == 0 && (size == 0 || vertex != _Chain[1])) {
    _Chain.Append(vertex);
    return S_OK;
  }
  if (_Orientation == 1 && (size == 0 || vertex != _Chain[size])) {
    _Chain.InsertAt(1, vertex);
    return S_OK;
  }
  return E_FAIL;
}

int VRKPolyCircleChain::GetLastVertex() const {
  if (_Chain.Size() == 0) return -1;
  return _Orientation == 0 ? _Chain[_Chain.Size()] : _Orientation == 1 ? _Chain[1] : -1;
}

VRKMathPoint VRKPolyCircleChain::GetPosition(int vertex) const {
  VRKMathPoint p;
  _Accessor->GetVertexPosition(vertex, p);
  return p;
}

// Of a curve without tangents, where no curved middle can be had, that of the chord.
VRKMathPoint VRKPolyCircleChain::GetEdgeMiddle(int first, int second) const {
  VRKMathPoint middle;
  return _Accessor->GetEdgeMiddle(first, second, middle) >= 0
             ? middle
             : Lerp(GetPosition(first), GetPosition(second), 0.5);
}

double VRKPolyCircleChain::RadialDistance(const VRKMathPoint& p) const {
  return GetDistance(CylinderValues{_Centre, _Axis, _Radius}, p);
}
double VRKPolyCircleChain::FullDistance(const VRKMathPoint& p) const {
  // The larger of two distances, not the true one: 3 off the plane and 4 off the cylinder give 4,
  // not 5.
  return std::max(GetDistance(PlaneValues{_Centre, _Axis}, p), RadialDistance(p));
}

double VRKPolyCircleChain::DistanceToVertex(int vertex) const {
  if (!_Accessor) return VRKMathInfinite;
  return _AxisOnly ? RadialDistance(GetPosition(vertex)) : FullDistance(GetPosition(vertex));
}

double VRKPolyCircleChain::GetFarthestVertex() const {
  double farthest = 0;
  for (const int vertex : _Chain) farthest = std::max(farthest, DistanceToVertex(vertex));
  return farthest;
}

double VRKPolyCircleChain::DistanceToEdgeMiddle(int first, int second) const {
  if (_AxisOnly || !_Accessor) return RadialDistanceToEdgeMiddle(first, second);
  return FullDistance(GetEdgeMiddle(first, second));
}

double VRKPolyCircleChain::RadialDistanceToEdgeMiddle(int first, int second) const {
  if (!_Accessor) return VRKMathInfinite;
  return RadialDistance(GetEdgeMiddle(first, second));
}

HRESULT VRKPolyCircleChain::SetCentreToCentroid() {
  if (!_Accessor || _Chain.Size() == 0) return E_FAIL;
  const VRKMathPoint origin = GetPosition(_Chain[1]);
  VRKMathVector sum;
  // Summed from the first vertex, so that coordinates far from the origin cost fewer digits.
  for (const int vertex : _Chain) sum += GetPosition(vertex) - origin;
  _Centre = origin + sum / _Chain.Size();
  return S_OK;
}

HRESULT VRKPolyCircleChain::Fit(const VRKPolyCanonicTolerances& tolerances, bool& ok) {
  ok = _Chain.Size() < 3;
  if (ok || !_Accessor) return E_FAIL;
  return _AxisOnly ? FitAroundAxis(tolerances, ok) : FitThroughThreeVertices(tolerances, ok);
}

// Stops at the first one beyond, so that fitting an arc at every vertex that it gains stays cheap.
template <class Distance>
bool VRKPolyCircleChain::AreEdgeMiddlesWithin(double tolerance, Distance&& distance) const {
  // The edge from the last vertex back to the first is not tested. The negated comparison also
  // refuses a distance that is not a number.
  for (int i = 1; i < _Chain.Size(); ++i)
    if (!(distance(_Chain[i], _Chain[i + 1]) < tolerance)) return false;
  return true;
}

// The circle through the first, middle and last vertex.
HRESULT VRKPolyCircleChain::FitThroughThreeVertices(const VRKPolyCanonicTolerances& tolerances, bool& ok) {
  const int size = _Chain.Size();
  // Five vertices give positions 1, 3 and 5; four give 1, 3 and 4.
  _FitVertices = {_Chain[1], _Chain[size / 2 + 1], _Chain[size]};
  const VRKMathPoint pa = GetPosition(_FitVertices[1]), pb = GetPosition(_FitVertices[2]),
                     pc = GetPosition(_FitVertices[3]);
  if (!VRKMathPlane().Set(pa, pb, pc)) return S_OK;  // on one line
  const VRKMathVector e1 = (pa - pb).Normalized(), toC = pc - pb;
  const VRKMathVector e2 = (toC - Dot(toC, e1) * e1).Normalized();
  const double a = Dot(pa - pb, e1), cx = Dot(toC, e1), cy = Dot(toC, e2);

  // With pb at the origin, pa lies at (a, 0) and pc at (cx, cy). The centre is (a / 2, k), with k
  // such that pb and pc are equally far from it. For a = 2 and pc at (0, 2), k is 1 and the radius
  // hypot(1, 1) = 1.41. Points on one line, for which cy would be 0, have left above.
  const double k = (cy * cy + cx * cx - cx * a) / (2 * cy);
  _Axis = Cross(e1, e2);
  _Radius = std::hypot(k, a / 2);
  _Centre = pb + (a / 2 * e1 + k * e2);
  // Set before the tolerances are tested: a circle was found even if ok stays false.
  _Fitted = true;
  _FitCoefficients = {cx / (2 * cy), (2 * cx - a) / (2 * cy), (cx - a) * cx / (2 * cy * cy) + 0.5};
  ok = std::all_of(_Chain.begin(), _Chain.end(),
                   [&](int vertex) { return FullDistance(GetPosition(vertex)) < tolerances._Exact; }) &&
       AreEdgeMiddlesWithin(tolerances._Sag, [&](int v, int w) { return DistanceToEdgeMiddle(v, w); });
  return S_OK;
}

bool VRKPolyCircleChain::FitAllVertices(const VRKPolyCanonicTolerances& tolerances) {
  std::vector<VRKMathPoint> points;
  points.reserve(static_cast<std::size_t>(_Chain.Size()));
  for (const int vertex : _Chain) points.push_back(GetPosition(vertex));
  const auto circle = VRKMathSetOfPointsND::FindCircle(points, tolerances._Exact);
  if (!circle) return false;
  const VRKMathVector axis = Cross(circle->direction1, circle->direction2);
  // The trial runs on a copy, so a failed test leaves the present circle alone.
  VRKPolyCircleChain fitted = *this;
  fitted._Radius = circle->radius;
  fitted._Centre = circle->centre;
  // Keeps the sense that the axis had before.
  fitted._Axis = Dot(axis, _Axis) < 0 ? -axis : axis;
  fitted._Fitted = true;
  if (!fitted.AreEdgeMiddlesWithin(tolerances._Sag,
                                   [&](int v, int w) { return fitted.DistanceToEdgeMiddle(v, w); }))
    return false;
  *this = fitted;
  return true;
}

HRESULT VRKPolyCircleChain::FitAroundAxis(const VRKPolyCanonicTolerances& tolerances, bool& ok) {
  const VRKMathPoint start = GetPosition(_Chain[1]);
  VRKMathVector sum;
  for (const int vertex : _Chain) sum += GetPosition(vertex) - start;
  // The plane square to the axis at the mean height turns the task into a flat one; lifted back,
  // the centre lies at that height, and _Axis stays as given.
  const VRKMathPlane plane(start + sum / _Chain.Size(), _Axis);
  std::vector<VRKMathPoint2D> section(static_cast<std::size_t>(_Chain.Size()));
  for (std::size_t i = 0; i < section.size(); ++i)
    plane.Project(GetPosition(_Chain[static_cast<int>(i) + 1]), section[i].x, section[i].y);
  const auto circle = VRKFindCircle(section, tolerances._Exact);
  // No circle is no error: S_OK, with ok still false from Fit.
  if (!circle) return S_OK;
  _Radius = circle->radius;
  _Centre = plane.EvalPoint(circle->centre.x, circle->centre.y);
  _Fitted = true;
  ok = AreEdgeMiddlesWithin(tolerances._Sag, [&](int v, int w) { return RadialDistanceToEdgeMiddle(v, w); });
  return S_OK;
}
