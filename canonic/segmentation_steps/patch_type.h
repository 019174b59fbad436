#pragma once

#include "kernels/form_measure.h"
#include "recognition/initial_circle.h"
#include "segments/patch_shape.h"

// Decides whether a set of triangles is a cylinder, a cone or a sphere, and makes the patch.

struct TypeRequest {
  bool cylinder = true, cone = true, sphere = true;
  bool torus = true;  // in place of another form that it fits much better
  // Late stages take forms that the triangles show less clearly: they ask for neither of the next two values,
  // save that a sphere must not be very much larger than its triangles.
  bool isLate = false;
  double areaRatio = 0;      // the largest one between the complete form and the triangles
  double largestChange = 0;  // of the mean curvature from vertex to vertex, on cylinders and cones
  std::vector<InitialCircle> circles = {};  // from which fits start
  // Of the patch that grows, if one does: its form, and the largest distance of its triangles' middles.
  CanonicForm grown = {};
  double grownDistance = 0;
  std::vector<VRKMathPoint> others = {};    // three quarters of them must lie on the form too
  double farthest = VRKMathInfinite;        // no vertex may lie farther from the form
  double farthestCentre = VRKMathInfinite;  // nor the middle of a triangle
};

// Starts from the circles, from the cone that grows, and from the best quadric. The first form that passes is
// taken; none without one. Changes nothing, so that many sets may be asked about at once.
std::optional<CanonicForm> FindType(const SegmentationRun& run, const PatchShape& shape,
                                    const TypeRequest& request);
// The form gets all triangles. Gives the new patch, or 0; it does not remove old ones.
int DetectTypeOfPatch(SegmentationRun& run, const PatchShape& shape, const TypeRequest& request);

// A new patch of the form takes the triangles.
int GiveForm(SegmentationRun& run, const VRKRawCollint& facets, const CanonicForm& form);
