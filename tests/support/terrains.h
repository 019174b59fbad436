#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "support/shapes.h"

// Height fields on a square grid from (0, 0), triangles counter-clockwise seen from above.
namespace support {

enum class Diagonals { OneWay, Alternating };  // all from low to high corner, or in a chequerboard

Shape Terrain(int cellsX, int cellsY, double spacing, const std::function<double(double, double)>& height,
              Diagonals diagonals = Diagonals::OneWay);
// Independent random heights from 0 to `relief`: as many pits and peaks as a terrain can have.
Shape RandomTerrain(int cells, double spacing, double relief, std::uint32_t seed);
// Hills of several sizes, as a natural landscape has them.
Shape HillyTerrain(int cells, double spacing, double relief, std::uint32_t seed);
// The same with heights in whole steps: level areas of all shapes.
Shape PlateauTerrain(int cells, double spacing, double relief, double step, std::uint32_t seed);
// A terrain of cells × cells on which the cells from one row and column to another stand as a block with a
// level top, or lie as a pit. Its walls are exactly vertical.
Shape WithBlock(Shape terrain, int cells, int from, int to, double top);
// Hangs a triangle from every edge of the border down to a vertex of its own, twice the terrain's diagonal
// below the lowest ground: where pits spill over, water leaves the terrain there and nowhere else.
void AddOutlets(VRKIPolyMesh& terrain);
// Houses side by side, or pits: each cell of a grid of unit squares is level, and the walls between them are
// exactly vertical. Two cells that meet at a corner only may not both be higher than the others there.
Shape Blocks(int cellsX, int cellsY, const std::function<int(int, int)>& height);

// What the examples work on: the mesh of an OBJ file, or hills when no path is given. Throws
// std::runtime_error for a closed mesh.
VRKPolyPtr<VRKIPolyMesh> ReadTerrain(const std::string& path);

}  // namespace support
