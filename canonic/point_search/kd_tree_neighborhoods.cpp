// The neighbourhoods of all points at once. The points of a leaf lie close together: what comes into question
// as a neighbour of one of them does for the others, too, and is looked up once for all.
#include <Eigen/Core>
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "VRKPolyKDTree.h"
#include "VRKPolyNeighborsGraph.h"
#include "system/parallel.h"

namespace {

// How many values are not larger than the given one. None is negative: their bits have their order, and
// compilers subtract and add those several at a time.
int CountUpTo(std::span<const double> values, double most) {
  constexpr int kBlock = 16, kSignBit = 63;
  const std::uint64_t next = std::bit_cast<std::uint64_t>(most) + 1;
  const auto isUpTo = [&](double value) { return (std::bit_cast<std::uint64_t>(value) - next) >> kSignBit; };
  std::uint64_t count = 0;
  for (; values.size() >= kBlock; values = values.subspan(kBlock)) {
    const double* block = values.data();
    std::uint64_t inBlock = 0;
    for (int i = 0; i < kBlock; ++i) inBlock += isUpTo(block[i]);
    count += inBlock;
  }
  for (const double value : values) count += isUpTo(value);
  return static_cast<int>(count);
}

// A value that so many of the squares do not exceed, or a few more when several are equal; from a guess on.
// Infinite when too few are within reach.
double FindLimit(std::span<const double> squares, int count, double guess, double reach) {
  constexpr int kMostSteps = 8;
  constexpr double kSlack = 1.1;
  double low = 0, high = VRKMathInfinite;
  int nbLow = 0, nbHigh = 0;
  for (int step = 0; step < kMostSteps; ++step) {
    const int nbFound = CountUpTo(squares, guess);
    if (nbFound == count) return guess;
    if (nbFound > count)
      high = guess, nbHigh = nbFound;
    else if (guess < reach)
      low = guess, nbLow = nbFound;
    else
      return VRKMathInfinite;
    // On a surface the number grows as the square of the distance.
    if (high < VRKMathInfinite)
      guess = low + (high - low) * (count - nbLow + 0.5) / (nbHigh - nbLow + 1);
    else
      guess = step == 0 ? std::min(kSlack * guess * count / std::max(nbFound, 1), reach) : reach;
  }
  return high;
}

}  // namespace

// The points within a distance of a leaf.
struct VRKPolyKDTree::Surroundings {
  double squareReach = 0;
  std::vector<double> x, y, z;
  std::vector<int> numbers;

  // Finds the nearest ones of a point of the leaf. `limit` is a first guess of the square distance of the
  // last of them, and becomes a good one for the next point. False when some may lie out of reach.
  bool FindNearest(const VRKMathPoint& point, int count, double& limit, std::vector<int>& nearest) {
    const auto size = static_cast<Eigen::Index>(numbers.size());
    const auto across = [&](const std::vector<double>& values, double value) {
      return (Eigen::Map<const Eigen::ArrayXd>(values.data(), size) - value).square();
    };
    m_Squares.resize(numbers.size());
    Eigen::Map<Eigen::ArrayXd>(m_Squares.data(), size) =
        across(x, point.x) + across(y, point.y) + across(z, point.z);
    const double found = FindLimit(m_Squares, count, limit, squareReach);
    if (found == VRKMathInfinite) return false;
    limit = found;

    m_Places.resize(numbers.size());
    std::size_t nbPlaces = 0;
    for (std::size_t i = 0; i < numbers.size(); ++i) {  // without a branch, which would often go wrong
      m_Places[nbPlaces] = static_cast<int>(i);
      nbPlaces += m_Squares[i] <= limit;
    }
    if (nbPlaces > static_cast<std::size_t>(count))
      std::nth_element(m_Places.begin(), m_Places.begin() + count,
                       m_Places.begin() + static_cast<std::ptrdiff_t>(nbPlaces),
                       [&](int a, int b) { return m_Squares[a] < m_Squares[b]; });
    nearest.resize(count);
    for (int i = 0; i < count; ++i) nearest[i] = numbers[m_Places[i]];
    return true;
  }

 private:
  std::vector<double> m_Squares;  // of the distances to the point
  std::vector<int> m_Places;      // of those within the limit
};

// Empty when there are so many that each point had better look for itself: the leaf lies at the edge of a
// much denser part of the cloud, or beside many copies of one point.
VRKPolyKDTree::Surroundings VRKPolyKDTree::FindSurroundings(const Node& leaf, double squareReach) const {
  constexpr int kMostPoints = 1000;
  const auto getSquareDistance = [&](const std::array<double, 3>& low, const std::array<double, 3>& high) {
    double square = 0;
    for (int axis = 0; axis < 3; ++axis) {
      const double outside = std::max({leaf._Low[axis] - high[axis], low[axis] - leaf._High[axis], 0.0});
      square += outside * outside;
    }
    return square;
  };
  Surroundings around;
  around.squareReach = squareReach;
  std::vector<int> pending{0};
  while (!pending.empty()) {
    const Node& node = _Nodes[pending.back()];
    pending.pop_back();
    if (getSquareDistance(node._Low, node._High) > squareReach) continue;
    if (!node.IsLeaf()) {
      pending.insert(pending.end(), {node._First, node._First + 1});
      continue;
    }
    if (node._Count > kMostPoints) return {};
    const double* coords = GetLeafCoords(node);
    for (int i = 0; i < node._Count; ++i) {
      const std::array position{coords[i], coords[i + node._Count], coords[i + 2 * node._Count]};
      if (!(getSquareDistance(position, position) <= squareReach)) continue;  // also when it is not a number
      around.x.push_back(position[0]);
      around.y.push_back(position[1]);
      around.z.push_back(position[2]);
      around.numbers.push_back(_Indices[node._First + i]);
    }
    if (std::ssize(around.numbers) > kMostPoints) return {};
  }
  return around;
}

void VRKPolyKDTree::FindNeighborhoodsOfLeaf(const Node& leaf, VRKPolyNeighborsGraph& graph) const {
  constexpr double kReach = 1.7;  // square distances of last neighbours; most in a leaf are alike
  const int size = graph.MaxSizeOfNeighborhood();
  Surroundings around;
  double limit = 0;
  std::vector<int> nearest;
  for (int i = 0; i < leaf._Count; ++i) {
    if (std::isnan(GetLeafCoords(leaf)[i])) continue;
    const int point = _Indices[leaf._First + i];
    const VRKMathPoint& position = _Coords[point];
    if (around.numbers.empty() || !around.FindNearest(position, size, limit, nearest)) {
      FindKNearestNeighbors(position, std::min(size, _Nodes[0]._NbPlaced), nearest);
      if (limit == 0) {
        for (const int neighbor : nearest)
          limit = std::max(limit, position.SquareDistanceTo(_Coords[neighbor]));
        if (limit > 0) around = FindSurroundings(leaf, kReach * limit);
      }
    }
    // More points than places may lie where it does.
    if (std::find(nearest.begin(), nearest.end(), point) == nearest.end()) nearest.back() = point;
    graph.SetNeighbors(point, nearest);
  }
}

void VRKPolyKDTree::FindNeighborhoods(int iSize, VRKPolyNeighborsGraph& oGraph) const {
  oGraph.Init(static_cast<int>(_Coords.size()), iSize);
  VRKParallelFor(0, static_cast<int>(_Nodes.size()), [&](int i) {
    if (_Nodes[i].IsLeaf()) FindNeighborhoodsOfLeaf(_Nodes[i], oGraph);
  });
}
