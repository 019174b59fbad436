#pragma once

#include "cloud_primitives/cloud_detection.h"

// Whether the region, which lies on the cylinder, is a pipe. Every way to a tube ends with this question.
bool IsTube(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder);
