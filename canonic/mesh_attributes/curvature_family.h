#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "VRKPolyVertexCurvatureAttributeOpe.h"

// The fields of one principal curvature on a mesh, by vertex and triangle number. Ridges come from the family
// of the larger curvature, valleys from that of the smaller one.
struct CurvatureFamily {
  std::vector<double> curvature;
  std::vector<VRKMathVector> direction;
  std::span<const VRKMathVector> normal;  // at right angles to it, on either side; borrowed
  // Derivative of the curvature along its direction, mean over the regular triangles around the vertex.
  std::vector<double> extremality;
  // By triangle: signs that turn its corners' directions onto that of the first one, so that every two make
  // an acute angle; zeros where there are none. The extremality changes its sign with the direction.
  std::vector<std::array<std::int8_t, 3>> signs;

  bool IsRegular(int triangle) const { return signs[triangle][0] != 0; }
  // Directions lie in the vertex's own tangent plane, which at an edge leans on both faces. Here they are
  // turned the shortest way into that of a triangle: else those across a thin wall would not agree.
  VRKMathVector GetDirection(int vertex, const VRKMathVector& facetNormal) const;
  std::array<VRKMathVector, 3> GetDirections(const VRKIPolyMesh& mesh, int triangle) const;  // of its corners
};

CurvatureFamily MakeCurvatureFamily(const VRKIPolyMesh& mesh, std::vector<double> curvature,
                                    std::vector<VRKMathVector> direction,
                                    std::span<const VRKMathVector> normal);
