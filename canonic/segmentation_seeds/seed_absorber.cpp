#include "segmentation_seeds/seed_absorber.h"

void VRKPolyPlaneSeedAbsorber::AbsorbNeighbourSeeds(int id) {
  const VRKPolyGeometric2DPatch* form = m_Segments.GetPatch(id);
  if (!form) return;
  for (bool hasGrown = true; hasGrown;) {
    hasGrown = false;
    for (const int neighbour : m_Segments.GetPatchNeighbors(id)) {
      if (!IsPatchOnForm(*m_Segments.GetPatch(neighbour), *form)) continue;
      m_Segments.MergePatchs(id, neighbour);
      hasGrown = true;
    }
  }
}

bool VRKPolyPlaneSeedAbsorber::IsPatchOnForm(const VRKPolyGeometric2DPatch& patch,
                                             const VRKPolyGeometric2DPatch& form) const {
  // A band is seen by the seed planes that it was made of.
  VRKRawCollint seeds;
  if (patch.IsPlane())
    seeds.Append(patch.GetId());
  else if (const auto* band = As<VRKPolyBandPatch>(patch))
    seeds = band->_AbsorbedIds;
  if (seeds.Size() == 0) return false;
  for (const int seed : seeds)
    if (!IsSeedOnForm(seed, form)) return false;
  for (const int facet : patch.GetElements()) {
    VRKMathPoint centre;
    m_Data.GetTriangleCenter(facet, centre);
    if (!(GetDistance(form._Form, centre) <= m_Tolerances._Sag)) return false;
  }
  return true;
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
