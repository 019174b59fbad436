#pragma once

#include <algorithm>
#include <optional>

#include "VRKPolyDropPathOnTerrainOperator.h"

using PointPos = VRKPolyDropPathOnTerrainOperator::PointPos_t;
using PathPoint = VRKPolyDropPathOnTerrainOperator::PathPoint_t;
using PathElem = VRKPolyDropPathOnTerrainOperator::PathElem_t;
using StepElem = VRKPolyDropPathOnTerrainOperator::StepElem_t;
using Slope = VRKPolyDropPathOnTerrainOperator::Slope_t;

// Weights of corners have no unit, whatever that of the terrain: within so much of 0 a point lies on a side.
inline constexpr double kWeightResolution = 0.001;
// Within so much of a vertex a line that leaves a triangle runs through it: at all of the above thin strips
// of ground change sides.
inline constexpr double kNearestExit = kWeightResolution / 1000;

// A point on the side of a triangle that starts at corner I, `param` being the weight of that corner. Every
// point on an edge is made here: from its lower-numbered end, with a weight rounded to a multiple of 2⁻⁴⁰, so
// that 1 − weight is exact and both triangles of the edge get the same point and order the points of the edge
// alike.
PathPoint MakePointOnEdge(const VRKIPolyMesh& mesh, int triangle, int cornerI, double param);

// The same for a line that leaves a triangle there, perhaps through a vertex.
PathPoint MakeExit(const VRKIPolyMesh& mesh, int triangle, int cornerI, double param);

// Where a line in the plane of a triangle, through one of its corners, meets the line of the opposite side:
// the weight of the next corner, from 0 to 1 on the side itself. None when the two are parallel, and for the
// null vector.
std::optional<double> CrossOppositeSide(const VRKIPolyMesh& mesh, int triangle, int corner,
                                        const VRKMathVector& direction);

// Whether a position names a vertex, a triangle or a side that the mesh has.
bool IsOnMesh(const VRKIPolyMesh& mesh, const PointPos& position);

// The position of a point on an edge as the triangle across sees it; none at the border.
PointPos GetTwinPosition(const VRKIPolyMesh& mesh, const PointPos& position);

// Moves the points of a path up or down onto a mesh with the same vertices and other heights. A point inside
// a triangle needs the same triangles too.
void RestoreHeights(const VRKIPolyMesh& mesh, std::vector<PathElem>& path);

// Whether a point lies on a step of a path, between its ends, seen from above.
bool LiesInside(const PathElem& element, const PathPoint& point);
