/*
 * Times the mesh class at the scale of a large terrain. The benchmarks that need a ready mesh
 * build it from one shared shape before their timed loop, or with the clock paused, so that the
 * loop holds only the operation in question. Tables that the mesh makes on demand are asked for
 * beforehand where they are not the subject, since otherwise the first read or edit would pay for
 * them. The reading benchmarks all go through one walker, which visits each vertex once per round
 * in the order that the argument selects.
 */
#include <benchmark/benchmark.h>

#include <numeric>
#include <random>

#include "mesh/mesh_copy.h"
#include "support/terrains.h"

// A terrain of a million vertices and two million triangles: building it, its adjacency, edits, and reads in
// sequence and at random, where cache misses are the price. Times per element are in the counter.

namespace {

const support::Shape& GetShape() {
  // Generated at the first call and kept until the program ends, so that all benchmarks work on
  // the same terrain without generating it again. The fixed seed makes it the same in each run of
  // the program.
  static const support::Shape shape = support::RandomTerrain(1000, 10, 5, 1);
  return shape;
}

void Build(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(support::MakeMesh(GetShape()));
}

// The same, one vertex and one triangle at a time.
void BuildOneByOne(benchmark::State& state) {
  const support::Shape& shape = GetShape();
  for (auto _ : state) {
    const auto mesh = VRKIPolyMesh::New();
    for (const VRKMathPoint& p : shape.points) mesh->AddVertex(p);
    for (const auto& [a, b, c] : shape.triangles) mesh->AddTriangle(a, b, c);
    benchmark::DoNotOptimize(mesh->GetNbTriangles());
  }
  // The count is multiplied by the rounds and divided by the time, then inverted, which gives
  // seconds per element. With three million elements and 0.3 s a round, the counter shows 100 ns.
  state.counters["each"] =
      benchmark::Counter(static_cast<double>(shape.points.size() + shape.triangles.size()),
                         benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

// Some triangles are copied from the terrain, which carries one given normal and has just been edited.
void CopyPart(benchmark::State& state) {
  const auto mesh = support::MakeMesh(GetShape());
  mesh->SetNormal(mesh->GetTriangle(1)[0], {0, 0, 1});
  std::vector<int> part(static_cast<std::size_t>(state.range(0)));
  // Triangle numbers start at 1, so an argument of 100 copies triangles 1 to 100. The largest
  // argument takes about half of the terrain.
  std::iota(part.begin(), part.end(), 1);
  for (auto _ : state) {
    // Writing the vertex back to where it is keeps the shape, so each round copies the same
    // geometry, yet the mesh has gone through an edit before each copy.
    mesh->SetVertexPosition(1, mesh->GetVertexPosition(1));
    benchmark::DoNotOptimize(VRKPolyMeshCopyOper().Run(*mesh, part));
  }
  state.counters["each"] =
      benchmark::Counter(static_cast<double>(part.size()),
                         benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

// Rows of triangles by vertex, then neighbours by triangle, then normals: each made at the first question.
void Adjacency(benchmark::State& state) {
  // The mesh is new in each round because a table, once made, would answer the next round at no
  // cost.
  for (auto _ : state) {
    state.PauseTiming();
    const auto mesh = support::MakeMesh(GetShape());
    // The argument names the stage to be timed, and the stages before it are made while the clock
    // stands. With 2, rows and neighbours are ready and only the normals are timed; with 0,
    // nothing is prepared.
    if (state.range(0) > 0) benchmark::DoNotOptimize(mesh->GetFacetNeighborsOfVertex(1));
    if (state.range(0) > 1) benchmark::DoNotOptimize(mesh->GetTriangleNeighbors(1));
    state.ResumeTiming();
    switch (state.range(0)) {
      case 0:
        benchmark::DoNotOptimize(mesh->GetFacetNeighborsOfVertex(1));
        break;
      case 1:
        benchmark::DoNotOptimize(mesh->GetTriangleNeighbors(1));
        break;
      default:
        benchmark::DoNotOptimize(mesh->GetNormal(1));
    }
  }
}

// One triangle is replaced by three round a new vertex.
void Edits(benchmark::State& state) {
  constexpr int kCount = 100000;
  std::mt19937 random(1);
  for (auto _ : state) {
    state.PauseTiming();
    const auto mesh = support::MakeMesh(GetShape());
    // Makes the adjacency before the clock runs, so that the edits are timed on a mesh that
    // already has it.
    mesh->GetTriangleNeighbors(1);
    state.ResumeTiming();
    for (int i = 0; i < kCount; ++i) {
      // Gives a number from 1 to 2,000,000, the triangles present at the start. Some 2,500 of the
      // 100,000 draws repeat an earlier one.
      const int t = 1 + static_cast<int>(random() % 2000000u);
      const auto [a, b, c] = mesh->GetTriangle(t);
      // A first vertex of 0 stands for a triangle that is no longer there. Such a round does
      // nothing but still counts in the time per edit.
      if (a == 0) continue;
      // The new vertex lies on a, so the triangle b, c, centre keeps the old shape and the two
      // others have no area. The work on the connections is the same as for a vertex inside.
      const int centre = mesh->AddVertex(mesh->GetVertexPosition(a));
      // Removal comes first: otherwise the edges of the old triangle would for a moment belong to
      // one triangle too many. The three new ones run round in the same direction as the old one.
      mesh->RemoveTriangle(t);
      mesh->AddTriangle(a, b, centre);
      mesh->AddTriangle(b, c, centre);
      mesh->AddTriangle(c, a, centre);
    }
  }
  state.counters["each"] =
      benchmark::Counter(kCount, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

// Reads something at each vertex and reports the time per vertex. The reader gets the mesh as
// const and returns a value, which is kept from being optimised away.
template <class Read>
void Walk(benchmark::State& state, Read&& read) {
  const auto mesh = support::MakeMesh(GetShape());
  mesh->GetTriangleNeighbors(1);
  std::vector<int> order(static_cast<std::size_t>(mesh->GetNbVertices()));
  std::iota(order.begin(), order.end(), 1);
  // The seed is fixed, so the random order is the same for each kind of read. The list of numbers
  // itself is still read from front to back, and only the accesses to the mesh jump about.
  if (state.range(0) != 0) std::shuffle(order.begin(), order.end(), std::mt19937(1));
  for (auto _ : state)
    for (const int v : order) benchmark::DoNotOptimize(read(*mesh, v));
  state.counters["each"] =
      benchmark::Counter(static_cast<double>(order.size()),
                         benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
void Positions(benchmark::State& state) {
  Walk(state, [](const VRKIPolyMesh& mesh, int v) { return mesh.GetVertexPosition(v); });
}
void TrianglesOfVertices(benchmark::State& state) {
  // Taking the last triangle makes the read reach the row itself and not just its place. It needs
  // a vertex with at least one triangle.
  Walk(state, [](const VRKIPolyMesh& mesh, int v) { return mesh.GetFacetNeighborsOfVertex(v).back(); });
}
void NeighboursOfVertices(benchmark::State& state) {
  // One list serves all vertices, so that making a new one is not part of each read.
  VRKRawCollint list;
  Walk(state, [&](const VRKIPolyMesh& mesh, int v) {
    mesh.GetVertexNeighborsOfVertex(v, list);
    return list.Size();
  });
}
void BordersAtVertices(benchmark::State& state) {
  Walk(state, [](const VRKIPolyMesh& mesh, int v) { return mesh.IsBoundaryVertex(v); });
}
void Edges(benchmark::State& state) {
  Walk(state, [](const VRKIPolyMesh& mesh, int v) { return mesh.GetEdgeTrianglePair(v, v + 1); });
}

BENCHMARK(Build)->Unit(benchmark::kMillisecond);
BENCHMARK(BuildOneByOne)->Unit(benchmark::kMillisecond);
BENCHMARK(CopyPart)->Arg(100)->Arg(10000)->Arg(1000000)->Unit(benchmark::kMicrosecond);
// Runs with 0, 1 and 2, the three stages that the switch in Adjacency tells apart.
BENCHMARK(Adjacency)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);
BENCHMARK(Edits)->Unit(benchmark::kMillisecond);
// 0 in sequence, 1 at random
BENCHMARK(Positions)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(TrianglesOfVertices)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(NeighboursOfVertices)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(BordersAtVertices)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(Edges)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

}  // namespace
