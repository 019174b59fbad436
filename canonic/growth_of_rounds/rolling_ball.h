#pragma once

#include "growth_of_rounds/fillet_region.h"

// The ball that rolls along a blend, and how the surface tells of it.

// Whether a radius is the ball's, as far as a section or a few strips tell it.
inline bool IsRadiusOfBall(double radius, double ofBall) {
  constexpr double kAlike = 0.04;
  return std::abs(radius - ofBall) <= kAlike * ofBall;
}

// Of a section's centre above the surface at its vertex.
double GetHeight(const ExpansionRun& run, const SectionOnVertex& section);

// The ball's radius, negative where it lies below the surface at the seed.
double FindSignedRadius(const ExpansionRun& run, const FilletRegion& blend, int seed);

// In which the ball moves on a cylinder, torus or sphere where it touches a point; of any length. Zero in a
// corner where it stands still, and may go on anywhere.
VRKMathVector GetDirectionOfBall(const CanonicForm& round, const VRKMathPoint& p);

// Whether two neighbouring triangles may lie on one round, without an edge between them. A sliver without a
// normal may.
bool IsSmooth(const ExpansionRun& run, int from, int to);
