#pragma once

#include "cloud_primitives/cloud_detection.h"

// Give free points that lie on a plane, tube or sphere to it when they are graph neighbours of its points.
// Its own points stay only where they neighbour one another. Forms are not fitted again, but tubes reach as
// far as their points. Contents end in increasing order: those of the planes for planes, else those of all
// primitives.
void NewRefinePlanes(CloudDetection& run);
void RefineCylinders(CloudDetection& run);
void RefineSpheres(CloudDetection& run);
