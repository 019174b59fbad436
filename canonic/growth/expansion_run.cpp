/*
 * Sets up the record that one growth works with, above all its tolerances. For a part these come
 * from the rounding of its coordinates and the given noise; for a scan the plane error is the
 * scan's own tolerance. Only a scan takes over the imposed axis and radii.
 */
#include "growth/expansion_run.h"

#include "growth/corner_errors.h"

ExpansionRun::ExpansionRun(const VRKIPolySurface& surface, int type, int seed,
                           const ExpansionSettings& settings)
    : ExpansionRun(surface, type, seed, settings, CornerErrors(surface, settings.noise)) {}

// _CornerError is computed from _Deviation, so _Deviation has to stay declared before it in the
// struct.
ExpansionRun::ExpansionRun(const VRKIPolySurface& surface, int type, int seed,
                           const ExpansionSettings& settings, const CornerErrors& errors)
    : _Mesh(surface),
      _GeoUtil(surface),
      _Settings(settings),
      _ModelDiagonal(surface.GetBoundingBox().GetDiagonal()),
      _PlaneError(settings.scan ? settings.scan->tolerance : errors.ofPlanes),
      _Deviation(errors.deviation),
      _CornerError(kTolerancePerDeviation * _Deviation),
      _SeedTriangle(seed),
      _Type(type),
      _Shapes(surface),
      _FaceViews(surface),
      _FlatRegions(surface),
      _StraightRounds(surface) {
  if (!settings.scan) return;
  _DigitTol = settings.scan->tolerance;
  _NormalRule = NormalRule::OfVertices;
  Impose();
}

namespace {

ExpansionSettings GetNoiseAlone(double noise) {
  ExpansionSettings settings;
  settings.noise = noise;
  return settings;
}

}  // namespace

// Tolerances can only grow here: with noise 0.01 in the given run, an argument of 0 keeps 0.01 and
// one of 0.02 replaces it. The settings keep nothing but the noise, so the new run is never one of
// a scan.
ExpansionRun::ExpansionRun(const ExpansionRun& run, int type, double noise)
    : _Mesh(run._Mesh),
      _GeoUtil(run._Mesh),
      _Settings(GetNoiseAlone(std::max(run._Settings.noise, noise))),
      _ModelDiagonal(run._ModelDiagonal),
      _PlaneError(std::max(run._PlaneError, kTolerancePerDeviation * noise)),
      _Deviation(std::max(run._Deviation, noise)),
      _CornerError(kTolerancePerDeviation * _Deviation),
      _SeedTriangle(run._SeedTriangle),
      _Type(type),
      _Shapes(run._Shapes),
      _FaceViews(_Mesh),
      _FlatRegions(_Mesh),
      _StraightRounds(_Mesh) {}

void ExpansionRun::Impose() {
  constexpr double kNullAxis = 1e-6;  // squared length
  // An axis no longer than 0.001 counts as not given: (0, 0, 2) is imposed as (0, 0, 1), while (0,
  // 0, 0.0005) leaves the axis free.
  if (_Settings.axis.SquareNorm() > kNullAxis) _FixedAxis = _Settings.axis.Normalized();
  if (_Settings.radius1 > 0) _FixedRadius1 = _Settings.radius1;
  if (_Settings.radius2 > 0) _FixedRadius2 = _Settings.radius2;
}
