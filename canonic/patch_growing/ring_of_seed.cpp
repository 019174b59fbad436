/*
 * Turns the torus round the seed into a blend with one section per seed corner. Cheap refusals
 * come first, then the exact start, and only a seed that passes both is grown over the part. Both
 * torus steps use a second run of torus type, and the grown patch is checked again, since it may
 * lack the seed or the round tube.
 */
#include "patch_growing/ring_of_seed.h"

#include "fillet_sections/radius_filter.h"
#include "kernels/facets_on_form.h"
#include "patch_growing/blend_check.h"
#include "patch_growing/exact_start.h"
#include "patch_growing/flat_regions.h"
#include "patch_growing/form_checks.h"
#include "patch_growing/part_expansion.h"
#include "patch_growing/straight_round.h"

namespace {

// Through two rims of a shaft and a circle between them goes a torus, too.
bool ShowsTorus(const ExpansionRun& run, const std::optional<FormRegion>& face) {
  const auto* torus = face ? std::get_if<TorusValues>(&face->form) : nullptr;
  return torus && ShowRoundTube(*torus, GetVertexPositions(run, face->triangles.GetNumbers()));
}

// Going back by the minor radius along the normal gives the tube's centre. With axis z, centre 0,
// minor 2 and an outward normal, vertex (12, 0, 0) gives (10, 0, 0) and direction (0, 1, 0).
SectionOnVertex CutTube(const TorusValues& torus, double angle, const VRKIPolyMesh& mesh, int vertex) {
  const VRKMathPoint p = mesh.GetVertexPosition(vertex);
  return {GetDistance(torus, p),
          torus.minor,
          p - torus.minor * GetNormal(torus, p),
          Cross(torus.axis, p - torus.centre).Normalized(),
          vertex,
          angle,
          {}};
}

}  // namespace

std::optional<FilletRegion> FindRingOfSeed(ExpansionRun& run) {
  const int seed = run._SeedTriangle;
  if (run.IsNoisy() || IsOfFlatFace(run, seed) || GetStraightRound(run, seed)) return std::nullopt;
  ExpansionRun ofTorus(run, VRKPolyGeometricForm::Torus);
  if (!ShowsTorus(run, FindExactFace(ofTorus))) return std::nullopt;  // tells quickly that there is none
  const auto patch = ExpandOnPart(ofTorus);
  // An empty patch already fails ShowsTorus, so it is not dereferenced.
  if (!ShowsTorus(run, patch) || !patch->triangles.Contains(seed)) return std::nullopt;
  const VRKRawCollint& triangles = patch->triangles.GetNumbers();
  const auto& torus = std::get<TorusValues>(patch->form);
  const auto [first, last] =
      std::ranges::minmax(GetTurnsRoundTube(torus, GetVertexPositions(run, triangles)));
  if (last - first >= kFullyRounded || !RunsOnSmoothly(run, triangles)) return std::nullopt;
  FilletRegion ring{triangles, torus.minor, {}, false, {}};
  for (const int corner : run._Mesh.GetTriangle(seed))
    ring.sections.push_back(CutTube(torus, last - first, run._Mesh, corner));
  return ring;
}
