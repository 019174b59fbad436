/*
 * Gathers a first region for a growth by letting a sphere spread around the seed, alternately
 * taking in triangles and being fitted again. The region and the form live in the run and are
 * overwritten by each attempt, so callers copy what they want to keep. For cylinders two such
 * attempts are compared, and the region of the better one is cut down to what a cylinder through
 * it explains.
 */
#include "patch_growing/sphere_start.h"

#include "kernels/form_measure.h"
#include "kernels/imposed_fits.h"
#include "kernels/oriented_fits.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/tube_points.h"

std::optional<SphereValues> FitSphereToVertices(ExpansionRun& run, const VRKRawCollint& vertices) {
  constexpr int kFewest = 4;
  if (vertices.Size() < kFewest) return std::nullopt;
  std::vector<VRKMathVector> normals;
  // Normals are listed in the order of the vertices, as the fit pairs them with the positions by
  // place.
  for (const int vertex : vertices) normals.push_back(GetSmoothedVertexNormal(run, vertex));
  const auto sphere = ApproximatePatchBySphere(GetPositions(run._Mesh, vertices), normals);
  return sphere && sphere->radius > 0 ? sphere : std::nullopt;
}

namespace {

using Form = VRKPolyGeometricForm;

VRKRawCollint GetRegionVertices(const ExpansionRun& run) {
  return GetVerticesOfFacets(run._Mesh, run._Region.GetNumbers());
}

VRKMathVector GetMeanVertexNormal(ExpansionRun& run) {
  VRKMathVector sum;
  for (const int vertex : GetRegionVertices(run)) sum += GetSmoothedVertexNormal(run, vertex);
  return sum.Normalized();
}

// Triangles that the last step added and that lean too far from the mean: along a cylinder or a cone the
// sphere would creep round.
void DropLeaningTriangles(ExpansionRun& run, int nbBefore, const VRKMathVector& mean) {
  constexpr double kLargestTurn = 45;  // degrees
  NumberSet kept;
  for (const int t : run._Region) {
    const std::array<int, 3> corners = run._Mesh.GetTriangle(t);
    // The region lists its triangles in the order they were added, so the first nbBefore are kept
    // untested; later ones need all three corner normals within the limit. With 40 before the
    // step, testing begins at the 41st.
    if (kept.GetSize() < nbBefore || std::all_of(corners.begin(), corners.end(), [&](int vertex) {
          return GetSmoothedVertexNormal(run, vertex).AngleTo(mean) <= kLargestTurn;
        }))
      kept.Add(t);
  }
  run._Region = kept;
}

// False when the sphere explains less than that percentage of the vertices; it then stays as it was.
bool RefitSphere(ExpansionRun& run, double leastWithin, double& largestDistance) {
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, run._Region.GetNumbers());
  // Starts from the sphere in the run, so the form there must already be a sphere; std::get throws
  // otherwise.
  const auto sphere = FitSphere(FitPoints(points), std::get<SphereValues>(run._Form));
  if (!sphere) return false;
  const FormMeasure measure = MeasureForm(*sphere, points, run._DigitTol);
  if (measure.within < leastWithin) return false;
  run._Form = *sphere;
  largestDistance = measure.largest;
  return true;
}

void GrowSphere(ExpansionRun& run, SphereStart& start, bool keepsDirection) {
  constexpr int kMostPasses = 999;
  constexpr double kEnough = 75;  // percent
  const bool isBounded = keepsDirection && (run._Type == Form::Cylinder || run._Type == Form::Cone);
  VRKMathVector mean = GetMeanVertexNormal(run);
  bool isRefitted = true;
  for (int pass = 0; pass < kMostPasses; ++pass) {
    const int size = run._Region.GetSize();
    ExpandStep(run, false);
    if (run._Region.GetSize() != size && isBounded) {
      // The mean is taken again after dropping, so the next pass judges by the region as it now
      // stands. Triangles that would have tilted the mean are gone by then.
      DropLeaningTriangles(run, size, mean);
      mean = GetMeanVertexNormal(run);
    }
    // Also ends when the step added triangles but all of them were dropped again, since the next
    // pass would only repeat it.
    if (run._Region.GetSize() == size || run._Region.GetSize() > kLargestStart) return;
    // After one refused fit no other is tried: the sphere stays fixed and the region goes on
    // growing over it until a pass adds nothing or the region is large enough.
    isRefitted = isRefitted && RefitSphere(run, kEnough, start.largestDistance);
  }
}

// The next spheres along a tube begin with as many rings as the first one covers from its middle.
void EstimateRingsOfTube(ExpansionRun& run) {
  constexpr int kFewest = 5;
  const NumberSet border(GetBorderTriangles(run, run._Region));
  // The seed may lie near the edge of the region, where a ring meets the border early and the
  // count comes out too small; so the count starts from the middle.
  const int middle = ProjectCentroidOnTriangles(run._Mesh, run._Region.GetNumbers()).triangle;
  run._NbRings = EstimateNRings(run._Mesh, middle, border);
  if (run._NbRings >= kFewest) return;
  VRKHVMOutput::GetOut() << " Error In EstimateNRings ============ \n";
  // Counts again from the seed, and never goes below the minimum.
  run._NbRings = std::max(kFewest, EstimateNRings(run._Mesh, run._SeedTriangle, border));
}

}  // namespace

// Overwrites the region and, once a sphere is fitted, the form of the run. When it returns nothing
// the region has already been replaced, so a caller that goes on must restore it.
std::optional<SphereStart> RecognizeSphereAroundSeed(ExpansionRun& run, int seed, SphereOptions options) {
  const bool isOfCone = options.isConeStart && run._Type == Form::Cone && run.HasConstraint();
  run._Region = NumberSet(isOfCone ? InitConeRegion(run, seed)
                                   : GetRingsAroundTriangle(run, seed, run._NbRings).triangles);
  const auto fitted = FitSphereToVertices(run, GetRegionVertices(run));
  if (!fitted) return std::nullopt;
  SphereStart start{*fitted, 0};

  const bool isImposed = run._FixedRadius1 > 0 && (run._Type == Form::Sphere || run._Type == Form::Cylinder);
  if (isImposed) {
    const std::vector<VRKMathPoint> points = GetVertexPositions(run, run._Region.GetNumbers());
    const auto sphere = FitSphereOfRadius(FitPoints(points), run._FixedRadius1, fitted->centre);
    if (!sphere) return std::nullopt;
    // The distance is that of the vertices before the expansion below. An imposed radius gets a
    // single expansion and no refit, as a free fit would change the radius.
    start = {*sphere, MeasureForm(*sphere, points, 0).largest};
    run._Form = *sphere;
    ExpandStep(run, false);
    return start;
  }

  run._Form = start.sphere;
  if (options.expandsFirst) ExpandStep(run, false);
  // A least share of 0 accepts whatever sphere the fit yields. If the fit fails, the first sphere
  // stays in the run and the growth begins with it.
  RefitSphere(run, 0, start.largestDistance);
  GrowSphere(run, start, options.keepsDirection);
  start.sphere = std::get<SphereValues>(run._Form);
  // Done for the sphere at the seed of the run only; later spheres along the tube use the number
  // found here.
  if (run._Type == Form::Torus && seed == run._SeedTriangle) EstimateRingsOfTube(run);
  return start;
}

namespace {

struct CylinderScore {
  VRKMathVector axis;
  // These values lose against any recognized cylinder, so a candidate without one is chosen only
  // when the other has none either.
  double within = 0, largest = VRKMathInfinite;
};

CylinderScore RecognizeCylinderOnTriangles(ExpansionRun& run, const VRKRawCollint& triangles) {
  const auto form = RecognizeForced(run, triangles, {Form::Cylinder});
  CylinderScore score;
  if (!form || !Is<CylinderValues>(*form)) {
    // Without a cylinder the axis is still needed later, so the first axis of revolution stands
    // in, while the score stays at its worst.
    const std::vector<RevolutionAxis> axes = FindRevolutionAxes(GetSurface(run, triangles));
    if (!axes.empty()) score.axis = axes.front().direction;
    return score;
  }
  score.axis = GetAxis(*form);
  const FormMeasure measure = MeasureForm(*form, GetVertexPositions(run, triangles), run._DigitTol);
  score.within = measure.within;
  score.largest = measure.largest;
  return score;
}

// Connected triangles of the list that lie within twice the tolerance of the cylinder.
VRKRawCollint FloodCylinderFromSeed(const ExpansionRun& run, const NumberSet& list,
                                    const CylinderValues& cylinder) {
  const auto isNear = [&](int triangle) {
    const std::array<VRKMathPoint, 3> corners = run._Mesh.GetTrianglePositions(triangle);
    return std::all_of(corners.begin(), corners.end(), [&](const VRKMathPoint& corner) {
      return GetDistance(cylinder, corner) < 2 * run._DigitTol;
    });
  };
  // Walks from the seed, so triangles near the cylinder but cut off from the seed are not reached.
  return VRKWalkTriangles(run._Mesh, {run._SeedTriangle},
                          [&](int t) { return list.Contains(t) && isNear(t); });
}

}  // namespace

bool InitCylinderFromSpheres(ExpansionRun& run) {
  struct Candidate {
    VRKRawCollint triangles;
    SphereValues sphere;
    CylinderScore score;
  };
  const auto makeCandidate = [&](bool expandsFirst) -> std::optional<Candidate> {
    const auto start = RecognizeSphereAroundSeed(run, run._SeedTriangle, {false, expandsFirst});
    if (!start) return std::nullopt;
    // Copied because the second attempt replaces the region of the run.
    const VRKRawCollint triangles = run._Region.GetNumbers();
    return Candidate{triangles, start->sphere, RecognizeCylinderOnTriangles(run, triangles)};
  };
  auto best = makeCandidate(false);
  if (!best) return false;
  if (!(run._FixedRadius1 > 0)) {  // an imposed radius leaves one sphere only
    constexpr double kGood = 90;   // percent; beyond it the nearer one counts
    const auto second = makeCandidate(true);
    if (!second) return false;
    const bool areGood = best->score.within > kGood && second->score.within > kGood;
    // With 95 and 92 percent both are good, and the smaller largest distance wins. With 95 and 85
    // the share decides and the first stays. A tie goes to the second.
    if (areGood ? second->score.largest <= best->score.largest : second->score.within >= best->score.within)
      best = second;
  }
  // The run still holds the last attempt, which need not be the best, so both are put back. The
  // form stays a sphere; the cylinder below serves just to trim the region.
  run._Region = NumberSet(best->triangles);
  run._Form = best->sphere;

  // A zero vector means that no axis is imposed.
  const VRKMathVector axis = run._FixedAxis != VRKMathVector{} ? run._FixedAxis : best->score.axis;
  const VRKMathVector toSeed =
      VRKFacetCentroid(run._Mesh.GetTrianglePositions(run._SeedTriangle)) - best->sphere.centre;
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, best->triangles);
  CylinderValues cylinder{best->sphere.centre, axis, best->sphere.radius};
  const auto getWithin = [&](const CylinderValues& values) {
    return MeasureForm(values, points, run._DigitTol).within;
  };
  // On a small region the recognized axis can be a quarter turn off. This one is at right angles
  // to it and to the line from the sphere's centre to the seed; it is taken when it explains at
  // least as many points.
  const CylinderValues crossed{cylinder.point, Cross(toSeed, axis).Normalized(), cylinder.radius};
  double within = getWithin(cylinder);
  if (getWithin(crossed) >= within) {
    cylinder = crossed;
    within = getWithin(crossed);
  }
  const VRKRawCollint flooded = FloodCylinderFromSeed(run, run._Region, cylinder);
  // The trimmed region must hold enough of the whole. If the cylinder explains 80 percent of the
  // points, more than 60 percent of the triangles must be reached, 121 out of 200; otherwise the
  // full region stays.
  if (100.0 * flooded.Size() / run._Region.GetSize() > 0.75 * within) run._Region = NumberSet(flooded);
  return true;
}
