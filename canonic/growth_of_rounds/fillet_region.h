#pragma once

#include <functional>
#include <vector>

#include "SectionOnVertex.h"
#include "growth/expansion_run.h"
#include "growth_of_rounds/known_rounds.h"

// A rolling-ball blend: rounds of one radius that run on smoothly. ExpandFillet gives its sections in their
// order along it.
struct FilletRegion {
  static constexpr int kFewestTriangles = 6;  // corners of a plane have sections too
  VRKRawCollint triangles;                    // the seed among them
  double radius = 0;
  // Their vertices are the mesh's, or 0. On parts they are cut near the seed; those beyond have no vertex.
  std::vector<SectionOnVertex> sections;
  bool isClosed = false;  // along them it comes back to its beginning
  KnownRounds rounds;     // of a part
};

double GetLargestTurn(const FilletRegion& region);  // of a section, radians; a whole turn for a pipe
// The blend on a part that holds the run's seed; none when there is none of enough triangles that is an
// answer.
std::optional<FilletRegion> FindFilletRegion(ExpansionRun& run,
                                             const std::function<bool(const FilletRegion&)>& isAnswer);
