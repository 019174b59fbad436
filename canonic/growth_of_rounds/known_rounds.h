#pragma once

#include <ranges>
#include <unordered_map>
#include <vector>

#include "kernels/canonic_form.h"
#include "mesh/mesh.h"

// The surfaces on which the ball of a blend rolls, as far as known: tori, balls and cylinders, each with the
// triangles that lie on it. A triangle may lie on several, where they run into each other.
class KnownRounds {
 public:
  bool IsEmpty() const { return m_Forms.empty(); }

  void Add(const CanonicForm& form, const VRKRawCollint& triangles) {
    for (const int t : triangles) m_PlacesOf.emplace(t, m_Forms.size());
    m_Forms.push_back(form);
  }

  auto GetAt(int triangle) const {
    const auto [first, last] = m_PlacesOf.equal_range(triangle);
    return std::ranges::subrange(first, last) |
           std::views::transform(
               [this](const auto& entry) -> const CanonicForm& { return m_Forms[entry.second]; });
  }

 private:
  std::vector<CanonicForm> m_Forms;
  std::unordered_multimap<int, std::size_t> m_PlacesOf;  // by triangle
};
