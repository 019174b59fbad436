/*
 * Lets a caller pick single forms from a cloud in steps: run_init_graph builds the search
 * structures and normals, run_init_segmentation prepares the starting planes, and run_from_seed
 * then returns the form around one point. Constraints can be set or removed between picks and are
 * kept in the detection, where the next pick finds them. The queries at the end read the
 * statistics of the latest pick. Point numbers count from 1 outside and from 0 inside.
 */
#include "VRKPolyDetectPrimitivesInCloud.h"
#include "cloud_primitives/picking.h"
#include "cloud_primitives/pipelines.h"
#include "cloud_primitives/point_neighborhoods.h"
#include "kernels/form_record.h"
#include "kernels/imposed_fits.h"
#include "system/output.h"

using Detector = VRKPolyDetectPrimitivesInCloud;

namespace {

// Settings may change between the steps of a pick.
bool HasNeighborhoods(const CloudDetection& run) {
  return run._ParamSizeOfNeighborhood >= 1;
}

}  // namespace

// Former primitives and graph are cleared before the input is tested, so a failed call leaves no
// old results that a later step could take for those of the present points.
HRESULT Detector::run_init_graph() {
  CloudDetection& run = *_Detection;
  ClearPrimitivesDetection(run);
  ClearGraph(run);
  if (run._Points.empty() || !HasNeighborhoods(run)) return E_FAIL;
  BuildKDTree(run);
  BuildGraph(run);
  // The graph must be there first, as normals are computed from its neighbourhoods. Normals that
  // the caller has given are kept.
  if (!run._NormalsGiven) run._Normals = ComputePrincipalNormals(run._Points, *run._Graph);
  return S_OK;
}

// Fails unless the graph and normals are there, and then drops the primitives too, so that no pick
// can start from old planes.
HRESULT Detector::run_init_segmentation() {
  if (!_Detection->_Graph || _Detection->_Normals.empty() || !HasNeighborhoods(*_Detection)) {
    ClearPrimitivesDetection(*_Detection);
    return E_FAIL;
  }
  StartPickAnew(*_Detection);
  return S_OK;
}

namespace {

void PrintStatistics(const char* form, const PickStatistics& pick) {
  VRKHVMOutput::GetOut() << " bqv stats on errors " << form << " with : oMaxDist = " << pick.distances.largest
                         << "      oMeanDist = " << pick.distances.mean << "        oPercent "
                         << pick.distances.within << "      " << pick.farthest << "\n";
}

}  // namespace

HRESULT Detector::run_from_seed(int iMode, int iSeed, VRKRawCollint& oPoints, VRKPolyGeometricForm& oForm) {
  CloudDetection& run = *_Detection;
  // Results and statistics are emptied before any test. After a failure the caller thus gets no
  // points and a free surface, and the deviation queries do not report the pick before.
  oPoints.RemoveAll();
  oForm.SetFreeSurf();
  run._Pick = {};
  if (!(iMode & (Planes | Tubes | Spheres))) return S_OK;
  if (iSeed < 1 || iSeed > run.NbOfVertices()) {
    VRKHVMOutput::GetOut() << " ---- Index outside nb vertices ---- \n";
    return E_FAIL;
  }
  if (!run._IsReadyForPicks || !HasNeighborhoods(run)) return E_FAIL;
  if (!(iMode & (Planes | Tubes))) {
    if (!run._PrimitivesInv[iSeed - 1]) VRKHVMOutput::GetOut() << " ---- Internal Error Pb for BQV ---- \n";
    return E_FAIL;
  }
  // Planes take precedence when both bits are set. Seed 1 of the caller is point 0 here, and the
  // points go back with 1 added.
  const bool isPlane = iMode & Planes;
  const auto picked = isPlane ? PickPlane(run, iSeed - 1) : PickCylinder(run, iSeed - 1);
  if (!picked) return E_FAIL;
  for (const int point : picked->points) oPoints.Append(point + 1);
  oForm = MakeRecord(picked->form);
  PrintStatistics(isPlane ? "Plan" : "Cylinder", run._Pick);
  return S_OK;
}

HRESULT Detector::run_from_seed(int /*iMode*/, const VRKRawCollint& /*iSeeds*/, VRKRawCollint& oPoints,
                                VRKPolyGeometricForm& oForm) {
  oPoints.RemoveAll();
  oForm.SetFreeSurf();
  return S_OK;
}

// Leaves the constraints on other forms alone, just as those below carry the plane's normal over.
void Detector::FixedConstraintsForPlane(const VRKMathVector& iNormal) {
  _Detection->_Constraints.planeNormal = GetImposedDirection(iNormal, _Detection->_Tolerance);
}
// Replaces the whole set except for the plane's normal: a radius fixed earlier, for a cylinder or
// a sphere, is dropped. The old normal is read before the assignment overwrites it.
void Detector::FixedConstraintsForCylinder(const VRKMathVector& iAxis, const VRKMathPoint& iPoint) {
  _Detection->_Constraints = {.planeNormal = _Detection->_Constraints.planeNormal,
                              .cylinderAxis = GetImposedDirection(iAxis, _Detection->_Tolerance),
                              .cylinderRadius = {},
                              .sphereRadius = {},
                              .point = iPoint};
}
// Fixing axis and radius drops a point fixed before, so the last call decides which pair holds.
void Detector::FixedConstraintsForCylinder(const VRKMathVector& iAxis, double iRadius) {
  _Detection->_Constraints = {.planeNormal = _Detection->_Constraints.planeNormal,
                              .cylinderAxis = GetImposedDirection(iAxis, _Detection->_Tolerance),
                              .cylinderRadius = GetImposedRadius(iRadius, _Detection->_Tolerance),
                              .sphereRadius = {},
                              .point = {}};
}
void Detector::FixedConstraintsForSphere(double iRadius) {
  _Detection->_Constraints = {.planeNormal = _Detection->_Constraints.planeNormal,
                              .cylinderAxis = {},
                              .cylinderRadius = {},
                              .sphereRadius = GetImposedRadius(iRadius, _Detection->_Tolerance),
                              .point = {}};
}
// The centre is kept in the same field as the point of a cylinder, so the cylinder's axis and
// radius have to go.
void Detector::FixedConstraintsForSphere(const VRKMathPoint& iCentre) {
  _Detection->_Constraints = {.planeNormal = _Detection->_Constraints.planeNormal,
                              .cylinderAxis = {},
                              .cylinderRadius = {},
                              .sphereRadius = {},
                              .point = iCentre};
}
void Detector::RemoveConstraintsForPlane() {
  _Detection->_Constraints.planeNormal.reset();
}
void Detector::RemoveAxisConstraintsForCylinder() {
  _Detection->_Constraints.cylinderAxis.reset();
}
void Detector::RemoveRadiusConstraintsForCylinder() {
  _Detection->_Constraints.cylinderRadius.reset();
}
// Also removes the centre imposed on a sphere, which shares this field.
void Detector::RemoveConstraintsPassingBypoint() {
  _Detection->_Constraints.point.reset();
}
void Detector::RemoveRadiusConstraintsForSphere() {
  _Detection->_Constraints.sphereRadius.reset();
}

double Detector::GetMaxDeviation() const {
  return _Detection->_Pick.distances.largest;
}
double Detector::GetAverageDeviation() const {
  return _Detection->_Pick.distances.mean;
}
// A percentage from 0 to 100, not a fraction.
double Detector::GetpercentOfpointsInTolerance() const {
  return _Detection->_Pick.distances.within;
}
// For a plane, the result is a place in the list of points that the pick returned, not a point
// number of the cloud: 3 means the third entry of that list.
int Detector::GetPointWithMaxDeviation(VRKMathPoint& oPoint) const {
  oPoint = _Detection->_Pick.farthestPoint;
  return _Detection->_Pick.farthest;
}
