/*
 * Chooses a plane or a cylinder for a face and maps its vertices to flat texture coordinates.
 * Initialize fits both forms, keeps the cylinder only where it follows the triangles' normals
 * better, and stores frame, radius and middle angle. ProjectSurfaceVertex then reads these three,
 * so it has to run after Initialize. A radius of zero stands for the plane throughout.
 */
#include <algorithm>
#include <cmath>
#include <optional>

#include "VRKPolySurfaceVertexTextureProjectionCanonic.h"
#include "kernels/axis_across.h"
#include "math/circle.h"
#include "mesh/facet_geometry.h"
#include "recognition/face_alone.h"

using Projection = VRKPolySurfaceVertexTextureProjectionCanonic;

// The frame is right-handed and u stays horizontal: w = (1, 0, 0) gives u = (0, 1, 0) and v = (0,
// 0, 1). The axis w has to be a unit vector, or v is none.
Projection::Frame Projection::CompleteBasis(const VRKMathPoint& origin, const VRKMathVector& w) {
  const VRKMathVector across{-w.y, w.x, 0};
  // Along the z axis the horizontal perpendicular vanishes and cannot be normalized. There u takes
  // the sign of w.z, which keeps the frame right-handed with v = (0, 1, 0).
  if (across.SquareNorm() < VRKGetDefaultTolerance().GetSquareNullLength())
    return {origin, {w.z > 0 ? 1.0 : -1.0, 0, 0}, {0, 1, 0}, w};
  const VRKMathVector u = across.Normalized();
  return {origin, u, Cross(w, u), w};
}

namespace {

// The mean of the triangles' errors by area, and the largest one but for those on a hundredth of the area:
// needles may lie anyhow.
template <class Error>
void MeasureNormals(const VRKIPolySurface& surface, double& meanError, double& maxError, Error&& errorOf) {
  constexpr double kNeedles = 0.01;
  std::vector<std::pair<double, double>> errors;  // with the areas
  double area = 0, sum = 0;
  for (const int t : surface.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = surface.GetTrianglePositions(t);
    double part = 0;
    const VRKMathVector normal = VRKFacetNormal(p, &part);
    // A triangle without a normal has no direction to compare, and would spoil the mean.
    if (normal == VRKMathVector{}) continue;
    errors.emplace_back(errorOf(p, normal), part);
    sum += part * errors.back().first;
    area += part;
  }
  meanError = maxError = 0;
  if (errors.empty()) return;
  meanError = sum / area;
  std::sort(errors.begin(), errors.end(), std::greater());
  // With an area of 200 the allowance is 2: an error of 0.9 on area 1.5 leaves 0.5, the next one
  // of 0.3 on area 1 uses that up, and 0.3 is the maximum.
  double left = kNeedles * area;
  for (const auto& [error, part] : errors)
    if ((left -= part) < 0) {
      maxError = error;
      return;
    }
}

// From 0 for parallel unit vectors to 1 for perpendicular ones; the sign is ignored, so that
// inward and outward normals count alike.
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
    const VRKMathVector product = VRKFacetDoubledArea(p);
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
  std::vector<VRKMathVector> normals;
  for (const int v : surface.GetVertexIterator()) {
    // Summing offsets from one vertex, not coordinates, keeps digits when the part lies far from
    // the origin.
    sum += surface.GetVertexPosition(v) - first;
    normals.push_back(surface.GetNormal(v));
  }
  VRKMathVector axis = FindAxisAcross(normals);
  if (axis == VRKMathVector{}) axis = {1, 0, 0};
  // The radius of 0 marks a failed fit, and stays so on the early return below.
  Fit fit{CompleteBasis(first + sum / n, axis), 0, 1, 1};

  std::vector<VRKMathPoint2D> section;
  for (const int v : surface.GetVertexIterator()) {
    const VRKMathVector d = surface.GetVertexPosition(v) - fit.frame.origin;
    section.push_back({Dot(d, fit.frame.u), Dot(d, fit.frame.v)});
  }
  const auto circle = VRKFitCircle(section);
  // Negated, so that a radius that is not a number is refused as well.
  if (!circle || !(circle->radius < 2 * surface.GetBoundingBox().GetDiagonal())) return fit;  // too flat
  fit.radius = circle->radius;
  // The origin must be moved onto the axis before the errors are measured, since radial directions
  // start there.
  fit.frame.origin += circle->centre.x * fit.frame.u + circle->centre.y * fit.frame.v;
  MeasureNormals(surface, fit.meanError, fit.maxError, [&](const auto& p, const VRKMathVector& normal) {
    double largest = 0;
    for (const VRKMathPoint& corner : p) {
      const VRKMathVector d = corner - fit.frame.origin;
      // Without its part along the axis, d points radially; the worst corner counts for the
      // triangle.
      largest = std::max(largest, Misalignment((d - Dot(d, axis) * axis).Normalized(), normal));
    }
    return largest;
  });
  return fit;
}

namespace {

using Arc = std::array<double, 2>;  // from and to, radians

// The middle of the widest gap between arcs of a circle, the first one of equals; none when they cover it.
std::optional<double> FindMiddleOfGap(std::vector<Arc> arcs) {
  if (arcs.empty()) return std::nullopt;
  constexpr double kRounding = 1e-9;
  std::sort(arcs.begin(), arcs.end());
  const double wholeTurn = arcs.front()[0] + 2 * VRKPI;
  double reached = arcs.front()[1], widest = 0;
  // Arcs may run past the whole turn and cover the beginning again: one from 3.0 to 3.5 reaches
  // -2.78 there.
  for (const Arc& arc : arcs) reached = std::max(reached, arc[1] - 2 * VRKPI);
  // This empty arc closes the circle, so that the gap between the last arc and the first is seen.
  arcs.push_back({wholeTurn, wholeTurn});
  std::optional<double> middle;
  for (const auto& [from, to] : arcs) {
    if (const double gap = from - reached; gap > widest + kRounding) {
      widest = gap;
      middle = from - gap / 2;
    }
    reached = std::max(reached, to);
  }
  return middle;
}

}  // namespace

// Keeps the seam where the surface has nothing: opposite the middle of the widest gap that no triangle
// covers. A closed tube has none and is cut between two rows of vertices.
double Projection::FindMiddleAngle(const VRKIPolySurface& surface) const {
  std::vector<Arc> arcs;
  for (const int t : surface.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = surface.GetTrianglePositions(t);
    // The remainder takes the short way round: from 3.0 to -3.0 is a turn of 0.28, not of -6.
    const double first = GetAngle(p[0]), toSecond = std::remainder(GetAngle(p[1]) - first, 2 * VRKPI),
                 toThird = std::remainder(GetAngle(p[2]) - first, 2 * VRKPI);
    // Starts below -pi move up a turn, as the search for gaps needs all starts within one turn.
    const double from = first + std::min({0.0, toSecond, toThird}), turn = from < -VRKPI ? 2 * VRKPI : 0;
    arcs.push_back({from + turn, first + std::max({0.0, toSecond, toThird}) + turn});
  }
  std::optional<double> middle = FindMiddleOfGap(std::move(arcs));
  if (!middle) {
    arcs.clear();
    for (const int v : surface.GetVertexIterator()) {
      const double angle = GetAngle(surface.GetVertexPosition(v));
      arcs.push_back({angle, angle});
    }
    // Single angles have no width, so here a gap remains between rows.
    middle = FindMiddleOfGap(std::move(arcs));
  }
  return *middle > 0 ? *middle - VRKPI : *middle + VRKPI;
}

HRESULT Projection::Initialize() {
  if (!m_Chart || !m_Chart->GetSurface()) return E_FAIL;
  const FaceAlone face(*m_Chart->GetSurface());
  const VRKIPolySurface& surface = face.Get();
  Fit fit = ComputePlaneFitting(surface);
  if (surface.GetNbVertices() > 0) {
    const Fit cylinder = ComputeCylinderFitting(surface);
    // Both errors must be strictly smaller; a tie keeps the plane.
    if (cylinder.radius > 0 && cylinder.meanError < fit.meanError && cylinder.maxError < fit.maxError)
      fit = cylinder;
  }
  _Frame = fit.frame;
  _Radius = fit.radius;
  // FindMiddleAngle measures angles in _Frame, which must be set by now.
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
  // Brings the angle within half a turn of the offset, so that the jump falls on the seam. With an
  // offset of 3.05, an angle of -3.1 becomes 3.18 and stays beside its neighbours at 3.1.
  if (angle > _AngularOffset + VRKPI) angle -= 2 * VRKPI;
  if (angle < _AngularOffset - VRKPI) angle += 2 * VRKPI;
  *s = angle * _Radius;
  *t = Dot(d, _Frame.w);
  return S_OK;
}
