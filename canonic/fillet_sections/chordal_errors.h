#pragma once

#include <vector>

#include "mesh/mesh.h"

// How far the surface that the vertex normals suggest bulges out of the sides of each triangle, in their
// order: the largest distance of a side's middle.
std::vector<double> GetChordalErrors(const VRKIPolyMesh& mesh);
