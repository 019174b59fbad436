/*
 * Times the single terrain operators, from the ring round a vertex up to the removal of pits, on
 * generated terrain. Most benchmarks get their terrain from one function, which also silences the
 * output, and each of them must clear the state of the standard output before it returns, because
 * the results are printed there. Operators that only read the terrain share one mesh for all
 * rounds, whereas those that are given a mesh to change get a fresh one each round with the clock
 * paused.
 */
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <atomic>
#include <iostream>

#include "VRKPolyFlatAreaTilter.h"
#include "VRKPolyRidgeValleyGraphOperator.h"
#include "VRKPolySimplificationOperator.h"
#include "VRKPolyVertexGradientOperator.h"
#include "blocks/drop_path.h"
#include "mesh/mesh_copy.h"
#include "support/terrains.h"
#include "system/output.h"
#include "system/parallel.h"

// The operators on a hilly terrain of about as many vertices as the argument says.

namespace {

VRKPolyPtr<VRKIPolyMesh> MakeTerrain(const benchmark::State& state) {
  VRKHVMOutput::SetTarget(nullptr);
  // With the fail bit set, the stream drops whatever is written to it until clear() is called.
  std::cout.setstate(std::ios::failbit);  // the operators report the time of each parallel loop
  // The root is cut to a whole number: 100,000 gives 316 cells along a side, and 1,000,000 gives
  // 1000.
  const int cells = static_cast<int>(std::sqrt(static_cast<double>(state.range(0))));
  auto mesh = support::MakeMesh(support::HillyTerrain(cells, 10, 0.6 * cells, 7));
  mesh->GetTriangleNeighbors(1);
  return mesh;
}

// Creates and runs an operator.
template <class Create>
void Measure(benchmark::State& state, Create&& create) {
  // Creation is timed together with the run. A negative result counts as failure and ends the
  // measurement.
  const auto terrain = MakeTerrain(state);
  for (auto _ : state)
    if (create(*terrain)->Run() < 0) state.SkipWithError("failed");
  std::cout.clear();
}

void Rings(benchmark::State& state) {
  const auto terrain = MakeTerrain(state);
  const auto rings = VRKPolyRingOperator::CreateInstance(*terrain);
  // The upper bound is exclusive, hence the + 1: vertices are numbered from 1 to their count. One
  // operator answers all threads at once.
  for (auto _ : state)
    VRKParallelFor(1, terrain->GetNbVertices() + 1,
                   [&](int v) { benchmark::DoNotOptimize(rings->GetDecomposedOneRing(v)); });
  std::cout.clear();
}
void Slopes(benchmark::State& state) {
  Measure(state, [](const VRKIPolyMesh& m) {
    return VRKPolySteepestSlopeOperator::CreateInstance(m, VRKGetDefaultTolerance());
  });
}
void Kinds(benchmark::State& state) {
  Measure(state, [](const VRKIPolyMesh& m) { return VRKPolyCriticalMorseIndexOperator::CreateInstance2(m); });
}
void RidgesAndValleys(benchmark::State& state) {
  Measure(state, [](const VRKIPolyMesh& m) {
    return VRKPolyRidgeValleyOperator::CreateInstance(m, VRKGetDefaultTolerance());
  });
}

// Memory is what an initialised drop path holds.
void DropPathInit(benchmark::State& state) {
  const auto terrain = MakeTerrain(state);
  // Adds the bytes in use in the heap proper and those in blocks mapped on their own, since large
  // arrays go to the latter. The sum is a double, so that a difference below zero would not wrap
  // round.
  const auto getHeapSize = [] {
    const struct mallinfo2 heap = mallinfo2();
    return static_cast<double>(heap.uordblks + heap.hblkhd);
  };
  for (auto _ : state) {
    const double before = getHeapSize();
    const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
    if (drop->Init() < 0) state.SkipWithError("failed");
    // Read while the operator is still alive and after Init has returned, so what it freed on the
    // way is not counted. The value of the last round is the one reported.
    state.counters["bytes/vertex"] = (getHeapSize() - before) / terrain->GetNbVertices();
  }
  std::cout.clear();
}

// 100,000 descents from triangles all over the terrain, on one core and on all.
void DropPaths(benchmark::State& state) {
  const auto terrain = MakeTerrain(state);
  const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
  drop->Init();
  constexpr int kCount = 100000;
  // Atomic because the descents of one round may run on several threads. The path of each descent
  // is its own.
  std::atomic<std::size_t> nbSteps{0};
  const auto descend = [&](int i) {
    // Spreads the starts evenly over the triangle numbers: with 2,000,000 triangles, descent
    // 50,000 starts in triangle 1,000,000. The product reaches some 2 × 10¹¹, hence the 64 bits.
    const int t = 1 + static_cast<int>(std::int64_t{i} * (terrain->GetMaxTriangleIndex() - 1) / kCount);
    const auto p = terrain->GetTrianglePositions(t);
    std::vector<PathElem> path;
    // The start is the centroid, which lies well inside triangle t and not on an edge shared with
    // another.
    drop->Run(p[0] + ((p[1] - p[0]) + (p[2] - p[0])) / 3, t, VRKPolyDropPathOnTerrainOperator::kDescending,
              path);
    nbSteps += path.size();
  };
  for (auto _ : state)
    if (state.range(1) == 1)
      for (int i = 0; i < kCount; ++i) descend(i);
    else
      VRKParallelFor(0, kCount, descend);
  // The steps add up over all rounds, so they are divided by the rounds as well: 20 million steps
  // in two rounds are 100 per path.
  state.counters["steps/path"] =
      static_cast<double>(nbSteps) / kCount / static_cast<double>(state.iterations());
  std::cout.clear();
}

void Gradients(benchmark::State& state) {
  Measure(state, [](const VRKIPolyMesh& m) {
    return VRKPolyVertexGradientOperator::CreateInstance(m, VRKGetDefaultTolerance());
  });
}

// The tilter gets a new mesh in each round, so that none starts from what an earlier one has left.
// Building it and its adjacency is outside the time.
void MeasureTilter(benchmark::State& state, const support::Shape& shape) {
  VRKHVMOutput::SetTarget(nullptr);
  std::cout.setstate(std::ios::failbit);
  for (auto _ : state) {
    state.PauseTiming();
    const auto mesh = support::MakeMesh(shape);
    mesh->GetTriangleNeighbors(1);
    state.ResumeTiming();
    if (VRKPolyFlatAreaTilter::CreateInstance(*mesh, VRKGetDefaultTolerance())->Run() < 0)
      state.SkipWithError("failed");
  }
  std::cout.clear();
}
// Level areas of all sizes, and a single lake.
void FlatAreas(benchmark::State& state) {
  const int cells = static_cast<int>(std::sqrt(static_cast<double>(state.range(0))));
  MeasureTilter(state, support::PlateauTerrain(cells, 10, 0.1 * cells, 1, 7));
}
void Lake(benchmark::State& state) {
  const int cells = static_cast<int>(std::sqrt(static_cast<double>(state.range(0))));
  // The whole sheet is one level area of cells 10 by 10, the opposite extreme to many separate
  // plateaus.
  MeasureTilter(state, support::Patch(10.0 * cells, 10.0 * cells, cells, cells));
}

// Filtration, total pairing and simplification of pits up to a metre deep.
void Persistence(benchmark::State& state) {
  const auto terrain = MakeTerrain(state);
  for (auto _ : state) {
    state.PauseTiming();
    // All three steps work on this copy, so that the simplices and the tree belong to the mesh
    // that is simplified, and the terrain stays as it was for the next round.
    const auto mesh = VRKPolyMeshCopier::Copy(*terrain);
    state.ResumeTiming();
    VRKPolyFiltrationOperator::Simplices_t simplices;
    // The order is fixed: the pairing reads the simplices that the filtration has filled in, and
    // the simplification reads the tree that the pairing has filled in.
    VRKPolyFiltrationOperator::CreateInstance(*mesh)->RunFiltration(simplices);
    VRKPolyPairingOperator::Tree_t tree(VRKPolyPairingOperator::Tree_t::AllMerges);
    VRKPolyPairingOperator::CreateTotalPairingInstance(*mesh, simplices)->Run(tree);
    if (VRKPolySimplificationOperator::CreateInstance(*mesh, VRKGetDefaultTolerance())
            ->Simplification(1, tree) < 0)
      state.SkipWithError("failed");
  }
  std::cout.clear();
}

#define VRK_SIZES ->Arg(100000)->Arg(1000000)->Unit(benchmark::kMillisecond)
BENCHMARK(Rings) VRK_SIZES;
BENCHMARK(Slopes) VRK_SIZES;
BENCHMARK(Kinds) VRK_SIZES;
BENCHMARK(RidgesAndValleys) VRK_SIZES;
BENCHMARK(DropPathInit) VRK_SIZES;
// Gives four runs, each size with one core and with all. Wall time is used because the processor
// time of the main thread would leave out the work of the others.
BENCHMARK(DropPaths)
    ->ArgNames({"vertices", "oneCore"})
    ->ArgsProduct({{100000, 1000000}, {1, 0}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(Gradients) VRK_SIZES;
BENCHMARK(FlatAreas) VRK_SIZES;
BENCHMARK(Lake) VRK_SIZES;
BENCHMARK(Persistence) VRK_SIZES;

}  // namespace
