/*
 * Times a recogniser on a mesh that is a single face, for each kind of form and for a wavy sheet
 * that is none of them. Recognise builds the mesh once from a function of the cell count; the
 * recogniser is constructed, set up and run anew in each iteration. A type other than the expected
 * one marks the run as an error.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "support/shapes.h"

// The whole recognition of one face of a part; the argument is its number of triangles, roughly.

namespace {

using Form = VRKPolyGeometricForm;

void Recognise(benchmark::State& state, support::Shape (*makeShape)(int cells), Form::Type expected,
               bool cutsAcross = false) {
  // Two triangles a cell: 1000 gives 22 cells each way and 968 triangles.
  const auto mesh = support::MakeMesh(makeShape(static_cast<int>(std::sqrt(state.range(0) / 2))));
  for (auto _ : state) {
    VRKPolyCanonicRecognizePolyFace recogniser(*mesh);
    recogniser.SetFilletVersion(cutsAcross, true);
    Form form;
    if (recogniser.Run() == 0) recogniser.GetType(form);
    if (form.GetType() != expected) state.SkipWithError("wrong form");
  }
}

// The sheet is 20 wide, so the sines pass through about three periods each way, too many bumps for
// a single form to follow.
support::Shape Wave(int cells) {
  support::Shape wave = support::Patch(20, 20, cells, cells);
  for (VRKMathPoint& p : wave.points) p.z = std::sin(p.x) * std::sin(p.y);
  return wave;
}

// The shape is pasted into a lambda whose parameter is n, so it must name the cell count n. The
// arguments after it are the expected type and, where given, cutsAcross.
#define VRK_FACE(name, shape, ...)                               \
  BENCHMARK_CAPTURE(                                             \
      Recognise, name, [](int n) { return shape; }, __VA_ARGS__) \
      ->Arg(1000)                                                \
      ->Arg(10000)                                               \
      ->Arg(100000)                                              \
      ->Unit(benchmark::kMillisecond)
VRK_FACE(plane, support::Patch(100, 100, n, n), Form::Plane);
VRK_FACE(cylinder, support::Tube(10, 50, n, n, 3), Form::Cylinder);
VRK_FACE(cone, support::Cone(10, 4, 30, n, n, 3), Form::Cone);
VRK_FACE(sphere, support::Torus(0, 10, n, n, 3, 0.2, 1.2), Form::Sphere);
VRK_FACE(torus, support::Torus(30, 8, n, n, 3), Form::Torus);
VRK_FACE(fillet, support::HelicalTube(30, 5, 5, n, n, 3, 1.5), Form::Fillet);
// The same tube as above with the other fillet setting, so the two times can be compared directly.
VRK_FACE(filletByCrossSections, support::HelicalTube(30, 5, 5, n, n, 3, 1.5), Form::Fillet, true);
VRK_FACE(none, Wave(n), Form::FreeSurface);

}  // namespace
