/*
 * Turns a band and the bands on its two sides into one fillet when their circles share a radius to
 * within Exact, then lengthens it band by band. RecognizeFillet runs the whole sequence for one
 * patch number: it takes or makes the fillet, extends it past its second circle and then its
 * first, and absorbs neighbour seeds last. A patch that is a fillet already skips the making.
 */
#include "segmentation_seeds/band_merger.h"

void VRKPolyFilletBandMerger::RecognizeFillet(int id) {
  if (!m_Segments.IsPatchRegistred(id)) return;
  VRKPolyFilletPatch* fillet = m_Segments.GetPatchAs<VRKPolyFilletPatch>(id);
  if (!fillet) fillet = MakeFilletFromThreeBands(id);
  if (!fillet) return;
  for (const Side side : {BeyondSecondCircle, BeyondFirstCircle})
    while (ExtendFillet(*fillet, side)) {
    }
  AbsorbNeighbourSeeds(fillet->GetId());
}

VRKPolyFilletPatch* VRKPolyFilletBandMerger::MakeFilletFromThreeBands(int id) {
  const auto neighbours = FindRawNeighbours(id);
  if (!neighbours) return nullptr;
  const auto& [q1, q2] = *neighbours;
  const Circle &second = GetEnd(*m_Segments.GetBandPatch(id), BeyondSecondCircle),
               &first = GetEnd(*m_Segments.GetBandPatch(id), BeyondFirstCircle);

  // Where two bands meet, each has its own fit of the shared circle, so the mean of the two
  // counts. Radii of 5, 5.004, 5.004 and 5 have the mean 5.002 and pass with an Exact of 0.01.
  const std::array radii{q1.far._Radius, (q1.near._Radius + second._Radius) / 2,
                         (first._Radius + q2.near._Radius) / 2, q2.far._Radius};
  const double radius = (radii[0] + radii[1] + radii[2] + radii[3]) / 4;
  for (const double r : radii)
    if (!(std::abs(r - radius) < m_Tolerances._Exact)) return nullptr;
  // The corners of a flat round end all stand on its rim, and so do the circles of any bands across it.
  const auto isRimOfEnd = [&](const Circle& circle) {
    return circle._Centre.DistanceTo(first._Centre) < 2 * m_Tolerances._Exact &&
           AreParallel(circle._Axis, first._Axis);
  };
  if (isRimOfEnd(second) && isRimOfEnd(q1.far) && isRimOfEnd(q2.far)) return nullptr;

  VRKPolyFilletPatch& fillet = m_Segments.AddFilletPatch();
  fillet._Radius = radius;
  SetUp(fillet, {q1.far, q1.near, q2.near, q2.far}, {id, q1.band, q2.band});
  return &fillet;
}

bool VRKPolyFilletBandMerger::ExtendFillet(VRKPolyFilletPatch& fillet, Side side) {
  const auto hasRadius = [&](double radius) {
    return std::abs(radius - fillet._Radius) < m_Tolerances._Exact;
  };
  for (const Continuation& next : FindBandsBeyond(fillet.GetId(), side)) {
    const double common = (next.near._Radius + GetEnd(fillet, side)._Radius) / 2;
    if (!m_Segments.GetPatchAs<VRKPolyStrategyBandPatch>(next.band) || !hasRadius(next.far._Radius) ||
        !hasRadius(common))
      continue;
    fillet._CircleRecords.push_back(next.far);
    side == BeyondFirstCircle ? fillet.SetFirstCircle(next.far) : fillet.SetSecondCircle(next.far);
    // One band is merged per call: the end circle has changed by then, and the caller asks again
    // for what lies beyond the new one.
    m_Segments.MergePatchs(fillet.GetId(), next.band);
    return true;
  }
  return false;
}
