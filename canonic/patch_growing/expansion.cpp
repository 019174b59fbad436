#include "patch_growing/expansion.h"

#include "patch_growing/expansion_run.h"
#include "patch_growing/fillet_propagation.h"
#include "system/environment.h"

using Form = VRKPolyGeometricForm;

ExpansionRun::ExpansionRun(const VRKIPolySurface& surface, int type, int seed,
                           const ExpansionSettings& settings)
    : _Mesh(surface),
      _GeoUtil(surface),
      _Settings(settings),
      _ModelDiagonal(surface.GetBoundingBox().GetDiagonal()),
      _CoordinateError(GetCoordinateError(surface)),
      _SeedTriangle(seed),
      _Type(type) {
  _Form.SetFreeSurf();
  const auto count = static_cast<std::size_t>(surface.GetMaxTriangleIndex()) + 1;
  _PlaceOfShape.resize(count);
  _FlatRegionOf.resize(count);
  if (!settings.scan) return;
  _PlaceOfFaceView.resize(count);
  _DigitTol = settings.scan->tolerance;
  Impose();
}

void ExpansionRun::Impose() {
  constexpr double kNullAxis = 1e-6;  // squared length
  if (_Settings.axis.SquareNorm() > kNullAxis) _FixedAxis = _Settings.axis.Normalized();
  if (_Settings.radius1 > 0) _FixedRadius1 = _Settings.radius1;
  if (_Settings.radius2 > 0) _FixedRadius2 = _Settings.radius2;
}

VRKRawCollint FindStart(ExpansionRun& run) {
  constexpr int kEnough = 4;
  const VRKechTimer timer;
  VRKRawCollint triangles = GrowFromSeed(run, run._SeedTriangle, FlatRule::ByArea, kLargestStart);
  if (triangles.Size() < kEnough)
    triangles = GrowFromSeed(run, run._SeedTriangle, FlatRule::ByMeanArea, kLargestStart);
  if (triangles.Size() < kEnough)
    triangles = GrowBySimilarity(run, run._SeedTriangle, LikeSeed::InArea, 15, kLargestStart);
  if (triangles.Size() <= kEnough)
    triangles = GrowBySimilarity(run, run._SeedTriangle, LikeSeed::InSize, 15, kLargestStart);
  ReportCPU(" CPU Pour ExpandFunction = ", timer);
  return triangles;
}

namespace {

int GrowFillet(ExpansionRun& run) {
  const auto region = run.IsOfScan() ? PropagateFillet(run) : FindFilletRegion(run);
  if (!region || region->triangles.Size() < FilletRegion::kFewestTriangles) return 1;
  // Pipes and large cylinders are no blends.
  if (GetLargestTurn(*region) >= VRKPI || region->radius > run._ModelDiagonal / 2) return 1;
  VRKRawColldouble centres, axes;
  for (const SectionOnVertex& section : region->sections)
    for (int k = 0; k < 3; ++k) {
      centres.Append((&section._Center.x)[k]);
      axes.Append((&section._Axis.x)[k]);
    }
  run._Region = NumberSet(region->triangles);
  run._Form.SetFillet(region->radius);
  run._Form.SetFilletSpine(centres, axes, region->isClosed);
  return 0;
}

// First regions may have run across deactivated triangles to what lies beyond, and cleaning may have cut off
// pieces.
VRKRawCollint KeepActivePiece(const ExpansionRun& run) {
  VRKRawCollint active;
  for (const int t : run._Region)
    if (!run.IsDeactivated(t)) active.Append(t);
  return KeepPieceOfSeed(run, active, run._SeedTriangle);
}

}  // namespace

int ExpandPatch(const VRKIPolySurface& surface, int type, int seed, const ExpansionSettings& settings,
                Expansion& patch) {
  const bool isCanonic =
      type == Form::Cylinder || type == Form::Cone || type == Form::Sphere || type == Form::Torus;
  if (!(isCanonic || type == Form::Fillet) || !surface.IsValidTriangle(seed)) return 1;
  if (settings.deactivatedTriangles && VRKGetEnv("Activate_PolyPrint"))
    VRKHVMOutput::GetOut() << " _MapDesActivateTrs.Size() = " << settings.deactivatedTriangles->Size()
                           << "\n";
  ExpansionRun run(surface, type, seed, settings);
  const int status = !isCanonic ? GrowFillet(run) : run.IsOfScan() ? ExpandOnScan(run) : ExpandOnPart(run);
  if (status != 0) return status;
  patch = {KeepActivePiece(run), run._Form};
  return patch.triangles.Size() > 0 ? 0 : 1;
}
