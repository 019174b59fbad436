#pragma once

#include <fstream>
#include <locale>
#include <string>

#include "mesh.h"

// Writes meshes into a Wavefront OBJ file, for debugging. Gaps in the numbering are closed up, and reading
// the file back gives the same coordinates. Closed by the destructor.
class VRKPolyFileOBJ {
 public:
  int Write(const std::string& path) {  // 0 = opened
    // The application's locale may write 1.234,5.
    m_File.imbue(std::locale::classic());
    m_File.open(path);
    m_File.precision(17);
    return m_File ? 0 : 1;
  }
  HRESULT Put(const VRKIPolyMesh& mesh) {
    for (const int v : mesh.GetVertexIterator()) m_File << "v " << mesh.GetVertexPosition(v) << '\n';
    for (const int t : mesh.GetTriangleIterator()) {
      const auto [a, b, c] = mesh.GetTriangle(t);
      m_File << "f " << m_NbVertices + a << ' ' << m_NbVertices + b << ' ' << m_NbVertices + c << '\n';
    }
    m_NbVertices += mesh.GetNbVertices();
    return m_File.flush() ? S_OK : E_FAIL;
  }

 private:
  std::ofstream m_File;
  int m_NbVertices = 0;  // of the meshes before; a file numbers its vertices on
};
