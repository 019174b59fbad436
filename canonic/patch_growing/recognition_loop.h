#pragma once

#include "patch_growing/expansion_run.h"

// Points along the tube of a torus, near which its sections are cut, and its radius; 0 = not known.
struct TubePoints {
  std::vector<VRKMathPoint> points;
  double radius = 0;
};

// Corrects a first region until it shows the requested form, and grows others round the
// seed when it does not. The sphere that has gathered it, if one has, tells where the apex of a constrained
// cone may be.
struct RecognitionStart {
  FormRegion region;
  TubePoints tube = {};
};
std::optional<FormRegion> RecognizeRegion(ExpansionRun& run, const RecognitionStart& start,
                                          bool triesOthers = true);

// The best form of the kind for some triangles, however poor; none when the recognition fails.
struct ForcedRecognition {
  int type;
  bool keepsConstraints = false;          // those of the run, whose type it must be
  bool usesBorders = true;                // whose circles show some cones
  std::optional<VRKMathPoint> apex = {};  // about where that of a constrained cone may be
};
std::optional<CanonicForm> RecognizeForced(const ExpansionRun& run, const VRKRawCollint& triangles,
                                           const ForcedRecognition& options);
