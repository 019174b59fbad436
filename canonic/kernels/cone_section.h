#pragma once

#include <optional>

#include "kernels/fit_objective.h"
#include "kernels/fit_points.h"

// Cones are fitted by a section amid the points, not by their apex: the radius there and the slope with which
// it grows along the axis. The residual is |u|² − (u·d)² / cos²α then, u running from the apex. It neither
// fades as the cone opens, nor does the fit lose hold of an apex that is far away; a cylinder is the cone of
// slope 0. All in the transformed coordinates of the points.

// Section where the axis passes the points' centre.
FormValues GetSection(const FormValues& cone);
// The section whose radius and slope are those of the straight line through the points' distances from the
// axis over their positions along it. A slope that is not free keeps its size.
FormValues GetSectionOfProfile(const FormValues& section, const FitPoints& points, bool isSlopeFree);
// The cone of a section, other values as in `cone`. A cylinder becomes a very slender cone.
FormValues GetCone(const FormValues& section, FormValues cone);
// The cone round the same axis that is nearest to the points: the line of least squares through their
// distances from the axis over their positions along it. None when these show no cone.
std::optional<FormValues> FitProfile(const FormValues& cone, const FitPoints& points);
