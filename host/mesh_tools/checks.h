#pragma once

#include <array>
#include <vector>

#include "../mesh/mesh.h"

struct VRK_EXPORT VRKPolyMeshOpenOrCloseChecker {
  static bool IsMeshClosed(
      const VRKIPolyMesh& mesh);  // every side has another triangle; an empty mesh is not closed
};

struct VRK_EXPORT VRKPolyMeshConsistentOrientationChecker {
  // 0 = neighbours run along their common edge in opposite directions; edges with exactly two triangles
  // count.
  static int Check(const VRKIPolyMesh& mesh);
  // Turns triangles so that each connected part runs like most of its area, or like its lowest triangle where
  // halves were mirrored. E_FAIL when that cannot be (a one-sided surface).
  static HRESULT MakeConsistent(VRKIPolyMesh& mesh);
};

// Which way the triangles of a terrain run, seen from above: counter-clockwise (up) by most of the area.
struct VRK_EXPORT VRKPolyTerrainFacing {
  static bool IsUp(const VRKIPolyMesh& terrain);
  static void TurnUp(VRKIPolyMesh& terrain);  // all triangles over, unless it is
};

// Defects of a mesh, for tests and failure messages.
struct VRK_EXPORT VRKPolyMeshChecker {
  int nbBadTriangles = 0;         // zero area
  int nbDegenerateBars = 0;       // both ends at one place
  int nbNonManifoldBars = 0;      // more than two triangles
  int nbNonManifoldVertices = 0;  // more than one fan
  static VRKPolyMeshChecker Run(const VRKIPolyMesh& mesh);
};

struct VRK_EXPORT VRKPolyBarsExtractor {
  static std::vector<std::array<int, 2>> Run(
      const VRKIPolyMesh& mesh);  // each edge once, smaller vertex first, increasing
};
