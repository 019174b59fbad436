#pragma once

#include <optional>

#include "kernels/canonic_form.h"
#include "mesh/mesh.h"

// What is asked of a patch that grows from a triangle, beside its type. Lengths are in the unit of the mesh.
struct ExpansionSettings {
  // Values that the form must have; a null axis and a radius of 0 are free. They belong to the
  // requested form: the radius of a cylinder or a sphere, the two radii of a cone, the minor and the major
  // radius of a torus. A fillet takes none.
  VRKMathVector axis;
  double radius1 = 0, radius2 = 0;
  // A point of the cylinder's axis, or the sphere's centre. The form found without it is moved there.
  std::optional<VRKMathPoint> point;

  double noise = 0;  // of a part's vertices, the standard deviation as of MeasureVertexNoise

  // Of a mesh made from a scan: normals are smoothed over neighbours, and the form is fitted again while it
  // grows.
  struct Scan {
    int maxNbTriangles = 100;  // of the first growth round the seed
    double tolerance = 0.5;    // largest distance of a vertex; about three times the noise
    bool cleanResult = false;  // leave out triangles that lie too far off at the end
  };
  std::optional<Scan> scan;

  const VRKMapOfIntToInt* deactivatedTriangles = nullptr;  // its keys are never taken; borrowed, may be null
};

// The patch of a form.
struct Expansion {
  VRKRawCollint triangles;  // in the order in which they were taken
  CanonicForm form;
};
