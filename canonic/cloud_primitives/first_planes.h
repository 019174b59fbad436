#pragma once

#include "cloud_primitives/cloud_detection.h"

// The planes that are there before any other form is looked for. Tubes are made of them and take their
// points.

// All planes of the list become the first ones.
void SetFirstPlanes(CloudDetection& run);
// Each is again what it was, less what the tubes hold that are left: one that turned out to be none may have
// taken a whole wall. Planes that were made since are gone.
void GiveBackToPlanes(CloudDetection& run);
