#pragma once

#include <memory>
#include <random>
#include <vector>

#include "../host/mesh/mesh.h"

// What the elements of a mesh are clustered by.
enum class VRKPolyCriterionForMappingSegmentation { NORMALS = 0, VORONOI = 1, CURVATURES = 2 };

// Cuts a mesh into patches by k-means on triangle normals, vertex positions or vertex curvature; then, on
// request, splits patches into their connected parts and sets small ones aside or merges them into a
// neighbour. It can also cut a mesh in two halves that are as flat as possible. The caller's mesh is only
// read.
//
//   VRKPolyMappingSegmentation segmentation(&mesh);
//   segmentation.SetKMeansParams(6, VRKPolyCriterionForMappingSegmentation::NORMALS);
//   if (segmentation.Run() >= 0)
//     for (int i = 1; i <= segmentation.GetNbPatchesResult(); ++i) segmentation.GetPatch(i, triangles);
//
// With VORONOI and CURVATURES a triangle on the border between clusters lies in each of them.
class VRK_EXPORT VRKPolyMappingSegmentation {
 public:
  explicit VRKPolyMappingSegmentation(const VRKIPolyMesh* mesh);  // borrowed; Run fails without one
  // A copy has the settings and the mesh, and no results.
  VRKPolyMappingSegmentation(const VRKPolyMappingSegmentation& other);
  VRKPolyMappingSegmentation& operator=(const VRKPolyMappingSegmentation& other);
  virtual ~VRKPolyMappingSegmentation();

  void SetKMeansParams(int nbClusters,
                       VRKPolyCriterionForMappingSegmentation criterion);  // 25 and NORMALS at first
  // With two clusters by normals: they become one patch when their mean normals differ by less than this, or
  // by nearly half a turn. Degrees, 30 at first.
  void SetAngle(double degrees) { _Settings.angle = degrees; }
  // Start from elements drawn at random, as at first, or evenly spaced ones. A run that finds fewer than two
  // evenly spaced elements switches the draw on again.
  void SetRandomInitCentroid(bool random) { _Settings.randomInitialCentroids = random; }
  void SetSplitOption(bool split) { _Settings.split = split; }
  // Patches of fewer triangles than the threshold are small zones; stays on.
  void SetFilterSmallZones(int threshold, bool merge);
  // Cut in two, through this triangle or, for 0, through the middle. Stays on. Set two clusters as well: with
  // any other number Run cuts nothing and keeps the earlier patches.
  void SetCuttingPatch(int triangle);

  HRESULT Run();
  int GetNbPatchesResult() const;
  void GetPatch(int patch, VRKRawCollint& triangles) const;  // patch from 1; empty for any other
  void GetSmallZones(VRKRawCollint& triangles) const;

 private:
  struct Settings {
    const VRKIPolyMesh* mesh = nullptr;
    int nbClusters = 25;
    VRKPolyCriterionForMappingSegmentation criterion = VRKPolyCriterionForMappingSegmentation::NORMALS;
    double angle = 30;
    bool randomInitialCentroids = true;
    bool split = false;
    bool filterSmallZones = false, mergeSmallZones = false;
    int smallZoneThreshold = 1;
    bool cutting = false;
    int cuttingSeed = 0;  // triangle of the caller's mesh
  };
  struct Result;  // of the last Run: the private copy of the mesh, patches and small zones in its numbering

  bool CopyMesh(Result& result) const;
  int FindCuttingTriangle(const Result& result) const;
  HRESULT MakePatches(Result& result);
  void CleanUpPatches();
  std::vector<int> SearchSeeds(int nbElements);

  Settings _Settings;
  std::unique_ptr<Result> _Result;  // never null
  std::mt19937 _Random;             // fixed seed: the same calls give the same patches
};
