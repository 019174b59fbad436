/*
 * Times the triangle search tree and the tools that work on whole meshes. Each benchmark makes its
 * terrain, with the adjacency, before the clock starts, and the argument is the number of cells
 * along a side. Single queries are too short to time one by one, so they are asked in batches of
 * random points against a tree made once.
 */
#include <benchmark/benchmark.h>

#include <random>

#include "mesh_tools/components.h"
#include "mesh_tools/holes.h"
#include "mesh_tools/plane_section.h"
#include "mesh_tools/triangle_tree.h"
#include "support/terrains.h"

// Search tree, sections and borders on terrains of 700 and of two million triangles. Times of single queries
// are in the counter.

namespace {

VRKPolyPtr<VRKIPolyMesh> MakeTerrain(const benchmark::State& state) {
  auto mesh = support::MakeMesh(support::HillyTerrain(static_cast<int>(state.range(0)), 1, 20, 1));
  // Asks for neighbours once so that the tools are not charged for making the adjacency.
  mesh->GetTriangleNeighbors(1);
  return mesh;
}

void BuildTree(benchmark::State& state) {
  const auto mesh = MakeTerrain(state);
  for (auto _ : state) benchmark::DoNotOptimize(VRKPolyTriangleTree(*mesh));
}

// Runs the query at 10,000 points a round. The mesh is declared before the tree and so outlives
// it.
template <class Query>
void Ask(benchmark::State& state, Query&& query) {
  constexpr int kCount = 10000;
  const auto mesh = MakeTerrain(state);
  const VRKPolyTriangleTree tree(*mesh);
  const VRKMathPoint high = mesh->GetBoundingBox().GetHighLimit();
  std::mt19937 random(1);
  std::uniform_real_distribution<double> unit;
  // The points fill the box between the origin and the highest corner. Braces evaluate from left
  // to right, so x, y and z take their random numbers in a fixed order. The generator runs on from
  // round to round, which gives each round new points.
  for (auto _ : state)
    for (int i = 0; i < kCount; ++i)
      query(tree, {high.x * unit(random), high.y * unit(random), high.z * unit(random)});
  state.counters["each"] =
      benchmark::Counter(kCount, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
void ClosestPoint(benchmark::State& state) {
  Ask(state, [](const VRKPolyTriangleTree& tree, const VRKMathPoint& p) {
    benchmark::DoNotOptimize(tree.GetClosest(p));
  });
}
void VerticalLine(benchmark::State& state) {
  Ask(state, [](const VRKPolyTriangleTree& tree, const VRKMathPoint& p) {
    benchmark::DoNotOptimize(tree.GetVerticalHits(p.x, p.y));
  });
}

void Section(benchmark::State& state) {
  const auto mesh = MakeTerrain(state);
  VRKPolyPlaneMeshIntersector intersector;
  // An upright plane, oblique to the sides of the terrain. With 1000 cells it is x + 0.3y = 500,
  // which enters at x = 500 and has reached x = 200 at y = 1000.
  const VRKMathPlane plane({0.5 * static_cast<double>(state.range(0)), 0, 0}, {1, 0.3, 0});
  intersector.Intersect(plane, *mesh);  // makes the tree, which serves further planes
  for (auto _ : state) benchmark::DoNotOptimize(intersector.Intersect(plane, *mesh));
}
void Borders(benchmark::State& state) {
  const auto mesh = MakeTerrain(state);
  for (auto _ : state) benchmark::DoNotOptimize(VRKPolyGetHolesOper::Run(*mesh));
}
void Components(benchmark::State& state) {
  const auto mesh = MakeTerrain(state);
  for (auto _ : state) benchmark::DoNotOptimize(VRKPolyMeshComponentOper::Run(*mesh));
}

// Starts with an arrow because it continues the registration before it. 19 cells along a side make
// 2 × 19 × 19 = 722 triangles, and 1000 make two million.
#define VRK_SIZES ->Arg(19)->Arg(1000)->Unit(benchmark::kMillisecond)
BENCHMARK(BuildTree) VRK_SIZES;
BENCHMARK(ClosestPoint) VRK_SIZES;
BENCHMARK(VerticalLine) VRK_SIZES;
BENCHMARK(Section) VRK_SIZES;
BENCHMARK(Borders) VRK_SIZES;
BENCHMARK(Components) VRK_SIZES;

}  // namespace
