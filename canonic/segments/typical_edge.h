#pragma once

#include "mesh/mesh.h"

double GetTypicalEdge(const VRKIPolyMesh& mesh);  // the median of their lengths
