#pragma once

#include "patch_growing/expansion_run.h"
#include "patch_growing/tube_points.h"

// What the recogniser of faces finds for some triangles; nothing when it fails.

// The requested form, where it is sure of that.
CanonicForm RecognizeForm(const ExpansionRun& run, const VRKRawCollint& triangles);

// The best form of the kind, however poor.
struct ForcedRecognition {
  int type;
  bool keepsConstraints = false;          // those of the run, whose type it must be
  bool usesBorders = true;                // whose circles show some cones
  std::optional<VRKMathPoint> apex = {};  // about where that of a constrained cone may be
  TubePoints tube = {};                   // of a torus
};
CanonicForm RecognizeForced(const ExpansionRun& run, const VRKRawCollint& triangles,
                            const ForcedRecognition& options);
