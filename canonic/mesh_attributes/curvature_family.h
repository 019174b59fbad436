#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "VRKPolyVertexCurvatureAttributeOpe.h"

// The fields of one principal curvature on a mesh, by vertex and triangle number. Ridges come from the family
// of the larger curvature, valleys from that of the smaller one.
struct CurvatureFamily {
  std::vector<double> curvature;
  std::vector<VRKMathVector> direction;
  // Derivative of the curvature along its direction, mean over the regular triangles around the vertex.
  std::vector<double> extremality;
  // Set where the corners' directions can be oriented so that every two of them make an acute angle.
  std::vector<std::uint8_t> isRegular;

  // Signs that turn the directions at a triangle's corners onto that of its first one. The extremality
  // changes its sign with the direction.
  std::array<double, 3> GetSigns(const std::array<int, 3>& corners) const;
};

CurvatureFamily MakeCurvatureFamily(const VRKIPolyMesh& mesh, std::vector<double> curvature,
                                    std::vector<VRKMathVector> direction);
