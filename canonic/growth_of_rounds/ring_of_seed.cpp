#include "growth_of_rounds/ring_of_seed.h"

#include "fillet_sections/radius_filter.h"
#include "growth/flat_regions.h"
#include "growth/form_checks.h"
#include "growth_of_rounds/blend_check.h"
#include "growth_of_rounds/straight_round.h"
#include "growth_on_parts/exact_start.h"
#include "growth_on_parts/part_expansion.h"
#include "part_surface/facets_on_form.h"

namespace {

// By how much a face with the run's seed turns round its tube, radians; none where it is no ring. Through two
// rims of a shaft and a circle between them goes a torus, too; a ball lies on one without a ring, and a pipe
// turns on round its tube.
std::optional<double> FindTurnOfRing(const ExpansionRun& run, const std::optional<FormRegion>& face) {
  const auto* torus = face ? std::get_if<TorusValues>(&face->form) : nullptr;
  if (!torus || !torus->HasRing() || !face->triangles.Contains(run._SeedTriangle)) return std::nullopt;
  const std::vector<VRKMathPoint> corners = GetVertexPositions(run, face->triangles.GetNumbers());
  if (!ShowRoundTube(*torus, corners)) return std::nullopt;
  const auto [first, last] = std::ranges::minmax(GetTurnsRoundTube(*torus, corners));
  return last - first < kFullyRounded ? std::optional(last - first) : std::nullopt;
}

SectionOnVertex CutTube(const TorusValues& torus, double turn, const VRKIPolyMesh& mesh, int vertex) {
  const VRKMathPoint p = mesh.GetVertexPosition(vertex);
  return {GetDistance(torus, p),
          torus.minor,
          p - torus.minor * GetNormal(torus, p),
          Cross(torus.axis, p - torus.centre).Normalized(),
          vertex,
          turn,
          {}};
}

}  // namespace

std::optional<FilletRegion> FindRingOfSeed(ExpansionRun& run) {
  const int seed = run._SeedTriangle;
  if (IsOfFlatFace(run, seed) || GetStraightRound(run, seed)) return std::nullopt;
  // Without noise, also where the run has some: an uneven mesh only seems to be noisy, and else none is
  // found.
  ExpansionRun ofTorus(run._Mesh, VRKPolyGeometricForm::Torus, seed, {});
  if (!FindTurnOfRing(run, FindExactFace(ofTorus))) return std::nullopt;  // tells soon that there is none
  const auto face = ExpandOnPart(ofTorus);
  const auto turn = FindTurnOfRing(run, face);
  if (!turn || !RunsOnSmoothly(run, face->triangles.GetNumbers())) return std::nullopt;
  const auto& torus = std::get<TorusValues>(face->form);
  FilletRegion ring{face->triangles.GetNumbers(), torus.minor, {}, false, {}};
  for (const int corner : run._Mesh.GetTriangle(seed))
    ring.sections.push_back(CutTube(torus, *turn, run._Mesh, corner));
  return ring;
}
