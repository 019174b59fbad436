#pragma once

#include "cloud_primitives/cloud_detection.h"

// Whether a region on the cylinder reaches from its middle towards the axis, by more than noise: the narrower
// the strip that it covers, the less it tells of the radius, and what is flat tells nothing.
bool ReachesTowardsAxis(const CloudDetection& run, std::span<const VRKMathPoint> points,
                        const CylinderValues& cylinder);
// Whether the region, which lies on the cylinder, is a pipe. Every way to a tube ends with this question.
bool IsTube(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder);
