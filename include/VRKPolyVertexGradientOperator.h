#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "../host/mesh/mesh.h"

// The directions in which a line of the drainage can leave a vertex: along valley and ridge edges, and across
// the triangles whose steepest line passes through the vertex.
class VRK_EXPORT VRKPolyVertexGradientOperator {
 public:
  struct Gradient_t {
    VRKMathVector m_Direction;  // unit vector
    int m_Kind;                 // 0 along an edge, 1 across a triangle
    int m_Index;                // vertex at the edge's other end, or triangle
  };

  static std::unique_ptr<VRKPolyVertexGradientOperator> CreateInstance(const VRKIPolyMesh& mesh,
                                                                       const VRKTolerance& tolerance);
  virtual ~VRKPolyVertexGradientOperator() = default;

  // Fails at a vertex whose triangles form no fan or several.
  virtual HRESULT Run() = 0;
  // Once true, Run does nothing: after an edit of the terrain make a new operator.
  virtual bool IsComputed() const = 0;
  // Valleys and ways down, then ridges and ways up; the steepest of each comes last.
  virtual std::pair<std::vector<Gradient_t>, std::vector<Gradient_t>> GetGradientsAtVertex(
      int vertex) const = 0;
};
