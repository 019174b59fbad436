/*
 * Finds the triangles from which a cone on a scan begins to grow, by way of a sphere recognised
 * round the seed. Without a positive imposed radius the region of that sphere is the result. With
 * one, a cone is fitted to it, the region is widened to what lies at like distances from a
 * sphere's centre, a cone is fitted again with the borders, and the connected triangles between
 * its ends replace the region. Form and triangles travel together in one FormRegion, so each fit
 * decides what the next step starts from. A later step that fails returns the region as it then
 * stands.
 */
#include "growth_on_scans/cone_start.h"

#include "growth/form_checks.h"
#include "growth/recognised_form.h"
#include "growth/region_tools.h"
#include "growth/triangle_shape.h"
#include "growth_on_scans/rings.h"
#include "growth_on_scans/sphere_start.h"
#include "math/plane.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/plane_section.h"
#include "mesh_tools/triangle_walk.h"
#include "system/output.h"

namespace {

// Borders shorter than a quarter of the longest do not count: lengths of 100, 30 and 10 give a
// limit of 25 and a result of 2.
int CountLargeHoles(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles) {
  constexpr double kLarge = 0.25;  // of the longest
  std::vector<double> lengths;     // but for the sides that close the borders
  for (const auto& [vertices, length] : GetBorderLoops(mesh, triangles)) {
    // Positions count from 1, so Size() is the last vertex, and the side taken off is the one
    // between the last two.
    const VRKMathPoint end = mesh.GetVertexPosition(vertices[vertices.Size()]);
    lengths.push_back(length - end.DistanceTo(mesh.GetVertexPosition(vertices[vertices.Size() - 1])));
  }
  // No border gives 0 and a single one gives 1, whatever its length. This also keeps the maximum
  // from being read from an empty list.
  if (lengths.size() < 2) return static_cast<int>(lengths.size());
  const double longest = *std::max_element(lengths.begin(), lengths.end());
  return static_cast<int>(std::count_if(lengths.begin(), lengths.end(),
                                        [&](double length) { return length >= kLarge * longest; }));
}

// A first sphere of about the imposed radii; the wide cone start gives way to rings when its sphere is too
// large.
SphereStart FindImposedSphere(ExpansionRun& run) {
  SphereStart start = RecognizeSphereAroundSeed(run, run._SeedTriangle, {.isConeStart = true});
  if (!start.GetSphere() || !run.HasConstraint()) return start;
  const auto [smallest, largest] = std::minmax(run._FixedRadius1, run._FixedRadius2);
  const double radius = start.GetSphere()->radius, distance = start.largestDistance;
  const double diagonal = run._Mesh.GetBoundingBox().GetDiagonal();
  const bool isPlausible =
      (smallest > 0 && radius > 0.5 * smallest) || (largest > 0 && radius < 1.5 * largest);
  // A radius of 50 with a distance of 6 is far whatever the tolerance, as 6 exceeds a tenth of the
  // radius.
  const bool isFar = distance > 10 * run._DigitTol || distance > radius / 10;
  VRKHVMOutput::GetOut() << " Print sur l'Init : " << radius << "          " << distance << "        "
                         << run._DigitTol << "\n";
  // Half the diagonal of the mesh is a limit in either case; a plausible radius makes up only for
  // a large distance.
  if (radius <= diagonal / 2 && (isPlausible || !isFar)) return start;
  VRKHVMOutput::GetOut() << " Radius tros grand " << radius << "       " << diagonal << "\n";
  // This result goes back unchecked and may hold no sphere, which FindBand tests.
  return RecognizeSphereAroundSeed(run, run._SeedTriangle);
}

// Of two regions the one that runs round like a band.
std::optional<FormRegion> FindBand(ExpansionRun& run) {
  const SphereStart first = FindImposedSphere(run);
  if (!first.GetSphere()) return std::nullopt;
  // With imposed values one try settles it; two regions are compared only for a free fit.
  if (run.HasConstraint()) return first.region;
  const SphereStart second = RecognizeSphereAroundSeed(
      run, run._SeedTriangle, {.isConeStart = true, .expandsFirst = true, .keepsDirection = false});
  if (!second.GetSphere()) return std::nullopt;
  const auto countHoles = [&](const SphereStart& start) {
    return CountLargeHoles(run._Mesh, start.region.triangles.GetNumbers());
  };
  // A band has two large borders, a cap one. The second region wins only with 2 against 1; with 2
  // against 2 the first stays.
  return countHoles(second) == 2 && countHoles(first) == 1 ? second.region : first.region;
}

VRKMathPoint GetSeedCentre(const ExpansionRun& run) {
  return VRKFacetCentroid(run._Mesh.GetTrianglePositions(run._SeedTriangle));
}

// Takes the axis of a fitted cone, else the first axis of revolution that the surface gives. Where
// there is none the vector keeps its default value, which InitConeWithConstraints tests before it
// widens the region.
VRKMathVector FindAxis(ExpansionRun& run, const FormRegion& region) {
  if (Is<TruncatedCone>(region.form)) return GetAxis(region.form);
  const VRKRawCollint& triangles = region.triangles.GetNumbers();
  VRKMathVector axis;
  const std::vector<RevolutionAxis> axes = FindRevolutionAxes(GetSurface(run, triangles));
  if (axes.empty())
    VRKHVMOutput::GetOut() << " Echec du calcul d'axe d'init "
                           << GetVerticesOfFacets(run._Mesh, triangles).Size() << "\n";
  else
    axis = axes.front().direction;
  VRKHVMOutput::GetOut() << " oAxis = " << axis << "\n";
  return axis;
}

void ReportSection(std::size_t count1, std::size_t count2) {
  VRKHVMOutput::GetOut() << " ResultPoints.Size()/GetNbIntersectionPoints() = " << count1 << "     " << count2
                         << "\n";
}

// The triangles of the region that the section through the seed crosses.
OrderedNumbers CutAcross(const ExpansionRun& run, const OrderedNumbers& region, const VRKMathVector& axis) {
  // The plane cuts the whole mesh, so its wires may run outside the region; the test in take drops
  // what they meet there.
  OrderedNumbers cut;
  std::size_t nbPoints = 0, nbSegments = 0;
  const auto take = [&](std::span<const int> triangles) {
    for (const int t : triangles)
      if (t != 0 && region.Contains(t)) cut.Add(t);
  };
  for (const auto& wire :
       VRKPolyPlaneMeshIntersector().Intersect(VRKMathPlane(GetSeedCentre(run), axis), run._Mesh)) {
    nbPoints += wire.points.size();
    // An open wire of 5 points has 4 segments, a closed one has 5.
    nbSegments += wire.points.size() - (wire.closed ? 0 : 1);
    // A point whose vertex2 is 0 lies on a vertex and touches the triangles round it; any other
    // lies on an edge and touches the pair beside it.
    for (const auto& point : wire.points)
      if (point.vertex2 == 0)
        take(run._Mesh.GetFacetNeighborsOfVertex(point.vertex1));
      else
        take(run._Mesh.GetEdgeTrianglePair(point.vertex1, point.vertex2));
  }
  if (nbPoints == 0) return cut;
  ReportSection(nbPoints, nbPoints);      // made, and met by the plane
  ReportSection(nbSegments, nbSegments);  // at the two ends of the segments
  return cut;
}

// Takes what lies beside the section, as far from the centre as the region is.
OrderedNumbers WidenAcross(ExpansionRun& run, OrderedNumbers region, const VRKMathVector& axis,
                           const VRKMathPoint& centre) {
  const auto getDistance = [&](int t) {  // squared
    return VRKFacetCentroid(run._Mesh.GetTrianglePositions(t)).SquareDistanceTo(centre);
  };
  // The bounds are taken before anything is added, so the region cannot stretch its own limits as
  // it grows.
  double smallest = VRKMathInfinite, largest = 0;
  for (const int t : region) {
    smallest = std::min(smallest, getDistance(t));
    largest = std::max(largest, getDistance(t));
  }
  VRKHVMOutput::GetOut() << "MinH/MaxH = " << smallest << "      " << largest << "\n";
  // Collected first, because the loop after it adds to the region that decides what lies beside
  // it.
  OrderedNumbers beside;
  for (const int t : CutAcross(run, region, axis))
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t))
      if (!region.Contains(neighbour)) beside.Add(neighbour);
  for (const int start : beside) {
    if (region.Contains(start)) continue;  // came with another one
    // This growth follows normals, not distances, and may run far off. So its triangles, the start
    // included, are held to the bounds found above.
    for (const int t : InitConeRegion(run, start))
      if (getDistance(t) >= smallest - run._DigitTol && getDistance(t) <= largest + run._DigitTol)
        region.Add(t);
  }
  return region;
}

// Connected triangles between the heights that the region's vertices span along the axis, no flat ends.
OrderedNumbers CollectTrianglesInSlab(ExpansionRun& run, const OrderedNumbers& region,
                                      const VRKMathVector& axis) {
  const VRKMathPoint origin = GetSeedCentre(run);
  // Heights count from the middle of the seed, so both bounds begin at 0 and the slab holds that
  // middle.
  double low = 0, high = 0;
  for (const VRKMathPoint& p : GetVertexPositions(run, region.GetNumbers())) {
    low = std::min(low, Dot(p - origin, axis));
    high = std::max(high, Dot(p - origin, axis));
  }
  const auto isInside = [&](int t) {
    constexpr double kFlatEnd = 10;  // degrees
    const double turn = GetShape(run, t).normal.AngleTo(axis);
    const std::array<VRKMathPoint, 3> corners = run._Mesh.GetTrianglePositions(t);
    // A normal within 10 degrees of the axis, either way round, marks a flat end: 5 and 175
    // degrees are refused, 90 passes. A triangle with one corner outside the slab stays out.
    return turn >= kFlatEnd && turn <= 180 - kFlatEnd &&
           std::all_of(corners.begin(), corners.end(), [&](const VRKMathPoint& p) {
             return Dot(p - origin, axis) >= low && Dot(p - origin, axis) <= high;
           });
  };
  // The region's own corners gave the bounds, so here it is the angle that drops triangles. The
  // others are the starts of the walk, which may leave the region.
  VRKRawCollint slab;
  for (const int t : region)
    if (isInside(t)) slab.Append(t);
  return OrderedNumbers(VRKWalkTriangles(run._Mesh, std::move(slab),
                                         [&](int t) { return !run.IsDeactivated(t) && isInside(t); }));
}

// False when the recognition failed; a form that is no cone changes nothing.
bool RecognizeCone(ExpansionRun& run, bool usesBorders, FormRegion& region) {
  // The fit sees a chosen piece, but region.triangles stays whole; only the form is replaced.
  const VRKRawCollint piece = ChoosePiece(run._Mesh, region.triangles.GetNumbers());
  ForcedRecognition options{VRKPolyGeometricForm::Cone, true, usesBorders};
  // The centre of the first sphere is passed on as the apex. Once a cone has taken the sphere's
  // place, none is given.
  if (const auto* sphere = std::get_if<SphereValues>(&region.form)) options.apex = sphere->centre;
  const auto form = RecognizeForced(run, piece, options);
  if (form && Is<TruncatedCone>(*form)) region.form = *form;
  return form.has_value();
}

}  // namespace

// Empty only where FindBand gives nothing. The later exits return a region, whose form need not be
// a cone.
std::optional<FormRegion> InitConeWithConstraints(ExpansionRun& run) {
  VRKHVMOutput::GetOut() << " Imposition de contraintes : graine = " << run._SeedTriangle
                         << "          _FixedRadius1 = " << run._FixedRadius1
                         << "        _FixedRadius2 =  " << run._FixedRadius2
                         << "     _FixedAxis = " << run._FixedAxis << "\n";
  auto region = FindBand(run);
  if (!region || !(run._FixedRadius1 > 0 || run._FixedRadius2 > 0)) return region;

  // Imposed radii say how far the cone reaches: the region is widened round the axis.
  if (!RecognizeCone(run, false, *region)) return region;
  const VRKMathVector axis = FindAxis(run, *region);
  // Fitted anew, since the form may be a cone by now; WidenAcross measures its distances from this
  // centre.
  const auto sphere =
      FitSphereToVertices(run, GetVerticesOfFacets(run._Mesh, region->triangles.GetNumbers()));
  if (!sphere || axis == VRKMathVector{}) return region;
  region->triangles = WidenAcross(run, region->triangles, axis, sphere->centre);
  // True alone may mean that another form was found, so the type is tested too. With a cone in
  // place FindAxis returns the cone's own axis.
  if (RecognizeCone(run, true, *region) && Is<TruncatedCone>(region->form))
    region->triangles = CollectTrianglesInSlab(run, region->triangles, FindAxis(run, *region));
  return region;
}
