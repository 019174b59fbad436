#include "kernels/folded_angle.h"
#include "kernels/form_measure.h"
#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

namespace {

template <class Step>
void ForEachFlatPatch(const SegmentationRun& run, Step&& step) {
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (run.segments.IsPatchRegistred(id) && run.segments.GetPatch(id)->IsFlat()) step(id);
}

// Two triangles of one plane that look in opposite directions.
bool HasTurnedTriangle(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  constexpr double kComparableArea = 10, kTurned = 89;
  const double smallestArea = 0.001 * run.lengths.unit * run.lengths.unit;
  const auto isLarge = [&](int facet) { return run._FacetAreas[facet] >= smallestArea; };
  for (const int facet : patch.GetElements()) {
    if (!isLarge(facet)) continue;
    for (const int next : VRKTrianglesBeside(run.mesh, facet))
      if (run.segments.GetElementPatch(next) == patch.GetId() && isLarge(next) &&
          GetSizeRatio(run._FacetAreas[facet], run._FacetAreas[next]) <= kComparableArea &&
          run._FacetNormals[facet].AngleTo(run._FacetNormals[next]) >= kTurned)
        return true;
  }
  return false;
}

void RepairNormals(SegmentationRun& run) {
  ForEachFlatPatch(run, [&](int id) {
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
    if (!HasTurnedTriangle(run, patch)) return;
    for (const int facet : patch.GetElements())
      if (VRKMathVector& normal = run._FacetNormals[facet]; Dot(normal, GetAxis(patch._Form)) <= 0)
        normal = -normal;
  });
}

// The patch takes the triangles round it that are parallel to the direction, from patches that are not
// larger; of equal ones the first takes, else they would hand a sliver back and forth for ever. True when
// there were some.
bool TakeParallelTriangles(SegmentationRun& run, int id, const VRKMathVector& direction, double degrees) {
  VRKPolySegmentManager& segments = run.segments;
  const double area = EstimateAreaOfPatch(run, *segments.GetPatch(id));
  VRKMapOfIntToInt isGiver;  // by patch, as it was at the start
  const auto gives = [&](int owner) {
    if (const int* known = isGiver.Find(owner)) return *known != 0;
    const bool isSmaller =
        std::pair(EstimateAreaOfPatch(run, *segments.GetPatch(owner)), -owner) < std::pair(area, -id);
    isGiver.Insert(owner, isSmaller);
    return isSmaller;
  };
  const VRKRawCollint border = BoundaryFacetsOfPatch(run, *segments.GetPatch(id));
  const VRKRawCollint reached = VRKWalkTriangles(run.mesh, border, [&](int next) {
    const int owner = segments.GetElementPatch(next);
    return owner != 0 && owner != id && FoldedAngle(run._FacetNormals[next], direction) < degrees &&
           gives(owner);
  });
  for (int i = border.Size() + 1; i <= reached.Size(); ++i) MoveFacetToPatch(run, reached[i], id);
  return reached.Size() > border.Size();
}

void GrowPlanes(SegmentationRun& run) {
  constexpr double kParallel = 0.5;  // degrees
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    ForEachFlatPatch(run, [&](int id) {
      VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
      const double degrees = patch.IsPlane() ? run.tolerances._AlignExact : kParallel;
      if (!TakeParallelTriangles(run, id, GetMeanNormal(run, patch.GetElements()), degrees)) return;
      SetMeanPlane(run.mesh, patch);
      hasChanged = true;
    });
  }
}

void MakeFlatPatchesPlanar(SegmentationRun& run) {
  constexpr double kParallel = 1, kNearlyAll = 0.95;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const VRKRawCollint facets = run.segments.GetPatch(id)->GetElements();
    const VRKMathVector normal = GetMeanNormal(run, facets);
    const auto nbParallel = std::count_if(facets.begin(), facets.end(), [&](int facet) {
      return FoldedAngle(run._FacetNormals[facet], normal) < kParallel;
    });
    if (static_cast<double>(nbParallel) < kNearlyAll * facets.Size()) continue;
    const bool isFlat = run.segments.GetPatch(id)->IsCurved() ? GetUnevenness(run, facets) <= run.lengths.flat
                                                              : IsNearlyFlat(run, facets);
    if (!isFlat) continue;
    auto& planar = run.segments.ReplacePatch<VRKPolyPlanarPatch>(id);
    planar._Form = PlaneValues{{}, normal};
    planar._SeedId = facets[1];
    SetMeanPlane(run.mesh, planar);
  }
}

// The neighbour continues the plane, though some of its triangles may stand a little askew. The mean
// normal of a low cone tells nothing: it is the axis.
bool ContinuesPlane(const SegmentationRun& run, int id, int next, const VRKMathVector& normal) {
  constexpr double kParallel = 1, kNearlyParallel = 10;
  const VRKRawCollint facets = run.segments.GetPatch(next)->GetElements();
  return FoldedAngle(GetMeanNormal(run, facets), normal) < kParallel &&
         std::all_of(
             facets.begin(), facets.end(),
             [&](int facet) { return FoldedAngle(run._FacetNormals[facet], normal) < kNearlyParallel; }) &&
         GetUnevenness(run, facets) <= run.lengths.flat &&
         AreSmoothlyJoined(run, id, next, kNearlyParallel) &&
         LieInOnePlane(run, *run.segments.GetPatch(id), *run.segments.GetPatch(next));
}

// Noise turns the normals of needles, so that they part the plane they lie in. The vertices still tell: one
// plane holds those of both patches about as closely as each plane holds its own.
bool ShareOnePlane(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch,
                   const VRKPolyGeometric2DPatch& other) {
  constexpr double kNoise = 1.5;
  const double farthest = run.lengths.flat;
  VRKRawCollint facets = other.GetElements();
  if (!other.IsFlat() ||
      GetLargestDistance(patch._Form, GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets))) >
          farthest)
    return false;
  const double own = std::max(GetUnevenness(run, facets), GetUnevenness(run, patch.GetElements()));
  facets.Append(patch.GetElements());
  return GetUnevenness(run, facets) <= std::min(kNoise * own, farthest);
}

void MergeParallelPatches(SegmentationRun& run) {
  for (bool hasMerged = true; hasMerged;) {
    hasMerged = false;
    ForEachFlatPatch(run, [&](int id) {
      VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
      const VRKMathVector normal = GetMeanNormal(run, patch.GetElements());
      const double area = EstimateAreaOfPatch(run, patch);
      bool hasGrown = false;
      for (const int next : run.segments.GetPatchNeighbors(id)) {
        const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
        if (EstimateAreaOfPatch(run, other) > area ||
            !(ContinuesPlane(run, id, next, normal) || ShareOnePlane(run, patch, other)))
          continue;
        run.segments.AbsorbPatch(id, next);
        hasGrown = true;
      }
      if (hasGrown) SetMeanPlane(run.mesh, patch);
      hasMerged = hasMerged || hasGrown;
    });
  }
}

// Planes take triangles of their size that lie in them from curved neighbours. The angle alone would lead a
// plane over every hill that is finely meshed.
void TakeOverBorders(SegmentationRun& run) {
  constexpr double kParallel = 0.1;
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    ForEachFlatPatch(run, [&](int id) {
      VRKRawCollint taken;
      const CanonicForm& plane = run.segments.GetPatch(id)->_Form;
      for (const int next : run.segments.GetPatchNeighbors(id)) {
        if (run.segments.GetPatch(next)->IsFlat()) continue;
        for (const auto& [ofPlane, ofNext] : ComputeNeighboorOfTwoPatchs(run, id, next))
          if (FoldedAngle(run._FacetNormals[ofPlane], run._FacetNormals[ofNext]) < kParallel &&
              CompareTwoFacets(run, ofPlane, ofNext) &&
              GetLargestDistance(plane, run.mesh.GetTrianglePositions(ofNext)) <= run.tolerances._Exact)
            taken.Append(ofNext);
      }
      for (const int facet : taken) MoveFacetToPatch(run, facet, id);
      hasChanged = hasChanged || taken.Size() > 0;
    });
  }
}

}  // namespace

void AnalysePlanarPatches(SegmentationRun& run, bool full) {
  RepairNormals(run);
  if (full) {
    GrowPlanes(run);
    return;
  }
  MakeFlatPatchesPlanar(run);
  MergeParallelPatches(run);
  TakeOverBorders(run);
}
