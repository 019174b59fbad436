/*
 * Finds the point of a mesh closest to a given one through a search tree that the caller keeps
 * between calls, then picks the corner of the hit triangle nearest to it.
 */
#include "fillet_sections/mesh_projection.h"

MeshProjection ProjectPointOnPolyMesh(const VRKIPolyMesh& mesh, const VRKMathPoint& point,
                                      std::unique_ptr<VRKPolyTriangleTree>& ioTree) {
  if (!ioTree || !ioTree->IsFor(mesh)) ioTree = std::make_unique<VRKPolyTriangleTree>(mesh);
  const VRKPolyTriangleTree::Closest closest = ioTree->GetClosest(point);
  MeshProjection projection{0, closest.triangle, closest.point};
  double nearest = VRKMathInfinite;
  for (const int v : mesh.GetTriangle(closest.triangle)) {
    const double distance = mesh.GetVertexPosition(v).SquareDistanceTo(closest.point);
    // Of equally near corners the first one stays.
    if (distance >= nearest) continue;
    nearest = distance;
    projection.vertex = v;
  }
  return projection;
}
