#pragma once

#include "cloud_primitives/primitives.h"

// The cylinder or sphere that touches two planes at their origins, with nothing drawn at random. None when
// the planes are parallel within a tenth of a degree.
std::optional<CylinderValues> RansacCylinder(const PlaneValues& plane1, const PlaneValues& plane2);
std::optional<SphereValues> RansacSphere(const PlaneValues& plane1, const PlaneValues& plane2);
