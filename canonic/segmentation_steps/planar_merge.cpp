#include <map>
#include <set>
#include <unordered_map>

#include "kernels/folded_angle.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"
#include "system/environment.h"
#include "system/output.h"

namespace {

bool HaveOneNormal(const SegmentationRun& run, const VRKRawCollint& facets, double degrees) {
  const VRKMathVector& first = run._FacetNormals[facets[1]];
  return std::all_of(facets.begin(), facets.end(),
                     [&](int facet) { return FoldedAngle(run._FacetNormals[facet], first) < degrees; });
}

VRKRawCollint GetFlatPatches(const SegmentationRun& run) {
  VRKRawCollint flat;
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (run.segments.GetPatch(id)->IsFlat()) flat.Append(id);
  return flat;
}

// Each patch merges with the first parallel neighbour that comes after it.
void MergeParallelNeighbours(SegmentationRun& run) {
  constexpr double kParallel = 1;  // degree
  VRKRawCollint grown;
  for (const int id : GetFlatPatches(run)) {
    if (!run.segments.IsPatchRegistred(id)) continue;
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
    int partner = 0;
    for (const int next : run.segments.GetPatchNeighbors(id)) {
      if (next < id || (partner != 0 && next > partner)) continue;
      const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
      if (other.IsFlat() && FoldedAngle(GetAxis(patch._Form), GetAxis(other._Form)) < kParallel &&
          ComparePatches(run, patch, other) && LieInOnePlane(run, patch, other))
        partner = next;
    }
    if (partner == 0) continue;
    const bool isLarger = run.segments.GetPatch(partner)->GetNbElements() < patch.GetNbElements();
    const int kept = isLarger ? id : partner;
    run.segments.AbsorbPatch(kept, isLarger ? partner : id);
    grown.Append(kept);
  }
  grown.RemoveDuplicates();
  for (const int id : grown)
    if (run.segments.IsPatchRegistred(id)) SetMeanPlane(run.mesh, *run.segments.GetPatch(id));
}

// Strips of small planes that bend gently.
class ChainFinder {
 public:
  explicit ChainFinder(SegmentationRun& run) : m_Run(run) {
    for (const int id : GetFlatPatches(run)) {
      const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
      if (EstimateAreaOfPatch(run, patch) > run._AreaPercent) continue;
      m_Planes.Insert(id, GetMeanPlane(run.mesh, patch.GetElements(), GetAxis(patch._Form))
                              .value_or(VRKMathPlane({}, GetAxis(patch._Form))));
    }
  }

  // Chains become free surfaces; the patches left over stand alone.
  void Run() {
    for (const auto& [start, plane] : m_Planes) {
      if (!m_IsUsed.Insert(start, 1)) continue;
      VRKRawCollint chain{start};
      for (int next = start; (next = FindNext(start, next)) != 0;) {
        m_IsUsed.Insert(next, 1);
        chain.Append(next);
      }
      if (chain.Size() == 1)
        alone.Append(start);
      else
        Join(chain);
    }
  }

  VRKRawCollint alone, joined;

 private:
  int FindNext(int start, int current) const {
    constexpr double kAligned = 10, kParallel = 30;  // degrees
    const VRKPolySegmentManager& segments = m_Run.segments;
    const VRKPolyGeometric2DPatch& patch = *segments.GetPatch(current);
    const double area = EstimateAreaOfPatch(m_Run, patch);
    int best = 0;
    for (const int next : segments.GetPatchNeighbors(current)) {
      const VRKMathPlane* plane = m_Planes.Find(next);
      if (!plane || m_IsUsed.Find(next) || (best != 0 && next > best)) continue;
      const VRKPolyGeometric2DPatch& other = *segments.GetPatch(next);
      if (GetSizeRatio(area, EstimateAreaOfPatch(m_Run, other)) <= kComparable &&
          HaveCommonDirection(*m_Planes.Find(current), *plane, kAligned) &&
          FoldedAngle(GetAxis(patch._Form), GetAxis(other._Form)) < kParallel &&
          (ComparePatches(m_Run, *segments.GetPatch(start), other) || FoldAlong(current, next, kAligned)))
        best = next;
    }
    return best;
  }
  // Strips of an exact round go on side by side, whether few long triangles make them or many small ones. Two
  // triangles alone show no length, and a rib that meets the end of a strip folds across it.
  bool FoldAlong(int current, int next, double degrees) const {
    const VRKPolyGeometric2DPatch &p = *m_Run.segments.GetPatch(current), &q = *m_Run.segments.GetPatch(next);
    if (m_Run.lengths.noise > 0 || p.GetNbElements() + q.GetNbElements() == 2) return false;
    const VRKMathVector fold = Cross(GetAxis(p._Form), GetAxis(q._Form));
    return FoldedAngle(fold, m_Planes.Find(current)->GetFirstDirection()) < degrees &&
           FoldedAngle(fold, m_Planes.Find(next)->GetFirstDirection()) < degrees;
  }
  void Join(const VRKRawCollint& chain) {
    const int id = m_Run.segments.AddFreeSurfPatch().GetId();
    for (const int part : chain) m_Run.segments.AbsorbPatch(id, part);
    joined.Append(id);
  }

  SegmentationRun& m_Run;
  VRKHTable_K_D<int, VRKMathPlane> m_Planes;  // of the small flat patches, by increasing number
  VRKMapOfIntToInt m_IsUsed;
};

// The larger number of triangles takes the smaller one in.
void MergeByCount(SegmentationRun& run, int a, int b) {
  if (run.segments.GetPatch(b)->GetNbElements() < run.segments.GetPatch(a)->GetNbElements()) std::swap(a, b);
  run.segments.AbsorbPatch(b, a);
}

// Tells how many triangles of a growing patch are parallel to a direction. They stand in boxes by their
// normals: most boxes lie wholly within the angle or beyond it, and only in the others each is looked at.
class BoxesOfNormals {
 public:
  // At least such a share of all.
  bool AreParallel(const SegmentationRun& run, int patch, const VRKMathVector& direction, double degrees,
                   double share) {
    constexpr double kReach = 3.4;  // degrees: from the middle of a box to its corners, 3.3
    Update(run, patch);
    const int count = run.segments.GetPartition().GetNbElements(patch);
    auto nbLeft = static_cast<std::ptrdiff_t>(count);
    std::vector<int> doubtful;
    for (const auto& [middle, facets] : m_Boxes)
      if (const double angle = FoldedAngle(middle, direction); angle >= degrees + kReach)
        nbLeft -= std::ssize(facets);
      else if (angle > degrees - kReach)
        doubtful.insert(doubtful.end(), facets.begin(), facets.end());
    for (const int facet : doubtful) {
      if (static_cast<double>(nbLeft) < share * count) return false;
      nbLeft -= !(FoldedAngle(run._FacetNormals[facet], direction) < degrees);
    }
    return static_cast<double>(nbLeft) >= share * count;
  }

 private:
  void Update(const SegmentationRun& run, int patch) {
    constexpr double kPerUnit = 15;  // boxes along each axis
    for (const int facet : m_Facets.GetNew(run.segments.GetPartition(), patch, [&] { m_Boxes.clear(); })) {
      const VRKMathVector n = kPerUnit * run._FacetNormals[facet];
      m_Boxes[{std::round(n.x), std::round(n.y), std::round(n.z)}].push_back(facet);
    }
  }

  PatchFollower m_Facets;
  std::map<VRKMathVector, std::vector<int>> m_Boxes;  // by their middles, in boxes
};
using Strips = std::unordered_map<int, BoxesOfNormals>;  // by patch

// True when a strip continues the patch, whether or not it could take it in. The first strip counts.
bool JoinsStrip(SegmentationRun& run, int id, Strips& strips) {
  constexpr double kParallel = 30, kMostOf = 0.9;
  const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
  VRKRawCollint neighbours = run.segments.GetPatchNeighbors(id);
  neighbours.QuickSort();
  for (const int strip : neighbours) {
    const auto normals = strips.find(strip);
    if (normals == strips.end()) continue;
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(strip);
    if (!ComparePatches(run, patch, other)) continue;
    if (!normals->second.AreParallel(run, strip, GetAxis(patch._Form), kParallel, kMostOf)) continue;
    if (EstimateAreaOfPatch(run, patch) <= EstimateAreaOfPatch(run, other)) MergeByCount(run, id, strip);
    return true;
  }
  return false;
}

// Without this planes would take the strips of fillets that begin beside them.
bool IsOnForm(const SegmentationRun& run, const VRKRawCollint& facets, const VRKPolyGeometric2DPatch& patch) {
  return patch.IsFreeSurf() || LiesOnForm(run.data, facets, patch._Form,
                                          {run.lengths.flat, run.lengths.Widen(run.tolerances._Sag)});
}

// One triangle for each direction: a flat face that is cut in many has the same normal thousands of times,
// but for its last digits.
class DistinctNormals {
 public:
  void Add(const SegmentationRun& run, const VRKRawCollint& facets) {
    constexpr double kSteps = 1e5;  // a step is half a thousandth of a degree
    for (const int facet : facets) {
      const VRKMathVector n = kSteps * run._FacetNormals[facet];
      if (m_Known.insert({std::round(n.x), std::round(n.y), std::round(n.z)}).second) m_Facets.Append(facet);
    }
  }
  // Of a growing patch.
  const VRKRawCollint& Update(const SegmentationRun& run, int patch) {
    Add(run, m_New.GetNew(run.segments.GetPartition(), patch, [&] {
      m_Known.clear();
      m_Facets.RemoveAll();
    }));
    return m_Facets;
  }
  const VRKRawCollint& GetFacets() const { return m_Facets; }

 private:
  PatchFollower m_New;
  std::set<VRKMathVector> m_Known;  // in steps
  VRKRawCollint m_Facets;
};

// The largest angle between the triangles of two patches; anything above the limit may come back as such. Two
// normals lean no more to each other than both together to a third one, so nearly all pairs drop out unseen.
double GetLargestAngle(const SegmentationRun& run, const VRKRawCollint& p, const VRKRawCollint& q,
                       double limit) {
  constexpr double kRounding = 1e-3;  // degrees: of flat faces all normals are as good as one
  constexpr int kFew = 8;  // triangles: to compare them with all others costs less than to sort these
  double largest = 0;
  for (int i = 1; i <= std::min(p.Size(), kFew); ++i)
    for (const int facet : q) {
      largest = std::max(largest, FoldedAngle(run._FacetNormals[facet], run._FacetNormals[p[i]]));
      if (largest >= limit) return largest;  // as in nearly every neighbour
    }
  if (p.Size() <= kFew) return largest;
  const VRKMathVector mean = GetMeanNormal(run, q);
  const auto getLeans = [&](const VRKRawCollint& facets) {
    DistinctNormals normals;
    normals.Add(run, facets);
    std::vector<std::pair<double, int>> leans;  // from the mean, the largest first
    for (const int facet : normals.GetFacets())
      leans.emplace_back(FoldedAngle(run._FacetNormals[facet], mean), facet);
    std::sort(leans.rbegin(), leans.rend());
    return leans;
  };
  const auto ofP = getLeans(p), ofQ = getLeans(q);
  for (const auto& [leanOfP, f] : ofP)
    for (const auto& [leanOfQ, g] : ofQ) {
      if (leanOfP + leanOfQ <= largest + kRounding) break;
      largest = std::max(largest, FoldedAngle(run._FacetNormals[f], run._FacetNormals[g]));
      if (largest >= limit) return largest;
    }
  return largest;
}

constexpr double kTinyLean = 22.5;  // degrees from the neighbour that a tiny patch joins

// On a noisy face thousands of specks stand beside one plane: their own triangles tell enough, without a look
// at all those of the plane.
bool JoinPlaneWithinNoise(SegmentationRun& run, int id) {
  constexpr double kMuchLarger = 20;
  if (run.lengths.noise == 0) return false;
  const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
  const VRKRawCollint facets = patch.GetElements();
  for (const int next : run.segments.GetPatchNeighbors(id)) {
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
    if (!other.IsFlat() || EstimateAreaOfPatch(run, other) < kMuchLarger * EstimateAreaOfPatch(run, patch))
      continue;
    const bool isAlong = std::all_of(facets.begin(), facets.end(), [&](int facet) {
      return FoldedAngle(run._FacetNormals[facet], GetAxis(other._Form)) < kTinyLean;
    });
    if (!isAlong || !IsOnForm(run, facets, other)) continue;
    run.segments.AbsorbPatch(next, id);
    return true;
  }
  return false;
}

// The neighbour to which the normals agree best.
void JoinNeighbour(SegmentationRun& run, int id, std::unordered_map<int, DistinctNormals>& ofLarge) {
  constexpr double kSameFrame = 45;  // degrees
  constexpr int kLarge = 1000;       // triangles: thousands of small faces may stand on such a patch
  const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
  const VRKRawCollint facets = patch.GetElements();
  const double area = EstimateAreaOfPatch(run, patch);
  const bool isTiny = area < run._AreaPercent / 10;
  double smallest = isTiny ? kTinyLean : 10;  // degrees
  int best = 0;
  const auto leansAway = [&](int facet) {  // as in most neighbours: seen without a walk over all triangles
    return FoldedAngle(run._FacetNormals[facet], run._FacetNormals[facets[1]]) >= smallest;
  };
  for (const int next : run.segments.GetPatchNeighbors(id)) {
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
    if (!ComparePatches(run, patch, other) || leansAway(other.GetFirstElement())) continue;
    const bool isLarge = other.GetNbElements() > kLarge;
    const double angle = GetLargestAngle(
        run, facets, isLarge ? ofLarge[next].Update(run, next) : other.GetElements(), smallest);
    if (!(angle < smallest)) continue;
    smallest = angle;
    best = next;
  }
  if (best == 0) return;
  const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(best);
  if ((isTiny || area <= EstimateAreaOfPatch(run, other)) && IsOnForm(run, facets, other) &&
      HasSameInertialFrame(run, patch, other, kSameFrame))
    run.segments.AbsorbPatch(best, id);
}

}  // namespace

void MakeExactPlanes(SegmentationRun& run) {
  constexpr double kFlat = 0.01;  // degrees
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
    const VRKRawCollint facets = patch.GetElements();
    if (patch.IsFlat() || !HaveOneNormal(run, facets, kFlat)) continue;
    auto& planar = run.segments.ReplacePatch<VRKPolyPlanarPatch>(id);
    planar._Form = PlaneValues{{}, GetMeanNormal(run, facets)};
    SetMeanPlane(run.mesh, planar);
  }
}

void MergesPlanarPatchs(SegmentationRun& run) {
  const VRKechTimer timer;
  MakeExactPlanes(run);
  MergeParallelNeighbours(run);
  ChainFinder chains(run);
  chains.Run();
  VRKHVMOutput::GetOut() << " CPU Pour Merge Planar Zones = " << timer.GetCPU() / 1000 << "\n";
  Strips strips;
  for (const int id : chains.joined) strips.try_emplace(id);
  std::unordered_map<int, DistinctNormals> normalsOfLarge;
  for (const int id : chains.alone)
    if (run.segments.IsPatchRegistred(id) && !JoinsStrip(run, id, strips) && !JoinPlaneWithinNoise(run, id))
      JoinNeighbour(run, id, normalsOfLarge);
}
