#include <benchmark/benchmark.h>

#include <cmath>
#include <iostream>

#include "VRKPolyBasinSplitterOperator.h"
#include "VRKPolyPolylineMeshInserterOperator.h"
#include "VRKPolyWatershedBasinVolumeOpe.h"
#include "VRKPolyWatershedMeshMergerOpe.h"
#include "mesh/mesh_copy.h"
#include "support/terrains.h"
#include "system/output.h"

// Lakes, inserted lines and merged terrains of 10⁴ to 10⁶ vertices: times should grow with the number of
// vertices.

namespace {

VRKPolyPtr<VRKIPolyMesh> MakeTerrain(int cells, double turn = 0) {
  const auto mesh =
      support::MakeMesh(support::Turned(support::HillyTerrain(cells, 1, 0.1 * cells, 1), {0, 0, 1}, turn));
  mesh->GetTriangleNeighbors(1);
  return mesh;
}

// One basin that holds the whole terrain, half full.
void LakeVolume(benchmark::State& state) {
  const auto terrain = MakeTerrain(static_cast<int>(state.range(0)));
  VRKPolyWatershedSegmentationData_t data;
  auto& cell = data.m_Cells[1];
  for (const int t : terrain->GetTriangleIterator()) cell.m_Triangles.push_back(t);
  cell.m_SaddleVertex = terrain->GetNbVertices() / 2;
  const auto lake = VRKPolyWatershedBasinVolumeOpe::CreateInstance(data, *terrain);
  for (auto _ : state)
    for (const int mode : {VRKPolyWatershedBasinVolumeOpe::kBody, VRKPolyWatershedBasinVolumeOpe::kSurface}) {
      std::vector<VRKPolyWatershedBasinVolumeOpe::Triangle_t> triangles;
      if (lake->ComputeBasinVolume(1, triangles, mode) < 0) state.SkipWithError("no volume");
    }
}

template <class Edit>
void EditCopy(benchmark::State& state, Edit&& edit) {
  VRKHVMOutput::SetTarget(nullptr);
  const auto terrain = MakeTerrain(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    state.PauseTiming();
    const auto copy = VRKPolyMeshCopier::Copy(*terrain);
    state.ResumeTiming();
    if (edit(*copy) < 0) state.SkipWithError("failed");
  }
}

void SolidBelowALevel(benchmark::State& state) {
  std::cout.setstate(std::ios::failbit);  // a line for each level line
  EditCopy(state, [](VRKIPolyMesh& mesh) {
    return VRKPolyBasinSplitterOperator::CreateInstance(mesh, 0.001)
        ->Run(VRKPolyBasinSplitterOperator::kBelow);
  });
  std::cout.clear();
}

// A spiral that crosses some twenty times as many edges as the terrain has cells on a side.
void InsertedLine(benchmark::State& state) {
  const double size = static_cast<double>(state.range(0));
  std::vector<VRKMathPoint2D> line;
  for (double turn = 0; turn < 60; turn += 0.1)
    line.push_back({size * (0.5 + turn / 130 * std::cos(turn)), size * (0.5 + turn / 130 * std::sin(turn))});
  EditCopy(state, [&](VRKIPolyMesh& mesh) {
    std::vector<int> vertices;
    return VRKPolyPolylineMeshInserterOperator::CreateInstance(mesh, VRKGetDefaultTolerance())
        ->Run(line, vertices);
  });
}

// Two terrains that lie across each other: most edges cross some of the other terrain.
void MergedTerrains(benchmark::State& state) {
  const int cells = static_cast<int>(state.range(0) / std::sqrt(2));  // vertices of both together
  const auto one = MakeTerrain(cells), other = MakeTerrain(cells, 0.3);
  VRKPolyPtr<VRKIPolyMesh> merged;
  for (auto _ : state)
    if (VRKPolyWatershedMeshMergerOpe::CreateInstance({one.get(), other.get()})->Run(merged) < 0)
      state.SkipWithError("not merged");
}

BENCHMARK(LakeVolume)->Arg(100)->Arg(316)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(SolidBelowALevel)->Arg(100)->Arg(316)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(InsertedLine)->Arg(100)->Arg(316)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(MergedTerrains)->Arg(100)->Arg(316)->Arg(1000)->Unit(benchmark::kMillisecond);

}  // namespace
