#pragma once

#include <algorithm>
#include <span>
#include <vector>

// A bone and its share in a vertex. Bones count from 0.
struct BoneShare {
  int bone;
  double share;
};

// The bones that a vertex follows.
struct VertexWeights_t {
  std::vector<short> bones;
  std::vector<float> weights;  // parallel to the bones

  // The weights add up to 1, unless the shares add up to almost nothing: these are kept as they are.
  void SetWeights(std::span<const BoneShare> shares) {
    double sum = 0;
    for (const BoneShare& share : shares) sum += share.share;
    const double divisor = sum > 1e-5 ? sum : 1;
    bones.clear();
    weights.clear();
    for (const BoneShare& share : shares) {
      bones.push_back(static_cast<short>(share.bone));
      weights.push_back(static_cast<float>(share.share / divisor));
    }
  }
  double GetMaxWeight() const {
    return weights.empty() ? 0.0 : *std::max_element(weights.begin(), weights.end());
  }
};
