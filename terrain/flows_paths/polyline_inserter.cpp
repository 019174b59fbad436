// The run as a list of its steps, and where points lie on the terrain.
#include "flows_paths/polyline_inserter.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "blocks/extra_triangles.h"
#include "blocks/sliver_repair.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/checks.h"
#include "system/number_set.h"

using Inserter = VRKPolyPolylineMeshInserterOperatorImpl;

namespace {

constexpr double kAreaEpsilon = 1e-7;  // doubled area by squared side: flatter triangles hold no point

}  // namespace

std::unique_ptr<VRKPolyPolylineMeshInserterOperator> VRKPolyPolylineMeshInserterOperator::CreateInstance(
    VRKIPolyMesh& terrain, const VRKTolerance& tolerance) {
  return std::make_unique<Inserter>(terrain, tolerance);
}

HRESULT Inserter::Run(const std::vector<VRKMathPoint2D>& polyline, std::vector<int>& vertices) {
  if (polyline.empty()) return S_OK;
  if (Insert(polyline) < 0) return E_FAIL;
  const auto inPlan = [&](int v) {
    const VRKMathPoint p = m_Mesh.GetVertexPosition(v);
    return VRKMathPoint2D{p.x, p.y};
  };
  std::vector<int> all(static_cast<std::size_t>(m_Mesh.GetNbVertices()));
  std::iota(all.begin(), all.end(), 1);
  std::sort(all.begin(), all.end(),
            [&](int a, int b) { return std::pair(inPlan(a), a) < std::pair(inPlan(b), b); });
  vertices.insert(vertices.end(), all.begin(), all.end());
  return S_OK;
}

// Triangles and points that the terrain has twice may be in the way: then it is tried without them. Only that
// needs a copy of the terrain, which costs more than a line. Points are not merged beside such triangles, and
// merging them makes others.
HRESULT Inserter::Insert(const std::vector<VRKMathPoint2D>& polyline) {
  const auto isFinite = [](const VRKMathPoint2D& p) { return std::isfinite(p.x) && std::isfinite(p.y); };
  if (!std::all_of(polyline.begin(), polyline.end(), isFinite)) return E_FAIL;
  VRKMathBox2D box;
  for (const VRKMathPoint2D& p : polyline) box.AddInside(p);
  TrianglesByPixel pixels(m_Mesh, box, m_Tolerance);
  if (!HasExtraTriangles(polyline, pixels) && TryToInsert(polyline, std::move(pixels)) >= 0) return S_OK;

  const VRKPolyPtr<VRKIPolyMesh> former = VRKPolyMeshCopier::Copy(m_Mesh);
  const std::uint64_t stamp = m_Mesh.GetStamp();
  const auto tryWithoutExtra = [&] {
    RemoveExtraTriangles(m_Mesh);
    return m_Mesh.GetStamp() != stamp &&
           TryToInsert(polyline, TrianglesByPixel(m_Mesh, box, m_Tolerance)) >= 0;
  };
  if (tryWithoutExtra() || (MergeDoubledPoints(m_Mesh) && tryWithoutExtra())) return S_OK;
  if (m_Mesh.GetStamp() != stamp) VRKPolyMeshCopier::Swap(m_Mesh, *former);
  return E_FAIL;
}

// Where the polyline runs.
bool Inserter::HasExtraTriangles(const std::vector<VRKMathPoint2D>& polyline,
                                 TrianglesByPixel& pixels) const {
  bool hasExtra = false;
  VRKNumberSet seen;  // many points may lie among the same thousands of triangles
  for (std::size_t i = 0; i < polyline.size(); ++i)
    pixels.ForEachTriangleAlong(polyline[i > 0 ? i - 1 : 0], polyline[i], [&](int t) {
      hasExtra = hasExtra || (seen.Insert(t) && IsExtraTriangle(m_Mesh, t));
    });
  return hasExtra;
}

HRESULT Inserter::TryToInsert(const std::vector<VRKMathPoint2D>& polyline, TrianglesByPixel pixels) {
  m_Nodes.clear();
  m_VertexNodes.RemoveAll();
  m_EdgeNodes.clear();
  m_InnerNodes.RemoveAll();
  m_Current = -1;
  m_Pieces.clear();
  m_Divided.clear();
  m_VerticesOnPolyline.clear();
  m_IsClockwise = !VRKPolyTerrainFacing::IsUp(m_Mesh);
  m_Rounding = pixels.GetRounding();
  for (std::size_t i = 0; i < polyline.size(); ++i) {
    const Target_t target{polyline[i], LocatePoint(polyline[i], pixels)};
    if (i == 0)
      StartAt(target.node);
    else if (FollowSegment(polyline[i - 1], target, pixels) < 0)
      return E_FAIL;
  }
  if (m_Pieces.empty() || ProceedTriangles() < 0) return E_FAIL;
  ReplaceTriangles();
  return S_OK;
}

// At the foot of a vertical wall: what drains to its outline comes from the ground, too. −1 off the terrain.
int Inserter::LocatePoint(const VRKMathPoint2D& p, const TrianglesByPixel& pixels) {
  const auto place = [&](int t) -> std::optional<VRKMathPoint> {
    const std::optional<Node_t> placed = ClassifyPointInTriangle(p, t);
    return placed ? std::optional(placed->position) : std::nullopt;
  };
  const int triangle = pixels.FindTriangle({p.x, p.y, pixels.GetLowestHeight()}, place);
  return triangle != 0 ? GetNodeAt(p, triangle) : -1;
}

// −1 when the triangle does not hold the point.
int Inserter::GetNodeAt(const VRKMathPoint2D& p, int triangle) {
  const std::optional<Node_t> placed = ClassifyPointInTriangle(p, triangle);
  if (!placed) return -1;
  const auto& [position, location, vertex] = *placed;
  if (location.kind == PointLocation_t::OnVertex) return GetNodeOnVertex(location.first);
  if (location.kind == PointLocation_t::OnEdge)
    return GetNodeOnEdge(location.first, location.second, location.weight);
  return GetNodeInTriangle(triangle, position);
}

// Of the corners at a point, seen from above: negative outside. None on a triangle that is too thin.
std::optional<std::array<double, 3>> Inserter::GetWeights(const VRKMathPoint2D& p, int triangle) const {
  const std::array<VRKMathPoint, 3> positions = m_Mesh.GetTrianglePositions(triangle);
  std::array<VRKMathVector2D, 3> toCorner;
  for (int k = 0; k < 3; ++k) toCorner[k] = {positions[k].x - p.x, positions[k].y - p.y};
  const VRKMathVector2D u = toCorner[1] - toCorner[0], v = toCorner[2] - toCorner[0], w = v - u;
  const double area = Cross(u, v);
  if (!(std::abs(area) > kAreaEpsilon * std::max({Dot(u, u), Dot(v, v), Dot(w, w)}))) return {};

  std::array<double, 3> weights;
  for (int k = 0; k < 3; ++k) weights[k] = Cross(toCorner[(k + 1) % 3], toCorner[(k + 2) % 3]) / area;
  return weights;
}

std::optional<Inserter::Node_t> Inserter::ClassifyPointInTriangle(const VRKMathPoint2D& p,
                                                                  int triangle) const {
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  const std::array<VRKMathPoint, 3> positions = m_Mesh.GetTrianglePositions(triangle);
  const std::optional<std::array<double, 3>> found = GetWeights(p, triangle);
  if (!found) return {};
  const std::array<double, 3>& weights = *found;
  if (!(std::min({weights[0], weights[1], weights[2]}) >= -kBarycentricEpsilon)) return {};
  for (int k = 0; k < 3; ++k)
    if (std::abs(weights[k] - 1) < kBarycentricEpsilon)
      return Node_t{positions[k], {PointLocation_t::OnVertex, corners[k]}};
  for (int k = 0; k < 3; ++k)
    if (std::abs(weights[k]) < kBarycentricEpsilon) {
      const int i = (k + 1) % 3, j = (k + 2) % 3;
      const double weight = weights[i] / (weights[i] + weights[j]);
      return Node_t{Lerp(positions[j], positions[i], weight),
                    {PointLocation_t::OnEdge, corners[i], corners[j], weight}};
    }
  const double z = weights[0] * positions[0].z + weights[1] * positions[1].z + weights[2] * positions[2].z;
  const auto [lowest, highest] = std::minmax({positions[0].z, positions[1].z, positions[2].z});
  return Node_t{{p.x, p.y, std::clamp(z, lowest, highest)}, {PointLocation_t::InTriangle, triangle}};
}

// Never higher or lower than both ends: on level ground the last digit would make a pit.
VRKMathPoint Inserter::GetPointBetween(const VRKMathPoint& a, const VRKMathPoint& b, double t) {
  VRKMathPoint p = Lerp(a, b, t);
  p.z = std::clamp(p.z, std::min(a.z, b.z), std::max(a.z, b.z));
  return p;
}

int Inserter::AddNode(const VRKMathPoint& position, const PointLocation_t& location) {
  m_Nodes.push_back({position, location});
  return static_cast<int>(m_Nodes.size()) - 1;
}

int Inserter::GetNodeOnVertex(int vertex) {
  if (const int node = m_VertexNodes.Locate(vertex)) return node - 1;
  const int node = AddNode(m_Mesh.GetVertexPosition(vertex), {PointLocation_t::OnVertex, vertex});
  m_Nodes[node].vertex = vertex;
  m_VertexNodes.Insert(vertex, node + 1);
  return node;
}

// An end of the edge, or the node that already stands there, when it is near enough.
int Inserter::GetNodeOnEdge(int a, int b, double weight) {
  if (a > b) {
    std::swap(a, b);
    weight = 1 - weight;
  }
  if (!(weight > kBarycentricEpsilon)) return GetNodeOnVertex(b);
  if (!(weight < 1 - kBarycentricEpsilon)) return GetNodeOnVertex(a);
  std::map<double, int>& nodes = m_EdgeNodes[{a, b}];
  const auto near = nodes.upper_bound(weight - kBarycentricEpsilon);
  if (near != nodes.end() && near->first < weight + kBarycentricEpsilon) return near->second;
  const VRKMathPoint position =
      GetPointBetween(m_Mesh.GetVertexPosition(b), m_Mesh.GetVertexPosition(a), weight);
  return nodes[weight] = AddNode(position, {PointLocation_t::OnEdge, a, b, weight});
}

// Nodes nearer to each other than rounding would leave triangles without area: they are one.
int Inserter::GetNodeInTriangle(int triangle, const VRKMathPoint& position) {
  const auto [a, b, c] = m_Mesh.GetTrianglePositions(triangle);
  const double cell = 1e-10 * std::max(a.DistanceTo(b), a.DistanceTo(c)) + 4e-15 * std::hypot(a.x, a.y);
  const std::int64_t x = std::llround((position.x - a.x) / cell), y = std::llround((position.y - a.y) / cell);
  for (const int right : {0, -1, 1})
    for (const int up : {0, -1, 1})
      if (const int node = m_InnerNodes.Locate({triangle, x + right, y + up})) return node - 1;
  const int node = AddNode(position, {PointLocation_t::InTriangle, triangle});
  m_InnerNodes.Insert({triangle, x, y}, node + 1);
  m_Divided[triangle].inner.push_back(node);
  return node;
}
