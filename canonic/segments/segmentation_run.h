#pragma once

#include <functional>
#include <memory>

#include "VRKPolyCanonicDetectFlags.h"
#include "VRKPolyCanonicTolerances.h"
#include "kernels/scale_limit.h"
#include "mesh_tools/triangle_tree.h"
#include "part_surface/exactness.h"
#include "patches/segment_layer.h"
#include "segments/mesh_lengths.h"
#include "segments/patch_follower.h"
#include "segments/segment_manager.h"

// What the caller of a segmentation sets; stays from run to run.
struct SegmentationOptions {
  GivenTolerances _Tolerances;
  VRKPolyCanonicDetectFlags _DetectFlags;
  bool _UseUVInterpolation = false;  // curved triangle centres and edge middles
  int _StepMerge = 101;              // last merge stage
  bool _ForceComputeSag = true;
  float _FilletMaxRadius = 200;
  bool _SegmFreeSurf = false;
  bool _CoarseMeshSet = false, _ProcessingCoarseMesh = false;
  // For a run inside another one.
  double leastUnit = 0, leastDeviation = 0;  // of MeshLengths
  bool isPartOfRun = false;                  // which has looked for bodies already

  bool LeavesOutMerges() const { return _CoarseMeshSet && !_ProcessingCoarseMesh; }
  bool IsTooWideForFillets(double radius) const { return radius > AllowNominal(_FilletMaxRadius); }
};

// Statistics and by-products that the caller may ask for after a run. Each run appends its block to the first
// four lists and begins the others anew.
struct SegmentationReport {
  VRKRawCollint _PartitionCounts, _PartitionSizes;
  VRKRawColldouble _PartitionTimes, _PartitionStats;
  VRKRawCollint _SmallAngleTriangles;  // too thin for a patch: those that the cleaner took out of theirs
  VRKRawCollint _ZonesToDebug;         // kinds of VRKPolyGeometricForm that form detection found, in order
};

// One segmentation of one surface. Every step is a free function that takes this state; the comments tell who
// writes what. Triangles without gaps in their numbering; lists by triangle or vertex count from 1, like the
// numbers themselves.
//
// Which patch holds a triangle is asked of `segments` (GetElementPatch, 0 = none) and is always current.
// Which patches touch is only ever added to: by moves (MoveFacetToPatch), by merges, and by
// UpdatePatchNeighborhoodBqv. A patch has a contour once UpdatePatchTopologyBqv has made it, and it is
// right until the triangles change.
struct SegmentationRun {
  // All borrowed. The partition is emptied. The layer may be null: then no forms are written.
  SegmentationRun(const VRKIPolySurface& surface, const SegmentationOptions& givenOptions,
                  SegmentationReport& givenReport, VRKPolyIntegerSetPartition& partition,
                  VRKPolySegmentLayer* givenLayer);
  SegmentationRun(const SegmentationRun&) = delete;
  SegmentationRun& operator=(const SegmentationRun&) = delete;

  const VRKIPolySurface& mesh;
  const SegmentationOptions& options;
  SegmentationReport& report;
  VRKPolySegmentLayer* layer;
  const MeshLengths lengths;
  const VRKPolyCanonicTolerances& tolerances;  // those of lengths
  VRKPolyCanonicOperData data;
  VRKPolySegmentManager segments;

  // By triangle. Normals are unit vectors, or zero for a triangle so flat that it has none; the planar
  // analysis repairs some. Filled by InitAlloc; seeding does not need them.
  VRKRawColl<VRKMathVector> _FacetNormals;
  VRKRawColl<VRKMathPoint> _FacetCenters;
  VRKRawColldouble _FacetAreas;
  VRKRawColldouble _FacetMedians;  // squared length of the longest median

  // Written by the operator and the driver of the merge stages.
  bool _PlanesOnly = false;  // the environment asks for planes alone
  bool _MergeSteps = false;  // the merge stages follow
  int _CurrentStep = 0;      // 1 to 11
  int _AnalysisRound = 1;
  double _TotalArea = 0, _AreaPercent = 0;  // of the whole surface; a hundredth of its largest body
  double _InitSegmentCPU = 20;              // seconds; the border cleaner prints them
  bool _LateStages = false, _TorusOnFreeSurf = false;

  // Written by the detection of forms.
  bool _SecondAnalysisRound = false;
  VRKRawCollint _DetectedCanonicPatches;
  // By patch: the stamp that it had when it showed none of the forms but fillets, and no fillet.
  std::vector<std::array<std::uint32_t, 2>> _StampsWithoutForm;

  // Written by the analysis of tori, read by that of cylinders.
  double _BandDeviationMax = 0, _BandDeviationMin = 0, _CylinderTolerance = 0, _BandTolerance = 0;

  // Triangles that were cut out of cylinders and cones into planes, and their order.
  VRKMapOfIntToInt _ExtractedPlaneFacets;

  // By patch: the stamp that it had when its triangles were last found connected. Written by the analysis of
  // connexity.
  std::vector<std::uint32_t> _StampsInOnePiece;

  // A whole run inside this one, for zones that are segmented anew, with a report of its own. Set by the
  // operator.
  std::function<HRESULT(const VRKIPolySurface&, const SegmentationOptions&, SegmentationReport&,
                        VRKPolyIntegerSetPartition&, VRKPolySegmentLayer&)>
      runWithMerges;

  const VRKPolyTriangleTree& GetTriangleTree();  // made at the first question

  // Over the triangles of a patch. After InitAlloc, by one thread.
  struct PatchSums {
    double area = 0, medians = 0;
  };
  PatchSums GetSums(int patch) const;
  // By how much corners that lie exactly on a form may be off it: by such a share of the triangles' extent,
  // or by more where the whole mesh was written with few digits.
  double GetRounding(const VRKRawCollint& facets, double share = kExact) const;

 private:
  struct KnownSums {
    PatchFollower facets;
    PatchSums sums;
  };
  mutable std::vector<KnownSums> m_Sums;  // by patch
  const double m_CoordinateError;
  std::unique_ptr<VRKPolyTriangleTree> m_TriangleTree;
};

// Fills the tables by triangle. With only planes wanted, slivers take the normal of the neighbour whose
// circumscribed circle is most like theirs.
void InitAlloc(SegmentationRun& run);
