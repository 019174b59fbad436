#pragma once

#include "kernels/fit_points.h"
#include "kernels/oriented_fits.h"
#include "segments/segmentation_run.h"

// What is measured on a set of triangles to find their form. Needs the tables of InitAlloc.
struct PatchShape {
  PatchShape(const SegmentationRun& run, VRKRawCollint givenFacets);

  // Fits and measures may point to the lists.
  PatchShape(const PatchShape&) = delete;
  PatchShape& operator=(const PatchShape&) = delete;

  const VRKRawCollint facets, vertices;
  const std::vector<VRKMathPoint> points;    // of the vertices
  const std::vector<VRKMathVector> normals;  // there, over these triangles alone
  const std::vector<VRKMathPoint> centres;   // of the triangles
  std::vector<VRKMathVector> facetNormals;
  double area = 0;
  const double diagonal;
  const double unit;  // of small lengths on the mesh
  const FitPoints fitPoints;
};

// Limits for the fits of such sets, which run by the thousand: of cylinders and spheres, tori, and cones,
// which take longer from a rough start.
inline constexpr int kRoundIterations = 20, kTorusIterations = 200, kConeIterations = 2000;

// The cone whose tangent planes the triangles are: exact on clean meshes. None when they do not meet in one
// point.
std::optional<ConeValues> GetConeOfNormals(const PatchShape& shape);

// The quadric that follows vertices and normals best; none for a plane.
std::optional<Eigen::Matrix4d> ComputeConic(const PatchShape& shape);
// How it curves at each vertex; empty when there is none.
std::vector<QuadricCurvature> ComputeCurvatures(const PatchShape& shape);

// The percentage of vertices for which something holds.
template <class Holds>
double GetShare(const std::vector<QuadricCurvature>& curvatures, Holds&& holds) {
  return 100.0 * static_cast<double>(std::count_if(curvatures.begin(), curvatures.end(), holds)) /
         static_cast<double>(curvatures.size());
}
