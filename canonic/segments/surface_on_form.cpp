/*
 * Measures how far triangles lie from a form, at their corners and at their centre, and judges
 * groups of them by it. GetDistances takes one triangle; the largest distances, LiesOnForm and the
 * share of the area build on it, while HasCornersOnForm asks the corners alone. The last functions
 * take the form from a patch of a run, and what they return can serve as limits for the tests.
 */
#include "segments/surface_on_form.h"

#include "kernels/form_measure.h"
#include "mesh/facet_geometry.h"
#include "system/parallel_collect.h"

FacetDistance GetDistances(const VRKPolyCanonicOperData& data, int facet, const CanonicForm& form) {
  VRKMathPoint centre;
  data.GetTriangleCenter(facet, centre);
  return {GetLargestDistance(form, data.GetSurface()->GetTrianglePositions(facet)),
          GetDistance(form, centre)};
}

FacetDistance GetLargestDistances(const VRKPolyCanonicOperData& data, const VRKRawCollint& facets,
                                  const CanonicForm& form) {
  const auto take = [](FacetDistance& largest, const FacetDistance& other) {
    largest.ofVertices = std::max(largest.ofVertices, other.ofVertices);
    largest.ofCentre = std::max(largest.ofCentre, other.ofCentre);
  };
  FacetDistance largest;
  // The list counts from 1, so the end is one past its size. Each part starts from zeros and
  // shares nothing; a maximum does not depend on the order in which parts are merged.
  for (const FacetDistance& ofPart : VRKParallelByParts(1, facets.Size() + 1, 1024, [&](int first, int end) {
         FacetDistance found;
         for (int i = first; i < end; ++i) take(found, GetDistances(data, facets[i], form));
         return found;
       }))
    take(largest, ofPart);
  return largest;
}

bool HasCornersOnForm(const VRKPolyCanonicOperData& data, const VRKRawCollint& facets,
                      const CanonicForm& form, double most) {
  // True for an empty list, where GetShareOnForm gives 0.
  return std::all_of(facets.begin(), facets.end(), [&](int facet) {
    return GetLargestDistance(form, data.GetSurface()->GetTrianglePositions(facet)) <= most;
  });
}

bool LiesOnForm(const VRKPolyCanonicOperData& data, const VRKRawCollint& facets, const CanonicForm& form,
                const FacetDistance& most) {
  return std::all_of(facets.begin(), facets.end(),
                     [&](int facet) { return GetDistances(data, facet, form).IsWithin(most); });
}

double GetShareOnForm(const VRKPolyCanonicOperData& data, const VRKRawCollint& facets,
                      const CanonicForm& form, const FacetDistance& most) {
  // Two triangles of area 50 off the form and a hundred slivers of 0.01 on it give 1 / 101, about
  // 0.01.
  double whole = 0, onForm = 0;
  for (const int facet : facets) {
    double area = 0;
    VRKFacetNormal(data.GetSurface()->GetTrianglePositions(facet), &area);
    whole += area;
    if (GetDistances(data, facet, form).IsWithin(most)) onForm += area;
  }
  return whole > 0 ? onForm / whole : 0;
}

bool AreCentresAsNear(const CanonicForm& form, std::span<const VRKMathPoint> centres,
                      double distanceFromOther) {
  constexpr double kMuchFarther = 1.5, kBulge = 0.05;  // the latter of the radius, over a coarse triangle
  // With 0.02 from the other form and a radius of 10, the limit is max(0.03, 0.5) = 0.5.
  return GetLargestDistance(form, centres) <=
         std::max(kMuchFarther * distanceFromOther, kBulge * GetSmallestRadius(form));
}

std::optional<FacetDistance> DistanceFacetToPatch(const SegmentationRun& run, int facet,
                                                  const VRKPolyGeometric2DPatch& patch) {
  return IsNothing(patch._Form) ? std::nullopt : std::optional(GetDistances(run.data, facet, patch._Form));
}

FacetDistance GetLargestDistances(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  const FacetDistance largest = GetLargestDistances(run.data, patch.GetElements(), patch._Form);
  // The centre's distance goes too: as limits, these zeros admit only triangles exactly on the
  // form.
  return std::isfinite(largest.ofVertices) ? largest : FacetDistance{};
}

std::vector<FacetDistance> GetLargestDistancesOfCurved(const SegmentationRun& run) {
  // Patch numbers index it directly, hence one entry more. Patches that are not curved keep zeros.
  std::vector<FacetDistance> largest(static_cast<std::size_t>(run.segments.GetNbPatchs()) + 1);
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id); patch.IsCurved())
      largest[id] = GetLargestDistances(run, patch);
  return largest;
}
