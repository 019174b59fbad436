#include "segmentation_seeds/band_finder.h"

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

// A wall and the strips beside it have, by symmetry, all corners of each row on a circle: the wall is one
// step of both rows, much longer than the others.
bool RunsAcrossWall(const VRKIPolySurface& mesh, const GrowingBand& band) {
  constexpr double kMuchLonger = 3;
  const auto hasWall = [&](const VRKRawCollint& row) {
    double longest = 0, next = 0;
    for (int i = 1; i < row.Size(); ++i) {
      const double step = mesh.GetVertexPosition(row[i]).DistanceTo(mesh.GetVertexPosition(row[i + 1]));
      next = std::max(next, std::min(step, longest));
      longest = std::max(longest, step);
    }
    return longest > kMuchLonger * next;
  };
  return hasWall(band.first._Chain) && hasWall(band.second._Chain);
}

}  // namespace

// Of equally long bands the one found first.
bool VRKPolyBandFinder::TransferLargestBand(int startSeed, int smallest) {
  GrowingBand* largest = nullptr;
  for (GrowingBand& band : m_Kept)
    if ((!largest || band.seeds.Size() > largest->seeds.Size()) &&
        !RunsAcrossWall(*m_Data.GetSurface(), band))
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
