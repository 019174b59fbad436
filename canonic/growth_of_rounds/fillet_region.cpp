#include "growth_of_rounds/fillet_region.h"

#include "fillet_sections/fillet_growth.h"
#include "fillet_sections/radius_filter.h"
#include "growth/form_checks.h"
#include "growth/seed_growths.h"
#include "growth/triangle_shape.h"
#include "growth_of_rounds/blend_check.h"
#include "growth_of_rounds/blend_rounds.h"
#include "growth_of_rounds/blend_section.h"
#include "growth_of_rounds/blend_tidying.h"
#include "growth_of_rounds/fillet_propagation.h"
#include "growth_of_rounds/ring_of_seed.h"
#include "growth_of_rounds/round_finder.h"
#include "kernels/median.h"
#include "mesh/mesh_copy.h"

namespace {

bool HasOneRadius(const FilletRegion& region) {  // half of the sections about the same
  constexpr double kAgreement = 0.08;
  std::vector<double> radii = GetRadii(region.sections);
  std::sort(radii.begin(), radii.end());
  return radii[radii.size() * 3 / 4] - radii[radii.size() / 4] < kAgreement * region.radius;
}

// Of sections that are circles, by their points, as a share of the radius.
constexpr double kSmallError = 1.0 / 300;

// Whether some sections may have run over a narrow flat into the next round: they miss their circles, where
// others do not, and turn by more than most blends do.
bool MayReachAcross(const FilletRegion& region) {
  constexpr double kMostTurn = 120 / VRKRadianToDegree;
  return GetLargestTurn(region) > kMostTurn && HasExactSections(region) &&
         std::ranges::any_of(region.sections,
                             [](const SectionOnVertex& s) { return s._FitError > kSmallError * s._Radius; });
}

// Growths from triangles round the seed. Sections at every vertex take long on a fine mesh: those of so many
// triangles near the seed tell the radius, and with it the rest.
class GrowthNearSeed {
 public:
  GrowthNearSeed(ExpansionRun& run, int nbTriangles)
      : m_Run(run),
        m_Near(GrowRound(run, run._SeedTriangle, nbTriangles, kAnyTurn)),
        m_Copy(m_Copier.Run(run._Mesh, m_Near)) {}

  int GetSize() const { return m_Copy ? m_Near.Size() : 0; }

  // Places count from 1, nearest triangles first, the seed itself before all others.
  std::optional<FilletRegion> RunFrom(int place) {
    if (GetSize() < FilletRegion::kFewestTriangles) return std::nullopt;
    auto region = Grow(place, FilletGrowth::kLargestError);
    if (!region || !MayReachAcross(*region)) return region;
    auto exact = Grow(place, kSmallError);
    return exact ? exact : region;
  }

 private:
  std::optional<FilletRegion> Grow(int place, double errorOfSections) {
    FilletGrowth growth(*m_Copy, true, errorOfSections);
    growth.Run(place);
    if (!growth.IsFillet()) return std::nullopt;
    FilletRegion region;
    region.sections.assign(growth.GetSections().begin(), growth.GetSections().end());
    region.radius = GetMedian(GetRadii(region.sections));
    if (region.sections.size() < kFewestSections || !HasOneRadius(region)) return std::nullopt;
    for (SectionOnVertex& section : region.sections) section._Vertex = m_Copier.GetOldVertex(section._Vertex);
    OrderedNumbers triangles;
    for (const int t : growth.GetTriangles()) triangles.Add(m_Near[t]);
    region.triangles = triangles.GetNumbers();
    if (m_Near.Size() >= kEnoughToTidy) region.triangles = TidyBlend(m_Run, region, m_Near[place]);
    return region;
  }

  static constexpr double kAnyTurn = 360;  // degrees
  static constexpr int kEnoughToTidy = 25;
  static constexpr std::size_t kFewestSections = 8;  // a triangle or two give less

  ExpansionRun& m_Run;
  const VRKRawCollint m_Near;
  VRKPolyMeshCopyOper m_Copier;
  const VRKPolyPtr<VRKIPolyMesh> m_Copy;
};

constexpr int kFew = 8;  // triangles of a blend

std::optional<FilletRegion> FindBlend(ExpansionRun& run) {
  const auto holdsSeed = [&](const std::optional<FilletRegion>& region, int fewest = kFew) {
    return region && region->triangles.Size() >= fewest &&
           OrderedNumbers(region->triangles).Contains(run._SeedTriangle);
  };
  const auto isBlend = [&](const std::optional<FilletRegion>& region, int fewest = kFew) {
    return holdsSeed(region, fewest) && RunsOnSmoothly(run, region->triangles);
  };
  const auto isGrownBlend = [&](const std::optional<FilletRegion>& region, int fewest = kFew) {
    return isBlend(region, fewest) && RunsOnSmoothly(run, FindRoundSurface(run, *region));
  };
  constexpr int kMany = 4000, kEnough = 1000;  // triangles
  const auto ofSeed = GrowthNearSeed(run, kMany).RunFrom(1);
  if (isGrownBlend(ofSeed)) return ofSeed;
  // Two or three strips give too few points to a section of their own, and a thin shaft is as round as its
  // end.
  if (auto region = PropagateFillet(run); isBlend(region) && HasOneRadius(*region)) return region;
  if (holdsSeed(ofSeed)) return std::nullopt;  // a cylinder between sharp edges
  // Beside a rim or where rounds meet, sections at the seed mix several surfaces. A triangle near it may show
  // the blend that both belong to.
  constexpr int kMostPlaces = 6;
  GrowthNearSeed growth(run, kEnough);
  for (int place = 2; place <= std::min(kMostPlaces, growth.GetSize()); ++place)
    if (auto region = growth.RunFrom(place); isGrownBlend(region)) return region;
  // Less may be a whole coarse round where there is nothing else, but shows any radius under noise.
  if (isGrownBlend(ofSeed, FilletRegion::kFewestTriangles) && ShowsRounds(run, ofSeed->radius)) return ofSeed;
  return std::nullopt;
}

}  // namespace

double GetLargestTurn(const FilletRegion& region) {
  double turn = 0;
  for (const SectionOnVertex& section : region.sections) turn = std::max(turn, section._Angle);
  return turn;
}

std::optional<FilletRegion> FindFilletRegion(ExpansionRun& run,
                                             const std::function<bool(const FilletRegion&)>& isAnswer) {
  // A piece of a half disc's edge runs on smoothly, but the whole edge does not.
  const auto isEdgeOfDisc = [&](const VRKRawCollint& blend) {
    return !RunsOnSmoothly(run, blend) &&
           FindStraightDirection(GetPlainSurface(run, blend)) != VRKMathVector{};
  };
  const auto complete = [&](std::optional<FilletRegion> blend) {
    if (blend) CompleteBlend(run, *blend);
    return blend && !isEdgeOfDisc(blend->triangles) && isAnswer(*blend) ? std::move(blend) : std::nullopt;
  };
  // On irregular meshes sections may show but a piece of a ring.
  constexpr double kArea = 16;  // squared radii: a quarter of a turn, ten radii long
  const auto isWhole = [&](const FilletRegion& blend) {
    return !blend.rounds.IsEmpty() || AddUp(run, blend.triangles).area >= kArea * blend.radius * blend.radius;
  };
  auto blend = complete(FindBlend(run));
  if (blend && isWhole(*blend)) return blend;
  auto ring = complete(FindRingOfSeed(run));
  return ring && (!blend || ring->triangles.Size() > blend->triangles.Size()) ? ring : blend;
}
