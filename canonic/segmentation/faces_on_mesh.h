#pragma once

#include <optional>
#include <vector>

#include "segments/segmentation_run.h"

// Has a whole run find the faces on another mesh of the same surface. Each becomes an empty patch of this
// run. Gives its number by triangle of that mesh, 0 where there is none; nothing when that run fails.
std::optional<std::vector<int>> FindFacesOnMesh(SegmentationRun& run, const VRKIPolyMesh& mesh);
