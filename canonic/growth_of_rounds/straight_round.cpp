/*
 * Keeps the outcome of each search in the run, so that the mesh is searched only for triangles not
 * yet known there.
 */
#include "growth_of_rounds/straight_round.h"

#include "fillet_sections/strip_section.h"

const std::optional<CylinderValues>& GetStraightRound(ExpansionRun& run, int triangle) {
  if (const auto* known = run._StraightRounds.Find(triangle)) return *known;
  const auto round = FindRoundOfStrips(run._Mesh, triangle);
  // Failure is stored too, for this triangle alone.
  if (!round) return run._StraightRounds.Add({&triangle, 1}, std::nullopt);
  const SectionOnVertex& section = round->section;
  // One search settles all triangles of the round; one that is not straight counts as none.
  return run._StraightRounds.Add(
      {&*round->triangles.begin(), static_cast<std::size_t>(round->triangles.Size())},
      round->isStraight ? std::optional(CylinderValues{section._Center, section._Axis, section._Radius})
                        : std::nullopt);
}
