#pragma once

#include "growth/expansion_run.h"
#include "growth/tube_points.h"

// A first region of a growth on a scan. The sphere that has gathered it, if one has, tells where the apex of
// a constrained cone may be.
struct RecognitionStart {
  FormRegion region;
  TubePoints tube = {};
};
// The region, or the part of it that lies on one face, with the requested form; none when it does not show
// it.
std::optional<FormRegion> RecognizeOnScan(ExpansionRun& run, const RecognitionStart& start);
