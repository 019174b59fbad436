#pragma once

#include "VRKPolyWatershedPathExtender.h"
#include "blocks/path_points.h"

// The pieces of the way that water takes through the basins that it fills.
using PathPiece = VRKPolyWatershedPathExtender::FlaggedPathFromSaddle_t;

// Of a path that was traced down from a saddle; without points.
PathPiece MakeClimb(VRKPolyWatershedSegmentationData_t::PathFromSaddle path);
PathPiece MakeDescent(VRKPolyWatershedSegmentationData_t::PathFromSaddle path);
void FillPoints(PathPiece& piece);  // from its elements, as it is walked
void AppendPiece(const PathPiece& piece, std::vector<PathElem>& path);
