/*
 * Times the fast recogniser with all five kinds of form switched on, so that each surface is
 * tested against the choice of all. One recogniser, set up once, serves all iterations; the form
 * is new in each.
 */
#include <benchmark/benchmark.h>

#include "VRKPolyCanonicFastRecognizeOper.h"
#include "support/shapes.h"

// One form on a whole surface of about a million triangles, and the answer that a rough sheet is none.

namespace {

void Recognise(benchmark::State& state, const support::Shape& shape, int expected) {
  const auto mesh = support::MakeMesh(shape);
  VRKPolyCanonicFastRecognizeOper recogniser;
  recogniser.SetPlaneRecognition(true);
  recogniser.SetCylinderRecognition(true);
  recogniser.SetConeRecognition(true);
  recogniser.SetSphereRecognition(true);
  recogniser.SetTorusRecognition(true);
  // Asked for before the loop so that normals made on first request are not charged to the first
  // iteration.
  mesh->GetNormal(1);
  for (auto _ : state) {
    VRKPolyGeometricForm form;
    if (recogniser.Run(*mesh, form) < 0 || form.GetType() != expected) state.SkipWithError("wrong form");
  }
}

using Form = VRKPolyGeometricForm;
#define VRK_FORM(name, shape, type) \
  BENCHMARK_CAPTURE(Recognise, name, shape, type)->Unit(benchmark::kMillisecond)
VRK_FORM(plane, support::Patch(100, 100, 700, 700), Form::Plane);
VRK_FORM(cylinder, support::Tube(10, 50, 700, 700), Form::Cylinder);
VRK_FORM(cone, support::Cone(10, 4, 30, 700, 700), Form::Cone);
VRK_FORM(sphere, support::LatitudeSphere(10, 700, 700), Form::Sphere);
VRK_FORM(torus, support::Torus(30, 8, 700, 700), Form::Torus);
// The noise of 5 is many times the width of a cell, 100 / 700 = 0.14, so no plane is left to find.
VRK_FORM(none, support::WithNoise(support::Patch(100, 100, 700, 700), 5, 1), Form::Untyped);

}  // namespace
