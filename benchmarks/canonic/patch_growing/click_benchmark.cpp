/*
 * Times the detection of a patch from one given triangle, for several kinds of face. Part runs on
 * the exact surface and gets its patch in a partition and a layer; Scan runs on the surface with
 * noise, sets a tolerance first and gets a list of triangles and a form. Both build the mesh
 * before the loop and use new detection and result objects in each iteration, so no click profits
 * from an earlier one.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "VRKPolyDetectPatch.h"
#include "support/shapes.h"

// One click in the middle of a face, on a part and on a scan; the argument is the number of triangles,
// roughly. A user waits for the answer.

namespace {

using Form = VRKPolyGeometricForm;
using support::Shape;

struct Face {
  Form::Type type;
  // Read by Scan alone, to scale the noise to the size of a cell. An approximate value is enough,
  // but it has to follow the dimensions given in make.
  double area;
  Shape (*make)(int around, int along);
};
const Face kPlane{Form::Plane, 100 * 100.0, [](int i, int j) { return support::Patch(100, 100, i, j); }};
const Face kCylinder{Form::Cylinder, 30 * 50.0, [](int i, int j) { return support::Tube(10, 50, i, j, 3); }};
// The mean radius 7 times 3 radians times the height 30; along the slant it would be about 642.
const Face kCone{Form::Cone, 630, [](int i, int j) { return support::Cone(10, 4, 30, i, j, 3); }};
const Face kSphere{Form::Sphere, 250, [](int i, int j) { return support::Torus(0, 10, i, j, 3, 0.2, 1.2); }};
// About 2 * pi * 8 round the tube times 30 * 3 along the ring, which is 4524.
const Face kTorus{Form::Torus, 4500, [](int i, int j) { return support::Torus(30, 8, i, j, 3); }};
const Face kFillet{Form::Fillet, 70, [](int i, int j) { return support::RoundedLBlock(3, i, 15, j); }};

// The triangle in the middle of the cells, which are numbered row by row.
int GetMiddle(int cells) {
  return cells * (cells + 1) + 1;
}

void Part(benchmark::State& state, const Face& face) {
  const int cells = static_cast<int>(std::sqrt(state.range(0) / 2.0));
  const auto surface = support::MakeMesh(face.make(cells, cells));
  for (auto _ : state) {
    VRKPolyDetectPatch detection;
    VRKPolyIntegerSetPartition patches;
    VRKPolySegmentLayer forms;
    if (detection.Run(face.type, GetMiddle(cells), *surface, patches, forms) != S_OK)
      state.SkipWithError("no patch");
  }
}

void Scan(benchmark::State& state, const Face& face) {
  const int cells = static_cast<int>(std::sqrt(state.range(0) / 2.0));
  // A tenth of the mean side of a cell. For the cylinder with 22 cells each way that is 0.1 * 38.7
  // / 22 = 0.18.
  const double noise = 0.1 * std::sqrt(face.area) / cells;
  const auto mesh = support::MakeMesh(support::WithNoise(face.make(cells, cells), noise, 1));
  for (auto _ : state) {
    VRKPolyDetectPatch detection;
    // The plane gets a fixed tolerance at all sizes; for the others it shrinks with the noise as
    // the mesh gets finer, to 0.53 for the cylinder above.
    detection.SetToleranceDigit(face.type == Form::Plane ? 5 : 3 * noise);
    VRKRawCollint triangles;
    Form form;
    if (detection.RunDigit(face.type, {GetMiddle(cells)}, *mesh, triangles, form) != S_OK)
      state.SkipWithError("no patch");
  }
}

#define VRK_SIZES Arg(1000)->Arg(10000)->Arg(100000)->Arg(1000000)->Unit(benchmark::kMillisecond)
#define VRK_CLICK(kind)                                    \
  BENCHMARK_CAPTURE(kind, plane, kPlane)->VRK_SIZES;       \
  BENCHMARK_CAPTURE(kind, cylinder, kCylinder)->VRK_SIZES; \
  BENCHMARK_CAPTURE(kind, cone, kCone)->VRK_SIZES;         \
  BENCHMARK_CAPTURE(kind, sphere, kSphere)->VRK_SIZES;     \
  BENCHMARK_CAPTURE(kind, torus, kTorus)->VRK_SIZES
VRK_CLICK(Part);
VRK_CLICK(Scan);
BENCHMARK_CAPTURE(Part, fillet, kFillet)->VRK_SIZES;

}  // namespace
