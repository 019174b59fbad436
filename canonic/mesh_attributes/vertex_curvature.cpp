#include "VRKPolyVertexCurvatureAttributeOpe.h"
#include "math/plane.h"
#include "mesh/facet_geometry.h"
#include "system/parallel.h"

VRKPolyVertexCurvatureAttributeOpe::VRKPolyVertexCurvatureAttributeOpe(const VRKIPolyMesh& mesh,
                                                                       const VRKTolerance& tolerance,
                                                                       bool tolerantMode)
    : _NormalOpe(mesh, tolerance),
      _VoronoiOpe(mesh, tolerance),
      _Tolerance(tolerance),
      _Mesh(&mesh),
      _TolerantMode(tolerantMode) {}

HRESULT VRKPolyVertexCurvatureAttributeOpe::Run() {
  if (_NormalOpe.Run() < 0 || _VoronoiOpe.Run() < 0) return E_FAIL;
  if (!_TolerantMode && HasDegenerateElement()) return E_FAIL;

  _Curvatures.resize(static_cast<std::size_t>(_Mesh->GetNbVertices()));
  VRKParallelFor(1, _Mesh->GetNbVertices() + 1,
                 [&](int vertex) { _Curvatures[vertex - 1] = FindCurvatures(vertex); });
  return S_OK;
}

bool VRKPolyVertexCurvatureAttributeOpe::HasDegenerateElement() const {
  for (const int triangle : _Mesh->GetTriangleIterator())
    if (VRKFacetNormal(_Mesh->GetTrianglePositions(triangle)) == VRKMathVector{}) return true;
  for (const int vertex : _Mesh->GetVertexIterator())
    if (_NormalOpe.Get(vertex) == VRKMathVector{}) return true;
  return false;
}

namespace {

// Two directions at right angles in the plane of a vertex or triangle.
struct Axes {
  VRKMathVector u, v;

  Eigen::Vector2d Project(const VRKMathVector& d) const { return {Dot(d, u), Dot(d, v)}; }
};

// Turns the axes with the normal `from` onto the normal `to`, the shortest way (Rodrigues' rotation).
// Parallel normals leave them as they are.
Axes Turn(const Axes& axes, const VRKMathVector& from, const VRKMathVector& to, double parallelSine) {
  const VRKMathVector sineTimesAxis = Cross(from, to);
  const double squareSine = sineTimesAxis.SquareNorm(), cosine = Dot(from, to);
  if (squareSine < parallelSine * parallelSine) return axes;
  const double share = (1 - cosine) / squareSine;
  const auto turn = [&](const VRKMathVector& d) {
    return cosine * d + Cross(sineTimesAxis, d) + share * Dot(sineTimesAxis, d) * sineTimesAxis;
  };
  return {turn(axes.u), turn(axes.v)};
}

// The second fundamental form of a triangle: the symmetric S for which S·edge is nearest to the change of the
// vertex normal, over all three edges in the least-squares sense. It solves S·C + C·S = Q. False when the
// edges all but agree in direction.
bool FitForm(const std::array<Eigen::Vector2d, 3>& edges, const std::array<Eigen::Vector2d, 3>& changes,
             VRKMath2x2Matrix& form) {
  VRKMath2x2Matrix c = VRKMath2x2Matrix::Zero(), q = c;
  for (int i = 0; i < 3; ++i) {
    c += edges[i] * edges[i].transpose();
    q += changes[i] * edges[i].transpose() + edges[i] * changes[i].transpose();
  }
  const double doubledArea = edges[0].x() * edges[1].y() - edges[0].y() * edges[1].x();
  const double determinant = 3 * doubledArea * doubledArea, trace = c.trace();
  if (!(determinant > 1e-13 * trace * trace)) return false;
  VRKMath2x2Matrix adjugate;
  adjugate << c(1, 1), -c(0, 1), -c(0, 1), c(0, 0);
  form = (q + adjugate * q * adjugate / determinant) / (2 * trace);
  return true;
}

}  // namespace

// The forms of the triangles around a vertex, each seen in the vertex's own axes turned onto the triangle.
// Fitting a form at each of its three corners takes less time than storing it for them.
VRKPolyVertexCurvatureAttributeOpe::CurvData_t VRKPolyVertexCurvatureAttributeOpe::FindCurvatures(
    int vertex) const {
  const VRKMathVector normal = _NormalOpe.Get(vertex);
  if (normal == VRKMathVector{}) return {};
  const VRKMathPlane tangent(_Mesh->GetVertexPosition(vertex), normal);
  const Axes axes{tangent.GetFirstDirection(), tangent.GetSecondDirection()};
  VRKMath2x2Matrix sum = VRKMath2x2Matrix::Zero(), form;
  double weight = 0;
  for (const int triangle : _Mesh->GetFacetNeighborsOfVertex(vertex)) {
    const std::array<VRKMathPoint, 3> p = _Mesh->GetTrianglePositions(triangle);
    const VRKMathVector facetNormal = VRKFacetNormal(p);
    if (facetNormal == VRKMathVector{}) continue;
    const Axes turned = Turn(axes, normal, facetNormal, _Tolerance.GetParallelEpsilon());

    const std::array<int, 3> corners = _Mesh->GetTriangle(triangle);
    std::array<VRKMathVector, 3> normals;
    for (int i = 0; i < 3; ++i) normals[i] = _NormalOpe.Get(corners[i]);
    std::array<Eigen::Vector2d, 3> edges, changes;
    for (int i = 0; i < 3; ++i) {
      const int j = (i + 1) % 3;
      edges[i] = turned.Project(p[j] - p[i]);
      changes[i] = turned.Project(normals[j] - normals[i]);
    }
    if (!FitForm(edges, changes, form)) continue;
    const double part = _VoronoiOpe.Get(triangle, VRKFacetCorner(corners, vertex));
    sum += part * form;
    weight += part;
  }
  if (!(weight > 0)) return {};

  const auto eigen = VRKMathNxNFullSymMatrix<2>(sum / weight).EvalEigenVal();
  const auto direction = [&](int i) { return eigen.vectors(0, i) * axes.u + eigen.vectors(1, i) * axes.v; };
  return {eigen.values[0], eigen.values[1], direction(0), direction(1), {}, {}};
}

VRKPolyVertexCurvatureAttributeOpe::CurvData_t VRKPolyVertexCurvatureAttributeOpe::Get(int vertex) const {
  CurvData_t curvatures;
  Get(vertex, curvatures);
  return curvatures;
}

int VRKPolyVertexCurvatureAttributeOpe::Get(int vertex, CurvData_t& curvatures) const {
  if (vertex < 1 || vertex > static_cast<int>(_Curvatures.size())) return 1;
  curvatures = _Curvatures[vertex - 1];
  return 0;
}

double VRKPolyVertexCurvatureAttributeOpe::ToDouble(int vertex) const {
  const CurvData_t& curvatures = _Curvatures.at(static_cast<std::size_t>(vertex) - 1);
  return curvatures.MinCurvature + curvatures.MaxCurvature;
}
