#pragma once

#include <vector>

#include "mesh/mesh.h"

// Bodies that touch may share corners there, and a walk over one would go on over the other. In this copy
// each has corners of its own: at a side with more than two triangles, one goes on to the next round the side
// through the material behind it. Triangles keep their numbers, new corners come last. Where the triangles of
// a side do not pair up like this, as on folded sheets, all stay joined. Null when nothing comes apart.
VRKPolyPtr<VRKIPolyMesh> SeparateTouchingBodies(const VRKIPolyMesh& mesh);

// One body of a mesh, as a mesh of its own.
struct MeshBody {
  VRKRawCollint triangles;        // of the given mesh, increasing; the i-th one is triangle i of the copy
  VRKPolyPtr<VRKIPolyMesh> mesh;  // null when the given mesh is this body and nothing else
};

// Closed bodies, in the order of their lowest triangles, touching ones separated. All open pieces are one
// body, the last one: they may be the faces of a part. Whoever looks at a body alone finds the same on it
// whatever else is in the mesh.
std::vector<MeshBody> GetBodies(const VRKIPolyMesh& mesh);
