#include "cloud_primitives/tube_checks.h"

#include <algorithm>
#include <array>
#include <map>

#include "cloud_primitives/bend_pieces.h"
#include "cloud_primitives/flat_faces.h"
#include "cloud_primitives/region_fits.h"
#include "kernels/folded_angle.h"

namespace {

// From the axis.
VRKMathVector GetOutward(const VRKMathPoint& p, const CylinderValues& cylinder) {
  const VRKMathVector v = p - cylinder.point;
  return v - Dot(v, cylinder.axis) * cylinder.axis;
}

constexpr int kNbSides = 36;  // of an axis

// Tells on which side of the axis a point lies.
class SideFinder {
 public:
  // From the direction of one of the points on.
  SideFinder(const VRKMathPoint& start, const CylinderValues& cylinder)
      : m_Cylinder(cylinder),
        m_First(GetOutward(start, cylinder).Normalized()),
        m_Second(Cross(cylinder.axis, m_First)) {}

  int operator()(const VRKMathPoint& p) const {
    const VRKMathVector outward = GetOutward(p, m_Cylinder);
    const double turn = std::atan2(Dot(outward, m_Second), Dot(outward, m_First)) / (2 * VRKPI) + 0.5;
    return std::clamp(static_cast<int>(kNbSides * turn), 0, kNbSides - 1);
  }

 private:
  const CylinderValues m_Cylinder;
  const VRKMathVector m_First, m_Second;
};

// How far the region reaches from its middle towards the axis, a few points excepted.
double GetDepth(std::span<const VRKMathPoint> points, const CylinderValues& cylinder) {
  constexpr double kStray = 0.03;
  if (points.empty()) return 0;
  std::vector<VRKMathVector> outwards;
  VRKMathVector sum;
  for (const VRKMathPoint& p : points) {
    outwards.push_back(GetOutward(p, cylinder).Normalized());
    sum += outwards.back();
  }
  const VRKMathVector middle = sum.Normalized();
  std::vector<double> cosines;
  for (const VRKMathVector& outward : outwards) cosines.push_back(Dot(outward, middle));
  return cylinder.radius * (1 - GetQuantile(cosines, kStray));
}

// The other side of an open vessel's wall, which a scanner sees through the opening: most points beside the
// cylinder then lie on another one about the same axis, and go round it.
std::optional<CylinderValues> FindOtherSide(const CloudDetection& run, std::span<const int> region,
                                            const CylinderValues& cylinder) {
  constexpr double kThickest = 8;  // tolerances
  constexpr double kFewest = 0.8;  // of the points beside the cylinder
  constexpr double kNear = 0.5;    // tolerances: the corners of a square post lie at many distances
  constexpr double kEnd = 0.1;     // of the length, on either end: there the bottom and the rim reach it
  const double tolerance = run._ParamToleranceOnVertices;
  std::vector<VRKMathPoint> beside;
  std::vector<double> heights;
  AxialExtent middle = GetAxialExtent(run, region, cylinder);
  const double end = kEnd * middle.GetLength();
  middle.low += end;
  middle.high -= end;
  for (const int point :
       FindPointsRoundAxis(run, cylinder, middle, cylinder.radius + kThickest * tolerance)) {
    const double height = GetHeight(cylinder, run._Points[point]);
    if (std::abs(height) < tolerance || height < -kThickest * tolerance) continue;
    beside.push_back(run._Points[point]);
    heights.push_back(height);
  }
  if (beside.empty()) return std::nullopt;
  CylinderValues other = cylinder;
  other.radius += GetMedian(heights);
  const double nbBeside = static_cast<double>(beside.size());
  std::erase_if(beside, [&](const VRKMathPoint& p) { return GetDistance(other, p) > kNear * tolerance; });
  if (static_cast<double>(beside.size()) < kFewest * nbBeside || !ReachesTowardsAxis(run, beside, other) ||
      AreRatherOfFlatFaces(beside, other))
    return std::nullopt;
  return other;
}

using Belongs = std::function<bool(int point)>;  // to the pipe's own body

// In the corner of a room single scan lines on both walls may lie on a cylinder, and nothing else near it.
// The next lines are neighbours of theirs all the same.
bool HasFarNeighbors(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder,
                     const Belongs& belongs) {
  constexpr double kFar = 3;      // tolerances
  constexpr double kMost = 0.05;  // of the neighbours between the region's ends
  constexpr std::size_t kEnough = 1000;
  const AxialExtent extent = GetAxialExtent(run, region, cylinder);
  std::size_t nbNeighbors = 0, nbFar = 0;
  for (const int point : TakeAtMost(kEnough, region))
    for (const int neighbor : run._Graph->GetNeighbors(point)) {
      const double place = GetPlaceAlong(run, neighbor, cylinder);
      if (place < extent.low || place > extent.high || belongs(neighbor)) continue;
      ++nbNeighbors;
      nbFar += GetDistance(cylinder, run._Points[neighbor]) > kFar * run._ParamToleranceOnVertices;
    }
  return static_cast<double>(nbFar) > kMost * static_cast<double>(nbNeighbors);
}

// Strips of walls lie on the cylinder that touches them, too, but the walls go on outside it; clutter goes on
// to both sides. Normals would tell less: where a scanner's points lie dense in one direction only, they are
// all but arbitrary.
bool StandsOut(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder,
               std::span<const int> beside, const Belongs& belongs) {
  constexpr double kMostBeside = 0.15;  // on either side, for each point of the region: a pipe may sag
  const double most = kMostBeside * static_cast<double>(region.size());
  double nbOutside = 0, nbInside = 0;
  for (const int point : beside)
    if (!belongs(point)) ++(GetHeight(cylinder, run._Points[point]) > 0 ? nbOutside : nbInside);
  return nbOutside < most && nbInside < most;
}

bool StandsAlone(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder,
                 std::span<const int> beside, const Belongs& belongs) {
  return !HasFarNeighbors(run, region, cylinder, belongs) &&
         StandsOut(run, region, cylinder, beside, belongs);
}

bool Touches(const CloudDetection& run, const PlaneValues& plane, const CylinderValues& cylinder) {
  constexpr double kAlong = 0.05;  // cosine to the axis
  constexpr double kNear = 2;      // tolerances
  const double distance = std::abs(Dot(cylinder.point - plane.origin, plane.normal));
  return std::abs(Dot(plane.normal, cylinder.axis)) < kAlong &&
         std::abs(distance - cylinder.radius) < kNear * run._ParamToleranceOnVertices;
}

// The flat sides of a duct whose round one the region is: they touch the cylinder and leave it backwards. A
// wall goes on to both sides of where a cylinder touches it, and the faces of a post meet in front of it.
AbstractPrimitive::Set FindFlatSides(const CloudDetection& run, std::span<const int> region,
                                     const CylinderValues& cylinder, std::span<const int> beside) {
  constexpr double kFewInFront = 0.1;  // for each point behind
  VRKMathVector middle;
  for (const int point : region) middle += GetOutward(run._Points[point], cylinder).Normalized();
  struct Count {
    int inFront = 0, behind = 0;
  };
  std::map<AbstractPrimitive*, Count, AbstractPrimitive::ByNumber> counts;
  for (const int point : beside) {
    const auto* plane = As<PlanePrimitive>(run._PrimitivesInv[point]);
    if (!plane || !Touches(run, plane->_Plane, cylinder)) continue;
    const VRKMathVector outward = GetOutward(run._Points[point], cylinder), &normal = plane->_Plane.normal;
    Count& count = counts[run._PrimitivesInv[point]];
    ++(Dot(outward - Dot(outward, normal) * normal, middle) > 0 ? count.inFront : count.behind);
  }
  AbstractPrimitive::Set flats;
  for (const auto& [plane, count] : counts)
    if (count.inFront < kFewInFront * count.behind) flats.insert(plane);
  return flats;
}

bool AreSomeParallel(const AbstractPrimitive::Set& planes) {
  constexpr double kLargestAngle = 10;  // degrees
  return std::ranges::any_of(planes, [&](AbstractPrimitive* a) {
    return std::ranges::any_of(planes, [&](AbstractPrimitive* b) {
      return a != b && FoldedAngle(As<PlanePrimitive>(a)->_Plane.normal,
                                   As<PlanePrimitive>(b)->_Plane.normal) < kLargestAngle;
    });
  });
}

// The round side of a duct. Narrow strips of flat faces lie on cylinders, too: it must bend by more than
// them, and not consist of them. The rounded edge between two walls bends by a quarter turn, the side of a
// duct by more, or it goes on in two parallel sides.
bool StandsBetweenFlatSides(const CloudDetection& run, std::span<const int> region,
                            const CylinderValues& cylinder, std::span<const int> beside) {
  constexpr double kLeastDepth = 0.15;  // in radii: 64 degrees of the round
  constexpr double kMoreThanQuarter = 0.33;
  constexpr double kMostOfFlats = 0.25;  // of the region
  const double depth = GetDepth(GetPositions(run, region), cylinder) / cylinder.radius;
  if (depth < kLeastDepth) return false;
  const AbstractPrimitive::Set flats = FindFlatSides(run, region, cylinder, beside);
  if (depth < kMoreThanQuarter && !AreSomeParallel(flats)) return false;
  const auto isOnFlat = [&](int point) {
    AbstractPrimitive* const owner = run._PrimitivesInv[point];
    return owner && flats.contains(owner);
  };
  return !flats.empty() &&
         static_cast<double>(std::ranges::count_if(region, isOnFlat)) <
             kMostOfFlats * static_cast<double>(region.size()) &&
         StandsAlone(run, region, cylinder, beside, isOnFlat);
}

bool StandsAlone(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder,
                 std::span<const int> beside) {
  if (StandsAlone(run, region, cylinder, beside, [](int) { return false; }) ||
      StandsBetweenFlatSides(run, region, cylinder, beside))
    return true;
  const std::optional<CylinderValues> otherSide = FindOtherSide(run, region, cylinder);
  return otherSide && StandsAlone(run, region, cylinder, beside,
                                  [&](int point) { return IsWelcome(run, point, *otherSide); });
}

// What goes all round is a pipe, however near to others or to a wall it lies. Posts leave the cylinder at
// their edges, and clutter has as many points beside it on every side. Not so what is hardly thicker than the
// noise: round such a cylinder any strip goes.
bool GoesAllRound(const CloudDetection& run, std::span<const int> onCylinder, std::span<const int> beside,
                  const CylinderValues& cylinder) {
  constexpr double kThinnest = 6;       // radius, in tolerances
  constexpr double kSeen = 1. / 3;      // of the points that most sides have
  constexpr int kFewestSeen = 34;       // sides; a few may have few points by chance
  constexpr double kMostBeside = 0.15;  // for each point on a side that nothing touches
  constexpr int kFewestFree = 18;       // sides
  if (cylinder.radius <= kThinnest * run._ParamToleranceOnVertices || onCylinder.empty()) return false;
  const SideFinder getSide(run._Points[onCylinder[0]], cylinder);
  const auto count = [&](std::span<const int> points) {
    std::vector<double> counts(kNbSides);
    for (const int point : points) ++counts[getSide(run._Points[point])];
    return counts;
  };
  const std::vector<double> nbOn = count(onCylinder), nbBeside = count(beside);
  const double enough = std::max(1., kSeen * GetMedian(nbOn));
  int nbSeen = 0, nbFree = 0;
  for (int side = 0; side < kNbSides; ++side) {
    nbSeen += nbOn[side] >= enough;
    nbFree += nbBeside[side] <= kMostBeside * nbOn[side];
  }
  return nbSeen >= kFewestSeen && nbFree >= kFewestFree;
}

// Where two walls meet, both come near a cylinder, and what they leave over does so, too. Most points on it
// then belong to planes that lie mostly elsewhere. Patches of left-over points are no walls.
bool BelongToWalls(const CloudDetection& run, std::span<const int> onCylinder) {
  std::map<const PlanePrimitive*, std::size_t, AbstractPrimitive::ByNumber> shares;
  for (const int point : onCylinder)
    if (const auto* plane = As<PlanePrimitive>(run._PrimitivesInv[point]); plane && !plane->_IsLeftOver)
      ++shares[plane];
  std::size_t nbOfWalls = 0;
  for (const auto& [plane, nbPoints] : shares)
    if (2 * nbPoints < plane->_Content.size()) nbOfWalls += nbPoints;
  return 2 * nbOfWalls > onCylinder.size();
}

// One line of a scan that crosses a step in a ceiling lies on a pipe from the one level to the other. But
// seen from the axis most of its points stand at one place; those of a pipe lie along it on every side.
bool IsMoreThanALine(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder) {
  constexpr double kShortest = 0.25;  // of the pipe's length
  constexpr double kFewest = 0.2;     // of the region
  const auto getPlace = [&](int point) { return GetPlaceAlong(run, point, cylinder); };
  const double length = GetAxialExtent(run, region, cylinder).GetLength();
  return static_cast<double>(CountOnLongSides(run, region, cylinder, getPlace, kShortest * length)) >
         kFewest * static_cast<double>(region.size());
}

}  // namespace

bool ReachesTowardsAxis(const CloudDetection& run, std::span<const VRKMathPoint> points,
                        const CylinderValues& cylinder) {
  constexpr double kShallowest = 2;  // tolerances
  return GetDepth(points, cylinder) > kShallowest * run._ParamToleranceOnVertices;
}

std::size_t CountOnLongSides(const CloudDetection& run, std::span<const int> region,
                             const CylinderValues& cylinder, const std::function<double(int point)>& getPlace,
                             double length) {
  const SideFinder getSide(run._Points[region[0]], cylinder);
  std::array<AxialExtent, kNbSides> extents;
  std::array<std::size_t, kNbSides> counts{};
  for (const int point : region) {
    const int side = getSide(run._Points[point]);
    const double place = getPlace(point);
    extents[side].low = std::min(extents[side].low, place);
    extents[side].high = std::max(extents[side].high, place);
    ++counts[side];
  }
  std::size_t nbOnLong = 0;
  for (int side = 0; side < kNbSides; ++side)
    if (counts[side] > 0 && extents[side].GetLength() > length) nbOnLong += counts[side];
  return nbOnLong;
}

bool IsTube(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder) {
  constexpr double kShortest = 1;  // in radii
  if (region.empty() || !HasSoughtRadius(run, cylinder.radius) ||
      GetAxialExtent(run, region, cylinder).GetLength() < kShortest * cylinder.radius ||
      !IsMoreThanALine(run, region, cylinder) || AreRatherOfFlatFaces(GetPositions(run, region), cylinder))
    return false;
  // The growth may have reached only a part of what lies on the cylinder.
  const std::vector<int> abreast = FindPointsAbreast(run, region, cylinder);
  std::vector<int> matching, others;
  Match(run, abreast, cylinder, matching, others);
  return ReachesTowardsAxis(run, GetPositions(run, matching), cylinder) && !BelongToWalls(run, matching) &&
         (GoesAllRound(run, matching, others, cylinder) || StandsAlone(run, region, cylinder, others)) &&
         !AreRatherOfBall(GetPositions(run, region), cylinder) && !IsPieceOfBend(run, abreast, cylinder);
}
