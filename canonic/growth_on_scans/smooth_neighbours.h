#pragma once

#include <functional>

#include "growth/expansion_run.h"

// On a scan, the faces that go on smoothly beyond a patch lie within its tolerance for a while. Triangles
// that lie nearer to the plane of such a face than to the patch's own surface go back to it. The height is
// that over this surface; the noise is the standard deviation of the vertices. Only the pieces of the patch
// that hold one of the seeds stay.
void GiveBackToNeighbours(ExpansionRun& run, OrderedNumbers& patch, std::span<const int> seeds,
                          const std::function<double(const VRKMathPoint&)>& getHeight, double noise);
