/*
 * Gathers a first region round a seed by laying a sphere against the surface. The sphere is fitted
 * to vertex positions and normals, then grown in passes that take triangles and refit it to
 * positions alone; a SphereStart carries the region, its form and the largest distance from pass
 * to pass. For a cylinder this runs up to twice, and a cylinder recognised on each result decides
 * between them. The chosen region is then cut to what hangs together with the run's seed along a
 * cylinder built from the sphere. Its form remains the sphere even then.
 */
#include "growth_on_scans/sphere_start.h"

#include "growth/form_checks.h"
#include "growth/recognised_form.h"
#include "growth/seed_growths.h"
#include "growth/triangle_shape.h"
#include "growth_on_scans/rings.h"
#include "growth_on_scans/scan_step.h"
#include "kernels/form_measure.h"
#include "kernels/imposed_fits.h"
#include "kernels/oriented_fits.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"

std::optional<SphereValues> FitSphereToVertices(ExpansionRun& run, const VRKRawCollint& vertices) {
  constexpr int kFewest = 4;
  if (vertices.Size() < kFewest) return std::nullopt;
  std::vector<VRKMathVector> normals;
  for (const int vertex : vertices) normals.push_back(GetSmoothedVertexNormal(run, vertex));
  const auto sphere = ApproximatePatchBySphere(GetPositions(run._Mesh, vertices), normals);
  return sphere && sphere->radius > 0 ? sphere : std::nullopt;
}

namespace {

using Form = VRKPolyGeometricForm;

VRKMathVector GetMeanVertexNormal(ExpansionRun& run, const VRKRawCollint& triangles) {
  VRKMathVector sum;
  for (const int vertex : GetVerticesOfFacets(run._Mesh, triangles))
    sum += GetSmoothedVertexNormal(run, vertex);
  return sum.Normalized();
}

// Triangles that the last step added and that lean too far from the mean: along a cylinder or a cone the
// sphere would creep round.
OrderedNumbers DropLeaningTriangles(ExpansionRun& run, const OrderedNumbers& region, int nbBefore,
                                    const VRKMathVector& mean) {
  // Relies on the region listing its old triangles first: they stay untested until nbBefore are
  // kept. With 40 before and 55 now, the first 40 pass and the other 15 must have all three corner
  // normals within the limit.
  constexpr double kLargestTurn = 45;  // degrees
  OrderedNumbers kept;
  for (const int t : region) {
    const std::array<int, 3> corners = run._Mesh.GetTriangle(t);
    if (kept.GetSize() < nbBefore || std::all_of(corners.begin(), corners.end(), [&](int vertex) {
          return GetSmoothedVertexNormal(run, vertex).AngleTo(mean) <= kLargestTurn;
        }))
      kept.Add(t);
  }
  return kept;
}

// False when the sphere explains less than that percentage of the vertices; it then stays as it was.
bool RefitSphere(const ExpansionRun& run, double leastWithin, SphereStart& start) {
  // The start must already hold a sphere, since it is dereferenced for the fit. Form and largest
  // distance are written together at the end, so a refused fit leaves both as they were.
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, start.region.triangles.GetNumbers());
  const auto sphere = FitSphere(FitPoints(points), *start.GetSphere());
  if (!sphere) return false;
  const FormMeasure measure = MeasureForm(*sphere, points, run._DigitTol);
  if (measure.within < leastWithin) return false;
  start.region.form = *sphere;
  start.largestDistance = measure.largest;
  return true;
}

// Ends when a pass leaves the size unchanged, also when all that it added was dropped again, or
// once the region exceeds kLargestStart. That test comes before the refit, so the last triangles
// taken have no part in the sphere or in its largest distance.
void GrowSphere(ExpansionRun& run, bool keepsDirection, SphereStart& start) {
  constexpr int kMostPasses = 999;
  constexpr double kEnough = 75;  // percent
  const bool isBounded = keepsDirection && (run._Type == Form::Cylinder || run._Type == Form::Cone);
  OrderedNumbers& region = start.region.triangles;
  VRKMathVector mean = GetMeanVertexNormal(run, region.GetNumbers());
  bool isRefitted = true;
  for (int pass = 0; pass < kMostPasses; ++pass) {
    const int size = region.GetSize();
    region = ExpandStep(run, start.region);
    if (region.GetSize() != size && isBounded) {
      region = DropLeaningTriangles(run, region, size, mean);
      // Taken anew after the dropping, so that the limit follows the region as it grows but
      // leaning triangles don't shift it.
      mean = GetMeanVertexNormal(run, region.GetNumbers());
    }
    if (region.GetSize() == size || region.GetSize() > kLargestStart) return;
    // After one failed refit the sphere is frozen: later passes still add triangles, but against
    // the last sphere that was good enough.
    isRefitted = isRefitted && RefitSphere(run, kEnough, start);
  }
}

}  // namespace

SphereStart RecognizeSphereAroundSeed(ExpansionRun& run, int seed, SphereOptions options) {
  const bool isOfCone = options.isConeStart && run._Type == Form::Cone && run.HasConstraint();
  SphereStart start;
  FormRegion& region = start.region;
  region.triangles = OrderedNumbers(isOfCone ? InitConeRegion(run, seed)
                                             : GetRingsAroundTriangle(run, seed, options.nbRings).triangles);
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  const auto fitted = FitSphereToVertices(run, GetVerticesOfFacets(run._Mesh, triangles));
  // The region keeps its triangles but has no form, which callers detect through GetSphere().
  if (!fitted) return start;

  const bool isImposed = run._FixedRadius1 > 0 && (run._Type == Form::Sphere || run._Type == Form::Cylinder);
  // The free fit just lends its centre to the fit with the imposed radius. One step follows and no
  // refit, which would let the radius drift; the largest distance is that of the triangles before
  // this step.
  if (isImposed) {
    const std::vector<VRKMathPoint> points = GetVertexPositions(run, triangles);
    const auto sphere = FitSphereOfRadius(FitPoints(points), run._FixedRadius1, fitted->centre);
    if (!sphere) return start;
    region.form = *sphere;
    start.largestDistance = GetLargestDistance(*sphere, points);
    region.triangles = ExpandStep(run, region);
    return start;
  }

  region.form = *fitted;
  if (options.expandsFirst) region.triangles = ExpandStep(run, region);
  // With a limit of 0 percent the share of vertices can't refuse the sphere; this also sets the
  // largest distance, which GrowSphere may leave untouched.
  RefitSphere(run, 0, start);
  GrowSphere(run, options.keepsDirection, start);
  return start;
}

namespace {

// The defaults are the worst score, so a region on which no cylinder is recognised loses to one
// that has a share above 0.
struct CylinderScore {
  VRKMathVector axis;
  double within = 0, largest = VRKMathInfinite;
};

CylinderScore RecognizeCylinderOnTriangles(ExpansionRun& run, const VRKRawCollint& triangles) {
  const CanonicForm form = RecognizeForced(run, triangles, {Form::Cylinder}).value_or(CanonicForm());
  CylinderScore score;
  // Without a cylinder the first axis of revolution, if there is one, still serves as a direction,
  // while the score stays at its worst.
  if (!Is<CylinderValues>(form)) {
    const std::vector<RevolutionAxis> axes = FindRevolutionAxes(GetSurface(run, triangles));
    if (!axes.empty()) score.axis = axes.front().direction;
    return score;
  }
  score.axis = GetAxis(form);
  const FormMeasure measure = MeasureForm(form, GetVertexPositions(run, triangles), run._DigitTol);
  score.within = measure.within;
  score.largest = measure.largest;
  return score;
}

// Connected triangles of the list that lie within twice the tolerance of the cylinder.
VRKRawCollint FloodCylinderFromSeed(const ExpansionRun& run, const OrderedNumbers& list,
                                    const CylinderValues& cylinder) {
  // All three corners must be near; the walk stays inside the list and can't jump a gap in it.
  const auto isNear = [&](int triangle) {
    const std::array<VRKMathPoint, 3> corners = run._Mesh.GetTrianglePositions(triangle);
    return std::all_of(corners.begin(), corners.end(), [&](const VRKMathPoint& corner) {
      return GetDistance(cylinder, corner) < 2 * run._DigitTol;
    });
  };
  return VRKWalkTriangles(run._Mesh, {run._SeedTriangle},
                          [&](int t) { return list.Contains(t) && isNear(t); });
}

}  // namespace

std::optional<FormRegion> InitCylinderFromSpheres(ExpansionRun& run) {
  struct Candidate {
    FormRegion region;
    CylinderScore score;
  };
  const auto makeCandidate = [&](bool expandsFirst) -> std::optional<Candidate> {
    const SphereStart start =
        RecognizeSphereAroundSeed(run, run._SeedTriangle, {.expandsFirst = expandsFirst});
    if (!start.GetSphere()) return std::nullopt;
    return Candidate{start.region, RecognizeCylinderOnTriangles(run, start.region.triangles.GetNumbers())};
  };
  auto best = makeCandidate(false);
  if (!best) return std::nullopt;
  if (!(run._FixedRadius1 > 0)) {  // an imposed radius leaves one sphere only
    constexpr double kGood = 90;   // percent; beyond it the nearer one counts
    const auto second = makeCandidate(true);
    if (!second) return std::nullopt;
    // Shares of 92 and 97 percent are both good, so the smaller largest distance wins; with 88 and
    // 97 the higher share does. Ties go to the second.
    const bool areGood = best->score.within > kGood && second->score.within > kGood;
    if (areGood ? second->score.largest <= best->score.largest : second->score.within >= best->score.within)
      best = second;
  }
  const auto& [triangles, form] = best->region;
  const SphereValues& sphere = std::get<SphereValues>(form);
  const VRKMathVector axis = run._FixedAxis != VRKMathVector{} ? run._FixedAxis : best->score.axis;
  const VRKMathVector toSeed =
      VRKFacetCentroid(run._Mesh.GetTrianglePositions(run._SeedTriangle)) - sphere.centre;
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, triangles.GetNumbers());
  CylinderValues cylinder{sphere.centre, axis, sphere.radius};
  const auto getWithin = [&](const CylinderValues& values) {
    return MeasureForm(values, points, run._DigitTol).within;
  };
  // The same cylinder turned a quarter round the direction to the seed, in case the axis found
  // runs across the tube. With toSeed (0, 0, 5) and axis (1, 0, 0) it becomes (0, 1, 0). On a tie
  // this one is taken.
  const CylinderValues crossed{cylinder.point, Cross(toSeed, axis).Normalized(), cylinder.radius};
  double within = getWithin(cylinder);
  if (getWithin(crossed) >= within) {
    cylinder = crossed;
    within = getWithin(crossed);
  }
  const VRKRawCollint flooded = FloodCylinderFromSeed(run, triangles, cylinder);
  // If the cylinder explains 80 percent of the vertices, the flooded part must exceed 60 percent
  // of the triangles: 130 of 200 suffice, 110 don't, and the whole region is returned.
  const bool isEnough = 100.0 * flooded.Size() / triangles.GetSize() > 0.75 * within;
  return isEnough ? FormRegion{OrderedNumbers(flooded), form} : best->region;
}
