#pragma once

#include "cloud_primitives/cloud_detection.h"

// The steps below, as far as the caller looks for spheres. Nothing detects cones.
void DetectSpheresAndCones(CloudDetection& run);

// A ball comes out of the plane detection as small planes whose normals meet in one point. Finds spheres by
// pairs of neighbouring planes and grows them over all planes around that lie on them.
void DetectSphereWithRansac(CloudDetection& run);
// Joins neighbouring spheres with the same centre and radius.
void MergeSpheres(CloudDetection& run);
