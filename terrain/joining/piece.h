#pragma once

#include <vector>

#include "mesh/mesh.h"

// A piece of a terrain, and what its triangles are to the whole.
struct TerrainPiece {
  enum class Kind : char {
    None,     // the underside of a closed body, as the floor of a house
    Surface,  // ground or roof
    Seam,     // without width, as along a straight border whose points were rounded
    Wall,     // upright
  };

  const VRKIPolyMesh& mesh;
  std::vector<Kind> kinds;  // by triangle
};

// Points on common borders lie up to `reach` apart.
std::vector<TerrainPiece> MakePieces(const std::vector<const VRKIPolyMesh*>& meshes, double reach);
