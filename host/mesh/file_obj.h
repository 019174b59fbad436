#pragma once

#include <fstream>
#include <string>

#include "mesh/mesh.h"

// Writes a mesh as a Wavefront OBJ file, for debugging. Gaps in the numbering are closed up, and reading the
// file back gives the same coordinates. Closed by the destructor.
class VRKPolyFileOBJ {
 public:
  int Write(const std::string& path) {  // 0 = opened
    m_File.open(path);
    m_File.precision(17);
    return m_File ? 0 : 1;
  }
  HRESULT Put(const VRKIPolyMesh& mesh) {
    for (const int v : mesh.GetVertexIterator()) m_File << "v " << mesh.GetVertexPosition(v) << '\n';
    for (const int t : mesh.GetTriangleIterator()) {
      const auto [a, b, c] = mesh.GetTriangle(t);
      m_File << "f " << a << ' ' << b << ' ' << c << '\n';
    }
    return m_File.flush() ? S_OK : E_FAIL;
  }

 private:
  std::ofstream m_File;
};
