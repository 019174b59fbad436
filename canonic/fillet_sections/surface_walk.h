#pragma once

#include "SectionOnVertex.h"
#include "fillet_sections/mesh_projection.h"

// Order of the sections of a closed fillet, found by walking both ways over the mesh from a start section to
// sections beside a border. Each step goes to the section that is nearest along the edges; sections nearer
// than a third of the mean step are passed over. Numbers count from 0.
std::vector<int> FollowSurface(const VRKIPolyMesh& mesh, std::unique_ptr<VRKPolyTriangleTree>& tree,
                               std::span<const SectionOnVertex> sections, const std::vector<char>& isExcluded,
                               int start);
