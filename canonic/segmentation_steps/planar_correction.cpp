#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

namespace {

bool IsOnPlane(const SegmentationRun& run, int facet, const VRKMathPlane& plane) {
  const std::array<VRKMathPoint, 3> points = run.mesh.GetTrianglePositions(facet);
  return std::all_of(points.begin(), points.end(),
                     [&](const VRKMathPoint& p) { return plane.DistanceTo(p) <= run.lengths.flat; });
}

// Nearly all vertices lie on the plane; of a few, all.
bool AreVerticesOnPlane(const SegmentationRun& run, std::span<const VRKMathPoint> points,
                        const VRKMathPlane& plane) {
  constexpr std::size_t kFew = 10;
  const auto nbNear = std::count_if(points.begin(), points.end(), [&](const VRKMathPoint& p) {
    return plane.DistanceTo(p) <= run.lengths.flat;
  });
  return 100.0 * static_cast<double>(nbNear) >=
         (points.size() > kFew ? 95.0 : 100.0) * static_cast<double>(points.size());
}

// Judged by one triangle, a face would fall apart over one vertex off by a micrometre.
bool IsFlatOnAverage(const SegmentationRun& run, const VRKRawCollint& facets,
                     std::span<const VRKMathPoint> points) {
  const auto mean = GetMeanPlane(run.mesh, facets, {});
  return mean && std::all_of(points.begin(), points.end(),
                             [&](const VRKMathPoint& p) { return mean->DistanceTo(p) <= run.lengths.flat; });
}

int GetLargestFacet(const SegmentationRun& run, const VRKRawCollint& facets) {  // 0 when none has an area
  int largest = 0;
  for (const int facet : facets)
    if (run._FacetAreas[facet] > (largest != 0 ? run._FacetAreas[largest] : 0)) largest = facet;
  return largest;
}

// That of the largest triangle. Noise turns single triangles: there it is the mean plane of those that lie on
// it.
VRKMathPlane GetMainPlane(const SegmentationRun& run, const VRKRawCollint& facets, int largest) {
  constexpr int kRounds = 5;
  VRKMathPlane plane(run._FacetCenters[largest], run._FacetNormals[largest]);
  if (run.lengths.noise == 0) return plane;
  if (const auto mean = GetMeanPlane(run.mesh, facets, {})) plane = *mean;
  for (int round = 0; round < kRounds; ++round) {
    VRKRawCollint on;
    for (const int facet : facets)
      if (IsOnPlane(run, facet, plane)) on.Append(facet);
    const auto mean = GetMeanPlane(run.mesh, on, {});
    if (!mean) break;
    plane = *mean;
  }
  return plane;
}

bool HasInnerVertex(const SegmentationRun& run, int id, const VRKRawCollint& facets) {
  const VRKRawCollint vertices = GetVerticesOfFacets(run.mesh, facets);
  return std::any_of(vertices.begin(), vertices.end(), [&](int vertex) {
    const auto& around = run.mesh.GetFacetNeighborsOfVertex(vertex);
    return std::all_of(around.begin(), around.end(), [&](int facet) {
      const std::array<int, 3> neighbours = run.mesh.GetTriangleNeighbors(facet);
      return run.segments.GetElementPatch(facet) == id &&
             std::find(neighbours.begin(), neighbours.end(), 0) == neighbours.end();
    });
  });
}

// When the plane holds most of the patch, the rest leaves it; else the whole patch is no plane.
void FreeTrianglesOffPlane(SegmentationRun& run, int id, const VRKRawCollint& facets,
                           const VRKMathPlane& plane) {
  VRKRawCollint off;
  double areaOn = 0, area = 0;
  for (const int facet : facets) {
    const bool isOn = IsOnPlane(run, facet, plane);
    area += run._FacetAreas[facet];
    if (isOn)
      areaOn += run._FacetAreas[facet];
    else
      off.Append(facet);
  }
  if (areaOn <= area / 2) {
    run.segments.ReplacePatch<VRKPolyFreeSurfPatch>(id);
    return;
  }
  const int added = run.segments.AddFreeSurfPatch().GetId();
  for (const int facet : off) MoveFacetToPatch(run, facet, added);
}

// The seed and the triangles of its patch that are connected with it on the plane become a patch.
int PropagateFacetPlane(SegmentationRun& run, int seed, const VRKMathPlane& plane) {
  const int owner = run.segments.GetElementPatch(seed);
  const VRKRawCollint taken = VRKWalkTriangles(run.mesh, {seed}, [&](int next) {
    return run.segments.GetElementPatch(next) == owner && IsOnPlane(run, next, plane);
  });
  VRKPolyPlanarPatch& planar = run.segments.AddPlanarPatch();
  planar._Form = PlaneValues{{}, GetMeanNormal(run, taken)};
  for (const int facet : taken) MoveFacetToPatch(run, facet, planar.GetId());
  return planar.GetId();
}

// A strip is cut into planes. Any wider patch is no plane where it bends.
void CorrectPlane(SegmentationRun& run, int id) {
  for (bool isFirst = true;; isFirst = false) {
    const VRKRawCollint facets = run.segments.GetPatch(id)->GetElements();
    const int seed = GetLargestFacet(run, facets);
    if (seed == 0) return;
    const VRKMathPlane plane = GetMainPlane(run, facets, seed);
    const std::vector<VRKMathPoint> points = GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets));
    if (AreVerticesOnPlane(run, points, plane)) return;
    if (isFirst && IsFlatOnAverage(run, facets, points)) return;
    if (isFirst && HasInnerVertex(run, id, facets)) {
      FreeTrianglesOffPlane(run, id, facets, plane);
      return;
    }
    PropagateFacetPlane(run, seed, plane);
  }
}

}  // namespace

void CorrectionPlanarSurf(SegmentationRun& run) {
  const int nbOld = run.segments.GetNbPatchs();
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (run.segments.GetPatch(id)->IsFlat()) CorrectPlane(run, id);
  for (int id = nbOld + 1, last = run.segments.GetNbPatchs(); id <= last; ++id)
    AnalyseConnexityOfPatch(run, id, true);
  for (const int id : run.segments.GetPartition().GetSubSets())
    SetMeanPlane(run.mesh, *run.segments.GetPatch(id));
}
