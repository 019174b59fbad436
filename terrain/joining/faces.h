#pragma once

#include <span>
#include <vector>

#include "joining/common_lines.h"
#include "joining/common_places.h"
#include "joining/piece.h"

// Ground and roofs of all pieces, divided at their common places. A divided triangle stays one face with more
// corners: triangles of its own would have sides that cross those of other pieces.
class TerrainFaces {
 public:
  struct Point {
    int place;
    double z;
  };
  struct Face {
    int first, end;  // its corners
    bool isClockwise;
  };

  TerrainFaces(const std::vector<TerrainPiece>& pieces, const CommonPlaces& places, const CommonLines& lines);

  std::vector<Point> points;  // vertices of the pieces in their order, then those at which sides were divided
  std::vector<Face> faces;

  std::span<const int> GetCorners(const Face& face) const {  // points
    return std::span(m_Corners).subspan(face.first, face.end - face.first);
  }
  // Calls visit(point, next point) for the sides of a face, counter-clockwise seen from above.
  template <class Visit>
  void ForEachSide(const Face& face, Visit&& visit) const {
    const std::span<const int> corners = GetCorners(face);
    for (std::size_t i = 0; i < corners.size(); ++i) {
      const int from = corners[i], to = corners[i + 1 < corners.size() ? i + 1 : 0];
      face.isClockwise ? visit(to, from) : visit(from, to);
    }
  }

 private:
  void AddFace(const std::array<int, 3>& corners, const std::array<std::span<const int>, 3>& between,
               bool isClockwise, const CommonPlaces& places);
  void AddCorner(int point, int first);
  int CloseOutline(int first);

  std::vector<int> m_Corners;
};
