/*
 * Grows a fillet from one seed triangle and keeps the outcome for the getters. The constructor
 * builds the patch; Run checks the seed, grows on the extracted mesh and sets the form only when
 * the growth is a fillet. Until a growth exists the getters give −1, an empty result or an error.
 * On a refined patch, triangle numbers are converted on the way in and out.
 */
#include <algorithm>
#include <optional>

#include "VRKPolyP2D_FilletSegmentation_V7K.h"
#include "fillet_sections/fillet_growth.h"
#include "fillet_sections/working_patch.h"

struct VRKPolyP2D_FilletSegmentation_V7K::State {
  // A refined patch gives the numbers of the triangles only: its new vertices follow normals that the faces
  // beside a round have turned, and their sections show wrong radii.
  int GetNbParts() const { return patch.IsRefined() ? 4 : 1; }

  // The constructor fills these members by position, so their order matters.
  WorkingPatch patch;
  int seed;
  int error;
  bool keepsPoints = false;
  std::optional<FilletGrowth> growth;
  VRKPolyGeometricForm form;
};

VRKPolyP2D_FilletSegmentation_V7K::VRKPolyP2D_FilletSegmentation_V7K(const VRKIPolyMesh* iMesh,
                                                                     std::span<const int> iTriangles,
                                                                     int iSeed)
    : _State(new State{{iMesh, iTriangles}, iSeed, 0, false, {}, {}}) {
  _State->error = _State->patch.error;
}

VRKPolyP2D_FilletSegmentation_V7K::~VRKPolyP2D_FilletSegmentation_V7K() = default;

// Works from the next Run on, as the growth takes the flag when it is made.
void VRKPolyP2D_FilletSegmentation_V7K::SetReturnPointSection() {
  _State->keepsPoints = true;
}

HRESULT VRKPolyP2D_FilletSegmentation_V7K::Run() {
  State& state = *_State;
  state.error = state.patch.error;
  state.form = {};
  if (state.error == 0 && !state.patch.mesh->IsValidTriangle(state.seed)) state.error = 9001008;
  if (state.error != 0) return E_FAIL;
  // Replaces the growth of an earlier Run, and with it the sections that callers may still view.
  state.growth.emplace(*state.patch.extracted, state.keepsPoints);
  // On a refined patch four numbers in a row belong to one extracted triangle: seeds 5 to 8 all
  // give 2.
  state.growth->Run((state.seed - 1) / state.GetNbParts() + 1);
  if (state.growth->IsFillet()) state.form.SetFillet(state.growth->GetRadii().mean);
  return S_OK;
}

int VRKPolyP2D_FilletSegmentation_V7K::GetError() const {
  return _State->error;
}

HRESULT VRKPolyP2D_FilletSegmentation_V7K::GetInfoFillet(VRKPolyGeometricForm& oForm) const {
  oForm = _State->form;
  return S_OK;
}

// The values are written even when the result is E_FAIL, which here means that the form is no
// fillet.
HRESULT VRKPolyP2D_FilletSegmentation_V7K::GetInfoFillet(double& oRadius, double& oFitError,
                                                         double& oSmallest, double& oLargest) const {
  const GrowthRun::Radii radii = _State->growth ? _State->growth->GetRadii() : GrowthRun::Radii{};
  oRadius = radii.mean;
  oFitError = _State->growth ? _State->growth->GetMeanFitError() : -1;
  oSmallest = radii.smallest;
  oLargest = radii.largest;
  return _State->form.IsFillet() ? S_OK : E_FAIL;
}

HRESULT VRKPolyP2D_FilletSegmentation_V7K::GetAngleFillet(double& oAngle) const {
  oAngle = -1;
  if (_State->growth)
    for (const SectionOnVertex& section : _State->growth->GetSections())
      oAngle = std::max(oAngle, section._Angle);
  return S_OK;
}

void VRKPolyP2D_FilletSegmentation_V7K::GetSegmentedTriangle(VRKRawCollint& oTriangles) const {
  oTriangles.RemoveAll();
  if (!_State->growth) return;
  const int nbParts = _State->GetNbParts();
  // The reverse of the seed's conversion: with four parts, triangle 2 gives 5, 6, 7, 8, so the
  // numbers stay increasing.
  for (const int t : _State->growth->GetTriangles())
    for (int part = nbParts - 1; part >= 0; --part) oTriangles.Append(nbParts * t - part);
}

HRESULT VRKPolyP2D_FilletSegmentation_V7K::GetPtrStructureSection(
    std::span<const SectionOnVertex>& oSections) {
  // The span views the growth's own sections and ends with it.
  oSections = {};
  if (_State->growth) {
    oSections = _State->growth->GetSections();
    return S_OK;
  }
  // Without a growth this also changes what GetError gives: an invalid seed's 9001008 becomes
  // 1000002.
  _State->error = _State->patch.error != 0 ? _State->patch.error : 1000002;
  return E_FAIL;
}
