#pragma once

#include <vector>

#include "joining/faces.h"
#include "system/hash_table.h"

// The upright faces of all pieces, by the line of the plan on which they stand. A wall is what lies between
// the surfaces on its two sides: foundations, skirts and parapets end there, and what is missing is filled.
// Where there is a surface on one side only, a wall stays as it is.
class TerrainWalls {
 public:
  using Triangle = std::array<TerrainFaces::Point, 3>;

  // Gives what is one height at a wall the same one: points of the faces, too.
  TerrainWalls(const std::vector<TerrainPiece>& pieces, const CommonPlaces& places, const CommonLines& lines,
               const JoiningLimits& limits, TerrainFaces& faces);

  const std::vector<Triangle>& GetTriangles() const { return m_Triangles; }

 private:
  using Ends = std::array<HeightRange, 2>;  // of a line, the place with the lower number first
  struct Line {
    Ends wall, surfaces;
    bool hasLeft = false, hasRight = false;  // a surface on that side, seen from the first end
  };
  // Heights at one place that are one.
  struct Level {
    int place;
    double height;  // of the first point that has it
    int point;
    HeightRange range{};
  };

  void AddTriangle(const std::array<VRKMathPoint, 3>& corners, const std::array<int, 3>& atPlaces,
                   const CommonPlaces& places, const CommonLines& lines);
  Line& GetLine(int from, int to);
  void FindLevels(const TerrainFaces& faces, const JoiningLimits& limits);
  double GetLevel(int place, double z) const;
  void AddSurfaces(const TerrainFaces& faces);
  Ends GetHeights(const std::array<int, 2>& ends, const Line& line) const;
  void MakeTriangles();

  std::vector<Line> m_Lines;
  VRKHTable_K_D<std::array<int, 2>, int> m_LineNumbers;  // by places, + 1
  std::vector<char> m_IsAtWall;                          // by place
  std::vector<Level> m_Levels;                           // by place, then by height
  std::vector<Triangle> m_Triangles;
};
