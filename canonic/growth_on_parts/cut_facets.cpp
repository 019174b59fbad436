#include "growth_on_parts/cut_facets.h"

#include <unordered_set>

#include "growth/flat_regions.h"
#include "growth/form_checks.h"
#include "growth/region_tools.h"
#include "growth/seed_growths.h"
#include "growth/triangle_shape.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"
#include "part_surface/facet_limits.h"
#include "part_surface/facets_on_form.h"
#include "part_surface/whole_facet_fit.h"

namespace {

// All that may be facets of the form and are connected with the region.
VRKRawCollint GetFacets(const ExpansionRun& run, const FormRegion& region, double rounding) {
  FacetLimits limits(run._Mesh, region.form, rounding);
  for (const int t : region.triangles) limits.Learn(t);
  return VRKWalkTriangles(run._Mesh, region.triangles.GetNumbers(),
                          [&](int t) { return !run.IsDeactivated(t) && limits.Allow(t); });
}

std::optional<CanonicForm> RefitToCornersOnForm(const ExpansionRun& run, const CanonicForm& form,
                                                const VRKRawCollint& triangles, double rounding) {
  std::vector<VRKMathPoint> corners = GetVertexPositions(run, triangles);
  std::erase_if(corners, [&](const VRKMathPoint& p) { return GetDistance(form, p) > rounding; });
  return Refit(run, form, corners);
}

constexpr double kFlat = 0.5, kSmooth = 30;  // degrees, from one facet to the next

bool IsNextFacet(ExpansionRun& run, int t, const VRKMathVector& normal) {
  const double turn = GetShape(run, t).normal.AngleTo(normal);
  return turn > kFlat && turn < kSmooth;
}

// At a cut no other facet of the face begins.
bool HasCutCorner(ExpansionRun& run, int triangle) {
  const VRKMathVector normal = GetShape(run, triangle).normal;
  return std::ranges::any_of(run._Mesh.GetTriangle(triangle), [&](int corner) {
    return std::ranges::none_of(run._Mesh.GetFacetNeighborsOfVertex(corner),
                                [&](int t) { return IsNextFacet(run, t, normal); });
  });
}

// Those at which so many facets of a face meet as at its own corners: two on the lines of a cylinder or cone,
// three on a ball. A cut leaves its corners on one facet, and on the sides between two.
std::vector<VRKMathPoint> GetCornersBetweenFacets(ExpansionRun& run, const FormRegion& face) {
  const std::size_t fewest = Is<SphereValues>(face.form) ? 3 : 2;
  std::vector<VRKMathPoint> corners;
  for (const int vertex : GetVerticesOfFacets(run._Mesh, face.triangles.GetNumbers())) {
    std::vector<VRKMathVector> facets;  // their normals
    for (const int t : run._Mesh.GetFacetNeighborsOfVertex(vertex))
      if (face.triangles.Contains(t) &&
          std::ranges::all_of(facets, [&](const VRKMathVector& n) { return IsNextFacet(run, t, n); }))
        facets.push_back(GetShape(run, t).normal);
    if (facets.size() >= fewest) corners.push_back(run._Mesh.GetVertexPosition(vertex));
  }
  return corners;
}

// The region with all facets of its form, whole or cut.
FormRegion SpreadOverFacets(const ExpansionRun& run, FormRegion region) {
  constexpr int kMostRounds = 20;
  for (int round = 0; round < kMostRounds; ++round) {
    const double rounding = GetRounding(run, region.triangles.GetNumbers());
    const VRKRawCollint facets = GetFacets(run, region, rounding);
    if (facets.Size() == region.triangles.GetSize()) break;
    region.triangles = OrderedNumbers(facets);
    const auto form = RefitToCornersOnForm(run, region.form, facets, rounding);
    if (!form) break;
    region.form = *form;
  }
  return region;
}

// Another form goes through single corners only, or through those of a line. A whole facet is a triangle, or
// a flat spot of several, some corners of which may be off the form. Files with few decimals leave all a
// little off, too.
bool HasWholeFacet(ExpansionRun& run, const FormRegion& region) {
  const double most = GetRounding(run, region.triangles.GetNumbers(), kNearlyExact);
  const auto isClear = [&](const std::array<VRKMathPoint, 3>& corners) {
    return VRKFacetSmallestHeight(corners) > 3 * most;
  };
  std::unordered_set<const FlatRegion*> examined;
  return std::ranges::any_of(region.triangles, [&](int t) {
    if (GetDistanceOfTriangle(run, region.form, t) <= most) return true;
    const FlatRegion& flat = GetFlatRegion(run, t);
    if (!examined.insert(&flat).second) return false;
    std::vector<VRKMathPoint> on = GetVertexPositions(run, flat.triangles);
    std::erase_if(on, [&](const VRKMathPoint& p) { return GetDistance(region.form, p) > most; });
    return MakeTriangle(on, isClear);
  });
}

}  // namespace

std::optional<FormRegion> SettleOnWholeFacets(ExpansionRun& run, const FormRegion& patch, WholeFacets whole) {
  if (run.IsNoisy() || IsExact(run, patch)) return std::nullopt;
  const VRKRawCollint& triangles = patch.triangles.GetNumbers();
  const std::vector<VRKMathPoint> corners =
      whole == WholeFacets::Most ? GetVertexPositions(run, triangles) : GetCornersBetweenFacets(run, patch);
  if (corners.size() < kEnoughVertices) return std::nullopt;
  const auto form = FitToWholeFacets(patch.form, corners, GetRounding(run, triangles),
                                     std::bind_front(Refit, std::cref(run)));
  if (!form) return std::nullopt;
  const FormRegion settled = SpreadOverFacets(run, {patch.triangles, *form});
  return HasWholeFacet(run, settled) ? std::optional(settled) : std::nullopt;
}

FormRegion TakeCutFacets(ExpansionRun& run, const FormRegion& region) {
  return run.IsNoisy() || run.HasBand() || !IsExact(run, region) ? region : SpreadOverFacets(run, region);
}

int FindWholeFacet(ExpansionRun& run) {
  constexpr int kNear = 200;         // triangles
  constexpr double kMuchLarger = 4;  // a flat face beside a round is no facet of it
  const int seed = run._SeedTriangle;
  if (!HasCutCorner(run, seed)) return 0;
  const VRKRawCollint near = GrowRound(run, seed, kNear, kSmooth);
  const auto whole = std::ranges::find_if(near, [&](int t) { return !HasCutCorner(run, t); });
  const bool isFacet =
      whole != near.end() && GetFlatRegion(run, seed).area <= kMuchLarger * GetFlatRegion(run, *whole).area;
  return isFacet ? *whole : 0;
}
