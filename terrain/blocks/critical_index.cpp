/*
 * Classifies the vertices of a mesh by how often their neighbours change between lower and higher
 * on the way round. CountRuns finds this from the triangles; where they form no single fan, the
 * ring operator is asked, and so both RunImpl methods run it first. The kinds are gathered in a
 * local list and stored only after a complete loop, so that an interruption leaves the former ones
 * in place for GetIndex.
 */
#include "blocks/critical_index.h"

#include <optional>

#include "mesh/facet_geometry.h"

// This kind of operator classifies inner vertices only; the one from CreateInstance2 has kinds for
// the border, too.
std::unique_ptr<VRKPolyCriticalMorseIndexOperator> VRKPolyCriticalMorseIndexOperator::CreateInstance(
    const VRKIPolyMesh& mesh) {
  return std::make_unique<VRKPolyCriticalMorseIndexOperatorImpl>(mesh);
}
std::unique_ptr<VRKPolyCriticalMorseIndexOperator> VRKPolyCriticalMorseIndexOperator::CreateInstance2(
    const VRKIPolyMesh& mesh) {
  return std::make_unique<VRKPolyCriticalMorseIndexOperatorImplGen>(mesh);
}

namespace {

// How many runs of lower and of higher neighbours there are round a vertex.
struct Runs {
  int nbLower = 0, nbHigher = 0;
};

// Walks from triangle to triangle. None where these are not one fan: the ring operator knows what to say
// there.
std::optional<Runs> CountRuns(const VRKIPolyMesh& mesh, int vertex) {
  const std::span<const int> around = mesh.GetFacetNeighborsOfVertex(vertex);
  if (around.empty()) return std::nullopt;
  const VRKMathPoint position = mesh.GetVertexPosition(vertex);
  const auto isLower = [&](int neighbour) {
    return VRKPolyRingOperator::LocalCmpPoint(mesh.GetVertexPosition(neighbour), position);
  };
  const std::array<int, 3> first = mesh.GetTriangle(around[0]);
  const int corner = VRKFacetCorner(first, vertex), start = first[(corner + 1) % 3];
  // Both walks add to these counters. The number of triangles bounds a walk that never meets its
  // first triangle again, and at the end shows whether the fan took in as many as surround the
  // vertex.
  std::size_t nbTriangles = 0;
  int nbChanges = 0;
  // From a neighbour into a triangle and on, to the border or round to the start; gives the last neighbour.
  const auto walk = [&](int triangle, int neighbour) {
    bool wasLower = isLower(neighbour);
    while (triangle != 0 && nbTriangles < around.size()) {
      const std::array<int, 3> corners = mesh.GetTriangle(triangle);
      const int next = VRKFacetThirdVertex(corners, vertex, neighbour);
      const int k = VRKFacetCorner(corners, vertex);
      const bool isNextLower = isLower(next);
      nbChanges += isNextLower != wasLower;
      ++nbTriangles;
      wasLower = isNextLower;
      // Neighbour i lies across the side from corner i to the next one. The walk leaves over the
      // side that joins the vertex and next: for k = 0 that is side 0 if next is corner 1, else
      // side 2.
      triangle = mesh.GetTriangleNeighbors(triangle)[corners[(k + 1) % 3] == next ? k : (k + 2) % 3];
      neighbour = next;
      if (triangle == around[0]) break;
    }
    return std::pair(neighbour, triangle != 0);
  };
  const auto [end, isClosed] = walk(around[0], start);
  // The first walk of an open fan began somewhere inside it and reached one border. The second
  // goes the other way from the same start, so no change is counted twice.
  const int other = isClosed ? end : walk(mesh.GetTriangleNeighbors(around[0])[corner], start).first;
  if (nbTriangles != around.size() || (isClosed && end != start)) return std::nullopt;
  const int half = nbChanges / 2, isEndLower = isLower(other);
  // A closed ring changes an even number of times: 4 changes make 2 lower and 2 higher runs.
  if (isClosed && nbChanges > 0) return Runs{half, half};
  // An open fan has one run more than changes. 3 changes make 4 runs, 2 of each; 2 changes make 3,
  // with one more of the sort at the ends: if that is lower, 1 + 1 = 2 lower and 1 + 1 - 1 = 1
  // higher. The last line also gives a closed ring without changes its one run.
  if (nbChanges % 2 == 1) return Runs{half + 1, half + 1};
  return Runs{half + isEndLower, half + 1 - isEndLower};
}

}  // namespace

HRESULT CriticalIndexBase::GetIndex(int vertex, int& kind) {
  // A vertex that the run left at kNone fails like a number out of range.
  if (vertex < 1 || vertex >= static_cast<int>(m_Kinds.size()) || m_Kinds[vertex] == kNone) {
    m_Run.ReportError(kNoKind);
    return E_FAIL;
  }
  kind = m_Kinds[vertex];
  return S_OK;
}

void CriticalIndexBase::SetObserver(VRKIPolyOperatorObserver* observer) {
  m_Run.SetObserver(observer);
  m_RingOpe.SetObserver(observer);
}

HRESULT VRKPolyCriticalMorseIndexOperatorImpl::RunImpl() {
  const VRKPolyWatershedTimer timer("VRKPolyCriticalMorseIndexOperatorImpl::RunImpl");
  if (m_Run.IsSkipped("RunImpl")) return m_Run.GetStatus();
  m_Run.Begin();
  if (m_RingOpe.Run() < 0) return m_Run.Fail(kRingRun, "RunImpl", " : error in m_RingOpe.Run();");
  if (!m_RingOpe.IsComputed()) return S_OK;  // interrupted

  std::vector<std::int8_t> kinds(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, kNone);
  // A call writes only the entry of its own vertex, but the status is shared and therefore atomic.
  // One failure does not stop the loop: the other kinds are still stored, and Finish gets the
  // failure.
  std::atomic<HRESULT> status{S_OK};
  std::vector<int> vertices = CollectNumbers(m_Mesh.GetVertexIterator(), m_Mesh.GetNbVertices());
  const bool isComplete = m_Run.ForEach(vertices, "CriticalOpe", false, [&](int vertex) {
    if (m_Mesh.IsBoundaryVertex(vertex)) return;
    std::vector<int> ring;
    if (const std::optional<Runs> runs = CountRuns(m_Mesh, vertex))
      kinds[vertex] = static_cast<std::int8_t>(Classify(runs->nbLower, runs->nbHigher));
    else if (m_RingOpe.GetOrderedOneRing(vertex, ring) < 0)
      status = E_FAIL;
    else
      kinds[vertex] = Undetermined;  // without neighbours
  });
  if (!isComplete) return S_OK;
  m_Kinds = std::move(kinds);
  timer.Stop();
  return m_Run.Finish(status);
}

int VRKPolyCriticalMorseIndexOperatorImpl::Classify(int nbLower, int nbHigher) {
  if (nbLower == 0) return Minimum;
  if (nbHigher == 0) return Maximum;
  // A closed ring with both sorts has as many lower as higher runs, so the lower ones alone tell a
  // saddle.
  return nbLower == 1 ? Regular : Saddle;
}

HRESULT VRKPolyCriticalMorseIndexOperatorImplGen::RunImpl() {
  if (m_Run.IsSkipped("RunImpl")) return m_Run.GetStatus();
  const VRKPolyWatershedTimer timer("VRKPolyCriticalMorseIndexOperatorImplGen::RunImpl");
  if (m_RingOpe.Run() < 0) {
    m_Run.ReportError(kRingRun);
    m_Run.Print("RunImpl", " : error in RingOpe.Run");
    return E_FAIL;
  }
  if (!m_RingOpe.IsComputed()) return S_OK;  // interrupted
  m_Run.Begin();

  std::vector<std::int8_t> kinds(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, kNone);
  std::vector<int> vertices = CollectNumbers(m_Mesh.GetVertexIterator(), m_Mesh.GetNbVertices());
  const bool isComplete = m_Run.ForEach(vertices, "CriticalOpe", false, [&](int vertex) {
    kinds[vertex] = static_cast<std::int8_t>(Classify(vertex));
  });
  if (!isComplete) return S_OK;
  m_Kinds = std::move(kinds);
  timer.Stop();
  return m_Run.Finish();
}

int VRKPolyCriticalMorseIndexOperatorImplGen::Classify(int vertex) {
  std::optional<Runs> runs = CountRuns(m_Mesh, vertex);
  if (!runs) {
    const VRKPolyRingDecomposition ring = m_RingOpe.GetDecomposedOneRing(vertex);
    const auto count = [&](int side) {
      return static_cast<int>(m_RingOpe.GetWedges(vertex, ring, side).parts.size());
    };
    // Side 1 stands for lower and side 0 for higher neighbours. With several fans the two counts
    // need not match.
    runs = Runs{count(1), count(0)};
  }
  const auto [nbLower, nbHigher] = *runs;
  const bool isBoundary = m_Mesh.IsBoundaryVertex(vertex);
  // Has to come before the tests for zero: a vertex with 0 and 0 would otherwise become a maximum.
  if (nbLower == nbHigher && nbLower <= 1) return Regular;  // none: alone
  if (nbHigher == 0) return isBoundary ? BoundaryMaximum : Maximum;
  if (nbLower == 0) return isBoundary ? BoundaryMinimum : Minimum;
  // Here both sorts occur, and at least one of them twice, as with 2 lower runs and 1 higher on a
  // border.
  return isBoundary ? BoundarySaddle : Saddle;
}
