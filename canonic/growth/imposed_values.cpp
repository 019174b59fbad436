#include "growth/imposed_values.h"

#include "growth/form_checks.h"
#include "growth/region_tools.h"
#include "kernels/median.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/facet_sets.h"

namespace {

// Of radius, from one row of corners on a cone to the next.
double GetDifferenceOfRows(const ExpansionRun& run, const FormRegion& cone) {
  std::vector<double> differences;
  for (const int t : cone.triangles) {
    const auto [a, b, c] = run._Mesh.GetTrianglePositions(t);
    const auto [smallest, largest] =
        std::minmax({GetDistanceFromAxis(cone.form, a), GetDistanceFromAxis(cone.form, b),
                     GetDistanceFromAxis(cone.form, c)});
    differences.push_back(largest - smallest);
  }
  return GetMedian(differences);
}

}  // namespace

// A band on a gentle taper would take in the next rows.
double GetToleranceOfBand(const ExpansionRun& run, const FormRegion& cone) {
  constexpr double kOfRadius = 0.005, kOfBand = 0.1, kOfRow = 0.5;  // the last two of differences of radius
  const auto [smallest, largest] = std::minmax(run._FixedRadius1, run._FixedRadius2);
  return std::min({std::max(kOfRadius * largest, run._CornerError), kOfBand * (largest - smallest),
                   kOfRow * GetDifferenceOfRows(run, cone)});
}

bool IsInBand(const CanonicForm& form, const VRKMathPoint& p, double radius1, double radius2,
              double tolerance) {
  const auto [smallest, largest] = std::minmax(radius1, radius2);
  const double radius = GetDistanceFromAxis(form, p);
  return radius >= smallest - tolerance && radius <= largest + tolerance;
}

FormRegion KeepBand(const ExpansionRun& run, const FormRegion& region, double tolerance) {
  if (!run.HasBand()) return region;
  const auto isInside = [&](const VRKMathPoint& corner) {
    return IsInBand(region.form, corner, run._FixedRadius1, run._FixedRadius2, tolerance);
  };
  VRKRawCollint band;
  for (const int t : region.triangles)
    if (std::ranges::all_of(run._Mesh.GetTrianglePositions(t), isInside)) band.Append(t);
  FormRegion kept{OrderedNumbers(KeepPieceOfSeed(run, band, run._SeedTriangle)), region.form};
  // The circles of the cone go to the ends of the band.
  if (const auto* cone = std::get_if<TruncatedCone>(&region.form))
    if (const auto whole = FindApex(*cone))
      if (const auto ends = Truncate(*whole, GetVertexPositions(run, kept.triangles.GetNumbers())))
        kept.form = *ends;
  return kept;
}

namespace {

// By how much values imposed on a part's form may move it off the corners: a share of its radius, as lengths
// may have any unit.
double GetImposedTolerance(const CanonicForm& form) {
  constexpr double kOfRadius = 0.02;
  return kOfRadius * (Is<TruncatedCone>(form) ? GetLargestRadius(form) : GetSmallestRadius(form));
}

// By its corners: the middle of a coarse triangle lies off the surface that it was made of.
bool IsNear(const std::array<VRKMathPoint, 3>& corners, const CanonicForm& form, double tolerance) {
  return std::ranges::all_of(corners,
                             [&](const VRKMathPoint& p) { return GetDistance(form, p) <= tolerance; });
}

VRKRawCollint KeepNear(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles, double tolerance,
                       const CanonicForm& form) {
  VRKRawCollint kept;
  for (const int t : triangles)
    if (IsNear(mesh.GetTrianglePositions(t), form, tolerance)) kept.Append(t);
  return kept;
}

// Moves the cylinder's axis to the imposed point. Of the two cylinders round it that touch the found one half
// way, the one that keeps more triangles counts.
void ajust_result(const VRKIPolyMesh& mesh, const ExpansionSettings& settings, double tolerance,
                  const CylinderValues& found, Expansion& patch) {
  constexpr int kFewTriangles = 6;
  if (patch.triangles.Size() < kFewTriangles) return;
  const VRKMathVector imposed = settings.axis.Normalized(),
                      axis = imposed != VRKMathVector{} ? imposed : found.axis;
  const VRKMathPoint moved = *settings.point + Dot(found.point - *settings.point, axis) * axis;
  const double shift = found.point.DistanceTo(moved);
  const CylinderValues wide{moved, axis, found.radius + shift / 2},
      narrow{moved, axis, std::abs(found.radius - shift / 2)};
  const VRKRawCollint ofWide = KeepNear(mesh, patch.triangles, tolerance, wide),
                      ofNarrow = KeepNear(mesh, patch.triangles, tolerance, narrow);
  patch = ofNarrow.Size() > ofWide.Size() ? Expansion{ofNarrow, narrow} : Expansion{ofWide, wide};
}

// Nothing is left when most triangles lie off the sphere round the imposed centre.
void MoveSphere(const VRKIPolyMesh& mesh, const VRKMathPoint& centre, double tolerance, Expansion& patch) {
  SphereValues moved{centre, 0};
  const VRKRawCollint vertices = GetVerticesOfFacets(mesh, patch.triangles);
  for (const int vertex : vertices)
    moved.radius += mesh.GetVertexPosition(vertex).DistanceTo(moved.centre) / vertices.Size();
  VRKRawCollint kept = KeepNear(mesh, patch.triangles, tolerance, moved);
  if (2 * kept.Size() < patch.triangles.Size()) kept.RemoveAll();
  patch = {kept, moved};
}

}  // namespace

bool SuitsFace(const VRKIPolyMesh& mesh, const Expansion& found, const CanonicForm& imposed) {
  constexpr double kMostTurn = 2;  // degrees
  const double tolerance = GetImposedTolerance(found.form);
  // Noise has moved a corner off both.
  const auto isNear = [&](const VRKMathPoint& p) {
    return std::abs(GetHeight(imposed, p) - GetHeight(found.form, p)) <= tolerance;
  };
  return std::ranges::all_of(found.triangles, [&](int t) {
    const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(t);
    const VRKMathPoint middle = VRKFacetCentroid(corners);
    return std::ranges::all_of(corners, isNear) &&
           GetNormal(imposed, middle).AngleTo(GetNormal(found.form, middle)) <= kMostTurn;
  });
}

void MoveToImposedPoint(const VRKIPolyMesh& mesh, const ExpansionSettings& settings, Expansion& patch) {
  if (!settings.point) return;
  const double tolerance = settings.scan ? settings.scan->tolerance : GetImposedTolerance(patch.form);
  const Expansion found = patch;
  if (const auto* cylinder = std::get_if<CylinderValues>(&patch.form))
    ajust_result(mesh, settings, tolerance, CylinderValues(*cylinder), patch);
  if (Is<SphereValues>(patch.form)) MoveSphere(mesh, *settings.point, tolerance, patch);
  if (!settings.scan && !SuitsFace(mesh, found, patch.form)) patch.triangles.RemoveAll();
}
