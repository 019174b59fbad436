#include <benchmark/benchmark.h>

#include <chrono>

#include "cloud_primitives/pipelines.h"
#include "cloud_primitives/point_neighborhoods.h"
#include "cloud_primitives/refinement.h"
#include "cloud_primitives/results.h"
#include "cloud_primitives/tubes_from_planes.h"
#include "support/plants.h"
#include "system/output.h"

// Finding the planes and pipes of a plant, stage by stage, in seconds. Once the plant grows and its density
// stays, once it is scanned more and more densely.

namespace {

// So many halls of 12 × 10 m in a row, each with a floor, a wall, a column and ten pipes.
std::vector<support::PlantPart> MakeHalls(int count) {
  using support::Pipe, support::Wall;
  std::vector<support::PlantPart> parts;
  for (int hall = 0; hall < count; ++hall) {
    const double x = 12000.0 * hall;
    parts.push_back(Wall{{x, 0, 0}, {12000, 0, 0}, {0, 10000, 0}});
    parts.push_back(Wall{{x, 10000, 0}, {12000, 0, 0}, {0, 0, 5000}});
    parts.push_back(Pipe{{x + 11000, 5000, 0}, {x + 11000, 5000, 5000}, 250});
    for (int pipe = 0; pipe < 10; ++pipe)
      parts.push_back(Pipe{{x + 500, 1000 + 800.0 * pipe, 2000},
                           {x + 10000, 1000 + 800.0 * pipe, 2000 + 50.0 * pipe},
                           100.0 + 10 * pipe});
  }
  return parts;
}

void Detect(benchmark::State& state, const support::PlantCloud& cloud) {
  std::ostream* former = VRKHVMOutput::SetTarget(nullptr);
  for (auto _ : state) {
    CloudDetection run(cloud.points, VRKGetDefaultTolerance());
    run._SearchMode = CloudDetection::PLANES | CloudDetection::TUBES;
    const auto time = [&](const char* stage, const auto& step) {
      const auto start = std::chrono::steady_clock::now();
      step();
      state.counters[stage] = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    time("1_tree", [&] { BuildKDTree(run); });
    time("2_graph", [&] { BuildGraph(run); });
    time("3_normals", [&] { run._Normals = ComputePrincipalNormals(run._Points, *run._Graph); });
    time("4_planes", [&] { SegmentIntoFirstPlanes(run); });
    time("5_tubes", [&] { DetectCylinderWithRansacBqv_new(run); });
    time("6_refinement", [&] { NewRefinePlanes(run); });
    time("7_results", [&] { CloseDetection(run); });
    state.counters["points"] = static_cast<double>(cloud.points.size());
    state.counters["found"] = static_cast<double>(run._PrimitivesTable.size());
  }
  VRKHVMOutput::SetTarget(former);
}

void GrowingPlant(benchmark::State& state) {
  const int nbHalls = static_cast<int>(state.range(0));
  Detect(state, support::SamplePlant(MakeHalls(nbHalls), 1000, 1, 1));
}

// Rays so many thousandths of a degree apart.
void DenserScan(benchmark::State& state) {
  const std::array scanners{VRKMathPoint{3000, 2000, 1200}, VRKMathPoint{8000, 5500, 4000}};
  Detect(state, support::ScanPlant(MakeHalls(1), scanners, static_cast<double>(state.range(0)) / 1000, 1, 1));
}

}  // namespace

// Up to 10 million points.
BENCHMARK(GrowingPlant)->Arg(1)->Arg(6)->Arg(36)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();
BENCHMARK(DenserScan)->Arg(400)->Arg(200)->Arg(90)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();
