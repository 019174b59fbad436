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
  VRKPolyPtr<VRKIPolyMesh> Run(const TerrainFaces& faces, const std::vector<TerrainWall>& walls);

 private:
  using Point = TerrainFaces::Point;
  struct Vertex {  // of the builder
    VRKMathPoint position;
    VRKMathVector2D step;
    int first;       // the one that stands for this point: walls share vertices, but not their steps
    int number = 0;  // of the first one in the mesh
  };

  void AddFace(const TerrainFaces& faces, const TerrainFaces::Face& face);
  double GetDoubledArea(const std::vector<int>& face) const;
  void AddWall(const TerrainWall& wall, const WallTriangles& triangles);
  void AddCoveredWall(const TerrainWall& wall);
  void AddCrossings();
  void JoinCrossingsToVertices();
  std::vector<std::array<int, 3>> GetTriangles() const;
  VRKPolyPtr<VRKIPolyMesh> MakeMesh();
  void AddWallsAtBorder(const std::vector<TerrainWall>& walls, const WallTriangles& triangles,
                        VRKIPolyMesh& mesh) const;

  VRKMathPoint2D GetPosition(const Point& p) const { return m_Places[p.place].position; }
  int AddAwayFromWalls(const Point& corner);
  int AddAtWall(const Point& corner, const VRKMathVector2D& step);
  int AddVertex(const Point& corner, const VRKMathVector2D& step);

  const CommonPlaces& m_Places;
  const StepsFromWalls& m_Steps;
  VRKPolyPolygonWNBuilder2D m_Builder;
  std::vector<Vertex> m_Vertices;
  std::vector<int> m_AwayFromWalls;                      // by place: its vertex, −1 until it has one
  VRKHTable_K_D<std::pair<int, double>, int> m_AtWalls;  // by place and height: vertex + 1
  std::vector<int> m_Face;                               // the vertices of that at hand
};
