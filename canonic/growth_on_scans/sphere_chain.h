#pragma once

#include "growth_on_scans/scan_recognition.h"

// On a scan: what spheres one after the other along the tube of a torus cover, and from three on the points
// that lead its sections.
std::optional<RecognitionStart> InitTorusFromSpheres(ExpansionRun& run);
