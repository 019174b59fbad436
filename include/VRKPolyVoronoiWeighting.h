#pragma once

#include <array>
#include <vector>

#include "../host/math/tolerance.h"
#include "../host/mesh/mesh.h"

// Splits every triangle's area among its corners: each gets the part nearer to it than to the others; in an
// obtuse triangle, where that part would leave it, the obtuse corner gets half and the others a quarter
// (Meyer, Desbrun, Schröder and Barr 2003, section 3.3). The parts of all corners add up to the mesh's area.
class VRK_EXPORT VRKPolyVoronoiWeighting {
 public:
  VRKPolyVoronoiWeighting(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance);

  HRESULT Run();
  double Get(int triangle, int corner) const {
    return _Weights[triangle][corner];
  }  // corner 0 to 2; not checked

 private:
  const VRKIPolyMesh* _Mesh;
  std::vector<std::array<double, 3>>
      _Weights;  // by triangle number; zeros for missing ones and those without area
  VRKTolerance _Tolerance;
};
