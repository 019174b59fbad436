#pragma once

#include "segments/segmentation_run.h"

// Whether two patches or two triangles belong together. All need the tables of
// InitAlloc. The size of a triangle is the squared length of its longest median.

inline double GetSizeRatio(double a, double b) {  // at least 1
  return a > b ? a / b : b / a;
}
inline constexpr double kComparable = 5;  // largest ratio of comparable sizes

// Ratio of the mean sizes, and of the mean areas, of the triangles; infinite when one patch is empty.
double GetMedianRatio(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                      const VRKPolyGeometric2DPatch& q);
double GetAreaRatio(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                    const VRKPolyGeometric2DPatch& q);
inline bool ComparePatches(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                           const VRKPolyGeometric2DPatch& q) {
  return GetMedianRatio(run, p, q) <= kComparable;
}
inline bool AdvancedComparePatches(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                                   const VRKPolyGeometric2DPatch& q) {
  return GetAreaRatio(run, p, q) <= kComparable;
}
inline bool CompareTwoFacets(const SegmentationRun& run, int f, int g) {
  return GetSizeRatio(run._FacetMedians[f], run._FacetMedians[g]) <= kComparable;
}

// A patch of so many triangles keeps its shape when so many others come to it. Steps that look at the whole
// patch for every speck beside it would take a time that grows with the square of a noisy face.
inline bool HardlyChanges(int nbFacets, int nbAdded) {
  return nbFacets > 50 * nbAdded;
}

// One of the two directions in which the planes' points extend agrees. On round or square sets these
// directions mean nothing.
bool HaveCommonDirection(const VRKMathPlane& a, const VRKMathPlane& b, double degrees);
// The same for the mean planes of two patches.
bool HasSameInertialFrame(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                          const VRKPolyGeometric2DPatch& q, double degrees);

// Along their common border the surface turns by less than the angle everywhere, or not. A crease stays one
// as long as both patches only grow.
enum class Joint { Apart, Creased, Smooth };
Joint GetJoint(const SegmentationRun& run, int p, int q, double degrees);
inline bool AreSmoothlyJoined(const SegmentationRun& run, int p, int q, double degrees) {
  return GetJoint(run, p, q, degrees) == Joint::Smooth;
}
