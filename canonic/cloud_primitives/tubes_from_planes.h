#pragma once

#include "cloud_primitives/cloud_detection.h"

// Tubes of the version-2 pipeline: every pipe is a row of narrow planes after the plane detection. Finds the
// rows, fits a cylinder to each, lets the tubes take the points of their planes, then merges and grows them.
void DetectCylinderWithRansacBqv_new(CloudDetection& run);

// Neighbouring tubes of one pipe become one, and tubes take what lies on them from their neighbours, until
// nothing changes or five times round.
void merge_step_cylinders(CloudDetection& run);
