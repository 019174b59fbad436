#pragma once

#include "growth/expansion_run.h"
#include "kernels/form_fits.h"

// The starts of a growth on a scan. There a few triangles say nothing, so a sphere that touches the surface
// gathers a first region.

// Fits positions and normals together; none when they lie in a plane or on fewer than four vertices.
std::optional<SphereValues> FitSphereToVertices(ExpansionRun& run, const VRKRawCollint& vertices);

struct SphereOptions {
  bool isConeStart =
      false;  // of a constrained cone: begins with all triangles that turn little, not with rings
  bool expandsFirst = false;
  int nbRings = 5;             // of the first region
  bool keepsDirection = true;  // of cylinders and cones: takes nothing that leans far from the mean
};
struct SphereStart {
  FormRegion region;           // without a form when no sphere suits the triangles
  double largestDistance = 0;  // of their vertices
  const SphereValues* GetSphere() const { return std::get_if<SphereValues>(&region.form); }
};
SphereStart RecognizeSphereAroundSeed(ExpansionRun& run, int seed, SphereOptions options = {});

// The region of the better of two spheres, as far as a cylinder explains it.
std::optional<FormRegion> InitCylinderFromSpheres(ExpansionRun& run);
