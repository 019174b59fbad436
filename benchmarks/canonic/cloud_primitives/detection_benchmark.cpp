/*
 * Measures how long the search for planes and pipes takes and how many of the known pipes it
 * finds. Plants are built from walls and pipes, turned into points before the timed loop, and
 * passed to Detect, which runs the seven stages on one CloudDetection; each stage works on what
 * the earlier ones left there, so their order is fixed. CountPipes then compares the cylinders
 * with the plant. RackOfPipes instead times the complete detector class, and the CGAL variant is
 * compiled where its header is found. The reports of the detection are switched off during the
 * runs and the former target is put back afterwards.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>

#include "VRKPolyDetectPrimitivesInCloud.h"
#include "cloud_primitives/pipelines.h"
#include "cloud_primitives/point_neighborhoods.h"
#include "cloud_primitives/refinement.h"
#include "cloud_primitives/results.h"
#include "cloud_primitives/tubes_from_planes.h"
#include "support/plants.h"
#include "system/output.h"

#if __has_include(<CGAL/Shape_detection/Efficient_RANSAC.h>)
#include <CGAL/Point_with_normal_3.h>
#include <CGAL/Shape_detection/Efficient_RANSAC.h>
#include <CGAL/Simple_cartesian.h>
#include <CGAL/property_map.h>
#define VRK_HAS_CGAL
#endif

// Finding the planes and pipes of a plant, stage by stage, in seconds. Once the plant grows and its density
// stays, once it is scanned more and more densely. Beside it the efficient RANSAC of CGAL (Schnabel, Wahl and
// Klein 2007) where that is installed, on the same points and normals.

namespace {

// So many halls of 12 × 10 m in a row, each with a floor, a wall, a column and ten pipes.
std::vector<support::PlantPart> MakeHalls(int count) {
  using support::Pipe, support::Wall;
  // In millimetres. The pipes of a hall lie 800 apart with radii of 100 to 190, so they do not
  // touch, and they end 750 short of the surface of the column. Their slopes differ: the first is
  // level, the last rises by 450.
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

// How many pipes of the plant have a cylinder: its radius is right to a tenth, its axis to a quarter radius
// at both ends.
int CountPipes(std::span<const support::PlantPart> plant, std::span<const CylinderValues> cylinders) {
  // For a pipe of radius 100 the cylinder must have a radius between 90 and 110 and pass within 25
  // of both ends. Testing both ends also rejects a tilted axis.
  const auto isOf = [](const CylinderValues& cylinder, const support::Pipe& pipe) {
    const auto getOffset = [&](const VRKMathPoint& end) {
      // The length of this product is the distance from the axis, provided the axis has length 1.
      return Cross(end - cylinder.point, cylinder.axis).Norm();
    };
    return std::abs(cylinder.radius - pipe.radius) < pipe.radius / 10 &&
           std::max(getOffset(pipe.end1), getOffset(pipe.end2)) < pipe.radius / 4;
  };
  int nbFound = 0;
  // Goes by pipes, not by cylinders: a pipe found in several pieces counts once, and surplus
  // cylinders are not counted against the result. Walls are passed over.
  for (const support::PlantPart& part : plant)
    if (const auto* pipe = std::get_if<support::Pipe>(&part))
      nbFound += std::any_of(cylinders.begin(), cylinders.end(),
                             [&](const CylinderValues& cylinder) { return isOf(cylinder, *pipe); });
  return nbFound;
}

void Detect(benchmark::State& state, std::span<const support::PlantPart> plant,
            const support::PlantCloud& cloud) {
  std::ostream* former = VRKHVMOutput::SetTarget(nullptr);
  for (auto _ : state) {
    // A new detection for each iteration, so that none starts with the results of another.
    CloudDetection run(cloud.points, VRKGetDefaultTolerance());
    run._SearchMode = CloudDetection::PLANES | CloudDetection::TUBES;
    // Stores the wall-clock seconds of a stage under its name. The benchmark library lists
    // counters by name, so the leading digits keep the stages in order. A further iteration would
    // overwrite the values.
    const auto time = [&](const char* stage, const auto& step) {
      const auto start = std::chrono::steady_clock::now();
      step();
      state.counters[stage] = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    time("1_tree", [&] { BuildKDTree(run); });
    time("2_graph", [&] { BuildGraph(run); });
    // Reads the graph through its pointer, so stage 2 must have run.
    time("3_normals", [&] { run._Normals = ComputePrincipalNormals(run._Points, *run._Graph); });
    time("4_planes", [&] { StartPickAnew(run); });
    time("5_tubes", [&] { DetectCylinderWithRansacBqv_new(run); });
    time("6_refinement", [&] { NewRefinePlanes(run); });
    time("7_results", [&] { CloseDetection(run); });
    state.counters["points"] = static_cast<double>(cloud.points.size());
    std::vector<CylinderValues> cylinders;
    // Read after the last stage, when the table is final. Planes are in it too and are skipped.
    for (const AbstractPrimitive* primitive : run._PrimitivesTable)
      if (const auto* tube = As<TubePrimitive>(primitive)) cylinders.push_back(tube->_Cylinder);
    state.counters["pipes"] = CountPipes(plant, cylinders);
  }
  VRKHVMOutput::SetTarget(former);
}

void GrowingPlant(benchmark::State& state) {
  // Plant and points are made outside the timed loop. With 1, 6 and 36 halls there are 11, 66 and
  // 396 pipes to find.
  const auto plant = MakeHalls(static_cast<int>(state.range(0)));
  Detect(state, plant, support::SamplePlant(plant, 1000, 1, 1));
}

// Rays so many thousandths of a degree apart.
support::PlantCloud Scan(std::span<const support::PlantPart> plant, double step) {
  // Both scanners stand inside the first hall, the one that the callers build.
  const std::array scanners{VRKMathPoint{3000, 2000, 1200}, VRKMathPoint{8000, 5500, 4000}};
  // The argument of the benchmark is a whole number, so 65 stands for 0.065 degrees. Smaller
  // numbers give denser clouds.
  return support::ScanPlant(plant, scanners, step / 1000, 1, 1);
}
void DenserScan(benchmark::State& state) {
  const auto plant = MakeHalls(1);
  Detect(state, plant, Scan(plant, static_cast<double>(state.range(0))));
}

// So many equal pipes side by side, by one of the versions with tubes and junctions wanted: much lies in line
// and in parallel.
void RackOfPipes(benchmark::State& state) {
  constexpr double kStep = 300;
  // Rounded down, so the rack may have an incomplete last row: 200 pipes make 14 rows of 14 and a
  // row of 4.
  const int count = static_cast<int>(state.range(0)), perRow = static_cast<int>(std::sqrt(count));
  support::PlantCloud cloud;
  for (int i = 0; i < count; ++i) {
    // At a step of 300 and a radius of 60, neighbours are 180 apart.
    const double y = kStep * (i % perRow), z = kStep * (i / perRow);
    cloud.Append(support::SamplePart(support::Pipe{{0, y, z}, {2000, y, z}, 60}, 3000, 0.5, i));
  }
  std::ostream* former = VRKHVMOutput::SetTarget(nullptr);
  for (auto _ : state) {
    VRKPolyDetectPrimitivesInCloud detector(cloud.points);
    detector.SetToleranceOnVertices(3);
    detector.Setversion(static_cast<int>(state.range(1)), 0);
    detector.Run();
    // Counts whatever primitives were found, without comparing them with the rack, so it can
    // differ from the number of real pipes in either direction.
    state.counters["pipes"] = detector.GetNbPrimitives();
  }
  VRKHVMOutput::SetTarget(former);
}

#ifdef VRK_HAS_CGAL
void DenserScan_CGAL(benchmark::State& state) {
  using Kernel = CGAL::Simple_cartesian<double>;
  using PointWithNormal = std::pair<Kernel::Point_3, Kernel::Vector_3>;
  using Traits =
      CGAL::Shape_detection::Efficient_RANSAC_traits<Kernel, std::vector<PointWithNormal>,
                                                     CGAL::First_of_pair_property_map<PointWithNormal>,
                                                     CGAL::Second_of_pair_property_map<PointWithNormal>>;
  const auto plant = MakeHalls(1);
  const support::PlantCloud cloud = Scan(plant, static_cast<double>(state.range(0)));
  // Used for its normals and tolerances, so that both methods get the same input and limits. Being
  // outside the loop, the stages run on it are not part of the measured time.
  CloudDetection run(cloud.points, VRKGetDefaultTolerance());
  BuildKDTree(run);
  BuildGraph(run);
  const std::vector<VRKMathVector> normals = ComputePrincipalNormals(run._Points, *run._Graph);
  std::vector<PointWithNormal> points;
  for (std::size_t i = 0; i < normals.size(); ++i) {
    // Normals and points belong together by index.
    const VRKMathPoint& p = cloud.points[i];
    points.push_back({{p.x, p.y, p.z}, {normals[i].x, normals[i].y, normals[i].z}});
  }
  for (auto _ : state) {
    CGAL::Shape_detection::Efficient_RANSAC<Traits> ransac;
    ransac.set_input(points);
    // The search tries only the kinds registered here, so both must be added before detect.
    ransac.add_shape_factory<CGAL::Shape_detection::Plane<Traits>>();
    ransac.add_shape_factory<CGAL::Shape_detection::Cylinder<Traits>>();
    CGAL::Shape_detection::Efficient_RANSAC<Traits>::Parameters parameters;
    parameters.min_points = run._MinPrimitiveNbrPoints;
    parameters.epsilon = run._ParamToleranceOnVertices;
    parameters.cluster_epsilon = 200;
    // Both sides express this limit as a cosine, so no conversion is needed.
    parameters.normal_threshold = run._CosToleranceOnNormals;
    ransac.detect(parameters);
    std::vector<CylinderValues> cylinders;
    for (const auto& shape : ransac.shapes())
      if (const auto* found = dynamic_cast<const CGAL::Shape_detection::Cylinder<Traits>*>(shape.get())) {
        const auto p = found->axis().point(0);
        const auto d = found->axis().to_vector();
        // The direction of the axis may have any length, but CountPipes needs a unit vector to
        // measure distances.
        cylinders.push_back(
            {{p.x(), p.y(), p.z()}, VRKMathVector{d.x(), d.y(), d.z()}.Normalized(), found->radius()});
      }
    state.counters["pipes"] = CountPipes(plant, cylinders);
  }
  state.counters["points"] = static_cast<double>(points.size());
}
#endif

}  // namespace

// Up to 10 million points. Eleven pipes stand in each hall.
BENCHMARK(GrowingPlant)->Arg(1)->Arg(6)->Arg(36)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();
// Steps of 0.4, 0.2 and 0.065 degrees. One iteration suffices for such long runs, and real time
// also covers work done in other threads.
BENCHMARK(DenserScan)->Arg(400)->Arg(200)->Arg(65)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();
// Every size with every version, nine runs in all. The first argument is read as range(0), the
// second as range(1).
BENCHMARK(RackOfPipes)
    ->ArgsProduct({{200, 400, 800}, {0, 1, 2}})
    ->ArgNames({"pipes", "version"})
    ->Iterations(1)
    ->Unit(benchmark::kSecond)
    ->UseRealTime();
#ifdef VRK_HAS_CGAL
// The same steps as the two coarser scans of DenserScan, so the rows can be compared directly.
BENCHMARK(DenserScan_CGAL)->Arg(400)->Arg(200)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();
#endif
