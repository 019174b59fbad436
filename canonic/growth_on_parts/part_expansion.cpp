#include "growth_on_parts/part_expansion.h"

#include "growth/clicked_corner.h"
#include "growth/form_checks.h"
#include "growth/imposed_values.h"
#include "growth/region_tools.h"
#include "growth/seed_growths.h"
#include "growth/surrounded_faces.h"
#include "growth/triangle_shape.h"
#include "growth_on_parts/answer_check.h"
#include "growth_on_parts/cut_facets.h"
#include "growth_on_parts/exact_start.h"
#include "growth_on_parts/inexact_patches.h"
#include "kernels/form_record.h"
#include "mesh_tools/triangle_walk.h"

namespace {

// First triangles to try when those of FindStart lead nowhere: round sets, and two neighbouring zones of
// similar triangles. A single zone may be one strip across a coarse face, which lies on many forms.
std::vector<VRKRawCollint> FindFurtherStarts(ExpansionRun& run, const VRKRawCollint& first) {
  std::vector<VRKRawCollint> starts;
  constexpr double kSmooth = 30;  // degrees
  // A neighbouring face begins where the surface turns by far more than from facet to facet.
  const double largestTurn = std::clamp(3 * EstimateReferenceAngle(run, run._SeedTriangle), 8.0, kSmooth);
  for (const int count : {8, 24, 80, 250})
    starts.push_back(GrowRound(run, run._SeedTriangle, count, largestTurn));
  constexpr std::size_t kMostStarts = 10;
  const OrderedNumbers zone(first);
  OrderedNumbers met(first);
  for (const int t : GetBorderTriangles(run, zone))
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t)) {
      if (met.Contains(neighbour) || starts.size() >= kMostStarts) continue;
      if (GetShape(run, t).normal.AngleTo(GetShape(run, neighbour).normal) > kSmooth) continue;
      const VRKRawCollint next = GrowFromSeed(run, neighbour, FlatRule::ByArea);
      met.Add(next);
      OrderedNumbers both(first);
      both.Add(next);
      starts.push_back(both.GetNumbers());
    }
  return starts;
}

Attempts GrowCanonicForm(ExpansionRun& run) {
  Attempts attempts(run);
  const VRKRawCollint first = FindStart(run);
  attempts.GrowFrom(first, true);
  if (!attempts.IsLastLarge()) {
    for (const VRKRawCollint& start : FindFurtherStarts(run, first))
      if (!attempts.IsHopeless()) attempts.GrowFrom(start, false);
    // A few triangles lie on some torus within their noise.
    const bool isVague = run.IsNoisy() && run._Type == VRKPolyGeometricForm::Torus;
    if (!attempts.IsHopeless() && !attempts.HasExact() && !isVague)
      if (const auto start = FindExactStart(run)) attempts.Grow(*start);
  }
  return attempts;
}

// Growing with the imposed values would always find something: a strip of two rows of corners lies on
// cylinders of any radius. So they have to suit the patch that grows without them.
std::optional<FormRegion> KeepImposedValues(ExpansionRun& run, const FormRegion& patch) {
  run.Impose();
  if (!run.HasConstraint()) return patch;
  const VRKRawCollint& triangles = patch.triangles.GetNumbers();
  std::vector<VRKMathPoint> points = GetVertexPositions(run, triangles);
  for (VRKMathPoint& p : points)  // corners on a cut stand inside the form
    p -= GetHeight(patch.form, p) * GetNormal(patch.form, p);
  const auto form = Refit(run, patch.form, points);
  if (!form || !SuitsFace(run._Mesh, {triangles, patch.form}, *form)) return std::nullopt;
  const FormRegion cone{patch.triangles, *form};
  return run.HasBand()
             ? KeepBand(run, cone, std::max(GetSlack(run, triangles), GetToleranceOfBand(run, cone)))
             : cone;
}

// The face of the seed where corners lie on it, but for rounding, cuts, or the noise of the part.
std::optional<FormRegion> FindPatch(ExpansionRun& run, Attempts& attempts) {
  const auto check = [&](const std::optional<FormRegion>& patch) {
    return patch && !MayBeOfAnotherForm(run, *patch) ? patch : std::nullopt;
  };
  const auto grown = attempts.GetBest();
  auto patch = check(grown);
  if (grown && !patch) patch = check(SettleOnWholeFacets(run, *grown, WholeFacets::Most));
  // Tori are so many that one would always be found then.
  if (patch || run.IsNoisy() || run._Type == VRKPolyGeometricForm::Torus) return patch;
  // The largest patch may have reached into what is tangent to it. Within their rounding, strips across other
  // faces lie on a form as well, and balls go through nearly any rings round one axis.
  constexpr int kFewestRounded = 24;  // triangles
  std::optional<FormRegion> face;
  if (run._CornerError == 0)
    face = FindExactFace(run);
  else if (run._Type != VRKPolyGeometricForm::Sphere)
    face = FindExactFace(run, kFewestRounded);
  if (face) face->triangles = LeaveOutSurroundedFaces(run, *face);
  if (face && IsAnswer(run, *face)) patch = check(face);
  return grown && !patch ? check(SettleOnWholeFacets(run, *grown, WholeFacets::Few)) : patch;
}

// Other faces that the patch took in may have corners off its form, as those round a slot, which bent it.
FormRegion KeepOwnFace(ExpansionRun& run, FormRegion patch) {
  const int nbBefore = patch.triangles.GetSize();
  patch.triangles = LeaveOutSurroundedFaces(run, patch);
  if (patch.triangles.GetSize() == nbBefore || run.IsNoisy() || IsExact(run, patch)) return patch;
  const auto form = Refit(run, patch.form, GetVertexPositions(run, patch.triangles.GetNumbers()));
  if (form && IsExact(run, {patch.triangles, *form})) patch.form = *form;
  return patch;
}

// With the facets that were cut, which only the form found without imposed values tells exactly, and with
// these.
std::optional<FormRegion> Complete(ExpansionRun& run, const FormRegion& found) {
  auto patch = KeepImposedValues(run, TakeCutFacets(run, found));
  return patch ? std::optional(KeepOwnFace(run, std::move(*patch))) : std::nullopt;
}

// From a facet that was not cut, where the seed was.
std::optional<FormRegion> FindFromWholeFacet(ExpansionRun& run) {
  const int whole = FindWholeFacet(run);
  if (whole == 0) return std::nullopt;
  ExpansionRun besideSeed(run._Mesh, run._Type, whole, run._Settings);
  Attempts attempts = GrowCanonicForm(besideSeed);
  const auto patch = FindPatch(besideSeed, attempts);
  return patch ? Complete(besideSeed, *patch) : std::nullopt;
}

// Whether a row of triangles is as wide as its face: it runs on smoothly at its first and its last one alone.
bool EndsAtEdges(ExpansionRun& run, const FormRegion& row) {
  constexpr double kEdge = 40;  // degrees
  int nbSmooth = 0;
  for (const int t : row.triangles)
    for (const int beside : VRKTrianglesBeside(run._Mesh, t))
      nbSmooth += !row.triangles.Contains(beside) &&
                  GetShape(run, t).normal.AngleTo(GetShape(run, beside).normal) < kEdge;
  return nbSmooth <= 2;
}

// Three strips of a round, or four of a tapered one. Rows across other faces lie on such forms, too, and on
// cylinders already within the rounding of their corners.
std::optional<FormRegion> FindFewStrips(ExpansionRun& run) {
  constexpr int kOfCylinder = 6, kOfCone = 8;  // triangles
  const bool isCylinder = run._Type == VRKPolyGeometricForm::Cylinder;
  if (isCylinder ? run._CornerError > 0 : run._Type != VRKPolyGeometricForm::Cone) return std::nullopt;
  const auto face = FindExactFace(run, isCylinder ? kOfCylinder : kOfCone);
  const bool isExact = face && GetExactTriangles(run, *face).Size() == face->triangles.GetSize();
  return isExact && EndsAtEdges(run, *face) && IsAnswer(run, *face) && !MayBeOfAnotherForm(run, *face)
             ? Complete(run, *face)
             : std::nullopt;
}

}  // namespace

std::optional<FormRegion> ExpandOnPart(ExpansionRun& run) {
  if (const auto corner = FindClickedCorner(run))
    return run._Type == GetRecordType(corner->form) ? KeepImposedValues(run, *corner) : std::nullopt;
  const auto holdsSeed = [&](const std::optional<FormRegion>& patch) {
    return patch && patch->triangles.Contains(run._SeedTriangle);
  };
  Attempts attempts = GrowCanonicForm(run);
  const auto found = FindPatch(run, attempts);
  if (found) {
    const auto patch = Complete(run, PreferReducedPatch(run, attempts, *found));
    if (holdsSeed(patch) || run.IsNoisy()) return patch;
  }
  if (run.IsNoisy()) return std::nullopt;
  const auto besideSeed = FindFromWholeFacet(run);
  if (holdsSeed(besideSeed)) return besideSeed;
  const auto inexact = found || besideSeed ? std::nullopt : FindInexactPatch(run, attempts);
  return inexact ? Complete(run, *inexact) : FindFewStrips(run);
}
