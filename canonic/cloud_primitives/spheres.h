#pragma once

#include "cloud_primitives/cloud_detection.h"

// The steps below, as far as the caller looks for spheres. Nothing detects cones.
void DetectSpheresAndCones(CloudDetection& run);

// A ball comes out of the plane detection as small planes whose normals meet in one point. Makes spheres of
// pairs of neighbouring planes; one ball may give several. Where no pair has enough points, the sphere takes
// the planes around that lie on it.
void DetectSphereWithRansac(CloudDetection& run);
// Joins neighbouring spheres with the same centre and radius.
void MergeSpheres(CloudDetection& run);
