/*
 * Times operators that compute vertex normals, areas, curvatures, rings, gradients, feature lines,
 * smoothing and clusters on one kind of mesh. Most go through Measure, which makes the torus once
 * and then calls the given function on it in the timed loop. The functions construct their
 * operator themselves, so its set-up is timed together with Run. Throughout, a negative return
 * value counts as failure.
 */
#include <benchmark/benchmark.h>

#include "VRKPolyFeatureLinesDetector.h"
#include "VRKPolyMappingSegmentation.h"
#include "VRKPolyMeshBilateralFiltering.h"
#include "VRKPolyMeshKRingOpe.h"
#include "VRKPolyMeshScalarDerivativeOpe.h"
#include "VRKPolyVertexCurvatureAttributeOpe.h"
#include "VRKPolyVertexNormalAttributeOpe.h"
#include "VRKPolyVoronoiWeighting.h"
#include "support/shapes.h"

// Every operator on a noisy torus of about as many vertices as the argument says. The adjacency of the mesh
// is made before.

namespace {

VRKPolyPtr<VRKIPolyMesh> MakeTorus(const benchmark::State& state) {
  // The torus gets 3 * tube by tube vertices, in the ratio of its radii 30 and 10, which keeps the
  // cells about square. For 100000, tube is 182 and the mesh has 546 * 182 = 99372 vertices.
  const int tube = static_cast<int>(std::sqrt(static_cast<double>(state.range(0)) / 3));
  auto mesh = support::MakeMesh(support::WithNoise(support::Torus(30, 10, 3 * tube, tube), 0.002, 1));
  // The result is dropped: the call is there for the tables it leaves in the mesh, which would
  // otherwise be made, and timed, in the first iteration.
  mesh->GetTriangleNeighbors(1);
  return mesh;
}

template <class Operator>
void Measure(benchmark::State& state, Operator&& run) {
  const auto mesh = MakeTorus(state);
  for (auto _ : state)
    if (run(*mesh) < 0) state.SkipWithError("failed");
}

void Normals(benchmark::State& state) {
  Measure(state, [](const VRKIPolyMesh& mesh) {
    return VRKPolyVertexNormalAttributeOpe(mesh, VRKGetDefaultTolerance()).Run();
  });
}
void VoronoiAreas(benchmark::State& state) {
  Measure(state, [](const VRKIPolyMesh& mesh) {
    return VRKPolyVoronoiWeighting(mesh, VRKGetDefaultTolerance()).Run();
  });
}
void Curvatures(benchmark::State& state) {
  Measure(state, [](const VRKIPolyMesh& mesh) {
    return VRKPolyVertexCurvatureAttributeOpe(mesh, VRKGetDefaultTolerance(), true).Run();
  });
}
void TwoRings(benchmark::State& state) {
  Measure(state, [](const VRKIPolyMesh& mesh) { return VRKPolyMeshKRingOpe(mesh, 2).Run(); });
}
void Gradients(benchmark::State& state) {
  Measure(state, [](const VRKIPolyMesh& mesh) {
    // The vector of values, one a vertex, is built inside the timed call and so adds to the time.
    // The field is constant, so its true gradient is zero; the benchmark looks at the return value
    // and not at the gradients.
    return VRKPolyMeshScalarDerivativeOpe(
               mesh, std::vector<double>(static_cast<std::size_t>(mesh.GetNbVertices()), 1.0))
        .Run();
  });
}
void FeatureLines(benchmark::State& state) {
  Measure(state, [](const VRKIPolyMesh& mesh) { return VRKPolyFeatureLinesDetector(mesh, nullptr).Run(); });
}
void Smoothing(benchmark::State& state) {
  const auto mesh = MakeTorus(state);
  for (auto _ : state)
    if (VRKPolyMeshBilateralFiltering(*mesh, VRKGetDefaultTolerance(), 0.01, 0.1).Run(1) < 0)
      state.SkipWithError("failed");
}
void KMeans(benchmark::State& state) {
  Measure(state, [](const VRKIPolyMesh& mesh) {
    // The settings are made on a new object in each iteration, before Run, so no clusters are
    // carried over from the iteration before.
    VRKPolyMappingSegmentation segmentation(&mesh);
    segmentation.SetKMeansParams(12, VRKPolyCriterionForMappingSegmentation::NORMALS);
    segmentation.SetSplitOption(true);
    return segmentation.Run();
  });
}

// This macro brings its own leading arrow, so it follows BENCHMARK(...) directly and further
// options can be chained after it.
#define VRK_SIZES ->Arg(100000)->Arg(1000000)->Unit(benchmark::kMillisecond)
BENCHMARK(Normals) VRK_SIZES;
BENCHMARK(VoronoiAreas) VRK_SIZES;
BENCHMARK(Curvatures) VRK_SIZES->MeasureProcessCPUTime();  // of all threads together
BENCHMARK(TwoRings) VRK_SIZES;
BENCHMARK(Gradients) VRK_SIZES;
BENCHMARK(FeatureLines) VRK_SIZES;
BENCHMARK(Smoothing) VRK_SIZES;
BENCHMARK(KMeans) VRK_SIZES;

}  // namespace
