/*
 * Picks a form around one point of the cloud held in the state, by driving a detector that is kept
 * there between calls. Its graph is set up only when the detector is new; each accepted pick
 * repeats the segmentation, hands over the constraints and then grows from the seed. The errors of
 * that growth go into the state, from where GetErrors reads them, so it has to be called after a
 * run. The overload for several seeds only clears its results and fails.
 */
#include "patch_growing/detect_patch.h"

namespace {

using Detector = VRKPolyDetectPrimitivesInCloud;

// Only what is imposed on the requested form: a constraint of another one would replace it.
void HandOverConstraints(const PatchSettings& settings, int mode, Detector& detector) {
  // The detector outlives a pick, so what an earlier one imposed has to go before anything new is
  // set.
  detector.RemoveConstraintsForPlane();
  detector.RemoveAxisConstraintsForCylinder();
  detector.RemoveRadiusConstraintsForCylinder();
  detector.RemoveConstraintsPassingBypoint();
  if (mode == Detector::Planes && settings._PlaneConstraint)
    detector.FixedConstraintsForPlane(settings._FixedAxis);
  if (mode != Detector::Tubes || !settings._CylinderConstraint) return;
  // A fixed point goes before a radius: with it, axis and point are handed over and _FixedRadius1
  // is not.
  if (settings._PointConstraint)
    detector.FixedConstraintsForCylinder(settings._FixedAxis, settings._FixedPoint);
  else
    detector.FixedConstraintsForCylinder(settings._FixedAxis, settings._FixedRadius1);
}

}  // namespace

HRESULT VRKPolyDetectPatch::RunCloud(int iMode, int iSeedPoint, double iTolerance, VRKRawCollint& oPoints,
                                     VRKPolyGeometricForm& oForm) {
  PatchSettings& settings = _State->settings;
  oPoints.RemoveAll();
  oForm.SetFreeSurf();
  _State->errors = {};
  // Points count from 1, so of 500 points the seeds 1 to 500 pass. The negated comparison also
  // refuses a tolerance that is not a number, for which iTolerance < 0 would be false.
  if (iSeedPoint < 1 || iSeedPoint > std::ssize(_State->points) || !(iTolerance >= 0)) return E_FAIL;
  settings._ToleranceDigit = iTolerance;
  auto& detector = _State->cloudDetector;
  const bool isNew = !detector;
  if (isNew) detector = std::make_unique<Detector>(_State->points, settings._Tolerance);
  if (isNew || settings._ToleranceDigitChanged) detector->SetToleranceOnVertices(iTolerance);
  detector->Setversion(2, iSeedPoint);
  if ((isNew && detector->run_init_graph() != S_OK) || detector->run_init_segmentation() != S_OK)
    return E_FAIL;
  HandOverConstraints(settings, iMode, *detector);
  const HRESULT status = detector->run_from_seed(iMode, iSeedPoint, oPoints, oForm);
  // Read before the points are counted, so that GetErrors has the detector's figures even for a
  // growth that ends without points.
  PatchErrors& errors = _State->errors;
  errors._MaxDeviation = detector->GetMaxDeviation();
  errors._AverageDeviation = detector->GetAverageDeviation();
  errors._PercentInTolerance = detector->GetpercentOfpointsInTolerance();
  errors._IndexOfMaxDeviation = detector->GetPointWithMaxDeviation(errors._PointWithMaxDeviation);
  if (oPoints.Size() > 0) return status;
  oForm.SetFreeSurf();
  return E_FAIL;  // in other modes the detector looks for nothing, and succeeds
}

HRESULT VRKPolyDetectPatch::RunCloud(int /*iMode*/, const VRKRawCollint& /*iSeedPoints*/,
                                     VRKRawCollint& oPoints, VRKPolyGeometricForm& oForm) {
  oPoints.RemoveAll();
  oForm.SetFreeSurf();
  return E_FAIL;
}

void VRKPolyDetectPatch::GetErrors(double& oMaxDeviation, double& oAverageDeviation,
                                   double& oPercentInTolerance, int& oIndex, VRKMathPoint& oPoint) const {
  const PatchErrors& errors = _State->errors;
  oMaxDeviation = errors._MaxDeviation;
  oAverageDeviation = errors._AverageDeviation;
  oPercentInTolerance = errors._PercentInTolerance;
  oIndex = errors._IndexOfMaxDeviation;
  oPoint = errors._PointWithMaxDeviation;
}
