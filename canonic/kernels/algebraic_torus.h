#pragma once

#include <optional>

#include "kernels/fit_points.h"

// The centre of the torus on which points lie: needs no start and is exact for points on a torus. None when a
// simpler surface passes through them.
std::optional<VRKMathPoint> FindTorusCentre(const FitPoints& points);
