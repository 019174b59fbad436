#pragma once

#include "VRKPolyWatershedFlowGraph.h"

// Lets the water of each triangle run over its sides into the next ones, and adds it up: fills the lists by
// triangle of a graph. The slopes have been computed. Fails on a mesh whose neighbours do not run along their
// edge in opposite directions.
HRESULT ComputeTriangleFlows(const VRKIPolyMesh& mesh, VRKPolySteepestSlopeOperator& slopes,
                             VRKPolyWatershedFlowGraph& graph);
