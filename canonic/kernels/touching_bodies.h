#pragma once

#include "mesh/mesh.h"

// Bodies that touch may share corners there, and a walk over one would go on over the other. In this copy
// each has corners of its own: at a side with more than two triangles, one goes on to the next round the side
// through the material behind it. Triangles keep their numbers, new corners come last. Where the triangles of
// a side do not pair up like this, as on folded sheets, all stay joined. Null when nothing comes apart.
VRKPolyPtr<VRKIPolyMesh> SeparateTouchingBodies(const VRKIPolyMesh& mesh);
