/*
 * Joins the pieces of pipes into whole tubes, and adds to a tube the planes that lie on it. Each
 * entry point hands JoinTubes or JoinPieces two rules: where to look for candidates, and which
 * pairs belong together. The pair rules compare radii, axes or normals, and all but that of
 * MergeCylinders also count points on a cylinder. Both calls of JoinPieces correct the tube after
 * a join: either its cylinder is chosen anew, or the added points that lie off it are set free
 * again.
 */
#include <algorithm>

#include "cloud_primitives/adjacency.h"
#include "cloud_primitives/joining.h"
#include "cloud_primitives/region_fits.h"
#include "cloud_primitives/version1_steps.h"
#include "kernels/folded_angle.h"

void MergeCylinders(CloudDetection& run) {
  constexpr double kLargestAngle = 5;
  const auto piecesAround = [&](const TubePrimitive& tube) { return FindPiecesAround(run, tube); };
  JoinTubes(run, piecesAround, [&](const TubePrimitive& a, const TubePrimitive& b) {
    return std::abs(a._Cylinder.radius - b._Cylinder.radius) <= run._ParamToleranceOnVertices &&
           AreCoaxial(a, b, kLargestAngle);
  });
}

namespace {

// Percentage of the points on the cylinder.
double GetCoverage(const CloudDetection& run, const CylinderValues& cylinder,
                   const AbstractPrimitive& primitive) {
  return GetWelcomePercentage(run, GetPositions(run, primitive._Content), cylinder);
}

// One cylinder fits the points of both, and its radius agrees with their mean distance from a common axis.
bool HasCommonCylinder(const CloudDetection& run, const TubePrimitive& a, const TubePrimitive& b) {
  std::vector<int> all = a._Content;
  all.insert(all.end(), b._Content.begin(), b._Content.end());
  const CylinderValues &cylinderA = a._Cylinder, &cylinderB = b._Cylinder;
  // The common axis runs through the middle between the two axis points, in the direction of the
  // tube with the larger radius, or of a when the radii are equal.
  const double expected =
      GetMeanDistanceToLine(run, all, Lerp(cylinderA.point, cylinderB.point, 0.5),
                            cylinderB.radius > cylinderA.radius ? cylinderB.axis : cylinderA.axis);
  if (!HasSoughtRadius(run, expected)) return false;
  OrientedPoints points;
  points.Append(run, all);
  CylinderValues fitted;
  // The fit may differ from the mean distance by less than a hundredth of its radius or the
  // tolerance, whichever is larger. With a tolerance of 0.01 that is 0.01 for a radius of 0.5, but
  // 0.02 for a radius of 2.
  return FitLeastSquareCylinder(run, points, fitted) &&
         std::abs(fitted.radius - expected) < std::max(fitted.radius / 100, run._ParamToleranceOnVertices);
}

// The first clear answer ends the tests, so the costly common fit comes last. With a tolerance of
// 0.01, coaxial tubes of radii 0.1 and 0.108 are one at once. Radii of 0.1 and 0.13 need more than
// 90 percent of the smaller tube on the larger one, or else axes within 5 degrees and a common
// cylinder.
bool IsOneTube(const CloudDetection& run, const TubePrimitive& a, const TubePrimitive& b) {
  constexpr double kParallel = 10, kVeryParallel = 5;
  constexpr double kCovered = 90;
  constexpr double kSlack = 1.1;
  if (!AreCoaxial(a, b, kParallel)) return false;
  const double difference = std::abs(a._Cylinder.radius - b._Cylinder.radius);
  if (difference <= run._ParamToleranceOnVertices) return true;
  const bool isSmaller = b._Content.size() <= a._Content.size();
  if (GetCoverage(run, isSmaller ? a._Cylinder : b._Cylinder, isSmaller ? b : a) > kCovered) return true;
  return (difference <= kSlack * run._ParamToleranceOnVertices || AreCoaxial(a, b, kVeryParallel)) &&
         HasCommonCylinder(run, a, b);
}

}  // namespace

int MergeCylindersBqv(CloudDetection& run) {
  return JoinPieces<TubePrimitive, TubePrimitive>(
      run, [&](const TubePrimitive& tube) { return FindPiecesAround(run, tube); },
      [&](const TubePrimitive& a, const TubePrimitive& b) { return IsOneTube(run, a, b); },
      [&](TubePrimitive& tube, const TubePrimitive& piece, std::span<const int>) {
        OrientedPoints points;
        points.Append(run, tube._Content);
        // A fit without success needs no branch of its own: whatever this then holds must compete
        // by its number of points like the other two.
        CylinderValues fitted = tube._Cylinder;
        FitLeastSquareCylinder(run, points, fitted);
        // What does not belong to the pipe may have drawn the new cylinder aside.
        const std::array cylinders{fitted, tube._Cylinder, piece._Cylinder};
        SetGeometry(run, tube,
                    *std::max_element(cylinders.begin(), cylinders.end(), [&](const auto& a, const auto& b) {
                      // Counted over the points of both pieces. On a tie the earlier entry wins,
                      // so the new fit goes before the tube's own cylinder, and that before the
                      // piece's.
                      return CountWelcome(run, points.positions, a) < CountWelcome(run, points.positions, b);
                    }));
      });
}

void JoinPiecesOfPipes(CloudDetection& run) {
  constexpr double kCovered = 90;
  constexpr double kFarthest = 2;  // tolerances between the axes: the next pipe may be hardly out of line
  run._Primitives.SortPrimitivesByDecreasingSize();
  JoinTubes(
      run, [&](const TubePrimitive& tube) { return FindPiecesAround(run, tube); },
      [&](const TubePrimitive& tube, const TubePrimitive& piece) {
        const double difference = std::abs(piece._Cylinder.radius - tube._Cylinder.radius);
        // The size limit holds for both alternatives. With a tolerance of 0.01, axes that lie 0.02
        // apart still pass; at 0.03 the piece needs more than 90 percent of its points on the
        // tube's cylinder.
        return piece._Content.size() <= tube._Content.size() &&
               ((difference <= run._ParamToleranceOnVertices && AreAbreast(tube, piece) &&
                 GetWayBetweenAxes(tube, piece).Norm() <= kFarthest * run._ParamToleranceOnVertices) ||
                GetCoverage(run, tube._Cylinder, piece) > kCovered);
      });
}

int MergeCylindersWithPlanesBqv(CloudDetection& run) {
  constexpr double kAcross = 10, kAlong = 80;  // angle between the plane's normal and the axis
  constexpr double kCovered = 90, kHalfCovered = 50;
  const auto isOnTube = [&](const TubePrimitive& tube, const PlanePrimitive& plane) {
    const double angle = FoldedAngle(tube._Cylinder.axis, plane._Plane.normal);
    // The normal of a strip of the wall stands square to the axis. One nearly along the axis
    // belongs to a plane across the pipe, which is refused whatever its coverage. Otherwise a
    // coverage of 60 percent is enough at 85 degrees but not at 45, where it takes more than 90.
    if (angle <= kAcross) return false;
    const double coverage = GetCoverage(run, tube._Cylinder, plane);
    return coverage > kCovered || (coverage > kHalfCovered && angle > kAlong);
  };
  return JoinPieces<TubePrimitive, PlanePrimitive>(
      run, GetNeighbors, isOnTube,
      [&](TubePrimitive& tube, const PlanePrimitive&, std::span<const int> points) {
        // Half of a plane may lie elsewhere: on the floor that the pipe touches, or on the next pipe.
        std::vector<int> matching, others;
        Match(run, points, tube._Cylinder, matching, others);
        for (const int point : others) run._PrimitivesInv[point] = nullptr;
        // The plane's points are the last ones in the tube's content by now. Cutting off that many
        // and adding back the matching ones relies on this order.
        tube._Content.resize(tube._Content.size() - points.size());
        tube._Content.insert(tube._Content.end(), matching.begin(), matching.end());
        Lengthen(run, tube, matching);
      });
}
