#pragma once

#include <vector>

#include "mesh/mesh.h"

// The same surface with larger triangles. The vertices of the given mesh are divided into cells, about as
// wide as the spacing, each of which becomes one vertex: the noise of so many cancels out. Where three cells
// meet there is a triangle (Valette and Chassery 2004). Details below the spacing are lost; edges of the part
// stay where they are.
class CoarseMesh {
 public:
  CoarseMesh(const VRKIPolyMesh& mesh, double spacing);

  const VRKIPolyMesh& GetMesh() const { return *m_Mesh; }
  int GetVertex(int vertex) const { return m_Cells[vertex]; }  // that stands for one of the given mesh

 private:
  void FindCells(const VRKIPolyMesh& mesh, double spacing);
  std::vector<VRKMathPoint> PlaceVertices(const VRKIPolyMesh& mesh, double spacing) const;
  std::vector<std::array<int, 3>> FindTriangles(const VRKIPolyMesh& mesh) const;

  std::vector<int> m_Cells;  // by vertex, from 1
  int m_NbCells = 0;
  VRKPolyPtr<VRKIPolyMesh> m_Mesh;
};
