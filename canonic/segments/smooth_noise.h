#pragma once

#include "mesh/mesh.h"

// The standard deviation of errors that are smooth over several triangles, as those of reconstructed scans
// are: neighbours err alike, and MeasureVertexNoise, whose value is given, finds hardly any. 0 where it has
// found them all, and where triangles are too few or faces too small to tell. The area is that of the largest
// body.
//
// A height function of the fourth degree follows the surface over ever wider discs. Once these are wider than
// the errors, what it leaves grows no more.
double MeasureSmoothNoise(const VRKIPolySurface& mesh, double deviation, double areaOfBody);
