/*
 * Times the division of a terrain into basins and the merging of these basins afterwards. Size and
 * kind of terrain are two separate arguments, so each kind is measured at each size. One more
 * benchmark puts all triangles round a single vertex, where work that grows faster than the number
 * of neighbours would show. Output is silenced by an object that restores it when the benchmark
 * returns.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <iostream>
#include <random>

#include "VRKPolyBasinMergerOperator.h"
#include "VRKPolyWatershedSegmentationOperator.h"
#include "support/terrains.h"
#include "system/output.h"

// Segmentation of natural terrain, of terrain with level areas and of pure noise, by number of cells along a
// side; at a vertex with very many neighbours; and merging of the basins.

namespace {

// The values serve as the second benchmark argument. MakeTerrain takes any value but the first two
// as noise.
enum Kind { Natural, Plateaus, Noise };

VRKPolyPtr<VRKIPolyMesh> MakeTerrain(const benchmark::State& state) {
  const int cells = static_cast<int>(state.range(0));
  switch (state.range(1)) {
    case Natural:
      return support::MakeMesh(support::HillyTerrain(cells, 10, 0.6 * cells, 7));
    case Plateaus:
      return support::MakeMesh(support::PlateauTerrain(cells, 10, 0.6 * cells, 1, 7));
    default:
      return support::MakeMesh(support::RandomTerrain(cells, 10, 8, 7));
  }
}

// The operators report the time of each parallel loop.
class Silence {
 public:
  // Both calls return what was set before, which is kept for the destructor.
  Silence() : m_Lines(std::cout.rdbuf(nullptr)), m_Messages(VRKHVMOutput::SetTarget(nullptr)) {}
  ~Silence() {
    std::cout.rdbuf(m_Lines);
    // Has to follow the return of the buffer: a stream without one goes straight back to its error
    // state.
    std::cout.clear();
    VRKHVMOutput::SetTarget(m_Messages);
  }

 private:
  std::streambuf* m_Lines;
  std::ostream* m_Messages;
};

void Segmentation(benchmark::State& state) {
  const auto terrain = MakeTerrain(state);
  const Silence silence;
  for (auto _ : state) {
    const auto watershed =
        VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
    VRKPolyWatershedSegmentationData_t data;
    if (watershed->Run(data) < 0) state.SkipWithError("not segmented");
    // Each round segments the same terrain, so the number written last stands for all.
    state.counters["basins"] = static_cast<double>(data.m_Cells.size());
  }
}

// A wheel of random heights: its hub has as many neighbours as asked for.
void SegmentationAtAHub(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  std::mt19937 random(1);
  std::uniform_real_distribution<double> height(0, 10);
  support::Shape wheel{{{0, 0, 5}}, {}};
  for (int i = 0; i < n; ++i) {
    const double angle = 2 * VRKPI * i / n;
    // The radius equals the number of spokes, so neighbours on the rim are about 2π apart whatever
    // the size, and the triangles grow longer but not narrower at the rim.
    wheel.points.push_back({n * std::cos(angle), n * std::sin(angle), height(random)});
    // The hub is vertex 1 and the rim starts at 2. The remainder closes the wheel: with n = 2500
    // the last triangle is 1, 2501, 2.
    wheel.triangles.push_back({1, 2 + i, 2 + (i + 1) % n});
  }
  const auto terrain = support::MakeMesh(wheel);
  const Silence silence;
  for (auto _ : state) {
    VRKPolyWatershedSegmentationData_t data;
    VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, VRKGetDefaultTolerance())->Run(data);
  }
}
BENCHMARK(SegmentationAtAHub)->Arg(2500)->Arg(10000)->Arg(40000)->Unit(benchmark::kMillisecond);

void Merging(benchmark::State& state) {
  const auto terrain = MakeTerrain(state);
  const Silence silence;
  const auto watershed =
      VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
  VRKPolyWatershedSegmentationData_t data, merged;
  // Segmented once, before the loop, so that only the merging is timed. Each round starts from
  // these same basins.
  watershed->Run(data);
  const auto mesh = watershed->GetMesh();
  for (auto _ : state) VRKPolyBasinMergerOperator::CreateInstance(*mesh, data)->MergeBasins(merged, 1);
}

// Three sizes by three kinds make nine runs for each benchmark.
#define VRK_SIZES ->ArgsProduct({{100, 316, 1000}, {Natural, Plateaus, Noise}})->Unit(benchmark::kMillisecond)
BENCHMARK(Segmentation) VRK_SIZES;
BENCHMARK(Merging) VRK_SIZES;

}  // namespace
