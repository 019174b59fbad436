#pragma once

#include "fillet_sections/fit_errors.h"
#include "mesh/mesh.h"

// Whether a whole patch is simply a plane, a cylinder or a sphere. The form is the first one that is nearer
// than 0.01 to all vertices and triangle centres, or else the best candidate.
struct PatchEvaluation {
  enum Type { None = 0, Plane = 10, Sphere = 11, Cylinder = 12 };

  bool isAccepted = false;  // nearer than 0.01; also for fewer than 8 vertices, which have no form
  Type type = None;
  int quality = 0;   // 100 less the mean error in percent of the radius
  FitErrors errors;  // of the vertices; what is not known is 1e30
  double radius = 1e30, height = 1e30;
  VRKMathPoint point{1e30, 1e30, 1e30};  // of a plane, a sphere's centre or the lowest point of the axis
  VRKMathVector axis{1e30, 1e30, 1e30};  // normal or axis
};
PatchEvaluation Eval_Canonic_On_Polygon(const VRKIPolyMesh& patch);
