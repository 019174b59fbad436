#pragma once

#include <memory>
#include <span>
#include <vector>

#include "../host/patches/geometric_form.h"
#include "../host/system/status.h"
#include "VRKPolyKDTree.h"
#include "VRKPolyNeighborsGraph.h"

struct CloudDetection;

// Finds planes, pipes with their elbows, tees and couplers, and balls in the points of a scan.
//
//   VRKPolyDetectPrimitivesInCloud detector(points);
//   detector.SetSearchMode(VRKPolyDetectPrimitivesInCloud::Planes | VRKPolyDetectPrimitivesInCloud::Tubes);
//   detector.SetMinRadius(20);              // of the thinnest pipe wanted
//   detector.SetToleranceOnVertices(2.5);
//   if (detector.Run() != S_OK) …
//   for (int i = 1; i <= detector.GetNbPrimitives(); ++i)
//     if (detector.GetPrimitiveType(i) == VRKPolyDetectPrimitivesInCloud::Tube) detector.GetTubePrimitive(…)
//
// Points, primitives and the places in a VRKRawCollint count from 1. The defaults mean millimetres. The
// tolerance on vertices should be two to three times the noise of the scan, and at most a fifth of the
// smallest radius: pipes thinner than that may be missed. Balls need at least three times the squared
// distance of neighbouring points over their radius as well, which is more in precise and in thinned scans.
// Results with fewer than 1000 points are left out unless SetMinPrimitiveNbrPoints says otherwise: half of
// the pipes of a scan thinned to 20 mm. The round sides of flat-oval ducts come back as half pipes. Equal
// clouds give equal primitives, with any number of threads. The points are borrowed; one with a coordinate
// that is not a number belongs to nothing. One thread at a time.
class VRK_EXPORT VRKPolyDetectPrimitivesInCloud {
 public:
  enum PrimitiveType { Plane, Tube, Coupler, Elbow, Tee, Sphere, Cone, FreeForm };  // cones are never found
  enum SearchBits { Planes = 1, Tubes = 2, Junctions = 4, TubesWithJunctions = 8, Spheres = 16, Cones = 32 };

  explicit VRKPolyDetectPrimitivesInCloud(std::span<const VRKMathPoint> iPoints,
                                          const VRKTolerance& iTolerance = VRKGetDefaultTolerance());
  ~VRKPolyDetectPrimitivesInCloud();
  VRKPolyDetectPrimitivesInCloud(const VRKPolyDetectPrimitivesInCloud&) = delete;
  VRKPolyDetectPrimitivesInCloud& operator=(const VRKPolyDetectPrimitivesInCloud&) = delete;

  // SearchBits; Tubes | Junctions by default. Elbows, couplers and tees are found by version 0 alone:
  //
  //   detector.Setversion(0, 0);
  //   detector.SetMinPrimitiveNbrPoints(0);  // couplers and tees have no points
  void SetSearchMode(int iBits);
  // 6 or more; 20 by default. The nearest points must reach the next row: 40 where the rings of a profiler
  // are 15 times as far apart as their points.
  void SetSizeOfNeighborhood(int iSize);
  void SetMinPrimitiveNbrPoints(int iNb);       // smaller results are left out; 1000 by default
  void SetToleranceOnVertices(double iLength);  // distance of a point from its form; 5 by default
  void SetToleranceOnNormals(double iAngle);    // radians; 25 degrees by default
  // 50 and 1000 by default; thinner pipes come back as flat strips. Either may be the very radius wanted:
  // both give way by the tolerance, 2 % at most.
  void SetMinRadius(double iRadius);
  void SetMaxRadius(double iRadius);
  // Mode 0 keeps the planes whose normal lies within the angle, in radians, of the direction; mode 1 those
  // whose normal is perpendicular to it as closely. Others cannot be picked, either; pipes can.
  void SetRemovalOfPlanesBasedOnNormal(const VRKMathVector& iDirection, double iAngle, int iMode);
  // Planes that lean by less than 18 degrees come back exactly horizontal or vertical, others are left out.
  void SetPlaneHorizontalOrVerticalOnly(bool iOn);
  // Unit normals of all points; otherwise every run computes them. Ignored when their number is wrong; single
  // ones that are no numbers say nothing. They should face one way on each surface: their sign matters to
  // SegmentationInFreeForm, which gives walls back in halves else.
  void SetNormals(std::span<const VRKMathVector> iNormals);
  // 2, the default, finds planes, tubes and spheres, and so does 1, its predecessor. 0 grows tubes from
  // random points and alone looks for junctions. A positive option is the number of a point round which
  // version 2 shall try harder to find a plane.
  void Setversion(int iVersion, int iOption);
  void SetCoverage();  // version 1: tubes start from pairs of planes instead of rows
  // As version 0, but a pipe that touches nothing is joined to those in line with it as well, so that the
  // couplers and tees between them are not found.
  void SetOldMethod();
  void SegmentationInFreeForm(double iAngle);  // patches of similar normals, in degrees, instead of forms
  void SetComputeOnlyNormals();

  // 0, or E_FAIL with a message for fewer than 3 points or a setting out of range.
  HRESULT Run();
  // Only the search structures, which belong to the detector.
  HRESULT RunBuildGraph(int iSizeOfNeighborhood, const VRKPolyNeighborsGraph*& oGraph,
                        const VRKPolyKDTree*& oTree);

  // Picking: one form around a point that a user has chosen, in place of Run. run_init_graph comes once, then
  // before each pick run_init_segmentation, and the constraints, which stay until they are removed. Calls in
  // another order give E_FAIL.
  //
  //   detector.run_init_graph();
  //   detector.run_init_segmentation();
  //   if (detector.run_from_seed(VRKPolyDetectPrimitivesInCloud::Tubes, point, points, form) == S_OK) …
  HRESULT run_init_graph();
  HRESULT run_init_segmentation();
  // Planes or Tubes; the first of them when both bits are set. E_FAIL when the point lies on no such form.
  // Spheres cannot be picked: always E_FAIL. Other modes, and the form with several points, extract nothing
  // and give 0.
  HRESULT run_from_seed(int iMode, int iSeed, VRKRawCollint& oPoints, VRKPolyGeometricForm& oForm);
  HRESULT run_from_seed(int iMode, const VRKRawCollint& iSeeds, VRKRawCollint& oPoints,
                        VRKPolyGeometricForm& oForm);

  // Vectors and radii below the resolution impose nothing. Each call for a cylinder or sphere removes what
  // the former ones imposed on both. A pipe is found without these values, then fitted with them: a pick
  // fails where less than half of it suits them.
  void FixedConstraintsForPlane(const VRKMathVector& iNormal);
  void FixedConstraintsForCylinder(const VRKMathVector& iAxis, const VRKMathPoint& iPoint);  // on the axis
  void FixedConstraintsForCylinder(const VRKMathVector& iAxis, double iRadius);
  void FixedConstraintsForSphere(double iRadius);
  void FixedConstraintsForSphere(const VRKMathPoint& iCentre);
  void RemoveConstraintsForPlane();
  void RemoveAxisConstraintsForCylinder();
  void RemoveRadiusConstraintsForCylinder();
  void RemoveConstraintsPassingBypoint();
  void RemoveRadiusConstraintsForSphere();

  // Of the last pick. The farthest point comes with its place, from 1, among the points that were looked at.
  double GetMaxDeviation() const;
  double GetAverageDeviation() const;
  double GetpercentOfpointsInTolerance() const;
  int GetPointWithMaxDeviation(VRKMathPoint& oPoint) const;

  int GetNbVertices() const;
  std::span<const VRKMathPoint> GetVertices() const;
  // By point, or of all: the first entry belongs to point 1. Zero and empty before a run.
  std::span<const VRKMathVector> GetNormals() const;
  void GetNormal(int iVertex, VRKMathVector& oNormal) const;
  std::span<const double> GetAveragedistances() const;  // to the neighbours of each point
  void GetAveragedistance(int iVertex, double& oDistance) const;

  // Tubes come first, then elbows, couplers, tees, spheres and planes, in each kind the largest first. A
  // number out of range, or the question for another kind, is a fatal error.
  int GetNbPrimitives() const;
  PrimitiveType GetPrimitiveType(int iPrimitive) const;
  void GetPrimitiveContent(int iPrimitive, VRKRawCollint& oPoints) const;
  // Those that touch it. Where version 2 has not looked for tubes, a plane that touches nothing has those
  // around it.
  void GetPrimitiveNeighbors(int iPrimitive, VRKRawCollint& oPrimitives) const;
  int GetPrimitiveOfPoint(int iPoint) const;  // 0 = none
  void GetUnaffectedPoints(VRKRawCollint& oPoints) const;
  // Largest and mean distance of the points from their form, and the percentage within the tolerance; zeros
  // for couplers, tees and free forms.
  void GetMaxMeanDistance(int iPrimitive, double& oMax, double& oMean, double& oPercent) const;

  void GetPlanePrimitive(int iPrimitive, VRKMathPoint& oOrigin, VRKMathVector& oNormal) const;
  void GetTubePrimitive(int iPrimitive, VRKMathPoint& oEnd1, VRKMathPoint& oEnd2, double& oRadius) const;
  void GetCouplerPrimitive(int iPrimitive, VRKMathPoint& oEnd1, VRKMathPoint& oEnd2, double& oRadius) const;
  // The frame stands at the centre of the bend, its first direction points to one end and its third across
  // the bend. The angle is in radians, from the first direction towards the second.
  void GetElbowPrimitive(int iPrimitive, VRKMathAxis& oAxis, double& oTubeRadius, double& oBendRadius,
                         double& oAngle) const;
  void GetTeePrimitive(int iPrimitive, VRKMathPoint& oMainEnd1, VRKMathPoint& oMainEnd2, double& oMainRadius,
                       VRKMathPoint& oBranchEnd, double& oBranchRadius, VRKMathPoint& oBranchFoot) const;
  void GetSpherePrimitive(int iPrimitive, VRKMathPoint& oCentre, double& oRadius) const;
  // Always a fatal error: nothing detects cones.
  void GetConePrimitive(int iPrimitive, VRKMathPoint& oPoint, double& oValue1, double& oValue2,
                        VRKMathVector& oAxis) const;
  // A free surface for couplers, tees and free forms.
  void GetGeometricForm(int iPrimitive, VRKPolyGeometricForm& oForm) const;

 private:
  std::unique_ptr<CloudDetection> _Detection;
};
