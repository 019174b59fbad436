/*
 * Fits planes and cylinders to regions of points, measures how well points lie on them, and turns
 * cylinders into tubes with ends. A first cylinder comes in closed form from the normals or from a
 * given direction; Refit, RefineCylinder and Straighten need such a start and improve it by the
 * distances of the points. Places along the axis then give the ends of a tube. The comparisons of
 * tubes work on the segments between those ends, so the ends must be set before.
 */
#include "cloud_primitives/region_fits.h"

#include <algorithm>

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "kernels/algebraic_sphere.h"
#include "kernels/folded_angle.h"
#include "kernels/scale_limit.h"
#include "math/inertial_frame.h"
#include "math/matrix.h"
#include "mesh_tools/facet_sets.h"

void OrientedPoints::Append(const CloudDetection& run, std::span<const int> points) {
  for (const int point : points) {
    positions.push_back(run._Points[point]);
    normals.push_back(run._Normals[point]);
  }
}

void OrientedPoints::Append(const OrientedPoints& points) {
  positions.insert(positions.end(), points.positions.begin(), points.positions.end());
  normals.insert(normals.end(), points.normals.begin(), points.normals.end());
}

// With the size from before an Append, this takes that Append back. Both lists are cut alike,
// because one index means the same point in both.
void OrientedPoints::Truncate(std::size_t size) {
  positions.resize(size);
  normals.resize(size);
}

std::vector<int> GetPoints(std::span<AbstractPrimitive* const> primitives) {
  std::vector<int> points;
  for (const AbstractPrimitive* primitive : primitives)
    points.insert(points.end(), primitive->_Content.begin(), primitive->_Content.end());
  return points;
}

std::vector<VRKMathPoint> GetPositions(const CloudDetection& run, std::span<const int> points) {
  std::vector<VRKMathPoint> positions;
  positions.reserve(points.size());
  for (const int point : points) positions.push_back(run._Points[point]);
  return positions;
}

bool FitLeastSquarePlaneGeneral(std::span<const VRKMathPoint> points, PlaneValues& plane) {
  const auto frame = InertialFrame_P(points);
  if (!frame) return false;
  plane = {frame->centroid, frame->axes[2]};
  // Compares standard deviations, not variances: variances 4, 1 and 0.04 give 0.3 > 0.2, which is
  // flat. Points on one line have no second spread and fail, as their plane could turn about the
  // line.
  return 0.3 * std::sqrt(frame->variances[1]) > std::sqrt(frame->variances[2]);
}

bool MakeHorizontalOrVertical(PlaneValues& plane) {
  constexpr double kAlong = 0.95;
  const VRKMathVector n = plane.normal;
  // The sign is dropped: a ceiling's normal (0, 0, -1) becomes (0, 0, 1). For a wall, only the z
  // part goes and the heading stays.
  if (std::abs(n.z) > kAlong)
    plane.normal = {0, 0, 1};
  else if (std::hypot(n.x, n.y) > kAlong)
    plane.normal = VRKMathVector{n.x, n.y, 0}.Normalized();
  else
    return false;
  return true;
}

bool IsFlat(const CloudDetection& run, std::span<const VRKMathPoint> points) {
  constexpr double kNearlyAll = 0.9;
  PlaneValues plane;
  // The result is not asked for, since the count below decides: a narrow strip may fail the ratio
  // of spreads and still lie within the tolerance.
  FitLeastSquarePlaneGeneral(points, plane);
  const auto nbOnIt = std::count_if(points.begin(), points.end(), [&](const VRKMathPoint& p) {
    return GetDistance(plane, p) < run._ParamToleranceOnVertices;
  });
  return static_cast<double>(nbOnIt) >= kNearlyAll * static_cast<double>(points.size());
}

namespace {

constexpr std::size_t kFewestForCylinder = 7;

}  // namespace

bool FitLeastSquareCylinder(const CloudDetection& run, const OrientedPoints& points,
                            CylinderValues& cylinder) {
  if (points.Size() < kFewestForCylinder) return false;
  VRKMathNxNFullSymMatrix<3> tensor;
  // A normal and its opposite give the same product, so normals of either sign add up instead of
  // cancelling. The axis is the eigenvector along which the normals have the least weight.
  for (const VRKMathVector& normal : points.normals) {
    const Eigen::Vector3d n = ToEigen(normal);
    tensor += n * n.transpose();
  }
  const VRKMathVector axis = ToVector(tensor.EvalEigenVal().vectors.col(0));
  return FitLeastSquareCylinderGivenDirection(run, points.positions, axis, cylinder);
}

bool FitLeastSquareCylinderGivenDirection(const CloudDetection& run, std::span<const VRKMathPoint> points,
                                          const VRKMathVector& direction, CylinderValues& cylinder) {
  if (points.size() < kFewestForCylinder) return false;
  // With the origin at the mean point the sums of u and v vanish, which leaves two equations for
  // the centre instead of three with the radius.
  const VRKMathPlane across(GetMeanPoint(points), direction);

  double uu = 0, uv = 0, vv = 0, su = 0, sv = 0;  // s = u² + v²
  for (const VRKMathPoint& p : points) {
    double u = 0, v = 0;
    across.Project(p, u, v);
    const double s = u * u + v * v;
    uu += u * u, uv += u * v, vv += v * v;
    su += s * u, sv += s * v;
  }
  // 2 M c = (su, sv) for the centre c, M being the matrix of second moments.
  const double determinant = uu * vv - uv * uv;
  // Measured against the squared trace, so the test does not depend on the size of the pipe.
  // Points that project onto a line give a determinant of 0. Written with a negation, it also
  // turns away NaN.
  if (!(determinant > run._Tolerance.EpsgForRelativeTest() * (uu + vv) * (uu + vv))) return false;
  const double scale = 2 * determinant;
  // Cramer's rule. Points (1, 0), (-1, 0) and (0, 1) have their mean at (0, 1/3), and from there
  // uu = 2, vv = 2/3, uv = su = 0, sv = -4/9. That gives centreV = -1/3, which leads back to the
  // true centre (0, 0).
  const double centreU = (vv * su - uv * sv) / scale, centreV = (uu * sv - uv * su) / scale;

  double radius = 0;
  for (const VRKMathPoint& p : points) {
    double u = 0, v = 0;
    across.Project(p, u, v);
    radius += std::sqrt((u - centreU) * (u - centreU) + (v - centreV) * (v - centreV));
  }
  cylinder = {across.EvalPoint(centreU, centreV), direction, radius / static_cast<double>(points.size())};
  return HasSoughtRadius(run, cylinder.radius);
}

bool HasSoughtRadius(const CloudDetection& run, double radius) {
  const auto getSlack = [&](double limit) {
    // With a tolerance of 5 and a largest radius of 50, the smaller slack is 1, so radii up to 51
    // pass.
    return std::min(run._ParamToleranceOnVertices, kNominalError * limit);
  };
  return radius >= run._ParamMinRadius - getSlack(run._ParamMinRadius) &&
         radius <= run._ParamMaxRadius + getSlack(run._ParamMaxRadius);
}

double RefineCylinder(const CloudDetection& run, std::span<const VRKMathPoint> points, int nbIterations,
                      CylinderValues& cylinder) {
  constexpr int kCylinder = 1;
  constexpr double kNotUsed = -1;
  VRKPolyCanonicRecognizePolyFace recogniser(std::span<const VRKMathPoint>{});
  recogniser.SetNbIteration(nbIterations);
  double largest = 0, within = 0;
  // Any result but 0 is a failure, and then the form is not read. After a success the cylinder is
  // replaced without a look at its radius or at how the former one did, so callers must judge both
  // themselves.
  if (recogniser.Run(kCylinder, points, cylinder.radius, kNotUsed, cylinder.point, kNotUsed, cylinder.axis,
                     run._ParamToleranceOnVertices, largest, within) != 0)
    return 0;
  VRKPolyGeometricForm form;
  recogniser.GetType(form);
  form.GetCylinderParameters(cylinder.point, cylinder.axis, cylinder.radius);
  return within;
}

std::size_t CountWelcome(const CloudDetection& run, std::span<const VRKMathPoint> points,
                         const CylinderValues& cylinder) {
  return std::count_if(points.begin(), points.end(), [&](const VRKMathPoint& p) {
    return GetDistance(cylinder, p) < run._ParamToleranceOnVertices;
  });
}

double GetWelcomePercentage(const CloudDetection& run, std::span<const VRKMathPoint> points,
                            const CylinderValues& cylinder) {
  if (points.empty()) return 0;
  return 100.0 * static_cast<double>(CountWelcome(run, points, cylinder)) /
         static_cast<double>(points.size());
}

CylinderValues Refit(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder) {
  constexpr double kNearlyAll = 0.99;
  const std::vector<VRKMathPoint> points = GetPositions(run, region);
  const auto fitted = FitCylinder(FitPoints(points), cylinder);
  // A small loss is accepted: if 80 % of the points lie on the old cylinder, the new one needs
  // 79.2 %. The percentages are of the same points, so they compare directly.
  return fitted && HasSoughtRadius(run, fitted->radius) &&
                 GetWelcomePercentage(run, points, *fitted) >=
                     kNearlyAll * GetWelcomePercentage(run, points, cylinder)
             ? *fitted
             : cylinder;
}

bool AreRatherOfBall(std::span<const VRKMathPoint> points, const CylinderValues& cylinder) {
  constexpr double kClearlyNearer = 0.9;
  const auto sphere = FitAlgebraicSphere(points);
  if (!sphere) return false;
  double toCylinder = 0, toSphere = 0;
  for (const VRKMathPoint& p : points) {
    toCylinder += std::pow(GetDistance(cylinder, p), 2);
    toSphere += std::pow(GetDistance(*sphere, p), 2);
  }
  // The sums hold squares, so the factor is squared too: the root mean square distance to the
  // sphere must be below 0.9 times that to the cylinder. Sums of 80 and 100 speak for the ball, 85
  // and 100 do not.
  return toSphere < kClearlyNearer * kClearlyNearer * toCylinder;
}

double GetPlaceAlong(const CloudDetection& run, int point, const CylinderValues& cylinder) {
  return Dot(run._Points[point] - cylinder.point, cylinder.axis);
}

AxialExtent GetAxialExtent(const CloudDetection& run, std::span<const int> region,
                           const CylinderValues& cylinder) {
  // Starts inside out, so the first point sets both limits. An empty region leaves it so, with
  // infinite limits, and its length must not be used.
  AxialExtent extent;
  for (const int point : region) {
    const double place = GetPlaceAlong(run, point, cylinder);
    extent.low = std::min(extent.low, place);
    extent.high = std::max(extent.high, place);
  }
  return extent;
}

std::vector<int> FindPointsRoundAxis(const CloudDetection& run, const CylinderValues& cylinder,
                                     const AxialExtent& extent, double distance) {
  // Slice by slice: a sphere round the whole of a long pipe would hold half of the hall.
  const int nbSlices = 1 + static_cast<int>(extent.GetLength() / (2 * distance));
  // No slice is longer than twice the distance: a length of 10 and a distance of 2 give three
  // slices of 3.33. The extent must come from at least one point, and the distance must be above
  // 0.
  const double length = extent.GetLength() / nbSlices;
  std::vector<int> found, around;
  for (int slice = 0; slice < nbSlices; ++slice) {
    const double low = extent.low + slice * length, next = extent.low + (slice + 1) * length;
    const bool isLast = slice + 1 == nbSlices;
    // The sphere reaches the rims of the slice, and so holds all of it. It also holds points
    // beyond, which the test below drops.
    run._Tree->FindNeighborsInSphere(cylinder.point + (low + length / 2) * cylinder.axis,
                                     std::hypot(distance, length / 2), around);
    for (const int point : around) {
      const double place = GetPlaceAlong(run, point, cylinder);
      // Slices are open at their upper end, so a point on a border is found once. The last one is
      // closed and uses extent.high itself, because the computed end may fall short of it by
      // rounding and lose the outermost point.
      if (place >= low && (isLast ? place <= extent.high : place < next) &&
          Cross(run._Points[point] - cylinder.point, cylinder.axis).Norm() <= distance)
        found.push_back(point);
    }
  }
  return found;
}

std::vector<int> FindPointsAbreast(const CloudDetection& run, std::span<const int> region,
                                   const CylinderValues& cylinder) {
  constexpr double kReach = 3;  // tolerances
  const double reach = kReach * run._ParamToleranceOnVertices;
  std::vector<int> abreast =
      FindPointsRoundAxis(run, cylinder, GetAxialExtent(run, region, cylinder), cylinder.radius + reach);
  // The search gives the whole inside of the pipe as well; this leaves the shell. With radius 50
  // and tolerance 2, points from 44 to 56 from the axis stay, whichever primitive owns them.
  std::erase_if(abreast, [&](int point) { return GetDistance(cylinder, run._Points[point]) > reach; });
  return abreast;
}

CylinderValues Straighten(const CloudDetection& run, std::span<const int> region, CylinderValues cylinder) {
  constexpr int kMostFits = 10;
  constexpr std::size_t kEnough = 20000;  // of the wall of a tunnel, which has as many points as a hall
  for (int i = 0; i < kMostFits; ++i) {
    // Searched anew each round, since a straightened axis passes other points than the one before.
    const std::vector<int> abreast = FindPointsAbreast(run, region, cylinder);
    const std::vector<VRKMathPoint> around = GetPositions(run, TakeAtMost(kEnough, abreast));
    const auto fitted = FitCylinder(FitPoints(around), cylinder);
    // Both cylinders are counted on the same sample. A tie ends the loop too, so a new cylinder is
    // taken only for a real gain; the radius is not checked against the caller's limits.
    if (!fitted || CountWelcome(run, around, *fitted) <= CountWelcome(run, around, cylinder)) break;
    cylinder = *fitted;
  }
  return cylinder;
}

double GetMeanDistanceToLine(const CloudDetection& run, std::span<const int> points,
                             const VRKMathPoint& point, const VRKMathVector& direction) {
  double sum = 0;
  for (const int i : points) sum += Cross(run._Points[i] - point, direction).Norm();
  // At least one point is needed, as the sum is divided by their number.
  return sum / static_cast<double>(points.size());
}

VRKMathVector GetWayBetweenAxes(const TubePrimitive& a, const TubePrimitive& b) {
  const VRKMathVector alongA = a._End2 - a._End1, alongB = b._End2 - b._End1, across = Cross(alongA, alongB);
  const double square = across.SquareNorm();
  // Place of the nearest point on the line through a, as a fraction of its length. Parallel axes
  // have no single one, so the start of a serves.
  const double onA = square > 0 ? Dot(Cross(b._End1 - a._End1, alongB), across) / square : 0;
  const VRKMathPoint onB =
      ProjectOnSegment(Lerp(a._End1, a._End2, std::clamp(onA, 0.0, 1.0)), b._End1, b._End2);
  // Projecting back corrects a start that was arbitrary or clamped. For a from (0, 0, 0) to (10,
  // 0, 0) and b from (20, 5, 0) to (30, 5, 0), the start (0, 0, 0) leads to (20, 5, 0) on b, then
  // back to (10, 0, 0), and the way is (10, 5, 0).
  return onB - ProjectOnSegment(onB, a._End1, a._End2);
}

bool AreCoaxial(const TubePrimitive& a, const TubePrimitive& b, double largestAngle) {
  if (FoldedAngle(a._Cylinder.axis, b._Cylinder.axis) > largestAngle) return false;
  const VRKMathVector between = GetWayBetweenAxes(a, b);
  // The cross product drops the part along the axis, so a gap between the ends does not count: a
  // way of (10, 5, 0) along x is 5 aside.
  return Cross(between, a._Cylinder.axis).Norm() < a._Cylinder.radius &&
         Cross(between, b._Cylinder.axis).Norm() < b._Cylinder.radius;
}

bool AreAbreast(const TubePrimitive& a, const TubePrimitive& b) {
  constexpr double kLargestAngle = 3;
  if (!AreCoaxial(a, b, kLargestAngle)) return false;
  const auto placeOf = [&](const VRKMathPoint& end) {
    return Dot(end - a._Cylinder.point, a._Cylinder.axis);
  };
  // Sorted, because b's axis may point against a's, which swaps its ends when measured along a.
  const auto [lowA, highA] = std::minmax({placeOf(a._End1), placeOf(a._End2)});
  const auto [lowB, highB] = std::minmax({placeOf(b._End1), placeOf(b._End2)});
  // Ranges 0 to 10 and 7 to 11 share 3, and 2 * 3 > 4, so they lie abreast. Ranges apart give a
  // negative share and fail.
  return 2 * (std::min(highA, highB) - std::max(lowA, lowB)) > std::min(highA - lowA, highB - lowB);
}

namespace {

void SetEnds(TubePrimitive& tube, const AxialExtent& extent) {
  const auto& [point, axis, radius] = tube._Cylinder;
  tube._End1 = point + extent.low * axis;
  tube._End2 = point + extent.high * axis;
}

}  // namespace

void SetGeometry(const CloudDetection& run, TubePrimitive& tube, const CylinderValues& cylinder) {
  tube._Cylinder = cylinder;
  // A tube without points keeps its former ends, as the infinite limits of an empty extent would
  // spoil them.
  if (!tube._Content.empty()) SetEnds(tube, GetAxialExtent(run, tube._Content, cylinder));
}

void Lengthen(const CloudDetection& run, TubePrimitive& tube, std::span<const int> points) {
  const auto& [point, axis, radius] = tube._Cylinder;
  // The ends are read back as places on the present axis, so either may come first. Ends at 2 and
  // 8 with points from 5 to 9 become 2 and 9; without further points the places stay.
  const auto [first, last] = std::minmax({Dot(tube._End1 - point, axis), Dot(tube._End2 - point, axis)});
  const AxialExtent further = GetAxialExtent(run, points, tube._Cylinder);
  SetEnds(tube, {std::min(first, further.low), std::max(last, further.high)});
}
