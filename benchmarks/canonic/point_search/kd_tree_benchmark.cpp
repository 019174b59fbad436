/*
 * Compares two kd-trees on one cloud of random points, once for building alone and once for
 * building followed by a neighbour search round each point. Both see the same cloud, which
 * GetCloud makes on its first call, before any timed loop. SearchAroundEach spreads the searches
 * over the cores or runs them in order, so both trees are driven the same way. The nanoflann half
 * is compiled when its header is found.
 */
#include <benchmark/benchmark.h>

#include <array>
#include <random>
#include <vector>

#include "VRKPolyKDTree.h"
#include "system/parallel.h"

#if __has_include(<nanoflann.hpp>)
#include <nanoflann.hpp>
#define VRK_HAS_NANOFLANN
#endif

// Building a tree over a million points and finding the 20 nearest neighbours of each, beside nanoflann where
// it is installed. The argument tells whether the searches run on all cores.

namespace {

constexpr int kPoints = 1'000'000;
constexpr int kNeighbors = 20;

// Being a static local, the cloud is made once and lives to the end of the program, so the
// references that the benchmarks and CloudAdaptor hold stay valid.
const std::vector<VRKMathPoint>& GetCloud() {
  static const std::vector<VRKMathPoint> cloud = [] {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> coordinate(0, 1000);
    std::vector<VRKMathPoint> points(kPoints);
    for (VRKMathPoint& p : points) p = {coordinate(random), coordinate(random), coordinate(random)};
    return points;
  }();
  return cloud;
}

template <class Search>
void SearchAroundEach(bool allCores, const Search& search) {
  // Handing out blocks of 1000 searches keeps the cost of scheduling small beside the work.
  // kPoints has to be a multiple of it, since the division below would drop a remainder; here
  // there are exactly 1000 blocks.
  constexpr int kBlock = 1000;
  const auto searchBlock = [&](int block) {
    for (int i = block * kBlock; i < (block + 1) * kBlock; ++i) search(i);
  };
  if (allCores)
    VRKParallelFor(0, kPoints / kBlock, searchBlock);
  else
    for (int block = 0; block < kPoints / kBlock; ++block) searchBlock(block);
}

void Neighbors_VRKPolyKDTree(benchmark::State& state) {
  const std::vector<VRKMathPoint>& cloud = GetCloud();
  // The tree is built inside the loop, so this time includes the build; the Build benchmark gives
  // the share to subtract.
  for (auto _ : state) {
    VRKPolyKDTree tree;
    tree.Build(cloud, 60);
    SearchAroundEach(state.range(0) != 0, [&](int i) {
      // Local to the call because several threads may run it at once. Its allocation is part of
      // each measured search.
      std::vector<int> neighbors;
      tree.FindKNearestNeighbors(i, kNeighbors, neighbors);
      benchmark::DoNotOptimize(neighbors.data());
    });
  }
}

void Build_VRKPolyKDTree(benchmark::State& state) {
  const std::vector<VRKMathPoint>& cloud = GetCloud();
  for (auto _ : state) {
    VRKPolyKDTree tree;
    tree.Build(cloud, 60);
    // Makes the compiler treat the tree's memory as read, so it can't drop the writes of a build
    // whose result is not used.
    benchmark::ClobberMemory();
  }
}

#ifdef VRK_HAS_NANOFLANN
struct CloudAdaptor {
  const std::vector<VRKMathPoint>& points;

  std::size_t kdtree_get_point_count() const { return points.size(); }
  // Steps from x to y and z by index, which needs the three coordinates to be doubles lying one
  // after another; axis runs from 0 to 2.
  double kdtree_get_pt(std::size_t i, std::size_t axis) const { return (&points[i].x)[axis]; }
  template <class Box>
  bool kdtree_get_bbox(Box&) const {
    // False tells nanoflann to work out the bounding box from the points itself.
    return false;
  }
};
using NanoflannTree = nanoflann::KDTreeSingleIndexAdaptor<nanoflann::L2_Simple_Adaptor<double, CloudAdaptor>,
                                                          CloudAdaptor, 3, int>;

void Neighbors_Nanoflann(benchmark::State& state) {
  const CloudAdaptor cloud{GetCloud()};
  for (auto _ : state) {
    NanoflannTree tree(3, cloud);
    tree.buildIndex();
    SearchAroundEach(state.range(0) != 0, [&](int i) {
      std::array<int, kNeighbors> neighbors;
      std::array<double, kNeighbors> squares;
      // The query is a point of the cloud, so it is among its own 20 neighbours at distance 0. The
      // distances are squared ones.
      tree.knnSearch(&cloud.points[i].x, kNeighbors, neighbors.data(), squares.data());
      benchmark::DoNotOptimize(neighbors.data());
    });
  }
}

void Build_Nanoflann(benchmark::State& state) {
  const CloudAdaptor cloud{GetCloud()};
  for (auto _ : state) {
    NanoflannTree tree(3, cloud);
    tree.buildIndex();
    benchmark::ClobberMemory();
  }
}
#endif

}  // namespace

// Real time is reported because with all cores the work runs on other threads too, which the main
// thread's CPU time would miss.
BENCHMARK(Neighbors_VRKPolyKDTree)
    ->ArgName("all_cores")
    ->Arg(0)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(Build_VRKPolyKDTree)->Unit(benchmark::kMillisecond)->UseRealTime();
#ifdef VRK_HAS_NANOFLANN
BENCHMARK(Neighbors_Nanoflann)
    ->ArgName("all_cores")
    ->Arg(0)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(Build_Nanoflann)->Unit(benchmark::kMillisecond)->UseRealTime();
#endif
