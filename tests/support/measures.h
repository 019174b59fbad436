#pragma once

#include <array>
#include <span>
#include <vector>

#include "mesh/mesh.h"

// What can be measured on a mesh without the operators that are being tested.
namespace support {

using Triangles = std::vector<std::array<VRKMathPoint, 3>>;

Triangles GetTriangles(const VRKIPolyMesh& mesh);
Triangles GetTriangles(const VRKIPolyMesh& mesh, std::span<const int> triangles);

double PlanArea(const VRKIPolyMesh& mesh);                    // seen from above, never negative
double OutlineArea(std::span<const VRKMathPoint2D> outline);  // positive when it runs counter-clockwise
int EulerNumber(const VRKIPolyMesh& mesh);                    // of the vertices in use: V − E + F

// Every side runs as often one way as the other.
bool IsClosed(std::span<const std::array<VRKMathPoint, 3>> triangles);
double EnclosedVolume(
    std::span<const std::array<VRKMathPoint, 3>> triangles);  // positive when turned outwards
// Between a terrain and a level above it, triangle by triangle.
double VolumeBelow(std::span<const std::array<VRKMathPoint, 3>> terrain, double level);

}  // namespace support
