#pragma once

#include "mesh/mesh.h"

// When the environment variable VRKCX_PolyHVM names a folder, writes the handles' displacements and the mesh
// there, numbered through the whole process.
void WriteEditDebugFiles(const VRKIPolyMesh* mesh, const VRKRawCollint& handles,
                         const VRKListValVRKMathVector& displacements);
