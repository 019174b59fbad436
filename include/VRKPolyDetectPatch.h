#pragma once

#include <initializer_list>
#include <memory>
#include <span>

#include "../host/mesh/mesh.h"
#include "../host/patches/geometric_form.h"
#include "../host/patches/partition.h"
#include "../host/patches/segment_layer.h"
#include "../host/system/hash_table.h"

// Grows the one patch that a user has clicked on: all triangles of a mesh or a scan, or all points of a
// cloud, that belong to the requested form round a seed, with the form's parameters.
//
//   VRKPolyDetectPatch detection;
//   VRKPolyIntegerSetPartition patches;
//   VRKPolySegmentLayer forms;
//   if (detection.Run(VRKPolyGeometricForm::Cylinder, triangle, *part, patches, forms) == S_OK)
//     for (int patch : patches.GetSubSets()) use(patches.GetSubSetElements(patch),
//     forms.GetGeometricForm(patch));
//
// The caller names the form: to find out which one a click means, ask for each, the plane first and the torus
// last, and take a later one only when its patch is clearly larger. A plane is found nearly everywhere, if
// only of one triangle; a fillet only where it runs on smoothly into the faces beside it. VRKPolyTriangleTree
// in mesh_tools/triangle_tree.h gives the triangle at a point.
//
// Types are those of VRKPolyGeometricForm. Lengths are in the unit of the mesh: the size of the clicked body
// sets the limits on parts, the caller those of scans and clouds. Only the resolution of the tolerance, and
// with it the smallest radius that can be imposed, is meant for millimetres unless another one is given.
// Triangles and points count from 1, and so do the places in a VRKRawCollint. A run gives 0, or E_FAIL when
// there is no such form at the seed. One thread at a time.
class VRK_EXPORT VRKPolyDetectPatch {
 public:
  explicit VRKPolyDetectPatch(const VRKTolerance& iTolerance = VRKGetDefaultTolerance());
  // The points, which are borrowed, serve RunCloud.
  explicit VRKPolyDetectPatch(std::span<const VRKMathPoint> iPoints,
                              const VRKTolerance& iTolerance = VRKGetDefaultTolerance());
  // Settings, constraints and errors are copied; what runs keep for the next one is made anew.
  VRKPolyDetectPatch(const VRKPolyDetectPatch& iOther);
  VRKPolyDetectPatch& operator=(const VRKPolyDetectPatch& iOther);
  virtual ~VRKPolyDetectPatch();

  // Of the simple finders (see SetNewVersion), and of planes on parts: these take triangles within Align, in
  // degrees, 0.5 by default.
  int SetToleranceExact(float iValue);
  int SetToleranceSag(float iValue);
  int SetToleranceAlign(float iValue);
  int SetToleranceAlignExact(float iValue);
  int SetToleranceSNT(float iValue);
  // Of scans. For planes it is an angle in degrees, about 5; for other forms the largest distance of a
  // vertex, about three times the noise. 0.5 by default, which finds no plane on a noisy scan. The number of
  // triangles bounds the first growth round the seed.
  void SetToleranceDigit(double iTolerance, int iMaxNbTriangles = 100);
  // Off: planes, cylinders and spheres grow by simple finders, which need regular triangles; no cones and
  // tori.
  void SetNewVersion(bool iOn);
  // Planes of scans stay off these keys, and so does what further seeds add to other forms. Borrowed.
  void TrianglesNotToVisit(const VRKMapOfIntToInt* iTriangles);
  // 2 and more: planes of scans take triangles by the distance of their corners instead of by their normals.
  // The tolerance of SetToleranceDigit is then a length, too, and Exact the one within which a list of seeds
  // extends them: about three times the noise for both.
  void ActivateTheLastLevel(int iLevel);

  // Values that the form must have; null vectors, radii of at most the resolution and what is no number
  // impose nothing. A patch that they do not suit is refused or loses what lies off it. They stay for all
  // later runs. All forms share them, so a call for one form may replace or remove what another one was
  // given: a radius imposed on a cylinder stays in force when only the axis of a torus or cone is imposed
  // afterwards. A plane's normal counts on scans and in clouds only.
  void FixedConstraintsForPlane(const VRKMathVector& iNormal);
  void FixedConstraintsForCylinder(const VRKMathVector& iAxis, double iRadius);
  void FixedConstraintsForCylinder(const VRKMathVector& iAxis, const VRKMathPoint& iPoint);  // on the axis
  void FixedConstraintsForCone(const VRKMathVector& iAxis, double iRadius1, double iRadius2);
  void FixedConstraintsForTorus(const VRKMathVector& iAxis, double iMinorRadius, double iMajorRadius);
  void FixedConstraintsForSphere(double iRadius);
  void FixedConstraintsForSphere(const VRKMathPoint& iCentre);

  // On the mesh of a part. The partition then holds one patch, and the layer its form; on failure the
  // partition is empty and the layer as it was.
  HRESULT Run(int iType, int iSeedTriangle, const VRKIPolySurface& iSurface,
              VRKPolyIntegerSetPartition& oPartition, VRKPolySegmentLayer& ioLayer);

  // On a mesh made from a scan, within the digit tolerance. The first seed grows the patch; further ones,
  // which the user has clicked on the same surface, extend it, also across gaps. The triangles come in the
  // order in which they were taken. What the noise hides does not count: a torus whose ring is lost in it is
  // found as a sphere, not as a torus. A fillet fails, though its triangles are handed over.
  HRESULT RunDigit(int iType, int iSeedTriangle, const VRKIPolyMesh& iMesh, VRKRawCollint& oTriangles,
                   VRKPolyGeometricForm& oForm);
  HRESULT RunDigit(int iType, const VRKRawCollint& iSeedTriangles, const VRKIPolyMesh& iMesh,
                   VRKRawCollint& oTriangles, VRKPolyGeometricForm& oForm);
  // Braces always make a list: without this, {seed} would mean the single seed.
  HRESULT RunDigit(int iType, std::initializer_list<int> iSeedTriangles, const VRKIPolyMesh& iMesh,
                   VRKRawCollint& oTriangles, VRKPolyGeometricForm& oForm) {
    return RunDigit(iType, VRKRawCollint(iSeedTriangles), iMesh, oTriangles, oForm);
  }

  // In the cloud given at construction: iMode, which is no type of form, is 1 for a plane and 2 for a pipe,
  // iSeedPoint the clicked point.
  //
  //   VRKPolyDetectPatch detection(cloud);
  //   if (detection.RunCloud(2, point, 5.0, points, form) == S_OK) use(points, form);
  //
  // The first call prepares the cloud for all others. Its tolerance stays, whatever later ones name, until
  // SetToleranceDigit has changed the value. GetErrors tells how far the points lie from the form: largest
  // and mean distance, percentage within the tolerance, and the farthest point with its place, from 1, among
  // those that were looked at.
  HRESULT RunCloud(int iMode, int iSeedPoint, double iTolerance, VRKRawCollint& oPoints,
                   VRKPolyGeometricForm& oForm);
  // Nothing grows from several points at once yet: always E_FAIL.
  HRESULT RunCloud(int iMode, const VRKRawCollint& iSeedPoints, VRKRawCollint& oPoints,
                   VRKPolyGeometricForm& oForm);
  // In any cloud, within the tolerance of each call, through an octree that is kept as long as the points
  // stay the same: planes; with one flag a point also cylinders, and only points whose flag is not 0 take
  // part. iType is one of VRKPolyGeometricForm: a pipe is Cylinder, 4, and not 2 as above. The seed points
  // are those from which the patch grew. GetErrors knows nothing of these runs.
  HRESULT RunCloud(int iType, int iSeedPoint, std::span<const VRKMathPoint> iPoints, double iTolerance,
                   VRKRawCollint& oSeedPoints, VRKRawCollint& oPoints, VRKPolyGeometricForm& oForm);
  HRESULT RunCloud(int iType, int iSeedPoint, std::span<const VRKMathPoint> iPoints,
                   std::span<const int> iActive, double iTolerance, VRKRawCollint& oSeedPoints,
                   VRKRawCollint& oPoints, VRKPolyGeometricForm& oForm);
  void GetErrors(double& oMaxDeviation, double& oAverageDeviation, double& oPercentInTolerance, int& oIndex,
                 VRKMathPoint& oPoint) const;

 private:
  struct State;
  std::unique_ptr<State> _State;
};
