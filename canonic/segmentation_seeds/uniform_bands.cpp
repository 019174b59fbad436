/*
 * Grows bands of seed planes between two chains of vertices, trying the edges of a seed in turn.
 * Edge a-b starts the second chain, and the opposite side, or the apex of a triangle, the first.
 * GrowAcrossSeeds then steps from seed to seed over the rung that joins the chain ends, beyond b
 * and then beyond a, with the same lengths and band for both directions.
 */
#include "segmentation_seeds/uniform_bands.h"

void VRKPolyBandUniformStrategy::Grow(const VRKPolyPlanePatch& seed) {
  const VRKRawCollint& outline = seed._BoundaryVertices;
  const bool isQuadrangle = outline.Size() == 4;
  for (int i = 1; i <= outline.Size(); ++i) {
    const int a = outline[i], b = GetCorner(outline, i + 1), c = GetCorner(outline, i + 2);
    const int d = isQuadrangle ? GetCorner(outline, i + 3) : c;
    if (m_Finder.IsHopeless(a, b)) continue;
    GrowingBand band(m_Data);
    m_Finder.AddSeedToBand(seed.GetId(), band);
    band.second._Chain = {a, b};
    band.first._Chain = isQuadrangle ? VRKRawCollint{d, c} : VRKRawCollint{c};
    // A triangle has no edge on the first side yet, so the first one found there sets the length.
    SideLengths lengths{GetLength(a, b), isQuadrangle ? GetLength(c, d) : 0};
    for (const bool isForward : {true, false}) {
      band.first.SetOrientation(isForward ? 0 : 1);
      band.second.SetOrientation(isForward ? 0 : 1);
      GrowAcrossSeeds(seed, isForward ? Rung{b, c} : Rung{a, d}, lengths, band);
    }
    const bool isKept = IsCircle(band.first) && IsCircle(band.second) && band.first._Chain.Size() >= 3 &&
                        band.second._Chain.Size() >= 3;
    isKept ? m_Finder.KeepBand(std::move(band)) : m_Finder.DropBand(band);
  }
}

// The edge continues its side; the first edge of a side sets the length.
bool VRKPolyBandUniformStrategy::HasLength(int from, int to, double& length) const {
  const double found = GetLength(from, to);
  if (length == 0) length = found;
  return std::abs(found - length) < m_Tolerances._Exact;
}

void VRKPolyBandUniformStrategy::GrowAcrossSeeds(const VRKPolyPlanePatch& seed, Rung rung,
                                                 SideLengths& lengths, GrowingBand& band) {
  const VRKPolyPlanePatch* next = &seed;
  while ((next = FindSeedAcrossEdge(*next, rung))) {
    Rung end = rung;
    if (next->_BoundaryVertices.Size() == 4) {
      end = GetOppositeSide(next->_BoundaryVertices, rung);
      if (!HasLength(rung.second, end.second, lengths.second) ||
          !HasLength(rung.first, end.first, lengths.first))
        return;
    } else {
      // A triangle moves one end of the rung, the second if its length fits. With lengths 2 and 0,
      // an apex 3 from the second end and 2.5 from the first moves the first, whose length becomes
      // 2.5.
      const int apex = GetThirdVertex(next->_BoundaryVertices, rung);
      if (HasLength(rung.second, apex, lengths.second))
        end.second = apex;
      else if (HasLength(rung.first, apex, lengths.first))
        end.first = apex;
      else
        return;
    }
    m_Finder.AddSeedToBand(next->GetId(), band);
    if (end.second != rung.second) band.second.AddVertex(end.second);
    if (end.first != rung.first) band.first.AddVertex(end.first);
    // The seed just added stays in the band; Grow decides afterwards whether the band is kept.
    if (!MayBeCircle(band.second) || !MayBeCircle(band.first)) return;
    rung = end;
  }
}
