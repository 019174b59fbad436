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

  std::vector<TriangleForm> forms(static_cast<std::size_t>(_Mesh->GetMaxTriangleIndex()) + 1);
  VRKParallelFor(1, _Mesh->GetMaxTriangleIndex() + 1, [&](int triangle) {
    if (_Mesh->IsValidTriangle(triangle)) forms[triangle] = FitTriangleForm(triangle);
  });
  if (!_TolerantMode && HasDegenerateElement(forms)) return E_FAIL;

  _Curvatures.resize(static_cast<std::size_t>(_Mesh->GetNbVertices()));
  VRKParallelFor(1, _Mesh->GetNbVertices() + 1,
                 [&](int vertex) { _Curvatures[vertex - 1] = Diagonalise(vertex, forms); });
  return S_OK;
}

bool VRKPolyVertexCurvatureAttributeOpe::HasDegenerateElement(const std::vector<TriangleForm>& forms) const {
  for (const int triangle : _Mesh->GetTriangleIterator())
    if (forms[triangle].normal == VRKMathVector{}) return true;
  for (const int vertex : _Mesh->GetVertexIterator())
    if (_NormalOpe.Get(vertex) == VRKMathVector{}) return true;
  return false;
}

// The form (e f; f g) with (e f; f g)·edge = change of the normal, for all three edges in the least-squares
// sense.
VRKPolyVertexCurvatureAttributeOpe::TriangleForm VRKPolyVertexCurvatureAttributeOpe::FitTriangleForm(
    int triangle) const {
  const std::array<VRKMathPoint, 3> p = _Mesh->GetTrianglePositions(triangle);
  const VRKMathVector normal = VRKFacetNormal(p);
  if (normal == VRKMathVector{}) return {{}, {}, {}, VRKMath2x2Matrix::Zero()};
  const VRKMathPlane plane(p[0], normal);
  TriangleForm form{plane.GetFirstDirection(), plane.GetSecondDirection(), normal, VRKMath2x2Matrix::Zero()};

  const std::array<int, 3> corners = _Mesh->GetTriangle(triangle);
  VRKMathNxNFullSymMatrix<3> m;
  Eigen::Vector3d r = Eigen::Vector3d::Zero();
  for (int i = 0; i < 3; ++i) {
    const int j = (i + 1) % 3;
    const VRKMathVector edge = p[j] - p[i], change = _NormalOpe.Get(corners[j]) - _NormalOpe.Get(corners[i]);
    const Eigen::Vector3d alongU(Dot(edge, form.u), Dot(edge, form.v), 0), alongV(0, alongU[0], alongU[1]);
    m += alongU * alongU.transpose() + alongV * alongV.transpose();
    r += alongU * Dot(change, form.u) + alongV * Dot(change, form.v);
  }
  Eigen::Vector3d efg;
  form.isFitted = m.Solve(r, efg);
  if (form.isFitted) form.tensor << efg[0], efg[1], efg[1], efg[2];
  return form;
}

namespace {

// The triangle's tensor in the axes (u, v) of a vertex, after its frame has been turned onto the tangent
// plane there.
template <class Form>
VRKMath2x2Matrix TensorInAxes(const Form& form, const VRKMathPlane& tangent, double parallelSine) {
  VRKMathVector axis = Cross(form.normal, tangent.GetNormal());
  const double sine = axis.Norm(), cosine = Dot(form.normal, tangent.GetNormal());
  VRKMathVector u = form.u, v = form.v;
  if (sine >= parallelSine) {
    axis /= sine;
    const auto turn = [&](const VRKMathVector& d) {  // Rodrigues' rotation
      return cosine * d + sine * Cross(axis, d) + (1 - cosine) * Dot(axis, d) * axis;
    };
    u = turn(u);
    v = turn(v);
  }
  VRKMath2x2Matrix change;
  change << Dot(tangent.GetFirstDirection(), u), Dot(tangent.GetFirstDirection(), v),
      Dot(tangent.GetSecondDirection(), u), Dot(tangent.GetSecondDirection(), v);
  return change * form.tensor * change.transpose();
}

}  // namespace

VRKPolyVertexCurvatureAttributeOpe::CurvData_t VRKPolyVertexCurvatureAttributeOpe::Diagonalise(
    int vertex, const std::vector<TriangleForm>& forms) const {
  const VRKMathVector normal = _NormalOpe.Get(vertex);
  if (normal == VRKMathVector{}) return {};
  const VRKMathPlane tangent(_Mesh->GetVertexPosition(vertex), normal);
  VRKMathNxNFullSymMatrix<2> tensor;
  double weight = 0;
  for (const int triangle : _Mesh->GetFacetNeighborsOfVertex(vertex)) {
    const TriangleForm& form = forms[triangle];
    if (!form.isFitted) continue;
    const double part = _VoronoiOpe.Get(triangle, VRKFacetCorner(_Mesh->GetTriangle(triangle), vertex));
    tensor += part * TensorInAxes(form, tangent, _Tolerance.GetParallelEpsilon());
    weight += part;
  }
  if (!(weight > 0)) return {};

  const auto eigen = VRKMathNxNFullSymMatrix<2>(tensor / weight).EvalEigenVal();
  const auto direction = [&](int i) {
    return eigen.vectors(0, i) * tangent.GetFirstDirection() +
           eigen.vectors(1, i) * tangent.GetSecondDirection();
  };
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
