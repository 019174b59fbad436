/*
 * Floods a triangle mesh from its minima to give triangles a basin id, then chains the sides
 * between differing basins into frontiers. The constructor marks the sides that a flood may not
 * cross, and Run needs those marks in place. Both flooding passes share m_IsReached, so the first
 * flood to arrive keeps a triangle, and what no minimum reaches gets basins in the second pass.
 * The boundary search then reads m_TriangleBasins, where 0 means no basin, and its edges are
 * linked into chains that the cells refer to by index.
 */
#include "watershed/basins.h"

#include <algorithm>

#include "VRKPolyRingOperator.h"
#include "blocks/extra_triangles.h"
#include "mesh/facet_geometry.h"
#include "mesh/file_obj.h"
#include "system/output.h"
#include "system/parallel_collect.h"

using BoundaryOpe = VRKPolyWatershedBoundaryOpe;

namespace {
void Print(const std::string& method, const std::string& text) {
  VRKHVMOutput::GetOut() << "VRKPolyWatershedBoundaryOpe::" + method + text + "\n";
}
}  // namespace

// The list must hold at least one triangle, since the result of the search is dereferenced at
// once. The absolute value makes the turn of a triangle irrelevant.
int FindLargestTriangle(const VRKIPolyMesh& mesh, const std::vector<int>& triangles) {
  return *std::ranges::max_element(triangles, {}, [&](int t) {  // seen from above
    return std::abs(VRKFacetDoubledArea(mesh.GetTrianglePositions(t)).z);
  });
}

BoundaryOpe::VRKPolyWatershedBoundaryOpe(const VRKIPolyMesh& mesh,
                                         const std::vector<std::pair<int, int>>& forbiddenEdges,
                                         const OperatorRun& run)
    : m_Mesh(mesh),
      m_Run(run),
      m_Sides(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1),
      m_IsReached(m_Sides.size()) {
  for (const auto& [a, b] : FindNonManifoldEdges(mesh)) MarkSides(a, b, NonManifold);
  // Marked last, so an edge in both lists ends up as Barrier and does not raise the non-manifold
  // message.
  for (const auto& [a, b] : forbiddenEdges) MarkSides(a, b, Barrier);
}

// Marks the edge in each triangle around it, so a flood is stopped from whichever side it comes.
// The order of a and b does not matter.
void BoundaryOpe::MarkSides(int a, int b, SideMark mark) {
  VRKRawCollint around;
  m_Mesh.GetEdgeTriangles(a, b, around);
  for (const int t : around) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    for (int k = 0; k < 3; ++k)
      if (std::minmax(corners[k], corners[(k + 1) % 3]) == std::minmax(a, b)) m_Sides[t][k] = mark;
  }
}

// Depth-first fill in which the seeds themselves serve as the stack. The result is in ascending
// order, and is empty when earlier fills have taken all the seeds.
std::vector<int> BoundaryOpe::FillTriangleSet(std::vector<int> triangles) {
  std::vector<int> reached;
  bool meetsBadEdge = false;
  while (!triangles.empty()) {
    const int t = triangles.back();
    triangles.pop_back();
    // Several neighbours can push the same triangle before it is popped, so the test belongs here.
    if (m_IsReached[t]) continue;
    m_IsReached[t] = true;
    reached.push_back(t);
    const std::array<int, 3> neighbours = m_Mesh.GetTriangleNeighbors(t);
    for (int k = 0; k < 3; ++k) {
      meetsBadEdge |= m_Sides[t][k] == NonManifold;
      if (m_Sides[t][k] == Open && neighbours[k] != 0) triangles.push_back(neighbours[k]);
    }
  }
  if (meetsBadEdge) Print("FillTriangleSet", " : [E] bad edge - non manifold");
  std::sort(reached.begin(), reached.end());
  return reached;
}

// An interrupted run also returns S_OK and leaves data incomplete, so the caller has to ask the
// run itself. nbRemainingTriangles is set only once the flood from the minima has finished.
HRESULT BoundaryOpe::Run(const std::vector<int>& minima, Data& data, int& nbRemainingTriangles,
                         const FindBottom_t& findBottom) {
  const VRKPolyWatershedTimer timer("VRKPolyWatershedSegmentationOperatorImpl::ComputeBasins");
  m_Run.Begin("ComputeBasins");
  data.m_TriangleBasins.assign(m_Sides.size(), 0);
  // One step per triangle and one per minimum: 10 triangles and 2 minima make 12 steps.
  m_NbSteps = static_cast<std::size_t>(m_Mesh.GetNbTriangles()) + minima.size();
  FloodFromMinima(minima, data);
  if (m_Run.IsInterrupted()) return S_OK;
  // Has to come before FloodRemaining, which gives these triangles a basin.
  nbRemainingTriangles = CountRemaining(data);
  if (nbRemainingTriangles > 0 && ExportRemaining(data) < 0) return E_FAIL;
  FloodRemaining(findBottom, data);
  if (m_Run.IsInterrupted()) return S_OK;
  std::vector<BoundaryEdge_t> edges = FindBoundaryEdges(data);
  timer.Stop();

  const VRKPolyWatershedTimer adjacencyTimer("VRKPolyWatershedSegmentationOperatorImpl::ComputeAdjacency");
  m_Run.Begin("ComputeAdjacency");
  MakeFrontiers(std::move(edges), data);
  if (m_Run.IsInterrupted()) return S_OK;
  m_Run.Begin("ComputeAttributes");
  data.ChooseSaddles(m_Mesh);
  adjacencyTimer.Stop();
  return S_OK;
}

void BoundaryOpe::FloodFromMinima(const std::vector<int>& minima, Data& data) {
  for (const int minimum : minima) {
    // All triangles around the minimum are seeds, so barriers that meet at it do not cut its basin
    // apart. A minimum listed twice finds them all taken and is skipped as empty.
    const std::span<const int> around = m_Mesh.GetFacetNeighborsOfVertex(minimum);
    std::vector<int> reached = FillTriangleSet({around.begin(), around.end()});
    const std::size_t nbSteps = 1 + reached.size();
    if (reached.empty())
      Print("Run", " : skip empty basin");
    else if (data.m_Cells.contains(minimum))
      Print("Run", " Index " + std::to_string(minimum) + " already inserted");
    else
      AddBasin(minimum, std::move(reached), data);
    if (!GoesOn(nbSteps)) return;
  }
}

// Each unreached triangle starts a fill of the region around it. The vertex from findBottom names
// the basin, or the lowest one if there is no callback or it returns 0. If that id already has a
// basin, AddBasin merges the two.
void BoundaryOpe::FloodRemaining(const FindBottom_t& findBottom, Data& data) {
  for (const int t : m_Mesh.GetTriangleIterator()) {
    if (m_IsReached[t]) continue;
    std::vector<int> reached = FillTriangleSet({t});
    const std::size_t nbSteps = reached.size();
    int bottom = findBottom ? findBottom(reached) : 0;
    if (bottom == 0) bottom = FindLowestVertex(reached);
    AddBasin(bottom, std::move(reached), data);
    if (!GoesOn(nbSteps)) return;
  }
}

bool BoundaryOpe::GoesOn(std::size_t nbSteps) {
  // Reports the steps done before the current flood, so the fraction stays below 1 even at the
  // last call.
  m_Run.Progress(static_cast<double>(m_NbStepsDone) / static_cast<double>(m_NbSteps));
  m_NbStepsDone += nbSteps;
  return !m_Run.IsInterrupted();
}

// Needs at least one triangle, which a fill from an unreached triangle always yields.
int BoundaryOpe::FindLowestVertex(const std::vector<int>& triangles) const {
  int lowest = m_Mesh.GetTriangle(triangles[0])[0];
  for (const int t : triangles)
    for (const int v : m_Mesh.GetTriangle(t))
      if (VRKPolyRingOperator::LocalCmpPoint(m_Mesh.GetVertexPosition(v), m_Mesh.GetVertexPosition(lowest)))
        lowest = v;
  return lowest;
}

// Joins the basin of that id when there is one.
void BoundaryOpe::AddBasin(int id, std::vector<int> triangles, Data& data) const {
  for (const int t : triangles) data.m_TriangleBasins[t] = id;
  Data::Cell_t& cell = data.m_Cells[id];
  cell.m_Id = id;
  cell.m_Kind = m_Mesh.IsBoundaryVertex(id) ? VRKPolyCriticalMorseIndexOperator::BoundaryMinimum
                                            : VRKPolyCriticalMorseIndexOperator::Minimum;
  if (cell.m_Triangles.empty()) {
    cell.m_Triangles = std::move(triangles);
    return;
  }
  // Both lists are sorted, but their union need not be: {2, 5} joined by {3} has to become {2, 3,
  // 5}.
  cell.m_Triangles.insert(cell.m_Triangles.end(), triangles.begin(), triangles.end());
  std::sort(cell.m_Triangles.begin(), cell.m_Triangles.end());
}

int BoundaryOpe::CountRemaining(const Data& data) const {
  int count = 0;
  for (const int t : m_Mesh.GetTriangleIterator()) count += data.m_TriangleBasins[t] == 0;
  if (count > 0) Print("Run", " [W] : remaining triangles to be put in basin = " + std::to_string(count));
  return count;
}

// On request, for debugging: the triangles that no minimum has reached, each with vertices of its own.
HRESULT BoundaryOpe::ExportRemaining(const Data& data) const {
  if (!VRKGetEnv("WATERSHED_REMAINING_TRIANGLES_PATH")) return S_OK;
  const VRKUnicodeString path = VRKTempFile("remaining.obj");
  Print("Run", " : export remaining under " + path);
  VRKPolyFileOBJ file;
  // A debug file that cannot be opened does not stop the run; only a failure of Put is passed on.
  if (path.empty() || file.Write(path) != 0) return S_OK;
  const VRKPolyPtr<VRKIPolyMesh> remaining = VRKIPolyMesh::New();
  for (const int t : m_Mesh.GetTriangleIterator()) {
    if (data.m_TriangleBasins[t] != 0) continue;
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(t);
    const int a = remaining->AddVertex(p[0]), b = remaining->AddVertex(p[1]), c = remaining->AddVertex(p[2]);
    remaining->AddTriangle(a, b, c);
  }
  return file.Put(*remaining);
}

std::vector<BoundaryOpe::BoundaryEdge_t> BoundaryOpe::FindBoundaryEdges(const Data& data) const {
  return VRKParallelCollect<BoundaryEdge_t>(
      1, m_Mesh.GetMaxTriangleIndex() + 1, [&](int t, std::vector<BoundaryEdge_t>& found) {
        const int basin = data.m_TriangleBasins[t];
        if (basin == 0) return;
        const std::array<int, 3> corners = m_Mesh.GetTriangle(t), neighbours = m_Mesh.GetTriangleNeighbors(t);
        for (int k = 0; k < 3; ++k) {
          // A side without neighbour has index 0, and slot 0 keeps basin 0 because triangles count
          // from 1, so the test below fails for it.
          const int other = data.m_TriangleBasins[neighbours[k]];
          // Of the two triangles at a side only the one with the lower id records it: between
          // basins 3 and 8 the edge is stored once, as {3, 8}, in the direction of basin 3's
          // triangle.
          if (basin < other) found.push_back({{basin, other}, corners[k], corners[(k + 1) % 3]});
        }
      });
}

namespace {

// Boundary edges as chains: an edge is followed by the one that starts at its end, between the same two
// basins, unless further basins meet there.
template <class Edge>
class EdgeChains {
 public:
  static constexpr int kNone = -1;

  // Keeps a reference to the edges and stores their indices, so the vector must outlive this
  // object and must not be reordered.
  EdgeChains(const std::vector<Edge>& edges, int nbVertices)
      : m_Edges(edges), m_Vertices(static_cast<std::size_t>(nbVertices) + 1) {
    for (int i = 0; i < static_cast<int>(edges.size()); ++i)
      for (const int v : {edges[i].m_From, edges[i].m_To}) {
        AtVertex& there = m_Vertices[v];
        // Only two indices are kept, but counting goes on, so that a vertex where three or more
        // edges meet can be told apart.
        if (there.count < 2) there.edges[there.count] = i;
        ++there.count;
      }
  }
  int GetNext(int i) const {
    return Find(i, m_Edges[i].m_To, [&](const Edge& e) { return e.m_From == m_Edges[i].m_To; });
  }
  int GetPrevious(int i) const {
    return Find(i, m_Edges[i].m_From, [&](const Edge& e) { return e.m_To == m_Edges[i].m_From; });
  }

 private:
  struct AtVertex {
    int count = 0;
    std::array<int, 2> edges{kNone, kNone};
  };
  template <class Test>
  int Find(int i, int vertex, Test&& continues) const {
    const AtVertex& there = m_Vertices[vertex];
    // One edge means the chain ends here, more than two that it meets others; neither case has a
    // unique continuation.
    if (there.count != 2) return kNone;
    const int other = there.edges[0] == i ? there.edges[1] : there.edges[0];
    return m_Edges[other].m_Basins == m_Edges[i].m_Basins && continues(m_Edges[other]) ? other : kNone;
  }

  const std::vector<Edge>& m_Edges;
  std::vector<AtVertex> m_Vertices;
};

}  // namespace

void BoundaryOpe::MakeFrontiers(std::vector<BoundaryEdge_t> edges, Data& data) const {
  // Sorted before the chains are built, since these hold indices. Frontiers then come out grouped
  // by pair of basins.
  std::stable_sort(edges.begin(), edges.end(),
                   [](const auto& a, const auto& b) { return a.m_Basins < b.m_Basins; });
  const EdgeChains chains(edges, m_Mesh.GetMaxVertexIndex());
  std::vector<bool> isTaken(edges.size());
  for (int i = 0; i < static_cast<int>(edges.size()); ++i) {
    if (isTaken[i]) continue;
    if (m_Run.IsInterrupted()) return;
    m_Run.Progress(i / static_cast<double>(edges.size()));
    int first = i, previous = chains.GetPrevious(i);
    // Walks back to where the chain begins. From 6-7 in the chain 5-6, 6-7, 7-8 it steps to 5-6
    // and stops there; in a ring it comes round to i.
    for (; previous != chains.kNone && previous != i; previous = chains.GetPrevious(previous))
      first = previous;
    const bool isClosed = previous == i;
    // After a full round, first is the edge that follows i, so it is put back to i.
    if (isClosed) first = i;

    Data::Frontier_t frontier;
    frontier.m_Basins = frontier.m_BasinCells = edges[i].m_Basins;
    // In a ring GetNext never gives kNone; isTaken ends the loop after one round.
    for (int edge = first; edge != chains.kNone && !isTaken[edge]; edge = chains.GetNext(edge)) {
      isTaken[edge] = true;
      frontier.m_ChainEdges.emplace_back(edges[edge].m_From, edges[edge].m_To);
    }
    // A ring has no ends, so m_Start and m_End keep their initial values.
    if (!isClosed) {
      frontier.m_Start = frontier.m_ChainEdges.front().first;
      frontier.m_End = frontier.m_ChainEdges.back().second;
    }
    // The current size is the index the frontier is about to get, so this must precede the
    // push_back.
    for (const int basin : frontier.m_Basins)
      data.m_Cells[basin].m_Frontiers.push_back(static_cast<int>(data.m_Frontiers.size()));
    data.m_Frontiers.push_back(std::move(frontier));
  }
}
