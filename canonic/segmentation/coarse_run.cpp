#include "segmentation/coarse_run.h"

#include "kernels/form_measure.h"
#include "kernels/median.h"
#include "mesh_tools/facet_sets.h"
#include "segmentation/coarse_mesh.h"
#include "segmentation/faces_on_mesh.h"
#include "segmentation/merge_stages.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/typical_edge.h"
#include "system/parallel.h"

namespace {

// Of the coarse mesh; 0 where the mesh itself is steady: its triangles are much larger than the noise. The
// wider the cells, the less noise is left in their means: the ratio grows with the square of the width.
double GetSpacing(const SegmentationRun& run) {
  constexpr double kSteady = 9, kVerySteady = 16;  // edges, of the noise
  const double noise = run.lengths.noise;
  if (noise == 0) return 0;
  const double edge = GetTypicalEdge(run.mesh);
  return edge <= kSteady * noise ? std::max(std::sqrt(kVerySteady * edge * noise), 1.5 * edge) : 0;
}

// The faces of the coarse mesh.
class CoarseFaces {
 public:
  CoarseFaces(const SegmentationRun& run, const CoarseMesh& mesh, std::vector<int> patches)
      : m_Run(run), m_Mesh(mesh), m_Patches(std::move(patches)) {}

  // Of those round the triangle, the one on whose form it lies most closely; 0 without any.
  int GetPatch(int facet) const {
    VRKRawCollint candidates;
    for (const int vertex : m_Run.mesh.GetTriangle(facet))
      for (const int t : m_Mesh.GetMesh().GetFacetNeighborsOfVertex(m_Mesh.GetVertex(vertex)))
        if (const int patch = m_Patches[t]; patch != 0 && candidates.Locate(patch) == 0)
          candidates.Append(patch);
    int nearest = 0;
    double smallest = VRKMathInfinite;
    for (const int patch : candidates) {
      const double distance =
          candidates.Size() == 1 ? 0 : GetDistance(facet, *m_Run.segments.GetPatch(patch));
      if (nearest != 0 && distance >= smallest) continue;
      nearest = patch;
      smallest = distance;
    }
    return nearest;
  }

 private:
  double GetDistance(int facet, const VRKPolyGeometric2DPatch& patch) const {
    return IsNothing(patch._Form) ? m_Run.lengths.noise
                                  : GetLargestDistance(patch._Form, m_Run.mesh.GetTrianglePositions(facet));
  }

  const SegmentationRun& m_Run;
  const CoarseMesh& m_Mesh;
  const std::vector<int> m_Patches;  // by coarse triangle
};

void GiveTrianglesToFaces(SegmentationRun& run, const CoarseFaces& faces) {
  std::vector<int> patches(static_cast<std::size_t>(run.mesh.GetNbTriangles()) + 1);
  VRKParallelFor(1, run.mesh.GetNbTriangles() + 1,
                 [&](int facet) { patches[facet] = faces.GetPatch(facet); });
  // What is too small for the coarse mesh stands alone.
  const int rest = run.segments.AddFreeSurfPatch().GetId();
  for (const int facet : run.mesh.GetTriangleIterator())
    run.segments.AddElementToPatch(facet, patches[facet] != 0 ? patches[facet] : rest);
  run.segments.RemoveMergedPatchs();
  run.segments.ConnectAdjacentPatchs();
}

// The vertices of a coarse mesh lie a little outside of round faces.
void FitForms(SegmentationRun& run) {
  const VRKRawCollint patches = run.segments.GetPartition().GetSubSets();
  VRKParallelFor(1, patches.Size() + 1, [&](int i) {
    VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(patches[i]);
    SetMeanPlane(run.mesh, patch);
    if (!patch.IsCurved()) return;
    const std::vector<VRKMathPoint> points =
        GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, patch.GetElements()));
    const auto fit = FitAnew(patch._Form, points);
    const double most = GetLargestDistance(patch._Form, points) + run.lengths.noise / 10;
    if (fit && GetLargestDistance(*fit, points) <= most) patch._Form = *fit;
  });
}

}  // namespace

bool SegmentOnCoarseMesh(SegmentationRun& run) {
  constexpr int kFewest = 3000;  // coarse triangles; fewer lose small faces that the mesh itself still shows
  if (run.mesh.GetNbTriangles() < kFewest) return false;
  const double spacing = GetSpacing(run);
  if (spacing == 0) return false;
  const CoarseMesh coarse(run.mesh, spacing);
  if (coarse.GetMesh().GetNbTriangles() < kFewest) return false;
  auto patches = FindFacesOnMesh(run, coarse.GetMesh());
  if (!patches) return false;
  GiveTrianglesToFaces(run, {run, coarse, std::move(*patches)});
  PrepareMergeStages(run);
  JoinSpecks(run);
  AnalyseConnexity(run);
  JoinSpecks(run);  // that were parts of other patches till now
  PatchsBorderCleaner(run);
  FitForms(run);
  run.segments.RemoveMergedPatchs();
  return true;
}
