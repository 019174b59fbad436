#include "blocks/ridge_valley.h"

#include <algorithm>

#include "blocks/flat_triangle.h"
#include "blocks/path_points.h"
#include "mesh/facet_geometry.h"

std::unique_ptr<VRKPolyRidgeValleyOperator> VRKPolyRidgeValleyOperator::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyRidgeValleyOperatorImpl2>(mesh, tolerance);
}

HRESULT VRKPolyRidgeValleyOperatorImpl2::Run() {
  m_Run.Announce();
  return RunImpl();
}

HRESULT VRKPolyRidgeValleyOperatorImpl2::RunImpl() {
  const VRKPolyWatershedTimer timer("VRKPolyRidgeValleyOperatorImpl2::RunImpl");
  if (m_Run.IsSkipped("RunImpl")) return m_Run.GetStatus();
  // Also when it has run before: it then gives its status again.
  const HRESULT status = m_SlopeOpe == &m_OwnSlopeOpe ? m_OwnSlopeOpe.RunImpl() : m_SlopeOpe->Run();
  if (status < 0) {
    m_Run.ReportError(kSlopeRun);
    return status;
  }
  if (!m_SlopeOpe->IsComputed()) return S_OK;  // interrupted
  m_Run.Begin();
  std::vector<SideKinds> kinds(static_cast<std::size_t>(m_Mesh.GetMaxTriangleIndex()) + 1);
  std::vector<int> triangles = CollectNumbers(m_Mesh.GetTriangleIterator(), m_Mesh.GetNbTriangles());
  const bool isComplete = m_Run.ForEach(triangles, "RV", true, [&](int t) {
    for (int k = 0; k < 3; ++k) kinds[t][k] = Classify(t, k);
  });
  if (!isComplete) return S_OK;
  m_Kinds = std::move(kinds);
  timer.Stop();
  return m_Run.Finish();
}

namespace {
// 1 for a vector that points to the left of a direction, −1 to the right, 0 along it.
int GetSide(const VRKMathVector2D& direction, const VRKMathVector2D& v) {
  const double left = Cross(direction, v), sine = VRKGetDefaultTolerance().GetParallelEpsilon();
  return left * left <= sine * sine * Dot(direction, direction) * Dot(v, v) ? 0 : left > 0 ? 1 : -1;
}
}  // namespace

// The third corner tells on which side of it the triangle lies, whichever way round it runs. Water runs along
// a side when its line from one end would leave the triangle through the other end.
int GetRunoff(const VRKIPolyMesh& mesh, int triangle, int side, const VRKMathVector& descent) {
  const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(triangle);
  const TriangleView view(p);
  const VRKMathVector2D along = view.Project(p[(side + 1) % 3] - p[side]),
                        toThird = view.Project(p[(side + 2) % 3] - p[side]), down = view.Project(descent);
  const double width = std::abs(Cross(down, toThird));
  if (std::abs(Cross(down, along)) <= kNearestExit * width) return 0;
  return GetSide(along, down) * GetSide(along, toThird);
}

// Descents that lead away from the side in both triangles make a ridge, onto it from both a valley. Sides
// with one triangle or more than two, and upright ones, are neither.
VRKPolyRidgeValleyOperatorImpl2::Kind VRKPolyRidgeValleyOperatorImpl2::Classify(int triangle,
                                                                                int side) const {
  const int other = m_Mesh.GetTriangleNeighbors(triangle)[side];
  if (other <= triangle) return None;  // border, or kept by the other triangle
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle), beyond = m_Mesh.GetTriangle(other);
  const int a = corners[side], b = corners[(side + 1) % 3];
  const auto getRunoff = [&](int t, int k) {
    VRKMathVector slope;
    m_SlopeOpe->GetSlopeAtTriangle(t, slope);
    return GetRunoff(m_Mesh, t, k, slope);
  };
  const int atA = VRKFacetCorner(beyond, a);
  const int here = getRunoff(triangle, side);
  const int there = getRunoff(other, beyond[(atA + 1) % 3] == b ? atA : (atA + 2) % 3);
  const Kind kind = here > 0 && there > 0 ? Ridge : here < 0 && there < 0 ? Valley : None;
  if (kind == None) return None;
  VRKRawCollint triangles;
  m_Mesh.GetEdgeTriangles(a, b, triangles);
  return triangles.Size() == 2 ? kind : None;
}

VRKPolyRidgeValleyOperatorImpl2::Kind VRKPolyRidgeValleyOperatorImpl2::GetKind(
    const std::pair<int, int>& edge) const {
  const int triangle = m_Mesh.GetEdgeTrianglePair(edge.first, edge.second)[0];
  if (triangle == 0 || triangle >= static_cast<int>(m_Kinds.size())) return None;
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  for (int k = 0; k < 3; ++k) {
    const int a = corners[k], b = corners[(k + 1) % 3];
    if ((a == edge.first && b == edge.second) || (a == edge.second && b == edge.first))
      return m_Kinds[triangle][k];
  }
  return None;
}

std::vector<VRKPolyRidgeValleyOperator::Edge_t> VRKPolyRidgeValleyOperatorImpl2::GetEdges(
    Kind kind, const EdgeTest_t& isWanted) const {
  std::vector<Edge_t> edges;
  for (int t = 1; t < static_cast<int>(m_Kinds.size()); ++t)
    for (int k = 0; k < 3; ++k) {
      if (m_Kinds[t][k] != kind) continue;
      const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
      const auto [low, high] = std::minmax(corners[k], corners[(k + 1) % 3]);
      const Edge_t edge{low, high, t, m_Mesh.GetTriangleNeighbors(t)[k]};
      if (!isWanted || isWanted(edge)) edges.push_back(edge);
    }
  return edges;
}

std::int64_t VRKPolyRidgeValleyOperatorImpl2::Count(Kind kind) const {
  std::int64_t count = 0;
  for (const SideKinds& sides : m_Kinds) count += std::count(sides.begin(), sides.end(), kind);
  return count;
}
