#include "growth_on_parts/answer_check.h"

#include "growth/flat_regions.h"
#include "growth/form_checks.h"
#include "growth/form_of_surface.h"
#include "growth/region_tools.h"
#include "growth/surrounded_faces.h"
#include "growth/triangle_shape.h"
#include "growth_on_parts/exact_start.h"
#include "kernels/folded_angle.h"
#include "kernels/form_judge.h"
#include "kernels/form_measure.h"
#include "kernels/median.h"
#include "kernels/normal_errors.h"
#include "math/inertial_frame.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"
#include "part_surface/facets_on_form.h"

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
    const VRKMathPoint centre = VRKFacetCentroid(corners);
    double turn = 0;
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t))
      if (region.triangles.Contains(neighbour))
        turn = std::max(turn, FoldedAngle(shape.normal, GetShape(run, neighbour).normal));
    sum.betweenTriangles += shape.area * turn;
    sum.atCentres += shape.area * FoldedAngle(shape.normal, GetNormal(region.form, centre));
    sum.atCorners += shape.area * GetLargestLean(region.form, corners, shape.normal);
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

// How many of the values lie apart by more than that, up to a number that suffices.
template <class Value, class GetDifference>
std::size_t CountApart(std::span<const Value> values, double apart, std::size_t enough,
                       GetDifference&& getDifference) {
  std::vector<Value> found;
  for (const Value& value : values) {
    if (found.size() == enough) break;
    if (std::ranges::all_of(found, [&](const Value& other) { return getDifference(value, other) > apart; }))
      found.push_back(value);
  }
  return found.size();
}

// Whether the corners on a torus stand in so many circles round its axis, and in so many sections of its
// tube. One that is nearly a ball may have any axis: round a leaning one each corner has a circle of its own.
bool StandInCircles(ExpansionRun& run, const FormRegion& region, std::size_t nbCircles,
                    std::size_t nbSections) {
  constexpr double kCirclesApart = 0.001, kSectionsApart = 0.02;  // of the region's extent
  constexpr double kCirclesOfTube = 0.1, kNearlyBall = 0.01;      // of the tube's radius
  const auto* torus = std::get_if<TorusValues>(&region.form);
  if (!torus || torus->major < kNearlyBall * torus->minor) return false;
  const VRKRawCollint judged =
      IsExact(run, region) ? GetExactTriangles(run, region) : region.triangles.GetNumbers();
  const std::vector<VRKMathPoint> corners = GetVertexPositions(run, judged);
  const double deviation = std::max(run._Deviation, std::sqrt(GetMeanSquare(region.form, corners)));
  std::vector<VRKMathPoint2D> circles;  // radius and height
  std::vector<VRKMathPoint> sections;   // where they are farthest from the axis
  for (const VRKMathPoint& p : corners) {
    const double height = Dot(p - torus->centre, torus->axis);
    const VRKMathVector fromAxis = p - torus->centre - height * torus->axis;
    circles.push_back({fromAxis.Norm(), height});
    sections.push_back(torus->centre + (torus->major + torus->minor) * fromAxis.Normalized());
  }
  const double extent = GetBoxDiagonalOfTriangles(run, region.triangles.GetNumbers());
  const auto isMany = [&](const auto& values, std::size_t many, double apart, auto&& getDifference) {
    return CountApart(std::span(std::as_const(values)), std::max(apart, 6 * deviation), many,
                      getDifference) == many;
  };
  // On the thin round of a wide disc all circles stand close together.
  return isMany(circles, nbCircles, std::min(kCirclesApart * extent, kCirclesOfTube * torus->minor),
                [](const VRKMathPoint2D& a, const VRKMathPoint2D& b) {
                  return std::hypot(a.x - b.x, a.y - b.y);
                }) &&
         isMany(sections, nbSections, kSectionsApart * extent,
                [](const VRKMathPoint& a, const VRKMathPoint& b) { return a.DistanceTo(b); });
}

// A torus goes through any three circles round one axis, through a fourth where two stand alike on each side
// of a middle, and through the ends of a bent pipe, but exactly through five circles and four sections not by
// chance, however coarse its triangles are.
bool IsShownByManyCircles(ExpansionRun& run, const FormRegion& region) {
  return StandInCircles(run, region, IsProven(run, region) ? 5 : 6, 4);
}

// Corners. A bar has several alike on each side of its middle, and so lies on some torus.
constexpr std::size_t kMostOfBar = 50;

// Tori are so many that some lie near every round face. Without noise only one that goes exactly through more
// than any three circles counts; or through many, as noise may not show on a small or coarse part. The
// segmentation is content with less: it has tried the simpler forms before, while a click may ask any face
// for a torus.
bool IsNoTorusByChance(ExpansionRun& run, const FormRegion& region) {
  return run.IsNoisy() ||
         (IsExact(run, region) ? StandInCircles(run, region, 4, 2) : IsShownByManyCircles(run, region));
}

// Not so a plane with a strip of its neighbour, which lies on a wide cylinder, and a cylinder, which lies on
// a torus with a wide ring: over the whole region these turn by less than from one triangle to the next.
bool IsBentEverywhere(const ExpansionRun& run, const FormRegion& region, const Turns& turns) {
  const double extent = GetBoxDiagonalOfTriangles(run, region.triangles.GetNumbers());
  return extent * VRKRadianToDegree >= turns.betweenTriangles * GetLargestRadius(region.form);
}

// Of the corners from a form on which they lie.
double GetDeviation(const ExpansionRun& run, const VRKRawCollint& triangles) {
  return std::max(run._CornerError / kTolerancePerDeviation,
                  kExact * GetBoxDiagonalOfTriangles(run, triangles));
}

// Over the whole model a form as wide as that leaves a plane by less than shows on an exact one.
bool IsFlat(const ExpansionRun& run, const FormRegion& region) {
  return GetLargestRadius(region.form) * kExact > run._ModelDiagonal;
}

// Trimmed rims are inexact: where most of the patch lies exactly on the form, only that is asked.
bool ShowsItsForm(ExpansionRun& run, const FormRegion& region) {
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  const VRKRawCollint judged = IsExact(run, region) ? GetExactTriangles(run, region) : triangles;
  std::vector<VRKMathPoint> middles;
  for (const int t : judged) middles.push_back(VRKFacetCentroid(run._Mesh.GetTrianglePositions(t)));
  return IsShown(region.form, GetVertexPositions(run, judged), GetDeviation(run, triangles), middles);
}

// The triangles of a coarse ball or bore lean by more than others may, where the corners tell its form all
// the same: on a cylinder because they follow each other round it more closely than those of a hexagon.
double GetMostLean(ExpansionRun& run, const FormRegion& region) {
  constexpr double kWidestStep = 52;  // degrees; of seven sides
  const auto hasManySides = [&] {
    return GetWidestStep(region.form, GetVertexPositions(run, region.triangles.GetNumbers())) <= kWidestStep;
  };
  const bool isShown = Is<CylinderValues>(region.form)
                           ? hasManySides()
                           : Is<SphereValues>(region.form) && IsProven(run, region);
  return isShown ? kMostLeanOfCoarse : kMostLean;
}

// Round the seed.
bool IsMostlyFlat(ExpansionRun& run, const FormRegion& region) {
  constexpr double kMost = 0.6;  // of the area; half when a coarse round has two facets
  const VRKRawCollint flat = VRKRawCollint::Intersection(GetFlatRegion(run, run._SeedTriangle).triangles,
                                                         region.triangles.GetNumbers());
  return AddUp(run, flat).area > kMost * AddUp(run, region.triangles.GetNumbers()).area;
}

// The facets of a form lie under it. A face that touches it from outside is a plane that runs on smoothly
// into it: without that plane the rest lies far better on a form of its own.
bool IsPlaneBesideForm(ExpansionRun& run, const FormRegion& region) {
  constexpr double kClearly = 5;      // standard deviations
  constexpr double kOfExtent = 2e-5;  // a trimmed rim may be off so far; half of it costs noisy cylinders
  constexpr double kFarBetter = 0.5;  // of the median distance
  if (Is<TorusValues>(region.form)) return false;
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  // The flat region may reach into a neighbour that an exact patch has left out.
  const VRKRawCollint& around = GetFlatRegion(run, run._SeedTriangle).triangles;
  const VRKRawCollint flat = IsExact(run, region) ? VRKRawCollint::Intersection(around, triangles) : around;
  const double least = std::max(kClearly * GetDeviation(run, triangles),
                                kOfExtent * GetBoxDiagonalOfTriangles(run, triangles));
  const bool standsOut = std::ranges::any_of(GetVertexPositions(run, flat), [&](const VRKMathPoint& corner) {
    return GetHeight(region.form, corner) > least;
  });
  if (!standsOut || !run.IsNoisy()) return standsOut;
  const std::vector<VRKMathPoint> rest = GetVertexPositions(run, Without(triangles, OrderedNumbers(flat)));
  const auto form = Refit(run, region.form, rest);
  const auto getDistance = [&](const CanonicForm& f) {
    std::vector<double> distances;
    for (const VRKMathPoint& p : rest) distances.push_back(GetDistance(f, p));
    return GetMedian(distances);
  };
  return form && getDistance(*form) < kFarBetter * getDistance(region.form);
}

// So few triangles of a noisy mesh follow many forms by chance, unless these bend much more than the noise.
bool MayBeChance(ExpansionRun& run, const FormRegion& patch) {
  constexpr int kFewTriangles = 24;
  constexpr std::size_t kFewCorners = 12;
  constexpr double kMuchMore = 10;  // times the deviation
  if (patch.triangles.GetSize() >= kFewTriangles) return false;
  const std::vector<VRKMathPoint> corners = GetVertexPositions(run, patch.triangles.GetNumbers());
  return corners.size() < kFewCorners ||
         std::sqrt(InertialFrame_P(corners)->variances[2]) < kMuchMore * run._Deviation;
}

// Whether the face round the seed has another form rather than that of a patch.
class Rivals {
 public:
  Rivals(ExpansionRun& run, const FormRegion& patch)
      : m_Run(run),
        m_Patch(patch),
        m_Triangles(patch.triangles.GetNumbers()),
        m_Corners(GetVertexPositions(run, m_Triangles)),
        m_MeanSquare(GetMeanSquare(patch.form, m_Corners)),
        m_Area(AddUp(run, m_Triangles).area) {}

  bool HaveForm(int type) {
    constexpr double kMost = 0.9, kClearlyMore = 1.5;  // of the patch's area
    ExpansionRun other(m_Run, type);
    if (IsNearer(other)) return true;
    const std::optional<FormRegion>& face = GetExactFace(other);
    if (!face) return false;
    const VRKRawCollint& ofFace = face->triangles.GetNumbers();
    const double shared = AddUp(m_Run, VRKRawCollint::Intersection(ofFace, m_Triangles)).area;
    // Tori are so many that some go exactly through the corners of a coarse pipe and a little of what lies
    // beside it.
    if (Is<TorusValues>(m_Patch.form) && 2 * shared > m_Area) return true;
    return shared > kMost * m_Area && AddUp(m_Run, ofFace).area > kClearlyMore * m_Area &&
           HoldsStrip(other, *face);
  }

 private:
  // Each growth asks for it several times, for other patches.
  const std::optional<FormRegion>& GetExactFace(ExpansionRun& other) const {
    const auto known = m_Run._ExactFaces.find(other._Type);
    return known != m_Run._ExactFaces.end()
               ? known->second
               : m_Run._ExactFaces.emplace(other._Type, FindExactFace(other)).first->second;
  }

  // The patch as a whole lies clearly nearer to a form of the other type.
  bool IsNearer(ExpansionRun& other) const {
    constexpr double kClearly = 3;  // times
    const double limit = std::sqrt(m_MeanSquare) / kClearly;
    if (limit < GetDeviation(other, m_Triangles)) return false;
    const auto start = FitFormOfSurface(other, m_Triangles);
    const auto form = start ? Refit(other, *start, m_Corners) : std::nullopt;
    return form && std::sqrt(GetMeanSquare(*form, m_Corners)) < limit &&
           IsAnswer(other, {m_Patch.triangles, *form});
  }

  // Where a bore meets a ball in a sharp edge, its corners lie on the ball, but its wall is none of that
  // face.
  static FormRegion WithoutBore(ExpansionRun& other, const FormRegion& face) {
    if (!Is<SphereValues>(face.form)) return face;
    return {LeaveOutSurroundedFaces(other, face), face.form};
  }

  // The patch is but a strip across the other face, on which its corners lie as well.
  bool HoldsStrip(ExpansionRun& other, const FormRegion& face) const {
    constexpr double kWithinNoise = 1.1;  // times its square
    const double noise = std::pow(GetDeviation(other, m_Triangles), 2);
    return GetMeanSquare(face.form, m_Corners) <= std::max(m_MeanSquare, kWithinNoise * noise) &&
           (!IsProven(m_Run, m_Patch) || IsExact(other, face)) && IsAnswer(other, WithoutBore(other, face)) &&
           (!Is<TorusValues>(face.form) || IsShownByManyCircles(other, face));
  }

  ExpansionRun& m_Run;
  const FormRegion& m_Patch;
  const VRKRawCollint& m_Triangles;
  const std::vector<VRKMathPoint> m_Corners;
  const double m_MeanSquare;  // of their distances from the patch's form
  const double m_Area;
};

}  // namespace

bool IsAnswer(ExpansionRun& run, const FormRegion& region) {
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  if (!region.triangles.Contains(run._SeedTriangle) || IsFlat(run, region) || !ShowsItsForm(run, region) ||
      !IsMoreThanFold(run._Mesh, triangles, region.form))
    return false;
  if (Is<TorusValues>(region.form) && !IsNoTorusByChance(run, region)) return false;
  if (Is<SphereValues>(region.form) &&
      !ShowBall(GetVertexPositions(run, triangles), 3 * GetDeviation(run, triangles)))
    return false;
  const bool leans = LeansWithForm(run._Mesh, triangles, region.form, GetMostLean(run, region));
  const Turns turns = MeasureTurns(run, region);
  return (leans && RunsAlongForm(turns) && IsBentEverywhere(run, region, turns)) ||
         (IsProven(run, region) && IsShownByManyCircles(run, region) &&
          (leans || GetVertexPositions(run, triangles).size() > kMostOfBar));
}

bool IsFlatOrChance(ExpansionRun& run, const FormRegion& patch) {
  return IsPlaneBesideForm(run, patch) || IsMostlyFlat(run, patch) ||
         (!IsProven(run, patch) && MayBeChance(run, patch));
}

bool MayBeOfAnotherForm(ExpansionRun& run, const FormRegion& patch) {
  return IsFlatOrChance(run, patch) || HasRival(run, patch);
}

bool HasRival(ExpansionRun& run, const FormRegion& patch) {
  Rivals rivals(run, patch);
  return std::ranges::any_of(std::array{Form::Sphere, Form::Cylinder, Form::Cone, Form::Torus},
                             [&](int type) { return type != run._Type && rivals.HaveForm(type); });
}
