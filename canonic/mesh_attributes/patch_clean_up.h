#pragma once

#include <vector>

#include "mesh_attributes/smoothed_normals.h"

// Replaces every patch by its connected parts, in place. A single patch stays as it is.
void SplitInConnectedParts(const VRKIPolyMesh& mesh, std::vector<VRKRawCollint>& patches);

// Takes the patches of fewer triangles than the threshold out of the list and gives their triangles back.
VRKRawCollint TakeSmallZones(int threshold, std::vector<VRKRawCollint>& patches);

// Adds every connected small zone to the patch beside it whose orientation near the zone is closest to the
// zone's own. Gives back the triangles of the zones that touch no patch.
VRKRawCollint MergeSmallZones(const VRKIPolyMesh& mesh, const SmoothedNormals& normals,
                              const VRKRawCollint& smallZones, std::vector<VRKRawCollint>& patches);
