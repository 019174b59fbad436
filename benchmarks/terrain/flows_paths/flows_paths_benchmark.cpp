/*
 * Times the operators that follow water over a terrain and those that cut or join terrains. The
 * argument is the number of cells along a side, and what an operator needs from earlier ones, such
 * as flows, basins or a drop path, is prepared before the timed loop. Operators that change their
 * mesh run on a copy made with the clock paused. Those that print are silenced, and the standard
 * output is restored at the end for the results.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <iostream>

#include "VRKPolyBasinSplitterOperator.h"
#include "VRKPolyLongestPathInBasinOper.h"
#include "VRKPolyPolylineMeshInserterOperator.h"
#include "VRKPolyWatershedBasinVolumeOpe.h"
#include "VRKPolyWatershedContributionsOperator.h"
#include "VRKPolyWatershedFlowGraphOpe.h"
#include "VRKPolyWatershedMeshMergerOpe.h"
#include "mesh/mesh_copy.h"
#include "support/terrains.h"
#include "system/output.h"

// Flows, lakes, inserted lines and merged terrains of 10⁴ to 10⁶ vertices: times should grow with the number
// of vertices.

namespace {

// Cells have size 1 and the relief grows with the side, so terrains of different size have similar
// slopes. The turn is about the vertical axis.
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
  // The basin is put together by hand instead of by a segmentation. Its key, 1, is the number that
  // ComputeBasinVolume is asked for below.
  auto& cell = data.m_Cells[1];
  for (const int t : terrain->GetTriangleIterator()) cell.m_Triangles.push_back(t);
  // Takes the vertex in the middle of the numbering as the saddle.
  cell.m_SaddleVertex = terrain->GetNbVertices() / 2;
  const auto lake = VRKPolyWatershedBasinVolumeOpe::CreateInstance(data, *terrain);
  for (auto _ : state)
    for (const int mode : {VRKPolyWatershedBasinVolumeOpe::kBody, VRKPolyWatershedBasinVolumeOpe::kSurface}) {
      // A new list for each mode, so that neither sees the triangles of the other. One round
      // covers both modes.
      std::vector<VRKPolyWatershedBasinVolumeOpe::Triangle_t> triangles;
      if (lake->ComputeBasinVolume(1, triangles, mode) < 0) state.SkipWithError("no volume");
    }
}

// Gives the edit a fresh copy in each round, because a second edit of the same mesh would meet the
// results of the first. A negative result is a failure.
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
  // Some 600 points in nine and a half turns. The radius grows to 60 / 130 = 0.46 of the side, so
  // round the centre at 0.5 the line stays between 0.04 and 0.96 of it, inside the terrain.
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
  // Dividing the side by √2 halves the area: 1000 becomes 707, and twice 707 × 707 is close to a
  // million.
  const int cells = static_cast<int>(state.range(0) / std::sqrt(2));  // vertices of both together
  // The second has the same relief but is turned by 0.3, so that its edges do not fall on those of
  // the first. Both must live through the loop, as the merger is handed bare pointers.
  const auto one = MakeTerrain(cells), other = MakeTerrain(cells, 0.3);
  VRKPolyPtr<VRKIPolyMesh> merged;
  for (auto _ : state)
    if (VRKPolyWatershedMeshMergerOpe::CreateInstance({one.get(), other.get()})->Run(merged) < 0)
      state.SkipWithError("not merged");
}

// Quiet while it lives: terrain operators print the time of each loop.
struct Silence {
  // Needs a named object: a temporary would end, and bring the output back, within its own
  // statement.
  Silence() {
    VRKHVMOutput::SetTarget(nullptr);
    std::cout.setstate(std::ios::failbit);
  }
  // Makes the standard output usable again, through which the results are printed.
  ~Silence() { std::cout.clear(); }
};

void FlowGraph(benchmark::State& state) {
  const Silence silence;
  const auto terrain = MakeTerrain(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    // Empty at the start of each round, so that an operator that yields nothing cannot pass with
    // the flows of the round before.
    std::shared_ptr<VRKPolyWatershedFlowGraph> flows;
    VRKPolyWatershedFlowGraphOpe::CreateInstance(*terrain, VRKGetDefaultTolerance())->Run(flows);
    if (!flows) state.SkipWithError("no flows");
  }
}

// The first one, with the search for the watershed lines, or any other; above the middle of a valley edge
// that has the most water of its own.
void OneCatchment(benchmark::State& state, bool isFirst) {
  const Silence silence;
  const auto terrain = MakeTerrain(static_cast<int>(state.range(0)));
  std::shared_ptr<VRKPolyWatershedFlowGraph> flows;
  VRKPolyWatershedFlowGraphOpe::CreateInstance(*terrain, VRKGetDefaultTolerance())->Run(flows);
  // Compares the flows and takes the key of the largest, a pair of vertices. There must be at
  // least one valley edge, as the iterator is read without a test.
  const auto edge = std::max_element(flows->m_ValleyEdgeFlows.begin(), flows->m_ValleyEdgeFlows.end(),
                                     [](const auto& a, const auto& b) { return a.second < b.second; })
                        ->first;
  const VRKMathPoint middle =
      Lerp(terrain->GetVertexPosition(edge.first), terrain->GetVertexPosition(edge.second), 0.5);
  // The middle of an edge lies on the border of both its triangles, so either would do as the
  // start; the first is taken.
  const int triangle = terrain->GetEdgeTrianglePair(edge.first, edge.second)[0];
  auto contributions =
      VRKPolyWatershedContributionsOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
  contributions->Init();
  for (auto _ : state) {
    // A new operator brings nothing from earlier runs, so each round pays in full. Otherwise one
    // operator serves all rounds and can use again what it has found.
    if (isFirst) {
      contributions =
          VRKPolyWatershedContributionsOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
      contributions->Init();
    }
    VRKPolyPtr<VRKIPolyMesh> area;
    VRKPolyWatershedContributionsOperator::ContributionPaths_t paths;
    if (contributions->Run(middle, triangle, area, paths) < 0) state.SkipWithError("no catchment");
  }
}

void LongestPaths(benchmark::State& state) {
  const Silence silence;
  const auto terrain = MakeTerrain(static_cast<int>(state.range(0)));
  const VRKTolerance& tolerance = VRKGetDefaultTolerance();
  const auto watershed = VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, tolerance);
  VRKPolyWatershedSegmentationData_t basins;
  watershed->Run(basins);
  // The basins are used together with the mesh that the segmentation hands out, so the operators
  // below take this one and not the terrain.
  const auto mesh = watershed->GetMesh();
  std::vector<int> bottoms;
  for (const auto& [bottom, cell] : basins.m_Cells) bottoms.push_back(bottom);
  // Handed to the drop path operator on creation, and declared before it so as to outlive it.
  VRKPolyPtr<VRKIPolyMesh> tilted;
  // This one is given the basins, so the segmentation must have run before. Init comes before the
  // loop, which leaves only the longest paths in the time.
  const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, tolerance, basins, tilted);
  drop->Init();
  for (auto _ : state)
    if (VRKPolyLongestPathInBasinOper::CreateInstance(*mesh, tolerance, bottoms, *watershed, *drop, nullptr)
            ->Init(&basins) < 0)
      state.SkipWithError("no paths");
}

// Each step of the side, from 100 to 316 to 1000, is about ten times as many vertices, so a time
// in proportion grows tenfold.
BENCHMARK(FlowGraph)->Arg(100)->Arg(316)->Arg(1000)->Unit(benchmark::kMillisecond);
// The captured value becomes the second parameter: First makes a new operator in each round, Next
// keeps one.
BENCHMARK_CAPTURE(OneCatchment, First, true)->Arg(100)->Arg(316)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(OneCatchment, Next, false)->Arg(100)->Arg(316)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(LongestPaths)->Arg(100)->Arg(316)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(LakeVolume)->Arg(100)->Arg(316)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(SolidBelowALevel)->Arg(100)->Arg(316)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(InsertedLine)->Arg(100)->Arg(316)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(MergedTerrains)->Arg(100)->Arg(316)->Arg(1000)->Unit(benchmark::kMillisecond);

}  // namespace
