/*
 * Forms the outer face of the recogniser: constructors and setters write into one FaceRecognition
 * state that the object owns, and getters copy results out of it. TakePoints is the common way in
 * for new points and drops what was derived from earlier ones, while the caller's settings stay.
 * Some setters also raise a flag that marks a value as chosen by the caller.
 */
#include "kernels/scale_limit.h"
#include "mesh_tools/facet_sets.h"
#include "recognition/face_recognition.h"

// Takes all points or none: a single coordinate that is not finite leaves the list empty. Unless
// the caller has set it, the vertex tolerance follows the size of the box: a diagonal of 2 is
// doubled to 4 and gives 0.4 of kToleranceOnVertices, and from 5 on the full value holds, which is
// also the upper limit.
void TakePoints(FaceRecognition& state, std::span<const VRKMathPoint> points) {
  const bool isFinite = FitPoints(points).IsFinite();
  state._IsPointSet = true;
  state._Points.assign(points.begin(), isFinite ? points.end() : points.begin());
  // Scans of small features are noisier than meshes of them: twice as much as on these.
  if (!state._TolOnVerticesIsSet && !state._Points.empty())
    state._TolOnVertices = std::min(
        kToleranceOnVertices, ScaleLimit(2 * GetBoxOfPoints(points).GetDiagonal(), kToleranceOnVertices));
  // Normals belong to the old points, so callers assign new ones only after this function.
  state._Normals.clear();
  state._Triangles.RemoveAll();
  state._FitPoints.reset();
  state._FilteredPoints.clear();
  state._FilteredCenters.clear();
  state._Form.reset();
  state._IsFillet = false;
  // Both forms must go, or GetMaxError would measure an old form against the new points.
  state._BestForm.reset();
  state._FittedPoints.clear();
  state._FixedConstraintForm = false;
  state._ListOfPointsOK.RemoveAll();  // its numbers may lie beyond the new points
}

using Recogniser = VRKPolyCanonicRecognizePolyFace;

// The constants in the class must equal the default limits of the fits; changing one side alone
// stops the build.
static_assert(FitLimits().decreaseTolerance == Recogniser::_epsf &&
              FitLimits().gradientTolerance == Recogniser::_epsg &&
              FitLimits().stepTolerance == Recogniser::_epsx);

// Only the address is kept, so the surface must outlive the recogniser.
Recogniser::VRKPolyCanonicRecognizePolyFace(const VRKIPolySurface& iSurface)
    : _State(std::make_unique<FaceRecognition>()) {
  _State->_Surface = &iSurface;
}

Recogniser::VRKPolyCanonicRecognizePolyFace(std::span<const VRKMathPoint> iPoints,
                                            std::span<const VRKMathVector> iNormals, bool iAllPointsOK)
    : _State(std::make_unique<FaceRecognition>()) {
  TakePoints(*_State, iPoints);
  // Normals are taken only when there is one for each stored point. Points rejected as not finite
  // therefore lose their normals as well.
  if (iNormals.size() == _State->_Points.size()) _State->_Normals.assign(iNormals.begin(), iNormals.end());
  _State->_AllPointsOK = iAllPointsOK;
}

// Defined here, where FaceRecognition is complete, because the unique_ptr needs the whole type to
// delete it.
Recogniser::~VRKPolyCanonicRecognizePolyFace() = default;

void Recogniser::SetDetectOption(const Switches& iSwitches) {
  _State->_DetectOption = iSwitches;
}

// Also switches on the filter of aligned points; to have it off, call SetFiltreAlignPts(false)
// afterwards.
void Recogniser::ForceDetection(int iKind) {
  _State->_ForceDetection = true;
  _State->_ForcedType = iKind;
  _State->_FiltreAlignPts = true;
}

void Recogniser::SetFiltreAlignPts(bool iOn) {
  _State->_FiltreAlignPts = iOn;
}

void Recogniser::SetToleranceSag(double iSag) {
  _State->_TolSag = iSag;
  _State->_SagIsSet = true;
}

void Recogniser::SetToleranceAlign(double iAlign, double iAlignExact) {
  _State->_TolAlign = iAlign;
  _State->_TolAlignExact = iAlignExact;
  _State->_AlignIsSet = true;
}

// The flag keeps TakePoints from replacing this value by one scaled to the points, for later sets
// of points too.
void Recogniser::SetTolOnVertices(double iTolerance) {
  _State->_TolOnVertices = iTolerance;
  _State->_TolOnVerticesIsSet = true;
}

void Recogniser::SetMaxRadius(double iRadius) {
  _State->_MaxRadius = AllowNominal(iRadius);
  _State->_MaxRadiusIsSet = true;
}

// Zero or a negative number brings back the default kIterationLimit.
void Recogniser::SetNbIteration(int iNb) {
  _State->_NbIterations = iNb > 0 ? iNb : kIterationLimit;
}

void Recogniser::SetDisableInitSolut() {
  _State->_UseInitSolution = false;
}

void Recogniser::SetFilletVersion(bool iImposedSections, bool iPostProcess) {
  _State->_FilletByImposedSections = iImposedSections;
  _State->_FilletPostProcess = iPostProcess;
}

void Recogniser::SetRadiusReference(double iRadius1, double iRadius2) {
  _State->_RadiusReference1 = iRadius1;
  _State->_RadiusReference2 = iRadius2;
}

void Recogniser::SetRefTriangle(int iTriangle) {
  _State->_RefTriangle = iTriangle;
}

// Overrides an earlier SetFilletVersion by switching on both of its options.
void Recogniser::ImposedPlaneMeshIntersector(std::span<const VRKMathPoint> iPoints, double iDistance) {
  _State->_ImposedPlanePoints = iPoints;
  _State->_ImposedPlaneDistance = iDistance;
  SetFilletVersion(true, true);
}

void Recogniser::InitSolutionForPropagation(const VRKMathPoint& iPoint, const VRKMathVector& iAxis,
                                            double iValue1, double iValue2) {
  _State->_InitPoint = iPoint;
  _State->_InitAxis = iAxis;
  _State->_InitValue1 = iValue1;
  _State->_InitValue2 = iValue2;
}

void Recogniser::FixedRANSACNbiterations(int iNb1, int iNb2) {
  _State->_RansacNbIterations1 = iNb1;
  _State->_RansacNbIterations2 = iNb2;
}

// Measures the best candidate if there is one, otherwise the verdict. Without either, the distance
// stays infinite and the share 0.
void Recogniser::GetMaxError(double iTol, double& oMaxDist, double& oPercentIn) const {
  oMaxDist = VRKMathInfinite;
  oPercentIn = 0;
  // Without forced detection or imposed values there may be no candidates, only the verdict.
  const bool hasCandidate = _State->_BestForm && !IsNothing(*_State->_BestForm);
  const std::optional<CanonicForm>& found = hasCandidate ? _State->_BestForm : _State->_Form;
  if (!found) return;
  const CanonicForm& form = *found;
  // The form is measured on the points it was fitted to, if these were kept; otherwise on the
  // points set by the caller, or else on the filtered ones.
  std::span<const VRKMathPoint> points = _State->_IsPointSet ? _State->_Points : _State->_FilteredPoints;
  if (!_State->_FittedPoints.empty()) points = _State->_FittedPoints;
  // Declared outside the block because the span refers to it until the measurement is done. For a
  // plane with 80 listed points out of 100, the share is a percentage of those 80.
  std::vector<VRKMathPoint> onPlane;
  if (Is<PlaneValues>(form) && _State->_ListOfPointsOK.Size() > 0) {
    for (const int i : _State->_ListOfPointsOK) onPlane.push_back(points[static_cast<std::size_t>(i)]);
    points = onPlane;
  }
  const FormMeasure measure = MeasureForm(form, points, iTol);
  oMaxDist = measure.largest;
  oPercentIn = measure.within;
}

const VRKRawCollint& Recogniser::GetListOfPointsOK() const {
  return _State->_ListOfPointsOK;
}

std::span<const VRKMathVector> Recogniser::GetEstimateNormals() const {
  return {};
}

// Computes nothing: it returns what the state holds, so the quadric must have been computed
// before.
void Recogniser::GetQuadricParameters(VRKMathPoint& oCenter, VRKMathVector& oAxis) const {
  oCenter = _State->_QuadricCenter;
  oAxis = _State->_QuadricAxis;
}

int Recogniser::GetNbActiveBorder() const {
  return static_cast<int>(_State->_Borders.size());
}

// Vertex numbers above 0 are translated to those of the given mesh, others stay as they are. This
// happens in the caller's copy, so a second call does not translate them twice.
void Recogniser::GetParameters(std::vector<Section>& oSections, bool& oClosed) const {
  oSections = _State->_FilletSections;
  for (Section& section : oSections)
    if (section._Vertex > 0) section._Vertex = _State->_Face->GetGivenVertex(section._Vertex);
  oClosed = _State->_FilletClosed;
}

void Recogniser::GetInfosFillet(std::vector<double>& oRadii, std::vector<VRKMathVector>& oAxes) const {
  oRadii = _State->_FilletTriangleRadii;
  oAxes = _State->_FilletTriangleAxes;
}

void Recogniser::GetKOTriangles(VRKRawCollint& oTriangles, double& oRadius) const {
  oTriangles = _State->_KOTriangles;
  oRadius = _State->_FilletRadius;
}

void Recogniser::GetPrecisionFillet(double& oMax, double& oMean) const {
  oMax = _State->_FilletPrecisionMax;
  oMean = _State->_FilletPrecisionMean;
}
