#pragma once

#include "VRKPolyDropPathOnTerrainOperator.h"

using PointPos = VRKPolyDropPathOnTerrainOperator::PointPos_t;
using PathPoint = VRKPolyDropPathOnTerrainOperator::PathPoint_t;
using PathElem = VRKPolyDropPathOnTerrainOperator::PathElem_t;
using StepElem = VRKPolyDropPathOnTerrainOperator::StepElem_t;
using Slope = VRKPolyDropPathOnTerrainOperator::Slope_t;

// A point on the side of a triangle that starts at corner I, `param` being the weight of that corner. Every
// point on an edge is made here: from its lower-numbered end, with a weight rounded to a multiple of 2⁻⁴⁰, so
// that 1 − weight is exact and both triangles of the edge get the same point and order the points of the edge
// alike.
PathPoint MakePointOnEdge(const VRKIPolyMesh& mesh, int triangle, int cornerI, double param);

// The corner (0, 1 or 2) at which a triangle has a vertex, −1 when it has not.
int GetCornerOfVertex(const VRKIPolyMesh& mesh, int triangle, int vertex);

// Whether a position names a vertex, a triangle or a side that the mesh has.
bool IsOnMesh(const VRKIPolyMesh& mesh, const PointPos& position);

// The position of a point on an edge as the triangle across sees it; none at the border.
PointPos GetTwinPosition(const VRKIPolyMesh& mesh, const PointPos& position);
