/*
 * Finds the fillet round a seed triangle of a patch and keeps the result for the getters. Run
 * first grows section by section; if the vertex noise exceeds the rounding of the corners and the
 * first section does not rise clearly above it, an expansion with a tolerance takes over. A
 * refined patch has four parts per triangle, so the seed is translated on the way in and the
 * triangles on the way out. Options count from the next Run, which discards the result before it.
 */
#include <algorithm>
#include <cmath>
#include <optional>

#include "VRKPolyP2D_FilletSegmentation_V7K.h"
#include "fillet_sections/fillet_growth.h"
#include "fillet_sections/radius_filter.h"
#include "fillet_sections/working_patch.h"
#include "kernels/normal_errors.h"
#include "part_surface/exactness.h"
#include "patch_growing/expansion.h"
#include "segments/mesh_noise.h"

namespace {

struct Fillet {
  bool isFound = false;
  GrowthRun::Radii radii;
  double fitError = -1;
  std::vector<SectionOnVertex> sections;
  VRKRawCollint triangles;
};

Fillet GrowOnPart(const VRKIPolyMesh& mesh, int seed, bool keepsPoints) {
  FilletGrowth growth(mesh, keepsPoints);
  growth.Run(seed);
  // Copied below, since growth, which hands out the span, ends with this function.
  const std::span<const SectionOnVertex> sections = growth.GetSections();
  return {growth.IsFillet(),
          growth.GetRadii(),
          growth.GetMeanFitError(),
          {sections.begin(), sections.end()},
          growth.GetTriangles()};
}

// Sections over a few triangles tell the radius where they rise far enough above their chords: a noise of a
// thirtieth of that puts it off by some 5 percent.
bool IsAboveNoise(const Fillet& fillet, double noise) {
  constexpr double kLeastRise = 30;  // standard deviations
  if (fillet.sections.empty()) return false;
  const SectionOnVertex& atSeed = fillet.sections.front();
  // Rise of the arc over its chord: radius 10 and a quarter turn give 10 · (1 − 0.707) = 2.93,
  // enough for a noise up to about 0.097. The cap at half a turn keeps the rise from exceeding the
  // radius.
  return atSeed._Radius * (1 - std::cos(std::min(atSeed._Angle, VRKPI) / 2)) >= kLeastRise * noise;
}

// Over the whole round and the faces beside it, many vertices at a time.
Fillet GrowOnScan(const VRKIPolyMesh& mesh, int seed, double noise) {
  ExpansionSettings settings;
  settings.scan = ExpansionSettings::Scan{.tolerance = kTolerancePerDeviation * noise};
  const auto region = ExpandFillet(mesh, seed, settings);
  if (!region) return {};
  const auto [smallest, largest] = std::ranges::minmax(GetRadii(region->sections));
  double sumOfErrors = 0;
  for (const SectionOnVertex& section : region->sections) sumOfErrors += section._FitError;
  Fillet fillet{true,
                {region->radius, smallest, largest},
                sumOfErrors / double(region->sections.size()),
                region->sections,
                region->triangles};
  std::sort(fillet.triangles.begin(), fillet.triangles.end());
  return fillet;
}

Fillet Grow(const VRKIPolyMesh& mesh, int seed, bool keepsPoints) {
  // Runs in any case, since IsAboveNoise judges by its first section. Without sections, a noisy
  // mesh goes on to GrowOnScan, where keepsPoints plays no part.
  const Fillet fillet = GrowOnPart(mesh, seed, keepsPoints);
  const double noise = MeasureVertexNoise(mesh);
  return noise <= GetRoundingOfCorners(mesh) || IsAboveNoise(fillet, noise) ? fillet
                                                                            : GrowOnScan(mesh, seed, noise);
}

}  // namespace

struct VRKPolyP2D_FilletSegmentation_V7K::State {
  // A refined patch gives the numbers of the triangles only: its new vertices follow normals that the faces
  // beside a round have turned, and their sections show wrong radii.
  int GetNbParts() const { return patch.IsRefined() ? 4 : 1; }

  WorkingPatch patch;
  int seed;
  int error;
  bool keepsPoints = false;
  std::optional<Fillet> fillet;  // none before the first run
};

VRKPolyP2D_FilletSegmentation_V7K::VRKPolyP2D_FilletSegmentation_V7K(const VRKIPolyMesh* iMesh,
                                                                     std::span<const int> iTriangles,
                                                                     int iSeed)
    : _State(new State{{iMesh, iTriangles}, iSeed, 0, false, {}}) {
  _State->error = _State->patch.error;
}

VRKPolyP2D_FilletSegmentation_V7K::~VRKPolyP2D_FilletSegmentation_V7K() = default;

void VRKPolyP2D_FilletSegmentation_V7K::SetReturnPointSection() {
  _State->keepsPoints = true;
}

HRESULT VRKPolyP2D_FilletSegmentation_V7K::Run() {
  State& state = *_State;
  state.error = state.patch.error;
  // Dropped before the checks, so that a failed run does not leave an earlier result to the
  // getters.
  state.fillet.reset();
  if (state.error == 0 && !state.patch.mesh->IsValidTriangle(state.seed)) state.error = 9001008;
  if (state.error != 0) return E_FAIL;
  // Parts 4i − 3 to 4i belong to triangle i: in a refined patch seed 7 becomes (7 − 1) / 4 + 1 =
  // 2.
  state.fillet = Grow(*state.patch.extracted, (state.seed - 1) / state.GetNbParts() + 1, state.keepsPoints);
  return S_OK;
}

int VRKPolyP2D_FilletSegmentation_V7K::GetError() const {
  return _State->error;
}

// The result is S_OK even when nothing was found; the empty form tells the caller.
HRESULT VRKPolyP2D_FilletSegmentation_V7K::GetInfoFillet(VRKPolyGeometricForm& oForm) const {
  oForm = {};
  if (_State->fillet && _State->fillet->isFound) oForm.SetFillet(_State->fillet->radii.mean);
  return S_OK;
}

HRESULT VRKPolyP2D_FilletSegmentation_V7K::GetInfoFillet(double& oRadius, double& oFitError,
                                                         double& oSmallest, double& oLargest) const {
  // Without a run the outputs come from an empty Fillet, whose fit error is −1. They are written
  // even when the result is E_FAIL.
  const Fillet fillet = _State->fillet.value_or(Fillet());
  oRadius = fillet.radii.mean;
  oFitError = fillet.fitError;
  oSmallest = fillet.radii.smallest;
  oLargest = fillet.radii.largest;
  return fillet.isFound ? S_OK : E_FAIL;
}

HRESULT VRKPolyP2D_FilletSegmentation_V7K::GetAngleFillet(double& oAngle) const {
  // Stays −1 without a run or without sections.
  oAngle = -1;
  if (_State->fillet)
    for (const SectionOnVertex& section : _State->fillet->sections) oAngle = std::max(oAngle, section._Angle);
  return S_OK;
}

void VRKPolyP2D_FilletSegmentation_V7K::GetSegmentedTriangle(VRKRawCollint& oTriangles) const {
  oTriangles.RemoveAll();
  if (!_State->fillet) return;
  const int nbParts = _State->GetNbParts();
  // The reverse of the seed's translation: with four parts, triangle 2 gives 5, 6, 7 and 8, in
  // that order.
  for (const int t : _State->fillet->triangles)
    for (int part = nbParts - 1; part >= 0; --part) oTriangles.Append(nbParts * t - part);
}

// The span views the stored result, so it holds only until the next Run or the end of this object.
// A run that found no fillet still gives S_OK; E_FAIL means that there is no result at all, and
// then an error of the patch goes before the general one.
HRESULT VRKPolyP2D_FilletSegmentation_V7K::GetPtrStructureSection(
    std::span<const SectionOnVertex>& oSections) {
  oSections = {};
  if (_State->fillet) {
    oSections = _State->fillet->sections;
    return S_OK;
  }
  _State->error = _State->patch.error != 0 ? _State->patch.error : 1000002;
  return E_FAIL;
}
