#pragma once

#include <vector>

#include "joining/common_places.h"
#include "joining/faces.h"
#include "joining/walls.h"

// Seen from above the foot and the top of a wall are one line, which can have one height only. While pieces
// are laid over each other, each vertex of a wall steps aside by a hair, towards the ground or roof around
// it. Where several walls meet, these may lie on several sides, as where houses touch at a corner: faces then
// share the vertex, but not its steps.
class StepsFromWalls {
 public:
  StepsFromWalls(const TerrainFaces& faces, const std::vector<TerrainWall>& walls, const CommonPlaces& places,
                 const JoiningLimits& limits);

  double GetHair() const { return m_Hair; }
  bool IsAtWall(int place) const { return !m_Numbers.empty() && m_Numbers[place] >= 0; }
  // For the corner of a surface, which looks from there in a direction: a face into itself, a wall along its
  // line and a little to the side of that surface.
  VRKMathVector2D Get(const TerrainFaces::Point& corner, const VRKMathVector2D& direction) const;

 private:
  struct Surface {  // from wall to wall round a place
    double height;
    double turn, halfWidth;  // of its middle from the x axis, and from there to its ends, in radians
  };

  void AddSurfaces(const TerrainFaces& faces, const CommonPlaces& places);
  // Counter-clockwise from one turn to the other; joined with those of the same height that it touches.
  static void AddSurface(std::vector<Surface>& surfaces, double height, double first, double last);
  VRKMathVector2D GetStep(const Surface& surface) const;

  const double m_Hair;                           // on the plan
  std::vector<int> m_Numbers;                    // by place: its list, −1 away from walls
  std::vector<std::vector<Surface>> m_Surfaces;  // around places at walls
};
