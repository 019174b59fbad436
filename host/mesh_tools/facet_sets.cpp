/*
 * Answers small geometric questions about sets of triangles, such as their vertices, boxes and
 * mean plane, and finds the triangle on one side of an edge. The functions keep no state.
 * GetMeanPlane passes its triangles through GetVerticesOfFacets and GetPositions, so a vertex
 * shared by several triangles weighs no more than another.
 */
#include "mesh_tools/facet_sets.h"

#include "math/inertial_frame.h"
#include "mesh/facet_geometry.h"
#include "system/number_set.h"

VRKRawCollint GetVerticesOfFacets(const VRKIPolyMesh& mesh, const VRKRawCollint& facets) {
  VRKRawCollint vertices;
  // Tells new vertices from met ones: triangles 1 2 3 and 3 2 4 give 1, 2, 3, 4.
  VRKNumberSet isMet;
  for (const int facet : facets)
    for (const int vertex : mesh.GetTriangle(facet))
      if (isMet.Insert(vertex)) vertices.Append(vertex);
  return vertices;
}

std::vector<VRKMathPoint> GetPositions(const VRKIPolyMesh& mesh, const VRKRawCollint& vertices) {
  std::vector<VRKMathPoint> positions;
  positions.reserve(static_cast<std::size_t>(vertices.Size()));
  for (const int vertex : vertices) positions.push_back(mesh.GetVertexPosition(vertex));
  return positions;
}

VRKMathBox GetBoxOfFacets(const VRKIPolyMesh& mesh, std::span<const int> facets) {
  VRKMathBox box;
  for (const int facet : facets)
    for (const VRKMathPoint& p : mesh.GetTrianglePositions(facet)) box.AddInside(p);
  return box;
}

VRKMathBox GetBoxOfFacets(const VRKIPolyMesh& mesh) {
  VRKMathBox box;
  for (const int facet : mesh.GetTriangleIterator())
    for (const VRKMathPoint& p : mesh.GetTrianglePositions(facet)) box.AddInside(p);
  return box;
}

VRKMathBox GetBoxOfPoints(std::span<const VRKMathPoint> points) {
  VRKMathBox box;
  for (const VRKMathPoint& p : points) box.AddInside(p);
  return box;
}

VRKMathPoint GetMeanPoint(std::span<const VRKMathPoint> points) {
  if (points.empty()) return {};
  VRKMathVector sum;
  // Offsets from the first point keep the sum small far from the origin: 1000001 and 1000003 add
  // up to 2, and the mean is 1000001 + 1.
  for (const VRKMathPoint& p : points) sum += p - points.front();
  return points.front() + sum / static_cast<double>(points.size());
}

std::optional<VRKMathPlane> GetMeanPlane(const VRKIPolyMesh& mesh, const VRKRawCollint& facets,
                                         const VRKMathVector& side) {
  const auto frame = InertialFrame_P(GetPositions(mesh, GetVerticesOfFacets(mesh, facets)));
  // Written as a negation so that a variance that is not a number is turned away too.
  if (!frame || !(frame->variances[1] > 0)) return std::nullopt;
  const auto& [first, second, normal] = frame->axes;
  return VRKMathPlane(frame->centroid, first, Dot(normal, side) < 0 ? -second : second);
}

int getEdgeRightTriangle(const VRKIPolyMesh& mesh, int a, int b) {
  VRKRawCollint triangles;
  mesh.GetEdgeTriangles(a, b, triangles);
  for (const int t : triangles) {
    const std::array<int, 3> corners = mesh.GetTriangle(t);
    // The corner before a must be b: in corners 7 4 9 with a = 4, place (1 + 2) % 3 = 0 holds 7,
    // so the triangle runs from 7 to 4.
    if (corners[(VRKFacetCorner(corners, a) + 2) % 3] == b) return t;
  }
  return 0;
}
