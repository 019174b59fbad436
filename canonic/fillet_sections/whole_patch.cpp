/*
 * Fits a plane, a cylinder and a sphere to the vertices of a patch, in this order, and stops at
 * the first whose score is below 0.01. The score is the root mean square error of the vertices or,
 * if larger, the greatest distance measured at the triangle centres. When no form gets that near,
 * the one with the lowest score is returned, not accepted.
 */
#include "fillet_sections/whole_patch.h"

#include <vector>

#include "fillet_sections/canonic_point_set.h"
#include "kernels/canonic_form.h"
#include "mesh/facet_geometry.h"

namespace {

constexpr double kAccepted = 0.01;  // distance, model units

using Form = VRKPolyP2D_CanonicPointSet::Form;

// Vertices alone can mislead: the eight corners of a cube lie exactly on a sphere, though its
// faces do not.
template <class Distance>
double MeasureTriangleCentres(const VRKIPolyMesh& patch, Distance&& distance) {
  double largest = 0;
  for (const int t : patch.GetTriangleIterator())
    largest = std::max(largest, distance(VRKFacetCentroid(patch.GetTrianglePositions(t))));
  return largest;
}

PatchEvaluation Describe(PatchEvaluation::Type type, const Form& form) {
  // A mean error of 0.05 on a radius of 2 is 2.5 percent, cut to 2, which gives quality 98. A
  // plane has no radius to divide by and gets 100.
  const double percent = type == PatchEvaluation::Plane ? 0 : 100 * form.errors.mean / form.radius;
  PatchEvaluation evaluation;
  evaluation.type = type;
  evaluation.quality = 100 - static_cast<int>(std::clamp(percent, 0.0, 100.0));
  evaluation.errors = form.errors;
  evaluation.radius = form.radius;
  evaluation.height = form.height;
  evaluation.point = form.point;
  evaluation.axis = form.axis;
  return evaluation;
}

}  // namespace

PatchEvaluation Eval_Canonic_On_Polygon(const VRKIPolyMesh& patch) {
  PatchEvaluation best;
  best.errors = {1e30, 1e30, 1e30, 1e30};
  // Such a patch returns as accepted but with type None, so a caller has to look at the type too.
  best.isAccepted = patch.GetNbVertices() < 8;
  if (best.isAccepted) return best;

  std::vector<VRKMathPoint> points;
  for (const int v : patch.GetVertexIterator()) points.push_back(patch.GetVertexPosition(v));
  VRKPolyP2D_CanonicPointSet pointSet(points);
  pointSet.SetFitTolerance(kAccepted);
  double bestScore = 1e30;
  // True when the form is near enough to end the search.
  const auto offer = [&](PatchEvaluation::Type type, const Form& form, double centreError) {
    const double score = std::max(form.errors.rootMeanSquare, centreError);
    // On equal scores the form offered earlier stays.
    if (score >= bestScore) return false;
    bestScore = score;
    best = Describe(type, form);
    best.isAccepted = score < kAccepted;
    return best.isAccepted;
  };

  if (const auto plane = pointSet.FitPlane(); plane && offer(PatchEvaluation::Plane, *plane, 0)) return best;
  if (const auto cylinder = pointSet.FitCylinder()) {
    const double error = MeasureTriangleCentres(patch, [&](const VRKMathPoint& p) {
      return GetDistance(CylinderValues{cylinder->point, cylinder->axis, cylinder->radius}, p);
    });
    if (offer(PatchEvaluation::Cylinder, *cylinder, error)) return best;
  }
  if (const auto sphere = pointSet.FitSphere()) {
    const double error = MeasureTriangleCentres(patch, [&](const VRKMathPoint& p) {
      return GetDistance(SphereValues{sphere->point, sphere->radius}, p);
    });
    offer(PatchEvaluation::Sphere, *sphere, error);
  }
  return best;
}
