#pragma once

#include "growth/expansion_run.h"
#include "growth/revolution_axes.h"
#include "kernels/imposed_fits.h"
#include "part_surface/exactness.h"

std::vector<VRKMathPoint> GetVertexPositions(const ExpansionRun& run, const VRKRawCollint& triangles);
// Centres and normals of triangles, weighted by area.
std::vector<SurfacePoint> GetSurface(ExpansionRun& run, const VRKRawCollint& triangles);
// With the triangles' own normals also on a scan: smoothed ones lean over the sharp edges at which a blend
// ends.
std::vector<SurfacePoint> GetPlainSurface(const ExpansionRun& run, const VRKRawCollint& triangles);
double GetDistanceOfTriangle(const ExpansionRun& run, const CanonicForm& form,
                             int triangle);  // farthest corner
double GetLargestVertexDistance(const ExpansionRun& run, const FormRegion& region);
double GetLargestCentreDistance(const ExpansionRun& run, const FormRegion& region);
// A distance that matters nowhere: a thousandth of a millimetre on a part of usual size.
double GetSlack(const ExpansionRun& run, const VRKRawCollint& triangles);
// By how much corners that lie exactly on a form may be off it.
double GetRounding(const ExpansionRun& run, const VRKRawCollint& triangles, double share = kExact);
// A little beyond a tolerance still counts: a tenth of it, or that distance.
inline bool IsWithin(double distance, double tolerance, double slack) {
  return distance <= std::max(1.1 * tolerance, tolerance + slack);
}
// The triangles whose corners lie no farther from the form than so many times the median one's, or than the
// least limit.
VRKRawCollint GetTrianglesNearForm(const ExpansionRun& run, const FormRegion& region, double timesMedian,
                                   double leastLimit);
// Those whose corners all lie on it up to rounding, or off by no more than that distance.
VRKRawCollint GetExactTriangles(const ExpansionRun& run, const FormRegion& region, double noise = 0);
// Degrees between a triangle's normal and that of the form in its middle.
double GetLeanInMiddle(ExpansionRun& run, const CanonicForm& form, int triangle);
// Whether a triangle with its corners on the form faces as that does. The end of a pipe has its corners on
// it, too, but stands across. Triangles that cut across the tube of a thin, wide ring lean by more than
// others.
bool FacesAsForm(ExpansionRun& run, const CanonicForm& form, int triangle);
// Degrees by which the distance of its farthest corner turns a triangle off the form.
double GetTurnOff(const ExpansionRun& run, const CanonicForm& form, int triangle);
// Most of the region lies exactly on the form; the rest belongs to tangent neighbours.
bool IsExact(ExpansionRun& run, const FormRegion& region);
// Of the whole cone; none for equal radii.
std::optional<ConeValues> FindApex(const TruncatedCone& cone);
// What is imposed on the form of the run, as a torus has it.
ImposedTorus GetImposedTorus(const ExpansionRun& run);
// Fits a form to points again, starting from itself and keeping imposed values.
std::optional<CanonicForm> Refit(const ExpansionRun& run, const CanonicForm& form,
                                 std::span<const VRKMathPoint> points);
