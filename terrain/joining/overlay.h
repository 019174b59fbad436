#pragma once

#include <vector>

#include "joining/common_places.h"
#include "joining/faces.h"
#include "joining/steps_from_walls.h"
#include "joining/walls.h"
#include "polygon/winding_builder.h"
#include "system/hash_table.h"

// Lays the faces and walls of all pieces over each other, seen from above, and makes one mesh of them.
class TerrainOverlay {
 public:
  TerrainOverlay(const CommonPlaces& places, const StepsFromWalls& steps);  // borrowed

  // Null where they can't be laid over each other.
  VRKPolyPtr<VRKIPolyMesh> Run(const TerrainFaces& faces, const std::vector<WallTriangle>& walls);

 private:
  struct Vertex {  // of the builder
    VRKMathPoint position;
    VRKMathVector2D step;
    int first;  // the one that stands for this point: walls share vertices, but not their steps
  };

  void AddFace(const TerrainFaces& faces, const TerrainFaces::Face& face);
  double GetDoubledArea(const std::vector<int>& vertices) const;
  void AddCrossings();
  VRKPolyPtr<VRKIPolyMesh> MakeMesh() const;

  // The numbers of a face's corners in the builder.
  const std::vector<int>& AddCorners(std::span<const TerrainFaces::Point> corners);
  VRKMathVector2D GetLongerSide(std::span<const TerrainFaces::Point> corners, std::size_t corner) const;
  int AddAwayFromWalls(const TerrainFaces::Point& corner);
  int AddAtWall(const TerrainFaces::Point& corner, const VRKMathVector2D& line);
  int AddVertex(const TerrainFaces::Point& corner, const VRKMathVector2D& step);

  const CommonPlaces& m_Places;
  const StepsFromWalls& m_Steps;
  VRKPolyPolygonWNBuilder2D m_Builder;
  std::vector<Vertex> m_Vertices;
  std::vector<int> m_AwayFromWalls;                      // by place: its vertex, −1 until it has one
  VRKHTable_K_D<std::pair<int, double>, int> m_AtWalls;  // by place and height: vertex + 1
  std::vector<TerrainFaces::Point> m_Corners;            // of the face at hand
  std::vector<int> m_Numbers;                            // of its corners in the builder
};
