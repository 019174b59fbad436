#pragma once

#include "cloud_primitives/region_fits.h"
#include "math/box.h"

// A pipe comes out of the plane detection as a row of narrow planes. These steps find such rows among the
// first planes, which they know by their places in the table of first planes.

// A first plane as the tube steps read it, over and over: its points side by side, of large ones every so
// many. The wall of a tunnel has hundreds of thousands, and some hundreds tell its cylinder as well.
struct PlaneEntry {
  PlanePrimitive* plane = nullptr;
  std::vector<int> neighbors;  // places of the planes that touch it
  bool isTooLarge = false;     // a floor: never part of a tube, and its points are not counted
  std::size_t nbPoints = 0;    // of the whole plane
  OrientedPoints points;
  VRKMathBox box;
  double volume = 0;  // of the box
};
std::vector<PlaneEntry> MakePlaneEntries(const CloudDetection& run);

// For each plane the planes that may form a tube with it, itself first; none or itself alone when there is no
// such tube.
std::vector<std::vector<int>> detect_adjacent_planes_condidate_for_cylinders(
    const CloudDetection& run, std::span<const PlaneEntry> entries);

// The direction from the first point to the last when the steps between them are parallel; three points or
// more.
std::optional<VRKMathVector> FindCommonDirection(std::span<const VRKMathPoint> points, double angle);
