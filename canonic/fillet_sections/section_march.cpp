/*
 * Cuts a mesh with a plane by spreading from triangle to triangle. Run queues the triangles round
 * a vertex; Cross turns each queued one into at most one segment and queues those that the cut
 * enters next, until none is left. Segments come in the order of this spread, not along the
 * section, and the next Run overwrites them. Their points are places on vertices or edges, which
 * GetPosition later turns into coordinates with normals that GetNormal caches even though it is
 * const.
 */
#include "fillet_sections/section_march.h"

#include <algorithm>

#include "fillet_sections/vertex_normals.h"
#include "kernels/sample.h"
#include "math/curved_facets.h"
#include "mesh_tools/triangle_walk.h"

SectionMarch::SectionMarch(const VRKIPolyMesh& mesh, Normals normals)
    : m_Mesh(&mesh),
      m_SmallestHeight(1e-9 * mesh.GetBoundingBox().GetDiagonal()),
      m_LastRun(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1) {
  // Here m_ShortestEdges stays empty, which GetHeight takes as the sign to snap by the smallest
  // height alone.
  if (normals == Normals::OfAllTriangles) {
    m_Normals = std::make_shared<const std::vector<VRKMathVector>>(ComputeVertexNormals(mesh));
    return;
  }
  MeasureShortestEdges();
  std::vector<Facet> facets(m_LastRun.size());
  const VRKPolyGeoUtil geometry(mesh);
  VRKParallelFor(1, static_cast<int>(facets.size()), [&](int t) {
    facets[t] = {geometry.GetTriangleNormal(t), geometry.GetAngles(t)};
  });
  m_Facets = std::make_shared<const std::vector<Facet>>(std::move(facets));
  // Each entry starts with reference 0, which matches no triangle as their numbers start at 1.
  m_SmoothNormals.resize(m_ShortestEdges.size());
}

void SectionMarch::MeasureShortestEdges() {
  m_ShortestEdges.assign(static_cast<std::size_t>(m_Mesh->GetMaxVertexIndex()) + 1, VRKMathInfinite);
  for (const int t : m_Mesh->GetTriangleIterator()) {
    const std::array<int, 3> corners = m_Mesh->GetTriangle(t);
    for (int k = 0; k < 3; ++k) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      const double length = m_Mesh->GetVertexPosition(a).DistanceTo(m_Mesh->GetVertexPosition(b));
      for (const int v : {a, b}) m_ShortestEdges[v] = std::min(m_ShortestEdges[v], length);
    }
  }
}

// The first neighbour inside the region is the reference. The cached normal holds while that
// triangle stays the same, so a change of region needs no reset. Without such a neighbour the
// result is the zero vector.
VRKMathVector SectionMarch::GetNormal(int vertex) const {
  if (m_Normals) return (*m_Normals)[vertex];
  const std::span<const int> triangles = m_Mesh->GetFacetNeighborsOfVertex(vertex);
  const auto inside = std::find_if(triangles.begin(), triangles.end(), [&](int t) { return IsInside(t); });
  if (inside == triangles.end()) return {};
  auto& [reference, normal] = m_SmoothNormals[vertex];
  if (reference == *inside) return normal;
  static const double smallestCosine = std::cos(kSmoothAngle);
  constexpr std::size_t kMostTriangles = 100;  // the tip of a fan is on the edge of all of its triangles
  VRKMathVector sum;
  for (const int t : TakeAtMost(kMostTriangles, triangles)) {
    const Facet& facet = (*m_Facets)[t];
    // Weighting by corner angle makes the result independent of how a flat face is split: two
    // corners of 45 degrees count as much as one of 90.
    if (Dot(facet.normal, (*m_Facets)[*inside].normal) > smallestCosine)
      sum += facet.angles[VRKFacetCorner(m_Mesh->GetTriangle(t), vertex)] * facet.normal;
  }
  reference = *inside;
  return normal = sum.Normalized();
}

double SectionMarch::GetHeight(const VRKMathPlane& plane, int vertex) const {
  const double height = plane.GetHeight(m_Mesh->GetVertexPosition(vertex));
  const double smallest = m_ShortestEdges.empty()
                              ? m_SmallestHeight
                              : std::max(m_SmallestHeight, m_Snapping * m_ShortestEdges[vertex]);
  // Exactly 0, since Cross compares with it. With a share of 0.001 and a shortest edge of 2,
  // heights below 0.002 become 0.
  return std::abs(height) < smallest ? 0 : height;
}

const std::vector<SectionSegment>& SectionMarch::Run(const VRKMathPlane& plane, int vertex) {
  ++m_NbRuns;
  m_Segments.clear();
  m_Queue.clear();
  // Tested only between runs: with a limit of 1000 and runs of 600 triangles, the second still
  // finishes and the third comes out empty.
  if (m_NbTrianglesLeft < 0) return m_Segments;
  QueueAround(vertex);
  const VRKMathPoint start = m_Mesh->GetVertexPosition(vertex);
  // By index, because Cross appends to the queue during the loop.
  for (std::size_t i = 0; i < m_Queue.size(); ++i) {
    Cross(m_Queue[i], plane);
    if (m_Segments.empty()) continue;
    const int last = m_Segments.back()[0].place.first;
    if (start.SquareDistanceTo(m_Mesh->GetVertexPosition(last)) <= m_SquareReach) continue;
    m_Segments.clear();
    break;
  }
  m_NbTrianglesLeft -= std::ssize(m_Queue);
  return m_Segments;
}

void SectionMarch::Queue(int t) {
  if (m_LastRun[t] == m_NbRuns || !IsInside(t)) return;
  // Marked when queued, not when crossed, so that no triangle enters twice; a new run number makes
  // old marks stale without clearing them.
  m_LastRun[t] = m_NbRuns;
  m_Queue.push_back(t);
}

void SectionMarch::QueueAround(int vertex) {
  for (const int t : m_Mesh->GetFacetNeighborsOfVertex(vertex)) Queue(t);
}

namespace {

// From the lower-numbered end, so that both triangles of an edge get the same point; so near to an end that
// it is that vertex.
SectionPoint CrossEdge(int a, int b, double heightA, double heightB) {
  if (a > b) return CrossEdge(b, a, heightB, heightA);
  const double t = heightA / (heightA - heightB);
  if (t < 0.0001) return {{a, 0}};
  if (t > 0.9999) return {{b, 0}};
  return {{a, b}, t};
}

}  // namespace

// A triangle is crossed from a vertex or edge to another one. Of a triangle that lies in the plane nothing is
// taken: the edges of those beside it do.
void SectionMarch::Cross(int t, const VRKMathPlane& plane) {
  const std::array<int, 3> corners = m_Mesh->GetTriangle(t);
  std::array<double, 3> heights;
  for (int k = 0; k < 3; ++k) heights[k] = GetHeight(plane, corners[k]);
  const auto [lowest, highest] = std::minmax_element(heights.begin(), heights.end());
  const auto nbInPlane = std::count(heights.begin(), heights.end(), 0.0);
  // Heights 0, 2, 5 only touch the plane and stop here; 0, 0, 5 go on and give the edge between
  // the zeros.
  if (nbInPlane < 2 && (*lowest >= 0 || *highest <= 0)) return;

  SectionSegment segment;
  std::size_t nbPoints = 0;
  for (int k = 0; k < 3; ++k) {
    const int next = (k + 1) % 3;
    if (heights[k] == 0) {
      // Three corners in the plane would overrun the two places of a segment, yet their neighbours
      // must still be queued.
      if (nbInPlane < 3) segment[nbPoints++] = {{corners[k], 0}};
      QueueAround(corners[k]);
    } else if (heights[k] * heights[next] < 0) {
      segment[nbPoints++] = CrossEdge(corners[k], corners[next], heights[k], heights[next]);
      for (const int across : VRKTrianglesBeside(*m_Mesh, t, k)) Queue(across);
    }
  }
  // Near a corner both crossings may snap to the same vertex, which leaves no length. An edge in
  // the plane can come twice, once from each triangle beside it.
  if (nbPoints == 2 && segment[0].place != segment[1].place) m_Segments.push_back(segment);
}

// Smooth normals depend on the region, so ask while the one used for the run is still set.
VRKMathPoint SectionMarch::GetPosition(const SectionPoint& point) const {
  const auto [a, b] = point.place;
  const VRKMathPoint p = m_Mesh->GetVertexPosition(a);
  if (b == 0) return p;
  return VRKPolyMathPNTriangleSurface::EvaluateEdge(p, m_Mesh->GetVertexPosition(b), GetNormal(a),
                                                    GetNormal(b), point.t);
}
