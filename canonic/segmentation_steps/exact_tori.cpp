/*
 * Turns free surfaces whose corners lie almost exactly on a torus into patches of that form, and
 * does nothing on meshes with noise. Starting circles are gathered one patch after another, then
 * the fits run side by side and only read the run, and the patches change afterwards in a single
 * loop. GrowTori follows once at least one torus was found.
 */
#include "kernels/exactness.h"
#include "segmentation_steps/form_choice.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/start_circles.h"
#include "segmentation_steps/steps.h"
#include "system/parallel.h"

namespace {

// Any two rings of corners lie on tori, and on one with any further corner. So more than that one must stand
// between the rings.
bool IsSure(const TorusValues& torus, std::span<const VRKMathPoint> points) {
  constexpr double kSameRing = 0.01;  // radians round the tube
  constexpr std::size_t kFewestBetween = 3;
  std::vector<double> turns;
  for (const VRKMathPoint& p : points)
    turns.push_back(
        std::atan2(Dot(p - torus.centre, torus.axis), GetDistanceFromAxis(torus, p) - torus.major));
  std::ranges::sort(turns);
  std::vector<std::size_t> rings;  // numbers of corners
  // A corner joins the ring of the one before it when their turns differ by 0.01 or less, so a
  // whole ring may be wider than that: turns of 0, 0.008 and 0.016 make one ring.
  for (std::size_t i = 0; i < turns.size(); ++i)
    if (i > 0 && turns[i] - turns[i - 1] <= kSameRing)
      ++rings.back();
    else
      rings.push_back(1);
  std::ranges::sort(rings, std::greater());
  // Rings of 8, 7, 2 and 1 corners leave 18 - 15 = 3, just enough; rings of 8, 8 and 2 leave 2,
  // and the torus is refused.
  const std::size_t inTwoRings = rings[0] + (rings.size() > 1 ? rings[1] : 0);
  return points.size() - inTwoRings >= kFewestBetween;
}

std::optional<CanonicForm> FindExactTorus(const SegmentationRun& run, const VRKRawCollint& facets,
                                          std::span<const InitialCircle> circles) {
  constexpr int kFewest = 12;
  if (facets.Size() < kFewest) return std::nullopt;
  const PatchShape shape(run, facets);
  const auto form = FitClosestTorus(shape, circles);
  return form && GetLargestDistance(*form, shape.points) <= kRounded * shape.diagonal &&
                 IsSure(std::get<TorusValues>(*form), shape.points)
             ? form
             : std::nullopt;
}

}  // namespace

void FindExactTori(SegmentationRun& run) {
  if (run.lengths.noise > 0) return;
  VRKRawCollint surfaces;
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (run.segments.GetPatch(id)->IsFreeSurf()) surfaces.Append(id);
  std::vector<std::vector<InitialCircle>> circles;  // of their borders: each may be a ring
  for (const int id : surfaces) circles.push_back(ComputeInitForNewton(run, id));
  std::vector<std::optional<CanonicForm>> tori(circles.size());
  VRKParallelFor(0, surfaces.Size(), [&](int i) {
    // The list of surfaces counts from 1, the vectors of circles and tori from 0.
    tori[i] = FindExactTorus(run, run.segments.GetPartition().GetSubSetElements(surfaces[i + 1]), circles[i]);
  });
  bool hasFound = false;
  for (int i = 0; i < surfaces.Size(); ++i) {
    if (!tori[i]) continue;
    const int id = surfaces[i + 1];
    GiveForm(run, run.segments.GetPatch(id)->GetElements(), *tori[i]);
    run.segments.RemovePatch(id);
    hasFound = true;
  }
  if (hasFound) GrowTori(run);
}
