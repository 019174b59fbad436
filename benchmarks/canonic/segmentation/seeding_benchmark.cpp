/*
 * Times the segmentation of whole surfaces on shapes chosen to load it in different ways: many
 * patches, one patch with many neighbours, noise, doubled or tangled triangles. The shape
 * functions build their points and triangles, with vertices numbered from 1, and Segment runs the
 * detection on them with or without merging. Three further benchmarks stand apart: one on a closed
 * curve, one that reads the heap to find the memory per seed plane, and one that looks for the six
 * planes of a box in a point cloud.
 */
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <map>
#include <random>

#include "VRKPolyCanonicDetectOper.h"
#include "VRKPolyCanonicDetectOperOnCloud.h"
#include "segmentation_seeds/plane_seeds.h"
#include "support/form_families.h"
#include "support/shapes.h"
#include "system/output.h"

// Dividing a surface of 10,000 to a million triangles into its first patches, or, with merge stages, into its
// faces. On a free form every triangle is a seed plane of its own, and nearly all attempts to grow a band
// fail.

namespace {

// A shaft with steps and fillets; `around` triangles wide, as many rows in each fillet as its length asks
// for.
support::Shape MachinedPart(int around) {
  // Pairs of radius and height. Each step adds a cylinder wall, a fillet of radius 5 and a flat
  // ring out to the next radius: the first goes up to (10, 20), round to (15, 25) and out to (22,
  // 25), where the next wall starts.
  std::vector<VRKMathPoint2D> profile{{10, 0}};
  for (int step = 0; step < 5; ++step) {
    const double x = 10 + 12 * step, z = 30 * step + 20;
    // The fillet's arc, 5 * pi / 2, is a sixteenth of a full turn at radius 20, so cells there are
    // about square. 120 around gives 7 rows, and 5 * (7 + 2) * 120 * 2 = 10800 triangles in all.
    const int rows = std::max(2, around / 16);
    for (int i = 0; i <= rows; ++i) {
      const double angle = support::kFullTurn / 4 * i / rows;
      profile.push_back({x + 5 - 5 * std::cos(angle), z + 5 * std::sin(angle)});
    }
    profile.push_back({x + 12, z + 5});
  }
  return support::Revolved(profile, false, around);
}

support::Shape FreeForm(int cells) {
  support::Shape sheet = support::Patch(100, 100, cells, cells);
  for (VRKMathPoint& p : sheet.points)
    p.z = 5 * std::sin(0.07 * p.x) * std::cos(0.05 * p.y) + 2 * std::sin(0.23 * p.x + 0.11 * p.y);
  return sheet;
}

// A plate of cells × cells squares, each with a round hole and its wall: one plane with thousands of
// neighbours.
support::Shape PerforatedPlate(int cells) {
  // Has to be a multiple of 8: a direction must hit each corner of the square, or the corner would
  // be cut off, and the points on opposite sides must match those of the next squares.
  constexpr int kAround = 16;
  support::Shape plate;
  std::map<std::pair<long, long>, int> rims;  // squares share the vertices on their sides
  const auto add = [&](double x, double y, double z) {
    plate.points.push_back({x, y, z});
    // The size after the push is the number of the new vertex, counted from 1. That leaves 0 free
    // to mean "not made yet" in rims.
    return static_cast<int>(plate.points.size());
  };
  for (int square = 0; square < cells * cells; ++square) {
    std::array<std::array<int, 3>, kAround> columns;  // on the square's side, on the hole, below it
    for (int k = 0; k < kAround; ++k) {
      const double angle = support::kFullTurn * k / kAround, c = std::cos(angle), s = std::sin(angle);
      const double x = 10 * (square / cells) + 5, y = 10 * (square % cells) + 5;
      // The distance from the centre to the square's side in this direction: 5 straight across, 5
      // / 0.707 = 7.07 towards a corner.
      const double reach = 5 / std::max(std::abs(c), std::abs(s));
      // Rounding to a ten-thousandth gives both squares the same key even if their sums differ in
      // the last digits. The reference stays valid while add runs, as that changes the points and
      // not the map.
      int& rim = rims[{std::lround(1e4 * (x + reach * c)), std::lround(1e4 * (y + reach * s))}];
      if (rim == 0) rim = add(x + reach * c, y + reach * s, 0);
      columns[k] = {rim, add(x + 3 * c, y + 3 * s, 0), add(x + 3 * c, y + 3 * s, -5)};
    }
    for (int k = 0; k < kAround; ++k)
      for (int row = 0; row < 2; ++row) {
        // The remainder joins the last column to the first. Row 0 is the flat part round the hole,
        // row 1 its wall, which makes 64 triangles a square and a million for 125 × 125 squares.
        const auto &p = columns[k], &q = columns[(k + 1) % kAround];
        plate.triangles.push_back({p[row], q[row], q[row + 1]});
        plate.triangles.push_back({p[row], q[row + 1], p[row + 1]});
      }
  }
  return plate;
}

// One plane with studs × studs pyramids on it, whose sides are all small planes.
support::Shape StuddedPlate(int studs) {
  // Size and cell count are equal, so the cells are one unit wide. Raising one vertex in three
  // each way leaves a flat strip between neighbouring pyramids, through which the plate stays
  // connected.
  support::Shape plate = support::Patch(3 * studs, 3 * studs, 3 * studs, 3 * studs);
  for (VRKMathPoint& p : plate.points)
    if (std::lround(p.x) % 3 == 1 && std::lround(p.y) % 3 == 1) p.z = 0.5;
  return plate;
}

support::Shape FoldedSheet(int cells) {  // two planes that meet at 8 degrees, one of them a narrow strip
  support::Shape sheet = support::Patch(100, 100, cells, cells);
  // The strip is two cells wide: with 70 cells the fold is at x = 97.14.
  const double fold = 100 - 200.0 / cells, angle = support::kFullTurn * 8 / 360;
  // Turns the strip about the fold line, which keeps its width. A vertex on the line that rounding
  // puts just past it moves by next to nothing.
  for (VRKMathPoint& p : sheet.points)
    if (p.x > fold) p = {fold + (p.x - fold) * std::cos(angle), p.y, (p.x - fold) * std::sin(angle)};
  return sheet;
}

// Flat triangles on a coarse turned part, each side cut in so many.
support::Shape FacetedPart(int cuts) {
  const support::Shape part = support::TurnedPart();
  support::Shape faceted;
  for (const std::array<int, 3>& triangle : part.triangles) {
    const VRKMathPoint &a = part.points[triangle[0] - 1], &b = part.points[triangle[1] - 1],
                       &c = part.points[triangle[2] - 1];
    // The vertices of one triangle lie in rows of 1, 2, 3 and so on, so row i starts after i * (i
    // + 1) / 2 of them. With 2 cuts that is 6 vertices and 4 triangles; in general cuts²
    // triangles.
    const int first = static_cast<int>(faceted.points.size()) + 1;
    const auto getVertex = [&](int i, int j) { return first + i * (i + 1) / 2 + j; };
    for (int i = 0; i <= cuts; ++i)
      for (int j = 0; j <= i; ++j) {
        // Row 0 is a; in the last row j = 0 gives b and j = cuts gives c.
        faceted.points.push_back(
            a + (static_cast<double>(i - j) * (b - a) + static_cast<double>(j) * (c - a)) / cuts);
        // The last row has vertices but no triangles below it.
        if (i == cuts) continue;
        faceted.triangles.push_back({getVertex(i, j), getVertex(i + 1, j), getVertex(i + 1, j + 1)});
        if (j < i)
          faceted.triangles.push_back({getVertex(i, j), getVertex(i + 1, j + 1), getVertex(i, j + 1)});
      }
  }
  // Each large triangle brought its own vertices along its sides; welding joins them, without
  // which neighbours would not be connected.
  return support::Welded(faceted);
}

// Every triangle twice, as where two bodies touch all over.
support::Shape Doubled(support::Shape shape) {
  // A copy is needed because a vector may not be given a range of its own elements to insert.
  const std::vector<std::array<int, 3>> triangles = shape.triangles;
  shape.triangles.insert(shape.triangles.end(), triangles.begin(), triangles.end());
  return shape;
}

// Triangles between any three vertices, some thirty at each.
support::Shape RandomTriangles(int count) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> coordinate(0, 10);
  support::Shape soup;
  for (int i = 0; i < count / 10; ++i)
    soup.points.push_back({coordinate(random), coordinate(random), coordinate(random)});
  std::uniform_int_distribution<int> vertex(1, count / 10);
  // Counts the triangles kept, so rejected draws don't reduce the number. Needs a count of at
  // least 30: with fewer than three vertices no draw would pass the test and the loop would not
  // end.
  while (static_cast<int>(soup.triangles.size()) < count) {
    const std::array<int, 3> t{vertex(random), vertex(random), vertex(random)};
    if (t[0] != t[1] && t[1] != t[2] && t[2] != t[0]) soup.triangles.push_back(t);
  }
  return soup;
}

void Segment(benchmark::State& state, const support::Shape& shape, bool merge) {
  // Messages are switched off for the run, and the former target is put back at the end for
  // whatever runs next.
  std::ostream* messages = VRKHVMOutput::SetTarget(nullptr);
  const auto mesh = support::MakeMesh(shape);
  VRKPolyCanonicDetectOper segmentation;
  support::SwitchOnFamilies(segmentation);
  VRKPolyIntegerSetPartition patches;
  for (auto _ : state) segmentation.Run(*mesh, mesh->GetTriangleIterator(), patches, nullptr, merge);
  state.counters["triangles"] = mesh->GetNbTriangles();
  state.counters["patches"] = patches.GetSubSets().Size();
  // The rate counts millions of triangles per second, and inverting it gives microseconds per
  // triangle: a million triangles in 2 seconds is a rate of 0.5, shown as 2.
  state.counters["us/triangle"] =
      benchmark::Counter(1e-6 * mesh->GetNbTriangles(),
                         benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
  VRKHVMOutput::SetTarget(messages);
}

void SegmentMachinedPart(benchmark::State& state) {
  Segment(state, MachinedPart(static_cast<int>(state.range(0))), false);
}
void SegmentFreeForm(benchmark::State& state) {
  Segment(state, FreeForm(static_cast<int>(state.range(0))), false);
}
void RefineMachinedPart(benchmark::State& state) {
  Segment(state, MachinedPart(static_cast<int>(state.range(0))), true);
}
void RefineFreeForm(benchmark::State& state) {
  Segment(state, FreeForm(static_cast<int>(state.range(0))), true);
}
BENCHMARK(SegmentMachinedPart)->Arg(120)->Arg(400)->Arg(1250)->Unit(benchmark::kMillisecond);
BENCHMARK(SegmentFreeForm)->Arg(70)->Arg(223)->Arg(707)->Unit(benchmark::kMillisecond);
BENCHMARK(RefineMachinedPart)->Arg(120)->Arg(400)->Arg(1250)->Unit(benchmark::kMillisecond);
// Stops at 223 cells, about 99,000 triangles, where the run without merging goes on to 707, about
// a million.
BENCHMARK(RefineFreeForm)->Arg(70)->Arg(223)->Unit(benchmark::kMillisecond);

void RefinePerforatedPlate(benchmark::State& state) {
  Segment(state, PerforatedPlate(static_cast<int>(state.range(0))), true);
}
void RefineStuddedPlate(benchmark::State& state) {
  Segment(state, StuddedPlate(static_cast<int>(state.range(0))), true);
}
void RefineFoldedSheet(benchmark::State& state) {
  Segment(state, FoldedSheet(static_cast<int>(state.range(0))), true);
}
BENCHMARK(RefinePerforatedPlate)->Arg(12)->Arg(40)->Arg(125)->Unit(benchmark::kMillisecond);
BENCHMARK(RefineStuddedPlate)->Arg(12)->Arg(40)->Unit(benchmark::kMillisecond);
BENCHMARK(RefineFoldedSheet)->Arg(70)->Arg(223)->Arg(707)->Unit(benchmark::kMillisecond);

void RefineBall(benchmark::State& state) {
  Segment(state, support::Icosphere(100, static_cast<int>(state.range(0))), true);
}
void RefineNoisyCylinder(benchmark::State& state) {  // more noise than a form may have of itself
  const int cells = static_cast<int>(state.range(0));
  // Twice as many cells around as along, so 500 gives 1000 * 500 * 2, a million triangles.
  Segment(state, support::WithNoise(support::Tube(50, 200, 2 * cells, cells), 0.05, 1), true);
}
void RefineNoisyPlane(benchmark::State& state) {
  const int cells = static_cast<int>(state.range(0));
  Segment(state, support::WithNoise(support::Patch(100, 100, cells, cells), 0.05, 1), true);
}
void RefineNoisyBall(benchmark::State& state) {
  Segment(state, support::WithNoise(support::Icosphere(50, static_cast<int>(state.range(0))), 0.05, 1), true);
}
void RefineFacetedPart(benchmark::State& state) {
  Segment(state, FacetedPart(static_cast<int>(state.range(0))), true);
}
void RefineDoubledPart(benchmark::State& state) {
  Segment(state, Doubled(FacetedPart(static_cast<int>(state.range(0)))), true);
}
void RefineRandomTriangles(benchmark::State& state) {
  Segment(state, RandomTriangles(static_cast<int>(state.range(0))), true);
}
BENCHMARK(RefineBall)->Arg(4)->Arg(6)->Arg(7)->Unit(benchmark::kMillisecond);
BENCHMARK(RefineNoisyCylinder)->Arg(50)->Arg(150)->Arg(500)->Unit(benchmark::kMillisecond);
BENCHMARK(RefineNoisyPlane)->Arg(70)->Arg(223)->Arg(707)->Unit(benchmark::kMillisecond);
BENCHMARK(RefineNoisyBall)->Arg(5)->Arg(6)->Arg(8)->Unit(benchmark::kMillisecond);
BENCHMARK(RefineFacetedPart)->Arg(2)->Arg(8)->Arg(16)->Unit(benchmark::kMillisecond);
BENCHMARK(RefineDoubledPart)->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond);
BENCHMARK(RefineRandomTriangles)->Arg(1000)->Arg(10'000)->Unit(benchmark::kMillisecond);

// One arc, which grows both ways from where the numbering starts.
void ArcsOfRing(benchmark::State& state) {
  VRKIPolyCurve ring;
  for (int i = 0; i < state.range(0); ++i) {
    // The last angle is one step short of a full turn, so the first vertex is not repeated;
    // SetClosed supplies the edge that joins the ends.
    const double angle = support::kFullTurn * i / static_cast<double>(state.range(0));
    ring.AppendVertex({1000 * std::cos(angle), 1000 * std::sin(angle), 0});
  }
  ring.SetClosed(true);
  VRKPolyCanonicDetectOper segmentation;
  VRKPolyIntegerSetPartition arcs;
  for (auto _ : state) segmentation.Run(ring, ring.GetVertexIterator(), arcs, nullptr);
}
BENCHMARK(ArcsOfRing)->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

// Memory of the seed planes alone, one a triangle.
void MemoryOfSeeds(benchmark::State& state) {
  const auto mesh = support::MakeMesh(FreeForm(static_cast<int>(state.range(0))));
  // Made outside the loop, so their memory is not part of the difference taken there.
  const VRKPolyCanonicOperData data(mesh.get(), false);
  const VRKPolyCanonicTolerances tolerances;
  double bytes = 0;
  for (auto _ : state) {
    // Heap use is read before the partition, segments and seeds exist and again while they are
    // still alive, so the difference is what they hold, not what was freed on the way.
    const struct mallinfo2 before = mallinfo2();
    VRKPolyIntegerSetPartition partition;
    VRKPolySegmentManager segments(data, partition);
    VRKPolyPlaneSeedFinder seeds(tolerances, segments);
    // Facets already taken into a plane are passed over. All seeds are found first, then outlined,
    // then connected to their neighbours.
    for (const int facet : mesh->GetTriangleIterator())
      if (segments.IsElementAvailable(facet)) seeds.FindPlaneFromFacet(facet);
    seeds.SetOutlines(1);
    segments.ConnectAdjacentPatchs();
    const struct mallinfo2 after = mallinfo2();
    // Large blocks are mapped separately by malloc and counted in hblkhd, so both fields are
    // needed. Converting before subtracting keeps a decrease from wrapping round, as the fields
    // are unsigned.
    bytes = static_cast<double>(after.uordblks + after.hblkhd) -
            static_cast<double>(before.uordblks + before.hblkhd);
    state.counters["bytes/seed"] = bytes / segments.GetNbPatchs();
  }
}
BENCHMARK(MemoryOfSeeds)->Arg(223)->Arg(707)->Unit(benchmark::kMillisecond);

// The six sides of a box, turned, as a scan sees them: with so many thousandths of noise, which may tilt the
// planes of small pieces.
void PlanesOfCloud(benchmark::State& state) {
  std::ostream* messages = VRKHVMOutput::SetTarget(nullptr);
  const double noise = static_cast<double>(state.range(1)) / 1000;
  const std::vector<VRKMathPoint> exact = support::SamplePoints(
      support::Turned(support::Box(10, 20, 30, 1), {1, 2, 3}, 0.5), static_cast<int>(state.range(0)), 1);
  // The points are wrapped in a shape without triangles, the kind of argument WithNoise takes.
  const std::vector<VRKMathPoint> points = support::WithNoise({exact, {}}, noise, 2).points;
  VRKPolyCanonicDetectOperOnCloud detection(points);
  // Twice the noise, but at least 0.1: an argument of 0 gives 0.1, and 200, a noise of 0.2, gives
  // 0.4.
  detection.SetToleranceOnVertices(std::max(0.1, 2 * noise));
  for (auto _ : state)
    if (detection.Run() < 0 || detection.GetNbOfPlanes() != 6) state.SkipWithError("wrong planes");
  VRKHVMOutput::SetTarget(messages);
}
// The product of the two lists makes six runs, each cloud size without noise and with it.
BENCHMARK(PlanesOfCloud)
    ->ArgsProduct({{10'000, 100'000, 1'000'000}, {0, 200}})
    ->ArgNames({"points", "noise"})
    ->Unit(benchmark::kMillisecond);

}  // namespace
