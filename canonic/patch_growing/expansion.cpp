#include "patch_growing/expansion.h"

#include "fillet_sections/radius_filter.h"
#include "growth/clicked_corner.h"
#include "growth/expansion_run.h"
#include "growth/form_checks.h"
#include "growth/imposed_values.h"
#include "growth/region_tools.h"
#include "growth_of_rounds/blend_check.h"
#include "growth_of_rounds/blend_spine.h"
#include "growth_of_rounds/fillet_propagation.h"
#include "growth_on_parts/part_expansion.h"
#include "growth_on_scans/scan_expansion.h"
#include "mesh_tools/triangle_walk.h"
#include "system/environment.h"
#include "system/output.h"

using Form = VRKPolyGeometricForm;

namespace {

// What the seed reaches over the patch and over bridges beside it. First regions may have run across
// deactivated triangles to what lies beyond, and cleaning may have cut off pieces.
template <class IsBridge>
VRKRawCollint KeepConnected(const ExpansionRun& run, const VRKRawCollint& patch, IsBridge&& isBridge) {
  const VRKNumberSet own(patch);
  if (!own.Contains(run._SeedTriangle) || run.IsDeactivated(run._SeedTriangle)) return {};
  const VRKNumberSet reached(VRKWalkTriangles(run._Mesh, {run._SeedTriangle}, [&](int t) {
    return !run.IsDeactivated(t) && (own.Contains(t) || isBridge(t));
  }));
  VRKRawCollint kept;
  for (const int t : patch)
    if (reached.Contains(t)) kept.Append(t);
  return kept;
}

VRKRawCollint KeepPiece(const ExpansionRun& run, const VRKRawCollint& patch) {
  return KeepConnected(run, patch, [](int) { return false; });
}

// On a part that was reduced or cut, a few triangles are too far off the form for the patch. They part no
// faces as long as their corners stand little out of the form, and nothing of them lies much deeper inside
// than the patch's own triangles do. A flat between two rounds does.
VRKRawCollint KeepPieces(const ExpansionRun& run, const FormRegion& patch) {
  constexpr double kFartherOut = 4, kDeeper = 2;  // times
  const double highest = kFartherOut * GetLargestVertexDistance(run, patch),
               deepest = kDeeper * GetLargestCentreDistance(run, patch);
  return KeepConnected(run, patch.triangles.GetNumbers(), [&](int t) {
    const std::array<VRKMathPoint, 3> corners = run._Mesh.GetTrianglePositions(t);
    return std::abs(GetHeight(patch.form, VRKFacetCentroid(corners))) <= deepest &&
           std::ranges::all_of(corners, [&](const VRKMathPoint& p) {
             const double height = GetHeight(patch.form, p);
             return height <= highest && height >= -std::max(highest, deepest);
           });
  });
}

void ReportDeactivated(const ExpansionSettings& settings) {
  if (settings.deactivatedTriangles && VRKGetEnv("Activate_PolyPrint"))
    VRKHVMOutput::GetOut() << " _MapDesActivateTrs.Size() = " << settings.deactivatedTriangles->Size()
                           << "\n";
}

}  // namespace

std::optional<Expansion> ExpandPatch(const VRKIPolySurface& surface, int type, int seed,
                                     const ExpansionSettings& settings) {
  const bool isKnown =
      type == Form::Cylinder || type == Form::Cone || type == Form::Sphere || type == Form::Torus;
  if (!isKnown || !surface.IsValidTriangle(seed)) return std::nullopt;
  ReportDeactivated(settings);
  ExpansionRun run(surface, type, seed, settings);
  const auto region = run.IsOfScan() ? ExpandOnScan(run) : ExpandOnPart(run);
  if (!region) return std::nullopt;
  Expansion patch{run.IsOfScan() ? KeepPiece(run, region->triangles.GetNumbers()) : KeepPieces(run, *region),
                  region->form};
  MoveToImposedPoint(surface, settings, patch);
  return patch.triangles.Locate(seed) != 0 ? std::optional(patch) : std::nullopt;
}

namespace {

// Pipes and large cylinders are no blends, nor is what has no faces beside it.
bool IsFillet(const ExpansionRun& run, const FilletRegion& region) {
  return GetLargestTurn(region) < kFullyRounded && region.radius <= run._ModelDiagonal / 2 &&
         GetBorderTriangles(run, OrderedNumbers(region.triangles)).Size() > 0 && IsBlendAtSeed(run, region);
}

std::optional<FilletRegion> FindFillet(ExpansionRun& run) {
  const auto isFillet = [&](const FilletRegion& region) { return IsFillet(run, region); };
  if (!run.IsOfScan()) return FindFilletRegion(run, isFillet);
  auto fillet = PropagateFillet(run);
  return fillet && isFillet(*fillet) ? std::move(fillet) : std::nullopt;
}

}  // namespace

std::optional<FilletRegion> ExpandFillet(const VRKIPolySurface& surface, int seed,
                                         const ExpansionSettings& settings) {
  if (!surface.IsValidTriangle(seed)) return std::nullopt;
  ReportDeactivated(settings);
  ExpansionRun run(surface, Form::Fillet, seed, settings);
  if (!run.IsOfScan() && FindClickedCorner(run)) return std::nullopt;
  auto fillet = FindFillet(run);
  if (!fillet) return std::nullopt;
  fillet->triangles = KeepPiece(run, fillet->triangles);
  if (fillet->triangles.Size() < FilletRegion::kFewestTriangles) return std::nullopt;
  OrderSections(run, *fillet);
  return fillet;
}
