/*
 * Checks the answers of a k-d tree against a plain search over all points, on clouds that are hard
 * to split: many copies of one point, lattices full of equal distances, NaN or infinite
 * coordinates. Where several points lie equally far, either choice is accepted, so nearest
 * neighbours are compared by sorted square distance and not by index. Later tests require that
 * neighbourhoods found all at once agree with single searches, that parallel searches give what
 * one thread gets, and that a refused build leaves the former tree in place.
 */
#include "VRKPolyKDTree.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <numeric>
#include <random>
#include <set>
#include <stdexcept>
#include <string>

#include "VRKPolyNeighborsGraph.h"
#include "system/error.h"
#include "system/parallel.h"

namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr double kInfinite = std::numeric_limits<double>::infinity();

// Random points, many copies of one of them, and a lattice, where most distances occur several times.
std::vector<VRKMathPoint> MakeCloud(int randomPoints, int copies, int latticeEdge) {
  // The fixed seed repeats the same cloud for the same arguments. randomPoints must be at least 1,
  // since front() is read even for no copies; the copied point then occurs copies + 1 times.
  std::mt19937 random(7);
  std::uniform_real_distribution<double> coordinate(0, 10);
  std::vector<VRKMathPoint> cloud;
  for (int i = 0; i < randomPoints; ++i)
    cloud.push_back({coordinate(random), coordinate(random), coordinate(random)});
  cloud.insert(cloud.end(), copies, cloud.front());
  for (int i = 0; i < latticeEdge * latticeEdge * latticeEdge; ++i)
    cloud.push_back({10.0 + i % latticeEdge, 1.0 * (i / latticeEdge % latticeEdge),
                     1.0 * (i / latticeEdge / latticeEdge)});
  std::shuffle(cloud.begin(), cloud.end(), random);
  return cloud;
}

std::vector<double> GetSquareDistances(const std::vector<VRKMathPoint>& cloud, const VRKMathPoint& position,
                                       const std::vector<int>& indices) {
  std::vector<double> squares;
  for (const int i : indices) squares.push_back(cloud[i].SquareDistanceTo(position));
  std::sort(squares.begin(), squares.end());
  return squares;
}

std::vector<int> Sorted(std::vector<int> values) {
  std::sort(values.begin(), values.end());
  return values;
}

TEST(KDTree, FindsWhatTryingAllPointsFinds) {
  // This makes 20000 + 500 + 12^3 = 22228 points. The 500 copies alone outnumber the leaf limit of
  // 60, though no plane can part them.
  const std::vector<VRKMathPoint> cloud = MakeCloud(20000, 500, 12);
  std::vector<int> all(cloud.size()), found;
  std::iota(all.begin(), all.end(), 0);
  VRKPolyKDTree tree;
  tree.Build(cloud, 60);

  std::vector<VRKMathPoint> positions(cloud.begin(), cloud.begin() + 150);
  // The point (15.5, 5.5, 5.5) is the centre of a lattice cell, with eight lattice points at
  // square distance 0.75; the first and last positions lie far outside the cloud.
  positions.insert(positions.end(), {{-50, 3, 4}, {15.5, 5.5, 5.5}, {10, 0, 0}, {1e9, 0, 0}});
  for (const VRKMathPoint& position : positions) {
    const std::vector<double> squares = GetSquareDistances(cloud, position, all);
    tree.FindKNearestNeighbors(position, 20, found);
    EXPECT_EQ(GetSquareDistances(cloud, position, found), std::vector(squares.begin(), squares.begin() + 20));

    // A point exactly on the sphere counts as inside: radius 0 finds the copies of the position,
    // radius 1 also the next lattice points.
    for (const double radius : {0.0, 0.4, 1.0, 3.0}) {
      tree.FindNeighborsInSphere(position, radius, found);
      std::vector<int> inside;
      for (const int i : all)
        if (cloud[i].SquareDistanceTo(position) <= radius * radius) inside.push_back(i);
      EXPECT_EQ(Sorted(found), inside);
      EXPECT_EQ(tree.CountNeighborsInSphere(position, radius), std::ssize(inside));
    }
  }
  for (int i = 0; i < 150; ++i) {
    const std::vector<double> squares = GetSquareDistances(cloud, cloud[i], all);
    int nearest;
    tree.FindNearestNeighbor(i, nearest);
    ASSERT_NE(nearest, i);
    // squares[0] is the 0 of the point itself, so squares[1] belongs to the nearest other point;
    // for a copied point it is 0 too.
    EXPECT_EQ(cloud[nearest].SquareDistanceTo(cloud[i]), squares[1]);
  }
}

// Also where more points lie than are asked for.
TEST(KDTree, EveryPointIsItsOwnNeighbour) {
  const std::vector<VRKMathPoint> cloud = MakeCloud(500, 300, 4);
  VRKPolyKDTree tree;
  tree.Build(cloud, 60);
  std::vector<int> found;
  for (int i = 0; i < std::ssize(cloud); ++i)
    for (const int count : {1, 20}) {
      // With 301 points in one place, all at distance 0, a search for 1 must still return i itself
      // and not one of its copies.
      tree.FindKNearestNeighbors(i, count, found);
      ASSERT_EQ(std::ssize(found), count);
      EXPECT_EQ(std::count(found.begin(), found.end(), i), 1);
      found = Sorted(found);
      EXPECT_EQ(std::adjacent_find(found.begin(), found.end()), found.end());
    }
}

TEST(KDTree, LosesNoPointOfAHostileCloud) {
  const std::vector<VRKMathPoint> line{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}};
  // Three of the 500 points lose their place, which leaves 497 that a distance can reach.
  std::vector<VRKMathPoint> withGaps = MakeCloud(500, 0, 0);
  withGaps[3].x = kNaN;
  withGaps[4] = {kInfinite, 0, 0};
  withGaps[5] = {-kInfinite, 0, 0};
  std::vector<VRKMathPoint> doubling;  // every split cuts off one point
  for (int i = -300; i < 300; ++i) doubling.push_back({std::ldexp(1.0, i), 0, 0});
  // In the last cloud no double lies between the two x values, so a split halfway between them
  // falls on one of them.
  const std::vector<std::vector<VRKMathPoint>> clouds{
      {},
      {{1, 2, 3}},
      line,
      std::vector(1000, VRKMathPoint{1, 2, 3}),
      std::vector(200, VRKMathPoint{kNaN, 0, 0}),
      withGaps,
      doubling,
      {{1, 0, 0}, {std::nextafter(1.0, 2.0), 0, 0}, {1, 0, 0}, {1, 0, 0}}};

  for (const std::vector<VRKMathPoint>& cloud : clouds) {
    VRKPolyKDTree tree;
    tree.Build(cloud, 2);
    std::vector<int> all(cloud.size()), found;
    std::iota(all.begin(), all.end(), 0);
    // Asking for five more than there are returns every index once, those of points with NaN or
    // infinite coordinates included.
    tree.FindKNearestNeighbors(VRKMathPoint{1, 2, 3}, static_cast<int>(cloud.size()) + 5, found);
    EXPECT_EQ(Sorted(found), all);
    tree.FindKNearestNeighbors(VRKMathPoint{kNaN, 2, 3}, 3, found);
    EXPECT_TRUE(found.empty());
    tree.FindNeighborsInSphere(VRKMathPoint{1, kInfinite, 3}, 3, found);
    EXPECT_TRUE(found.empty());
  }

  VRKPolyKDTree tree;
  tree.Build(withGaps, 60);
  std::vector<int> found;
  // Exactly as many as there are finite points are asked for, so an index from 3 to 5 would mean
  // that a finite one was passed over.
  tree.FindKNearestNeighbors(9, 497, found);
  EXPECT_EQ(std::count_if(found.begin(), found.end(), [](int i) { return i >= 3 && i <= 5; }), 0);
  EXPECT_EQ(tree.CountNeighborsInSphere({1, 2, 3}, 1000), 497);

  // The 7 here and the 3 below are leftovers that a search must replace, by -1 or by an empty
  // list, when it finds nothing.
  int nearest = 7;
  tree.Build(std::span(line).first(1), 60);
  tree.FindNearestNeighbor(0, nearest);
  EXPECT_EQ(nearest, -1);
  tree.Release();
  tree.FindNeighborsInSphere(VRKMathPoint{}, 1e9, found);
  EXPECT_TRUE(found.empty());
  found = {3};
  tree.FindKNearestNeighbors(0, 5, found);
  EXPECT_TRUE(found.empty());
  tree.FindNearestNeighbor(0, nearest);
  EXPECT_EQ(nearest, -1);
}

// Clouds of even density, at the edge of a dense part, beside copies of one point, on a lattice and thinner
// than a neighbourhood.
TEST(KDTreeThreads, FindsTheNeighborhoodsOfAllPointsAtOnce) {
  std::vector<VRKMathPoint> unequal = MakeCloud(300, 0, 0), withGaps = MakeCloud(3000, 0, 0);
  for (const VRKMathPoint& p : MakeCloud(4000, 0, 0)) unequal.push_back({0.001 * p.x, 5, 0.001 * p.z});
  for (std::size_t i = 0; i < withGaps.size(); i += 3) withGaps[i].y = i % 2 ? kNaN : kInfinite;
  for (const std::vector<VRKMathPoint>& cloud :
       {MakeCloud(5000, 0, 0), MakeCloud(2000, 3000, 0), MakeCloud(1, 0, 12), unequal, withGaps,
        MakeCloud(15, 0, 0), std::vector(200, VRKMathPoint{kNaN, 0, 0}), std::vector<VRKMathPoint>{}}) {
    VRKPolyKDTree tree;
    tree.Build(cloud, 60);
    VRKPolyNeighborsGraph graph;
    tree.FindNeighborhoods(20, graph);
    ASSERT_EQ(graph.NbOfVertices(), std::ssize(cloud));
    const auto isPlaced = [&](int i) { return std::isfinite(cloud[i].x + cloud[i].y); };
    std::vector<int> found;
    for (int i = 0; i < std::ssize(cloud); ++i) {
      tree.FindKNearestNeighbors(cloud[i], 20, found);
      // A single search may fill up with points that have no place, while a row of the graph must
      // not hold them.
      std::erase_if(found, [&](int neighbor) { return !isPlaced(neighbor); });
      const std::vector<int> row(graph.GetNeighbors(i).begin(), graph.GetNeighbors(i).end());
      EXPECT_TRUE(std::all_of(row.begin(), row.end(), isPlaced));
      // An unplaced point has an empty row: it is not even its own neighbour.
      EXPECT_EQ(std::count(row.begin(), row.end(), i), isPlaced(i)) << i;
      ASSERT_EQ(GetSquareDistances(cloud, cloud[i], row), GetSquareDistances(cloud, cloud[i], found)) << i;
      EXPECT_EQ(std::set(row.begin(), row.end()).size(), row.size());
    }
  }
}

TEST(KDTreeThreads, AnswersAreTheSameFromManyThreads) {
  const std::vector<VRKMathPoint> cloud = MakeCloud(3000, 100, 8);
  VRKPolyKDTree tree;
  tree.Build(cloud, 60);
  std::vector<std::vector<int>> together(cloud.size());
  VRKParallelFor(0, static_cast<int>(cloud.size()),
                 [&](int i) { tree.FindKNearestNeighbors(i, 20, together[i]); });
  // The copy has to answer after the release of the tree it was made from.
  const VRKPolyKDTree copy = tree;
  tree.Release();
  for (std::size_t i = 0; i < cloud.size(); ++i) {
    std::vector<int> alone;
    copy.FindKNearestNeighbors(static_cast<int>(i), 20, alone);
    ASSERT_EQ(together[i], alone);
  }
}

TEST(KDTree, BrokenLimitsAreFatal) {
  const VRKFatalHandler former =
      VRKSetFatalHandler([](const char* text, const char*, int) { throw std::runtime_error(text); });
  const std::vector<VRKMathPoint> cloud(5);
  VRKPolyKDTree tree;
  tree.Build(cloud, 60);
  std::vector<int> found;
  EXPECT_THROW(tree.FindKNearestNeighbors(0, 0, found), std::runtime_error);
  try {
    tree.Build({}, 1);
    ADD_FAILURE();
  } catch (const std::runtime_error& error) {
    // The text quotes the condition, so renaming the parameter of Build changes it.
    EXPECT_EQ(error.what(), std::string("AssertionFailed:iMaxPointsPerLeaf >= 2"));
  }
  VRKSetFatalHandler(former);
  tree.FindKNearestNeighbors(0, 9, found);
  EXPECT_EQ(found.size(), 5u);  // still the first tree
}

}  // namespace
