#pragma once

#include <vector>

#include "mesh/mesh.h"

// A piece of a terrain, and what its triangles are to the whole. Triangles without width are walls or seams;
// what was written with few digits has some width, and may become a wall in rounded_walls.h.
struct TerrainPiece {
  enum class Kind : char {
    None,     // an underside, as the floor of a house, or the back of a face that runs both ways round
    Surface,  // ground or roof
    Seam,     // without width, as along a straight border whose points were rounded
    Wall,     // upright
  };

  const VRKIPolyMesh& mesh;
  std::vector<Kind> kinds;  // by triangle
  std::vector<int> bodies;  // by triangle: the connected part of its mesh, by a number that no other one has
  std::vector<int> narrow;  // triangles that, seen from above, are no wider than points may lie apart
  std::vector<int> turned;  // those of them that have a width, but run the other way round than their body

  // Of ground, roofs and walls the lowest triangle across each side, 0 where there is none.
  std::array<int, 3> GetNeighbors(int triangle) const;
};

// Points on common borders lie up to `reach` apart, and surfaces that lie nearer than `hair` are one.
std::vector<TerrainPiece> MakePieces(const std::vector<const VRKIPolyMesh*>& meshes, double reach,
                                     double hair);
