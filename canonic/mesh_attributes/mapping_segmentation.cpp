/*
 * Segments a mesh into triangle patches, by k-means on a chosen criterion or by cutting it in two.
 * Run copies the mesh into a fresh Result, lets MakePatches fill its patches, installs it and then
 * cleans up in place. This work uses the triangle numbers of the copy: oldTriangles translates the
 * cutting seed on the way in and the triangles on the way out. The getters read the installed
 * Result, which a failed Run leaves as it was.
 */
#include <algorithm>

#include "VRKPolyMappingSegmentation.h"
#include "mesh/mesh_copy.h"
#include "mesh_attributes/cut_in_two.h"
#include "mesh_attributes/element_clustering.h"
#include "mesh_attributes/patch_clean_up.h"
#include "system/output.h"

using Criterion = VRKPolyCriterionForMappingSegmentation;

struct VRKPolyMappingSegmentation::Result {
  VRKPolyPtr<VRKIPolyMesh> mesh;  // private copy without gaps in its numbering
  std::vector<int> oldTriangles;  // by triangle of the copy: its number in the caller's mesh
  std::vector<VRKRawCollint> patches;
  VRKRawCollint smallZones;

  VRKRawCollint InCallersNumbers(const VRKRawCollint& triangles) const {
    VRKRawCollint old;
    old.Reserve(triangles.Size());
    for (const int triangle : triangles) old.Append(oldTriangles[triangle]);
    return old;
  }
};

VRKPolyMappingSegmentation::VRKPolyMappingSegmentation(const VRKIPolyMesh* mesh)
    : _Result(std::make_unique<Result>()) {
  _Settings.mesh = mesh;
}
// Only the settings are copied; the new object has no patches until its own Run.
VRKPolyMappingSegmentation::VRKPolyMappingSegmentation(const VRKPolyMappingSegmentation& other)
    : _Settings(other._Settings), _Result(std::make_unique<Result>()) {}
VRKPolyMappingSegmentation& VRKPolyMappingSegmentation::operator=(const VRKPolyMappingSegmentation& other) {
  _Settings = other._Settings;
  _Result = std::make_unique<Result>();
  return *this;
}
VRKPolyMappingSegmentation::~VRKPolyMappingSegmentation() = default;

void VRKPolyMappingSegmentation::SetKMeansParams(int nbClusters, Criterion criterion) {
  _Settings.nbClusters = nbClusters;
  _Settings.criterion = criterion;
}
void VRKPolyMappingSegmentation::SetFilterSmallZones(int threshold, bool merge) {
  _Settings.filterSmallZones = true;
  _Settings.smallZoneThreshold = threshold;
  _Settings.mergeSmallZones = merge;
}
// The triangle is given in the caller's numbers. Once this is set, Run cuts and no longer looks at
// the criterion.
void VRKPolyMappingSegmentation::SetCuttingPatch(int triangle) {
  _Settings.cutting = true;
  _Settings.cuttingSeed = triangle;
}

HRESULT VRKPolyMappingSegmentation::Run() {
  if (!_Settings.mesh || _Settings.nbClusters < 1) return E_FAIL;
  auto result = std::make_unique<Result>();
  if (!CopyMesh(*result) || MakePatches(*result) < 0) return E_FAIL;
  // Where no cut was possible the earlier patches stay, with the copy of the mesh in whose numbers they are.
  if (!_Settings.cutting || !result->patches.empty()) _Result = std::move(result);
  // There is no mesh when the first run finds no possible cut; the empty result then has nothing
  // to clean up.
  if (_Result->mesh) CleanUpPatches();
  return S_OK;
}

bool VRKPolyMappingSegmentation::CopyMesh(Result& result) const {
  VRKPolyMeshCopyOper copier;
  result.mesh = copier.Run(*_Settings.mesh);
  if (!result.mesh) {
    VRKHVMOutput::GetOut() << " ----------- Error In VRKPolyMeshCopyOper ----------- \n";
    return false;
  }
  // Triangles count from 1, so a 0 fills place 0 and each old number lands at the index of its
  // triangle in the copy.
  result.oldTriangles.assign(1, 0);
  for (const int triangle : result.mesh->GetTriangleIterator())
    result.oldTriangles.push_back(copier.GetOldNumTriangle(triangle));
  return true;
}

static std::vector<int> GetUsedVertices(const VRKIPolyMesh& mesh) {
  std::vector<int> vertices;
  for (const int vertex : mesh.GetVertexIterator())
    if (!mesh.GetFacetNeighborsOfVertex(vertex).empty()) vertices.push_back(vertex);
  return vertices;
}

HRESULT VRKPolyMappingSegmentation::MakePatches(Result& result) {
  const VRKIPolyMesh& mesh = *result.mesh;
  std::vector<VRKRawCollint>& patches = result.patches;
  const int cuttingTriangle = FindCuttingTriangle(result);
  if (cuttingTriangle < 0) {
    VRKHVMOutput::GetOut() << "   Seed Not found on Current Patch =  " << _Settings.cuttingSeed << "\n";
    return E_FAIL;
  }

  const SmoothedNormals normals(mesh);
  if (_Settings.cutting) {
    // Another number of clusters is reported but is not a failure: the new patches stay empty, and
    // Run keeps the earlier ones.
    if (_Settings.nbClusters != 2)
      VRKHVMOutput::GetOut() << " On demande une decoupe en 2 mais _NbClustering != 2 \n";
    else
      patches = CuttingOnePatch(mesh, normals, cuttingTriangle);
    return S_OK;
  }

  // Normals are clustered by triangle, the other criteria by vertex. The number of elements has to
  // follow that choice, since the seeds are places among these elements.
  const bool byTriangles = _Settings.criterion == Criterion::NORMALS;
  const std::vector<int> vertices = byTriangles ? std::vector<int>() : GetUsedVertices(mesh);
  const int nbElements = byTriangles ? mesh.GetNbTriangles() : static_cast<int>(vertices.size());
  // Refers to _Random instead of copying it, so each draw moves the generator on and a repeated
  // run can start elsewhere.
  const ClusterStarts starts{_Settings.nbClusters, SearchSeeds(nbElements), _Random};
  switch (_Settings.criterion) {
    case Criterion::NORMALS:
      patches = ClusterByNormals(mesh, normals, starts, _Settings.angle);
      return S_OK;
    case Criterion::VORONOI:
      patches = ClusterByPositions(mesh, vertices, starts);
      return S_OK;
    case Criterion::CURVATURES:
      patches = ClusterByCurvature(mesh, vertices, starts);
      return S_OK;
  }
  return E_FAIL;
}

void VRKPolyMappingSegmentation::CleanUpPatches() {
  const VRKIPolyMesh& mesh = *_Result->mesh;
  std::vector<VRKRawCollint>& patches = _Result->patches;
  // Splitting comes first, so that the threshold for small zones is applied to the separate parts
  // and not to the patches before the split.
  if (_Settings.split) SplitInConnectedParts(mesh, patches);
  if (!_Settings.filterSmallZones) return;
  _Result->smallZones = TakeSmallZones(_Settings.smallZoneThreshold, patches);
  if (_Settings.mergeSmallZones)
    _Result->smallZones = MergeSmallZones(mesh, SmoothedNormals(mesh), _Result->smallZones, patches);
}

// The triangle of the copy through which the cut passes: 0 = none is imposed, −1 = the mesh does not have it.
int VRKPolyMappingSegmentation::FindCuttingTriangle(const Result& result) const {
  if (!_Settings.cutting || _Settings.cuttingSeed == 0) return 0;
  const auto& old = result.oldTriangles;
  // Starts after the filler at place 0. With oldTriangles {0, 4, 7, 9} and seed 7 the answer is 2,
  // the number in the copy.
  const auto found = std::find(old.begin() + 1, old.end(), _Settings.cuttingSeed);
  return found == old.end() ? -1 : static_cast<int>(found - old.begin());
}

// Evenly spaced elements, from 0, at which the clusters start; none when they are to be drawn.
std::vector<int> VRKPolyMappingSegmentation::SearchSeeds(int nbElements) {
  const int nbClusters = _Settings.nbClusters;
  // Read before the flag may change, so a first run with one cluster still starts at element 0 and
  // only the runs after it draw.
  const bool isRandom = _Settings.randomInitialCentroids;
  // Fewer than two seeds do not tell clusters apart: later runs draw theirs.
  if (nbElements == 0 || nbClusters < 2) _Settings.randomInitialCentroids = true;
  if (nbElements == 0 || isRandom) return {};

  std::vector<int> seeds;
  // Rounding down keeps the last seed in range: 10 elements and 3 clusters give step 3 and the
  // seeds 0, 3 and 6.
  const int step = nbElements / nbClusters;
  for (int i = 0; i < nbClusters; ++i) seeds.push_back(i * step);
  return seeds;
}

int VRKPolyMappingSegmentation::GetNbPatchesResult() const {
  return static_cast<int>(_Result->patches.size());
}

void VRKPolyMappingSegmentation::GetPatch(int patch, VRKRawCollint& triangles) const {
  // Patches are numbered from 1 here; a number outside the range gives an empty list.
  const bool exists = patch >= 1 && patch <= GetNbPatchesResult();
  triangles = exists ? _Result->InCallersNumbers(_Result->patches[patch - 1]) : VRKRawCollint();
}

void VRKPolyMappingSegmentation::GetSmallZones(VRKRawCollint& triangles) const {
  triangles = _Result->InCallersNumbers(_Result->smallZones);
}
