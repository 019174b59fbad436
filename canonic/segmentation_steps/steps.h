#pragma once

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "segments/segmentation_run.h"

// The steps by which the merge stages refine the patches of a run (segmentation/merge_stages.cpp calls them
// in order). All work on the tables of InitAlloc, leave every triangle in one patch and keep touching patches
// connected. Limits are given in millimetres and degrees. Normals that are opposite to each other agree.

// Flat faces. planar_merge.cpp: triangles of one plane come together, chains of small planes become free
// surfaces.
void MergesPlanarPatchs(SegmentationRun& run);
// Patches whose triangles all have one normal.
void MakeExactPlanes(SegmentationRun& run);
// planar_analysis.cpp: planes take over the triangles of neighbours that are parallel to them. With `full`
// only plane patches take part; else any flat patch becomes planar first.
void AnalysePlanarPatches(SegmentationRun& run, bool full);
// planar_correction.cpp: frees triangles that leave the plane of their patch.
void CorrectionPlanarSurf(SegmentationRun& run);
// plane_extraction.cpp: cuts flat regions out of cylinders, cones and free surfaces. True when there were
// some.
bool ExtrairePlanarPatch(SegmentationRun& run);
bool ExtrairePlanDuCylindre(SegmentationRun& run, int patch);

// Curved forms. Those that do not hold become free surfaces, which remember them; the others grow.
// torus_analysis.cpp, cone_analysis.cpp, cylinder_analysis.cpp, torus_growth.cpp
void AnalyseTorusPatchs(SegmentationRun& run);
void AnalyseConePatchs(SegmentationRun& run);
void AnalyseCylinderPatchs(SegmentationRun& run);
void GrowTori(SegmentationRun& run);
// plane_rows.cpp: strips of a wide round that are flat within the noise become a cylinder, and pieces of a
// shallow dome a sphere, which then grow.
void JoinPlanesToRounds(SegmentationRun& run);
// torus_rows.cpp: tori that come as a row of cylinders along the ring, or of cones across it. The first asks
// for a third cylinder that goes on along the bend, or else for even steps; it gives true when there were
// some.
bool JoinCylindersToBends(SegmentationRun& run, bool isWithThird);
void JoinRowsToTori(SegmentationRun& run);
void JoinPiecesToBends(SegmentationRun& run);
// form_expansion.cpp: cylinders, cones and spheres take over smaller neighbours that continue them.
void NewMethodForExpandCanonicsForms(SegmentationRun& run);
// strip_return.cpp: a patch whose triangles lie on the forms of larger curved neighbours goes to these.
void ReturnStripsToForms(SegmentationRun& run);

// Exact meshes: these steps trust the corners, and are for meshes without noise alone.
// plane_rings.cpp: from twelve flat sides on a closed ring is round. The estimated Sag, by which the seeds
// judge, may be smaller than the depth of so coarse ones, and depends on how the part is turned.
void JoinRingsOfPlanes(SegmentationRun& run);
// So are strips of any width side by side whose corners stand on a cylinder exactly, as on a pipe that was
// cut to fit another. Its folds pass for noise: this step serves all meshes.
void JoinRingsOfStrips(SegmentationRun& run);
// exact_balls.cpp, exact_forms.cpp: corners alone show a ball, whose rows may have become cones, a torus of
// few coarse triangles or of uneven strips, and which triangles of free surfaces belong to a form beside
// them.
void FindExactBalls(SegmentationRun& run);
void FindExactTori(SegmentationRun& run);
void GrowExactForms(SegmentationRun& run);
// cut_facet_joining.cpp: curved forms take those of their facets that were cut after faceting, whose corners
// need not lie on them.
void JoinCutFacets(SegmentationRun& run);
// exact_parts.cpp: a curved patch that holds more than one face keeps the one whose corners lie exactly on a
// form, and the others get patches of their own.
void KeepExactParts(SegmentationRun& run);
// small_patches.cpp: a surface of no exact form comes apart where none is near enough. Pieces with so few
// corners that these show no form join what goes on smoothly over them.
void JoinCrumbs(SegmentationRun& run);
// turned_corner_joining.cpp: the few facets on each corner of a hexagon head or a turned bar get the form
// that all of them show.
void JoinTurnedCorners(SegmentationRun& run);

// Free surfaces. free_surface_merge.cpp
void MergesFreeSurfPatchs(SegmentationRun& run);
// Neighbours with a long common border grow into each other where it is smooth.
void MergeTouchingFreeSurfs(SegmentationRun& run);
void LastMergeOfFreeSurf(SegmentationRun& run);
// small_surface_merge.cpp: small free surfaces take in smaller neighbours that curve the same way.
void AnalyseAllPatches(SegmentationRun& run);
// free_surface_forms.cpp: looks for forms in free surfaces. The limit is the largest accepted ratio between
// the area of the complete form and that of the patch.
void NewMethodForDetectCanonicsForms(SegmentationRun& run, double areaRatio);
// free_surface_segmentation.cpp: segments every free surface anew as a mesh of its own.
void SegmentationOfFreeSurf(SegmentationRun& run);

// Corrections. sag_corrections.cpp: triangles that leave the form of their patch, or stand at a sharp angle
// to a neighbour in it, go into patches of their own.
void CorrectionConeCylinder_SagError(SegmentationRun& run, double foldAngle, double growthAngle);
enum class SagCorrection { Planes = 1, AllPatches = 2 };
void CorrectionPatchs_SagError(SegmentationRun& run, SagCorrection mode, double foldAngle, double growthAngle,
                               bool onlyFreeSurfaces);
// speck_joining.cpp: what lies on the form of a larger neighbour within the noise joins it.
void JoinSpecks(SegmentationRun& run);
// noisy_faces.cpp: neighbours that the noise has kept apart on one form join, as do the rows of a ball, and
// forms that corners show no better than a simpler one become that.
void JoinRowsToBalls(SegmentationRun& run);
void JoinHalves(SegmentationRun& run);
void TakePlainForms(SegmentationRun& run);
// small_patches.cpp
void RemoveIsolateTriangles(SegmentationRun& run);
void RemoveSmallPatches(SegmentationRun& run);

// Connexity. connexity.cpp: a patch in several pieces is split; its form stays with the largest one.
void AnalyseConnexity(SegmentationRun& run);
void AnalyseConnexity(SegmentationRun& run, const VRKRawCollint& patches);
// Walks over all patches at once, for the calls of the next function that follow.
void FindWholePatches(SegmentationRun& run);
// Gives the patches of all pieces; none when there is only one. With `keepForm` the patch itself keeps the
// largest one and stands last; else all are free surfaces and the patch is gone.
VRKRawCollint AnalyseConnexityOfPatch(SegmentationRun& run, int patch, bool keepForm);
// The connected pieces of a patch, given all its triangles.
std::vector<VRKRawCollint> GetPieces(const SegmentationRun& run, const VRKRawCollint& facets);
// The connected part of the triangle's patch that holds it, the triangle first; empty when no patch does.
VRKRawCollint ConnexePropagateFacet(const SegmentationRun& run, int facet);
// The same, without crossing the barrier's triangles.
VRKRawCollint ConnexeExpandFacet(const SegmentationRun& run, int facet, const VRKRawCollint& barrier);

// Recognition of whole patches. form_detection.cpp: gives the patch that holds the triangles afterwards,
// which is a new one when a form was found. Only free surfaces are tried, unless forced.
int DetectOneForm(SegmentationRun& run, int patch, const VRKPolyCanonicRecognizePolyFace::Switches& switches,
                  bool isForced);
// The same for many patches, which are recognised at once: the first search that finds a form counts. Gives
// the patches that hold their triangles afterwards.
VRKRawCollint DetectForms(SegmentationRun& run, const VRKRawCollint& patches,
                          std::span<const VRKPolyCanonicRecognizePolyFace::Switches> searches,
                          bool areForced);
inline constexpr VRKPolyCanonicRecognizePolyFace::Switches kAllButFillets{true, true, true,
                                                                          true, true, false},
    kFillets{false, false, false, false, false, true};
void LastCallForDetectForms(SegmentationRun& run);
// What triangles are taken for by themselves, fillets left out; nothing for a free surface.
CanonicForm RecogniseForm(const SegmentationRun& run, const VRKRawCollint& facets);
// Of a coarse round that stands alone, no triangle is small beside the whole, and each would stay a plane.
// Where most do, one form that has them all takes them.
void JoinLoneFace(SegmentationRun& run);
// odd_forms.cpp: tori and free surfaces may be fillets; fillets that are too wide become free surfaces.
void RecognizeOddForms(SegmentationRun& run);

// Borders. patch_cleaner.cpp, border_cleaner.cpp
void PatchsCleaner(SegmentationRun& run);
void PatchsBorderCleaner(SegmentationRun& run);
// border_straightening.cpp: where the border of a patch is ragged, it follows the shortest way along the
// edges of the mesh instead. No stage does so.
void PatchsCleaner_Step2(SegmentationRun& run, int patch);

// Fillets. fillet_merge.cpp, fillet_trim.cpp
void MergeFilletStep(SegmentationRun& run);
// Where other patches have taken a fillet's triangles since its sections were cut, its spine ends.
void DropSectionsOffFillets(SegmentationRun& run);
void TrimFilletStep(SegmentationRun& run);
