#pragma once

#include "cloud_primitives/cloud_detection.h"

// The steps that only the version-1 pipeline takes.

// left_over_planes.cpp: planes of points that no plane has taken, unless there are very many.
void SegmentationOfUnusedPoints(CloudDetection& run);

// tube_sequences.cpp: tubes of rows of neighbouring planes.
void DetectCylinderWithRansacBqv(CloudDetection& run);

// tube_pairs.cpp: tubes grown from two neighbouring planes, or made of a stack of parallel ones.
void DetectCylinderWithRansac(CloudDetection& run);

// tube_joining.cpp: neighbouring tubes of one pipe become one. The second form fits the result again and
// gives the number of tubes taken over.
void MergeCylinders(CloudDetection& run);
int MergeCylindersBqv(CloudDetection& run);
