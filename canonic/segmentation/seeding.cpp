/*
 * Turns triangles into a first set of patches in rounds: seed planes are grown, strips of them are
 * merged into bands, bands are made into curved forms, and bands that no form took are broken up
 * and seeded again. The finders change run.segments in place, so a step works on what the steps
 * before it have left. The detection flags choose which steps run. Planar zones and free surfaces
 * come last, over the patches that remain.
 */
#include "segmentation/seeding.h"

#include "segmentation_seeds/band_finder.h"
#include "segmentation_seeds/band_merger.h"
#include "segmentation_seeds/planar_zones.h"
#include "segmentation_seeds/plane_seeds.h"
#include "segments/patch_topology.h"
#include "system/output.h"

namespace {

// Patches that come up during a pass wait for the next one.
template <class Step>
void ForEachPatch(const SegmentationRun& run, Step&& step) {
  for (int id = 1, count = run.segments.GetNbPatchs(); id <= count; ++id) step(id);
}

// A flat face between two curved ones has, with a strip of each, four corners on a circle: long bands come
// first.
void FindBands(SegmentationRun& run, bool (VRKPolyBandFinder::*find)(int seed, int smallest)) {
  // One finder serves both passes and answers true for a start whose band it let go. Bands of four
  // or more seeds are taken in the first pass. A start with a band of three is tried again in the
  // second, where one seed is enough, unless its plane has been merged meanwhile.
  VRKPolyBandFinder bands(run.tolerances, run.segments);
  std::vector<int> starts;
  ForEachPatch(run, [&](int id) {
    if ((bands.*find)(id, 4)) starts.push_back(id);
  });
  for (const int id : starts) (bands.*find)(id, 1);
}

void FindPlaneSeeds(SegmentationRun& run, VRKPolyPlaneSeedFinder& finder,
                    const VRKIPolySurfaceFacetIterator& facets) {
  // Patches above this number are the new ones: with 12 before, outlines and neighbourhoods are
  // made from 13 on.
  const int nbOld = run.segments.GetNbPatchs();
  for (const int facet : facets)
    if (run.segments.IsElementAvailable(facet)) finder.FindPlaneFromFacet(facet);
  finder.SetOutlines(nbOld + 1);
  for (int id = nbOld + 1; id <= run.segments.GetNbPatchs(); ++id) UpdatePatchNeighborhoodBqv(run, id);
}

// Bands that no form has taken give their triangles back.
void KeepPlanesAndForms(SegmentationRun& run) {
  ForEachPatch(run, [&](int id) {
    if (run.segments.GetPatchAs<VRKPolyStrategyBandPatch>(id)) run.segments.RemovePatch(id);
  });
  run.segments.RemoveMergedPatchs();
}

void PrintPlaneSeeds(const SegmentationRun& run) {
  int nbPatches = 0;
  // A number may have no patch any more, so the highest number and the count of patches can
  // differ.
  ForEachPatch(run, [&](int id) { nbPatches += run.segments.GetPatch(id) != nullptr; });
  VRKHVMOutput::GetOut() << "         After FindPlanes : " << run.segments.GetNbPatchs()
                         << "        NbPatchesOK = " << nbPatches << "\n";
}

// Exact ones take their neighbours first: the rows of a bend make cones that are loose enough to take the
// pipe.
void FindConesAndCylinders(SegmentationRun& run) {
  VRKPolyBandMerger forms(run.tolerances, run.segments);
  for (const bool onlyExact : {true, false})
    ForEachPatch(run, [&](int id) { forms.RecognizeConeCylinder(id, onlyExact); });
}

// The order decides who gets a band: tori are tried first, then cones and cylinders, then fillets
// on what is left.
void FindForms(SegmentationRun& run) {
  const VRKPolyCanonicDetectFlags& flags = run.options._DetectFlags;
  const VRKPolyCanonicTolerances& tolerances = run.tolerances;
  if (flags._Bands1Circle) FindBands(run, &VRKPolyBandFinder::FindBands1Circle);
  if (flags._Bands2Circles) FindBands(run, &VRKPolyBandFinder::FindBands2Circles);
  if (flags._BandsUniform) FindBands(run, &VRKPolyBandFinder::FindBandsUniform);

  if (flags._TorusDetection) {
    VRKPolyTorusBandMerger tori(tolerances, run.segments);
    tori.SetStrictMode(run._MergeSteps, 1000 * run.lengths.largeUnit);
    ForEachPatch(run, [&](int id) { tori.RecognizeTorus(id); });
    ForEachPatch(run, [&](int id) { tori.RecognizeTorusFromTwoBands(id); });
  }
  if (flags._CylinderConeDetection) FindConesAndCylinders(run);
  if (flags._FilletDetection) {
    VRKPolyFilletBandMerger fillets(tolerances, run.segments);
    ForEachPatch(run, [&](int id) { fillets.RecognizeFillet(id); });
  }
}

// Works on the planes seeded anew after FindForms, and tries neither tori nor fillets.
void FindFormsOfRevolution(SegmentationRun& run) {
  if (run.options._DetectFlags._BandsRevol) FindBands(run, &VRKPolyBandFinder::FindBandsRevol);
  if (run.options._DetectFlags._CylinderConeDetection) FindConesAndCylinders(run);
}

void FindZones(SegmentationRun& run) {
  const VRKPolyCanonicTolerances& tolerances = run.tolerances;
  if (run.options._DetectFlags._PlaneSurfDetection) {
    VRKPolyPlanarZoneFinder zones(tolerances, run.segments);
    ForEachPatch(run, [&](int id) { zones.BuildPlanarPatch(id); });
  }
  if (run.options._DetectFlags._FreeSurfDetection) {
    VRKPolyFreeSurfFinder surfaces(tolerances, run.segments);
    ForEachPatch(run, [&](int id) { surfaces.BuildFreeSurface(id); });
  }
}

}  // namespace

void SeedSegmentation(SegmentationRun& run, const VRKIPolySurfaceFacetIterator& facets) {
  const VRKPolyCanonicDetectFlags& flags = run.options._DetectFlags;
  // Bands are broken up only if a family that could have used them is on; otherwise they stay as
  // patches.
  const bool makesForms = flags._TorusDetection || flags._CylinderConeDetection || flags._FilletDetection;
  VRKPolyPlaneSeedFinder seeds(run.tolerances, run.segments);
  FindPlaneSeeds(run, seeds, facets);
  PrintPlaneSeeds(run);
  if (run._PlanesOnly) return;

  FindForms(run);
  if (makesForms) KeepPlanesAndForms(run);
  // Triangles of the bands just broken up are free again and can start new planes; those still in
  // a patch are skipped.
  FindPlaneSeeds(run, seeds, facets);
  FindFormsOfRevolution(run);
  if (makesForms) KeepPlanesAndForms(run);
  FindPlaneSeeds(run, seeds, facets);
  FindZones(run);
  run.segments.RemoveMergedPatchs();
}
