#include "fillet_sections/median.h"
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

// Within its noise a face lies on forms that it has not.
bool IsProven(ExpansionRun& run, const FormRegion& region) {
  return !run.IsNoisy() && IsExact(run, region);
}

// A torus goes through any three circles round one axis, but through six not by chance, however coarse its
// triangles are.
bool GoesThroughManyCircles(ExpansionRun& run, const FormRegion& region) {
  constexpr std::size_t kMany = 6;
  constexpr double kApart = 0.001;  // of the region's extent
  const auto* torus = std::get_if<TorusValues>(&region.form);
  if (!torus || !IsProven(run, region)) return false;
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

// Of the corners from a form on which they lie.
double GetDeviation(const ExpansionRun& run, const VRKRawCollint& triangles) {
  return std::max(run._CornerError / 3, kExact * GetBoxDiagonalOfTriangles(run, triangles));
}

// Trimmed rims are inexact: where most of the patch lies exactly on the form, only that is asked.
bool ShowsItsForm(ExpansionRun& run, const FormRegion& region) {
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  const VRKRawCollint judged = IsExact(run, region) ? GetExactTriangles(run, region) : triangles;
  return IsShown(region.form, GetVertexPositions(run, judged), GetDeviation(run, triangles));
}

// Of the face that the seed lies on if it has that form.
std::optional<FormRegion> FindStartOf(const ExpansionRun& run, int type) {
  ExpansionSettings settings;
  settings.noise = run._CornerError / 3;
  ExpansionRun other(run._Mesh, type, run._SeedTriangle, settings);
  return FindExactStart(other);
}

// Whether most of what both have taken lies clearly nearer to the other form, which may reach beyond an edge.
bool IsBetter(ExpansionRun& run, const FormRegion& other, const FormRegion& region) {
  constexpr double kClearly = 3;  // times
  const VRKRawCollint shared =
      VRKRawCollint::Intersection(other.triangles.GetNumbers(), region.triangles.GetNumbers());
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, shared);
  const double limit = std::max(run._CornerError, kClearly * MeasureForm(other.form, points, 0).largest);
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
  const auto pipe = FindStartOf(run, Form::Cylinder);
  if (!pipe) return false;
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  const VRKRawCollint shared = VRKRawCollint::Intersection(pipe->triangles.GetNumbers(), triangles);
  return AddUp(run, shared).area > kEnough * AddUp(run, triangles).area;
}

// The facets of a form lie under it. A face that touches it from outside is a plane that runs on smoothly
// into it: without that plane the rest lies far better on a form of its own.
bool IsPlaneBesideForm(ExpansionRun& run, const FormRegion& region) {
  constexpr double kClearly = 5;      // standard deviations
  constexpr double kFarBetter = 0.5;  // of the median distance
  if (Is<TorusValues>(region.form)) return false;
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  const VRKRawCollint& flat = GetFlatRegion(run, run._SeedTriangle).triangles;
  const double deviation = GetDeviation(run, triangles);
  const bool standsOut = std::ranges::any_of(GetVertexPositions(run, flat), [&](const VRKMathPoint& corner) {
    return GetHeight(region.form, corner) > kClearly * deviation;
  });
  if (!standsOut || !run.IsNoisy()) return standsOut;
  const std::vector<VRKMathPoint> rest = GetVertexPositions(run, Without(triangles, NumberSet(flat)));
  const auto form = Refit(run, region.form, rest);
  const auto getDistance = [&](const CanonicForm& f) {
    std::vector<double> distances;
    for (const VRKMathPoint& p : rest) distances.push_back(GetDistance(f, p));
    return GetMedian(distances);
  };
  return form && getDistance(*form) < kFarBetter * getDistance(region.form);
}

// One row of triangles across a face that bends both ways: its corners stand in two circles, through which go
// simpler forms as well.
bool IsStripAcross(ExpansionRun& run, const FormRegion& region) {
  constexpr double kWhole = 0.9, kClearly = 1.5;  // of the area
  if (run._Type != Form::Cone) return false;
  const auto face = FindStartOf(run, Form::Sphere);
  if (!face) return false;
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  const double area = AddUp(run, triangles).area;
  return AddUp(run, face->triangles.GetNumbers()).area > kClearly * area &&
         AddUp(run, VRKRawCollint::Intersection(face->triangles.GetNumbers(), triangles)).area >
             kWhole * area;
}

}  // namespace

bool IsAnswer(ExpansionRun& run, const FormRegion& region) {
  if (!region.triangles.Contains(run._SeedTriangle) || !ShowsItsForm(run, region)) return false;
  const Turns turns = MeasureTurns(run, region);
  return (RunsAlongForm(turns) || GoesThroughManyCircles(run, region)) &&
         IsBentEverywhere(run, region, turns);
}

bool IsOfAnotherForm(ExpansionRun& run, const FormRegion& region) {
  if (IsPipeWithNeighbours(run, region) || IsPlaneBesideForm(run, region) || IsStripAcross(run, region))
    return true;
  if (IsProven(run, region)) return false;
  constexpr int kFew = 24;  // triangles; so few of a noisy mesh follow many forms by chance
  if (region.triangles.GetSize() < kFew || IsMostlyFlat(run, region)) return true;
  for (const int type : {Form::Sphere, Form::Cylinder, Form::Cone, Form::Torus}) {
    if (type == run._Type) continue;
    const auto other = FindStartOf(run, type);
    if (other && IsBetter(run, *other, region)) return true;
  }
  return false;
}
