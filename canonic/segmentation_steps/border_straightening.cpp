/*
 * Straightens ragged stretches of a patch's border by trading triangles with the neighbour there.
 * PatchsCleaner_Step2 takes the border's runs, GetStraightWay looks for a shorter line between the
 * ends of a ragged one, and FollowWay moves what lies between the two. Moves can cut off single
 * triangles or whole pieces, so the touched patches are tidied afterwards. The runs are read once,
 * before the first move, so FollowWay has to ask for the present owner of the triangles beside the
 * way.
 */
#include "mesh/mesh_copy.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/geodesic.h"
#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/border_runs.h"
#include "segmentation_steps/cleaning.h"
#include "segmentation_steps/steps.h"
#include "segmentation_steps/walls.h"
#include "segments/patch_topology.h"
#include "system/output.h"

namespace {

// Between two patches; short runs count as ragged.
bool IsRagged(const SegmentationRun& run, const BorderRun& border) {
  constexpr int kShort = 4;
  if (border.neighbour == 0) return false;
  const TurnsOfRun turns = GetTurns(run, border);
  // Four or five vertices give no turn or a single one, which equals its own mean, so such runs
  // are not ragged. With six, turns of 0 and 60 degrees lie 30 from their mean and are.
  return border.vertices.Size() < kShort || (!turns.IsEmpty() && !turns.AreEven());
}

// The shortest way between the run's ends over the triangles at its vertices. Empty when there is none, or
// when it has little in common with the run.
VRKRawCollint GetStraightWay(const SegmentationRun& run, int patch, const BorderRun& border) {
  constexpr double kLeastInCommon = 0.25;
  VRKRawCollint beside;
  // Triangles of third patches stay out, so the way cannot lead through them.
  for (const int vertex : border.vertices)
    for (const int facet : run.mesh.GetFacetNeighborsOfVertex(vertex))
      if (const int owner = run.segments.GetElementPatch(facet); owner == patch || owner == border.neighbour)
        beside.Append(facet);
  beside.RemoveDuplicates();
  VRKPolyMeshCopyOper copier;
  const VRKPolyPtr<VRKIPolyMesh> mesh = copier.Run(run.mesh, beside);
  if (!mesh) return {};
  VRKPolyMeshGeodesicOperator geodesic(*mesh);
  // The copy numbers its vertices anew: the ends are translated into it, and the way is translated
  // back below.
  geodesic.SetStartExtremity(copier.GetNewVertex(border.vertices[1]));
  geodesic.SetEndExtremity(copier.GetNewVertex(border.vertices[border.vertices.Size()]));
  if (geodesic.Run() != 0) {
    VRKHVMOutput::GetOut() << " Attention Error dans GeodesicOper ++++++++++++++++++++++ \n";
    return {};
  }
  VRKRawCollint way;
  geodesic.GetShortestPath(way);
  for (int& vertex : way) vertex = copier.GetOldVertex(vertex);
  const int nbCommon = VRKRawCollint::Intersection(way, border.vertices).Size();
  // A single edge is refused. A way of 12 vertices needs 3 that also belong to the run.
  return way.Size() > 2 && nbCommon >= kLeastInCommon * way.Size() ? way : VRKRawCollint();
}

// What lies between the old border and the way changes its patch.
void FollowWay(SegmentationRun& run, int patch, int neighbour, const VRKRawCollint& way) {
  Walls walls;
  walls.Add(way);
  const auto moveRegion = [&](int facet, int from, int to) {
    if (facet == 0 || run.segments.GetElementPatch(facet) != from) return;
    const VRKRawCollint region = walls.Walk(run, facet);
    // A region of more than half the patch is its main body, not a strip beside the way: of 100
    // triangles, 50 may move but 51 stay.
    if (2 * region.Size() > run.segments.GetPatch(from)->GetNbElements()) return;  // nothing lies between
    for (const int moved : region) MoveFacetToPatch(run, moved, to);
  };
  // As in the run, the patch belongs on the left: its triangles on the right go to the neighbour,
  // and the neighbour's on the left come to it.
  for (int i = 2; i <= way.Size(); ++i) {
    moveRegion(getEdgeRightTriangle(run.mesh, way[i - 1], way[i]), patch, neighbour);
    moveRegion(getEdgeRightTriangle(run.mesh, way[i], way[i - 1]), neighbour, patch);
  }
}

// Pieces that are cut off join a patch beside them; the largest one stays.
void GiveLoosePieces(SegmentationRun& run, int id) {
  const std::vector<VRKRawCollint> pieces = GetPieces(run, run.segments.GetPatch(id)->GetElements());
  if (pieces.size() < 2) return;
  // Largest by area, not by number of triangles.
  const auto largest = std::max_element(pieces.begin(), pieces.end(), [&](const auto& a, const auto& b) {
    return GetArea(run, a) < GetArea(run, b);
  });
  for (const VRKRawCollint& piece : pieces) {
    if (&piece == &*largest) continue;
    int taker = 0;
    // The first other patch met takes the whole piece. Triangles of no patch leave taker at 0, so
    // the search goes on past them.
    for (const int facet : piece)
      for (const int next : VRKTrianglesBeside(run.mesh, facet))
        if (const int owner = run.segments.GetElementPatch(next); taker == 0 && owner != id) taker = owner;
    if (taker == 0) continue;
    for (const int facet : piece) MoveFacetToPatch(run, facet, taker);
  }
}

}  // namespace

void PatchsCleaner_Step2(SegmentationRun& run, int id) {
  const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
  if (!patch || patch->GetNbElements() == 0) return;
  // The patch itself is tidied even if none of its runs was ragged.
  VRKRawCollint touched{id};
  for (const BorderRun& border : GetBorderRuns(run, id)) {
    if (!IsRagged(run, border)) continue;
    const VRKRawCollint way = GetStraightWay(run, id, border);
    if (way.Size() == 0) continue;
    FollowWay(run, id, border.neighbour, way);
    touched.Append(border.neighbour);
  }
  touched.RemoveDuplicates();
  for (const int changed : touched) {
    for (const auto& [facet, by] :
         GetEnclosedFacets(run, changed, run.segments.GetPartition().GetSubSetElements(changed)))
      MoveFacetToPatch(run, facet, by);
    GiveLoosePieces(run, changed);
  }
}
