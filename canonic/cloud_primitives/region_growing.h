#pragma once

#include "cloud_primitives/region_fits.h"

// Regions of the cloud grown from seed points over the neighbours graph.

// Marks the points of existing primitives as taken and all others as free.
void PrepareGrowingRegion(CloudDetection& run);

// Hands out once every point that no seed patch has taken so far, in random order.
class SeedPool {
 public:
  explicit SeedPool(const CloudDetection& run);
  std::optional<int> Draw(std::mt19937& random);

 private:
  std::vector<int> m_Points;
};
double DrawUniform(std::mt19937& random);  // 0 ≤ value < 1

// Seed patches: the seed and the free points around it, which are marked as seeded. Empty when the seed is.
void GrowMinimalPatch(CloudDetection& run, int seed, std::vector<int>& patch);  // its graph neighbours
// All points connected to it whose normal makes less than an angle, in degrees, with the seed's, or that lie
// within a radius of it.
void GrowPatchGivenNormalAngle(CloudDetection& run, int seed, double angle, std::vector<int>& patch);
void GrowPatchGivenRadius(CloudDetection& run, int seed, double radius, std::vector<int>& patch);

// Grows a region over all free points that lie on the form. With `update` the form is fitted again after each
// pass, until nothing joins any more, 30 times at most. False when a fit fails or 10 points or fewer remain:
// the region and the form are then of no use. PlaneValues or CylinderValues.
template <class Form>
bool GrowForm(CloudDetection& run, std::vector<int>& region, Form& form, bool update);

// The primitives other than `self` that own graph neighbours of the region.
AbstractPrimitive::Set GetAdjacentPrimitives(const CloudDetection& run, std::span<const int> region,
                                             const AbstractPrimitive* self = nullptr);

// Gives a new primitive its grown region, whose points are no longer free then, and its neighbours.
void SetGrownContent(CloudDetection& run, AbstractPrimitive& primitive, std::vector<int> region);
