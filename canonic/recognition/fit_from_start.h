#pragma once

#include "kernels/form_measure.h"

// Fits that start from known values, with how far the points lie from the result. A poor fit of a cylinder or
// a torus gives way to its start when that holds more points. Without a fit nothing, at an infinite distance.
MeasuredForm FitFrom(const CylinderValues& start, std::span<const VRKMathPoint> points, double tolerance,
                     int iterationLimit = kIterationLimit);
MeasuredForm FitFrom(const ConeValues& start, std::span<const VRKMathPoint> points, double tolerance);
MeasuredForm FitFrom(const SphereValues& start, std::span<const VRKMathPoint> points, double tolerance);
MeasuredForm FitFrom(const TorusValues& start, std::span<const VRKMathPoint> points, double tolerance);
