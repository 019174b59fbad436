#pragma once

#include <optional>

#include "kernels/fit_points.h"

// Where the torus stands on which points lie: needs no start and is exact for points on a torus. None when a
// simpler surface passes through them. Three rings of corners lie on tori of other radii, but on the same
// axis: let their profile tell the radii (torus_start.h).
struct TorusAxis {
  VRKMathPoint centre;
  VRKMathVector direction;
};
std::optional<TorusAxis> FindTorusAxis(const FitPoints& points);
