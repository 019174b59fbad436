/*
 * Builds test grounds as shapes: lists of points, and of triangles whose corners are point numbers
 * counted from 1. Terrain lays out a flat grid and lifts its points; the random and hilly grounds
 * hand it a height function, and the plateaus round the finished hills. WithBlock reworks such a
 * grid and relies on its row by row numbering, while Blocks makes points of its own. AddOutlets
 * and ReadTerrain work on the mesh made from a shape.
 */
#include "support/terrains.h"

#include <cmath>
#include <map>
#include <random>
#include <stdexcept>

#include "mesh_tools/checks.h"
#include "support/measures.h"
#include "support/obj_reader.h"

namespace support {

Shape Terrain(int cellsX, int cellsY, double spacing, const std::function<double(double, double)>& height,
              Diagonals diagonals) {
  Shape terrain = Patch(cellsX * spacing, cellsY * spacing, cellsX, cellsY);
  // Calls height once for each point in the order of the list, so RandomTerrain gets the same
  // ground again from the same seed.
  for (VRKMathPoint& p : terrain.points) p.z = height(p.x, p.y);
  if (diagonals == Diagonals::Alternating)
    for (int j = 0; j < cellsY; ++j)
      for (int i = (j + 1) % 2; i < cellsX; i += 2) {
        // Turns the diagonal of cells where i + j is odd: row 0 starts at i = 1, row 1 at i = 0.
        // Triangles a b c and a c d become a b d and b c d, still counter-clockwise. The corners
        // are copied first, as the lines below overwrite them.
        const std::size_t cell = 2 * (static_cast<std::size_t>(j) * cellsX + i);
        const auto [a, b, c] = terrain.triangles[cell];
        const int d = terrain.triangles[cell + 1][2];
        terrain.triangles[cell] = {a, b, d};
        terrain.triangles[cell + 1] = {b, c, d};
      }
  return terrain;
}

Shape RandomTerrain(int cells, double spacing, double relief, std::uint32_t seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> height(0, relief);
  return Terrain(cells, cells, spacing, [&](double, double) { return height(random); });
}

Shape HillyTerrain(int cells, double spacing, double relief, std::uint32_t seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> phase(0, kFullTurn);
  struct Wave {
    double kx, ky, phase, height;
  };
  std::vector<Wave> waves;  // each octave half as long and high as the one before
  const double size = cells * spacing;
  // The shortest wave stays longer than four cells, so that the grid can show it: 40 cells give
  // octaves 1, 2, 4 and 8, as 16 is not below 10. With 4 cells or fewer there is no wave and the
  // ground is level.
  for (double octave = 1, height = relief / 4; octave <= 32 && octave < cells / 4.0; octave *= 2, height /= 2)
    for (int i = 0; i < 4; ++i) {
      const double direction = phase(random), k = kFullTurn * octave / size;
      waves.push_back({k * std::cos(direction), k * std::sin(direction), phase(random), height});
    }
  return Terrain(cells, cells, spacing, [&](double x, double y) {
    double z = 0;
    for (const Wave& wave : waves) z += wave.height * std::sin(wave.kx * x + wave.ky * y + wave.phase);
    return z;
  });
}

Shape PlateauTerrain(int cells, double spacing, double relief, double step, std::uint32_t seed) {
  Shape terrain = HillyTerrain(cells, spacing, relief, seed);
  // std::round takes halves away from zero: with a step of 2, 3 becomes 4 and -3 becomes -4.
  for (VRKMathPoint& p : terrain.points) p.z = step * std::round(p.z / step);
  return terrain;
}

Shape WithBlock(Shape terrain, int cells, int from, int to, double top) {
  // Points go row by row with cells + 1 in a row: for 4 cells the point at i = 1, j = 1 is number
  // 7.
  const auto footAt = [&](int i, int j) { return j * (cells + 1) + i + 1; };
  std::map<int, int> tops;  // by foot
  for (int j = from; j <= to; ++j)
    for (int i = from; i <= to; ++i) {
      const VRKMathPoint foot = terrain.points[static_cast<std::size_t>(footAt(i, j)) - 1];
      terrain.points.push_back({foot.x, foot.y, top});
      tops[footAt(i, j)] = static_cast<int>(terrain.points.size());
    }
  for (int j = from; j < to; ++j)
    for (int i = from; i < to; ++i)
      for (const std::size_t half : {0, 1})
        for (int& corner : terrain.triangles[2 * (static_cast<std::size_t>(j) * cells + i) + half])
          corner = tops.at(corner);
  const auto addWall = [&](int a, int b) {  // counter-clockwise round the block
    terrain.triangles.push_back({tops.at(b), tops.at(a), a});
    terrain.triangles.push_back({tops.at(b), a, b});
  };
  for (int i = from; i < to; ++i) {
    addWall(footAt(i, from), footAt(i + 1, from));
    addWall(footAt(to, i), footAt(to, i + 1));
    addWall(footAt(i + 1, to), footAt(i, to));
    addWall(footAt(from, i + 1), footAt(from, i));
  }
  return terrain;
}

void AddOutlets(VRKIPolyMesh& terrain) {
  // Taken before the first outlet is added, so that outlets do not push the depth further down.
  const VRKMathBox box = terrain.GetBoundingBox();
  for (const int t : terrain.GetTriangleIterator())
    for (int k = 0; k < 3; ++k) {
      if (terrain.GetTriangleNeighbors(t)[k] != 0) continue;
      const int a = terrain.GetTriangle(t)[k], b = terrain.GetTriangle(t)[(k + 1) % 3];
      VRKMathPoint outlet = Lerp(terrain.GetVertexPosition(a), terrain.GetVertexPosition(b), 0.5);
      outlet.z = box.GetLowLimit().z - 2 * box.GetDiagonal();
      terrain.AddTriangle(b, a, terrain.AddVertex(outlet));
    }
}

// height is asked several times for a cell and must answer alike, since the second pass looks up
// vertices that the first one stored.
Shape Blocks(int cellsX, int cellsY, const std::function<int(int, int)>& height) {
  Shape shape;
  std::map<std::array<int, 2>, std::map<int, int>> columns;  // by place: vertices by height
  const auto forEachCell = [&](auto&& body) {
    for (int j = 0; j < cellsY; ++j)
      for (int i = 0; i < cellsX; ++i)
        body(std::array<std::array<int, 2>, 4>{{{i, j}, {i + 1, j}, {i + 1, j + 1}, {i, j + 1}}},
             height(i, j));
  };
  forEachCell([&](const auto& corners, int top) {
    for (const auto& [x, y] : corners)
      if (columns[{x, y}].try_emplace(top, static_cast<int>(shape.points.size()) + 1).second)
        shape.points.push_back({static_cast<double>(x), static_cast<double>(y), static_cast<double>(top)});
  });
  // Up from the foot, past the corners of other cells that stand on the wall's upright sides.
  const auto addWall = [&](const std::map<int, int>& from, const std::map<int, int>& to, int foot, int top) {
    // The side that stands lower climbs next. From 0 to 3 with another corner at 2 on the first
    // side: to 2 there, to 3 on the second side, then to 3 on the first, which makes three
    // triangles.
    for (auto a = from.find(foot), b = to.find(foot); a->first < top || b->first < top;) {
      const int lastA = a->second, lastB = b->second;
      shape.triangles.push_back({lastA, lastB, (a->first <= b->first ? ++a : ++b)->second});
    }
  };
  forEachCell([&](const auto& corners, int top) {
    const auto [a, b, c, d] = corners;
    const auto at = [&](const std::array<int, 2>& corner) { return columns[corner][top]; };
    shape.triangles.push_back({at(a), at(b), at(c)});
    shape.triangles.push_back({at(a), at(c), at(d)});
    const auto [x, y] = a;
    // In the order of the sides a-b, b-c, c-d and d-a. The higher cell builds the wall, so two
    // cells get one between them, and there is none at equal heights or round the grid.
    const std::array<std::array<int, 2>, 4> beside{{{x, y - 1}, {x + 1, y}, {x, y + 1}, {x - 1, y}}};
    for (std::size_t k = 0; k < 4; ++k)
      if (const auto [i, j] = beside[k]; i >= 0 && i < cellsX && j >= 0 && j < cellsY && height(i, j) < top)
        addWall(columns[corners[k]], columns[corners[(k + 1) % 4]], height(i, j), top);
  });
  return shape;
}

VRKPolyPtr<VRKIPolyMesh> ReadTerrain(const std::string& path) {
  const VRKPolyPtr<VRKIPolyMesh> terrain =
      MakeMesh(path.empty() ? HillyTerrain(200, 10, 120, 7) : ReadObj(path));
  if (VRKPolyMeshOpenOrCloseChecker::IsMeshClosed(*terrain))
    throw std::runtime_error("the mesh is closed: a terrain is open ground, seen from above");
  // Written as a negation so that an area that is not a number is refused as well.
  if (!(PlanArea(*terrain) > 0)) throw std::runtime_error("the mesh has no area, seen from above");
  return terrain;
}

}  // namespace support
