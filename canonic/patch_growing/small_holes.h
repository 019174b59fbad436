#pragma once

#include <functional>

#include "patch_growing/expansion_run.h"

// A growth leaves out single triangles and spots of dirt, which the patch then surrounds. Such a hole is
// small when its border is at most half as long as the longest border and its triangles have at most a
// quarter of the patch's area.

// What a growth on normals asks of a hole besides. All of its triangles must suit; one at the border is
// judged by its neighbour in the patch, because dirt of a single triangle may point anywhere, and counts once
// for each of its sides there.
struct HoleRule {
  std::function<bool(int triangle)> suits = {};  // none: only the sizes count
};
// Those of all small holes together.
VRKRawCollint FindTrianglesInHoles(const VRKIPolyMesh& mesh, const VRKRawCollint& patch,
                                   const HoleRule& rule = {});

NumberSet FillSmallHoles(const ExpansionRun& run, const NumberSet& triangles);
