#include "VRKPolyVertexCurvatureAttributeOpe.h"
#include "math/plane.h"
#include "mesh/facet_geometry.h"
#include "mesh_attributes/shortest_turn.h"
#include "system/parallel_collect.h"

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

  _Curvatures.assign(static_cast<std::size_t>(_Mesh->GetNbVertices()), {});
  FindCurvatures();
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

Axes Turn(const Axes& axes, const ShortestTurn& turn) {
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

// The mean of forms round a vertex, seen in its own axes.
class VRKPolyVertexCurvatureAttributeOpe::MeanForm {
 public:
  MeanForm(const VRKPolyVertexCurvatureAttributeOpe& owner, int vertex)
      : m_Owner(owner), m_Vertex(vertex), m_Normal(owner._NormalOpe.Get(vertex)) {
    const VRKMathPlane tangent(owner._Mesh->GetVertexPosition(vertex), m_Normal);
    m_Axes = {tangent.GetFirstDirection(), tangent.GetSecondDirection()};
  }

  // Fitting a triangle's form at each of its three corners takes less time than storing it for them.
  void AddTriangle(int triangle) {
    const std::array<VRKMathPoint, 3> p = m_Owner._Mesh->GetTrianglePositions(triangle);
    const VRKMathVector facetNormal = VRKFacetNormal(p);
    if (facetNormal == VRKMathVector{}) return;
    const Axes turned =
        Turn(m_Axes, ShortestTurn(m_Normal, facetNormal, m_Owner._Tolerance.GetParallelEpsilon()));

    const std::array<int, 3> corners = m_Owner._Mesh->GetTriangle(triangle);
    std::array<VRKMathVector, 3> normals;
    for (int i = 0; i < 3; ++i) normals[i] = m_Owner._NormalOpe.Get(corners[i]);
    std::array<Eigen::Vector2d, 3> edges, changes;
    for (int i = 0; i < 3; ++i) {
      const int j = (i + 1) % 3;
      edges[i] = turned.Project(p[j] - p[i]);
      changes[i] = turned.Project(normals[j] - normals[i]);
    }
    VRKMath2x2Matrix form;
    if (!FitForm(edges, changes, form)) return;
    const double part = m_Owner._VoronoiOpe.Get(triangle, VRKFacetCorner(corners, m_Vertex));
    m_Sum += part * form;
    m_Weight += part;
  }
  void AddNeighbour(int vertex) {
    const CurvData_t& there = m_Owner._Curvatures[vertex - 1];
    const Axes turned =
        Turn({there.MinDirection, there.MaxDirection},
             ShortestTurn(m_Owner._NormalOpe.Get(vertex), m_Normal, m_Owner._Tolerance.GetParallelEpsilon()));
    const Eigen::Vector2d min = m_Axes.Project(turned.u), max = m_Axes.Project(turned.v);
    m_Sum += there.MinCurvature * min * min.transpose() + there.MaxCurvature * max * max.transpose();
    m_Weight += 1;
  }

  bool IsEmpty() const { return !(m_Weight > 0); }
  CurvData_t GetCurvatures() const {
    if (IsEmpty()) return {};
    const auto eigen = VRKMathNxNFullSymMatrix<2>(m_Sum / m_Weight).EvalEigenVal();
    const auto direction = [&](int i) {
      return eigen.vectors(0, i) * m_Axes.u + eigen.vectors(1, i) * m_Axes.v;
    };
    return {eigen.values[0], eigen.values[1], direction(0), direction(1), {}, {}};
  }

 private:
  const VRKPolyVertexCurvatureAttributeOpe& m_Owner;
  int m_Vertex;
  VRKMathVector m_Normal;
  Axes m_Axes;
  VRKMath2x2Matrix m_Sum = VRKMath2x2Matrix::Zero();
  double m_Weight = 0;
};

// The normal at a border is that of the surface on one side of it, so that triangles there seem to bend half
// as much as they do. They are left out: vertices without others take the mean of their neighbours.
void VRKPolyVertexCurvatureAttributeOpe::FindCurvatures() {
  const int end = _Mesh->GetNbVertices() + 1;
  std::vector<std::uint8_t> isAtBorder(static_cast<std::size_t>(end)), isKnown(isAtBorder);
  VRKParallelFor(1, end, [&](int v) { isAtBorder[v] = _Mesh->IsBoundaryVertex(v); });
  const auto touchesBorder = [&](int triangle) {
    return std::ranges::any_of(_Mesh->GetTriangle(triangle), [&](int v) { return isAtBorder[v] != 0; });
  };
  std::vector<int> waiting = VRKParallelCollect<int>(1, end, [&](int v, std::vector<int>& others) {
    if (_NormalOpe.Get(v) == VRKMathVector{}) return;
    MeanForm mean(*this, v);
    bool hasLeftOut = false;
    for (const int triangle : _Mesh->GetFacetNeighborsOfVertex(v))
      if (touchesBorder(triangle))
        hasLeftOut = true;
      else
        mean.AddTriangle(triangle);
    _Curvatures[v - 1] = mean.GetCurvatures();
    isKnown[v] = !mean.IsEmpty();
    if (!isKnown[v] && hasLeftOut) others.push_back(v);
  });

  constexpr int kMostSteps = 3;  // from the corner of a sheet to a vertex inside it
  for (int step = 0; step < kMostSteps && !waiting.empty(); ++step) waiting = AskNeighbours(waiting, isKnown);
  VRKParallelFor(0, static_cast<int>(waiting.size()), [&](int i) {  // on narrow strips
    MeanForm mean(*this, waiting[i]);
    for (const int triangle : _Mesh->GetFacetNeighborsOfVertex(waiting[i])) mean.AddTriangle(triangle);
    _Curvatures[waiting[i] - 1] = mean.GetCurvatures();
  });
}

// Gives the vertices back of which no neighbour is known.
std::vector<int> VRKPolyVertexCurvatureAttributeOpe::AskNeighbours(const std::vector<int>& vertices,
                                                                   std::vector<std::uint8_t>& isKnown) {
  std::vector<int> others;
  std::vector<std::pair<int, CurvData_t>> found;  // entered together, so that their order does not matter
  VRKRawCollint neighbours;
  for (const int vertex : vertices) {
    MeanForm mean(*this, vertex);
    _Mesh->GetVertexNeighborsOfVertex(vertex, neighbours);
    for (const int neighbour : neighbours)
      if (isKnown[neighbour]) mean.AddNeighbour(neighbour);
    if (mean.IsEmpty())
      others.push_back(vertex);
    else
      found.emplace_back(vertex, mean.GetCurvatures());
  }
  for (const auto& [vertex, curvatures] : found) {
    _Curvatures[vertex - 1] = curvatures;
    isKnown[vertex] = 1;
  }
  return others;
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
