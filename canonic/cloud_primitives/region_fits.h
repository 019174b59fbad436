#pragma once

#include <algorithm>

#include "cloud_primitives/cloud_detection.h"
#include "kernels/median.h"
#include "kernels/sample.h"

// Least-squares fits of a plane or cylinder to a region of the cloud, and how well points fit a form.

// A region's points and normals side by side: the fits read them several times.
struct OrientedPoints {
  std::vector<VRKMathPoint> positions;
  std::vector<VRKMathVector> normals;

  std::size_t Size() const { return positions.size(); }
  void Append(const CloudDetection& run, std::span<const int> points);
  void Append(const OrientedPoints& points);
  void Truncate(std::size_t size);
};
std::vector<int> GetPoints(std::span<AbstractPrimitive* const> primitives);  // of all, one after the other
std::vector<VRKMathPoint> GetPositions(const CloudDetection& run, std::span<const int> points);

// The mean plane. True when the region is flat: it spreads across the plane by less than 0.3 times its
// smaller spread along it. The plane is set even when it is not.
bool FitLeastSquarePlaneGeneral(std::span<const VRKMathPoint> points, PlaneValues& plane);
// Turns the plane about its origin until it is exactly horizontal or vertical. False, and it stays, when it
// leans by more than 18 degrees from both. Only for results: a floor that falls by 1 % leaves a horizontal
// plane after half a metre, and would grow in as many pieces.
bool MakeHorizontalOrVertical(PlaneValues& plane);
// Whether nearly all points lie within the tolerance of their mean plane: then they show no curved form.
bool IsFlat(const CloudDetection& run, std::span<const VRKMathPoint> points);

// The axis is the direction most nearly perpendicular to all normals; across it a circle is fitted (Kåsa
// 1976). True when the radius is one that the caller looks for. The cylinder is set even when it is not, but
// left alone by fewer than 7 points and by points that fix no circle.
bool FitLeastSquareCylinder(const CloudDetection& run, const OrientedPoints& points,
                            CylinderValues& cylinder);
bool FitLeastSquareCylinderGivenDirection(const CloudDetection& run, std::span<const VRKMathPoint> points,
                                          const VRKMathVector& direction, CylinderValues& cylinder);
// Whether the caller looks for it. A caller may name the very radius of his pipes, which no fit gives
// exactly: the limits give way by the tolerance, or by 2 % where that is less.
bool HasSoughtRadius(const CloudDetection& run, double radius);

// Refines a cylinder from itself on. Gives the percentage of the points within the tolerance; 0 and the
// cylinder as it was when the fit fails.
double RefineCylinder(const CloudDetection& run, std::span<const VRKMathPoint> points, int nbIterations,
                      CylinderValues& cylinder);
// The points without those that are more than three times as far from the form as most are: a few stray ones
// bend every fit.
template <class Form>
std::vector<VRKMathPoint> DropStrays(std::span<const VRKMathPoint> points, const Form& form,
                                     double tolerance) {
  constexpr double kFarthest = 3;  // median distances
  std::vector<double> distances;
  for (const VRKMathPoint& p : points) distances.push_back(GetDistance(form, p));
  const double limit = std::max(tolerance, kFarthest * GetMedian(distances));
  std::vector<VRKMathPoint> near;
  for (std::size_t i = 0; i < points.size(); ++i)
    if (distances[i] <= limit) near.push_back(points[i]);
  return near;
}
// The cylinder fitted to the whole region; as it was when fewer points would lie on the new one.
CylinderValues Refit(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder);

// Whether a point lies on a form. Only planes look at the point's normal.
inline bool IsWelcome(const CloudDetection& run, int point, const PlaneValues& plane) {
  const VRKMathVector& normal = run._Normals[point];
  if (run._FreeForm) return Dot(normal, plane.normal) > run._CosFreeFormAngle;
  return GetDistance(plane, run._Points[point]) < run._ParamToleranceOnVertices &&
         std::abs(Dot(plane.normal, normal)) > run._CosToleranceOnNormals;
}
template <class Form>
bool IsWelcome(const CloudDetection& run, int point, const Form& form) {
  return GetDistance(form, run._Points[point]) < run._ParamToleranceOnVertices;
}
std::size_t CountWelcome(const CloudDetection& run, std::span<const VRKMathPoint> points,
                         const CylinderValues& cylinder);
double GetWelcomePercentage(const CloudDetection& run, std::span<const VRKMathPoint> points,
                            const CylinderValues& cylinder);
// The region parted into the points that lie on the form and the others, both in their order.
template <class Form>
void Match(const CloudDetection& run, std::span<const int> region, const Form& form,
           std::vector<int>& matching, std::vector<int>& others) {
  matching.clear();
  others.clear();
  for (const int point : region) (IsWelcome(run, point, form) ? matching : others).push_back(point);
}

// Whether a sphere lies clearly nearer to the points than the cylinder: pieces of a ball, too, lie within the
// tolerance of cylinders. Not a question for kernels/form_judge.h: both forms are as simple, and neither
// noise nor stray points are known.
bool AreRatherOfBall(std::span<const VRKMathPoint> points, const CylinderValues& cylinder);

// Places of points along the axis of a cylinder, measured from its point.
double GetPlaceAlong(const CloudDetection& run, int point, const CylinderValues& cylinder);
struct AxialExtent {
  double low = VRKMathInfinite, high = -VRKMathInfinite;
  double GetLength() const { return high - low; }
};
AxialExtent GetAxialExtent(const CloudDetection& run, std::span<const int> region,
                           const CylinderValues& cylinder);

// All points within the distance of the cylinder's axis, between two places along it.
std::vector<int> FindPointsRoundAxis(const CloudDetection& run, const CylinderValues& cylinder,
                                     const AxialExtent& extent, double distance);
// All points within three tolerances of the cylinder between the ends of the region.
std::vector<int> FindPointsAbreast(const CloudDetection& run, std::span<const int> region,
                                   const CylinderValues& cylinder);

// What does not belong to the pipe, such as part of a bend, draws the cylinder of a region askew. Fits it
// again to all points abreast, as long as more of them lie on it.
CylinderValues Straighten(const CloudDetection& run, std::span<const int> region, CylinderValues cylinder);

double GetMeanDistanceToLine(const CloudDetection& run, std::span<const int> points,
                             const VRKMathPoint& point,
                             const VRKMathVector& direction);  // a unit vector

// From the axis of one tube to that of the other, where they come nearest to each other between their ends.
VRKMathVector GetWayBetweenAxes(const TubePrimitive& a, const TubePrimitive& b);
// Whether the axes of two tubes are parallel up to an angle, in degrees, and lie side by side by less than
// either radius where they come nearest to each other between their ends. Farther away a pipe that sags may
// leave the line of the other one. Whether two tubes are one pipe is asked here first, and callers add what
// they ask of the radii; where all points lie on one cylinder, that is answer enough.
bool AreCoaxial(const TubePrimitive& a, const TubePrimitive& b, double largestAngle);
// Whether most of the shorter tube lies along the other one, about the same axis.
bool AreAbreast(const TubePrimitive& a, const TubePrimitive& b);

// The cylinder, cut where the tube's points end.
void SetGeometry(const CloudDetection& run, TubePrimitive& tube, const CylinderValues& cylinder);
// Moves the ends apart as far as these further points of the tube reach.
void Lengthen(const CloudDetection& run, TubePrimitive& tube, std::span<const int> points);
