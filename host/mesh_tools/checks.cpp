/*
 * Checks meshes for closedness, consistent orientation and defects, and turns triangles where
 * asked. The checks read the mesh through its side neighbours and edge lists; both repairs go
 * through SetTriangle, so triangle numbers stay. Orientation is compared only across edges with
 * exactly two triangles, since a larger group has no single opposite partner.
 */
#include "mesh_tools/checks.h"

#include <algorithm>

#include "mesh/facet_geometry.h"

// An edge with three triangles counts as closed here, because only a missing neighbour is looked
// for. A mesh without triangles is not closed.
bool VRKPolyMeshOpenOrCloseChecker::IsMeshClosed(const VRKIPolyMesh& mesh) {
  for (const int t : mesh.GetTriangleIterator())
    for (const int neighbour : mesh.GetTriangleNeighbors(t))
      if (neighbour == 0) return false;
  return mesh.GetNbTriangles() > 0;
}

namespace {

// The triangle across side k when the edge has exactly two, else 0.
int OnlyNeighbour(const VRKIPolyMesh& mesh, int t, int k) {
  const int neighbour = mesh.GetTriangleNeighbors(t)[k];
  if (neighbour == 0) return 0;
  const std::array<int, 3> corners = mesh.GetTriangle(t);
  VRKRawCollint triangles;
  // The neighbour entry names just the lowest other triangle, so the edge's full list is needed to
  // tell two from more.
  mesh.GetEdgeTriangles(corners[k], corners[(k + 1) % 3], triangles);
  return triangles.Size() == 2 ? neighbour : 0;
}

// The neighbour runs along side k of t in the same direction as t.
bool IsTurnedAgainst(const VRKIPolyMesh& mesh, int t, int k, int neighbour) {
  const std::array<int, 3> corners = mesh.GetTriangle(t), there = mesh.GetTriangle(neighbour);
  // For t = (1, 2, 3) and side 0, a neighbour (1, 2, 4) also runs from 1 to 2 and gives true; (2,
  // 1, 4) gives false.
  for (int j = 0; j < 3; ++j)
    if (there[j] == corners[k]) return there[(j + 1) % 3] == corners[(k + 1) % 3];
  return false;
}

}  // namespace

int VRKPolyMeshConsistentOrientationChecker::Check(const VRKIPolyMesh& mesh) {
  for (const int t : mesh.GetTriangleIterator())
    for (int k = 0; k < 3; ++k) {
      const int neighbour = mesh.GetTriangleNeighbors(t)[k];
      // Looking only at higher numbers tests a pair once, and the edge list is fetched last, for
      // pairs already found to disagree.
      if (neighbour > t && IsTurnedAgainst(mesh, t, k, neighbour) && OnlyNeighbour(mesh, t, k) != 0) return 1;
    }
  return 0;
}

// Spreads from a start triangle over its connected patch and decides for each triangle whether it
// turns. The mesh is edited only after all patches are decided, so a failure leaves it untouched.
HRESULT VRKPolyMeshConsistentOrientationChecker::MakeConsistent(VRKIPolyMesh& mesh) {
  enum Turn : char { Unknown, Kept, Turned };
  std::vector<Turn> turns(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1, Unknown);
  std::vector<int> queue;
  for (const int start : mesh.GetTriangleIterator()) {
    if (turns[start] != Unknown) continue;
    turns[start] = Kept;
    queue.assign(1, start);
    // Areas 5 kept and 3 turned give kept = 2 and whole = 8.
    double kept = 0, whole = 0;  // area; the former less that which turns
    for (std::size_t i = 0; i < queue.size(); ++i) {
      const int t = queue[i];
      double area = 0;
      VRKFacetNormal(mesh.GetTrianglePositions(t), &area);
      kept += turns[t] == Kept ? area : -area;
      whole += area;
      for (int k = 0; k < 3; ++k) {
        const int neighbour = OnlyNeighbour(mesh, t, k);
        if (neighbour == 0) continue;
        const bool turnsWithT = !IsTurnedAgainst(mesh, t, k, neighbour);
        // A neighbour that agrees with t shares its fate, one that disagrees gets the opposite: if
        // t is turned and the neighbour runs against it, the neighbour is kept.
        const Turn wanted = turnsWithT == (turns[t] == Kept) ? Kept : Turned;
        if (turns[neighbour] == Unknown) {
          turns[neighbour] = wanted;
          queue.push_back(neighbour);
        } else if (turns[neighbour] != wanted) {
          // Two paths demand opposite turns of one triangle, as on a Möbius strip, so no
          // consistent orientation exists.
          return E_FAIL;
        }
      }
    }
    // Flipping the decision for the whole patch keeps its triangles consistent with each other;
    // the queue still holds exactly that patch.
    if (VRKMostFacesAgainst(kept, whole))
      for (const int t : queue) turns[t] = turns[t] == Kept ? Turned : Kept;
  }
  for (std::size_t t = 1; t < turns.size(); ++t)
    if (turns[t] == Turned) {
      const auto [a, b, c] = mesh.GetTriangle(static_cast<int>(t));
      mesh.SetTriangle(static_cast<int>(t), a, c, b);
    }
  return S_OK;
}

// Only the sign of the summed z matters, so doubled areas will do. Single triangles may face down,
// and an empty terrain counts as up.
bool VRKPolyTerrainFacing::IsUp(const VRKIPolyMesh& terrain) {
  double area = 0;
  for (const int t : terrain.GetTriangleIterator())
    area += VRKFacetDoubledArea(terrain.GetTrianglePositions(t)).z;
  return area >= 0;
}

void VRKPolyTerrainFacing::TurnUp(VRKIPolyMesh& terrain) {
  if (IsUp(terrain)) return;
  for (const int t : terrain.GetTriangleIterator()) {
    const auto [a, b, c] = terrain.GetTriangle(t);
    terrain.SetTriangle(t, b, a, c);
  }
}

VRKPolyMeshChecker VRKPolyMeshChecker::Run(const VRKIPolyMesh& mesh) {
  VRKPolyMeshChecker defects;
  for (const int t : mesh.GetTriangleIterator())
    if (VRKFacetNormal(mesh.GetTrianglePositions(t)) == VRKMathVector{}) ++defects.nbBadTriangles;
  VRKRawCollint triangles;
  for (const auto& [a, b] : VRKPolyBarsExtractor::Run(mesh)) {
    if (mesh.GetVertexPosition(a) == mesh.GetVertexPosition(b)) ++defects.nbDegenerateBars;
    mesh.GetEdgeTriangles(a, b, triangles);
    if (triangles.Size() > 2) ++defects.nbNonManifoldBars;
  }
  for (const int v : mesh.GetVertexIterator())
    if (!mesh.CheckVertex(v)) ++defects.nbNonManifoldVertices;
  return defects;
}

// An edge is met from both ends and kept from the lower one: triangle (1, 2, 3) gives {1, 2}, {1,
// 3}, {2, 3}.
std::vector<std::array<int, 2>> VRKPolyBarsExtractor::Run(const VRKIPolyMesh& mesh) {
  std::vector<std::array<int, 2>> bars;
  VRKRawCollint neighbours;
  for (const int v : mesh.GetVertexIterator()) {
    mesh.GetVertexNeighborsOfVertex(v, neighbours);
    for (const int w : neighbours)
      if (w > v) bars.push_back({v, w});
  }
  return bars;
}
