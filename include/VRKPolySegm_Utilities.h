#pragma once

#include <span>

#include "../host/math/plane.h"
#include "../host/mesh/mesh.h"
#include "../host/system/export.h"

// Geometry that recognisers share: mean plane, circles through points, smallest rectangle, and distances of
// points to forms. Directions are unit vectors; nothing normalises them. All functions may run on several
// threads at once.
struct VRK_EXPORT VRKPolySegm_Utilities {
  // The plane that lies nearest to the points, through their centroid: 0, or 1 without points. A clean normal
  // has components below 1e-6 set to 0, so that the plane of a level face is exactly level.
  static int ComputeMeanPlane_P(std::span<const VRKMathPoint> points, VRKMathPlane& plane, bool cleanNormal);

  // Circle of points in order along a curve. The error is the largest distance of the points and of the
  // middles between consecutive ones. True when it is small beside the radius; the outputs hold the circle
  // either way, or zeros when there is none.
  static bool DetectBestCircle(std::span<const VRKMathPoint> points, double& radius, VRKMathPoint& centre,
                               VRKMathVector& normal, double& error);
  // The same, refused when the radius is twice the points' extent or more. With `refine`, points that do not
  // lie in one plane are fitted by a cylinder, whose section near the circle takes its place.
  static bool DetectCircle(std::span<const VRKMathPoint> points, bool refine, double& radius,
                           VRKMathPoint& centre, VRKMathVector& normal, double& error);

  // Corners of the smallest rectangle round the points in the plane, to one degree, widened by the margin:
  // (low, low), (low, high), (high, low), (high, high) along its sides. False without points.
  static bool ReajustPlane(const VRKMathPlane& plane, std::span<const VRKMathPoint> points,
                           VRKMathPoint& corner1, VRKMathPoint& corner2, VRKMathPoint& corner3,
                           VRKMathPoint& corner4, double margin);

  // Some edge between two triangles of comparable size bends by at least the angle, in degrees.
  static bool IsSharpInMesh(const VRKIPolyMesh* mesh, double angle);

  // A single point belongs to the form when its distance is below 1.1 times the tolerance or within 0.001 of
  // it.
  static bool DistancePtToCylinder_P(const VRKMathPoint& q, double radius, const VRKMathPoint& point,
                                     const VRKMathVector& axis, double tolerance, double& distance);
  static bool DistancePtToCone_P(const VRKMathPoint& q, double radius1, double radius2,
                                 const VRKMathPoint& centre1, const VRKMathPoint& centre2,
                                 const VRKMathVector& axis, double tolerance, double& distance);
  static bool DistancePtToSphere_P(const VRKMathPoint& q, double radius, const VRKMathPoint& centre,
                                   double tolerance, double& distance);
  static bool DistancePtToFillet_P(const VRKMathPoint& q, double radius, const VRKMathPoint& centre,
                                   double tolerance, double& distance) {
    return DistancePtToSphere_P(q, radius, centre, tolerance, distance);
  }
  static bool DistancePtToTorus_P(const VRKMathPoint& q, double minor, double major,
                                  const VRKMathPoint& centre, const VRKMathVector& axis, double tolerance,
                                  double& distance);

  // A point set belongs to the form when every distance is at most the tolerance; `within` is the percentage
  // of points for which it is. False, with zeros, without points.
  static bool DistancePtsToCylinder_P(std::span<const VRKMathPoint> points, double radius,
                                      const VRKMathPoint& point, const VRKMathVector& axis, double tolerance,
                                      double& within, double& largest, double& mean);
  // A cone whose two centres lie at the same place along the axis says nothing: true, 0 %, largest 0, mean
  // infinite.
  static bool DistancePtsToCone_P(std::span<const VRKMathPoint> points, double radius1, double radius2,
                                  const VRKMathPoint& centre1, const VRKMathPoint& centre2,
                                  const VRKMathVector& axis, double tolerance, double& within,
                                  double& largest, double& mean);
  static bool DistancePtsToSphere_P(std::span<const VRKMathPoint> points, double radius,
                                    const VRKMathPoint& centre, double tolerance, double& within,
                                    double& largest, double& mean);
  static bool DistancePtsToTorus_P(std::span<const VRKMathPoint> points, double minor, double major,
                                   const VRKMathPoint& centre, const VRKMathVector& axis, double tolerance,
                                   double& within, double& largest, double& mean);
  static bool DistancePtsToPlane_P(std::span<const VRKMathPoint> points, const VRKMathPoint& origin,
                                   const VRKMathVector& normal, double tolerance, double& within,
                                   double& largest, double& mean);
};
