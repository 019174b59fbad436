#include "blocks/flat_area_tilter.h"

#include <algorithm>
#include <iostream>

#include "blocks/sliver_repair.h"
#include "blocks/steepest_slope.h"
#include "math/sparse.h"

std::unique_ptr<VRKPolyFlatAreaTilter> VRKPolyFlatAreaTilter::CreateInstance(VRKIPolyMesh& mesh,
                                                                             const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyFlatAreaTilterImpl>(mesh, tolerance);
}

HRESULT VRKPolyFlatAreaTilterImpl::Run() {
  m_Run.Announce();
  return RunImpl();
}

HRESULT VRKPolyFlatAreaTilterImpl::RunImpl() {
  constexpr int kMostPasses = 30;  // the rise grows tenfold each time: more cannot help
  const VRKPolyWatershedTimer timer("VRKPolyFlatAreaTilterImpl::Run");
  if (m_Run.IsComputed()) {
    m_Run.Print("Run_Eigen", " : has already results, skip");
    return S_OK;
  }
  m_Run.Begin();
  RepairSlivers(m_Mesh, m_Tolerance.GetSquareResolution());
  std::vector<int> flatTriangles = CollectFlatTriangles();
  for (int pass = 0; !flatTriangles.empty(); ++pass) {
    if (pass == kMostPasses) return m_Run.Fail(kBadMesh, "Run_Eigen", " : flat parts cannot be tilted");
    if (TiltOnce(std::move(flatTriangles)) < 0) return E_FAIL;
    if (m_Run.IsInterrupted()) return S_OK;
    RepairSlivers(m_Mesh, m_Tolerance.GetSquareResolution());
    flatTriangles = CollectFlatTriangles();
  }
  m_Run.Progress(1.0);
  timer.Stop();
  return m_Run.Finish();
}

// Triangles without a slope. Those that take no room on the plan are none of them: slivers that the repair
// has left, which would become spikes, and walls so small that they have no slope, which no lift gives them
// one.
std::vector<int> VRKPolyFlatAreaTilterImpl::CollectFlatTriangles() {
  VRKPolySteepestSlopeOperatorImpl slopes(m_Mesh, m_Tolerance);
  slopes.RunImpl();
  std::vector<int> flat;
  for (const int t : m_Mesh.GetTriangleIterator()) {
    VRKMathVector slope;
    slopes.GetSlopeAtTriangle(t, slope);
    if (slope != VRKMathVector{}) continue;
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(t);
    if (std::abs(Cross(p[1] - p[0], p[2] - p[0]).z) >= m_Tolerance.GetSquareResolution()) flat.push_back(t);
  }
  return flat;
}

HRESULT VRKPolyFlatAreaTilterImpl::TiltOnce(std::vector<int> flatTriangles) {
  std::vector<bool> isRim = FindRimVertices(flatTriangles);
  SplitRimTriangles(isRim, flatTriangles);
  isRim.resize(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1);  // new vertices are inner ones

  std::vector<int> innerVertices, unknownOf(isRim.size(), -1);
  for (const int t : flatTriangles)
    for (const int v : m_Mesh.GetTriangle(t))
      if (!isRim[v] && unknownOf[v] < 0) {
        unknownOf[v] = static_cast<int>(innerVertices.size());
        innerVertices.push_back(v);
      }
  std::cout << "VRKPolyFlatAreaTilterImpl::Run_Eigen : Proceed flat parts with " << innerVertices.size()
            << " vertex" << std::endl;
  if (SolveHeights(innerVertices, unknownOf) < 0) return E_FAIL;
  m_Rise *= 10;
  return S_OK;
}

// Ends of the edges that belong to an odd number of flat triangles.
std::vector<bool> VRKPolyFlatAreaTilterImpl::FindRimVertices(const std::vector<int>& flatTriangles) const {
  std::vector<bool> isFlat(static_cast<std::size_t>(m_Mesh.GetMaxTriangleIndex()) + 1);
  for (const int t : flatTriangles) isFlat[t] = true;
  std::vector<bool> isRim(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1);
  VRKRawCollint triangles;
  for (const int t : flatTriangles) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    for (int k = 0; k < 3; ++k) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      m_Mesh.GetEdgeTriangles(a, b, triangles);
      if (std::count_if(triangles.begin(), triangles.end(), [&](int u) { return isFlat[u]; }) % 2 == 1)
        isRim[a] = isRim[b] = true;
    }
  }
  return isRim;
}

// A flat triangle between rim vertices has nothing to lift: it gets an inner vertex.
void VRKPolyFlatAreaTilterImpl::SplitRimTriangles(const std::vector<bool>& isRim,
                                                  std::vector<int>& flatTriangles) {
  std::vector<int> rest, split;
  for (const int t : flatTriangles) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    const bool isOnRim = std::all_of(corners.begin(), corners.end(), [&](int v) { return isRim[v]; });
    (isOnRim ? split : rest).push_back(t);
  }
  for (const int t : split) {
    const std::array<int, 3> parts = SplitTriangleAtCentroid(t);
    rest.insert(rest.end(), parts.begin(), parts.end());
  }
  flatTriangles = std::move(rest);
}

std::array<int, 3> VRKPolyFlatAreaTilterImpl::SplitTriangleAtCentroid(int triangle) {
  const std::array<int, 3> u = m_Mesh.GetTriangle(triangle);
  const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
  m_Mesh.RemoveTriangle(triangle);
  const int centre = m_Mesh.AddVertex(p[0] + ((p[1] - p[0]) + (p[2] - p[0])) / 3);
  m_SplitTriangles.push_back({triangle, u, centre});
  return {m_Mesh.AddTriangle(u[1], centre, u[0]), m_Mesh.AddTriangle(u[2], centre, u[1]),
          m_Mesh.AddTriangle(u[0], centre, u[2])};
}

// d z(v) − Σ z(inner neighbours) = d · rise + Σ z(other neighbours), d being their number: symmetric and
// positive definite.
HRESULT VRKPolyFlatAreaTilterImpl::SolveHeights(const std::vector<int>& innerVertices,
                                                const std::vector<int>& unknownOf) {
  const auto n = static_cast<Eigen::Index>(innerVertices.size());
  std::vector<Eigen::Triplet<double>> entries;
  Eigen::VectorXd right(n);
  VRKRawCollint neighbours;
  for (Eigen::Index i = 0; i < n; ++i) {
    m_Mesh.GetVertexNeighborsOfVertex(innerVertices[static_cast<std::size_t>(i)], neighbours);
    right[i] = neighbours.Size() * m_Rise;
    entries.emplace_back(i, i, neighbours.Size());
    for (const int w : neighbours)
      if (unknownOf[w] >= 0)
        entries.emplace_back(i, unknownOf[w], -1.0);
      else
        right[i] += m_Mesh.GetVertexPosition(w).z;
  }
  VRKMathSparseMxNMatrix matrix(n, n);
  matrix.setFromTriplets(entries.begin(), entries.end());
  const VRKMathSparseSymMatrix system(matrix);
  std::cout << " EIGEN : Factorization OK\n";
  const Eigen::VectorXd heights = system.Solve(right);
  // Level triangles that close on themselves have no rim to hold them: their heights would be rounding noise.
  if (!((matrix * heights - right).cwiseAbs().maxCoeff() <= m_Rise)) {
    std::cout << "VRKPolyFlatAreaTilterImpl::Run_Eigen Eigen can not solve !\n";
    return E_FAIL;
  }
  std::cout << " EIGEN : Solving OK\n";
  for (Eigen::Index i = 0; i < n; ++i) {
    const int v = innerVertices[static_cast<std::size_t>(i)];
    VRKMathPoint p = m_Mesh.GetVertexPosition(v);
    p.z = static_cast<double>(static_cast<float>(heights[i]));
    m_Mesh.SetVertexPosition(v, p);
  }
  return S_OK;
}
