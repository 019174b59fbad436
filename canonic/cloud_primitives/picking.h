#pragma once

#include <functional>

#include "cloud_primitives/cloud_detection.h"

// The one form that lies around a point which a user has picked. The first planes are there before.

// The plane from which the form starts. Noise keeps points out of the first planes: such a one, and one of
// the small planes that were made of them, counts as a point of the largest plane around on which it lies.
// Null when there is none.
PlanePrimitive* FindPlaneUnder(CloudDetection& run, int seed);
// Adds what the first planes have left over: the points on the form that are connected with these over places
// where most points lie on it.
void AddLeftOverPoints(const CloudDetection& run, const std::function<bool(int)>& isOnForm,
                       std::vector<int>& points);

// The plane of the first plane that owns the point, with the imposed normal if there is one, and its points.
// None when no plane does, or when the point lies off it.
struct PickedForm {
  CanonicForm form;
  std::vector<int> points;
};
std::optional<PickedForm> PickPlane(CloudDetection& run, int seed);

// cylinder_picking.cpp: the tube that the plane belongs to, grown over all that lies on it. None, after a
// message, when the point lies on no tube.
std::optional<PickedForm> PickCylinder(CloudDetection& run, int seed);
