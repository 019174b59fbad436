#include <algorithm>
#include <cmath>

#include "VRKPolySurfaceVertexTextureProjectionCanonic.h"
#include "math/circle.h"
#include "math/matrix.h"
#include "mesh/facet_geometry.h"

using Projection = VRKPolySurfaceVertexTextureProjectionCanonic;

Projection::Frame Projection::CompleteBasis(const VRKMathPoint& origin, const VRKMathVector& w) {
  const VRKMathVector across{-w.y, w.x, 0};
  if (across.SquareNorm() < VRKGetDefaultTolerance().GetSquareNullLength())
    return {origin, {w.z > 0 ? 1.0 : -1.0, 0, 0}, {0, 1, 0}, w};
  const VRKMathVector u = across.Normalized();
  return {origin, u, Cross(w, u), w};
}

namespace {

// Collects the errors of the triangles that have an area.
template <class Error>
void MeasureNormals(const VRKIPolySurface& surface, double& meanError, double& maxError, Error&& errorOf) {
  int count = 0;
  meanError = maxError = 0;
  for (const int t : surface.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = surface.GetTrianglePositions(t);
    if (!VRKFacetHasArea(p, VRKGetDefaultTolerance())) continue;
    const double error = errorOf(p, Cross(p[1] - p[0], p[2] - p[0]).Normalized());
    meanError += error;
    maxError = std::max(maxError, error);
    ++count;
  }
  if (count > 0) meanError /= count;
}

double Misalignment(const VRKMathVector& a, const VRKMathVector& b) {
  return std::abs(std::abs(Dot(a, b)) - 1);
}

}  // namespace

// The plane passes through the world's origin: coordinates of neighbouring faces then agree.
Projection::Fit Projection::ComputePlaneFitting(const VRKIPolySurface& surface) {
  VRKMathVector sum;
  double doubledArea = 0;
  for (const int t : surface.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = surface.GetTrianglePositions(t);
    const VRKMathVector product = Cross(p[1] - p[0], p[2] - p[0]);
    sum += product;
    doubledArea += product.Norm();
  }
  // Of a closed surface only rounding noise is left.
  if (!(sum.Norm() > VRKGetDefaultTolerance().GetDegeneracyEpsilon() * doubledArea)) sum = {1, 0, 0};
  Fit fit{CompleteBasis({}, sum.Normalized()), 0, 0, 0};
  MeasureNormals(surface, fit.meanError, fit.maxError,
                 [&](const auto&, const VRKMathVector& normal) { return Misalignment(normal, fit.frame.w); });
  return fit;
}

Projection::Fit Projection::ComputeCylinderFitting(const VRKIPolySurface& surface) {
  const int n = surface.GetNbVertices();
  const VRKMathPoint first = surface.GetVertexPosition(1);
  VRKMathVector sum;
  VRKMathNxNFullSymMatrix<3> normals;
  for (const int v : surface.GetVertexIterator()) {
    sum += surface.GetVertexPosition(v) - first;
    const Eigen::Vector3d normal = ToEigen(surface.GetNormal(v));
    normals += normal * normal.transpose();
  }
  VRKMathVector axis = ToVector(normals.EvalEigenVal().vectors.col(0));
  if (axis == VRKMathVector{}) axis = {1, 0, 0};
  Fit fit{CompleteBasis(first + sum / n, axis), 0, 1, 1};

  std::vector<VRKMathPoint2D> section;
  for (const int v : surface.GetVertexIterator()) {
    const VRKMathVector d = surface.GetVertexPosition(v) - fit.frame.origin;
    section.push_back({Dot(d, fit.frame.u), Dot(d, fit.frame.v)});
  }
  const auto circle = VRKFitCircle(section);
  if (!circle || !(circle->radius < 2 * surface.GetBoundingBox().GetDiagonal())) return fit;  // too flat
  fit.radius = circle->radius;
  fit.frame.origin += circle->centre.x * fit.frame.u + circle->centre.y * fit.frame.v;
  MeasureNormals(surface, fit.meanError, fit.maxError, [&](const auto& p, const VRKMathVector& normal) {
    double largest = 0;
    for (const VRKMathPoint& corner : p) {
      const VRKMathVector d = corner - fit.frame.origin;
      largest = std::max(largest, Misalignment((d - Dot(d, axis) * axis).Normalized(), normal));
    }
    return largest;
  });
  return fit;
}

// Keeps the seam where the surface has nothing: opposite the middle of the widest gap between the angles of
// its vertices. Of equally wide gaps, as a closed tube has them, the first counts.
double Projection::FindMiddleAngle(const VRKIPolySurface& surface) const {
  std::vector<double> angles;
  angles.reserve(static_cast<std::size_t>(surface.GetNbVertices()) + 1);
  for (const int v : surface.GetVertexIterator()) angles.push_back(GetAngle(surface.GetVertexPosition(v)));
  std::sort(angles.begin(), angles.end());
  angles.push_back(angles.front() + 2 * VRKPI);
  constexpr double kRounding = 1e-9;
  double widest = 0, middle = 0;
  for (std::size_t i = 1; i < angles.size(); ++i)
    if (const double gap = angles[i] - angles[i - 1]; gap > widest + kRounding) {
      widest = gap;
      middle = angles[i] - gap / 2;
    }
  return middle > 0 ? middle - VRKPI : middle + VRKPI;
}

HRESULT Projection::Initialize() {
  if (!m_Chart || !m_Chart->GetSurface()) return E_FAIL;
  const VRKIPolySurface& surface = *m_Chart->GetSurface();
  Fit fit = ComputePlaneFitting(surface);
  if (surface.GetNbVertices() > 0) {
    const Fit cylinder = ComputeCylinderFitting(surface);
    if (cylinder.radius > 0 && cylinder.meanError < fit.meanError && cylinder.maxError < fit.maxError)
      fit = cylinder;
  }
  _Frame = fit.frame;
  _Radius = fit.radius;
  _AngularOffset = _Radius > 0 ? FindMiddleAngle(surface) : 0;
  m_Initialized = true;
  return S_OK;
}

double Projection::GetAngle(const VRKMathPoint& p) const {
  const VRKMathVector d = p - _Frame.origin;
  return std::atan2(Dot(d, _Frame.v), Dot(d, _Frame.u));
}

HRESULT Projection::ProjectSurfaceVertex(int vertex, double* s, double* t, VRKMathVector*,
                                         VRKMathVector*) const {
  if (!m_Chart) return E_POINTER;
  VRKMathPoint p;
  if (const HRESULT status = m_Chart->GetXYZCoord(vertex, p); status < 0) return status;
  const VRKMathVector d = p - _Frame.origin;
  if (_Radius == 0) {
    *s = Dot(d, _Frame.u);
    *t = Dot(d, _Frame.v);
    return S_OK;
  }
  double angle = GetAngle(p);
  if (angle > _AngularOffset + VRKPI) angle -= 2 * VRKPI;
  if (angle < _AngularOffset - VRKPI) angle += 2 * VRKPI;
  *s = angle * _Radius;
  *t = Dot(d, _Frame.w);
  return S_OK;
}
