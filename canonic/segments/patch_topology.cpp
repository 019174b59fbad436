#include "segments/patch_topology.h"

#include "math/box.h"
#include "mesh/facet_geometry.h"

namespace {

int GetPatchAcross(const SegmentationRun& run, int neighbour) {  // 0 on the mesh's border
  return neighbour != 0 ? run.segments.GetElementPatch(neighbour) : 0;
}

void ConnectAcrossSides(SegmentationRun& run, int facet, int patch) {
  for (const int neighbour : run.mesh.GetTriangleNeighbors(facet))
    if (const int other = GetPatchAcross(run, neighbour); other != 0 && other != patch)
      run.segments.ConnectPatchs(patch, other);
}

}  // namespace

void MoveFacetToPatch(SegmentationRun& run, int facet, int patch) {
  if (run.segments.AddElementToPatch(facet, patch) >= 0) ConnectAcrossSides(run, facet, patch);
}

void UpdatePatchNeighborhoodBqv(SegmentationRun& run, int patch) {
  for (const int facet : run.segments.GetPartition().GetSubSetElements(patch))
    ConnectAcrossSides(run, facet, patch);
}

void UpdatePatchTopologyBqv(SegmentationRun& run, int patch) {
  VRKPolyGeometric2DPatch* found = run.segments.GetPatch(patch);
  if (!found) return;
  VRKPolyContour& contour = found->GetContour();
  contour.Clear();
  for (const int facet : found->GetElements()) {
    const std::array<int, 3> corners = run.mesh.GetTriangle(facet);
    const std::array<int, 3> neighbours = run.mesh.GetTriangleNeighbors(facet);
    for (int k = 0; k < 3; ++k)
      contour.AddBar(corners[k], corners[(k + 1) % 3], GetPatchAcross(run, neighbours[k]));
  }
  contour.UpdateLoops();
}

bool VerifNbTriangles(const SegmentationRun& run) {
  int count = 0;
  for (int id = 1; id <= run.segments.GetNbPatchs(); ++id)
    if (const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id)) count += patch->GetNbElements();
  return count == run.mesh.GetNbTriangles();
}

int getEdgeRightTriangle(const VRKIPolyMesh& mesh, int a, int b) {
  VRKRawCollint triangles;
  mesh.GetEdgeTriangles(a, b, triangles);
  for (const int t : triangles) {
    const std::array<int, 3> corners = mesh.GetTriangle(t);
    if (corners[(VRKFacetCorner(corners, a) + 2) % 3] == b) return t;
  }
  return 0;
}

VRKRawCollint BoundaryFacetsOfPatch(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  VRKRawCollint boundary;
  for (const int facet : patch.GetElements()) {
    const std::array<int, 3> neighbours = run.mesh.GetTriangleNeighbors(facet);
    const bool isInner = std::all_of(neighbours.begin(), neighbours.end(),
                                     [&](int n) { return GetPatchAcross(run, n) == patch.GetId(); });
    if (!isInner) boundary.Append(facet);
  }
  return boundary;
}

std::vector<FacingFacets> ComputeNeighboorOfTwoPatchs(const SegmentationRun& run, int p, int q) {
  std::vector<FacingFacets> pairs;
  const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(p);
  if (!patch || !run.segments.GetPatch(q) || p == q) return pairs;
  for (const int facet : patch->GetElements())
    for (const int neighbour : run.mesh.GetTriangleNeighbors(facet))
      if (GetPatchAcross(run, neighbour) == q) pairs.push_back({facet, neighbour});
  return pairs;
}

double EstimateAreaOfPatch(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  double area = 0;
  for (const int facet : patch.GetElements()) area += run._FacetAreas[facet];
  return area;
}

double EstimateDiagonalOfPatch(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  VRKMathBox box;
  for (const int facet : patch.GetElements())
    for (const VRKMathPoint& p : run.mesh.GetTrianglePositions(facet)) box.AddInside(p);
  return box.GetDiagonal();
}
