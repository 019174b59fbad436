#include "joining/limits.h"

#include <algorithm>
#include <cmath>

#include "joining/rounding.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/facet_sets.h"
#include "system/parallel_collect.h"

namespace {

constexpr double kSmall = 7e-3;  // part of the mean side

struct Sides {  // seen from above
  double shortest = VRKMathInfinite, sum = 0, sumOfLogarithms = 0;
  double shortestWall = VRKMathInfinite;
  long long count = 0, nbUpright = 0;
  double area = 0, rise = 0;  // of the triangles: doubled area, also times the slope

  void Add(const Sides& other) {
    shortest = std::min(shortest, other.shortest);
    shortestWall = std::min(shortestWall, other.shortestWall);
    sum += other.sum;
    sumOfLogarithms += other.sumOfLogarithms;
    count += other.count;
    nbUpright += other.nbUpright;
    area += other.area;
    rise += other.rise;
  }

  // The geometric mean hardly feels a stray corner far out.
  double GetMean() const {
    return count > 0 ? std::min(sum / count, 4 * std::exp(sumOfLogarithms / count)) : 0;
  }
};

Sides MeasureSides(const VRKIPolyMesh& mesh, double rounding) {
  constexpr double kWall = 100;  // slope
  Sides sides;
  for (const int t : mesh.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(t);
    double longest = 0;
    int nbUpright = 0;
    for (int k = 0; k < 3; ++k) {
      const VRKMathVector side = p[(k + 1) % 3] - p[k];
      const double length = std::hypot(side.x, side.y);
      if (!(length > rounding)) {
        ++nbUpright;
        continue;
      }
      longest = std::max(longest, length);
      sides.shortest = std::min(sides.shortest, length);
      sides.sum += length;
      sides.sumOfLogarithms += std::log(length);
      ++sides.count;
    }
    sides.nbUpright += nbUpright;
    if (nbUpright == 1) sides.shortestWall = std::min(sides.shortestWall, longest);
    const VRKMathVector normal = VRKFacetDoubledArea(p);
    sides.area += std::abs(normal.z);
    sides.rise += std::min(std::hypot(normal.x, normal.y), kWall * std::abs(normal.z));
  }
  return sides;
}

}  // namespace

JoiningLimits::JoiningLimits(const std::vector<const VRKIPolyMesh*>& pieces) {
  VRKMathBox box;
  const auto getBox = [](const VRKIPolyMesh* mesh) { return GetBoxOfFacets(*mesh); };
  for (const VRKMathBox& ofPiece : VRKParallelEach(pieces, getBox)) box.AddInside(ofPiece);
  const VRKMathPoint low = box.GetLowLimit(), high = box.GetHighLimit();
  const double farthestOut = std::max({-low.x, -low.y, high.x, high.y});
  lastDigits = 2e-14 * farthestOut;
  hair = 1e-9 * std::max(high.x - low.x, high.y - low.y) + 1e-12 * farthestOut;

  Sides all;
  double shortestMean = VRKMathInfinite;  // of a piece
  const auto measureSides = [&](const VRKIPolyMesh* mesh) { return MeasureSides(*mesh, 100 * lastDigits); };
  for (const Sides& sides : VRKParallelEach(pieces, measureSides)) {
    if (sides.count > 0) shortestMean = std::min(shortestMean, sides.GetMean());
    all.Add(sides);
  }
  tellPointsApart = all.nbUpright <= all.count;  // a wall has at most one upright side by triangle
  if (all.count == 0) all.shortest = shortestMean = 0;
  const double shortest = all.shortest, small = kSmall * shortestMean;
  near = std::max(lastDigits, 1e-5 * shortest);
  // Points where sides crossed beside walls lie a hair off. A stray corner far out makes it long.
  farthest = std::max({16 * lastDigits, std::min(10 * hair, small), 1e-3 * shortest});
  inHeight = 3e-3 * shortest;

  constexpr double kFewestSteps = 5;  // of the shortest side
  // Ground is clipped along the walls of houses, and its points lie off them by a digit.
  constexpr double kSmallAtWalls = 0.02, kFewestStepsOfWall = 2;  // of the mean side; of the shortest wall
  const double atWalls = std::isfinite(all.shortestWall)
                             ? std::min(kSmallAtWalls * shortestMean, all.shortestWall / kFewestStepsOfWall)
                             : 0;
  AddRounding(pieces, small, std::max(std::min(kSmall * all.GetMean(), shortest / kFewestSteps), atWalls));

  constexpr double kSteepGround = 3;  // slope: no ground is as steep on the whole, however many walls it has
  if (all.rise > kSteepGround * all.area) {  // in degrees
    inHeight = VRKMathInfinite;
    for (Reach& reach : reachByPiece) reach.inHeight = 1e-4 * (high.z - low.z);
  }
}

// Pieces that were joined before have chance sides, which say nothing. What a file could not tell apart does.
// Steps between its numbers count for all pieces up to a small part of the finest one's sides. Longer ones
// count for the points of their own piece, and not for heights: kerbs may be lower than such a step is long.
void JoiningLimits::AddRounding(const std::vector<const VRKIPolyMesh*>& pieces, double forAll,
                                double forItsOwn) {
  const double longest = std::max(forAll, forItsOwn);
  const Rounding rounding(pieces, 16 * lastDigits, longest);
  farthest = std::max(farthest, rounding.GetInPlan(forAll));
  for (int piece = 0; piece < static_cast<int>(pieces.size()); ++piece)
    reachByPiece.push_back({std::max(farthest, rounding.GetInPlanOf(piece, longest)),
                            std::max(farthest, rounding.GetInHeightOf(piece, longest))});
  farthest = std::max(farthest, rounding.GetInPlan(longest));
}
