#include "segmentation_seeds/seed_absorber.h"

#include "part_surface/exactness.h"
#include "part_surface/facets_on_form.h"

void VRKPolyPlaneSeedAbsorber::AbsorbNeighbourSeeds(int id) {
  const VRKPolyGeometric2DPatch* form = m_Segments.GetPatch(id);
  if (!form || IsNothing(form->_Form)) return;
  const FacetDistance most = GetMostDistances(*form);
  for (bool hasGrown = true; hasGrown;) {
    hasGrown = false;
    for (const int neighbour : m_Segments.GetPatchNeighbors(id)) {
      const VRKPolyGeometric2DPatch& patch = *m_Segments.GetPatch(neighbour);
      if (!HasCornersOnForm(patch, *form) || !LiesOnForm(m_Data, patch.GetElements(), form->_Form, most) ||
          HasBetterForm(patch, form->_Form) ||
          (!Is<TorusValues>(form->_Form) &&
           !LeansWithForm(*m_Data.GetSurface(), patch.GetElements(), form->_Form)))
        continue;
      m_Segments.MergePatchs(id, neighbour);
      hasGrown = true;
    }
  }
}

// Sag alone may be as large as the radius of a long rod, whose flat ends would lie on it. Where flat
// triangles were cut in many, their corners lie as deep as their middles.
FacetDistance VRKPolyPlaneSeedAbsorber::GetMostDistances(const VRKPolyGeometric2DPatch& form) const {
  const FacetDistance own = GetLargestDistances(m_Data, form.GetElements(), form._Form);
  const auto getMost = [&](double ofOwn) {
    return std::min(m_Tolerances._Sag, GetDeepestStrip(ofOwn, m_Tolerances._Exact));
  };
  return {getMost(own.ofVertices), getMost(own.ofCentre)};
}

// A patch that lies exactly on a form of its own is no part of one that is merely near.
bool VRKPolyPlaneSeedAbsorber::HasBetterForm(const VRKPolyGeometric2DPatch& patch,
                                             const CanonicForm& form) const {
  constexpr double kFarther = 3;
  if (!patch.IsCurved()) return false;
  const VRKRawCollint facets = patch.GetElements();
  const double own = GetLargestDistances(m_Data, facets, patch._Form).ofVertices;
  return GetLargestDistances(m_Data, facets, form).ofVertices >
         std::max(kFarther * own, kRounded * GetLargestRadius(patch._Form));
}

// A band is seen by the seed planes that it was made of.
bool VRKPolyPlaneSeedAbsorber::HasCornersOnForm(const VRKPolyGeometric2DPatch& patch,
                                                const VRKPolyGeometric2DPatch& form) const {
  VRKRawCollint seeds;
  if (patch.IsPlane())
    seeds.Append(patch.GetId());
  else if (const auto* band = As<VRKPolyBandPatch>(patch))
    seeds = band->_AbsorbedIds;
  return seeds.Size() > 0 &&
         std::all_of(seeds.begin(), seeds.end(), [&](int seed) { return IsSeedOnForm(seed, form); });
}

bool VRKPolyPlaneSeedAbsorber::IsSeedOnForm(int id, const VRKPolyGeometric2DPatch& form) const {
  const auto* seed = m_Segments.GetPatchAs<VRKPolyPlanePatch>(id);
  if (!seed || seed->_BoundaryVertices.Size() == 0) return false;
  const VRKIPolySurface& surface = *m_Data.GetSurface();
  const auto touchesForm = [&](int vertex) {
    const auto facets = surface.GetFacetNeighborsOfVertex(vertex);
    return std::any_of(facets.begin(), facets.end(),
                       [&](int facet) { return m_Segments.GetElementPatch(facet) == form.GetId(); });
  };
  const double tolerance = std::min(m_Tolerances._Exact, m_Tolerances._Sag);
  return std::all_of(seed->_BoundaryVertices.begin(), seed->_BoundaryVertices.end(), [&](int vertex) {
    return GetDistance(form._Form, surface.GetVertexPosition(vertex)) <= tolerance || touchesForm(vertex);
  });
}
