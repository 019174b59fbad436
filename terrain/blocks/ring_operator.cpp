/*
 * Lists what surrounds a mesh vertex by stepping from edge to edge through the triangles they
 * share. ComputeDecomposedOneRing splits the surroundings into fans, which FindFirstTriangle
 * starts and FollowFan walks; ComputeWedges then cuts given fans into runs of neighbours on one
 * side of the vertex in the order of IsLower. In a part, type 1 marks a neighbour and type 0 a
 * triangle. Run stores none of these answers: they are worked out from the mesh at each call.
 */
#include "blocks/ring_operator.h"

#include <algorithm>

#include "mesh/facet_geometry.h"

std::unique_ptr<VRKPolyRingOperator> VRKPolyRingOperator::CreateInstance(const VRKIPolyMesh& mesh) {
  return std::make_unique<VRKPolyRingOperatorImpl>(mesh);
}

HRESULT VRKPolyRingOperatorImpl::Run() {
  const VRKPolyWatershedTimer timer("VRKPolyRingOperatorImpl::Run");
  if (m_Run.IsSkipped("Run")) return m_Run.GetStatus();
  m_Run.Begin();
  // Nothing is gathered; the loop keeps the pace of a progress display that counts this operator.
  std::vector<int> vertices = CollectNumbers(m_Mesh.GetVertexIterator(), m_Mesh.GetNbVertices());
  if (!m_Run.ForEach(vertices, "RingOpe", true, [](int) {})) return S_OK;
  timer.Stop();
  return m_Run.Finish();
}

namespace {

// The triangle runs from a to b.
bool RunsAlong(const std::array<int, 3>& corners, int a, int b) {
  return (corners[0] == a && corners[1] == b) || (corners[1] == a && corners[2] == b) ||
         (corners[2] == a && corners[0] == b);
}

}  // namespace

// Appends to ring without clearing it, and leaves it as it is for a vertex without neighbours. A
// border edge has a single triangle, so a border vertex ends in failure with the neighbours met so
// far in ring.
HRESULT VRKPolyRingOperatorImpl::GetOrderedOneRing(int vertex, std::vector<int>& ring) {
  VRKRawCollint neighbours;
  m_Mesh.GetVertexNeighborsOfVertex(vertex, neighbours);
  if (neighbours.Size() == 0) return S_OK;
  const int start = neighbours[1];
  int current = start, previousTriangle = 0, count = 0;
  VRKRawCollint triangles;  // at the edge to a neighbour, increasing
  do {
    ring.push_back(current);
    m_Mesh.GetEdgeTriangles(vertex, current, triangles);
    if (triangles.Size() != 2 || ++count > neighbours.Size()) {
      m_Run.ReportError(kBadRing);
      return E_FAIL;
    }
    // Takes the triangle not just crossed: with 4 and 9 at the edge and 4 behind, the walk goes on
    // through 9. At the start previousTriangle is 0, which is no triangle, so the lower number is
    // taken.
    previousTriangle = triangles[triangles[1] != previousTriangle ? 1 : 2];
    current = VRKFacetThirdVertex(m_Mesh.GetTriangle(previousTriangle), vertex, current);
  } while (current != start);
  // The walk closes round one fan only, so fewer steps than neighbours mean that several meet
  // here.
  if (count != neighbours.Size())
    return m_Run.Fail(kBadRing, "GetOrderedOneRing", " : missing elems in onering !");
  return S_OK;
}

VRKPolyRingDecomposition VRKPolyRingOperatorImpl::GetDecomposedOneRing(int vertex) {
  VRKPolyRingDecomposition decomposition;
  ComputeDecomposedOneRing(vertex, decomposition);
  return decomposition;
}

namespace {

using Part = VRKPolyRingDecomposition::Part_t;

// In a closed part of 6 elements, element 0 gets element 5 as previous and element 5 gets element
// 0 as next. In an open part these two links stay empty, which marks its ends. Adding n first
// keeps the unsigned index from wrapping below 0.
void LinkElements(Part& part, bool isClosed) {
  const std::size_t n = part.size();
  for (std::size_t i = 0; i < n; ++i) {
    if (isClosed || i > 0) part[i].previous = part[(i + n - 1) % n].AsLink();
    if (isClosed || i + 1 < n) part[i].next = part[(i + 1) % n].AsLink();
  }
}

}  // namespace

// A border fan starts at its first triangle, whose side runs from the vertex to the neighbour; any other at a
// neighbour with two triangles, of which one runs so. Gives that triangle, 0 when no fan starts there.
int VRKPolyRingOperatorImpl::FindFirstTriangle(int vertex, int neighbour, bool isBoundary) const {
  VRKRawCollint triangles;
  m_Mesh.GetEdgeTriangles(vertex, neighbour, triangles);
  if (triangles.Size() != (isBoundary ? 1 : 2)) return 0;
  int nbRunningOut = 0, first = 0;
  for (const int t : triangles)
    if (RunsAlong(m_Mesh.GetTriangle(t), vertex, neighbour)) {
      ++nbRunningOut;
      first = t;
    }
  // Two triangles turned the same way cross their common edge in opposite directions, so exactly
  // one runs out. With both or neither the mesh is turned inconsistently there and no fan can
  // start.
  return nbRunningOut == 1 ? first : 0;
}

// False for a walk that misses its start.
bool VRKPolyRingOperatorImpl::FollowFan(int vertex, int start, int triangle, std::size_t most,
                                        Part& part) const {
  VRKRawCollint triangles;  // at the edge to a neighbour, increasing
  int current = start;
  bool isClosed = false;
  while (!isClosed) {
    part.push_back({current, 1, {}, {}});
    m_Mesh.GetEdgeTriangles(vertex, current, triangles);
    // At the first edge of a border fan there is one triangle, and the walk enters the one given.
    // Where there are two it crosses the other one, so a closed fan sets out through the triangle
    // that FindFirstTriangle did not give. Any later edge without exactly two ends an open fan,
    // whose last element is then a neighbour.
    if (triangles.Size() == 2)
      triangle = triangles[triangles[1] != triangle ? 1 : 2];
    else if (part.size() > 1)
      break;
    part.push_back({triangle, 0, {}, {}});
    current = VRKFacetThirdVertex(m_Mesh.GetTriangle(triangle), vertex, current);
    isClosed = current == start;
    // A closed fan has two elements for each neighbour: with 4 neighbours 8 are enough, and the
    // caller's limit of 30 stops a walk caught in a loop.
    if (part.size() > most) return false;
  }
  LinkElements(part, isClosed);
  return true;
}

HRESULT VRKPolyRingOperatorImpl::ComputeDecomposedOneRing(int vertex,
                                                          VRKPolyRingDecomposition& decomposition) const {
  decomposition.vertex = vertex;
  VRKRawCollint neighbours;
  m_Mesh.GetVertexNeighborsOfVertex(vertex, neighbours);
  const auto nbNeighbours = static_cast<std::size_t>(neighbours.Size());
  std::vector<bool> isTaken(nbNeighbours);
  const bool isBoundary = m_Mesh.IsBoundaryVertex(vertex);
  for (std::size_t i = 0; i < nbNeighbours; ++i) {
    if (isTaken[i]) continue;
    const int start = neighbours[static_cast<int>(i) + 1];
    const int triangle = FindFirstTriangle(vertex, start, isBoundary);
    if (triangle == 0 && isBoundary) continue;  // in the middle of a fan
    if (triangle == 0) break;
    Part part;
    if (!FollowFan(vertex, start, triangle, 6 * nbNeighbours + 6, part)) {
      m_Run.ReportError(kBadRing);
      return E_FAIL;
    }
    // The binary search relies on neighbours being in increasing order.
    for (const auto& element : part)
      if (element.type == 1)
        isTaken[static_cast<std::size_t>(
            std::lower_bound(neighbours.begin(), neighbours.end(), element.index) - neighbours.begin())] =
            true;
    decomposition.parts.push_back(std::move(part));
  }
  if (std::find(isTaken.begin(), isTaken.end(), false) != isTaken.end())
    return m_Run.Fail(kBadRing, "ComputeDecomposedOneRing::start::operator ()", " : can not start ring !");
  return S_OK;
}

VRKPolyRingDecomposition VRKPolyRingOperatorImpl::GetWedges(int,
                                                            const VRKPolyRingDecomposition& decomposition,
                                                            int side) {
  VRKPolyRingDecomposition wedges;
  ComputeWedges(decomposition, side, wedges);
  return wedges;
}

namespace {

// The runs of wanted neighbours in a fan, with the triangles between them. A triangle to a neighbour on the
// other side belongs to no run.
template <class IsWanted>
std::vector<Part> FindRuns(const Part& fan, const IsWanted& isWanted) {
  const std::size_t n = fan.size();
  std::vector<Part> runs;
  Part run;
  for (std::size_t i = 0; i < n; i += 2) {
    if (!isWanted(fan[i])) continue;
    // The copies keep their links into the fan, so the ends of a run still name what lies beside
    // it.
    run.push_back(fan[i]);
    const bool hasNext = i + 1 < n;
    if (hasNext && isWanted(fan[(i + 2) % n])) {
      run.push_back(fan[i + 1]);
    } else {
      runs.push_back(std::move(run));
      run.clear();
    }
  }
  // In a closed fan A t B u C v with A and C wanted, A is stored first and C v is left over;
  // joined they give C v A. With all three wanted nothing is stored yet, and the whole fan becomes
  // one run that ends with a triangle.
  if (run.empty()) return runs;
  // Only in a closed fan does a run last beyond its end: it goes on across the start.
  if (!runs.empty() && runs[0][0].index == fan[0].index) {
    run.insert(run.end(), runs[0].begin(), runs[0].end());
    runs[0] = std::move(run);
  } else {
    runs.push_back(std::move(run));
  }
  return runs;
}

}  // namespace

HRESULT VRKPolyRingOperatorImpl::ComputeWedges(const VRKPolyRingDecomposition& decomposition, int side,
                                               VRKPolyRingDecomposition& wedges) {
  const int vertex = decomposition.vertex;
  wedges.vertex = vertex;
  if (side != 0 && side != 1) return S_OK;
  const auto write = [](const char* text) {
    WriteToStandardOutput(std::string("VRKPolyRingOperatorImpl::ComputeWedges") + text);
  };
  for (const Part& fan : decomposition.parts) {
    if (fan.empty() || fan.front().type != 1) {
      write(" : can not find ref vertex for this ring");
      m_Run.ReportError(kNoKind);
      return E_FAIL;
    }
    if (fan.back().type == 1 && !m_Mesh.IsBoundaryVertex(vertex))  // an edge has more than two triangles
      write("::compare::operator () : bad ring configuration");
    // Side 0 keeps the neighbours for which IsLower(vertex, neighbour) is true, side 1 the rest.
    std::vector<Part> runs = FindRuns(fan, [&](const VRKPolyRingDecomposition::AroundElem_t& neighbour) {
      return IsLower(vertex, neighbour.index) == (side == 0);
    });
    std::move(runs.begin(), runs.end(), std::back_inserter(wedges.parts));
  }
  return S_OK;
}

// A run cut from a fan keeps its outer links, so it counts as border only when it reaches an open
// end of that fan.
bool VRKPolyRingDecomposition::IsBoundaryVertex(const Part_t& part) {
  return !part.empty() && part.front().type == 1 && part.back().type == 1 &&
         (!part.front().previous || !part.back().next);
}

// A run that leaves out some neighbour ends with a neighbour, so it fails on the type before any
// link is compared.
bool VRKPolyRingDecomposition::IsFullVertex(const Part_t& part) {
  return !part.empty() && part.back().type != 1 && part.back().next == part.front().AsLink();
}

bool VRKPolyRingDecomposition::IsRingPartCyclic(const Part_t& part) {
  return !part.empty() && part.front().type == 1 && part.back().type == 0 &&
         part.front().previous == part.back().AsLink() && part.back().next == part.front().AsLink();
}
