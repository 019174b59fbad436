/*
 * Merges small free surfaces with smaller neighbours that continue them, then looks for forms on
 * the result. A merge needs similar patches, similar mean normals, a smooth joint and a union that
 * bends one way. AnalyseAllPatches repeats this over the free surfaces before it starts the
 * detection, which thus sees the merged patches.
 */
#include "kernels/folded_angle.h"
#include "segmentation_steps/free_surface_passes.h"
#include "segmentation_steps/steps.h"
#include "segmentation_steps/sub_zones.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_shape.h"
#include "segments/patch_topology.h"

namespace {

// Both curvatures have one sign, or are 0, nearly everywhere.
bool BendsOneWay(const SegmentationRun& run, const std::vector<QuadricCurvature>& curvatures) {
  constexpr double kMost = 90;
  const double flat = run.lengths.GetMeanCurvature(1e-4), saddleless = run.lengths.GetGaussianCurvature(1e-4);
  std::array<int, 9> counts{};
  // Each pair of signs has its own place from 0 to 8: positive mean and Gaussian curvature give 3
  // - 1 + 4 = 6. Entries of shape 0 are not counted here but do count in the total below, so they
  // lower the share. An empty list gives false.
  for (const QuadricCurvature& c : curvatures)
    if (c.shape != 0)
      ++counts[static_cast<std::size_t>(3 * sgn(c.mean, flat) - sgn(c.gaussian, saddleless) + 4)];
  return 100.0 * *std::max_element(counts.begin(), counts.end()) >
         kMost * static_cast<double>(curvatures.size());
}

bool Continues(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch, const VRKMathVector& normal,
               const VRKPolyGeometric2DPatch& other) {
  constexpr double kSameSide = 30, kSmooth = 15;  // degrees
  const VRKRawCollint facets = other.GetElements();
  if (!ComparePatches(run, patch, other) || !(FoldedAngle(normal, GetMeanNormal(run, facets)) < kSameSide) ||
      !AreSmoothlyJoined(run, patch.GetId(), other.GetId(), kSmooth))
    return false;
  // Curvature is judged on both patches together, since two that each bend one way may bend
  // against each other.
  VRKRawCollint all = patch.GetElements();
  all.Append(facets);
  return BendsOneWay(run, ComputeCurvatures(PatchShape(run, all)));
}

bool AbsorbSmallerNeighbours(SegmentationRun& run, VRKPolyFreeSurfPatch& patch, double small) {
  const double area = EstimateAreaOfPatch(run, patch);
  if (area > small) return false;
  // Area and normal are taken once, so every neighbour is compared with the patch as it was before
  // this call merged anything.
  const VRKMathVector normal = GetMeanNormal(run, patch.GetElements());
  bool hasMerged = false;
  for (const int next : run.segments.GetPatchNeighbors(patch.GetId())) {
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
    if (EstimateAreaOfPatch(run, other) > area || !Continues(run, patch, normal, other)) continue;
    AbsorbIntoFreeSurf(run, patch, next);
    hasMerged = true;
  }
  return hasMerged;
}

}  // namespace

void AnalyseAllPatches(SegmentationRun& run) {
  constexpr double kSmallest = 0.1, kAreaRatio = 16;
  RepeatOnFreeSurfaces(run, [&](VRKPolyFreeSurfPatch& patch) {
    return AbsorbSmallerNeighbours(run, patch, kSmallest * run._AreaPercent);
  });
  // Set before the detection starts, and left set afterwards.
  run._TorusOnFreeSurf = true;
  NewMethodForDetectCanonicsForms(run, kAreaRatio);
  RemoveIsolateTriangles(run);
}
