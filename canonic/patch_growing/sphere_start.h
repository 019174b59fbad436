#pragma once

#include "kernels/form_fits.h"
#include "patch_growing/expansion_run.h"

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

// sphere_chain.cpp: what spheres one after the other along the tube of a torus cover, and from three on the
// points that lead its sections.
std::optional<RecognitionStart> InitTorusFromSpheres(ExpansionRun& run);

// strip_start.cpp: the whole strip between two zones of deactivated triangles, when the seed lies in one.
std::optional<RecognitionStart> PropagateInActiveCase(ExpansionRun& run);

// cone_start.cpp
std::optional<FormRegion> InitConeWithConstraints(ExpansionRun& run);

// Triangles by rings round a seed, alike in size.
struct Rings {
  VRKRawCollint triangles;
  bool touchesDeactivated = false;  // then they end there
  int count = 0;                    // of the last ring, plus 1
};
Rings GetRingsAroundTriangle(ExpansionRun& run, int seed, int nbRings);
// The rings round a triangle up to the first one that holds a triangle of the border, or all there are.
int EstimateNRings(const VRKIPolyMesh& mesh, int start, const NumberSet& border);

// What lies beside a region, first what is most like its mean triangle in size; and whether a growth may
// begin there: at a triangle like the region's mean one and like its neighbour in the region.
VRKRawCollint GetFront(ExpansionRun& run, const NumberSet& region);
enum class Beside { GoesOn, HasOtherSize, TurnsAway };
Beside Judge(ExpansionRun& run, const NumberSet& region, int triangle, double meanSize);
double GetMeanSize(ExpansionRun& run, const VRKRawCollint& triangles);

// All that turns little from the triangles taken in the first three rings.
VRKRawCollint InitConeRegion(ExpansionRun& run, int seed);
