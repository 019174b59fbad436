#pragma once

#include <memory>

#include "../host/mesh/curve.h"
#include "../host/mesh/mesh.h"
#include "../host/patches/partition.h"
#include "../host/patches/segment_layer.h"

// Divides the triangles of a surface into patches and gives each its form: plane, cylinder, cone, sphere,
// torus, fillet or free surface. On a curve it finds circular arcs. VRKPolyBuildPartitionOfMesh does all this
// for a mesh in one call.
//
//   VRKPolyCanonicDetectOper segmentation;  // looks for nothing until it is told to
//   segmentation.SetBands2Circles(1);
//   segmentation.SetBands1Circle(1);
//   segmentation.SetBandsUniform(1);
//   segmentation.SetBandsRevol(1);
//   segmentation.SetCylinderConeDetection(1);
//   segmentation.SetFilletDetection(1);
//   segmentation.SetTorusDetection(1);
//   segmentation.SetPlaneSurfDetection(1);
//   VRKPolyIntegerSetPartition patches;
//   VRKPolySegmentLayer forms;
//   segmentation.Run(*part, part->GetTriangleIterator(), patches, &forms, true);
//   for (int patch : patches.GetSubSets())
//     if (forms.GetGeometricForm(patch).GetCylinderParameters(point, axis, radius)) …
//
// Tolerances are in the mesh's unit of length and in degrees. Those that are not set have the stated values
// on parts that are 180 long from corner to corner. They shrink with smaller ones, which so have the same
// faces in millimetres, inches and metres. On larger ones, whose details are as small, they stay, unless
// noise hides these. A Sag that is set may be the very chord height of the part's modeller. With merges, each
// closed body of a clean mesh has the faces that it has alone. Details smaller than about five times Exact
// merge with their neighbours. One operator serves one thread at a time; separate ones share nothing.
class VRK_EXPORT VRKPolyCanonicDetectOper {
 public:
  VRKPolyCanonicDetectOper();
  VRKPolyCanonicDetectOper(const VRKPolyCanonicDetectOper& other);
  VRKPolyCanonicDetectOper& operator=(const VRKPolyCanonicDetectOper& other);
  virtual ~VRKPolyCanonicDetectOper();

  // Form families, 0 = off. The first four find strips of triangles or quadrangles between two circles, of
  // which the next three make forms. With these off the strips are left as patches of type Band.
  int SetBands2Circles(int on);  // best for fillets and tori
  int SetBands1Circle(int on);   // best for cylinders and cones
  int SetBandsUniform(int on);   // edges of one length
  int SetBandsRevol(int on);     // rows of triangles
  int SetCylinderConeDetection(int on);
  int SetFilletDetection(int on);
  int SetTorusDetection(int on);
  int SetPlaneSurfDetection(int on);  // joins triangles within Exact of one plane
  int SetFreeSurfDetection(int on);   // joins flat zones that bend by less than SNT

  int SetToleranceExact(float value);       // distance of a vertex, 0.02
  int SetToleranceSag(float value);         // distance of the middle of an edge or triangle, 0.2
  int SetToleranceAlign(float value);       // degrees, 5
  int SetToleranceAlignExact(float value);  // degrees within which triangles are one plane, 0.01
  int SetToleranceSNT(float value);         // product of both areas and the sine between neighbours, 0.1
  double GetToleranceSag() const;           // after a run that estimated it: that of the whole mesh

  // Fillets that are larger by over 2 % are free surfaces; 200, the sign is dropped.
  int SetFilletMaxRadius(float radius);
  int GetFilletMaxRadius(float& radius) const;
  // Measure curved middles, interpolated from vertex normals or tangents. For smooth surfaces: at a sharp
  // edge the normals mislead.
  int SetUseUVInterpolation(int on);
  void SetStepMerge(int last);            // last merge stage; 101 = all
  void ForceComputeSag(bool on);          // a run with merges estimates its own Sag; on by default
  void SegmFreeSurf(bool on);             // segments free surfaces once more at the end
  void SetProcessingCoarseMesh(bool on);  // false leaves out the merge stages

  // Triangles must be numbered without gaps (a mesh copy is): else E_FAIL. New patches start only from the
  // given ones, but grow beyond them. The partition is emptied first; patch numbers are subset numbers. The
  // layer may be null. With `merge`, the merge stages refine the result. 1 when the environment has switched
  // the operator off.
  HRESULT Run(const VRKIPolySurface& surface, const VRKIPolySurfaceFacetIterator& facets,
              VRKPolyIntegerSetPartition& partition, VRKPolySegmentLayer* layer, bool merge);
  // Each arc is a subset of vertices with a circle as its form; all others together are one subset without.
  // Vertices on the chords of an arc belong to it, as sections through a mesh have them. A closed outline of
  // twelve corners or more that stand evenly on a circle is one arc, unless a Sag is set; so is an open one
  // of four or more, in exact steps of up to 30 degrees. In sections through scans neighbours err alike,
  // which hides much of the noise: set Exact to some five times its standard deviation where you know it, and
  // most arcs are found that are lost else. Sag then counts as at least as large.
  HRESULT Run(const VRKIPolyCurve& curve, const VRKIPolyCurveVertexIterator& vertices,
              VRKPolyIntegerSetCover& cover, VRKPolySegmentLayer* layer);

  // Cuts the long open fillets of a finished segmentation into pieces; patches get new numbers. Without
  // fillets nothing changes. 0, or 1 when the patches do not belong to the surface.
  int RunTrimFillet(const VRKIPolySurface& surface, VRKPolyIntegerSetPartition& partition,
                    VRKPolySegmentLayer& layer);

  // What all runs so far have counted, one block a run: patches, planes, cylinders, cones, spheres, tori,
  // fillets, 0, free surfaces and patches without form; triangles in the same order; seconds of seeding, 0,
  // 0; limits of area and triangles for small patches, and the percentage of free surfaces below each.
  void GetPartitionInfos(VRKRawCollint& counts, VRKRawCollint& sizes, VRKRawColldouble& times,
                         VRKRawColldouble& stats) const;
  // Of the last run: triangles too thin to belong to a patch, and the kinds of the forms that its last merge
  // stages recognised, in order.
  void GetSmallAngleTriangles(VRKRawCollint& triangles) const;
  void Get_ZonesToDebug(VRKRawCollint& kinds) const;

 private:
  friend class VRKPolyBuildPartitionOfMesh;
  void SetDefaults(double exact, double sag);  // in place of 0.02 and 0.2; counts as not set

  struct State;
  std::unique_ptr<State> m_State;
};
