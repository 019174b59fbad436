#include "kernels/folded_angle.h"
#include "kernels/form_judge.h"
#include "kernels/form_measure.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/exact_start.h"
#include "patch_growing/expansion_run.h"

using Form = VRKPolyGeometricForm;

namespace {

// Means over the area, in degrees.
struct Turns {
  double betweenTriangles = 0;          // the largest turn to a neighbour in the region
  double atCentres = 0, atCorners = 0;  // from a triangle's normal to the form's; the largest of the corners
};

Turns MeasureTurns(ExpansionRun& run, const FormRegion& region) {
  Turns sum;
  double area = 0;
  for (const int t : region.triangles) {
    const TriangleShape shape = GetShape(run, t);
    const std::array<VRKMathPoint, 3> corners = run._Mesh.GetTrianglePositions(t);
    const auto getLean = [&](const VRKMathPoint& p) {
      return FoldedAngle(shape.normal, GetNormal(region.form, p));
    };
    double turn = 0;
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t))
      if (region.triangles.Contains(neighbour))
        turn = std::max(turn, FoldedAngle(shape.normal, GetShape(run, neighbour).normal));
    sum.betweenTriangles += shape.area * turn;
    sum.atCentres += shape.area * getLean(VRKFacetCentroid(corners));
    sum.atCorners += shape.area * std::max({getLean(corners[0]), getLean(corners[1]), getLean(corners[2])});
    area += shape.area;
  }
  return {sum.betweenTriangles / area, sum.atCentres / area, sum.atCorners / area};
}

// The corners of a pipe's triangles often stand in two circles, and these also lie on a sphere and on many
// tori, which cross the triangles. A form's own triangles, however coarse, lean at their corners by about
// half of what they turn from one to the next, uneven ones by more.
bool RunsAlongForm(const Turns& turns) {
  constexpr double kMostLean = 15, kMostOfTurn = 1.4;  // degrees; times the turn
  return turns.atCentres <= kMostLean && turns.atCorners <= kMostOfTurn * turns.betweenTriangles;
}

// A torus goes through any three circles round one axis, but through six not by chance, however coarse its
// triangles are.
bool GoesThroughManyCircles(ExpansionRun& run, const FormRegion& region) {
  constexpr std::size_t kMany = 6;
  constexpr double kApart = 0.001;  // of the region's extent
  const auto* torus = std::get_if<TorusValues>(&region.form);
  if (!torus || !IsExact(run, region)) return false;
  const double apart = kApart * GetBoxDiagonalOfTriangles(run, region.triangles.GetNumbers());
  std::vector<VRKMathPoint2D> circles;  // radius and height
  for (const VRKMathPoint& p : GetVertexPositions(run, GetExactTriangles(run, region))) {
    const double height = Dot(p - torus->centre, torus->axis);
    const VRKMathPoint2D circle{(p - torus->centre - height * torus->axis).Norm(), height};
    if (std::ranges::all_of(circles, [&](const VRKMathPoint2D& other) {
          return std::hypot(circle.x - other.x, circle.y - other.y) > apart;
        }))
      circles.push_back(circle);
    if (circles.size() == kMany) return true;
  }
  return false;
}

// Not so a plane with a strip of its neighbour, which lies on a wide cylinder, and a cylinder, which lies on
// a torus with a wide ring: over the whole region these turn by less than from one triangle to the next.
bool IsBentEverywhere(const ExpansionRun& run, const FormRegion& region, const Turns& turns) {
  const double extent = GetBoxDiagonalOfTriangles(run, region.triangles.GetNumbers());
  return extent * VRKRadianToDegree >= turns.betweenTriangles * GetLargestRadius(region.form);
}

// Trimmed rims are inexact: where most of the patch lies exactly on the form, only that is asked.
bool ShowsItsForm(ExpansionRun& run, const FormRegion& region) {
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  const VRKRawCollint judged = IsExact(run, region) ? GetExactTriangles(run, region) : triangles;
  const double rounding = std::max(run._CoordinateError, kExact * GetBoxDiagonalOfTriangles(run, triangles));
  return IsShown(region.form, GetVertexPositions(run, judged), rounding);
}

// Whether most of what both have taken lies clearly nearer to the other form, which may reach beyond an edge.
bool IsBetter(ExpansionRun& run, const FormRegion& other, const FormRegion& region) {
  constexpr double kClearly = 3;  // times
  const VRKRawCollint shared =
      VRKRawCollint::Intersection(other.triangles.GetNumbers(), region.triangles.GetNumbers());
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, shared);
  const double limit = std::max(run._CoordinateError, kClearly * MeasureForm(other.form, points, 0).largest);
  const VRKRawCollint near = VRKRawCollint::Intersection(shared, GetTrianglesWithin(run, region, limit));
  return 2 * AddUp(run, near).area < AddUp(run, shared).area;
}

// Round the seed.
bool IsMostlyFlat(ExpansionRun& run, const FormRegion& region) {
  constexpr double kMost = 0.6;  // of the area; half when a coarse round has two facets
  const VRKRawCollint flat = VRKRawCollint::Intersection(GetFlatRegion(run, run._SeedTriangle).triangles,
                                                         region.triangles.GetNumbers());
  return AddUp(run, flat).area > kMost * AddUp(run, region.triangles.GetNumbers()).area;
}

// Tori are so many that some go exactly through the corners of a coarse pipe and a little of what lies beside
// it.
bool IsPipeWithNeighbours(ExpansionRun& run, const FormRegion& region) {
  constexpr double kEnough = 0.25;  // of the area
  if (run._Type != Form::Torus) return false;
  ExpansionRun ofPipe(run._Mesh, Form::Cylinder, run._SeedTriangle, {});
  const auto pipe = FindExactStart(ofPipe);
  if (!pipe) return false;
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  const VRKRawCollint shared = VRKRawCollint::Intersection(pipe->triangles.GetNumbers(), triangles);
  return AddUp(run, shared).area > kEnough * AddUp(run, triangles).area;
}

}  // namespace

bool IsAnswer(ExpansionRun& run, const FormRegion& region) {
  if (!region.triangles.Contains(run._SeedTriangle) || !ShowsItsForm(run, region)) return false;
  const Turns turns = MeasureTurns(run, region);
  return (RunsAlongForm(turns) || GoesThroughManyCircles(run, region)) &&
         IsBentEverywhere(run, region, turns);
}

bool IsOfAnotherForm(ExpansionRun& run, const FormRegion& region) {
  if (IsPipeWithNeighbours(run, region)) return true;
  if (IsExact(run, region)) return false;
  constexpr int kFew = 24;  // triangles; so few of a noisy mesh follow many forms by chance
  if (region.triangles.GetSize() < kFew || IsMostlyFlat(run, region)) return true;
  for (const int type : {Form::Sphere, Form::Cylinder, Form::Cone, Form::Torus}) {
    if (type == run._Type) continue;
    ExpansionRun ofOther(run._Mesh, type, run._SeedTriangle, {});
    if (const auto other = FindExactStart(ofOther); other && IsBetter(run, *other, region)) return true;
  }
  return false;
}
