#pragma once

#include "growth/expansion_run.h"
#include "growth/tube_points.h"

// Almost any cone or torus goes through so few vertices.
inline bool HasTooFewVertices(int type, std::size_t nbVertices) {
  return (type == VRKPolyGeometricForm::Cone || type == VRKPolyGeometricForm::Torus) && nbVertices < 12;
}

// What the recogniser of faces finds for some triangles. None when it fails.

// The requested form, where it is sure of that.
std::optional<CanonicForm> RecognizeForm(const ExpansionRun& run, const VRKRawCollint& triangles);

// The best form of the kind, however poor.
struct ForcedRecognition {
  int type;
  bool keepsConstraints = false;          // those of the run, whose type it must be
  bool usesBorders = true;                // whose circles show some cones
  std::optional<VRKMathPoint> apex = {};  // about where that of a constrained cone may be
  TubePoints tube = {};                   // of a torus
};
std::optional<CanonicForm> RecognizeForced(const ExpansionRun& run, const VRKRawCollint& triangles,
                                           const ForcedRecognition& options);
