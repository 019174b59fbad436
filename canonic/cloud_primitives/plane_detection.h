#pragma once

#include "cloud_primitives/cloud_detection.h"

// Flat regions of a cloud, and patches of even normals. Each appends to the primitive list.

// Planes grown from random seeds over the free points.
void DetectPlanesWithGrowingRegion(CloudDetection& run);
// Small planes of the points that are left: patches of nearly parallel normals.
void DetectPlanesWithNormalsPropagation(CloudDetection& run);
// One more, of normals that turn farther, round the point that the caller has named if it is still free.
void DetectPlaneRoundNamedPoint(CloudDetection& run);
// Larger planes take over the neighbouring ones that lie on them: where a scan is denser than its noise,
// normals point anywhere and part a wall.
void JoinPiecesOfPlanes(CloudDetection& run);
// Whether the caller wants no planes with such a normal.
bool FacesUnwantedWay(const CloudDetection& run, const PlaneValues& plane);
// The whole cloud parted into patches of similar normal direction.
void DetectFreeFormWithGrowingRegion(CloudDetection& run);
