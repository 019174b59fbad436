#pragma once

#include <optional>
#include <vector>

#include "SectionOnVertex.h"
#include "patch_growing/expansion_run.h"

// A rolling-ball blend: rounds of one radius that run on smoothly.
struct FilletRegion {
  static constexpr int kFewestTriangles = 8;  // corners of a plane have sections too
  VRKRawCollint triangles;                    // the seed among them
  double radius = 0;
  std::vector<SectionOnVertex> sections;  // near the seed; their vertices are the mesh's, or 0
  bool isClosed = false;                  // followed from section to section it comes back to its beginning
};

double GetLargestTurn(const FilletRegion& region);  // of a section, radians; a whole turn for a pipe

// The blend on a part that holds the run's seed; none when there is none of enough triangles.
std::optional<FilletRegion> FindFilletRegion(ExpansionRun& run);
