#include "kernels/folded_angle.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/free_surface_passes.h"
#include "segmentation_steps/steps.h"
#include "segmentation_steps/sub_zones.h"
#include "segments/patch_comparison.h"
#include "segments/patch_shape.h"
#include "segments/patch_topology.h"

namespace {

constexpr double kMost = 90;  // percent

struct DominantShape {
  int shape = 0;  // class of QuadricCurvature
  double share = 0;
};

DominantShape GetDominantShape(const std::vector<QuadricCurvature>& curvatures) {
  DominantShape dominant;
  for (int shape = 1; shape <= 9; ++shape) {
    const double share = GetShare(curvatures, [&](const QuadricCurvature& c) { return c.shape == shape; });
    if (share > dominant.share) dominant = {shape, share};
  }
  return dominant;
}

// The mean plane of a patch that takes in one neighbour after the other, thousands of them on a noisy face:
// found anew once enough triangles have come.
class GrowingPlane {
 public:
  GrowingPlane(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch)
      : m_Run(run), m_Patch(patch) {}

  const std::optional<VRKMathPlane>& Get() {
    const int count = m_Patch.GetNbElements();
    if (!HardlyChanges(m_Count, count - m_Count)) {
      m_Plane = GetMeanPlane(m_Run.mesh, m_Patch.GetElements(), {});
      m_Count = count;
    }
    return m_Plane;
  }

 private:
  const SegmentationRun& m_Run;
  const VRKPolyGeometric2DPatch& m_Patch;
  std::optional<VRKMathPlane> m_Plane;
  int m_Count = 0;  // of triangles when it was found
};

bool ContinuesShape(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch, GrowingPlane& plane,
                    const VRKPolyGeometric2DPatch& other, int shape) {
  constexpr double kSmooth = 30, kSameFrame = 10;
  // The much larger one takes the other in when its turn comes. Else each speck beside it would measure it.
  if (HardlyChanges(other.GetNbElements(), patch.GetNbElements())) return false;
  if (!ComparePatches(run, patch, other) || !AdvancedComparePatches(run, patch, other) ||
      !AreSmoothlyJoined(run, patch.GetId(), other.GetId(), kSmooth))
    return false;
  const auto ofOther = GetMeanPlane(run.mesh, other.GetElements(), {});
  if (!ofOther || !plane.Get() || !HaveCommonDirection(*plane.Get(), *ofOther, kSameFrame)) return false;
  if (HardlyChanges(patch.GetNbElements(), other.GetNbElements())) return true;
  VRKRawCollint facets = patch.GetElements();
  facets.Append(other.GetElements());
  const std::vector<QuadricCurvature> curvatures = ComputeCurvatures(PatchShape(run, facets));
  return !curvatures.empty() &&
         GetShare(curvatures, [&](const QuadricCurvature& c) { return c.shape == shape; }) > kMost;
}

}  // namespace

void MergesFreeSurfPatchs(SegmentationRun& run) {
  RepeatOnFreeSurfaces(run, [&](VRKPolyFreeSurfPatch& patch) {
    const std::vector<QuadricCurvature> curvatures = ComputeCurvatures(PatchShape(run, patch.GetElements()));
    if (curvatures.empty()) return false;
    const DominantShape dominant = GetDominantShape(curvatures);
    if (dominant.share < kMost) return false;
    bool hasMerged = false;
    GrowingPlane plane(run, patch);
    for (const int next : run.segments.GetPatchNeighbors(patch.GetId())) {
      const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
      if (!other.IsFreeSurf() || !ContinuesShape(run, patch, plane, other, dominant.shape)) continue;
      AbsorbIntoFreeSurf(run, patch, next);
      hasMerged = true;
    }
    return hasMerged;
  });
}

namespace {

// The first patch takes triangles of the second, ring by ring, while normals turn by less than the angle.
// True when any moved.
bool MergesTwoFreeSurf(SegmentationRun& run, int first, int second, double degrees) {
  const VRKPolyGeometric2DPatch& taker = *run.segments.GetPatch(first);
  const int nbOld = taker.GetNbElements();
  const VRKRawCollint reached = VRKWalkTriangles(run.mesh, taker.GetElements(), [&](int from, int next) {
    return run.segments.GetElementPatch(next) == second &&
           FoldedAngle(run._FacetNormals[from], run._FacetNormals[next]) < degrees;
  });
  for (int i = nbOld + 1; i <= reached.Size(); ++i) MoveFacetToPatch(run, reached[i], first);
  return reached.Size() > nbOld;
}

}  // namespace

void MergeTouchingFreeSurfs(SegmentationRun& run) {
  constexpr double kLongBorder = 1.0 / 50, kSmooth = 30;
  RepeatOnFreeSurfaces(run, [&](VRKPolyFreeSurfPatch& patch) {
    const int id = patch.GetId();
    const double area = EstimateAreaOfPatch(run, patch);
    const double fewest = kLongBorder * BoundaryFacetsOfPatch(run, patch).Size();
    bool hasMerged = false;
    for (const int next : run.segments.GetPatchNeighbors(id)) {
      const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
      if (!other.IsFreeSurf() || EstimateAreaOfPatch(run, other) > area ||
          !ComparePatches(run, patch, other) ||
          static_cast<double>(ComputeNeighboorOfTwoPatchs(run, next, id).size()) < fewest ||
          !MergesTwoFreeSurf(run, id, next, kSmooth))
        continue;
      hasMerged = true;
      if (other.GetNbElements() == 0) AbsorbIntoFreeSurf(run, patch, next);
    }
    return hasMerged;
  });
}

namespace {

constexpr double kNearlyFlat = 15;  // degrees across the border

// The only curved patch that surrounds a small plane, when it is a free surface; 0 without one.
int GetSurroundingFreeSurf(const SegmentationRun& run, const VRKPolyGeometric2DPatch& plane) {
  constexpr double kMuchLarger = 10;
  const double area = EstimateAreaOfPatch(run, plane);
  int found = 0;
  for (const int next : run.segments.GetPatchNeighbors(plane.GetId())) {
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
    if (other.IsPlane() || other.IsPlanar() || EstimateAreaOfPatch(run, other) < kMuchLarger * area ||
        !AreSmoothlyJoined(run, plane.GetId(), next, kNearlyFlat))
      continue;
    if (found != 0) return 0;
    found = next;
  }
  return found != 0 && run.segments.GetPatch(found)->IsFreeSurf() ? found : 0;
}

// The free surface that is a patch's only neighbour, is not smaller and goes on smoothly; 0 without one.
int GetEnclosingFreeSurf(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  const VRKRawCollint neighbours = run.segments.GetPatchNeighbors(patch.GetId());
  if (neighbours.Size() != 1) return 0;
  const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(neighbours[1]);
  return other.IsFreeSurf() && EstimateAreaOfPatch(run, other) >= EstimateAreaOfPatch(run, patch) &&
                 AreSmoothlyJoined(run, patch.GetId(), other.GetId(), kNearlyFlat)
             ? other.GetId()
             : 0;
}

}  // namespace

void LastMergeOfFreeSurf(SegmentationRun& run) {
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
    if ((!patch.IsPlane() && !patch.IsPlanar()) || EstimateAreaOfPatch(run, patch) > run._AreaPercent / 10)
      continue;
    if (const int surface = GetSurroundingFreeSurf(run, patch)) run.segments.AbsorbPatch(surface, id);
  }
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    if (!run.segments.IsPatchRegistred(id)) continue;
    if (const int surface = GetEnclosingFreeSurf(run, *run.segments.GetPatch(id)))
      run.segments.AbsorbPatch(surface, id);
  }
}
