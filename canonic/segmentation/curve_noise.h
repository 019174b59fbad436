#pragma once

#include <optional>

#include "mesh/curve.h"

// Standard deviation of the vertices of a curve, which are all corners, by noise; hardly any for smooth
// curves, and for a few vertices that all lie in one plane.
double MeasureNoiseOfCurve(const VRKIPolyCurve& curve);

// Where many vertices of an outline are sharp corners, these pass for noise, and it hides the rounds between
// them. The noise of the rounds alone, where it is far less; nothing where none are found.
std::optional<double> FindNoiseOfRounds(const VRKIPolyCurve& curve, double noise);
