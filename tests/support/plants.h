#pragma once

#include <cstdint>
#include <span>
#include <variant>
#include <vector>

#include "math/plane.h"

// Clouds of plants: floors, walls, pipes, bends and balls of known dimensions, in millimetres.
namespace support {

struct Wall {  // a rectangle
  VRKMathPoint corner;
  VRKMathVector side1, side2;
};
struct Pipe {
  VRKMathPoint end1, end2;
  double radius = 0;
};
// Part of a ring: from the frame's first direction towards the second, about the third.
struct Bend {
  VRKMathAxis frame;
  double tubeRadius = 0, bendRadius = 0;
  double angle = 0;  // radians
};
struct Ball {
  VRKMathPoint centre;
  double radius = 0;
};
using PlantPart = std::variant<Wall, Pipe, Bend, Ball>;

struct PlantCloud {
  std::vector<VRKMathPoint> points;
  std::vector<int> parts;  // where each point comes from, counted from 0

  void Append(const PlantCloud& cloud);
};

// Random points spread evenly over the surfaces, moved along the normal by normally distributed noise.
PlantCloud SamplePart(const PlantPart& part, int count, double noise, std::uint32_t seed, int number = 0);
// The same for a whole plant, so many points per square metre.
PlantCloud SamplePlant(std::span<const PlantPart> parts, double density, double noise, std::uint32_t seed);

// What a scanner sees that turns round at each position: the nearest surface along rays a constant angle
// apart, in degrees, save those straight down. Parts hide one another, and the cloud gets thinner with the
// distance.
PlantCloud ScanPlant(std::span<const PlantPart> parts, std::span<const VRKMathPoint> positions, double step,
                     double noise, std::uint32_t seed);

}  // namespace support
