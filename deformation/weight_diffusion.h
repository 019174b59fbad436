#pragma once

#include "mesh/mesh.h"
#include "vertex_weights.h"

// Spreads the strongest weights smoothly over the mesh and drops what stays below a tenth. Entry k of the
// vertices belongs to vertex k + 1.
void DiffuseWeights(const VRKIPolyMesh& mesh, int nbBones, std::span<VertexWeights_t> vertices);
