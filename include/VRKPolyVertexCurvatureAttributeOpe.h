#pragma once

#include <cstdint>
#include <vector>

#include "../host/math/matrix.h"
#include "VRKPolyVertexNormalAttributeOpe.h"
#include "VRKPolyVoronoiWeighting.h"

// Principal curvatures and directions at every vertex. Each triangle gets the second fundamental form that
// explains best how the vertex normals vary along its edges; a vertex has the mean of its triangles' forms,
// turned onto its tangent plane and weighted by its parts of their areas (Rusinkiewicz 2004). Vertices on the
// border of an open surface have the mean of their neighbours inside. With outward normals a sphere of radius
// r has both curvatures 1 / r.
//
//   VRKPolyVertexCurvatureAttributeOpe curvature(mesh, tolerance, true);
//   if (curvature.Run() >= 0) use(curvature.Get(vertex).MaxCurvature);
class VRK_EXPORT VRKPolyVertexCurvatureAttributeOpe {
 public:
  struct CurvData_t {
    double MinCurvature = 0, MaxCurvature = 0;
    // Unit vectors in the tangent plane. Their sign means nothing, and where both curvatures are equal, as on
    // flat faces and balls, neither does their direction.
    VRKMathVector MinDirection, MaxDirection;
    VRKMathVector2D Extra1, Extra2;  // always zero
  };

  // Tolerant mode leaves triangles without area and vertices without a triangle out; else they fail the run.
  // Files hold both.
  VRKPolyVertexCurvatureAttributeOpe(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance,
                                     bool tolerantMode);

  HRESULT Run();
  CurvData_t Get(int vertex) const;                   // all zero for an unknown vertex
  int Get(int vertex, CurvData_t& curvatures) const;  // 0, or 1 for an unknown vertex, the output then stays
  double ToDouble(
      int vertex) const;  // sum of both curvatures; throws std::out_of_range for an unknown vertex
  bool EnableTolerantMode() const {
    return _TolerantMode;
  }  // the flag given at construction; changes nothing

 private:
  class MeanForm;
  void FindCurvatures();
  std::vector<int> AskNeighbours(const std::vector<int>& vertices, std::vector<std::uint8_t>& isKnown);
  bool HasDegenerateElement() const;

  VRKPolyVertexNormalAttributeOpe _NormalOpe;
  VRKPolyVoronoiWeighting _VoronoiOpe;
  VRKTolerance _Tolerance;
  std::vector<CurvData_t> _Curvatures;  // of vertex v at v − 1
  const VRKIPolyMesh* _Mesh;
  bool _TolerantMode;
};
