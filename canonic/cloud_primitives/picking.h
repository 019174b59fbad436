#pragma once

#include "cloud_primitives/cloud_detection.h"
#include "patches/geometric_form.h"

// The one form that lies around a point which a user has picked. The first planes are there before.

// The plane of the first plane that owns the point, with the imposed normal if there is one, and its points.
// None when no plane does.
struct PickedForm {
  VRKPolyGeometricForm form;
  std::vector<int> points;
};
std::optional<PickedForm> PickPlane(CloudDetection& run, int seed);

// cylinder_picking.cpp: the tube that the plane belongs to, grown over all that lies on it. None, after a
// message, when the point lies on no tube.
std::optional<PickedForm> PickCylinder(CloudDetection& run, int seed);
