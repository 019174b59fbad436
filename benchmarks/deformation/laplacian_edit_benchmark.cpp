#include <benchmark/benchmark.h>

#include "VRKPolyLaplacianEditOper.h"
#include "support/shapes.h"
#include "system/output.h"

// A square sheet held along one side and lifted at the opposite corners: the first run, which factorises the
// system, and a further run with other displacements. The argument is the number of vertices along a side.
// CPU time is that of all threads together.

namespace {

VRKPolyPtr<VRKIPolyMesh> MakeSheet(int side) {
  VRKHVMOutput::SetTarget(nullptr);
  return support::MakeMesh(support::Patch(side, side, side - 1, side - 1));
}

void SetHandles(VRKPolyLaplacianEditOper& edit, int side, double height) {
  for (int v = 1; v <= side; ++v) edit.SetHandle(v, {0, 0, 0});
  edit.SetHandle(side * side, {0, 0, height});
  edit.SetHandle(side * side - side + 1, {0, height, -height});
}

void FirstRun(benchmark::State& state) {
  const int side = static_cast<int>(state.range(0));
  for (auto _ : state) {
    const auto mesh = MakeSheet(side);
    const auto edit = VRKCreateLaplacianEditOper(mesh.get());
    SetHandles(*edit, side, 10);
    if (edit->Run() != S_OK) state.SkipWithError("the run failed");
  }
}

void FurtherRun(benchmark::State& state) {
  const int side = static_cast<int>(state.range(0));
  const auto mesh = MakeSheet(side);
  const auto edit = VRKCreateLaplacianEditOper(mesh.get());
  double height = 10;
  SetHandles(*edit, side, height);
  edit->Run();
  for (auto _ : state) {
    SetHandles(*edit, side, ++height);
    if (edit->Run() != S_OK) state.SkipWithError("the run failed");
  }
}

}  // namespace

BENCHMARK(FirstRun)->Arg(100)->Arg(200)->Arg(317)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(FurtherRun)->Arg(100)->Arg(200)->Arg(317)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
