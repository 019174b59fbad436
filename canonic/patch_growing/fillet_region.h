#pragma once

#include <optional>
#include <vector>

#include "SectionOnVertex.h"
#include "patch_growing/expansion_run.h"

// A rolling-ball blend: rounds of one radius that run on smoothly.
struct FilletRegion {
  VRKRawCollint triangles;  // the seed among them
  double radius = 0;
  std::vector<SectionOnVertex> sections;  // near the seed; their vertices are the mesh's, or 0
  bool isClosed = false;                  // on a scan: the blend comes back to its beginning
};

// The blend that holds the run's seed, found by plane sections; none when there are none.
std::optional<FilletRegion> FindFilletRegion(ExpansionRun& run);
