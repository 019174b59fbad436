#pragma once

#include <utility>
#include <vector>

#include "mesh/mesh.h"

namespace support {

// Pits of a terrain and the heights at which they drown: (birth, death) of each, in the order of dying,
// infinity for the lowest of each connected part. The younger of two pits that meet dies. Points are ordered
// by z, then x, then y.
std::vector<std::pair<double, double>> ElderRulePairs(const VRKIPolyMesh& terrain);

}  // namespace support
