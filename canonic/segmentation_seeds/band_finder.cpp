#include "segmentation_seeds/band_finder.h"

#include "part_surface/facets_on_form.h"
#include "segmentation_seeds/circle_bands.h"
#include "segmentation_seeds/revolution_bands.h"
#include "segmentation_seeds/uniform_bands.h"

bool VRKPolyBandFinder::FindBands1Circle(int seed, int smallest) {
  return FindBands<VRKPolyBand1CircleStrategy>(seed, smallest);
}
bool VRKPolyBandFinder::FindBands2Circles(int seed, int smallest) {
  return FindBands<VRKPolyBand2CirclesStrategy>(seed, smallest);
}
bool VRKPolyBandFinder::FindBandsUniform(int seed, int smallest) {
  return FindBands<VRKPolyBandUniformStrategy>(seed, smallest);
}
bool VRKPolyBandFinder::FindBandsRevol(int seed, int smallest) {
  return FindBands<VRKPolyBandRevolStrategy>(seed, smallest);
}

template <class Strategy>
bool VRKPolyBandFinder::FindBands(int seed, int smallest) {
  const auto* plane = m_Segments.GetPatchAs<VRKPolyPlanePatch>(seed);
  if (!plane || !m_Segments.IsPatchRegistred(seed)) return false;
  const int nbCorners = plane->_BoundaryVertices.Size();
  if (nbCorners != 3 && nbCorners != 4) return false;
  Strategy(*this, m_Tolerances, m_Segments).Grow(*plane);
  return TransferLargestBand(seed, smallest);
}

void VRKPolyBandFinder::AddSeedToBand(int seed, GrowingBand& band) {
  m_IsTaken.Add(seed);
  band.seeds.Append(seed);
}

void VRKPolyBandFinder::DropBand(const GrowingBand& band) {
  constexpr int kLongBand = 8;
  for (const int seed : band.seeds) m_IsTaken.Remove(seed);
  const VRKRawCollint& row = band.second._Chain;
  for (int i = 1; band.seeds.Size() >= kLongBand && i < row.Size(); ++i)
    m_FailedSides.Insert({row[i], row[i + 1]}, 1);
}

namespace {

// Somewhere in a row the side of a flat stands between those of strips. Between narrow rounds flats are
// hardly deeper than exact, and their strips would be lost for these: only what the row's own vertices are
// off their circle is too small to tell. So deep are two strips of a fine ring that pass for one plane.
bool CrossesFlat(const VRKIPolySurface& mesh, const VRKPolyCircleChain& circle) {
  constexpr int kToEachSide = 4;
  const VRKRawCollint& row = circle._Chain;
  const auto getDepth = [&](int i) { return GetDepthOfEdge(mesh, circle, row[i], row[i + 1]); };
  double noise = 0;
  for (const int vertex : row) noise = std::max(noise, circle.DistanceToVertex(vertex));
  for (int i = 2; i + 1 < row.Size(); ++i) {
    std::array<double, 2 * kToEachSide> others{};
    std::size_t nbOthers = 0;
    for (int k = std::max(1, i - kToEachSide); k <= std::min(i + kToEachSide, row.Size() - 1); ++k)
      if (k != i) others[nbOthers++] = getDepth(k);
    if (IsFlatBetween(getDepth(i), std::span(others).first(nbOthers), noise)) return true;
  }
  return false;
}

}  // namespace

// Of equally long bands the one found first.
bool VRKPolyBandFinder::TransferLargestBand(int startSeed, int smallest) {
  const VRKIPolySurface& mesh = *m_Data.GetSurface();
  GrowingBand* largest = nullptr;
  for (GrowingBand& band : m_Kept)
    if ((!largest || band.seeds.Size() > largest->seeds.Size()) &&
        !(CrossesFlat(mesh, band.first) && CrossesFlat(mesh, band.second)))
      largest = &band;
  const bool isLetGo = largest ? largest->seeds.Size() < smallest : !m_Kept.empty();
  if (largest && !isLetGo) {
    // While a band grows, three vertices fix a circle; all of them do so much better on a noisy mesh.
    if (!largest->second._AxisOnly) largest->second.FitAllVertices(m_Tolerances);
    if (!largest->first._AxisOnly) {
      largest->first.FitAllVertices(m_Tolerances);
    } else if (!largest->second._AxisOnly) {
      bool ok = false;
      largest->first._Axis = largest->second._Axis;
      largest->first.Fit(m_Tolerances, ok);
    }
    VRKPolyStrategyBandPatch& band = m_Segments.AddBandPatch();
    for (const int seed : largest->seeds) m_Segments.MergePatchs(band.GetId(), seed);
    band.CreateCircles(m_Data);
    band.SetFirstCircle(largest->first);
    band.SetSecondCircle(largest->second);
    band.OrientCircles();
    band._IsRevolution = largest->isRevolution;
    band._AbsorbedIds = largest->seeds;
    band._SeedId = startSeed;
  }
  for (const GrowingBand& band : m_Kept)
    for (const int seed : band.seeds) m_IsTaken.Remove(seed);
  m_Kept.clear();
  return isLetGo;
}
