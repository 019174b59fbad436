/*
 * Times three ways of finding a fillet on the same kind of band: from a list of its triangles, by
 * sections, and by growing from one triangle. Each benchmark builds its band before the loop and a
 * new recogniser inside it, so construction is part of the measured time. A result that is no
 * fillet, or too small a one, marks the run as an error.
 */
#include <benchmark/benchmark.h>

#include "VRKPolyP2D_FilletSegmentation_V7K.h"
#include "VRKPolyP2D_RecognizeFilletV_2.h"
#include "fillet_sections/recognize_fillet_by_sections.h"
#include "support/shapes.h"
#include "system/output.h"

namespace {

// A blend along a quarter of a ring: many sections long, its triangles about square.
VRKPolyPtr<VRKIPolyMesh> MakeBand(benchmark::State& state) {
  VRKHVMOutput::SetTarget(nullptr);
  // The arc along, 50 * pi / 2, is ten times the arc across, 5 * pi / 2, hence ten times the
  // cells. At two triangles a cell that makes 20 * strips²: an argument of 1000 gives 7 strips, 70
  // cells along and 980 triangles.
  const int strips = static_cast<int>(std::sqrt(static_cast<double>(state.range(0)) / 20)),
            along = 10 * strips;
  auto band = support::MakeMesh(support::Torus(50, 5, along, strips, VRKPI / 2, 0, VRKPI / 2));
  state.counters["triangles"] = band->GetNbTriangles();
  return band;
}

void RecognizeAtVertices(benchmark::State& state) {
  const auto band = MakeBand(state);
  const std::vector<int> triangles = support::NumberFrom1(band->GetNbTriangles());
  for (auto _ : state) {
    VRKPolyP2D_RecognizeFilletV_2 recogniser(band.get(), triangles);
    recogniser.SetReturnPointSection();
    recogniser.Run();
    VRKPolyGeometricForm form;
    recogniser.GetInfoFillet(form);
    if (!form.IsFillet()) state.SkipWithError("no fillet");
  }
}
BENCHMARK(RecognizeAtVertices)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

void RecognizeBySections(benchmark::State& state) {
  const auto band = MakeBand(state);
  for (auto _ : state) {
    VRKPolyRecognizeFilletBySections recogniser(band.get());
    if (recogniser.Run() != 0 || !recogniser.GetForm().IsFillet()) state.SkipWithError("no fillet");
  }
}
BENCHMARK(RecognizeBySections)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

void GrowFromTriangle(benchmark::State& state) {
  const auto band = MakeBand(state);
  const std::vector<int> triangles = support::NumberFrom1(band->GetNbTriangles());
  for (auto _ : state) {
    VRKPolyP2D_FilletSegmentation_V7K growth(band.get(), triangles, band->GetNbTriangles() / 2);
    growth.Run();
    VRKRawCollint fillet;
    growth.GetSegmentedTriangle(fillet);
    // Growth may stop short of the rim, but must reach half of the band: 490 of 980 triangles.
    if (fillet.Size() < band->GetNbTriangles() / 2) state.SkipWithError("no fillet");
  }
}
BENCHMARK(GrowFromTriangle)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

}  // namespace
