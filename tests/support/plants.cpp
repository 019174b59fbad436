/*
 * Makes artificial point clouds of plants in two ways. Sampling draws random places on the surface
 * of a part and shifts them along the normal; scanning casts rays from given positions and keeps
 * the nearest hit over the parts. std::visit picks the overload for the kind of part, so a new
 * kind needs a MakeSample, a GetArea and a CastRay. Random numbers come from generators seeded by
 * the caller, so a run can be repeated.
 */
#include "support/plants.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace support {
namespace {

constexpr double kFullTurn = 2 * VRKPI;

struct Sample {
  VRKMathPoint point;
  VRKMathVector normal;
};

// Places on a surface from random numbers between 0 and 1; `random` gives more of them.
template <class Random>
Sample MakeSample(const Wall& wall, Random&& random) {
  const double s = random(), t = random();
  return {wall.corner + s * wall.side1 + t * wall.side2, Cross(wall.side1, wall.side2).Normalized()};
}

template <class Random>
Sample MakeSample(const Pipe& pipe, Random&& random) {
  const VRKMathPlane across(pipe.end1, pipe.end2 - pipe.end1);
  const double angle = kFullTurn * random();
  const VRKMathVector normal =
      std::cos(angle) * across.GetFirstDirection() + std::sin(angle) * across.GetSecondDirection();
  return {Lerp(pipe.end1, pipe.end2, random()) + pipe.radius * normal, normal};
}

template <class Random>
Sample MakeSample(const Bend& bend, Random&& random) {
  // The outside of the ring is longer than its inside: places there are kept more often.
  double tube = 0;
  // A place is kept with a probability that grows with its distance from the axis of the ring.
  // With a bend radius of 100 and a tube radius of 20, one at the outside (120) is kept and one at
  // the inside (80) in two cases out of three.
  do tube = kFullTurn * random();
  while (random() * (bend.bendRadius + bend.tubeRadius) > bend.bendRadius + bend.tubeRadius * std::cos(tube));
  const double turn = bend.angle * random();
  const VRKMathVector outwards = std::cos(turn) * bend.frame.first + std::sin(turn) * bend.frame.second;
  const VRKMathVector normal = std::cos(tube) * outwards + std::sin(tube) * bend.frame.third;
  return {bend.frame.origin + bend.bendRadius * outwards + bend.tubeRadius * normal, normal};
}

template <class Random>
Sample MakeSample(const Ball& ball, Random&& random) {
  // Slices of a sphere of equal height have equal area, so a uniform z spreads the points evenly;
  // a uniform polar angle would crowd them at the poles.
  const double z = 2 * random() - 1, angle = kFullTurn * random(), r = std::sqrt(1 - z * z);
  const VRKMathVector normal{r * std::cos(angle), r * std::sin(angle), z};
  return {ball.centre + ball.radius * normal, normal};
}

double GetArea(const Wall& wall) {
  return Cross(wall.side1, wall.side2).Norm();
}
double GetArea(const Pipe& pipe) {
  return kFullTurn * pipe.radius * pipe.end1.DistanceTo(pipe.end2);
}
double GetArea(const Bend& bend) {
  return kFullTurn * bend.tubeRadius * bend.bendRadius * bend.angle;
}
double GetArea(const Ball& ball) {
  return 2 * kFullTurn * ball.radius * ball.radius;
}

// Distance along a ray, whose direction is a unit vector, to where it first meets a surface; infinite when it
// does not.
double CastRay(const Wall& wall, const VRKMathPoint& start, const VRKMathVector& ray) {
  const VRKMathVector normal = Cross(wall.side1, wall.side2);
  // A ray parallel to the wall divides by zero; the infinity or NaN that follows fails the
  // comparisons below, so it counts as a miss.
  const double t = Dot(wall.corner - start, normal) / Dot(ray, normal);
  const VRKMathVector inside = start + t * ray - wall.corner;
  const double s1 = Dot(inside, wall.side1) / wall.side1.SquareNorm();
  const double s2 = Dot(inside, wall.side2) / wall.side2.SquareNorm();
  return t > 0 && s1 >= 0 && s1 <= 1 && s2 >= 0 && s2 <= 1 ? t : VRKMathInfinite;
}

double CastRay(const Pipe& pipe, const VRKMathPoint& start, const VRKMathVector& ray) {
  const VRKMathVector axis = (pipe.end2 - pipe.end1).Normalized(), from = start - pipe.end1;
  // Without their parts along the axis, ray and start reduce the pipe to a circle, and the hit to
  // a t² + 2 b t + c = 0.
  const VRKMathVector d = ray - Dot(ray, axis) * axis, o = from - Dot(from, axis) * axis;
  const double a = d.SquareNorm(), b = Dot(d, o), c = o.SquareNorm() - pipe.radius * pipe.radius;
  const double root = std::sqrt(b * b - a * c);  // not a number when the ray passes by
  // The pipe has no caps: a ray that meets the endless cylinder beyond an end may still enter
  // there and hit the far wall from inside, so the second root is tried too.
  for (const double t : {(-b - root) / a, (-b + root) / a}) {
    const double along = Dot(from + t * ray, axis);
    if (t > 0 && along >= 0 && along <= pipe.end1.DistanceTo(pipe.end2)) return t;
  }
  return VRKMathInfinite;
}

double CastRay(const Ball& ball, const VRKMathPoint& start, const VRKMathVector& ray) {
  const VRKMathVector from = start - ball.centre;
  const double b = Dot(ray, from);
  // Only the nearer crossing counts, so a start inside the ball gives a negative value and a miss,
  // as does the NaN of a ray that passes by.
  const double t = -b - std::sqrt(b * b - from.SquareNorm() + ball.radius * ball.radius);
  return t > 0 ? t : VRKMathInfinite;
}

// Goes on by the distance to the ring until it is there (sphere tracing, Hart 1996).
double CastRay(const Bend& bend, const VRKMathPoint& start, const VRKMathVector& ray) {
  const double reach = bend.bendRadius + bend.tubeRadius;
  const double nearest = CastRay(Ball{bend.frame.origin, reach}, start, ray);
  // The ring lies within the ball of this reach, so the search runs from there for one diameter. A
  // ray that misses the ball makes both bounds infinite, and the loop is skipped.
  for (double t = nearest; t < nearest + 2 * reach;) {
    const VRKMathVector u = start + t * ray - bend.frame.origin;
    const double height = Dot(u, bend.frame.third), x = Dot(u, bend.frame.first),
                 y = Dot(u, bend.frame.second);
    const double distance = std::hypot(std::hypot(x, y) - bend.bendRadius, height) - bend.tubeRadius;
    if (std::abs(distance) < 0.001) {
      const double turn = std::atan2(y, x);
      if ((turn < 0 ? turn + kFullTurn : turn) <= bend.angle) return t;
    }
    // The least step carries the ray on where it touches the missing part of the ring; the
    // distance alone, near 0 there, would bring it to a halt.
    t += std::max(std::abs(distance), 0.01);  // also through the part of the ring that is not there
  }
  return VRKMathInfinite;
}

}  // namespace

void PlantCloud::Append(const PlantCloud& cloud) {
  points.insert(points.end(), cloud.points.begin(), cloud.points.end());
  parts.insert(parts.end(), cloud.parts.begin(), cloud.parts.end());
}

PlantCloud SamplePart(const PlantPart& part, int count, double noise, std::uint32_t seed, int number) {
  std::mt19937 generator(seed);
  std::uniform_real_distribution<double> uniform(0, 1);
  // The standard asks for a positive deviation; without noise the 1 is never drawn from.
  std::normal_distribution<double> error(0, noise > 0 ? noise : 1);
  const auto random = [&] { return uniform(generator); };
  PlantCloud cloud;
  for (int i = 0; i < count; ++i) {
    const Sample sample = std::visit([&](const auto& form) { return MakeSample(form, random); }, part);
    cloud.points.push_back(sample.point + (noise > 0 ? error(generator) : 0.0) * sample.normal);
    cloud.parts.push_back(number);
  }
  return cloud;
}

PlantCloud SamplePlant(std::span<const PlantPart> parts, double density, double noise, std::uint32_t seed) {
  constexpr double kSquareMetre = 1e6;
  PlantCloud cloud;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const double area = std::visit([](const auto& form) { return GetArea(form); }, parts[i]);
    // The density is per square metre, the areas are in square millimetres: at 100, a pipe of
    // radius 50 and length 1000 covers about 314159 and gets 31 points, the fraction dropped. A
    // seed for each part keeps equal parts from repeating the same draws.
    cloud.Append(SamplePart(parts[i], static_cast<int>(density * area / kSquareMetre), noise,
                            seed + static_cast<std::uint32_t>(i), static_cast<int>(i)));
  }
  return cloud;
}

PlantCloud ScanPlant(std::span<const PlantPart> parts, std::span<const VRKMathPoint> positions, double step,
                     double noise, std::uint32_t seed) {
  std::mt19937 generator(seed);
  std::normal_distribution<double> error(0, noise);
  constexpr double kLowestRay = 150;  // degrees from above: the tripod hides the rest
  const int nbRows = static_cast<int>(kLowestRay / step), nbColumns = static_cast<int>(360 / step);
  PlantCloud cloud;
  for (const VRKMathPoint& position : positions)
    for (int row = 0; row < nbRows; ++row)
      for (int column = 0; column < nbColumns; ++column) {
        // Half a step keeps the first row off the vertical, where all columns would give the same
        // ray.
        const double height = (row + 0.5) * step / VRKRadianToDegree,
                     turn = column * step / VRKRadianToDegree;
        const VRKMathVector ray{std::sin(height) * std::cos(turn), std::sin(height) * std::sin(turn),
                                std::cos(height)};
        double nearest = VRKMathInfinite;
        int hit = 0;
        for (std::size_t i = 0; i < parts.size(); ++i) {
          const double t =
              std::visit([&](const auto& form) { return CastRay(form, position, ray); }, parts[i]);
          if (t < nearest) nearest = t, hit = static_cast<int>(i);
        }
        if (nearest == VRKMathInfinite) continue;
        // The noise goes along the ray, as an error in range, and not along the normal as in
        // SamplePart.
        cloud.points.push_back(position + (nearest + error(generator)) * ray);
        cloud.parts.push_back(hit);
      }
  return cloud;
}

}  // namespace support
