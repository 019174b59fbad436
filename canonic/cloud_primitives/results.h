#pragma once

#include "cloud_primitives/cloud_detection.h"

// What a detection computes last. In this order it closes every pipeline.
void CloseDetection(CloudDetection& run);

// Planes by the area that their points cover, all others by their number of points.
void ComputeScores(CloudDetection& run);
double EstimateMeanDistanceBetweenNeighbors(const CloudDetection& run);  // 0 without neighbours
// Of the kinds that the caller looks for, those with enough points. Points of all others have no owner then.
void BuildPrimitiveTable(CloudDetection& run);
void ComputeDistancesToPrimitives(CloudDetection& run);
// Reports points that two results hold.
void check_output_points(const CloudDetection& run);

CanonicForm GetForm(const AbstractPrimitive& primitive);  // nothing for couplers, tees and free forms
