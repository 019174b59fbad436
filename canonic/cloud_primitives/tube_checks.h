#pragma once

#include <functional>

#include "cloud_primitives/cloud_detection.h"

// Whether a region on the cylinder reaches from its middle towards the axis, by more than noise: the narrower
// the strip that it covers, the less it tells of the radius, and what is flat tells nothing.
bool ReachesTowardsAxis(const CloudDetection& run, std::span<const VRKMathPoint> points,
                        const CylinderValues& cylinder);
// Counts the points of a region on those of 36 sides of the axis where their places spread over more than the
// length. The caller says what a place is: one along the axis, or an angle to it.
std::size_t CountOnLongSides(const CloudDetection& run, std::span<const int> region,
                             const CylinderValues& cylinder, const std::function<double(int point)>& getPlace,
                             double length);
// Whether the region, which lies on the cylinder, is a pipe. Asked of the tubes that rows of planes have
// made, before they are completed, and of those grown from points; a picked one answers for itself.
bool IsTube(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder);
