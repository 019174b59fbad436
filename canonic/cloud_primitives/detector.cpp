/*
 * Runs the detection of primitives in a point cloud and answers questions about its result. The
 * setters only store parameters and raise flags in the shared CloudDetection; the work happens in
 * Run, which checks the input, clears the old result, renews graph and normals where needed, and
 * then segments into free forms or detects canonic forms. RunBuildGraph stops after the graph, for
 * callers that want nothing else. The getters read what the last Run left behind. Points and
 * primitives are numbered from one at this interface but from zero in the arrays, so the getters
 * shift by one.
 */
#include "VRKPolyDetectPrimitivesInCloud.h"

#include <algorithm>

#include "cloud_primitives/pipelines.h"
#include "cloud_primitives/plane_detection.h"
#include "cloud_primitives/point_neighborhoods.h"
#include "cloud_primitives/region_growing.h"
#include "cloud_primitives/results.h"
#include "kernels/form_record.h"
#include "system/error.h"
#include "system/output.h"

namespace {

constexpr const char* kClassName = "VRKPolyDetectPrimitivesInCloud";
constexpr int kSmallestNeighborhood = 6;

// Prints the offending value and gives the failure code, so that a check can report and return in
// one statement.
template <class Value>
HRESULT Refuse(const char* what, const Value& value) {
  VRKHVMOutput::GetOut() << " --- Invalid Input data " << what << value << "\n";
  return E_FAIL;
}

// Stops at the first bad value. Run calls this before it clears anything, so a refused call leaves
// the earlier result in place.
HRESULT CheckInput(const CloudDetection& run) {
  const double resolution = run._Tolerance.GetResolution();
  if (run._Points.size() < 3) return Refuse("--- _NbOfVertices             = ", run._Points.size());
  if (run._ParamSizeOfNeighborhood < kSmallestNeighborhood)
    return Refuse("--- _ParamSizeOfNeighborhood  = ", run._ParamSizeOfNeighborhood);
  // Written as a negated comparison so that NaN is refused too: NaN >= resolution is false,
  // whereas NaN < resolution would also be false and let it through. The two radius checks do the
  // same.
  if (!(run._ParamToleranceOnVertices >= resolution))
    return Refuse("--- _ParamToleranceOnVertices = ", run._ParamToleranceOnVertices);
  if (run._MinPrimitiveNbrPoints < 0)
    return Refuse("--- _MinPrimitiveNbrPoints    = ", run._MinPrimitiveNbrPoints);
  if (!(run._ParamMinRadius >= resolution))
    return Refuse("--- _ParamMinRadius           = ", run._ParamMinRadius);
  if (!(run._ParamMaxRadius <= run._Tolerance.GetLargeValue()))
    return Refuse("--- _ParamMaxRadius           = ", run._ParamMaxRadius);
  return S_OK;
}

// Sorting comes before the table is built, and the distances come last because they are measured
// to the finished primitives.
void SegmentInFreeForm(CloudDetection& run) {
  PrepareGrowingRegion(run);
  DetectFreeFormWithGrowingRegion(run);
  run._Primitives.SortPrimitivesByDecreasingSize();
  BuildPrimitiveTable(run);
  ComputeDistancesToPrimitives(run);
}

void DetectForms(CloudDetection& run) {
  // Computed for all versions, before any of them starts.
  run._AverageDistances = ComputeMeanDistances(run._Points, *run._Graph);
  // The old method wins over any version number, and it returns without the check of the output
  // points below. Version 1 has its own pipeline; 2 and above share the last one.
  if (run._OldMethod || run._Version <= 0) return call_old_run(run);
  if (run._Version == 1)
    call_new_run_v1(run);
  else
    call_new_run_v2(run);
  check_output_points(run);
}

}  // namespace

VRKPolyDetectPrimitivesInCloud::VRKPolyDetectPrimitivesInCloud(std::span<const VRKMathPoint> iPoints,
                                                               const VRKTolerance& iTolerance)
    : _Detection(std::make_unique<CloudDetection>(iPoints, iTolerance)) {}
// Deleting through the unique_ptr requires the complete CloudDetection type, which is known here.
VRKPolyDetectPrimitivesInCloud::~VRKPolyDetectPrimitivesInCloud() = default;

void VRKPolyDetectPrimitivesInCloud::SetSearchMode(int iBits) {
  // Asking for tubes with junctions switches on both single bits as well. This is done before the
  // comparison, so that repeating the same request does not mark the backup as stale.
  const int mode = iBits & TubesWithJunctions ? iBits | Tubes | Junctions : iBits;
  if (mode != _Detection->_SearchMode) _Detection->_BackupIsStale = true;
  _Detection->_SearchMode = mode;
}
void VRKPolyDetectPrimitivesInCloud::SetSizeOfNeighborhood(int iSize) {
  _Detection->_ParamSizeOfNeighborhood = iSize;
  // The present graph stays until the next Run, which then rebuilds it, even when the size is the
  // same as before.
  _Detection->_RebuildGraph = true;
  _Detection->_BackupIsStale = true;
}
void VRKPolyDetectPrimitivesInCloud::SetMinPrimitiveNbrPoints(int iNb) {
  _Detection->_MinPrimitiveNbrPoints = iNb;
  _Detection->_BackupIsStale = true;
}
void VRKPolyDetectPrimitivesInCloud::SetToleranceOnVertices(double iLength) {
  _Detection->_ParamToleranceOnVertices = iLength;
  _Detection->_BackupIsStale = true;
}
// The angle is in radians, unlike that of SegmentationInFreeForm. The cosine is stored beside it
// and has to change with it: 0.5236 gives about 0.866.
void VRKPolyDetectPrimitivesInCloud::SetToleranceOnNormals(double iAngle) {
  _Detection->_ToleranceOnNormals = iAngle;
  _Detection->_CosToleranceOnNormals = std::cos(iAngle);
  _Detection->_BackupIsStale = true;
}
// Not checked here: CheckInput refuses a smallest radius below the resolution, and a largest one
// above the tolerance's large value, at the next Run.
void VRKPolyDetectPrimitivesInCloud::SetMinRadius(double iRadius) {
  _Detection->_ParamMinRadius = iRadius;
}
void VRKPolyDetectPrimitivesInCloud::SetMaxRadius(double iRadius) {
  _Detection->_ParamMaxRadius = iRadius;
}
void VRKPolyDetectPrimitivesInCloud::SetRemovalOfPlanesBasedOnNormal(const VRKMathVector& iDirection,
                                                                     double iAngle, int iMode) {
  _Detection->_ParamRPBNEnabled = true;
  // Stored with unit length, so only the direction given matters.
  _Detection->_RemovalDirection = iDirection.Normalized();
  _Detection->_RemovalAngle = iAngle;
  _Detection->_RemovalMode = iMode;
  _Detection->_BackupIsStale = true;
}
void VRKPolyDetectPrimitivesInCloud::SetPlaneHorizontalOrVerticalOnly(bool iOn) {
  _Detection->_HorizontalOrVerticalOnly = iOn;
  _Detection->_BackupIsStale = true;
}
void VRKPolyDetectPrimitivesInCloud::SetNormals(std::span<const VRKMathVector> iNormals) {
  // A list that doesn't match the points one to one is ignored without a message; the normals in
  // use stay as they were.
  if (iNormals.size() != _Detection->_Points.size()) return;
  _Detection->_Normals.assign(iNormals.begin(), iNormals.end());
  // One NaN or infinite component makes the square norm non-finite, and the whole normal is then
  // replaced by a default one.
  for (VRKMathVector& normal : _Detection->_Normals)
    if (!std::isfinite(normal.SquareNorm())) normal = {};
  // From now on Run uses these normals and computes none.
  _Detection->_NormalsGiven = true;
  _Detection->_BackupIsStale = true;
}
void VRKPolyDetectPrimitivesInCloud::Setversion(int iVersion, int iOption) {
  _Detection->_Version = iVersion;
  // Zero or a negative option keeps the one set before.
  if (iOption > 0) _Detection->_Option = iOption;
}
void VRKPolyDetectPrimitivesInCloud::SetOldMethod() {
  _Detection->_OldMethod = true;
}
void VRKPolyDetectPrimitivesInCloud::SetCoverage() {
  _Detection->_Coverage = true;
}
void VRKPolyDetectPrimitivesInCloud::SegmentationInFreeForm(double iAngle) {
  _Detection->_FreeForm = true;
  _Detection->_FreeFormAngle = iAngle;
  // This angle is in degrees and is converted first: 60 gives a cosine of 0.5.
  _Detection->_CosFreeFormAngle = std::cos(iAngle / VRKRadianToDegree);
}
void VRKPolyDetectPrimitivesInCloud::SetComputeOnlyNormals() {
  _Detection->_ComputeOnlyNormals = true;
}

// The order matters: the graph needs the tree, computed normals need the graph, and both detection
// paths come after the normals.
HRESULT VRKPolyDetectPrimitivesInCloud::Run() {
  CloudDetection& run = *_Detection;
  if (const HRESULT status = CheckInput(run); status != S_OK) return status;
  ClearPrimitivesDetection(run);
  // The same seed each time, so that equal input draws the same random numbers.
  run._Random.seed(0);
  if (run._RebuildGraph) {
    // BuildKDTree stops with a fatal error if a tree still exists.
    ClearGraph(run);
    BuildKDTree(run);
    BuildGraph(run);
    run._RebuildGraph = false;
  }
  if (!run._NormalsGiven) run._Normals = ComputePrincipalNormals(run._Points, *run._Graph);
  // The result was cleared above, so the primitive table is empty after such a run and
  // GetNbPrimitives gives 0.
  if (run._ComputeOnlyNormals) return S_OK;
  if (run._FreeForm)
    SegmentInFreeForm(run);
  else
    DetectForms(run);
  return S_OK;
}

// The pointers handed out still belong to this object. SetSizeOfNeighborhood leaves the rebuild
// flag raised, so a later Run frees this graph and tree and makes new ones; the pointers must not
// be used after that.
HRESULT VRKPolyDetectPrimitivesInCloud::RunBuildGraph(int iSizeOfNeighborhood,
                                                      const VRKPolyNeighborsGraph*& oGraph,
                                                      const VRKPolyKDTree*& oTree) {
  CloudDetection& run = *_Detection;
  if (run._Points.size() < 3)
    return Refuse("In RunBuildGraph --- _NbOfVertices             = ", run._Points.size());
  // Both the stored size and the one asked for must reach the minimum: 20 stored and 5 asked for
  // is refused.
  if (std::min(run._ParamSizeOfNeighborhood, iSizeOfNeighborhood) < kSmallestNeighborhood)
    return Refuse("In RunBuildGraph --- _ParamSizeOfNeighborhood  = ", run._ParamSizeOfNeighborhood);
  run._Random.seed(0);
  SetSizeOfNeighborhood(iSizeOfNeighborhood);
  ClearGraph(run);
  BuildKDTree(run);
  BuildGraph(run);
  oGraph = run._Graph.get();
  oTree = run._Tree.get();
  return S_OK;
}

int VRKPolyDetectPrimitivesInCloud::GetNbVertices() const {
  return _Detection->NbOfVertices();
}
std::span<const VRKMathPoint> VRKPolyDetectPrimitivesInCloud::GetVertices() const {
  return _Detection->_Points;
}
// A view of the detector's own array, no copy. Another Run or SetNormals may replace the elements,
// so fetch it again afterwards.
std::span<const VRKMathVector> VRKPolyDetectPrimitivesInCloud::GetNormals() const {
  return _Detection->_Normals;
}
// Also a view, and Run empties the array behind it before it computes anew.
std::span<const double> VRKPolyDetectPrimitivesInCloud::GetAveragedistances() const {
  return _Detection->_AverageDistances;
}

namespace {

void CheckVertex(const CloudDetection& run, int vertex) {
  if (vertex < 1 || vertex > run.NbOfVertices())
    VRKFatalError("AssertionFailed:1 <= iVertex && iVertex <= _NbOfVertices", kClassName, __LINE__);
}

// Turns a primitive's number, from 1 to the size of the table, into its entry. The text of the
// assertion can be replaced because the junction getters word it differently.
const AbstractPrimitive& GetEntry(
    const CloudDetection& run, int primitive,
    const char* assertion = "AssertionFailed:1 <= iPrimitive && iPrimitive <= _PrimitivesTable.size()") {
  if (primitive < 1 || primitive > std::ssize(run._PrimitivesTable))
    VRKFatalError(assertion, kClassName, __LINE__);
  return *run._PrimitivesTable[primitive - 1];
}

// Checks the number first and the kind second, so that a wrong number is reported as such and
// never looked up as a kind.
template <class Primitive>
const Primitive& GetEntryAs(const CloudDetection& run, int primitive, const char* kindAssertion) {
  constexpr bool isJunction = Primitive::kKind == AbstractPrimitive::COUPLER ||
                              Primitive::kKind == AbstractPrimitive::ELBOW ||
                              Primitive::kKind == AbstractPrimitive::TEE;
  const AbstractPrimitive& entry =
      isJunction ? GetEntry(run, primitive,
                            "AssertionFailed:1 <= iPrimitive && iPrimitive <= (int)_PrimitivesTable.size()")
                 : GetEntry(run, primitive);
  // As gives null when the entry is of another kind.
  const auto* found = As<Primitive>(&entry);
  if (!found) VRKFatalError(kindAssertion, kClassName, __LINE__);
  return *found;
}

}  // namespace

void VRKPolyDetectPrimitivesInCloud::GetNormal(int iVertex, VRKMathVector& oNormal) const {
  CheckVertex(*_Detection, iVertex);
  // Without normals, as before the first Run, the answer is a default vector.
  oNormal = _Detection->_Normals.empty() ? VRKMathVector{} : _Detection->_Normals[iVertex - 1];
}
void VRKPolyDetectPrimitivesInCloud::GetAveragedistance(int iVertex, double& oDistance) const {
  CheckVertex(*_Detection, iVertex);
  // Zero stands for distances that have not been computed.
  oDistance = _Detection->_AverageDistances.empty() ? 0.0 : _Detection->_AverageDistances[iVertex - 1];
}

int VRKPolyDetectPrimitivesInCloud::GetNbPrimitives() const {
  return static_cast<int>(_Detection->_PrimitivesTable.size());
}
VRKPolyDetectPrimitivesInCloud::PrimitiveType VRKPolyDetectPrimitivesInCloud::GetPrimitiveType(
    int iPrimitive) const {
  // The cast relies on both enumerations giving each kind the same value; a kind added to one must
  // be added to the other.
  return static_cast<PrimitiveType>(GetEntry(*_Detection, iPrimitive).GetType());
}
void VRKPolyDetectPrimitivesInCloud::GetPrimitiveContent(int iPrimitive, VRKRawCollint& oPoints) const {
  const std::vector<int>& content = GetEntry(*_Detection, iPrimitive)._Content;
  oPoints.RemoveAll();
  oPoints.Reserve(static_cast<int>(content.size()));
  // Contents {0, 4} are given out as 1 and 5.
  for (const int point : content) oPoints.Append(point + 1);
}
void VRKPolyDetectPrimitivesInCloud::GetPrimitiveNeighbors(int iPrimitive, VRKRawCollint& oPrimitives) const {
  const AbstractPrimitive& primitive = GetEntry(*_Detection, iPrimitive);
  oPrimitives.RemoveAll();
  // _Result is the neighbour's number as callers know it. Living neighbours without a positive one
  // are skipped, since no getter could look them up.
  for (const AbstractPrimitive* neighbor : GetNeighbors(primitive))
    if (neighbor->_Result > 0) oPrimitives.Append(neighbor->_Result);
}
// Gives 0 when nothing has been detected, when the point is free, or when its owner carries no
// number.
int VRKPolyDetectPrimitivesInCloud::GetPrimitiveOfPoint(int iPoint) const {
  if (iPoint < 1 || iPoint > _Detection->NbOfVertices())
    VRKFatalError("AssertionFailed:1 <= iPoint && iPoint <= _NbOfVertices", kClassName, __LINE__);
  if (_Detection->_PrimitivesInv.empty()) return 0;
  const AbstractPrimitive* owner = _Detection->_PrimitivesInv[iPoint - 1];
  return owner ? owner->_Result : 0;
}
void VRKPolyDetectPrimitivesInCloud::GetUnaffectedPoints(VRKRawCollint& oPoints) const {
  oPoints.RemoveAll();
  // Before any detection the list of owners is empty and every point counts as unaffected. The
  // test asks for an owner, not for its number.
  for (int point = 1; point <= _Detection->NbOfVertices(); ++point)
    if (_Detection->_PrimitivesInv.empty() || !_Detection->_PrimitivesInv[point - 1]) oPoints.Append(point);
}
void VRKPolyDetectPrimitivesInCloud::GetMaxMeanDistance(int iPrimitive, double& oMax, double& oMean,
                                                        double& oPercent) const {
  // Called only to check the number; the statistics are stored in the same order as the table.
  GetEntry(*_Detection, iPrimitive);
  const PrimitiveStatistics& statistics = _Detection->_Statistics[iPrimitive - 1];
  oMax = statistics.largest;
  oMean = statistics.mean;
  oPercent = statistics.within;
}

void VRKPolyDetectPrimitivesInCloud::GetPlanePrimitive(int iPrimitive, VRKMathPoint& oOrigin,
                                                       VRKMathVector& oNormal) const {
  const auto& plane = GetEntryAs<PlanePrimitive>(
      *_Detection, iPrimitive, "AssertionFailed:_PrimitivesTable[iPrimitive - 1]->IsPlane()");
  oOrigin = plane._Plane.origin;
  oNormal = plane._Plane.normal;
}
void VRKPolyDetectPrimitivesInCloud::GetTubePrimitive(int iPrimitive, VRKMathPoint& oEnd1,
                                                      VRKMathPoint& oEnd2, double& oRadius) const {
  const auto& tube = GetEntryAs<TubePrimitive>(*_Detection, iPrimitive,
                                               "AssertionFailed:_PrimitivesTable[iPrimitive - 1]->IsTube()");
  oEnd1 = tube._End1;
  oEnd2 = tube._End2;
  oRadius = tube._Cylinder.radius;
}
void VRKPolyDetectPrimitivesInCloud::GetCouplerPrimitive(int iPrimitive, VRKMathPoint& oEnd1,
                                                         VRKMathPoint& oEnd2, double& oRadius) const {
  const auto& coupler = GetEntryAs<CouplerPrimitive>(
      *_Detection, iPrimitive, "AssertionFailed:_PrimitivesTable[iPrimitive - 1]->IsCoupler()");
  oEnd1 = coupler._End1;
  oEnd2 = coupler._End2;
  oRadius = coupler._Radius;
}
void VRKPolyDetectPrimitivesInCloud::GetElbowPrimitive(int iPrimitive, VRKMathAxis& oAxis,
                                                       double& oTubeRadius, double& oBendRadius,
                                                       double& oAngle) const {
  // The names bind by position, so they must follow the order of the members of _Elbow. Swapping
  // the two radii there would still compile. The angle is in radians.
  const auto& [axis, tubeRadius, bendRadius, angle] =
      GetEntryAs<ElbowPrimitive>(*_Detection, iPrimitive,
                                 "AssertionFailed:_PrimitivesTable[iPrimitive - 1]->IsElbow()")
          ._Elbow;
  oAxis = axis;
  oTubeRadius = tubeRadius;
  oBendRadius = bendRadius;
  oAngle = angle;
}
void VRKPolyDetectPrimitivesInCloud::GetTeePrimitive(int iPrimitive, VRKMathPoint& oMainEnd1,
                                                     VRKMathPoint& oMainEnd2, double& oMainRadius,
                                                     VRKMathPoint& oBranchEnd, double& oBranchRadius,
                                                     VRKMathPoint& oBranchFoot) const {
  const auto& tee = GetEntryAs<TeePrimitive>(*_Detection, iPrimitive,
                                             "AssertionFailed:_PrimitivesTable[iPrimitive - 1]->IsTee()");
  oMainEnd1 = tee._MainEnd1;
  oMainEnd2 = tee._MainEnd2;
  oMainRadius = tee._MainRadius;
  oBranchEnd = tee._BranchEnd;
  oBranchRadius = tee._BranchRadius;
  oBranchFoot = tee._BranchFoot;
}
void VRKPolyDetectPrimitivesInCloud::GetSpherePrimitive(int iPrimitive, VRKMathPoint& oCentre,
                                                        double& oRadius) const {
  const auto& sphere = GetEntryAs<SpherePrimitive>(
      *_Detection, iPrimitive, "AssertionFailed:_PrimitivesTable[iPrimitive - 1]->IsSphere()");
  oCentre = sphere._Sphere.centre;
  oRadius = sphere._Sphere.radius;
}
void VRKPolyDetectPrimitivesInCloud::GetConePrimitive(int iPrimitive, VRKMathPoint&, double&, double&,
                                                      VRKMathVector&) const {
  // A number out of range gets the range message; any valid one ends at the message about the
  // kind, and the outputs are not written.
  GetEntry(*_Detection, iPrimitive);
  VRKFatalError("AssertionFailed:_PrimitivesTable[iPrimitive - 1]->IsCone()", kClassName, __LINE__);
}
// Accepts primitives of any kind, unlike the getters above. One without a canonic form is recorded
// as a free surface.
void VRKPolyDetectPrimitivesInCloud::GetGeometricForm(int iPrimitive, VRKPolyGeometricForm& oForm) const {
  const CanonicForm form = GetForm(GetEntry(*_Detection, iPrimitive));
  if (IsNothing(form))
    oForm.SetFreeSurf();
  else
    oForm = MakeRecord(form);
}
