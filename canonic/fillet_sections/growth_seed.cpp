#include "fillet_sections/growth_seed.h"

#include <algorithm>
#include <cmath>

#include "fillet_sections/corner_section.h"
#include "fillet_sections/radius_filter.h"
#include "fillet_sections/strip_section.h"
#include "fillet_sections/triangle_decision.h"
#include "kernels/form_measure.h"
#include "kernels/sample.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"
#include "system/output.h"

namespace {

// Of a radius to the smallest one near: larger ones show flat faces.
constexpr double kLargestRatio = 1.2;

// Of triangles round the axis of a section, radians, where the seed has its middle: beside it a round that
// runs round a disc leaves the axis, and reaches farther round it. A slit narrower than the turn between two
// triangles of a round is none.
double GetTurnRound(const VRKIPolyMesh& mesh, const SectionOnVertex& section, const VRKRawCollint& triangles,
                    int seed) {
  const VRKMathPlane middle(VRKFacetCentroid(mesh.GetTrianglePositions(seed)), section._Axis),
      plane(middle.Project(section._Center), section._Axis);
  std::vector<double> turns;
  for (const int t : triangles) {
    const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(t);
    const auto isAbove = [&](const VRKMathPoint& p) { return plane.GetHeight(p) > 0; };
    const auto nbAbove = std::ranges::count_if(corners, isAbove);
    // Rounding may put all corners of a level seed on one side.
    if (t != seed && (nbAbove == 0 || nbAbove == 3)) continue;
    for (const VRKMathPoint& p : corners) {
      double x = 0, y = 0;
      plane.Project(p, x, y);
      turns.push_back(std::atan2(y, x));
    }
  }
  std::sort(turns.begin(), turns.end());
  double gap = turns.front() + 2 * VRKPI - turns.back();
  for (std::size_t i = 1; i < turns.size(); ++i) gap = std::max(gap, turns[i] - turns[i - 1]);
  return gap < kSmoothAngle ? 2 * VRKPI : 2 * VRKPI - gap;
}

// Along the fillet a straight round may go on in a bend. What lies beside its long sides is another face.
bool TakeStraightRound(GrowthRun& run, int seed) {
  auto round = FindRoundOfStrips(run.mesh, seed);
  if (!round || !round->isStraight) return false;
  auto& [section, triangles, isStraight] = *round;
  section._Angle = GetTurnRound(run.mesh, section, triangles, seed);
  for (const int t : triangles) {
    run.isCrossed[t] = 1;
    run.triangles[t] = TriangleState::Accepted;
    run.accepted.push_back(t);
    for (const int v : run.mesh.GetTriangle(t))
      if (!run.GetSection(v)) run.Record(run.MoveAlong(section, v), v);
  }
  for (const int t : triangles)
    for (const int neighbour : VRKTrianglesBeside(run.mesh, t)) {
      const auto [a, b] = run.mesh.GetBar(t, neighbour);
      const VRKMathVector side = run.mesh.GetVertexPosition(b) - run.mesh.GetVertexPosition(a);
      if (run.triangles[neighbour] != TriangleState::Accepted && GetLineAngle(side, section._Axis) < kAlong)
        run.triangles[neighbour] = TriangleState::Rejected;
    }
  return true;
}

// At the triangle's corners, as if it were the seed; fewer than three where a corner has no section, or only
// one that shows no radius.
std::vector<SectionOnVertex> MeasureSections(GrowthRun& run, int triangle, bool takesDoubtful = false) {
  std::vector<SectionOnVertex> sections;
  run.isCrossed[triangle] = 1;
  for (const int v : run.mesh.GetTriangle(triangle)) {
    SectionOnVertex section = FindSection(run, triangle, v, takesDoubtful);
    if (section._Radius > 0) sections.push_back(std::move(section));
  }
  run.isCrossed[triangle] = 0;
  std::fill(run.triangles.begin(), run.triangles.end(), TriangleState::Unknown);
  return sections;
}

// At a slanting end a section is cut askew: it has another radius, and its circle, moved along, misses the
// other corners of a long triangle. The one that counts there, too, meets all of them; it is the smallest of
// several. Null when there is none, or nothing to choose.
const SectionOnVertex* FindCommon(const GrowthRun& run, int triangle,
                                  std::span<const SectionOnVertex> sections) {
  const std::array<VRKMathPoint, 3> corners = run.mesh.GetTrianglePositions(triangle);
  if (sections.empty() || !IsLong(corners)) return nullptr;
  const double smallest = std::ranges::min_element(sections, {}, &SectionOnVertex::_Radius)->_Radius;
  const SectionOnVertex* common = nullptr;
  std::size_t nbMeeting = 0;
  for (const SectionOnVertex& section : sections) {
    const CylinderValues movedAlong{section._Center, section._Axis, section._Radius};
    if (GetLargestDistance(movedAlong, corners) > kOnStraightRound * smallest) continue;
    ++nbMeeting;
    if (section._Radius <= (common ? common->_Radius : kLargestRatio * smallest)) common = &section;
  }
  return nbMeeting < 3 ? common : nullptr;
}

// Beside the rim of a round the sections mix it with the plane, and their radii differ; beside a border there
// may be none. Then a triangle round the seed whose radii agree better is the start, but not one of a much
// larger radius.
int ChooseSeed(GrowthRun& run, int seed) {
  constexpr double kAgreement = 0.05;  // of the radii at a seed, as a share of them
  struct Candidate {
    int triangle;
    double radius, spread;
  };
  std::vector<Candidate> candidates;
  const auto offer = [&](int t, std::span<const SectionOnVertex> sections) {
    if (sections.size() < 3) return;
    const auto [smallest, largest] = std::ranges::minmax(GetRadii(sections));
    candidates.push_back({t, smallest, (largest - smallest) / smallest});
  };
  const std::vector<SectionOnVertex> ofSeed = MeasureSections(run, seed);
  offer(seed, ofSeed);
  const std::array<int, 3> corners = run.mesh.GetTriangle(seed);
  const auto isAtBorder = [&](int v) { return run.mesh.IsBoundaryVertex(v); };
  const bool isAlone = candidates.empty() && std::ranges::none_of(corners, isAtBorder) &&
                       MeasureSections(run, seed, true).size() < 3;
  if (isAlone || (!candidates.empty() && candidates[0].spread <= kAgreement)) return seed;
  constexpr std::size_t kMostTrials = 30;  // at the tip of a fan
  std::vector<int> around;
  for (const int v : corners)
    for (const int t : TakeAtMost(kMostTrials, run.mesh.GetFacetNeighborsOfVertex(v)))
      if (t != seed && run.IsSmooth(seed, t)) around.push_back(t);
  std::sort(around.begin(), around.end());
  around.erase(std::unique(around.begin(), around.end()), around.end());
  for (const int t : around) offer(t, MeasureSections(run, t));
  if (candidates.empty()) return seed;
  const double smallest = std::ranges::min_element(candidates, {}, &Candidate::radius)->radius;
  std::erase_if(candidates, [&](const Candidate& c) { return c.radius > kLargestRatio * smallest; });
  const Candidate best = *std::ranges::min_element(candidates, {}, &Candidate::spread);
  return best.spread > kAgreement && FindCommon(run, seed, ofSeed) ? seed : best.triangle;
}

void CorrectSeed(GrowthRun& run, int seed) {
  const SectionOnVertex* found = FindCommon(run, seed, run.sections);
  if (!found) return;
  const SectionOnVertex common = *found;
  for (const int v : run.mesh.GetTriangle(seed)) {
    const SectionOnVertex* own = run.GetSection(v);
    if (!own)
      run.Record(run.MoveAlong(common, v), common._Vertex);
    else if (std::abs(own->_Radius - common._Radius) > kRightRadius * common._Radius)
      run.sections[run.sectionOfVertex[v] - 1] = run.MoveAlong(common, v);
  }
  if (run.triangles[seed] == TriangleState::Accepted) return;
  run.triangles[seed] = TriangleState::Accepted;
  run.accepted.push_back(seed);
}

// False when the growth ends here: without a section, or when an extreme radius stands out from a few that
// agree.
bool EndSeedWave(GrowthRun& run) {
  const RadiusStatistics radii = RadiusStatistics::Measure(run.sections);
  if (radii.count == 0) return false;
  run.radii = {radii.mean, radii.smallest, radii.largest};
  const double furthest = std::max(radii.mean - radii.smallest, radii.largest - radii.mean);
  if (radii.IsWithin(3.5 / 1.1) && furthest > 0.1 * radii.mean) return false;
  VRKHVMOutput::GetOut() << " ****** Rayon moyen de la graine = " << radii.mean << "\n";
  run.cutter.tolerance = run.errorOfSections * radii.mean;
  run.cutter.march.SetReach(2 * (1 + run.radiusBand) * radii.mean + run.cutter.tolerance);
  return true;
}

}  // namespace

bool SettleSeed(GrowthRun& run, int seed) {
  constexpr double kBandOfStraight = 0.05;  // where a straight round has told the radius exactly
  if (TakeStraightRound(run, seed)) {
    run.radiusBand = kBandOfStraight;
  } else {
    seed = ChooseSeed(run, seed);
    run.isCrossed[seed] = 1;
    run.triangles[seed] = TriangleState::InFront;
    DecideTriangle(run, seed);
    CorrectSeed(run, seed);
  }
  return EndSeedWave(run);
}
