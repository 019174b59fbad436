#pragma once

#include "mesh/mesh.h"

// The standard deviation of the vertices from the smooth surface that they were taken from, across it. 0 on
// meshes that a modeller made, and on those with too few triangles to tell.
//
// A vertex and its neighbours lie on a quadric height function wherever the surface is smooth, as far as
// there are more of them than such a function has coefficients. What is left is noise, or curvature that the
// next degree follows. Without enough smooth places the folds between neighbouring triangles tell it.
double MeasureVertexNoise(const VRKIPolySurface& mesh);
