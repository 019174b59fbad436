#pragma once

#include <span>

#include "segments/segmentation_run.h"

// Whether a surface lies on a form. Corners alone do not tell: all those of a flat end stand on the cylinder
// that ends there. Numbers of triangles do not either: such an end may be two large ones beside hundreds of
// slivers. So corners and middles are asked, and shares are those of the area. What is near depends on the
// mesh: the distances of the triangles that show the form are the measure for others.
//
//   const FacetDistance own = GetLargestDistances(run, patch);
//   if (LiesOnForm(run.data, others, patch._Form, {own.ofVertices, 1.5 * own.ofCentre})) …

// Distances from a form: those of one triangle, or the largest ones of several.
struct FacetDistance {
  double ofVertices = 0, ofCentre = 0;  // the largest one of the three corners; that of the middle
  bool IsWithin(const FacetDistance& most) const {
    return ofVertices <= most.ofVertices && ofCentre <= most.ofCentre;
  }
};

// Infinite from a form without a surface, as that of free surfaces.
FacetDistance GetDistances(const VRKPolyCanonicOperData& data, int facet, const CanonicForm& form);
FacetDistance GetLargestDistances(const VRKPolyCanonicOperData& data, const VRKRawCollint& facets,
                                  const CanonicForm& form);

// Every corner lies so near, wherever the middles are. Not to a form without a surface.
bool HasCornersOnForm(const VRKPolyCanonicOperData& data, const VRKRawCollint& facets,
                      const CanonicForm& form, double most);
// Every triangle lies within the distances.
bool LiesOnForm(const VRKPolyCanonicOperData& data, const VRKRawCollint& facets, const CanonicForm& form,
                const FacetDistance& most);
// The share of the area that does, 0 to 1.
double GetShareOnForm(const VRKPolyCanonicOperData& data, const VRKRawCollint& facets,
                      const CanonicForm& form, const FacetDistance& most);

// The middles of triangles lie inside a curved form. A form that bends where the triangles do not has them
// much farther away than the one it is compared with.
bool AreCentresAsNear(const CanonicForm& form, std::span<const VRKMathPoint> centres,
                      double distanceFromOther);

// The same questions about a patch's form. None for free surfaces alone: a corner may be so far away that its
// distance is infinite. The largest ones are 0 where they are not finite.
std::optional<FacetDistance> DistanceFacetToPatch(const SegmentationRun& run, int facet,
                                                  const VRKPolyGeometric2DPatch& patch);
FacetDistance GetLargestDistances(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch);
// Of all curved patches, by patch: what others are compared with while these take them in.
std::vector<FacetDistance> GetLargestDistancesOfCurved(const SegmentationRun& run);
