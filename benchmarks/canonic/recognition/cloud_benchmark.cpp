/*
 * Times the recognition of a form from bare points, sampled from a shape before the clock starts.
 * Measure makes a new recogniser per iteration, lets the given function run it and compares the
 * type found with the expected one. The functions differ in what they impose: a kind of form
 * through ForceDetection, or a radius through one of the constrained runs. PlaneByDraws has a loop
 * of its own, with the recogniser's default arguments.
 */
#include <benchmark/benchmark.h>

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "support/shapes.h"

// One form on a thousand and on a hundred thousand points, free, and with some of its values imposed.

namespace {

using Form = VRKPolyGeometricForm;
using Recogniser = VRKPolyCanonicRecognizePolyFace;

const support::Shape kPatch = support::Patch(20, 20, 1, 1), kTube = support::Tube(10, 30, 200, 1),
                     kCone = support::Cone(10, 4, 12, 200, 1), kBall = support::Icosphere(7, 5),
                     kPieceOfRing = support::Torus(30, 5, 400, 200, 2, 0, 3);

template <class Run>
void Measure(benchmark::State& state, const support::Shape& shape, int expected, Run&& run) {
  const auto points = support::SamplePoints(shape, static_cast<int>(state.range(0)), 1);
  for (auto _ : state) {
    Recogniser recogniser(points, {}, true);
    Form form;
    // The form is filled in after a run that returned 0; otherwise it stays as constructed, and
    // that type is what the next line compares.
    if (run(recogniser) == 0) recogniser.GetType(form);
    if (form.GetType() != expected) state.SkipWithError("wrong form");
  }
}

// Here kind is the number ForceDetection takes, while expected is a Form type. They are passed
// separately so that neither numbering has to match the other.
void Forced(benchmark::State& state, const support::Shape& shape, int kind, int expected) {
  Measure(state, shape, expected, [&](Recogniser& recogniser) {
    recogniser.ForceDetection(kind);
    return recogniser.Run();
  });
}

void PlaneByDraws(benchmark::State& state) {
  const auto points = support::SamplePoints(kPatch, static_cast<int>(state.range(0)), 1);
  for (auto _ : state) {
    Recogniser recogniser(points);
    // Success here is a run that returns 0 and keeps at least one point as fitting; the type of
    // the form is not looked at.
    if (recogniser.Run() != 0 || recogniser.GetListOfPointsOK().Size() == 0) state.SkipWithError("no plane");
  }
}

void CylinderOfRadius(benchmark::State& state) {
  Measure(state, kTube, Form::Cylinder, [](Recogniser& recogniser) {
    VRKMathVector axis;
    // The 10 is the radius of kTube, so the imposed value agrees with the points; change both
    // together.
    return recogniser.Run_FixedConstraintsForCylinder(0.1, axis, 10, nullptr);
  });
}

void TorusOfMinorRadius(benchmark::State& state) {
  Measure(state, kPieceOfRing, Form::Torus, [](Recogniser& recogniser) {
    VRKMathVector axis;
    // The 5 is the tube radius of kPieceOfRing and has to follow it in the same way.
    return recogniser.Run_FixedConstraintsForTorus(0.1, axis, 5, 0, nullptr);
  });
}

#define VRK_SIZES Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond)
BENCHMARK_CAPTURE(Forced, plane, kPatch, 1, Form::Plane)->VRK_SIZES;
BENCHMARK_CAPTURE(Forced, cylinder, kTube, 2, Form::Cylinder)->VRK_SIZES;
BENCHMARK_CAPTURE(Forced, cone, kCone, 3, Form::Cone)->VRK_SIZES;
BENCHMARK_CAPTURE(Forced, sphere, kBall, 4, Form::Sphere)->VRK_SIZES;
BENCHMARK(PlaneByDraws)->VRK_SIZES;
BENCHMARK(CylinderOfRadius)->VRK_SIZES;
BENCHMARK(TorusOfMinorRadius)->VRK_SIZES;

}  // namespace
