#pragma once

#include <optional>
#include <vector>

#include "SectionOnVertex.h"
#include "kernels/form_record.h"
#include "mesh/mesh.h"
#include "patch_growing/known_rounds.h"

// Grows one patch from a triangle: recognises the requested form round the triangle and spreads it over the
// mesh as long as it fits.
//
//   if (const auto patch = ExpandPatch(surface, VRKPolyGeometricForm::Cylinder, seed, {})) use(patch->form);
//
// Lengths are in the unit of the mesh; limits follow its size. Planes are found by the plane finder, not
// here.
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

struct Expansion {
  VRKRawCollint triangles;  // in the order in which they were taken
  CanonicForm form;
};

// None when the form is not found, or there is no such triangle. The type is one of VRKPolyGeometricForm:
// cylinder, cone, sphere or torus.
std::optional<Expansion> ExpandPatch(const VRKIPolySurface& surface, int type, int seed,
                                     const ExpansionSettings& settings);

// A rolling-ball blend: rounds of one radius that run on smoothly. ExpandFillet gives its sections in their
// order along it.
struct FilletRegion {
  static constexpr int kFewestTriangles = 6;  // corners of a plane have sections too
  VRKRawCollint triangles;                    // the seed among them
  double radius = 0;
  // Their vertices are the mesh's, or 0. On parts they are cut near the seed; those beyond have no vertex.
  std::vector<SectionOnVertex> sections;
  bool isClosed = false;  // along them it comes back to its beginning
  KnownRounds rounds;     // of a part
};
std::optional<FilletRegion> ExpandFillet(const VRKIPolySurface& surface, int seed,
                                         const ExpansionSettings& settings);
