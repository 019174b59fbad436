/*
 * Creates the patch that suits a form and carries out the operations that touch the whole graph of
 * patches. A merge hands over neighbours first, then triangles, and leaves the emptied patch for a
 * later removal.
 */
#include "segments/segment_manager.h"

#include "mesh_tools/triangle_walk.h"

VRKPolyGeometric2DPatch& VRKPolySegmentManager::AddPatchOfForm(const CanonicForm& form) {
  if (IsNothing(form)) return AddFreeSurfPatch();
  if (!Is<PlaneValues>(form)) return AddCurvedPatch(form);
  VRKPolyPlanarPatch& planar = AddPlanarPatch();
  planar._Form = form;
  return planar;
}

HRESULT VRKPolySegmentManager::MergePatchs(int first, int second) {
  const VRKPolyGeometric2DPatch* from = GetPatch(second);
  if (!GetPatch(first) || !from || first == second) return E_FAIL;
  // Neighbours are taken over while the second patch is still registered.
  for (const int neighbour : GetPatchNeighbors(second)) ConnectPatchs(first, neighbour);
  // This leaves the patch object in place, so its triangles can still be read through `from` in
  // the next step.
  UnregisterPatch(second);
  for (const int facet : from->GetElements()) AddElementToPatch(facet, first);
  VRKPolyBandPatch *band = GetBandPatch(first), *mergedBand = GetBandPatch(second);
  // Only a band has a list of absorbed numbers, so it passes on only between two bands.
  if (band && mergedBand) band->_AbsorbedIds.Append(mergedBand->_AbsorbedIds);
  return S_OK;
}

void VRKPolySegmentManager::ConnectAdjacentPatchs() {
  const VRKIPolySurface& surface = *m_Data.GetSurface();
  for (int id = 1; id <= GetNbPatchs(); ++id) {
    if (!IsPatchRegistred(id)) continue;
    for (const int facet : GetPatch(id)->GetElements())
      for (const int across : VRKTrianglesBeside(surface, facet)) {
        const int neighbour = GetElementPatch(across);
        // Triangles without a patch, and sides within the patch itself, connect nothing.
        if (neighbour != 0 && neighbour != id) ConnectPatchs(id, neighbour);
      }
  }
}
