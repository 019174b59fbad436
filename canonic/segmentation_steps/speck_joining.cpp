#include <unordered_map>

#include "kernels/folded_angle.h"
#include "kernels/form_measure.h"
#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

namespace {

// In waves, each from the smallest patch to the largest. The next one asks again what lies beside the specks
// that have gone, and beside planes that have grown so much that they were fitted anew.
class SpeckJoiner {
 public:
  explicit SpeckJoiner(SegmentationRun& run) : m_Run(run) {}

  void Run() {
    VRKRawCollint wave = m_Run.segments.GetPartition().GetSubSets();
    while (wave.Size() > 0) {
      for (const int id : SortByArea(wave)) Join(id);
      FitGrownPlanes();
      wave = std::exchange(m_Next, {});
      wave.RemoveDuplicates();
    }
  }

 private:
  // What a patch was like before it took in others.
  struct Taker {
    double distance;  // largest, of the middles of its triangles
    double area;      // of a plane, when it was last fitted
  };

  std::vector<int> SortByArea(const VRKRawCollint& patches) const {
    std::vector<std::pair<double, int>> sorted;
    for (const int id : patches)
      if (m_Run.segments.IsPatchRegistred(id)) sorted.emplace_back(GetArea(id), id);
    std::sort(sorted.begin(), sorted.end());
    std::vector<int> ids;
    for (const auto& [area, id] : sorted) ids.push_back(id);
    return ids;
  }
  double GetArea(int id) const { return m_Run.GetSums(id).area; }
  VRKRawCollint GetTouching(int id) const;
  Taker& GetTaker(int id);
  bool LooksAlong(const VRKPolyGeometric2DPatch& speck, const CanonicForm& form) const;
  int FindTaker(const VRKPolyGeometric2DPatch& speck, const VRKRawCollint& touching);
  void Join(int id);
  void FitGrownPlanes();

  SegmentationRun& m_Run;
  std::unordered_map<int, Taker> m_Takers;  // by patch
  VRKRawCollint m_Grown, m_Next;            // patches of this wave and the next one; some more than once
};

VRKRawCollint SpeckJoiner::GetTouching(int id) const {
  VRKRawCollint touching;
  for (const int facet : m_Run.segments.GetPartition().GetSubSetElements(id))
    for (const int next : VRKTrianglesBeside(m_Run.mesh, facet))
      if (const int other = m_Run.segments.GetElementPatch(next); other != 0 && other != id)
        touching.Append(other);
  touching.RemoveDuplicates();
  return touching;
}

SpeckJoiner::Taker& SpeckJoiner::GetTaker(int id) {
  const auto [place, isNew] = m_Takers.try_emplace(id);
  if (isNew) {
    const VRKPolyGeometric2DPatch& patch = *m_Run.segments.GetPatch(id);
    place->second = {GetLargestDistance(patch._Form, GetCentres(m_Run, patch.GetElements())), GetArea(id)};
  }
  return place->second;
}

// A narrow side face may lie on the form as well. What is hardly wider than the noise faces anywhere.
bool SpeckJoiner::LooksAlong(const VRKPolyGeometric2DPatch& speck, const CanonicForm& form) const {
  constexpr double kSmooth = 45, kWide = 2;  // degrees; of the noise
  if (std::sqrt(GetArea(speck.GetId())) < kWide * m_Run.lengths.noise) return true;
  VRKMathVector sum;
  for (const int facet : speck.GetElements()) sum += m_Run._FacetAreas[facet] * m_Run._FacetNormals[facet];
  return FoldedAngle(sum, GetNormal(form, m_Run._FacetCenters[speck.GetFirstElement()])) < kSmooth;
}

// The one on whose form the speck lies most closely; 0 without one.
int SpeckJoiner::FindTaker(const VRKPolyGeometric2DPatch& speck, const VRKRawCollint& touching) {
  constexpr double kMuchLarger = 2;
  const double noise = m_Run.lengths.noise, area = GetArea(speck.GetId());
  const VRKRawCollint facets = speck.GetElements();
  const std::vector<VRKMathPoint> points = GetPositions(m_Run.mesh, GetVerticesOfFacets(m_Run.mesh, facets)),
                                  centres = GetCentres(m_Run, facets);
  int closest = 0;
  double smallest = noise;
  for (const int next : touching) {
    const CanonicForm& form = m_Run.segments.GetPatch(next)->_Form;
    if (IsNothing(form) || GetArea(next) < kMuchLarger * area) continue;
    const double distance = GetLargestDistance(form, points);
    if (distance > smallest || !LooksAlong(speck, form) ||
        GetLargestDistance(form, centres) > std::max(noise, GetTaker(next).distance))
      continue;
    smallest = distance;
    closest = next;
  }
  return closest;
}

void SpeckJoiner::Join(int id) {
  const VRKRawCollint touching = GetTouching(id);
  const int taker = FindTaker(*m_Run.segments.GetPatch(id), touching);
  if (taker == 0) return;
  m_Run.segments.AbsorbPatch(taker, id);
  m_Grown.Append(taker);
  m_Next.Append(touching);
}

void SpeckJoiner::FitGrownPlanes() {
  constexpr double kMuch = 1.2;
  VRKRawCollint grown = std::exchange(m_Grown, {});
  grown.RemoveDuplicates();
  for (const int id : grown) {
    VRKPolyGeometric2DPatch* patch = m_Run.segments.GetPatch(id);
    if (!patch || !patch->IsFlat() || GetArea(id) < kMuch * GetTaker(id).area) continue;
    GetTaker(id).area = GetArea(id);
    SetMeanPlane(m_Run.mesh, *patch);
    m_Next.Append(GetTouching(id));
  }
}

}  // namespace

void JoinSpecks(SegmentationRun& run) {
  if (run.lengths.noise > 0) SpeckJoiner(run).Run();
}
