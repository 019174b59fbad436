/*
 * Times least-squares fits of a cylinder, cone, sphere and torus to points made from a known
 * profile, each started from values somewhat off the true ones. Measure runs the fit either on one
 * shared FitPoints or on a new one per iteration, as the second argument says. The cylinder is
 * also fitted by a solver from the support code, for comparison on the same points.
 */
#include <benchmark/benchmark.h>

#include <random>

#include "kernels/form_fits.h"
#include "support/distance_fit.h"

// Fits of each form on many points: the first one of a point set, and a further one that shares its tables.

namespace {

// Points of half a form round the z axis, with noise.
template <class Profile>
std::vector<VRKMathPoint> Revolve(std::int64_t count, Profile&& profile) {
  // The fixed seed gives the same points on each call, so the two cylinder benchmarks fit
  // identical data.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> unit;
  std::vector<VRKMathPoint> points;
  for (std::int64_t i = 0; i < count; ++i) {
    // The angle stays below pi, so the points cover half a turn and their centroid is off the
    // axis.
    const double angle = VRKPI * unit(random);
    const auto [r, h] = profile(unit(random));
    // The noise is added to x alone and is never negative: between 0 and 0.001.
    points.push_back({r * std::cos(angle) + 0.001 * unit(random), r * std::sin(angle), h});
  }
  return points;
}

template <class Fit>
void Measure(benchmark::State& state, const std::vector<VRKMathPoint>& points, Fit&& fit) {
  const bool isFurther = state.range(1) != 0;
  const FitPoints shared(points);
  // This untimed fit comes first so that tables made on first use are there before the clock
  // starts. With 0 as second argument the loop builds its own FitPoints and does not touch these.
  fit(shared);
  for (auto _ : state)
    if (!(isFurther ? fit(shared) : fit(FitPoints(points)))) state.SkipWithError("no fit");
}

const VRKMathVector kTilted = VRKMathVector{0.03, -0.02, 1}.Normalized();

void Cylinder(benchmark::State& state) {
  Measure(state,
          Revolve(state.range(0),
                  [](double t) {
                    return std::pair{10.0, 30 * t};
                  }),
          [](const FitPoints& points) {
            return FitCylinder(points, {{0.5, 0.3, 0}, kTilted, 10.7}).has_value();
          });
}
// The same by Eigen's solver on true distances, which finds their derivatives by differences.
void CylinderByEigen(benchmark::State& state) {
  const auto points = Revolve(state.range(0), [](double t) { return std::pair{10.0, 30 * t}; });
  for (auto _ : state) {
    // The start values are set anew in each iteration because the fit writes its result into them;
    // set outside, the second iteration would start from the answer.
    VRKMathPoint point{0.5, 0.3, 0};
    VRKMathVector axis = kTilted;
    double radius = 10.7;
    support::FitCylinderToDistances(points, point, axis, radius);
    // Written as a negated "less than" so that a radius that is not a number also counts as a
    // failure.
    if (!(std::abs(radius - 10) < 0.01)) state.SkipWithError("no fit");
  }
}
void Cone(benchmark::State& state) {
  Measure(state,
          Revolve(state.range(0),
                  [](double t) {
                    // The radius goes from 5 to 13 while the height goes from 10 to 26, so r = h /
                    // 2 and the apex is the origin; the start point lies a little above it.
                    return std::pair{5 + 8 * t, 10 + 16 * t};
                  }),
          [](const FitPoints& points) {
            return FitCone(points, {{0.5, 0.3, 1}, kTilted, 0.5}).has_value();
          });
}
void Sphere(benchmark::State& state) {
  Measure(state,
          Revolve(state.range(0),
                  [](double t) {
                    // 2 * t is the angle from the pole in radians, so the points reach past the
                    // equator, to about 115 degrees.
                    return std::pair{10 * std::sin(2 * t), 10 * std::cos(2 * t)};
                  }),
          [](const FitPoints& points) {
            return FitSphere(points, {{0.5, 0.3, 1}, 9}).has_value();
          });
}
void Torus(benchmark::State& state) {
  Measure(state,
          Revolve(state.range(0),
                  [](double t) {
                    // 6 * t stops just short of a full turn of 6.28, which leaves a narrow gap
                    // along the tube. The true radii are 5 and 20, against 4.7 and 21 at the
                    // start.
                    return std::pair{20 + 5 * std::cos(6 * t), 5 * std::sin(6 * t)};
                  }),
          [](const FitPoints& points) {
            return FitTorus(points, {{0.5, 0.3, 1}, kTilted, 4.7, 21}).has_value();
          });
}

// Number of points; 1 = a further fit.
#define VRK_SIZES \
  ->Args({1000, 0})->Args({1000, 1})->Args({100000, 0})->Args({100000, 1})->Unit(benchmark::kMillisecond)
BENCHMARK(Cylinder) VRK_SIZES;
BENCHMARK(CylinderByEigen)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(Cone) VRK_SIZES;
BENCHMARK(Sphere) VRK_SIZES;
BENCHMARK(Torus) VRK_SIZES;

}  // namespace
