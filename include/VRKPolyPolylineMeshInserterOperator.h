#pragma once

#include <memory>
#include <vector>

#include "../host/mesh/mesh.h"

// Makes a line, given in plan, part of a terrain: afterwards it runs along mesh edges. Its points and its
// crossings with edges become vertices at the terrain's height, exactly so on level ground, and the triangles
// that it touches are divided. Points and crossings within 3e-5 of a vertex or an edge, measured by the
// triangle, are moved onto it. Neighbouring vertices at one point become one when they are in the way. Along
// an exactly vertical wall the line may run at any height of this.
//
//   auto inserter = VRKPolyPolylineMeshInserterOperator::CreateInstance(terrain, tolerance);
//   std::vector<int> vertices;
//   if (inserter->Run(line, vertices) < 0) …   // the terrain is as it was
class VRK_EXPORT VRKPolyPolylineMeshInserterOperator {
 public:
  // Keeps the terrain by address and changes it. It takes the terrain itself, not the mesh of a segmentation,
  // whose triangles without area it cannot divide.
  static std::unique_ptr<VRKPolyPolylineMeshInserterOperator> CreateInstance(VRKIPolyMesh& terrain,
                                                                             const VRKTolerance& tolerance);
  virtual ~VRKPolyPolylineMeshInserterOperator() = default;

  // A line that leaves the terrain is cut at the border, and goes on where it comes back; so it does in the
  // next piece of a terrain whose pieces touch or overlap, such as tiles read into one mesh. Fails when no
  // part lies on the terrain, and for a coordinate that is not finite. `vertices` gets all vertices of the
  // terrain, old and new, by x and then y; an empty line leaves it alone.
  virtual HRESULT Run(const std::vector<VRKMathPoint2D>& polyline, std::vector<int>& vertices) = 0;
};
