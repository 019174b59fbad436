/*
 * Averages the lengths of a mesh's edges and caps the result by its box: on a cube of side 10 the
 * cap, 0.173, wins.
 */
#include "kernels/default_sag.h"

#include "mesh_tools/checks.h"

double EstimateSag(const VRKIPolyMesh& mesh) {
  const std::vector<std::array<int, 2>> edges = VRKPolyBarsExtractor::Run(mesh);
  double length = 0;
  for (const auto& [a, b] : edges) length += mesh.GetVertexPosition(a).DistanceTo(mesh.GetVertexPosition(b));
  return std::min(length / static_cast<double>(edges.size()) / 10, mesh.GetBoundingBox().GetDiagonal() / 100);
}
